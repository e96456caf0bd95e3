/** What stands in the Paper window, tab by tab: every control writes into the record that the window is drawn from. */
import type { ElementId } from '../../bridge/names.ts';
import type { HeaderParts, HeaderText, PaperView } from '../../bridge/types.ts';
import { button, el } from '../app/elements.ts';
import { type Choices, linesBox, numberBox, numberIn } from '../app/inputs.ts';
import { choice, choiceOf, tick, tickOf, typedOf } from './controls.ts';
import { buttonRow, field, words } from './parts.ts';

type Changeable<T> = { -readonly [K in keyof T]: T[K] extends object ? Changeable<T[K]> : T[K] };

/** The paper as the person has it now. */
type PaperDraft = Changeable<Pick<PaperView, 'page' | 'margins' | 'options' | 'headers' | 'titles'>> & {
  area: string;
};

export type PaperTab = 'page' | 'margins' | 'headers' | 'printing';

export const PAPER_TABS: Choices & readonly (readonly [PaperTab, string])[] = [
  ['page', 'Page'],
  ['margins', 'Margins'],
  ['headers', 'Header and footer'],
  ['printing', 'Printing'],
];

export type PaperForm = {
  tab: PaperTab;
  readonly start: PaperView;
  readonly now: PaperDraft;
  /** The header or footer box that last had the keyboard. */
  focus: ElementId | null;
};

export function rowsOf(form: PaperForm, redraw: () => void): readonly Node[] {
  switch (form.tab) {
    case 'page':
      return pageRows(form, redraw);
    case 'margins':
      return marginRows(form);
    case 'headers':
      return headerRows(form, redraw);
    case 'printing':
      return printingRows(form);
  }
}

// --- The page --------------------------------------------------------------------------------------------------------

const MOST_PAGES = 32_767;

function pageRows({ start, now: { page } }: PaperForm, redraw: () => void): readonly Node[] {
  const number = (
    id: ElementId,
    value: number | null,
    bounds: Parameters<typeof numberBox>[2],
    set: (value: number | null) => void,
    placeholder = '',
  ): HTMLInputElement => {
    const box = numberBox(id, value === null ? '' : String(value), bounds);
    box.placeholder = placeholder;
    box.addEventListener('input', () => {
      const typed = numberIn(box);
      if (box.value.trim() === '' || !Number.isNaN(typed)) set(Number.isNaN(typed) ? null : Math.round(typed));
    });
    return box;
  };
  const pages = (id: 'paper-wide' | 'paper-tall', key: 'fitToWidth' | 'fitToHeight'): HTMLInputElement => {
    const set = (value: number | null): void => {
      page[key] = value ?? 0;
    };
    return number(id, page[key] || null, { min: 1, max: MOST_PAGES, step: 1 }, set, 'As many as it takes');
  };
  const papers = start.papers.map(({ id, words: name }) => [String(id), name] as const);
  const size = choice('paper-size', papers, String(page.paperSize), value => {
    page.paperSize = Number(value);
  });
  const stands = choiceOf('paper-orientation', page, 'orientation', [
    ['portrait', 'Upright'],
    ['landscape', 'On its side'],
  ]);
  const sizing = choice(
    'paper-sizing',
    [
      ['scale', 'At a scale'],
      ['fit', 'Fitted to a number of pages'],
    ],
    page.fitToPage ? 'fit' : 'scale',
    value => {
      page.fitToPage = value === 'fit';
      redraw();
    },
  );
  const scale = number('paper-scale', page.scale, { min: 10, max: 400, step: 1 }, value => {
    page.scale = value ?? 0;
  });
  const first = number(
    'paper-first',
    page.firstPageNumber,
    { min: -MOST_PAGES, max: MOST_PAGES, step: 1 },
    value => {
      page.firstPageNumber = value;
    },
    'Counted from 1',
  );
  const order = choiceOf('paper-order', page, 'pageOrder', [
    ['downThenOver', 'Down, then across'],
    ['overThenDown', 'Across, then down'],
  ]);
  return [
    field('Paper', size),
    field('Stands', stands),
    field('Size', sizing),
    ...(page.fitToPage
      ? [
          field('Pages across', pages('paper-wide', 'fitToWidth')),
          field('Pages down', pages('paper-tall', 'fitToHeight')),
        ]
      : [field('Scale (%)', scale)]),
    field('First page’s number', first),
    field('Order of pages', order),
  ];
}

// --- The margins ---------------------------------------------------------------------------------------------------------

const MARGIN_ROWS = [
  ['top', 'Top'],
  ['bottom', 'Bottom'],
  ['left', 'Left'],
  ['right', 'Right'],
  ['header', 'Header'],
  ['footer', 'Footer'],
] as const;

type Units = PaperView['units'];

/** Inches as the box shows them, to two places. */
export const inUnits = (inches: number, units: Units): number =>
  Math.floor(inches * (units === 'cm' ? 2.54 : 1) * 100 + 0.5) / 100;

/** Through points, as Excel goes: the last digit depends on it. */
export const inchesOf = (value: number, units: Units): number => (value * (units === 'cm' ? 72 / 2.54 : 72)) / 72;

function marginRows({ start, now: { margins, options } }: PaperForm): readonly Node[] {
  const { units } = start;
  const rows = MARGIN_ROWS.map(([key, name]) => {
    const box = numberBox(`paper-margin-${key}`, String(inUnits(margins[key], units)), { min: 0, step: 0.01 });
    box.addEventListener('input', () => {
      const value = numberIn(box) || 0;
      // The margin that the file has is more exact than what is shown of it.
      const own = start.margins[key];
      margins[key] = value === inUnits(own, units) ? own : inchesOf(value, units);
    });
    return field(`${name} (${units})`, box);
  });
  return [
    ...rows,
    tickOf('paper-centre-across', 'Centred across', options, 'horizontalCentered'),
    tickOf('paper-centre-down', 'Centred down', options, 'verticalCentered'),
  ];
}

