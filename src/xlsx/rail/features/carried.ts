/**
 * What stands on cells besides what they hold goes with its row, or its column, when those change places: links, notes and
 * conversations. One of a line that was taken out goes with that.
 */

import { common, offset } from '../../read/areas.ts';
import { parseRef } from '../../read/sheet.ts';
import { attr, findTags } from '../../read/tags.ts';
import type { Area, CellPlace } from '../../read/types.ts';
import { areasNamed } from '../../tools/links.ts';
import { boxBy } from '../../tools/noteboxes.ts';
import type { LinkTarget, NoteBox } from '../../tools/types.ts';
import { areaRef, beyond, cellRef, cellsIn, inArea, meets } from '../areas.ts';
import { framed, olderBlocks } from '../frame.ts';
import { sheetInfo } from '../identity.ts';
import { at } from '../replay/ground.ts';
import { fileBoxes, manyNumbers, notePartsOf } from '../replay/noteparts.ts';
import { spillsOn } from '../spilledwith.ts';
import { entryAt, nextId, put } from '../state.ts';
import type { NoteEntry, SheetKey, ThreadEntry } from '../types/entries.ts';
import type { RailState } from '../types/state.ts';
import { linksOn, linksProblem, setLink } from './links.ts';
import { notesNow, notesProblem, noteToCarry } from './notes.ts';
import { threadsNow, threadsProblem } from './threads.ts';

/** Where a cell went, and from which sheet to which: null for one that is no more, undefined for one that stays. */
type CellsWent = {
  readonly source: SheetKey;
  readonly target: SheetKey;
  readonly at: (cell: CellPlace) => CellPlace | null | undefined;
};

/** A block cut on one sheet and where it lands, maybe on another. */
export type BlockWent = {
  readonly source: SheetKey;
  readonly target: SheetKey;
  readonly from: Area;
  readonly landed: Area;
};

/** Where the lines of a block went, null for one that is no more. Those not named stay. */
type LinesWent = {
  readonly block: Area;
  readonly across: boolean;
  readonly to: ReadonlyMap<number, number | null>;
};

// ---- Whether it can go ------------------------------------------------------------------------------------------------------

/** Why what stands on a block's cells cannot go with them, or null: asked before they go. */
export function carriedProblem(rail: RailState, sheet: SheetKey, block: Area): string | null {
  const filled = filledIn(rail, sheet, block);
  if (filled) {
    return `The formula in ${filled.ref} fills ${areaRef(filled.area)}, so these cells cannot change places. Copy them elsewhere as values first.`;
  }
  return standingProblem(rail, sheet, block, sheet);
}

/** Why a block's links, notes and conversations cannot go with it, also to another sheet, or null. */
function standingProblem(rail: RailState, sheet: SheetKey, block: Area, target: SheetKey): string | null {
  const inBlock = (cell: CellPlace): boolean => inArea(cell, block);
  const links = linksOn(rail, sheet).filter(({ area, ref }) =>
    area ? meets(area, block) : areasNamed(ref).some(one => meets(one, block)),
  );
  const several = links.find(({ area }) => area === null);
  if (several)
    return `${several.ref} have one link together, which cannot go with each of them. Take it away in Excel first.`;
  const notes = notesNow(rail, sheet).filter(inBlock);
  const threads = threadsNow(rail, sheet).filter(inBlock);
  const unread = unreadNote(rail, sheet, block, [...notes, ...threads]);
  if (unread) return `${unread} has a note that could not be read, so it cannot go with its cell.`;
  const boxless = [...notes, ...threads].find(cell => boxAt(rail, sheet, cell) === null);
  return (
    firstOn([sheet, target], one => (links.length > 0 ? linksProblem(rail, one) : null)) ??
    firstOn([sheet, target], one => (notes.length > 0 ? notesProblem(rail, one, true) : null)) ??
    firstOn([sheet, target], one => (threads.length > 0 ? threadsProblem(rail, one, true) : null)) ??
    (boxless ? `The box of ${boxless.ref}'s note could not be read, so it cannot go with its cell.` : null)
  );
}

const firstOn = (sheets: readonly SheetKey[], problem: (sheet: SheetKey) => string | null): string | null =>
  sheets.reduce<string | null>((why, sheet) => why ?? problem(sheet), null);

