/** The workbook's names for cells: one is made, changed or taken away at a time, and the list follows. */
import type { BookId, NamesView } from '../../bridge/types.ts';
import { qor } from '../app/bridge.ts';
import { chosenAsName } from '../app/cells/namebox.ts';
import { readBook } from '../app/command.ts';
import { $, button, el } from '../app/elements.ts';
import { choiceBox, fillChoices, textBox } from '../app/inputs.ts';
import type { Feature } from '../app/types.ts';
import { focusOn } from './keyboard.ts';
import { type RowList, rowList } from './list.ts';
import { field, press, words } from './parts.ts';
import { pageWindow } from './window.ts';

type Name = NamesView['names'][number];

/**
 * What one opening of the window works with. Apart from key it is read-only; a later look at the
 * names comes in as a new form, which open relies on to notice a change.
 */
type Form = {
  readonly book: BookId;
  readonly view: NamesView;
  /** The name in the boxes; null for a new one. */
  key: string | null;
};

/**
 * Set by make, so it may be touched only once the window has been built; draw runs after that.
 */
let list: RowList<Name>;

const names = pageWindow<Form>({
  id: 'names',
  heading: ['names-head', 'Names'],
  about: 'workbook',
  width: 'wide',
  why: 'names-why',
  said: 'names-said',
  make: () => {
    list = rowList<Name>('names-list', "The workbook's names", {
      follows: true,
      words: ({ name }) => name,
      // The key goes on the button as data and comes back through the names-pick action, so a row
      // needs no handler of its own.
      draw: ({ key, name, text, sheet, comment }) => {
        const row = button('', 'names-pick', { key }, '');
        if (comment) row.title = comment;
        row.append(el('span', null, name), el('span', null, `=${text}`), el('span', null, sheet ?? 'Workbook'));
        return row;
      },
    });
    return {
      body: [
        words('No names yet. Give the chosen cells one below.', 'names-none'),
        list.element,
        field('Name', textBox('names-name')),
        field('Stands for', textBox('names-text')),
        field('Counts in', choiceBox('names-scope')),
        field('Note', textBox('names-note')),
      ],
      aside: [press('Take it away', 'names-remove'), press('New name', 'names-new')],
      close: press('Close', 'window-close', 'names-close'),
      main: press('Make the name', 'names-keep'),
    };
  },
  draw: ({ view, key }) => {
    // With key null, or a key that is no longer in the view, findIndex gives -1 and picked is
    // undefined. Everything below then takes the case of a new name.
    const at = view.names.findIndex(one => one.key === key);
    const picked = view.names[at];
    $('names-none').hidden = view.names.length > 0;
    list.element.hidden = view.names.length === 0;
    list.show(view.names, at);
    const scopes = view.sheets.map(({ index, name }) => [String(index), `The sheet ${name} only`] as const);
    // Scope -1 means the whole workbook, other values are sheet indexes. Choices hold strings, so
    // keep turns the value back with Number.
    fillChoices($('names-scope'), [['-1', 'The whole workbook'], ...scopes], String(picked?.scope ?? -1));
    $<HTMLInputElement>('names-name').value = picked?.name ?? '';
    // The view holds the text without its equals sign, so one is put before it. A new name starts
    // from the cells chosen in the grid.
    $<HTMLInputElement>('names-text').value = picked ? `=${picked.text}` : chosenAsName();
    $<HTMLInputElement>('names-note').value = picked?.comment ?? '';
    $<HTMLButtonElement>('names-remove').disabled = picked === undefined;
    $('names-keep').textContent = picked ? 'Keep the change' : 'Make the name';
  },
});

/** Opens the window, or shows it again as the main process has the names now. */
async function open(key: string | null = null): Promise<boolean> {
  // The form is remembered before the wait and compared after it. If the window was closed or
  // filled anew meanwhile, this older answer is dropped.
  const form = names.form();
  const view = await readBook(book => qor.names(book));
  // Closed meanwhile, it stays closed.
  if (view === null || names.form() !== form) return false;
  names.open({ book: view.book, view, key }, view.why);
  return true;
}

/**
 * Changes the key in place and redraws from the view at hand, without asking the main process.
 * What was typed in the boxes is overwritten, and an old message goes.
 */
const pick = names.whileOpen((form, key: string | null) => {
  form.key = key;
  names.say(null);
  names.redraw();
});

const keep = names.whileOpen(async form => {
  const value = (id: 'names-name' | 'names-text' | 'names-note'): string => $<HTMLInputElement>(id).value;
  const wanted = {
    name: value('names-name'),
    text: value('names-text'),
    scope: Number($<HTMLSelectElement>('names-scope').value),
    comment: value('names-note'),
  };
  // A null key makes a new name, any other key changes that one. The boxes are read before the
  // wait, so later typing does not reach this request.
  const made = await names.change(() => qor.setName(form.book, form.key, wanted));
  // The window is read again with the name just made picked; where named is empty, the former key
  // serves. The message comes after open, and not at all if open gave up.
  if (made && (await open(made.named || form.key))) names.say(`${wanted.name.trim()} kept.`);
});

const remove = names.whileOpen(async ({ book, view, key }) => {
  // Nothing is sent when no name is picked. The picked name is held from before the removal, as
  // the fresh view no longer has it for the message.
  const picked = view.names.find(one => one.key === key);
  if (!picked || !(await names.change(() => qor.removeName(book, picked.key)))) return;
  if (await open()) names.say(`${picked.name} taken away.`);
});

export const namesFeature: Feature = {
  windows: [names],
  actions: {
    'names-open': () => open(),
    'names-pick': ({ key }) => pick(String(key)),
    'names-new': () => {
      // The boxes are emptied first, so the focus lands on a name box that is ready for typing.
      pick(null);
      focusOn($('names-name'));
    },
    'names-keep': keep,
    'names-remove': remove,
  },
};
