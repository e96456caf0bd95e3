/** What stands in the lists under the tab rows' buttons, and in the forms of the Books, Money and Numbers tools. */
import type { ActionName } from '../../../bridge/actions.ts';
import type { ElementId } from '../../../bridge/names.ts';
import type { ToolFigures, WhatIfInputs } from '../../../bridge/types.ts';
import type { Choices } from '../inputs.ts';

export type ListKey =
  | 'paste-as'
  | 'shapes'
  | 'cell-locks'
  | 'charts'
  | 'thing-colour'
  | 'place'
  | 'join'
  | 'save-copy'
  | 'brackets'
  | 'text-how';

type ItemList = { readonly title: string; readonly items: readonly ActionName[] };

export const LISTS: Readonly<Record<ListKey, ItemList>> = {
  'paste-as': {
    title: 'Paste as',
    items: ['paste-values', 'paste-formats', 'paste-formulas', 'paste-transposed'],
  },
  shapes: {
    title: 'Shape',
    items: ['shape-box', 'shape-rounded', 'shape-oval', 'shape-triangle', 'shape-arrow'],
  },
  'cell-locks': {
    title: 'Cells when locked',
    items: ['cells-locked', 'cells-unlocked', 'cells-hidden', 'cells-shown'],
  },
  charts: {
    title: 'Chart',
    items: [
      'chart-column',
      'chart-column-stacked',
      'chart-bar',
      'chart-line',
      'chart-line-markers',
      'chart-area',
      'chart-pie',
      'chart-doughnut',
    ],
  },
  'thing-colour': {
    title: 'Its colour',
    items: [
      'thing-fill-theme',
      'thing-fill-c00000',
      'thing-fill-ff0000',
      'thing-fill-ffc000',
      'thing-fill-ffff00',
      'thing-fill-92d050',
      'thing-fill-00b050',
      'thing-fill-00b0f0',
      'thing-fill-0070c0',
      'thing-fill-002060',
      'thing-fill-7030a0',
      'thing-fill-ffffff',
      'thing-fill-000000',
    ],
  },
  place: {
    title: 'Place in cell',
    items: [
      'fmt-top',
      'fmt-middle',
      'fmt-bottom',
      'fmt-shrink',
      'fmt-turn-up',
      'fmt-turn-down',
      'fmt-turn-slant',
      'fmt-turn-none',
    ],
  },
  join: {
    title: 'Join cells',
    items: ['fmt-join-centre', 'fmt-join', 'fmt-join-across', 'fmt-separate'],
  },
  'save-copy': {
    title: 'Save a copy as',
    items: ['save-copy', 'save-copy-csv8', 'save-copy-csv', 'save-copy-tab', 'save-copy-utf16'],
  },
  brackets: {
    title: 'Minus in brackets',
    items: ['books-brackets-2', 'books-brackets-2r', 'books-brackets-0', 'books-brackets-0r'],
  },
  'text-how': {
    title: 'Tidy the words',
    items: ['numbers-text-spaces', 'numbers-text-title', 'numbers-text-upper', 'numbers-text-lower'],
  },
};

/** The colour that an action fills a thing with; null for the theme's, and for any other action. */
export const hexOf = (action: ActionName): string | null => /^thing-fill-([0-9a-f]{6})$/.exec(action)?.[1] ?? null;

/** A box of a form; every figure goes to the tool as it is typed. */
export type Field = {
  /** What its tool is given from the box. */
  readonly gives: keyof ToolFigures | keyof WhatIfInputs;
  readonly id: ElementId;
  readonly label: string;
  /** "cells" takes a cell or a block, which may be pointed at on the sheet. */
  readonly kind: 'number' | 'text' | 'cells' | 'select';
  readonly start: string;
  readonly choices?: Choices;
};

export type FormKey = 'aged' | 'depreciation' | 'loan' | 'breakeven' | 'dcf' | 'cases' | 'seek' | 'whatif' | 'lookup';

