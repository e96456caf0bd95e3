/** A note put on a cell, changed, shown all the time, saved and taken away, through its window. */
import { corpusPath, openCopy, savedPart } from '../corpus.ts';
import { handsOn, until } from '../hands.ts';
import { isInCorner, type NoteReading, READ_NOTE } from '../probes/notes.ts';
import type { FamilyKit } from '../types.ts';

/**
 * Typed in step 6 and looked for word for word in the saved XML, so it must hold no character that
 * XML would escape, such as an ampersand.
 */
const CHECKED = 'Checked: agrees with the bank';

/**
 * Follows one note on B2 through its life in a copied workbook: put on, opened again, changed,
 * saved, removed. Each step starts from the note the one before left, and each change waits for
 * the window to close before the cell's corner and the words beside the bar are judged.
 */
export async function notesLive(kit: FamilyKit): Promise<void> {
  const { js, say, shot, step } = kit;
  const { seen, menu, press, key, insert, choose } = handsOn(kit);
  const reads = seen<NoteReading>(READ_NOTE);

  const copy = await openCopy(kit, corpusPath('notes.xlsx'), 'Notes test.xlsx');

  await step(3, async () => {
    await choose('B2');
    await press('#tab-edit');
    await press('#rb-note');
    const { window } = await reads(reading => reading.window !== null);
    // On a cell with no note, the button says "Put the note on" and removal is not offered. The
    // author is optional in the pattern, as there may be no name to show.
    say(
      window?.head === 'Note' &&
        /^A note on B2(?:, by .+)?\.$/.test(window.cell) &&
        window.words === '' &&
        !window.shown &&
        window.keep === 'Put the note on' &&
        !window.removes,
      'the Note window of a cell without one is empty',
      JSON.stringify(window),
    );
  });
  await step(4, async () => {
    // The text goes to whatever has the focus, so the window must have put it in the words. A
    // plain Enter there breaks the line; Ctrl+Enter keeps the note and closes the window.
    await insert('Check this figure');
    await key('Enter');
    await insert('with the bank');
    await shot('notes-window');
    await key('Enter', { ctrl: true });
    // All three are waited for together, since the window can close before the corner and the
    // words are drawn.
    const now = await reads(({ window, corner, extra }) => window === null && corner !== null && extra !== '');
    say(
      now.corner?.colour.startsWith('rgb(') === true &&
        isInCorner(now.corner) &&
        now.changes[0] === 'Sheet1: Note put on' &&
        now.extra.includes('Check this figure'),
      '⭐ a note put on marks the corner of its cell, and its words stand beside the bar',
      JSON.stringify(now),
    );
    await shot('notes-on');
  });
  await step(5, async () => {
    await menu('note-open');
    const { window } = await reads(reading => reading.window !== null);
    // The line break typed in step 4 must come back as one "\n". The button now says "Keep the
    // change", and removal is offered.
    say(
      window?.cell.startsWith('The note on B2') === true &&
        window.words === 'Check this figure\nwith the bank' &&
        window.keep === 'Keep the change' &&
        window.removes,
      'Shift+F2 opens it again, its lines as they were typed',
      JSON.stringify(window),
    );
  });
  await step(6, async () => {
    // Selects the old words first, so that the insert replaces both lines and does not add to
    // them.
    await key('a', { ctrl: true });
    await insert(CHECKED);
    // Ticked before keeping, so that new words and visibility go into the workbook as a single
    // change.
    await press('#noter-shown');
    await press('#noter-keep');
    const now = await reads(({ window, extra }) => window === null && extra.includes('Checked: agrees'));
    say(
      now.changes[0] === 'Sheet1: Note changed' && now.extra.includes(CHECKED),
      'changed and shown all the time at once, it is one change',
      JSON.stringify(now),
    );
  });
  await step(7, async () => {
    await menu('save');
    // Waits until the save has written the comments part; the drawing is then read once from the
    // same file.
    const notes = await until(async () => savedPart(copy, 'xl/comments1.xml'));
    const drawing = savedPart(copy, 'xl/drawings/vmlDrawing1.vml');
    const look = '<rPr><b/><sz val="9"/><color indexed="81"/><rFont val="Tahoma"/><charset val="1"/></rPr>';
    // The words are in the comments part, while the box and whether it shows are in the VML
    // drawing. Rows and columns count from 0 there, so 1 and 1 mean B2. The match is exact, down
    // to the line ends and spaces between the elements.
    say(
      notes.includes(
        `<comment ref="B2" authorId="0" shapeId="0"><text><r>${look}<t>${CHECKED}</t></r></text></comment>`,
      ) &&
        drawing.includes('visibility:visible') &&
        drawing.includes('<x:Row>1</x:Row>\r\n   <x:Column>1</x:Column>\r\n   <x:Visible/>'),
      '⭐ the saved workbook holds the note in Excel’s look, its box shown',
      notes.slice(-260),
    );
  });
  await step(8, async () => {
    await choose('B2');
    await press('#rb-note');
    await reads(({ window }) => window !== null);
    await press('#noter-remove');
    // Waits for the corner and the words as well as the window, so an old mark left on the screen
    // is not missed.
    const now = await reads(({ window, corner, extra }) => window === null && corner === null && extra === '');
    say(
      now.corner === null && now.changes[0] === 'Sheet1: Note taken away' && !now.extra.includes('Checked'),
      'taken away, its corner and its words go at once',
      JSON.stringify(now),
    );
    await js(`document.getElementById('tab-cells').click()`);
  });
}
