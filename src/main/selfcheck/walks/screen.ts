/** What the window shows before anything is changed: the start screen, an opened workbook, and its cells as Excel's. */
import type { Menu } from '../../../desktop/types.ts';
import { type Comparison, compareTexts, inWords, type Visible } from '../comparison.ts';
import { corpusJson, corpusPath, drawn, type ExcelTexts, openAndDraw, type SheetTexts } from '../corpus.ts';
import { handsOn, until } from '../hands.ts';
import {
  type BookReading,
  type CellBarReading,
  type DrawnTexts,
  type GridReading,
  READ_BOOK,
  READ_CELLBAR,
  READ_DRAWN,
  READ_GRID,
  READ_START,
  type StartReading,
} from '../probes/index.ts';
import type { FamilyKit, OpenAnswer } from '../types.ts';

/** Taking a long list of workbooks apart, one by one, in milliseconds. */
const LONGEST_LIST = 30_000;

/**
 * Matches anywhere in an item and in either case, so a role such as forceReload or toggleDevTools
 * is caught as well as a label.
 */
const FORBIDDEN = /reload|devtools|developer/i;

/** Every item under the menu's tops, as its role and its words. */
const itemsOf = (menu: Menu): string[] =>
  menu.flatMap(entry => {
    // A separator has no words and adds nothing. A submenu adds its own label and then, by the
    // same function, what is inside it, however deep.
    if (entry.kind === 'separator') return [];
    if (entry.kind === 'submenu') return [entry.label, ...itemsOf(entry.entries)];
    // Role and label are joined, so a command is still recognised by its role when its label says
    // something else. The trim takes off the leading space of an item without a role.
    return [`${entry.kind === 'role' ? entry.role : ''} ${entry.label}`.trim()];
  });

/**
 * Step 1 brings the window back to an empty start screen, whatever ran before. The later steps
 * each work on the workbook that was opened last, so a step that needs another one opens it first.
 */
