/**
 * Pictures, shapes, word boxes and charts on the sheet: put on, chosen, dragged, coloured, given words, taken away. The
 * main process makes every change and says what it will not do; a thing just put on is chosen as soon as it is drawn.
 */
import { type ActionName, wordsOf } from '../../bridge/actions.ts';
import type { ChangeAnswer, ChartKind, Refusal, ShapeKind, ThingInfo } from '../../bridge/types.ts';
import { qor, waitedFor } from '../app/bridge.ts';
import { thingChosen } from '../app/cells/chosencell.ts';
import { menuItem, openMenuAt } from '../app/cells/contextmenu.ts';
import { goToPlace } from '../app/cells/links.ts';
import { change, changeable, chosenForChange, type OnSheet, putOnSheet, read } from '../app/command.ts';
import { shownNow } from '../app/current.ts';
import { $, el } from '../app/elements.ts';
import { readyForCommand } from '../app/followers.ts';
import { linesBox } from '../app/inputs.ts';
import { note, refuse } from '../app/note.ts';
import { swatch } from '../app/ribbon/colours.ts';
import { hexOf, LISTS } from '../app/ribbon/lists.ts';
import { gridNow, gridOf } from '../app/sheetgrid.ts';
import { state } from '../app/state.ts';
import type { Carried, Feature } from '../app/types.ts';
import type { ThingRequest } from '../grid/types.ts';
import { firstCell } from './notes.ts';
import { field, press, words } from './parts.ts';
import { pageWindow } from './window.ts';

// ---- The thing chosen -----------------------------------------------------------------------------------------------

type Tool = 'rb-thing-words' | 'rb-thing-colour' | 'rb-thing-remove';

function showTools(on: readonly Tool[]): void {
  for (const tool of ['rb-thing-words', 'rb-thing-colour', 'rb-thing-remove'] as const) {
    $<HTMLButtonElement>(tool).disabled = !on.includes(tool);
  }
}

/** Made here, and with words and a colour of its own. */
const isOwn = ({ made, kind }: ThingInfo['thing']): boolean => made && (kind === 'shape' || kind === 'box');

async function showThing(id: number | null): Promise<void> {
  const { book, sheet } = state;
  state.thing = null;
  showTools([]);
  if (id === null || book === null || sheet === null) {
    thingChosen();
    return;
  }
  const still = shownNow('sheet');
  const found = await qor.thingAt(book.bookId, sheet, id).catch(() => null);
  if (!still() || !found?.ok || gridNow()?.chosenThing()?.id !== id) return;
  const { thing, editable } = found;
  state.thing = thing;
  thingChosen();
  if (gridNow()?.chosenThing()?.slices) {
    const name = thing.name || 'This';
    note(
      `${name} shows what is chosen in it. Only Excel can choose something else: save the workbook and press it there.`,
      {
        brief: true,
      },
    );
  }
  const own = isOwn(thing);
  showTools([
    ...(editable && (own || thing.kind === 'chart') ? (['rb-thing-words'] as const) : []),
    ...(editable && own ? (['rb-thing-colour'] as const) : []),
    ...(editable ? (['rb-thing-remove'] as const) : []),
  ]);
}

// ---- Changes --------------------------------------------------------------------------------------------------------

const chosenId = (): number | null => gridNow()?.chosenThing()?.id ?? null;

async function remove(id: number | null): Promise<void> {
  if (id === null) return;
  if (await change(({ book, sheet }) => qor.thingRemove(book, sheet, id))) gridOf().chooseThing(null);
}

/** How many places are on their way: until the last is answered, a sheet laid out anew may not know of it yet. */
let placing = 0;

async function place(id: number, box: Extract<ThingRequest, { how: 'place' }>['box']): Promise<void> {
  placing++;
  const made = await change(({ book, sheet }) => qor.thingPlace(book, sheet, id, box)).finally(() => placing--);
  if (!made && placing === 0) gridOf().settleThing();
}

function fill(colour: string | null): void {
  const id = chosenId();
  if (id !== null) void change(({ book, sheet }) => qor.thingFill(book, sheet, id, colour));
}

/** As in Excel a press follows a thing's link; with Ctrl it chooses the thing alone. */
async function follow(link: string): Promise<void> {
  const { book } = state;
  if (book !== null && (await readyForCommand()) && state.book === book) await goToPlace(book, link);
}

