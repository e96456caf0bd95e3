/**
 * What windows are put together from, beside the boxes of `app/inputs.ts`, the list of `list.ts` and the colours of
 * `app/ribbon/colours.ts`. Everything is made with its id and found again by it, and filled where the window is drawn.
 */
import type { ActionName } from '../../bridge/actions.ts';
import type { ElementId } from '../../bridge/names.ts';
import { arrowKeys } from '../app/arrows.ts';
import { button, el } from '../app/elements.ts';
import type { Choices } from '../app/inputs.ts';

/** A button of a window. Where its action has another name than the button, both are given. */
export function press(words: string, action: ActionName, id: ElementId | ActionName = action): HTMLButtonElement {
  const made = button(words, action);
  made.id = id;
  return made;
}

/** A line of words; with an id, filled where the window is drawn. */
export function words(text: string, id?: ElementId): HTMLElement {
  const made = el('p', null, text);
  if (id) made.id = id;
  return made;
}

/** A part of a window that is filled where it is drawn, its rows standing as the window's own do. */
export function room(id: ElementId): HTMLElement {
  const made = el('div', 'cv-fields');
  made.id = id;
  return made;
}

/** A label and its box, or a row of buttons. The label gets an id where it changes or goes. */
export function field(label: string, box: HTMLElement, labelId?: ElementId): DocumentFragment {
  const name = el('label', 'cv-label', label);
  name.htmlFor = box.id;
  if (labelId) name.id = labelId;
  const row = document.createDocumentFragment();
  row.append(name, box);
  return row;
}

/** A tick box and its words. */
export function tickRow(id: ElementId, words: string, ticked = false): HTMLLabelElement {
  const row = el('label', 'cv-tick-row');
  const box = el('input');
  Object.assign(box, { id, type: 'checkbox', checked: ticked });
  row.htmlFor = id;
  row.append(box, words);
  return row;
}

/** Tabs over a part of the window: an arrow key shows the next. The window is drawn again by what their action does. */
export function tabStrip(id: ElementId, label: string): HTMLElement {
  const strip = el('div', 'cv-tabs');
  strip.id = id;
  strip.role = 'tablist';
  strip.ariaLabel = label;
  arrowKeys(strip, { press: true });
  return strip;
}

export function fillTabs(strip: HTMLElement, action: ActionName, tabs: Choices, now: string): void {
  const made = tabs.map(([tab, words]) => {
    const one = button(words, action, { tab }, 'cv-tabs-tab');
    one.role = 'tab';
    one.ariaSelected = String(tab === now);
    return one;
  });
  strip.replaceChildren(...made);
}

/** Buttons in a row that belong together, walked with the arrow keys: one stop of the Tab key. */
export function buttonRow(id: ElementId, label: string, cls = 'cv-buttons'): HTMLElement {
  const row = el('div', cls);
  row.id = id;
  row.role = 'group';
  row.ariaLabel = label;
  arrowKeys(row);
  return row;
}
