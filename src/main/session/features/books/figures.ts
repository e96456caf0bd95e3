/** Tools that say more of columns of figures: cases beside them, their worth today, their range, their order. */
import { areaText, fixedText } from '../../../../xlsx/read/areas.ts';
import type { Area } from '../../../../xlsx/read/types.ts';
import { cellRef, colName } from '../../../../xlsx/read/view.ts';
import { refused } from '../../steps.ts';
import {
  besideProblem,
  columnsOf,
  counts,
  Draft,
  dataIn,
  figureIn,
  fixed,
  headingOf,
  isAmount,
  isOneColumn,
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

const NO_FIGURES = refused('There are no figures in the cells chosen.');

// ---- Best and worst -------------------------------------------------------------------------------------------------------

/** From all of it gone to ten times more. */
const isChange = (percent: number): boolean => percent >= -100 && percent <= 1000;

export const cases: Tool = job => {
  const { area, headings } = job;
  const [worst, best] = [figureIn(job, 'worst'), figureIn(job, 'best')];
  if (!isChange(worst)) return refused('Worst case: a change as a percentage, from −100% up to 1,000%.');
  if (!isChange(best)) return refused('Best case: a change as a percentage, from −100% up to 1,000%.');
  const col = area.right;
  const figures = rowsWith(job, col, isAmount);
  const last = figures.at(-1);
  if (last === undefined) return refused('Choose a column of figures — the names to their left if you like.');
  const [low, high] = [col + 1, col + 2];
  const [total, change] = [area.bottom + 1, area.bottom + 2];
  const whole = { ...area, bottom: change, right: high };
  if (!liesOnSheet(whole)) return refused('There is no room beside and under these to write in.');
  const full =
    taken(job, { ...whole, left: low }, `${colName(low)} and ${colName(high)}, beside them,`, 'under and beside') ??
    taken(job, { ...whole, top: total, right: col }, 'the two rows under them,', 'under and beside');
  if (full) return full;

  const draft = new Draft(job, whole);
  const names = area.left < col ? { row: area.bottom, col: area.left } : null;
  if (names) draft.put(total, names.col, 'Total', names);
  if (names) draft.put(change, names.col, 'Change', names);
  else draft.put(change, col, 'Change');
  draft.put(total, col, totalOf(job, dataIn(job, col, col)), { row: last, col });
  for (const [at, name, percent] of [
    [low, 'Worst', worst],
    [high, 'Best', best],
  ] as const) {
    if (headings) draft.put(area.top, at, name, { row: area.top, col });
    // Money going out, below nothing, grows as money coming in shrinks.
    for (const row of rowsWith(job, col, counts)) {
      draft.put(row, at, `=${cellRef(row, col)}*(1+SIGN(${cellRef(row, col)})*${fixed(change, at)})`, { row, col });
    }
    draft.put(total, at, `=SUM(${areaText(dataIn(job, at, at))})`, { row: last, col });
    draft.put(change, at, `${written(percent)}%`);
  }
  const data = areaText(dataIn(job));
  return { ok: true, draft, words: `Worst and best cases, ${written(worst)}% and ${written(best)}%, beside ${data}` };
};

// ---- Discounted cash flow -------------------------------------------------------------------------------------------------

export const dcf: Tool = job => {
  const { area, first, headings } = job;
  const rate = figureIn(job, 'rate');
  if (!(rate >= 0 && rate < 100)) return refused('A rate a period from 0% up to less than 100%.');
  const col = area.right;
  const flows = rowsWith(job, col, isAmount);
  const last = flows.at(-1);
  if (last === undefined) {
    return refused(
      'Choose the cash flows — a column of figures, one a period — and the years or names to their left if you like.',
    );
  }
  const [period, factor, worth] = [col + 1, col + 2, col + 3];
  const [total, share] = [area.bottom + 1, area.bottom + 2];
  const table: Area = { top: area.top, left: period, bottom: share, right: worth };
  const full = besideProblem(job, table, `${colName(period)} to ${colName(worth)}, beside them,`);
  if (full) return full;

  const draft = new Draft(job, table);
  if (headings) {
    for (const [at, name] of ['Period', 'Discount factor', 'Present value'].entries()) {
      draft.put(area.top, period + at, name, { row: area.top, col });
    }
  }
  const start = textIn(job, 'first') === 'later' ? 1 : 0;
  for (const row of rowsWith(job, col, counts)) {
    // Counted, so that a row put in moves those after it.
    draft.put(row, period, `=ROWS(${fixed(first, col)}:${cellRef(row, col)})${start === 0 ? '-1' : ''}`);
    draft.put(row, factor, `=1/(1+${fixed(share, worth)})^${cellRef(row, period)}`);
    draft.put(row, worth, `=${cellRef(row, col)}*${cellRef(row, factor)}`, { row, col });
  }
  draft.put(total, period, 'Net present value');
  // A flow in a row put in since is worth nothing until it has its formulas.
  const worths = areaText(dataIn(job, worth, worth));
  const isWhole = `${totalOf(job, dataIn(job, col, col), 'COUNT').slice(1)}=COUNT(${worths})`;
  draft.put(total, worth, `=IF(${isWhole},SUM(${worths}),"Copy the formulas into each row")`, { row: last, col });
  draft.put(share, period, 'Rate a period');
  draft.put(share, worth, `${written(rate)}%`);
  const data = areaText(dataIn(job, col, col));
  return { ok: true, draft, words: `Discounted cash flow at ${written(rate)}% a period, beside ${data}` };
};

// ---- Quick figures --------------------------------------------------------------------------------------------------------

const QUICK = [
  ['Count', 'COUNT'],
  ['Total', 'SUM'],
  ['Average', 'AVERAGE'],
  ['Smallest', 'MIN'],
  ['Largest', 'MAX'],
  ['Middle', 'MEDIAN'],
] as const;

export const figures: Tool = job => {
  const { area } = job;
  const columns = columnsOf(job).filter(col => rowsWith(job, col, isAmount).length > 0);
  if (columns.length === 0) return NO_FIGURES;
  const left = area.right + 2;
  const table: Area = { top: area.top, left, bottom: area.top + QUICK.length, right: left + columns.length };
  const full = besideProblem(job, table, `${areaText(table)}, beside them,`);
  if (full) return full;

  const words = { row: area.top, col: area.left };
  const draft = new Draft(job, table);
  draft.put(area.top, left, 'Figures', words);
  for (const [down, [name]] of QUICK.entries()) draft.put(area.top + 1 + down, left, name, words);
  for (const [across, col] of columns.entries()) {
    draft.put(area.top, left + 1 + across, `'${headingOf(job, col) ?? colName(col)}`, { row: area.top, col });
    const data = withoutDates(job, dataIn(job, col, col))
      .map(areaText)
      .join();
    const last = likeLast(job, col);
    for (const [down, [, called]] of QUICK.entries()) {
      const like = called === 'COUNT' ? undefined : last;
      draft.put(area.top + 1 + down, left + 1 + across, `=${called}(${data})`, like);
    }
  }
  return { ok: true, draft, words: `Quick figures, beside ${areaText(dataIn(job))}` };
};

// ---- Rank and running total -----------------------------------------------------------------------------------------------

/** "$B$2:B5": from the first figure to a row, around the dates among them. */
function upTo(pieces: readonly Area[], row: number, col: number): string {
  const before = pieces.filter(({ bottom }) => bottom < row).map(fixedText);
  const { top } = pieces.find(piece => piece.top <= row && row <= piece.bottom)!;
  return [...before, `${fixed(top, col)}:${cellRef(row, col)}`].join();
}

export const rank: Tool = job => {
  const { area, headings } = job;
  if (!isOneColumn(job)) return refused('Choose one column of figures.');
  const col = area.left;
  const beside = { ...area, left: col + 1, right: col + 2 };
  if (!liesOnSheet(beside)) return refused('There are no columns beside these to write in.');
  const rows = rowsWith(job, col, isAmount);
  if (rows.length === 0) return NO_FIGURES;
  const full = taken(job, beside, `${colName(col + 1)} or ${colName(col + 2)}, beside the figures,`);
  if (full) return full;

  const pieces = withoutDates(job, dataIn(job));
  const all = pieces.length === 1 ? fixedText(pieces[0]!) : `(${pieces.map(fixedText).join()})`;
  const draft = new Draft(job, beside);
  if (headings) {
    draft.put(area.top, col + 1, 'Rank', { row: area.top, col });
    draft.put(area.top, col + 2, 'Running total', { row: area.top, col });
  }
  for (const row of rows) {
    draft.put(row, col + 1, `=RANK(${cellRef(row, col)},${all})`);
    draft.put(row, col + 2, `=SUM(${upTo(pieces, row, col)})`, { row, col });
  }
  return { ok: true, draft, words: `Rank and running total, beside ${areaText(dataIn(job))}` };
};
