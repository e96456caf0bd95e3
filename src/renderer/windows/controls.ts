/** Controls that write what a person sets into the record that a window is drawn from. */
import type { ElementId } from '../../bridge/names.ts';
import { type Choices, choiceBox, textBox } from '../app/inputs.ts';
import { tickRow } from './parts.ts';

/** A tick box that says what it holds. */
export function tick(id: ElementId, words: string, now: boolean, set: (ticked: boolean) => void): HTMLElement {
  const row = tickRow(id, words, now);
  const box = row.querySelector('input')!;
  box.addEventListener('change', () => set(box.checked));
  return row;
}

export function choice(id: ElementId, choices: Choices, now: string, set: (value: string) => void): HTMLSelectElement {
  const box = choiceBox(id, choices, now);
  box.addEventListener('change', () => set(box.value));
  box.addEventListener('keydown', event => goOn(box, event));
  return box;
}

/** The letters typed into a list last. */
let letters = { id: '', text: '', at: 0 };
/** In milliseconds, as the browser has it. */
const PAUSE = 1000;

/**
 * A list finds its words by the letters typed, and forgets them when the form is drawn anew, as it is after each. From the
 * second letter on they are looked for here.
 */
function goOn(box: HTMLSelectElement, event: KeyboardEvent): void {
  const { key, ctrlKey, altKey, metaKey, timeStamp: at } = event;
  if (key.length !== 1 || ctrlKey || altKey || metaKey) return;
  const before = letters.id === box.id && at - letters.at < PAUSE ? letters.text : '';
  letters = { id: box.id, text: before + key.toLowerCase(), at };
  const found = [...box.options].find(({ text }) => text.toLowerCase().startsWith(letters.text));
  if (before === '' || !found) return;
  event.preventDefault();
  if (found.selected) return;
  box.value = found.value;
  box.dispatchEvent(new Event('change', { bubbles: true }));
}

export function typed(id: ElementId, now: string, set: (value: string) => void, placeholder = ''): HTMLInputElement {
  const box = textBox(id, now, placeholder);
  box.addEventListener('input', () => set(box.value));
  return box;
}

// --- The same for one member of a record; `then` follows once a person has set it -----------------------------------------

export function tickOf<Key extends string>(
  id: ElementId,
  words: string,
  record: { [Name in Key]: boolean },
  key: Key,
  then = () => {},
): HTMLElement {
  return tick(id, words, record[key], ticked => {
    record[key] = ticked;
    then();
  });
}

export function choiceOf<Key extends string, Of extends { [Name in Key]: string }>(
  id: ElementId,
  record: Of,
  key: Key,
  choices: readonly (readonly [value: Of[Key], words: string])[],
  then = () => {},
): HTMLSelectElement {
  return choice(id, choices, record[key], value => {
    record[key] = value as Of[Key];
    then();
  });
}

export function typedOf<Key extends string>(
  id: ElementId,
  record: { [Name in Key]: string },
  key: Key,
  placeholder = '',
  then = () => {},
): HTMLInputElement {
  const set = (value: string): void => {
    record[key] = value;
    then();
  };
  return typed(id, record[key], set, placeholder);
}
