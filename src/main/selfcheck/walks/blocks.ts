/** An array formula of the older kind, entered over a block with Ctrl+Shift+Enter: it changes only as a whole. */
import { sheetText } from '../corpus.ts';
import { until } from '../hands.ts';
import { cellWritten, formulasOn } from '../probes/formulas.ts';
import type { FamilyKit } from '../types.ts';

/**
 * Takes one workbook through the life of an array formula: entered over three cells, read from
 * each of them, changed as a whole, saved, and at last emptied. Two attempts to touch a single
 * cell come between, and both must be turned down. The steps share one open copy, and each starts
 * from what the one before it left, so their order cannot change. Each action is followed by
 * polling what the page shows, or the saved sheet's text, and the outcome goes to say.
 */
const BLOCK = ['E1', 'E2', 'E3'] as const;
const OVER_ALL = { ctrl: true, shift: true } as const;

export async function blocksLive(kit: FamilyKit): Promise<void> {
  const { say, step } = kit;
  const hands = await formulasOn(kit, ['cse', 'before.xlsx'], 'Blocks test.xlsx');
  const { copy, reads, shows, shot, choose, insert, key, menu } = hands;
  // Cuts the three cells out of the saved sheet's text, in block order. A cell that the sheet does
  // not hold has to come back as an empty string, since the last step counts on that.
  const written = (sheet: string): readonly string[] => BLOCK.map(ref => cellWritten(sheet, ref));
  const refused = (): ReturnType<typeof reads> => reads(({ note }) => note.includes('changes only as a whole'));

  await step(2, async () => {
    await choose('E1', 'E3');
    await key('=');
    await insert('A1:A3*2');
    await key('Enter', OVER_ALL);
    const [same, shown] = await shows({ E1: '6', E2: '2', E3: '4' });
    // The wait is for one change, not three: filling the block counts as a single entry on the
    // change list.
    const { chosen, editing, changes } = await reads(reading => !reading.editing && reading.changes.length === 1);
    say(
      same && chosen === 'E1:E3' && !editing && changes.length === 1,
      '⭐ entered with Ctrl+Shift+Enter, one formula fills the block, which stays chosen',
      `${shown}; ${chosen}; ${changes.length}`,
    );
    await shot('blocks-made');
  });
  await step(3, async () => {
    const bars: string[] = [];
    for (const ref of BLOCK) {
      await choose(ref);
      bars.push((await reads(({ bar }) => bar === '{=A1:A3*2}')).bar);
      // So that the next cell's bar is not this one's.
      await choose('A1');
      // A1 holds 3, so a bar reading 3 shows that the move has landed. Without this wait the next
      // read could be met at once by the braces left from the cell before.
      await reads(({ bar }) => bar === '3');
    }
    say(
      bars.every(bar => bar === '{=A1:A3*2}'),
      '⭐ the bar shows it in braces in each of the cells',
      bars,
    );
  });
  await step(4, async () => {
    await choose('E2');
    await key('9');
    await key('Enter');
    const { note, editing } = await refused();
    say(
      editing &&
        note.startsWith(
          'E2 is part of the array formula in E1, which fills E1:E3 — it changes only as a whole. Edit it and press Ctrl+Shift+Enter, or empty all of E1:E3.',
        ),
      '⛔ one of its cells alone takes no value: it says why, and what was typed stays',
      note,
    );
    await shot('blocks-refused');
    // The refused 9 is still in the editor, and Escape drops it so that the next step starts with
    // nothing being typed.
    await key('Escape');
    await reads(reading => !reading.editing);
  });
  await step(5, async () => {
    await choose('E2');
    await key('F2');
    const { editor } = await reads(reading => reading.editor === '=A1:A3*2');
    // The caret goes behind the last character, so the 0 turns *2 into *20. With 3, 1 and 2 in
    // A1:A3 the block then shows 60, 20 and 40.
    await key('End');
    await insert('0');
    await key('Enter', OVER_ALL);
    const [same, shown] = await shows({ E1: '60', E2: '20', E3: '40' });
    const { editing } = await reads(reading => !reading.editing);
    say(
      editor === '=A1:A3*2' && same && !editing,
      '⭐ changed from a cell inside it, it is entered over the whole block again',
      `${editor}; ${shown}`,
    );
  });
  await step(6, async () => {
    await menu('save');
    // The file is polled until the new formula is in it, because the menu command may return
    // before the save is done.
    const cells = written(
      await until(
        async () => sheetText(copy),
        text => text.includes('<c r="E1"><f t="array" ref="E1:E3">A1:A3*20'),
      ),
    );
    say(
      cells.join('') ===
        '<c r="E1"><f t="array" ref="E1:E3">A1:A3*20</f><v>60</v></c><c r="E2"><v>20</v></c><c r="E3"><v>40</v></c>',
      '⭐ saved as Excel writes one: the formula once, the other cells their values alone',
      cells.join(' '),
    );
  });
  await step(7, async () => {
    await choose('E2');
    await key('Delete');
    const { note } = await refused();
    // The refusal must also leave the figures alone, so all three are read again and not just E2.
    const [same, shown] = await shows({ E1: '60', E2: '20', E3: '40' });
    say(
      note.startsWith('E2 is part of the array formula in E1') && same,
      '⛔ nor is one of them emptied alone',
      `${note}; ${shown}`,
    );
  });
  await step(8, async () => {
    await choose('E1', 'E3');
    await key('Delete');
    await shows({ E1: '', E2: '', E3: '' });
    await menu('save');
    const cells = written(
      await until(
        async () => sheetText(copy),
        text => !text.includes('<c r="E1"'),
      ),
    );
    say(
      cells.every(cell => cell === ''),
      '⭐ emptied whole and saved, nothing of it is left in the file',
      cells.join(' '),
    );
    await shot('blocks-emptied');
  });
}
