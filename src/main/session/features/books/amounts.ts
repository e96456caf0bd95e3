/** Tools that check and split columns of amounts: VAT, debits against credits, totals that cross-check, a budget, how late. */
import { areaText, fixedText } from '../../../../xlsx/read/areas.ts';
import type { Area } from '../../../../xlsx/read/types.ts';
import { cellRef, colName } from '../../../../xlsx/read/view.ts';
import { refused } from '../../steps.ts';
import { readTyped } from '../sorts.ts';
import {
  besideProblem,
  cellIn,
  columnsOf,
  Draft,
  dataIn,
  dataRows,
  figureIn,
  fixed,
  hundredth,
  isAmount,
  isDate,
  isOneColumn,
  type Job,
  liesOnSheet,
  likeLast,
  rowsWith,
  type Tool,
  taken,
  textIn,
  totalOf,
  withoutDates,
  written,
} from './job.ts';

/**
 * The difference is rounded to cents before it is compared with nought, so that what binary
 * fractions leave over, as in 0.1+0.2-0.3, does not read as a disagreement. `difference` is
 * formula text without its equals sign, such as B11-C11.
 */
const AGREES = (difference: string): string => `=IF(ROUND(${difference},2)=0,"Agrees","Does not agree")`;

// ---- VAT ------------------------------------------------------------------------------------------------------------------

export const vat: Tool = job => {
  const { area, first, headings } = job;
  if (!isOneColumn(job)) return refused('Choose one column of amounts: the VAT goes in the two columns beside it.');
  const rate = figureIn(job, 'rate');
  // The rate is in percent, 20 and not 0.2. Asked this way round, the test turns away NaN as well,
  // which compares false with everything.
  if (!(rate > 0 && rate <= 100)) return refused('A VAT rate is more than 0% and at most 100%.');
  const col = area.left;
  const beside = { ...area, left: col + 1, right: col + 2 };
  if (!liesOnSheet(beside)) return refused('There are no columns beside these to write in.');
  // Only these rows get formulas. Rows of the block without an amount stay empty in both columns.
  const amounts = rowsWith(job, col, isAmount);
  if (amounts.length === 0) return refused('There are no amounts in the cells chosen.');
  const full = taken(job, beside, `${colName(col + 1)} or ${colName(col + 2)}, beside the amounts,`);
  if (full) return full;

  // With `out` the amounts already hold the VAT, and the columns beside them are the amount before
  // VAT, then the VAT. Otherwise they are the VAT, then the amount with it.
  const out = textIn(job, 'way') === 'out';
  const [share, name] = [hundredth(rate), `VAT at ${written(rate)}%`];
  const draft = new Draft(job, beside);
  if (headings) {
    const like = { row: area.top, col };
    draft.put(area.top, col + 1, out ? 'Before VAT' : name, like);
    draft.put(area.top, col + 2, out ? name : 'With VAT', like);
  }
  for (const row of amounts) {
    const [amount, split, like] = [cellRef(row, col), cellRef(row, col + 1), { row, col }];
    // At 20%, 120 splits into 100 and 20 when VAT is taken out, and 100 gets 20 and 120 when it is
    // added. Only this first column is rounded.
    draft.put(row, col + 1, out ? `=ROUND(${amount}/(1+${share}),2)` : `=ROUND(${amount}*${share},2)`, like);
    // Worked out from the rounded cell and not from the rate again, so the parts always add up to
    // the whole: 100 with 20% taken out gives 83.33, and the rest is 16.67. Rounding each on its
    // own could leave them a cent apart.
    draft.put(row, col + 2, out ? `=${amount}-${split}` : `=${amount}+${split}`, like);
  }
  const data = areaText({ ...area, top: first });
  return { ok: true, draft, words: `${name} ${out ? 'taken out' : 'added'}, beside ${data}` };
};

// ---- Two columns, and names to their left ---------------------------------------------------------------------------------

