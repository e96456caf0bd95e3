/**
 * Files: a new workbook, text files in and out, Save as, templates, the sheet copied out as text; then what is kept of
 * them (keptfiles.ts). Where to write is answered in the person's stead, and what was asked is looked at.
 */
import { existsSync, readFileSync } from 'node:fs';
import { basename, dirname } from 'node:path';
import { openWorkbook } from '../../../xlsx/read/workbook.ts';
import { corpusPath, savedPart } from '../corpus.ts';
import { filesOn, firstSheet, partOf, sameBytes, written } from '../filehands.ts';
import { type FormatReading, READ_FORMAT } from '../probes/cells.ts';
import { probe } from '../probes/index.ts';
import type { FamilyKit } from '../types.ts';
import { keptFiles } from './keptfiles.ts';

/**
 * What is read of the Blank workbook card: its words, its size in pixels and where it stands on
 * the start screen.
 */
type Card = {
  readonly name: string;
  readonly action: string;
  readonly height: number;
  readonly width: number;
  readonly isFirst: boolean;
  readonly heading: string;
  readonly isBelow: boolean;
};

/**
 * Runs inside the page. The first place is judged by the element itself and not by its words, and
 * isBelow by the measured edges, so a card moved by styling alone is noticed.
 */
const READ_CARD = probe(`
  const card = $('new-workbook');
  const box = card.getBoundingClientRect();
  return {
    name: card.querySelector('.start-card-name').textContent,
    action: card.dataset.action,
    height: box.height,
    width: box.width,
    isFirst: $('start-cards').firstElementChild === card,
    heading: text('start-new-title'),
    isBelow: box.top > $('open-workbook').getBoundingClientRect().bottom,
  };
`);

/** The sheet's copies as text: the action, the file's ending, and the picker's words for it. */
const COPIES = [
  ['save-copy-csv8', 'csv8.csv', '.csv (CSV, UTF-8)'],
  ['save-copy-csv', 'csv.csv', '.csv (CSV, Windows letters)'],
  ['save-copy-tab', 'tab.txt', '.txt (Text, tabs between)'],
  ['save-copy-utf16', 'utf16.txt', '.txt (Unicode text)'],
] as const;

/**
 * Two lists run through the whole walk: picks holds the places to be answered, put in before the
 * action that asks, and asked gathers each question put. Questions pile up over the steps, so
 * later ones note the length first to find their own.
 */
