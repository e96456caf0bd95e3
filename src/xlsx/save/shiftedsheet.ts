/**
 * A worksheet part held against the opened one after lines were inserted and deleted, on it or on sheets that it reads.
 * Its cells are compared one by one, its columns by what each of them is, and every other element to the last character
 * but for the places that name cells.
 */
import { addAll, highest } from '../read/lists.ts';
import { colName, scanSheet } from '../read/sheet.ts';
import { attr, findTag, findTags, isTrue, numberAttr } from '../read/tags.ts';
import type { TagRecord } from '../read/types.ts';
import { MAX_COL } from '../read/view.ts';
import type { ReadSheet } from './shiftcellreader.ts';
import { type CellWords, cellProblems, namesSheets } from './shiftedcells.ts';
import { type Child, listWords, type Places, placesIn } from './shiftedlists.ts';
import { A1, viewPlaces } from './shiftedviews.ts';
import { areaAfter, type Moves, type SheetLines } from './shiftmoves.ts';
import { areaIn, differences, type Place, sameAttrs, saysAreas, valuePlace, writtenOnce } from './shiftread.ts';
import { cellsEnd, childrenIn, cutOut, endOf, innerOf, type Span, spanAt, spanOf } from './text.ts';

/** A sheet by its part and the name that formulas know it by. */
export type NamedSheet = { readonly part: string; readonly name: string };

export function shiftedSheetProblems(
  { part, name }: NamedSheet,
  was: string,
  now: string,
  moves: Moves,
): readonly string[] {
  const lines = moves.linesOf(part);
  if (lines.still && was === now && !namesSheets(was)) return [];
  const says = lines.still ? readerWords(name) : changedWords(name);
  const [old, got] = [readSheet(was), readSheet(now)];
  const reads = moves.readsOf(part);
  const context = { text: was, lines, reads, moves, saysFormula: says.ruleReads };
  const placesOf = (child: Child): Places =>
    child.start < old.scan.data.start ? headPlaces(was, child, lines) : placesIn(context, child);
  return [
    ...cellProblems({ was: old, now: got, lines, reads, says }),
    ...[...columnProblems(old, got, lines), ...elementProblems(old, got, placesOf, says)].map(says.sheet),
  ];
}

const readSheet = (text: string): ReadSheet => ({ text, scan: scanSheet(text) });

// ---- What is said -------------------------------------------------------------------------------------------------------

type Words = CellWords & {
  readonly ruleReads: (what: string) => string;
  /** An element changed in more than its places; null for the sheet's own tag, or what stands between its elements. */
  readonly element: (local: string | null) => string;
};

const changedWords = (name: string): Words => ({
  rowMissing: (was, to) => `${name}: row ${was} is not at row ${to}`,
  rowChanged: (was, to) => `${name}: row ${was}, now ${to}, is not as it was`,
  rowAdded: row => `${name}: row ${row} is there, and the change made no row there`,
  missing: (was, to) => `${name}: ${was} is not at ${to}`,
  added: ref => `${name}: ${ref} is there, and the change made no cell there`,
  changed: (was, to) => `${name}: ${was}, now ${to}, is not as it was`,
  formulaGone: (was, to) => `${name}: ${was}, now ${to}, lost its formula`,
  formulaCame: (was, to) => `${name}: ${was}, now ${to}, has a formula it did not have`,
  firstMissing: (_, to) => `${name}: ${to} is a copy of a shared formula whose first cell is missing`,
  reads: (was, to) => `${name}: ${to}'s formula does not read what ${was}'s did`,
  formulaChanged: (_, to) => `${name}: ${to}'s formula changed in more than where it reads`,
  kind: (_, to, kind) => `${name}: ${to}'s formula is no longer ${kind}`,
  array: (_, to) => `${name}: ${to}'s array is not where the change puts it`,
  sheet: phrase => `${name}: ${phrase}`,
  ruleReads: what => `a formula of its ${what} does not read what it did`,
  element: local =>
    (local && elementWords(local)) ??
    'something besides its cells, columns, views and the lists that hold cell addresses changed',
});

