/** What new notes and comments ask of the computer: who signs them, and where their boxes go on this screen. */
import { areaAt } from '../../xlsx/formula/areaindex.ts';
import type { Rail } from '../../xlsx/rail/index.ts';
import { lineStarts } from '../../xlsx/read/starts.ts';
import type { Area, CellPlace, LayoutFacts } from '../../xlsx/read/types.ts';
import { boxOf, type Edges } from '../../xlsx/tools/noteboxes.ts';
import type { NoteBox } from '../../xlsx/tools/types.ts';
import { linesOn } from '../sheets/index.ts';
import { positionOf } from './addresses.ts';
import { BOX_SCALE, railOf } from './steps.ts';
import type { SessionState, SheetKey } from './types.ts';

/** As Excel signs what nobody signed. */
const SOMEBODY = 'Author';

/** Who signs what is written here. A computer that does not say keeps nobody from writing. */
export function authorOf({ options: { userName } }: SessionState): string {
  return (typeof userName === 'function' ? userName() : userName) || SOMEBODY;
}

const POINTS = 0.75;

/** Where lines begin, in points. */
export function edgesOf(layout: LayoutFacts): Edges {
  const { col, row } = lineStarts(layout);
  return { colLeft: at => col(at) * POINTS, rowTop: at => row(at) * POINTS };
}

/** The joined cells that a cell is one of. */
export function joinedAt(rail: Rail, key: SheetKey, cell: CellPlace): Area | null {
  const part = rail.sheetInfo(key)?.part ?? null;
  return part === null ? null : (areaAt(rail.mergesOf(part), cell.row, cell.col) ?? null);
}

/** Places the boxes of new notes on a sheet, beside all of joined cells; each is null where it could not be worked out. */
export function boxesOn(session: SessionState, key: SheetKey): (row: number, col: number) => NoteBox | null {
  const { prep, options } = session;
  const layout = linesOn(prep, positionOf(session, key), options.dpr ?? 1);
  const lines = layout && edgesOf(layout);
  const rail = railOf(session);
  return (row, col) => lines && boxOf(lines, row, joinedAt(rail, key, { row, col })?.right ?? col, BOX_SCALE);
}
