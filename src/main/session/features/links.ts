/** Links on cells: what a cell has, a link put on, changed and taken away, and taken away with what is emptied. */

import type { LinkView, WantedLink } from '../../../bridge/types.ts';
import { fitsMarkup } from '../../../xlsx/numbers/markup.ts';
import { inArea, meets, sameArea } from '../../../xlsx/rail/areas.ts';
import type { Cleared } from '../../../xlsx/rail/cells/clear.ts';
import type { PasteItem } from '../../../xlsx/rail/cells/paste.ts';
import type { LinkNow } from '../../../xlsx/rail/features/links.ts';
import type { Rail } from '../../../xlsx/rail/index.ts';
import { PLAIN } from '../../../xlsx/rail/looks/looks.ts';
import type { StyleNeed } from '../../../xlsx/rail/types/entries.ts';
import { areaText, blockAround, isOneCell } from '../../../xlsx/read/areas.ts';
import type { Area, CellPlace } from '../../../xlsx/read/types.ts';
import { linkOf } from '../../../xlsx/tools/links.ts';
import { keyOfNeed } from '../../../xlsx/write/styles.ts';
import { heightOf, widthOf } from '../copies.ts';
import { done, railOf, readOnlyNo, refused } from '../steps.ts';
import type { Refusal, SessionAnswer, SessionState, SheetKey } from '../types.ts';

type Linked = LinkNow & { readonly area: Area };

/** The first link that a cell is part of. */
const linkHolding = (rail: Rail, key: SheetKey, cell: CellPlace): Linked | null =>
  rail.linksNow(key).flatMap(link => (link.area && inArea(cell, link.area) ? { ...link, area: link.area } : []))[0] ??
  null;

function linkAt(session: SessionState, key: SheetKey, cell: CellPlace): LinkView | Refusal {
  const rail = railOf(session);
  const link = linkHolding(rail, key, cell);
  const held = rail.contentAt(key, cell.row, cell.col);
  const words = held.why === undefined && held.value.kind === 's' ? held.value.v : '';
  const why = session.readOnly ? readOnlyNo(session).why : rail.linksProblem(key);
  return {
    ok: true,
    link: link && {
      ref: areaText(link.area),
      address: link.target === null ? '' : `${link.target}${link.location === null ? '' : `#${link.location}`}`,
      place: link.target === null ? (link.location ?? '') : '',
      tip: link.tooltip ?? '',
    },
    words,
    editable: why === null,
    why,
  };
}

// ---- Putting one on -----------------------------------------------------------------------------------------------------

const WEB = /^https?:\/\/\S+$/i;
const MAIL = /^mailto:[^\s@]+@[^\s@]+$/i;
/** A sheet, in quotes or bare, and its cells. */
const CELLS = /^(?:'((?:[^']|'')+)'|([^!'\s]+))!\$?[A-Za-z]+\$?\d+(?::\$?[A-Za-z]+\$?\d+)?$/;

function placeProblem(rail: Rail, place: string): string | null {
  const same = (name: string, other: string): boolean => name.toLowerCase() === other.toLowerCase();
  const [, quoted, bare] = CELLS.exec(place) ?? [];
  const sheet = quoted?.replaceAll("''", "'") ?? bare;
  if (sheet === undefined) {
    return rail.namesNow().some(({ name }) => same(name, place))
      ? null
      : `${place} is neither a cell on a sheet of this workbook (Sheet2!B5) nor one of its names.`;
  }
  return rail.sheetsNow().some(({ name }) => same(name, sheet))
    ? null
    : `There is no sheet called ${sheet} in this workbook.`;
}

function wantedProblem(rail: Rail, { address, place, words, tip }: WantedLink): string | null {
  if (address === '' && place === '') {
    return 'Give the address the link goes to, or the place in this workbook.';
  }
  if (address !== '' && place !== '') return 'A link goes to an address or to a place in this workbook — not both.';
  if (address !== '' && !WEB.test(address) && !MAIL.test(address)) {
    return 'An address starts https:// or http://, or is an email written mailto: and the address.';
  }
  if (!fitsMarkup(address)) return 'That address holds a character that no link can have.';
  const problem = place === '' ? null : placeProblem(rail, place);
  if (problem) return problem;
  if (tip.length > 255) return "A link's tip can be at most 255 characters long, as in Excel.";
  if (Math.max(address.length, place.length) > 2000) {
    return 'That is too long for a link: this app takes up to 2,000 characters.';
  }
  return words.length > 32_767 ? 'A cell holds at most 32,767 characters, so those words will not fit.' : null;
}

/** Why a link cannot go on a block. Its size comes first: whole columns have too many cells to be looked at. */
function blockProblem(rail: Rail, key: SheetKey, area: Area): string | null {
  const early = rail.pasteProblem(key, area.top, area.left, heightOf(area), widthOf(area), 'links');
  if (early) return early;
  const met = rail.linksNow(key).find(link => link.area && meets(link.area, area) && !sameArea(link.area, area));
  if (met) return `Those cells meet the link on ${met.ref}. Take that link away first.`;
  for (let row = area.top; row <= area.bottom; row++) {
    for (let col = area.left; col <= area.right; col++) {
      const why = rail.check(key, row, col);
      if (why) return why;
    }
  }
  return null;
}

