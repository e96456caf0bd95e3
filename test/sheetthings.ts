import { thingsOnSheet } from '../src/xlsx/read/drawings.ts';
import type { SheetThing } from '../src/xlsx/read/types.ts';

/** All things on a sheet, every one of them read whole. */
export function sheetThings(...sheet: Parameters<typeof thingsOnSheet>): SheetThing[] {
  const { things, whole } = thingsOnSheet(...sheet);
  return things.map((thing, n) => whole(n) ?? thing);
}
