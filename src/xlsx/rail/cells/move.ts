/**
 * Cells cut and pasted, on their own sheet or onto another. They go with what they hold and how they look; every formula
 * that read them reads them where they went, and where they were is left empty. It is one change, with
 * an entry for every cell written and one for the block left behind.
 */
import type { Today } from '../../numbers/types.ts';
import { EVERY_CELL, offset } from '../../read/areas.ts';
import type { Area, CellPlace } from '../../read/types.ts';
import { areaRef, cellRef, cellsIn, inArea, MAX_COL, MAX_ROW, wholeKind } from '../areas.ts';
import { sheetOfCellsProblem } from '../checks.ts';
import { contentAt, needOf } from '../contents.ts';
import { blockProblem, carryBlock } from '../features/carried.ts';
import { putFollowing } from '../features/followers.ts';
import { formulaHidden, formulaHiddenAt } from '../features/locks.ts';
import { movePrinted, printedStays } from '../features/paper.ts';
import { moveRules, rulesStay } from '../features/rulemoves.ts';
import { moveSift, siftStays } from '../features/sifts.ts';
import { moveSparklines } from '../features/sparklines.ts';
import { withRowsRead } from '../frame.ts';
import { sheetInfo } from '../identity.ts';
import { cellKey, placeKey } from '../kinds.ts';
import { putJoins } from '../looks/joins.ts';
import { PLAIN } from '../looks/looks.ts';
import { lineNow } from '../looks/sizes.ts';
import { spillCut, spilledWithin } from '../spilledwith.ts';
import { nextId, put, refused, standingIn } from '../state.ts';
import type { CellValue, EntryValue, Refusal, SheetKey, StyleNeed } from '../types/entries.ts';
import type { RailState } from '../types/state.ts';
import { counted, sheetRef } from '../words.ts';
import { besideCells, joinedWithin } from './beside.ts';
import { CellChecks } from './cellchecks.ts';
import { allOrNothing, type LedMade, ledEntry, Members, saysNothing } from './led.ts';
import { type CellMove, type Rewrites, rewritesFor } from './moved.ts';
import { joinsProblem, MAX_PASTE_CELLS } from './paste.ts';
import { linesOver, linesTaken, type WholeLines } from './wholelines.ts';

type MoveOptions = {
  readonly today?: Today | null;
  /** The block stands for whole rows or columns, as far as either sheet uses them. */
  readonly lines?: WholeLines | null;
  /** It lands in empty cells that it is joined with next. */
  readonly joins?: true;
  /** Whole lines land in new ones between others. */
  readonly between?: true | undefined;
};

/** A formula that follows the cells it reads says what it said: neither a lock nor a rule of its cell is asked. */
const FOLLOWING = { rules: false, lockedCell: false } as const;

/** Joined cells go as a whole, and land on no others. */
const TOGETHER = { merged: false } as const;

const BLANK: CellValue = { kind: 'blank', v: null };

export const move = (rail: RailState, sheet: SheetKey, src: Area, top: number, left: number, options?: MoveOptions) =>
  moveAcross(rail, sheet, src, sheet, top, left, options);

const moveAcross = (
  rail: RailState,
  source: SheetKey,
  src: Area,
  target: SheetKey,
  top: number,
  left: number,
  options: MoveOptions = {},
): LedMade | Refusal =>
  withRowsRead(rail, [source, target], () => moveCells(rail, source, src, target, top, left, options));

