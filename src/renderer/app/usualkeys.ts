/** Keys that people know from Excel, of commands that stand in the window's menu without a key or not at all. */
import { act } from './actions.ts';
import { $ } from './elements.ts';
import { state } from './state.ts';
import type { Feature } from './types.ts';

const goTo = (): void => $('cellbar-ref').focus();

/** By what they write: where a sign lies, and whether Shift is held for it, is the keyboard's own. */
const USUAL: ReadonlyMap<string, () => unknown> = new Map([
  ['F5', goTo],
  ['Ctrl+g', goTo],
  ['Ctrl+&', () => act('fmt-border', { to: 'outline:thin:auto' })],
  ['Alt+F1', () => act('chart-column')],
]);

export const usualKeysFeature: Feature = {
  wholeKey: event => {
    const { key, ctrlKey, altKey, shiftKey, target } = event;
    if (state.sheetView === null || state.editing !== null || event.defaultPrevented) return false;
    if ((shiftKey && key !== '&') || (target as Element).matches('input, textarea')) return false;
    const does = USUAL.get(`${ctrlKey ? 'Ctrl+' : ''}${altKey ? 'Alt+' : ''}${key}`);
    if (does === undefined) return false;
    event.preventDefault();
    void does();
    return true;
  },
};
