/**
 * Who reads this cell? Before a cell may change, every formula of the workbook is read once and the blocks it may read
 * are kept, so that each cell's question looks at a few of them.
 *
 * It has to be safe, not exact: every doubt widens the answer to a whole sheet or the whole workbook, with the formula
 * that caused it. Taking nothing for an answer where the question could not be answered is how a stale total is written.
 */
import { blockAround, blocksAround, byPlace, oneCell, sameArea } from '../read/areas.ts';
import { firstNot } from '../read/ordered.ts';
import { parseRange, parseRef } from '../read/sheet.ts';
import { attr, decodeText, findTag, flagAttr, readTag } from '../read/tags.ts';
import type { OpenedBook, TagRecord } from '../read/types.ts';
import { MAX_COL, MAX_ROW } from '../read/view.ts';
import { AreaIndex } from './areaindex.ts';
import { FilledDown } from './filleddown.ts';
import { NumberList } from './numberlist.ts';
import { apart, Recent } from './recent.ts';
import { type FormulaSaid, formulaInPart, PLAIN } from './records.ts';
import { parseFormula } from './references.ts';
import { structuredArea } from './structured.ts';
import { namesOf, objectsOf } from './tables.ts';
import type {
  Area,
  CellPlace,
  DefinedName,
  FormulaInPart,
  FormulaRecord,
  OffsetStart,
  Reader,
  ReadsAnswer,
  ReadsIndex,
  ScannedRef,
  SheetObjects,
  SheetSpan,
  TableRecord,
  WhatIfSettings,
  WholeRead,
  WholeWhy,
} from './types.ts';

export { specItems, structuredArea } from './structured.ts';
export { namesOf, objectsOf } from './tables.ts';

// ---------------------------------------------------------------- a sheet's formulas

export type SheetFormulas = {
  readonly formulas: readonly FormulaRecord[];
  /** Some formula's cell has no address that reads. */
  readonly unplaced: boolean;
};

/** A sheet's formulas with their places in the part. */
export type PartFormulas = Omit<SheetFormulas, 'formulas'> & { readonly formulas: readonly FormulaInPart[] };

/** A comment may hold what looks like a formula. Blanks take its place, so that all else stands where it did. */
function withoutComments(text: string): string {
  // "<" is everywhere, and a text is looked for by its first letter.
  if (!text.includes('!--')) return text;
  // What CDATA holds may look like the beginning of one.
  return text.replace(/<!\[CDATA\[.*?\]\]>|<!--.*?(?:-->|$)/gs, found =>
    found.startsWith('<!--') ? ' '.repeat(found.length) : found,
  );
}

