/** The walks of a full run, in its order, each with the key that `--only=` runs it alone by. It grows with the features. */
import type { Walk } from '../types.ts';
import { addedLive } from './added.ts';
import { addingLive } from './adding.ts';
import { arraysLive } from './arrays.ts';
import { blocksLive } from './blocks.ts';
import { booksLive } from './books.ts';
import { bundlesLive } from './bundles.ts';
import { chartingLive } from './charting.ts';
import { chartsLive } from './charts.ts';
import { checksLive } from './checks.ts';
import { choosingLive } from './choosing.ts';
import { commentsLive } from './comments.ts';
import { defaultsLive } from './defaults.ts';
import { filesLive } from './files.ts';
import { formatting } from './formatting.ts';
import { formulasLive } from './formulas.ts';
import { lambdasLive } from './lambdas.ts';
import { linesLive } from './lines.ts';
import { linksLive } from './links.ts';
import { lockingLive } from './locking.ts';
import { looksLive } from './looks.ts';
import { macrosLive } from './macros.ts';
import { moneyLive } from './money.ts';
import { newFunctionsLive } from './newfns.ts';
import { notesLive } from './notes.ts';
import { numbersLive } from './numbers.ts';
import { openingLive } from './opening.ts';
import { pagesLive } from './pages.ts';
import { paperLive } from './paper.ts';
import { pasteLive } from './paste.ts';
import { ribbonLive } from './ribbon.ts';
import { rulesLive } from './rules.ts';
import { screen } from './screen.ts';
import { sheetsLive } from './sheets.ts';
import { siteLive } from './site.ts';
import { spillsLive } from './spills.ts';
import { summaryLive } from './summary.ts';
import { tabsLive } from './tabs.ts';
import { templatesLive } from './templates.ts';
import { tidyLive } from './tidy.ts';
import { typing } from './typing.ts';
import { updatesLive } from './updates.ts';
import { viewLive } from './view.ts';

/**
 * Pairs each key with the function that runs its walk. A Map is gone through in the order its
 * entries were put in, so an entry's place here is its place in a full run, and moving a line
 * moves the walk. Keys must differ: a second entry with the same key would silently replace the
 * first one's function while keeping the first one's place. Look-ups go by the key and not by the
 * function's name, so 'newfns' finds newFunctionsLive; a key that is not listed gives undefined. A
 * new walk needs its import and an entry here, since an import alone lists nothing.
 */
export const WALKS: ReadonlyMap<string, Walk> = new Map([
  ['screen', screen],
  ['typing', typing],
  ['formatting', formatting],
  ['sheets', sheetsLive],
  ['lines', linesLive],
  ['choosing', choosingLive],
  ['formulas', formulasLive],
  ['paste', pasteLive],
  ['looks', looksLive],
  ['opening', openingLive],
  ['rules', rulesLive],
  ['charts', chartsLive],
  ['tidy', tidyLive],
  ['bundles', bundlesLive],
  ['tabs', tabsLive],
  ['view', viewLive],
  ['files', filesLive],
  ['paper', paperLive],
  ['pages', pagesLive],
  ['templates', templatesLive],
  ['defaults', defaultsLive],
  ['ribbon', ribbonLive],
  ['books', booksLive],
  ['money', moneyLive],
  ['numbers', numbersLive],
  ['checks', checksLive],
  ['links', linksLive],
  ['notes', notesLive],
  ['comments', commentsLive],
  ['adding', addingLive],
  ['charting', chartingLive],
  ['summary', summaryLive],
  ['locking', lockingLive],
  ['arrays', arraysLive],
  ['spills', spillsLive],
  ['blocks', blocksLive],
  ['lambdas', lambdasLive],
  ['macros', macrosLive],
  ['updates', updatesLive],
  ['site', siteLive],
  ['added', addedLive],
  ['newfns', newFunctionsLive],
]);
