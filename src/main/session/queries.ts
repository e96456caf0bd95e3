/**
 * What the page asks about the workbook without changing it. The answers are read from the view as it stands, so no rail is
 * opened for a workbook that is only looked at.
 */

import type { Direction, ErrorCheck, OutlineSide, Totals } from '../../bridge/types.ts';
import { columnAt } from '../../xlsx/read/ordered.ts';
import { parseRange } from '../../xlsx/read/sheet.ts';
import type { ReaderSheet } from '../../xlsx/read/types.ts';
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
import { piecesRead } from './shownrows.ts';
import { copying, endCopy, keyAt } from './steps.ts';
import type { SessionState } from './types.ts';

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

function rowGroups({ rows, rowIndex, outline }: ReaderSheet): OutlineSide {
  const grouped = rows.filter(row => row.outlineLevel > 0).map(({ r }) => r);
  if (grouped.length === 0) return { ...NO_GROUPS, below: outline.summaryBelow };
  const at: LineReader = line => {
    const place = rowIndex.get(line);
    const row = place === undefined ? undefined : rows[place];
    return row === undefined ? PLAIN : { level: row.outlineLevel, hidden: row.hidden, collapsed: row.collapsed };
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

function outlineOf({ prep }: SessionState, index: number): { readonly rows: OutlineSide; readonly cols: OutlineSide } {
  const sheet = Number.isInteger(index) ? prep.reader.sheet(index) : null;
  return sheet === null ? { rows: NO_GROUPS, cols: NO_GROUPS } : { rows: rowGroups(sheet), cols: colGroups(sheet) };
}

export function queryMembers(session: SessionState) {
  const stands = (index: number): boolean => Number.isInteger(index) && session.prep.book.sheets[index] !== undefined;
  return {
    jump: (index: number, row: number, col: number, dir: Direction) =>
      stands(index) ? jumpFrom(session.prep, index, row, col, dir) : null,
    region: (index: number, row: number, col: number) =>
      stands(index) ? regionAround(session.prep, index, row, col) : null,
    lastCell: (index: number) => (stands(index) ? lastCellOf(session.prep, index) : null),
    warnings(index: number, range: string): readonly (readonly [row: number, col: number])[] {
      const area = parseRange(range);
      return area === null ? [] : warningsIn(session.prep, index, area).map(({ row, col }) => [row, col] as const);
    },
    // These four may read very many cells, and answer step by step.
    *totals(index: number, range: string): Generator<void, Totals | null, void> {
      const area = parseRange(range);
      const key = keyAt(session, index);
      if (area === null || key === null || !stands(index)) return null;
      return yield* totalsOf(session.prep, index, area, piecesRead(session, key, area));
    },
    editText: (index: number, ref: string) => editTextOf(session.prep, index, ref),
    trace: (index: number, ref: string, which: 'reads' | 'readBy') => traceOf(session.prep, index, ref, which),
    steps: (index: number, ref: string) => stepsFor(session.prep, index, ref),
    *errorChecks(index: number): Generator<void, readonly (ErrorCheck & { readonly ref: string })[], void> {
      const found = yield* errorChecksOf(session.prep, index);
      return found.map(check => ({ ...check, ref: cellRef(check.row, check.col) }));
    },
    find: (query: string) => find(session.prep, query),
    outlineOf: (index: number) => outlineOf(session, index),

    copying: () => copying(session),
    endCopy: () => {
      endCopy(session, 'person');
      return { ok: true as const, copying: null };
    },
  };
}