/** Why what stands on a block's cells cannot go with them to other cells, or what stands there already. */
export function blockProblem(rail: RailState, { source, target, from, landed }: BlockWent): string | null {
  const goes = (cell: CellPlace): boolean => source === target && inArea(cell, from);
  const isOver = (cell: CellPlace): boolean => inArea(cell, landed) && !goes(cell);
  const link = linksOn(rail, target).find(({ area, ref }) =>
    area
      ? meets(area, landed) && !(source === target && meets(area, from))
      : areasNamed(ref).some(one => meets(one, landed)),
  );
  if (link) return over(link.ref, 'link');
  const note = notesNow(rail, target).find(isOver);
  if (note) return over(note.ref, 'note');
  const thread = threadsNow(rail, target).find(isOver);
  if (thread) return over(thread.ref, 'comment');
  return standingProblem(rail, source, from, target);
}

const over = (ref: string, what: string): string =>
  `${ref} has a ${what}. Moving cells over one is not built yet: take it away first.`;

/** What one formula fills of several cells, some of the block's among them: its answers hold no place of their own. */
function filledIn(rail: RailState, sheet: SheetKey, block: Area): { readonly ref: string; readonly area: Area } | null {
  const part = sheetInfo(rail, sheet)?.part;
  if (!part) return null;
  const filled = [...spillsOn(rail, sheet, part), ...olderBlocks(rail, part)];
  const met = filled.find(({ area }) => cellsIn(area) > 1 && meets(area, block));
  return met ? { ref: cellRef(met.row, met.col), area: met.area } : null;
}

/** A note of the file, or one kept beside a conversation that is not there, of which nothing else tells. */
function unreadNote(
  rail: RailState,
  sheet: SheetKey,
  block: Area,
  known: readonly { readonly ref: string }[],
): string | null {
  const { notes } = notePartsOf(rail, sheetInfo(rail, sheet)?.part ?? '');
  if (!notes) return null;
  const refs = new Set(known.map(({ ref }) => ref));
  const tag = findTags(framed(rail, notes.part), 'comment').find(one => {
    const ref = attr(one, 'ref') ?? '';
    const place = parseRef(ref);
    return place && inArea(place, block) && !refs.has(ref) && !madeAt(rail, sheet, ref);
  });
  return tag ? attr(tag, 'ref') : null;
}

/** A note or a conversation put on a cell here, before one that left it. */
function madeAt(rail: RailState, sheet: SheetKey, ref: string): NoteEntry | ThreadEntry | null {
  const note = entryAt(rail, 'note', `nt:${sheet}:${ref}`);
  const thread = entryAt(rail, 'thread', `tc:${sheet}:${ref}`);
  return note?.now ? note : thread?.now ? thread : (note ?? thread);
}

function boxAt(rail: RailState, sheet: SheetKey, { row, col }: CellPlace): NoteBox | null {
  return (
    madeAt(rail, sheet, cellRef(row, col))?.now?.box ??
    fileBoxes(rail, sheetInfo(rail, sheet)?.part ?? '').get(at(row, col)) ??
    null
  );
}

// ---- Going ------------------------------------------------------------------------------------------------------------------

/** Takes it along, as members of the change that an id leads. */
export function carry(rail: RailState, sheet: SheetKey, went: LinesWent, group: number): void {
  if (went.to.size === 0) return;
  carryLinks(rail, sheet, went, group);
  const { block, across, to } = went;
  const at = (cell: CellPlace): CellPlace | null | undefined => {
    const line = inArea(cell, block) ? to.get(across ? cell.col : cell.row) : undefined;
    return line == null ? line : across ? { row: cell.row, col: line } : { row: line, col: cell.col };
  };
  carryNotes(rail, { source: sheet, target: sheet, at }, group);
}

/** Takes what stands on the cells of a cut block along, as members of the change that an id leads. */
export function carryBlock(rail: RailState, { source, target, from, landed }: BlockWent, group: number): void {
  const [down, across] = [landed.top - from.top, landed.left - from.left];
  const links = linksOn(rail, source).flatMap(({ area, target: to, location, tooltip, display }) =>
    area && meets(area, from) ? { area, now: { target: to, location, tooltip, display } } : [],
  );
  for (const { area } of links) setLink(rail, source, area, null, group);
  for (const { area, now } of links) {
    const inside = common(area, from);
    const rest = beyond(area, inside);
    const stays =
      source === target ? rest.flatMap(one => (meets(one, landed) ? beyond(one, common(one, landed)) : one)) : rest;
    for (const one of stays) setLink(rail, source, one, now, group);
    setLink(rail, target, offset(inside, down, across), now, group);
  }
  const at = (cell: CellPlace) => (inArea(cell, from) ? { row: cell.row + down, col: cell.col + across } : undefined);
  carryNotes(rail, { source, target, at }, group);
}

