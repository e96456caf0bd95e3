/**
 * A list of rows, however many: only those in sight are made. The arrow keys, Home, End, Page Up, Page Down and first
 * letters walk it. A row is a button that carries its action, or a label with a tick box: which of those are ticked is
 * kept by the window, as a row out of sight is not there.
 */
import type { ElementId } from '../../bridge/names.ts';
import { typedTo } from '../app/arrows.ts';
import { el } from '../app/elements.ts';

/** Every row's height; the style sheet has the same. */
const ROW = 28;
/** A list this short is made whole. */
const WHOLE = 200;
/** Rows made beyond what is in sight, so that scrolling shows none missing. */
const BEYOND = 12;

export type RowList<Row> = {
  readonly element: HTMLElement;
  /** Shows these rows, one of them chosen: that one is scrolled into sight when it is another than before. */
  readonly show: (rows: readonly Row[], chosen?: number) => void;
};

type ListMade<Row> = {
  readonly draw: (row: Row, at: number) => HTMLElement;
  /** What first letters are looked for in. */
  readonly words: (row: Row) => string;
  /** A row is chosen as the keyboard comes to it; else Enter, Space or a press does it. */
  readonly follows?: true;
};

export function rowList<Row>(id: ElementId, label: string, { draw, words, follows }: ListMade<Row>): RowList<Row> {
  let rows: readonly Row[] = [];
  let chosen = -1;
  /** How far it is scrolled: a browser forgets it of a list that is taken out and put in again. */
  let scrolled = 0;
  /** The rows made, by their place. */
  const made = new Map<number, HTMLElement>();
  const element = el('div', 'cv-list');
  const sheet = el('div', 'cv-list-rows');
  element.id = id;
  element.ariaLabel = label;
  element.dataset['walked'] = '';
  element.append(sheet);

  /** What of a row has the keyboard. */
  const controlOf = (row: HTMLElement): HTMLElement => row.querySelector('input') ?? row;
  const form = (): number => [...made].find(([, row]) => row.contains(document.activeElement))?.[0] ?? -1;

  function rowAt(at: number): HTMLElement {
    const known = made.get(at);
    if (known) return known;
    const row = draw(rows[at]!, at);
    row.classList.add('cv-list-row');
    row.style.top = `${at * ROW}px`;
    if (row.matches('button')) {
      row.role = 'option';
      row.ariaSelected = String(at === chosen);
    }
    row.ariaSetSize = String(rows.length);
    row.ariaPosInSet = String(at + 1);
    made.set(at, row);
    const after = [...made.keys()].filter(place => place > at);
    sheet.insertBefore(row, after.length > 0 ? made.get(Math.min(...after))! : null);
    return row;
  }

  function makeRows(): void {
    const whole = rows.length <= WHOLE;
    const first = whole ? 0 : Math.max(0, Math.floor(element.scrollTop / ROW) - BEYOND);
    const inSight = Math.ceil(element.clientHeight / ROW);
    const last = whole ? rows.length : Math.min(rows.length, first + inSight + 2 * BEYOND);
    // The row with the keyboard stays, wherever the list was scrolled to.
    const kept = form();
    for (const [at, row] of made) {
      if ((at >= first && at < last) || at === kept) continue;
      row.remove();
      made.delete(at);
    }
    for (let at = first; at < last; at += 1) rowAt(at);
  }

  function scrollTo(top: number): void {
    element.scrollTop = top;
    scrolled = element.scrollTop;
  }

  function reveal(at: number): void {
    const [top, height] = [at * ROW, element.clientHeight];
    if (top < scrolled) scrollTo(top);
    else if (top + ROW > scrolled + height) scrollTo(top + ROW - height);
  }

  function focus(at: number): void {
    if (rows[at] === undefined) return;
    reveal(at);
    makeRows();
    controlOf(rowAt(at)).focus({ preventScroll: true });
  }

  function show(next: readonly Row[], now = -1): void {
    const at = form();
    const moved = now !== chosen;
    rows = next;
    chosen = now;
    made.clear();
    sheet.replaceChildren();
    sheet.style.height = `${rows.length * ROW}px`;
    scrollTo(scrolled);
    if (moved && now >= 0) reveal(now);
    makeRows();
    element.role = sheet.querySelector('[role="option"]') ? 'listbox' : 'group';
    if (at >= 0) focus(Math.min(at, rows.length - 1));
  }

  const scrollSeen = (): void => {
    scrolled = element.scrollTop;
    makeRows();
  };
  element.addEventListener('scroll', scrollSeen, { passive: true });
  // A list is as high as its window leaves it, and that is known only once it shows.
  new ResizeObserver(() => {
    if (chosen >= 0) reveal(chosen);
    makeRows();
  }).observe(element);

  element.addEventListener('keydown', event => {
    const at = form();
    if (at < 0 || event.ctrlKey || event.altKey) return;
    const page = Math.max(1, Math.floor(element.clientHeight / ROW) - 1);
    const steps = {
      ArrowDown: at + 1,
      ArrowUp: at - 1,
      PageDown: at + page,
      PageUp: at - page,
      Home: 0,
      End: rows.length,
    };
    const step = (steps as Record<string, number | undefined>)[event.key];
    const typed = typedTo(event, rows.length, at, place => words(rows[place]!));
    const to = step ?? typed;
    if (to === null) return;
    event.preventDefault();
    const next = Math.min(rows.length - 1, Math.max(0, to));
    if (next === at) return;
    focus(next);
    if (follows) controlOf(rowAt(next)).click();
  });

  return { element, show };
}
