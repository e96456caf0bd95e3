/**
 * Whether rows or columns may be inserted or deleted: asked before any such change exists, answered with one sentence or
 * nothing. A change passes only where every consequence of it across the workbook is one that the writers carry out
 * exactly as Excel does.
 */
import { FACTS } from '../formula/functions/index.ts';
import { isPlain } from '../formula/plain.ts';
import { formulasIn } from '../formula/reads.ts';
import { parseFormula } from '../formula/references.ts';
import { bodyOf, pivotIn, tableIn } from '../formula/tables.ts';
import type { FormulaRecord, FormulaScan, SheetSpan } from '../formula/types.ts';
import { counted } from '../numbers/drawnumber.ts';
import { areaText } from '../read/areas.ts';
import { partText } from '../read/parts.ts';
import { parseRange, parseRef, scanSheet } from '../read/sheet.ts';
import { findTag, findTags } from '../read/tags.ts';
import type { Area, BookSheet, CellPlace, OpenedBook, ScannedSheet, SheetKey } from '../read/types.ts';
import { cellRef, colNumber } from '../read/view.ts';
import { contentTypesOf, partsBehind } from '../read/workbook.ts';
import { colsMove } from './columns.ts';
import { closeOf } from './elements.ts';
import { cellFormulas, formulaElements, mayNameSheets, placedFormulas, sharedProblem } from './formulaelements.ts';
import { SheetMoves, STILL } from './linemoves.ts';
import { editable } from './place.ts';
import {
  axisEnd,
  cutsThrough,
  lastLine,
  moveArea,
  moveIndex,
  type OnSheet,
  overlaps,
  shiftFormula,
} from './refshift.ts';
import { DRAWING_TYPES, shapeLinks } from './shapelinks.ts';
import { decodeFormula, mentions, sameName } from './sheetnames.ts';
import { topLevelFrom } from './sheetxml.ts';
import { type Anchored, anchoredIn, isInWay, thingLines } from './shiftanchors.ts';
import { afterCells } from './shiftaround.ts';
import { boundProblem, unmovedOn } from './shiftbeside.ts';
import { CellFinder } from './shiftcells.ts';
import {
  CHART_FORMULAS,
  CHART_TYPE,
  CHARTEX_TYPE,
  movedTable,
  SHEET_FORMULAS,
  type SheetParts,
  sheetParts,
  shiftElements,
  TABLE_FORMULAS,
  TABLE_TYPE,
  vmlShapes,
} from './shiftparts.ts';
import { movedSource, PIVOT_CACHE_TYPE, pivotInWay } from './shiftpivots.ts';
import { anchoredProblem } from './shiftrules.ts';
import {
  arrayCut,
  cellsPushed,
  chartLoses,
  columnsUnread,
  elementStays,
  filteredGone,
  filterGone,
  formulaUnread,
  nameMoves,
  nameUnread,
  newerChartStays,
  noteBoxPushed,
  notePushed,
  panesCut,
  pivotLoses,
  readingPushed,
  ruleParts,
  runInWay,
  shapeLoses,
  sortGone,
  sparklineLoses,
  thingInWay,
  thingsStay,
} from './shiftwords.ts';
import { emptiedSparkline } from './sparklines.ts';
import { applySplices } from './splice.ts';
import type { LineChange, ShiftTarget } from './types.ts';
import { casesIn, casesProblem, whatIfProblem } from './whatiftables.ts';

export { startUpper } from './shiftwords.ts';

/** The workbook as a change finds it; its sheets are those it was opened with. */
export type ShiftBook = Pick<OpenedBook, 'pkg' | 'sheets' | 'workbookPart'>;

