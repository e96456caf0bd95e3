/** What the menus that open over the page do alike. */
import type { ElementId } from '../../bridge/names.ts';
import { $, isShown } from './elements.ts';
import { focusGrid } from './sheetgrid.ts';
import type { Feature } from './types.ts';

/** A menu that closes under the keyboard hands it to the cells. */
export function emptyMenu(id: ElementId): void {
  const menu = $(id);
  if (menu.contains(document.activeElement)) focusGrid();
  menu.hidden = true;
  menu.replaceChildren();
}

/** Escape closes an open menu, and so does a press on none of its `parts`. */
export const closedBeside = (
  step: keyof NonNullable<Feature['keys']>,
  id: ElementId,
  close: () => void,
  parts = `#${id}`,
): Pick<Feature, 'keys' | 'pressed'> => ({
  keys: {
    [step]: (event: KeyboardEvent) => {
      if (event.key !== 'Escape' || !isShown(id)) return;
      close();
      focusGrid();
    },
  },
  pressed: target => {
    if (isShown(id) && !target.closest(parts)) close();
  },
});
