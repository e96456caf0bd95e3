/**
 * Whose formula a cell shows: its own, that of a shared formula's first cell moved here, a what-if table's, or that of
 * the array formula whose block takes it in.
 *
 * Blocks and shared formulas begin at their first cell, so a cell's answer needs the sheet's text up to its own row only.
 * The text is walked as far as it was asked about and never twice. A row that changed since is looked at by itself.
 */
import { barText } from '../../xlsx/calc/whatif.ts';
import { formulasIn } from '../../xlsx/formula/reads.ts';
import type { FormulaRecord } from '../../xlsx/formula/types.ts';
import { holds, severalCells } from '../../xlsx/read/areas.ts';
import { firstRowFrom } from '../../xlsx/read/ordered.ts';
import { attr, readTag } from '../../xlsx/read/tags.ts';
import type { CellPlace, CellRecord, RowEntry } from '../../xlsx/read/types.ts';
import { translateFormula } from '../../xlsx/write/refshift.ts';
import type { SheetCells } from './cells.ts';

/** A formula written once for several cells. */
type BlockFormula = FormulaRecord & {
  /** Its cell says that it is a dynamic array. */
  readonly dynamic: boolean;
};

export class SheetFormulas {
  readonly #cells: SheetCells;
  /** How far the sheet's text was walked, and what was found there. */
  #upTo: number;
  /** The last row known to lie before that place, until the next change. */
  #walked = 0;
  readonly #found = new Blocks();
  /** What stands in rows that were read again; null until it is asked for. */
  #changed: Blocks | null = null;
  /** A copy's formula, once worked out. Valid until the next change. */
  #own = new WeakMap<CellRecord, { readonly text: string | null }>();
  /** A copy's formula with what it was copied from: valid for as long as that is still what the copy goes by. */
  readonly #copies = new WeakMap<CellRecord, { readonly master: BlockFormula; readonly text: string | null }>();

  constructor(cells: SheetCells) {
    this.#cells = cells;
    this.#upTo = cells.sheet.data.start;
  }

  follow(): void {
    this.#changed = null;
    this.#walked = 0;
    this.#own = new WeakMap();
  }

  /** As the file writes it, without "="; null for none. */
  own(cell: CellRecord): string | null {
    if (cell.f) return cell.f;
    // Most cells have none: nothing is kept of them.
    if (cell.f === null) return this.#tableText(cell);
    let known = this.#own.get(cell);
    if (known === undefined) this.#own.set(cell, (known = { text: this.#read(cell) }));
    return known.text;
  }

