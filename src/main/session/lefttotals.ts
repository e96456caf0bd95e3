/**
 * Rows or columns dragged in between others may leave the block that a total counts. It goes on without them, as in Excel, and
 * that is said.
 */
import { parseFormula } from '../../xlsx/formula/references.ts';
import { formulaCells } from '../../xlsx/rail/cells/moved.ts';
import { keyOfWritten } from '../../xlsx/rail/identity.ts';
import { listOf, type Rail } from '../../xlsx/rail/index.ts';
import { sheetRef } from '../../xlsx/rail/words.ts';
import { common, meets } from '../../xlsx/read/areas.ts';
import type { Area, CellPlace } from '../../xlsx/read/types.ts';
import { placeRef } from '../../xlsx/read/view.ts';
import { areaOfLines, type moveIndex } from '../../xlsx/write/refshift.ts';
import { blockCells } from '../sheets/index.ts';
import { positionOf } from './addresses.ts';
import { colsWords, rowsWords } from './changewords.ts';
import { railOf } from './steps.ts';
import type { SessionState, SheetKey } from './types.ts';

type Lines = Omit<Parameters<typeof moveIndex>[1], 'insert'>;
type Total = CellPlace & { readonly sheet: SheetKey; readonly counts: Area };

const nameOf = ({ sheet, row, col }: Omit<Total, 'counts'>): string => `${sheet} ${row} ${col}`;

/** The formulas that read a block through some lines, by their cells, with what they read of these. */
function countingOf(rail: Rail, key: SheetKey, lines: Lines): ReadonlyMap<string, Total> {
  const area = areaOfLines({ ...lines, insert: true });
  const isRow = lines.axis === 'row';
  const { state } = rail;
  const blocksOf = (text: string) =>
    parseFormula(text).refs.filter(ref => (isRow ? ref.top < ref.bottom : ref.left < ref.right));
  const found = new Map<string, Total>();
  const cells = formulaCells(state, {
    says: text => text.includes(':'),
    // Most runs of one formula read their own lines alone.
    among: run => (blocksOf(run.first.text).length === 0 ? [] : run.cells),
  });
  for (const { sheet, row, col, value } of cells) {
    const counted = blocksOf(value.text).find(
      ref =>
        !ref.external && (ref.sheet === null ? sheet : keyOfWritten(state, ref.sheet.from)) === key && meets(ref, area),
    );
    const total = counted && { sheet, row, col, counts: common(counted, area) };
    if (total) found.set(nameOf(total), total);
  }
  return found;
}

/**
 * Asked before lines go to another place of their sheet; what it answers is asked once they are there, and says which totals
 * count figures of theirs no more, or null.
 */
export function totalsLeft(session: SessionState, key: SheetKey, { axis, at, count }: Lines, to: number) {
  const rail = railOf(session);
  const before = countingOf(rail, key, { axis, at, count });
  /** Where a line between the two places stands afterwards. */
  const lineNow = (line: number): number =>
    line >= at && line < at + count
      ? line + to - at
      : to > at && line >= at + count && line < to + count
        ? line - count
        : to < at && line >= to && line < at
          ? line + count
          : line;
  return (): string | null => {
    if (before.size === 0) return null;
    const now = countingOf(rail, key, { axis, at: to, count });
    const [down, on] = axis === 'row' ? [to - at, 0] : [0, to - at];
    const left = [...before.values()].flatMap(({ sheet, row, col, counts: { top, left: first, bottom, right } }) => {
      const cell =
        sheet !== key ? { row, col } : axis === 'row' ? { row: lineNow(row), col } : { row, col: lineNow(col) };
      if (now.has(nameOf({ sheet, ...cell }))) return [];
      const counted = { top: top + down, left: first + on, bottom: bottom + down, right: right + on };
      const held = [...blockCells(session.prep, positionOf(session, key), counted).values()];
      if (!held.some(({ value }) => value.kind === 'n')) return [];
      const name = session.prep.book.sheets[positionOf(session, sheet)]?.name ?? '';
      return `${sheet === key ? '' : `${sheetRef(name)}!`}${placeRef(cell)}`;
    });
    if (left.length === 0) return null;
    const lines = axis === 'row' ? rowsWords(to, count) : colsWords(to, count);
    const totals = left.length === 1 ? 'The total in' : 'The totals in';
    return `${totals} ${listOf(left.slice(0, 3), left.length)} ${left.length === 1 ? 'counts' : 'count'} ${lines} no more.`;
  };
}
