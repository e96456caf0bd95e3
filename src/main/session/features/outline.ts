/** Groups of rows and columns, which the page calls bundles. */
import type { OutlineChange } from '../../../bridge/types.ts';
import type { Area } from '../../../xlsx/read/types.ts';
import { NO_BLOCK } from '../addresses.ts';
import { ended, railOf, refused } from '../steps.ts';
import type { SessionAnswer, SessionState, SheetKey } from '../types.ts';

function outline(
  session: SessionState,
  key: SheetKey,
  area: Area | null,
  { axis, how, at, level }: OutlineChange,
): SessionAnswer {
  if (area === null && (how === 'group' || how === 'ungroup')) return refused(NO_BLOCK);
  const byCols = axis === 'col';
  const lines = area && (byCols ? { lo: area.left, hi: area.right } : { lo: area.top, hi: area.bottom });
  const answer = railOf(session).outlineChange(key, {
    axis: byCols ? 'col' : 'row',
    how,
    ...lines,
    at: Number(at),
    level: Number(level),
  });
  return ended(session, answer, { relayout: true, ...(byCols ? { widths: true } : {}) });
}

export const outlineMembers = { outline };
