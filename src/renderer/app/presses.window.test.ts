/**
 * Every button of the rows and lists, every menu item and every key, pressed once over workbooks of each kind, and each
 * button of the windows that open, with the fields as they stand and emptied: each does its work or says one whole
 * sentence, and the page logs no fault.
 */

import assert from 'node:assert/strict';
import { chmodSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, describe, test } from 'node:test';
import { buildPages } from '../../../scripts/build.ts';
import { handsOn } from '../../../test/hands.ts';
import { blockNamed, cellNamed } from '../../../test/places.ts';
import { sessionOver } from '../../../test/session.ts';
import type { KeyPress, Menu } from '../../desktop/types.ts';
import { template } from '../../main/menu.ts';
import { createContext } from '../../main/selfcheck/context.ts';
import { newWorkbook } from '../../xlsx/files/blank.ts';

// ---- The workbooks --------------------------------------------------------------------------------------------------------

const LIST = [
  ['Where', 'What', 'How many', 'Twice'],
  ['North', 'Nuts', '3', '=C2*2'],
  ['South', 'Bolts', '5', '=C3*2'],
  ['North', 'Nuts', '4', '=C4*2'],
];

/** A list, and beside it one of everything that a person puts on a sheet. */
function full(path: string, locked = false): void {
  const session = sessionOver(path, newWorkbook(), { userName: 'Ada' });
  // The sheet added last is the one in front when it opens.
  assert.ok(session.addSheet(0).ok);
  // Building this array carries out every edit in turn; the answers are looked at only afterwards.
  // The list is typed from A1 on: row 1, column 3 of LIST lands in D2 as =C2*2, twice the 3 in C2.
  // The lock comes last, so that the edits before it are made while the sheet is still unlocked.
  const answers = [
    ...LIST.flatMap((row, at) =>
      row.map((text, col) => session.type('n1', cellNamed(`${'ABCD'[col]}${at + 1}`), text)),
    ),
    session.note('n1', cellNamed('A2'), { words: 'Counted twice', shown: false }),
    session.comment(0, cellNamed('A1'), 'Is that all?'),
    session.link('n1', blockNamed('F2'), { address: 'https://a.example/', place: '', words: 'Supplier', tip: '' }),
    session.setName(null, { name: 'Stocked', text: '=Sheet2!$C$2:$C$4', scope: -1, comment: '' }),
    session.shape('n1', cellNamed('H2'), 'rect'),
    session.makeChart('n1', blockNamed('B1:C4'), 'column', { x: 500, y: 200 }),
    session.outline('n1', blockNamed('A3:A4'), { axis: 'row', how: 'group' }),
    ...(locked ? [session.lockSheet('n1', { allow: [], select: 'all' })] : []),
  ];
  // The first refusal stops the test with its own reason as the message.
  for (const answer of answers) assert.ok(answer.ok, answer.ok ? '' : (answer.why ?? ''));
  // The program opens the file at `path`, so without this save none of the edits above would reach
  // it.
  assert.ok(session.save().saved);
}

/**
 * Each name serves three times: as the test's name, as the file's name in the shared folder and as
 * the label that the page must show for the book. The names must therefore differ, as the tests
 * run side by side over one folder.
 */
const BOOKS: readonly (readonly [name: string, write: (path: string) => void])[] = [
  ['Empty.xlsx', path => writeFileSync(path, newWorkbook())],
  ['Full.xlsx', path => full(path)],
  [
    'Read only.xlsx',
    path => {
      full(path);
      // The protection comes after `full`, which still has to save to this path. The mode 0o444
      // grants reading to all and writing to none.
      chmodSync(path, 0o444);
    },
  ],
  ['Locked.xlsx', path => full(path, true)],
  ['List.csv', path => writeFileSync(path, 'Where,How many\r\nNorth,3\r\nSouth,5\r\n')],
];

// ---- What is pressed ------------------------------------------------------------------------------------------------------

/** The actions of the menu's items. */
function menuActions(): readonly string[] {
  const found: string[] = [];
  const through = (menu: Menu): void => {
    // A submenu is walked at the place where it stands, so the actions come in the menu's order.
    // An entry that is neither a submenu nor an item is passed over.
    for (const entry of menu) {
      if (entry.kind === 'submenu') through(entry.entries);
      else if (entry.kind === 'item') entry.choose();
    }
  };
  // The `command` given here only notes the action's name, so an item that goes through it carries
  // nothing out. Two items with the same action would leave it in the list twice.
  through(template({ command: action => found.push(action), hasWorkbook: () => true }));
  return found;
}

