/** The workbook's macros and their code, read only; the one chosen runs when its button is pressed, and only then. */
import type { BookId, MacrosView } from '../../bridge/types.ts';
import { arrowKeys } from '../app/arrows.ts';
import { qor } from '../app/bridge.ts';
import { cellOf } from '../app/cells/links.ts';
import { readBook } from '../app/command.ts';
import { $, button, el } from '../app/elements.ts';
import { note } from '../app/note.ts';
import { focusGrid, gridOf } from '../app/sheetgrid.ts';
import { showSheet } from '../app/sheets/sheets.ts';
import { state } from '../app/state.ts';
import type { Feature } from '../app/types.ts';
import { press } from './parts.ts';
import { pageWindow } from './window.ts';

type Line = { readonly module: string; readonly line: number };
/** A macro by its label, or a module by its name. */
type Pick = { readonly macro: string } | { readonly module: string };
/**
 * The state of the open window, a new object at each opening. run compares it by identity to learn
 * whether its own window is still the one open.
 */
type Form = {
  readonly book: BookId;
  readonly view: MacrosView;
  pick: Pick | null;
  /** The line that a run was refused for, from 1. */
  stopped: Line | null;
  /**
   * True from the press of Run until the answer is in. Meanwhile pick and a second run do nothing,
   * and the button is disabled.
   */
  runs: boolean;
};

const KINDS: ReadonlyMap<string, string> = new Map([
  ['document', 'its own'],
  ['class', 'a class'],
  ['form', 'a form'],
]);

/** A workbook can name any number of them; no person looks through more. */
const MOST_ROWS = 2000;
const MOST_LINES = 20_000;
const MOST_LETTERS = 2000;
/** Lines laid out together. */
const TOGETHER = 200;

/**
 * Its draw touches only the Run button and the marks in the list. The code is left to drawCode, as
 * laying it out anew would lose the reader's place, so whoever picks something else must call that
 * as well.
 */
const macros = pageWindow<Form>({
  id: 'macros',
  heading: ['macros-head', 'Its macros'],
  about: 'workbook',
  width: 'whole',
  why: 'macros-why',
  said: 'macros-said',
  enter: false,
  first: () => $('macros-list').querySelector<HTMLElement>('[aria-selected="true"]'),
  make: () => {
    const both = el('div', 'cv-macros');
    const list = el('div', 'cv-macros-list');
    list.id = 'macros-list';
    list.role = 'listbox';
    list.ariaLabel = 'Its macros, and its code';
    arrowKeys(list, { press: true });
    const code = el('pre', 'cv-macros-code');
    code.id = 'macros-code';
    code.tabIndex = 0;
    code.role = 'region';
    code.ariaLabel = 'The code, read only';
    both.append(list, code);
    return { body: [both], close: press('Close', 'window-close', 'macros-close'), main: press('Run', 'macros-run') };
  },
  draw: form => {
    drawRun(form);
    for (const row of $('macros-list').querySelectorAll<HTMLElement>('.cv-macros-row')) {
      row.ariaSelected = String(isPicked(form, row));
    }
  },
  // Emptying the room also takes the stretches out of it, by which a timer still waiting in
  // drawCode knows to stop.
  closed: () => {
    $('macros-list').replaceChildren();
    $('macros-code').replaceChildren();
  },
});

// ---- The list ---------------------------------------------------------------------------------------------------------

const isPicked = ({ pick }: Form, { dataset }: HTMLElement): boolean =>
  pick !== null && ('macro' in pick ? dataset['macro'] === pick.macro : dataset['module'] === pick.module);

/**
 * Without rows there is no heading either. Of 2,003 rows the first 2,000 are put in, with "and 3
 * more" after them.
 */
function group(label: string, rows: readonly HTMLElement[]): readonly HTMLElement[] {
  if (rows.length === 0) return [];
  const made = el('div', 'cv-macros-group');
  made.role = 'group';
  made.ariaLabel = label;
  const left = rows.length - MOST_ROWS;
  const more = left > 0 ? [el('p', 'cv-macros-more', `and ${left.toLocaleString('en')} more`)] : [];
  made.append(el('h3', null, label), ...rows.slice(0, MOST_ROWS), ...more);
  return [made];
}

/**
 * The data ends up in the row's dataset, where isPicked reads it to mark the row; the macros-pick
 * action goes by the same names.
 */
function row(data: Record<string, string>, words: string): HTMLElement {
  const made = button(words, 'macros-pick', data, 'cv-macros-row');
  made.role = 'option';
  // Long names end in sight only here.
  made.title = words;
  return made;
}

function drawList({ macros: all, modules }: MacrosView): void {
  const list = $('macros-list');
  list.hidden = all.length + modules.length === 0;
  const code = modules.map(({ name, kind }) => {
    const words = KINDS.get(kind);
    return row({ module: name }, words === undefined ? name : `${name} — ${words}`);
  });
  const runnable = all.map(({ label }) => row({ macro: label }, label));
  list.replaceChildren(...group('Macros', runnable), ...group('All its code', code));
}

