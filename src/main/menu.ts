/**
 * The application menu, made of its rows in `bridge/actions`. An item has no doing of its own: it sends the page the same action that a button on the page
 * carries.
 */
import { type ActionName, inExcel, MENU, type MenuRow } from '../bridge/actions.ts';
import type { DesktopWindow, Menu, MenuEntry } from '../desktop/types.ts';

export type MenuOptions = {
  /** Sends the action to the page. */
  readonly command: (action: ActionName) => void;
  /** A workbook is open. */
  readonly hasWorkbook?: () => boolean;
  /** This copy is one that Windows lists among its default apps. */
  readonly canBeChosen?: () => boolean;
};

export function template({ command, hasWorkbook = () => false, canBeChosen = () => false }: MenuOptions): Menu {
  const open = hasWorkbook();
  const drawn = (rows: readonly MenuRow[]): Menu =>
    rows.flatMap((row): Menu => {
      if (row.kind === 'submenu') {
        const { kind, label, always, list, entries } = row;
        return [{ kind, label, tip: list && inExcel(list), enabled: always || open, entries: drawn(entries) }];
      }
      if (row.kind !== 'item') return [row];
      const { kind, action, words: label, key = null, always = open, listed = false } = row;
      const choose = () => command(action as ActionName);
      const item: MenuEntry = { kind, label, key, tip: inExcel(action), enabled: always, choose };
      return !listed ? [item] : canBeChosen() ? [{ kind: 'separator' }, item] : [];
    });
  return drawn(MENU);
}

/** Replaces the window's menu. */
export function installMenu(window: Pick<DesktopWindow, 'setMenu'>, options: MenuOptions): void {
  window.setMenu(template(options));
}