/** Every formula element of a worksheet part with its cell, in the part's order. Cells without a formula are never read. */
export function formulasIn(part: string): PartFormulas {
  const text = withoutComments(part);
  const formulas: FormulaInPart[] = [];
  let unplaced = false;
  const data = findTag(text, 'sheetData');
  if (data === null || data.empty) return { formulas, unplaced };
  const prefix = data.name.slice(0, -data.local.length);
  const close = text.indexOf(`</${data.name}>`, data.end);
  const end = close < 0 ? text.length : close;
  const formulaMark = `<${prefix}f`;
  const cellMark = `<${prefix}c`;
  const closing = `</${prefix}f`;
  // Every cell has a "<" or more, and few sheets have many letters "f".
  const nextFormula = (start: number): number => {
    if (prefix !== '') return text.indexOf(formulaMark, start);
    let at = text.indexOf('f', start + 1);
    while (at >= 0 && text.charCodeAt(at - 1) !== LT) at = text.indexOf('f', at + 1);
    return at < 0 ? -1 : at - 1;
  };

  /** By column, the last text: in a table every row often has the very same. */
  const texts: (readonly [written: string, content: string] | undefined)[] = [];
  const textOf = (col: number, written: string): string => {
    const last = texts[col];
    if (last?.[0] === written) return last[1];
    const own = apart(written);
    const content = decodeText(own);
    texts[col] = [own, content];
    return content;
  };
  /** The last cell before `from`, where the search last stood. */
  let cellStart = -1;
  let from = data.end;
  let closed = true;
  for (let at = nextFormula(from); at >= 0 && at < end; at = nextFormula(from)) {
    const before = text.slice(from, at).lastIndexOf(cellMark);
    if (before >= 0) cellStart = from + before;
    from = at + formulaMark.length;
    if (!endsName(text.charCodeAt(from))) continue;
    const tag = text.charCodeAt(from) === GT ? bareTag(`${prefix}f`, at, from + 1) : readTag(text, at);
    if (tag === null) continue;
    from = tag.end;
    const cell = cellStart < 0 ? null : cellAt(text, cellStart, `${prefix}c`);
    if (cell === null) {
      unplaced = true;
      continue;
    }
    let content = '';
    let to = tag.end;
    if (!tag.empty && closed) {
      const stop = text.indexOf(closing, tag.end);
      closed = stop >= 0;
      if (closed) {
        content = textOf(cell.col, text.slice(tag.end, stop));
        from = stop;
        to = stop;
      }
    }
    const said = tag.attrs.size === 0 && cell.attrs === null ? PLAIN : saidBy(tag, cell.attrs);
    formulas.push(formulaInPart(cell.row, cell.col, content, said, tag.end, to));
  }
  return { formulas, unplaced };
}

const LT = 60;
const GT = 62;
const NO_ATTRS: TagRecord['attrs'] = new Map();

/** A start tag without attributes, as most formulas have. */
const bareTag = (name: string, start: number, end: number): TagRecord => ({
  name,
  local: 'f',
  attrs: NO_ATTRS,
  start,
  end,
  empty: false,
});

function saidBy(tag: TagRecord, attrs: FormulaRecord['attrs']): FormulaSaid {
  const t = attr(tag, 't') ?? 'normal';
  return {
    t,
    area: parseRange(attr(tag, 'ref')),
    si: attr(tag, 'si'),
    ca: flagAttr(tag, 'ca'),
    dt: t === 'dataTable' ? whatIfOf(tag) : null,
    attrs,
  };
}

/** A cell's place, and its attributes when it carries `cm` or `vm`. */
type PlacedCell = CellPlace & Pick<FormulaRecord, 'attrs'>;

const ADDRESS = '<c r="';
const QUOTATION = 34;
const M = 109;

/** Where a cell's address ends that is written first of all in its tag; -1 where it is not, or `cm` or `vm` may follow. */
function addressEnd(text: string, at: number): number {
  if (!text.startsWith(ADDRESS, at)) return -1;
  let end = at + ADDRESS.length;
  while (text.charCodeAt(end) > QUOTATION) end++;
  for (let code = 0, i = end; code !== GT; code = text.charCodeAt(++i)) if (code === M || i >= text.length) return -1;
  return end;
}

/** The cell whose tag begins at a place; null where it has no address that reads, or is none of that name. */
function cellAt(text: string, at: number, name: string): PlacedCell | null {
  const end = name === 'c' ? addressEnd(text, at) : -1;
  const tag = end < 0 ? readTag(text, at) : null;
  const place =
    end >= 0 ? parseRef(text.slice(at + ADDRESS.length, end)) : tag?.name === name ? parseRef(attr(tag, 'r')) : null;
  if (place === null) return null;
  const marked = tag !== null && (tag.attrs.has('cm') || tag.attrs.has('vm'));
  return { row: place.row, col: place.col, attrs: marked ? tag.attrs : null };
}

/** White space, ">" or "/": the element's name ends here. */
const endsName = (code: number): boolean => code === 62 || code === 47 || code === 32 || (code >= 9 && code <= 13);

