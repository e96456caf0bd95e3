/**
 * Cell look: every property of the chosen cells' look in one window. What was changed in it goes as one change; everything
 * else of each cell stays as it is.
 */
import { FORMAT_PAIRS } from '../../bridge/coerce.ts';
import type { ElementId } from '../../bridge/names.ts';
import type { CellFormat, FormatPair, FormatProperty } from '../../bridge/types.ts';
import { qor } from '../app/bridge.ts';
import { type Chosen, cellsForChange } from '../app/command.ts';
import { shownNow } from '../app/current.ts';
import { $, button, el } from '../app/elements.ts';
import { type Choices, choiceBox, fillChoices, numberBox, numberIn, textBox } from '../app/inputs.ts';
import { swatches } from '../app/ribbon/colours.ts';
import { state } from '../app/state.ts';
import type { ActionData, Feature } from '../app/types.ts';
import { buttonRow, field, fillTabs, press, room, tabStrip, words } from './parts.ts';
import { pageWindow } from './window.ts';

/**
 * The key in each pair ties a tab to its room: tabRoom puts the same key on the rows, and draw
 * compares both with the form's tab.
 */
const LOOK_TABS = [
  ['numbers', 'Numbers'],
  ['placing', 'Placing'],
  ['font', 'Font'],
  ['lines', 'Lines'],
  ['fill', 'Fill'],
] as const;

type TabKey = (typeof LOOK_TABS)[number][0];

/**
 * The first word is sent unchanged as the middle part of a line and is the style name that stands
 * in the saved file, so a new entry must be a name the file format knows.
 */
const LINE_STYLES: Choices = [
  ['thin', 'Thin'],
  ['medium', 'Medium'],
  ['thick', 'Thick'],
  ['double', 'Double'],
  ['dotted', 'Dotted'],
  ['dashed', 'Dashed'],
  ['hair', 'Hairline'],
  ['mediumDashed', 'Medium dashed'],
  ['dashDot', 'Dash dot'],
  ['mediumDashDot', 'Medium dash dot'],
  ['dashDotDot', 'Dash dot dot'],
  ['mediumDashDotDot', 'Medium dash dot dot'],
  ['slantDashDot', 'Slanted dash dot'],
];

/**
 * The first word opens a sent line, and draw cuts it out again at the first colon, so it must hold
 * none itself. Only none goes without a style and a colour.
 */
const SIDES: Choices = [
  ['outline', 'Round the outside'],
  ['inside', 'Between the cells'],
  ['all', 'Everywhere'],
  ['top', 'Top'],
  ['bottom', 'Bottom'],
  ['left', 'Left'],
  ['right', 'Right'],
  ['none', 'No lines'],
];

/**
 * draw falls back on general for a cell that names no alignment. Without that entry the list would
 * show the bare word.
 */
const ACROSS: Choices = [
  ['general', 'As its kind (numbers right, text left)'],
  ['left', 'Along the left'],
  ['center', 'In the middle'],
  ['right', 'Along the right'],
  ['fill', 'Repeated to fill the cell'],
  ['justify', 'Spread to both edges'],
  ['centerContinuous', 'In the middle of the cells chosen'],
  ['distributed', 'Spaced out evenly'],
];

const UP_AND_DOWN: Choices = [
  ['top', 'At the top'],
  ['center', 'Halfway up'],
  ['bottom', 'At the bottom'],
  ['justify', 'Spread top to bottom'],
  ['distributed', 'Spaced out top to bottom'],
];

/**
 * Up to 90 the text turns upwards, past 90 downwards: 135 is 45 beyond it and 180 is 90 beyond it.
 * 255 is no angle but stands for stacked letters.
 */
const TURNS: Choices = [
  ['0', 'Not turned'],
  ['45', 'Slanting up'],
  ['90', 'Up'],
  ['135', 'Slanting down'],
  ['180', 'Down'],
  ['255', 'Letters stacked'],
];

const RAISED: Choices = [
  ['baseline', 'On the line'],
  ['superscript', 'Raised, smaller'],
  ['subscript', 'Lowered, smaller'],
];

/** The properties that the window sets, each by its name in a cell's format and the name it is sent under. */
const SENT = {
  numFmt: 'numFmt',
  numFmtCode: 'numFmtCode',
  hAlign: 'hAlign',
  vAlign: 'vAlign',
  indent: 'indent',
  shrink: 'shrink',
  wrap: 'wrap',
  rotation: 'rotation',
  fontName: 'fontName',
  fontSize: 'fontSize',
  bold: 'bold',
  italic: 'italic',
  underline: 'underline',
  strike: 'strike',
  vertAlign: 'vertAlign',
  color: 'color',
  fillHex: 'fill',
} as const satisfies { readonly [Name in keyof CellFormat]?: FormatProperty };

