/** The Money row: a budget, a loan, break-even, cash flow, best and worst, a figure found, a what-if table, saved cases. */
import { probe } from '../probes/index.ts';
import { toolsOn } from '../probes/tools.ts';
import type { FamilyKit } from '../types.ts';

/**
 * Joined with the same separator as the buttons read from the page, so one comparison settles
 * names, order and number: five and three make eight.
 */
const BUTTONS = [
  ...['Loan schedule…', 'Budget against actual', 'Break-even…', 'Discounted cash flow…', 'Best, base and worst…'],
  ...['What a figure would have to be…', 'What-if table…', 'Cases…'],
].join(' | ');

/**
 * The Cases window as one reading: the values of its fields, the words it last said, and its list.
 * The keys must match those READ_CASES returns, since the type parameter given to `seen` checks
 * nothing at run time.
 */
type CasesReading = {
  readonly shown: boolean;
  readonly name: string;
  readonly cells: string;
  readonly figures: string;
  readonly note: string;
  readonly said: string;
  /** Each row as its name, its cells and its mark. */
  readonly rows: readonly string[];
};

/**
 * Runs in the page. The four field names serve both as keys and as the ends of the ids, so `note`
 * is read from `cases-note`. A row with no mark still ends in the separator, as in "Dear | K21,
 * K22 | ", which step 11 compares exactly.
 */
const READ_CASES = probe(`
  return {
    shown: !$('cases').hidden,
    ...Object.fromEntries(['name', 'cells', 'figures', 'note'].map(name => [name, $('cases-' + name).value])),
    said: said('cases-said'),
    rows: all('.cv-list-row', $('cases-list')).map(row => all('span', row).map(part => part.textContent).join(' | ')),
  };
`);

/**
 * The steps share one workbook and one list of changes, newest first, so their order matters:
 * steps 8, 9 and 11 count the changes so far, step 10 needs the 480 that step 9 puts into K22, and
 * steps 12 and 13 use the case saved in step 11. Conditions waited for are mostly tested again in
 * `say`, so the verdict does not rest on the wait alone.
 */
