/**
 * Keys pressed faster than the page can place them. While a typed value is on its way, or a cell's text is asked for, what
 * is pressed next belongs to a cell that is not there yet: it waits here and is then pressed in its order, and so is the
 * mouse on the cells, so that nobody has to work slower than the workbook is worked out.
 */
import { qor } from '../bridge.ts';
import { sheetComing } from '../current.ts';
import { $ } from '../elements.ts';
import { gridFocused } from '../sheetgrid.ts';
import { state } from '../state.ts';

let waiting: (KeyboardEvent | MouseEvent)[] = [];
/** Whoever holds the keys now; a later holder takes over what waits. */
let holder: object | null = null;
/** Who has them back from every later holder: another workbook is on its way, and what is typed is for that one. */
let lasting: object | null = null;
/** Who waits for a command that Escape does not end: it is for what the command brings. */
let commanding: object | null = null;
/** How many keys of the application menu are on their way: a click after them is none of theirs. */
let menuKeys = 0;

const NAMED = /^(?:Enter|Tab|Escape|Backspace|Delete|F2|Home|End|PageUp|PageDown|Arrow(?:Up|Down|Left|Right))$/;

/** With Ctrl they go far on the sheet. */
const GOES = /^(?:Home|End|Arrow(?:Up|Down|Left|Right))$/;

const MODIFIER = /^(?:Control|Alt|AltGraph|Shift|Meta|CapsLock)$/;

const CARET: ReadonlyMap<string, readonly [way: string, by: string]> = new Map([
  ['ArrowLeft', ['backward', 'character']],
  ['ArrowRight', ['forward', 'character']],
  ['Home', ['backward', 'lineboundary']],
  ['End', ['forward', 'lineboundary']],
]);

const isCommand = (event: KeyboardEvent): boolean =>
  (event.ctrlKey || event.altKey || event.metaKey) && !event.getModifierState('AltGraph');

/** Presses a key on what has the keyboard now. For a key made by a script the browser itself does nothing. */
function press(event: KeyboardEvent): void {
  const { key, code, shiftKey } = event;
  // AltGr counts as Ctrl and Alt, and writes a character all the same.
  const isHeld = isCommand(event);
  const held = { shiftKey, ctrlKey: isHeld && event.ctrlKey, altKey: isHeld && event.altKey };
  const target = document.activeElement ?? document.body;
  const again = new KeyboardEvent('keydown', { key, code, ...held, bubbles: true, cancelable: true });
  const isBox = target.matches('textarea, input');
  if (isBox && held.ctrlKey && key === 'a') document.execCommand('selectAll');
  else if (!target.dispatchEvent(again) || isHeld) return;
  else if (!isBox) {
    if (key === 'Enter' && target instanceof HTMLButtonElement) target.click();
  } else if (key.length === 1) document.execCommand('insertText', false, key);
  else if (key === 'Backspace') document.execCommand('delete');
  else if (key === 'Delete') document.execCommand('forwardDelete');
  else if (CARET.has(key)) getSelection()?.modify(shiftKey ? 'extend' : 'move', ...CARET.get(key)!);
}

/** Presses, moves or lets go of the mouse where it was, on what is there by now. */
function point(event: MouseEvent): void {
  const { type, clientX, clientY, button, buttons, detail, shiftKey, ctrlKey, altKey } = event;
  const target = document.elementFromPoint(clientX, clientY) ?? $('grid');
  const how = { clientX, clientY, button, buttons, detail, shiftKey, ctrlKey, altKey, view: window };
  target.dispatchEvent(new MouseEvent(type, { ...how, bubbles: true, cancelable: true }));
}

export type Hold = {
  /** Presses what waits, as far as nobody else holds the keys by then. */
  readonly replay: () => void;
  /** Forgets it: the cell that was typed into stays where it is. */
  readonly drop: () => void;
};

export function holdKeys({ lasts = false, commands = false } = {}): Hold {
  const own = {};
  holder = own;
  if (commands) commanding = own;
  if (lasts) lasting = own;
  const isMine = (): boolean => holder === own || lasting === own;
  const letGo = (): void => {
    if (lasting === own) lasting = null;
    holder = lasting;
  };
  return {
    replay: () => {
      if (!isMine()) return;
      letGo();
      while (holder === null && waiting.length > 0) {
        const event = waiting.shift()!;
        if (event instanceof MouseEvent) point(event);
        else press(event);
      }
    },
    drop: () => {
      waiting = [];
      if (isMine()) letGo();
    },
  };
}

