/**
 * A sheet's rows as they are kept. There may be a million, known in several states of the sheet at once, and nearly all of
 * them say the same but for their number and their place: what they say is kept once for all that are alike.
 */
import { packedNumbers, unpackedNumbers } from './packednumbers.ts';
import type { RowEntry, RowHead } from './types.ts';

export type RowSaid = Omit<RowEntry, 'r' | 'tag' | 'start' | 'end'>;

class Row implements RowEntry {
  readonly r: number;
  readonly tag: number;
  readonly start: number;
  readonly end: number;
  readonly said: RowSaid;

  constructor(r: number, tag: number, start: number, end: number, said: RowSaid) {
    this.r = r;
    this.tag = tag;
    this.start = start;
    this.end = end;
    this.said = said;
  }

  get empty(): boolean {
    return this.said.empty;
  }

  get explicit(): boolean {
    return this.said.explicit;
  }

  get height(): number | null {
    return this.said.height;
  }

  get customHeight(): boolean {
    return this.said.customHeight;
  }

  get hidden(): boolean {
    return this.said.hidden;
  }

  get style(): number | null {
    return this.said.style;
  }

  get outlineLevel(): number {
    return this.said.outlineLevel;
  }

  get collapsed(): boolean {
    return this.said.collapsed;
  }

  get own(): string | null {
    return this.said.own;
  }
}

const saidOf = (row: RowSaid): RowSaid => (row instanceof Row ? row.said : row);

/** A row that says what another does, of another number or in another place. */
export const rowLike = (row: RowSaid, r: number, tag: number, start: number, end: number): RowEntry =>
  new Row(r, tag, start, end, saidOf(row));

/** Makes rows one after another; those that say the same as the one before share it. */
export function rowsInTurn(): (r: number, tag: number, start: number, end: number, said: RowSaid) => RowEntry {
  let last: RowSaid | null = null;
  return (r, tag, start, end, said) => {
    if (last === null || !isSame(last, said)) last = said;
    return new Row(r, tag, start, end, last);
  };
}

/** A row with other things in its start tag. */
export function withHead(row: RowEntry, head: RowHead, make: ReturnType<typeof rowsInTurn>): RowEntry {
  const { empty, explicit, own } = row;
  return make(row.r, row.tag, row.start, row.end, { empty, explicit, own, ...head });
}

const isSame = (a: RowSaid, b: RowSaid): boolean =>
  a === b || (a.empty === b.empty && a.explicit === b.explicit && a.own === b.own && saysSame(a, b));

export const saysSame = (row: RowHead, head: RowHead): boolean =>
  row.hidden === head.hidden &&
  row.outlineLevel === head.outlineLevel &&
  row.collapsed === head.collapsed &&
  row.height === head.height &&
  row.customHeight === head.customHeight &&
  row.style === head.style;

/** Rows kept small while nobody reads them; asked for, they are made again. */
export function packedRows(rows: readonly RowEntry[]): () => RowEntry[] {
  const says = new Map<RowSaid, number>();
  const lists = Array.from({ length: 5 }, () => new Int32Array(rows.length));
  const [numbers, tags, heads, sizes, said] = lists as [Int32Array, Int32Array, Int32Array, Int32Array, Int32Array];
  for (const [at, row] of rows.entries()) {
    const own = saidOf(row);
    if (!says.has(own)) says.set(own, says.size);
    numbers[at] = row.r;
    tags[at] = row.tag;
    heads[at] = row.start - row.tag;
    sizes[at] = row.end - row.start;
    said[at] = says.get(own)!;
  }
  return rowsFrom(packedNumbers(lists), [...says.keys()]);
}

const rowsFrom = (packed: Uint8Array, says: readonly RowSaid[]) => (): RowEntry[] => {
  const [numbers, tags, heads, sizes, said] = unpackedNumbers(packed, 5);
  const rows: RowEntry[] = [];
  for (let at = 0; at < numbers!.length; at++) {
    const start = tags![at]! + heads![at]!;
    rows.push(new Row(numbers![at]!, tags![at]!, start, start + sizes![at]!, says[said![at]!]!));
  }
  return rows;
};

/** What rows say that have nothing of their own but their number. */
export const bareRow = (own: string | null): RowSaid => ({
  empty: false,
  explicit: true,
  height: null,
  customHeight: false,
  hidden: false,
  style: null,
  outlineLevel: 0,
  collapsed: false,
  own,
});

/** So many different ones are remembered; a sheet has a handful. */
const MOST_HEADS = 500;

/**
 * What rows say in their start tags, by what follows the number there. Nearly all rows of a sheet end their tags in one of
 * a few ways, and each is read once.
 */
export class RowHeads {
  readonly #said = new Map<string, RowSaid>();
  #last = '">';
  #lastSaid: RowSaid;

  constructor(own: string | null) {
    this.#lastSaid = bareRow(own);
    this.#said.set(this.#last, this.#lastSaid);
  }

  /** How long what was last found is, to the end of the tag. */
  get length(): number {
    return this.#last.length;
  }

  /** `at` is where the quote after a row's number stands. Null for what was not read before. */
  find(text: string, at: number): RowSaid | null {
    if (text.startsWith(this.#last, at)) return this.#lastSaid;
    const head = text.slice(at, text.indexOf('>', at) + 1);
    const said = this.#said.get(head);
    if (said === undefined) return null;
    this.#last = head;
    this.#lastSaid = said;
    return said;
  }

  /** Not for one that says a number again. */
  keep(head: string, said: RowSaid): void {
    if (this.#said.size < MOST_HEADS && !/\sr\s*=/.test(head)) this.#said.set(head, said);
  }
}
