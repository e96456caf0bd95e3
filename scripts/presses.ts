/**
 * Presses every button, menu item and key once, over workbooks of each kind, and lists each press that does nothing and
 * says nothing, says no whole sentence, or has the page log a fault. It takes minutes, so it is run by hand:
 *
 *   node scripts/run.js scripts/presses.ts
 */
import assert from 'node:assert/strict';
import { chmodSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, describe, test } from 'node:test';
import type { DesktopWindow, KeyPress, Menu } from '../src/desktop/types.ts';
import { createContext } from '../src/main/selfcheck/context.ts';
import { openAndDraw } from '../src/main/selfcheck/corpus.ts';
import type { SmokeContext } from '../src/main/selfcheck/types.ts';
import { newWorkbook } from '../src/xlsx/files/blank.ts';
import { type Hands, handsOn } from '../test/hands.ts';
import { sessionOver } from '../test/session.ts';
import { buildPages } from './build.ts';

// ---- The workbooks --------------------------------------------------------------------------------------------------------

const LIST = [
  ['Where', 'What', 'How many', 'Twice'],
  ['North', 'Nuts', '3', '=C2*2'],
  ['South', 'Bolts', '5', '=C3*2'],
  ['North', 'Nuts', '4', '=C4*2'],
];

/** A list, and beside it one of everything that a person puts on a sheet. */
function full(path: string, locked: boolean): void {
  // Works through a session and saves at the end, so the file holds what the program itself
  // writes. Sheet 1 is the one added here; sheet 0 gets only a comment.
  const session = sessionOver(path, newWorkbook(), { userName: 'Ada' });
  // The sheet added last is the one in front when it opens.
  assert.ok(session.addSheet(0).ok);
  // Row and column become an address: the text at row index 1, column index 3 is typed into D2.
  const typed = LIST.flatMap((row, at) => row.map((text, col) => session.type(1, `${'ABCD'[col]}${at + 1}`, text)));
  const answers = [
    ...typed,

    session.note(1, 'A2', { words: 'Counted twice', shown: false }),
    session.comment(0, 'A1', 'Is that all?'),
    session.link(1, 'F2', { address: 'https://a.example/', place: '', words: 'Supplier', tip: '' }),
    session.setName(null, { name: 'Stocked', text: '=Sheet2!$C$2:$C$4', scope: -1, comment: '' }),
    session.shape(1, 'H2', 'rect'),
    session.makeChart(1, 'B1:C4', 'column', { x: 500, y: 200 }),
    session.outline(1, 'A3:A4', { axis: 'row', how: 'group' }),
    ...(locked ? [session.lockSheet(1, { allow: [], select: 'all' })] : []),
  ];
  // A refused step stops the test here with its reason; otherwise the workbook would lack
  // something and its presses would prove less. The lock stands last in the list, after the edits
  // to the sheet it closes.
  for (const answer of answers) assert.ok(answer.ok, answer.ok ? '' : (answer.why ?? ''));
  assert.ok(session.save().saved);
}

const BOOKS: readonly (readonly [name: string, write: (path: string) => void])[] = [
  ['Empty.xlsx', path => writeFileSync(path, newWorkbook())],
  ['Full.xlsx', path => full(path, false)],
  [
    'Read only.xlsx',
    path => {
      // Written first and only then made read-only, since saving needs a file that can be written.
      full(path, false);
      chmodSync(path, 0o444);
    },
  ],
  ['Locked.xlsx', path => full(path, true)],
  ['List.csv', path => writeFileSync(path, 'Where,How many\r\nNorth,3\r\nSouth,5\r\n')],
];

// ---- What is pressed ------------------------------------------------------------------------------------------------------

type MenuItem = { readonly label: string; readonly choose: () => void };

/**
 * Flattens a menu into the items that can be chosen, each labelled with its path, such as “Outer ›
 * Inner › Item”. A disabled submenu drops out with all that is in it, and so do entries that are
 * neither item nor submenu.
 */
const itemsOf = (menu: Menu, above = ''): readonly MenuItem[] =>
  menu.flatMap((entry): readonly MenuItem[] => {
    if (entry.kind === 'submenu') return entry.enabled ? itemsOf(entry.entries, `${above}${entry.label} › `) : [];
    return entry.kind === 'item' && entry.enabled ? [{ label: above + entry.label, choose: entry.choose }] : [];
  });