/** Where a formula of the workbook stands. */
export type FormulaPlace =
  /** `ref` says where a cell's stood as opened, unless it was `typed` here. */
  | { readonly kind: 'sheet'; readonly sheet: SheetKey; readonly ref: string; readonly typed?: true }
  /** A rule's or a dropdown's. */
  | { readonly kind: 'sheet'; readonly sheet: SheetKey; readonly ref: null; readonly dropdown: boolean }
  /** `local` is the place of the sheet that a name of one sheet belongs to. */
  | { readonly kind: 'name'; readonly name: string; readonly local: SheetKey | null }
  /** `at` is its place among the formulas of the part. */
  | { readonly kind: 'chart' | 'table'; readonly part: string; readonly at: number };

export type BookFormula = { readonly where: FormulaPlace; readonly text: string; readonly parsed: FormulaScan };

export type ShiftContext = {
  readonly book: ShiftBook;
  /** With its name now, for sentences. */
  readonly sheet: ShiftTarget & { readonly shown: string };
  /** Every formula of the workbook as opened, and of the sheets copied since. */
  readonly formulas: readonly BookFormula[];
  /** Where a formula stands, in words. */
  readonly whereOf: (formula: BookFormula) => string;
  /** A run of sheets by their names now; as formulas write it where none was renamed. */
  readonly runSaid?: (run: SheetSpan) => string;
  /** Whether anything works with a name; all do where this is not known. */
  readonly isNameRead?: (name: string) => boolean;
  /** Panes were set here in place of the file's, which no longer show. */
  readonly panesSet?: boolean;
  /** The sheet's own filter was set here: what stands in its place answers for itself. */
  readonly filterSet?: boolean;
  /** The cells of notes that were taken away here: the file still has them, and they may go with their lines. */
  readonly notesGone?: ReadonlySet<string>;
  /** The numbers of the file's things on the sheet that were taken away or put elsewhere here. */
  readonly thingsAside?: ReadonlySet<number>;
  /** Its saved cases were set here: what stands in their place answers for itself. */
  readonly casesSet?: boolean;
  /** The parts of charts that were taken away here. */
  readonly chartsGone?: ReadonlySet<string>;
  /** The shapes that were taken away here, each as its drawing's part, a colon and its number. */
  readonly shapesGone?: ReadonlySet<string>;
  /** Whether a cell of the file was emptied here. */
  readonly isEmptied?: (cell: CellPlace) => boolean;
  /** The scan of the sheet's text, and the formulas of its cells, where the caller has them. */
  readonly scan?: ScannedSheet;
  readonly cells?: readonly FormulaRecord[] | null;
};

/** How many lines one change may insert: each is written out. */
const MAX_INSERT = { row: 1000, col: 256 } as const;

/** The test for references that name a sheet, and no run of sheets. */
export const naming =
  (name: string): OnSheet =>
  (sheet: SheetSpan | null) =>
    sheet !== null && sheet.to === null && sameName(sheet.from, name);

/** The test for references from the sheet itself: those without a prefix, and those that name it. */
export const ownOrNaming = (name: string): OnSheet => {
  const names = naming(name);
  return sheet => sheet === null || names(sheet);
};

// ---- Functions called ----

/** The functions that a formula calls, in the order written, in capitals and without the file's prefixes. */
function callsIn(text: string): string[] {
  const bare = text.replace(/"(?:[^"]|"")*"|'(?:[^']|'')*'/g, quoted => quoted.charAt(0).repeat(2));
  return [...bare.matchAll(/([\p{L}_][\p{L}\p{N}_.]*)\s*\(/gu)].map(([, name]) =>
    name!.toUpperCase().replace(/^(?:_XLFN\.|_XLWS\.)+/, ''),
  );
}

type FoundCall = { readonly formula: BookFormula; readonly fn: string; readonly words: string };

/** The formulas that call one of some functions, and which. */
function* callsAmong(formulas: readonly BookFormula[], words: ReadonlyMap<string, string>): Generator<FoundCall> {
  const some = new RegExp([...words.keys()].join('|'), 'i');
  for (const formula of formulas) {
    const fn = some.test(formula.text) ? callsIn(formula.text).find(name => words.has(name)) : undefined;
    if (fn !== undefined) yield { formula, fn, words: words.get(fn)! };
  }
}

