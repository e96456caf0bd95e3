/*
 * Checks what the fill handle puts into new cells, mostly through `filled`, which turns shorthand
 * starts into cells, lays them in one column, calls `extendLine` and strips the answer down to
 * bare values. The tables of cases pair starts with what is expected, and the length of the
 * expected list sets how many cells are filled. Tests that need other places or options, such as
 * 1904 dates or tables, call `extendLine` themselves. The last ones cover `formsSeries` and
 * `dateOrTime`, which a caller uses to prepare a fill.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { dateOrTime, extendLine, type FillStart, type FillValue, formsSeries, type Lone } from './fill.ts';

/**
 * Plain values stand for themselves; an object's one key says whether it is a formula or how its
 * number is shown, which decides the series as much as the number does.
 */
type Start =
  | string
  | number
  | boolean
  | null
  | { readonly f: string }
  | { readonly date: number }
  | { readonly months: number }
  | { readonly time: number };

const filling = (start: Start): FillValue => {
  // Null has to go first: its `typeof` is "object", and the `in` tests below would throw on it.
  if (start === null) return { kind: 'blank', v: null };
  if (typeof start === 'string') return { kind: 's', v: start };
  if (typeof start === 'number') return { kind: 'n', v: start };
  if (typeof start === 'boolean') return { kind: 'b', v: start };
  if ('f' in start) return { kind: 'f', text: start.f };
  if ('months' in start) return { kind: 'n', v: start.months };
  return { kind: 'n', v: 'date' in start ? start.date : start.time };
};

/** Goes on down from row 11, or up from it. */
function filled(
  starts: readonly Start[],
  count: number,
  lone: Lone = 'copy',
  way: 1 | -1 = 1,
  turned = false,
): unknown[] {
  // With `way` 1, two starts stand in rows 11 and 12 and the first new cell in 13; with -1 they
  // stand in 9 and 8, then 7. The rows matter, because `extendLine` learns the direction by
  // comparing the first new place with the first start.
  const cells = starts.map((start, i): FillStart => {
    const shows = (kind: string): boolean => typeof start === 'object' && start !== null && kind in start;
    // A month and year is still a date, so this key sets `date` as well.
    const months = shows('months');
    return {
      value: filling(start),
      date: months || shows('date'),
      time: shows('time'),
      months,
      row: 10 + way * (i + 1),
      col: 2,
    };
  });
  const at = (i: number) => ({ row: 10 + way * (starts.length + 1 + i), col: 2 });
  // The equals sign keeps a formula apart from a text that reads the same.
  return extendLine(cells, count, at, { lone, turned }).map(({ value }) =>
    value.kind === 'f' ? `=${value.text}` : value.v,
  );
}

/** 15 January 2026. */
const JANUARY = 46_037;

test('a block dragged by its corner goes on as Excel takes it on', () => {
  // Several numbers follow their best-fit line: 1, 3, 4 has slope 1.5 and starts at 1.1667, so the
  // fourth place gives 5.6667. Dates go by months only when they share a day or are each a month's
  // last; 30 January and 28 February do neither and go on by 29 days. In a mix, a number rises by
  // one each round, while unlike texts are just repeated.
  const cases: readonly (readonly [starts: readonly Start[], expected: readonly unknown[]])[] = [
    [[5], [5, 5]],
    [
      [1, 2],
      [3, 4, 5],
    ],
    [
      [1, 3, 4],
      [5.66666666666667, 7.16666666666667],
    ],
    [[{ date: JANUARY }], [JANUARY + 1, JANUARY + 2]],
    [[{ time: 0.5 }], [0.541666666666667]],
    [[{ date: JANUARY }, { date: JANUARY + 365 }], [JANUARY + 730]],
    // 31 January and 31 March 2026: by two months, to a month's last day where it is shorter.
    [
      [{ date: 46_053 }, { date: 46_112 }],
      [46_173, 46_234, 46_295],
    ],
    // 31 January and 28 February, each the last of its month; quarters; and 30 January and 28 February, on no same day.
    [
      [{ date: 46_053 }, { date: 46_081 }],
      [46_112, 46_142, 46_173],
    ],
    [
      [{ date: 46_112 }, { date: 46_203 }],
      [46_295, 46_387],
    ],
    [[{ date: 46_052 }, { date: 46_081 }], [46_110]],
    // January 2026, and the last of it.
    [[{ months: 46_023 }], [46_054, 46_082]],
    [[{ months: 46_053 }], [46_081, 46_112]],
    [['Jan'], ['Feb', 'Mar']],
    [['JANUARY'], ['FEBRUARY']],
    [
      ['May', 'June'],
      ['July', 'August'],
    ],
    [['sat'], ['sun']],
    [['Dec', 'Oct'], ['Aug']],
    [
      ['Q3', 'Q4'],
      ['Q1', 'Q2'],
    ],
    [['4th Quarter'], ['1st Quarter']],
    [['Item 9'], ['Item 10', 'Item 11']],
    [
      ['Item 5', 'Item 3'],
      ['Item 1', 'Item -1'],
    ],
    [['A-007'], ['A-008']],
    [['INV12345678901234567'], ['INV12345678901234568']],
    [['1st'], ['2nd', '3rd', '4th']],
    [['11TH'], ['12TH', '13TH']],
    [
      ['Thing', 'Item 1'],
      ['Thing', 'Item 1'],
    ],
    [
      ['a', 1],
      ['a', 2, 'a', 3],
    ],
    [[true], [true]],
    [
      [null, 'x'],
      [null, 'x'],
    ],
    [[{ f: 'A1+$A$1' }], ['=A2+$A$1', '=A3+$A$1']],
  ];
  for (const [starts, expected] of cases) {
    assert.deepEqual(filled(starts, expected.length), expected, JSON.stringify(starts));
  }
});

