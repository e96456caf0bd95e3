/** Addresses as the places that they name: `session.type(0, cellNamed('B2'), '5')`. */
import { blockIn, cellIn } from '../src/main/session/addresses.ts';
import type { Area, CellPlace } from '../src/xlsx/read/types.ts';

/**
 * Turns a written address into a cell or block. A null from either lookup becomes an error quoting
 * the address, so a mistyped one fails where it stands.
 */
function known<Found>(found: Found | null, address: string): Found {
  if (found === null) throw new Error(`test: "${address}" is no address`);
  return found;
}

export const cellNamed = (address: string): CellPlace => known(cellIn(address), address);

export const blockNamed = (address: string): Area => known(blockIn(address), address);