export async function filesLive(kit: FamilyKit): Promise<void> {
  const { ctx, win, js, say, step } = kit;
  const hands = filesOn(kit);
  const { reads, book, asked, picks, place, copyIn, openHere, change, saveNow, press, menu, shot } = hands;
  const csv = (name: string): string => corpusPath(name, 'csv');
  /** Opens what may not open, and tells the page. */
  const tryOpen = async (path: string): Promise<void> => win.send('qor:workbook-opened', await ctx.openPath(path));

  // No workbook open, and the folder of the last one this walk's own.
  await openHere(copyIn(corpusPath('plain.xlsx'), 'before.xlsx'));
  // The workbook is opened only to be closed again: its folder becomes the last one used, and the
  // start screen comes back for step 1.
  await menu('close-workbook');
  await reads(({ startShown }) => startShown);

  // ---- A new workbook -------------------------------------------------------------------------------------------------

  await step(1, async () => {
    const card = await js<Card>(READ_CARD);
    say(
      card.name === 'Blank workbook' && card.action === 'new-workbook' && card.height >= 40 && card.width >= 150,
      '⭐ the start screen offers a Blank workbook — measured, there to press',
      card,
    );
    say(
      card.isFirst && card.heading === 'Start something new' && card.isBelow,
      'the first card of Start something new, under Open a workbook (measured)',
    );
    await shot('files-start');

    const path = place('New workbook.xlsx');
    // The answer has to be waiting before the card is pressed, because the question comes before
    // the workbook is made.
    picks.push(path);
    await press('#new-workbook');
    const made = await book(({ title, tabs }) => title === 'New workbook.xlsx' && tabs.join() === 'Sheet1');
    const [picker] = asked;
    say(
      asked.length === 1 && picker?.title === 'Save the new workbook' && picker.buttonLabel === 'Make it',
      '⭐ it asks where the new workbook goes FIRST — a file from its first second',
      picker,
    );
    say(
      basename(picker?.defaultPath ?? '') === 'New workbook.xlsx',
      'with a free name filled in: New workbook.xlsx',
      picker?.defaultPath,
    );
    say(
      made.bookShown && made.tabs.join() === 'Sheet1' && !made.whyShown,
      'it opens at once: one sheet, Sheet1, to be changed',
      made.tabs,
    );
    // Reads the file from the disk, not from the page. A file that is missing or does not open
    // counts 0 parts and fails the check without stopping the walk.
    const opened = existsSync(path) ? openWorkbook(readFileSync(path)) : null;
    const parts = opened?.ok ? opened.pkg.names().length : 0;
    say(
      opened?.ok === true && opened.kind === 'xlsx' && parts === 9,
      'and it is on the disk already, in nine parts',
      parts,
    );
    await shot('files-new');

    await change('A1', 'hello');
    await saveNow();
    say(firstSheet(path).includes('hello'), 'typed into and saved, the new workbook holds what was typed');

    // No place is put into picks this time, so the question goes unanswered and counts as
    // cancelled. New workbook.xlsx is taken by now, hence the 2 in the name offered.
    await menu('new-workbook');
    await reads(() => asked.length === 2);
    const next = asked[1]?.defaultPath ?? '';
    say(
      basename(next) === 'New workbook 2.xlsx' && dirname(next) === dirname(path),
      'the next new workbook is offered "New workbook 2.xlsx", where the open one is',
      next,
    );
    // A test that is true at once takes the reading as it stands: what is checked is that nothing
    // has changed.
    const { title } = await book(() => true);
    say(title === 'New workbook.xlsx', 'and cancelled, the workbook open stays open', title);
  });

  // ---- Text files -----------------------------------------------------------------------------------------------------

  await step(2, async () => {
    // Works on a copy, as step 2 saves over the file it opens.
    const quotes = copyIn(csv('in/quotes.csv'), 'quotes.csv');
    await openHere(quotes);
    const { title, tabs, whyShown } = await book(() => true);
    say(
      title === 'quotes.csv' && tabs.join() === 'quotes' && !whyShown,
      '⭐ a CSV opens, its sheet named after the file, to be changed — as Excel opens one',
      `${title}; ${tabs}`,
    );
    // A7 is the lowest of the three cells looked at, so the wait is for that one.
    const { drawn } = await reads(now => now.drawn['A7'] !== undefined);
    const fields = [drawn['A2'], drawn['A3'], drawn['A7']];
    say(
      fields.join('|') === 'a,b|a"b|ab',
      'its quotes read as Excel reads them: "a,b" one field, "a""b" a quote, "a"b ab',
      fields.join('|'),
    );
    await shot('files-csv');
    // Keeps each letter asked about and agrees to lose it. Of the text typed next, é exists in the
    // Windows Western letters and ł does not, so the list must hold ł alone.
    const lost: string[] = [];
    ctx.program.answer({
      confirmLostLetters: async letter => {
        lost.push(letter);
        return 'lose';
      },
    });
    await change('B1', 'new é ł');
    const { note } = await saveNow();
    // The whole file is held to the expected bytes, so a line that was not touched but written
    // differently would fail as well.
    say(
      sameBytes(quotes, readFileSync(csv('saved/quotes.csv'))) && lost.join() === 'ł',
      '⭐⭐ typed into and saved, only that line of the CSV is another; a letter that Windows lacks is asked about',
      `${readFileSync(quotes, 'latin1').split('\r\n')[0]}; ${lost}`,
    );
    say(note.includes('keeps nothing else'), 'and the note says what a CSV keeps — the values as shown', note);
  });
  await step(3, async () => {
    const letters: string[] = [];
    // The answer is looked up when the question comes, so changing this variable is enough to
    // answer the next file differently.
    let answer: 'utf8' | 'excel' | 'cancel' = 'utf8';
    ctx.program.answer({
      confirmLetters: async name => {
        letters.push(name);
        return answer;
      },
    });
    // The same bytes are opened under a new name each time, which lets the title tell which of the
    // copies is open.
    const open = (name: string): Promise<void> => openHere(copyIn(csv('in/enc-utf8.csv'), name));
    await open('enc-utf8.csv');
    let shown = (await reads(({ drawn }) => drawn['A1'] !== undefined)).drawn['A1'];
    say(
      letters.join() === 'enc-utf8.csv' && shown === 'café',
      '⭐ UTF-8 with no mark is asked about — read as UTF-8, café is café',
      `${letters}; ${shown}`,
    );
    answer = 'excel';
    await open('enc-utf8 again.csv');
    // Waits for the exact text, as A1 may still show café from the file before. The é is two bytes
    // in UTF-8, C3 and A9, which read one by one are Ã and ©.
    shown = (await reads(({ drawn }) => drawn['A1'] === 'cafÃ©')).drawn['A1'];
    say(shown === 'cafÃ©', 'read as Excel does, it shows as Excel shows it: cafÃ©', shown);
    answer = 'cancel';
    await tryOpen(copyIn(csv('in/enc-utf8.csv'), 'enc-utf8 cancelled.csv'));
    // Three questions asked means that this file's turn came and was cancelled; only then does the
    // old title say anything.
    const { title } = await book(() => letters.length === 3);
    say(title === 'enc-utf8 again.csv', 'and cancelled, nothing opens', title);
    answer = 'utf8';
    // This file is refused without a question about its letters: the wait is for the sentence that
    // says why.
    await tryOpen(copyIn(csv('in/enc-utf16be.csv'), 'enc-utf16be.csv'));
    const { refusal } = await reads(now => now.refusal !== '');
    say(refusal.includes('big end first'), '⛔ a file Excel reads as nonsense is refused, in a sentence', refusal);
  });
  await step(4, async () => {
    const path = copyIn(csv('in/eol-lf.csv'), 'two sheets.csv');
    await openHere(path);
    // The added sheet is the one shown, so "second" goes into it, and the saved text must hold
    // that line and nothing of the first sheet.
    await menu('sheet-add');
    await book(({ tabs }) => tabs.length === 2);
    await change('A1', 'second');
    const sheets: string[] = [];
    ctx.program.answer({
      confirmTextSave: async (_session, sheet) => {
        sheets.push(sheet);
        return 'sheet';
      },
    });
    await saveNow();
    // Read as latin1, each byte becomes one character, so the comparison also sees the line end
    // \r\n.
    const saved = readFileSync(path, 'latin1');
    say(
      sheets.length === 1 && saved === 'second\r\n',
      '⭐ a text file of two sheets: Save asks, and writes only the sheet shown',
      `${sheets}; ${JSON.stringify(saved)}`,
    );
    // The other answer leads on to a question of where to write, so a place is put into picks
    // before the save.
    ctx.program.answer({ confirmTextSave: async () => 'workbook' });
    await change('A2', 'more');
    const whole = place('two sheets.xlsx');
    picks.push(whole);
    await menu('save');
    await book(({ title }) => title === 'two sheets.xlsx');
    const opened = existsSync(whole) ? openWorkbook(readFileSync(whole)) : null;
    const count = opened?.ok ? opened.sheets.length : 0;
    say(count === 2, '…or Save as a workbook instead: both sheets kept, in a workbook', count);
  });

  // ---- Save as --------------------------------------------------------------------------------------------------------

  await step(5, async () => {
    const path = copyIn(corpusPath('plain.xlsx'), 'plain.xlsx');
    // The bytes are taken before anything is typed. They serve twice: to show that the first file
    // is left alone, and that undoing leads back to them.
    const bytes = readFileSync(path);
    await openHere(path);
    await change('B2', '123');
    const renamed = place('plain renamed.xlsx');
    // Earlier steps have already asked for places, so the length now is the index of the question
    // that comes next.
    const before = asked.length;
    picks.push(renamed);
    await menu('save-as');
    const { title, context } = await book(now => now.title === 'plain renamed.xlsx');
    say(
      title === 'plain renamed.xlsx' && context === title,
      '⭐ Save as: the new file is the one open — its name is the title now',
      `${title}; ${context}`,
    );
    const picker = asked[before];
    say(
      picker?.title === 'Save as' && picker.filters[0]?.label === '.xlsx (Workbook)',
      'the picker offers the kind it is, in our words',
      picker?.filters,
    );
    say(sameBytes(path, bytes), 'the file it came from is as it was');
    say(firstSheet(renamed).includes('>123<'), 'and the new file holds the change');
    const { state } = await reads(now => now.state === 'All changes saved');
    say(state === 'All changes saved', 'the workbook says all its changes are saved', state);
    // The change was made before Save as. Undoing it afterwards shows that the list outlived the
    // move to the new file, and saving then must give the very bytes first opened.
    await menu('undo');
    await reads(({ changes }) => changes.length === 0);
    await saveNow();
    say(sameBytes(renamed, bytes), 'the change list goes on: undone and saved, the new file is the opened bytes again');
    await shot('files-save-as');
  });
  await step(6, async () => {
    await openHere(copyIn(corpusPath('template.xltx'), 'template.xltx'));
    const { title, whyShown, whyText } = await book(() => true);
    say(
      title === 'template.xltx' && whyShown && whyText.includes('Save as makes a workbook from it'),
      'a template opens, to read only, and says Save as makes a workbook from it',
      whyText,
    );
    // The template itself is open to read only, so the way on is a new file, which must open as an
    // ordinary workbook.
    const path = place('from template.xlsx');
    picks.push(path);
    await menu('save-as');
    const made = await book(now => now.title === 'from template.xlsx');
    const opened = existsSync(path) ? openWorkbook(readFileSync(path)) : null;
    say(
      made.title === 'from template.xlsx' &&
        !made.whyShown &&
        opened?.ok === true &&
        opened.kind === 'xlsx' &&
        !opened.readOnly &&
        savedPart(path, 'xl/sharedStrings.xml').includes('Saved as a template'),
      '⭐ …and it does: the workbook made from it opens, to be changed, holding what the template holds',
      made.title,
    );
  });

  // ---- The sheet as text ------------------------------------------------------------------------------------------------

  await step(7, async () => {
    await openHere(copyIn(corpusPath('values.xlsx'), 'values.xlsx'));
    const unchanged = 'has not been changed';
    let note = '';
    for (const [action, kind, label] of COPIES) {
      const path = place(`values ${kind}`);
      // Each round asks once, so the length before the action finds the question belonging to this
      // kind of text.
      const before = asked.length;
      picks.push(path);
      await menu(action);
      await written(path);
      // The note of the round before says "has not been changed" too, so the wait also asks for
      // this file's own name. The outer brackets are needed to assign to a variable declared
      // earlier.
      ({ note } = await reads(now => now.note.includes(unchanged) && now.note.includes(basename(path))));
      const first = asked[before]?.filters[0]?.label;
      // The expected file is named after the workbook, its sheet and the kind, such as
      // values--Types--csv8.csv.
      const same = sameBytes(path, readFileSync(csv(`out/values--Types--${kind}`)));
      say(
        same && first === label,
        `⭐ the sheet saved as ${label}: byte for byte what Excel's rules make of it`,
        `${existsSync(path) ? readFileSync(path).length : 'no'} bytes; ${first}`,
      );
    }
    const { title } = await book(() => true);
    say(
      title === 'values.xlsx' && note.includes(unchanged),
      'and the workbook open is still the workbook, unchanged',
      note,
    );
  });

  // ---- Macros -----------------------------------------------------------------------------------------------------------

  const PROJECT = 'xl/vbaProject.bin';
  // A workbook without the part gives an empty buffer. Two empty ones would be equal, which is why
  // step 8 asks for a length above 0 as well.
  const projectOf = (path: string): Buffer => Buffer.from(partOf(path, PROJECT) ?? []);
  // Kept outside the steps because step 9 goes on with the same file, still open and holding the
  // 42 typed in step 8.
  const coded = place('macros.xlsm');
  await step(8, async () => {
    copyIn(corpusPath('macros-code.xlsm', 'macros'), 'macros.xlsm');
    // Taken before the workbook is opened and saved, as the save writes over this very file.
    const project = projectOf(coded);
    await openHere(coded);
    const { whyShown } = await book(() => true);
    const { barShown } = await js<FormatReading>(READ_FORMAT);
    say(!whyShown && barShown, '⭐ a workbook with macros opens to be changed, the format bar there (measured)');
    await change('A10', '42');
    await saveNow();
    say(
      project.length > 0 && projectOf(coded).equals(project),
      '⭐⭐ typed into and saved, its macro project is the one it opened with, byte for byte',
      `${project.length} bytes`,
    );
    // With a second sheet there, being the only one cannot be the reason for the refusal. The
    // first tab is pressed because the added sheet is the one shown, and A10 showing 42 proves the
    // way back.
    await menu('sheet-add');
    await book(({ tabs }) => tabs.length === 2);
    await press('#sheet-tabs [data-index="0"]');
    await reads(({ drawn }) => drawn['A10'] === '42');
    await menu('sheet-delete');
    const { note } = await reads(now => now.note.includes("among this workbook's macros"));
    const { tabs } = await book(() => true);
    say(
      note.includes("among this workbook's macros") && tabs.length === 2,
      '⛔ a sheet with a place among the macros is not deleted — said in a sentence',
      note,
    );
  });
  await step(9, async () => {
    const project = projectOf(coded);
    const path = place('macros as plain.xlsx');
    const names: string[] = [];
    // Starts as no and is looked up when the question comes, so the same handler says yes after
    // the change below.
    let agrees = false;
    ctx.program.answer({
      confirmDropMacros: async (_session, target) => {
        names.push(basename(target));
        return agrees;
      },
    });
    picks.push(path);
    await menu('save-as');
    // The place was given, but the question about the macros comes before anything is written.
    // Told no, the file must not exist and macros.xlsm stays open.
    const { title } = await book(() => names.length === 1);
    say(
      names.length === 1 && !existsSync(path) && title === 'macros.xlsm',
      '⭐ Save as a plain workbook asks first, as Excel does — and told no, writes nothing',
      names,
    );
    agrees = true;
    // The first place was used up by the try that was refused, so it is put in again.
    picks.push(path);
    await menu('save-as');
    await book(now => now.title === 'macros as plain.xlsx');
    // A file's type is written in [Content_Types].xml as well as in its ending. A macro type left
    // there would not fit a plain .xlsx, so the check covers it along with the missing project.
    const types = Buffer.from(partOf(path, '[Content_Types].xml') ?? []).toString();
    say(
      partOf(path, PROJECT) === null &&
        types.includes('spreadsheetml.sheet.main+xml') &&
        !types.includes('macroEnabled'),
      "⭐⭐ …told yes: the new .xlsx opens, with no macro project and a plain workbook's type",
      existsSync(path) ? '' : 'not written',
    );
    say(projectOf(coded).equals(project), 'and the .xlsm keeps its macros, as they were');
    // The 42 was typed in step 8, so the new file has to carry over the sheets as they stand,
    // without the macros alone.
    say(firstSheet(path).includes('>42<'), 'the change made before is in the new file');
  });
  await step(10, async () => {
    const template = copyIn(corpusPath('macros-as-xltm.xltm', 'details'), 'with macros.xltm');
    await openHere(template);
    const { whyShown, whyText } = await book(() => true);
    say(
      whyShown && whyText.includes('its macros kept'),
      'a template with macros opens to read only, and says Save as makes a workbook from it',
      whyText,
    );
    // The ending .xlsm matters: the kind must come out as a workbook with macros, and the project
    // is compared with the template's own.
    const path = place('from xltm.xlsm');
    picks.push(path);
    await menu('save-as');
    const made = await book(now => now.title === 'from xltm.xlsm');
    const opened = existsSync(path) ? openWorkbook(readFileSync(path)) : null;
    say(
      !made.whyShown &&
        opened?.ok === true &&
        opened.kind === 'xlsm' &&
        !opened.readOnly &&
        projectOf(path).equals(projectOf(template)),
      "⭐ …and it does: a workbook with macros, to be changed, its macro project the template's byte for byte",
      made.title,
    );
  });

  // Gets the same hands, so its questions and places go on from the lists as they stand here. The
  // answer for places is taken back only after it is done.
  await keptFiles(kit, hands);
  ctx.program.answer({ choosePlace: null });
}
