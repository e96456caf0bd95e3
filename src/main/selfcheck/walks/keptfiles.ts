/**
 * The second half of the walk over files, on the same set-up: the workbook's details, passwords, work kept through a stop
 * of the program, About and the File menu.
 */
import { copyFileSync, existsSync, mkdtempSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Menu, PasswordBox } from '../../../desktop/types.ts';
import { isLocked, unlock } from '../../../xlsx/files/locked.ts';
import { openWorkbook, textOf } from '../../../xlsx/read/workbook.ts';
import { FOLDER, settle } from '../../journal.ts';
import { corpusJson, corpusPath, savedPart } from '../corpus.ts';
import { type FileHands, firstSheet, sameBytes } from '../filehands.ts';
import { until } from '../hands.ts';
import { probe, READ_ABOUT } from '../probes/index.ts';
import type { FamilyKit } from '../types.ts';

/**
 * Steps 11 to 17 drive a live window one after another: the hands press and type, the probes
 * measure the page and bring back plain data in the shape of Details or Offer, and say compares it
 * with what is expected. What is on the disk is then read on its own, so a page that merely claims
 * to have saved does not pass. The steps share the journal folder, and several count what is in
 * it, so each must leave it without journals for the next. Every workbook is a fresh copy under
 * its own name, which keeps the corpus files as they are.
 */
type Details = {
  readonly shown: boolean;
  readonly boxes: number;
  readonly tall: boolean;
  readonly inside: boolean;
  readonly title: string;
  readonly labelled: boolean;
  readonly fonts: readonly string[];
  readonly own: string;
};

/**
 * Runs inside the page, so it can use nothing from this module and must return plain data. The
 * test for height is true of an empty list, which is why the number of boxes is checked beside it;
 * the labels carry their own guard against being none. A label's control is null when it names no
 * box, and the title gives the element's tag name, not its text.
 */
const READ_DETAILS = probe(`
  const body = $('details-body');
  const [boxes, labels] = [all('input, textarea', body), all('label', body)];
  const box = $('details').querySelector('.modal-card').getBoundingClientRect();
  return {
    shown: shown('details'),
    boxes: boxes.length,
    tall: boxes.every(box => box.getBoundingClientRect().height >= 20),
    inside: box.top >= 0 && box.left >= 0 && box.bottom <= innerHeight && box.right <= innerWidth,
    title: $('details-title')?.localName ?? '',
    labelled: labels.length > 0 && labels.every(label => label.control !== null && body.contains(label.control)),
    fonts: all('dd', $('details-stamps')).map(stamp => style(stamp).fontFamily),
    own: labels[0] ? style(labels[0]).fontFamily : '',
  };
`);

type Offer = {
  readonly isAbove: boolean;
  readonly rows: readonly {
    readonly label: string;
    readonly where: string;
    /**
     * Height comes before width here, in whole pixels, and the checks in step 14 take them apart
     * in that order.
     */
    readonly buttons: readonly (readonly [words: string, height: number, width: number])[];
  }[];
};

/**
 * While the offer is hidden its rows come back empty, so waiting for no rows also covers an offer
 * that has been put away. One pixel of overlap is let through for fractional layout: a bottom of
 * 200.6 over a top of 200 still counts as above. Sizes are rounded, so a button 23.6 high reads as
 * 24.
 */
const READ_OFFER = probe(`
  const box = element => element.getBoundingClientRect();
  const [words, size] = [(row, name) => row.querySelector(name)?.textContent ?? '', Math.round];
  return {
    isAbove: shown('waiting') && box($('waiting')).bottom <= box($('recent')).top + 1,
    rows: shown('waiting') ? all('.cv-row', $('waiting-list')).map(row => ({
      label: words(row, '.cv-row-label'),
      where: words(row, '.cv-row-where'),
      buttons: all('button', row).map(one => [one.textContent, size(box(one).height), size(box(one).width)]),
    })) : [],
  };
`);

/** The words of the entries under one of the menu's tops. */
function under(menu: Menu, label: string): Menu {
  const found = menu.find(entry => entry.kind === 'submenu' && entry.label === label);
  // The kind is tested again because find gives back the general entry type. A label that is not
  // there gives an empty list, so the caller's check fails with a message instead of the step
  // throwing. Separators are dropped so that the length counts real entries.
  return found?.kind === 'submenu' ? found.entries.filter(({ kind }) => kind !== 'separator') : [];
}