export function whatIfOf(tag: Parameters<typeof attr>[0]): WhatIfSettings {
  const input = (name: string): CellPlace | null => parseRef(attr(tag, name));
  return {
    twoWay: flagAttr(tag, 'dt2D'),
    row: flagAttr(tag, 'dtr'),
    r1: input('r1'),
    r2: input('r2'),
    gone: flagAttr(tag, 'del1') || flagAttr(tag, 'del2'),
  };
}

// ---------------------------------------------------------------- what one text reads

type Block = Area & { readonly sheet: number };

/** A null sheet is the whole workbook. */
type Widened = { readonly sheet: number | null; readonly why: WholeWhy };

type Reads = {
  readonly blocks: Block[];
  readonly whole: Widened[];
  /** Names a spill, or uses a name that does. */
  spills: boolean;
  /** The references of a text that names nothing else. */
  readonly refs?: readonly SheetsRef[];
};

/** A reference, and the sheets that it reads. */
type SheetsRef = { readonly ref: ScannedRef; readonly sheets: readonly number[] };

/** One of the blocks read: cells of a table on the row that the formula stands on. */
type RowBlock = { readonly at: number; readonly table: TableRecord; readonly spec: string };

/** The cells a shared formula's copies stand on, as offsets from the cell its text is written for. */
type Shift = { readonly top: number; readonly left: number; readonly bottom: number; readonly right: number };

const NO_SHIFT: Shift = { top: 0, left: 0, bottom: 0, right: 0 };

type Expansion = {
  /** The sheet an unprefixed reference means. */
  readonly sheet: number;
  /** The formula's own sheet and cell, and how far its copies stand from it. */
  readonly home: number;
  readonly row: number;
  readonly col: number;
  readonly shift: Shift;
  /** The names this text was reached through. */
  readonly within: readonly DefinedName[];
  /** Set when the answer holds for this formula only, or was cut short at a name that refers to itself. */
  own: boolean;
  /** The blocks that are others on every row, where the answer is otherwise the same for every formula. */
  readonly ofRow: RowBlock[];
};

/** Names inside each other that are followed; a formula is worked out through fewer. */
const MAX_NAMES_DEEP = 40;

/** Names followed for one formula: only names made to refer to each other many times over need more. */
const MAX_NAMES = 2_000;

/** What is known of the workbook while formulas are read. */
class Readings {
  readonly objects: SheetObjects;
  readonly names: ReadonlyMap<string, readonly DefinedName[]>;
  readonly #sheets: ReadonlyMap<string, number>;
  readonly #areas = new Map<TableRecord, Map<string, Area | null | 'its rows'>>();
  /** By name and the sheet it is used on; a name reads the same for every formula there. */
  readonly #known = new Map<DefinedName, Map<number, Reads>>();
  /** What references alone read, by sheet: filled down, they only move. */
  readonly #filled = new Map<number, FilledDown<readonly SheetsRef[]>>();
  /** By sheet and text: what a formula reads from whatever cell of its sheet. */
  readonly #anywhere = new Map<number, Recent<Reads & { readonly ofRow: readonly RowBlock[] }>>();
  #followed = 0;

  constructor(
    objects: SheetObjects,
    names: ReadonlyMap<string, readonly DefinedName[]>,
    sheets: ReadonlyMap<string, number>,
  ) {
    this.objects = objects;
    this.names = names;
    this.#sheets = sheets;
  }

  ofFormula(formula: FormulaRecord, sheet: number, shift: Shift): Reads {
    if (shift !== NO_SHIFT) return this.#anew(formula, sheet, shift);
    const filled = this.#filled.get(sheet) ?? new FilledDown();
    this.#filled.set(sheet, filled);
    const known = filled.find(formula);
    if (known !== null) return { blocks: movedDown(known.learnt, formula.row - known.row), whole: [], spills: false };
    const reads = this.#anew(formula, sheet, shift);
    if (reads.refs !== undefined) filled.keep(formula, reads.refs);
    return reads;
  }

