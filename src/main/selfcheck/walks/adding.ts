/** A shape, a word box and a picture put on a sheet, dragged, sized, coloured, given words and taken away. */
import { corpusPath, openCopy, savedPart } from '../corpus.ts';
import { handsOn, until } from '../hands.ts';
import type { Spot } from '../probes/index.ts';
import {
  type CharactersReading,
  READ_CHARACTERS,
  READ_THINGS,
  READ_TICKS,
  type ThingsReading,
  type TickReading,
} from '../probes/things.ts';
import type { FamilyKit } from '../types.ts';

/**
 * One workbook serves steps 2 to 20, and each save goes to the same copy. The later steps need the
 * things put on earlier, so the order can't be changed.
 */
export async function addingLive(kit: FamilyKit): Promise<void> {
  const { win, js, say, shot, step } = kit;
  const { seen, menu, press, key, insert, choose, drag, middleOf } = handsOn(kit);
  const reads = seen<ThingsReading>(READ_THINGS);
  // The entry is there to press only while its menu is open, so the button that opens the menu is
  // pressed just before.
  const pick = (action: string): Promise<void> => press(`#fmt-menu [data-action="${action}"]`);

  /** Drags the middle of the first element that a selector finds. */
  async function pull(selector: string, over: number, down: number): Promise<void> {
    const spot = await middleOf(selector);
    // With nothing found there is no drag, and the check that follows is the one to tell of it.
    if (spot === null) return;
    const at = (share: number): Spot => ({ x: spot.x + over * share, y: spot.y + down * share });
    // The way goes through a halfway point: a pull of 64 across moves to 32 and then to 64 from
    // the middle.
    await drag(at(0), [at(0.5), at(1)]);
  }

  const copy = await openCopy(kit, corpusPath('before.xlsx', 'adding'), 'Adding test.xlsx');
  await press('#sheet-tabs [data-index="0"]');
  // Nothing is chosen until the first sheet is the one shown and its grid can say what it has in
  // view.
  await until(() => js<boolean>('__calvora.sheet === 0 && __calvora.grid?.visible !== undefined'));

  // The box as it was first put on; steps 3 and 4 measure its place from here.
  let first: ThingsReading['things'][number] | undefined;
  await step(2, async () => {
    await choose('D3');
    await press('#tab-add');
    await press('#rb-shape');
    await pick('shape-box');
    // The thing, its frame and its name can come at different moments, so all three are waited
    // for. The name field shows D3 until the box is the one chosen.
    const now = await reads(({ things, frame, name }) => things.length === 1 && frame !== null && name !== 'D3');
    [first] = now.things;
    // 96 pixels are an inch on the web's scale. The frame must have its eight handles and the same
    // left edge and width as the box.
    say(
      first?.fill === '#156082' &&
        first.stroke === '#042433' &&
        first.width === 96 &&
        first.height === 96 &&
        first.events === 'auto' &&
        now.frame?.handles === 8 &&
        now.frame.left === first.left &&
        now.frame.width === first.width &&
        now.name === 'Rectangle 1' &&
        now.changes[0] === 'Sheet1: Rectangle 1 put on',
      '⭐ a box goes on at the chosen cell, an inch across, in the theme’s blue, chosen and named',
      JSON.stringify(now),
    );
    await shot('adding-box');
  });
  await step(3, async () => {
    await pull('#grid .g-objects > .g-thing', 64, 0);
    // Both the list of changes and the drawn place are waited for, as one may be there before the
    // other.
    const now = await reads(
      ({ changes, things }) =>
        changes[0] === 'Sheet1: Rectangle 1 moved or sized' && things[0]?.left === (first?.left ?? 0) + 64,
    );
    const [thing] = now.things;
    say(
      thing?.left === (first?.left ?? 0) + 64 && thing.top === first?.top && thing.width === 96,
      'dragged a column to the right, it stands there at its own size',
      JSON.stringify([first, thing]),
    );
  });
  await step(4, async () => {
    // The corner can be pulled only when the frame has its handles; without one, pull would do
    // nothing.
    await reads(({ frame }) => frame?.handles === 8);
    // The corner goes 24 out and 24 down, so 96 + 24 makes 120 each way. The left edge stays at
    // the first place plus the 64 of step 3.
    await pull('#grid .g-thing-se', 24, 24);
    const now = await reads(({ things }) => things[0]?.width === 120);
    const [thing] = now.things;
    say(
      thing?.width === 120 && thing.height === 120 && thing.left === (first?.left ?? 0) + 64,
      'sized from its corner, the opposite one stays',
      JSON.stringify(thing),
    );
  });
  await step(5, async () => {
    await press('#rb-thing-colour');
    await pick('thing-fill-00b050');
    const now = await reads(({ things }) => things[0]?.fill === '#00B050');
    say(
      now.things[0]?.fill === '#00B050' && now.changes[0] === 'Sheet1: Rectangle 1: its colour changed',
      'it takes the colour chosen',
      JSON.stringify(now.things[0]),
    );
  });
  await step(6, async () => {
    await press('#rb-thing-words');
    // The box has no words yet, so the window must open with an empty field and name the box it is
    // about.
    const { window } = await reads(reading => reading.window !== null);
    say(
      window?.head === 'Words' &&
        window.what === 'The words of Rectangle 1.' &&
        window.words === '' &&
        window.keep === 'Keep the change',
      'the Words window is about the shape chosen',
      JSON.stringify(window),
    );
    await insert('Hello');
    await press('#worder-keep');
    const { things } = await reads(reading => reading.things[0]?.words === 'Hello');
    say(
      things[0]?.words === 'Hello' && things[0].colour === 'rgb(255, 255, 255)' && things[0].align === 'center',
      '⭐ its words stand white in its middle, as Excel puts them',
      JSON.stringify(things[0]),
    );
  });
  await step(7, async () => {
    // Another cell is chosen first, so the new box belongs to H3 and not to the rectangle that was
    // chosen until now.
    await choose('H3');
    await press('#rb-wordbox');
    const { window } = await reads(reading => reading.window !== null);
    say(
      window?.head === 'Word box' && window.what === 'A word box at H3.' && window.keep === 'Put the box on',
      'a new word box asks for its words',
      JSON.stringify(window),
    );
    await insert('Line one');
    // Enter makes a new line inside the box here and does not close the window; the words must
    // come back as two lines with one break.
    await key('Enter');
    await insert('Line two');
    await press('#worder-keep');
    const now = await reads(({ things, name }) => things.length === 2 && name !== 'H3');
    // Things are listed in the order they were put on, so the word box is the second. Its 192 by
    // 48 pixels are two inches by half an inch.
    const box = now.things[1];
    say(
      box?.fill === '#FFFFFF' &&
        box.stroke === '#BCBCBC' &&
        box.words === 'Line one\nLine two' &&
        box.colour === 'rgb(0, 0, 0)' &&
        box.align === 'left' &&
        box.width === 192 &&
        box.height === 48 &&
        now.name === 'TextBox 2',
      '⭐ the word box is white with a thin grey line, its words dark from the top left',
      JSON.stringify(now),
    );
  });
  await step(8, async () => {
    await choose('B9');
    // The picker is listened for before the button is pressed, and only awaited after it; the
    // other way round it could come before anyone waits for it.
    const asked = win.driver.dialog();
    await press('#rb-picture');
    const shown = await asked;
    // A message box can't take the path of a file, so the walk stops here with its words instead
    // of going on without a picture.
    if ('box' in shown) throw new Error(`adding: a box came, not a picker: ${shown.box.message}`);
    await shown.answer(corpusPath('picture96.png', 'adding'));
    const now = await reads(({ things, name }) => things.some(({ picture }) => picture) && name !== 'B9');
    // Found by being a picture and not by its place in the list, so the check holds however the
    // things are ordered.
    const image = now.things.find(({ picture }) => picture);
    say(
      image?.width === 40 &&
        image.height === 30 &&
        now.name === 'Picture 4' &&
        now.changes[0] === 'Sheet1: Picture 4 put on',
      '⭐ a picture goes on at its own size',
      JSON.stringify(now),
    );
    await shot('adding-things');
  });
  await step(9, async () => {
    // The third tool takes a thing away. Once it is on, the tools are those of the picture now
    // chosen.
    const { tools } = await reads(reading => reading.tools[2]?.off === false);
    // The press on a ribbon button may have left the focus there; the arrow key, and Delete in the
    // next step, must reach the grid.
    await js(`document.getElementById('grid').focus()`);
    await key('ArrowRight');
    const now = await reads(({ note }) => note.includes('arrow keys'));
    // The tools come as words, colour and take away. One that is off must also look it, so its
    // opacity is compared with that of one that is on.
    const [words, colour, remove] = tools;
    say(
      words?.off === true && colour?.off === true && remove?.off === false && words.opacity < remove.opacity,
      'a picture offers to be taken away, and has no words or colour',
      JSON.stringify(tools),
    );
    say(
      now.note.includes('arrow keys is not built yet') && now.name === 'Picture 4',
      'an arrow key says what to do instead, and leaves it chosen',
      now.note,
    );
  });
  await step(10, async () => {
    // This needs the picture still chosen, which the end of step 9 made sure of.
    await key('Delete');
    const now = await reads(({ things, name }) => !things.some(({ picture }) => picture) && name !== 'Picture 4');
    say(
      !now.things.some(({ picture }) => picture) &&
        now.changes[0] === 'Sheet1: Picture 4 taken away' &&
        now.name !== 'Picture 4',
      'Delete takes it away',
      JSON.stringify(now),
    );
  });
  await step(11, async () => {
    // The picture has to be back for more than this check: step 12 looks for it in the saved file.
    await menu('undo');
    const { things } = await reads(reading => reading.things.some(({ picture }) => picture));
    say(
      things.some(({ picture }) => picture),
      'Undo brings it back',
      JSON.stringify(things),
    );
  });
  await step(12, async () => {
    await menu('save');
    // The save is only asked for by the menu, so the drawing is read again until it is in the
    // file.
    const drawing = await until(async () => savedPart(copy, 'xl/drawings/drawing1.xml'));
    // Each line of the box is a paragraph of its own. The language tag may be any, such as en-GB,
    // and the size counts hundredths of a point, so 1100 is 11 points.
    const lines =
      /name="TextBox 2".*<a:t>Line one<\/a:t><\/a:r><\/a:p><a:p><a:r><a:rPr lang="[a-z]{2,3}-[A-Z]{2}" sz="1100"\/><a:t>Line two/s;
    // The two rId1 are not the same link: one is looked up among the drawing's own relations and
    // leads to the picture, the other among the sheet's and leads to the drawing.
    say(
      /name="Rectangle 1".*<a:srgbClr val="00B050"\/>.*<a:t>Hello<\/a:t>/s.test(drawing) &&
        lines.test(drawing) &&
        /<xdr:twoCellAnchor editAs="oneCell">.*name="Picture 4".*r:embed="rId1"/s.test(drawing) &&
        savedPart(copy, 'xl/media/image1.png') !== '' &&
        savedPart(copy, 'xl/worksheets/sheet1.xml').includes('<drawing r:id="rId1"/>'),
      '⭐ the saved workbook has all three in a drawing of the sheet’s own',
      drawing.slice(0, 200),
    );
  });
  await charactersPutIn(kit, copy);
  await tickBoxesPutOn(kit, copy);
  await press('#tab-cells');
}

