/** The boxes that a person types into or chooses from, in menus and in windows. */
import type { ElementId } from '../../bridge/names.ts';
import { el } from './elements.ts';

export function textBox(id: ElementId, value = '', placeholder = ''): HTMLInputElement {
  const box = el('input');
  Object.assign(box, { id, type: 'text', value, placeholder, spellcheck: false, autocomplete: 'off' });
  return box;
}

/** A box for a cell or a block of them, which a press on the sheet puts in. */
export function cellsBox(id: ElementId, value = '', placeholder = ''): HTMLInputElement {
  const box = textBox(id, value, placeholder);
  box.dataset['cells'] = '';
  return box;
}

/** The one that has the keyboard. */
export const cellsBoxNow = (): HTMLInputElement | null => {
  const { activeElement: box } = document;
  return box instanceof HTMLInputElement && box.dataset['cells'] !== undefined ? box : null;
};

/** A box of several lines. */
export function linesBox(id: ElementId, rows: number): HTMLTextAreaElement {
  const box = el('textarea');
  Object.assign(box, { id, rows, spellcheck: false, autocomplete: 'off' });
  return box;
}

/** A box for one number; the bounds guide its arrows and the spoken words, and refuse nothing. */
export function numberBox(
  id: ElementId,
  value: string,
  { min, max, step }: { readonly min: number; readonly max?: number; readonly step: number },
): HTMLInputElement {
  const box = el('input');
  Object.assign(box, { id, type: 'number', min: String(min), max: String(max ?? ''), step: String(step), value });
  return box;
}

export type Choices = readonly (readonly [value: string, words: string])[];

export function choiceBox(id: ElementId, choices: Choices = [], value?: string): HTMLSelectElement {
  const box = el('select');
  box.id = id;
  fillChoices(box, choices, value);
  return box;
}

/** Offers other choices, with one of them chosen; the first where none is named. */
export function fillChoices(box: HTMLSelectElement, choices: Choices, value = choices[0]?.[0]): void {
  box.replaceChildren(...choices.map(([value, words]) => new Option(words, value)));
  box.value = value ?? '';
}
