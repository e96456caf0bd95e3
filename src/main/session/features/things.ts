/**
 * Pictures, shapes and word boxes put on a sheet, and every thing there moved, sized, coloured, given words or taken away.
 * A new one has its corner at a cell's, and Excel's size. Charts are made in `charts.ts` and changed here.
 */

import { createHash, randomUUID } from 'node:crypto';
import type { ThingInfo } from '../../../bridge/types.ts';
import { UNWRITABLE } from '../../../xlsx/numbers/markup.ts';
import type { ThingNow } from '../../../xlsx/rail/features/things.ts';
import { calledThing } from '../../../xlsx/rail/thingchecks.ts';
import type { LineChange } from '../../../xlsx/rail/types/entries.ts';
import { rowPx } from '../../../xlsx/read/geometry.ts';
import { eachOf } from '../../../xlsx/read/lists.ts';
import { lineStarts, withRowHeights } from '../../../xlsx/read/starts.ts';
import type { CellPlace } from '../../../xlsx/read/types.ts';
import { titleWords } from '../../../xlsx/things/charttitle.ts';
import { SHAPES } from '../../../xlsx/things/drawingwritten.ts';
import { type Edges, EMU_PER_PT, edgesOf, markerAt, placeOf, placeOfCorner } from '../../../xlsx/things/edges.ts';
import { extensionFor, imageInfo, UPRIGHT } from '../../../xlsx/things/images.ts';
import type { Corner, FileThingChange, RowHeights, ThingAnchor, ThingSpec } from '../../../xlsx/things/types.ts';
import { linesOn } from '../../sheets/index.ts';
import { positionOf } from '../addresses.ts';
import { fromOutside } from '../calls.ts';
import { done, railOf, readOnlyNo, refused } from '../steps.ts';
import type { Refusal, SessionAnswer, SessionState, SheetKey } from '../types.ts';

/** What goes on a sheet, but for its number, its name and what every thing is given alike. */
type NewThing = Omit<Parameters<ReturnType<typeof railOf>['putThing']>[1], 'lang' | 'creation'>;
type Why = { readonly why: string };

const INCH = 914_400;
const SHAPE = { cx: INCH, cy: INCH };
const BOX = { cx: 144 * EMU_PER_PT, cy: 36 * EMU_PER_PT };

/** As many letters as a cell holds. */
const MOST_WORDS = 32_767;

const GONE = refused('That is not on the sheet any more.');
const NO_PLACE = refused('That is not a place on the sheet.');

// ---- Where things go ------------------------------------------------------------------------------------------------

/** A sheet's lines as the grid draws them now; null where it cannot be laid out. */
export type DrawnLines = {
  readonly edges: Edges;
  /** Its lines as though every row showed, as high as it then is. */
  readonly opened: Edges;
  readonly hides: (row: number) => boolean;
  /** A thing's own size from a corner on, with the rows that the screen draws higher than the file says. */
  readonly sized: (from: Corner, size: { readonly cx: number; readonly cy: number }) => ThingAnchor;
};

export function linesNow(session: SessionState, key: SheetKey): DrawnLines | null {
  const { prep, options } = session;
  const index = positionOf(session, key);
  const layout = linesOn(prep, index, options.dpr ?? 1);
  const sheet = prep.reader.sheet(index);
  if (layout === null || sheet === null) return null;
  const starts = lineStarts(layout);
  const edges = edgesOf(starts);
  const shown = layout.zeroHeight ? lineStarts({ ...layout, zeroHeight: false }) : starts;
  const hidden = new Set(layout.rows.flatMap(([row, , isHidden]) => (isHidden ? row : [])));
  const heights = Array.from(hidden, row => {
    const own = sheet.rows[sheet.rowIndex.get(row) ?? -1]?.height ?? null;
    return [row, rowPx(own) ?? layout.defaultRowPx] as const;
  });
  const fitted = (first: number, last: number): RowHeights =>
    layout.rows.flatMap(([row, px, hidden]) => {
      if (hidden || row < first || row > last) return [];
      const own = sheet.rows[sheet.rowIndex.get(row) ?? -1];
      return own?.height === null ? [[row, px] as const] : [];
    });
  return {
    edges,
    opened: shown === starts && heights.length === 0 ? edges : edgesOf(withRowHeights(shown, heights)),
    hides: row => hidden.has(row) || (layout.zeroHeight && !sheet.rowIndex.has(row)),
    sized: (from, size) => {
      const { to } = placeOf({ from, size }, edges);
      const tall = fitted(from.row + 1, to.row + 1);
      return tall.length === 0 ? { from, size } : { from, size, tall };
    },
  };
}

/** The two corners of a box of a size, the first of them given. */
export function spanFrom(
  from: Corner,
  { cx, cy }: { readonly cx: number; readonly cy: number },
  edges: Edges,
): ThingAnchor {
  const { x, y } = placeOfCorner(from, edges);
  return { from, to: markerAt(x + cx, y + cy, edges) };
}

