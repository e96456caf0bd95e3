/**
 * Rows of which nothing changed but numbers, those that their formulas come to and those typed into them, and formulas typed
 * that come to one. A value may have changed a hundred thousand rows, a formula was filled down as many, and a day's typing
 * leaves a few in each: every one is compared with its own text from before and let go. One that is not plainly right is left
 * to who can say what is wrong with it.
 */
import type { ValueEntry } from '../rail/types/entries.ts';
import type { AnswerValue, StyledCell } from '../rail/types/questions.ts';
import { decodeText } from '../read/tags.ts';
import { expectedOf, resultOf } from './cells.ts';
import type { RecalculatedCell } from './types.ts';

const CELL = '<c r="';
const VALUE = '<v>';
const CLOSE = '</v></c>';

/** A cell of a row that has to hold another number now, typed into it or what its formula comes to, or a typed formula. */
export type NumberWanted = {
  readonly ref: string;
  readonly typed?: ValueEntry;
  readonly look?: StyledCell | undefined;
  readonly answer?: RecalculatedCell;
  /** What a typed formula comes to. */
  readonly result?: AnswerValue | undefined;
};

/**
 * Whether a row's text is the one from before with every new answer in its formula's cell, every number typed in its own,
 * and nothing else new. The cells that are wanted stand in order.
 */
export function answeredRow(before: string, after: string, wanted: readonly NumberWanted[]): boolean {
  if (after.includes('<!')) return false;
  let [was, now] = wanted.some(isFormula) ? pastTags(before, after) : [0, 0];
  for (const one of wanted) {
    const { ref, typed, look, answer } = one;
    const open = `${CELL}${ref}"`;
    const start = after.indexOf(open, now);
    const from = was + start - now;
    if (start < 0 || after.slice(now, start) !== before.slice(was, from)) return false;
    const formula = isFormula(one);
    [was, now] = [formula ? pastCell(before, from, open) : endOfCell(before, from), endOfCell(after, start)];
    const [old, got] = [before.slice(from, was), after.slice(start, now)];
    const isRight = formula
      ? isFormulaTyped(open, old, got, one)
      : typed
        ? isTyped(open, old, got, typed, look)
        : answer && !answer.table && isAnswered(old, got, answer.value);
    // Or it is written twice.
    if (!isRight || after.includes(open, now)) return false;
  }
  return before.slice(was) === after.slice(now);
}

const endOfCell = (row: string, start: number): number => row.indexOf('</c>', start) + 4;

const isFormula = ({ typed }: NumberWanted): boolean => typed?.value.kind === 'f';

/** Where the cells begin, in rows that say the same of themselves but for the hint which columns they have. */
function pastTags(before: string, after: string): [was: number, now: number] {
  const [was, now] = [before.indexOf('>') + 1, after.indexOf('>') + 1];
  const said = (row: string, end: number): string => row.slice(0, end).replace(/ spans="[\d: ]*"/, '');
  return said(before, was) === said(after, now) ? [was, now] : [0, 0];
}

/** Where a cell ends that may be empty, or not there. */
function pastCell(row: string, start: number, open: string): number {
  if (!row.startsWith(open, start)) return start;
  const end = row.indexOf('>', start) + 1;
  return row[end - 2] === '/' ? end : endOfCell(row, start);
}

/** Whether a formula stands as it was typed, with the number that it comes to, where no formula stood. */
function isFormulaTyped(open: string, old: string, got: string, { typed, look, result }: NumberWanted): boolean {
  const value = typed?.value;
  if (value?.kind !== 'f' || value.block || look === undefined || look.changes || old.includes('<f')) return false;
  if (result?.kind !== 'n' || result.rich || result.ca !== undefined || result.block) return false;
  const tag = `${open}${formatSaid(look)}><f>`;
  const end = got.indexOf('</f>', tag.length);
  if (!got.startsWith(tag) || end < 0 || decodeText(got.slice(tag.length, end)) !== value.text) return false;
  const v = got.startsWith(VALUE, end + 4) ? numberIn(got, end + 4 + VALUE.length) : null;
  return v !== null && resultOf(result)({ t: 'n', v, vm: null, twice: false });
}

/** What a cell says of the format that it kept. */
function formatSaid({ exists, originalS, base }: StyledCell): string {
  const s = (exists ? originalS : base) ?? 0;
  return s === 0 ? '' : ` s="${s}"`;
}

/** Whether a number stands in place of another, in the format that was there; `open` is how its cell begins. */
function isTyped(open: string, old: string, got: string, { value }: ValueEntry, look: StyledCell | undefined): boolean {
  if (value.kind !== 'n' || look === undefined || look.changes) return false;
  const tag = `${open}${formatSaid(look)}>${VALUE}`;
  if (!old.startsWith(tag) || !got.startsWith(tag)) return false;
  const [was, now] = [numberIn(old, tag.length), numberIn(got, tag.length)];
  return (
    was !== null &&
    now !== null &&
    expectedOf(value)({ t: 'n', v: now, text: null, runs: null, vm: null, twice: false })
  );
}

/** What a cell holds from a place on, where that is all of it. */
const numberIn = (cell: string, from: number): string | null =>
  cell.indexOf('<', from) === cell.length - CLOSE.length && cell.endsWith(CLOSE)
    ? cell.slice(from, -CLOSE.length)
    : null;

/** Whether a cell's formula stands as it stood, and a number in place of a number is its answer. */
function isAnswered(old: string, got: string, answer: AnswerValue): boolean {
  if (answer.kind !== 'n' || answer.rich || answer.ca !== undefined || answer.block) return false;
  const tag = got.slice(0, got.indexOf('>') + 1);
  if (/ (?:t|vm|cm)=/.test(tag) || !got.startsWith('<f', tag.length) || !got.endsWith(CLOSE)) return false;
  const at = got.indexOf(VALUE) + VALUE.length;
  const v = got.slice(at, -CLOSE.length);
  const same = old.slice(0, at) === got.slice(0, at) && old.indexOf('<', at) === old.length - CLOSE.length;
  return same && old.endsWith(CLOSE) && resultOf(answer)({ t: 'n', v, vm: null, twice: false });
}
