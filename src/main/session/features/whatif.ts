/** A what-if table made over the cells chosen, its input cells named as a person types them. */

import type { WhatIfInputs } from '../../../bridge/types.ts';
import type { Area, CellPlace } from '../../../xlsx/read/types.ts';
import { placeNamed } from '../../sheets/index.ts';
import { positionOf } from '../addresses.ts';
import { ended, railOf, refused } from '../steps.ts';
import type { SessionAnswer, SessionState, SheetKey } from '../types.ts';

type Input = { readonly ok: true; readonly cell: CellPlace | null } | ReturnType<typeof refused>;

function inputOf({ prep }: SessionState, index: number, typed: string, label: string): Input {
  const ref = typed.trim().replaceAll('$', '');
  if (ref === '') return { ok: true, cell: null };
  const named = placeNamed(prep, index, ref);
  if (ref.includes('!') && !(named.ok && named.sheet === index)) {
    return refused(`${label}: a cell on this sheet. A what-if table fills cells on its own sheet only, as in Excel.`);
  }
  if (!named.ok) return refused(`${label}: ${ref} is not a cell.`);
  const { top: row, left: col, bottom, right } = named.area;
  if (named.sheet !== index || row !== bottom || col !== right) {
    return refused(`${label}: ${ref} is not one cell on this sheet.`);
  }
  return { ok: true, cell: { row, col } };
}

export const whatIfMembers = (session: SessionState) => ({
  whatIfTable: (key: SheetKey, area: Area, typed: WhatIfInputs): SessionAnswer<{ readonly table: string }> => {
    const locked = railOf(session).lockStops(key, 'whatif', null);
    if (locked) return refused(locked);
    const index = positionOf(session, key);
    const top = inputOf(session, index, typed.rowInput, 'The figures along the top go into');
    if (!top.ok) return top;
    const side = inputOf(session, index, typed.colInput, 'The figures down the side go into');
    if (!side.ok) return side;
    const inputs = { rowInput: top.cell, colInput: side.cell };
    const answer = railOf(session).makeWhatIf(key, area, inputs);
    return ended(session, answer, { table: answer.ok ? (answer.entry?.ref ?? '') : '' });
  },
});