function elementWords(local: string): string | null {
  if (local === 'dimension') return 'its dimension is not where the change puts it';
  return local === 'sheetViews' ? 'a view changed' : listWords(local);
}

/** Of a sheet that only reads others: its own cells stay as they are. */
function readerWords(name: string): Words {
  const cells = (): string => `${name}: its cells are not the ones it had`;
  const rows = (): string => `${name}: its rows changed`;
  const changed = (was: string): string => `${name}!${was} changed in more than where its formula reads`;
  const reads = (was: string): string => `${name}!${was}'s formula does not read what it did`;
  const formula = (was: string): string => `${name}!${was}'s formula changed in more than where it reads`;
  return {
    rowMissing: rows,
    rowChanged: rows,
    rowAdded: rows,
    missing: cells,
    added: cells,
    changed,
    formulaGone: changed,
    formulaCame: changed,
    firstMissing: reads,
    reads,
    formulaChanged: formula,
    kind: formula,
    array: formula,
    sheet: phrase => `${name}: ${phrase}`,
    ruleReads: () => "a rule's or dropdown's formula does not read what it did",
    element: () => 'something besides where its formulas read changed',
  };
}

// ---- Everything but cells and columns -------------------------------------------------------------------------------------

/** The sheet's own elements, that of its cells as its start tag alone, and the text around them all. */
function elementsOf({ text, scan }: ReadSheet): { readonly children: readonly Child[]; readonly around: string } {
  const table = findTag(text, 'sheetData');
  const children = [...childrenIn(text, findTag(text, 'worksheet')?.end ?? 0, table?.start ?? text.length)];
  const cells: Span[] = [];
  if (table !== null) {
    const { start, end } = table;
    children.push({ start, end, text: text.slice(start, end), tag: table });
    if (!table.empty) cells.push([end, scan.data.end]);
    addAll(children, childrenIn(text, cellsEnd(text, table, scan), text.length));
  }
  return { children, around: cutOut(text, [...children.map(spanOf), ...cells]) };
}

function elementProblems(old: ReadSheet, got: ReadSheet, placesOf: (child: Child) => Places, says: Words): string[] {
  const [before, after] = [elementsOf(old), elementsOf(got)];
  const changed = ({ tag }: Child): string => says.element(tag.local);
  const problems: string[] = before.around === after.around ? [] : [says.element(null)];
  let at = 0;
  for (const child of before.children) {
    const places = placesOf(child);
    if (places === null) continue;
    let to = at;
    while (to < after.children.length && after.children[to]?.tag.name !== child.tag.name) to++;
    const other = after.children[to];
    // Columns are compared apart, and their list goes with the last that is sized.
    const columns = child.tag.local === 'cols';
    if (other === undefined) {
      if (!columns) problems.push(changed(child));
      continue;
    }
    addAll(problems, after.children.slice(at, to).map(changed));
    const spans: readonly Span[] = [child, other].map(spanOf);
    if (!columns) addAll(problems, differences(old.text, got.text, places, changed(child), ...spans));
    at = to + 1;
  }
  return [...problems, ...after.children.slice(at).map(changed)];
}

// ---- The dimension and the views ------------------------------------------------------------------------------------------

function headPlaces(text: string, { tag, end }: Child, lines: SheetLines): Places {
  if (lines.still) return [];
  if (tag.local === 'dimension') return dimensionPlaces(text, tag, lines);
  if (tag.local !== 'sheetViews') return [];
  return findTags(text, 'sheetView', tag.end, end).flatMap(view => viewPlaces(text, view, lines));
}

/** Around all cells there are; "A1" once nothing is left of them. */
function dimensionPlaces(text: string, tag: TagRecord, { changes }: SheetLines): Place[] {
  const opened = areaIn(attr(tag, 'ref'));
  const area = changes.reduce((now, change) => areaAfter(now, change) ?? A1, opened ?? A1);
  // One that said no block stays, or says one once cells were put in.
  const right = (now: string, was: string): boolean =>
    saysAreas(now, was, [area]) || (opened === null && (now === was || areaIn(now) !== null));
  return valuePlace(text, tag, 'ref', right, 'its dimension is not where the change puts it');
}