test('with Ctrl a number counts up, and what counts on by itself is copied', () => {
  // Only a lone plain number turns into a count. Two numbers are repeated in turn, and a copied
  // formula still shifts its references, so A1 becomes A2.
  const cases: readonly (readonly [starts: readonly Start[], expected: readonly unknown[]])[] = [
    [[1], [2, 3, 4]],
    [['Item 1'], ['Item 1', 'Item 1']],
    [[{ date: JANUARY }], [JANUARY, JANUARY]],
    [[{ months: JANUARY }], [JANUARY]],
    [[{ time: 0.5 }], [0.5]],
    [
      [1, 2],
      [1, 2, 1],
    ],
    [['Mon'], ['Mon']],
    [[{ f: 'A1' }], ['=A2', '=A3']],
  ];
  for (const [starts, expected] of cases) {
    assert.deepEqual(filled(starts, expected.length, 'copy', 1, true), expected, JSON.stringify(starts));
  }
  assert.deepEqual(filled([5], 2, 'copy', -1, true), [4, 3]);
});

test('days are counted from where the workbook begins', () => {
  // 1 February and 1 March 2029, counted from 1904.
  const starts = [45_688, 45_716].map((v, i): FillStart => {
    return { value: { kind: 'n', v }, date: true, time: false, row: i + 1, col: 1 };
  });
  const next = extendLine(starts, 2, i => ({ row: i + 3, col: 1 }), { date1904: true });
  assert.deepEqual(
    next.map(({ value }) => value.kind === 'n' && value.v),
    [45_747, 45_777],
  );
});

test('dragged up, a lone start counts down and a reference may leave the sheet', () => {
  assert.deepEqual(filled([{ date: JANUARY }], 2, 'copy', -1), [JANUARY - 1, JANUARY - 2]);
  assert.deepEqual(filled(['Item 9'], 2, 'copy', -1), ['Item 8', 'Item 7']);
  // With two starts the step comes from their difference, here -1, and the direction plays no
  // part; they are given in the order of the fill, the lower cell first.
  assert.deepEqual(filled([6, 5], 2, 'copy', -1), [4, 3]);
  // The formula moves from row 9 to row 8, so B1 would need a row 0.
  assert.deepEqual(filled([{ f: 'B1' }], 1, 'copy', -1), ['=#REF!']);
});

test('cells beside each other that are a series are copied line by line', () => {
  // May is in both lists of months, but only the full names hold June as well. Q1 and 2nd Quarter
  // each fit a different pattern, and one pattern has to fit all.
  const series: readonly (readonly [values: readonly Start[], boolean])[] = [
    [[1], false],
    [[1, 7], true],
    [['Item 1', 'Item 2'], true],
    [['Item 1', 'Thing 7'], false],
    [['May', 'June'], true],
    [['Q1', '2nd Quarter'], false],
    [[5, 'Item 1'], false],
  ];
  for (const [values, expected] of series) assert.equal(formsSeries(values.map(filling)), expected, String(values));
  // Alone, this start would go on to Item 2; "same" holds it back.
  assert.deepEqual(filled(['Item 1'], 2, 'same'), ['Item 1', 'Item 1']);
  assert.deepEqual(filled([5], 2, 'step'), [6, 7]);
});

test('a number format shows a date, a time, both or neither', () => {
  // An m means minutes once h, s or a bracketed m makes the code a time, and a month otherwise.
  // Colours and quoted words are dropped first, or the d in Red and in "days" would show a date;
  // only the part before the first semicolon counts.
  const codes = {
    'm/d/yy h:mm': 'date time',
    mmm: 'date',
    'mmm-yy': 'date months',
    'd-mmm-yy': 'date',
    '[Red]h:mm': 'time',
    'mm:ss': 'time',
    '[h]:mm': 'time',
    '[mm]': 'time',
    '0 "days"': '',
    '0;d': '',
  };
  for (const [code, expected] of Object.entries(codes)) {
    const { date, time, months } = dateOrTime(code);
    assert.equal([date && 'date', time && 'time', months && 'months'].filter(Boolean).join(' '), expected, code);
  }
});

test('filled across, a formula reads the next column of a table each time, and filled down the same', () => {
  // Keys are in small letters because the name is lowered before it is looked up.
  const columns = new Map([['sales', ['Qty', 'Price [£]', 'Paid']]]);
  const start: FillStart = {
    ...{
      value: { kind: 'f', text: `SUM(Sales[Qty])&"Sales[Qty]"&Sales[[#This Row],[paid]]&SUM(Sales[[Qty]:[Paid]])` },
    },
    ...{ date: false, time: false, row: 1, col: 1 },
  };
  const options = { columnsOf: (name: string) => columns.get(name) };
  const to = (at: (i: number) => { row: number; col: number }) =>
    extendLine([start], 2, at, options).map(({ value }) => (value.kind === 'f' ? value.text : ''));
  const run = 'SUM(Sales[[Qty]:[Paid]])';
  // One column across, Qty becomes Price [£], its brackets escaped with apostrophes, and Paid
  // wraps round to Qty. The quoted text and the range of columns stay as they are.
  assert.deepEqual(
    to(i => ({ row: 1, col: 2 + i })),
    [
      `SUM(Sales[Price '[£']])&"Sales[Qty]"&Sales[[#This Row],[Qty]]&${run}`,
      `SUM(Sales[Paid])&"Sales[Qty]"&Sales[[#This Row],[Price '[£']]]&${run}`,
    ],
  );
  // Filled down, the column offset is 0 and the text comes back unchanged; the set folds both
  // cells into one value.
  assert.deepEqual(new Set(to(i => ({ row: 2 + i, col: 1 }))), new Set([(start.value as { text: string }).text]));
});
