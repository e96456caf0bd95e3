/** The form that splits text: where it is cut, what each column of pieces is made, and how the first cells come out. */

import { cellRef } from '../../bridge/cellref.ts';
import type { ElementId } from '../../bridge/names.ts';
import type { BlockInfo, BookView, SplitColumn, SplitOptions } from '../../bridge/types.ts';
import type { Chosen } from '../app/command.ts';
import { el } from '../app/elements.ts';
import { areaOf } from '../app/words.ts';
import { choice, choiceOf, tickOf, typed, typedOf } from './controls.ts';
import { field } from './parts.ts';

type Separator = 'tab' | 'semicolon' | 'comma' | 'space';

export type Split = {
  readonly kind: 'split';
  /** The cells that are split. */
  readonly column: string;
  by: 'separators' | 'widths';
  /**
   * One character, or empty for none.
   */
  other: string;
  runs: boolean;
  quote: string;
  widths: string;
  /** By place. */
  readonly kinds: string[];
  destination: string;
  decimal: string;
  thousands: string;
  trailingMinus: boolean;
  /**
   * Null until pieces are at hand; `previewOf` then draws one column and no rows.
   */
  preview: readonly (readonly string[])[] | null;
} & { [S in Separator]: boolean };

/** A day with the time beside it, which a space does not part. */
const MOMENT = /\d{1,4}([/.-])\d{1,2}\1\d{1,4} +\d{1,2}:\d\d(?::\d\d)?(?: ?[ap]m)?/gi;

/** What parts most of some texts; null where nothing does. A sign that stands in a figure or a moment parts none. */
export function partedAt(
  texts: readonly string[],
  { decimal, thousands }: { readonly decimal: string; readonly thousands: string },
): Separator | null {
  // Signs such as the point mean something else in a pattern, so they are escaped: a bare point
  // would match any character.
  const [point, part] = [decimal, thousands].map(sign => sign.replace(/\W/, '\\$&'));
  // Either groups of exactly three digits with an optional fraction, as in 1,234.50, or digits
  // with a fraction, as in 12.5. The look-behind keeps a match from starting in the middle of a
  // run of digits, and the look-ahead turns down 3,1500, whose comma then counts as a separator.
  const figure = new RegExp(`(?<!\\d)(?:\\d{1,3}(?:${part}\\d{3})+(?!\\d)(?:${point}\\d+)?|\\d+${point}\\d+)`, 'g');
  // Moments go before figures, or the figure pattern could break up a date written with points.
  // Each becomes 0, which holds none of the signs looked for. An empty text turns into an empty
  // list, which `flatMap` drops, so blanks don't weigh in the count below.
  const written = texts.flatMap(text => text.trim().replace(MOMENT, '0').replace(figure, '0') || []);
  const signs = [
    ['tab', '\t'],
    ['semicolon', ';'],
    ['comma', ','],
    ['space', ' '],
  ] as const;
  // A sign has to stand in more than half of the texts left: two of three gives 4 > 3 and passes,
  // one of three gives 2 > 3 and fails. With no texts, 0 > 0 fails too. Where several pass, the
  // order of `signs` decides, so tab goes before comma and space comes last.
  return signs.find(([, sign]) => written.filter(text => text.includes(sign)).length * 2 > written.length)?.[0] ?? null;
}

/** Begins with the chosen cell's own column, and with the signs of this computer. What `partedAt` finds comes later. */
export function splitOf(
  { top, left, bottom, right }: BlockInfo,
  { active }: Pick<Chosen, 'active'>,
  { decimalComma = false, thousands = ',' }: Pick<BookView, 'decimalComma' | 'thousands'>,
): Split {
  // A chosen cell outside the block, or none that can be read, falls back to the block's left
  // column.
  const own = areaOf(active)?.left ?? left;
  const col = own >= left && own <= right ? own : left;
  const first = cellRef(top, col);
  // A block of one row gives a single cell such as B3, a taller one a range such as B3:B9. The
  // pieces are put from the first of those cells unless another place is typed.
  return {
    kind: 'split',
    column: top === bottom ? first : `${first}:${cellRef(bottom, col)}`,
    by: 'separators',
    ...{
      tab: false,
      semicolon: false,
      comma: false,
      space: false,
      other: '',
      runs: false,
      quote: '"',
      widths: '',
    },
    kinds: [],
    destination: first,
    decimal: decimalComma ? ',' : '.',
    thousands,
    trailingMinus: true,
    preview: null,
  };
}

const KINDS = [
  ['general', 'As typed'],
  ['text', 'Text'],
  ['dmy', 'Date, day month year'],
  ['mdy', 'Date, month day year'],
  ['ymd', 'Date, year month day'],
  ['myd', 'Date, month year day'],
  ['dym', 'Date, day year month'],
  ['ydm', 'Date, year day month'],
  ['skip', 'Leave out'],
] as const;

/**
 * Three kinds go out as they are; the rest are orders of day, month and year, so dmy becomes a
 * date with order dmy. The default takes care of places where nothing was chosen.
 */
const columnOf = (kind = 'general'): SplitColumn =>
  kind === 'general' || kind === 'text' || kind === 'skip' ? { kind } : { kind: 'date', order: kind };

