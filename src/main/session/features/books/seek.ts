/** The figure that one cell would have to hold for a formula to come to another: found, and written over the one there. */

import { figureTyped } from '../../../../bridge/figures.ts';
import type { ToolFigures } from '../../../../bridge/types.ts';
import type { CellPlace } from '../../../../xlsx/read/types.ts';
import { cellRef, placeRef } from '../../../../xlsx/read/view.ts';
import { editTextOf } from '../../../sheets/index.ts';
import { cellIn } from '../../addresses.ts';
import { railOf, refused } from '../../steps.ts';
import type { Refusal, SessionState, SheetKey } from '../../types.ts';
import { readTyped } from '../sorts.ts';
import { written } from './job.ts';

const said = (figure: number): string => written(Number(figure.toPrecision(15)));

type Found = { readonly ok: true; readonly cell: CellPlace; readonly figure: number; readonly words: string };

/** Looks for the figure; nothing is written. */
export function sought(
  session: SessionState,
  {
    index,
    key,
    chosen,
    given,
  }: { readonly index: number; readonly key: SheetKey; readonly chosen: CellPlace; readonly given: ToolFigures },
): Found | Refusal {
  const { prep } = session;
  const formula = cellRef(chosen.row, chosen.col);
  if (!editTextOf(prep, index, chosen).startsWith('=')) {
    return refused(`${formula} holds no formula. Choose the cell whose formula is to come to the figure.`);
  }
  const wanted = String(given.goal ?? '').trim();
  const typed = readTyped(session, wanted);
  const goal = typed.why === undefined && typed.kind === 'n' ? typed.v : figureTyped(wanted);
  if (Number.isNaN(goal)) return refused('Comes to: a figure, like 100.');
  const place = cellIn(
    String(given.changing ?? '')
      .trim()
      .replaceAll('$', ''),
  );
  if (place === null) return refused('The cell to change: one on this sheet, like B3.');
  const cell = { ...place, ref: placeRef(place) };
  const start = startOf(session, { index, key, cell, formula });
  if (!start.ok) return refused(start.why);

  const found = railOf(session).figureFor(
    { sheet: key, row: cell.row, col: cell.col },
    { sheet: key, ...chosen },
    { goal, start: start.figure },
  );
  if ('why' in found) return refused(found.why);
  const comesTo = `${formula} comes to ${said(goal)}`;
  if (found.ok && found.already) return refused(`${comesTo} already.`);
  if (found.ok) return { ok: true, cell, figure: found.x, words: `${cell.ref} set so ${comesTo}` };
  switch (found.kind) {
    case 'start':
      return refused(`${formula} does not come to a figure as it stands, so there is nothing to work back from.`);
    case 'flat':
      return refused(`Changing ${cell.ref} does not change what ${formula} comes to.`);
    default: {
      const nearest = found.best ? ` — the nearest makes it ${said(found.best.y)}` : '';
      return refused(
        `No figure in ${cell.ref} was found that brings ${formula} to ${said(goal)}${nearest}. Nothing is changed.`,
      );
    }
  }
}

/** The figure in the cell to change, from which the search begins. */
function startOf(
  session: SessionState,
  {
    index,
    key,
    cell: { row, col, ref },
    formula,
  }: {
    readonly index: number;
    readonly key: SheetKey;
    readonly cell: CellPlace & { readonly ref: string };
    readonly formula: string;
  },
): { readonly ok: true; readonly figure: number } | Refusal {
  if (ref === formula) return refused(`${ref} is the formula. Name the cell with the figure it works from.`);
  if (editTextOf(session.prep, index, { row, col }).startsWith('=')) {
    return refused(`${ref} holds a formula. Name the cell with the figure the formula works from.`);
  }
  const { shown: value } = railOf(session).contentAt(key, row, col);
  if (value.kind === 'n') return { ok: true, figure: value.v };
  if (value.kind === 'blank' || value.v === '') return { ok: true, figure: 0 };
  return refused(`${ref} holds no figure. Type one there first, or empty it.`);
}
