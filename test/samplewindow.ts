/**
 * A whole window, written as any other: it types one of many words into the chosen cell. A window of the program's own
 * names its ids in `bridge/names` and its actions in `bridge/actions`; these two are made up.
 */
import type { ActionName } from '../src/bridge/actions.ts';
import type { ElementId, WindowId } from '../src/bridge/names.ts';
import { qor } from '../src/renderer/app/bridge.ts';
import { type Chosen, readCells } from '../src/renderer/app/command.ts';
import { $, button, el } from '../src/renderer/app/elements.ts';
import { linesBox, textBox } from '../src/renderer/app/inputs.ts';
import { swatches } from '../src/renderer/app/ribbon/colours.ts';
import { state } from '../src/renderer/app/state.ts';
import type { ActionData, Feature } from '../src/renderer/app/types.ts';
import { type RowList, rowList } from '../src/renderer/windows/list.ts';
import { buttonRow, field, fillTabs, press, room, tabStrip, tickRow, words } from '../src/renderer/windows/parts.ts';
import { pageWindow } from '../src/renderer/windows/window.ts';

/**
 * Names made here and by `action` must match the keys of `features` below, which are written out
 * in full: action('pick') is 'sample-pick'.
 */
const id = (name: string) => `sample-${name}` as ElementId;
const action = (name: string) => `sample-${name}` as ActionName;

/**
 * Ten letters with 500 words each: at 1234 the letter is number 2 counted from 0, so the word is
 * 'c-word 1234'. A word's place in this list is what `picked` holds.
 */
const WORDS = Array.from({ length: 5000 }, (_, at) => `${'abcdefghij'[Math.floor(at / 500)]}-word ${at}`);

type Form = {
  readonly chosen: Chosen;
  readonly text: string;
  /** Changed as the person goes on, and drawn from again. */
  tab: 'words' | 'more';
  /**
   * A place in WORDS, or -1 while none is picked and `text` is shown instead.
   */
  picked: number;
  hex: string;
  readonly ticked: Set<number>;
};

/**
 * Both lists are set in `make` and used in `draw`, so they outlast a change of tab: draw puts the
 * same elements into the body again.
 */
let list: RowList<string>;
let ticks: RowList<number>;

const sample = pageWindow<Form>({
  id: 'sample' as WindowId,
  heading: [id('head'), 'Words for a cell'],
  about: 'sheet',
  width: 'wide',
  why: id('why'),
  said: id('said'),
  noted: true,
  make: () => {
    list = rowList(id('list'), 'The words', {
      follows: true,
      words: word => word,
      draw: (word, at) => {
        const row = button('', action('pick'), { at }, '');
        row.append(el('span', null, word), el('span', null, `word ${at}`));
        return row;
      },
    });
    ticks = rowList(id('ticks'), 'The lines', {
      words: String,
      // The box takes its tick from the form's set, so a tick is still there when the line is
      // drawn again.
      draw: line => {
        const [row, box] = [el('label'), el('input')];
        Object.assign(box, { type: 'checkbox', value: String(line), checked: sample.form()?.ticked.has(line) });
        row.append(box, el('span', null, line));
        return row;
      },
    });
    // One listener serves the boxes of all lines, since change events bubble. The set is altered
    // without a redraw, as the box already shows its new state; Number turns the box's value back
    // into the line that the set holds.
    ticks.element.addEventListener('change', ({ target }) => {
      const { value, checked } = target as HTMLInputElement;
      sample.form()?.ticked[checked ? 'add' : 'delete'](Number(value));
    });
    return {
      body: [
        words('', id('what')),
        tabStrip(id('tabs'), 'What to see'),
        room(id('body')),
        field('Text', textBox(id('text'))),
        field('Why', linesBox(id('note'), 2)),
      ],
      aside: [press('Another', action('next'))],
      close: press('Close', 'window-close', id('close')),
      main: press('Put it in', action('keep')),
    };
  },
  draw: ({ chosen, text, tab, picked, hex }) => {
    $(id('what')).textContent = `Into ${chosen.active}.`;
    const tabs = [
      ['words', 'Words'],
      ['more', 'More'],
    ] as const;
    fillTabs($(id('tabs')), action('tab'), tabs, tab);
    if (tab === 'words') {
      $(id('body')).replaceChildren(list.element);
      list.show(WORDS, picked);
    } else {
      const marks = buttonRow(id('marks'), 'Marks');
      marks.append(...['!', '?', '…'].map(mark => button(mark, action('mark'), { mark }, 'btn btn-sm')));
      const colours = buttonRow(id('colours'), 'Colour', 'cv-swatches');
      colours.append(...swatches(action('colour'), state.formats?.colours ?? [], hex));
      $(id('body')).replaceChildren(tickRow(id('tick'), 'Twice'), marks, colours, ticks.element);
      ticks.show(WORDS.map((_, at) => at));
    }
    $<HTMLInputElement>(id('text')).value = picked < 0 ? text : WORDS[picked]!;
    // Keeps `picked` from passing 4999, the last word, as 'sample-next' adds one without looking.
    // The '+' key clicks this same button, and a click on a disabled one does nothing.
    $<HTMLButtonElement>(action('next') as ElementId).disabled = picked === WORDS.length - 1;
  },
  keys: { '+': () => $(id('next')).click() },
  closed: () => $(id('body')).replaceChildren(),
});

async function open(): Promise<void> {
  const found = await readCells(
    ({ book, sheet, active }) => qor.checkCell(book, sheet, active),
    'That could not be read.',
  );
  if (!found) return;
  const form: Form = {
    chosen: found.chosen,
    text: found.text ?? '',
    tab: 'words',
    picked: -1,
    hex: '',
    ticked: new Set(),
  };
  sample.open(form, state.book!.readOnly ? state.book!.why : null);
}

const keep = sample.whileOpen(async form => {
  // Read from the box, since what is typed there is not carried to the form.
  const { value } = $<HTMLInputElement>(id('text'));
  if (value === '') {
    sample.refuse('Give a word.', id('text'));
    return;
  }
  // The cell is the one that was read when the window opened, wherever the choice has gone since.
  const { book, sheet, active } = form.chosen;
  if (!(await sample.change(() => qor.type(book, sheet, active, value)))) return;
  // The text and -1 go together: with a word still picked, draw would show that word in place of
  // the one put in. The set of ticks is carried over, not copied.
  sample.open({ ...form, text: value, picked: -1 });
  sample.say(`${value} put in.`);
});

/** Changes what the window shows, while it is open. */
const set = (change: (form: Form, data: ActionData) => void) =>
  sample.whileOpen((form, data: ActionData) => {
    // The form is altered in place and then drawn from, so a change has only to set its field.
    change(form, data);
    sample.redraw();
  });

export const features: readonly Feature[] = [
  {
    windows: [sample],
    actions: {
      'sample-open': open,
      'sample-keep': keep,
      'sample-pick': set((form, { at }) => {
        // A number is needed here: with '4' as text, the step to the next word would make '41',
        // and the test for the last word would not hold.
        form.picked = Number(at);
      }),
      'sample-next': set(form => {
        form.picked += 1;
      }),
      'sample-tab': set((form, { tab }) => {
        form.tab = tab as Form['tab'];
      }),
      'sample-colour': set((form, { hex }) => {
        form.hex = String(hex);
      }),
    } as Feature['actions'],
  } as Feature,
];
