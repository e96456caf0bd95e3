/** Copy, cut and paste with other programs and within the sheet; the fill handle; a block dragged by its edge. */
import { corpusPath, openCopy } from '../corpus.ts';
import { handsOn, until } from '../hands.ts';
import { type PasteReading, READ_PASTE } from '../probes/cells.ts';
import type { Spot } from '../probes/index.ts';
import type { FamilyKit } from '../types.ts';

/**
 * All steps share one sheet and use cells that earlier ones filled. The newest change stands first
 * in the list, so changes[0] is the one just made, while the length shows that each action added
 * exactly one.
 */
export async function pasteLive(kit: FamilyKit): Promise<void> {
  const { win, js, say, shot, step } = kit;
  const { seen, menu, boxOf, drag, choose, key, middleOf } = handsOn(kit);
  const reads = seen<PasteReading>(READ_PASTE);
  // The moving border is the sign that the copy has been taken; pasting sooner could still use the
  // one before.
  const copied = async (): Promise<void> => {
    await win.edit('copy');
    await reads(({ ants }) => ants > 0);
  };
  // For the messages alone: it puts each cell's text beside its address.
  const texts = ({ drawn }: PasteReading, ...refs: readonly string[]): string =>
    refs.map(ref => `${ref} ${drawn[ref] ?? '(nothing)'}`).join(', ');

  await openCopy(kit, corpusPath('editing.xlsx'), 'Paste test.xlsx');
  let now = await js<PasteReading>(READ_PASTE);

  await step(1, async () => {
    await choose('B2', 'C3');
    await win.edit('copy');
    const { ants } = await reads(reading => reading.ants > 0);
    say(ants > 0, '⭐ copying cells draws the moving border round them', ants);
  });
  await step(2, async () => {
    // B2 and C2 hold 3 and 2.5, B3 and C3 hold 6 and 3.75. The last row ends with a line break
    // too, and the comparison is exact.
    const wanted = '3\t2.5\r\n6\t3.75\r\n';
    const { text } = await until(
      () => win.readClipboard(),
      contents => contents.text === wanted,
    );
    say(
      text === wanted,
      '⭐ and puts their text on the clipboard for other programs — a tab between cells, a line break after each row',
      JSON.stringify(text),
    );
    await shot('paste-copied');
  });
  await step(3, async () => {
    await choose('E10');
    await key('v', { ctrl: true });
    // The copied block of two by two lands with its first cell on E10, so B2 goes to E10 and C3 to
    // F11. Four cells filled must still count as one change.
    now = await reads(({ changes, drawn }) => changes.length === 1 && drawn['E10'] === '3' && drawn['F11'] === '3.75');
    say(
      now.changes[0] === 'Inputs!E10:F11: Pasted' &&
        now.drawn['E10'] === '3' &&
        now.drawn['F11'] === '3.75' &&
        now.ants > 0,
      '⭐ paste puts them in — one change — and the border stays for another paste',
      `${now.changes.join(' | ')}; ${texts(now, 'E10', 'F11')}; ${now.ants} borders`,
    );
    await shot('paste-pasted');
  });
  await step(4, async () => {
    // Copying B2 alone replaces the block copied in step 1, so that a single value goes to H20.
    await choose('B2');
    await copied();
    await choose('H20');
    await menu('paste-values');
    now = await reads(({ changes, drawn }) => changes.length === 2 && drawn['H20'] === '3');
    say(
      now.changes[0] === 'Inputs!H20: Values pasted' && now.drawn['H20'] === '3',
      'Paste values only: one change, the value in',
      `${now.changes.join(' | ')}; ${texts(now, 'H20')}`,
    );
  });
  await step(5, async () => {
    await choose('B2', 'B5');
    await menu('fill-down');
    // B2 holds 3, so B3, which held 6, and B5 at the block's end must both turn to 3.
    now = await reads(({ changes, drawn }) => changes.length === 3 && drawn['B3'] === '3' && drawn['B5'] === '3');
    say(
      now.drawn['B3'] === '3' && now.drawn['B5'] === '3',
      '⭐ Fill down copies the first cell down the block',
      texts(now, 'B3', 'B5'),
    );
  });
  await step(6, async () => {
    await menu('undo');
    // Undo has to finish before Redo is asked for: the list falls from 3 to 2 and B3 goes back
    // from 3 to 6.
    await reads(({ changes, drawn }) => changes.length === 2 && drawn['B3'] === '6');
    await menu('redo');
    now = await reads(({ changes, drawn }) => changes.length === 3 && drawn['B3'] === '3');
    say(
      now.changes.length === 3 && now.drawn['B3'] === '3',
      '⭐ Redo does again what Undo took back',
      `${now.changes.length}; ${texts(now, 'B3')}`,
    );
  });
  await step(7, async () => {
    // Writing the clipboard from outside puts this text in place of the app's own copy. The line
    // break after the 2 must not make a third row: the change is expected to name J2:J3.
    await win.writeClipboard({ text: '1\r\n2\r\n', html: '' });
    await choose('J2');
    await key('v', { ctrl: true });
    now = await reads(({ drawn }) => drawn['J2'] === '1' && drawn['J3'] === '2');
    say(
      now.drawn['J2'] === '1' && now.drawn['J3'] === '2' && now.changes[0] === 'Inputs!J2:J3: Text pasted',
      '⭐ text from another program goes in cell by cell, as typed',
      `${now.changes[0]}; ${texts(now, 'J2', 'J3')}`,
    );
  });
  await step(8, async () => {
    await choose('J2', 'J3');
    // It follows the chosen block a frame later.
    const foot = (await boxOf('J3'))?.bottom ?? 0;
    // A handle still at its former place would start the drag from the wrong spot, so its middle
    // has to come within 4 pixels of the foot of J3.
    const handle = await until(
      () => middleOf('#grid .g-fill-handle'),
      spot => spot !== null && Math.abs(spot.y - foot) < 4,
    );
    const end = await boxOf('J6');
    if (handle !== null && end !== null) {
      const down = (y: number): Spot => ({ x: handle.x, y });
      // The pointer goes straight down in three moves. With the handle at 100 and J6 from 160 to
      // 180, it passes 108 and 130 and ends at 170, in the middle of J6.
      await drag(handle, [down(handle.y + 8), down((handle.y + end.top) / 2), down((end.top + end.bottom) / 2)]);
    }
    now = await reads(({ drawn }) => drawn['J6'] === '5');
    // J2 and J3 hold the 1 and 2 pasted in step 7, so the series gives J4 a 3 and J6 a 5. A handle
    // that was not found skips the drag and fails here.
    say(
      handle !== null && now.drawn['J4'] === '3' && now.drawn['J6'] === '5',
      '⭐ the fill handle dragged down from 1, 2 goes on 3, 4, 5',
      `handle ${handle === null ? 'not ' : ''}found; ${texts(now, 'J4', 'J6')}`,
    );
    await shot('paste-filled');
  });
  await step(9, async () => {
    await choose('E2', 'E3');
    await win.edit('cut');
    await reads(({ ants }) => ants > 0);
    await choose('L2');
    await key('v', { ctrl: true });
    // Unlike a copy, whose border stays for another paste, a cut is used up by its paste. An empty
    // text and a missing one both count as an empty cell.
    now = await reads(({ drawn, ants }) => drawn['L2'] === '100' && !drawn['E2'] && ants === 0);
    say(
      now.drawn['L2'] === '100' && !now.drawn['E2'] && now.ants === 0,
      '⭐ cut and paste moves the cells — the first place left empty, the border gone',
      `${texts(now, 'L2', 'E2')}; ${now.ants} borders`,
    );
  });
  await step(10, async () => {
    await choose('L2', 'L3');
    const [from, to] = [await boxOf('L2'), await boxOf('N2')];
    if (from !== null && to !== null) {
      const along = (x: number): Spot => ({ x, y: (from.top + from.bottom) / 2 });
      // The drag begins 1 pixel inside the left edge of L2 and ends 1 pixel inside that of N2. The
      // pointer thus travels exactly the width of columns L and M, for example from 601 to 761
      // when the edges are at 600 and 760, and the block moves by two columns.
      const through = [from.left + 20, (from.left + to.left) / 2, to.left + 1];
      await drag(along(from.left + 1), through.map(along));
    }
    now = await reads(({ drawn }) => drawn['N2'] === '100' && !drawn['L2']);
    say(now.drawn['N2'] === '100' && !now.drawn['L2'], '⭐ a block dragged by its edge moves', texts(now, 'N2', 'L2'));
    await shot('paste-dragged');
  });
}
