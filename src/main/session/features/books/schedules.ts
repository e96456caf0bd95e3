/** Tools that write a schedule at the chosen cell: its figures first, to be changed later, then what follows from them. */

import { areaText } from '../../../../xlsx/read/areas.ts';
import { eachOf, highest } from '../../../../xlsx/read/lists.ts';
import { cellRef } from '../../../../xlsx/read/view.ts';
import { railOf, refused } from '../../steps.ts';
import type { Refusal } from '../../types.ts';
import {
  Draft,
  figureIn,
  fixed,
  type Job,
  liesOnSheet,
  type Tool,
  taken,
  textIn,
  type Written,
  written,
} from './job.ts';

/** A text as it is typed; `money` is shown to the penny. */
type Entry = string | { readonly money: string };
/**
 * An empty row leaves a gap, and rows may differ in length.
 */
type Rows = readonly (readonly Entry[])[];

const money = (text: string): Entry => ({ money: text });
/** "#,##0.00" */
const TWO_PLACES = 4;

/**
 * Lays rows of typed texts at the chosen cell. Money gets its two places where the cell has no format of its own, unless
 * all of it is whole.
 */
function writeHere(job: Job, rows: Rows, words: string, isWhole: boolean): Written | Refusal {
  const { top, left } = job.area;
  // The longest row sets the width, so the short rows of figures at the top reserve the full
  // breadth of the schedule.
  const width = highest(rows.map(({ length }) => length));
  const block = { top, left, bottom: top + rows.length - 1, right: left + width - 1 };
  if (!liesOnSheet(block)) {
    return refused('That would go past the edge of the sheet. Choose a cell further up or to the left.');
  }
  const full = taken(job, block, `${areaText(block)}, where it goes,`, null);
  if (full) return full;
  const draft = new Draft(job, block);
  for (const [down, row] of rows.entries()) {
    for (const [across, entry] of row.entries()) {
      const at = { row: top + down, col: left + across };
      const text = typeof entry === 'string' ? entry : entry.money;
      // A function, so that the format is looked up only for money that is not all whole.
      const isPlain = () => railOf(job.session).numberFormatAt(job.key, at.row, at.col).code === 'General';
      // `text` differs from `entry` only where the entry was wrapped as money.
      const isPenny = text !== entry && !isWhole && isPlain();
      // Empty texts are skipped and leave their cells alone.
      if (text !== '') draft.put(at.row, at.col, text, isPenny ? at : undefined, isPenny ? TWO_PLACES : undefined);
    }
  }
  return { ok: true, draft, words: `${words} at ${cellRef(top, left)}` };
}

/** Says so where the figures above a schedule were changed to more years than it has. */
const endsEarly = (test: string, left: string, still: string): string =>
  `=IF(${test},"This ends too early: "&FIXED(${left},2)&" is still ${still}. Make it anew for more years.","")`;

/** Years from 1 to 50. */
const isYears = (figure: number): boolean => Number.isInteger(figure) && figure >= 1 && figure <= 50;

/**
 * Writes the figures as cells and the years as formulas on them, so that cost, life or rate can be
 * changed afterwards. The number of year rows is set by the life given now.
 */
export const depreciation: Tool = job => {
  const [cost, life, rate] = eachOf(['cost', 'life', 'rate'], name => figureIn(job, name));
  // Left blank means nothing is left at the end.
  const left = textIn(job, 'left') === '' ? 0 : figureIn(job, 'left');
  const reducing = textIn(job, 'method') === 'reducing';
  // The negated test also refuses NaN.
  if (!(cost > 0)) return refused('Cost: what the asset cost, more than nothing.');
  if (!isYears(life)) return refused('Life: whole years, from 1 to 50.');
  if (!(left >= 0 && left < cost)) return refused('Left at the end: from nothing up to less than it cost.');
  if (reducing && !(rate > 0 && rate < 100)) return refused('A rate a year more than 0% and less than 100%.');

  const { top, left: col } = job.area;
  // These have to follow the order of the rows in `given`. RATE is used only for the reducing
  // method, which is also the one that has a fourth row.
  const [COST, LIFE, LEFT, RATE] = eachOf([0, 1, 2, 3], down => fixed(top + down, col + 1));
  const given: Rows = [
    ['Cost', money(written(cost))],
    ['Life, years', written(life)],
    ['Left at the end', money(written(left))],
    ...(reducing ? [['Rate a year', `${written(rate)}%`]] : []),
  ];
  // Passes over the row for the warning and the headings. With the schedule at row 1 and three
  // figures, the years start in row 6.
  const from = top + given.length + 2;
  const years = Array.from({ length: life }, (_, at) => {
    const row = from + at;
    const [year, start, lost] = eachOf([0, 1, 2], across => cellRef(row, col + across));
    // Reducing balance stops at what is to be left, through MIN. In the last year the row's
    // formula takes all that remains, so rounding is made good there: 1,000 over 3 years loses
    // 333.33, 333.33 and 333.34.
    const usual = reducing ? `MIN(ROUND(${start}*${RATE},2),${start}-${LEFT})` : `ROUND((${COST}-${LEFT})/${LIFE},2)`;
    return [
      String(at + 1),
      money(at === 0 ? `=${COST}` : `=${cellRef(row - 1, col + 3)}`),
      // Of a life that was shortened since, the years after it lose nothing more.
      money(`=IF(${year}>=${LIFE},${start}-${LEFT},${usual})`),
      money(`=${start}-${lost}`),
    ];
  });
  const rows = [...given, [], ['Year', 'Worth at the start', 'Depreciation', 'Worth at the end'], ...years];
  // What the last year written still has above the sum to be left.
  const lost = `${cellRef(from + life - 1, col + 3)}-${LEFT}`;
  // Fills the empty row kept between figures and headings. The warning shows once the life in its
  // cell exceeds the years written.
  rows[given.length] = [endsEarly(`${LIFE}>${life}`, lost, 'to be written off')];
  const how = reducing ? `reducing balance at ${written(rate)}%` : 'straight line';
  // The reducing method rounds to pennies, so it is not taken as whole. Otherwise cost, remainder
  // and yearly loss must all be whole.
  const isWhole = !reducing && [cost, left, (cost - left) / life].every(Number.isInteger);
  return writeHere(job, rows, `Depreciation, ${how} over ${life} ${life === 1 ? 'year' : 'years'},`, isWhole);
};

