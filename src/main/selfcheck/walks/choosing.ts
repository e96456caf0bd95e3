/**
 * Choosing cells: every jump of the keyboard held to Excel's, the headings, the totals of a block, and what is done to a
 * whole block at once.
 */
import { corpusJson, corpusPath, openCopy } from '../corpus.ts';
import { type Held, handsOn, until } from '../hands.ts';
import { columnOf, rowOf } from '../places.ts';
import { type ChooseReading, headAt, READ_CHOOSE } from '../probes/cells.ts';
import { type LookReading, readLook } from '../probes/index.ts';
import type { FamilyKit } from '../types.ts';

/**
 * The four names serve twice: as the fields that Moves must have for each starting cell, and to
 * find the key to press.
 */
const WAYS = { up: 'ArrowUp', down: 'ArrowDown', left: 'ArrowLeft', right: 'ArrowRight' } as const;

/**
 * The shape of moves.json: for each starting cell, where each of the four jumps ends and which
 * block surrounds it, then the last cell of the sheet.
 */
type Moves = {
  readonly from: { readonly [ref: string]: Record<keyof typeof WAYS | 'region', string> };
  readonly last: string;
};

/**
 * The answers may be written as $B$2, while the grid gives B2; the $ signs go before the two are
 * compared.
 */
const plain = (ref: string): string => ref.replaceAll('$', '');

/**
 * Two workbooks are used, one up to step 13 and another from step 14. Some steps go on from the
 * choice or the reading the one before left, such as 8 and 9 from the column chosen in 7, so their
 * order matters.
 */
