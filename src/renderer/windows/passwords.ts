/**
 * The two windows about a workbook's password: typing it to open one, and putting one on. What is typed goes to the main
 * process and nowhere else: each box is emptied as soon as its text has been read, and nothing here keeps it.
 */
import type { OpenAnswer, OpenRefusal } from '../../bridge/types.ts';
import { qor } from '../app/bridge.ts';
import { showState } from '../app/changes.ts';
import { shownNow } from '../app/current.ts';
import { $ } from '../app/elements.ts';
import { passwordBox } from '../app/inputs.ts';
import { note } from '../app/note.ts';
import { state } from '../app/state.ts';
import type { Feature, ShownBook } from '../app/types.ts';
import { field, press, words } from './parts.ts';
import { pageWindow } from './window.ts';

type PasswordBox = 'unlock-password' | 'lock-password' | 'lock-again';

function empty(...boxes: readonly PasswordBox[]): void {
  for (const box of boxes) $<HTMLInputElement>(box).value = '';
}

// --- Opening a locked workbook -------------------------------------------------------------------------------------

type Locked = Extract<OpenRefusal, { readonly locked: true }>;

/** `hand` is the page's one way of showing what an open came to. */
type Asked = Pick<Locked, 'handle' | 'label'> & { readonly hand: (result: OpenAnswer) => Promise<void> };

const unlock = pageWindow<Asked>({
  id: 'unlock',
  heading: ['unlock-title', 'This workbook is locked'],
  about: 'program',
  said: 'unlock-why',
  make: () => ({
    body: [words('', 'unlock-about'), field('Password', passwordBox('unlock-password'))],
    close: press('Cancel', 'unlock-cancel'),
    main: press('Open', 'unlock-open'),
  }),
  draw: ({ label }) => {
    $('unlock-about').textContent =
      `${label} is locked with a password. Type it to open the workbook — it is kept only while the workbook is open.`;
    empty('unlock-password');
  },
});

export function askPassword({ handle, label, reason }: Locked, hand: Asked['hand']): void {
  unlock.open({ handle, label, hand });
  if (reason) unlock.refuse(reason, 'unlock-password');
}

async function unlockNow(): Promise<void> {
  const asked = unlock.held();
  if (asked === null) return;
  const answer = await unlock.once(() => {
    const { value } = $<HTMLInputElement>('unlock-password');
    empty('unlock-password');
    return qor.unlock(asked.handle, value);
  });
  // Cancelled meanwhile, or asked about another file: the workbook still opens when the main process opened it.
  if (answer === null || (unlock.held() !== asked && !answer.opened)) return;
  if (answer.opened === false && 'locked' in answer) {
    askPassword(answer, asked.hand);
    return;
  }
  unlock.close();
  await asked.hand(answer);
}

// --- Putting a password on -----------------------------------------------------------------------------------------

const lock = pageWindow<ShownBook>({
  id: 'lock',
  heading: ['lock-title', 'Lock with a password'],
  about: 'workbook',
  said: 'lock-why',
  make: () => ({
    body: [
      words('', 'lock-about'),
      field('Password', passwordBox('lock-password', true)),
      field('Type it again', passwordBox('lock-again', true)),
    ],
    aside: [press('Take the password off', 'lock-off')],
    close: press('Cancel', 'lock-cancel'),
    main: press('Lock it', 'lock-apply'),
  }),
  draw: ({ locked }) => {
    $('lock-about').textContent = locked
      ? 'This workbook is locked with a password. Type a new one to change it, or take it off. Either is written when you save.'
      : 'Saving locks the workbook: nobody can open the file without this password — this app included. Keep it somewhere safe.';
    $('lock-off').hidden = !locked;
    $('lock-apply').textContent = locked ? 'Change it' : 'Lock it';
    empty('lock-password', 'lock-again');
  },
});

async function setLock(off: boolean): Promise<void> {
  const book = lock.held();
  if (book === null) return;
  const [typed, again] = (['lock-password', 'lock-again'] as const).map(id => $<HTMLInputElement>(id).value);
  if (!off && typed !== again) {
    lock.refuse('The two passwords are not the same. Type it again in both.', 'lock-again');
    return;
  }
  const still = shownNow('book');
  const answer = await lock.once(() => {
    empty('lock-password', 'lock-again');
    return qor.setLock(book.bookId, off ? null : typed!);
  });
  if (answer === null || !still()) return;
  if (!answer.ok) {
    lock.refuse(answer.why ?? 'The password could not be set.');
    $('lock-password').focus();
    return;
  }
  book.locked = answer.locked;
  if (typeof answer.dirty === 'boolean') state.dirty = answer.dirty;
  lock.close();
  showState();
  note(answer.says);
}

export const passwordsFeature: Feature = {
  windows: [unlock, lock],
  actions: {
    'unlock-open': unlockNow,
    'unlock-cancel': unlock.close,
    'lock-open': () => {
      if (state.book && !state.book.readOnly) lock.open(state.book);
    },
    'lock-apply': () => setLock(false),
    'lock-off': () => setLock(true),
    'lock-cancel': lock.close,
  },
};
