/** The rows of the list tools' forms: every control writes into the record that the window is drawn from. */
import type { ElementId } from '../../bridge/names.ts';
import type { BlockInfo } from '../../bridge/types.ts';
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
  return box;
}

export function typed(id: ElementId, now: string, set: (value: string) => void, placeholder = ''): HTMLInputElement {
  const box = textBox(id, now, placeholder);
  box.addEventListener('input', () => set(box.value));
  return box;
}

/** "Region (A)" under headings, else "Column A". */
export const columnWords = ({ letter, heading }: BlockInfo['columns'][number], headings: boolean): string =>
  headings && heading !== '' ? `${heading} (${letter})` : `Column ${letter}`;