/** Those that no menu item has. */
const KEYS: readonly KeyPress[] = [
  ...['F2', 'F9', 'Enter', 'Tab', 'Delete', 'Backspace', 'ArrowDown', 'ArrowRight', 'PageDown', 'End', 'x', '='],
  ...['ContextMenu'],
].map(key => ({ key }));

const HELD: readonly KeyPress[] = [
  ...['ArrowDown', 'ArrowRight', 'End', ' ', '1', ';', 'c', 'x', 'F1', 'PageDown'].map(key => ({ key, ctrl: true })),
  ...['ArrowDown', 'ArrowRight', ' ', 'F10'].map(key => ({ key, shift: true })),
  { key: 'ArrowDown', alt: true },
];

/** In the page: all that a press could change there, in one text, and what it says. */
const LOOKS = `
  globalThis.boxesShown = 0;
  globalThis.seen = () => {
    const { book, range, sheet, sheetView, changes, editing } = __calvora;
    const held = [...document.querySelectorAll('input, select, textarea')].map(box => box.checked + box.value);
    const state = [boxesShown, book?.label, range, sheet, sheetView, changes, editing !== null, held];
    return JSON.stringify(state) + document.activeElement?.id + document.body.outerHTML;
  };
  globalThis.said = () =>
    [...document.querySelectorAll('#edit-note-text, #refusal, .cv-window [role="alert"]')]
      .filter(line => line.getClientRects().length > 0)
      .map(line => line.textContent)
      .join(' ')
      .trim();
  globalThis.soon = async condition => {
    for (let left = 60; left > 0 && !condition(); left--) await new Promise(resolve => setTimeout(resolve, 25));
    return condition();
  };
  /** Nothing open over the sheet, nothing changed, nothing said. */
  globalThis.ready = async () => {
    const open = () =>
      __calvora.editing !== null ||
      [...document.querySelectorAll('.cv-window, #fmt-menu')].some(one => one.getClientRects().length > 0);
    for (let left = 6; left > 0 && open(); left--) {
      const at = document.activeElement ?? document.body;
      at.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true, cancelable: true }));
      await soon(() => !open());
    }
    if (__calvora.changes.length > 0) {
      document.getElementById('undo-all').click();
      await soon(() => __calvora.changes.length === 0);
    }
    document.getElementById('note-close').click();
    document.getElementById('grid').focus();
    return __calvora.range?.top === 3 && __calvora.range.bottom === 3 && __calvora.range.left === 3;
  };
`;

/**
 * Starts with neither a small letter nor white space and ends with a closing mark; the s flag lets
 * the text between run over several lines. “3 rows were hidden.” passes, “no rows” does not.
 */
const SENTENCE = /^[^a-z\s].*[.?!…]$/s;
/**
 * Words that match this are listed even when they make a whole sentence.
 */
const FAULT = /went wrong/;

