/** The Books, Money and Numbers tools, the width typed for a column and the calculation's commands: what their boxes send. */
import type { ActionName } from '../../../bridge/actions.ts';
import { figureTyped, readTwoWays } from '../../../bridge/figures.ts';
import type { ElementId } from '../../../bridge/names.ts';
import type { ToolFigures, WhatIfInputs } from '../../../bridge/types.ts';
import { focusOn } from '../../windows/keyboard.ts';
import { workOutAnswers } from '../answering.ts';
import { qor } from '../bridge.ts';
import { drawFurther, showState, toggleChanges } from '../changes.ts';
import { applied, changeCells } from '../command.ts';
import { $ } from '../elements.ts';
import { numberIn } from '../inputs.ts';
import { note, noteAbove, refuse } from '../note.ts';
import { remember } from '../remembered.ts';
import { focusGrid, gridOf } from '../sheetgrid.ts';
import { state } from '../state.ts';
import type { Carried, Feature } from '../types.ts';
import { FORMS, type FormKey } from './lists.ts';
import { backToForm, closeMenu, keepTyped, openMenu, VAT_RATE, vatRate } from './menus.ts';

const runBooks = (tool: string, figures: ToolFigures = {}) =>
  changeCells(({ book, sheet, block }) => qor.books(book, sheet, block.ref, tool, figures));

/** What a box holds; a menu that has closed since holds nothing. */
const typedIn = (id: ElementId): string =>
  (document.getElementById(id) as HTMLInputElement | HTMLSelectElement | null)?.value.trim() ?? '';

const run =
  (tool: string, figures: ToolFigures = {}): Carried =>
  () =>
    runBooks(tool, figures);
const opens =
  (which: string): Carried =>
  () =>
    openMenu(which);

const wordsIn = (text: string): string[] => text.toLowerCase().match(/\p{L}+/gu) ?? [];

/** The box of the open form that a refusal is about: it begins with the label, or has most of its words; else the first. */
function refusedBox(): HTMLInputElement | HTMLSelectElement | null {
  const says = $('edit-note-text').textContent ?? '';
  const said = new Set(wordsIn(says));
  const boxes = [...$('fmt-menu').querySelectorAll<HTMLInputElement | HTMLSelectElement>('input, select')];
  const shared = boxes.map(({ labels }) => {
    const label = labels?.[0]?.textContent ?? '';
    const [start, ...rest] = says.split(':');
    const words = wordsIn(label);
    return rest.length > 0 && label.startsWith(start!) ? 2 : words.filter(word => said.has(word)).length / words.length;
  });
  return boxes[shared.indexOf(Math.max(...shared))] ?? null;
}

/** A form goes once its tool has done its work; refused, it stays, and comes back, with all that was typed. */
async function answered(run: () => Promise<unknown>): Promise<void> {
  const { menu } = state;
  if (!(await backToForm())) return;
  const made = await run();
  if (state.menu !== menu) return;
  keepTyped(!made);
  if (made) closeMenu();
  else focusOn(refusedBox());
}

/** What the boxes of a form give its tool. */
const figuresIn = (tool: FormKey): Readonly<Record<string, string>> =>
  Object.fromEntries(FORMS[tool].fields.map(({ gives, id }) => [gives, typedIn(id)]));

const runForm =
  (tool: FormKey): Carried =>
  () => {
    const figures = figuresIn(tool);
    return answered(() => runBooks(tool, figures));
  };

const vat =
  (way: 'add' | 'out'): Carried =>
  () => {
    const typed = state.menu === 'vat' ? typedIn('books-vat-rate') : vatRate();
    // The rate that is offered was understood before.
    const why = state.book?.decimalComma && typed !== vatRate() ? readTwoWays(typed) : null;
    if (why !== null) {
      refuse(why);
      focusOn(refusedBox());
      return;
    }
    const rate = figureTyped(typed);
    if (rate > 0) remember(VAT_RATE, String(rate));
    return answered(() => runBooks('vat', { rate, way }));
  };