export const firstCall = (formulas: readonly BookFormula[], words: ReadonlyMap<string, string>): FoundCall | null =>
  callsAmong(formulas, words).next().value ?? null;

const CHOOSES_CELLS: ReadonlyMap<string, string> = new Map(
  [...FACTS].flatMap(([name, { lines }]) => (lines === undefined ? [] : [[name, lines]])),
);

/** What was found in a list of formulas, for as long as that list is kept. */
const choosers = new WeakMap<readonly BookFormula[], readonly FoundCall[]>();

/**
 * The formulas that choose the cells they read: those behind names, then the first of all others. A dropdown's is asked anew
 * whenever its list is opened and stores no answer: it keeps none of them.
 */
function choosersIn(formulas: readonly BookFormula[]): readonly FoundCall[] {
  const known = choosers.get(formulas);
  if (known) return known;
  const isName = ({ where }: BookFormula): boolean => where.kind === 'name';
  const isDropdown = ({ where }: BookFormula): boolean =>
    where.kind === 'sheet' && where.ref === null && where.dropdown;
  const other = firstCall(
    formulas.filter(formula => !isName(formula) && !isDropdown(formula)),
    CHOOSES_CELLS,
  );
  const found = [...callsAmong(formulas.filter(isName), CHOOSES_CELLS), ...(other ? [other] : [])];
  choosers.set(formulas, found);
  return found;
}

// ---- The question ----

/** The sheet that changes, read once for every step. */
type Subject = ShiftContext & {
  readonly change: LineChange;
  readonly text: string;
  readonly scan: ScannedSheet;
  readonly cells: readonly FormulaRecord[];
  /** Where everything after the cells begins. */
  readonly tail: number;
  readonly parts: SheetParts;
  /** What lies on the sheet by its cells; null when a corner cannot be read. Tens of thousands are read once. */
  readonly things: () => readonly Anchored[] | null;
  /** The sheet's present name, in quotation marks. */
  readonly S: string;
};

type Step = (subject: Subject) => string | null;

/** A change at several places in few words: from the first line that it reaches, and how many lines there are in all. */
export const wholeOf = (places: readonly LineChange[]): LineChange => ({
  ...places[0]!,
  at: Math.min(...places.map(place => place.at)),
  count: places.reduce((sum, place) => sum + place.count, 0),
});

/**
 * Why the change cannot be made, in one sentence, or null when it can. Of a change at several places, told as the sheet
 * stands now, nothing is asked twice that is the same for all.
 */
export function shiftProblem(context: ShiftContext, asked: LineChange | readonly LineChange[]): string | null {
  const places = [asked].flat();
  const whole = wholeOf(places);
  const lines = whole.axis === 'row' ? 'rows' : 'columns';
  const S = `"${context.sheet.shown}"`;
  const early =
    places.map(place => sizeProblem(place, lines)).find(problem => problem !== null) ??
    (context.sheet.orig === null ? null : boundProblem(context.book.pkg, context.sheet.name)) ??
    chooserProblem(context) ??
    runProblem(context, S) ??
    nameProblem(context, S);
  if (early !== null) return early;

  const { pkg } = context.book;
  const text = partText(pkg, context.sheet.part);
  const scan = context.scan ?? scanSheet(text);
  const unwritable = editable(text, scan);
  if (unwritable !== null) return unwritable;
  const tail = afterCells(text, scan.rows.at(-1)?.end);
  const parts = sheetParts(pkg, context.sheet.part);
  let things: readonly Anchored[] | null | undefined;
  const subject: Subject = {
    ...context,
    change: whole,
    text,
    scan,
    cells: context.cells ?? placedFormulas({ text, scan, formulas: formulasIn(text) }),
    tail,
    parts,
    things: () => (things === undefined ? (things = thingsOf(context.book, parts)) : things),
    S,
  };
  for (const [step, meets] of STEPS) {
    const together = places.length === 1 || meets === 'sheet' || (meets === 'end' && whole.insert);
    for (const change of together ? [whole] : places) {
      const problem = step(change === whole ? subject : { ...subject, change });
      if (problem !== null) return problem;
    }
  }
  return null;
}

