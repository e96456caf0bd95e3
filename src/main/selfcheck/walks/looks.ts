/** The rest of a cell's looks and the sheet's lines: joined, hidden, sized and fitted; and the Cell look window. */
import { fittedPx, wrapLines } from '../../../xlsx/display/textwidth.ts';
import { corpusPath, openCopy, showSheet } from '../corpus.ts';
import { handsOn, until } from '../hands.ts';
import { type LooksReading, READ_LOOKS } from '../probes/cells.ts';
import type { FamilyKit } from '../types.ts';

/**
 * Pixels to a point, 96 to 72: a row of 30 points is 40 pixels high, as in step 8.
 */
const POINT = 4 / 3;
/** What a line of the workbook's font takes of its row, in points. */
const LINE = 14.5;
/**
 * The letters that steps 13 and 14 measure their text in. It has to agree with the font of the
 * cells in the test workbook, or the expected wrapping and width would be those of other letters.
 */
const FONT = { name: 'Aptos Narrow', size: 11, bold: false, italic: false, vertAlign: null } as const;
/**
 * Measured widths come in this screen's device pixels, 1.5 to each pixel of the page, which is why
 * step 14 divides by 1.5.
 */
const SCREEN = { dpr: 1.5 } as const;
/** An unchanged column, in the device pixels of that screen. */
const COLUMN = 96;

/**
 * Step 1 works on the sheet the workbook opens with, and the others on the one named Empty. Later
 * steps lean on earlier ones: step 3 separates what step 2 joined, step 12 uses the window step 11
 * opened, and step 19 looks for the formats of steps 15 and 16.
 */
