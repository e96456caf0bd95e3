/**
 * The frame made by the standing row and column changes: each applied to the whole workbook as the earlier ones left it,
 * the oldest first, and the formulas found whose answers it can move.
 */
import type { Calculator } from '../calc/types.ts';
import { moveIndex, unmoveIndex } from '../write/refshift.ts';
import { movedFormulas, shiftWorkbook } from '../write/shiftbook.ts';
import { targetOf } from './identity.ts';
import { standing } from './state.ts';
import type {
  BookView,
  FoundFormula,
  FrameStep,
  LineChange,
  PartTexts,
  RailState,
  SheetCellPlace,
  SheetKey,
  ShiftedFrame,
} from './types.ts';

export function shiftedFrame(
  rail: RailState,
  viewOf: (rail: RailState, texts: PartTexts) => BookView,
  calcOver: (rail: RailState, view: BookView, texts: PartTexts) => Calculator,
): ShiftedFrame {
  const texts = new Map<string, string | null>();
  const steps: (FrameStep & { readonly sheet: SheetKey })[] = [];
  let found: FoundFormula[] = [];
  for (const { sheet, axis, at, count, insert } of standing(rail, 'shift')) {
    const change: LineChange = { axis, at, count, insert };
    const target = targetOf(rail, sheet);
    const before = new Map(texts);
    const view = viewOf(rail, before);
    if (target.orig !== null) {
      for (const now of movedFormulas(calcOver(rail, view, before), view, target.orig, change)) {
        found.push({ now, opened: asOpened(now, steps) });
      }
    }
    found = found.flatMap(one => {
      if (one.now.sheet !== sheet) return [one];
      const now = moved(one.now, change);
      return now ? [{ now, opened: one.opened }] : [];
    });
    for (const [part, text] of shiftWorkbook({ book: view, sheet: target }, change)) texts.set(part, text);
    steps.push({ c: change, target, texts: new Map(texts), sheet });
  }
  return { texts, steps, found };
}

/** Where a cell goes with the lines; null when they take it away. */
function moved(cell: SheetCellPlace, change: LineChange): SheetCellPlace | null {
  const to = moveIndex(change.axis === 'row' ? cell.row : cell.col, change);
  if (to === null) return null;
  return change.axis === 'row' ? { ...cell, row: to } : { ...cell, col: to };
}

/** Where a cell stood in the file: moved back through every step on its sheet, the newest first. */
function asOpened(cell: SheetCellPlace, steps: readonly (FrameStep & { readonly sheet: SheetKey })[]): SheetCellPlace {
  let at = cell;
  for (const { c, sheet } of steps.toReversed()) {
    if (sheet !== at.sheet) continue;
    at = c.axis === 'row' ? { ...at, row: unmoveIndex(at.row, c) } : { ...at, col: unmoveIndex(at.col, c) };
  }
  return at;
}
