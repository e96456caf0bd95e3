/**
 * What-if tables and saved cases when rows or columns are inserted or deleted: both name cells of their own sheet, which they
 * follow. What would take one of them apart refuses the change, whether the file has it or it was made here.
 */
import type { WhatIfSettings } from '../formula/types.ts';
import { areaText } from '../read/areas.ts';
import { parseRef } from '../read/sheet.ts';
import { wordsAttr } from '../read/spelling.ts';
import { attr, findTags } from '../read/tags.ts';
import type { Area, CellPlace, TagRecord } from '../read/types.ts';
import { cellRef } from '../read/view.ts';
import { closeOf } from './elements.ts';
import { cutsThrough, lastLine, linesOf, moveIndex, overlaps } from './refshift.ts';
import { movedSqref } from './shiftrules.ts';
import { caseLoses, casesLoseResults, whatIfCut, whatIfLoses } from './shiftwords.ts';
import type { LineChange } from './types.ts';

const isGone = ({ row, col }: CellPlace, change: LineChange): boolean =>
  moveIndex(change.axis === 'row' ? row : col, change) === null;

/** `body` is what the table fills; its figures and formulas stand in the row above and the column to the left. */
export function whatIfProblem(S: string, body: Area, { r1, r2 }: WhatIfSettings, change: LineChange): string | null {
  const whole = { ...body, top: Math.max(1, body.top - 1), left: Math.max(1, body.left - 1) };
  if (!change.insert) {
    const [first, last] = linesOf(body, change);
    // Without any cell left to fill there is no table.
    if (change.at <= first && last <= lastLine(change)) return null;
  }
  const cut = change.insert ? cutsThrough(whole, change) : overlaps(whole, change);
  if (cut) return whatIfCut(S, areaText(whole), change);
  const input = [r1, r2].find(cell => cell !== null && isGone(cell, change));
  return input ? whatIfLoses(S, areaText(whole), cellRef(input.row, input.col)) : null;
}

/** A sheet's cases by their names, with the cells that each has figures for. */
type CaseCells = {
  /** What a summary of them shows, as a list of cells; '' for none. */
  readonly results: string;
  readonly list: readonly { readonly name: string; readonly cells: readonly { readonly ref: string }[] }[];
};

export function casesProblem(S: string, { results, list }: CaseCells, change: LineChange): string | null {
  if (results !== '' && movedSqref(results, change) === null) return casesLoseResults(S, results);
  for (const { name, cells } of list) {
    const gone = cells.find(({ ref }) => {
      const cell = parseRef(ref);
      return cell !== null && isGone(cell, change);
    });
    if (gone) return caseLoses(S, name, gone.ref);
  }
  return null;
}

/** The cases of a sheet's own element. */
export const casesIn = (text: string, element: TagRecord): CaseCells => ({
  results: attr(element, 'sqref') ?? '',
  list: findTags(text, 'scenario', element.end, closeOf(text, element)?.at).map(one => ({
    name: wordsAttr(one, 'name') ?? '',
    cells: findTags(text, 'inputCells', one.end, closeOf(text, one)?.at).flatMap(cell => {
      const ref = attr(cell, 'r');
      return ref === null ? [] : [{ ref }];
    }),
  })),
});