  #anew({ text, row, col }: FormulaRecord, sheet: number, shift: Shift): Reads {
    const onSheet = this.#anywhere.get(sheet) ?? new Recent<Reads & { readonly ofRow: readonly RowBlock[] }>();
    this.#anywhere.set(sheet, onSheet);
    const known = shift === NO_SHIFT ? onSheet.get(text) : undefined;
    if (known !== undefined) {
      if (known.ofRow.length === 0) return known;
      const blocks = known.blocks.slice();
      for (const { at, table, spec } of known.ofRow) {
        const area = structuredArea(table, spec, row, row);
        if (area !== null) blocks[at] = blockOf(table.sheet, area);
      }
      return { ...known, blocks };
    }
    this.#followed = 0;
    const at: Expansion = { sheet, home: sheet, row, col, shift, within: [], own: false, ofRow: [] };
    const reads = this.#ofText(text, at);
    if (shift === NO_SHIFT && !at.own) onSheet.set(text, { ...reads, ofRow: at.ofRow });
    return reads;
  }

  /** Recording stops at the first thing that makes the whole workbook read. */
  #ofText(text: string, at: Expansion): Reads {
    const scan = parseFormula(text);
    const spills = scan.refs.some(ref => ref.spill) || /ANCHORARRAY\(/i.test(text);
    const reads: Reads = { blocks: [], whole: [], spills };
    if (scan.bad) return everythingToo(reads, 'unreadable');

    const inName = at.within.length > 0;
    const refs: SheetsRef[] = [];
    for (const ref of scan.refs) {
      if (ref.external) continue;
      const sheets = this.#span(ref.sheet, at.sheet);
      if (sheets === null) return everythingToo(reads, 'unknown sheet');
      const { top, left, bottom, right } = ref.abs;
      const relative = inName && !(top && left && bottom && right);
      const area = relative ? null : moved(ref, at.shift);
      refs.push({ ref, sheets });
      for (const sheet of sheets) {
        if (area === null) reads.whole.push({ sheet, why: 'relative name' });
        else if (!isNamed(reads.blocks, sheet, area)) reads.blocks.push(blockOf(sheet, area));
      }
    }

    const { tables, names, dynamic, rangeOp } = scan;
    if (tables.length + names.length + dynamic.length === 0 && !rangeOp && !spills) return { ...reads, refs };

    for (const { table: name, spec } of scan.tables) {
      const table = this.#tableOf(name, at);
      if (table === null) return everythingToo(reads, 'unknown table');
      const area = this.#ofTable(table, spec, at);
      if (name === null) at.own = true;
      if (this.#areas.get(table)?.get(spec) === 'its rows') {
        // What ":" joins, or a name holds, is found anew for every formula.
        if (inName || scan.rangeOp || area === null) at.own = true;
        else at.ofRow.push({ at: reads.blocks.length, table, spec });
      }
      if (area !== null) reads.blocks.push(blockOf(table.sheet, area));
    }

    for (const { name, sheet } of scan.names) {
      const table = sheet === null ? this.objects.tableNamed(name) : null;
      if (table !== null) {
        const area = structuredArea(table, '[#Data]', 1, MAX_ROW);
        if (area !== null) reads.blocks.push(blockOf(table.sheet, area));
        continue;
      }
      const defined = this.#defined(name, sheet, at.sheet);
      if (defined === null) continue;
      const found = this.#ofName(defined, at);
      for (const block of found.blocks) reads.blocks.push(block);
      for (const whole of found.whole) reads.whole.push(whole);
      if (found.spills) reads.spills = true;
    }

    if (scan.rangeOp) {
      const joined = blocksAround(reads.blocks);
      reads.blocks.push(...joined);
      // How far a spill reaches is not known, so neither is what ":" joins it to.
      if (reads.spills) for (const { sheet } of joined) reads.whole.push({ sheet, why: 'range' });
    }

    for (const { fn, starts } of scan.dynamic) {
      if (fn === 'INDIRECT' || starts.length === 0) return everythingToo(reads, fn);
      for (const each of starts) {
        const sheets = this.#offsetSheets(each, at);
        if (sheets === null) return everythingToo(reads, 'OFFSET');
        for (const sheet of sheets) reads.whole.push({ sheet, why: 'OFFSET' });
      }
    }
    return reads;
  }

  /** What a table's reference names, kept for every formula but where the formula's own rows count. */
  #ofTable(table: TableRecord, spec: string, at: Expansion): Area | null {
    let known = this.#areas.get(table);
    if (known === undefined) {
      known = new Map();
      this.#areas.set(table, known);
    }
    let area = known.get(spec);
    if (area === undefined) {
      area = /#this row/i.test(spec) ? 'its rows' : structuredArea(table, spec, 1, MAX_ROW);
      known.set(spec, area);
    }
    if (area !== 'its rows') return area;
    return structuredArea(table, spec, at.row + at.shift.top, at.row + at.shift.bottom);
  }

  #ofName(name: DefinedName, at: Expansion): Reads {
    const sheet = name.scope === -1 ? at.sheet : name.scope;
    const known = this.#known.get(name)?.get(sheet);
    if (known !== undefined) return known;
    if (at.within.includes(name)) {
      at.own = true;
      return { blocks: [], whole: [], spills: false };
    }
    const tooMany = ++this.#followed > MAX_NAMES || at.within.length >= MAX_NAMES_DEEP;
    const inner: Expansion = { ...at, sheet, shift: NO_SHIFT, within: [...at.within, name], own: false };
    const reads = tooMany
      ? everythingToo({ blocks: [], whole: [], spills: false }, 'unreadable')
      : distinct(this.#ofText(name.text, inner));
    if (inner.own && !tooMany) {
      at.own = true;
      return reads;
    }
    const bySheet = this.#known.get(name) ?? new Map<number, Reads>();
    this.#known.set(name, bySheet.set(sheet, reads));
    return reads;
  }

  /** The sheets an OFFSET's base lies on, all of them read whole; null for the whole workbook. */
  #offsetSheets(start: OffsetStart, at: Expansion): readonly number[] | null {
    const context = at.sheet;
    if (start.kind === 'ref') return this.#span(start.sheet, context);
    if (start.kind === 'table') {
      const named = this.#tableOf(start.table, at);
      return named && [named.sheet];
    }
    const table = start.sheet === null ? this.objects.tableNamed(start.name) : null;
    if (table !== null) return [table.sheet];
    const defined = this.#defined(start.name, start.sheet, context);
    if (defined === null) return [];
    const scan = parseFormula(defined.text);
    const refs = scan.refs.filter(ref => !ref.external);
    if (scan.bad || refs.length === 0) return null;
    const own = defined.scope === -1 ? context : defined.scope;
    const sheets = refs.map(ref => this.#span(ref.sheet, own));
    return sheets.includes(null) ? null : (sheets as number[][]).flat();
  }

  /** Every sheet from the first to the last named, both included; null where the workbook lacks one of them. */
  #span(sheet: SheetSpan | null, context: number): readonly number[] | null {
    if (sheet === null) return [context];
    const from = this.#sheets.get(sheet.from.toLowerCase());
    const to = sheet.to === null ? from : this.#sheets.get(sheet.to.toLowerCase());
    if (from === undefined || to === undefined) return null;
    const first = Math.min(from, to);
    return Array.from({ length: Math.abs(to - from) + 1 }, (_, i) => first + i);
  }

  /** The table of a name, or the one that the formula stands in. */
  #tableOf(name: string | null, { home, row, col }: Expansion): TableRecord | null {
    return name === null ? this.objects.tableAt(home, row, col) : this.objects.tableNamed(name);
  }

  /** The name local to the sheet meant, else the workbook's own. */
  #defined(name: string, sheet: SheetSpan | null, context: number): DefinedName | null {
    const list = this.names.get(name.toLowerCase());
    if (list === undefined) return null;
    const scope = sheet === null ? context : this.#sheets.get(sheet.from.toLowerCase());
    return list.find(each => each.scope === scope) ?? list.find(each => each.scope === -1) ?? null;
  }
}

