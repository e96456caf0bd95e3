/** The Numbers row: totals by group, words tidied, a look-up, quick figures, rank and running total, repeats marked. */
import { toolsOn } from '../probes/tools.ts';
import type { FamilyKit } from '../types.ts';

/**
 * Five and two make the seven buttons, joined as the reading is joined below, so a button moved or
 * renamed shows up as a difference.
 */
const BUTTONS = [
  ...['Totals by group', 'Tidy the words ▾', 'Look up in another list…', 'Quick figures', 'Rank and running total'],
  ...['Mark the repeats', 'Remove repeats…'],
].join(' | ');

/**
 * Runs six tools on separate blocks of one sheet, each leaving its result beside its block. They
 * add one change each, and the last step counts six in all, so a tool that ran twice, or made two
 * changes of one press, would be caught there.
 */
export async function numbersLive(kit: FamilyKit): Promise<void> {
  const { say, step } = kit;
  const { press, choose, reads, fill, done, shows, shot } = await toolsOn(kit, 'Numbers');

  await step(3, async () => {
    await press('#tab-numbers');
    const { row } = await reads(reading => reading.row?.id === 'ribbon-numbers');
    const shown = row?.buttons.join(' | ') ?? '';
    say(row?.id === 'ribbon-numbers' && shown === BUTTONS, '⭐ the Numbers row shows its seven buttons', shown);
    await shot('numbers-tab');
  });
  await step(4, async () => {
    await choose('A1', 'C5');
    await press('#rb-groups');
    const [made, words] = await done('Totals by group, beside A2:C5', 'How many');
    // The four rows below the headings fall into three groups, two of them under North. E6 must be
    // empty, which proves that a name in other capitals did not get a line of its own after "All".
    const [lines, texts] = await shows({ E2: 'North', F2: '15', G2: '2', E3: 'South', E4: 'West', E5: 'All', E6: '' });
    say(made && lines, 'each group stands once with its total, capitals aside', `${words}; ${texts}`);
  });
  await step(5, async () => {
    await choose('I1', 'I3');
    await press('#rb-text');
    // This button opens a menu, so its entries are read before one is pressed, as the press may
    // close it.
    const { menu } = await reads(reading => reading.menu !== null);
    const list = menu?.buttons.join(' | ');
    await press('#fmt-menu [data-action="numbers-text-title"]');
    const [ok, detail] = await done('Capitals Like This, beside I2:I3', 'Nora Vale', 'Tom Reed');
    say(
      ok && list === 'Spaces tidied | Capitals Like This | ALL CAPITALS | all small letters',
      'names typed anyhow stand tidied beside them',
      `${detail}; ${list}`,
    );
  });
  await step(6, async () => {
    await choose('L1', 'L5');
    await press('#rb-rank');
    // 327 is the last running total, that is, the sum of all the scores in L2:L5; the heading in
    // L1 is left out.
    const [ok, detail] = await done('Rank and running total, beside L2:L5', 'Running total', '327');
    say(ok, 'each score has its rank, and the sum runs to 327', detail);
  });
  await step(7, async () => {
    await choose('Q1', 'Q4');
    await press('#rb-figures');
    // The expected texts take in the heading, one figure and the last label, so a block written
    // only in part does not pass.
    const [ok, detail] = await done('Quick figures, beside Q2:Q4', 'Figures', '60.5', 'Middle');
    say(ok, 'count, total, average, range and middle at one press', detail);
    await shot('numbers-rest');
  });
  await step(8, async () => {
    await choose('V1', 'V3');
    await press('#rb-lookup');
    await reads(reading => reading.menu !== null);
    await shot('numbers-lookup');
    // Codes in V2:V3 are sought in the first column of Y2:Z3, and column 2 counts within that
    // list, so the answers come from Z. The `true` sends the form.
    await fill({ 'numbers-look-from': 'Y2:Z3', 'numbers-look-col': '2' }, true);
    // Both outcomes are needed: one code finds "Blue mug", the other is absent and must say "Not
    // found", not stay blank.
    const [ok, detail] = await done('Looked up in Y2:Z3, beside V2:V3', 'Blue mug', 'Not found', 'Found');
    say(ok, 'what the other list has for each code, or that it has none', detail);
  });
  await step(9, async () => {
    await choose('AB1', 'AB5');
    await press('#rb-repeats-mark');
    // Waits for the sixth change before the selection moves, so that the tool has done its work on
    // AB1:AB5 first.
    await reads(({ changes }) => changes.length === 6);
    // The column beside may lie past the window's edge.
    await choose('AD5');
    const [ok, detail] = await done('Repeats marked, beside AB2:AB5', 'Repeat', 'Repeat?');
    say(ok, 'a value that came before is marked, capitals aside', detail);
    // The first reading will do here, as the sixth change was already waited for above.
    const { changes } = await reads(() => true);
    say(changes.length === 6, 'six tools are six changes', changes.join(' | '));
  });
  await press('#tab-cells');
}
