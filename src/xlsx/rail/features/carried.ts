/**
 * What stands on cells besides what they hold goes with its row, or its column, when those change places: links, notes and
 * conversations. One of a line that was taken out goes with that.
 */

import { parseRef } from '../../read/sheet.ts';
import { attr, findTags } from '../../read/tags.ts';
import type { Area, CellPlace } from '../../read/types.ts';
import { areasNamed } from '../../tools/links.ts';
import { boxBy } from '../../tools/noteboxes.ts';
import type { LinkTarget, NoteBox } from '../../tools/types.ts';
import { areaRef, cellRef, cellsIn, covers, inArea, meets } from '../areas.ts';
import { base, olderBlocks } from '../frame.ts';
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
    (links.length > 0 ? linksProblem(rail, sheet) : null) ??
    (notes.length > 0 ? notesProblem(rail, sheet, true) : null) ??
    (threads.length > 0 ? threadsProblem(rail, sheet, true) : null) ??
    (boxless ? `The box of ${boxless.ref}'s note could not be read, so it cannot go with its cell.` : null)
  );
}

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
  const tag = findTags(base(rail, notes.part), 'comment').find(one => {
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
  carryBoxed(rail, sheet, went, group, 'note', notesNow(rail, sheet), note => noteToCarry(rail, sheet, note));
  carryBoxed(rail, sheet, went, group, 'thread', threadsNow(rail, sheet), thread => {
    const { id, dT, personId, words, done, replies } = thread;
    return { id, dT, personId, words, done, replies };
  });
}

type Boxed = { readonly note: NoteEntry; readonly thread: ThreadEntry };
type Content<K extends keyof Boxed> = Omit<NonNullable<Boxed[K]['now']>, 'box'>;

function carryBoxed<K extends keyof Boxed, Cell extends CellPlace & { readonly ref: string }>(
  rail: RailState,
  sheet: SheetKey,
  { block, across, to }: LinesWent,
  group: number,
  kind: K,
  cells: readonly Cell[],
  contentOf: (cell: Cell) => Content<K>,
): void {
  const part = sheetInfo(rail, sheet)?.part ?? '';
  const entryOf = (ref: string): NoteEntry | ThreadEntry | null =>
    kind === 'note' ? entryAt(rail, 'note', `nt:${sheet}:${ref}`) : entryAt(rail, 'thread', `tc:${sheet}:${ref}`);
  const made = new Map<string, CellPlace & { readonly now: object | null; readonly from: string }>();
  const going = cells.filter(cell => inArea(cell, block) && to.get(across ? cell.col : cell.row) !== undefined);
  for (const { row, col, ref } of going) made.set(ref, { row, col, now: null, from: ref });
  for (const cell of going) {
    const line = to.get(across ? cell.col : cell.row);
    if (line == null) continue;
    const [row, col] = across ? [cell.row, line] : [line, cell.col];
    const box = boxBy(boxAt(rail, sheet, cell)!, row - cell.row, col - cell.col);
    made.set(cellRef(row, col), { row, col, now: { ...contentOf(cell), box }, from: cell.ref });
  }
  if (made.size === 0) return;
  const numbers = manyNumbers(rail, part);
  const entries = Array.from(made, ([ref, { row, col, now, from }]) => {
    const under = entryOf(ref);
    const { serial, block: own } = now ? numbers() : { serial: under?.serial ?? null, block: under?.block ?? null };
    const common = { sheet, part, ref, row, col, now, serial, block: own, group };
    const source = entryOf(from);
    return { ...common, kind, ...(source?.kind === 'thread' ? { person: source.person } : {}) };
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
    const inside = {
      top: Math.max(area.top, block.top),
      left: Math.max(area.left, block.left),
      bottom: Math.min(area.bottom, block.bottom),
      right: Math.min(area.right, block.right),
    };
    const lines = Array.from({ length: inside[last] - inside[first] + 1 }, (_, line) => inside[first] + line);
    const after = new Set(lines.map(line => (to.has(line) ? to.get(line) : line)));
    if (lines.every(line => after.has(line))) return [];
    return { area, inside, lines, now: { target, location, tooltip, display } };
  });
  for (const { area } of going) put(area, null);
  for (const { area, inside, lines, now } of going) {
    for (const rest of without(area, inside)) put(rest, now);
    for (const line of lines) {
      const went = to.has(line) ? to.get(line) : line;
      if (went != null) put({ ...inside, [first]: went, [last]: went }, now);
    }
  }
  for (const [area, now] of made.values()) setLink(rail, sheet, area, now, group);
}

/** What of a block lies outside another within it, as blocks. */
function without(area: Area, inside: Area): readonly Area[] {
  if (covers(inside, area)) return [];
  const { top, bottom } = inside;
  return [
    { ...area, bottom: top - 1 },
    { ...area, top: bottom + 1 },
    { top, bottom, left: area.left, right: inside.left - 1 },
    { top, bottom, left: inside.right + 1, right: area.right },
  ].filter(one => one.top <= one.bottom && one.left <= one.right);
}

export const carriedMembers = (rail: RailState) => ({
  carriedProblem: (sheet: SheetKey, block: Area) => carriedProblem(rail, sheet, block),
  carry: (sheet: SheetKey, went: LinesWent, group: number) => carry(rail, sheet, went, group),
});
