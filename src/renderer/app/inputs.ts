/** The boxes that a person types into or chooses from, in menus and in windows. */
import { figureTyped } from '../../bridge/figures.ts';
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

/**
 * A box for one number; the bounds guide its arrow keys and the spoken words, and refuse nothing. What is typed is read by
 * `numberIn`: the browser's own boxes for numbers drop the comma that many people write decimals with.
 */
export function numberBox(
  id: ElementId,
  value: string,
  { min, max = Number.POSITIVE_INFINITY, step }: { readonly min: number; readonly max?: number; readonly step: number },
): HTMLInputElement {
  const box = textBox(id, value);
  Object.assign(box, { inputMode: 'decimal', role: 'spinbutton', ariaValueMin: String(min) });
  if (Number.isFinite(max)) box.ariaValueMax = String(max);
  box.addEventListener('keydown', event => {
    const way = { ArrowUp: 1, ArrowDown: -1 }[event.key];
    if (way === undefined || event.ctrlKey || event.altKey || event.isComposing) return;
    event.preventDefault();
    const now = numberIn(box) || 0;
    box.value = String(Math.min(max, Math.max(min, Number((now + way * step).toPrecision(12)))));
    box.dispatchEvent(new Event('input', { bubbles: true }));
  });
  return box;
}

/** Not a number where nothing or no figure is typed. */
export const numberIn = ({ value }: HTMLInputElement): number => figureTyped(value);

/** The first box for a number that holds something else. */
export const noNumber = (part: HTMLElement): HTMLInputElement | undefined =>
  [...part.querySelectorAll<HTMLInputElement>('input[role="spinbutton"]')].find(
    box => !box.disabled && box.value.trim() !== '' && Number.isNaN(numberIn(box)),
  );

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
