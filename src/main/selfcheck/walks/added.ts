/** A sheet added is one like any other at once: worked in, noted on, read from another, saved; and a copy of one. */
import { readFileSync } from 'node:fs';
import { openWorkbook, textOf } from '../../../xlsx/read/workbook.ts';
import { until } from '../hands.ts';
import { cellWritten, formulasOn } from '../probes/formulas.ts';
import { probe } from '../probes/index.ts';
import type { FamilyKit } from '../types.ts';

/**
 * What READ brings back: the tab labels in the order they stand, the label of the tab shown, and
 * the words that say how much is not saved.
 */
type Tabs = { readonly tabs: readonly string[]; readonly on: string; readonly state: string };

/**
 * With no tab marked as shown, `on` is an empty string rather than an error, so a wait on it can
 * go on.
 */
const READ = probe(`
  return {
    tabs: all('button[data-index]', $('sheet-tabs')).map(tab => tab.textContent),
    on: document.querySelector('#sheet-tabs .cv-tab-on')?.textContent ?? '',
    state: text('book-state'),
  };
`);

/** The markup of each sheet by its name, and all notes together. */
function savedFile(path: string): { readonly sheets: ReadonlyMap<string, string>; readonly notes: string } {
  const book = openWorkbook(readFileSync(path));
  // A file that does not open gives no sheets at all, which can't pass for the three that step 6
  // waits for.
  if (!book.ok) return { sheets: new Map(), notes: '' };
  const part = (name: string): string => textOf(book.pkg.read(name));
  // A sheet without a part still gets its name here, with empty markup, so the size of the map is
  // the number of sheets in the book.
  return {
    sheets: new Map(book.sheets.map(sheet => [sheet.name, sheet.part === null ? '' : part(sheet.part)])),
    notes: book.pkg
      .names()
      .filter(name => /^xl\/comments\d+\.xml$/.test(name))
      .map(part)
      .join(''),
  };
}

/**
 * The steps lean on each other: the 15 worked out in step 3 is read in step 5 and looked for in
 * the file in step 6, and the count in step 7 starts from that save.
 */
export async function addedLive(kit: FamilyKit): Promise<void> {
  const { js, say, step } = kit;
  const hands = await formulasOn(kit, ['addedsheet', 'base.xlsx'], 'New sheets.xlsx');
  const { copy, shows, shot, press, choose, write, insert, menu, seen } = hands;
  const reads = seen<Tabs>(READ);

  await step(2, async () => {
    await press('#sheet-add');
    const { tabs } = await reads(({ on }) => on === 'Sheet1');
    say(tabs.join() === 'Data,Totals,Sheet1', 'a new sheet goes right after the one shown', tabs.join());
  });
  await step(3, async () => {
    await write('A1', '5');
    // Data!B2 holds 3, so 5 × 3 gives the 15 waited for.
    await write('A2', '=A1*Data!B2');
    const [same, shown] = await shows({ A2: '15' });
    say(same, '⭐ a formula on it, over another sheet too, has its answer at once', shown);
  });
  await step(4, async () => {
    await choose('A2');
    await press('#tab-edit');
    await press('#rb-note');
    // The words go to whatever has the focus, so the note's own field must have it first.
    await until(() => js<boolean>(`document.activeElement?.id === 'noter-words'`));
    await insert('On the new sheet');
    await press('#noter-keep');
    const noted = await until(() =>
      js<boolean>(`document.querySelector('#grid .g-cell[data-ref="A2"] .g-note') !== null`),
    );
    say(noted, '⭐ a note can be put on it');
    await shot('added-sheet');
  });
  await step(5, async () => {
    await press('#sheet-tabs [data-index="0"]');
    // D2 showing 7.5 tells that Data is the sheet drawn; without this wait F2 could be written on
    // the sheet just left. F2 then comes to 15 + 1 = 16.
    await shows({ D2: '7.5' });
    await write('F2', '=Sheet1!A2+1');
    const [same, shown] = await shows({ F2: '16' });
    say(same, '⭐ another sheet reads it at once', shown);
  });
  await step(6, async () => {
    await menu('save');
    // The book had two sheets before step 2, so a third one in the file tells that this save has
    // reached it.
    const { sheets, notes } = await until(
      async () => savedFile(copy),
      file => file.sheets.size === 3,
    );
    const own = cellWritten(sheets.get('Sheet1') ?? '', 'A2');
    const reader = cellWritten(sheets.get('Data') ?? '', 'F2');
    // Each cell's formula and its worked-out value must both be there; other attributes, such as a
    // style, are left open.
    say(
      /^<c r="A2"[^>]*><f>A1\*Data!B2<\/f><v>15<\/v><\/c>$/.test(own) &&
        /^<c r="F2"[^>]*><f>Sheet1!A2\+1<\/f><v>16<\/v><\/c>$/.test(reader) &&
        notes.includes('On the new sheet'),
      '⭐ one save writes all of it: the sheet, its note, and who reads it',
      `${own} ${reader}`,
    );
  });
  // The copy is the first change since the save in step 6, hence one change. It is made from the
  // second tab, so it must stand third, ahead of Sheet1.
  await step(7, async () => {
    await press('#sheet-tabs [data-index="1"]');
    await shows({ B1: '262.5' });
    await press('#tab-sheet');
    await press('#ribbon-sheet [data-action="sheet-copy"]');
    const { tabs, on, state } = await reads(now => now.on === 'Totals (2)' && now.state === '1 change not saved');
    const [same, shown] = await shows({ B1: '262.5' });
    say(
      tabs.join() === 'Data,Totals,Totals (2),Sheet1' && on === 'Totals (2)' && same,
      '⭐ a copy of a sheet stands after it and is shown, its figures with it',
      `${tabs.join()}; ${on}; ${shown}`,
    );
    say(state === '1 change not saved', '⭐ only what changed since the save counts as not saved', state);
    await shot('sheet-copied');
    await press('#tab-cells');
  });
}