/** Excel's own, as its people know them. */
const EXCELS =
  'F1 F3 F4 F5 F7 F8 Alt+F1 Alt+F2 Alt+F5 Alt+F8 Alt+F10 Alt+F11 Alt+Shift+F1 Alt+Shift+F2 Alt+Shift+F10 ' +
  'Shift+F3 Shift+F4 Shift+F5 Shift+F8 Shift+F9 Shift+F12 Ctrl+F3 Ctrl+F4 Ctrl+F5 Ctrl+F6 Ctrl+F7 Ctrl+F8 Ctrl+F9 ' +
  'Ctrl+F10 Ctrl+F12 Ctrl+Shift+F3 Ctrl+Shift+F4 Ctrl+Shift+F6 Ctrl+Shift+F12 Ctrl+Alt+F5 Ctrl+Alt+F9 ' +
  'Ctrl+Alt+Shift+F9 Ctrl+Tab Ctrl+PageUp Ctrl+PageDown Ctrl+Shift+PageUp Ctrl+Shift+PageDown Ctrl+e Ctrl+g Ctrl+h Ctrl+l Ctrl+q Ctrl+t Ctrl+2 ' +
  'Ctrl+3 Ctrl+4 Ctrl+6 Ctrl+8 Ctrl+9 Ctrl+0 Ctrl+Alt+v Ctrl+Alt+l Ctrl+Shift+f Ctrl+Shift+g Ctrl+Shift+o Ctrl+Shift+p ' +
  "Ctrl+Shift+u Ctrl+Shift+_ Ctrl+Shift+{ Ctrl+Shift+} Ctrl+Shift+| Ctrl+& Ctrl+; Ctrl+: Ctrl+' Ctrl+. Ctrl+/ Ctrl+\\ " +
  "Ctrl+[ Ctrl+] Alt+; Alt+'";

const keyNamed = (name: string): KeyPress => {
  // The last part is the key and those before it are held down: Ctrl+Shift+F3 gives F3 with ctrl
  // and shift true and alt false. As the plus sign parts the names, it cannot itself be named as
  // the key in this way.
  const held = name.split('+').slice(0, -1);
  // `map` answers one boolean for each of the three names, in the order in which they are taken
  // apart here, so the defaults only satisfy the type checker.
  const [ctrl = false, shift = false, alt = false] = ['Ctrl', 'Shift', 'Alt'].map(one => held.includes(one));
  return { key: name.split('+').at(-1)!, ctrl, shift, alt };
};

/** Keys that no menu item has. */
const KEYS: readonly KeyPress[] = [
  ...EXCELS.split(' ').map(keyNamed),
  ...['F2', 'F9', 'Enter', 'Tab', 'Delete', 'Backspace', 'ArrowDown', 'ArrowRight', 'PageDown', 'x', '='].map(key => ({
    key,
  })),
  ...['ArrowDown', 'ArrowRight', 'End', ' ', '1', 'c', 'x', 'F1'].map(key => ({ key, ctrl: true })),
  ...['ArrowDown', 'ArrowRight', ' ', 'F10'].map(key => ({ key, shift: true })),
  { key: 'ArrowDown', alt: true },
];

