/**
 * What the page asks about the workbook without changing it. The answers are read from the view as it stands, so no rail is
 * opened for a workbook that is only looked at.
 */

import type { Direction, ErrorCheck, OutlineSide, Totals } from '../../bridge/types.ts';
import { columnAt } from '../../xlsx/read/ordered.ts';
import type { Area, CellPlace, ReaderSheet } from '../../xlsx/read/types.ts';
import { cellRef, MAX_COL, MAX_ROW } from '../../xlsx/read/view.ts';
import { groupsOf, type LineReader } from '../../xlsx/tools/outline.ts';
import {
  editTextOf,
  errorChecksOf,
  find,
  jumpFrom,
  lastCellOf,
  regionAround,
  stepsFor,
  totalsOf,
  traceOf,
  warningsIn,
} from '../sheets/index.ts';
import { positionOf } from './addresses.ts';
import { piecesRead } from './shownrows.ts';
import { copying, endCopy } from './steps.ts';
import type { SessionState, SheetKey } from './types.ts';

const NO_GROUPS: OutlineSide = { groups: [], depth: 0, below: true };
const PLAIN = { level: 0, hidden: false, collapsed: false };

/** The groups along one axis, for the margin beside the headings. */
function groupsAlong(
  at: LineReader,
  grouped: readonly number[],
  { below, last }: { readonly below: boolean; readonly last: number },
): OutlineSide {
  const groups = groupsOf(at, grouped, below, last).map(({ lo, hi, level, summary }) => {
    const line = summary === null ? null : at(summary);
    let allHidden = true;
    for (let one = lo; one <= hi && allHidden; one++) allHidden = at(one).hidden;
    // A file's closed group may lack its mark.
    return {
      lo,
      hi,
      level,
      summary,
      closed: line?.collapsed === true || allHidden,
      summaryHidden: line?.hidden === true,
    };
  });
  return { groups, depth: groups.reduce((most, { level }) => Math.max(most, level), 0), below };
}

function rowGroups({ rows, rowIndex, outline, format }: ReaderSheet): OutlineSide {
  const grouped = rows.filter(row => row.outlineLevel > 0).map(({ r }) => r);
  if (grouped.length === 0) return { ...NO_GROUPS, below: outline.summaryBelow };
  const at: LineReader = line => {
    const place = rowIndex.get(line);
    const row = place === undefined ? undefined : rows[place];
    return row === undefined
      ? { ...PLAIN, hidden: format.zeroHeight }
      : { level: row.outlineLevel, hidden: row.hidden, collapsed: row.collapsed };
  };
  return groupsAlong(at, grouped, { below: outline.summaryBelow, last: MAX_ROW });
}

function colGroups({ cols, outline }: ReaderSheet): OutlineSide {
  if (!cols.some(col => col.outlineLevel > 0)) return { ...NO_GROUPS, below: outline.summaryRight };
  const grouped = Array.from({ length: MAX_COL }, (_, at) => at + 1).filter(
    col => (columnAt(cols, col)?.outlineLevel ?? 0) > 0,
  );
  if (grouped.length === 0) return { ...NO_GROUPS, below: outline.summaryRight };
  const at: LineReader = line => {
    const col = columnAt(cols, line);
    return col === undefined ? PLAIN : { level: col.outlineLevel, hidden: col.hidden, collapsed: col.collapsed };
  };
  return groupsAlong(at, grouped, { below: outline.summaryRight, last: MAX_COL });
}

function outlineOf(session: SessionState, key: SheetKey): { readonly rows: OutlineSide; readonly cols: OutlineSide } {
  const sheet = session.prep.reader.sheet(positionOf(session, key));
  return sheet === null ? { rows: NO_GROUPS, cols: NO_GROUPS } : { rows: rowGroups(sheet), cols: colGroups(sheet) };
}

export function queryMembers(session: SessionState) {
  const at = (key: SheetKey): number => positionOf(session, key);
  return {
    jump: (key: SheetKey, row: number, col: number, dir: Direction) => jumpFrom(session.prep, at(key), row, col, dir),
    region: (key: SheetKey, row: number, col: number) => regionAround(session.prep, at(key), row, col),
    lastCell: (key: SheetKey) => lastCellOf(session.prep, at(key)),
    warnings: (key: SheetKey, area: Area): readonly (readonly [row: number, col: number])[] =>
      warningsIn(session.prep, at(key), area).map(({ row, col }) => [row, col] as const),
    // These four may read very many cells, and answer step by step.
    totals: (key: SheetKey, area: Area): Generator<void, Totals | null, void> =>
      totalsOf(session.prep, at(key), area, piecesRead(session, key, area)),
    editText: (key: SheetKey, cell: CellPlace) => editTextOf(session.prep, at(key), cell),
    trace: (key: SheetKey, cell: CellPlace, which: 'reads' | 'readBy') => traceOf(session.prep, at(key), cell, which),
    steps: (key: SheetKey, cell: CellPlace) => stepsFor(session.prep, at(key), cell),
    *errorChecks(key: SheetKey): Generator<void, readonly (ErrorCheck & { readonly ref: string })[], void> {
      const found = yield* errorChecksOf(session.prep, at(key));
      return found.map(check => ({ ...check, ref: cellRef(check.row, check.col) }));
    },
    find: (query: string) => find(session.prep, query),
    outlineOf: (key: SheetKey) => outlineOf(session, key),

    copying: () => copying(session),
    endCopy: () => {
      endCopy(session, 'person');
      return { ok: true as const, copying: null };
    },
  };
}
