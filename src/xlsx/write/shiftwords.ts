/**
 * What refuses rows and columns, in words: the same whether the file has it or it was made here. `S` is the sheet's
 * present name in quotation marks.
 */
import { areaText } from '../read/areas.ts';
import { colName } from '../read/sheet.ts';
import type { Area } from '../read/types.ts';
import { lastLine } from './refshift.ts';
import type { LineChange } from './types.ts';

export const startUpper = (words: string): string => words.charAt(0).toUpperCase() + words.slice(1);

/** "row 5", "rows 5 to 6", "column C", "columns C to D". */
export function changeWords(change: LineChange): string {
  const line = (n: number): string => (change.axis === 'row' ? String(n) : colName(n));
  const noun = change.axis === 'row' ? 'row' : 'column';
  return change.count === 1 ? `${noun} ${line(change.at)}` : `${noun}s ${line(change.at)} to ${line(lastLine(change))}`;
}

// ---- What does not move ----

export const summaryLosesList = (S: string): string =>
  `The PivotTable on ${S} is made of these cells. Take the table back first.`;

export const thingsStay = (S: string): string =>
  `${S} has a chart, picture or shape whose place this app cannot read. Insert or delete rows and columns on it in Excel.`;

export const columnsUnread = (S: string): string =>
  `The columns of ${S} are listed in a way this app does not move. Insert or delete columns on it in Excel.`;

/** Where a change would make of a thing what only Excel knows. */
export const thingInWay = (S: string, name: string, change: LineChange): string =>
  `${startUpper(changeWords(change))} cannot be ${change.insert ? 'inserted' : 'deleted'} on ${S}: ${name || 'a picture or shape'} is in the way. Move it or take it away first.`;

export const newerChartStays = (S: string): string =>
  `A chart of a newer kind (a waterfall, a treemap or the like) draws cells of ${S}, which this app does not move. Insert or delete rows and columns on it in Excel.`;

/** A chart of these cells. */
export const chartLoses = (S: string, { insert }: LineChange): string =>
  insert
    ? `A chart in this workbook draws cells that would be pushed off the end of ${S}. Take the chart away first.`
    : 'A chart in this workbook draws cells that would be deleted. Take the chart away first.';

/** A shape that shows the text of one of these cells. */
export const shapeLoses = (S: string, { insert }: LineChange): string =>
  insert
    ? `A shape in this workbook shows a cell that would be pushed off the end of ${S}. Take the shape away first.`
    : 'A shape in this workbook shows the text of a cell that would be deleted. Take the shape away first.';

/** `at` is the table with its figures and formulas. */
export const whatIfCut = (S: string, at: string, change: LineChange): string =>
  `${startUpper(changeWords(change))} cannot be ${change.insert ? 'inserted' : 'deleted'} on ${S}: the what-if table in ${at} would come apart. Delete the cells it fills first.`;

export const whatIfLoses = (S: string, at: string, cell: string): string =>
  `${cell} is where the what-if table in ${at} on ${S} puts its figures. Delete the cells it fills first.`;

export const caseLoses = (S: string, name: string, cell: string): string =>
  `The saved case "${name}" on ${S} has a figure for ${cell}. Take the case away first.`;

export const casesLoseResults = (S: string, cells: string): string =>
  `The saved cases on ${S} are compared by what ${cells} comes to. Take them away first.`;

/** A PivotTable with its filters, where it stands. */
export const pivotCut = (name: string, at: string, change: LineChange): string =>
  `${startUpper(changeWords(change))} cannot be ${change.insert ? 'inserted' : 'deleted'}: the PivotTable "${name}" is in the way (${at}), and lays out its own cells. Choose ${change.axis === 'row' ? 'rows above or below it' : 'columns beside it'}.`;

export const pivotLoses = (S: string): string =>
  `A PivotTable in this workbook is made of these cells of ${S}. Give it another list in Excel first.`;

/** `at` is the sparkline's cell, with its sheet. */
export const sparklineLoses = (at: string): string =>
  `The sparkline in ${at} draws cells that would be deleted. Take it away in Excel first.`;

/** `what` as in "a custom view". */
export const elementStays = (S: string, what: string): string =>
  `${S} has ${what}, which this app does not move. Insert or delete rows and columns on it in Excel.`;

// ---- What the change would cut, take away or push off ----

export const cellsPushed = (S: string): string =>
  `There are cells at the end of ${S} that would be pushed off the end of ${S}. Excel refuses this too.`;

export const readingPushed = (S: string): string =>
  `A formula reads cells at the end of ${S} that this would push off the sheet. Excel will not push cells off a sheet either.`;

export const arrayCut = (at: string, area: Area): string =>
  `The array formula in ${at} covers ${areaText(area)}, and this change would cut through it. Excel refuses to change part of an array.`;

export const panesCut = (S: string, change: LineChange): string =>
  `${startUpper(changeWords(change))} ${change.count === 1 ? 'is' : 'are'} part of what is pinned on ${S}. Unpin rows and columns first.`;

export const filterGone = (S: string, change: LineChange): string =>
  `${startUpper(changeWords(change))} would take away all of the sift on ${S}. Turn its sift buttons off first.`;

/** The cells that a table notes to have been sorted, where they are not its own. */
export const sortGone = (S: string, change: LineChange): string =>
  `${startUpper(changeWords(change))} would take away all of the sort on ${S}. Sort the table again first.`;

export const filteredGone = (S: string, col: number): string =>
  `Column ${colName(col)} is sifted on ${S}. Clear the sift first.`;

export const notePushed = (S: string, at: string): string =>
  `The note in ${at} would be pushed off the end of ${S}. Move the note first.`;

export const noteBoxPushed = (S: string, at: string): string =>
  `The note in ${at} would have its box pushed off ${S}. Move the note first.`;

// ---- What cannot be written anew ----

/** `what` is "rule" or "dropdown", `at` its sheet and first block. */
export const ruleParts = (what: string, at: string): string =>
  `The ${what} on ${at} reads other cells in a way that would change from cell to cell after this, which one rule cannot say. Change it in Excel first.`;

export const formulaUnread = (S: string, at: string): string =>
  `The formula in ${at} is written in a way this app cannot read, and may refer to ${S}. Insert or delete rows and columns in Excel.`;

export const nameUnread = (S: string, name: string): string =>
  `The name ${name} is written in a way this app cannot read, and may refer to ${S}. Insert or delete rows and columns in this workbook in Excel.`;

export const nameMoves = (name: string): string =>
  `The name ${name} refers to cells that move with where it is used, which this app cannot follow. Insert or delete rows and columns in this workbook in Excel.`;

export const runInWay = (where: string, run: string, S: string): string =>
  `The formula in ${where} adds up the run of sheets ${run}, which takes in ${S}. ` +
  'Inserting or deleting rows and columns across a run is not built yet. Do this in Excel.';
