/** The format bar and the keys: bold, colours, a number format and widths, each drawn, listed, saved and taken back. */
import { readFileSync } from 'node:fs';
import { corpusPath, openCopy, sheetText } from '../corpus.ts';
import { handsOn, until } from '../hands.ts';
import { type FormatReading, READ_FORMAT } from '../probes/cells.ts';
import { type LookReading, readLook, type Spot } from '../probes/index.ts';
import type { FamilyKit } from '../types.ts';

/** A column of so many characters, drawn on a screen scaled to 150%: digits 11 pixels wide and 7 pixels of margin. */
const drawnWidth = (characters: number): number => (characters * 11 + 7) / 1.5;

/**
 * The steps share one workbook copy and one reading, `now`, so their order matters: a step often
 * judges what an earlier one read. The change list is the running tally. It is empty after step 7,
 * then holds 1 and 2 entries after the colours, 3 after the number format, 4 and 5 after the two
 * widths, and none after undoing everything. New entries come first, which is why `changes[0]` is
 * tested each time.
 */
export async function formatting(kit: FamilyKit): Promise<void> {
  const { js, say, shot, step } = kit;
  const { seen, key, insert, menu, press, choose, drag, showChanges, fillBox } = handsOn(kit);
  const reads = seen<FormatReading>(READ_FORMAT);
  const look = (ref: string): Promise<LookReading> => js(readLook(ref));
  // For looks that follow a change: it asks again until the cell's drawn look passes. Plain `look`
  // asks once, and suits cells that should not have changed or that share a change already seen
  // drawn.
  const lookUntil = (ref: string, passes: (look: LookReading) => boolean): Promise<LookReading> =>
    until(() => look(ref), passes);
  // The expected widths are worked out for 150% only. At another scale `isWide` answers true for
  // every width, null included, and the wording of the change list carries the check.
  const at150 = await js<boolean>('devicePixelRatio === 1.5');
  // Worked through: 20 characters are (20 × 11 + 7) / 1.5 = 151.33 CSS pixels and 13 are exactly
  // 100. The 0.6 leaves room for a width that falls between whole pixels.
  const isWide = (width: number | null, characters: number): boolean =>
    !at150 || (width !== null && Math.abs(width - drawnWidth(characters)) <= 0.6);

  const original = corpusPath('editing.xlsx');
  const copy = await openCopy(kit, original, 'Format test.xlsx');
  // The weight B2 has before anything is changed, taken once the cell reports one. Steps 4 and 6
  // compare with it instead of a fixed number, and step 4 holds B4 to it as well.
  const plain = await lookUntil('B2', ({ weight }) => weight !== null);
  let now = await js<FormatReading>(READ_FORMAT);

  await step(1, async () => {
    await choose('B2');
    await key('ArrowRight', { shift: true });
    await key('ArrowDown', { shift: true });
    // Steps 2 and 3 judge this same reading and take no new one, so it has to come after the block
    // is chosen and the bar is up to date.
    now = await reads(({ range, ref, tints }) => range === 'B2:C3' && ref === 'B2:C3' && tints > 0);
    say(
      now.barShown && now.range === 'B2:C3' && now.ref === 'B2:C3' && now.tints > 0,
      '⭐ Shift and the arrows choose a block — the bar names it, and it is tinted round the cell typing goes into',
      `${now.range}, ${now.ref}, ${now.tints} tints`,
    );
  });
  await step(2, async () => {
    say((now.boldContrast ?? 0) >= 4.5, 'the B button can be read (WCAG 4.5)', now.boldContrast);
  });
  await step(3, async () => {
    const { heights, stripAbove, stripHeight, cellbarHeight } = now;
    say(
      heights.length >= 7 &&
        heights.every(height => height === heights[0]) &&
        stripAbove >= 0 &&
        stripHeight === cellbarHeight,
      '⛔ every control in the strip is one height, and the strip sits above the cell bar, as tall as it',
      { heights, stripAbove, stripHeight, cellbarHeight },
    );
  });
  await step(4, async () => {
    await shot('format-block');
    await press('#fmt-bold');
    now = await reads(({ changes, boldPressed }) => changes.length === 1 && boldPressed === 'true');
    // The list is worked out from left to right, so C3 and B4 are looked at only after B2 has been
    // drawn bold. Reading them sooner could catch the sheet before it is redrawn.
    const [b2, c3, b4] = [await lookUntil('B2', ({ weight }) => weight === '700'), await look('C3'), await look('B4')];
    say(
      b2.weight === '700' && c3.weight === '700' && b4.weight === plain.weight && now.boldPressed === 'true',
      '⭐ Bold makes the block bold — B2 and C3 drawn at 700, B4 below it untouched, and B shows pressed',
      `${b2.weight}, ${c3.weight}, ${b4.weight}; ${now.boldPressed}`,
    );
  });
  await step(5, async () => {
    say(now.changes[0] === 'Inputs!B2:C3: Bold' && now.dirty === true, 'the change list says it in words', now.changes);
  });
  await step(6, async () => {
    await menu('fmt-bold');
    // The wait is on `dirty` and not on the number of changes, because taking bold off leaves an
    // entry in the list: it now reads "As it was opened".
    now = await reads(({ dirty, boldPressed }) => dirty === false && boldPressed === 'false');
    const { weight } = await lookUntil('B2', b2 => b2.weight === plain.weight);
    say(
      now.changes[0] === 'Inputs!B2:C3: As it was opened' && weight === plain.weight && now.boldPressed === 'false',
      '⭐ Ctrl+B again takes it off — and the change list says that the cells are as they were',
      `${now.changes[0]}; ${weight}; ${now.boldPressed}`,
    );
  });
  await step(7, async () => {
    // Judged on the reading from step 6, before the undo below: one entry is still listed, yet
    // nothing is unsaved.
    say(
      now.dirty === false && !now.saveOn && !now.state.includes('0 changes'),
      '⛔ and the workbook says nothing is unsaved — not "0 changes not saved" (seen in the first shot)',
      now.state,
    );
    await menu('undo');
    now = await reads(({ boldPressed }) => boldPressed === 'true');
    say(now.boldPressed === 'true', '⭐ Ctrl+Z gives back what was there: they are bold again', now.boldPressed);
    // The first undo took back the un-bolding, this one takes back the bolding. The list must be
    // empty here, as the steps that follow wait for exact counts starting from 1.
    await menu('undo');
    await reads(({ changes }) => changes.length === 0);
  });
  await step(8, async () => {
    await press('#fmt-colours');
    now = await reads(({ menuShown }) => menuShown);
    say(now.menuShown && now.swatches >= 10, 'Text colour opens a row of swatches', now.swatches);
  });
  await step(9, async () => {
    await shot('format-colours');
    await press('#fmt-menu [data-hex="FF0000"]');
    // Waiting for the menu to close matters as much as the count: otherwise the wait for the fills
    // menu below could be met by the text colours still showing.
    await reads(({ changes, menuShown }) => changes.length === 1 && !menuShown);
    const { colour } = await lookUntil('C2', c2 => c2.colour === 'rgb(255, 0, 0)');
    await press('#fmt-fills');
    await reads(({ menuShown }) => menuShown);
    await press('#fmt-menu [data-hex="C6EFCE"]');
    await reads(({ changes }) => changes.length === 2);
    const { fill } = await lookUntil('C3', c3 => c3.fill === 'rgb(198, 239, 206)');
    // D3 lies just right of the block B2:C3, so a fill that spread one column too far would show
    // here.
    const beside = (await look('D3')).fill;
    say(
      colour === 'rgb(255, 0, 0)' && fill === 'rgb(198, 239, 206)' && beside !== fill,
      '⭐ the swatches colour the text red and fill the block pale green — and the cell beside it is not',
      `${colour}; ${fill}; ${beside}`,
    );
  });
  await step(10, async () => {
    await fillBox('fmt-number', '4');
    // The third entry, after text colour and fill. The drawn text is waited for separately below,
    // as the list can be ahead of the sheet.
    now = await reads(({ changes, number }) => changes.length === 3 && number === '4');
    const { text } = await lookUntil('B2', b2 => b2.text === '3.00');
    say(
      text === '3.00' && now.changes[0] === 'Inputs!B2:C3: Shown as number with thousands' && now.number === '4',
      '⭐ a number format from the list: B2 shows 3.00, and the list shows the format the cell now has',
      `${text}; ${now.changes[0]}; ${now.number}`,
    );
  });
  let first: number | null = null;
  await step(11, async () => {
    await shot('format-applied');
    await choose('B2');
    // Column B's width before it is changed, kept outside the step because step 14 must find the
    // very same number after undoing.
    first = (await js<FormatReading>(READ_FORMAT)).colB;
    await press('#fmt-width');
    // `insert` names no target, so the width box has to be there before the digits are sent.
    await reads(({ menuShown, widthInput }) => menuShown && widthInput !== null);
    await insert('20');
    await key('Enter');
    now = await reads(({ changes, colB }) => changes.length === 4 && colB !== first);
    say(
      now.changes[0] === 'Inputs!B:B: 20 characters wide' && isWide(now.colB, 20),
      '⭐ Column width: B is 20 characters wide — drawn exactly as wide as Excel draws 20 characters here',
      `${now.changes[0]}; ${now.colB} px`,
    );
  });
  await step(12, async () => {
    await shot('format-width');
    await choose('I8');
    // Measures the last heading that reads C, and the script after the drag picks its heading the
    // same way, so the two widths can be compared. With no such heading the result is null and the
    // drag is left out.
    const edge = await js<{ right: number; y: number; width: number } | null>(`(() => {
      const heads = [...document.querySelectorAll('#grid .g-colhead .g-head')].filter(head => head.textContent === 'C');
      const box = heads.at(-1)?.getBoundingClientRect();
      return box ? { right: box.right, y: box.top + box.height / 2, width: box.width } : null;
    })()`);
    let guide: string | null = null;
    if (edge !== null) {
      // Positions are counted from one pixel inside the heading's right edge. The last move, 37
      // CSS pixels, is 55.5 screen pixels at 150%, about five digits of 11.
      const at = (moved: number): Spot => ({ x: edge.right - 1 + moved, y: edge.y });
      await drag(at(0), [9, 19, 28, 37].map(at), async () => {
        // Read while the drag is still under way, since the label belongs to the guide shown
        // during it. A hidden or absent guide gives null.
        guide = await js(
          `document.querySelector('#grid .g-resize-guide:not([hidden]) .g-resize-label')?.textContent ?? null`,
        );
        await shot('format-drag');
      });
    }
    now = await reads(({ changes }) => changes.length === 5);
    // The change is listed before the sheet is laid out anew.
    const width = await js<number>(`new Promise(resolve => {
      const until = Date.now() + 5000;
      const look = () => {
        const heads = [...document.querySelectorAll('#grid .g-colhead .g-head')].filter(head => head.textContent === 'C');
        const { width } = heads.at(-1).getBoundingClientRect();
        if (width !== ${edge?.width ?? 0} || Date.now() > until) resolve(width);
        else setTimeout(look, 20);
      };
      look();
    })`);
    // `width` comes from a script that looks every 20 ms until C differs from its width before the
    // drag. After five seconds it gives the last width anyway, so a column that never moved ends
    // in this check and not in an endless wait.
    say(
      guide === '13 characters' && now.changes[0] === 'Inputs!C:C: 13 characters wide' && isWide(width, 13),
      "⭐ dragging a column's edge says how wide it is going, in whole characters — and C is 13 when let go, as wide as Excel draws 13",
      `${guide}; ${now.changes[0]}; ${width} px`,
    );
  });
  await step(13, async () => {
    const opened = await showChanges();
    await shot('format-changes');
    if (opened) await press('#show-changes');
    await menu('save');
    now = await reads(({ note, dirty }) => note.startsWith('Saved') && dirty === false);
    const sheet = sheetText(copy);
    // Stored widths include the margin, cut down to 256ths: (20 × 11 + 7) / 11 = 20.636…, times
    // 256 is 5282.9, and 5282 / 256 = 20.6328125. Columns count from 1, so `at + 2` makes B 2 and
    // C 3. The two elements are looked for side by side, B first.
    const [b, c] = [20.6328125, 13.6328125].map(
      (width, at) => `<col min="${at + 2}" max="${at + 2}" width="${width}" customWidth="1"/>`,
    );
    say(
      now.note.startsWith('Saved Format test.xlsx in ') && sheet.includes(`${b}${c}`),
      '⭐ Save writes them — B stored as 20.6328125 and C as 13.6328125, the numbers Excel writes for 20 and 13 characters at this scale',
      `${now.note}; ${/<cols>.*<\/cols>/.exec(sheet)?.[0]}`,
    );
  });
  await step(14, async () => {
    await showChanges();
    await press('#undo-all');
    await press('#show-changes');
    // The note must stop saying "Saved" before the next save, or the wait after it would be met by
    // the note left from step 13. The `now` in this test is its own reading and leaves the shared
    // one alone.
    const { colB } = await reads(
      now => now.changes.length === 0 && now.colB === first && !now.note.startsWith('Saved'),
    );
    await menu('save');
    await reads(({ note, dirty }) => note.startsWith('Saved') && dirty === false);
    // The comparison covers the whole file, so a leftover style, column width or rewritten part
    // would fail it even if the sheet looked right.
    say(
      readFileSync(copy).equals(readFileSync(original)) && colB === first,
      '⭐⭐ undo everything and save: column B back to its width, and the file BYTE FOR BYTE the one opened',
      `${first} → ${colB} px`,
    );
  });
}