export async function looksLive(kit: FamilyKit): Promise<void> {
  const { ctx, win, js, say, shot, step } = kit;
  const { seen, menu, press, choose, key, fillBox } = handsOn(kit);
  const reads = seen<LooksReading>(READ_LOOKS);
  // Waits until the cell shows the wanted text, then gives back what it shows, or an empty string
  // if it is not drawn.
  const drawn = async (ref: string, want: string): Promise<string> =>
    (await reads(now => now.drawn[ref] === want)).drawn[ref] ?? '';
  // An entry reads row, height in pixels, hidden: '6,40,false' gives 40. The comma after the row
  // number keeps row 1 from matching row 10. A row without an entry gives NaN, for which every
  // comparison is false, so a wait for a height above 0 goes on until the entry appears.
  const heightOf = ({ rows }: LooksReading, row: number): number =>
    Number(rows.find(one => one.startsWith(`${row},`))?.split(',')[1]);
  // Compares pixels with points and allows for rounding: 26 points are 34.67 pixels.
  const isHigh = (now: LooksReading, row: number, points: number): boolean =>
    Math.abs(heightOf(now, row) - points * POINT) <= 0.01;
  // Puts plain text on the clipboard and pastes it with the keys. It waits for a change that names
  // the sheet Empty, so it works on that sheet only, and it returns once the paste is the newest
  // change.
  const paste = async (text: string, ref: string): Promise<void> => {
    await win.writeClipboard({ text, html: '' });
    await choose(ref);
    await key('v', { ctrl: true });
    await reads(({ changes }) => changes[0]?.startsWith(`Empty!${ref}:`) === true);
  };
  const list = (entries: readonly string[]): string => entries.join(' | ');

  let asked = 0;
  // Every question about joining is answered with Cancel and counted. The answer stays in force
  // for the whole walk.
  ctx.program.answer({
    confirmJoin: async () => {
      asked += 1;
      return false;
    },
  });
  await openCopy(kit, corpusPath('looks.xlsx', 'looks'), 'Looks test.xlsx');
  let now = await js<LooksReading>(READ_LOOKS);

  await step(1, async () => {
    await choose('B2', 'C3');
    await menu('fmt-join');
    await until(
      async () => asked,
      count => count > 0,
    );
    now = await js<LooksReading>(READ_LOOKS);
    // The sheet has one joined block of its own, so a count of one together with no changes means
    // that nothing was added.
    say(
      asked === 1 && now.changes.length === 0 && now.merges.length === 1,
      '⭐ joining cells that hold values asks first — and Cancel changes nothing',
      `${asked} questions; ${now.changes.length} changes; ${list(now.merges)}`,
    );
  });
  await step(2, async () => {
    await showSheet(kit, 'Empty');
    await reads(({ sheet }) => sheet === 'Empty');
    await choose('B2', 'D3');
    // These cells hold no values. The answer set above is still Cancel, so the join going through
    // also shows that it did not hang on a question.
    await menu('fmt-join-centre');
    now = await reads(({ merges, changes }) => merges.length === 1 && changes.length === 1);
    // A joined block reads first row, first column, last row, last column: B2:D3 is 2,2,3,4.
    say(
      now.merges.join() === '2,2,3,4' && now.changes[0] === 'Empty!B2:D3: Joined and centred',
      '⭐ Join and centre makes one cell of the block — one change on the list',
      `${list(now.merges)}; ${now.changes[0]}`,
    );
    await shot('looks-joined');
  });
  await step(3, async () => {
    await menu('fmt-separate');
    now = await reads(({ merges }) => merges.length === 0);
    say(
      now.merges.length === 0 && now.changes[0] === 'Empty!B2:D3: Joined cells separated',
      'and Separate joined cells parts it again',
      now.changes[0],
    );
  });
  await step(4, async () => {
    await choose('A4');
    await menu('rows-hide');
    now = await reads(({ rows }) => rows.includes('4,0,true'));
    say(now.rows.includes('4,0,true'), '⭐ Hide rows hides the row', list(now.rows));
  });
  await step(5, async () => {
    await menu('rows-show');
    // A row brought back loses its entry altogether, since it has its ordinary height again; it
    // does not become '4,…,false'.
    now = await reads(({ rows }) => !rows.some(row => row.startsWith('4,')));
    say(!now.rows.some(row => row.startsWith('4,')), 'and Bring back rows shows it again', list(now.rows));
  });
  await step(6, async () => {
    await choose('C1');
    await menu('cols-hide');
    // A column entry reads first column, last column, width, hidden, so column C hidden is
    // 3,3,0,true.
    now = await reads(({ cols }) => cols.includes('3,3,0,true'));
    say(now.cols.includes('3,3,0,true'), '⭐ Hide columns hides the column', list(now.cols));
  });
  await step(7, async () => {
    await menu('cols-show');
    now = await reads(({ cols }) => !cols.some(col => col.endsWith('true')));
    say(!now.cols.some(col => col.endsWith('true')), 'and Bring back columns shows it again', list(now.cols));
  });
  await step(8, async () => {
    await choose('A6');
    await menu('rows-height');
    // The menu item brings up a box of its own. It has to exist before its value can be set, or
    // the script would fail on null.
    await until(() => js<boolean>(`document.getElementById('fmt-height-input') !== null`));
    await js(`void (document.getElementById('fmt-height-input').value = '30')`);
    await menu('rows-height-apply');
    now = await reads(({ rows }) => rows.includes('6,40,false'));
    say(now.rows.includes('6,40,false'), '⭐ Row height… sets a row 30 points high (40 pixels)', list(now.rows));
    await shot('looks-rows');
  });
  await step(9, async () => {
    await choose('B8');
    await fillBox('fmt-size', '20');
    now = await reads(reading => heightOf(reading, 8) > 0);
    say(
      isHigh(now, 8, 26),
      '⭐ a font made 20 points makes its row as tall as Excel makes it (26 points)',
      heightOf(now, 8),
    );
  });
  await step(10, async () => {
    await choose('B10');
    await menu('fmt-lines');
    await reads(({ menu: shown }) => shown.includes('Thick line below'));
    await js(
      `[...document.querySelectorAll('#fmt-menu button')].find(one => one.textContent === 'Thick line below')?.click()`,
    );
    now = await reads(reading => heightOf(reading, 11) > 0);
    // Both rows must grow, the one with the line and the one under it. One device pixel at 1.5 to
    // the page's pixel is half a point, so 14.5 becomes 15.
    say(
      isHigh(now, 10, 15) && isHigh(now, 11, 15),
      '⭐ a thick line below makes its row and the next one a pixel taller, as Excel does (15 points each)',
      `${heightOf(now, 10)}, ${heightOf(now, 11)}`,
    );
    await shot('looks-heights');
  });
  await step(11, async () => {
    await choose('B12');
    await menu('looks-open');
    await reads(({ looksShown }) => looksShown);
    // The tab has to be in front before measuring: an element that is not laid out has its left
    // edge at 0, and two such elements would seem to line up.
    await press('#looks-tabs [data-tab="font"]');
    const apart = await js<number>(`(() => {
      const left = id => document.getElementById(id).getBoundingClientRect().left;
      return Math.round(left('looks-bold') - left('looks-size'));
    })()`);
    await shot('looks-window');
    say(apart === 0, "the Cell look window's tick boxes line up with the boxes above them", apart);
  });
  await step(12, async () => {
    // The window is still open on B12 from step 11. Only the bold box is touched, and applying it
    // must make a single change.
    await press('#looks-bold');
    await press('#looks-apply');
    now = await reads(({ looksShown, changes }) => !looksShown && changes[0] === 'Empty!B12: Look changed');
    say(
      !now.looksShown && now.changes[0] === 'Empty!B12: Look changed',
      '⭐ the Cell look window sets what was changed in it — one change on the list',
      now.changes[0],
    );
  });
  const LONG = 'A long line of text that will not fit in its column';
  await step(13, async () => {
    await paste(LONG, 'F2');
    await menu('fmt-wrap');
    now = await reads(reading => heightOf(reading, 2) > 0);
    // The expected count comes from the same measuring code the workbook tools use. Three lines
    // would be 43.5 points, or 58 pixels. Where wrapLines gives null the count is 0 and the step
    // fails.
    const lines = wrapLines(LONG, COLUMN, FONT, SCREEN)?.lines ?? 0;
    say(
      lines > 1 && isHigh(now, 2, lines * LINE),
      '⭐ text wrapped onto lines makes its row as many lines high as Excel wraps it',
      `${lines} lines; ${heightOf(now, 2)}`,
    );
    await shot('looks-wrapped');
  });
  await step(14, async () => {
    // Undo takes back the wrapping but not the paste, so F2 keeps its text on one line and the
    // column is fitted to its full length. The wait makes sure row 2 has lost its height first.
    await menu('undo');
    await reads(({ rows }) => !rows.some(row => row.startsWith('2,')));
    await choose('F2');
    await menu('cols-fit');
    now = await reads(({ cols }) => cols.some(col => col.startsWith('6,6,')));
    const wanted = fittedPx(LONG, FONT, SCREEN);
    const width = Number(now.cols.find(col => col.startsWith('6,6,'))?.split(',')[2]);
    // The wanted width is in device pixels and the column's in those of the page: 150 would be
    // 100. The 0.7 allowed is just over one device pixel, which is 0.67.
    say(
      wanted !== null && Math.abs(width - wanted / 1.5) <= 0.7,
      '⭐ Fit columns to their text makes the column as wide as Excel fits it',
      `${width}; ${wanted}`,
    );
  });
  await step(15, async () => {
    await paste('2.5', 'G2');
    await menu('looks-open');
    await reads(({ looksShown }) => looksShown);
    await fillBox('looks-code', '0.000 "kg"');
    await press('#looks-apply');
    await reads(({ looksShown, changes }) => !looksShown && changes[0] === 'Empty!G2: Look changed');
    const text = await drawn('G2', '2.500 kg');
    say(text === '2.500 kg', "⭐ a number format of one's own shows the number as Excel would", text);
  });
  await step(16, async () => {
    await paste('2.5', 'G3');
    await press('#fmt-places-more');
    await reads(({ changes }) => changes[0]?.startsWith('Empty!G3: Shown as') === true);
    // Each text is waited for before the next press, so every press starts from the format the one
    // before it left. With no places, 2.5 is shown rounded up to 3.
    const texts = [await drawn('G3', '2.50')];
    for (const fewer of ['2.5', '3']) {
      await menu('fmt-places-fewer');
      texts.push(await drawn('G3', fewer));
    }
    say(
      texts.join() === '2.50,2.5,3',
      "⭐ More places shows 2.5 as 2.50, and Fewer places as 2.5, then 3 — Excel's own steps",
      texts.join(),
    );
  });
  await step(17, async () => {
    await menu('sheet-hide');
    // An empty sheet name is not accepted as the next sheet, so the wait ends only when another
    // one is really shown.
    now = await reads(({ sheet }) => sheet !== 'Empty' && sheet !== '');
    say(
      !now.tabs.includes('Empty') && now.hiddenNote.includes('Empty') && now.sheet !== 'Empty',
      '⭐ Hide this sheet hides it — its tab goes, the note under the tabs names it, the next sheet is shown',
      `${now.tabs.join()}; ${now.hiddenNote}; ${now.sheet}`,
    );
  });
  await step(18, async () => {
    await menu('sheet-unhide');
    await reads(({ menu: shown }) => shown.includes('Empty'));
    await js(`[...document.querySelectorAll('#fmt-menu button')].find(one => one.textContent === 'Empty')?.click()`);
    now = await reads(({ sheet, hiddenNote }) => sheet === 'Empty' && hiddenNote === '');
    say(
      now.sheet === 'Empty' && now.tabs.includes('Empty') && now.hiddenNote === '',
      'and Bring back a sheet… shows it again, in front',
      `${now.tabs.join()}; ${now.hiddenNote}`,
    );
  });
  await step(19, async () => {
    // G2 and G3 still carry the formats from steps 15 and 16. Reading them again shows that hiding
    // the sheet and bringing it back lost neither values nor formats.
    const texts = [await drawn('G2', '2.500 kg'), await drawn('G3', '3')];
    say(texts.join() === '2.500 kg,3', '⭐ and its cells are drawn again, as they were', texts.join());
    await shot('looks-sheet-back');
  });
}
