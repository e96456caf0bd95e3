/** The format bar: the chosen cells' font, size, emphasis, placing, colours and number format, one property at a time. */

import type { ActionName } from '../../../bridge/actions.ts';
import type { ElementId } from '../../../bridge/names.ts';
import type { CellDetail, CellFormat, FormatProperty, FormatValue } from '../../../bridge/types.ts';
import { qor } from '../bridge.ts';
import { applied, type Chosen, cellsForChange } from '../command.ts';
import { $ } from '../elements.ts';
import { state } from '../state.ts';
import type { Carried, Feature, ShownBook } from '../types.ts';
import { closeMenu } from './menus.ts';
import { ribbonEditable } from './ribbon.ts';

/** The value of the last option of each list: what the cell has and the list does not offer. */
const OTHER = 'other';

function fillList(
  id: ElementId,
  options: readonly (readonly [words: string, value: string | number])[],
  last: string,
): void {
  const other = new Option(last, OTHER);
  other.disabled = true;
  $(id).replaceChildren(...options.map(([words, value]) => new Option(words, String(value))), other);
}

function showFormatBar({ formats, readOnly }: Pick<ShownBook, 'formats' | 'readOnly'>): void {
  const { numbers = [], fonts = [], sizes = [], colours = [], fills = [] } = formats ?? {};
  state.formats = { numbers, fonts, sizes, colours, fills };
  fillList(
    'fmt-number',
    numbers.map(({ id, name, example }) => [example ? `${name} — ${example}` : name, id]),
    'Other',
  );
  fillList(
    'fmt-font',
    fonts.map(name => [name, name]),
    '',
  );
  fillList(
    'fmt-size',
    sizes.map(size => [String(size), size]),
    '',
  );
  showFormat(state.detail);
  ribbonEditable(!readOnly);
}

/** Chooses what the cell has; a font or size the list does not offer is shown all the same. */
function showChoice(id: ElementId, value: string | number | null | undefined, shows: boolean): void {
  const list = $<HTMLSelectElement>(id);
  const other = list.options[list.options.length - 1];
  if (!other) return;
  const wanted = value === null || value === undefined ? '' : String(value);
  const found = [...list.options].find(option => option !== other && option.value === wanted);
  if (shows) other.textContent = found ? '' : wanted;
  (found ?? other).selected = true;
}

const PRESSED: readonly (readonly [ElementId, (format: CellFormat) => boolean])[] = [
  ['fmt-bold', format => format.bold],
  ['fmt-italic', format => format.italic],
  ['fmt-underline', format => format.underline],
  ['fmt-strike', format => format.strike],
  ['fmt-raise', format => format.vertAlign === 'superscript'],
  ['fmt-lower', format => format.vertAlign === 'subscript'],
  ['fmt-wrap', format => format.wrap],
  ['fmt-left', format => format.hAlign === 'left'],
  ['fmt-centre', format => format.hAlign === 'center'],
  ['fmt-right', format => format.hAlign === 'right'],
];

function showChip(id: ElementId, colour: string | null | undefined): void {
  $(id).style.backgroundColor = colour ?? '';
  $(id).dataset['empty'] = String(!colour);
}

export function showFormat(detail: CellDetail | null): void {
  const format = detail?.format ?? null;
  showChoice('fmt-font', format?.fontName, true);
  showChoice('fmt-size', format?.fontSize, true);
  showChoice('fmt-number', format?.numFmt, false);
  for (const [id, isOn] of PRESSED) $(id).ariaPressed = String(format !== null && isOn(format));
  showChip('fmt-colour-now', format?.colour);
  showChip('fmt-fill-now', format?.fill);
}

/** One format change after another: a second Ctrl+B must see what the first one did. */
let turn: Promise<unknown> = Promise.resolve();

function inTurn<Result>(run: () => Promise<Result>): Promise<Result> {
  const mine = turn.then(run, run);
  turn = mine;
  return mine;
}

type Wanted = FormatValue | ((format: CellFormat) => FormatValue);

/** What the active cell has now; the record may still hold the cell chosen before, or this one before its last change. */
async function formatOf({ book, sheet, active }: Chosen): Promise<CellFormat | null> {
  const detail = await qor.cell(book, sheet, active);
  return detail?.format ?? null;
}

/** Sets one property of the chosen cells, to a value or to what follows from the active cell's own format. */
async function formatSelection(
  attr: FormatProperty,
  wanted: Wanted,
  already = 'The chosen cells are so already.',
): Promise<void> {
  const chosen = await cellsForChange();
  if (!chosen) {
    showFormat(state.detail);
    return;
  }
  closeMenu();
  const { book, sheet, block } = chosen;
  await inTurn(async () => {
    const now = typeof wanted === 'function' ? await formatOf(chosen) : null;
    if (typeof wanted === 'function' && now === null) return;
    const to = typeof wanted === 'function' ? wanted(now!) : wanted;
    const made = await applied(() => qor.format(book, sheet, block.ref, attr, to), 'That could not be formatted.', {
      already,
    });
    // A list that was changed goes back to what the cell has.
    if (!made) showFormat(state.detail);
  });
}