/** What the same references read so many rows further down. */
function movedDown(refs: readonly SheetsRef[], rows: number): Block[] {
  const shift = { top: rows, left: 0, bottom: rows, right: 0 };
  const blocks: Block[] = [];
  for (const { ref, sheets } of refs) {
    const area = moved(ref, shift);
    for (const sheet of sheets) if (!isNamed(blocks, sheet, area)) blocks.push(blockOf(sheet, area));
  }
  return blocks;
}

function everythingToo(reads: Reads, why: WholeWhy): Reads {
  reads.whole.push({ sheet: null, why });
  return reads;
}

/** More blocks are not gone through for each that follows. */
const FEW = 16;

/** A formula often names one cell several times. */
const isNamed = (blocks: readonly Block[], sheet: number, area: Area): boolean =>
  blocks.length <= FEW && blocks.some(block => block.sheet === sheet && sameArea(block, area));

const blockOf = (sheet: number, { top, left, bottom, right }: Area): Block => ({ sheet, top, left, bottom, right });

const within = (n: number, last: number): number => Math.min(Math.max(n, 1), last);

/** What a reference reads from all the cells its formula stands on. */
function moved(ref: ScannedRef, shift: Shift): Area {
  const rows = (fixed: boolean, by: number): number => (fixed || ref.kind === 'cols' ? 0 : by);
  const cols = (fixed: boolean, by: number): number => (fixed || ref.kind === 'rows' ? 0 : by);
  const { abs } = ref;
  return {
    top: within(Math.min(ref.top + rows(abs.top, shift.top), ref.bottom + rows(abs.bottom, shift.top)), MAX_ROW),
    left: within(Math.min(ref.left + cols(abs.left, shift.left), ref.right + cols(abs.right, shift.left)), MAX_COL),
    bottom: within(
      Math.max(ref.top + rows(abs.top, shift.bottom), ref.bottom + rows(abs.bottom, shift.bottom)),
      MAX_ROW,
    ),
    right: within(Math.max(ref.left + cols(abs.left, shift.right), ref.right + cols(abs.right, shift.right)), MAX_COL),
  };
}