type Property = keyof typeof SENT;
type Values = { [Name in Property]?: CellFormat[Name] };

/**
 * The state of the open window. The boxes only picture it: draw writes them from here, and their
 * listeners bring back what is typed.
 */
type Form = {
  readonly chosen: Chosen;
  /** The active cell's look when the window was opened. */
  readonly start: Readonly<Values>;
  /**
   * A copy of start at first. A value here is sent only if its name is in order too and it differs
   * from start.
   */
  readonly now: Values;
  /** The properties set, in the order each was last set in. */
  readonly order: Set<Property>;
  /** The lines to be put, as they are sent: the side, the style and the colour. */
  readonly lines: string[];
  tab: TabKey;
  lineStyle: string;
  lineColour: string;
};

// --- What stands in it ---------------------------------------------------------------------------------------------

function set<Name extends Property>(name: Name, to: Values[Name]): void {
  const form = looks.form();
  if (form === null) return;
  form.now[name] = to;
  // A set leaves a name where it was first added, so it has to be taken out to move to the end.
  // Size, bold, then size again gives bold, size.
  form.order.delete(name);
  form.order.add(name);
}

/** Hears of a box when its value stands; a text also while it is typed, as Apply may be pressed from inside it. */
function heard<Box extends HTMLElement>(box: Box, take: (box: Box) => void): Box {
  // No redraw here: draw writes the held values back into the boxes, so an indent of 20 would turn
  // into 15 while it is being typed.
  box.addEventListener('input', () => take(box));
  box.addEventListener('change', () => {
    take(box);
    // Now the boxes may be rewritten, which shows what was made of the value: an indent of 20
    // becomes 15, and a chosen format empties the code box.
    looks.redraw();
  });
  return box;
}

const chosenFrom = (label: string, id: ElementId, take: (value: string) => void): DocumentFragment =>
  field(
    label,
    heard(choiceBox(id), ({ value }) => take(value)),
  );

/**
 * Takes only properties that are true or false. The id passed must be looks- and the name, because
 * draw finds the box again that way.
 */
function ticked(label: string, id: ElementId, name: 'bold' | 'italic' | 'underline' | 'strike' | 'shrink' | 'wrap') {
  const box = el('input');
  Object.assign(box, { id, type: 'checkbox' });
  return field(
    label,
    heard(box, ({ checked }) => set(name, checked)),
  );
}

/** A format that is chosen and a code that is typed take each other's place. */
function setFormat(name: 'numFmt' | 'numFmtCode', to: number | string): void {
  const form = looks.form();
  if (form === null) return;
  const { now, order } = form;
  if (name === 'numFmt') {
    // The choice arrives as text and is kept as a number. The code is then emptied and taken out
    // of order, so the two are never sent together.
    set(name, Number(to));
    now.numFmtCode = '';
    order.delete('numFmtCode');
  } else {
    set(name, String(to));
    order.delete('numFmt');
    // True again once the code is back to what the cell had. For a cell with format 10 and no
    // code, typing 0.0 drops the 10; emptying the box brings it back, and nothing is sent as the
    // code equals its start.
    const isOwn = now.numFmtCode === form.start.numFmtCode;
    if (isOwn && form.start.numFmt !== undefined) now.numFmt = form.start.numFmt;
    else delete now.numFmt;
  }
}

/**
 * NaN becomes 0 through the ||, and the rest is held between 0 and 15: 2.6 gives 3, -4 gives 0, 20
 * gives 15.
 */
const indentOf = (box: HTMLInputElement): number => Math.min(15, Math.max(0, Math.round(numberIn(box)) || 0));

const tabRoom = (tab: TabKey, ...rows: readonly Node[]): HTMLElement => {
  const made = el('div', 'cv-fields');
  made.dataset['tab'] = tab;
  made.append(...rows);
  return made;
};

/**
 * Makes the rooms with their boxes still unfilled; draw gives them choices and values. The
 * listeners look up the form when they are heard, so none holds on to one from an earlier opening.
 */