// ---- Columns --------------------------------------------------------------------------------------------------------------

type Column = { readonly min: number; readonly max: number; readonly tag: TagRecord };

const OWN_COLUMNS = ['min', 'max'];

function columnProblems(was: ReadSheet, got: ReadSheet, { cols }: SheetLines): string[] {
  const [before, after] = [columnsOf(was), columnsOf(got)];
  if (before.text === after.text && cols.still) return [];
  const problems: string[] = [];
  if (after.lists > 0 && after.columns.length === 0) problems.push('it keeps an empty list of cols');
  const around = after.lists > 0 && before.around !== after.around;
  const whole = ({ tag, max }: Column): boolean =>
    innerOf(got.text, tag).trim() === '' &&
    max <= MAX_COL &&
    OWN_COLUMNS.every(name => tag.attrs.has(name)) &&
    writtenOnce(got.text, tag);
  if (around || !after.columns.every(whole)) {
    problems.push('its columns changed in more than where they are');
  }
  if (after.columns.some(({ min, max }, n) => max < min || (n > 0 && min <= (after.columns[n - 1] as Column).max))) {
    problems.push('its columns are out of order, or overlap');
  }

  // The column of the file that each column now was, or was made beside.
  const reach = highest([...before.columns, ...after.columns].map(({ max }) => max));
  const end = Math.min(reach + cols.made.size, MAX_COL);
  const from = new Int32Array(MAX_COL + 1);
  for (let col = 1; col <= end; col++) from[cols.line(col)] = col;
  for (const [col, beside] of cols.made) from[col] = beside;
  const [oldAt, gotAt] = [spanAt(before.columns), spanAt(after.columns)];
  let last: readonly [Column | null, Column | null, boolean] = [null, null, false];
  for (let col = 1; col <= end; col++) {
    const old = oldAt(from[col] as number);
    const now = gotAt(col);
    const made = cols.made.has(col);
    if (old === last[0] && now === last[1] && made === last[2]) continue;
    last = [old, now, made];
    if (!sameColumn(old, now, made)) problems.push(`column ${colName(col)} is not as the change leaves it`);
  }
  return problems.length > 0 || !cols.still ? problems : ['its columns changed in more than where they are'];
}

function columnsOf({ text, scan }: ReadSheet) {
  const lists = findTags(text, 'cols', 0, scan.data.start);
  const columns = lists.flatMap(list => findTags(text, 'col', list.end, endOf(text, list)));
  const spans = columns.map((tag): Span => [tag.start, endOf(text, tag)]);
  const whole = lists.map(list => text.slice(list.start, endOf(text, list))).join('');
  const first = lists[0]?.start ?? 0;
  const end = lists.length === 0 ? 0 : endOf(text, lists.at(-1) as TagRecord);
  return {
    text: whole,
    lists: lists.length,
    around: cutOut(text.slice(0, end), [[0, first], ...spans]),
    columns: columns.map((tag): Column => {
      const min = numberAttr(tag, 'min') || 1;
      return { min, max: numberAttr(tag, 'max') || min, tag };
    }),
  };
}

/** A new column is like the one beside it, but never hidden. */
function sameColumn(old: Column | null, got: Column | null, made: boolean): boolean {
  const attrs = old?.tag.attrs;
  const hidden = isTrue(attrs?.get('hidden') ?? null);
  // A hidden column of the standard width is stored with none, and the one beside it is a standard column.
  const was = made && hidden && Number(attrs?.get('width')) === 0 ? undefined : attrs;
  const now = got?.tag.attrs;
  if (was === undefined || now === undefined) return was === now;
  return (
    sameAttrs(was, now, made ? [...OWN_COLUMNS, 'hidden'] : OWN_COLUMNS) && !(made && isTrue(now.get('hidden') ?? null))
  );
}