export function splitOptions(form: Split): SplitOptions {
  const { by, tab, semicolon, comma, space, runs, destination, trailingMinus } = form;
  // Of the widths typed, "3, 7" gives 3 and 7, while words, fractions, zero and negatives are
  // dropped. `Array.from` also visits holes: if just the third list was changed, `kinds` has two
  // holes before it, and both come out as general. With `map` they would stay holes.
  return {
    ...{ by, tab, semicolon, comma, space, runs, destination, trailingMinus },
    other: form.other || null,
    quote: form.quote || null,
    widths: form.widths
      .split(/[\s,]+/)
      .map(Number)
      .filter(width => Number.isInteger(width) && width > 0),
    columns: Array.from(form.kinds, columnOf),
    decimal: form.decimal || '.',
    thousands: form.thousands || ',',
  };
}

const SEPARATORS: readonly (readonly [Separator, string])[] = [
  ['tab', 'Tab'],
  ['semicolon', 'Semicolon'],
  ['comma', 'Comma'],
  ['space', 'Space'],
];

const MOST_ROWS = 8;

/** A head of lists, one a column of pieces, over the first cells as they come out. */
function previewOf(form: Split, redraw: () => void): HTMLElement {
  const rows = (form.preview ?? []).slice(0, MOST_ROWS);
  // Counted over the whole preview and not just the rows drawn, so a longer row further down still
  // gets its list. It starts from 1, so that one column stands even without a preview.
  const width = (form.preview ?? []).reduce((most, pieces) => Math.max(most, pieces.length), 1);
  const places = Array.from({ length: width }, (_, at) => at);
  const table = el('table', 'tidy-preview');
  table.id = 'tidy-preview';
  const head = el('tr');
  head.append(
    ...places.map(at => {
      const cell = el('th');
      const kind = choice(`tidy-kind-${at}` as ElementId, KINDS, form.kinds[at] ?? 'general', value => {
        // May write past the end of the array and leave holes, which `splitOptions` fills. The
        // redraw lets the cells below take or lose the look of a piece left out.
        form.kinds[at] = value;
        redraw();
      });
      kind.ariaLabel = `What piece ${at + 1} is made`;
      cell.append(kind);
      return cell;
    }),
  );
  const lines = rows.map(pieces => {
    const line = el('tr');
    // Rows with fewer pieces are filled up with empty cells, so each line is as wide as the head.
    line.append(...places.map(at => el('td', form.kinds[at] === 'skip' ? 'tidy-left-out' : null, pieces[at] ?? '')));
    return line;
  });
  table.append(head, ...lines);
  const frame = el('div', 'tidy-preview-room');
  frame.append(table);
  return frame;
}

/**
 * Controls that change where the text is cut are handed `cutAgain`. The destination, the signs of
 * numbers and the minus write into the record and call neither function.
 */
export function drawSplit(form: Split, redraw: () => void, cutAgain: () => void): readonly Node[] {
  const ways = [
    ['separators', 'At separators'],
    ['widths', 'At widths'],
  ] as const;
  // A change of way needs both calls: other fields stand below, and the pieces come out
  // differently.
  const by = choiceOf('tidy-by', form, 'by', ways, () => {
    redraw();
    cutAgain();
  });
  const one = (box: HTMLInputElement): HTMLInputElement => {
    box.maxLength = 1;
    return box;
  };
  const quotes = [
    ['"', 'double quotes ( " ) is kept whole'],
    ["'", "single quotes ( ' ) is kept whole"],
    ['', 'quotes is split like any text'],
  ] as const;
  const separators = el('div', 'tidy-ticks');
  // The separator's name is both the field in the form and the end of the id: `tab` writes
  // `form.tab` from tidy-tab.
  separators.append(...SEPARATORS.map(([name, words]) => tickOf(`tidy-${name}`, words, form, name, cutAgain)));
  // The fields of the other way are not drawn, but their values stay in the record and are there
  // on switching back.
  const cut =
    form.by === 'widths'
      ? [field('Pieces begin at', typedOf('tidy-widths', form, 'widths', 'character places, e.g. 3, 7', cutAgain))]
      : [
          separators,
          field(
            'And at',
            one(
              typed(
                'tidy-other',
                form.other,
                value => {
                  // `maxLength` holds back what a person types, but not a value set by script, so
                  // the text is cut to one character here as well.
                  form.other = value.slice(0, 1);
                  cutAgain();
                },
                'one character',
              ),
            ),
          ),
          tickOf('tidy-runs', 'Several together count as one', form, 'runs', cutAgain),
          field('Text in', choiceOf('tidy-quote', form, 'quote', quotes, cutAgain)),
        ];
  const marks = el('div', 'tidy-marks');
  // The words around these boxes are loose text tied to neither, so each box gets a label of its
  // own for screen readers.
  const mark = (id: 'tidy-decimal' | 'tidy-thousands', name: 'decimal' | 'thousands', words: string) => {
    const box = one(typedOf(id, form, name));
    box.ariaLabel = words;
    return box;
  };
  marks.append(
    'Numbers written with ',
    mark('tidy-decimal', 'decimal', 'The point'),
    ' for the point and ',
    mark('tidy-thousands', 'thousands', 'Between thousands'),
    ' between thousands',
  );
  return [
    field('Split', by),
    ...cut,
    el('p', null, 'The first cells, split — and what each column is made:'),
    previewOf(form, redraw),
    field(
      'Put the pieces from',
      typed('tidy-dest', form.destination, value => {
        // " c5 " is kept as C5, while the box goes on showing what was typed.
        form.destination = value.trim().toUpperCase();
      }),
    ),
    marks,
    tickOf('tidy-minus', 'A minus after a number makes it less than nothing (3- is -3)', form, 'trailingMinus'),
  ];
}
