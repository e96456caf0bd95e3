// What the window refuses: navigation, new windows, the browser's own commands, anything dropped. And who gets a key:
// an open box, an open menu, the page, and what the page leaves alone the menu's keys.

import type { Dialogs } from './dialogs.ts';
import type { MenuBar } from './menubar.ts';
import type { Surface } from './surface.ts';

interface Pasted {
  readonly text: string;
  readonly html: string;
}

export interface Guard {
  letGo(): void;
  leaveBox(): void;
  putOnClipboard(text: string, html: string): boolean;
  awaitPaste(): void;
  takePaste(): Promise<Pasted>;
}

export function makeGuard(surface: Surface, menu: MenuBar, dialogs: Dialogs): Guard {
  const { host, tell } = surface;

  // --- Navigation ---

  const handOut = (address: string) => tell({ kind: 'address', address });

  // Every navigation the page can start passes here, also those that ask for no file (about:blank, blob:).
  const navigation = (window as unknown as { navigation: EventTarget }).navigation;
  navigation.addEventListener('navigate', event => {
    event.preventDefault();
    handOut((event as unknown as { destination: { url: string } }).destination.url);
  });

  const followLink = (event: Event) => {
    if (event.defaultPrevented) return;
    const link = event.composedPath().find(node => node instanceof HTMLAnchorElement && node.href !== '');
    if (!link) return;
    event.preventDefault();
    handOut((link as HTMLAnchorElement).href);
  };
  window.addEventListener('click', followLink);
  window.addEventListener('auxclick', followLink);

  let mayLeave = false;
  window.addEventListener('beforeunload', event => {
    if (!mayLeave) event.preventDefault();
  });

  // --- The browser's own commands ---

  window.addEventListener(
    'wheel',
    event => {
      if (event.ctrlKey) event.preventDefault();
    },
    { capture: true, passive: false },
  );
  window.addEventListener('contextmenu', event => event.preventDefault(), true);
  const refuseDrop = (event: DragEvent) => {
    if (event.defaultPrevented) return;
    event.preventDefault();
    if (event.dataTransfer) event.dataTransfer.dropEffect = 'none';
  };
  window.addEventListener('dragover', refuseDrop);
  window.addEventListener('drop', refuseDrop);

  const isTextBox = (node: EventTarget | null) =>
    node instanceof HTMLTextAreaElement ||
    (node instanceof HTMLInputElement &&
      !/^(button|checkbox|radio|range|color|file|submit|reset|image)$/.test(node.type)) ||
    (node instanceof HTMLElement && node.isContentEditable);

  const EDITING = /^([acvxyz]|insert|delete|backspace|home|end|arrow(left|right|up|down))$/;

  /** Keys whose default is the person's: they type, edit, or cut and paste. */
  const isHarmless = (event: KeyboardEvent) => {
    if (event.getModifierState('AltGraph')) return event.key.length === 1;
    if (!event.ctrlKey || event.altKey) return false;
    const key = event.key.toLowerCase();
    return isTextBox(event.composedPath()[0] ?? null) ? EDITING.test(key) : /^([cvx]|insert)$/.test(key);
  };

  /**
   * In a text box the browser cuts, copies, pastes and selects at once. The menu's way round by the program would come
   * after the letters typed next. For a key that the page presses by itself the browser does nothing.
   */
  const isBoxesOwn = ({ key, ctrlKey, altKey, shiftKey, isTrusted }: KeyboardEvent, target: EventTarget | null) =>
    isTrusted && ctrlKey && !altKey && !shiftKey && /^[acvx]$/i.test(key) && isTextBox(target);

  const isAltLetter = (event: KeyboardEvent) =>
    event.altKey && !event.ctrlKey && !event.getModifierState('AltGraph') && /^[a-z]$/i.test(event.key);

  /** After the page has had the key. */
  const finishKey = (event: KeyboardEvent) => {
    if (event.defaultPrevented || isBoxesOwn(event, event.composedPath()[0] ?? null)) return;
    if (menu.takeKey(event)) return event.preventDefault();
    if (event.key === 'F10' && !event.shiftKey && !event.ctrlKey && !event.altKey) menu.open();
    if (isAltLetter(event)) menu.openNamed(event.key.toLowerCase());
    if (!isHarmless(event)) event.preventDefault();
  };

  // --- Keys ---

  /** Takes the listeners of the last key away, where the page ended the key before they heard it. */
  let forgetKey = () => {};

  /** Alt pressed and let go alone opens the menu. */
  let altAlone = false;

  window.addEventListener(
    'keydown',
    event => {
      // The layer's own key, which carries an editing command; see edit() in window.ts.
      if (event.key === 'F24') return event.stopImmediatePropagation();
      forgetKey();
      altAlone = event.key === 'Alt' && !event.repeat && !event.ctrlKey && !event.shiftKey;
      if (dialogs.isOpen()) {
        event.stopImmediatePropagation();
        const inBox = event.composedPath()[0] === host;
        dialogs.press(event);
        const isFunctionKey = /^F\d+$/.test(event.key);
        const edits = inBox && event.ctrlKey && !event.altKey && EDITING.test(event.key.toLowerCase());
        if (isFunctionKey || ((event.ctrlKey || event.altKey) && !edits && !event.getModifierState('AltGraph'))) {
          event.preventDefault();
        }
        return;
      }
      if (menu.isOpen()) {
        event.stopImmediatePropagation();
        event.preventDefault();
        altAlone = false;
        return menu.press(event);
      }
      if (!event.ctrlKey && !event.altKey && !/^F\d+$/.test(event.key)) return;
      // Last of all listeners: after the page's at the window, or at whichever element the page stopped the key.
      const path = event.composedPath();
      const listen = (heard: Event) => {
        if (heard !== event || !(event.cancelBubble || event.currentTarget === window)) return;
        forgetKey();
        finishKey(event);
      };
      forgetKey = () => {
        for (const node of path) node.removeEventListener('keydown', listen);
      };
      for (const node of path) node.addEventListener('keydown', listen);
    },
    true,
  );
  window.addEventListener(
    'keyup',
    event => {
      if (event.key === 'F24' || dialogs.isOpen() || menu.isOpen()) event.stopImmediatePropagation();
      if (event.key !== 'Alt') return;
      event.preventDefault();
      if (altAlone && !dialogs.isOpen()) menu.open();
      altAlone = false;
    },
    true,
  );
  window.addEventListener('mousedown', () => (altAlone = false), true);

  // --- The clipboard ---

  const once = (name: 'copy' | 'paste', take: (data: DataTransfer) => void) => {
    const listen = (event: ClipboardEvent) => {
      event.preventDefault();
      event.stopImmediatePropagation();
      if (event.clipboardData) take(event.clipboardData);
    };
    // Without a text box in the focus the browser asks first whether anybody wants the command.
    const want = (event: Event) => event.preventDefault();
    window.addEventListener(`before${name}`, want, true);
    window.addEventListener(name, listen, true);
    return () => {
      window.removeEventListener(`before${name}`, want, true);
      window.removeEventListener(name, listen, true);
    };
  };

  let pasted: Promise<Pasted> = Promise.resolve({ text: '', html: '' });

  window.addEventListener('resize', () => tell({ kind: 'resized' }));

  return {
    letGo: () => {
      mayLeave = true;
    },
    leaveBox: () => {
      const box = document.activeElement;
      if (!isTextBox(box)) return;
      let told = false;
      box?.addEventListener('blur', () => (told = true), { once: true });
      (box as HTMLElement).blur();
      // In a window that is not in front the browser leaves the events out.
      if (!told) box?.dispatchEvent(new FocusEvent('blur'));
      if (!told) box?.dispatchEvent(new FocusEvent('focusout', { bubbles: true }));
    },
    putOnClipboard: (text, html) => {
      let put = false;
      const stop = once('copy', data => {
        data.setData('text/plain', text);
        if (html) data.setData('text/html', html);
        put = true;
      });
      document.execCommand('copy');
      stop();
      return put;
    },
    awaitPaste: () => {
      pasted = new Promise(resolve => {
        const stop = once('paste', data => {
          clearTimeout(timer);
          stop();
          resolve({ text: data.getData('text/plain'), html: data.getData('text/html') });
        });
        const timer = setTimeout(() => {
          stop();
          resolve({ text: '', html: '' });
        }, 1000);
      });
    },
    takePaste: () => pasted,
  };
}