// ---- The code ---------------------------------------------------------------------------------------------------------

const pickedMacro = ({ view, pick }: Form) =>
  pick !== null && 'macro' in pick ? view.macros.find(({ label }) => label === pick.macro) : undefined;

/** Shows the chosen module, the macro's own lines marked, with the line in sight that matters. */
function drawCode(form: Form): void {
  const { view, pick, stopped } = form;
  const macro = pickedMacro(form);
  // The stopped line comes first, as a run may stop in a module other than the macro's own. Then
  // comes the macro's module, then a module that was picked itself.
  const name = stopped?.module ?? macro?.module ?? (pick !== null && 'module' in pick ? pick.module : null);
  const code = view.modules.find(module => module.name === name)?.code ?? null;
  const room = $('macros-code');
  room.replaceChildren();
  room.hidden = code === null;
  if (code === null) return;
  // The pair must be tried first, or a Windows line end would count as two and shift the lines
  // after it.
  const lines = code.split(/\r\n|\n|\r/);
  const isMacro = macro?.at !== undefined && macro.end !== undefined && macro.module === name;
  // Counted from 0, both ends included. If the module shown is not the macro's own, -1 to -2 is a
  // range that no line falls into.
  const [at, end] = isMacro ? [macro.at!, macro.end!] : [-1, -2];
  const wanted = stopped === null ? at : stopped.line - 1;
  // Of code that goes on for ever, what stands round the line.
  const first = lines.length > MOST_LINES ? Math.max(0, wanted - MOST_LINES / 2) : 0;
  // Of 50,000 lines with place 30,000 wanted, first is 20,000 and places up to 39,999 are shown.
  // With 5,000 wanted, first stays 0.
  const shown = lines.slice(first, first + MOST_LINES).map(text => text.slice(0, MOST_LETTERS));
  // place counts within what is shown; adding first gives the place in the whole module, which at,
  // end and wanted go by.
  const lineAt = (place: number): HTMLElement => {
    const line = el('div', 'cv-macro-line', shown[place]!);
    if (first + place >= at && first + place <= end) line.dataset['mark'] = 'true';
    if (stopped !== null && first + place === wanted) line.dataset['stopped'] = 'true';
    return line;
  };
  room.style.setProperty('--longest', String(shown.reduce((most, { length }) => Math.max(most, length), 0)));
  // 1,050 lines make six stretches, the last of 50. Each is told its number of lines before it
  // holds any.
  const stretches = Array.from({ length: Math.ceil(shown.length / TOGETHER) }, (_, n) => {
    const stretch = el('div', 'cv-macro-lines');
    stretch.style.setProperty('--lines', String(Math.min(TOGETHER, shown.length - n * TOGETHER)));
    return stretch;
  });
  const fill = (n: number): void => {
    const places = Array.from({ length: Math.min(TOGETHER, shown.length - n * TOGETHER) }, (_, i) => n * TOGETHER + i);
    stretches[n]!.replaceChildren(...places.map(lineAt));
  };
  room.append(...stretches);
  // With first at 0, place 730 falls in stretch 3, so 2, 3 and 4 are filled at once. With nothing
  // wanted, the -1 is raised to 0.
  const near = Math.floor(Math.max(0, wanted - first) / TOGETHER);
  const isNear = (n: number): boolean => Math.abs(n - near) <= 1;
  for (const n of stretches.keys()) if (isNear(n)) fill(n);
  // What is further away keeps its place and is made once this is on screen.
  if (stretches.length > 3) {
    setTimeout(() => {
      // Another pick or the closing of the window may have emptied the room in the meantime; these
      // stretches are then no longer shown and need no lines.
      if (stretches[0]!.parentElement !== room) return;
      for (const n of stretches.keys()) if (!isNear(n)) fill(n);
    }, 50);
  }
  // Place 730 less three stretches of 200 is child 130. With nothing wanted the index is -1, no
  // child is found, and the room stays at its top.
  const line = stretches[near]?.children[wanted - first - near * TOGETHER];
  const top = line?.getBoundingClientRect().top;
  const above = stopped === null ? 8 : 80;
  room.scrollTop = 0;
  if (top !== undefined) room.scrollTop = top - room.getBoundingClientRect().top - above;
}

function drawRun(form: Form): void {
  const run = $<HTMLButtonElement>('macros-run');
  const macro = pickedMacro(form);
  // There is no button without a picked macro, for locked code, or in a book that is open for
  // reading only.
  run.hidden = macro === undefined || form.view.locked || state.book?.readOnly === true;
  run.textContent = macro === undefined ? 'Run' : `Run ${macro.label}`;
  run.disabled = form.runs;
}

const pick = macros.whileOpen((form, which: Pick) => {
  if (form.runs) return;
  form.pick = which;
  // Cleared before the code is drawn, as a stopped line would otherwise win over the new pick and
  // keep its own module in sight.
  form.stopped = null;
  macros.say(null);
  macros.redraw();
  drawCode(form);
});