/** Resolves once a press on the cells that still waits has chosen them: a button pressed after it is about those. Null for none. */
export function cellsAwaited(): Promise<void> | null {
  const waits = (): boolean => waiting.some(event => event instanceof MouseEvent);
  if (!waits()) return null;
  return new Promise(resolve => {
    const look = () => (waits() ? setTimeout(look, 10) : resolve());
    look();
  });
}

/**
 * What is pressed until a command is done is for the cells it chooses, or the sheet it shows. So it is of what is no command,
 * but there Escape lets go of it.
 */
export async function keysAfter<Result>(run: () => Promise<Result>, commands = true): Promise<Result> {
  const hold = holdKeys({ commands });
  try {
    return await run();
  } finally {
    // Only after whoever waits for it has gone on.
    setTimeout(hold.replay);
  }
}

/**
 * A key of the application menu comes back to the page by way of the main process. Whatever is typed after it waits until
 * it is here: an answer to a question asked later says that it is. `put` resolves once a text on its way is in.
 */
function waitForMenu(event: KeyboardEvent, put: () => Promise<unknown>): void {
  const { book, editing } = state;
  const isMenuKey = isCommand(event) ? !MODIFIER.test(event.key) : /^F\d+$/.test(event.key);
  if (!isMenuKey || event.defaultPrevented || book === null || !(gridFocused() || editing?.committing)) return;
  const hold = holdKeys({ commands: true });
  menuKeys++;
  // The menu hears of the key after every listener of the page.
  setTimeout(async () => {
    await qor.calcMode(book.bookId).catch(() => null);
    menuKeys--;
    await put();
    hold.replay();
  });
}

export function listenAhead(put: () => Promise<unknown>): void {
  const takes = (target: Element) =>
    target.closest(
      '#grid, #cell-editor, #cellbar-input, #cellbar-ref:read-only, #tab-rename:read-only, [aria-busy="true"]',
    ) ||
    target === document.body ||
    (lasting !== null && !target.matches('input, textarea, select'));
  document.addEventListener(
    'keydown',
    event => {
      // Once something waits, what follows waits behind it, also in a box that a menu's key has opened since.
      if (holder === null || (waiting.length === 0 && !takes(event.target as Element))) return;
      if (event.key === 'Escape' && holder !== commanding) {
        holder = lasting;
        waiting = [];
        return;
      }
      const types = isCommand(event)
        ? event.ctrlKey && !event.altKey && GOES.test(event.key)
        : event.key.length === 1 || NAMED.test(event.key);
      // A command goes at once, but never before what was typed before it.
      if (event.isComposing || MODIFIER.test(event.key) || !(types || waiting.length > 0)) return;
      event.preventDefault();
      event.stopPropagation();
      waiting.push(event);
    },
    true,
  );
  window.addEventListener('keydown', event => waitForMenu(event, put));
  // A picker or a question has come before the workbook: what was typed until then was for that.
  window.addEventListener('blur', () => {
    if (lasting !== null) waiting = [];
  });
  // What was typed before a click goes first: the click would leave the cell it is for. A click on a text that is on its way
  // is for the cell under it, and one on a sheet that is being left for the sheet that comes.
  let isPressed = false;
  const waits = (event: MouseEvent): void => {
    const { type, target } = event;
    const begins = type === 'mousedown' || type === 'dblclick';
    const isLeaving = begins && target === $('cell-editor') && state.editing?.committing === true;
    const isOurs = begins ? isLeaving || $('grid').contains(target as Element) : isPressed;
    if (type !== 'mousemove') isPressed = false;
    const isEarly = isLeaving || sheetComing() !== null || (menuKeys > 0 && event.button === 0);
    // Who chooses a cell while a command is on its way types there.
    if (begins && isOurs && !isEarly && waiting.length === 0 && holder === commanding) holder = lasting;
    if (holder === null || !isOurs || (waiting.length === 0 && !isEarly)) return;
    event.preventDefault();
    event.stopPropagation();
    if (type === 'mousedown') isPressed = true;
    if (event.type === 'mousemove' && waiting.at(-1)?.type === 'mousemove') waiting.pop();
    waiting.push(event);
  };
  for (const type of ['mousedown', 'mousemove', 'mouseup', 'dblclick'] as const) {
    window.addEventListener(type, waits, true);
  }
}
