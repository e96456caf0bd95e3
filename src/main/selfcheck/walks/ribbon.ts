/** The twelve tabs over the cells and their rows of controls: what each shows, does, hides and brings back. */
import { corpusPath, drawn, openAndDraw, openCopy } from '../corpus.ts';
import { handsOn } from '../hands.ts';
import { READ_RIBBON, type RibbonReading } from '../probes/controls.ts';
import type { FamilyKit } from '../types.ts';

/**
 * Each pair is a key and the words on the tab. The key also makes the element's id, as in
 * #tab-cells, and names the tab's row; the order here is the order step 1 expects on the screen.
 */
const TABS = [
  ['cells', 'Cells'],
  ['edit', 'Edit'],
  ['add', 'Add'],
  ['sheet', 'Sheet'],
  ['tidy', 'Tidy'],
  ['paper', 'Paper'],
  ['screen', 'Screen'],
  ['checks', 'Checks'],
  ['save', 'Save'],
  ['books', 'Books'],
  ['money', 'Money'],
  ['numbers', 'Numbers'],
] as const;

/** The longest row fits a window this wide; in a smaller one it scrolls. */
const WIDE = 2160;
const COPY = 'Tabs test.xlsx';

/**
 * The walk changes the clipboard and the window's size, so it notes both first and puts them back:
 * the size after the tabs are measured, the clipboard at the very end.
 */