/** Names that use each other would otherwise repeat the same blocks over and over. */
function distinct(reads: Reads): Reads {
  const blocks = new Map(reads.blocks.map(b => [`${b.sheet}:${b.top}:${b.left}:${b.bottom}:${b.right}`, b]));
  const whole = new Map(reads.whole.map(each => [`${each.sheet}:${each.why}`, each]));
  return { blocks: [...blocks.values()], whole: [...whole.values()], spills: reads.spills };
}

// ---------------------------------------------------------------- the index

const cellKey = (row: number, col: number): number => row * (MAX_COL + 1) + col;

/** What the index keeps of one sheet. */
class SheetReads {
  /** Row by row, and within a row from left to right. */
  formulas: readonly FormulaRecord[] = [];
  /** The cells whose formula in that list is none of their own. */
  readonly without = new Set<number>();
  /** Array formulas and data tables with their blocks, by number. */
  readonly filled: { readonly kind: 'array' | 'dataTable'; readonly area: Area; readonly by: FormulaRecord }[] = [];
  readonly filledAreas = new AreaIndex();
  /** The formula that reads each block, by number, and the sheet it stands on. */
  readonly readers: FormulaRecord[] = [];
  readonly readerSheets = new NumberList();
  readonly readAreas = new AreaIndex();
  readonly whole: WholeRead[] = [];

  reader(block: number): Reader {
    return readerOf(this.readers[block]!, this.readerSheets.at(block));
  }

