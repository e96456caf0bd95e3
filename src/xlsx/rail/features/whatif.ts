/**
 * What-if tables made over a block: each cell shows what a formula at the block's edge would come to were an input cell
 * given that row's or column's figure. And the search for the figure with which a formula comes to another.
 */
import { type SeekAnswer, seek } from '../../calc/seek.ts';
import type { SheetCell } from '../../calc/types.ts';
import { MAX_WHAT_IF } from '../../calc/whatif.ts';
import type { Area, CellPlace } from '../../read/types.ts';
import { areaRef, cellRef, covers, inArea, meets } from '../areas.ts';
import { CellChecks } from '../cells/cellchecks.ts';
import { NO_SUCH_SHEET } from '../checks.ts';
import { contentAt } from '../contents.ts';
import { formulasOf } from '../formularuns.ts';
import { sheetInfo } from '../identity.ts';
import { keyOfEntry } from '../kinds.ts';
import { recalculation, tryFigures } from '../recalc.ts';
import { drop, inOrder, nextId, put, readOnlyProblem, refused } from '../state.ts';
import type {
  ClearEntry,
  RailEntry,
  RailResult,
  Refusal,
  SheetKey,
  TogetherEntry,
  WhatIfEntry,
} from '../types/entries.ts';
import type { RailFeature, RailState } from '../types/state.ts';
import { counted, newestFirst } from '../words.ts';

/** Where the figures along the table's top go, and those down its side; null for none. */
type WhatIfInputs = { readonly rowInput: CellPlace | null; readonly colInput: CellPlace | null };

function makeWhatIf(rail: RailState, sheet: SheetKey, block: Area, inputs: WhatIfInputs): RailResult {
  const readOnly = readOnlyProblem(rail);
  if (readOnly) return refused(readOnly);
  const info = sheetInfo(rail, sheet);
  if (!info) return refused(NO_SUCH_SHEET);
  const { part, name, type } = info;
  if (part === null || type !== 'worksheet') {
    return refused(`"${name}" is not a sheet of cells, so no table can be made on it.`);
  }
  const { top, left, bottom, right } = block;
  const body = { top: top + 1, left: left + 1, bottom, right };
  const problem = layoutProblem({ top, left, bottom, right }, inputs) ?? bodyProblem(rail, sheet, body);
  if (problem) return refused(problem);

  const { rowInput, colInput } = inputs;
  const twoWay = rowInput !== null && colInput !== null;
  const entry: WhatIfEntry = {
    id: nextId(rail),
    kind: 'whatif',
    sheet,
    part,
    ref: areaRef(block),
    area: { top, left, bottom, right },
    body,
    dt: { twoWay, row: rowInput !== null, r1: rowInput ?? colInput, r2: twoWay ? colInput : null, gone: false },
  };
  put(rail, entry);
  const worked = recalculation(rail);
  if (worked.ok) return { ok: true, entry, recalculated: worked.count };
  drop(rail, keyOfEntry(entry));
  return refused(`${worked.why}. So the table is not made.`);
}

function layoutProblem(block: Area, { rowInput, colInput }: WhatIfInputs): string | null {
  if (rowInput === null && colInput === null) {
    return 'Give the cell the figures along the top go into, or the one the figures down the side go into — or both.';
  }
  const [rows, cols] = [block.bottom - block.top, block.right - block.left];
  if (rows < 1 || cols < 1) {
    return 'Choose the whole table: its formulas and figures along its first row and column, and the cells it fills — two rows and two columns at least.';
  }
  if (rows * cols > MAX_WHAT_IF) {
    return `That table would have ${counted(rows * cols)} cells. This app makes tables of up to ${counted(MAX_WHAT_IF)}.`;
  }
  const inside = [rowInput, colInput].find(cell => cell !== null && inArea(cell, block));
  return inside
    ? `${cellRef(inside.row, inside.col)} is inside the table. The cell a figure goes into must be outside it.`
    : null;
}

function bodyProblem(rail: RailState, sheet: SheetKey, body: Area): string | null {
  const checks = new CellChecks(rail, sheet, body);
  for (let row = body.top; row <= body.bottom; row++) {
    for (let col = body.left; col <= body.right; col++) {
      const refused = checks.emptied(row, col);
      if (refused) return refused.why;
      const held = contentAt(rail, sheet, row, col);
      if (held.why !== undefined || held.value.kind !== 'blank') {
        return `${cellRef(row, col)} holds something. The cells a what-if table fills must be empty.`;
      }
    }
  }
  return checks.reached();
}

// ---- Taking back what emptied a table ------------------------------------------------------------------------------------

/** A table comes back with what emptied its cells, and fills them again: nothing may have been put there since. */
function tablesBack(rail: RailState, change: ClearEntry | TogetherEntry): string | null {
  const members = [change, ...inOrder(rail, 'clear').filter(({ group }) => group === change.id)];
  const bodies = members.flatMap(one => {
    const made = [...(one.gone?.values() ?? [])].flatMap(gone => (gone.kind === 'whatif' ? gone : []));
    if (one.kind !== 'clear') return made;
    const { part, sheet, area } = one;
    const inFile = formulasOf(rail, part).flatMap(({ t, area: body }) =>
      t === 'dataTable' && body && covers(area, body) ? { part, sheet, body } : [],
    );
    return [...made, ...inFile];
  });
  for (const { part, sheet, body } of bodies) {
    // Lines put through it since would have been refused.
    if (inOrder(rail, 'shift').some(entry => entry.part === part && entry.id > change.id)) {
      return newestFirst(sheetInfo(rail, sheet)?.name ?? '');
    }
    const since = (entry: RailEntry): boolean =>
      entry.part === part && entry.id > change.id && entry.group !== change.id;
    const typed = inOrder(rail, 'value').find(entry => since(entry) && inArea(entry, body));
    const table = inOrder(rail, 'whatif').find(entry => since(entry) && meets(entry.body, body));
    const ref = typed?.ref ?? (table && areaRef(table.body));
    if (ref && sheetInfo(rail, sheet)) {
      return `The what-if table that filled ${areaRef(body)} would come back over what ${ref} holds since. Take that back first.`;
    }
  }
  return null;
}

export const whatIfFeature: RailFeature = { undoProblem: { clear: tablesBack, together: tablesBack } };

// ---- The figure with which a formula comes to another -----------------------------------------------------------------------

type FigureFound = SeekAnswer | Refusal;

/** The figure a cell must hold for the formula at another to come to `goal`, looked for from the one it holds. */
function figureFor(
  rail: RailState,
  cell: SheetCell,
  at: SheetCell,
  { goal, start }: { readonly goal: number; readonly start: number },
): FigureFound {
  let first: Refusal | null = null;
  const found = tryFigures(rail, cell, at, attempt =>
    seek(
      x => {
        const answer = attempt({ kind: 'n', v: x });
        if (!answer.ok) first ??= refused(`${answer.why.replace(/^a formula/, 'A formula')}.`);
        return answer.ok && answer.value.kind === 'n' ? answer.value.v : null;
      },
      goal,
      start,
    ),
  );
  const reached = found.ok || (found.kind === undefined && found.best !== undefined);
  return reached ? found : (first ?? found);
}

export const whatIfMembers = { makeWhatIf, figureFor };