// ---- Opening ------------------------------------------------------------------------------------------------------------

const NOTHING: MacrosView = { ok: true, none: true, locked: false, macros: [], modules: [] };
const LOCKED =
  'Its code is locked with a password, so it is not shown here — Excel asks for the password first. Its macros are listed.';

/** With a button's macro, that one is picked. */
async function open({ macro: wanted }: { readonly macro?: string }): Promise<void> {
  let why: string | null = null;
  const answer = await readBook(async book => {
    const macros = await qor.macros(book);
    if (macros.ok) return macros;
    // The window opens all the same, to say why.
    why = macros.why;
    return NOTHING;
  });
  if (answer === null) return;
  const { book, ...view } = answer;
  // The macro may be named alone or with its module, in capitals or not: module1.tidy finds Tidy
  // in Module1. Without a wanted name nothing matches.
  const isWanted = ({ module, name }: MacrosView['macros'][number]): boolean =>
    [name, `${module}.${name}`].some(one => one.toLowerCase() === wanted?.toLowerCase());
  const found = view.macros.find(isWanted);
  const macro = found ?? view.macros[0];
  const [module] = view.modules;
  const first = macro ? { macro: macro.label } : module ? { module: module.name } : null;
  // Done before the window opens, because the picked row is marked and looked for among these.
  drawList(view);
  const none = view.none ? 'This workbook has no macros.' : view.locked ? LOCKED : null;
  const missing = wanted && !found ? `The macro of this button, ${wanted}, is not in this workbook.` : null;
  // The order matters: after a failed read the view is NOTHING, which by itself would say that
  // there are no macros.
  const says = why ?? none ?? missing;
  const form: Form = { book, view, pick: first, stopped: null, runs: false };
  macros.open(form, says);
  // Comes after the opening, as it measures where a line stands, and what is hidden has no
  // measures.
  drawCode(form);
}

// ---- Running ------------------------------------------------------------------------------------------------------------

async function run(): Promise<void> {
  const form = macros.form();
  const macro = form && pickedMacro(form);
  const { sheet, sheetView } = state;
  if (!form || !macro || form.runs || sheet === null) return;
  const start =
    sheetView === null
      ? { sheet, ref: 'A1', active: 'A1' }
      : { sheet, ref: gridOf().range().ref, active: gridOf().selected().ref };
  // Set before the first wait, so that a second press finds it and turns back.
  form.runs = true;
  form.stopped = null;
  macros.redraw();
  let stopped: Line | null = null;
  let declined = false;
  const made = await macros.change(async () => {
    // Leave is asked for first, and a refusal ends it here, before runMacro is called. declined is
    // noted apart, because after it the message is taken away.
    const may = await qor.mayRunMacros(form.book, macro.label);
    declined = 'declined' in may;
    if (!may.ok) return may;
    if (macros.form() === form) macros.say(`${macro.label} is running…`);
    const answer = await qor.runMacro(form.book, macro.label, start);
    declined = 'declined' in answer;
    stopped = ('at' in answer ? answer.at : null) ?? null;
    return answer;
  }, 'That macro could not be run.');
  form.runs = false;
  // The window was closed or opened anew during the run, so nothing is drawn in it and what the
  // macro left chosen is not followed.
  if (macros.form() !== form) return;
  if (made === null) {
    if (declined) macros.say(null);
    form.stopped = stopped;
    macros.redraw();
    drawCode(form);
    return;
  }
  // Closed first, so that choose can hand the focus to the grid.
  macros.close();
  if (made.chosen) await choose(made.chosen);
  if (made.changed === false) note(`${macro.label} ran, and changed nothing.`);
}

/** Chooses what the macro left chosen, and brings it into sight. */
async function choose({ sheet, ref, active }: { sheet: number; ref: string; active: string | null }): Promise<void> {
  const { book } = state;
  if (state.sheet !== sheet && book?.sheets[sheet] !== undefined) await showSheet(sheet);
  // B2:D5 gives both corners; C3 gives only one, which then serves as the far corner too.
  const [first, last] = ref.split(':').map(cellOf);
  // Checked again after the wait for the sheet, as another book or sheet may have come up, whose
  // cells must not be chosen instead.
  if (!first || state.book !== book || state.sheet !== sheet || state.sheetView === null) return;
  const far = last ?? first;
  const corner = cellOf(active ?? ref) ?? first;
  gridOf().chooseBlock({ top: first.row, left: first.col, bottom: far.row, right: far.col }, corner);
  gridOf().reveal(corner.row, corner.col);
  focusGrid();
}

export const macrosFeature: Feature = {
  windows: [macros],
  actions: {
    'macros-open': open,
    'macros-pick': ({ macro, module }) =>
      pick(macro === undefined ? { module: String(module) } : { macro: String(macro) }),
    'macros-run': run,
  },
};
