/**
 * The locks on the sheet shown and on the workbook's tabs: one window puts either on or takes it off, and the two buttons
 * say which of these they will do. Such a lock keeps from mistakes; the password that keeps a whole file secret is asked
 * for elsewhere. What is typed here leaves the boxes as it is read, and nothing on the page keeps it.
 */
import { tipWithExcel } from '../../bridge/actions.ts';
import type { LocksView } from '../../bridge/types.ts';
import { aside, drawnBetween, qor } from '../app/bridge.ts';
import { type OnSheet, read } from '../app/command.ts';
import { shownNow } from '../app/current.ts';
import { $, el, say } from '../app/elements.ts';
import { choiceBox, textBox } from '../app/inputs.ts';
import { refuse } from '../app/note.ts';
import { state } from '../app/state.ts';
import type { Feature } from '../app/types.ts';
import { field, press, room, words } from './parts.ts';
import { pageWindow } from './window.ts';

/** What a sheet's lock may still let anyone do: Excel's name for it, and the window's words. */
const ALLOW_WORDS: readonly (readonly [key: string, words: string])[] = [
  ['formatCells', "Change cells' looks"],
  ['formatColumns', 'Change columns'],
  ['formatRows', 'Change rows'],
  ['insertColumns', 'Put in columns'],
  ['insertRows', 'Put in rows'],
  ['insertHyperlinks', 'Put in links'],
  ['deleteColumns', 'Take out columns'],
  ['deleteRows', 'Take out rows'],
  ['sort', 'Sort'],
  ['autoFilter', 'Sift'],
  ['pivotTables', 'Use summary tables'],
  ['objects', 'Change pictures, shapes and notes'],
  ['scenarios', 'Change saved cases'],
];

/**
 * The two words are also keys: openLocker picks its part of the answer about locks by them, and
 * refreshLocks its row of BUTTONS.
 */
type Which = 'sheet' | 'book';

/**
 * Fixed when the window opens. keepLock works from this and not from what is shown later, so the
 * lock goes to the sheet the window was opened for, and whether it locks or unlocks is settled by
 * then.
 */
type Form = {
  readonly chosen: OnSheet;
  readonly which: Which;
  /** The lock is on, and the window takes it off. */
  readonly unlocking: boolean;
  /** It was put on with a password. */
  readonly password: boolean;
  /** What a sheet's last lock let through. */
  readonly allow: readonly string[];
  readonly select: LocksView['sheet']['select'];
};

/**
 * The box starts as a plain text box and is turned into one that hides its text. "new-password"
 * tells the browser that no saved password is wanted here.
 */
function passwordBox(id: 'locker-password' | 'locker-again'): HTMLInputElement {
  const box = textBox(id);
  Object.assign(box, { type: 'password', maxLength: 255, autocomplete: 'new-password' });
  return box;
}

/**
 * The order matters: keepLock takes the first as the password and the second as its repeat. Both
 * are looked up at each call, so this can be used only once the window's body is made.
 */
const boxes = () => [$<HTMLInputElement>('locker-password'), $<HTMLInputElement>('locker-again')] as const;

/**
 * Runs at three moments: as the window is drawn, as it closes, and as soon as keepLock has read
 * the values. A password is thus not carried from one opening to the next.
 */
function emptied(): void {
  for (const box of boxes()) box.value = '';
}

