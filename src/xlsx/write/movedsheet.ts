/**
 * One worksheet part as any number of row and column changes leave it, on it or on sheets that its formulas read, from the
 * text as it was opened.
 *
 * What stands around the cells is small, and goes through the changes one after another; the cells are written once, for
 * all of them. The gate has refused before what cannot be written exactly; where such a case reaches this module all the
 * same, it throws and writes nothing.
 */
import { formulasIn, type SheetFormulas } from '../formula/reads.ts';
import type { FormulaInPart } from '../formula/types.ts';
import { parseRange, scanSheet } from '../read/sheet.ts';
import type { ScannedSheet, Splice } from '../read/types.ts';
import { cellTableOf } from './elements.ts';
import type { BookMoves } from './linemoves.ts';
import { movedCells } from './movedcells.ts';
import { formulaSplices } from './movedformulas.ts';
import { cellFormulas, mayNameSheets, placed } from './shiftformulas.ts';
import { naming, ownOrNaming } from './shiftgate.ts';
import { shiftAround, shiftReadsAround } from './shiftsheet.ts';
import { applySplices } from './splice.ts';

/** A sheet's part as it was opened. */
export type OpenedSheet = {
  readonly part: string;
  readonly text: string;
  readonly scan: ScannedSheet;
  readonly formulas: SheetFormulas;
};

export const openedSheet = (part: string, text: string): OpenedSheet => ({
  part,
  text,
  scan: scanSheet(text),
  formulas: formulasIn(text),
});

/** The sheet now, with its scan. */
export type MovedSheet = { readonly text: string; readonly scan: ScannedSheet };

/** Null for a sheet that reads as it did. */
export function movedSheet(sheet: OpenedSheet, moves: BookMoves): MovedSheet | null {
  const { part, text, scan } = sheet;
  const own = moves.of(part);
  const { changes } = own;
  if (changes.length === 0 && !(moves.reachesOthers && mayNameSheets(text))) return null;
  const around = aroundNow(sheet, moves);
  const formulas = formulaSplices({ text, formulas: formulasOf(sheet), own, reads: moves.readBy(part) });
  const { start, end } = scan.data;
  const was = text.slice(0, start) + text.slice(end);
  if (own.still) {
    if (formulas.length === 0 && around === was) return null;
    const cells = applySplices(
      text.slice(start, end),
      formulas.map(one => before(one, start)),
      'formula',
    );
    const place = cellsIn(around);
    const now = flat([around.slice(0, place), cells, around.slice(place)]);
    return { text: now, scan: scanSheet(now) };
  }
  const place = cellsIn(around);
  const cells = movedCells({ text, scan, moves: own, formulas, start: place });
  const now = flat([around.slice(0, place), ...cells.pieces, around.slice(place)]);
  if (cells.rows === null) return { text: now, scan: scanSheet(now) };
  const size = now.length - around.length;
  return { text: now, scan: { ...scanSheet(around), rows: cells.rows, data: { start: place, end: place + size } } };
}

const before = ({ at, end, insert }: Splice, by: number): Splice => ({ at: at - by, end: end - by, insert });

const flat = (pieces: readonly string[]): string => pieces.join('');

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

/** The formulas with their places, also where some cell was written without its address. */
function formulasOf({ text, scan, formulas: { formulas, unplaced } }: OpenedSheet): readonly FormulaInPart[] {
  const mark = text.indexOf('<!', scan.data.start);
  if (!unplaced && (mark < 0 || mark >= scan.data.end)) return formulas;
  return cellFormulas(text, scan).map(element => {
    const { row, col, tag, from, to } = placed(text, scan, element);
    return {
      row,
      col,
      ref: '',
      t: tag.attrs.get('t') ?? 'normal',
      text: element.text,
      area: parseRange(tag.attrs.get('ref') ?? ''),
      si: tag.attrs.get('si') ?? null,
      ca: false,
      dt: null,
      attrs: null,
      from,
      to,
    };
  });
}
