/*
 * Holds the quick ways of writing numbers against slower ones that must give the same text. The
 * first test compares the spans for a row with a full replay of the sheet, the second compares a
 * writing that takes over spans from an earlier one with a writing from nothing. The third puts
 * numbers in the worst order and checks both their sorting and the time it takes.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { scanSheet } from '../read/sheet.ts';
import { NumbersPut } from './numberrows.ts';
import { replaySheet, rowsWritten } from './sheet.ts';
import { applySplices } from './splice.ts';
import type { ReplayEdit, WrittenRows } from './types.ts';

/**
 * Each argument is the content of one row, numbered from 1; the references in the cells have to
 * agree with that.
 */
const sheet = (...rows: readonly string[]): string =>
  `<worksheet><sheetData>${rows.map((cells, at) => `<row r="${at + 1}">${cells}</row>`).join('')}</sheetData></worksheet>`;

/** In the format that the cell has, unless another is given. */
const typed = (v: number, s = 0): Partial<ReplayEdit> => ({ s, value: { kind: 'n', v } });
/**
 * The result of a formula. Its `s` is null because the formula keeps its format; `NumbersPut`
 * takes an answer with a format of its own for an edit that does more.
 */
const answer = (v: number): Partial<ReplayEdit> => ({ s: null, value: { kind: 'n', v }, formula: true });

test('numbers put in the place of numbers are written as they are where the row is read', () => {
  // Both kinds are here: cells in which only the digits change, and cells that `holdsNumber` turns
  // down. With `s="3"`, `typed(7, 3)` fits but `typed(7)` does not, since format 0 is expected to
  // have no `s` at all. For the empty string, reading comes upon C1 while looking for B1.
  const cases: readonly (readonly [string, Partial<ReplayEdit>])[] = [
    ['<c r="B1"><v>1</v></c>', typed(-2.5e-9)],
    ['<c r="B1"><v>1</v></c>', typed(1)],
    ['<c r="B1" s="3"><v>1</v></c>', typed(7, 3)],
    ['<c r="B1" s="3"><v>1</v></c>', typed(7)],
    ['<c r="B1" s="0"><v>1</v></c>', typed(7)],
    ['<c r="B1"><v>1</v></c>', typed(7, 2)],
    ['<c r="B1" t="n"><v>1</v></c>', typed(7)],
    ['<c r="B1" t="s"><v>1</v></c>', typed(7)],
    ['<c r="B1" cm="1"><v>1</v></c>', typed(7)],
    ['<c s="3" r="B1"><v>1</v></c>', typed(7, 3)],
    ['<c r="B1"><v xml:space="preserve">1</v></c>', typed(7)],
    ['<c r="B1"/>', typed(7)],
    ['<c r="B1"><v/></c>', typed(7)],
    ['<c r="B1"><f>A1</f><v>1</v></c>', typed(7)],
    ['<c r="B1"><!-- <c r="B1"><v>1</v></c> --><v>1</v></c>', typed(7)],
    ['<c r="B1"><f>A1</f><v>1</v></c>', answer(7)],
    ['<c r="B1" s="3"><f t="shared" si="0"/><v>1</v></c>', answer(7)],
    ['<c r="B1" t="n"><f>A1</f><v>1</v></c>', answer(7)],
    ['<c r="B1" t="str"><f>A1</f><v>1</v></c>', answer(7)],
    ['<c r="B1"><f>A1</f></c>', answer(7)],
    ['', typed(7)],
  ];
  for (const [cell, edit] of cases) {
    // C1 changes as well, so a number also has to be put right behind whatever becomes of the cell
    // under test.
    const text = sheet(`<c r="A1"><v>5</v></c>${cell}<c r="C1"><v>5</v></c>`);
    const edits: ReplayEdit[] = [
      { row: 1, col: 2, ...edit },
      { row: 1, col: 3, ...typed(6) },
    ];
    const written = rowsWritten(text, scanSheet(text), edits)!;
    assert.equal(applySplices(text, written.spans, cell), replaySheet(text, scanSheet(text), edits), cell);
  }
});

