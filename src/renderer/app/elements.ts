/**
 * How the page makes and finds its elements. Every text is set as a node's text and every element made by itself: no
 * string is ever read as markup, because any name, cell or sentence may hold what other people wrote.
 */
import type { ElementId } from '../../bridge/names.ts';
import { DRAWINGS } from './icons.ts';

/** The element with that id; the document and the modules that build parts of it hold every id they name. */
export function $<Kind extends HTMLElement = HTMLElement>(id: ElementId): Kind {
  const found = document.getElementById(id);
  if (found === null) throw new Error(`elements: the page has no #${id}`);
  return found as Kind;
}

export function el<Tag extends keyof HTMLElementTagNameMap>(
  tag: Tag,
  cls?: string | null,
  text?: string | number | null,
): HTMLElementTagNameMap[Tag] {
  const element = document.createElement(tag);
  if (cls) element.className = cls;
  if (text !== undefined && text !== null) element.textContent = String(text);
  return element;
}

/** A control: pressed, its action and data reach the page's one door without a listener of its own. */
export function button(
  label: string,
  action: string,
  data: Readonly<Record<string, string | number>> = {},
  cls = 'btn btn-quiet btn-sm',
): HTMLButtonElement {
  const made = el('button', cls, label);
  made.type = 'button';
  made.dataset['action'] = action;
  for (const [name, value] of Object.entries(data)) made.dataset[name] = String(value);
  return made;
}

const SVG = 'http://www.w3.org/2000/svg';

/** A line drawing in the colour of the text it stands beside; an unknown name gives an empty one. */
export function icon(name: string, cls = 'ico'): SVGSVGElement {
  const svg = document.createElementNS(SVG, 'svg');
  const looks = { viewBox: '0 0 24 24', fill: 'none', stroke: 'currentColor', 'stroke-width': '1.75' };
  const ends = { 'stroke-linecap': 'round', 'stroke-linejoin': 'round', 'aria-hidden': 'true', class: cls };
  for (const [key, value] of Object.entries({ ...looks, ...ends })) svg.setAttribute(key, value);
  for (const { tag, attrs } of DRAWINGS.get(name) ?? []) {
    const part = document.createElementNS(SVG, tag);
    for (const [key, value] of Object.entries(attrs)) part.setAttribute(key, value);
    svg.append(part);
  }
  return svg;
}

/** Shows an element with a text, or hides it emptied. */
export function say(id: ElementId, text: string | null | undefined): void {
  const line = $(id);
  line.textContent = text ?? '';
  line.hidden = !text;
}

export const isShown = (id: ElementId): boolean => document.getElementById(id)?.hidden === false;