export async function ribbonLive(kit: FamilyKit): Promise<void> {
  const { ctx, win, js, say, shot, step } = kit;
  const { seen, menu, press, choose } = handsOn(kit);
  const reads = seen<RibbonReading>(READ_RIBBON);
  // This calls the element's own click() in the page, with no mouse and no move of the keyboard,
  // unlike press. The selector is quoted by JSON.stringify, so its own quotes do no harm. A
  // selector that finds nothing makes the script throw.
  const click = (selector: string): Promise<void> =>
    js(`void document.querySelector(${JSON.stringify(selector)}).click()`);
  // Despite its name, selector is a script expression that gives the element, such as
  // document.body, and not a CSS selector. A type that starts with key makes a KeyboardEvent, any
  // other a MouseEvent. The event bubbles, so listeners further up hear it, and the fields given
  // override the defaults.
  const send = (selector: string, type: string, event: object): Promise<void> => {
    const made = type.startsWith('key') ? 'KeyboardEvent' : 'MouseEvent';
    const init = JSON.stringify({ bubbles: true, cancelable: true, ...event });
    return js(`void (${selector}).dispatchEvent(new ${made}('${type}', ${init}))`);
  };
  const GRID = `document.getElementById('grid')`;
  // An empty list means that the rows are tucked away.
  const shownRows = ({ rows }: RibbonReading): readonly string[] => rows.filter(row => row.shown).map(row => row.key);
  const onTab = ({ tabs }: RibbonReading): string => tabs.find(({ on }) => on)?.key ?? '';
  const rowOf = ({ rows }: RibbonReading, key: string) => rows.find(row => row.key === key);

  // Read before anything is copied, as step 15 overwrites the clipboard.
  const { text, html } = await win.readClipboard();
  const path = await openCopy(kit, corpusPath('editing.xlsx'), COPY);
  const { width, height } = await js<{ width: number; height: number }>('({ width: outerWidth, height: outerHeight })');
  await win.setSize(WIDE, height);
  // Measuring starts after the wider window has taken effect on each row's spare room.
  let now = await reads(({ rows }) => rows.every(({ spare }) => spare > -2));

  // ---- Each tab and its row ----

  await step(1, async () => {
    say(
      now.tabs.map(({ words }) => words).join() === TABS.map(([, words]) => words).join() &&
        onTab(now) === 'cells' &&
        now.tabs.every(({ hidden, height: tall }) => !hidden && tall >= 24),
      '⭐ twelve tabs stand over the cells, in their order, Cells in front',
      now.tabs.map(({ words, height: tall }) => `${words} ${tall}`).join(),
    );
  });
  await step(2, async () => {
    say(
      shownRows(now).join() === 'cells' && (rowOf(now, 'cells')?.top ?? 0) >= (now.tabs[0]?.bottom ?? 1e9) - 1,
      'the row of Cells is shown under them, and no other',
      shownRows(now).join(),
    );
    await shot('ribbon-cells');
  });
  // The index runs from 0 to 11, which gives the twelve tabs steps 3 to 14.
  for (const [at, [key, words]] of TABS.entries()) {
    await step(3 + at, async () => {
      await click(`#tab-${key}`);
      now = await reads(reading => onTab(reading) === key && shownRows(reading).join() === key);
      const row = rowOf(now, key);
      const heights = row?.controls ?? [];
      // At least three controls are asked for, since an empty row would pass the test for equal
      // heights. Every control is compared with the first, and the row itself with the cell bar.
      say(
        onTab(now) === key &&
          shownRows(now).join() === key &&
          row !== undefined &&
          !row.wraps &&
          !row.scrolls &&
          row.height === now.cellbarHeight &&
          heights.length >= 3 &&
          heights.every(one => one === heights[0]),
        `${words}: its own row alone, on one line as high as the cell bar, its controls all of one height`,
        JSON.stringify(row),
      );
      // The row of Cells has its picture from step 2.
      if (key !== 'cells') await shot(`ribbon-${key}`);
    });
  }
  // The steps from here on run at the window's former size, so the lists that open must fit in
  // that.
  await win.setSize(width, height);

  // ---- What the controls do ----

  let copied = '';
  // The text copied is kept outside the step, because step 17 pastes the same clipboard again.
  await step(15, async () => {
    await click('#tab-edit');
    await choose('A1');
    copied = (await reads(({ cellText }) => cellText !== '')).cellText;
    await press('#rb-copy');
    // Read before the next cell is chosen, which could itself bring the keyboard back to the grid
    // and hide that the button had taken it.
    const focus = await js<string>('document.activeElement.id');
    await choose('J30');
    await press('#rb-paste');
    now = await reads(({ cellText, cellRef }) => cellRef === 'J30' && cellText === copied);
    say(
      copied !== '' && now.cellRef === 'J30' && now.cellText === copied && focus === 'grid',
      '⭐ Copy and Paste pressed with the mouse: the keyboard stays with the cells, and the cell is copied',
      `${now.cellRef}: ${now.cellText}; the keyboard in ${focus}`,
    );
  });
  await step(16, async () => {
    await choose('J31');
    await click('#rb-paste-as');
    now = await reads(({ list }) => list !== null);
    const left = await js<number>(`document.getElementById('rb-paste-as').getBoundingClientRect().left`);
    const { list } = now;
    // The list must begin at the foot of the Edit row, line up with its button to within a pixel,
    // and end before the page's right edge.
    say(
      list?.items.join('|') === 'Values only|Formats only|Formulas only|Rows and columns swapped' &&
        list.top >= (rowOf(now, 'edit')?.bottom ?? 1e9) - 1 &&
        Math.abs(list.left - left) <= 1 &&
        list.right <= list.page,
      'a list opens under its button, inside the window',
      JSON.stringify(list),
    );
  });
  await step(17, async () => {
    // The item is found by its words in the list step 16 left open, and J31 is still the chosen
    // cell. If no item has those words nothing is pressed, and the check below fails.
    await js(
      `void [...document.querySelectorAll('#fmt-menu button')].find(one => one.textContent === 'Values only')?.click()`,
    );
    now = await reads(({ list, cellText }) => list === null && cellText === copied);
    say(
      now.list === null && now.cellRef === 'J31' && now.cellText === copied,
      'and its item does its work',
      `${now.cellRef}: ${now.cellText}`,
    );
  });
  // The name goes into the script as it is, between single quotes, so it must not hold one itself.
  // The whole text of the tab has to match.
  const sheetTab = (name: string): Promise<void> =>
    js(
      `void [...document.querySelectorAll('#sheet-tabs [data-index]')].find(tab => tab.textContent === '${name}').click()`,
    );
  // The sheet's name alone is not enough: its view must exist too before a step goes on to use the
  // sheet.
  const onSheet = (name: string) =>
    seen<boolean>(`__calvora.sheets[__calvora.sheet]?.name === '${name}' && __calvora.sheetView !== null`)(is => is);
  await step(18, async () => {
    await sheetTab('Empty');
    await onSheet('Empty');
    const before = (await js<RibbonReading>(READ_RIBBON)).sheets;
    await click('#tab-sheet');
    await click('#ribbon-sheet [data-action="sheet-add"]');
    // The count is compared with the one taken just before, so the step does not depend on how
    // many sheets the workbook has.
    const more = (await reads(({ sheets }) => sheets === before + 1)).sheets;
    await click('#tab-edit');
    await click('#rb-undo');
    now = await reads(({ sheets }) => sheets === before);
    say(
      more === before + 1 && now.sheets === before,
      'a sheet added from its row, and taken back with Undo',
      `${before}, ${more}, ${now.sheets}`,
    );
    await sheetTab('Inputs');
    await onSheet('Inputs');
  });
  await step(19, async () => {
    await click('#tab-screen');
    await click('#ribbon-screen [data-action="zoom-in"]');
    const larger = (await reads(({ zoom }) => zoom === '110%')).zoom;
    await click('#ribbon-screen [data-action="zoom-100"]');
    now = await reads(({ zoom }) => zoom === '100%');
    say(larger === '110%' && now.zoom === '100%', 'zoomed in, and back to 100%', `${larger}, ${now.zoom}`);
  });
  await step(20, async () => {
    await click('#tab-paper');
    await click('#ribbon-paper [data-action="preview-open"]');
    const shown = (await reads(({ preview }) => preview)).preview;
    await send('document.body', 'keydown', { key: 'Escape' });
    now = await reads(({ preview }) => !preview);
    say(shown && !now.preview, 'the pages are shown as they print, and Escape puts them away');
  });
  await step(21, async () => {
    await click('#tab-save');
    await click('#rb-save-copy');
    now = await reads(({ list }) => list !== null);
    const { list } = now;
    say(
      list?.items.length === 5 && list.items[0] === 'A workbook…' && list.title === 'Save a copy as',
      'Save a copy offers what it can be saved as',
      JSON.stringify(list),
    );
    // A bare mousedown on the cells must be enough to close the list, as no mouseup or click
    // follows it.
    await send(GRID, 'mousedown', {});
    now = await reads(reading => reading.list === null);
    say(now.list === null, 'and a press beside the list puts it away');
  });
  await step(22, async () => {
    // The Save tab is still in front from step 21, so the command's own button is not in the row
    // that shows. The box must then take its place from that row.
    await menu('rows-height');
    now = await reads(({ list }) => list !== null);
    const row = rowOf(now, shownRows(now)[0] ?? '');
    say(
      now.list !== null && row !== undefined && now.list.top >= row.top && now.list.right <= now.list.page,
      'a box whose button is on another tab opens under the row that shows',
      `${now.list?.top}; ${row?.top}`,
    );
    await send(GRID, 'mousedown', {});
    await reads(({ list }) => list === null);
  });

  // ---- Tucked away, and walked ----

  await step(23, async () => {
    await click('#tab-cells');
    // This reading is the measure for the whole step: the tabs must stay as they are here, and the
    // sheet must come back to this height.
    const before = await reads(reading => shownRows(reading).join() === 'cells');
    await click('#ribbon-tuck');
    now = await reads(reading => shownRows(reading).length === 0);
    // The sheet has to rise by more than 20 pixels. The kept value is 'on' while the rows are away
    // and empty once they are back.
    say(
      shownRows(now).length === 0 &&
        now.tabs.every((tab, at) => tab.hidden === before.tabs[at]?.hidden) &&
        now.tuck.words === 'Bring back' &&
        now.tuck.pressed === 'true' &&
        now.gridTop < before.gridTop - 20 &&
        now.kept === 'on',
      '⭐ tucked away: the rows go, the tabs stay, and the sheet has their room',
      `${before.gridTop} to ${now.gridTop}; ${now.tuck.words}; ${now.kept}`,
    );
    await send('document.body', 'keydown', { key: 'F1', ctrlKey: true });
    now = await reads(reading => shownRows(reading).length > 0);
    say(
      shownRows(now).join() === 'cells' &&
        now.tuck.words === 'Tuck away' &&
        Math.abs(now.gridTop - before.gridTop) < 1 &&
        now.kept === '',
      'Ctrl+F1 brings them back to the very place',
      `${now.gridTop}; ${now.tuck.words}; “${now.kept}”`,
    );
  });
  await step(24, async () => {
    // Only the double-click is sent, without the two clicks a mouse would make before it.
    await send(`document.getElementById('tab-checks')`, 'dblclick', {});
    const hidden = shownRows(await reads(reading => shownRows(reading).length === 0)).length === 0;
    await click('#tab-tidy');
    now = await reads(reading => shownRows(reading).length > 0);
    say(
      hidden && shownRows(now).join() === 'tidy' && onTab(now) === 'tidy',
      'a double-click on a tab tucks them away too, and a tab pressed brings its row back',
      shownRows(now).join(),
    );
  });
  await step(25, async () => {
    await js(`void document.getElementById('tab-tidy').focus()`);
    const went: string[] = [];
    // Each key goes to whatever has the keyboard, so the walk goes on from where the last key left
    // it: right from Tidy to Paper, End to Numbers, and right again round to Cells. A tab in front
    // that lacks the keyboard gets extra words, which spoil the comparison.
    for (const key of ['ArrowRight', 'End', 'ArrowRight']) {
      await send('document.activeElement', 'keydown', { key });
      now = await js<RibbonReading>(READ_RIBBON);
      const tab = now.tabs.find(({ on }) => on);
      went.push(`${tab?.key}${tab?.focused ? '' : ' without the keyboard'}`);
    }
    say(went.join() === 'paper,numbers,cells', 'the arrow keys go along the tabs and round at the end', went.join());
  });

  // ---- A workbook open to read only ----

  await step(26, async () => {
    // Sheet is put in front on purpose: it cannot be used in a workbook open to read only, so
    // Screen must take over, and step 27 then expects Sheet back.
    await click('#tab-sheet');
    // The steps before left changes unsaved. The answer is given ahead, so that opening the next
    // workbook is not held up by the question.
    ctx.program.answer({ confirmUnsaved: async () => 'discard' });
    await openAndDraw(kit, corpusPath('template.xltx'));
    now = await reads(reading => onTab(reading) === 'screen');
    const usable = now.tabs.filter(({ hidden }) => !hidden).map(({ key }) => key);
    say(
      usable.join() === 'edit,paper,screen,checks,save' &&
        onTab(now) === 'screen' &&
        shownRows(now).join() === 'screen' &&
        now.saveOff,
      '⛔ open to read only: only the tabs that can be used, Screen in front, and Save off',
      `${usable.join()}; ${shownRows(now).join()}`,
    );
    await shot('ribbon-readonly');
  });
  await step(27, async () => {
    await openAndDraw(kit, path);
    await drawn(kit, COPY);
    // Sheet must return without being pressed: Screen was in front only for want of it.
    now = await reads(reading => onTab(reading) === 'sheet');
    say(
      now.tabs.every(({ hidden }) => !hidden) && onTab(now) === 'sheet',
      'a workbook that can be changed has them all again, Sheet in front as before',
      now.tabs.flatMap(({ key, hidden }) => (hidden ? key : [])).join(),
    );
  });
  await click('#tab-cells');
  // Text and HTML go back together, as they were before the walk.
  await win.writeClipboard({ text, html });
}