/** The two last columns, of amounts, of a block of two or of three that begins with names; null for any other. */
function pairOf(job: Job): { readonly names: number | null; readonly left: number; readonly right: number } | null {
  const { area, first } = job;
  const width = area.right - area.left + 1;
  // Only the first row of data tells whether a third column holds names. If an amount stands
  // there, the block is three columns of figures, and the answer is null.
  const named = width === 3 && !isAmount(cellIn(job, first, area.left));
  if (width !== 2 && !named) return null;
  const [left, right] = [area.right - 1, area.right];
  const hasAmounts = [left, right].every(col => rowsWith(job, col, isAmount).length > 0);
  return hasAmounts ? { names: named ? area.left : null, left, right } : null;
}

/**
 * Writes two rows under the block: the totals of both columns, then their difference and whether
 * it is nought. Nothing is drafted until the block, the room on the sheet and the cells under it
 * have passed their checks.
 */
export const balance: Tool = job => {
  const { area } = job;
  const pair = pairOf(job);
  if (pair === null) {
    return refused(
      'Choose the debits and the credits — two columns, side by side — and the names to their left if you like.',
    );
  }
  const under = { ...area, top: area.bottom + 1, bottom: area.bottom + 2 };
  if (!liesOnSheet(under)) return refused('There are no rows under these to write in.');
  const full = taken(job, under, 'the two rows under them,', 'under and beside');
  if (full) return full;

  const { names, left, right } = pair;
  const { top: totals, bottom: check } = under;
  // For a block A1:C10 with names this is B11-C11. It takes the totals just under the columns, so
  // the check row follows whatever these show.
  const difference = `${cellRef(totals, left)}-${cellRef(totals, right)}`;
  const draft = new Draft(job, under);
  if (names !== null) {
    draft.put(totals, names, 'Totals', { row: area.bottom, col: names });
    draft.put(check, names, 'Difference', { row: area.bottom, col: names });
  }
  for (const col of [left, right]) draft.put(totals, col, totalOf(job, dataIn(job, col, col)), likeLast(job, col));
  // Debits less credits, so a minus here means that the credits are greater.
  draft.put(check, left, `=${difference}`, likeLast(job, left));
  draft.put(check, right, AGREES(difference), likeLast(job, right));
  return { ok: true, draft, words: `Debits against credits, under ${areaText(dataIn(job, left, right))}` };
};

/**
 * Compares two columns row by row in two new columns at their right, and once more in a row of
 * totals underneath. What was spent is the right one of the pair, and the budget the left.
 */
export const budget: Tool = job => {
  const { area, headings } = job;
  const pair = pairOf(job);
  if (pair === null) {
    return refused(
      'Choose the budget and what was spent — two columns, side by side — and the names to their left if you like.',
    );
  }
  const total = area.bottom + 1;
  // One row longer than the block, because the row of totals is compared too.
  const beside = { top: area.top, left: area.right + 1, bottom: total, right: area.right + 2 };
  if (!liesOnSheet(beside)) return refused('There is no room beside and under these to write in.');
  const { names, left, right } = pair;
  const [less, share] = [right + 1, right + 2];
  const under = { ...area, top: total, bottom: total };
  // What is written has the shape of an L, so its two arms are asked about separately. One
  // rectangle round both would take in the person's own figures. The first refusal found is the
  // one given.
  const full =
    taken(job, beside, `${colName(less)} and ${colName(share)}, beside them,`, 'under and beside') ??
    taken(job, under, 'the row under them,', 'under and beside');
  if (full) return full;

  const draft = new Draft(job, { ...area, bottom: total, right: share });
  if (headings) {
    const like = { row: area.top, col: right };
    draft.put(area.top, less, 'Actual less budget', like);
    draft.put(area.top, share, 'Of budget', like);
  }
  const WHOLE_PERCENT = 9;
  // `likeRow` is apart from `row` because the row of totals is still empty and has to borrow its
  // look. A budget of 200 with 150 spent gives -50 and 75%. An empty or zero budget would divide
  // by nought, so its share shows as nothing.
  const compare = (row: number, likeRow: number): void => {
    const [planned, spent, like] = [cellRef(row, left), cellRef(row, right), { row: likeRow, col: right }];
    draft.put(row, less, `=${spent}-${planned}`, like);
    draft.put(row, share, `=IFERROR(${spent}/${planned},"")`, like, WHOLE_PERCENT);
  };
  // Words and dates cannot be taken from a figure, nor can what a formula shows that has nothing to show yet.
  const isLine = (row: number): boolean => {
    // One amount is enough if the other cell is empty: money spent without a budget still gets its
    // difference.
    const cells = [left, right].map(col => cellIn(job, row, col));
    return cells.some(isAmount) && cells.every(cell => isAmount(cell) || !cell || cell.value.kind === 'blank');
  };
  for (const row of dataRows(job)) if (isLine(row)) compare(row, row);
  if (names !== null) draft.put(total, names, 'Total', { row: area.bottom, col: names });
  for (const col of [left, right]) draft.put(total, col, totalOf(job, dataIn(job, col, col)), likeLast(job, col));
  // The share here is total spent over total budget, not a sum or mean of the shares above it.
  compare(total, likeLast(job, right).row);
  return { ok: true, draft, words: `Budget against actual, beside ${areaText(dataIn(job, left, right))}` };
};