/** What the first cell holds, as a link needs to know it, or why one cannot go on it. */
function firstHolds(
  rail: Rail,
  key: SheetKey,
  { top, left }: Area,
  words: string,
): { readonly ok: true; readonly cell: 'text' | 'empty' | 'number' } | Refusal {
  const held = rail.contentAt(key, top, left);
  if (held.why !== undefined) return refused(`${held.holds}. A link on it is not built yet.`);
  const cell = areaText({ top, bottom: top, left, right: left });
  switch (held.value.kind) {
    case 'b':
      return refused(`${cell} holds TRUE or FALSE. A link on it is not built yet.`);
    case 'e':
      return refused(`${cell} holds an error. A link on it is not built yet.`);
    case 'f':
      // It stays, as a number does.
      if (words === '') return { ok: true, cell: 'number' };
      return refused(`${cell} shows what its formula comes to, so a link there takes no words. Leave them out.`);
    default:
      return { ok: true, cell: held.value.kind === 's' ? 'text' : held.value.kind === 'n' ? 'number' : 'empty' };
  }
}

function link(
  session: SessionState,
  key: SheetKey,
  area: Area,
  wanted: WantedLink,
): SessionAnswer<{ readonly linked: string }> {
  const rail = railOf(session);
  const { address, place, words, tip } = wanted;
  const asked = { address: address.trim(), place: place.trim().replace(/^=/, ''), words, tip };
  const problem =
    rail.lockStops(key, 'link', area) ??
    rail.linksProblem(key) ??
    wantedProblem(rail, asked) ??
    blockProblem(rail, key, area);
  if (problem) return refused(problem);
  const first = firstHolds(rail, key, area, words);
  if (!first.ok) return first;
  if (words === '' && first.cell === 'empty' && /[#%]/.test(asked.address)) {
    return refused(
      'Give the words the link shows: an address with # or % in it is not yet written into its cell as Excel would.',
    );
  }
  const made = linkOf({ ...asked, cell: first.cell, single: isOneCell(area) });

  // Cells that look alike are handed one record.
  const looks = new Map<string, StyleNeed>();
  const linked = (row: number, col: number): PasteItem => {
    const { font: _, ...look } = rail.needOf(key, row, col);
    const need: StyleNeed = { ...look, cellStyle: 'Hyperlink' };
    const known = looks.get(keyOfNeed(need)) ?? need;
    looks.set(keyOfNeed(need), known);
    const isFirst = row === area.top && col === area.left && made.words !== null;
    return isFirst ? { need: known, value: { kind: 's', v: made.words as string } } : { need: known };
  };
  const cells = Array.from({ length: heightOf(area) }, (_, down) =>
    Array.from({ length: widthOf(area) }, (__, across) => linked(area.top + down, area.left + across)),
  );
  const extra = { words: `Link to ${asked.address || asked.place}`, wrote: made.words !== null };
  const answer = rail.paste(key, area.top, area.left, cells, { how: 'link', extra });
  if (!answer.ok) return refused(answer.why);
  const { target, location, display } = made;
  const now = { target, location, tooltip: tip || null, display };
  rail.setLink(key, area, now, answer.entry.id);
  return done(session, { linked: areaText({ ...area, bottom: area.top, right: area.left }), relayout: true });
}

// ---- Taking them away ---------------------------------------------------------------------------------------------------

/** Takes every link away that a block meets, each whole. */
function unlink(session: SessionState, key: SheetKey, chosen: Area): SessionAnswer {
  const rail = railOf(session);
  const links = rail.linksNow(key).flatMap(({ area }) => (area && meets(area, chosen) ? area : []));
  const locked = (links.length > 0 ? links : [chosen]).map(area => rail.lockStops(key, 'unlink', area)).find(Boolean);
  const problem = locked ?? rail.linksProblem(key);
  if (problem) return refused(problem);
  const [first] = links;
  if (first === undefined) return refused(`${areaText(chosen)} ${isOneCell(chosen) ? 'holds' : 'hold'} no link.`);
  const { top, left, bottom, right } = links.reduce(blockAround);
  // Asked for its size before a cell of it is made.
  const early = rail.pasteProblem(key, top, left, bottom - top + 1, right - left + 1, 'links');
  if (early) return refused(early);
  const cells = Array.from({ length: bottom - top + 1 }, () =>
    new Array<PasteItem | null>(right - left + 1).fill(null),
  );
  for (const area of links) {
    for (let row = area.top; row <= area.bottom; row++) {
      cells[row - top]!.fill({ need: PLAIN }, area.left - left, area.right - left + 1);
    }
  }
  const from = areaText({ top, left, bottom, right });
  const words = links.length === 1 ? `Link taken away from ${from}` : `${links.length} links taken away from ${from}`;
  const answer = rail.paste(key, top, left, cells, { how: 'unlink', extra: { words } });
  if (!answer.ok) return refused(answer.why);
  for (const area of links) rail.setLink(key, area, null, answer.entry.id);
  return done(session, { relayout: true });
}

export type Emptied = Pick<Cleared, 'ok' | 'changed'> & { readonly unlinked: boolean };

/** Empties a block; the links it meets go whole, and their looks stay. */
export function emptied(rail: Rail, key: SheetKey, area: Area): Emptied | Refusal {
  const links = rail.linksNow(key).flatMap(one => (one.area && meets(one.area, area) ? one.area : []));
  const problem = links.length > 0 ? rail.linksProblem(key) : null;
  if (problem) return refused(problem);
  const answer = rail.clear(key, area);
  if (!answer.ok) return refused(answer.why);
  if (links.length > 0) {
    const words = `Link taken away from ${links.map(areaText).join(', ')}`;
    const group = (answer.entry ?? rail.linksChange(key, area, words)).id;
    for (const one of links) rail.setLink(key, one, null, group);
  }
  return { ok: true, changed: answer.changed || links.length > 0, unlinked: links.length > 0 };
}

export const linkMembers = { linkAt, link, unlink };
