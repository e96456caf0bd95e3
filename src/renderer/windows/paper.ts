/**
 * A sheet's paper: the page, its margins, headers and footers, what prints. The window is opened on the paper as the main
 * process reads it, and sends back only the parts that differ, each a change of its own. What prints is also set from the
 * chosen cells, and pages are broken at the chosen cell.
 */
import type { ElementId } from '../../bridge/names.ts';
import type { PaperChanges, PaperView } from '../../bridge/types.ts';
import { qor } from '../app/bridge.ts';
import { change, changeCells, type OnSheet, read } from '../app/command.ts';
import { $ } from '../app/elements.ts';
import { noNumber } from '../app/inputs.ts';
import type { ActionData, Feature } from '../app/types.ts';
import { focusOn } from './keyboard.ts';
import { PAPER_TABS, type PaperForm, type PaperTab, rowsOf } from './paperrows.ts';
import { fillTabs, press, room, tabStrip } from './parts.ts';
import { pageWindow } from './window.ts';

type Form = PaperForm & { readonly chosen: OnSheet };

const paper = pageWindow<Form>({
  id: 'paper',
  heading: ['paper-head', 'Paper'],
  about: 'sheet',
  width: 'wide',
  said: 'paper-why',
  make: () => ({
    body: [tabStrip('paper-tabs', 'What to change'), room('paper-body')],
    close: press('Cancel', 'window-close', 'paper-cancel'),
    main: press('Apply', 'paper-apply'),
  }),
  first: () => $('paper-tabs').querySelector('[aria-selected="true"]'),
  draw: form => {
    fillTabs($('paper-tabs'), 'paper-tab', PAPER_TABS, form.tab);
    $('paper-body').replaceChildren(...rowsOf(form, paper.redraw));
  },
  closed: () => $('paper-body').replaceChildren(),
});

const open = (tab: PaperTab, box?: ElementId) => async (): Promise<void> => {
  const found = await read(({ book, sheet }) => qor.paperOf(book, sheet), 'This sheet has no paper of its own.');
  if (!found) return;
  const { chosen, ...view } = found;
  const start: PaperView = structuredClone(view);
  const { page, margins, options, headers, area, titles } = structuredClone(view);
  const now = { page, margins, options, headers, area: area ?? '', titles };
  paper.open({ tab, start, now, focus: null, chosen }, view.editable ? null : view.why);
  if (box && view.editable) focusOn($(box));
};

/** The parts that differ from what the window opened with, each whole. */
export function changesOf({ start, now }: PaperForm): PaperChanges {
  const differs = (a: unknown, b: unknown): boolean => JSON.stringify(a) !== JSON.stringify(b);
  const parts = (['margins', 'options', 'page', 'headers'] as const).filter(part => differs(start[part], now[part]));
  const area = now.area.trim();
  return {
    ...Object.fromEntries(parts.map(part => [part, now[part]])),
    ...(area === (start.area ?? '').trim() ? {} : { area: area || null }),
    ...(differs(start.titles, now.titles) ? { titles: now.titles } : {}),
  };
}

/** Whether every box for a number holds one; the first that does not is refused. */
function numbersRead(): boolean {
  const wrong = noNumber($('paper-body'));
  if (wrong) paper.refuse('That is not a figure. Type one like 2.5.', wrong.id as ElementId);
  return wrong === undefined;
}

const apply = paper.whileOpen(async form => {
  if (!numbersRead()) return;
  const changes = changesOf(form);
  const { book, sheet } = form.chosen;
  const isSame = Object.keys(changes).length === 0;
  if (isSame || (await paper.change(() => qor.setPaper(book, sheet, changes), 'That could not be set.'))) paper.close();
});

/** Puts a word into the header or footer box last worked in, where its caret is. */
function putCode(code: string): void {
  const form = paper.form();
  const box = form?.focus ? document.getElementById(form.focus) : null;
  if (!(box instanceof HTMLTextAreaElement) || box.disabled) {
    paper.refuse('Click in a header or footer box first, then choose what to put in.');
    return;
  }
  box.setRangeText(code, box.selectionStart, box.selectionEnd, 'end');
  box.dispatchEvent(new Event('input', { bubbles: true }));
  box.focus();
}

// --- At the chosen cells -----------------------------------------------------------------------------------------------

const breakPages = (how: 'put' | 'take') => () =>
  changeCells(({ book, sheet, active }) => qor.pageBreak(book, sheet, active, how));

const printOnly = ({ book, sheet }: OnSheet, area: string | null) => qor.setPaper(book, sheet, { area });

export const paperFeature: Feature = {
  windows: [paper],
  actions: {
    'paper-open': open('page'),
    'paper-repeat': open('printing', 'paper-rows'),
    'paper-tab': paper.whileOpen((form, { tab }: ActionData) => {
      if (!numbersRead()) return;
      form.tab = tab as PaperTab;
      paper.redraw();
    }),
    'paper-code': ({ code }) => putCode(String(code)),
    'paper-apply': apply,
    'print-area-set': () =>
      changeCells(
        ({ block, ...on }) => printOnly(on, block.whole === null ? block.ref : block.name),
        'That could not be set.',
        { already: 'Those cells alone are printed already.' },
      ),
    'print-area-clear': () =>
      change(on => printOnly(on, null), 'That could not be set.', { already: 'The whole sheet is printed already.' }),
    'break-put': breakPages('put'),
    'break-take': breakPages('take'),
    'break-clear': () => change(({ book, sheet }) => qor.pageBreak(book, sheet, 'A1', 'clear')),
  },
};
