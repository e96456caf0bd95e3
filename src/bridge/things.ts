/**
 * A sheet's things on their way to the page. Of very many only their numbers and places cross, and nearly all of them lie
 * between two corners: each of those is a list of nine numbers.
 */
import type { SheetLayout, SheetRefusal, SheetThing } from './types.ts';

type Short = readonly [
  id: number | null,
  col: number,
  colOff: number,
  row: number,
  rowOff: number,
  toCol: number,
  toColOff: number,
  toRow: number,
  toRowOff: number,
];

function packed(thing: SheetThing): SheetThing | Short {
  const { brief, id = null, hidden, from, to } = thing;
  if (!brief || hidden || !from || !to) return thing;
  return [id, from.col, from.colOff, from.row, from.rowOff, to.col, to.colOff, to.row, to.rowOff];
}

function opened(thing: SheetThing | Short): SheetThing {
  if (!isShort(thing)) return thing;
  const [id, col, colOff, row, rowOff, toCol, toColOff, toRow, toRowOff] = thing;
  return {
    kind: 'object',
    id,
    name: null,
    hidden: false,
    brief: true,
    from: { col, colOff, row, rowOff },
    to: { col: toCol, colOff: toColOff, row: toRow, rowOff: toRowOff },
    size: null,
  };
}

const isShort = (thing: SheetThing | Short): thing is Short => Array.isArray(thing);

type Sheet = SheetLayout | SheetRefusal;

const withThings =
  (turn: (thing: SheetThing) => SheetThing | Short) =>
  (sheet: Sheet): Sheet =>
    sheet.ok && sheet.drawing !== undefined
      ? { ...sheet, things: sheet.things.map(turn) as readonly SheetThing[] }
      : sheet;

export const packedSheet = withThings(packed);
export const openedSheet = withThings(opened);
