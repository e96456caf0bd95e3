/**
 * What the standing changes ask of each sheet, gathered from the rail for one check. The rail says what is wanted and
 * is never asked to write.
 */
import { standardHeight } from '../display/heights.ts';
import { recalculated } from '../rail/fileanswers.ts';
import { spilledCells, typedAnswers, unspilledCells, whatIfMade } from '../rail/recalc.ts';
import { unlistedChanged } from '../rail/rowsnow.ts';
import { formulasTyped, standing, stands, standsOn } from '../rail/state.ts';
import type { ValueEntry, WidthEntry } from '../rail/types/entries.ts';
import type { StyledCell, StyledLines } from '../rail/types/questions.ts';
import type { RailState } from '../rail/types/state.ts';
import type { Area } from '../read/types.ts';
import { whatIfF } from '../write/cell.ts';
import { cellRef } from './text.ts';
import type { EmptiedCell, SheetWants } from './types.ts';

/** Things grouped by the sheet part they stand on. */
function byPart<T extends { readonly part: string }, K, V>(
  all: Iterable<T>,
  entryOf: (one: T) => readonly [K, V],
): ReadonlyMap<string, ReadonlyMap<K, V>> {
  // A key met twice within one part keeps the later entry, so the order of the input decides which
  // one counts.
  const parts = new Map<string, Map<K, V>>();
  for (const one of all) {
    const map = parts.get(one.part) ?? new Map<K, V>();
    parts.set(one.part, map.set(...entryOf(one)));
  }
  return parts;
}

const NONE: ReadonlyMap<never, never> = new Map<never, never>();

type Placed = { readonly part: string; readonly row: number; readonly col: number };

/**
 * A cell's key is its reference alone. That is unique only within one sheet part, which is why the
 * entries are first split by part.
 */
const atCell = <T extends Placed>(one: T): readonly [string, T] => [cellRef(one.row, one.col), one];

/** Answers what is asked of a sheet part; what concerns all sheets is gathered once. */
export function wantsOf(rail: RailState): (part: string) => SheetWants {
  // The maps built from here to the return are filled once, while the returned function puts its
  // other questions to the rail on each call. One returned function therefore belongs to one state
  // of the rail.
  const { cells, cols, rows } = rail.ask.styled(rail);
  const changed = (lines: ReadonlyMap<string, readonly StyledLines[]>, part: string): readonly StyledLines[] =>
    lines.get(part)?.filter(run => run.changes) ?? [];
  const values = byPart<ValueEntry, string, ValueEntry>(standing(rail, 'value'), atCell);
  const looks = byPart<StyledCell, string, StyledCell>(cells.values(), atCell);
  const cleared = byPart<Placed, string, EmptiedCell>(rail.ask.clearedNow(rail).values(), atCell);
  // An absent table flag becomes false here, so readers get a plain boolean.
  const worked = byPart(recalculated(rail), ({ row, col, value, table }) => [
    cellRef(row, col),
    { row, value, table: table === true },
  ]);
  const formulas = formulasTyped(rail);
  const answers = typedAnswers(rail);

  return part => {
    // Copied because the loop below adds to it, and the grouped map is shared by later calls for
    // the same part. A part with nothing cleared starts empty.
    const emptied = new Map(cleared.get(part));
    for (const ref of unspilledCells(rail, part).keys()) {
      // A cell that was also cleared keeps its own entry. For the others the row is read from the
      // end of the reference: B12 gives 12.
      if (!emptied.has(ref)) emptied.set(ref, { row: Number(/\d+$/.exec(ref)?.[0]) });
    }
    const grouped = standsOn(rail, part, 'cols', 'outline') ? rail.ask.colsNow(rail, part) : null;
    // The fit's own dyText comes first, then the row's descent, and null when there is neither.
    const fits = [...rail.ask.autoRows(rail, part)].map(
      ([row, { fit, descent }]) => [row, { fit, dyText: fit?.dyText ?? descent ?? null }] as const,
    );
    // An entry that leaves summaryBelow undefined has no say. Of the rest the last one decides,
    // and null means that none spoke.
    const totals = standing(rail, 'subtotals').filter(entry => entry.part === part && entry.summaryBelow !== undefined);
    return {
      values: values.get(part) ?? NONE,
      looks: looks.get(part) ?? NONE,
      emptied,
      recalculated: worked.get(part) ?? NONE,
      answers: new Map(
        formulas.flatMap(({ part: on, sheet, row, col }) => {
          // Answers are keyed by sheet, row and column, but the result by reference within the
          // part. A formula without an answer is dropped, not given an empty one.
          const answer = on === part ? answers.get(`${sheet}:${row}:${col}`) : undefined;
          return answer === undefined ? [] : [[cellRef(row, col), answer] as const];
        }),
      ),
      spilled: spilledCells(rail, part),
      whatIf: new Map(
        [...whatIfMade(rail, part)].map(([ref, { result, table }]) => [
          ref,
          { result, f: table === null ? null : whatIfF(table) },
        ]),
      ),
      widths: widthsOn(rail, part),
      colLooks: changed(cols, part),
      shownCols: grouped?.touched ?? NONE,
      colOutline: grouped?.outline ?? NONE,
      // Both read the sheet, which one that nobody touched is spared.
      get defaultWidth() {
        // Being a getter, this asks the rail at each read, and spreading the whole object would
        // run it too.
        return rail.ask.defaultWidthOf(rail, part);
      },
      rowLooks: changed(rows, part),
      rows: rail.ask.rowsNow(rail, part),
      unlistedHidden: standsOn(rail, part, 'rows') ? unlistedChanged(rail, part) : null,
      fitted: new Map(fits),
      get merges() {
        return rail.ask.mergesNow(rail, part);
      },
      joined: areasOn(rail, part, 'merge'),
      separated: areasOn(rail, part, 'unmerge'),
      outlined: standsOn(rail, part, 'outline', 'subtotals'),
      standardHeight: standardHeight(rail.reader.styles.fonts[0]!),
      summaryBelow: totals.at(-1)?.summaryBelow ?? null,
    };
  };
}

/** The newest width for a column counts, its own or one it took, unfitted, from the column beside which it was inserted. */
function widthsOn(rail: RailState, part: string): ReadonlyMap<number, WidthEntry> {
  const widths = new Map<number, WidthEntry>();
  if (!stands(rail, 'width')) return widths;
  for (const entry of standing(rail, 'width')) {
    if (entry.part !== part) continue;
    // A copy without a width of its own takes the entry's width.
    for (const { left, right, width = entry.width } of entry.copies ?? []) {
      // Both ends are included: left 3 and right 5 fill columns 3, 4 and 5. The spread keeps the
      // entry's own col, so the map's key is what tells the column.
      for (let col = left; col <= right; col++) widths.set(col, { ...entry, width, chars: null, fit: false });
    }
    // Set after the copies, so that the entry's own column wins where a copy covers it as well.
    widths.set(entry.col, entry);
  }
  return widths;
}

/**
 * Areas come in the order of the standing entries. Joined and separated ones are listed apart and
 * not weighed against each other here.
 */
const areasOn = (rail: RailState, part: string, kind: 'merge' | 'unmerge'): readonly Area[] =>
  standing(rail, kind).flatMap(entry => (entry.part === part ? entry.areas : []));
