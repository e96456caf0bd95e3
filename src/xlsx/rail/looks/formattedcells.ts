/**
 * The cells that formats were given, by their rows. A block of a million cells is one entry, and nearly all of its rows come
 * to the same: what a row has is kept once for all that are alike, and a cell is made of it when somebody asks for it.
 */

import { MapView } from '../../read/mapview.ts';
import { PER_PART, PER_ROW, placeKey } from '../kinds.ts';
import type { Layered } from '../layered.ts';
import { Derived } from '../mapviews.ts';
import type { PlaceKey } from '../types/entries.ts';
import type { StyledCell } from '../types/questions.ts';
import { type LaidLook, type LaidRow, type PartLooks, placeIn } from './laying.ts';
import { OneStyled, type StyledAlike } from './styledcell.ts';

/** The cells of a row, from left to right. */
export type StyledRow = { readonly cols: readonly number[]; readonly alike: readonly StyledAlike[] };

export type StyledRows = ReadonlyMap<number, StyledRow>;

const NO_ROWS: StyledRows = new Map();

export class FormattedCells extends MapView<PlaceKey, StyledCell> {
  readonly size: number;
  readonly #parts = new Map<string, StyledRows>();
  readonly #counts = new Map<string, number>();
  /** The rows by the keys that their first places would have, less the row's own. */
  readonly #bases: readonly { readonly base: PlaceKey; readonly rows: StyledRows }[];

  constructor(parts: Iterable<PartLooks>, alike: (on: PartLooks, laid: LaidLook) => StyledAlike) {
    super();
    let all = 0;
    for (const looks of parts) {
      const size = cellsCounted(looks.cells);
      if (size === 0) continue;
      const made = new Map<LaidRow, StyledRow>();
      const styledAs = (laid: LaidRow): StyledRow => {
        const styled = made.get(laid) ?? { cols: laid.cols, alike: laid.laid.map(one => alike(looks, one)) };
        made.set(laid, styled);
        return styled;
      };
      this.#parts.set(looks.part, new Derived(looks.cells, styledAs));
      this.#counts.set(looks.part, size);
      all += size;
    }
    this.size = all;
    this.#bases = [...this.#parts].map(([part, rows]) => ({ base: placeKey(part, 0, 0), rows }));
  }

  /** The parts that have such cells. */
  parts(): readonly string[] {
    return [...this.#parts.keys()];
  }

  rowsOn(part: string): StyledRows {
    return this.#parts.get(part) ?? NO_ROWS;
  }

  countOn(part: string): number {
    return this.#counts.get(part) ?? 0;
  }

  get(key: PlaceKey): StyledCell | undefined {
    for (const { base, rows } of this.#bases) {
      const place = key - base;
      if (place < 0 || place >= PER_PART) continue;
      const row = Math.floor(place / PER_ROW);
      const col = place % PER_ROW;
      const styled = rows.get(row);
      const at = styled ? placeIn(styled.cols, col) : -1;
      return at < 0 ? undefined : new OneStyled(row, col, styled!.alike[at]!, null);
    }
    return undefined;
  }

  has(key: PlaceKey): boolean {
    return this.get(key) !== undefined;
  }

  *entries(): MapIterator<[PlaceKey, StyledCell]> {
    for (const { base, rows } of this.#bases) {
      for (const [row, styled] of rows) {
        for (const cell of cellsInRow(row, styled)) yield [base + row * PER_ROW + cell.col, cell];
      }
    }
  }
}

/** By the rows that were laid long ago, which stay the same. */
const countedBelow = new WeakMap<ReadonlyMap<number, LaidRow>, number>();

function cellsCounted(rows: Layered<number, LaidRow>): number {
  const { ground, over } = rows.layers();
  let count = countedBelow.get(ground);
  if (count === undefined) {
    count = 0;
    for (const { cols } of ground.values()) count += cols.length;
    countedBelow.set(ground, count);
  }
  for (const [row, { cols }] of over) count += cols.length - (ground.get(row)?.cols.length ?? 0);
  return count;
}

/** Every different row among them, once. */
export function differentRows(rows: StyledRows): ReadonlySet<StyledRow> {
  const different = differentAmong.get(rows) ?? new Set(rows.values());
  differentAmong.set(rows, different);
  return different;
}

const differentAmong = new WeakMap<StyledRows, ReadonlySet<StyledRow>>();

export const cellsInRow = (row: number, { cols, alike }: StyledRow): readonly StyledCell[] =>
  cols.map((col, at) => new OneStyled(row, col, alike[at]!, null));

export function* cellsInRows(rows: StyledRows): Generator<StyledCell> {
  for (const [row, styled] of rows) yield* cellsInRow(row, styled);
}