function carryNotes(rail: RailState, went: CellsWent, group: number): void {
  const { source } = went;
  carryBoxed(rail, went, group, 'note', notesNow(rail, source), note => noteToCarry(rail, source, note));
  carryBoxed(rail, went, group, 'thread', threadsNow(rail, source), thread => {
    const { id, dT, personId, words, done, replies } = thread;
    return { id, dT, personId, words, done, replies };
  });
}

type Boxed = { readonly note: NoteEntry; readonly thread: ThreadEntry };
type Content<K extends keyof Boxed> = Omit<NonNullable<Boxed[K]['now']>, 'box'>;

function carryBoxed<K extends keyof Boxed, Cell extends CellPlace & { readonly ref: string }>(
  rail: RailState,
  { source, target, at }: CellsWent,
  group: number,
  kind: K,
  cells: readonly Cell[],
  contentOf: (cell: Cell) => Content<K>,
): void {
  const entryOf = (sheet: SheetKey, ref: string): NoteEntry | ThreadEntry | null =>
    kind === 'note' ? entryAt(rail, 'note', `nt:${sheet}:${ref}`) : entryAt(rail, 'thread', `tc:${sheet}:${ref}`);
  type Made = CellPlace & { readonly sheet: SheetKey; readonly now: object | null; readonly from: string };
  const made = new Map<string, Made>();
  const set = (one: Made): void => void made.set(`${one.sheet}:${cellRef(one.row, one.col)}`, one);
  const going = cells.flatMap(cell => {
    const place = at(cell);
    return place === undefined ? [] : { cell, place };
  });
  for (const { cell } of going) set({ sheet: source, row: cell.row, col: cell.col, now: null, from: cell.ref });
  for (const { cell, place } of going) {
    if (place === null) continue;
    const box = boxBy(boxAt(rail, source, cell)!, place.row - cell.row, place.col - cell.col);
    set({ sheet: target, ...place, now: { ...contentOf(cell), box }, from: cell.ref });
  }
  if (made.size === 0) return;
  const partOf = (sheet: SheetKey): string => sheetInfo(rail, sheet)?.part ?? '';
  const numbers = manyNumbers(rail, partOf(target));
  const entries = Array.from(made.values(), ({ sheet, row, col, now, from }) => {
    const ref = cellRef(row, col);
    const under = entryOf(sheet, ref);
    const { serial, block: own } = now ? numbers() : { serial: under?.serial ?? null, block: under?.block ?? null };
    const common = { sheet, part: partOf(sheet), ref, row, col, now, serial, block: own, group };
    const was = entryOf(source, from);
    return { ...common, kind, ...(was?.kind === 'thread' ? { person: was.person } : {}) };
  });
  for (const entry of entries) put(rail, { ...entry, id: nextId(rail) } as unknown as Boxed[K]);
}

/** A link on several lines comes apart where those do; what it covers outside the block keeps it. */
function carryLinks(rail: RailState, sheet: SheetKey, { block, across, to }: LinesWent, group: number): void {
  const [first, last] = across ? (['left', 'right'] as const) : (['top', 'bottom'] as const);
  const made = new Map<string, readonly [area: Area, now: LinkTarget | null]>();
  const put = (area: Area, now: LinkTarget | null): void => void made.set(areaRef(area), [area, now]);
  const going = linksOn(rail, sheet).flatMap(({ area, target, location, tooltip, display }) => {
    if (area === null || !meets(area, block)) return [];
    const inside = common(area, block);
    const lines = Array.from({ length: inside[last] - inside[first] + 1 }, (_, line) => inside[first] + line);
    const after = new Set(lines.map(line => (to.has(line) ? to.get(line) : line)));
    if (lines.every(line => after.has(line))) return [];
    return { area, inside, lines, now: { target, location, tooltip, display } };
  });
  for (const { area } of going) put(area, null);
  for (const { area, inside, lines, now } of going) {
    for (const rest of beyond(area, inside)) put(rest, now);
    for (const line of lines) {
      const went = to.has(line) ? to.get(line) : line;
      if (went != null) put({ ...inside, [first]: went, [last]: went }, now);
    }
  }
  for (const [area, now] of made.values()) setLink(rail, sheet, area, now, group);
}

export const carriedMembers = { carriedProblem, carry };