export async function choosingLive(kit: FamilyKit): Promise<void> {
  const { win, js, say, shot, step } = kit;
  const { seen, key, menu, pressAt, press } = handsOn(kit);
  const reads = seen<ChooseReading>(READ_CHOOSE);
  // Asks the page where the heading stands at the moment of the click, as opening a workbook or
  // moving about the sheet may have shifted it.
  const click = async (kind: 'row' | 'col', words: string, held: Held = {}): Promise<void> =>
    pressAt(await js(headAt(kind, words)), held);
  /** Hundreds of presses are made: only what they change is looked at. */
  const landed = (wanted: string, patience = 1500): Promise<string> =>
    until(
      () => js<string>('__calvora.grid.selected().ref'),
      ref => ref === wanted,
      patience,
      10,
    );
  // Chooses the cell by script, then gives the grid the focus so that the keys reach it. It waits
  // for the choice to be reported; otherwise the next key could start from the cell before.
  async function go(ref: string): Promise<void> {
    await js(`(() => {
      __calvora.grid.select(${rowOf(ref)}, ${columnOf(ref)});
      document.getElementById('grid').focus();
    })()`);
    await landed(ref);
  }

  const { from, last } = corpusJson<Moves>('moves.json');
  const starts = Object.entries(from);
  await openCopy(kit, corpusPath('moves.xlsx', 'moves'), 'Moves test.xlsx');
  let now = await js<ChooseReading>(READ_CHOOSE);

  await step(1, async () => {
    const wrong: string[] = [];
    // Each jump begins from its own starting cell again, so a wrong landing does not spoil the
    // next one. Misses are gathered and told together, the first four of them in full.
    for (const [start, answers] of starts) {
      for (const way of ['up', 'down', 'left', 'right'] as const) {
        const wanted = plain(answers[way]);
        await go(start);
        await win.driver.press({ key: WAYS[way], ctrl: true });
        const ref = await landed(wanted);
        if (ref !== wanted) wrong.push(`${start} Ctrl+${way}: ${ref}, Excel ${wanted}`);
      }
    }
    // Four jumps from each cell, so at least 35 starting cells are needed to reach 140. The floor
    // keeps an empty or shortened list of answers from passing with nothing wrong.
    const presses = starts.length * 4;
    say(
      presses >= 140 && wrong.length === 0,
      `⭐⭐ every Ctrl+arrow lands where Excel's does — ${presses} key presses from ${starts.length} cells, each held to Excel's own answer`,
      wrong.slice(0, 4),
    );
  });
  await step(2, async () => {
    const wrong: string[] = [];
    for (const [start, { region }] of starts) {
      const wanted = plain(region);
      // A block of one cell has no colon in its reference, such as B2 beside B2:D5, and is passed
      // over here.
      if (!wanted.includes(':')) continue;
      await go(start);
      await key('a', { ctrl: true });
      const first = await reads(({ name }) => name === wanted, 1500);
      // Pressed again with nothing moved between, as it is the second press on the same block that
      // widens the choice to the sheet's 1,048,576 rows.
      await key('a', { ctrl: true });
      const second = await reads(({ whole }) => whole === 'all', 1500);
      // The name tells what is chosen and ref which cell is active. Ctrl+A must widen the first
      // and leave the second at the starting cell.
      if (first.name !== wanted || first.ref !== start || second.name !== '1:1048576') {
        wrong.push(`${start}: ${first.name}, then ${second.name}; Excel ${wanted}`);
      }
    }
    say(
      wrong.length === 0,
      "⭐ Ctrl+A chooses the block Excel's CurrentRegion is — the cell staying active — and again, every cell",
      wrong.slice(0, 3),
    );
  });
  await step(3, async () => {
    await go('B2');
    await key('End', { ctrl: true });
    const { ref } = await reads(reading => reading.ref === plain(last));
    say(ref === plain(last), "⭐ Ctrl+End lands on Excel's last cell — a cell at the very last row and column", ref);
  });
  await step(4, async () => {
    // Begins from the last cell, where Ctrl+End left the choice, so the jump crosses the whole
    // sheet.
    await key('Home', { ctrl: true });
    const { ref } = await reads(reading => reading.ref === 'A1');
    say(ref === 'A1', 'Ctrl+Home goes back to A1', ref);
  });
  await step(5, async () => {
    await go('B2');
    // Two steps right and three down from B2 reach D5, a block of twelve cells. Eleven of them
    // count, and 423 / 11 = 38.45454545 to eight places.
    for (const way of ['Right', 'Right', 'Down', 'Down', 'Down']) await key(`Arrow${way}`, { shift: true });
    const { totals } = await reads(({ name, totals }) => name === 'B2:D5' && totals !== '');
    say(
      totals === 'Average: 38.45454545Count: 11Sum: 423',
      '⭐ the totals strip: the average, count and sum of what is chosen',
      totals,
    );
  });
  await step(6, async () => {
    // The strip was filled by the block before, so its being empty now shows that it was cleared
    // and not just never drawn.
    await go('A1');
    const { totals } = await reads(reading => reading.totals === '');
    say(totals === '', 'and nothing for one cell', totals);
  });
  await step(7, async () => {
    await shot('choose-totals');
    await click('col', 'C');
    // Waits for the bar as well as the grid, so that the check does not meet a name from the
    // choice before. The reading is kept in now for step 8.
    now = await reads(({ whole, wholeHeads, bar }) => whole === 'cols' && wholeHeads > 0 && bar === 'C:C');
    say(
      now.name === 'C:C' && now.bar === 'C:C' && now.wholeHeads === 1,
      "⭐ a column's heading chooses the whole column — the bar names it C:C, as Excel's Name Box does",
      `${now.name}; ${now.bar}; ${now.wholeHeads}`,
    );
  });
  await step(8, async () => {
    // Uses the reading step 7 left in now and takes no new one. A contrast that could not be
    // measured counts as 0 and fails.
    say((now.wholeContrast ?? 0) >= 4.5, 'its heading can be read (WCAG 4.5)', now.wholeContrast);
  });
  await step(9, async () => {
    // Reaches from column C, chosen in step 7, to E: C, D and E make the three headings.
    await click('col', 'E', { shift: true });
    const { name, wholeHeads } = await reads(reading => reading.name === 'C:E' && reading.wholeHeads === 3);
    say(
      name === 'C:E' && wholeHeads === 3,
      'Shift+click another heading takes in every column between',
      `${name}; ${wholeHeads}`,
    );
  });
  await step(10, async () => {
    await click('row', '5');
    const { name } = await reads(({ whole }) => whole === 'rows');
    say(name === '5:5', "a row's heading chooses the whole row", name);
  });
  await step(11, async () => {
    await go('B2');
    await key(' ', { ctrl: true });
    const { name, ref } = await reads(({ whole }) => whole === 'cols');
    say(name === 'B:B' && ref === 'B2', 'Ctrl+Space chooses the column, the cell staying active', `${name}; ${ref}`);
  });
  await step(12, async () => {
    await go('B2');
    await key(' ', { shift: true });
    const { name, ref } = await reads(({ whole }) => whole === 'rows');
    say(name === '2:2' && ref === 'B2', 'Shift+Space the row', `${name}; ${ref}`);
  });
  await step(13, async () => {
    await press('#grid .g-corner');
    const { name } = await reads(({ whole }) => whole === 'all');
    say(name === '1:1048576', 'the corner chooses every cell', name);
  });

  await step(14, async () => {
    await shot('choose-all');
    // The block keys, Delete and Undo are tried on a fresh workbook. Its list of changes has to
    // start empty, as step 15 waits for exactly one.
    await openCopy(kit, corpusPath('editing.xlsx'), 'Choose test.xlsx');
    await go('B2');
    await key('ArrowRight', { shift: true });
    await key('ArrowDown', { shift: true });
    await reads(({ name }) => name === 'B2:C3');
    const reached = ['B2'];
    // Four presses in a block of four cells come full circle: B2, B3, C2, C3 and B2 again. Each
    // wait is for a cell other than the last one reached, so a press that does nothing shows up as
    // the same cell twice.
    for (let pressed = 0; pressed < 4; pressed++) {
      await key('Enter');
      reached.push((await reads(({ ref }) => ref !== reached.at(-1), 1500)).ref);
    }
    const { name } = await js<ChooseReading>(READ_CHOOSE);
    say(
      reached.slice(1).join() === 'B3,C2,C3,B2' && name === 'B2:C3',
      '⭐ Enter inside a block moves down it, on to the next column, and round — the block staying chosen, as in Excel',
      `${reached.slice(1).join()}; ${name}`,
    );
  });
  // Declared outside the steps because step 16 compares what Undo brings back with what step 15
  // saw before Delete.
  let before: string | undefined;
  await step(15, async () => {
    before = (await js<ChooseReading>(READ_CHOOSE)).drawn['B2'];
    await key('Delete');
    now = await reads(({ changes, drawn }) => changes.length === 1 && !drawn['B2'] && !drawn['C3']);
    // B2:C3 is still chosen from step 14, and its two opposite corners stand for the block. The
    // last test makes sure that B2 held something, or emptying it would prove nothing.
    say(
      now.changes[0] === 'Inputs!B2:C3: Emptied' && !now.drawn['B2'] && !now.drawn['C3'] && Boolean(before),
      '⭐ Delete empties the whole block — one change, said in words',
      `${now.changes}; ${before}`,
    );
  });
  await step(16, async () => {
    await menu('undo');
    now = await reads(({ changes, drawn }) => changes.length === 0 && drawn['B2'] === before);
    say(
      now.changes.length === 0 && now.drawn['B2'] === before,
      'and Undo brings it all back',
      `${now.changes.length}; ${now.drawn['B2']}`,
    );
  });
  await step(17, async () => {
    await click('col', 'H');
    await reads(({ name }) => name === 'H:H');
    await menu('fmt-bold');
    // Undo emptied the list in step 16, so Bold must be its one entry: a change for the column,
    // not one for each of its cells.
    const { changes } = await reads(reading => reading.changes.length === 1);
    say(changes[0] === 'Inputs!H:H: Bold', '⭐ Bold over a whole column — one change, H:H', changes);
  });
  await step(18, async () => {
    // H60 holds nothing, so the bold it shows after typing can come only from the format given to
    // column H in step 17.
    await go('H60');
    await until(() => js<boolean>(`__calvora.check?.ref === 'H60'`), Boolean, 2000);
    await key('7');
    await key('Enter');
    // 700 is the weight a browser reports for bold. The wait asks for text and weight together, as
    // the figure may be drawn before its format.
    const { text, weight } = await until(
      () => js<LookReading>(readLook('H60')),
      look => look.text === '7' && look.weight === '700',
    );
    say(
      text === '7' && weight === '700',
      "⭐ and a value typed far down it, into nothing, is bold — the column's own format",
      `${text}; ${weight}`,
    );
  });
  await step(19, async () => {
    await shot('choose-column-bold');
    await key('PageDown', { ctrl: true });
    const { sheet } = await reads(reading => reading.sheet === 1);
    say(sheet === 1, 'Ctrl+PageDown goes to the next sheet', sheet);
  });
}
