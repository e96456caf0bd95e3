/** The Saved cases window: sets of figures for some of the sheet's cells, kept, changed, and put back into those cells. */
import type { CasesView } from '../../bridge/types.ts';
import { qor } from '../app/bridge.ts';
import { type Chosen, readCells } from '../app/command.ts';
import { $, button, el } from '../app/elements.ts';
import { linesBox, textBox } from '../app/inputs.ts';
import type { Feature } from '../app/types.ts';
import { focusOn } from './keyboard.ts';
import { type RowList, rowList } from './list.ts';
import { field, press, words } from './parts.ts';
import { pageWindow } from './window.ts';

type Case = CasesView['cases'][number];

type Form = {
  readonly on: Chosen;
  readonly view: CasesView;
  /** What the chosen cells held when the window was first opened: a new case begins with it, whatever was shown since. */
  readonly from: CasesView['chosen'];
  /** The case in the boxes; null for a new one. */
  name: string | null;
};

let list: RowList<Case>;

const FIGURES = '; ';

const refsOf = ({ cells }: Case, between: string): string => cells.map(({ ref }) => ref).join(between);
const pickedIn = ({ view, name }: Form): Case | undefined => view.cases.find(one => one.name === name);

/** As Excel signs a case: "Created by Ada on 14/03/2026". */
const signed = (did: 'Created' | 'Modified', { user, today }: CasesView): string =>
  user === null ? '' : `${did} by ${user} on ${today}`;

const noteBox = (): HTMLTextAreaElement => $<HTMLTextAreaElement>('cases-note');

const cases = pageWindow<Form>({
  id: 'cases',
  heading: ['cases-head', 'Saved cases'],
  about: 'sheet',
  width: 'wide',
  why: 'cases-why',
  said: 'cases-said',
  make: () => {
    list = rowList<Case>('cases-list', "This sheet's saved cases", {
      follows: true,
      words: ({ name }) => name,
      draw: one => {
        const row = button('', 'cases-pick', { name: one.name }, '');
        if (one.comment) row.title = one.comment;
        row.append(
          el('span', null, one.name),
          el('span', null, refsOf(one, ', ')),
          el('span', null, one.shown ? 'Shown' : ''),
        );
        return row;
      },
    });
    const figures = textBox('cases-figures');
    figures.setAttribute('aria-describedby', 'cases-help');
    return {
      body: [
        words('No saved cases on this sheet yet. Name the figures in the cells chosen below.', 'cases-none'),
        list.element,
        field('Name', textBox('cases-name')),
        field('Cells it changes', textBox('cases-cells')),
        field('Their figures', figures),
        words("The figures in the cells' order, a semicolon between each: 7; 1100.", 'cases-help'),
        field('Note', linesBox('cases-note', 2)),
      ],
      aside: [press('Take it away', 'cases-remove'), press('New case', 'cases-new'), press('Show it', 'cases-show')],
      close: press('Close', 'window-close', 'cases-close'),
      main: press('Save the case', 'cases-keep'),
    };
  },
  draw: form => {
    const { view, from } = form;
    const picked = pickedIn(form);
    $('cases-none').hidden = view.cases.length > 0;
    list.element.hidden = view.cases.length === 0;
    list.show(view.cases, picked ? view.cases.indexOf(picked) : -1);
    const figures = picked ? picked.cells.map(({ val }) => val) : (from?.figures ?? []);
    $<HTMLInputElement>('cases-name').value = picked?.name ?? '';
    $<HTMLInputElement>('cases-cells').value = picked ? refsOf(picked, ',') : (from?.cells ?? '');
    $<HTMLInputElement>('cases-figures').value = figures.join(FIGURES);
    noteBox().value = picked ? picked.comment : signed('Created', view);
    for (const id of ['cases-remove', 'cases-show'] as const) $<HTMLButtonElement>(id).disabled = !picked;
    $('cases-keep').textContent = picked ? 'Keep the change' : 'Save the case';
  },
  lines: ({ name }) => name ?? '',
});

/** Opens the window on the chosen cells; over itself, it keeps what they held at first. */
async function open(name: string | null = null): Promise<boolean> {
  const form = cases.form();
  const found = await readCells(async ({ book, sheet, block }) => {
    const view = await qor.cases(book, sheet, form ? '' : block.ref);
    return view?.ok ? { ok: true as const, view } : view;
  });
  // Closed meanwhile, it stays closed.
  if (found === null || cases.form() !== form) return false;
  const { chosen: on, view } = found;
  cases.open({ on, view, from: form ? form.from : view.chosen, name }, view.why);
  return true;
}

const pick = cases.whileOpen((form, name: string | null) => {
  form.name = name;
  cases.say(null);
  cases.redraw();
});

/** The longest note that a case can have. */
const MOST_LETTERS = 255;

/** A note that was left as it was gets Excel's line of who changed the case, while there is room for it. */
function noteFor(form: Form): string {
  const { value } = noteBox();
  const picked = pickedIn(form);
  const line = signed('Modified', form.view);
  if (!picked || line === '' || value !== picked.comment.replaceAll('\r\n', '\n')) return value;
  const signedNow = `${picked.comment}\n${line}`;
  return signedNow.length > MOST_LETTERS ? picked.comment : signedNow;
}

const keep = cases.whileOpen(async form => {
  const value = (id: 'cases-name' | 'cases-cells' | 'cases-figures'): string => $<HTMLInputElement>(id).value;
  const { book, sheet } = form.on;
  const name = value('cases-name');
  const wanted = {
    was: form.name,
    name,
    cells: value('cases-cells'),
    figures: value('cases-figures')
      .split(';')
      .map(figure => figure.trim()),
    comment: noteFor(form),
  };
  if (!(await cases.change(() => qor.keepCase(book, sheet, wanted)))) return;
  if (await open(name.trim())) cases.say(`${name.trim()} kept.`);
});

const remove = cases.whileOpen(async form => {
  const { book, sheet } = form.on;
  const picked = pickedIn(form);
  if (!picked || !(await cases.change(() => qor.removeCase(book, sheet, picked.name)))) return;
  if (await open()) cases.say(`${picked.name} taken away.`);
});

const show = cases.whileOpen(async form => {
  const { book, sheet } = form.on;
  const picked = pickedIn(form);
  if (!picked || !(await cases.change(() => qor.showCase(book, sheet, picked.name)))) return;
  if (await open(picked.name)) cases.say(`${picked.name} shown: its figures are in their cells.`);
});

export const casesFeature: Feature = {
  windows: [cases],
  actions: {
    'cases-open': () => open(),
    'cases-pick': ({ name }) => pick(String(name)),
    'cases-new': () => {
      pick(null);
      focusOn($('cases-name'));
    },
    'cases-keep': keep,
    'cases-remove': remove,
    'cases-show': show,
  },
};