// ---- Words ------------------------------------------------------------------------------------------------------------

/** Characters that a file cannot hold; half a pair is one. */
const UNHELD = new RegExp(UNWRITABLE, 'g');

export const readyWords = (words: string | null | undefined): string =>
  (words ?? '').replace(/\r\n?/g, '\n').replace(UNHELD, '');

/** The language that words are marked in: this computer's. */
const wordsLang = ({ options: { locale } }: SessionState): string =>
  /^[a-z]{2,3}-[A-Z]{2}$/.test(locale.name) ? locale.name : 'en-US';

const newUuid = (session: SessionState): string => fromOutside(session, () => randomUUID().toUpperCase());

// ---- Putting things on ------------------------------------------------------------------------------------------------

/** What every new thing is given alike. */
export const signed = (session: SessionState): { readonly lang: string; readonly creation: string } => ({
  lang: fromOutside(session, () => wordsLang(session)),
  creation: `{${newUuid(session)}}`,
});

/** Puts a thing on: chosen, drawn and named as what the answer says. */
export function putOn(session: SessionState, key: SheetKey, thing: NewThing): SessionAnswer {
  const { id, name } = railOf(session).putThing(key, { ...thing, ...signed(session) });
  return done(session, { relayout: true, thing: { id, name } });
}

function atCell(
  session: SessionState,
  key: SheetKey,
  cell: CellPlace,
  make: (from: Corner, lines: DrawnLines | null) => NewThing | Why,
): SessionAnswer {
  const rail = railOf(session);
  const problem = rail.lockStops(key, 'things', null) ?? rail.thingsProblem(key);
  if (problem) return refused(problem);
  const made = make({ col: cell.col - 1, colOff: 0, row: cell.row - 1, rowOff: 0 }, linesNow(session, key));
  return 'why' in made ? refused(made.why) : putOn(session, key, made);
}

type PictureFile = { readonly name?: string; readonly data?: string };

/** A picture's bytes travel in the call, so that the journal brings it back when its file is gone. */
const picture = (session: SessionState, key: SheetKey, cell: CellPlace, { name = '', data = '' }: PictureFile) =>
  atCell(session, key, cell, (from, lines) => {
    const { buffer, byteOffset, length } = Buffer.from(data, 'base64');
    const bytes = new Uint8Array(buffer, byteOffset, length);
    const info = imageInfo(bytes);
    if (!info.ok) return info;
    const { kind, cx, cy, turn } = info;
    const hash = createHash('sha256').update(bytes).digest('hex');
    const size = { cx, cy };
    const anchor = lines ? lines.sized(from, size) : { from, size };
    return {
      type: 'picture',
      anchor,
      image: { hash, ext: extensionFor(kind, name), bytes, ...(turn !== UPRIGHT && { turn }) },
    };
  });

const shape = (session: SessionState, key: SheetKey, cell: CellPlace, kind: string) =>
  atCell(session, key, cell, (from, lines) => {
    if (!SHAPES.has(kind)) return { why: 'That is not a shape this app puts on.' };
    if (!lines) return { why: 'Where this shape would go could not be worked out, so it is not put on.' };
    return { type: 'shape', prst: kind, anchor: spanFrom(from, SHAPE, lines.edges) };
  });

const wordBox = (session: SessionState, key: SheetKey, cell: CellPlace, given: string) =>
  atCell(session, key, cell, (from, lines) => {
    const words = readyWords(given);
    if (words.length > MOST_WORDS) return { why: 'A word box holds at most 32,767 characters here.' };
    if (!lines) return { why: 'Where this word box would go could not be worked out, so it is not put on.' };
    return { type: 'box', words, anchor: spanFrom(from, BOX, lines.edges) };
  });

// ---- Changing them ------------------------------------------------------------------------------------------------------

type Changed = {
  readonly key: SheetKey;
  readonly thing: ThingNow;
  /** Of one made here. */
  readonly own: ThingSpec | null;
  /** What was changed of one of the file's. */
  readonly change: FileThingChange | null;
};

/** What the thing is to be now, null for nothing, or why not. */
type Wanted = { readonly now: ThingSpec | FileThingChange | null } | Why;

function changing(session: SessionState, key: SheetKey, id: number, make: (changed: Changed) => Wanted): SessionAnswer {
  const rail = railOf(session);
  const problem = rail.lockStops(key, 'things', null) ?? rail.thingsProblem(key);
  if (problem) return refused(problem);
  const thing = rail.thingsNow(key).find(one => one.id === id);
  if (thing === undefined) return GONE;
  const wanted = make({ key, thing, own: rail.thingNow(key, id), change: rail.fileThingNow(key, id) });
  if ('why' in wanted) return refused(wanted.why);
  rail.setThing(key, id, wanted.now);
  return done(session, { relayout: true });
}

type ThingBox = { readonly x: number; readonly y: number; readonly w: number; readonly h: number };

