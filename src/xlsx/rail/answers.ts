/**
 * What typing, the checks and the replay ask of modules that build on them: they find it in `RailState.ask`, as they cannot
 * import these.
 */
import { withTick } from '../write/ticks.ts';
import { clearedNow, emptied } from './cells/clear.ts';
import { ruleAnswer } from './features/entryrulesasked.ts';
import { linksNow } from './features/links.ts';
import { bookLockNow, lockedCell, lockOfPart, lockStops } from './features/locks.ts';
import { namesChanged, namesNow } from './features/names.ts';
import { rulesBack } from './features/rulemoves.ts';
import { hiddenNow, siftedBlocks } from './features/siftedrows.ts';
import { headingsGiven } from './features/tableheadings.ts';
import { tablesRead } from './features/tables.ts';
import { fileTicks } from './features/ticks.ts';
import { shiftedFrame } from './framesteps.ts';
import { defaultWidthOf } from './looks/formatchecks.ts';
import { mergesNow } from './looks/joins.ts';
import { showsNeed } from './looks/looks.ts';
import { codeMadeFor, numberFormatNow } from './looks/numfmt.ts';
import { autoRows } from './looks/rowfit.ts';
import { needAt, styled } from './looks/styled.ts';
import { objectsNow } from './objects.ts';
import { whatIfMadeAt } from './recalc.ts';
import { colsNow, rowsNow } from './rowsnow.ts';
import { summaryOn } from './summarysheets.ts';
import type { FormatAttribute } from './types/entries.ts';
import type { RailState } from './types/state.ts';

export const ANSWERS = {
  styled,
  /** Whether a cell shows a format property as a value already. */
  showsFormat: (
    rail: RailState,
    part: string,
    row: number,
    col: number,
    attr: FormatAttribute,
    to: string | number | boolean,
  ) => showsNeed(rail, needAt(rail, styled(rail), part, row, col), attr, to),
  numberFormatNow,
  codeMadeFor,
  clearedNow,
  emptied,
  mergesNow,
  lockedCell,

  ruleAnswer,
  rulesBack,

  hiddenNow,
  siftedBlocks,
  rowsNow,
  autoRows,
  colsNow,
  defaultWidthOf,
  objectsNow,

  shiftedFrame,

  namesNow,
  namesChanged,
  tablesRead,
  headingsGiven,
  summaryOn,
  whatIfMadeAt,
  lockOfPart,
  lockStops,
  bookLockNow,
  linksNow,
  fileTicks,
  withTick,
};
