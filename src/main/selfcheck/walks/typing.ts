/**
 * Typing into cells: what formulas make of it, what is refused, the list of changes, undo, Save, and back to the very bytes
 * that were opened; Find; and that unsaved work is never dropped in silence.
 */
import { readFileSync } from 'node:fs';
import { openWorkbook } from '../../../xlsx/read/workbook.ts';
import { corpusJson, corpusPath, type ExcelTexts, openAndDraw, openCopy } from '../corpus.ts';
import { handsOn, until } from '../hands.ts';
import { type DrawnTexts, READ_DRAWN, READ_TYPING, type TypingReading } from '../probes/index.ts';
import type { FamilyKit } from '../types.ts';

const HASHES = /^#+$/;

export async function typing(kit: FamilyKit): Promise<void> {
  const { ctx, js, say, shot, step } = kit;
  const { seen, key, insert, menu, press, choose } = handsOn(kit);
  const reads = seen<TypingReading>(READ_TYPING);
  const drawnAs = (passes: (texts: DrawnTexts) => boolean): Promise<DrawnTexts> =>
    until(() => js<DrawnTexts>(READ_DRAWN), passes);
  const listed = ({ changes }: TypingReading): string => changes.join(' | ');
  const changed = (count: number): Promise<TypingReading> =>
    reads(({ changes, editing }) => changes.length === count && !editing);
  const saved = (): Promise<TypingReading> => reads(({ note, dirty }) => note.startsWith('Saved') && dirty === false);
  const tab = (at: number): Promise<void> => press(`#sheet-tabs [data-index="${at}"]`);

  const original = corpusPath('editing.xlsx');
  const copy = await openCopy(kit, original, 'Typing test.xlsx');
  const isOriginal = (): boolean => readFileSync(copy).equals(readFileSync(original));

  await step(1, async () => {
    await choose('E2');
    await key('1');
    await insert('5');
    const { editorShown, editorText } = await reads(now => now.editorText === '15' && now.cellbarText === '15');
    say(
      editorShown && editorText === '15',
      '⭐ a key pressed on a cell opens the editor over it, with that key in it',
      editorText,
    );
  });
  await step(2, async () => {
    const { cellbarText } = await reads(now => now.cellbarText === '15');
    say(
      cellbarText === '15',
      "the bar above the grid shows what is being typed, as Excel's formula bar does",
      cellbarText,
    );
  });
  await step(3, async () => {
    await shot('typing-editor');
    await key('Enter');
    const now = await changed(1);
    const { E2 } = await drawnAs(texts => texts['E2'] === '15');
    say(
      now.changes[0] === 'Inputs!E2: 100 > 15' && E2 === '15',
      '⭐ Enter puts it in: the grid shows 15, and the change is listed — was 100, now 15',
      `${listed(now)}; ${E2}`,
    );
  });
  await step(4, async () => {
    const { selected } = await reads(now => now.selected === 'E3');
    say(selected === 'E3', "and the selection moves down, as Excel's does", selected);
  });
  await step(5, async () => {
    const { state, saveEnabled, changesButton } = await reads(now => now.state === '1 change not saved');
    say(
      state === '1 change not saved' && saveEnabled && changesButton === 'Changes (1)',
      'the workbook says it has a change not saved, and Save is on',
      `${state}; ${changesButton}`,
    );
  });
  await step(6, async () => {
    await choose('B2');
    await key('9');
    await key('Enter');
    const now = await changed(2);
    const { B2 } = await drawnAs(texts => texts['B2'] === '9');
    say(
      now.changes[0] === 'Inputs!B2: 3 > 9' && B2 === '9',
      '⭐ a cell formulas read takes a number now — the change is listed, was 3, now 9',
      `${listed(now)}; ${B2}`,
    );
  });
  await step(7, async () => {
    await press('#show-changes');
    const { recalcNote } = await reads(now => now.panelShown && now.recalcNote !== '');
    say(
      recalcNote === '2 formulas worked out again: Calc!B1, Calc!C1.',
      '⭐ the change list names the formulas it worked out again',
      recalcNote,
    );
  });
  await step(8, async () => {
    await shot('typing-recalc-list');
    await press('#show-changes');
    await tab(1);
    const { B1, C1 } = await drawnAs(texts => texts['B1'] === '51');
    say(
      B1 === '51' && C1 === '277.5',
      '⭐⭐ and the formulas show their new results: Calc!B1 45 → 51 (the sum), Calc!C1 262.5 → 277.5 (quantity × price)',
      `${B1}, ${C1}`,
    );
  });
  await step(9, async () => {
    await shot('typing-recalculated');
    await choose('P2');
    await key('9');
    await key('Enter');
    const now = await changed(3);
    const { P2, P3, P5 } = await drawnAs(texts => texts['P2'] === '9');
    say(
      now.changes[0] === 'Calc!P2: 2 > 9' && P3 === '4' && P5 === '8',
      '⭐ one of a run of formulas Excel keeps as one is typed over alone — the others stay',
      `${listed(now)}; ${P2}, ${P3}, ${P5}`,
    );
    await menu('undo');
    await changed(2);
  });
  let top = 0;
  await step(10, async () => {
    await tab(3);
    await choose('B2');
    top = (await js<TypingReading>(READ_TYPING)).gridTop;
    await key('9');
    const now = await reads(({ note }) => note.includes('locked'));
    say(
      !now.editorShown && now.note.startsWith('This sheet is locked, and so is this cell.') && now.changes.length === 2,
      '⛔ a locked cell cannot be typed over — the sentence says so, and no editor opens',
      now.note.slice(0, 100),
    );
  });
  await step(11, async () => {
    const { gridTop } = await js<TypingReading>(READ_TYPING);
    say(
      Math.abs(gridTop - top) < 0.5,
      'and the sentence does not push the grid down — the cell stays where it was (measured)',
      `${top} → ${gridTop}`,
    );
  });
  await step(12, async () => {
    await shot('typing-refused');
    await press('#note-close');
    // Undo shows what it takes back; what hung on it is on another sheet.
    await menu('undo');
    const { recalcNote } = await reads(({ changes, recalcNote }) => changes.length === 1 && recalcNote === '');
    await tab(1);
    const { B1, C1 } = await drawnAs(texts => texts['B1'] === '45');
    say(
      B1 === '45' && C1 === '262.5' && recalcNote === '',
      '⭐ Undo takes back the typing AND what it worked out: Calc!B1 is 45 again, Calc!C1 262.5',
      `${B1}, ${C1}; ${recalcNote}`,
    );
  });
  await step(13, async () => {
    await tab(0);
    await drawnAs(texts => texts['E2'] === '15');
    await choose('E3');
    await key('=');
    await insert('1+1');
    await key('Enter');
    const now = await changed(2);
    const { E3 } = await drawnAs(texts => texts['E3'] === '2');
    say(
      now.changes[0] === 'Inputs!E3: 101 > =1+1' && E3 === '2',
      '⭐ a typed formula goes in, and the grid shows what it works out to',
      `${listed(now)}; ${E3}`,
    );
  });
  await step(14, async () => {
    await menu('undo');
    const { changes } = await reads(now => now.changes.length === 1);
    const { E3 } = await drawnAs(texts => texts['E3'] === '101');
    say(changes.length === 1 && E3 === '101', 'and Undo takes it out again', `${changes.length}; ${E3}`);
  });
  await step(15, async () => {
    await choose('F3');
    await key('1');
    await insert('/2');
    await key('Enter');
    const now = await changed(2);
    const { F3 = '' } = await drawnAs(texts => HASHES.test(texts['F3'] ?? ''));
    const { sheets } = corpusJson<ExcelTexts>('texts/editing.json');
    const beside = sheets.find(({ name }) => name === 'Inputs')?.atWidth['F2'] ?? '';
    say(
      now.changes[0] === `Inputs!F3:  > 01/02/${new Date().getFullYear()}` && HASHES.test(F3) && HASHES.test(beside),
      '"1/2" typed into the date column is the 1st of February this year — drawn ####, as Excel draws the date beside it in so narrow a column',
      `${listed(now)}; ${F3}; ${beside}`,
    );
  });
  await step(16, async () => {
    await menu('undo');
    const now = await changed(1);
    const { F3 } = await drawnAs(texts => !texts['F3']);
    say(
      now.changes.length === 1 && now.changes[0] === 'Inputs!E2: 100 > 15' && !F3,
      '⭐ Undo takes back the newest change and only that one',
      `${listed(now)}; ${F3 ?? ''}`,
    );
  });
  await step(17, async () => {
    await press('#show-changes');
    const { panelItems } = await reads(now => now.panelShown);
    const [only = ''] = panelItems;
    say(
      panelItems.length === 1 && only.includes('Inputs!E2') && only.includes('100 → 15'),
      'the change list shows where, what it was and what it is now, each with its own Undo',
      panelItems,
    );
  });
  let afterSave: TypingReading | null = null;
  await step(18, async () => {
    await shot('typing-changes');
    await menu('save');
    const now = (afterSave = await saved());
    const opened = openWorkbook(readFileSync(copy));
    say(
      now.note.startsWith('Saved Typing test.xlsx in ') &&
        now.dirty === false &&
        !now.saveEnabled &&
        opened.ok &&
        !isOriginal(),
      '⭐ Save writes the change, says so, and Save goes off — the file on disk opens and is not the original',
      now.note,
    );
  });
  await step(19, async () => {
    say(afterSave?.state === 'All changes saved', 'the workbook says everything is saved', afterSave?.state);
  });
  await step(20, async () => {
    await shot('typing-saved');
    await press('#undo-all');
    await reads(({ changes, note }) => changes.length === 0 && !note.startsWith('Saved'));
    await menu('save');
    const { note } = await saved();
    say(
      isOriginal(),
      '⭐⭐ undo everything and save: the file on disk is the file that was opened, BYTE FOR BYTE',
      note,
    );
  });
  await step(21, async () => {
    await menu('find');
    await reads(({ findShown }) => findShown);
    await insert('Paper');
    await key('Enter');
    const first = await reads(({ findCount, selected }) => findCount !== '' && selected === 'A2');
    await key('Enter');
    const second = await reads(({ findCount, selected }) => findCount === '2 of 2' && selected === 'A5');
    say(
      first.findShown && first.findCount === '1 of 2' && first.selected === 'A2' && second.selected === 'A5',
      'Find goes to each cell showing the text, in turn',
      `${first.findCount} ${first.selected}, ${second.findCount} ${second.selected}`,
    );
  });
  await step(22, async () => {
    await shot('typing-find');
    await key('Escape');
    await choose('E2');
    await key('7');
    await key('Enter');
    await reads(({ dirty, editing }) => dirty === true && !editing);
    let asked = 0;
    ctx.program.answer({
      confirmUnsaved: async () => {
        asked++;
        return 'cancel';
      },
    });
    const answer = await ctx.openPath(corpusPath('plain.xlsx'));
    const label = await js<string>('__calvora.book.label');
    say(
      asked === 1 && !answer.opened && 'canceled' in answer && answer.canceled === true && label === 'Typing test.xlsx',
      '⛔ opening another workbook with changes not saved asks first — and Cancel keeps this one open',
      `asked ${asked}; ${label}`,
    );
  });
  await step(23, async () => {
    ctx.program.answer({ confirmUnsaved: async () => 'discard' });
    await openAndDraw(kit, corpusPath('template.xltx'));
    await choose('B2');
    await key('5');
    const { editorShown, note } = await reads(now => now.note !== '');
    say(
      !editorShown && note.includes('open to read only'),
      '⛔ in a read-only workbook a key press says why nothing can change',
      note.slice(0, 100),
    );
  });
}