function asked(request: ThingRequest): void {
  switch (request.how) {
    case 'chosen':
      void showThing(request.id);
      break;
    case 'follow':
      void waitedFor(follow(request.link));
      break;
    case 'place':
      void place(request.id, request.box);
      break;
    case 'remove':
      void remove(request.id);
      break;
    case 'open':
      void openWords(request.id);
      break;
    case 'nudge':
      refuse(
        `Moving ${state.thing?.name || 'this'} with the arrow keys is not built yet: drag it, or press Escape to choose the cell again.`,
      );
      break;
    case 'menu':
      void openThingMenu(request);
      break;
    case 'typed':
      void writeIn(request.id, request.text);
  }
}

// ---- Its menu ---------------------------------------------------------------------------------------------------------

/** The colours as small fields, the one it has marked; before them the theme's. */
function colourItems(fill: string | null): readonly HTMLElement[] {
  const fields = el('div', 'cv-swatches');
  const others: HTMLElement[] = [];
  for (const action of LISTS['thing-colour'].items) {
    const name = wordsOf(action);
    const hex = hexOf(action);
    if (hex) fields.append(swatch(action, { hex, name }, {}, fill?.toLowerCase() === hex));
    else others.push(menuItem([name, action, 'highlighter']));
  }
  return [...others, fields];
}

async function openThingMenu({ id, x, y }: Extract<ThingRequest, { how: 'menu' }>): Promise<void> {
  if (!changeable()) return;
  const found = await read(({ book, sheet }) => qor.thingAt(book, sheet, id), 'That has no menu here.');
  if (!found || chosenId() !== id) return;
  const { thing, editable, why } = found;
  if (!editable) {
    refuse(why ?? 'That cannot be changed here.');
    return;
  }
  const own = isOwn(thing);
  openMenuAt({ on: 'thing', x, y }, [
    ...(thing.kind === 'chart' ? [[menuItem(['Its title…', 'thing-words', 'pen'])]] : []),
    ...(own ? [[menuItem(['Its words…', 'thing-words', 'pen'])], colourItems(thing.fill)] : []),
    [menuItem(['Take it away', 'thing-remove', 'trash'])],
  ]);
}

// ---- The Words window -------------------------------------------------------------------------------------------------

type Form = { readonly chosen: OnSheet } & (
  | { readonly cell: string; readonly thing: null }
  | { readonly cell: null; readonly thing: ThingInfo['thing'] }
);

/** A chart's words are its title, of one line. */
const isTitle = (form: Form | null): boolean => form?.thing?.kind === 'chart';

const worder = pageWindow<Form>({
  id: 'worder',
  heading: ['worder-head', 'Words'],
  about: 'sheet',
  why: 'worder-why',
  said: 'worder-said',
  make: () => {
    const box = linesBox('worder-words', 5);
    box.dataset['read'] = '';
    box.addEventListener('keydown', event => {
      if (event.key !== 'Enter' || event.shiftKey || event.isComposing || !isTitle(worder.form())) return;
      event.preventDefault();
      event.stopPropagation();
      void keep();
    });
    return {
      body: [words('', 'worder-what'), field('Words', box)],
      close: press('Close', 'window-close', 'worder-close'),
      main: press('', 'worder-keep'),
    };
  },
  draw: form => {
    const { thing, cell } = form;
    $('worder-head').textContent = thing === null ? 'Word box' : isTitle(form) ? 'Title' : 'Words';
    $('worder-what').textContent = thing === null ? `A word box at ${cell}.` : whatOf(thing);
    $<HTMLTextAreaElement>('worder-words').value = thing?.words ?? '';
    $('worder-keep').textContent = thing === null ? 'Put the box on' : 'Keep the change';
  },
  written: ({ chosen, cell, thing }) => ({
    book: chosen.book,
    sheet: chosen.sheet,
    cell: cell ?? gridOf().selected().ref,
    text: isWritten() ? written() : '',
    into: { window: 'words', of: thing === null ? '' : String(thing.id), reply: '' },
  }),
  lines: ({ cell, thing }) => cell ?? `thing ${thing.id}`,
});

const written = (): string => $<HTMLTextAreaElement>('worder-words').value;

function isWritten(): boolean {
  const form = worder.form();
  return form !== null && written().trim() !== '' && written() !== (form.thing?.words ?? '');
}

function whatOf({ kind, name, words: has }: ThingInfo['thing']): string {
  if (kind !== 'chart') return `The words of ${name}.`;
  return has ? `The title of ${name}.` : `The title of ${name} — Excel's own while it has none of its own.`;
}

