/**
 * Who answers each question of the rail. What a feature can change is answered by its module, from the entries and the
 * file; what no feature changes yet is answered from the file alone, until one answers in its place
 * (`RailFeature.answers`).
 */
import { BookMoves } from '../write/linemoves.ts';
import { withTick } from '../write/ticks.ts';
import { clearedNow, emptied } from './cells/clear.ts';
import { ruleAnswer } from './features/entryrulesasked.ts';
import { linksNow } from './features/links.ts';
import { bookLockNow, lockedCell, lockOfPart, lockStops } from './features/locks.ts';
import { namesChanged, namesNow } from './features/names.ts';
import { rulesBack } from './features/rulemoves.ts';
import { hiddenNow, siftedBlocks } from './features/siftedrows.ts';
import { fileTicks } from './features/ticks.ts';
import { defaultWidthOf } from './looks/formatchecks.ts';
import { mergesNow } from './looks/joins.ts';
import { showsNeed } from './looks/looks.ts';
import { codeMadeFor, numberFormatNow } from './looks/numfmt.ts';
import { autoRows, heightUnknown } from './looks/rowfit.ts';
import { needAt, styled } from './looks/styled.ts';
import { objectsNow } from './objects.ts';
import { whatIfMadeAt } from './recalc.ts';
import { colsNow, rowsNow } from './rowsnow.ts';
import { summaryOn } from './summarysheets.ts';
import type { Questions } from './types/questions.ts';

const NOTHING = new Map<never, never>();

export const ANSWERS: Questions = {
  styled,
  showsFormat: (rail, part, row, col, attr, to) =>
    showsNeed(rail, needAt(rail, styled(rail), part, row, col), attr, to),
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
  heightUnknown,
  colsNow,
  defaultWidthOf,
  objectsNow,

  shiftedFrame: () => ({ texts: NOTHING, sheets: new Map(), steps: [], moves: new BookMoves([]), found: [] }),

  namesNow,
  namesChanged,
  tablesRead: () => ({ texts: NOTHING, readers: [] }),
  headingsGiven: (_rail, _sheet, _corner, cells) => ({ ok: true, cells, put: () => {} }),
  summaryOn,
  whatIfMadeAt,
  lockOfPart,
  lockStops,
  bookLockNow,
  linksNow,
  fileTicks,
  withTick,
};