// --- Headers and footers ---------------------------------------------------------------------------------------------------

const HF_ROWS: readonly (readonly [HeaderText, string])[] = [
  ['oddHeader', 'Header'],
  ['oddFooter', 'Footer'],
  ['firstHeader', 'First page’s header'],
  ['firstFooter', 'First page’s footer'],
  ['evenHeader', 'Even pages’ header'],
  ['evenFooter', 'Even pages’ footer'],
];

const HF_PARTS: readonly (readonly [keyof HeaderParts, string])[] = [
  ['left', 'Left'],
  ['centre', 'Middle'],
  ['right', 'Right'],
];

const HF_WORDS: readonly (readonly [code: string, words: string])[] = [
  ['[page]', 'Page number'],
  ['[pages]', 'Number of pages'],
  ['[date]', 'Date'],
  ['[time]', 'Time'],
  ['[file]', 'File name'],
  ['[sheet]', 'Sheet name'],
  ['[folder]', 'Folder'],
];

const KEPT =
  'This part has its own typefaces, sizes or a picture, which this app does not change yet. It is kept as it is.';

function headerRows(form: PaperForm, redraw: () => void): readonly Node[] {
  const { headers } = form.now;
  const shows = (text: HeaderText): boolean =>
    text.startsWith('first') ? headers.differentFirst : !text.startsWith('even') || headers.differentOddEven;
  const rows = HF_ROWS.filter(([text]) => shows(text)).flatMap(([text, name]) => {
    const row = el('div', 'paper-hf');
    row.id = `paper-${text}`;
    row.role = 'group';
    row.ariaLabel = name;
    row.append(...HF_PARTS.map(([side, place]) => partBox(form, text, name, side, place)));
    return [el('span', 'cv-label', name), row];
  });
  const codes = buttonRow('paper-codes', 'Put in');
  codes.append(...HF_WORDS.map(([code, name]) => button(name, 'paper-code', { code }, 'btn btn-sm')));
  for (const press of codes.querySelectorAll('button')) press.disabled = !form.start.editable;
  const flag = (id: ElementId, name: string, key: Exclude<keyof typeof headers, 'texts'>, again = false): HTMLElement =>
    tick(id, name, headers[key], ticked => {
      headers[key] = ticked;
      if (again) redraw();
    });
  return [
    ...rows,
    el('span', 'cv-label', 'Put in'),
    codes,
    flag('paper-first-page', 'Different first page', 'differentFirst', true),
    flag('paper-odd-even', 'Different odd and even pages', 'differentOddEven', true),
    flag('paper-scale-with', 'Grows and shrinks with the sheet', 'scaleWithDoc'),
    flag('paper-align', 'Lined up with the margins', 'alignWithMargins'),
  ];
}

/** A box of several lines: a header may have some. */
function partBox(
  form: PaperForm,
  text: HeaderText,
  name: string,
  side: keyof HeaderParts,
  place: string,
): HTMLTextAreaElement {
  const parts = form.now.headers.texts[text] as { -readonly [S in keyof HeaderParts]: HeaderParts[S] };
  const box = linesBox(`paper-${text}-${side}`, 1);
  const now = parts[side];
  box.ariaLabel = `${name}, ${place.toLowerCase()}`;
  box.value = now ?? '';
  box.placeholder = now === null ? 'Kept as it is' : place;
  if (now === null) {
    box.disabled = true;
    box.title = KEPT;
  }
  box.addEventListener('input', () => {
    parts[side] = box.value;
  });
  box.addEventListener('focus', () => {
    form.focus = box.id as ElementId;
  });
  return box;
}

// --- What prints ---------------------------------------------------------------------------------------------------------------

const UNCHANGEABLE = 'What this sheet prints is set in a way this app does not change yet. It is kept as it is.';

function printingRows({ start, now }: PaperForm): readonly Node[] {
  const { page, options, titles } = now;
  const area = typedOf('paper-area', now, 'area', 'The whole sheet');
  const boxes = [
    area,
    typedOf('paper-rows', titles, 'rows', 'For example 1:2'),
    typedOf('paper-cols', titles, 'cols', 'For example A:B'),
  ] as const;
  if (!start.printed) {
    for (const box of boxes) box.disabled = true;
    area.title = UNCHANGEABLE;
  }
  const notes = choiceOf('paper-notes', page, 'cellComments', [
    ['none', 'Not printed'],
    ['atEnd', 'At the end'],
    ['asDisplayed', 'Where they show'],
  ]);
  const errors = choiceOf('paper-errors', page, 'errors', [
    ['displayed', 'They show'],
    ['blank', 'Nothing'],
    ['dash', '--'],
    ['NA', '#N/A'],
  ]);
  return [
    field('Print only', boxes[0]),
    field('Rows on every page', boxes[1]),
    field('Columns on every page', boxes[2]),
    ...(start.printed ? [] : [words(UNCHANGEABLE)]),
    tickOf('paper-gridlines', 'Cell lines', options, 'gridLines'),
    tickOf('paper-headings', 'Row numbers and column letters', options, 'headings'),
    tickOf('paper-bw', 'Black and white', page, 'blackAndWhite'),
    tickOf('paper-draft', 'Quick and plain', page, 'draft'),
    field('Notes', notes),
    field('Errors print as', errors),
  ];
}