describe('every button, menu item and key does its work or says why not', { timeout: 900_000 }, () => {
  const folder = mkdtempSync(join(tmpdir(), 'calvora-presses-'));
  let ctx: SmokeContext;
  let win: DesktopWindow;
  let hands: Hands;
  let over = false;

  /** Whatever is asked is put away unanswered. */
  async function putAway(): Promise<void> {
    // Runs beside the tests until `over` is set, and a failed or empty answer just asks again. The
    // count goes into the page as `boxesShown`, which is part of `seen()`: a box outside the page
    // thereby counts as something that happened, even if the page itself stays the same.
    for (let boxes = 1; !over; ) {
      const shown = await win.driver.dialog().catch(() => null);
      if (shown === null) continue;
      if (shown.kind === 'message') await shown.answer(shown.box.cancelButton);
      else await shown.answer(null);
      await hands.run(`void (globalThis.boxesShown = ${boxes++})`);
    }
  }

  // The pages are built before the window starts, and the helpers are put into the page before
  // anything calls them. The three settings answer in a person's place, so that no press waits for
  // a decision, a printer or another program.
  before(async () => {
    await buildPages();
    ctx = createContext();
    win = await ctx.boot();
    await win.setSize(1440, 900);
    hands = handsOn(win.driver);
    ctx.setConfirm(async () => 'discard');
    ctx.setPrintStop(() => ({ ok: false, canceled: true }));
    ctx.setDefaultPageOpener(async () => {});
    await hands.run(LOOKS);
    // Not awaited, because it ends only when the tests are over.
    void putAway();
  });

  after(async () => {
    // Set before the window ends, so that the loop in `putAway` stops asking it for boxes.
    over = true;
    await ctx.end();
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
  });

  for (const [name, write] of BOOKS) {
    test(name, async () => {
      // The file's name is also what `pressed` compares with the label of the open book, to tell
      // whether the workbook must be opened again.
      const path = join(folder, name);
      write(path);
      // Findings are gathered, not thrown, so one bad press does not hide those after it.
      const amiss: string[] = [];
      const js = hands.run;
      const open = () => openAndDraw({ ctx, win, js }, path);

      async function pressed(label: string, press: () => unknown): Promise<void> {
        // Closed, or another one.
        if ((await js('__calvora.book?.label')) !== name) await open();
        // Tidies up after the press before. `ready()` is false unless the selection stands at row
        // 3, column 3, and then that cell is pressed, so each press starts from the same place.
        if (!(await js('ready()'))) await hands.pressCell(3, 3);
        // Taken after the tidying, so that only what the press itself changes counts.
        await js('void (globalThis.was = seen())');
        // Remembers how many faults there were, so that only later ones are charged to this press.
        const faults = ctx.faults.length;
        await press();
        // Waits for a change, looking 60 times at 25 ms intervals, about a second and a half at
        // most, and reads the words only then. A press that does nothing costs that whole wait.
        const [happened, words] = await js<readonly [boolean, string]>(
          'soon(() => seen() !== was).then(is => [is, said()])',
        );
        if (!happened) amiss.push(`${label}: nothing happens, and nothing is said`);
        if (words !== '' && (!SENTENCE.test(words) || FAULT.test(words))) amiss.push(`${label}: says “${words}”`);
        for (const fault of ctx.faults.slice(faults)) amiss.push(`${label}: ${fault}`);
      }

      await open();
      for (const { label } of itemsOf(win.menu())) {
        // The item is looked up again by its label at the moment of the press, because the menu
        // may have changed since the list was made. One that is gone or disabled by then is not
        // chosen.
        await pressed(label, () =>
          itemsOf(win.menu())
            .find(item => item.label === label)
            ?.choose(),
        );
      }
      for (const key of [...KEYS, ...HELD]) await pressed(JSON.stringify(key), () => win.driver.press(key));

      const tabs = await js<readonly string[]>(
        `[...document.querySelectorAll('.ribbon-tab:not([hidden])')].map(tab => tab.dataset.tab)`,
      );
      for (const tab of tabs) {
        // These are pieces of page code, put together below. The tab is clicked before its buttons
        // are counted, since buttons in hidden groups are not matched.
        const row = `document.querySelectorAll('.cv-format:not([hidden]) button[data-action]:not(:disabled)')`;
        const chosen = `document.getElementById('tab-${tab}').click()`;
        const count = await js<number>(`(${chosen}, ${row}.length)`);
        for (let at = 0; at < count; at++) {
          // Chooses the tab again each time, as the press before may have left another one in
          // front. A place that no longer has a button is passed over.
          const click = `(${chosen}, ${row}[${at}]?.click())`;
          const label = await js<string>(`(${chosen}, '${tab} › ' + ${row}[${at}]?.textContent)`);
          await pressed(label, () => js(`void ${click}`));
          // What a list or a form offers is pressed too, each after the button that shows it.
          const offered = `document.querySelectorAll('#fmt-menu:not([hidden]) button[data-action]:not(:disabled)')`;
          // Read while the list is still open from the press above; the next call of `pressed`
          // closes it. An item without text goes by its title.
          const items = await js<readonly string[]>(`[...${offered}].map(item => item.textContent || item.title)`);
          for (const [place, words] of items.entries()) {
            // Button and item are clicked in one expression, since the list was put away before
            // this press and has to be opened again first.
            await pressed(`${label} › ${words}`, () => js(`void (${click}, ${offered}[${place}]?.click())`));
          }
        }
      }
      // Compared with an empty list, so that a failure prints every finding for this workbook at
      // once.
      assert.deepEqual(amiss, []);
    });
  }
});