/** In the page: pressing, and looking at what came of it. */
const IN_PAGE = `
  globalThis.boxesShown = 0;
  const isShown = one => one.getClientRects().length > 0;
  const soon = async (condition, most, between = 4) => {
    for (const end = performance.now() + most; performance.now() < end; ) {
      if (condition()) return true;
      await new Promise(resolve => setTimeout(resolve, between));
    }
    return condition();
  };
  /** All that a press could change, in texts: they are short, as one of the whole page takes many times as long. */
  const seen = () => {
    const { book, range, sheet, sheetView, changes, editing, copying } = __calvora;
    const held = [...document.querySelectorAll('input, select, textarea')].map(box => box.checked + box.value);
    const state = [boxesShown, book?.label, range, sheet, sheetView, changes, editing !== null, copying, held];
    const parts = document.querySelectorAll('body > :not(#book), #book > :not(#book-body), #book-body > *');
    const page = [...parts].map(part => part.outerHTML.replaceAll(' aria-busy="true"', ''));
    return [JSON.stringify(state), document.activeElement?.id, ...page];
  };
  const isOpen = () =>
    __calvora.editing !== null || [...document.querySelectorAll('.cv-window, #fmt-menu')].some(isShown);
  let was = [];
  const isChanged = () => {
    const now = seen();
    return now.length !== was.length || now.some((text, at) => text !== was[at]);
  };
  /** Nothing open over the sheet, nothing changed, nothing said, and D3 chosen. False once another workbook is shown. */
  globalThis.ready = async name => {
    const idle = () => __calvora.acting === 0;
    await soon(idle, 5000);
    for (let left = 6; left > 0 && isOpen(); left--) {
      const at = document.activeElement ?? document.body;
      at.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true, cancelable: true }));
      await soon(() => !isOpen(), 50);
    }
    // Whatever is being copied is so no more.
    document.getElementById('grid').focus();
    document.getElementById('grid').dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true }));
    if (__calvora.book?.label !== name) return false;
    if (__calvora.changes.length > 0) {
      document.getElementById('undo-all').click();
      await soon(() => idle() && __calvora.changes.length === 0, 5000);
    }
    const last = __calvora.sheets.length - 1;
    if (__calvora.sheet !== last) {
      document.querySelector('#sheet-tabs [data-index="' + last + '"]').click();
    }
    await soon(() => __calvora.sheet === last && __calvora.sheetView, 5000);
    __calvora.grid.chooseBlock({ top: 3, left: 4, bottom: 3, right: 4 }, { row: 3, col: 4 });
    document.getElementById('note-close').click();
    document.getElementById('grid').focus();
    // Requests are answered in turn: with this one, all that were asked before it.
    await qor.cell(__calvora.book.bookId, last, 'D3');
    await new Promise(resolve => setTimeout(resolve, 0));
    was = seen();
    return true;
  };
  const isBusy = () => __calvora.acting > 0 || document.querySelector('.cv-window [aria-busy]') !== null;
  /** What is amiss with what came of the press; nothing for none. */
  globalThis.outcome = async () => {
    // “Checking…” may give way to the words that stood there before.
    const began = isChanged();
    await soon(() => !isBusy(), 30_000);
    if (!began && !(await soon(isChanged, 15_000, 40))) return 'nothing happens, and nothing is said';
    const words = [...document.querySelectorAll('#edit-note-text, #refusal, .cv-window [role="alert"]')]
      .filter(isShown).map(line => line.textContent).join(' ').trim();
    return words !== '' && (!/^[^a-z\\s].*[.?!…]$/s.test(words) || /went wrong/.test(words)) ? 'says “' + words + '”' : '';
  };
  const nameOf = one => one.dataset.action + ' “' + (one.textContent || one.title) + '”';
  const offered = () =>
    [...document.querySelectorAll('#fmt-menu button[data-action]:not(:disabled)')].filter(isShown);
  const inRows = () => [...document.querySelectorAll('.cv-format button[data-action]:not(:disabled)')].filter(isShown);
  /** What can be pressed: each a list of names, pressed one after another. */
  globalThis.buttons = async name => {
    known.clear();
    const all = [];
    for (const { id } of [...document.querySelectorAll('.ribbon-tab')].filter(isShown)) {
      await ready(name);
      document.getElementById(id).click();
      for (const button of inRows().map(nameOf)) all.push([id, button]);
    }
    return all;
  };
  const top = () => [...document.querySelectorAll('.cv-window')].filter(isShown).at(-1);
  /** A window's buttons. What is chosen already is not chosen again, and one row of a list stands for all. */
  const inWindow = () => {
    const isOffered = one => isShown(one) && one.ariaSelected !== 'true' && one.ariaPressed !== 'true';
    const all = [...(top()?.querySelectorAll('button:not(:disabled)') ?? [])].filter(isOffered);
    return new Map(all.map(one => [one.id || one.closest('[id]').id + ' ' + one.dataset.action, one]).reverse());
  };
  const fields = () => [...top().querySelectorAll('input, textarea')].filter(one => isShown(one) && !one.disabled);
  const empty = () => {
    // Each by its place: a tick may have the others made anew.
    for (let at = 0; at < fields().length; at++) {
      const box = fields()[at];
      if (box.type === 'checkbox' && box.checked) box.click();
      if (/^(checkbox|radio|color|range)$/.test(box.type) || box.readOnly) continue;
      box.value = '';
      for (const kind of ['input', 'change']) box.dispatchEvent(new Event(kind, { bubbles: true }));
    }
  };
  /** The buttons of the window that a press opened; of one that another press has opened as well, none. */
  const known = new Set();
  const offeredInWindow = what => {
    const ids = [...inWindow().keys()];
    const name = top()?.id + ids;
    if (ids.length === 0 || known.has(name)) return [];
    known.add(name);
    const states = fields().length > 0 ? ['as it stands', 'emptied'] : ['as it stands'];
    const all = states.flatMap(state => ids.map(id => [...what, ...Array(3 - what.length).fill(null), id, state]));
    // Those that print are the row's own; and ticks may be as a button would have them.
    return all.filter(([, , , id, state]) => !/^preview-p|tidy-cols-(all as|none em)/.test(id + ' ' + state));
  };
  const press = async what => {
    const [id, state] = what.slice(3);
    await pressOutside(what);
    if (id === undefined) return;
    await soon(() => !isBusy() && top(), 2000);
    if (!top()) return;
    if (state === 'emptied') empty();
    // As the mouse does.
    const button = inWindow().get(id);
    button?.focus();
    was = seen();
    button?.click();
  };
  const pressOutside = async ([tab, button, item]) => {
    if (tab === null) {
      const one = document.createElement('button');
      one.dataset.action = button;
      document.getElementById('book').append(one);
      one.click();
      one.remove();
      return;
    }
    document.getElementById(tab).click();
    const named = () => inRows().find(one => nameOf(one) === button);
    // That a sheet was unlocked again shows on its button a moment later.
    await soon(named, 2000);
    was = seen();
    named()?.click();
    if (!item) return;
    await soon(() => offered().length > 0, 400);
    was = seen();
    offered().find(one => nameOf(one) === item)?.click();
  };
  /** Presses one after another for a while; answers how many, what is amiss, and what they offer to be pressed in turn. */
  globalThis.pressed = async (name, list) => {
    const [amiss, more] = [[], []];
    let count = 0;
    for (const end = performance.now() + 2000; count < list.length && performance.now() < end; count++) {
      const what = list[count];
      if (!(await ready(name))) break;
      await press(what);
      const fault = await outcome();
      if (fault) amiss.push(what.filter(Boolean).join(' › ') + ': ' + fault);
      if (what.length > 3) continue;
      more.push(...offeredInWindow(what));
      if (what[0] === null || what.length > 2) continue;
      // One colour stands for all.
      const kinds = new Map(offered().map(one => [one.dataset.hex ? one.dataset.action : nameOf(one), nameOf(one)]));
      for (const item of kinds.values()) more.push([...what, item]);
    }
    return { count, amiss, more };
  };
`;

