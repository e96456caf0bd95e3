/**
 * Sheets by number, as markup tells them: by their places as opened, and those added since counted on after the last of
 * these in the order in which they were added, whatever has become of them.
 */
import type { SheetKey } from './types.ts';

export const keyOfPlace = (place: number, opened: number): SheetKey =>
  place < opened ? place : `n${place - opened + 1}`;

export const placeOfKey = (key: SheetKey, opened: number): number =>
  typeof key === 'number' ? key : opened + Number(key.slice(1)) - 1;