function moveCells(
  rail: RailState,
  source: SheetKey,
  from: Area,
  target: SheetKey,
  top: number,
  left: number,
  { today = null, lines: given = null, joins, between }: MoveOptions,
): LedMade | Refusal {
  const across = source !== target;
  const cannot = 'nothing on it can be moved';
  const early =
    sheetOfCellsProblem(rail, source, cannot) ?? (across ? sheetOfCellsProblem(rail, target, cannot) : null);
  if (early) return refused(early);
  const [dr, dc] = [top - from.top, left - from.left];
  if (!across && dr === 0 && dc === 0) return refused('Those cells are there already.');
  const moved = (area: Area): Area => offset(area, dr, dc);
  const landed = moved(from);
  if (top < 1 || left < 1 || landed.bottom > MAX_ROW || landed.right > MAX_COL) {
    return refused('That would go past the edge of the sheet.');
  }
  if (cellsIn(from) > MAX_PASTE_CELLS) {
    const [cells, most] = [cellsIn(from), MAX_PASTE_CELLS].map(counted);
    return refused(`That is ${cells} cells. This app moves up to ${most} at a time.`);
  }
  // Whole columns have more cells than that.
  const lines = given ?? (wholeKind(from) === 'rows' ? 'rows' : null);
  const part = sheetInfo(rail, target)?.part as string;
  const sourcePart = sheetInfo(rail, source)?.part as string;
  const [leaves, takes] = lines === null ? [from, landed] : [linesOver(from, lines), linesOver(landed, lines)];
  const beside = across
    ? (besideCells(rail, source, [leaves], leaves) ?? besideCells(rail, target, [takes], null))
    : besideCells(rail, target, [leaves, takes], leaves);
  const joined = joinedWithin(rail, sourcePart, leaves);
  const block = { from: leaves, landed: takes, dr, dc, source, target, joins, between };
  const problem =
    beside ??
    blockProblem(rail, block) ??
    rulesStay(rail, block) ??
    printedStays(rail, block) ??
    siftStays(rail, block) ??
    (joined.length > 0 ? rail.ask.lockStops(rail, source, 'join', null) : null) ??
    joinsProblem(rail, target, joined.map(moved));
  if (problem) return refused(problem);

  const cells: CellMove = { from, dr, dc, source, target, landed, joins };
  const taken = linesTaken(rail, lines === null ? [] : linesMoved(rail, cells, lines));
  if (!taken.ok) return taken;
  const group = nextId(rail);
  const members = new Members(rail, group, { everyLook: taken.looks });
  const rewrites = rewritesFor(rail, block);
  if (!rewrites.ok) return rewrites;
  const ungathered = gather(rail, members, cells, rewrites, today);
  if (ungathered !== null) return refused(ungathered);
  const leader = {
    ...ledEntry(rail, group, target, landed, 'move'),
    from,
    ...(across ? { fromSheet: source } : {}),
  };
  return allOrNothing(
    rail,
    leader,
    () => {
      // The block left behind is emptied as Delete empties one; cells that landed in it lie over that.
      const emptied = {
        kind: 'clear',
        sheet: source,
        part: sourcePart,
        area: from,
        ref: areaRef(from),
        group,
      } as const;
      put(rail, { ...emptied, id: nextId(rail) });
      if (joined.length > 0) {
        const { kind: _, ...left } = emptied;
        put(rail, { ...left, id: nextId(rail), kind: 'unmerge', areas: joined });
      }
      taken.put(group);
      members.put();
      putJoins(rail, { sheet: target, part, group }, joined.map(moved));
      putFollowing(rail, rewrites.following, group, source);
      if (!across) moveSparklines(rail, block, group);
      carryBlock(rail, block, group);
      movePrinted(rail, block, group);
      if (!across) moveSift(rail, block, group);
      moveRules(rail, block, { ...rewrites, ...rewrites.following }, group);
    },
    'So the cells are left where they are.',
  );
}

/** The lines that moving ones go over, and those left behind, which keep their size and nothing else. */
function linesMoved(
  rail: RailState,
  { from, dr, dc, source, target }: CellMove,
  lines: WholeLines,
): Parameters<typeof linesTaken>[1] {
  const axis = lines === 'rows' ? 'row' : 'col';
  const [first, last, by] = lines === 'rows' ? [from.top, from.bottom, dr] : [from.left, from.right, dc];
  const moving = Array.from({ length: last - first + 1 }, (_, i) => first + i);
  const isTaken = (at: number): boolean => source === target && at >= first + by && at <= last + by;
  return moving.flatMap(from => {
    const like = lineNow(rail, source, axis, from);
    const left = isTaken(from) ? [] : [{ sheet: source, axis, at: from, like: { ...like, need: null } } as const];
    return [{ sheet: target, axis, at: from + by, like }, ...left];
  });
}

type ReadCell = CellPlace & {
  readonly value: EntryValue;
  /** Null leaves the cell's own. */
  readonly need: StyleNeed | null;
};