/** Why a thing's words cannot be changed at all, or null. */
function wordsProblem(thing: ThingInfo['thing']): string | null {
  const { kind, name } = thing;
  if (kind === 'picture') return 'A picture holds no words.';
  if (kind === 'chart' || isOwn(thing)) return null;
  return kind === 'shape' || kind === 'box'
    ? `Changing the words of ${name}, which the file came with, is not built yet.`
    : `${name || 'That'} holds no words this app changes.`;
}

async function openWords(id: number | null): Promise<void> {
  if (id === null) return;
  const found = await read(({ book, sheet }) => qor.thingAt(book, sheet, id));
  if (!found) return;
  const { thing, chosen, why } = found;
  const problem = wordsProblem(thing);
  if (problem) refuse(problem);
  else worder.open({ chosen, thing, cell: null }, why);
}

/** What was typed while the Words window was on its way. */
let begun = '';

/** Somebody writes with a thing chosen: the keys go on in the Words window, after the words it has. */
async function writeIn(id: number, text: string): Promise<void> {
  begun += text;
  if (begun !== text) return;
  try {
    await openWords(id);
    const box = $<HTMLTextAreaElement>('worder-words');
    if (worder.form()?.thing?.id !== id || box.readOnly) return;
    worder.writeOn('worder-words', box.value + begun);
    box.setSelectionRange(box.value.length, box.value.length);
  } finally {
    begun = '';
  }
}

async function openBox(): Promise<void> {
  const chosen = await chosenForChange();
  if (chosen) worder.open({ chosen, cell: firstCell(chosen), thing: null });
}

/** Puts the words in; false when the window has to stay as it was. */
async function keep(): Promise<boolean> {
  const form = worder.form();
  if (form === null) return true;
  const { book, sheet } = form.chosen;
  const text = written();
  const ask = (): Promise<ChangeAnswer | Refusal> =>
    form.thing === null ? qor.wordBox(book, sheet, form.cell, text) : qor.thingWords(book, sheet, form.thing.id, text);
  if (!(await worder.change(ask))) return false;
  worder.close();
  if (form.thing !== null) void showThing(chosenId());
  return true;
}

// ---- What puts things on ------------------------------------------------------------------------------------------------

const shape = (kind: ShapeKind) => () =>
  putOnSheet(chosen => qor.shape(chosen.book, chosen.sheet, firstCell(chosen), kind));

/** Half a new chart's size, in points: it stands in the middle of what the window shows. */
const HALF = { w: 180, h: 108 };

const chart = (kind: ChartKind) => () =>
  putOnSheet(({ book, sheet, block }) => {
    const { x, y } = gridOf().middle();
    const corner = { x: Math.max(0, x - HALF.w), y: Math.max(0, y - HALF.h) };
    return qor.makeChart(book, sheet, block.ref, kind, corner);
  });

const fills = Object.fromEntries(
  LISTS['thing-colour'].items.map(action => {
    const hex = hexOf(action);
    return [action, () => fill(hex === null ? null : `#${hex.toUpperCase()}`)];
  }),
) as { readonly [Name in ActionName]?: Carried };

export const thingsFeature: Feature = {
  windows: [worder],
  actions: {
    'picture-in': () => putOnSheet(chosen => qor.pictureIn(chosen.book, chosen.sheet, firstCell(chosen))),
    'shape-box': shape('rect'),
    'shape-rounded': shape('roundRect'),
    'shape-oval': shape('ellipse'),
    'shape-triangle': shape('triangle'),
    'shape-arrow': shape('rightArrow'),
    'chart-column': chart('column'),
    'chart-column-stacked': chart('column-stacked'),
    'chart-bar': chart('bar'),
    'chart-line': chart('line'),
    'chart-line-markers': chart('line-markers'),
    'chart-area': chart('area'),
    'chart-pie': chart('pie'),
    'chart-doughnut': chart('doughnut'),
    'thing-words': () => openWords(chosenId()),
    'thing-remove': () => remove(chosenId()),
    ...fills,
    'wordbox-open': openBox,
    'worder-keep': keep,
  },
  follows: {
    beforeLeaving: async () => !isWritten() || (await keep()),
    writtenOn: async (words, { window, of }) => {
      if (window !== 'words') return;
      await (of === '' ? openBox() : openWords(Number(of)));
      if (worder.form() !== null) worder.writeOn('worder-words', words);
    },
    // It is chosen once the sheet is drawn with it.
    answered: ({ thing }) => {
      if (thing) state.chooseAfter = thing.id;
    },
    laidOut: () => {
      if (placing === 0) gridNow()?.settleThing();
    },
  },
  grid: { onThing: asked },
};