export type Form = {
  readonly title: string;
  readonly fields: readonly Field[];
  readonly button: string;
  readonly action: ActionName;
};

const box =
  (kind: Field['kind']) =>
  (gives: Field['gives'], id: ElementId, label: string, start = ''): Field => ({ gives, id, label, kind, start });
const figure = box('number');
const words = box('text');
const cells = box('cells');

const choice = (gives: Field['gives'], id: ElementId, label: string, choices: Choices): Field => ({
  ...box('select')(gives, id, label, choices[0]![0]),
  choices,
});

/** A form's own start value may depend on the day: `TODAY` stands for it. */
export const TODAY = 'today';

/** By the names of their tools. */
export const FORMS: Readonly<Record<FormKey, Form>> = {
  aged: {
    title: 'Owed by how late',
    fields: [words('asAt', 'books-as-at', 'As at', TODAY)],
    button: 'Show how late',
    action: 'books-aged-run',
  },
  depreciation: {
    title: 'Depreciation, year by year',
    fields: [
      figure('cost', 'books-dep-cost', 'Cost'),
      figure('life', 'books-dep-life', 'Life, years', '5'),
      figure('left', 'books-dep-left', 'Left at the end', '0'),
      choice('method', 'books-dep-method', 'How', [
        ['straight', 'Straight line'],
        ['reducing', 'Reducing balance'],
      ]),
      figure('rate', 'books-dep-rate', 'Rate a year, % (reducing)', '25'),
    ],
    button: 'Write it here',
    action: 'books-depreciation-run',
  },
  loan: {
    title: 'A loan, month by month',
    fields: [
      figure('borrowed', 'money-loan-borrowed', 'Borrowed'),
      figure('rate', 'money-loan-rate', 'Yearly rate, %', '6.5'),
      figure('years', 'money-loan-years', 'Years', '4'),
    ],
    button: 'Write it here',
    action: 'money-loan-run',
  },
  breakeven: {
    title: 'Break-even',
    fields: [
      figure('fixed', 'money-be-fixed', 'Fixed costs'),
      figure('price', 'money-be-price', 'Price each'),
      figure('each', 'money-be-each', 'Cost each'),
    ],
    button: 'Work it out here',
    action: 'money-breakeven-run',
  },
  dcf: {
    title: 'Discounted cash flow',
    fields: [
      figure('rate', 'money-dcf-rate', 'Rate a period, %', '8'),
      choice('first', 'money-dcf-first', 'The first figure is', [
        ['now', 'Now — not discounted'],
        ['later', 'One period away'],
      ]),
    ],
    button: 'Write it beside them',
    action: 'money-dcf-run',
  },
  cases: {
    title: 'Best, base and worst',
    fields: [
      figure('worst', 'money-cases-worst', 'Worst case, % change', '-10'),
      figure('best', 'money-cases-best', 'Best case, % change', '10'),
    ],
    button: 'Write them beside',
    action: 'money-cases-run',
  },
  seek: {
    title: 'What a figure would have to be',
    fields: [
      words('goal', 'money-seek-goal', 'For the formula chosen to come to'),
      cells('changing', 'money-seek-changing', 'Change the figure in cell'),
    ],
    button: 'Find it',
    action: 'money-seek-run',
  },
  whatif: {
    title: 'A what-if table over the cells chosen',
    fields: [
      cells('rowInput', 'money-whatif-top', 'The figures along the top go into'),
      cells('colInput', 'money-whatif-side', 'The figures down the side go into'),
    ],
    button: 'Make the table',
    action: 'money-whatif-run',
  },
  lookup: {
    title: 'Look up in another list',
    fields: [
      cells('from', 'numbers-look-from', 'The list, what is looked for first'),
      figure('col', 'numbers-look-col', 'Bring back its column', '2'),
    ],
    button: 'Look them up',
    action: 'numbers-lookup-run',
  },
};