function sizeProblem(change: LineChange, lines: string): string | null {
  const { axis, at, count, insert } = change;
  const lies = Number.isInteger(at) && Number.isInteger(count) && count >= 1 && at >= 1;
  if (!lies || lastLine(change) > axisEnd(change)) return `Those are not ${lines} on this sheet.`;
  if (!insert || count <= MAX_INSERT[axis]) return null;
  return `That is ${counted(count)} ${lines}. This app inserts up to ${counted(MAX_INSERT[axis])} at a time.`;
}

/** A name that nothing reads moves like any other, whatever stands behind it. */
function chooserProblem({ formulas, whereOf, isNameRead }: ShiftContext): string | null {
  const found = choosersIn(formulas).find(
    ({ formula: { where } }) => where.kind !== 'name' || isNameRead?.(where.name) !== false,
  );
  if (found === undefined) return null;
  return (
    `The formula in ${whereOf(found.formula)} uses ${found.fn}, which ${found.words}. ` +
    'Inserting or deleting rows and columns could change what it finds, and this app does not work that out. Do this in Excel.'
  );
}

function runProblem({ book, sheet, formulas, whereOf, runSaid }: ShiftContext, S: string): string | null {
  const { orig } = sheet;
  if (orig === null) return null;
  const indexOf = (name: string): number => book.sheets.findIndex(one => sameName(one.name, name));
  for (const formula of formulas) {
    // A plain one names single sheets.
    if (!formula.text.includes('!') || isPlain(formula.text)) continue;
    for (const { sheet: span, external } of formula.parsed.prefixes) {
      if (external || span === null || span.to === null) continue;
      const from = indexOf(span.from);
      const to = indexOf(span.to);
      if (from < 0 || to < 0 || orig < Math.min(from, to) || orig > Math.max(from, to)) continue;
      return runInWay(whereOf(formula), runSaid?.(span) ?? `${span.from}:${span.to}`, S);
    }
  }
  return null;
}

function nameProblem({ book, sheet }: ShiftContext, S: string): string | null {
  const text = partText(book.pkg, book.workbookPart);
  for (const tag of findTags(text, 'definedName')) {
    if (tag.empty) continue;
    const formula = decodeFormula(text.slice(tag.end, closeOf(text, tag)?.at ?? tag.end));
    const name = (tag.attrs.get('name') ?? '').replace(/^_xlnm\./, '');
    const scan = parseFormula(formula);
    if (scan.bad) {
      if (!mentions(formula, sheet.name)) continue;
      return nameUnread(S, name);
    }
    const fixed = scan.refs.every(({ external, sheet: prefix, abs }) => {
      return external || (prefix !== null && abs.top && abs.bottom && abs.left && abs.right);
    });
    if (!fixed) return nameMoves(name);
  }
  return null;
}

// ---- The sheet itself ----

const holdsThings: Step = ({ things, parts, text, tail, change, S }) => {
  const unmoved = unmovedOn(parts, text, tail, change.axis);
  if (unmoved !== null) return elementStays(S, unmoved);
  return things() === null ? thingsStay(S) : null;
};

const thingsOf = ({ pkg }: ShiftBook, { drawing }: SheetParts): readonly Anchored[] | null =>
  drawing === null || !pkg.has(drawing) ? [] : anchoredIn(partText(pkg, drawing));

const thingsHold: Step = ({ things, change, S, thingsAside }) => {
  const stopped = things()?.find(
    thing => isInWay(thingLines(thing, change.axis), change) && !thingsAside?.has(thing.named().id ?? 0),
  );
  return stopped === undefined ? null : thingInWay(S, stopped.named().name, change);
};