/**
 * Goes on in the same copy, after its first save. In what it reads, `typed` is null while no cell
 * is open for typing, and that is how it tells typing from a cell merely chosen.
 */
async function charactersPutIn(kit: FamilyKit, copy: string): Promise<void> {
  const { js, say, shot, step } = kit;
  const { seen, menu, press, key, insert, choose } = handsOn(kit);
  const reads = seen<CharactersReading>(READ_CHARACTERS);
  const put = (called: string): Promise<void> => press(`#chars-list [aria-label="${called}"]`);
  // Waits for the whole text, so the next key is not sent before the last one has been taken in.
  const typed = (words: string): Promise<CharactersReading> => reads(now => now.typed === words);

  /** Enter, and what the cell then holds. */
  async function entered(ref: string): Promise<string> {
    // The cell must be closed before another is chosen. It is then chosen again, so that the bar
    // shows what it really holds and not what was being typed.
    await key('Enter');
    await reads(now => now.typed === null);
    await choose(ref);
    return (await reads(({ bar }) => bar !== '')).bar;
  }

  await step(13, async () => {
    await choose('A1');
    await press('#rb-chars');
    const now = await reads(({ shown }) => shown);
    // A1 is chosen but not open for typing, so the window offers to add to the end of its words.
    say(
      now.what === 'Into A1, after what it holds.' && now.characters === 66,
      'the Character window offers 66 characters, after what a cell holds',
      JSON.stringify(now),
    );
    await shot('adding-characters');
  });
  await step(14, async () => {
    await put('Copyright');
    // The cell holds nine letters; with the sign there are ten characters, and a caret at 10
    // stands right after it.
    const now = await typed('Tovarnell©');
    const bar = await entered('A1');
    say(
      now.typed === 'Tovarnell©' && now.caret === 10 && bar === 'Tovarnell©',
      '⭐ a character opens the cell for typing, after its words',
      `${JSON.stringify(now)} ${bar}`,
    );
  });
  await step(15, async () => {
    await choose('A2');
    // The first letter opens the cell for typing and the rest is put in after it, making “price ”.
    // The cell is left open, as the window must find typing under way.
    await key('p');
    await insert('rice ');
    await typed('price ');
    await menu('chars-open');
    const { what } = await reads(({ shown }) => shown);
    await put('Pound');
    await typed('price £');
    // Nothing is pressed in between, so this shows that the typing has the focus again. “price £”
    // is seven characters, and the 5 brings the caret to 8.
    await insert('5');
    const now = await typed('price £5');
    const bar = await entered('A2');
    say(
      what === 'Into A2, where you are typing.' && now.typed === 'price £5' && now.caret === 8 && bar === 'price £5',
      '⭐ a character goes in at the caret, and the typing goes on',
      `${what} ${JSON.stringify(now)} ${bar}`,
    );
  });
  await step(16, async () => {
    // The code is set straight into the field, with no keys pressed; `void` keeps the script from
    // giving anything back.
    const give = (code: string) => js(`void (document.getElementById('chars-code').value = ${JSON.stringify(code)})`);
    await choose('A3');
    await press('#rb-chars');
    await reads(({ shown }) => shown);
    // The last code there is in Unicode is 10FFFF, and this is one past it. The window must stay
    // open with its reason, so the next code can go into the same field; 2713 is the tick ✓.
    await give('110000');
    await press('#chars-put');
    const refused = await reads(({ said }) => said !== '');
    await give('2713');
    await press('#chars-put');
    await typed('✓');
    const bar = await entered('A3');
    say(
      refused.shown && refused.said.includes('not a character this app puts in') && bar === '✓',
      'a character goes in by its code, and a code that is none is refused',
      `${JSON.stringify(refused)} ${bar}`,
    );
  });
  await step(17, async () => {
    await menu('save');
    // A cell's words may stand in the sheet or in the shared strings, so both are searched. The
    // sheet was already in the file since step 12, so only the new words tell that this save is
    // done.
    const words = await until(
      async () => savedPart(copy, 'xl/worksheets/sheet1.xml') + savedPart(copy, 'xl/sharedStrings.xml'),
      text => text.includes('price £5'),
    );
    say(
      ['Tovarnell©', 'price £5', '✓'].every(text => words.includes(`<t>${text}</t>`)),
      'the characters are saved as the cells’ own words',
      words.slice(-300),
    );
  });
}

