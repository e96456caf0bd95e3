/** What changes of looks, sizes, joined cells, contents emptied and the view add to the rail. */

import type { SheetCell } from '../calc/types.ts';
import type { WindowPlace } from '../read/panes.ts';
import type { Area, CellPlace, Person } from '../read/types.ts';
import type { FileThingChange, SummaryRequest, ThingSpec } from '../things/types.ts';
import { besideCells } from './cells/beside.ts';
import { clear, clearedCells } from './cells/clear.ts';
import { type MoveOptions, move, moveAcross } from './cells/move.ts';
import { type PasteItem, type PasteOptions, paste, pasteProblem } from './cells/paste.ts';
import { withRuns } from './cells/runswhole.ts';
import { clearPieces, formatPieces } from './cells/shownpieces.ts';
import { copiedAt, lookOf, type SharedFormulas, sharedFormulas } from './contents.ts';
import { calcModeChanged, calcModeFeature, calcModeNow, setCalcMode } from './features/calcmode.ts';
import { codeFeature, codeMembers } from './features/code.ts';
import { detailsFeature, setDetail } from './features/details.ts';
import { rulesNow } from './features/entryrules.ts';
import { linksFeature, linksMembers } from './features/links.ts';
import {
  bookLockNow,
  bookLockProblem,
  lockBook,
  lockNow,
  lockProblem,
  lockSheet,
  lockStops,
  locksFeature,
  type SheetLockChange,
  unlockBook,
  unlockSheet,
} from './features/locks.ts';
import { namesFeature, namesMembers } from './features/names.ts';
import { fileNotes, noteNow, notesFeature, notesNow, notesProblem, setNote } from './features/notes.ts';
import { type OutlineAsked, outlineChange, outlineFeature, summariesOf } from './features/outline.ts';
import { paperFeature, paperMembers } from './features/paper.ts';
import { type RuleWanted, setRules } from './features/rules.ts';
import { scenariosFeature, scenariosMembers } from './features/scenarios.ts';
import { type SiftWanted, sift } from './features/sifting.ts';
import { shownPieces, siftNow, tablesOn } from './features/sifts.ts';
import { type SortWanted, sort } from './features/sort.ts';
import { removeSubtotals, type SubtotalsAsked, subtotals } from './features/subtotals.ts';
import { putSummary, type SummaryAsked, type SummaryMaking, summariesFeature } from './features/summaries.ts';
import {
  fileChartOf,
  fileThingNow,
  imageOf,
  mayLieAcross,
  type NewThing,
  putThing,
  setThing,
  type ThingNow,
  thingNow,
  thingsNow,
  thingsOfFile,
  thingsProblem,
  thingsSet,
  titledCharts,
} from './features/things.ts';
import { fileThreads, personsNow, setThread, threadsFeature, threadsNow, threadsProblem } from './features/threads.ts';
import { ticks, ticksFeature } from './features/ticks.ts';
import { tidyFeature } from './features/tidy.ts';
import { subtotalsHere, totalRows, totalsProblem } from './features/totalled.ts';
import { viewChange, viewed, viewFeature, viewNow, viewPlaced } from './features/view.ts';
import { figureFor, makeWhatIf, type WhatIfInputs } from './features/whatif.ts';
import { partOfSheet } from './identity.ts';
import { decimals } from './looks/decimals.ts';
import { type FormatValue, format, formatMany } from './looks/format.ts';
import { type JoinOptions, join, joinedAreas, joinLoses, separate, separatedAreas } from './looks/joins.ts';
import { codeMadeFor, numberFormatNow, spelledCode } from './looks/numfmt.ts';
import { autoRows, fittedRows } from './looks/rowfit.ts';
import { colsChange, colsFit, type LineAxis, lineNow, type RowsChange, rowsChange } from './looks/sizes.ts';
import { styledCells, styledLines } from './looks/styled.ts';
import { checkWidth, type WidthHow, width } from './looks/widths.ts';
import { thingsFeature } from './replay/thingparts.ts';
import { colsNow, rowNow, rowsNow } from './rowsnow.ts';
import { moveProblem, removeProblem, retitleProblem } from './thingchecks.ts';
import type { LockedAct, NoteEntry, RailFeature, RailState, SheetKey, ThreadEntry } from './types.ts';

export const formattingFeatures: readonly RailFeature[] = [
  calcModeFeature,
  viewFeature,
  paperFeature,
  locksFeature,
  tidyFeature,
  outlineFeature,
  namesFeature,
  detailsFeature,
  codeFeature,
  linksFeature,
  notesFeature,
  threadsFeature,
  thingsFeature,
  ticksFeature,
  scenariosFeature,
  summariesFeature,
];

