/**
 * The frame made by the standing row and column changes: each applied to the whole workbook as the earlier ones left it,
 * the oldest first, and the formulas found whose answers it can move.
 */
import type { Calculator, SheetCell } from '../calc/types.ts';
import type { BookSheet } from '../read/types.ts';
import { moveIndex, unmoveIndex } from '../write/refshift.ts';
import { movedFormulas, naming, shiftWorkbook } from '../write/shiftbook.ts';
import { shiftFormulasOn } from '../write/shiftsheet.ts';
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

/** How a workbook is read and calculated through changed texts. */
type Ways = {
  readonly viewOf: (rail: RailState, texts: PartTexts) => BookView;
  readonly calcOver: (rail: RailState, view: BookView, texts: PartTexts) => Calculator;
};

/**
 * The stages reached, by the ids of the changes that led there and the copies of sheets that there are. A change never
 * alters once it stands, so one more row costs one stage, and taking it back none.
 */
const stages = kept([], () => new Map<string, ShiftedFrame>());
const STAGES_KEPT = 16;

export function shiftedFrame(rail: RailState, viewOf: Ways['viewOf'], calcOver: Ways['calcOver']): ShiftedFrame {
  const known = stages(rail);
  const standingNow = standing(rail, 'shift');
  // A copy begins as its sheet was opened, so every change holds for what it reads, also one made before it.
  const made = copies(rail);
  const last = made.at(-1);
  const [all, butLast] = [made, made.slice(0, -1)].map(some => some.map(({ sheet }) => sheet).join());
  const ways: Ways = { viewOf, calcOver };
  let stage = AS_OPENED;
  let path = '';
  for (const entry of standingNow) {
    path += `${entry.id},`;
    const key = `${all}:${path}`;
    const without = last && known.get(`${butLast}:${path}`);
    const step = () => stepOf(rail, entry);
    const next =
      known.get(key) ??
      (without ? stageWith(rail, without, stage, last, step(), ways) : stageAfter(rail, stage, step(), ways));
    known.delete(key);
    known.set(key, next);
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

type Step = Omit<FrameStep, 'texts'>;

const stepOf = (rail: RailState, { sheet, axis, at, count, insert }: ShiftEntry): Step => ({
  c: { axis, at, count, insert },
  target: targetOf(rail, sheet),
  sheet,
});

function stageAfter(
  rail: RailState,
  { texts: before, steps, found: earlier }: ShiftedFrame,
  step: Step,
  { viewOf, calcOver }: Ways,
): ShiftedFrame {
  const { c: change, target, sheet } = step;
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
    steps: [...steps, { ...step, texts }],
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

/** A stage reached without a copy, with it: nothing is worked out again but the copy's own formulas. */
function stageWith(
  rail: RailState,
  { texts: without, found: others }: ShiftedFrame,
  { texts: before, steps, found: earlier }: ShiftedFrame,
  { part, sheet: copy }: SheetAddEntry,
  step: Step,
  { viewOf, calcOver }: Ways,
): ShiftedFrame {
  const { c: change, target, sheet } = step;
  const was = before.get(part) ?? original(rail, part).text;
  // Nothing in a copy's text reads another sheet added here.
  const reads = target.orig !== null;
  const now = reads ? shiftFormulasOn(was, change, naming(target.name)) : was;
  const texts = new Map(without);
  if (now !== was || before.has(part)) texts.set(part, now);
  const moving = reads ? movedFormulas(calcOver(rail, viewOf(rail, before), before), [copy], sheet, change) : [];
  const own = earlier.filter(one => one.now.sheet === copy);
  return {
    texts,
    steps: [...steps, { ...step, texts }],
    found: [...others, ...own, ...moving.map(cell => ({ now: cell, opened: cell }))],
  };
}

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
