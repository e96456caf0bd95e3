/** Rows that come out alike: a block of a hundred thousand is fitted as the few kinds of rows it has. */
import { EVERY_CELL } from '../../read/areas.ts';
import { rowAt } from '../../write/place.ts';
import { MAX_ROW } from '../areas.ts';
import { type FileRow, rowsOfFile } from '../cellindex.ts';
import { scanOf } from '../frame.ts';
import { oneRow, type Span } from '../rowspans.ts';
import type { AutoRow } from '../types/questions.ts';
import type { StyledRows } from './formattedcells.ts';
import { looksOf, type SheetSeen, typedByRow } from './rowlooks.ts';
import { formatsNow, rowNeed } from './styled.ts';

/**
 * Rows that hold the same looks, and whose texts decide nothing: each kind of them is fitted once for each kind of
 * neighbours. A block of a hundred thousand rows has but a few.
 */
export class AlikeRows {
  /** By a row's kind and its neighbours'. */
  readonly fits = new Map<string, AutoRow | null>();
  readonly #now: SheetSeen;
  readonly #file: SheetSeen;
  readonly #typed: ReturnType<typeof typedByRow>;
  readonly #styled: StyledRows;
  #fileRow: ((row: number) => FileRow | null) | null = null;
  readonly #kinds = new Map<unknown, Map<unknown, Map<unknown, Map<unknown, number | null>>>>();
  #count = 0;

  constructor(now: SheetSeen, file: SheetSeen) {
    const { rail, part } = now;
    this.#now = now;
    this.#file = file;
    this.#typed = typedByRow(rail, part);
    this.#styled = formatsNow(rail).cells.rowsOn(part);
  }

  /** Null for a row that has to be looked at. */
  kindWithNeighbours(row: number): string | null {
    const own = this.#kindOf(row);
    if (own === null) return null;
    const [above, below] = [this.#kindOf(row - 1), this.#kindOf(row + 1)];
    return above === null || below === null ? null : `${above} ${own} ${below}`;
  }

  #kindOf(row: number): number | null {
    if (row < 1 || row > MAX_ROW) return 0;
    const { rail, part, state } = this.#now;
    if (
      this.#typed.some(rows => rows.has(row)) ||
      this.#now.joinsAt(row).length > 0 ||
      this.#file.joinsAt(row).length > 0
    )
      return null;
    const own = state && rowNeed(rail, state, part, row);
    const style = rowAt(scanOf(rail, part), row).row?.style ?? null;
    const byFile = inMap(this.#kinds, this.#styled.get(row));
    // Reads the whole sheet: not for the few rows that one types into.
    this.#fileRow ??= rowsOfFile(rail, part, EVERY_CELL);
    const kinds = inMap(inMap(byFile, this.#fileRow(row)), own);
    const known = kinds.get(style);
    if (known !== undefined) return known;
    const looks = [this.#now, this.#file].flatMap(sheet => looksOf(sheet, row).looks);
    const kind = looks.some(({ look }) => look.wrap || look.rotation !== 0) ? null : ++this.#count;
    kinds.set(style, kind);
    return kind;
  }
}

function inMap<K, A, B>(maps: Map<K, Map<A, B>>, key: K): Map<A, B> {
  const known = maps.get(key) ?? new Map<A, B>();
  maps.set(key, known);
  return known;
}

/** So many rows are fitted one by one; in more, the rows without cells are taken together where they are alike. */
const ONE_BY_ONE = 10_000;

export function alikeWithin({ rail, part, state, madeOn }: SheetSeen, { first, last }: Span): readonly Span[] {
  if (last - first < ONE_BY_ONE) return Array.from({ length: last - first + 1 }, (_, at) => oneRow(first + at));
  const apart = new Set<number>();
  const near = (row: number): void => {
    for (const one of [row - 1, row, row + 1]) if (one >= first && one <= last) apart.add(one);
  };
  near(first);
  near(last);
  for (const { r } of scanOf(rail, part).rows) near(r);
  for (const rows of [formatsNow(rail).cells.rowsOn(part), ...typedByRow(rail, part)]) {
    for (const row of rows.keys()) if (madeOn(row)) near(row);
  }
  for (const run of state?.rows.get(part) ?? []) {
    near(run.first);
    near(run.last);
  }
  const spans: Span[] = [];
  let next = first;
  for (const row of [...apart].sort((a, b) => a - b)) {
    if (row > next) spans.push({ first: next, last: row - 1 });
    spans.push(oneRow(row));
    next = row + 1;
  }
  if (next <= last) spans.push({ first: next, last });
  return spans;
}
