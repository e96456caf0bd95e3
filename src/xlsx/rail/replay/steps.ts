/**
 * The steps in which the standing changes are written. Their order is fixed, because later ones read what earlier ones
 * wrote. The relationships and content types carry the new sheets before anything else adds to them, so that numbers
 * follow on; the workbook part is written for the sheets and then takes its locks, names and mode; the stylesheet gets the
 * needs first.
 */
export const STEPS = [
  'summary-looks', // the formats of summary tables' cells, which have the first new numbers
  'stylesheet', // the formats that cells, columns and rows need
  'lines', // whole rows and columns, joined areas
  'cells',
  'widths',
  'touched', // which sheets are written at all
  'lists', // new and deleted sheets in the workbook's relationships and the content types
  'drawn', // what charts draw and shapes show elsewhere
  'pictures', // where each picture made here is kept
  'sheets', // each sheet touched, through SHEET_STEPS, and its relationships
  'drawings', // the declarations of drawings and their charts
  'images',
  'left', // pictures and charts that nothing names any more
  'persons',
  'types', // the content types gathered so far
  'ticks',
  'tables',
  'frame', // every other part that rows and columns moved
  'user-names', // in the terms of the sheets as opened, as the file's own are
  'book', // the workbook's list of sheets and what names one
  'summaries',
  'controls', // what those of forms show of their cells
  'arrays', // dynamic arrays' and rich values' records
  'book-lock',
  'chain', // the calculation chain without formulas taken away
  'sift-names',
  'calc-mode',
  'print-names',
  'dxfs',
  'first-styles', // the stylesheet that the steps before made for a workbook without one
  'details',
  'macros',
] as const;

export type StepName = (typeof STEPS)[number];

/** One sheet's, after its cells. Names are changed after the rules are written, which may hold the old ones. */
export const SHEET_STEPS = [
  'summary', // the table that stands on the sheet
  'rules',
  'sifts', // and the notes of sorts
  'rename',
  'outline',
  'summary-below',
  'view',
  'selected', // in the view, which a sheet may have only now
  'paper',
  'scenarios',
  'links',
  'notes',
  'threads',
  'things',
  'lock',
] as const;

export type SheetStepName = (typeof SHEET_STEPS)[number];
