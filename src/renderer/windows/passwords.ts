/**
 * The two boxes about a workbook's password: typing it to open one, and putting one on. What is typed goes to the main
 * process and nowhere else: each box is emptied as soon as its text has been read, and nothing here keeps it.
 */
import type { OpenAnswer, OpenRefusal } from '../../bridge/types.ts';
import { qor } from '../app/bridge.ts';
import { showState } from '../app/changes.ts';
import { shownNow } from '../app/current.ts';
import { $, say } from '../app/elements.ts';
import { note } from '../app/note.ts';
import { focusGrid } from '../app/sheetgrid.ts';
import { state } from '../app/state.ts';
import type { Feature } from '../app/types.ts';
import { hideWindow, showWindow } from '../app/windows.ts';

type Locked = Extract<OpenRefusal, { readonly locked: true }>;

/** What an answer of `unlock` is handed to: the page's one way of showing what an open came to. */
let hand: (result: OpenAnswer) => Promise<void> = async () => {};

export function askPassword({ handle, label, reason }: Locked, opened: typeof hand): void {
  hand = opened;
  state.unlock = { handle };
  $('unlock-about').textContent =
    `${label} is locked with a password. Type it to open the workbook — it is kept only while the workbook is open.`;
  say('unlock-why', reason);
  empty('unlock-password');
  showWindow('unlock', 'unlock-password');
}

function empty(...boxes: readonly string[]): void {
  for (const box of boxes) $<HTMLInputElement>(box).value = '';
}

function take(box: string): string {
  const { value } = $<HTMLInputElement>(box);
  empty(box);
  return value;
}

export function closeUnlock(): void {
  hideWindow('unlock');
  empty('unlock-password');
  state.unlock = null;
}

export async function unlockNow(): Promise<void> {
  const asked = state.unlock;
  if (asked === null) return;
  const answer = await qor.unlock(asked.handle, take('unlock-password'));
  // Cancelled meanwhile, or asked about another file: the workbook still opens when the main process opened it.
  if (state.unlock !== asked && !answer.opened) return;
  if (answer.opened === false && 'locked' in answer) {
    askPassword(answer, hand);
    return;
  }
  closeUnlock();
  await hand(answer);
}

export function openLock(): void {
  const { book, sheet } = state;
  if (book === null || book.readOnly) return;
  state.lock = { book, sheet };
  $('lock-about').textContent = book.locked
    ? 'This workbook is locked with a password. Type a new one to change it, or take it off. Either is written when you save.'
    : 'Saving locks the workbook: nobody can open the file without this password — this app included. Keep it somewhere safe.';
  $('lock-off').hidden = !book.locked;
  $('lock-apply').textContent = book.locked ? 'Change it' : 'Lock it';
  say('lock-why', null);
  empty('lock-password', 'lock-again');
  showWindow('lock', 'lock-password');
}

export function closeLock(): void {
  const wasOpen = state.lock !== null;
  hideWindow('lock');
  empty('lock-password', 'lock-again');
  state.lock = null;
  if (wasOpen) focusGrid();
}

export async function setLock(off: boolean): Promise<void> {
  const { book, lock } = state;
  if (book === null || lock === null) return;
  const [typed, again] = ['lock-password', 'lock-again'].map(id => $<HTMLInputElement>(id).value);
  if (!off && typed !== again) {
    say('lock-why', 'The two passwords are not the same. Type it again in both.');
    return;
  }
  empty('lock-password', 'lock-again');
  const still = shownNow('book');
  const answer = await qor.setLock(book.bookId, off ? null : typed!);
  if (!still()) return;
  if (!answer?.ok) {
    say('lock-why', answer?.why ?? 'The password could not be set.');
    return;
  }
  book.locked = answer.locked;
  if (typeof answer.dirty === 'boolean') state.dirty = answer.dirty;
  closeLock();
  showState();
  note(answer.says);
}

/** Enter and Escape belong to the boxes themselves. */
function boxKeys(box: string, keep: () => unknown, close: () => void): void {
  $(box).addEventListener('keydown', event => {
    const run = { Enter: keep, Escape: close }[event.key];
    if (run === undefined) return;
    event.preventDefault();
    run();
  });
}

export const passwordsFeature: Feature = {
  actions: {
    'unlock-open': unlockNow,
    'unlock-cancel': closeUnlock,
    'lock-open': openLock,
    'lock-apply': () => setLock(false),
    'lock-off': () => setLock(true),
    'lock-cancel': closeLock,
  },
  follows: {
    bookLeft: () => {
      if (state.lock !== null) closeLock();
    },
  },
  starts: () => {
    boxKeys('unlock-password', unlockNow, closeUnlock);
    for (const box of ['lock-password', 'lock-again']) boxKeys(box, () => setLock(false), closeLock);
  },
};