export const formattingMembers = (rail: RailState) => ({
  format: (sheet: SheetKey, block: Area, attribute: string, to: FormatValue) =>
    format(rail, sheet, block, attribute, to),
  formatMany: (sheet: SheetKey, block: Area, changes: Parameters<typeof formatMany>[3]) =>
    formatMany(rail, sheet, block, changes),
  decimals: (sheet: SheetKey, block: Area, active: CellPlace, way: 1 | -1) => decimals(rail, sheet, block, active, way),
  numberFormatAt: (sheet: SheetKey, row: number, col: number) => numberFormatNow(rail, sheet, row, col),
  codeMadeFor: (id: number) => codeMadeFor(rail, id),
  styledCells: () => styledCells(rail),
  styledLines: () => styledLines(rail),

  /** The same for what a filter leaves in sight of a block, in very many pieces. */
  formatPieces: (
    sheet: SheetKey,
    area: Area,
    pieces: readonly Area[],
    changes: readonly (readonly [string, FormatValue])[],
    words: string,
  ) => formatPieces(rail, sheet, area, pieces, changes, words),
  clearPieces: (sheet: SheetKey, area: Area, pieces: readonly Area[], words: string) =>
    clearPieces(rail, sheet, area, pieces, words),
  clear: (sheet: SheetKey, block: Area) => clear(rail, sheet, block),
  clearedCells: () => clearedCells(rail),
  contentAt: (sheet: SheetKey, row: number, col: number, shared?: SharedFormulas) =>
    copiedAt(rail, sheet, row, col, shared),
  lookOf: (sheet: SheetKey, row: number, col: number) => lookOf(rail, sheet, row, col),
  sharedFormulas: (part: string) => sharedFormulas(rail, part),

  paste: (
    sheet: SheetKey,
    top: number,
    left: number,
    cells: readonly (readonly (PasteItem | null)[])[],
    options?: PasteOptions,
  ) => paste(rail, sheet, top, left, cells, options),
  withRuns: (sheet: SheetKey, area: Area, items: (PasteItem | null)[][]) => withRuns(rail, sheet, area, items),
  pasteProblem: (sheet: SheetKey, top: number, left: number, height: number, width: number) =>
    pasteProblem(rail, sheet, top, left, height, width),
  move: (sheet: SheetKey, src: Area, top: number, left: number, options?: MoveOptions) =>
    move(rail, sheet, src, top, left, options),
  moveAcross: (from: SheetKey, src: Area, to: SheetKey, top: number, left: number, options?: MoveOptions) =>
    moveAcross(rail, from, src, to, top, left, options),
  besideCells: (sheet: SheetKey, areas: readonly Area[]) => {
    const part = partOfSheet(rail, sheet);
    return part === null ? null : besideCells(rail, sheet, part, areas);
  },

  width: (sheet: SheetKey, col: number, chars: number, how?: WidthHow) => width(rail, sheet, col, chars, how),
  checkWidth: (sheet: SheetKey, col: number, chars: number) => checkWidth(rail, sheet, col, chars),
  join: (sheet: SheetKey, block: Area, options?: JoinOptions) => join(rail, sheet, block, options),
  joinLoses: (sheet: SheetKey, block: Area, options?: JoinOptions) => joinLoses(rail, sheet, block, options),
  separate: (sheet: SheetKey, block: Area) => separate(rail, sheet, block),
  mergesOf: (part: string) => rail.ask.mergesNow(rail, part),
  joinedAreas: (part: string) => joinedAreas(rail, part),
  separatedAreas: (part: string) => separatedAreas(rail, part),

  rowsChange: (sheet: SheetKey, top: number, bottom: number, change: RowsChange) =>
    rowsChange(rail, sheet, top, bottom, change),
  colsChange: (sheet: SheetKey, left: number, right: number, change: { readonly hidden: boolean }) =>
    colsChange(rail, sheet, left, right, change),
  colsFit: (sheet: SheetKey, left: number, right: number) => colsFit(rail, sheet, left, right),
  lineNow: (sheet: SheetKey, axis: LineAxis, line: number) => lineNow(rail, sheet, axis, line),
  rowsOf: (part: string) => rowsNow(rail, part),
  shownPieces: (sheet: SheetKey, area: Area) => shownPieces(rail, sheet, area),
  fittedRows: (part: string) => fittedRows(rail, part),
  /** Whether the standing changes make the row another height, or leave its height to Excel. */
  isFitted: (part: string, row: number) => autoRows(rail, part).has(row),
  colsOf: (part: string) => colsNow(rail, part).touched,
  rowHiddenNow: (part: string, row: number) => rowNow(rail, part, row).hidden,
  tablesOn: (part: string) => tablesOn(rail, part),
  siftNow: (part: string, target: string | null) => siftNow(rail, part, target),
  sort: (sheet: SheetKey, block: Area, wanted: SortWanted) => sort(rail, sheet, block, wanted),
  sift: (sheet: SheetKey, wanted: SiftWanted) => sift(rail, sheet, wanted),
  setRules: (sheet: SheetKey, block: Area, rule: RuleWanted | null) => setRules(rail, sheet, block, rule),
  rulesNow: (part: string) => rulesNow(rail, part),
  outlineChange: (sheet: SheetKey, asked: OutlineAsked) => outlineChange(rail, sheet, asked),
  summariesOf: (part: string) => summariesOf(rail, part),
  subtotals: (sheet: SheetKey, list: Area, wanted: SubtotalsAsked) => subtotals(rail, sheet, list, wanted),
  removeSubtotals: (sheet: SheetKey, list: Area) => removeSubtotals(rail, sheet, list),
  subtotalsHere: (sheet: SheetKey, list: Area) => subtotalsHere(rail, sheet, list),
  totalRows: (sheet: SheetKey, list: Area) => totalRows(rail, sheet, list),
  totalsProblem: (sheet: SheetKey, list: Area) => totalsProblem(rail, sheet, list),

  lockNow: (sheet: SheetKey) => lockNow(rail, sheet),
  bookLockNow: () => bookLockNow(rail),
  lockStops: (sheet: SheetKey, what: LockedAct, area: Area | null) => lockStops(rail, sheet, what, area),
  lockProblem: (sheet: SheetKey) => lockProblem(rail, sheet),
  bookLockProblem: () => bookLockProblem(rail),
  lockSheet: (sheet: SheetKey, change: SheetLockChange) => lockSheet(rail, sheet, change),
  unlockSheet: (sheet: SheetKey) => unlockSheet(rail, sheet),
  lockBook: (change: Parameters<typeof lockBook>[1]) => lockBook(rail, change),
  unlockBook: () => unlockBook(rail),

  ...namesMembers(rail),
  ...linksMembers(rail),
  ...scenariosMembers(rail),
  ...codeMembers(rail),
  makeWhatIf: (sheet: SheetKey, block: Area, inputs: WhatIfInputs) => makeWhatIf(rail, sheet, block, inputs),
  figureFor: (cell: SheetCell, at: SheetCell, search: Parameters<typeof figureFor>[3]) =>
    figureFor(rail, cell, at, search),
  setDetail: (field: string, value: unknown) => setDetail(rail, field, value),

  calcModeNow: () => calcModeNow(rail),
  setCalcMode: (manual: boolean) => setCalcMode(rail, manual),
  calcModeChanged: () => calcModeChanged(rail),

  viewNow: (part: string) => viewNow(rail, part),
  viewChange: (sheet: SheetKey, aspect: string, value: unknown) => viewChange(rail, sheet, aspect, value),
  viewPlaced: (sheet: SheetKey, place: WindowPlace) => viewPlaced(rail, sheet, place),
  viewed: (part: string) => viewed(rail, part),
  ...paperMembers(rail),

  notesNow: (sheet: SheetKey) => notesNow(rail, sheet),
  noteNow: (sheet: SheetKey, ref: string) => noteNow(rail, sheet, ref),
  fileNotes: (part: string) => fileNotes(rail, part),
  notesProblem: (sheet: SheetKey) => notesProblem(rail, sheet),
  setNote: (sheet: SheetKey, row: number, col: number, now: NoteEntry['now'], group?: number) =>
    setNote(rail, sheet, row, col, now, group),

  threadsNow: (sheet: SheetKey) => threadsNow(rail, sheet),
  fileThreads: (part: string) => fileThreads(rail, part),
  threadsProblem: (sheet: SheetKey) => threadsProblem(rail, sheet),
  setThread: (sheet: SheetKey, row: number, col: number, now: ThreadEntry['now'], person: Person | null) =>
    setThread(rail, sheet, row, col, now, person),
  personsNow: () => personsNow(rail),

  thingsNow: (sheet: SheetKey) => thingsNow(rail, sheet),
  mayLieAcross: (sheet: SheetKey, axis: 'row' | 'col', line: number) => mayLieAcross(rail, sheet, axis, line),
  thingsProblem: (sheet: SheetKey) => thingsProblem(rail, sheet),
  putThing: (sheet: SheetKey, thing: NewThing) => putThing(rail, sheet, thing),
  setThing: (sheet: SheetKey, oid: number, now: ThingSpec | FileThingChange | null, group?: number) =>
    setThing(rail, sheet, oid, now, group),
  moveProblem: (thing: ThingNow) => moveProblem(thing),
  removeProblem: (sheet: SheetKey, thing: ThingNow) => removeProblem(rail, sheet, thing),
  retitleProblem: (sheet: SheetKey, thing: ThingNow) => retitleProblem(rail, sheet, thing),
  thingNow: (sheet: SheetKey, oid: number) => thingNow(rail, sheet, oid),
  fileThingNow: (sheet: SheetKey, oid: number) => fileThingNow(rail, sheet, oid),
  thingsSet: (part?: string) => thingsSet(rail, part),
  thingsOfFile: (part: string) => thingsOfFile(rail, part),
  imageOf: (hash: string) => imageOf(rail, hash),
  titledCharts: () => titledCharts(rail),
  fileChartOf: (sheet: SheetKey, oid: number) => fileChartOf(rail, sheet, oid),
  spellsFormat: (id: number) => spelledCode(rail, id) !== null,

  putSummary: (list: SummaryAsked, layout: SummaryRequest, made: SummaryMaking) => putSummary(rail, list, layout, made),
  ticks: (sheet: SheetKey, block: Area, shown?: readonly Area[]) => ticks(rail, sheet, block, shown),
});