const thingPlace = (session: SessionState, key: SheetKey, id: number, { x, y, w, h }: ThingBox) =>
  changing(session, key, id, ({ thing, own, change }) => {
    const problem = railOf(session).moveProblem(thing);
    if (problem) return { why: problem };
    const isPlace = [x, y, w, h].every(Number.isFinite) && x >= 0 && y >= 0 && w >= 0.75 && h >= 0.75;
    if (!isPlace) return NO_PLACE;
    const lines = linesNow(session, key);
    if (!lines) return { why: 'Where it would go could not be worked out, so it is not moved.' };
    const [left, top, cx, cy] = eachOf([x, y, w, h], points => Math.round(points * EMU_PER_PT));
    const from = markerAt(left, top, lines.edges);
    const keepsSize = thing.editAs === 'oneCell' || thing.editAs === 'absolute';
    const anchor = keepsSize ? lines.sized(from, { cx, cy }) : { from, to: markerAt(left + cx, top + cy, lines.edges) };
    return { now: { ...(own ?? change), anchor } };
  });

/** The file's pictures that keep their size, where rows or columns are put in or taken out under them. */
export const sizedThings = (session: SessionState, key: SheetKey, changes: readonly LineChange[]) =>
  railOf(session).keptThings(key, changes, () => {
    const lines = linesNow(session, key);
    return lines && ((from, was) => lines.sized(from, placeOf(was, lines.edges).ext));
  });

const thingWords = (session: SessionState, key: SheetKey, id: number, given: string) =>
  changing(session, key, id, changed => {
    const { thing, own } = changed;
    if (thing.kind === 'chart') return chartTitled(session, changed, readyWords(given));
    if (thing.kind === 'picture') return { why: 'A picture holds no words.' };
    if (!own)
      return { why: `Changing the words of ${calledThing(thing)}, which the file came with, is not built yet.` };
    const words = readyWords(given);
    if (words.length > MOST_WORDS) return { why: 'A shape holds at most 32,767 characters here.' };
    if (words === own.words) return SAME_WORDS;
    return { now: { ...own, words } };
  });

const SAME_WORDS: Why = { why: 'Those are the words it has already.' };

/** A chart's words are its title. */
function chartTitled(session: SessionState, { key, thing, own, change }: Changed, title: string): Wanted {
  if (title.includes('\n')) return { why: "A chart's title is one line here." };
  if (title.trim() === '') return { why: "A chart's title needs some words. Taking a title away is not built yet." };
  if (title.length > 255) return { why: "A chart's title holds at most 255 characters." };
  if (own) return own.title === title ? SAME_WORDS : { now: { ...own, title } };
  const problem = railOf(session).retitleProblem(key, thing);
  if (problem) return { why: problem };
  if (titleNow(session, key, thing) === title) return SAME_WORDS;
  return { now: { ...change, title } };
}

/** The words of a chart's own title that the file came with; null for Excel's. */
function titleNow(session: SessionState, key: SheetKey, { id }: ThingNow): string | null {
  const rail = railOf(session);
  const text = rail.fileChartOf(key, id)?.text;
  return rail.fileThingNow(key, id)?.title ?? (text === undefined ? null : titleWords(text));
}

const thingFill = (session: SessionState, key: SheetKey, id: number, colour: string | null) =>
  changing(session, key, id, ({ thing, own }) => {
    if (thing.kind === 'chart') return { why: 'Colouring a chart is not built yet.' };
    if (thing.kind === 'picture') return { why: 'A picture is not filled with a colour.' };
    if (!own) return { why: `Colouring ${calledThing(thing)}, which the file came with, is not built yet.` };
    const fill = colour ? colour.replace(/^#/, '').toUpperCase() : null;
    if (fill !== null && !/^[\dA-F]{6}$/.test(fill)) return { why: 'That is not a colour.' };
    return fill === own.fill ? { why: 'It is that colour already.' } : { now: { ...own, fill } };
  });

const thingRemove = (session: SessionState, key: SheetKey, id: number) =>
  changing(session, key, id, ({ thing }) => {
    const problem = railOf(session).removeProblem(key, thing);
    return problem ? { why: problem } : { now: null };
  });

function thingInfo(session: SessionState, key: SheetKey, id: number): ThingInfo | Refusal {
  const rail = railOf(session);
  const thing = rail.thingsNow(key).find(one => one.id === id);
  if (thing === undefined) return GONE;
  const { name, kind, made, fill = null } = thing;
  const why = session.readOnly ? readOnlyNo(session).why : rail.thingsProblem(key);
  const words = made ? (thing.words ?? '') : kind === 'chart' ? (titleNow(session, key, thing) ?? '') : null;
  return { ok: true, thing: { id, name, kind, made, words, fill }, editable: why === null, why };
}

export const thingMembers = { picture, shape, wordBox, thingInfo, thingPlace, thingWords, thingFill, thingRemove };
