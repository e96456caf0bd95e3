/**
 * One worksheet part as any number of row and column changes leave it, on it or on sheets that its formulas read, from the
 * text as it was opened.
 *
 * What stands around the cells is small, and goes through the changes one after another; the cells are written once, for
 * all of them. The gate has refused before what cannot be written exactly; where such a case reaches this module all the
 * same, it throws and writes nothing.
 */
import { formulasIn, type SheetFormulas } from '../formula/reads.ts';
import { joined } from '../read/parts.ts';
import { scanSheet } from '../read/sheet.ts';
import type { ScannedSheet, Splice } from '../read/types.ts';
import { cellTableOf } from './elements.ts';
import { mayNameSheets, placedFormulas, type SheetOfFormulas } from './formulaelements.ts';
import type { BookMoves } from './linemoves.ts';
import { movedCells } from './movedcells.ts';
import { movedFormulas } from './movedformulas.ts';
import { shiftAround, shiftReadsAround } from './shiftaround.ts';
import { knowMarks } from './shiftcells.ts';
import { naming, ownOrNaming } from './shiftgate.ts';
import { applySplices } from './splice.ts';

/** A sheet's part as it was opened. */
export type OpenedSheet = SheetOfFormulas & { readonly part: string };

export const openedSheet = (part: string, text: string): OpenedSheet => ({
  part,
  text,
  scan: scanSheet(text),
  formulas: formulasIn(text),
});

/** The sheet now, with what is known of it without reading it again. */
export type MovedSheet = {
  readonly text: string;
  readonly scan: ScannedSheet;
  readonly formulas: SheetFormulas | null;
};

/** Null for a sheet that reads as it did. */
export function movedSheet(sheet: OpenedSheet, moves: BookMoves): MovedSheet | null {
  const { part, text, scan } = sheet;
  const own = moves.of(part);
  const { changes } = own;
  if (changes.length === 0 && !(moves.reachesOthers && mayNameSheets(text))) return null;
  const around = aroundNow(sheet, moves);
  const { splices, formulas: left } = movedFormulas({
    text,
    formulas: placedFormulas(sheet),
    own,
    reads: moves.readBy(part),
  });
  const formulas = left && !sheet.formulas.unplaced ? { formulas: left, unplaced: false } : null;
  const { start, end } = scan.data;
  const was = text.slice(0, start) + text.slice(end);
  if (own.still) {
    if (splices.length === 0 && around === was) return null;
    const cells = applySplices(
      text.slice(start, end),
      splices.map(one => before(one, start)),
      'formula',
    );
    const place = cellsIn(around);
    const now = joined([around.slice(0, place), cells, around.slice(place)]);
    return { text: now, scan: scanSheet(now), formulas };
  }
  const place = cellsIn(around);
  const [head, tail] = [around.slice(0, place), around.slice(place)];
  const cells = movedCells({ text, scan, moves: own, formulas: splices, before: head, after: tail });
  const now = cells.text;
  if (cells.rows === null) return { text: now, scan: scanSheet(now), formulas };
  const size = now.length - around.length;
  const data = { start: place, end: place + size };
  const moved = { ...scanSheet(around), rows: cells.rows, data };
  // Only of a sheet without comments among its cells are the rows told.
  knowMarks(moved, false);
  return { text: now, scan: moved, formulas };
}

const before = ({ at, end, insert }: Splice, by: number): Splice => ({ at: at - by, end: end - by, insert });

/** Where the cells lie in a sheet without any. */
const cellsIn = (around: string): number => cellTableOf(around)!.tag.end;

/** What stands around the cells, through each change in turn. */
function aroundNow({ part, text, scan }: OpenedSheet, { steps }: BookMoves): string {
  const { start, end } = scan.data;
  let around = text.slice(0, start) + text.slice(end);
  for (const { c, target } of steps) {
    if (target.part === part) around = shiftAround(around, c, ownOrNaming(target.name));
    else if (target.orig !== null) around = shiftReadsAround(around, c, naming(target.name));
  }
  return around;
}
