/**
 * The frame made by the standing row and column changes: each applied to the whole workbook as the earlier ones left it,
 * the oldest first, and the formulas found whose answers it can move.
 */
import type { Calculator, SheetCell } from '../calc/types.ts';
import type { BookSheet } from '../read/types.ts';
import { moveIndex, unmoveIndex } from '../write/refshift.ts';
import { movedFormulas, shiftWorkbook } from '../write/shiftbook.ts';
import { addedEntries, targetOf } from './identity.ts';
import { kept, original, scanOfText, standing } from './state.ts';
import type {
  BookView,
  FoundFormula,
  FrameStep,
  LineChange,
  PartTexts,
  RailState,
  SheetAddEntry,
  ShiftEntry,
  ShiftedFrame,
} from './types.ts';

const AS_OPENED: ShiftedFrame = { texts: new Map(), steps: [], found: [] };

/**
 * The stages reached, by the ids of the changes that led there. A change never alters once it stands, so one more row
 * costs one stage, and taking it back none.
 */
const stages = kept([], () => new Map<string, ShiftedFrame>());
const STAGES_KEPT = 16;

export function shiftedFrame(
  rail: RailState,
  viewOf: (rail: RailState, texts: PartTexts) => BookView,
  calcOver: (rail: RailState, view: BookView, texts: PartTexts) => Calculator,
): ShiftedFrame {
  const known = stages(rail);
  const standingNow = standing(rail, 'shift');
  let stage = AS_OPENED;
  // A copy begins as its sheet was opened, so every change holds for what it reads, also one made before it.
  let path = `${copies(rail)
    .map(({ part }) => part)
    .join()}:`;
  for (const entry of standingNow) {
    path += `${entry.id},`;
    const next = known.get(path) ?? stageAfter(rail, stage, entry, viewOf, calcOver);
    known.delete(path);
    known.set(path, next);
    stage = next;
  }
  for (const old of known.keys()) {
    if (known.size <= standingNow.length + STAGES_KEPT) break;
    known.delete(old);
  }
  // A sheet may have been renamed since.
  const steps = stage.steps.map(step => ({ ...step, target: targetOf(rail, step.sheet) }));
  return { ...stage, steps };
}

function stageAfter(
  rail: RailState,
  { texts: before, steps, found: earlier }: ShiftedFrame,
  { sheet, axis, at, count, insert }: ShiftEntry,
  viewOf: (rail: RailState, texts: PartTexts) => BookView,
  calcOver: (rail: RailState, view: BookView, texts: PartTexts) => Calculator,
): ShiftedFrame {
  const change: LineChange = { axis, at, count, insert };
  const target = targetOf(rail, sheet);
  const view = viewOf(rail, before);
  // No formula of the file reads a sheet added here, but a copy has formulas of its own.
  const reading =
    target.orig === null
      ? [sheet]
      : [...view.sheets.map(({ index }) => index), ...copies(rail).map(copy => copy.sheet)];
  const moving = movedFormulas(calcOver(rail, view, before), reading, sheet, change);
  const found = [...earlier, ...moving.map((now): FoundFormula => ({ now, opened: asOpened(now, steps) }))];
  const text = before.get(target.part);
  const scan = text ? scanOfText(rail, target.part, text) : original(rail, target.part).scan;
  const texts = new Map([...before, ...shiftWorkbook({ book: withCopies(rail, view), sheet: target, scan }, change)]);
  return {
    texts,
    steps: [...steps, { c: change, target, texts, sheet }],
    found: found.flatMap(one => {
      if (one.now.sheet !== sheet) return [one];
      const now = moved(one.now, change);
      return now ? [{ now, opened: one.opened }] : [];
    }),
  };
}

const copies = (rail: RailState): readonly SheetAddEntry[] =>
  addedEntries(rail).filter(entry => entry.copyOf !== undefined);

/** The book with the sheets copied here among its own: their formulas read what those of the file do. */
export const withCopies = <B extends { readonly sheets: readonly BookSheet[] }>(rail: RailState, book: B): B => ({
  ...book,
  sheets: [
    ...book.sheets,
    ...copies(rail).map(
      ({ born: name, part, sheetId }): BookSheet => ({
        index: -1,
        name,
        sheetId,
        state: 'visible',
        part,
        type: 'worksheet',
      }),
    ),
  ],
});

/** Where a cell goes with the lines; null when they take it away. */
function moved(cell: SheetCell, change: LineChange): SheetCell | null {
  const to = moveIndex(change.axis === 'row' ? cell.row : cell.col, change);
  if (to === null) return null;
  return change.axis === 'row' ? { ...cell, row: to } : { ...cell, col: to };
}

/** Where a cell stood in the file: moved back through every step on its sheet, the newest first. */
export function asOpened(cell: SheetCell, steps: readonly FrameStep[]): SheetCell {
  let at = cell;
  for (const { c, sheet } of steps.toReversed()) {
    if (sheet !== at.sheet) continue;
    at = c.axis === 'row' ? { ...at, row: unmoveIndex(at.row, c) } : { ...at, col: unmoveIndex(at.col, c) };
  }
  return at;
}
