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
import { answeringFeature } from './answering.ts';
import { barFeature } from './cells/barheight.ts';
import { cellsFeature } from './cells/cellcommands.ts';
import { chosenFeature } from './cells/chosencell.ts';
import { contextMenuFeature } from './cells/contextmenu.ts';
import { controlsFeature } from './cells/controls.ts';
import { findFeature } from './cells/find.ts';
import { linksFeature } from './cells/links.ts';
import { nameBoxFeature } from './cells/namebox.ts';
import { pointedFeature } from './cells/pointedcell.ts';
import { totalFeature } from './cells/quicktotal.ts';
import { siftsFeature } from './cells/sifts.ts';
import { ticksFeature } from './cells/ticks.ts';
import { tracesFeature } from './cells/traces.ts';
import { watchFeature } from './cells/watch.ts';
import { outdatedFeature } from './files/outdated.ts';
import { passwordsFeature } from './files/passwords.ts';
import { recordingFeature } from './files/recording.ts';
import { savingFeature } from './files/saving.ts';
import { startFeature } from './files/start.ts';
import { updatesFeature } from './files/updates.ts';
import { lookingFeature } from './looking.ts';
import { pressesFeature } from './presses.ts';
import { regionsFeature } from './regions.ts';
import { formatFeature } from './ribbon/formatbar.ts';
import { menusFeature } from './ribbon/menus.ts';
import { ribbonFeature } from './ribbon/ribbon.ts';
import { toolsFeature } from './ribbon/tools.ts';
import { outlineFeature } from './sheets/outline.ts';
import { pageMapFeature } from './sheets/pagemap.ts';
import { sheetCommandsFeature } from './sheets/sheetcommands.ts';
import { sheetsFeature } from './sheets/sheets.ts';
import { tabMenuFeature } from './sheets/tabmenu.ts';
import { tabsFeature } from './sheets/tabs.ts';
import { viewFeature } from './sheets/view.ts';
import type { Feature } from './types.ts';
import { composingFeature } from './typing/composing.ts';
import { pickFeature } from './typing/picklist.ts';
import { typedOnFeature } from './typing/typedon.ts';
import { typingFeature } from './typing/typing.ts';
import { undoFeature } from './undo.ts';
import { usualKeysFeature } from './usualkeys.ts';

export const FEATURES: readonly Feature[] = [
  ribbonFeature,
  answeringFeature,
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
  pressesFeature,
  usualKeysFeature,
  typedOnFeature,
  typingFeature,
  composingFeature,
  viewFeature,
  tabsFeature,
  tabMenuFeature,
  sheetCommandsFeature,
  contextMenuFeature,
  cellsFeature,
  pickFeature,
  siftsFeature,
  chosenFeature,
  pointedFeature,
  nameBoxFeature,
  barFeature,
  totalFeature,
  savingFeature,
  outdatedFeature,
  recordingFeature,
  undoFeature,
  findFeature,
  linksFeature,
  ticksFeature,
  controlsFeature,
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
