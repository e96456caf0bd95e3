// Message boxes and file pickers. Each is modal: the page waits underneath, and gets its focus back.

import type { MessageBox, PasswordBox } from '../types.ts';
import type { CoverCommands, CoverMessage, FileRow, FolderView, PickerView } from './messages.ts';
import type { Surface } from './surface.ts';

export interface Dialogs
  extends Pick<
    CoverCommands,
    'showBox' | 'showPassword' | 'showPicker' | 'showFolder' | 'showProblem' | 'closeDialog'
  > {
  readonly isOpen: () => boolean;
  /** A key pressed while a dialog is open. */
  press(event: KeyboardEvent): void;
}

export function makeDialogs(surface: Surface<CoverMessage>): Dialogs {
  const { host, make, root, tell } = surface;

  interface Shown {
    readonly id: number;
    readonly dialog: HTMLDialogElement;
    readonly press: (event: KeyboardEvent) => void;
    readonly showFolder?: (folder: FolderView) => void;
    readonly showProblem?: (problem: string) => void;
  }

  /** The newest is on top. */
  const shown: Shown[] = [];

  /** Keys that follow one another faster, in milliseconds, are typed in one go: nobody has looked up between. */
  const IN_ONE_GO = 300;
  /** When a question came up over somebody who may be typing, or the last key came that was not for it; null once it is seen. */
  let typedOn: number | null = null;
  /** Whether such a key came last, and how many there were. */
  let goesOn = false;
  let keys = 0;
  /** Alone they ask for nothing. */
  const SILENT = /^(Control|Shift|Alt|Meta|AltGraph|CapsLock|NumLock|ScrollLock)$/;
  const isTypedOn = () => typedOn !== null && performance.now() - typedOn < IN_ONE_GO;
  const find = (id: number) => shown.find(one => one.id === id);

  const open = (one: Shown, label: string) => {
    one.dialog.setAttribute('aria-label', label);
    // Escape is taken as a key; the browser's own way of closing would leave the question without an answer.
    one.dialog.addEventListener('cancel', event => event.preventDefault());
    root.append(one.dialog);
    shown.push(one);
    typedOn = null;
    goesOn = false;
    keys = 0;
    one.dialog.showModal();
  };

  const buttonRow = (labels: readonly string[], defaultButton: number, press: (index: number) => void) =>
    labels.map((label, index) => {
      const button = make('button', index === defaultButton ? 'default' : '', label);
      button.addEventListener('click', () => press(index));
      return button;
    });

  /** Under boxes to fill in, as in a window of the page: what is given first, and Enter presses, stands last. */
  const formRow = (labels: readonly string[], press: (index: number) => void) => buttonRow(labels, 0, press).reverse();

  /** The arrow keys go along the buttons; Enter presses the one with the focus, else the default one. */
  const pressButtons = (event: KeyboardEvent, buttons: readonly HTMLButtonElement[], defaultButton: number) => {
    const at = buttons.indexOf(root.activeElement as HTMLButtonElement);
    if (event.key === 'Enter') {
      event.preventDefault();
      // A key still held from before the question must not answer it.
      if (!event.repeat) buttons[at < 0 ? defaultButton : at]!.click();
    } else if (at >= 0 && (event.key === 'ArrowLeft' || event.key === 'ArrowRight')) {
      event.preventDefault();
      buttons[at + (event.key === 'ArrowLeft' ? -1 : 1)]?.focus({ focusVisible: true } as FocusOptions);
    }
  };

  const showWords = (
    { kind, title, message, detail }: Pick<MessageBox, 'kind' | 'title' | 'message' | 'detail'>,
    more: readonly HTMLElement[],
    buttons: readonly HTMLButtonElement[],
  ) => {
    const sign = make('div', 'sign', { warning: '!', question: '?', information: 'i' }[kind]);
    sign.setAttribute('aria-hidden', 'true');
    const words = make('div', 'words', make('div', 'message', message), make('div', 'detail', detail), ...more);
    return make(
      'dialog',
      'box',
      make('div', 'title', title),
      make('div', 'body', sign, words),
      make('div', 'buttons', ...buttons),
    );
  };

  const showBox = (id: number, box: MessageBox) => {
    const answer = (button: number) => tell({ kind: 'button', id, button });
    const buttons = buttonRow(box.buttons, box.defaultButton, answer);
    const dialog = showWords(box, [], buttons);
    dialog.setAttribute('role', 'alertdialog');
    const press = (event: KeyboardEvent) => {
      if (event.key === 'Escape') answer(box.cancelButton);
      else pressButtons(event, buttons, box.defaultButton);
    };
    open({ id, dialog, press }, box.message);
    typedOn = performance.now();
    buttons[box.defaultButton]?.focus();
  };

  const showPassword = (id: number, box: PasswordBox) => {
    const problem = make('div', 'problem', box.problem ?? '');
    problem.setAttribute('role', 'alert');
    const inputs = box.fields.map(() => {
      const input = make('input', '');
      input.type = 'password';
      input.autocomplete = 'off';
      input.addEventListener('input', () => problem.replaceChildren());
      return input;
    });
    const fields = inputs.map((input, index) => make('label', 'field', make('span', '', box.fields[index]!), input));
    const answer = (button: number) => {
      if (button === box.buttons.length - 1) return tell({ kind: 'cancel', id });
      tell({ kind: 'typed', id, button, texts: inputs.map(({ value }) => value) });
    };
    const buttons = formRow(box.buttons, answer);
    const press = (event: KeyboardEvent) => {
      if (event.key === 'Escape') answer(buttons.length - 1);
      else pressButtons(event, buttons, buttons.length - 1);
    };
    const dialog = showWords({ ...box, kind: 'question' }, [...fields, problem], buttons);
    open({ id, dialog, press }, box.message);
    inputs[0]?.focus();
  };

  const icon = (isFolder: boolean) => {
    const svg = document.createElementNS('http://www.w3.org/2000/svg', 'svg');
    svg.setAttribute('viewBox', '0 0 18 18');
    const path = document.createElementNS('http://www.w3.org/2000/svg', 'path');
    const shape = isFolder
      ? 'M2.5 5.2c0-.7.5-1.2 1.2-1.2h3.1l1.6 1.7h5.9c.7 0 1.2.5 1.2 1.2v6.4c0 .7-.5 1.2-1.2 1.2H3.7c-.7 0-1.2-.5-1.2-1.2z'
      : 'M4.5 2.5h6l3 3v10h-9zM10.5 2.5v3h3M6.5 9h5M6.5 12h5';
    path.setAttribute('d', shape);
    svg.append(path);
    return svg;
  };

  const showPicker = (id: number, picker: PickerView, first: FolderView) => {
    let folder = first;
    let rows: HTMLElement[] = [];
    let chosen = -1;
    /** The name typed is on its way: when a folder comes back, it was that folder's. */
    let isTaken = false;

    const trail = make('div', 'trail');
    const places = make('div', 'places');
    const files = make('div', 'files');
    files.tabIndex = 0;
    files.setAttribute('role', 'listbox');
    const name = make('input', '');
    name.value = picker.name;
    name.setAttribute('aria-label', 'File name');
    name.setAttribute('role', 'combobox');
    name.setAttribute('aria-expanded', 'true');
    const filter = make('select', '');
    for (const kind of picker.filters) filter.append(make('option', '', kind.label));
    const problem = make('div', 'problem');
    problem.setAttribute('role', 'alert');

    const go = (to: string) => tell({ kind: 'folder', id, folder: to, filter: filter.selectedIndex });
    const take = () => {
      // A folder chosen in the list is gone into, unless a name has been typed since.
      const row = folder.rows[chosen];
      if (row?.isFolder) return go(row.name);
      isTaken = true;
      tell({ kind: 'name', id, name: name.value, filter: filter.selectedIndex });
    };
    const cancel = () => tell({ kind: 'cancel', id });
    const openRow = (row: FileRow) => {
      if (row.isFolder) return go(row.name);
      name.value = row.name;
      take();
    };
    const mark = (index: number) => {
      rows[chosen]?.classList.remove('on');
      chosen = index;
      rows[index]?.classList.add('on');
      rows[index]?.scrollIntoView({ block: 'nearest' });
      // The row is read out wherever the keyboard is.
      for (const box of [name, files]) box.ariaActiveDescendantElement = rows[index] ?? null;
      const row = folder.rows[index];
      if (row && !row.isFolder) name.value = row.name;
      problem.textContent = '';
    };

    /** Letters pressed within a second of each other are one beginning; the same one again goes on to the next name. */
    let begun = { letters: '', at: Number.NEGATIVE_INFINITY };
    const seek = ({ key, timeStamp }: KeyboardEvent) => {
      const letters = (timeStamp - begun.at > 1000 ? '' : begun.letters) + key.toLowerCase();
      begun = { letters, at: timeStamp };
      const isOne = [...letters].every(letter => letter === letters[0]);
      const wanted = isOne ? letters[0]! : letters;
      const count = folder.rows.length;
      for (let step = isOne ? 1 : 0; step <= count; step++) {
        const index = (Math.max(chosen, isOne ? -1 : 0) + step) % count;
        if (folder.rows[index]?.name.toLowerCase().startsWith(wanted)) return mark(index);
      }
    };

    /** The row of a folder being made, while its name is typed. */
    let naming: HTMLInputElement | null = null;
    const endNaming = () => {
      naming?.parentElement?.remove();
      naming = null;
    };
    const nameFolder = () => {
      endNaming();
      naming = make('input', '');
      naming.value = 'New folder';
      naming.setAttribute('aria-label', 'Name of the new folder');
      files.prepend(make('div', 'file folder', icon(true) as unknown as Node, naming));
      files.scrollTop = 0;
      naming.select();
      naming.focus();
    };
    const makeFolder = () => {
      if (naming) tell({ kind: 'make', id, name: naming.value, filter: filter.selectedIndex });
    };

    const showFolder = (next: FolderView) => {
      naming = null;
      folder = next;
      chosen = -1;
      problem.textContent = '';
      if (isTaken) name.value = picker.name;
      isTaken = false;
      const link = (className: string, place: { label: string; folder: string }) => {
        const element = make('div', className, place.label);
        element.tabIndex = 0;
        element.setAttribute('role', 'button');
        element.addEventListener('click', () => go(place.folder));
        return element;
      };
      trail.replaceChildren(...next.trail.map(place => link('step', place)));
      places.replaceChildren(
        ...picker.places.map(place => link(place.folder === next.folder ? 'place on' : 'place', place)),
      );
      rows = next.rows.map((row, index) => {
        const element = make('div', row.isFolder ? 'file folder' : 'file', icon(row.isFolder) as unknown as Node);
        element.append(make('div', 'name', row.name), make('div', 'fact', row.modified), make('div', 'fact', row.size));
        element.setAttribute('role', 'option');
        // Long names often differ at their ends only.
        element.title = row.name;
        element.addEventListener('click', () => mark(index));
        element.addEventListener('dblclick', () => openRow(row));
        return element;
      });
      // The link that was pressed is gone.
      if (root.activeElement === null) name.focus();
      files.replaceChildren(...(rows.length === 0 ? [make('div', 'empty', next.nothing)] : rows));
      files.scrollTop = 0;
    };
    showFolder(first);
    name.addEventListener('input', () => mark(-1));
    filter.addEventListener('change', () => go(folder.folder));

    const newFolder = make('button', 'quiet', 'New folder');
    newFolder.title = 'Ctrl+Shift+N';
    newFolder.addEventListener('click', nameFolder);
    const buttons = formRow([picker.buttonLabel, 'Cancel'], index => (index === 0 ? take() : cancel()));
    const dialog = make(
      'dialog',
      'picker',
      make('div', 'title', picker.title),
      make('div', 'way', trail, ...(picker.saves ? [newFolder] : [])),
      make('div', 'browse', places, files),
      make('div', 'fields', make('div', '', 'File name'), name, filter, problem),
      make('div', 'buttons', ...buttons),
    );

    const press = (event: KeyboardEvent) => {
      const active = root.activeElement;
      if (naming && active === naming) {
        if (event.key === 'Enter' && !event.repeat) makeFolder();
        if (event.key === 'Escape') {
          endNaming();
          problem.textContent = '';
          files.focus();
        }
        return;
      }
      if (event.key === 'Escape') return cancel();
      if (picker.saves && event.ctrlKey && event.shiftKey && event.key.toLowerCase() === 'n') return nameFolder();
      if (active === newFolder && event.key === 'Enter') return;
      const last = rows.length - 1;
      const to = {
        ArrowDown: Math.min(chosen + 1, last),
        ArrowUp: Math.max(chosen - 1, 0),
        PageDown: Math.min(chosen + 10, last),
        PageUp: Math.max(chosen - 10, 0),
        ...(active === files ? { Home: 0, End: last } : {}),
      }[event.key];
      if (to !== undefined && (active === files || active === name)) {
        event.preventDefault();
        return mark(to);
      }
      if (active?.matches('.step, .place') && (event.key === 'Enter' || event.key === ' ')) {
        event.preventDefault();
        return (active as HTMLElement).click();
      }
      if (active === files) {
        if (event.key === 'Enter') {
          event.preventDefault();
          const row = folder.rows[chosen];
          return row ? openRow(row) : take();
        }
        if (event.key === 'Backspace') return go('..');
        if (event.key.length === 1 && !event.ctrlKey && !event.altKey) seek(event);
        return;
      }
      if (active !== filter) pressButtons(event, buttons, buttons.length - 1);
    };
    const showProblem = (text: string) => {
      isTaken = false;
      problem.textContent = text;
      const box = naming ?? name;
      box.focus();
      box.select();
    };
    open({ id, dialog, press, showFolder, showProblem }, picker.title);
    name.focus();
    // The name without its ending, ready to be typed over.
    const dot = name.value.lastIndexOf('.');
    name.setSelectionRange(0, dot > 0 ? dot : name.value.length);
  };

  return {
    isOpen: () => shown.length > 0,
    showBox,
    showPassword,
    showPicker,
    showFolder: (id, folder) => find(id)?.showFolder?.(folder),
    showProblem: (id, problem) => find(id)?.showProblem?.(problem),
    closeDialog: id => {
      const one = find(id);
      if (!one) return { keys: 0, goesOn: false };
      shown.splice(shown.indexOf(one), 1);
      one.dialog.close();
      one.dialog.remove();
      // Settles at once that the page may be used again.
      host.getBoundingClientRect();
      return { keys, goesOn: goesOn && isTypedOn() };
    },
    press: event => {
      goesOn = event.key !== 'Escape' && isTypedOn();
      typedOn = goesOn ? performance.now() : null;
      if (goesOn && !SILENT.test(event.key)) keys++;
      if (goesOn) event.preventDefault();
      else shown.at(-1)?.press(event);
    },
  };
}