export async function keptFiles(kit: FamilyKit, hands: FileHands): Promise<void> {
  const { ctx, win, js, say, step, scratch } = kit;
  const { reads, book, copyIn, openHere, change, saveNow, press, menu, seen, shot } = hands;
  const { driver } = win;
  const { password, near } = corpusJson<{ readonly password: string; readonly near: string }>('locking/passwords.json');
  const plain = corpusPath('plain.xlsx');
  const folder = join(ctx.journalsIn, FOLDER);
  // The folder is read afresh at each call. It may not have been made yet, and reading a folder
  // that is not there would throw, so that case counts as no journals.
  const journals = (): readonly string[] => (existsSync(folder) ? readdirSync(folder) : []);

  // ---- Details --------------------------------------------------------------------------------------------------------

  await step(11, async () => {
    const path = copyIn(plain, 'detailed.xlsx');
    await openHere(path);
    await menu('details-open');
    const now = await seen<Details>(READ_DETAILS)(({ shown }) => shown);
    say(
      now.boxes === 9 && now.tall && now.inside,
      '⭐ Details opens: nine boxes, each there to type in, the window inside the app (measured)',
      now,
    );
    say(
      now.fonts.length === 3 && now.fonts.every(font => font === now.own),
      "when it was made and saved, and by whom, in the page's own type (measured)",
      now.fonts,
    );
    say(now.title === 'input' && now.labelled, '⛔ every label names its own box', now.title);
    await shot('files-details');
    // Setting a value from a script fires no input event, so this relies on the boxes being read
    // when Apply is pressed. The seven other boxes are left alone, which is why exactly two
    // changes are expected.
    await js(`(() => {
      document.getElementById('details-title').value = 'Quarterly stock';
      document.getElementById('details-tags').value = 'stock; Q3';
    })()`);
    await press('#details-apply');
    const { changes, dirty } = await reads(reading => reading.changes.length === 2);
    const closed = await js<boolean>(`document.getElementById('details').hidden`);
    say(
      changes.length === 2 && dirty && closed,
      'applied: two changes on the list — the title, the tags — and the window put away',
      changes,
    );
    await saveNow();
    const core = savedPart(path, 'docProps/core.xml');
    say(
      core.includes('<dc:title>Quarterly stock</dc:title>') && core.includes('<cp:keywords>stock; Q3</cp:keywords>'),
      '⭐ saved: the file holds them, where Excel writes them',
    );
  });

  // ---- Passwords ------------------------------------------------------------------------------------------------------

  /** The box that asks for a password, which stands above the page. */
  const asks = (passes: (box: PasswordBox) => boolean): Promise<PasswordBox | null> =>
    until(
      async () => {
        // Another kind of dialog, or none, becomes null and does not end the wait. The caller's
        // condition tells one state of the box from the next, such as the first asking from the
        // one that reports a problem.
        const shown = await driver.dialog();
        return shown.kind === 'password' ? shown.box : null;
      },
      box => box !== null && passes(box),
    );
  /** Typed into its boxes one after another, and kept with Enter. */
  const answer = async (...texts: readonly string[]): Promise<void> => {
    for (const [at, text] of texts.entries()) {
      // Tab goes between the texts and not before the first, so the first box must already have
      // the focus. With two texts the keys are: first text, Tab, second text, Enter.
      if (at > 0) await driver.press({ key: 'Tab' });
      await driver.type(text);
    }
    await driver.press({ key: 'Enter' });
  };

  await step(12, async () => {
    const path = copyIn(corpusPath('protected.xlsx'), 'locked.xlsx');
    // The password is typed only after this await is over, so openPath has to come back without
    // waiting for it; otherwise the step would never get to the box.
    win.send('qor:workbook-opened', await ctx.openPath(path));
    const first = await asks(() => true);
    say(
      first?.detail.startsWith('locked.xlsx is locked with a password') === true && first.problem === null,
      '⭐ a locked workbook asks for its password, naming the file — the box ready to type in',
      first?.detail,
    );
    await answer(near);
    // Waiting for a problem keeps the box that was already standing, whose problem is null, from
    // being taken for the answer to the wrong password.
    const again = await asks(({ problem }) => problem !== null);
    say(
      again?.problem?.includes('not the password for this workbook') === true,
      'the wrong password: it says so, and asks again',
      again?.problem,
    );
    await shot('files-unlock');
    await answer(password);
    await book(({ title }) => title === 'locked.xlsx');
    const { state } = await reads(now => now.state.includes('Locked'));
    say(state.includes('Locked'), 'the right one: it opens, and says it is locked', state);
    await change('B2', '77');
    // Looked at while the change is still unsaved, because that is when a journal would be
    // standing. After the save an empty folder would prove much less.
    say(
      journals().length === 0,
      "⛔ a locked workbook's changes are never written down in the app's folder",
      journals(),
    );
    await saveNow();
    const bytes = readFileSync(path);
    // A file that was saved without its lock gives null here and fails the check, even if it holds
    // the change. When unlock brings back no bytes, an empty array takes their place, so a wrong
    // password cannot pass either.
    const opened = isLocked(bytes) ? openWorkbook(unlock(bytes, password).bytes ?? new Uint8Array()) : null;
    say(
      opened?.ok === true && textOf(opened.pkg.read('xl/worksheets/sheet1.xml')).includes('>77<'),
      '⭐⭐ saved: still locked with its password on the disk, and holding the change',
      `${bytes.length} bytes`,
    );
  });
  await step(13, async () => {
    const path = copyIn(plain, 'to lock.xlsx');
    await openHere(path);
    await menu('lock-open');
    // Locking asks for the password twice, so two fields tell this box from the one that opens a
    // locked workbook.
    await asks(({ fields }) => fields.length === 2);
    await answer(password, near);
    const refused = await asks(({ problem }) => problem !== null);
    say(
      refused?.problem?.includes('not the same') === true,
      'two passwords that differ: it says so, and locks nothing',
      refused?.problem,
    );
    await answer(password, password);
    // No cell was changed in this step, so being dirty can only come from the lock itself. Without
    // that there would be nothing for the save to write.
    const { dirty, state } = await reads(now => now.dirty && now.state.includes('Locked'));
    say(
      dirty && state.includes('Locked'),
      'the same in both: the workbook says it is locked, and has something to save',
      state,
    );
    await saveNow();
    say(isLocked(readFileSync(path)), '⭐ saved, it is locked on the disk');
  });

  // ---- Work kept through a stop -----------------------------------------------------------------------------------------

  /** What a stopped program leaves: its journals, though the workbook was closed since. */
  async function stopped(): Promise<void> {
    // The journals have to be copied aside before the workbook is closed, because closing it lets
    // its changes go and removes them. Only when the folder has been seen empty are they put back,
    // so what the start screen then offers comes from these copies and not from leftovers.
    const aside = mkdtempSync(join(scratch, 'stop-'));
    const names = journals();
    for (const name of names) copyFileSync(join(folder, name), join(aside, name));
    await press('#close-workbook');
    await reads(({ startShown }) => startShown);
    const left = journals();
    say(left.length === 0, "closed, its changes let go: nothing is left in the app's folder", left);
    for (const name of names) copyFileSync(join(aside, name), join(folder, name));
    // Has to come after the journals are back in the folder and before the start screen is drawn
    // again, or there would be nothing to offer.
    settle(ctx.journalsIn, { stopped: true });
    // The button is hidden here; what it does draws the start screen afresh.
    await js(`document.getElementById('go-home').click()`);
  }
  const offer = seen<Offer>(READ_OFFER);
  // The selector names the action and not the row, so it relies on a single workbook being on
  // offer.
  const chosen = (action: string): Promise<void> => press(`#waiting-list [data-action="${action}"]`);
  const inJournal = (names: readonly string[]): readonly string[] => names.filter(name => name.endsWith('.jsonl'));

  await step(14, async () => {
    const path = copyIn(plain, 'stopped.xlsx');
    const bytes = readFileSync(path);
    await openHere(path);
    await change('B2', '501');
    await change('B3', '502');
    // Taking the first name apart from the rest lets one check prove that there is just one
    // journal. With none, the list of lines below is empty and the check fails without trying to
    // read a file.
    const [journal, ...more] = inJournal(journals());
    const lines = journal === undefined ? [] : readFileSync(join(folder, journal), 'utf8').trim().split('\n');
    // Each line is a JSON object of its own. Two edits must give two lines whose call is 'type',
    // and the first line must not be one of them, since it opens the journal and records no edit.
    const typed = lines.filter(line => (JSON.parse(line) as { call?: string }).call === 'type');
    say(
      more.length === 0 && typed.length === 2 && !typed.includes(lines[0]!),
      "⭐ every change is written down in the app's own folder as it is made — its first line, then one for each",
      `${lines.length} lines`,
    );
    await stopped();
    const { isAbove, rows } = await offer(now => now.rows.length > 0);
    const [row] = rows;
    say(
      isAbove &&
        rows.length === 1 &&
        row?.label === 'stopped.xlsx' &&
        row.where.includes('2 changes not saved, the last at '),
      '⭐ the next start offers it, above the recent list: the file, "2 changes not saved", and when (measured)',
      row,
    );
    // Without a row this is empty, and the joined words then fail the check. That matters because
    // the test of the sizes would be true of an empty list.
    const buttons = row?.buttons ?? [];
    say(
      buttons.map(([words]) => words).join() === 'Put it back,Let it go' &&
        buttons.every(([, height, width]) => height >= 24 && width > 40),
      'with Put it back and Let it go, each there to press (measured)',
      buttons,
    );
    await shot('files-offer');

    // The names are noted before the work is put back, so that the check further down can tell a
    // new journal from the old one still lying there.
    const old = journals();
    await chosen('put-back');
    await book(({ title }) => title === 'stopped.xlsx');
    // The drawn cell and the note need not arrive together, so both are waited for before either
    // is judged.
    const now = await reads(({ drawn, note }) => drawn['B3'] === '502' && note !== '');
    say(
      now.changes.length === 2 && now.dirty && now.drawn['B2'] === '501' && now.drawn['B3'] === '502',
      '⭐⭐ put back: the workbook opens with both changes on it, drawn, and not saved',
      now.changes,
    );
    say(
      now.note.startsWith('Put back 2 changes made before the app stopped. They are not saved yet.'),
      'and it says so',
      now.note,
    );
    // Compared before the save below, with the bytes read before the first edit; after the save
    // the two would rightly differ.
    say(sameBytes(path, bytes), 'the file itself is untouched until it is saved');
    const present = journals();
    say(
      inJournal(present).length === 1 && !present.some(name => old.includes(name)),
      'its changes go on being written down — in a journal of its own, the old one gone',
      present.length,
    );
    await saveNow();
    const sheet = firstSheet(path);
    say(sheet.includes('>501<') && sheet.includes('>502<'), 'saved: the file holds them');
  });
  await step(15, async () => {
    const path = copyIn(plain, 'let go.xlsx');
    const bytes = readFileSync(path);
    await openHere(path);
    await change('B2', '601');
    await stopped();
    await offer(now => now.rows.some(({ label }) => label === 'let go.xlsx'));
    await chosen('let-go');
    // The list going empty shows only that the page put the offer away, so the folder and the file
    // are then checked on the disk.
    const { rows } = await offer(now => now.rows.length === 0);
    say(
      rows.length === 0 && journals().length === 0 && sameBytes(path, bytes),
      "⭐ let go: the offer goes, the app's copy of the changes with it — and the file is as it was",
    );
  });

  // ---- About, and the File menu -------------------------------------------------------------------------------------------

  await step(16, async () => {
    await menu('about');
    const { text } = await seen<{ readonly shown: boolean; readonly text: string }>(READ_ABOUT)(({ shown }) => shown);
    say(
      text.includes("written down in this app's own folder") &&
        text.includes('locked with a password keeps no such copy'),
      'About this build says where unsaved changes are kept, and that a locked workbook keeps none',
    );
    await press('#close-about');
  });
  await step(17, async () => {
    const file = under(win.menu(), 'File');
    // under has dropped the separators already; the test is here for the types, since a separator
    // has no label to read.
    const labels = file.flatMap(entry => (entry.kind === 'separator' ? [] : [entry.label]));
    const has = (...wanted: readonly string[]): boolean => wanted.every(label => labels.includes(label));
    // The entries of a submenu are a menu themselves, so under can be used on its own result. Five
    // is one workbook and four text kinds.
    const copies = under(file, 'Save a copy as').length;
    say(
      has('New workbook…', 'Save as…') && copies === 5,
      'the File menu has New workbook…, Save as… and Save a copy as (a workbook, or the sheet in four text kinds)',
      labels.join(', '),
    );
    say(has('Details…', 'Lock with a password…'), '…and Details… and Lock with a password…');
  });
}
