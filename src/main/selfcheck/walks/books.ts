/** The Books row: VAT, debits against credits, totals that cross-check, lists matched, what is owed, depreciation. */
import { toolsOn } from '../probes/tools.ts';
import type { FamilyKit } from '../types.ts';

/**
 * Presses the buttons of the Books row one after another on prepared blocks of a single sheet, and
 * checks both the figures drawn and the formula behind one or two cells of each result. Most steps
 * go the same way: choose a block, press a button, fill the box that opens, wait for the closing
 * note, then read a formula with barAt. The steps lean on one another. The VAT rate kept by one is
 * put back by the next, and the undoing counts on the brackets and the matching being the last two
 * changes.
 */
const BUTTONS = [
  ...['Minus in brackets ▾', 'VAT in and out…', 'Debits against credits', 'Totals that cross-check'],
  ...['Two lists matched…', 'Owed by how late…', 'Depreciation…'],
].join(' | ');

export async function booksLive(kit: FamilyKit): Promise<void> {
  const { say, step } = kit;
  const { press, choose, reads, fill, done, shows, shot, key } = await toolsOn(kit, 'Books');
  // Waits until the reading names the asked cell and its bar is filled, so the bar of the cell
  // chosen before is not taken for this one. It suits only cells that hold something, as an empty
  // one would never meet the wait.
  const barAt = async (ref: string): Promise<string> => {
    await choose(ref);
    return (await reads(reading => reading.ref === ref && reading.bar !== '')).bar;
  };

  await step(3, async () => {
    await press('#tab-books');
    const { row } = await reads(reading => reading.row?.id === 'ribbon-books');
    const shown = row?.buttons.join(' | ') ?? '';
    say(row?.id === 'ribbon-books' && shown === BUTTONS, '⭐ the Books row shows its seven buttons', shown);
    await shot('books-tab');
  });
  await step(4, async () => {
    await choose('B1', 'B5');
    await press('#rb-vat');
    const { menu } = await reads(reading => reading.menu !== null);
    say(
      menu?.values['books-vat-rate'] === '20' &&
        menu.focused === 'books-vat-rate' &&
        menu.buttons.join() === 'Add VAT,Take VAT out',
      'the VAT box opens on 20%, with the keyboard',
      JSON.stringify(menu),
    );
    await shot('books-vat');
    await fill({ 'books-vat-rate': '17.5' }, true);
    const [ok, detail] = await done('VAT at 17.5% added, beside B2:B5', 'VAT at 17.5%', 'With VAT', '117.5');
    // 17.5% goes into the formula as 0.175 and the VAT is rounded to 2 places. An amount of 100
    // gives 17.5 of VAT and 117.5 with it, the figure waited for above.
    const bars = [await barAt('C2'), await barAt('D2')].join(' ');
    say(
      ok && bars === '=ROUND(B2*0.175,2) =B2+C2',
      '⭐ the VAT and the amount with it stand beside each amount, as plain formulas',
      `${detail} ${bars}`,
    );
    // The box is opened again only to read the rate it now starts with. Escape then closes it, so
    // no second VAT is added.
    await press('#rb-vat');
    const again = await reads(reading => reading.menu !== null);
    say(
      again.menu?.values['books-vat-rate'] === '17.5',
      'the rate is kept for the next time',
      JSON.stringify(again.menu?.values),
    );
    await key('Escape');
  });
  await step(5, async () => {
    // The changes are counted beforehand, because a refusal has to leave the list exactly as long
    // as it was.
    const { changes } = await reads(() => true);
    await choose('G2', 'G4');
    await press('#rb-vat');
    await reads(reading => reading.menu !== null);
    // The rate as it was found, for whoever comes next.
    await fill({ 'books-vat-rate': '20' }, true);
    const now = await reads(reading => reading.note !== '');
    say(
      now.note.includes('and nothing is written over what a cell holds') && now.changes.length === changes.length,
      '⛔ nothing is written over, and the sentence says which cells are in the way',
      now.note,
    );
  });
  await step(6, async () => {
    await choose('F1', 'H4');
    await press('#rb-balance');
    const [ok, detail] = await done('Debits against credits, under G2:H4', 'Agrees', 'Totals');
    // The amounts end in row 4, their totals stand in row 5 and the verdict in row 6. The formula
    // rounds the difference to 2 places, so that a tiny remainder from binary fractions does not
    // pass for a disagreement.
    const bar = await barAt('H6');
    say(ok && bar.includes('ROUND(G5-H5,2)=0,"Agrees"'), 'debits of 500 and credits of 500 agree', `${detail} ${bar}`);
  });
  await step(7, async () => {
    await choose('J1', 'L3');
    await press('#rb-cross');
    const [ok, detail] = await done('Totals across and down, checked, for K2:L3', '100', 'Across and down');
    // K2:L3 gets its totals across in column M and its totals down in row 4. M4 is the corner
    // where the two meet, and its formula adds up the ones across.
    const bar = await barAt('M4');
    say(ok && bar === '=SUM(M2:M3)', 'the totals across and down come to the same 100', `${detail} ${bar}`);
  });
  await step(8, async () => {
    await choose('O1', 'O5');
    await press('#rb-match');
    await reads(reading => reading.menu !== null);
    await fill({ 'books-match-in': 'Q2:Q3' }, true);
    const words = ['Matched', 'Not in the other list', 'In the other list'];
    const [ok, detail] = await done('Matched against Q2:Q3, beside O2:O5', ...words);
    // The list looked in has dollar signs and stays put, while O3 is relative and moves with the
    // row. A count of 0 means that the reference is not in the other list.
    const bar = await barAt('P3');
    say(
      ok && bar.includes('COUNTIF($Q$2:$Q$3,O3)'),
      'each reference is matched against the bank’s, or not',
      `${detail} ${bar}`,
    );
  });
  await step(9, async () => {
    await choose('S1');
    await press('#rb-brackets');
    const { menu } = await reads(reading => reading.menu !== null);
    await press('#fmt-menu [data-action="books-brackets-2"]');
    const [ok, detail] = await shows({ S1: '(50.25)' });
    say(
      ok && menu?.buttons.length === 4,
      'a minus figure stands in brackets',
      `${detail}, ${menu?.buttons.join(' | ')}`,
    );
  });
  await step(10, async () => {
    const before = (await reads(() => true)).changes.length;
    await press('#tab-edit');
    await press('#rb-undo');
    // The first Undo has to show on the change list before the second is pressed. Starting from 5
    // changes, the waits are for 4 and then 3.
    await reads(({ changes }) => changes.length === before - 1);
    await press('#rb-undo');
    // No cell may still read Matched, which shows that one Undo took back the whole matching and
    // not just a cell of it.
    const now = await reads(
      ({ changes, drawn }) => changes.length === before - 2 && !Object.values(drawn).includes('Matched'),
    );
    say(
      now.changes.length === before - 2 && !Object.values(now.drawn).includes('Matched'),
      'Undo takes back the brackets, then the whole matching',
      now.changes.join(' | '),
    );
  });
  await step(11, async () => {
    // The step before left the Edit row open, so the Books row has to come back before its buttons
    // can be pressed.
    await press('#tab-books');
    await choose('A7', 'C9');
    await press('#rb-aged');
    // Read before the box is filled, since filling overwrites the day it opened with. That day
    // differs from run to run, so only its yyyy-mm-dd shape is checked further down.
    const { menu } = await reads(reading => reading.menu !== null);
    await fill({ 'books-as-at': '30/11/2026' }, true);
    const [ok, detail] = await done('Owed by how late, as at 30/11/2026, beside A7:C9', 'Over 90 days');
    // With 30/11/2026 in F7, taking off 90 days gives 1 September 2026. This band therefore adds
    // up the amounts in C whose date in B is earlier than that.
    const bar = await barAt('F13');
    say(
      /^\d{4}-\d\d-\d\d$/.test(menu?.values['books-as-at'] ?? '') && menu?.focused === 'books-as-at',
      'the day asked about is today’s to begin with',
      JSON.stringify(menu?.values),
    );
    say(
      ok && bar.includes('SUMIFS($C$8:$C$9,$B$8:$B$9,"<"&$F$7-90)'),
      'what is owed stands in bands by how late it is',
      `${detail} ${bar}`,
    );
    await shot('books-aged');
  });
  await step(12, async () => {
    await choose('H8');
    await press('#rb-depreciation');
    const { menu } = await reads(reading => reading.menu !== null);
    const labels = menu?.labels.join(' | ') ?? '';
    await shot('books-depreciation');
    // Straight line spreads cost less what is left over the life: (900 - 0) / 3 = 300 a year.
    // Nothing is filled in for the yearly rate, whose label says it is for the reducing way.
    await fill({ 'books-dep-cost': '900', 'books-dep-life': '3', 'books-dep-left': '0' });
    await press('#fmt-menu [data-action="books-depreciation-run"]');
    const [ok, detail] = await done('Depreciation, straight line over 3 years, at H8', 'Worth at the end', '300');
    say(
      ok && labels === 'Cost | Life, years | Left at the end | How | Rate a year, % (reducing)',
      'an asset of 900 loses 300 a year over three years',
      `${detail}; ${labels}`,
    );
  });
  await press('#tab-cells');
}