/**
 * The places have fixed meanings: tab, button, item of the menu that the button opens, button in a
 * window, and the state of that window's fields. A null tab stands for a menu action that has no
 * button. Nulls fill up to the fourth place, so a window's button opened straight from a row reads
 * [tab, button, null, id, 'emptied']. The length steers what is looked for next: two parts with a
 * tab may offer menu items and window buttons, three parts only window buttons, five parts nothing
 * more.
 */
type Press = readonly (string | null)[];
/**
 * `count` tells how many presses from the front of the list are done. It can be less than the
 * list's length, as the page starts no new press after two seconds and stops early when `ready`
 * finds another workbook or none. The press it stopped at is not counted, so it is tried again.
 * `more` holds the presses that the finished ones opened up.
 */
type Pressed = { readonly count: number; readonly amiss: readonly string[]; readonly more: readonly Press[] };

/** For all the presses over one workbook: there are hundreds. */
const LIMIT = 400_000;

/**
 * Made once as the module loads, with an ending of its own, so that two runs at the same time do
 * not share files.
 */
const folder = mkdtempSync(join(tmpdir(), 'calvora-presses-'));

/** A program of its own for each workbook, so that several go side by side. */
async function started() {
  const ctx = createContext();
  const window = await ctx.boot();
  // Set by `end` and read by the loop in `putAway` before each new wait; without it the loop would
  // go on asking a program that has ended.
  let over = false;

  /** Whatever is asked is put away unanswered. */
  async function putAway(): Promise<void> {
    for (let boxes = 1; !over; ) {
      // A wait that fails counts as no box, and the loop simply waits anew.
      const shown = await window.driver.dialog().catch(() => null);
      if (shown === null) continue;
      // The page is told before the box is answered. `seen` takes in this number, so a press that
      // does nothing but raise a box still counts as having done something, and the growing number
      // tells a second box from the first.
      await hands.run(`void (globalThis.boxesShown = ${boxes++})`);
      if (shown.kind === 'message') await shown.answer(shown.box.cancelButton);
      else await shown.answer(null);
    }
  }

  await window.setSize(1000, 450);
  const hands = handsOn(window.driver);
  ctx.program.answer({ confirmUnsaved: async () => 'discard' });
  // Printing is refused with a whole sentence: if the page shows it as it stands, it passes the
  // check in `outcome`, which wants no small letter at the start and a closing mark at the end.
  ctx.program.shell.outlets.printStop = () => ({ ok: false, why: 'No printer.' });
  ctx.program.defaults.instead.open = async () => {};
  // The braces keep the helpers out of the page's global scope, where a `const top` would clash
  // with the window's own `top`. Only what is put on `globalThis` can be called from here later:
  // `ready`, `outcome`, `buttons` and `pressed`.
  await hands.run(`{${IN_PAGE}}`);
  // Not awaited, as it runs for as long as the program does. It has to start after `hands` is set,
  // which it uses, and after the script above, which puts `boxesShown` back to 0. The catch keeps
  // a call cut off by the program's end from becoming an unhandled rejection.
  void putAway().catch(() => {});
  const end = async (): Promise<void> => {
    over = true;
    await ctx.end();
  };
  return { ctx, window, hands, end };
}