export async function moneyLive(kit: FamilyKit): Promise<void> {
  const { say, step } = kit;
  const { press, choose, reads, fill, done, shows, shot, seen, key } = await toolsOn(kit, 'Money');
  const cases = seen<CasesReading>(READ_CASES);
  // For buttons that open a form: it waits until the form is there, so that what follows has
  // fields to fill.
  const open = async (button: string): Promise<void> => {
    await press(button);
    await reads(reading => reading.menu !== null);
  };

  await step(3, async () => {
    await press('#tab-money');
    const { row } = await reads(reading => reading.row?.id === 'ribbon-money');
    const shown = row?.buttons.join(' | ') ?? '';
    say(row?.id === 'ribbon-money' && shown === BUTTONS, '⭐ the Money row shows its eight buttons', shown);
    say(row?.whole === true, 'the whole row is in view, its last button too');
    await shot('money-tab');
  });
  await step(4, async () => {
    await choose('A1', 'C4');
    await press('#rb-budget');
    // A1:C4 is chosen but the change names B2:C4, because the headings above and the names at the
    // left are not figures. A line of 200 planned and 260 spent, for example, gives both 60 and
    // 130%.
    const [ok, detail] = await done('Budget against actual, beside B2:C4', 'Actual less budget', '60', '130%', 'Total');
    say(ok, 'the difference and the share of the budget stand beside each line', detail);
  });
  await step(5, async () => {
    await choose('F1');
    await open('#rb-loan');
    await shot('money-loan');
    // With `true` the fill also sends the form, so no run button is pressed afterwards. A rate of
    // 0 is the edge case, as the usual payment formula would divide nothing by nothing; here 1200
    // over 12 months is 100 a month, and 1100 is owed after the first.
    await fill({ 'money-loan-borrowed': '1200', 'money-loan-rate': '0', 'money-loan-years': '1' }, true);
    const [ok, detail] = await done("A loan's months, 12 of them, at F1", 'Owed at the end', '1100');
    say(ok, '1,200 without interest is paid off at 100 a month', detail);
  });
  await step(6, async () => {
    await choose('L1');
    await open('#rb-breakeven');
    // Counted before the run, so the refusal can be shown to have added no change whatever the
    // earlier steps left.
    const before = (await reads(() => true)).changes.length;
    await fill({ 'money-be-fixed': '600', 'money-be-price': '0', 'money-be-each': '4' });
    await press('#fmt-menu [data-action="money-breakeven-run"]');
    const now = await reads(({ note }) => note !== '');
    say(
      now.note.includes('Price each: more than nothing') && now.changes.length === before && now.menu !== null,
      '⛔ a price of nothing is refused, nothing is written, and the form stays',
      now.note,
    );
    // The form is not opened again: this fill relies on the refusal having left it up. Each unit
    // now leaves 10 - 4 = 6, and 600 / 6 = 100.
    await fill({ 'money-be-fixed': '600', 'money-be-price': '10', 'money-be-each': '4' });
    await press('#fmt-menu [data-action="money-breakeven-run"]');
    const [ok, detail] = await done('Break-even at L1', 'Break-even, units', '100');
    say(ok, '600 at a margin of 6 takes 100 sold', detail);
  });
  await step(7, async () => {
    await choose('A21', 'A24');
    await open('#rb-dcf');
    await fill({ 'money-dcf-rate': '10' });
    await press('#fmt-menu [data-action="money-dcf-run"]');
    const words = 'Discounted cash flow at 10% a period, beside A22:A24';
    await reads(({ changes }) => changes[0] === words);
    // Choosing D26 brings the end of the result into view, since `drawn` is read from the cells on
    // the screen.
    await choose('D26');
    const now = await reads(({ drawn }) => drawn['B25'] === 'Net present value' && drawn['D26'] !== undefined);
    const { B25, D25, B26, D26 } = now.drawn as Readonly<Record<string, string>>;
    // The first figure is not discounted: -1000 + 600 / 1.1 + 600 / 1.21 = -1000 + 545.45 + 495.87
    // = 41.32. The pattern fixes three decimals and lets the rest vary, as the number of digits
    // drawn may differ.
    say(
      now.changes[0] === words &&
        B25 === 'Net present value' &&
        /^41\.322\d*$/.test(D25 ?? '') &&
        B26 === 'Rate a period' &&
        D26 === '10%',
      'two payments of 600 are worth 41.32 more today than the 1,000 spent on them',
      `${now.changes[0]}: ${[B25, D25, B26, D26].join(', ')}`,
    );
  });
  await step(8, async () => {
    await choose('F21', 'F23');
    await open('#rb-cases');
    await press('#fmt-menu [data-action="money-cases-run"]');
    // One change for each tool run in steps 4 to 8; the refused break-even must not have added
    // one.
    await reads(({ changes }) => changes.length === 5);
    await choose('H25');
    // The two figures move in opposite directions. With 500 earned and 200 spent, the worst is 450
    // - 220 = 230 and the best 550 - 180 = 370; moving both the same way would give 270 and 330.
    const [ok, detail] = await done(
      'Worst and best cases, -10% and 10%, beside F22:F23',
      'Worst',
      '230',
      '370',
      '-10%',
    );
    say(ok, 'a worst case earns less and spends more', detail);
  });
  await step(9, async () => {
    await choose('K21');
    await open('#rb-seek');
    await fill({ 'money-seek-goal': '12000', 'money-seek-changing': 'K22' });
    await press('#fmt-menu [data-action="money-seek-run"]');
    // The refusal names the cell, so waiting for K21 in the note tells it from other words. The
    // count stays at the 5 that step 8 reached.
    const now = await reads(({ note }) => note.includes('K21'));
    say(
      now.note.includes('K21 holds no formula') && now.changes.length === 5,
      '⛔ a cell without a formula has nothing to come to',
      now.note,
    );
    // The refused form is still up, and has to go before another cell is chosen and the tool
    // opened for it.
    await key('Escape');
    await choose('K23');
    await open('#rb-seek');
    // The goal is not typed this time, so the 12000 in the expected change must come from the form
    // itself. At 25 each, 12000 / 25 = 480 goes into K22.
    await fill({ 'money-seek-changing': 'K22' }, true);
    const [ok, detail] = await done('K22 set so K23 comes to 12000', '480', '12000');
    say(ok, 'takings of 12,000 at 25 each take 480 sold', detail);
    await shot('money-rest');
  });
  await step(10, async () => {
    await choose('M21', 'N24');
    await open('#rb-whatif');
    await shot('money-whatif-box');
    await fill({ 'money-whatif-side': 'K21' });
    await press('#fmt-menu [data-action="money-whatif-run"]');
    const [made, words] = await done('What-if table: the figures down the side into K21', '14400');
    // With 480 sold, the three results belong to prices of 20, 25 and 30: 480 × 20 = 9600, 480 ×
    // 25 = 12000, 480 × 30 = 14400.
    const [ok, detail] = await shows({ N22: '9600', N23: '12000', N24: '14400' });
    await choose('N23');
    // The bar follows the selection, so the reading must be of N23 and not of the cell chosen
    // before. In `=TABLE(,K21)` the empty first place is the input for a row across the top; the
    // second is for the column down the side.
    const now = await reads(({ ref, said }) => ref === 'N23' && said !== '');
    say(
      made &&
        ok &&
        now.bar === '=TABLE(,K21)' &&
        now.said === 'A what-if table: each figure down the side tried in K21',
      '⭐ each price is tried in the takings, and the bar says so',
      `${words}; ${detail}; ${now.bar}; ${now.said}`,
    );
    await shot('money-whatif');
  });
  await step(11, async () => {
    await choose('K21', 'K22');
    await press('#rb-cases-saved');
    const first = await cases(({ shown }) => shown);
    // 25 and 480 are what step 9 left in K21 and K22. The note may be empty, but if it says
    // anything it must give who and when.
    say(
      first.cells === 'K21:K22' && first.figures === '25; 480' && /^(?:Created by .+ on \d.*)?$/.test(first.note),
      'the window begins with the cells chosen and what they hold',
      JSON.stringify(first),
    );
    await shot('money-cases-new');
    await fill({ 'cases-figures': '30; 400', 'cases-name': 'Dear' }, true);
    const now = await cases(({ rows }) => rows.length === 1);
    // Five changes up to step 8, then the figure found, the what-if table and this case make
    // eight.
    const { changes } = await reads(reading => reading.changes.length === 8);
    say(
      changes[0] === 'Case Dear saved' && now.rows.join() === 'Dear | K21, K22 | ' && now.said === 'Dear kept.',
      'a name and Enter keep them',
      `${changes[0]}; ${now.rows.join()}; ${now.said}`,
    );
  });
  await step(12, async () => {
    // The row has to be picked first, as the Show button names no case of its own.
    await press('#cases-list .cv-list-row');
    await press('#cases-show');
    const now = await cases(({ rows }) => rows[0]?.endsWith('Shown') === true);
    const [ok, detail] = await shows({ K21: '30', K22: '400', K23: '12000' });
    const { changes } = await reads(() => true);
    say(
      ok && changes[0] === 'Case Dear shown' && now.rows[0]?.endsWith('Shown') === true,
      '⭐ a case shown puts its figures into their cells, and the takings follow',
      `${changes[0]}; ${detail}; ${now.rows.join()}`,
    );
    await shot('money-cases');
  });
  await step(13, async () => {
    // The note is kept from before the change, so that the wait below can tell the new note from
    // the old one.
    const before = await cases(() => true);
    await fill({ 'cases-figures': '35; 400' });
    await press('#cases-keep');
    const { changes } = await reads(reading => reading.changes[0] === 'Case Dear changed');
    const after = await cases(({ figures, note }) => figures === '35; 400' && note !== before.note);
    // A dot in the pattern does not match a line break, so a note that is not empty must be
    // exactly two lines, with "Modified by" opening the second.
    say(
      changes[0] === 'Case Dear changed' &&
        !before.note.includes('Modified by') &&
        /^(?:Created by .+\nModified by .+ on \d.*)?$/.test(after.note),
      'a case changed says by whom on a line of its own',
      `${changes[0]}; ${JSON.stringify([before.note, after.note])}`,
    );
    await key('Escape');
    const closed = await cases(({ shown }) => !shown);
    say(!closed.shown, '⌨ Escape closes the window');
  });
  // Leaves the Cells tab in front, not the Money row.
  await press('#tab-cells');
}
