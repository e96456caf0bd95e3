/** The cells on the screen held to what Excel shows in them, both ways: a cell that was not drawn is a fault too. */
import type { SheetTexts } from './corpus.ts';
import { columnOf, rowOf } from './places.ts';
import type { DrawnTexts } from './probes/index.ts';

/** The rows and columns of the main pane on the screen, the last included. */
export type Visible = { readonly r0: number; readonly r1: number; readonly c0: number; readonly c1: number };

export type Comparison = { readonly compared: number; readonly wrong: readonly string[] };

const TOO_NARROW = /^#+$/;
const folded = (text: string): string => text.replace(/\s+/g, ' ').trim();

/** How many "#" signs fill a cell is the width's affair; that they do is the same. */
const isSame = (ours: string, excels: string): boolean =>
  (TOO_NARROW.test(ours) && TOO_NARROW.test(excels)) || folded(ours) === folded(excels);

export function compareTexts(
  { atWidth, columns, rowHeights }: SheetTexts,
  drawn: DrawnTexts,
  visible: Visible,
): Comparison {
  const hiddenColumns = new Set(columns.filter(([, , , hidden]) => hidden).map(([letters]) => letters));
  const hiddenRows = new Set(rowHeights.filter(([, , hidden]) => hidden).map(([row]) => row));
  const isInView = (ref: string): boolean => {
    const [row, column] = [rowOf(ref), columnOf(ref)];
    const inside = row >= visible.r0 && row <= visible.r1 && column >= visible.c0 && column <= visible.c1;
    return inside && !hiddenRows.has(row) && !hiddenColumns.has(ref.replace(/\d+/, ''));
  };
  const refs = new Set([...Object.keys(drawn), ...Object.keys(atWidth).filter(isInView)]);
  const wrong: string[] = [];
  let compared = 0;
  for (const ref of refs) {
    const [ours, excels] = [drawn[ref] ?? '', atWidth[ref]];
    if (excels === undefined) {
      wrong.push(`${ref}: drawn ${JSON.stringify(ours)}, Excel shows nothing`);
      continue;
    }
    compared++;
    if (!isSame(ours, excels)) wrong.push(`${ref}: ${JSON.stringify(ours)} vs ${JSON.stringify(excels)}`);
  }
  return { compared, wrong };
}

export const inWords = ({ compared, wrong }: Comparison): string =>
  `${compared} compared${wrong.length > 0 ? `; ${wrong.length} wrong: ${wrong.slice(0, 4).join(' | ')}` : ''}`;