const locker = pageWindow<Form>({
  id: 'locker',
  heading: ['locker-head', 'Lock'],
  about: 'sheet',
  said: 'locker-said',
  // Builds the parts once for all four uses of the window, and draw then hides what a use does not
  // need. What only a sheet's lock has sits in one room, so that a single switch hides it. The set
  // of ticks is left empty here, as draw fills it.
  make: () => {
    const ofSheet = room('locker-sheet-only');
    const selects = [
      ['all', 'Every cell'],
      ['unlocked', 'Only cells not locked'],
      ['none', 'None'],
    ] as const;
    const allow = el('fieldset', 'cv-ticks');
    allow.id = 'locker-allow';
    const open =
      'Cells that stay open are marked first: choose them, then “Not locked” under “Cells when locked”, on the tab Save.';
    ofSheet.append(words(open), field('Cells that can be chosen', choiceBox('locker-select', selects)), allow);
    return {
      body: [
        words('', 'locker-what'),
        field('', passwordBox('locker-password'), 'locker-password-label'),
        field('The password again', passwordBox('locker-again'), 'locker-again-label'),
        ofSheet,
      ],
      close: press('Close', 'window-close', 'locker-close'),
      main: press('Lock it', 'locker-keep'),
    };
  },
  // For a sheet locked without a password, the heading is "Unlock sheet", both password boxes and
  // the sheet's choices are hidden, and only the button is left to press. For tabs not yet locked,
  // both password boxes show and the sheet's choices do not.
  draw: form => {
    const { which, unlocking, password, allow, select } = form;
    $('locker-head').textContent = `${unlocking ? 'Unlock' : 'Lock'} ${which === 'sheet' ? 'sheet' : 'the tabs'}`;
    $('locker-what').textContent = whatWords(form);
    emptied();
    $('locker-password-label').textContent = unlocking ? 'Its password' : 'Password (if you like)';
    // A lock without a password has none to ask for. The hidden box stays empty, so keepLock then
    // sends an empty password.
    for (const id of ['locker-password-label', 'locker-password'] as const) $(id).hidden = unlocking && !password;
    for (const id of ['locker-again-label', 'locker-again'] as const) $(id).hidden = unlocking;
    $('locker-sheet-only').hidden = unlocking || which === 'book';
    $<HTMLSelectElement>('locker-select').value = select;
    // The ticks are made anew at each drawing, so none lingers from the last sheet. Each box's
    // value is Excel's name for the right, which keepLock reads back: with allow as ['sort'], only
    // "Sort" starts ticked.
    $('locker-allow').replaceChildren(
      el('legend', null, 'Still let anyone'),
      ...ALLOW_WORDS.map(([value, says]) => {
        const [row, box] = [el('label', 'cv-tick-row'), el('input')];
        Object.assign(box, { type: 'checkbox', value, checked: allow.includes(value) });
        row.append(box, says);
        return row;
      }),
    );
    $('locker-keep').textContent = unlocking ? 'Unlock it' : 'Lock it';
  },
  closed: emptied,
});

/**
 * The sheet is named from the workbook as it is at drawing, or called "this sheet" when no name is
 * found. A sheet Prices locked with a password gives: "Prices" is locked with a password.
 */
function whatWords({ which, unlocking, password, chosen }: Form): string {
  const name = state.book?.sheets[chosen.sheet]?.name;
  const sheet = name === undefined ? 'this sheet' : `"${name}"`;
  const how = password ? ' with a password' : '';
  if (which === 'book') {
    return unlocking
      ? `The workbook's tabs are locked${how}.`
      : "Lock the workbook's tabs: no sheet can be added, taken away, renamed, moved, hidden, shown or painted.";
  }
  return unlocking
    ? `${sheet} is locked${how}.`
    : `Lock ${sheet}: its locked cells — every cell, unless marked not locked — cannot be changed.`;
}

/**
 * Gives the action for one of the two buttons. Whether the window will lock or unlock is read
 * afresh here, not taken from the button's words, which may lag behind. A reason why not is told
 * before any window opens.
 */
const openLocker = (which: Which) => async (): Promise<void> => {
  const found = await read(({ book, sheet }) => qor.locksOf(book, sheet));
  if (!found) return;
  const { on, password, why } = found[which];
  if (why !== null) return refuse(why);
  // These are the sheet's even when the tabs are meant: the form must have them, though draw then
  // hides them.
  const { allow, select } = found.sheet;
  locker.open({ chosen: found.chosen, which, unlocking: on, password, allow, select });
};

