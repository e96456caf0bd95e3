/**
 * What a workbook made of a text file has less of than the file: a number keeps fifteen of its digits, and no zeros before
 * them.
 */
import { cellsOf } from '../read/sheet.ts';
import { decodedAs } from './textfile.ts';
import { lineAfter, type OpenedText, type SheetSides, shownIn, valueIn } from './textfilekept.ts';
import { eachLine, fieldOf, type TextLine } from './textfilelines.ts';

/** The numbers of a text file that its sheet has not as the file writes them. */
export type ShortenedFields = {
  readonly first: { readonly ref: string; readonly field: string; readonly shown: string } | null;
  /** How many lost digits behind their fifteenth. */
  readonly digits: number;
  /** How many lost the zeros before them. */
  readonly zeros: number;
  /** The number format that keeps those zeros, where all that stands in their columns is equally long. */
  readonly code: string | null;
};

/**
 * Shortened fields are known by their column and the number that a cell has of them: sorted rows have theirs elsewhere. Where
 * a number is written in several ways, each counts as the first.
 */
export function fieldsShortened(
  { disk, readAs }: OpenedText,
  { now, changes }: Pick<SheetSides, 'now' | 'changes'>,
): ShortenedFields {
  const text = decodedAs(disk, readAs.kind);
  const cols = changes.filter(({ axis }) => axis === 'col');
  const written = new Map<number, Map<number, WrittenNumber>>();
  /** How long the figures of each column are; 0 for several lengths. */
  const lengths = new Map<number, number>();
  eachLine(text, readAs.marks, line => {
    for (let place = 0; place < line.ends.length; place++) {
      const length = figuresIn(text, line, place);
      if (length > 0 && lengths.get(place) !== length) lengths.set(place, lengths.has(place) ? 0 : length);
      const found = isLongOrZeros(text, line, place) ? numberWritten(fieldOf(text, line, place), place) : null;
      const col = found === null ? null : lineAfter(place + 1, cols);
      if (found === null || col === null) continue;
      const numbers = written.get(col) ?? new Map<number, WrittenNumber>();
      written.set(col, numbers);
      const known = numbers.get(found.value);
      if (known === undefined) numbers.set(found.value, found);
      else known.count++;
    }
  });
  let first: ShortenedFields['first'] = null;
  let [digits, zeros] = [0, 0];
  const padded = new Set<number>();
  for (const row of written.size === 0 ? [] : now.sheet.rows) {
    for (const cell of cellsOf(now.sheet.text, row)) {
      const numbers = written.get(cell.col);
      const held = numbers && cell.f === null ? valueIn(now, cell) : null;
      const found = held?.kind === 'n' ? numbers?.get(held.v) : undefined;
      if (found === undefined || found.count === 0) continue;
      const { field, place, isCut, hasZeros } = found;
      const shown = shownIn(now, cell);
      found.count--;
      if (shown === field) continue;
      first ??= { ref: cell.ref, field, shown };
      if (isCut) digits++;
      if (!hasZeros) continue;
      zeros++;
      padded.add(lengths.get(place) ?? 0);
    }
  }
  const [length = 0, ...others] = padded;
  return { first, digits, zeros, code: length > 0 && others.length === 0 ? '0'.repeat(length) : null };
}

/** A number of which a cell has less than the file. */
type WrittenNumber = {
  /** As the cell has it. */
  readonly value: number;
  readonly field: string;
  /** Its column in the file, counted from 0. */
  readonly place: number;
  readonly isCut: boolean;
  readonly hasZeros: boolean;
  /** How often the column has it. */
  count: number;
};

function numberWritten(field: string, place: number): WrittenNumber | null {
  const [, sign = '', zero = '', number = ''] = LONG_OR_ZEROS.exec(field) ?? [];
  const [isCut, hasZeros] = [/[1-9]/.test(number.slice(MOST_DIGITS)), zero !== ''];
  const value = Number(number.slice(0, MOST_DIGITS).padEnd(number.length, '0'));
  return isCut || hasZeros
    ? { value: sign === '-' && value !== 0 ? -value : value, field, place, isCut, hasZeros, count: 1 }
    : null;
}

/** A number holds so many digits. */
const MOST_DIGITS = 15;
const LONG_OR_ZEROS = /^([-+]?)(0*)(\d+)$/;

/** Whether a field may be one, told without reading it: a file has very many. */
function isLongOrZeros(text: string, { start, ends }: TextLine, place: number): boolean {
  const [from, to] = [place === 0 ? start : (ends[place - 1] as number) + 1, ends[place] as number];
  let first = from;
  while (first < to && '"+-'.includes(text.charAt(first))) first++;
  return to - from > MOST_DIGITS || (text.charCodeAt(first) === ZERO && to - first > 1);
}

const ZERO = 0x30;
const NINE = 0x39;

/** How many letters a field has that begins with a figure; 0 for another. */
function figuresIn(text: string, { start, ends }: TextLine, place: number): number {
  const [from, to] = [place === 0 ? start : (ends[place - 1] as number) + 1, ends[place] as number];
  const quoted = text.charAt(from) === '"' ? 1 : 0;
  const first = text.charCodeAt(from + quoted);
  return first >= ZERO && first <= NINE ? to - from - 2 * quoted : 0;
}