  #tableText(cell: CellRecord): string | null {
    const table = this.#first(cell, ({ tables }) => tables, any);
    return table?.dt ? barText(table.dt).slice(1) : null;
  }

  #read(cell: CellRecord): string | null {
    const table = this.#tableText(cell);
    if (table !== null) return table;
    const markup = (cell.own ?? this.#cells.sheet.text).slice(cell.start, cell.end);
    const si = /\ssi\s*=\s*["'](\d+)["']/.exec(markup)?.[1];
    const master = si === undefined ? null : this.#master(si, cell.row);
    if (master === null) return null;
    let copy = this.#copies.get(cell);
    if (copy?.master !== master) {
      const { text, bad } = translateFormula(master.text, cell.row - master.row, cell.col - master.col);
      copy = { master, text: bad ? null : text };
      this.#copies.set(cell, copy);
    }
    return copy.text;
  }

  /** The array formula of the older kind whose block holds a place, its first cell included. */
  olderArray(place: CellPlace): FormulaRecord | null {
    return this.#first(
      place,
      ({ arrays }) => arrays,
      formula => !formula.dynamic,
    );
  }

  /** The dynamic array that spills into a place from another cell. */
  spillInto(place: CellPlace): FormulaRecord | null {
    const other = (one: BlockFormula): boolean => one.row !== place.row || one.col !== place.col;
    return this.#first(
      place,
      ({ arrays }) => arrays,
      one => one.dynamic && severalCells(one.area) && other(one),
    );
  }

  #first(
    place: CellPlace,
    list: (blocks: Blocks) => AreaRows,
    test: (formula: BlockFormula) => boolean,
  ): BlockFormula | null {
    this.#walkTo(place.row);
    const found = list(this.#found);
    const changed = list(this.#changedBlocks());
    if (found.isEmpty && changed.isEmpty) return null;
    const fits = (formula: BlockFormula): boolean =>
      formula.area !== null && holds(formula.area, place.row, place.col) && test(formula);
    return found.find(place.row, one => fits(one) && this.#stands(one)) ?? changed.find(place.row, fits);
  }

  #master(si: string, row: number): BlockFormula | null {
    this.#walkTo(row);
    const found = this.#found.masters.get(si);
    if (found !== undefined && this.#stands(found)) return found;
    const changed = this.#changedBlocks().masters.get(si);
    if (changed !== undefined) return changed;
    // A first cell may stand below its copies, though Excel never writes it so.
    if (found === undefined) this.#walkTo(Number.POSITIVE_INFINITY);
    const later = this.#found.masters.get(si);
    return later !== undefined && this.#stands(later) ? later : null;
  }

  /** Its row still reads as in the sheet's own text. */
  #stands({ row }: BlockFormula): boolean {
    return this.#cells.entry(row)?.own === null;
  }

  #changedBlocks(): Blocks {
    if (this.#changed === null) {
      this.#changed = new Blocks();
      for (const rows of this.#cells.sheet.reread) {
        for (const formula of this.#blocksOf(rows)) this.#changed.add(formula);
      }
    }
    return this.#changed;
  }

  /** What stands in rows that share a text of their own. */
  #blocksOf(rows: readonly RowEntry[]): readonly BlockFormula[] {
    const [first, last] = [rows[0] as RowEntry, rows.at(-1) as RowEntry];
    const blocks = changedBlocks.get(rows) ?? [...this.#walk(first.own as string, first.start, last.end)];
    changedBlocks.set(rows, blocks);
    return blocks;
  }

  #walkTo(row: number): void {
    const { data, text, ascending } = this.#cells.sheet;
    if (row <= this.#walked || this.#upTo >= data.end) return;
    const end = Number.isFinite(row) && ascending ? (this.#endOf(row) ?? this.#upTo) : data.end;
    this.#walked = row;
    if (end <= this.#upTo) return;
    for (const formula of this.#walk(text, this.#upTo, end)) this.#found.add(formula);
    this.#upTo = end;
  }

  /** Where the row ends in the sheet's own text, or the last one before it that stands there. */
  #endOf(row: number): number | null {
    const { rows } = this.#cells.sheet;
    for (let at = firstRowFrom(rows, row + 1) - 1; at >= 0; at--) if (rows[at]!.own === null) return rows[at]!.end;
    return null;
  }

  /** Every formula with a block of its own between two places of a text. */
  *#walk(text: string, from: number, to: number): Generator<BlockFormula> {
    const { prefix } = this.#cells.sheet;
    const name = prefix === '' ? '' : `${prefix}:`;
    const stretch = text.slice(from, to);
    for (let end = stretch.indexOf(REF_END); end >= 0; end = stretch.indexOf(REF_END, end + REF_END.length)) {
      const at = end + REF_END.length - REF.length;
      if (!stretch.startsWith(REF, at)) continue;
      const start = stretch.lastIndexOf('<', at);
      const tag = start < 0 ? null : readTag(stretch, start);
      if (tag?.name !== `${name}f` || tag.end <= at) continue;
      const cellAt = stretch.lastIndexOf(`<${name}c`, start);
      const cell = cellAt < 0 ? null : readTag(stretch, cellAt);
      if (cell === null) continue;
      const dynamic = attr(cell, 'cm') !== null;
      // One that fills no other cell is nobody's but its own cell's. A sheet may have a hundred thousand of them.
      if (dynamic && attr(tag, 't') === 'array' && attr(tag, 'ref')?.includes(':') !== true) continue;
      const close = tag.empty ? -1 : stretch.indexOf(`</${name}f`, tag.end);
      const markup = stretch.slice(cellAt, close < 0 ? tag.end : close);
      const [record] = formulasIn(`<${name}sheetData>${markup}</${name}f></${name}sheetData>`).formulas;
      if (record !== undefined) yield Object.assign(record, { dynamic });
    }
  }
}

/** By rows that share a text: most of what changed is the same from one change to the next. */
const changedBlocks = new WeakMap<readonly RowEntry[], readonly BlockFormula[]>();

/** Only a formula with a block names one. */
const REF = ' ref=';
/** What is searched for: every cell has spaces and an "r", few have an "e", and a search halts at each first letter. */
const REF_END = 'ef=';

const any = (): boolean => true;

class Blocks {
  /** Shared formulas by their number: the first of each that has a text. */
  readonly masters = new Map<string, BlockFormula>();
  readonly arrays = new AreaRows();
  readonly tables = new AreaRows();

  add(formula: BlockFormula): void {
    const { t, si, text } = formula;
    if (t === 'shared' && si !== null && text !== '' && !this.masters.has(si)) this.masters.set(si, formula);
    if (t === 'array') this.arrays.add(formula);
    if (t === 'dataTable' && formula.dt !== null) this.tables.add(formula);
  }
}

const BAND = 64;

/** Formulas found by a row their block covers: by bands of rows, the few very tall ones by themselves. */
class AreaRows {
  readonly #bands = new Map<number, BlockFormula[]>();
  readonly #tall: BlockFormula[] = [];

  get isEmpty(): boolean {
    return this.#bands.size === 0 && this.#tall.length === 0;
  }

  add(formula: BlockFormula): void {
    if (formula.area === null) return;
    const first = Math.floor(formula.area.top / BAND);
    const last = Math.floor(formula.area.bottom / BAND);
    if (last - first > BAND) {
      this.#tall.push(formula);
      return;
    }
    for (let band = first; band <= last; band++) {
      const list = this.#bands.get(band);
      if (list === undefined) this.#bands.set(band, [formula]);
      else list.push(formula);
    }
  }

  find(row: number, test: (formula: BlockFormula) => boolean): BlockFormula | null {
    return this.#bands.get(Math.floor(row / BAND))?.find(test) ?? this.#tall.find(test) ?? null;
  }
}
