/** Bundles of rows and columns, folded away by the buttons in the margins, and the totals of a list's groups. */
import { openCorpus } from '../corpus.ts';
import { handsOn } from '../hands.ts';
import { type DrawnTexts, READ_DRAWN } from '../probes/index.ts';
import { type BundlesReading, READ_BUNDLES } from '../probes/lists.ts';
import type { FamilyKit } from '../types.ts';

/**
 * Bundles rows, then columns, then makes totals for the groups of a list, and compares the
 * margin's buttons with the cells drawn after each action. Two readers do the looking: one reports
 * the margin, its levels, the change list and the open window, the other the text of each drawn
 * cell. The latest margin reading is kept in one variable that the steps overwrite. Within a
 * workbook each step builds on the one before, and the undoing counts on exactly the changes made
 * so far, so a step cannot be dropped or moved alone.
 */
export async function bundlesLive(kit: FamilyKit): Promise<void> {
  const { js, say, shot, step } = kit;
  const { seen, menu, press, choose } = handsOn(kit);
  const reads = seen<BundlesReading>(READ_BUNDLES);
  const draws = seen<DrawnTexts>(READ_DRAWN);
  // Used for the detail of a report. A cell that is not drawn, being hidden or empty, has no entry
  // and is written as "(nothing)".
  const texts = (drawn: DrawnTexts, ...refs: readonly string[]): string =>
    refs.map(ref => `${ref} ${drawn[ref] ?? '(nothing)'}`).join(', ');
  // The reading mixes both axes, so the column levels are left out before joining. A single bundle
  // of rows gives "1,2".
  const rowLevels = ({ levels }: BundlesReading): string =>
    levels.flatMap(({ axis, level }) => (axis === 'row' ? level : [])).join();
  // The place given is the row under the bundle, not one inside it: rows 3 to 5 have their button
  // at 6.
  const rowButton = (at: number): string => `.g-out-btn[data-axis="row"][data-at="${at}"]`;
  const rowLevel = (level: number): string => `.g-out-level[data-axis="row"][data-level="${level}"]`;

  // ---- Rows ---------------------------------------------------------------------------------------------------------------
  await openCorpus(kit, 'groups', 'groups-before.xlsx', 'rows-one');
  let now = await reads(() => true);
  // Taken before anything is bundled, this shows that the margin found later comes from the
  // bundle.
  const bare = now.outW === 0 && now.buttons.length === 0;
  say(bare, 'a sheet with no bundles has no margin for them', `${now.outW} pixels, ${now.buttons.length} buttons`);

  await step(2, async () => {
    await choose('A3', 'A5');
    await menu('bundle-rows');
    now = await reads(({ buttons, changes }) => buttons.length === 1 && changes.length === 1);
    const [first] = now.buttons;
    // The button's text is the true minus sign, U+2212. A comparison with an ordinary hyphen would
    // fail although the two look alike.
    const under = first?.axis === 'row' && first.at === 6 && first.how === 'close' && first.text === '\u2212';
    say(
      under,
      '⭐ rows 3 to 5 bundled: a minus button at row 6, under the bundle, as Excel puts it',
      JSON.stringify(first),
    );
    say(rowLevels(now) === '1,2', 'and level buttons 1 and 2', rowLevels(now));
    // The row headings have to begin where the margin ends, give or take a pixel. A missing
    // heading counts as 0 and fails, as the margin must be over 20 wide.
    const beside = now.outW > 20 && Math.abs((now.rowHeadLeft ?? 0) - now.outW) <= 1;
    say(beside, 'the margin is drawn left of the row headings, which sit after it', `${now.outW}, ${now.rowHeadLeft}`);
    const listed = now.changes.some(change => change.includes('rows-one!3:5: Bundled'));
    say(listed, 'the bundle is on the change list', now.changes.join(' | '));
    await shot('bundles-rows');
  });

  await step(3, async () => {
    await press(rowButton(6));
    now = await reads(({ buttons }) => buttons.some(({ at, how }) => at === 6 && how === 'open'));
    // A folded row is missing from the drawn cells. A6 is waited for as well, since A3 would also
    // be missing from a grid that had not been drawn yet.
    const drawn = await draws(cells => cells['A3'] === undefined && cells['A6'] === '61');
    const folded = drawn['A3'] === undefined && drawn['A5'] === undefined && drawn['A6'] === '61';
    const plus = now.buttons.some(({ at, text }) => at === 6 && text === '+');
    say(
      folded && plus,
      '⭐ the minus folds the bundle away: rows 3 to 5 hidden, a plus at row 6',
      texts(drawn, 'A3', 'A5', 'A6'),
    );
    await shot('bundles-folded');
  });

  await step(4, async () => {
    await press(rowButton(6));
    await reads(({ buttons }) => buttons.some(({ at, how }) => at === 6 && how === 'close'));
    const drawn = await draws(cells => cells['A3'] === '31' && cells['A5'] === '51');
    say(drawn['A3'] === '31' && drawn['A5'] === '51', 'the plus opens it again', texts(drawn, 'A3', 'A5'));
  });

  await step(5, async () => {
    await press(rowLevel(1));
    const drawn = await draws(cells => cells['A4'] === undefined && cells['A6'] === '61');
    const folded = drawn['A4'] === undefined && drawn['A6'] === '61';
    say(folded, 'level 1 folds every bundle away', texts(drawn, 'A4', 'A6'));
  });

  await step(6, async () => {
    // Four changes have piled up: the bundling, the folding, the opening and level 1. Each Undo is
    // waited for by its count, so that the next is not asked for too early.
    for (const left of [3, 2, 1, 0]) {
      await menu('undo');
      now = await reads(({ changes }) => changes.length === left);
    }
    now = await reads(({ outW, changes }) => outW === 0 && changes.length === 0);
    const none = now.outW === 0 && now.changes.length === 0;
    say(none, 'Undo takes every one back: no bundles, no margin', `${now.outW} pixels, ${now.changes.join(' | ')}`);
  });

  // ---- Columns --------------------------------------------------------------------------------------------------------------
  await step(7, async () => {
    await choose('B1', 'D1');
    await menu('bundle-cols');
    now = await reads(({ buttons }) => buttons.some(({ axis }) => axis === 'col'));
    const over = now.outH > 20 && Math.abs((now.colHeadTop ?? 0) - now.outH) <= 1;
    // Columns are counted from 1, so the button for B to D stands at 5, which is E. As with rows,
    // that is the first one after the bundle.
    say(
      over && now.buttons.some(({ axis, at }) => axis === 'col' && at === 5),
      '⭐ columns B to D bundled: the button at column E, the margin above the column headings',
      `${JSON.stringify(now.buttons)}, ${now.outH}, ${now.colHeadTop}`,
    );
    await shot('bundles-cols');
    // The columns are unbundled again, so this workbook has no changes left when the next one is
    // opened.
    await menu('undo');
    await reads(({ changes }) => changes.length === 0);
  });

  // ---- Totals for each group --------------------------------------------------------------------------------------------------
  await openCorpus(kit, 'subtotals', 'subtotals-before.xlsx', 'sum');
  await step(8, async () => {
    // A single cell inside the list is enough: the totals made further on reach down to row 18.
    await choose('A2');
    await menu('totals-open');
    now = await reads(({ window }) => window === 'Totals for each group');
    say(now.window === 'Totals for each group', 'the Totals for each group window opens', now.window);
    // Each box is read as its id and its state, such as "tidy-below:true". Only the four wanted
    // ones are looked for, so the window may hold others.
    const ticks = await js<readonly string[]>(
      `[...document.querySelectorAll('#tidy-body input[type="checkbox"]')].map(box => box.id + ':' + box.checked)`,
    );
    const wanted = ['tidy-col-4:true', 'tidy-replace:true', 'tidy-below:true', 'tidy-pages:false'];
    say(
      wanted.every(tick => ticks.includes(tick)),
      "it starts as Excel's does: the last column totalled, totals there replaced, under each group, no new pages",
      ticks.join(', '),
    );
    // Moves the totalling from the fourth column, found ticked just above, to the third. That is
    // why the next step looks for its sums in column C.
    await press('#tidy-col-3');
    await press('#tidy-col-4');
    await shot('totals-window');
  });

  await step(9, async () => {
    await press('#tidy-apply');
    // Three signs are waited for together, because the window may close before the change is
    // listed or the levels are there.
    now = await reads(
      ({ window, changes, levels }) =>
        window === null && changes.some(change => change.includes('Totals for each group')) && levels.length > 0,
    );
    const drawn = await draws(cells => cells['A18'] === 'Grand Total' && cells['C18'] === '157');
    // East fills rows 2 to 4, so its total goes in at row 5 and pushes North down to rows 6 to 8,
    // with a total at row 9.
    const made = { A5: 'East Total', C5: '34', A18: 'Grand Total', C18: '157' };
    say(
      Object.entries(made).every(([ref, shown]) => drawn[ref] === shown),
      '⭐ a total under each region and one for them all, as Excel made them',
      texts(drawn, ...Object.keys(made)),
    );
    say(now.changes.length === 1, 'one change on the list', now.changes.join(' | '));
    say(rowLevels(now) === '1,2,3', 'three levels: all, the totals, every row', rowLevels(now));
    await shot('totals-made');
  });

  await step(10, async () => {
    await press(rowLevel(2));
    // A2 is a plain row of the list and has to go, while A9 is a total and has to stay. Waiting
    // for both keeps a half-drawn grid from passing.
    const drawn = await draws(cells => cells['A2'] === undefined && cells['A9'] === 'North Total');
    say(
      drawn['A2'] === undefined && drawn['A5'] === 'East Total' && drawn['A9'] === 'North Total',
      '⭐ level 2: only the totals show',
      texts(drawn, 'A2', 'A5', 'A9'),
    );
    await shot('totals-level-2');
  });

  await step(11, async () => {
    await menu('totals-remove');
    // Taking the totals away must leave the change list empty, not add a second entry to it.
    now = await reads(({ changes, outW }) => changes.length === 0 && outW === 0);
    // A5 reads North again once the total's row is gone, so the rows below have moved back up.
    const drawn = await draws(cells => cells['A5'] === 'North' && cells['A2'] === 'East');
    say(
      drawn['A5'] === 'North' && drawn['A2'] === 'East' && now.outW === 0 && now.changes.length === 0,
      'taking the totals away gives the list back as it was',
      `${texts(drawn, 'A2', 'A5')}, ${now.outW} pixels, ${now.changes.join(' | ')}`,
    );
  });
}