type Toggled = 'bold' | 'italic' | 'underline' | 'strike' | 'wrap' | 'shrink';
const toggle = (attr: Toggled) => () => formatSelection(attr, format => !format[attr]);

/** A value, and back to the plain one where the cell has it already. */
const orPlain = (attr: 'vertAlign' | 'hAlign', value: string, plain: string) => () =>
  formatSelection(attr, format => (format[attr] === value ? plain : value));

const set = (attr: FormatProperty, value: FormatValue) => () => formatSelection(attr, value);

const indent = (way: 1 | -1) => () =>
  formatSelection(
    'indent',
    format => Math.min(15, Math.max(0, (format.indent ?? 0) + way)),
    way < 0 ? 'There is no indent to make less.' : 'The indent is as deep as it can be.',
  );

const stepPlaces = (way: 1 | -1) => async () => {
  const chosen = await cellsForChange();
  if (!chosen) return;
  closeMenu();
  const { book, sheet, block, active } = chosen;
  await inTurn(() =>
    applied(() => qor.decimals(book, sheet, block.ref, active, way), 'The decimal places could not be changed.', {
      already: 'There are no decimal places to change here.',
    }),
  );
};

/** Accounts' figures, as codes of their own: the built-in formats of this look follow the computer's settings. */
const BRACKETS = {
  'books-brackets-2': '#,##0.00_);(#,##0.00)',
  'books-brackets-2r': '#,##0.00_);[Red](#,##0.00)',
  'books-brackets-0': '#,##0_);(#,##0)',
  'books-brackets-0r': '#,##0_);[Red](#,##0)',
};

const FORMAT_ACTIONS: { readonly [Name in ActionName]?: Carried } = {
  'fmt-bold': toggle('bold'),
  'fmt-italic': toggle('italic'),
  'fmt-underline': toggle('underline'),
  'fmt-strike': toggle('strike'),
  'fmt-shrink': toggle('shrink'),
  'fmt-wrap': toggle('wrap'),
  'fmt-raise': orPlain('vertAlign', 'superscript', 'baseline'),
  'fmt-lower': orPlain('vertAlign', 'subscript', 'baseline'),
  'fmt-left': orPlain('hAlign', 'left', 'general'),
  'fmt-centre': orPlain('hAlign', 'center', 'general'),
  'fmt-right': orPlain('hAlign', 'right', 'general'),
  'fmt-top': set('vAlign', 'top'),
  'fmt-middle': set('vAlign', 'center'),
  'fmt-bottom': set('vAlign', 'bottom'),
  'fmt-indent-more': indent(1),
  'fmt-indent-less': indent(-1),
  'fmt-turn-up': set('rotation', 90),
  'fmt-turn-down': set('rotation', 180),
  'fmt-turn-slant': set('rotation', 45),
  'fmt-turn-none': () => formatSelection('rotation', 0, 'The text is not turned.'),
  'fmt-color': ({ hex }) => formatSelection('color', String(hex)),
  'fmt-fill': ({ hex }) => formatSelection('fill', String(hex)),
  'fmt-border': ({ to }) => formatSelection('border', String(to)),
  'cells-locked': set('locked', true),
  'cells-unlocked': set('locked', false),
  'cells-hidden': set('hidden', true),
  'cells-shown': set('hidden', false),
  'fmt-places-more': stepPlaces(1),
  'fmt-places-fewer': stepPlaces(-1),
  ...Object.fromEntries(Object.entries(BRACKETS).map(([action, code]) => [action, set('numFmtCode', code)])),
};

const finite = (value: string): number | null => (Number.isFinite(Number(value)) ? Number(value) : null);
const whole = (value: string): number | null => (Number.isInteger(Number(value)) ? Number(value) : null);

/** What each list sets, and how its values are read. The option that stands for everything else sets nothing. */
type Chooses = readonly [attr: FormatProperty, read: (value: string) => FormatValue | null];
const CHOICES: ReadonlyMap<string, Chooses> = new Map<string, Chooses>([
  ['fmt-number', ['numFmt', whole]],
  ['fmt-font', ['fontName', value => value]],
  ['fmt-size', ['fontSize', finite]],
]);

function choose(list: unknown, chosen: unknown): unknown {
  const [attr, read] = CHOICES.get(String(list)) ?? [];
  const value = chosen === OTHER ? null : read?.(String(chosen));
  return attr === undefined || value === null || value === undefined ? undefined : formatSelection(attr, value);
}

export const formatFeature: Feature = {
  actions: { ...FORMAT_ACTIONS, 'fmt-choose': ({ list, value }) => choose(list, value) },
  follows: {
    bookShown: showFormatBar,
    bookRelabelled: showFormatBar,
    laidOut: () => ribbonEditable(!state.book?.readOnly),
    sheetMissing: () => ribbonEditable(false),
  },
  starts: () => {
    // Up and Down choose in a list that is closed.
    for (const id of CHOICES.keys()) {
      const list = $<HTMLSelectElement>(id as ElementId);
      list.addEventListener('change', () => void choose(id, list.value));
    }
  },
};