/** What the move writes, in its order: the cells left behind, the cells where they went, the formulas that read them. */
function gather(
  rail: RailState,
  members: Members,
  move: CellMove,
  rewrites: Extract<Rewrites, { readonly ok: true }>,
  today: Today | null,
): string | null {
  const { source, target, from, landed, dr, dc } = move;
  // Everything is read before any place is asked: the two blocks may overlap.
  const cells = cellsMoving(rail, move, rewrites);
  if (typeof cells === 'string') return cells;
  const left = cells.filter(cell => source !== target || !inArea(cell, landed));
  const refused = leave(rail, members, source, from, left, today);
  if (refused !== null) return refused;

  const staying = [...rewrites.staying.values()].filter(
    cell => !(cell.sheet === target && inArea(cell, landed)) && !(cell.sheet === source && inArea(cell, from)),
  );
  const steps = [
    { sheet: target, area: landed, by: [dr, dc] as const, written: cells },
    ...Array.from(
      Map.groupBy(staying, cell => cell.sheet),
      ([sheet, readers]) => ({
        sheet,
        area: EVERY_CELL,
        by: [0, 0] as const,
        written: readers.map(({ row, col, value }) => ({ row, col, value, need: null })),
      }),
    ),
  ];
  for (const { sheet, area, by, written } of steps) {
    const follows = written !== cells;
    const checks = new CellChecks(rail, sheet, area, follows ? FOLLOWING : TOGETHER);
    for (const { row, col, value, need } of written) {
      const made = checks.entry(row + by[0], col + by[1], { copied: value, today });
      if (!made.ok) {
        const at = `${sheetRef(sheetInfo(rail, sheet)?.name ?? '')}!${cellRef(row, col)}`;
        return follows
          ? `The formula in ${at} reads these cells, and would have to follow them. ${made.why}`
          : made.why;
      }
      members.value(made, need);
    }
    const reached = checks.reached();
    if (reached !== null) return reached;
  }
  return null;
}

const THIS_ROW = /\[#this row\]/i;

/** The cells as they go in where they land, or why one cannot go. */
function cellsMoving(
  rail: RailState,
  { source, target, from, dr }: CellMove,
  { moving }: Extract<Rewrites, { readonly ok: true }>,
): readonly ReadCell[] | string {
  const cells: ReadCell[] = [];
  const cut = spillCut(rail, source, from);
  if (cut) {
    const by = cellRef(cut.row, cut.col);
    return `${by} fills some of these cells. Move ${by}, and what it fills goes along.`;
  }
  const goesAlong = spilledWithin(rail, source, from);
  for (let row = from.top; row <= from.bottom; row++) {
    for (let col = from.left; col <= from.right; col++) {
      const held = contentAt(rail, source, row, col);
      if (held.why !== undefined) return held.why;
      if (held.value.kind === 'f' && formulaHiddenAt(rail, source, row, col)) return formulaHidden(cellRef(row, col));
      if (held.value.kind === 'f' && (dr !== 0 || source !== target) && THIS_ROW.test(held.value.text)) {
        return `${cellRef(row, col)} holds a formula that reads its own row of a table. Moving it to another row is not built yet.`;
      }
      const text = held.value.kind === 'f' ? moving.get(cellKey(source, row, col)) : undefined;
      const moved = held.value.kind === 'f' && text !== undefined ? { ...held.value, text } : held.value;
      const value = goesAlong({ row, col }) ? BLANK : moved;
      cells.push({ row, col, value, need: needOf(rail, source, row, col) });
    }
  }
  return cells;
}

/** Asks the cells left behind. Their block is emptied as a whole, but for where something was typed: that lies over it. */
function leave(
  rail: RailState,
  members: Members,
  source: SheetKey,
  from: Area,
  cells: readonly ReadCell[],
  today: Today | null,
): string | null {
  const part = sheetInfo(rail, source)?.part as string;
  const checks = new CellChecks(rail, source, from, TOGETHER);
  for (const { row, col, need } of cells) {
    if (standingIn(rail, placeKey(part, row, col))) {
      const made = checks.entry(row, col, { copied: BLANK, today });
      if (!made.ok) return made.why;
      members.value(made, PLAIN);
      continue;
    }
    const refused = checks.emptied(row, col);
    if (refused) return refused.why;
    if (need && (need.base !== PLAIN.base || !saysNothing(need))) members.need(source, part, row, col, PLAIN);
  }
  return checks.reached();
}

export const moveMembers = { move, moveAcross };
