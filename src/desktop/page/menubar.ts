// The menu bar and its menus. They never take the focus: what is being typed stays open, and Undo, Cut and Paste find it.

import type { MenuEntryView, MenuView } from './messages.ts';
import type { Surface } from './surface.ts';

export interface MenuBar {
  readonly isOpen: () => boolean;
  setMenu(menu: MenuView): void;
  /** Opens the first menu; a letter pressed next means another menu of the bar. */
  open(): void;
  /** Opens the menu that a letter stands for, if any: the first that begins with it, else that has it. */
  openNamed(letter: string): void;
  close(): void;
  /** A key pressed while a menu is open. */
  press(event: KeyboardEvent): void;
  /** Chooses the entry whose key this is; false when no entry has it. An entry that is greyed takes its key all the same. */
  takeKey(event: KeyboardEvent): boolean;
}

/** `tell` is told which entry was chosen: its place among the entries of each level. */
export function makeMenuBar({ make, root }: Surface<never>, tell: (path: readonly number[]) => void): MenuBar {
  interface Level {
    readonly popup: HTMLElement;
    readonly entries: MenuView;
    readonly rows: readonly HTMLElement[];
    /** Where these entries stand among all: the indexes from the top. */
    readonly path: readonly number[];
    chosen: number;
  }

  const bar = make('div', 'bar');
  bar.setAttribute('role', 'menubar');
  const scrim = make('div', 'scrim');
  // The focus stays in the page, so a screen reader is told in words what is chosen here.
  const spoken = make('div', 'spoken');
  spoken.setAttribute('role', 'status');
  root.append(bar, spoken);
  let menu: MenuView = [];
  const levels: Level[] = [];
  let openTop = -1;
  /** Opened by a key, and nothing pressed since. */
  let isFresh = false;

  const usable = (entry: MenuEntryView | undefined) =>
    entry !== undefined && entry.kind !== 'separator' && entry.enabled;

  const dropTo = (depth: number) => {
    for (const level of levels.splice(depth)) level.popup.remove();
  };

  const close = () => {
    dropTo(0);
    scrim.remove();
    bar.children[openTop]?.classList.remove('open');
    openTop = -1;
    spoken.textContent = '';
  };

  const choose = (path: readonly number[], entry: MenuEntryView) => {
    if (entry.kind !== 'item' || !entry.enabled) return;
    close();
    tell(path);
  };

  const mark = (level: Level, index: number) => {
    level.rows[level.chosen]?.classList.remove('on');
    level.chosen = index;
    level.rows[index]?.classList.add('on');
    level.rows[index]?.scrollIntoView({ block: 'nearest' });
    const entry = level.entries[index];
    if (entry && entry.kind !== 'separator') {
      const tip = entry.tip ? `. ${entry.tip}` : '';
      spoken.textContent = `${entry.label}${entry.kind === 'submenu' ? ', submenu' : ''}${tip}`;
    }
  };

  const openLevel = (entries: MenuView, path: readonly number[], beside: DOMRect, below: boolean) => {
    const popup = make('div', 'popup');
    popup.setAttribute('role', 'menu');
    const rows = entries.map(entry => {
      if (entry.kind === 'separator') return make('div', 'line');
      const row = make('div', entry.enabled ? 'item' : 'item off', make('span', '', entry.label));
      row.setAttribute('role', 'menuitem');
      row.title = entry.tip ?? '';
      row.setAttribute('aria-disabled', String(!entry.enabled));
      if (entry.kind === 'submenu') row.append(make('span', 'more'));
      else if (entry.key) row.append(make('span', 'key', entry.key));
      return row;
    });
    popup.append(...rows);
    root.append(popup);
    const level: Level = { popup, entries, rows, path, chosen: -1 };
    const depth = levels.push(level);

    const { width, height } = popup.getBoundingClientRect();
    const left = below ? beside.left : beside.right - 4;
    // A submenu without room on the right opens on the left.
    const fits = left + width <= innerWidth - 4;
    popup.style.left = `${Math.max(4, fits ? left : below ? innerWidth - width - 4 : beside.left - width + 4)}px`;
    popup.style.top = `${Math.max(4, Math.min(below ? beside.bottom + 2 : beside.top - 6, innerHeight - height - 4))}px`;

    rows.forEach((row, index) => {
      const entry = entries[index]!;
      row.addEventListener('mousemove', () => {
        if (level.chosen === index) return;
        dropTo(depth);
        mark(level, usable(entry) ? index : -1);
        if (entry.kind === 'submenu' && entry.enabled) {
          openLevel(entry.entries, [...path, index], row.getBoundingClientRect(), false);
        }
      });
      row.addEventListener('click', () => choose([...path, index], entry));
    });
  };

  const openMenu = (top: number) => {
    isFresh = false;
    close();
    const entry = menu[top];
    if (entry?.kind !== 'submenu') return;
    openTop = top;
    bar.children[top]!.classList.add('open');
    root.append(scrim);
    openLevel(entry.entries, [top], bar.children[top]!.getBoundingClientRect(), true);
  };

  /** The next usable entry in a direction, round the end. */
  const step = (level: Level, way: 1 | -1) => {
    const count = level.entries.length;
    let index = level.chosen < 0 && way < 0 ? 0 : level.chosen;
    for (let tried = 0; tried < count; tried++) {
      index = (index + way + count) % count;
      if (usable(level.entries[index])) return mark(level, index);
    }
  };

  const openNamed = (letter: string) => {
    const labels = menu.map(entry => (entry.kind === 'separator' ? '' : entry.label.toLowerCase()));
    const begins = labels.findIndex(label => label.startsWith(letter));
    const top = begins < 0 ? labels.findIndex(label => label.includes(letter)) : begins;
    // A letter that no menu has opens the first: the next one is for a menu too, and not for what lies under it.
    openMenu(Math.max(0, top));
    if (levels[0]) step(levels[0], 1);
  };

  const press = (event: KeyboardEvent) => {
    const wasFresh = isFresh;
    isFresh = false;
    const level = levels.at(-1)!;
    const entry = level.entries[level.chosen];
    const enter = () => {
      // The pointer opened this submenu, and nothing in it is chosen yet.
      if (levels.length > 1 && level.chosen < 0) {
        step(level, 1);
        return true;
      }
      if (entry?.kind !== 'submenu' || !entry.enabled) return false;
      openLevel(entry.entries, [...level.path, level.chosen], level.rows[level.chosen]!.getBoundingClientRect(), false);
      step(levels.at(-1)!, 1);
      return true;
    };
    const turn = (way: 1 | -1) => openMenu((openTop + way + menu.length) % menu.length);
    switch (event.key) {
      case 'ArrowDown':
        return step(level, 1);
      case 'ArrowUp':
        return step(level, -1);
      case 'ArrowRight':
        if (!enter()) turn(1);
        return;
      case 'ArrowLeft':
        if (levels.length > 1) dropTo(levels.length - 1);
        else turn(-1);
        return;
      case 'Enter':
      case ' ':
        if (!enter() && entry) choose([...level.path, level.chosen], entry);
        return;
      case 'Escape':
        if (levels.length > 1) dropTo(levels.length - 1);
        else close();
        return;
      case 'Alt':
      case 'F10':
        return close();
      default: {
        // A letter goes to the next entry that begins with it.
        const letter = event.key.toLowerCase();
        if (wasFresh && letter.length === 1) return openNamed(letter);
        for (let index = level.chosen + 1; index <= level.chosen + level.entries.length; index++) {
          const found = level.entries[index % level.entries.length]!;
          if (found.kind !== 'separator' && found.enabled && found.label.toLowerCase().startsWith(letter)) {
            return mark(level, index % level.entries.length);
          }
        }
      }
    }
  };

  const NAMES = new Map([
    ['left', 'arrowleft'],
    ['right', 'arrowright'],
    ['up', 'arrowup'],
    ['down', 'arrowdown'],
    ['del', 'delete'],
    ['esc', 'escape'],
  ]);

  const isKey = (event: KeyboardEvent, key: string) => {
    const parts = key.toLowerCase().split('+');
    const last = parts.pop() || '+';
    const isSign = last.length === 1 && !/[a-z0-9]/.test(last);
    if (event.ctrlKey !== parts.includes('ctrl') || event.altKey !== parts.includes('alt')) return false;
    // Which signs need Shift differs from keyboard to keyboard.
    if (!isSign && event.shiftKey !== parts.includes('shift')) return false;
    const pressed = event.key.toLowerCase();
    if (pressed === (NAMES.get(last) ?? last)) return true;
    // Where the keys carry other letters, or digits need Shift, the place of the key decides.
    return !/^[a-z]$/.test(pressed) && (event.code === `Key${last.toUpperCase()}` || event.code === `Digit${last}`);
  };

  const findKey = (event: KeyboardEvent, entries: MenuView, path: readonly number[]): boolean =>
    entries.some((entry, index) => {
      if (entry.kind === 'submenu') return findKey(event, entry.entries, [...path, index]);
      if (entry.kind !== 'item' || !entry.key || !isKey(event, entry.key)) return false;
      choose([...path, index], entry);
      return true;
    });

  // A press on the menu leaves the focus where it is.
  for (const element of [bar, scrim]) element.addEventListener('mousedown', event => event.preventDefault());
  root.addEventListener('mousedown', event => {
    if ((event.target as Element).closest('.popup')) event.preventDefault();
  });
  scrim.addEventListener('mousedown', close);
  bar.addEventListener('mousedown', event => {
    const top = [...bar.children].indexOf(event.target as Element);
    if (top < 0 || top === openTop) close();
    else openMenu(top);
  });
  bar.addEventListener('mousemove', event => {
    const top = [...bar.children].indexOf(event.target as Element);
    if (openTop >= 0 && top >= 0 && top !== openTop) openMenu(top);
  });
  window.addEventListener('blur', close);

  return {
    isOpen: () => openTop >= 0,
    setMenu: next => {
      close();
      menu = next;
      bar.replaceChildren(
        ...next.map(entry => {
          const top = make('div', 'top', entry.kind === 'separator' ? '' : entry.label);
          top.setAttribute('role', 'menuitem');
          return top;
        }),
      );
    },
    open: () => {
      openMenu(0);
      if (levels[0]) step(levels[0], 1);
      isFresh = true;
    },
    openNamed,
    close,
    press,
    takeKey: event => findKey(event, menu, []),
  };
}