/**
 * A row for each month, each starting from what the one before still owes.
 */
export const loan: Tool = job => {
  const [borrowed, rate, years] = eachOf(['borrowed', 'rate', 'years'], name => figureIn(job, name));
  if (!(borrowed > 0)) return refused('Borrowed: more than nothing.');
  if (!(rate >= 0 && rate < 100)) return refused('A yearly rate from 0% up to less than 100%.');
  if (!isYears(years)) return refused('Years: whole years, from 1 to 50.');

  const { top, left: col } = job.area;
  // In the order of the first four rows below; M is the monthly payment.
  const [P, R, N, M] = eachOf([0, 1, 2, 3], down => fixed(top + down, col + 1));
  const months = Array.from({ length: years * 12 }, (_, at) => {
    const row = top + 6 + at;
    // Interest comes off the payment first and the rest pays off the loan. For 1,000 at 12% over a
    // year the payment is 88.85: interest 10.00, paid off 78.85, owed 921.15. The last month
    // clears whatever is owed, so rounding leaves nothing over.
    const [month, owed, interest, paid] = eachOf([0, 1, 2, 3], across => cellRef(row, col + across));
    return [
      String(at + 1),
      money(at === 0 ? `=${P}` : `=${cellRef(row - 1, col + 4)}`),
      money(`=ROUND(${owed}*${R}/12,2)`),
      money(`=IF(${month}=${N}*12,${owed},MIN(${owed},${M}-${interest}))`),
      money(`=${owed}-${paid}`),
    ];
  });
  // At a rate of 0 the payment formula divides by zero, and IFERROR falls back to an even split
  // over the months.
  const rows = [
    ['Borrowed', money(written(borrowed))],
    ['Yearly rate', `${written(rate)}%`],
    ['Years', written(years)],
    ['Each month', money(`=IFERROR(ROUND(${P}*${R}/12/(1-(1+${R}/12)^(-${N}*12)),2),ROUND(${P}/(${N}*12),2))`)],
    [],
    ['Month', 'Owed at the start', 'Interest', 'Paid off', 'Owed at the end'],
    ...months,
  ];
  const owed = cellRef(top + 5 + months.length, col + 4);
  // With more years in the cell than were written, no row is the last month, so something is still
  // owed at the end and the warning shows.
  rows[4] = [endsEarly(`${owed}>0`, owed, 'owed')];
  // 1,200 over one year without interest is 100 a month and needs no pennies.
  const isWhole = rate === 0 && Number.isInteger(borrowed) && Number.isInteger(borrowed / (years * 12));
  return writeHere(job, rows, `A loan's months, ${years * 12} of them,`, isWhole);
};

/** Beside the break-even itself, what half of it, and more of it, would bring. */
const FACTORS = ['0', '0.5', '1', '1.5', '2'];

/**
 * The price may be below the cost of each: that is not refused, but answered in words in the units
 * cell.
 */
export const breakeven: Tool = job => {
  const [costs, price, each] = eachOf(['fixed', 'price', 'each'], name => figureIn(job, name));
  if (!(costs >= 0)) return refused('Fixed costs: nothing or more.');
  if (!(price > 0)) return refused('Price each: more than nothing.');
  if (!(each >= 0)) return refused('Cost each: nothing or more.');

  const { top, left: col } = job.area;
  const [FC, PR, CO, MG, UN] = eachOf([0, 1, 2, 3, 4], down => fixed(top + down, col + 1));
  // Starts eight rows down, past six figures, an empty row and the headings. Where the units cell
  // holds words, ISNUMBER fails and the whole row stays blank, each formula passing the empty text
  // on.
  const around = FACTORS.map((factor, at) => {
    const [units, sales, spent] = eachOf([0, 1, 2], across => cellRef(top + 8 + at, col + across));
    return [
      `=IF(ISNUMBER(${UN}),ROUND(${UN}*${factor},0),"")`,
      money(`=IF(${units}="","",${units}*${PR})`),
      money(`=IF(${units}="","",${FC}+${units}*${CO})`),
      money(`=IF(${units}="","",${sales}-${spent})`),
    ];
  });
  // Fixed costs of 1,000, a price of 25 and a cost of 15 give a margin of 10 and 100 units. At one
  // and a half times that, 150 units bring 3,750, cost 3,250 and leave 500. Units are rounded up,
  // since a part of one cannot be sold.
  const rows = [
    ['Fixed costs', money(written(costs))],
    ['Price each', money(written(price))],
    ['Cost each', money(written(each))],
    ['Margin each', money(`=${PR}-${CO}`)],
    ['Break-even, units', `=IF(${MG}<=0,"Never: each costs as much as it sells for",ROUNDUP(${FC}/${MG},0))`],
    ['Break-even, sales', money(`=IF(ISNUMBER(${UN}),${UN}*${PR},"")`)],
    [],
    ['Units sold', 'Sales', 'Costs', 'Profit'],
    ...around,
  ];
  return writeHere(job, rows, 'Break-even', [costs, price, each].every(Number.isInteger));
};