  formulaAt(row: number, col: number): FormulaRecord | null {
    const { formulas } = this;
    if (this.without.has(cellKey(row, col))) return null;
    const found = formulas[firstNot(formulas.length, at => isBefore(formulas[at]!, { row, col }))];
    return found?.row === row && found.col === col ? found : null;
  }
}

const isBefore = (a: CellPlace, b: CellPlace): boolean => a.row < b.row || (a.row === b.row && a.col < b.col);

const isBare = ({ t, text }: FormulaRecord): boolean => t === 'normal' && text === '';

/** As Excel writes them anyway; of several in one cell the last that says something. */
function inOrder(formulas: readonly FormulaRecord[]): readonly FormulaRecord[] {
  if (formulas.every((formula, at) => at === 0 || isBefore(formulas[at - 1]!, formula))) return formulas;
  const saying = formulas.toSorted((a, b) => Number(isBare(b)) - Number(isBare(a)));
  const byCell = new Map(saying.map(formula => [cellKey(formula.row, formula.col), formula]));
  return [...byCell.values()].sort(byPlace);
}

const readerOf = ({ ref, row, col }: FormulaRecord, sheet: number): Reader => ({ sheet, ref, row, col });

/** The cells of one shared formula. */
type Shared = { master: FormulaRecord | null; box: Area };

const own = (formula: FormulaRecord): Area => ({
  top: formula.row,
  left: formula.col,
  bottom: formula.row,
  right: formula.col,
});

/** Keeps a sheet's formulas by where they stand, and answers its shared ones. */
function keepFormulas(reads: SheetReads, formulas: readonly FormulaRecord[]): ReadonlyMap<string | null, Shared> {
  const groups = new Map<string | null, Shared>();
  const bare: FormulaRecord[] = [];
  reads.formulas = inOrder(formulas);
  for (const formula of formulas) {
    if (isBare(formula)) bare.push(formula);
    if (formula.t === 'shared') {
      const group = groups.get(formula.si) ?? { master: null, box: own(formula) };
      group.box = blockAround(group.box, own(formula));
      if (formula.text !== '') group.master = formula;
      groups.set(formula.si, group);
    } else if ((formula.t === 'array' || formula.t === 'dataTable') && formula.area !== null) {
      reads.filled.push({ kind: formula.t, area: formula.area, by: formula });
      reads.filledAreas.add(formula.area);
    }
  }
  // Excel marks each cell that a volatile dynamic array spills into with an empty formula, which is none of its own.
  for (const formula of bare) {
    const filled = reads.filledAreas.meets(own(formula));
    if (filled && reads.formulaAt(formula.row, formula.col) === formula)
      reads.without.add(cellKey(formula.row, formula.col));
  }
  return groups;
}

/** How far from its written cell a formula's copies stand. */
function shiftOf(formula: FormulaRecord, group: Shared | undefined): Shift {
  if (group === undefined) return NO_SHIFT;
  const { top, left, bottom, right } = formula.area === null ? group.box : blockAround(group.box, formula.area);
  const { row, col } = formula;
  return { top: top - row, left: left - col, bottom: bottom - row, right: right - col };
}

type ReadBook = Pick<OpenedBook, 'sheets' | 'workbookPart' | 'pkg'>;

/** Formulas read in one step. */
const STEP = 500;

/**
 * Reads every formula of the workbook, which are found already, in steps of a few milliseconds; the last one answers the
 * index. It describes the texts it was given and never changes: whoever keeps it drops it when rows, columns or formulas move.
 */
