/**
 * The modules the page is made of, each an object of what it adds: actions, followers, answers to the grid, keys. Where
 * several follow one moment, they follow it in this order.
 */
import { aboutFeature } from '../windows/about.ts';
import { casesFeature } from '../windows/cases.ts';
import { charsFeature } from '../windows/chars.ts';
import { checksFeature } from '../windows/checks.ts';
import { detailsFeature } from '../windows/details.ts';
import { galleryFeature } from '../windows/gallery.ts';
import { linkFeature } from '../windows/links.ts';
import { lockerFeature } from '../windows/locker.ts';
import { looksFeature } from '../windows/looks.ts';
import { macrosFeature } from '../windows/macros.ts';
import { namesFeature } from '../windows/names.ts';
import { notesFeature } from '../windows/notes.ts';
import { pagesOutFeature } from '../windows/pagesout.ts';
import { paperFeature } from '../windows/paper.ts';
import { previewFeature } from '../windows/preview.ts';
import { stepperFeature } from '../windows/stepper.ts';
import { summarerFeature } from '../windows/summarer.ts';
import { thingsFeature } from '../windows/things.ts';
import { threadsFeature } from '../windows/threads.ts';
import { tidyFeature } from '../windows/tidy.ts';
import { windowsFeature } from '../windows/window.ts';
import { barFeature } from './barheight.ts';
import { cellsFeature } from './cellcommands.ts';
import { chosenFeature } from './chosencell.ts';
import { findFeature } from './find.ts';
import { formatFeature } from './formatbar.ts';
import { linesFeature } from './linesmenu.ts';
import { linksFeature } from './links.ts';
import { lookingFeature } from './looking.ts';
import { menusFeature } from './menus.ts';
import { nameBoxFeature } from './namebox.ts';
import { outlineFeature } from './outline.ts';
import { pageMapFeature } from './pagemap.ts';
import { passwordsFeature } from './passwords.ts';
import { pickFeature } from './picklist.ts';
import { totalFeature } from './quicktotal.ts';
import { recordingFeature } from './recording.ts';
import { regionsFeature } from './regions.ts';
import { ribbonFeature } from './ribbon.ts';
import { savingFeature } from './saving.ts';
import { sheetCommandsFeature } from './sheetcommands.ts';
import { sheetsFeature } from './sheets.ts';
import { siftsFeature } from './sifts.ts';
import { startFeature } from './start.ts';
import { tabMenuFeature } from './tabmenu.ts';
import { tabsFeature } from './tabs.ts';
import { ticksFeature } from './ticks.ts';
import { toolsFeature } from './tools.ts';
import { tracesFeature } from './traces.ts';
import type { Feature } from './types.ts';
import { typingFeature } from './typing.ts';
import { undoFeature } from './undo.ts';
import { updatesFeature } from './updates.ts';
import { viewFeature } from './view.ts';
import { watchFeature } from './watch.ts';

export const FEATURES: readonly Feature[] = [
  ribbonFeature,
  menusFeature,
  formatFeature,
  toolsFeature,
  windowsFeature,
  startFeature,
  galleryFeature,
  passwordsFeature,
  outlineFeature,
  pageMapFeature,
  updatesFeature,
  sheetsFeature,
  regionsFeature,
  typingFeature,
  viewFeature,
  tabsFeature,
  tabMenuFeature,
  sheetCommandsFeature,
  linesFeature,
  cellsFeature,
  pickFeature,
  siftsFeature,
  chosenFeature,
  nameBoxFeature,
  barFeature,
  totalFeature,
  savingFeature,
  recordingFeature,
  undoFeature,
  findFeature,
  linksFeature,
  ticksFeature,
  summarerFeature,
  charsFeature,
  checksFeature,
  detailsFeature,
  linkFeature,
  macrosFeature,
  namesFeature,
  notesFeature,
  threadsFeature,
  thingsFeature,
  aboutFeature,
  lockerFeature,
  looksFeature,
  stepperFeature,
  casesFeature,
  tidyFeature,
  lookingFeature,
  tracesFeature,
  watchFeature,
  paperFeature,
  previewFeature,
  pagesOutFeature,
];
