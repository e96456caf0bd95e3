/**
 * Rows and columns from their headings' menu: put in, taken away and refused, with every formula, note and link following
 * its cells; then saved and taken back, newest first.
 */
import { readFileSync } from 'node:fs';
import { corpusPath, openCopy, sheetText } from '../corpus.ts';
import { handsOn, until } from '../hands.ts';
import { headAt, type LinesReading, READ_LINES } from '../probes/cells.ts';
import type { FamilyKit } from '../types.ts';

/**
 * The steps build on one another in a single workbook: a row goes in at 5, column C goes, a row at
 * 3 goes in and is undone, then everything is saved, taken back and saved again. The later cell
 * addresses hold only after the earlier moves, so no step can be left out or moved alone. The list
 * of changes is read newest first, so its first entry is what was just done. These items stand at
 * the top of both heading menus, ahead of those for rows or for columns.
 */
const CELL_ITEMS = [
  'Copy',
  'Cut',
  'Paste',
  'Paste values only',
  'Paste formats only',
  'Paste formulas only',
  'Paste with rows and columns swapped',
];

export async function linesLive(kit: FamilyKit): Promise<void> {
  const { js, say, shot, step } = kit;
  const { seen, menu, press, pressAt, choose, showChanges, undoOne } = handsOn(kit);
  const reads = seen<LinesReading>(READ_LINES);
  const rightClick = async (kind: 'row' | 'col', words: string): Promise<void> =>
    pressAt(await js(headAt(kind, words)), { button: 'right' });
  // Waits until the bar shows the wanted text, since it may still hold that of the cell chosen
  // before. The text is handed back so that the caller's check judges what was really read.
  async function cellbarOf(ref: string, want: string): Promise<string> {
    await choose(ref);
    return (await reads(({ cellbar }) => cellbar === want)).cellbar;
  }
  // JSON.stringify turns the words into a quoted string inside the script. The first change with
  // these words is taken, which is clear enough because step 10 undoes its own 'Row inserted'
  // before this is asked for one. With no match the id is undefined.
  const idOf = (words: string): Promise<number | undefined> =>
    js(`__calvora.changes.find(({ what }) => what === ${JSON.stringify(words)})?.id`);

  const original = corpusPath('shifts.xlsx');
  const copy = await openCopy(kit, original, 'Rows test.xlsx');
  let now = await js<LinesReading>(READ_LINES);

  await step(1, async () => {
    await rightClick('row', '5');
    now = await reads(({ menuShown }) => menuShown);
    const lines = ['Insert a row above', 'Delete row 5', 'Empty row 5'];
    const looks = ['Cell look…', 'Row height…', 'Hide rows', 'Bring back rows'];
    // Comparing the joined lists checks the order as well as the words, and an item too many fails
    // it too.
    say(
      now.menuItems.join('|') === [...CELL_ITEMS, ...lines, ...looks].join('|'),
      "⭐ a right-click on a row's heading offers to insert a row above it, delete, empty or hide it, and its look",
      now.menuItems,
    );
  });
  await step(2, async () => {
    await shot('lines-row-menu');
    await press('#lines-menu [data-insert="1"]');
    now = await reads(({ menuShown, changes }) => !menuShown && changes.length === 1);
    say(
      now.changes[0] === 'Grid!5:5: Row inserted' && now.dirty === true,
      '⭐ Insert puts the row in — the change list says so, in words',
      now.changes,
    );
  });
  await step(3, async () => {
    // The 50 was in B5 until the row went in there. H2 read B2:B11 before, and a row put inside
    // that range stretches it by one to B2:B12.
    const b6 = await cellbarOf('B6', '50');
    const h2 = await cellbarOf('H2', '=SUM(B2:B12)');
    say(
      b6 === '50' && h2 === '=SUM(B2:B12)',
      '⭐⭐ every cell under it moved down one, and every formula that read them reads them where they are — H2 is =SUM(B2:B12)',
    );
  });
  await step(4, async () => {
    // The two formulas were pushed down a row themselves, so they are read from H6 and H7. B2:B12
    // has 11 rows, and the new empty B5 is the one blank; being empty, it adds nothing to the 650.
    const { drawn } = await reads(reading => reading.drawn['H6'] === '11');
    say(
      drawn['H2'] === '650' && drawn['H6'] === '11' && drawn['H7'] === '1',
      '⭐ and the answers are worked out again: the total stays 650, ROWS(B2:B12) is 11, COUNTBLANK is 1 — as Excel has them',
      `${drawn['H2']}, ${drawn['H6']}, ${drawn['H7']}`,
    );
  });
  await step(5, async () => {
    await choose('A16');
    const { notes, extra } = await reads(reading => reading.extra.startsWith('Link'));
    say(
      notes.join() === 'B6' && extra.startsWith('Link'),
      "⭐ the note's red corner is on B6 now, with its cell, and the link is on A16 — measured on screen",
      `${notes.join()}; ${extra}`,
    );
  });
  await step(6, async () => {
    await shot('lines-inserted');
    await rightClick('col', 'C');
    now = await reads(({ menuShown }) => menuShown);
    const lines = ['Insert a column to the left', 'Delete column C', 'Empty column C'];
    const looks = ['Cell look…', 'Column width…', 'Hide columns', 'Bring back columns'];
    say(
      now.menuItems.join('|') === [...CELL_ITEMS, ...lines, ...looks].join('|'),
      "⭐ a column's heading offers its own — over C alone, though the merged A13:C13 crosses it, as in Excel",
      now.menuItems,
    );
  });
  await step(7, async () => {
    const { name, whole } = await js<{ name: string; whole: string | null }>('__calvora.range');
    say(name === 'C:C' && whole === 'cols', 'and what is chosen is the whole of column C', `${name}; ${whole}`);
  });
  await step(8, async () => {
    // The void keeps the result of dispatchEvent from being the script's answer. The menu has to
    // be seen closed before C2 is chosen, and the command below then works on the column of the
    // chosen cell.
    await js(`void document.body.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true }))`);
    await reads(({ menuShown }) => !menuShown);
    await choose('C2');
    await menu('lines-cols-delete');
    now = await reads(({ changes, note }) => changes.length === 2 && note !== '');
    say(
      now.changes[0] === 'Grid!C:C: Column deleted' && now.note === 'Deleted column C. Undo brings it back.',
      '⭐ Delete takes the column away — no "are you sure?", it says what it did and that Undo brings it back',
      `${now.changes[0]}; ${now.note}`,
    );
  });
  await step(9, async () => {
    // Only the cell moved: column B lies to the left of the deleted C, so the formula still reads
    // B2:B12.
    say((await cellbarOf('G2', '=SUM(B2:B12)')) === '=SUM(B2:B12)', 'and what was in H is in G now');
  });
  await step(10, async () => {
    await shot('lines-col-deleted');
    await choose('A3');
    await menu('lines-rows-insert');
    now = await reads(({ changes }) => changes.length === 3);
    // The three values of SEQUENCE(3) fill L2 to L4. A row put in at 3 pushes the lower two down,
    // but the formula stays in L2 and fills L2 to L4 again, so L4 and not L5 is where its last
    // cell is looked for.
    say(
      now.changes[0] === 'Grid!3:3: Row inserted' && (await cellbarOf('L4', '=SEQUENCE(3)')) === '=SEQUENCE(3)',
      '⭐ Sheet → Insert rows above at row 3 goes through the cells that the formula in L2 fills, and it fills them anew',
      now.changes,
    );
    await menu('undo');
    // The list must be back to two changes, with the column's the newest, or the refusal in the
    // next step would be about another change.
    now = await reads(({ changes }) => changes.length === 2);
  });
  await step(11, async () => {
    await shot('lines-back');
    await showChanges();
    // The row at 5 is the older of the two changes, so this is expected to be refused and to leave
    // both standing.
    await undoOne(await idOf('Row inserted'));
    now = await reads(({ note }) => note.includes('since this one. Take those back first'));
    say(
      now.note.includes(
        'There are changes made on "Grid" since this one. Take those back first — newest first, as in Excel.',
      ) && now.changes.length === 2,
      '⛔ the row cannot be taken back while the column change made after it stands — newest first, as in Excel',
      now.note,
    );
  });
  await step(12, async () => {
    await shot('lines-changes');
    await menu('save');
    const { note } = await reads(reading => reading.note.startsWith('Saved') && reading.dirty === false);
    const sheet = sheetText(copy);
    say(
      note.startsWith('Saved Rows test.xlsx in ') &&
        sheet.includes('<f>SUM(B2:B12)</f>') &&
        sheet.includes('<c r="G2"'),
      '⭐ Save writes them — the file on disk has G2 =SUM(B2:B12)',
      note,
    );
  });
  await step(13, async () => {
    await undoOne(await idOf('Column deleted'));
    // The row can be taken back only when the column's change is really gone, so the shorter list
    // is waited for first.
    await reads(({ changes }) => changes.length === 1);
    await undoOne(await idOf('Row inserted'));
    now = await reads(({ changes }) => changes.length === 0);
    say(
      now.changes.length === 0 && (await cellbarOf('H2', '=SUM(B2:B11)')) === '=SUM(B2:B11)',
      '⭐ then the row: each taken back, and H2 reads B2:B11 again',
    );
  });
  await step(14, async () => {
    await menu('save');
    const isOriginal = (): boolean => readFileSync(copy).equals(readFileSync(original));
    const { note } = await reads(reading => reading.note.startsWith('Saved') && reading.dirty === false);
    // The page saying that it saved is not taken as proof: the file is compared with the original
    // until they match, and then once more for the verdict.
    await until(async () => isOriginal(), Boolean, 1000);
    say(isOriginal(), '⭐⭐ taken back and saved: the file BYTE FOR BYTE the one opened', note);
  });
}
