/**
 * The corners of what lies on a sheet, where they are written as Excel writes them: the four numbers and nothing else. A
 * drawing may hold tens of thousands of things, whose corners are read at each row put in.
 */
import { numberIn, region } from './tags.ts';
import type { Marker } from './types.ts';

type PlainCorner = Marker & {
  /** Where the numbers of its column and its row begin. */
  readonly colAt: number;
  readonly rowAt: number;
};

const CORNER =
  /<((?:\w+:)?)(from|to)><\1col>(\d+)<\/\1col><\1colOff>(\d+)<\/\1colOff><\1row>(\d+)<\/\1row><\1rowOff>(\d+)<\/\1rowOff><\/\1\2>/y;

/** The corner of a name in the anchor whose content begins at a place; null where it is written in another way. */
export function plainCorner(text: string, start: number, local: string): PlainCorner | null {
  CORNER.lastIndex = start;
  let found = CORNER.exec(text);
  // The lower corner follows the upper one.
  if (found !== null && found[2] !== local) found = CORNER.exec(text);
  if (found === null || found[2] !== local) return null;
  const [, prefix, , col, colOff, row, rowOff] = found as unknown as readonly string[];
  // Told by what stands before them: a pattern that remembers where its pieces begin takes several times as long.
  const { length } = prefix!;
  const colAt = found.index + `<${local}><col>`.length + 2 * length;
  const rowAt = colAt + col!.length + colOff!.length + '</col><colOff></colOff><row>'.length + 4 * length;
  return { col: Number(col), colOff: Number(colOff), row: Number(row), rowOff: Number(rowOff), colAt, rowAt };
}

/** The corner of a name in an anchor's content, however it is written, with its offsets in EMU. */
export function cornerIn(text: string, start: number, end: number, local: string): Marker | null {
  const plain = plainCorner(text, start, local);
  if (plain) return { col: plain.col, colOff: plain.colOff, row: plain.row, rowOff: plain.rowOff };
  const corner = region(text, local, start, end);
  if (corner === null || corner.tag.empty) return null;
  const number = (name: string): number => {
    const held = region(text, name, corner.start, corner.end);
    return (held && numberIn(text.slice(held.start, held.end))) ?? 0;
  };
  return { col: number('col'), colOff: number('colOff'), row: number('row'), rowOff: number('rowOff') };
}