export async function screen(kit: FamilyKit): Promise<void> {
  const { ctx, win, js, say, shot, step } = kit;
  const { press, choose, menu } = handsOn(kit);
  const open = (name: string): Promise<OpenAnswer> => openAndDraw(kit, corpusPath(name));
  const grid = (): Promise<GridReading> => js(READ_GRID);
  // Waits for the bar to name this cell and to have text in it. The name alone could be there
  // before the text, and an empty cell would never satisfy the wait, so ask it just for cells with
  // content.
  const barAt = (ref: string): Promise<CellBarReading> =>
    until(
      () => js<CellBarReading>(READ_CELLBAR),
      bar => bar.ref === ref && bar.text !== '',
    );
  // Without a sheet name the first sheet is taken, because the test then holds for whichever comes
  // first. A name that is not in the texts gives undefined in spite of the !.
  const textsOf = (book: string, sheet?: string): SheetTexts => {
    const { sheets } = corpusJson<ExcelTexts>(`texts/${book}.json`);
    return sheets.find(({ name }) => sheet === undefined || name === sheet)!;
  };
  /** What is drawn a moment later than the first cells is waited for. */
  async function compareScreen(texts: SheetTexts, label: string): Promise<void> {
    // Both halves, the drawn texts and the visible range, are read afresh at each try, so a grid
    // that is still filling up can come right on a later one.
    const compare = async (): Promise<Comparison> =>
      compareTexts(texts, await js<DrawnTexts>(READ_DRAWN), await js<Visible>('__calvora.grid.visible'));
    // An empty screen has nothing wrong in it either, so at least one compared cell is asked for
    // too. The same two conditions are tested again below, on the result that came back.
    const result = await until(compare, ({ compared, wrong }) => compared > 0 && wrong.length === 0, 3000);
    say(
      result.compared > 0 && result.wrong.length === 0,
      `⭐ every cell on the screen shows what Excel shows, and none is missing: ${label}`,
      inWords(result),
    );
  }

  // The answer about unsaved changes is set before the workbook is closed, since closing one with
  // changes may ask. It stays set for the steps that follow.
  await step(1, async () => {
    // A walk before this one leaves its workbook open, and many on the list.
    ctx.program.answer({ confirmUnsaved: async () => 'discard' });
    if (await js('__calvora.book !== null')) await menu('close-workbook');
    // Each try presses one forget button, if there is one, and then reads the page. The list so
    // shrinks by one workbook a try, which is why this wait may last much longer than the others.
    const start = await until(
      async () => {
        await js(`document.querySelector('#recent [data-action="forget"]')?.click()`);
        return js<StartReading>(READ_START);
      },
      now => now.startShown && now.emptyShown,
      LONGEST_LIST,
    );
    say(start.appName === 'Quorvel Calvora', "the top bar has the program's name", start.appName);
    say(start.markPainted && start.markSized, "the maker's mark is painted");
    say(start.startShown && !start.bookShown, '⭐ the start screen is shown, and no workbook');
    say(!start.homeShown, '⛔ there is no way back to the list while the list is shown');
    say(start.openText === 'Open a workbook', 'the open button says what it does', start.openText);
    const contrast = `${start.openContrast}:1 on ${start.openBg}`;
    // A contrast that could not be measured counts as 0 and fails, rather than being passed over.
    say((start.openContrast ?? 0) >= 4.5, 'and can be read (WCAG 4.5)', contrast);
    say(
      start.emptyShown && start.emptyText.includes('file stays where it is'),
      'an empty list says what will stand in it',
      start.emptyText.slice(0, 80),
    );
    await shot('start-empty');
  });

  // Opens the workbook by hand, where later steps use open: the answer is checked first, then sent
  // to the page, and the drawing is waited for. The order matters, as the page has nothing to draw
  // before it gets the answer.
  await step(2, async () => {
    const answer = await ctx.openPath(corpusPath('sheets.xlsx'));
    say(answer.opened, 'a workbook opens', answer.opened || !('reason' in answer) ? '' : answer.reason);
    win.send('qor:workbook-opened', answer);
    await drawn(kit, 'sheets.xlsx');
    // The note on hidden sheets is what is waited for, so the title, tabs and contrast are read
    // from a page that has got that far.
    const book = await until(
      () => js<BookReading>(READ_BOOK),
      now => now.hiddenNote !== '',
    );
    say(book.bookShown && !book.startShown, 'the workbook is shown in place of the start screen');
    say(
      book.title === 'sheets.xlsx' && book.context === 'sheets.xlsx',
      "the workbook's name stands in the window's head",
      `${book.title}; ${book.context}`,
    );
    say(book.tabs.join('|') === 'Summary|Q1 > Q2|Chart', 'the tabs are its visible sheets, in their order', book.tabs);
    say(book.tabsAreButtons === 3, '⭐ each visible sheet has one tab that can be pressed', book.tabsAreButtons);
    // All three have to be in the note: the count, a name with accents and characters outside the
    // Latin alphabet, and a sheet marked as very hidden.
    say(
      ['2 hidden sheets', 'Café ✓ 日本', 'Workings (very hidden)'].every(words => book.hiddenNote.includes(words)),
      'its hidden sheets are named',
      book.hiddenNote,
    );
    say(!book.whyShown && book.homeShown, 'nothing says it is read only, and there is a way back to the list');
    say(
      (book.onContrast ?? 0) >= 4.5,
      'the tab in front can be read (WCAG 4.5)',
      `${book.onContrast}:1, ${book.onColour}`,
    );
    say(book.hook === 'sheets.xlsx', 'and it is the workbook the page has', book.hook);
    await shot('book-sheets');
  });

  await step(3, async () => {
    const first = await grid();
    say(first.shown && first.cells > 0, 'the grid is drawn', `${first.cells} cell boxes, ${first.texts} with text`);
    // No notice at all passes, and so does "2 fonts are missing here". The pattern is tied to both
    // ends, so a longer text, such as one listing the typefaces, fails.
    say(
      /^$|^\d+ fonts? (is|are) missing here$/.test(first.fontNotice),
      'typefaces that are missing are counted, in a few words',
      first.fontNotice,
    );
    await compareScreen(textsOf('sheets', 'Summary'), 'sheets.xlsx, Summary');
    // Tab 2, counted from 0, is the chart sheet. The step ends by going back to tab 0 and waiting
    // for its grid.
    await press('#sheet-tabs [data-index="2"]');
    const chart = await until(grid, ({ message }) => message !== '');
    say(
      !chart.shown && chart.message.includes('kept exactly as it is'),
      'a chart sheet says that it is kept, and no grid is drawn for it',
      chart.message,
    );
    await shot('chart-sheet');
    await press('#sheet-tabs [data-index="0"]');
    await until(grid, ({ shown }) => shown);
  });

  await step(4, async () => {
    await open('layout.xlsx');
    const now = await until(grid, ({ a1 }) => a1 !== null);
    say(
      now.frozen && now.topPaneCells > 0 && now.leftPaneCells > 0,
      'pinned rows and columns have panes of their own',
      `${now.topPaneCells} top, ${now.leftPaneCells} left`,
    );
    // Row 11 is asked for along with the missing row 10: without it, a grid drawn too short to
    // reach row 10 would pass. Column G does the same for the hidden column F below.
    say(!now.rowHeads.includes('10') && now.rowHeads.includes('11'), 'a hidden row is passed over', now.rowHeads);
    say(!now.colHeads.includes('F') && now.colHeads.includes('G'), 'and a hidden column', now.colHeads);
    say(
      now.a1 !== null && now.a1.width > 300 && now.a1.justify === 'center',
      'a title joined over five columns is centred over them',
      now.a1 === null ? 'not drawn' : `${Math.round(now.a1.width)} px, ${now.a1.justify}`,
    );
    say(now.headerFill === 'rgb(0, 176, 240)', "the headings have the file's own fill", now.headerFill);
    await compareScreen(textsOf('layout'), 'layout.xlsx');
    await shot('grid-layout');
  });

  await step(5, async () => {
    await open('objects.xlsx');
    // Outlines and note corners are waited for together, for up to three seconds, because the
    // checks below count both in this one reading.
    const now = await until(grid, ({ held, notes }) => held.length > 0 && notes > 0, 3000);
    say(
      now.held.length === 1 && now.held[0]!.startsWith('Chart 1'),
      '⭐ a thing that is not drawn is outlined in its place, with its name',
      now.held,
    );
    say(now.notes === 1, 'a note has its corner', now.notes);
    const kept = await js<string>(`(() => {
      const line = document.getElementById('sheet-kept');
      return line.hidden ? '' : line.textContent;
    })()`);
    say(!/conditional format|dropdown/.test(kept), 'colour rules and lists are not among what stays undrawn', kept);
    await choose('D2');
    // Waits for the extra text as well as the reference, since the link is looked for in that
    // text.
    const bar = await until(
      () => js<CellBarReading>(READ_CELLBAR),
      ({ ref, extra }) => ref === 'D2' && extra !== '',
    );
    say(
      bar.ref === 'D2' && bar.extra.includes('https://quorvel.com/') && bar.linkButton,
      "a cell's link is named, with a button to follow it",
      `${bar.ref}; ${bar.extra}`,
    );
    await shot('grid-objects');
  });

  await step(6, async () => {
    await open('numbers.xlsx');
    await compareScreen(textsOf('numbers', 'Codes'), 'numbers.xlsx, Codes');
    // Both edges are read in one script, so they belong to the same moment. A text that is not
    // drawn gives null, which the check below treats as a failure.
    const edges = await js<readonly [number | null, number | null]>(`(() => {
      const box = ref => document.querySelector('#grid .g-txt[data-ref="' + ref + '"]')?.getBoundingClientRect();
      return [box('A16')?.right ?? null, box('B16')?.left ?? null];
    })()`);
    const [end, beside] = edges;
    // One pixel of overlap is allowed for rounding: an end at 200.6 beside a start at 200 passes,
    // an end at 202 does not.
    say(
      end !== null && beside !== null && end <= beside + 1,
      'a long text stops at a neighbour that shows only "#" signs',
      edges,
    );
    await shot('grid-numbers');
  });

  await step(7, async () => {
    const { opened } = await open('formulas.xlsx');
    say(opened, 'a workbook of formulas opens');
    await press('#sheet-tabs [data-index="1"]');
    // While there is no sheet view the script gives that missing value instead of a number, so the
    // wait does not end until a view exists and the sheet is number 1.
    await until(
      () => js<number>('__calvora.sheetView && __calvora.sheet'),
      sheet => sheet === 1,
    );
    await choose('B1');
    const bar = await barAt('B1');
    say(bar.ref === 'B1' && bar.text === '=SUM(Data!D2:D6)', 'the bar shows the formula', `${bar.ref}; ${bar.text}`);
  });

  await step(8, async () => {
    await open('big.xlsx');
    await choose('F5000');
    // Waits for the key to be there and leaves the text to the check, so a wrong value is reported
    // at once instead of being waited on.
    const { F5000 } = await until(
      () => js<DrawnTexts>(READ_DRAWN),
      texts => 'F5000' in texts,
    );
    const { cells } = await grid();
    // Drawing all 5000 rows would take more than 3000 boxes even at one box a row, so a count
    // below that shows that rows out of sight have none.
    say(
      F5000 === '500005' && cells < 3000,
      '⭐ the last row of a long sheet is drawn, and only what is on the screen exists',
      `${F5000}; ${cells} cell boxes`,
    );
    await shot('grid-big-bottom');
  });

  // An empty menu would contain nothing forbidden, so the check also asks for at least one item.
  await step(10, async () => {
    const items = itemsOf(win.menu());
    const found = items.filter(item => FORBIDDEN.test(item));
    say(items.length > 0 && found.length === 0, '⛔ no command of the menu reloads or opens tools', found.join(', '));
  });
}