test('rows that stay with their numbers while others move are not written again', () => {
  // Row 251 alone takes `more`, which makes the text differ in the middle and moves all that
  // follows.
  const rows = (count: number, more = ''): string =>
    sheet(...Array.from({ length: count }, (_, at) => `<c r="A${at + 1}"><v>${at}</v></c>${at === 250 ? more : ''}`));
  // Blocks of 100 rows from each start, where row 7 gets 1007.
  const numbers = (...from: readonly number[]): ReplayEdit[] =>
    from.flatMap(row =>
      Array.from({ length: 100 }, (_, at) => ({ row: row + at, col: 1, ...typed(1000 + row + at) }) as ReplayEdit),
    );
  const first = numbers(1, 101, 201, 301);
  type More = Pick<WrittenRows['put'], 'restyled' | 'attrs'>;
  const nothing: More = { restyled: new Map(), attrs: new Map() };
  const bold: More = { ...nothing, restyled: new Map([[3, { cols: [2], formats: [1] }]]) };
  const hidden: More = { ...nothing, attrs: new Map([[399, new Map([['hidden', '1']])]]) };
  const write = (
    text: string,
    edits: readonly ReplayEdit[],
    { restyled, attrs }: More,
    was: WrittenRows | null = null,
  ) => rowsWritten(text, scanSheet(text), edits, null, [], restyled, attrs, was)!;
  const plain = rows(400);
  // After the name come the text, the edits, how many of the earlier spans must be found again,
  // and the looks before and after. Row 3 and row 399 lie in different spans: changing the look of
  // one leaves 3 of 4, changing both leaves 2. A number in row 401 touches none of the four.
  const cases: readonly (readonly [string, string, readonly ReplayEdit[], number, More?, More?])[] = [
    ['nothing is new', plain, first, 4],
    ['another text further down', rows(400, '<c r="B251"/>'), first, 3],
    ['another number', plain, [...first.slice(1), { row: 1, col: 1, ...typed(3) } as ReplayEdit], 3],
    ['another format', plain, first.with(399, { row: 400, col: 1, ...typed(1400, 1) } as ReplayEdit), 3],
    ['one number less', plain, first.slice(0, -1), 3],
    ['a number in a row that is new', plain, [...first, { row: 401, col: 1, ...typed(3) } as ReplayEdit], 4],
    ['a look', plain, first, 3, nothing, bold],
    ['a look taken back', plain, first, 3, bold],
    ['a hidden row', plain, first, 3, nothing, hidden],
    ['a row shown again, and a look', plain, first, 2, hidden, bold],
  ];
  for (const [what, text, edits, stay, was = nothing, is = nothing] of cases) {
    const before = write(plain, first, was);
    const now = write(text, edits, is, before);
    const alone = write(text, edits, is);
    assert.equal(applySplices(text, now.spans, what), applySplices(text, alone.spans, what), what);
    assert.deepEqual(now.added, alone.added, what);
    // Spans are told by the identity of their `rows`, not by equal content, as equal rows written
    // afresh would otherwise pass for kept ones.
    const had = new Set(before.spans.map(({ rows }) => rows));
    assert.equal(now.spans.filter(span => had.has(span.rows)).length, stay, what);
  }
});

test('numbers come into the order of the sheet however long its rows are and from wherever they came', () => {
  const put = new NumbersPut();
  const [rows, cols] = [20, 16_000];
  // Everything comes backwards, so sorting by row alone leaves each row falling, and `sorted` has
  // to go by columns and then by rows again.
  for (let row = rows; row >= 1; row--) for (let col = cols; col >= 1; col--) put.answer(row, col, col);
  // Processor time of this thread, in microseconds, so that other work on the machine does not
  // count.
  const start = process.threadCpuUsage();
  const sorted = put.sorted();
  assert.ok(process.threadCpuUsage(start).user < 1_000_000, 'it took more than a second');
  assert.equal(sorted.length, 2 * rows * cols);
  // Each number is its own column, so the one at 16000 must be 1, the first of the second row. The
  // plain comparison spares an assertion for each of 320,000 numbers.
  for (let at = 0; at < rows * cols; at++) if (sorted[at * 2 + 1] !== (at % cols) + 1) assert.fail(`number ${at}`);
});