/**
 * Works on B6 and B7 of the same copy, and leaves both without a tick, which is what the last step
 * expects to find saved.
 */
async function tickBoxesPutOn(kit: FamilyKit, copy: string): Promise<void> {
  const { say, shot, step } = kit;
  const { seen, menu, press, pressAt, key, choose } = handsOn(kit);
  const reads = seen<TickReading>(READ_TICKS);

  await step(18, async () => {
    await choose('B6', 'B7');
    await press('#rb-ticks');
    // Both boxes must be there before the list of changes is read; one entry has to stand for the
    // two cells together.
    const now = await reads(({ boxes }) => Boolean(boxes['B6'] && boxes['B7']));
    const box = now.boxes['B6'];
    say(
      box !== undefined &&
        !box.ticked &&
        box.width >= 10 &&
        box.width <= 16 &&
        box.off <= 1 &&
        box.words === '' &&
        now.changes[0] === 'Sheet1: Tick boxes put on',
      '⭐ tick boxes go on in one change, in the middle of their cells, with no words',
      JSON.stringify(now),
    );
  });
  await step(19, async () => {
    // Takes the reading as it stands, as step 18 has already seen the boxes; it is wanted for the
    // place of B6 on the screen.
    const { boxes } = await reads(() => true);
    await pressAt(boxes['B6'] ?? null);
    const pressed = await reads(now => now.boxes['B6']?.ticked === true);
    await shot('adding-ticks');
    // Space is sent only after the tick has been seen. Sent sooner, the two could cancel out with
    // no tick ever shown.
    await key(' ');
    // The drawn box and the bar are both waited for: the box is only how the cell's FALSE looks.
    const now = await reads(({ boxes: { B6 }, bar }) => B6?.ticked === false && bar === 'FALSE');
    say(
      pressed.boxes['B6']?.ticked === true && now.boxes['B6']?.ticked === false && now.bar === 'FALSE',
      '⭐ a press ticks a box, and Space takes the tick away',
      `${JSON.stringify(pressed)} ${JSON.stringify(now)}`,
    );
  });
  await step(20, async () => {
    await menu('save');
    const part = 'xl/featurePropertyBag/featurePropertyBag.xml';
    // The sheet has been in the file since step 12, so the wait is for the part that comes with
    // the tick boxes, and the sheet is read after it.
    const bag = await until(async () => savedPart(copy, part));
    const sheet = savedPart(copy, 'xl/worksheets/sheet1.xml');
    // A box without a tick is saved as a true-or-false cell with 0 for FALSE. The number of its
    // style is left open.
    say(
      bag !== '' &&
        /<c r="B6" s="\d+" t="b"><v>0<\/v><\/c>/.test(sheet) &&
        /<c r="B7" s="\d+" t="b"><v>0<\/v><\/c>/.test(sheet) &&
        savedPart(copy, 'xl/styles.xml').includes('xfComplement i="0"'),
      'the tick boxes are saved in the cells’ format',
      sheet.slice(-260),
    );
  });
}