async function setWidth(): Promise<void> {
  const box = document.getElementById('fmt-width-input') as HTMLInputElement | null;
  if (box === null) return;
  const chars = numberIn(box);
  const { left, right } = gridOf().range();
  // A width that stands already is left alone: the box shows it to two places.
  if (left === right && chars === state.detail?.width) {
    closeMenu();
    focusGrid();
    return;
  }
  if (!(chars >= 1 && chars <= 255)) {
    refuse('A column is from 1 to 255 characters wide.');
    box.focus();
    return;
  }
  const made = await changeCells(
    ({ book, sheet, block }) => qor.width(book, sheet, block.left, block.right, chars),
    'That width could not be set.',
  );
  if (!made) {
    box.focus();
    return;
  }
  closeMenu();
  focusGrid();
}

const whatIf: Carried = () => {
  const inputs = figuresIn('whatif') as WhatIfInputs;
  return answered(async () => {
    const made = await changeCells(({ book, sheet, block }) => qor.whatIfTable(book, sheet, block.ref, inputs));
    if (made) showState();
    return made;
  });
};

/** A calculation command: what it changes is the answers, and how they are come by. */
async function calcChange(ask: Parameters<typeof applied>[0], already?: string): Promise<void> {
  if (state.book !== null && (await applied(ask, undefined, { already }))) showState();
}

const TOOLS: { readonly [Name in ActionName]?: Carried } = {
  ...Object.fromEntries(Object.entries(FORMS).map(([tool, { action }]) => [action, runForm(tool as FormKey)])),
  'books-balance': run('balance'),
  'books-cross': run('cross'),
  'money-budget': run('budget'),
  'numbers-groups': run('groups'),
  'numbers-figures': run('figures'),
  'numbers-rank': run('rank'),
  'numbers-repeats': run('repeats'),
  'numbers-text-spaces': run('text', { how: 'spaces' }),
  'numbers-text-title': run('text', { how: 'title' }),
  'numbers-text-upper': run('text', { how: 'upper' }),
  'numbers-text-lower': run('text', { how: 'lower' }),
  'books-vat': opens('vat'),
  'books-match': opens('match'),
  'books-aged': opens('aged'),
  'books-depreciation': opens('depreciation'),
  'money-loan': opens('loan'),
  'money-breakeven': opens('breakeven'),
  'money-dcf': opens('dcf'),
  'money-cases': opens('cases'),
  'money-seek': opens('seek'),
  'money-whatif': opens('whatif'),
  'numbers-lookup': opens('lookup'),
  'books-vat-add': vat('add'),
  'books-vat-out': vat('out'),
  'books-match-run': () => {
    state.matchIn = typedIn('books-match-in');
    return answered(() => runBooks('match', { against: state.matchIn }));
  },
  'money-whatif-run': whatIf,
};

export const toolsFeature: Feature = {
  starts: () => $('changes-list').addEventListener('scroll', drawFurther, { passive: true }),
  actions: {
    ...TOOLS,
    'fmt-width-apply': setWidth,
    changes: toggleChanges,
    'full-screen': () => qor.fullScreen(),
    'calc-by-hand': () => calcChange(() => qor.setCalcMode(state.book!.bookId, !state.calc?.byHand)),
    'work-out-now': async () => {
      if (state.editing !== null || state.book === null) return;
      if (state.calc?.working) {
        void workOutAnswers(state.book);
        return;
      }
      const { bookId } = state.book;
      const waits = state.calc?.byHand || state.calc?.lessTables;
      const already = waits ? undefined : 'Everything here is worked out as you go.';
      const made = await applied(() => qor.workOutNow(bookId), undefined, { already });
      if (made === null) return;
      showState();
      if (made.said) note(made.said);
    },
    'note-close': ({ which }) => {
      if (which === 'line') note(null, { grave: true });
      else noteAbove(null);
      if (state.book !== null) focusGrid();
    },
  },
};