const notesStay: Step = ({ book, parts, change, S, notesGone }) => {
  if (parts.vml === null) return null;
  const { notes, other } = vmlShapes(partText(book.pkg, parts.vml));
  if (other) {
    return `${S} has an old-style control or shape on it, which this app does not move. Insert or delete rows and columns on it in Excel.`;
  }
  const rows = change.axis === 'row';
  for (const { row, col, anchor } of notes) {
    const line = rows ? row : col;
    const to = moveIndex(line + 1, change);
    const cell = cellRef(row + 1, col + 1);
    if (notesGone?.has(cell)) continue;
    if (to === null) {
      if (change.insert) return notePushed(S, cell);
      continue;
    }
    if (!anchor) continue;
    const by = to - 1 - line;
    const corners = rows ? [anchor.numbers[2]!, anchor.numbers[6]!] : [anchor.numbers[0]!, anchor.numbers[4]!];
    if (corners.some(corner => corner + by < 0 || corner + by > axisEnd(change) - 1)) return noteBoxPushed(S, cell);
  }
  return null;
};

const cellsStay: Step = ({ text, scan, change, S }) => {
  if (change.axis === 'col') {
    const cells = new CellFinder(text, scan);
    const last = axisEnd(change) - (change.insert ? change.count : 0);
    for (const row of scan.rows) {
      const own = String(row.r);
      for (const { named, letters, digits, quote } of cells.in(row)) {
        if (!named) {
          return `Row ${row.r} of ${S} was written without cell addresses, so its cells cannot be moved. Insert or delete columns on it in Excel.`;
        }
        if (quote - digits !== own.length || !text.startsWith(own, digits)) {
          return `Row ${row.r} of ${S} holds a cell that says it stands in another row, so its cells cannot be moved. Insert or delete columns on it in Excel.`;
        }
        if (digits - letters === 3 && colNumber(text.slice(letters, digits)) > last) return cellsPushed(S);
      }
    }
    return null;
  }
  if (!change.insert) return null;
  const pushed = scan.rows.findLast(({ start, end, style }) => end > start || style !== null);
  // A row may stand there for its height alone, as other programs write the last one.
  return pushed && pushed.r > axisEnd(change) - change.count ? cellsPushed(S) : null;
};

const columnsMove: Step = ({ text, change, S }) => (change.axis === 'row' || colsMove(text) ? null : columnsUnread(S));

/** Pins of a window that was scrolled on are not the sheet's first lines. */
const panesStay: Step = ({ text, scan, change, S, panesSet }) => {
  if (change.insert || panesSet) return null;
  const pane = findTag(text, 'pane', 0, scan.data.start);
  if (!pane?.attrs.get('state')?.includes('frozen')) return null;
  const frozen = Number(pane.attrs.get(change.axis === 'row' ? 'ySplit' : 'xSplit') ?? 0) || 0;
  const corner = parseRef(findTag(text, 'sheetView', 0, pane.start)?.attrs.get('topLeftCell') ?? 'A1');
  return change.at <= frozen && corner?.[change.axis] !== 1 ? panesCut(S, change) : null;
};

/** Cells worked out together: what-if tables, spills, array formulas; and formulas shared in a way Excel never writes. */
const arraysStay: Step = ({ cells, change, S, isEmptied }) => {
  for (const cell of cells) {
    const { t, area, attrs, ref, dt } = cell;
    if (t === 'normal') continue;
    const parted = t === 'dataTable' && area && dt && !isEmptied?.(cell) ? whatIfProblem(S, area, dt, change) : null;
    if (parted !== null) return parted;
    if (t !== 'array' || !area || !cutsThrough(area, change)) continue;
    // A spill fills its cells anew.
    if (!attrs?.has('cm')) return arrayCut(ref, area);
  }
  const odd = sharedProblem(cells);
  return odd === null
    ? null
    : `The formula in ${odd.ref} of ${S} is shared in a way this app cannot read. Insert or delete rows and columns in Excel.`;
};

