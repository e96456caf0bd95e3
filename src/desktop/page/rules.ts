// What the browser itself must not do in either document of the window: its own commands, zooming, menus, files dropped.

export interface Rules {
  readonly isTextBox: (node: EventTarget | null) => boolean;
  /** Whether the browser may do what it does for this key: it types, edits, or cuts and pastes. */
  readonly isHarmless: (event: KeyboardEvent, target: EventTarget | null) => boolean;
  /** Whether the browser could take the key for a command of its own. */
  readonly isCommand: (event: KeyboardEvent) => boolean;
}

export function makeRules(): Rules {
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
  /** With Shift, C opens the browser's developer tools and Delete its window for clearing data. */
  const EDITING_WITH_SHIFT = /^([vz]|home|end|arrow(left|right|up|down))$/;

  return {
    isTextBox,
    isHarmless: (event, target) => {
      // It asks for the menu of what has the keyboard, which the page may have and the browser shows none for.
      if (event.key === 'F10' && event.shiftKey && !event.ctrlKey && !event.altKey) return true;
      if (event.getModifierState('AltGraph')) return event.key.length === 1;
      if (!event.ctrlKey || event.altKey) return false;
      const key = event.key.toLowerCase();
      if (isTextBox(target)) return (event.shiftKey ? EDITING_WITH_SHIFT : EDITING).test(key);
      return !event.shiftKey && /^([cvx]|insert)$/.test(key);
    },
    // Shift+Escape is the browser's task manager.
    isCommand: ({ key, ctrlKey, altKey, shiftKey }) =>
      ctrlKey || altKey || /^F\d+$/.test(key) || (shiftKey && key === 'Escape'),
  };
}
