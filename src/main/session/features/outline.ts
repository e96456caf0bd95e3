/** Groups of rows and columns, which the page calls bundles. */
import type { OutlineChange } from '../../../bridge/types.ts';
import { parseRange } from '../../../xlsx/read/sheet.ts';
import { ended, keyAt, NO_SHEET, NOT_A_BLOCK, railOf, readOnlyNo } from '../steps.ts';
import type { SessionAnswer, SessionState } from '../types.ts';

function outline(
  session: SessionState,
  index: number,
  range: string | null,
  { axis, how, at, level }: OutlineChange,
): SessionAnswer {
  if (session.readOnly) return readOnlyNo(session);
  const key = keyAt(session, index);
  if (key === null) return NO_SHEET;
  const block = range === null ? null : parseRange(range);
  const needsBlock = how === 'group' || how === 'ungroup';
  if (block === null && (range !== null || needsBlock)) return NOT_A_BLOCK;
  const byCols = axis === 'col';
  const lines = block && (byCols ? { lo: block.left, hi: block.right } : { lo: block.top, hi: block.bottom });
  const answer = railOf(session).outlineChange(key, {
    axis: byCols ? 'col' : 'row',
    how,
    ...lines,
    at: Number(at),
    level: Number(level),
  });
  return ended(session, answer, { relayout: true, ...(byCols ? { widths: true } : {}) });
}

export const outlineMembers = (session: SessionState) => ({
  outline: (index: number, range: string | null, change: OutlineChange) => outline(session, index, range, change),
});