export function* readingSteps(
  book: ReadBook,
  found: (index: number) => SheetFormulas,
): Generator<void, ReadsIndex, void> {
  const objects = objectsOf(book);
  const names = namesOf(book);
  const readings = new Readings(
    objects,
    names,
    new Map(book.sheets.map(sheet => [sheet.name.toLowerCase(), sheet.index])),
  );
  const sheets = new Map<number, SheetReads>();
  const everything: WholeRead[] = [];

  const widen = (sheet: number | null, by: Reader, why: WholeWhy): void => {
    if (sheet === null) everything.push({ by, why });
    else sheets.get(sheet)?.whole.push({ by, why });
  };
  const record = (sheet: number, area: Area, by: FormulaRecord, on: number): void => {
    const reads = sheets.get(sheet);
    if (reads === undefined) return;
    reads.readers.push(by);
    reads.readerSheets.push(on);
    reads.readAreas.add(area);
  };

  const listed = book.sheets.filter(sheet => sheet.type === 'worksheet' && sheet.part !== null);
  for (const { index } of listed) sheets.set(index, new SheetReads());
  for (const { index } of listed) {
    const reads = sheets.get(index)!;
    const { formulas, unplaced } = found(index);
    if (unplaced) widen(index, { sheet: index, ref: '', row: 0, col: 0 }, 'unplaced');
    const groups = keepFormulas(reads, formulas);
    for (const [at, formula] of formulas.entries()) {
      if (at % STEP === 0) yield;
      if (formula.t === 'dataTable') {
        const { area } = formula;
        if (area === null || area.top === 1 || area.left === 1) {
          widen(index, readerOf(formula, index), 'data table');
          continue;
        }
        const { top, left, bottom, right } = area;
        record(index, { top: top - 1, left: left - 1, bottom: top - 1, right }, formula, index);
        record(index, { top, left: left - 1, bottom, right: left - 1 }, formula, index);
        continue;
      }
      const group = formula.t === 'shared' ? groups.get(formula.si) : undefined;
      if (formula.text === '') {
        // A copy is read with its master.
        if (group?.master === null) widen(null, readerOf(formula, index), 'unreadable');
        continue;
      }
      const shift = shiftOf(formula, group);
      const { blocks, whole } = readings.ofFormula(formula, index, shift);
      for (const block of blocks) record(block.sheet, block, formula, index);
      for (const { sheet, why } of whole) widen(sheet, readerOf(formula, index), why);
    }
  }

  for (const { readAreas } of sheets.values()) readAreas.settle();

  const wholeOf = (reads: SheetReads | undefined): WholeRead | null => everything[0] ?? reads?.whole[0] ?? null;

  return {
    wholeReads: sheet => ({ book: everything, sheet: sheets.get(sheet)?.whole ?? [] }),

    asked(sheet, row, col) {
      const reads = sheets.get(sheet);
      if (reads === undefined) return NOTHING;
      const cell: Area = oneCell(row, col);
      const [block] = reads.filledAreas.over(cell);
      const filled = block === undefined ? undefined : reads.filled[block]!;
      const table = objects.tableAt(sheet, row, col);
      const formula = reads.formulaAt(row, col);
      const pivot = objects.pivotMet(sheet, cell);
      const isRead = reads.readAreas.meets(cell);
      const whole = wholeOf(reads);
      // So it is with nearly every cell that a large change asks about.
      if (!formula && !filled && !table && !pivot && !whole && !isRead) return NOTHING;
      return {
        formula,
        area: filled === undefined ? null : { ...filled.area, kind: filled.kind, by: filled.by },
        table: table && placed(table, row),
        pivot,
        isRead,
        whole,
      };
    },

    isRead: (sheet, area) => sheets.get(sheet)?.readAreas.meets(area) ?? false,

    readersIn(sheet, area) {
      const reads = sheets.get(sheet);
      const readers = reads === undefined ? [] : reads.readAreas.over(area).map(id => reads.reader(id));
      return { readers, whole: wholeOf(reads) };
    },
  };
}

const NOTHING: ReadsAnswer = {
  formula: null,
  area: null,
  table: null,
  pivot: null,
  isRead: false,
  whole: null,
};

function placed(table: TableRecord, row: number): ReadsAnswer['table'] {
  const { area, headerRows, totalsRows } = table;
  return {
    ...table,
    header: headerRows > 0 && row < area.top + headerRows,
    totals: totalsRows > 0 && row > area.bottom - totalsRows,
  };
}
