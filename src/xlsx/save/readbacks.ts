/** Everything that reads a change back from the file to be saved. A kind of entry that none of them names is refused. */
import { calcModeReadBack, chainReadBack, detailsReadBack } from './bookparts.ts';
import { sheetsReadBack } from './booksheets.ts';
import { copiesReadBack } from './copies.ts';
import { codeReadBack } from './features/code.ts';
import { controlsReadBack } from './features/controls.ts';
import { drawnReadBack } from './features/drawn.ts';
import { entryRulesReadBack } from './features/entryrules.ts';
import { firstStylesReadBack } from './features/firststyles.ts';
import { linksReadBack } from './features/links.ts';
import { bookLockReadBack, sheetLockReadBack } from './features/locks.ts';
import { namesListedReadBack, namesReadBack } from './features/names.ts';
import { notesReadBack } from './features/notes.ts';
import { paperReadBack } from './features/paper.ts';
import { scenariosReadBack } from './features/scenarios.ts';
import { siftedTablesReadBack, siftNamesReadBack, siftsReadBack } from './features/sifts.ts';
import { refreshedReadBack, summariesReadBack } from './features/summaries.ts';
import { tablesReadBack } from './features/tables.ts';
import { thingsReadBack } from './features/things.ts';
import { threadsReadBack } from './features/threads.ts';
import { ticksReadBack } from './features/ticks.ts';
import { viewReadBack } from './features/view.ts';
import { arraysReadBack, richReadBack } from './rich.ts';
import { linesReadBack } from './shiftcheck.ts';
import type { ReadBack } from './types.ts';

/**
 * Cells, whole rows and columns, and joined areas: read back on every sheet, whatever else changed there. Where the file's
 * own shows again, nothing may have changed.
 */
const cellsReadBack: ReadBack = {
  kinds: [
    'value',
    'back',
    'format',
    'width',
    'clear',
    'led',
    'merge',
    'unmerge',
    'rows',
    'cols',
    'outline',
    'subtotals',
    'together',
    'whatif',
    'day',
  ],
};

export const READ_BACKS: readonly ReadBack[] = [
  linesReadBack,
  sheetsReadBack,
  copiesReadBack,
  cellsReadBack,
  ticksReadBack,
  summariesReadBack,
  tablesReadBack,
  refreshedReadBack,
  controlsReadBack,
  arraysReadBack,
  richReadBack,
  chainReadBack,
  detailsReadBack,
  firstStylesReadBack,
  codeReadBack,
  calcModeReadBack,
  namesReadBack,
  paperReadBack,
  namesListedReadBack,
  linksReadBack,
  viewReadBack,
  notesReadBack,
  threadsReadBack,
  thingsReadBack,
  drawnReadBack,
  scenariosReadBack,
  sheetLockReadBack,
  bookLockReadBack,
  entryRulesReadBack,
  siftsReadBack,
  siftedTablesReadBack,
  siftNamesReadBack,
];