// ---- Totals across and down -----------------------------------------------------------------------------------------------

export const cross: Tool = job => {
  const { area, first, headings } = job;
  const rows = dataRows(job);
  const columns = columnsOf(job);
  const hasAmounts = (col: number): boolean => rowsWith(job, col, isAmount).length > 0;
  // A first column without amounts is taken for names, unless it is the only column.
  const named = columns.length > 1 && !hasAmounts(area.left);
  // Dates and words further in are labels as well: they stand beside the figures and are not added up.
  const isLabel = (col: number): boolean =>
    !hasAmounts(col) && rows.some(row => isDate(cellIn(job, row, col)) || cellIn(job, row, col)?.value.kind === 's');
  // A column with neither amounts, dates nor words stays among the figures, so an empty one gets a
  // total too.
  const figures = columns.filter((col, at) => !(at === 0 && named) && !isLabel(col));
  const [left, right] = [figures[0], figures.at(-1)];
  if (left === undefined || right === undefined || !figures.some(hasAmounts)) {
    return refused('Choose a block of figures — rows and columns of them.');
  }
  const total = area.right + 1;
  const sums = area.bottom + 1;
  const check = sums + 1;
  const whole = { ...area, bottom: check, right: total };
  if (!liesOnSheet(whole)) return refused('There is no room beside and under these to write in.');
  // The new column is asked about down to the check row, and the two rows under the block from its
  // left edge, so both take in the corner where they meet.
  const full =
    taken(job, { ...whole, left: total }, `column ${colName(total)}, beside the figures,`, 'under and beside') ??
    taken(job, { ...whole, top: sums }, 'the two rows under them,', 'under and beside');
  if (full) return full;

  const draft = new Draft(job, whole);
  const last = likeLast(job, right);
  if (headings) draft.put(area.top, total, 'Total', { row: area.top, col: right });
  for (const row of rows) {
    const line = { top: row, left, bottom: row, right };
    if (withoutDates(job, line).length > 0) {
      // The total looks like the last amount of its own row, or like the last column of figures
      // where the row has none.
      const col = figures.findLast(one => isAmount(cellIn(job, row, one))) ?? right;
      draft.put(row, total, totalOf(job, line), { row, col });
    }
  }
  if (named) {
    draft.put(sums, area.left, 'Total', { row: area.bottom, col: area.left });
    draft.put(check, area.left, 'Across and down', { row: area.bottom, col: area.left });
  }
  for (const col of figures) draft.put(sums, col, totalOf(job, dataIn(job, col, col)), likeLast(job, col));
  draft.put(sums, total, `=SUM(${cellRef(first, total)}:${cellRef(area.bottom, total)})`, last);
  // Adds the same figures both ways. For rows 1, 2 and 3, 4 the row totals 3 and 7 make 10, and so
  // do the column totals 4 and 6. A total typed over later makes the two differ.
  draft.put(check, total, AGREES(`${cellRef(sums, total)}-SUM(${cellRef(sums, left)}:${cellRef(sums, right)})`), last);
  const data = areaText({ top: first, left, bottom: area.bottom, right });
  return { ok: true, draft, words: `Totals across and down, checked, for ${data}` };
};

// ---- What is owed, by how late --------------------------------------------------------------------------------------------