/** Letters of shared formulas, counted once for each cell that reads one: five times what any known sheet has. */
const MOST_SHARED = 100_000_000;

const sharedAreFew: Step = ({ cells, S }) => {
  const long = new Map<string | null, number>();
  for (const { t, si, text } of cells) if (t === 'shared' && text !== '') long.set(si, text.length);
  let letters = 0;
  for (const { t, si } of cells) if (t === 'shared') letters += long.get(si) ?? 0;
  return letters <= MOST_SHARED
    ? null
    : `${S} has long formulas that very many cells share, more than this app moves. Insert or delete rows and columns on it in Excel.`;
};

/** Why a table does not simply grow or shrink with lines through it, or null. */
function throughTable({ top, bottom }: Area, change: LineChange): string | null {
  const { axis, at, count, insert } = change;
  if (axis === 'col') return 'Inserting or deleting columns through a table is not built yet.';
  return insert || (at >= top && lastLine(change) <= bottom && count <= bottom - top)
    ? null
    : 'Deleting its headings, its totals or all of its rows is not built yet.';
}

const tablesStay: Step = ({ book, parts, change, S }) => {
  for (const part of parts.tables) {
    const table = tableIn(partText(book.pkg, part));
    if (!table || !(change.insert ? cutsThrough : overlaps)(table.area, change)) continue;
    const why = throughTable(bodyOf(table), change);
    if (why) return `The table "${table.displayName}" is in the way (${areaText(table.area)}). ${why}`;
  }
  // A table that shrank or moved may keep a sort of cells that are not its own.
  const sorted = parts.tables.some(
    part => movedTable(partText(book.pkg, part), area => moveArea(area, change)) === null,
  );
  return sorted ? sortGone(S, change) : null;
};

const casesHold: Step = ({ text, tail, change, S, casesSet }) => {
  const cases = casesSet ? null : findTag(text, 'scenarios', tail);
  return cases && casesProblem(S, casesIn(text, cases), change);
};

const pivotsStay: Step = ({ book, parts, change }) => {
  for (const part of parts.pivots) {
    const table = pivotIn(partText(book.pkg, part));
    const problem = table && pivotInWay(table.name, table.withFilters, change);
    if (problem !== null) return problem;
  }
  return null;
};

/** The note of a sort only says how the list was put in order, and goes with its cells. */
const filtersStay: Step = ({ text: written, tail, change, S, filterSet }) => {
  if (change.insert) return null;
  const replaced = filterSet ? topLevelFrom(written, tail).filter(({ local }) => local === 'autoFilter') : [];
  const spans = replaced.map(({ start: at, end }) => ({ at, end, insert: '' }));
  const text = spans.length === 0 ? written : applySplices(written, spans, 'filter');
  for (const tag of findTags(text, 'autoFilter', tail)) {
    const area = parseRange(tag.attrs.get('ref') ?? '');
    if (area && !moveArea(area, change)) return filterGone(S, change);
  }
  return change.axis === 'col' ? filteredColumn(text, tail, change, S) : null;
};

function filteredColumn(text: string, tail: number, change: LineChange, S: string): string | null {
  for (const filter of findTags(text, 'autoFilter', tail)) {
    const area = parseRange(filter.attrs.get('ref') ?? '');
    if (!area || filter.empty) continue;
    for (const column of findTags(text, 'filterColumn', filter.end, closeOf(text, filter)?.at)) {
      const col = area.left + Number(column.attrs.get('colId') ?? 0);
      if (moveIndex(col, change) === null) return filteredGone(S, col);
    }
  }
  return null;
}

// ---- What reads the sheet ----

