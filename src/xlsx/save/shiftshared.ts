/**
 * The formulas of a sheet that many cells share: one cell has the text, and each reads it as far from there as it stands.
 */
import { decodeText, readTag } from '../read/tags.ts';
import type { TagRecord } from '../read/types.ts';
import { CellReader, type ReadSheet } from './shiftcellreader.ts';
import type { Reading } from './shiftformula.ts';

/** The cell of a shared formula that has its text, and the cells that share it. */
type First = { readonly row: number; readonly col: number; readonly text: string; readonly ref: string };

export class SharedFormulas {
  readonly #side: ReadSheet;
  readonly #firsts = new Map<string, First>();
  #all = false;

  constructor(side: ReadSheet) {
    this.#side = side;
  }

  /** The formula as a cell reads it; null when its group has no first cell. */
  read(cell: CellReader, tag: TagRecord): Reading | null {
    this.#note(cell, tag);
    const first = this.#firstOf(tag);
    return first && { text: first.text, down: cell.row - first.row, across: cell.col - first.col };
  }

  isFirst({ row, col }: CellReader, tag: TagRecord): boolean {
    const first = this.#firstOf(tag);
    return first?.row === row && first.col === col;
  }

  refOf(tag: TagRecord): string {
    return this.#firstOf(tag)?.ref ?? '';
  }

  #note(cell: CellReader, { attrs }: TagRecord): void {
    const si = attrs.get('si') ?? '';
    if (cell.fTag === cell.fTo || this.#firsts.has(si)) return;
    const { row, col, formula } = cell;
    if (formula !== '') this.#firsts.set(si, { row, col, text: decodeText(formula), ref: attrs.get('ref') ?? '' });
  }

  #firstOf({ attrs }: TagRecord): First | null {
    const si = attrs.get('si') ?? '';
    if (!this.#firsts.has(si) && !this.#all) this.#readAll();
    return this.#firsts.get(si) ?? null;
  }

  /** A first cell as a rule comes before the others and is noted on the way, unless its row went. */
  #readAll(): void {
    this.#all = true;
    const { text, scan } = this.#side;
    const cells = new CellReader(this.#side);
    for (const row of scan.rows) {
      if (row.empty || !text.slice(row.start, row.end).includes('shared')) continue;
      cells.begin(row);
      while (cells.next()) {
        const tag = cells.hasFormula ? readTag(text, cells.fFrom) : null;
        if (tag?.attrs.get('t') === 'shared') this.#note(cells, tag);
      }
    }
  }
}
