/**
 * What the page hears wherever it happens: presses that reach the one door, keys that close and keep, presses away from an
 * open menu. The grid's, the boxes' and the tabs' own keys have been theirs before they come here.
 */

import { isWindowOpen, pressKeyInWindow } from '../windows/window.ts';
import { act } from './actions.ts';
import { $ } from './elements.ts';
import { focusGrid } from './sheetgrid.ts';
import { state } from './state.ts';
import { type Feature, KEY_STEPS } from './types.ts';

/** Whether a control beside the cells has the keyboard from them only for having been pressed. */
const keepsNoKeys = (control: HTMLElement): boolean =>
  state.sheetView !== null && control.closest('#book, .bar') !== null && document.activeElement === control;

/** The action of the nearest element that carries one, unless that one is switched off. */
function pressed(event: MouseEvent): void {
  const control = (event.target as Element).closest<HTMLElement>('[data-action]');
  if (control === null || control.matches(':disabled')) return;
  // Who presses a control with the mouse goes on typing into the cells, unless the action asks for something itself.
  if (event.detail > 0 && keepsNoKeys(control)) focusGrid();
  void act(control.dataset['action']!, { ...control.dataset });
}

/** The button that the mouse went down on, and where. */
let down: { readonly control: HTMLElement; readonly x: number; readonly y: number } | null = null;

function hold({ target, button, clientX: x, clientY: y }: MouseEvent): void {
  const control = button === 0 ? (target as Element).closest<HTMLElement>('button[data-action]') : null;
  down = control && { control, x, y };
}

/** How many clicks the browser has made. */
let clicks = 0;

/**
 * What was typed goes in as its box is left, and may move the pressed button, or draw it anew, before the mouse lets go of it.
 * The browser makes no click of that, nor where the mouse was pressed elsewhere while the button's press waited: the press is
 * for the button that stands for the same now.
 */
function letGo({ target, clientX, clientY }: MouseEvent): void {
  const held = down;
  down = null;
  if (held === null) return;
  if (Math.hypot(clientX - held.x, clientY - held.y) > 4) {
    // A press taken back leaves the keyboard where it was.
    if (keepsNoKeys(held.control)) focusGrid();
    return;
  }
  if (!held.control.contains(target as Element)) {
    click(held.control);
    return;
  }
  // The browser's own comes at once.
  const before = clicks;
  setTimeout(() => clicks === before && click(held.control));
}

function click(control: HTMLElement): void {
  const { dataset, isConnected } = control;
  const nameOf = (one: HTMLElement): string => one.dataset['key'] ?? JSON.stringify(one.dataset);
  const same = nameOf(control);
  const all = document.querySelectorAll<HTMLElement>(`button[data-action="${dataset['action']}"]`);
  const now = isConnected ? control : [...all].find(one => nameOf(one) === same);
  now?.dispatchEvent(new MouseEvent('click', { detail: 1, bubbles: true, cancelable: true }));
}

/** Whether a press chose text. Two quick ones beside a word choose that too, which nobody means. */
function choseText({ detail, clientX: x, clientY: y }: MouseEvent): boolean {
  const chosen = getSelection();
  if (chosen === null || chosen.toString().trim() === '') return false;
  const isIn = ({ left, right, top, bottom }: DOMRect): boolean => x >= left && x <= right && y >= top && y <= bottom;
  return detail < 2 || [...chosen.getRangeAt(0).getClientRects()].some(isIn);
}

/** A press on words or on nothing at all leaves the keyboard with the cells; text chosen there stays chosen. */
function keepKeyboard(event: MouseEvent): void {
  const lost = document.activeElement === document.body && (event.target as Element).closest('#book, .bar') !== null;
  if (!lost || state.sheetView === null || choseText(event)) return;
  getSelection()?.empty();
  focusGrid();
}

/**
 * The browser takes the keyboard from the cells for a press on a greyed button too, and tells of it only that the button of the
 * mouse was let go.
 */
function keepFromGreyed(event: MouseEvent): void {
  if ((event.target as Element).closest(':disabled') !== null) keepKeyboard(event);
}

/** What had no room for its words, and shows all of them as long as it is pointed at. */
let whole: HTMLElement | null = null;

function showWhole({ target }: MouseEvent): void {
  whole?.removeAttribute('title');
  whole = null;
  const one = target as HTMLElement;
  // What has a title of its own says more with it.
  if (one.scrollWidth <= one.clientWidth || one.title || one.closest('#grid')) return;
  if (getComputedStyle(one).textOverflow !== 'ellipsis' || one.matches('input')) return;
  one.title = one.textContent;
  whole = one;
}

export function listenToPage(features: readonly Feature[]): void {
  document.addEventListener('click', () => clicks++, true);
  document.addEventListener('click', keepKeyboard);
  document.addEventListener('click', pressed);
  document.addEventListener('mousedown', hold, true);
  document.addEventListener('mouseup', letGo);
  document.addEventListener('pointerup', keepFromGreyed);
  document.addEventListener('mouseover', showWhole);

  const steps = KEY_STEPS.flatMap(step => features.flatMap(({ keys }) => keys?.[step] ?? []));
  document.addEventListener('keydown', event => {
    if (pressKeyInWindow(event) || features.some(feature => feature.wholeKey?.(event))) return;
    for (const step of steps) step(event);
  });

  document.addEventListener('mousedown', event => {
    for (const feature of features) feature.pressed?.(event.target as Element);
  });
  // Cut, Copy, Paste and Select all act on what has the keyboard, so pressing them must not take it; nor must a press
  // beside a window that keeps everything else out of reach.
  document.addEventListener(
    'mousedown',
    event => {
      const target = event.target as Element;
      const isBeside = isWindowOpen() && target.closest('.modal-card') === null;
      if (isBeside || target.closest('[data-keep-focus]')) event.preventDefault();
    },
    true,
  );

  const moved = (how: 'scrolled' | 'resized') => () => {
    for (const feature of features) feature.moved?.(how);
  };
  $('grid').addEventListener('scroll', moved('scrolled'), true);
  window.addEventListener('resize', moved('resized'));
}