const DATES: ReadonlySet<number | null> = new Set([14, 15, 16, 17, 22]);

export const aged: Tool = job => {
  const { session, area } = job;
  const asAt = textIn(job, 'asAt');
  // What was typed must be read as a number with a date's format. A plain number is refused,
  // though dates are numbers too.
  const day = readTyped(session, asAt);
  if (day.why !== undefined || day.kind !== 'n' || !DATES.has(day.numFmtId)) {
    const isDayFirst = session.options.typing?.order === 'dmy';
    return refused(`As at: a date, like ${isDayFirst ? '30/11/2026' : '2026-11-30'}.`);
  }
  const columns = columnsOf(job).map(col => ({
    col,
    dates: rowsWith(job, col, isDate).length,
    amounts: rowsWith(job, col, isAmount).length,
  }));
  // The first column of dates and the last of amounts are used. One that mixes both counts as
  // neither, so these two can never be the same column.
  const due = columns.find(({ dates, amounts }) => dates > 0 && amounts === 0);
  const owed = columns.findLast(({ dates, amounts }) => amounts > 0 && dates === 0);
  if (!due || !owed) {
    return refused('Choose the unpaid invoices — a column of the dates they are due and a column of what is owed.');
  }
  // An empty column keeps the table apart from the invoices. Its nine rows are the date, the
  // headings, five bands, the total and the check, however many invoices there are: beside A1:D30
  // it takes F1:G9.
  const table: Area = { top: area.top, left: area.right + 2, bottom: area.top + 8, right: area.right + 3 };
  const full = besideProblem(job, table, `${colName(table.left)} and ${colName(table.right)}, beside the invoices,`);
  if (full) return full;

  const [amounts, dates] = [owed, due].map(({ col }) => fixedText(dataIn(job, col, col))) as [string, string];
  const { top, left, right } = table;
  // The bands point at the cell with the date and not at the date itself, so another date typed
  // there sorts the debts anew.
  const on = fixed(top, right);
  // In a formula the minus binds tighter than the ampersand, so the days come off the date before
  // it is joined to the comparison.
  const from = (days: number): string => `${dates},">="&${on}${days === 0 ? '' : `-${days}`}`;
  const before = (days: number): string => `${dates},"<"&${on}${days === 0 ? '' : `-${days}`}`;
  // Each band begins where the last one stops, so a date falls in exactly one. Due 30 days before
  // is still in the first late band, 31 days before in the next, and due on the day itself is not
  // late.
  const bands = [
    ['Not due yet', from(0)],
    ['1 to 30 days', `${before(0)},${from(30)}`],
    ['31 to 60 days', `${before(30)},${from(60)}`],
    ['61 to 90 days', `${before(60)},${from(90)}`],
    ['Over 90 days', before(90)],
  ] as const;
  const words = { row: area.top, col: area.left };
  const money = { row: rowsWith(job, owed.col, isAmount).at(-1)!, col: owed.col };
  const draft = new Draft(job, table);
  draft.put(top, left, 'As at', words);
  draft.put(top, right, asAt, { row: rowsWith(job, due.col, isDate)[0]!, col: due.col });
  draft.put(top + 1, left, 'How late', words);
  draft.put(top + 1, right, 'Owed', words);
  for (const [at, [name, asked]] of bands.entries()) {
    draft.put(top + 2 + at, left, name, words);
    draft.put(top + 2 + at, right, `=SUMIFS(${amounts},${asked})`, money);
  }
  const [total, check] = [top + 7, top + 8];
  draft.put(total, left, 'Total', words);
  // The rows from `top + 2` to `top + 6` are the five bands. Another band would move this range,
  // the rows of total and check, and the height of `table`.
  draft.put(total, right, `=SUM(${cellRef(top + 2, right)}:${cellRef(top + 6, right)})`, money);
  draft.put(check, left, 'Check', words);
  // Set against the whole column of what is owed: an amount without a due date falls in no band,
  // and shows up here as a disagreement.
  draft.put(check, right, AGREES(`${cellRef(total, right)}-SUM(${amounts})`), money);
  return { ok: true, draft, words: `Owed by how late, as at ${asAt}, beside ${areaText(area)}` };
};