function parts(): readonly HTMLElement[] {
  const code = textBox('looks-code', '', 'For example  0.00 "kg"  or  #,##0;[Red]-#,##0');
  const indent = numberBox('looks-indent', '0', { min: 0, max: 15, step: 1 });
  const sides = buttonRow('looks-sides', 'Put lines');
  sides.append(...SIDES.map(([which, says]) => button(says, 'looks-line', { which }, 'btn btn-sm')));
  const said = words('', 'looks-lines-said');
  said.role = 'status';
  return [
    tabRoom(
      'numbers',
      chosenFrom('Show numbers as', 'looks-number', value => setFormat('numFmt', value)),
      field(
        'Or a code of your own',
        heard(code, ({ value }) => setFormat('numFmtCode', value)),
      ),
    ),
    tabRoom(
      'placing',
      chosenFrom('Across', 'looks-h', value => set('hAlign', value)),
      chosenFrom('Up and down', 'looks-v', value => set('vAlign', value)),
      field(
        'Indent',
        heard(indent, box => set('indent', indentOf(box))),
      ),
      ticked('Shrink to fit', 'looks-shrink', 'shrink'),
      ticked('Wrap onto lines', 'looks-wrap', 'wrap'),
      chosenFrom('Turn the text', 'looks-turn', value => set('rotation', Number(value))),
    ),
    tabRoom(
      'font',
      chosenFrom('Font', 'looks-font', value => set('fontName', value)),
      chosenFrom('Size', 'looks-size', value => set('fontSize', Number(value))),
      ticked('Bold', 'looks-bold', 'bold'),
      ticked('Italic', 'looks-italic', 'italic'),
      ticked('Underlined', 'looks-underline', 'underline'),
      ticked('Struck through', 'looks-strike', 'strike'),
      chosenFrom('Raised or lowered', 'looks-raise', value => set('vertAlign', value)),
      field('Colour', buttonRow('looks-colours', 'Colour', 'cv-swatches')),
    ),
    tabRoom(
      'lines',
      chosenFrom('Style', 'looks-line-style', value => {
        looks.form()!.lineStyle = value;
      }),
      chosenFrom('Colour', 'looks-line-colour', value => {
        looks.form()!.lineColour = value;
      }),
      field('Put lines', sides),
      said,
    ),
    tabRoom('fill', field('Fill', buttonRow('looks-fills', 'Fill', 'cv-swatches'))),
  ];
}

// --- Drawing -------------------------------------------------------------------------------------------------------

/** Offers the choices, with what the cell has after them where it is none of them. */
function offer(id: ElementId, choices: Choices, now: string, words = now): void {
  // A value outside the choices is added last, so that the box can show it: a turn of 30 is not in
  // TURNS, so an entry 30 with the words 30° follows the others.
  const has = choices.some(([value]) => value === now);
  fillChoices($(id), has ? choices : [...choices, [now, words]], now);
}

const named = (values: readonly (string | number)[]): Choices => values.map(value => [String(value), String(value)]);

function draw({ tab, now, lines, lineStyle, lineColour }: Form): void {
  for (const one of $('looks-tabs').children as HTMLCollectionOf<HTMLElement>) {
    one.ariaSelected = String(one.dataset['tab'] === tab);
  }
  for (const one of $('looks-body').children as HTMLCollectionOf<HTMLElement>) one.hidden = one.dataset['tab'] !== tab;
  // Without formats in state these lists are empty, and offer still shows the cell's own font and
  // size.
  const { numbers = [], fonts = [], sizes = [], colours = [], fills = [] } = state.formats ?? {};

  const formats = numbers.map(
    ({ id, name, example }) => [String(id), example ? `${name} — ${example}` : name] as const,
  );
  fillChoices($('looks-number'), formats, String(now.numFmt ?? ''));
  $<HTMLInputElement>('looks-code').value = now.numFmtCode ?? '';

  offer('looks-h', ACROSS, now.hAlign ?? 'general');
  offer('looks-v', UP_AND_DOWN, now.vAlign ?? 'bottom');
  $<HTMLInputElement>('looks-indent').value = String(now.indent ?? 0);
  const turned = String(now.rotation ?? 0);
  offer('looks-turn', TURNS, turned, `${turned}°`);

  offer('looks-font', named(fonts), now.fontName ?? '', now.fontName ?? '(its own)');
  offer('looks-size', named(sizes), String(now.fontSize ?? ''));
  offer('looks-raise', RAISED, now.vertAlign ?? 'baseline');
  for (const name of ['bold', 'italic', 'underline', 'strike', 'shrink', 'wrap'] as const) {
    $<HTMLInputElement>(`looks-${name}`).checked = now[name] === true;
  }
  $('looks-colours').replaceChildren(...swatches('looks-colour', colours, now.color));

  offer('looks-line-style', LINE_STYLES, lineStyle);
  const lineColours = colours.map(({ hex, name }) => [hex, name] as const);
  fillChoices($('looks-line-colour'), [['auto', 'Automatic'], ...lineColours], lineColour);
  // top:thin:auto gives top. The side none is kept as none:: with its colons, for without one
  // indexOf gives -1 and slice would leave non.
  const sides = lines.map(line => line.slice(0, line.indexOf(':')));
  $('looks-lines-said').textContent = sides.length > 0 ? `To be put: ${sides.join(', ')}.` : 'No lines changed yet.';

  const noFill = button('No fill', 'looks-fill', { hex: 'none' }, 'btn btn-sm');
  noFill.ariaPressed = String(now.fillHex === 'none');
  $('looks-fills').replaceChildren(noFill, ...swatches('looks-fill', fills, now.fillHex));
}