/** The other worksheets, which only a sheet of the file can be read by. */
const othersOf = ({ book, sheet }: ShiftContext): readonly (BookSheet & { readonly part: string })[] =>
  sheet.orig === null
    ? []
    : book.sheets.filter(
        (one): one is BookSheet & { readonly part: string } =>
          one.index !== sheet.orig && one.type === 'worksheet' && one.part !== null && book.pkg.has(one.part),
      );

const rulesHold: Step = subject => {
  const { book, sheet, text, tail, change } = subject;
  const own = anchoredProblem(text, change, ownOrNaming(sheet.name), true, tail);
  if (own) return ruleSentence(own, sheet.shown);
  for (const other of othersOf(subject)) {
    const there = partText(book.pkg, other.part);
    if (!mayNameSheets(there)) continue;
    const problem = anchoredProblem(there, change, naming(sheet.name), false, afterCells(there));
    if (problem) return ruleSentence(problem, other.name);
  }
  return null;
};

const ruleSentence = ({ what, sqref }: { readonly what: string; readonly sqref: string }, sheet: string): string =>
  ruleParts(what, `${sheet}!${sqref.trim().split(/\s+/)[0]}`);

const chartsHold: Step = ({ book, sheet, formulas, change, S, chartsGone }) => {
  const typeOf = contentTypesOf(book.pkg);
  for (const name of book.pkg.names()) {
    if (typeOf(name) === CHARTEX_TYPE) {
      // It draws what hidden names stand for, which move as all names do.
      for (const { text } of formulaElements(partText(book.pkg, name), CHART_FORMULAS)) {
        if (text.includes('!') && mentions(text, sheet.name)) return newerChartStays(S);
        const drawn = formulas.find(({ where }) => where.kind === 'name' && sameName(where.name, text));
        if (drawn && shiftFormula(drawn.text, change, naming(sheet.name)).lost) return newerChartStays(S);
      }
    }
    if (typeOf(name) !== CHART_TYPE || chartsGone?.has(name)) continue;
    const { lost, bad } = shiftElements(partText(book.pkg, name), CHART_FORMULAS, formula =>
      shiftFormula(formula, change, naming(sheet.name)),
    );
    if (bad !== null && mentions(bad, sheet.name)) {
      return 'A chart in this workbook has a series written in a way this app cannot read. Insert or delete rows and columns in Excel.';
    }
    if (lost) {
      return chartLoses(S, change);
    }
  }
  return null;
};

/** Shapes that show one of the sheet's cells. */
const shapesHold: Step = ({ book: { pkg }, sheet, change, S, shapesGone }) => {
  const typeOf = contentTypesOf(pkg);
  const own = partsBehind(pkg, [sheet.part]);
  const loses = (part: string): boolean => {
    const on = own.has(part) ? ownOrNaming(sheet.name) : naming(sheet.name);
    return shapeLinks(partText(pkg, part)).some(
      ({ id, formula }) => shiftFormula(formula, change, on).lost && !shapesGone?.has(`${part}:${id}`),
    );
  };
  return pkg.names().some(part => DRAWING_TYPES.has(typeOf(part)) && loses(part)) ? shapeLoses(S, change) : null;
};

/** PivotTables that are made of the sheet's cells. */
const listsHold: Step = ({ book, sheet, change, S }) => {
  if (sheet.orig === null) return null;
  const typeOf = contentTypesOf(book.pkg);
  const moves = new SheetMoves([change]);
  const reads = (span: SheetSpan | null): SheetMoves => (naming(sheet.name)(span) ? moves : STILL);
  const loses = (part: string): boolean =>
    typeOf(part) === PIVOT_CACHE_TYPE && movedSource(partText(book.pkg, part), reads).lost;
  return book.pkg.names().some(loses) ? pivotLoses(S) : null;
};