const keepLock = locker.whileOpen(async form => {
  const [password, again] = boxes().map(box => box.value) as [string, string];
  // Only locking asks twice. Two empty boxes are the same, so they pass and make a lock without a
  // password. This comes before the boxes are emptied, so the first password need not be typed
  // again.
  if (!form.unlocking && password !== again)
    return locker.refuse('The two passwords are not the same.', 'locker-again');
  // Ticks and password are read before the change begins, as its first step empties the boxes.
  const ticked = [...$('locker-allow').querySelectorAll<HTMLInputElement>(':checked')].map(box => box.value);
  const select = $<HTMLSelectElement>('locker-select').value as Form['select'];
  const made = await locker.change(() => {
    emptied();
    // Guessing is slow on purpose, and the file says how slow.
    if (password !== '') locker.say(form.unlocking ? 'Checking the password…' : 'Locking…');
    const { book, sheet } = form.chosen;
    if (form.which === 'sheet') {
      return form.unlocking
        ? qor.unlockSheet(book, sheet, password)
        : qor.lockSheet(book, sheet, { password, select, allow: ticked });
    }
    // The tabs' lock takes a password alone: what was ticked and chosen belongs to sheets.
    return form.unlocking ? qor.unlockBook(book, sheet, password) : qor.lockBook(book, sheet, { password });
  });
  // A password can take long to check, and by then the window may be closed or opened for
  // something else. The caret is moved only if this same form is still there and has a password
  // box to type in.
  if (made) locker.close();
  else if (locker.form() === form && !$('locker-password').hidden) $('locker-password').focus();
});

// ---- The buttons, and what a lock says besides ------------------------------------------------------------------------------------

/** What each says while its lock is on and while it is off, its tip, and the command that Excel has for it. */
const BUTTONS = {
  sheet: {
    on: ['Unlock sheet…', 'Unlock this sheet — with its password, if it has one', 'unlock-sheet'],
    off: [
      'Lock sheet…',
      'Lock this sheet, so its locked cells cannot be changed — with a password, if you like',
      'lock-sheet-open',
    ],
  },
  book: {
    on: ['Unlock the tabs…', "Unlock the workbook's tabs — with their password, if they have one", 'lock-book-open'],
    off: [
      'Lock the tabs…',
      "Lock the workbook's tabs, so no sheet can be added, taken away, renamed, moved, hidden, shown or painted",
      'lock-book-open',
    ],
  },
} as const;

/**
 * Sets the words and tips of both buttons and the note about choosing cells. It runs when a sheet
 * is shown and after changes, which is how the buttons follow a lock put on here as well as an
 * Undo; keepLock does not touch them.
 */
async function refreshLocks(): Promise<void> {
  const { book, sheet, sheetView } = state;
  if (book === null || sheet === null || sheetView === null) return;
  // Taken before the wait, so that an answer about a sheet no longer shown is dropped and not
  // written over the new sheet's. A failed answer leaves the buttons as they were.
  const still = shownNow('sheet');
  const locks = await aside.locksOf(book.bookId, sheet);
  if (!still() || !locks.ok) return;
  for (const [id, which] of [['rb-lock-sheet', 'sheet'] as const, ['rb-lock-book', 'book'] as const]) {
    const [says, tip, command] = BUTTONS[which][locks[which].on ? 'on' : 'off'];
    $(id).textContent = says;
    $(id).title = tipWithExcel(tip, command);
  }
  // The note is needed only when a lock is on and narrows what can be chosen. In other cases an
  // empty text takes away what an earlier sheet left.
  const { on, select } = locks.sheet;
  const chosen = select === 'none' ? 'no cell' : 'only its cells not locked';
  say(
    'sheet-lock-said',
    on && select !== 'all'
      ? `This sheet's lock lets ${chosen} be chosen. Excel keeps to that; here every cell can still be chosen, though a locked one is not changed.`
      : '',
  );
}

export const lockerFeature: Feature = {
  windows: [locker],
  actions: {
    'lock-sheet-open': openLocker('sheet'),
    'lock-book-open': openLocker('book'),
    'locker-keep': keepLock,
  },
  follows: { sheetShown: refreshLocks, changed: drawnBetween(refreshLocks) },
};
