/**
 * Where a sheet, a cell or a block is, as the page and the journal call it: a sheet by where its tab stands at that moment,
 * cells by their reference. An address is read here, once; behind it there are only sheet keys, places and areas.
 */
import { NO_SUCH_SHEET } from '../../xlsx/rail/checks.ts';
import { areaText, covers, EVERY_CELL } from '../../xlsx/read/areas.ts';
import { parseRange } from '../../xlsx/read/sheet.ts';
import type { Area, CellPlace } from '../../xlsx/read/types.ts';
import { placeRef } from '../../xlsx/read/view.ts';
import type { Refusal, SessionState, SheetKey } from './types.ts';

/** The sheets as their tabs stand now, whether or not the view has followed. */
const sheetsOf = (session: SessionState): readonly { readonly key?: SheetKey }[] =>
  (session.isBehind && session.rail?.sheetsNow()) || session.prep.book.sheets;

/** The sheet whose tab stands at a position now; null for anything that is no position. */
export const keyAt = (session: SessionState, index: unknown): SheetKey | null =>
  Number.isInteger(index) ? (sheetsOf(session)[index as number]?.key ?? null) : null;

/** Where a sheet's tab stands now, or -1. */
export const positionOf = (session: SessionState, key: SheetKey): number =>
  sheetsOf(session).findIndex(sheet => sheet.key === key);

/** What can be addressed, and what it is found as. */
export type Addressed = { readonly sheet: SheetKey; readonly cell: CellPlace; readonly block: Area };

type Address<Found> = {
  /** Null for what is no address of one. */
  readonly read: (session: SessionState, address: unknown) => Found | null;
  readonly write: (session: SessionState, found: Found) => number | string;
  readonly none: string;
};

const ONE_OR_TWO = /^[A-Z]+\d+(?::[A-Z]+\d+)?$/i;

/** A block of cells by its corners, or one cell. */
export function blockIn(address: unknown): Area | null {
  const area = typeof address === 'string' && ONE_OR_TWO.test(address) ? parseRange(address) : null;
  return area !== null && covers(EVERY_CELL, area) ? area : null;
}

/** One cell. */
export function cellIn(address: unknown): CellPlace | null {
  const area = String(address).includes(':') ? null : blockIn(address);
  return area && { row: area.top, col: area.left };
}

export const NO_BLOCK = 'That is not a block of cells.';

const ADDRESSES: { readonly [What in keyof Addressed]: Address<Addressed[What]> } = {
  sheet: { read: keyAt, write: positionOf, none: NO_SUCH_SHEET },
  cell: { read: (_, address) => cellIn(address), write: (_, cell) => placeRef(cell), none: 'That is not a cell.' },
  block: {
    read: (_, address) => blockIn(address),
    write: (_, area) => areaText(area),
    none: NO_BLOCK,
  },
};

export function foundAt<What extends keyof Addressed>(
  session: SessionState,
  what: What,
  address: unknown,
): { readonly ok: true; readonly found: Addressed[What] } | Refusal {
  const { read, none } = ADDRESSES[what];
  const found = read(session, address);
  return found === null ? { ok: false, why: none } : { ok: true, found };
}

export const addressOf = <What extends keyof Addressed>(
  session: SessionState,
  what: What,
  found: Addressed[What],
): number | string => ADDRESSES[what].write(session, found);