const looks = pageWindow<Form>({
  id: 'looks',
  heading: ['looks-title', 'Cell look'],
  about: 'sheet',
  width: 'wide',
  said: 'looks-said',
  noted: true,
  make: () => {
    const [tabs, body] = [tabStrip('looks-tabs', 'What to change'), room('looks-body')];
    fillTabs(tabs, 'looks-tab', LOOK_TABS, 'numbers');
    body.role = 'tabpanel';
    body.append(...parts());
    return {
      body: [tabs, body],
      close: press('Cancel', 'window-close', 'looks-cancel'),
      main: press('Apply', 'looks-apply'),
    };
  },
  first: () => $('looks-tabs').querySelector('button'),
  draw,
});

// --- Opened and applied --------------------------------------------------------------------------------------------

async function open(): Promise<void> {
  const chosen = await cellsForChange();
  if (chosen === null) return;
  const { book, sheet, active } = chosen;
  // Taken before the wait and asked after it, so that the window does not open for cells that are
  // no longer in sight.
  const still = shownNow('sheet');
  // The page may still hold the look of the cell chosen before.
  const detail = await qor.cell(book, sheet, active);
  if (!still()) return;
  // A missing code becomes empty text, which is also what an emptied box gives, so a code typed
  // and wiped out again equals its start and is not sent.
  const start: Values = { ...detail?.format, numFmtCode: detail?.format.numFmtCode ?? '' };
  looks.open({
    chosen,
    start,
    now: { ...start },
    order: new Set(),
    lines: [],
    tab: 'numbers',
    lineStyle: 'thin',
    lineColour: 'auto',
  });
}

/** What was changed, in the order it was set; the lines last, in the order they were put. */
function changesOf({ start, now, order, lines }: Form): readonly FormatPair[] {
  // A name in order is only a candidate: bold ticked and unticked is in it, but its value is that
  // of start again and falls out. Missing and null values are left out too.
  const properties = [...order].flatMap((name): FormatPair[] => {
    const to = now[name];
    return to === start[name] || to === undefined || to === null ? [] : [[SENT[name], to]];
  });
  return [...properties, ...lines.map((line): FormatPair => ['border', line])];
}

const apply = looks.whileOpen(async form => {
  const changes = changesOf(form);
  // The properties alone give 16 at most, as the two number formats never stand in order together,
  // so at a limit of 40 it takes lines to go over. The refusal comes before anything is asked for.
  if (changes.length > FORMAT_PAIRS) {
    looks.refuse(
      `These are ${changes.length} changes, and at most ${FORMAT_PAIRS} go in at once. Nothing was changed: press Cancel, and put the lines in two goes.`,
    );
    return;
  }
  const { book, sheet, block } = form.chosen;
  const asked = (): ReturnType<typeof qor.formatMany> => qor.formatMany(book, sheet, block.ref, changes);
  // With no changes nothing is asked and the window just closes. When the change fails, it stays
  // open with all that was set.
  if (changes.length > 0 && !(await looks.change(asked, 'That look could not be set.'))) return;
  looks.close();
});

/** Changes what the window shows, while it is open. */
const shows = (change: (form: Form, data: ActionData) => void) =>
  looks.whileOpen((form, data: ActionData) => {
    change(form, data);
    looks.redraw();
  });

export const looksFeature: Feature = {
  windows: [looks],
  actions: {
    'looks-open': open,
    'looks-tab': shows((form, { tab }) => {
      form.tab = LOOK_TABS.find(([key]) => key === tab)?.[0] ?? form.tab;
    }),
    'looks-colour': shows((_, { hex }) => set('color', String(hex))),
    'looks-fill': shows((_, { hex }) => set('fillHex', String(hex))),
    'looks-line': shows(({ lines, lineStyle, lineColour }, { which }) => {
      // The style and colour of this moment are written into the line: Top pressed at thin still
      // sends top:thin:auto when medium is chosen afterwards.
      lines.push(which === 'none' ? 'none::' : `${which}:${lineStyle}:${lineColour}`);
    }),
    'looks-apply': apply,
  },
};