const sparklinesHold: Step = subject => {
  const { sheet, text, tail, change } = subject;
  const own = emptiedSparkline(text, change, ownOrNaming(sheet.name), true, tail);
  if (own !== null) return sparklineLoses(`${sheet.shown}!${own}`);
  for (const other of othersOf(subject)) {
    const there = partText(subject.book.pkg, other.part);
    if (!there.includes('sparklineGroup')) continue;
    const emptied = emptiedSparkline(there, change, naming(sheet.name), false, afterCells(there));
    if (emptied !== null) return sparklineLoses(`${other.name}!${emptied}`);
  }
  return null;
};

const FORMULAS: ReadonlySet<string> = new Set([...SHEET_FORMULAS, ...TABLE_FORMULAS, 'definedName']);

/** What a reference to the last thousand rows, or the last 256 columns, has in it. */
const NEAR_THE_END = { row: /104[78]\d{3}/, col: /[WX][A-Z]{2}/i } as const;

const endStays: Step = subject => {
  const { book, sheet, text, cells, tail, change, S } = subject;
  if (!change.insert) return null;
  const lost = (formula: string, onSheet: OnSheet): boolean =>
    NEAR_THE_END[change.axis].test(formula) && shiftFormula(formula, change, onSheet).lost;
  const losesIn = (formulas: Iterable<{ readonly text: string }>, onSheet: OnSheet): boolean => {
    for (const formula of formulas) if (lost(formula.text, onSheet)) return true;
    return false;
  };

  const names = naming(sheet.name);
  const loses =
    losesIn(cells, ownOrNaming(sheet.name)) ||
    (NEAR_THE_END[change.axis].test(text.slice(tail)) &&
      losesIn(formulaElements(text, FORMULAS, tail), ownOrNaming(sheet.name))) ||
    othersOf(subject).some(({ part }) => {
      const there = partText(book.pkg, part);
      if (!there.includes('!') || !NEAR_THE_END[change.axis].test(there)) return false;
      return (
        losesIn(cellFormulas(there, scanSheet(there)), names) ||
        losesIn(formulaElements(there, FORMULAS, afterCells(there)), names)
      );
    }) ||
    (sheet.orig !== null &&
      formulaParts(book).some(part => losesIn(formulaElements(partText(book.pkg, part), FORMULAS), names)));
  return loses ? readingPushed(S) : null;
};

/** The parts beside the worksheets that hold formulas. */
function formulaParts({ pkg, workbookPart }: ShiftBook): readonly string[] {
  const typeOf = contentTypesOf(pkg);
  return [workbookPart, ...pkg.names().filter(name => [CHART_TYPE, TABLE_TYPE].includes(typeOf(name) ?? ''))];
}

const allRead: Step = ({ formulas, sheet, whereOf, S }) => {
  for (const formula of formulas) {
    if (isPlain(formula.text) || !formula.parsed.bad) continue;
    const { where } = formula;
    const own = where.kind === 'sheet' && where.sheet === sheet.orig;
    if (own || mentions(formula.text, sheet.name)) {
      return formulaUnread(S, whereOf(formula));
    }
  }
  return null;
};

/**
 * Each step with what it holds a change against: the sheet whatever the lines are, the end of the sheet, over which lines
 * inserted anywhere push others, or what stands at the very lines.
 */
const STEPS: readonly (readonly [Step, 'sheet' | 'end' | 'lines'])[] = [
  [holdsThings, 'sheet'],
  [sharedAreFew, 'sheet'],
  [thingsHold, 'lines'],
  [notesStay, 'end'],
  [cellsStay, 'end'],
  [columnsMove, 'sheet'],
  [panesStay, 'lines'],
  [arraysStay, 'lines'],
  [casesHold, 'lines'],
  [pivotsStay, 'lines'],
  [tablesStay, 'lines'],
  [filtersStay, 'lines'],
  [rulesHold, 'lines'],
  [chartsHold, 'end'],
  [shapesHold, 'end'],
  [listsHold, 'end'],
  [sparklinesHold, 'lines'],
  [endStays, 'end'],
  [allRead, 'sheet'],
];