describe('every press does its work or says why not', { concurrency: 3, timeout: LIMIT }, () => {
  before(buildPages);
  // The retries are for files that are still held for a moment after a program has ended.
  after(() => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }));

  for (const [name, write] of BOOKS) {
    test(name, { timeout: LIMIT }, async context => {
      const path = join(folder, name);
      write(path);
      // Quoted as a string literal, so that it can be set straight into the scripts run in the
      // page.
      const label = JSON.stringify(name);
      const amiss: string[] = [];
      const { ctx, window, hands, end } = await started();
      // Registered before anything else can fail, so that the program ends even when an assertion
      // below throws.
      context.after(end);

      async function open(): Promise<void> {
        window.send('qor:workbook-opened', await ctx.openPath(path));
        // The message alone is not enough: `ready` reads the sheets and works the grid, so the
        // book must be in place, its view loaded and the grid visible.
        await hands.until(`__calvora.book?.label === ${label} && __calvora.sheetView && __calvora.grid.visible`);
      }

      await open();
      const buttons = await hands.run<readonly Press[]>(`buttons(${label})`);
      // Without this, a page that showed no buttons would pass with next to nothing pressed.
      assert.ok(buttons.length > 20, `only ${buttons.length} buttons`);
      // What a menu item and a button share is carried out in one place: it is pressed by its button.
      const onButtons = new Set(buttons.map(([, button]) => button!.split(' ')[0]));
      // A button's name is its action, a space and its quoted words, so the part before the first
      // space is what can be compared with the menu's actions.
      const inMenu = menuActions().filter(action => !onButtons.has(action));
      const list: Press[] = [...inMenu.map(action => [null, action]), ...buttons];
      // The list grows while it is worked off, yet it comes to an end: what a press offers is
      // always longer than the press itself, five parts offer nothing, and a window with the same
      // buttons is gone through only once.
      while (list.length > 0) {
        // The page presses its buttons itself; what asks for a person's own press finds some waiting.
        for (let own = 0; own < 5; own++) await window.driver.press({ key: 'Shift' });
        // The whole remaining list goes over each time, and the page takes from its front what it
        // manages in about two seconds. Coming back that often lets the key presses above be
        // renewed and a closed workbook be opened again.
        const came = await hands.run<Pressed>(`pressed(${label}, ${JSON.stringify(list)})`);
        // Only the finished presses leave the list. With a count of 0 it stays as it is, and the
        // same press comes first again once the workbook is back.
        list.splice(0, came.count);
        list.push(...came.more);
        amiss.push(...came.amiss);
        // Closed, or another one.
        if ((await hands.run('__calvora.book?.label')) !== name) await open();
      }
      for (const key of KEYS) {
        // Besides tidying up, `ready` takes the picture of the page that `outcome` compares with,
        // so it has to come before each key. It answers false when the last key closed the
        // workbook or brought up another.
        if (!(await hands.run(`ready(${label})`))) await open();
        // Sent through the driver, not made up in the page as the clicks on buttons are.
        await window.driver.press(key);
        // An empty text means that all is well. A key that changes nothing is waited for up to
        // fifteen seconds before it is reported, so several such keys use up much of the time
        // limit.
        const fault = await hands.run<string>('outcome()');
        if (fault) amiss.push(`${JSON.stringify(key)}: ${fault}`);
      }
      // Everything amiss is gathered first and compared at once, so that one run shows all of it,
      // along with the faults that the program noted, even where each press by itself seemed to go
      // well.
      assert.deepEqual([...amiss, ...ctx.faults], []);
    });
  }
});
