/** The walks of a full run, in its order, each with the key that `--only=` runs it alone by. It grows with the features. */
import type { Walk } from '../types.ts';
import { addingLive } from './adding.ts';
import { booksLive } from './books.ts';
import { bundlesLive } from './bundles.ts';
import { chartingLive } from './charting.ts';
import { chartsLive } from './charts.ts';
import { checksLive } from './checks.ts';
import { choosingLive } from './choosing.ts';
import { commentsLive } from './comments.ts';
import { defaultsLive } from './defaults.ts';
import { formatting } from './formatting.ts';
import { formulasLive } from './formulas.ts';
import { linesLive } from './lines.ts';
import { linksLive } from './links.ts';
import { lockingLive } from './locking.ts';
import { looksLive } from './looks.ts';
import { macrosLive } from './macros.ts';
import { moneyLive } from './money.ts';
import { notesLive } from './notes.ts';
import { numbersLive } from './numbers.ts';
import { pagesLive } from './pages.ts';
import { paperLive } from './paper.ts';
import { pasteLive } from './paste.ts';
import { ribbonLive } from './ribbon.ts';
import { rulesLive } from './rules.ts';
import { screen } from './screen.ts';
import { sheetsLive } from './sheets.ts';
import { summaryLive } from './summary.ts';
import { tabsLive } from './tabs.ts';
import { templatesLive } from './templates.ts';
import { tidyLive } from './tidy.ts';
import { typing } from './typing.ts';
import { updatesLive } from './updates.ts';
import { viewLive } from './view.ts';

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
  ['rules', rulesLive],
  ['view', viewLive],
  ['tabs', tabsLive],
  ['ribbon', ribbonLive],
  ['checks', checksLive],
  ['locking', lockingLive],
  ['tidy', tidyLive],
  ['bundles', bundlesLive],
  ['links', linksLive],
  ['notes', notesLive],
  ['comments', commentsLive],
  ['macros', macrosLive],
  ['charts', chartsLive],
  ['adding', addingLive],
  ['charting', chartingLive],
  ['summary', summaryLive],
  ['pages', pagesLive],
  ['paper', paperLive],
  ['books', booksLive],
  ['numbers', numbersLive],
  ['money', moneyLive],
  ['templates', templatesLive],
  ['defaults', defaultsLive],
  ['updates', updatesLive],
]);
