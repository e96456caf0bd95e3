/** The preset forms that the page draws, by their names in a file. */
export const DRAWN_SHAPES = [
  'rect',
  'roundRect',
  'round2SameRect',
  'flowChartTerminator',
  'ellipse',
  'triangle',
  'wedgeRectCallout',
  'wedgeRoundRectCallout',
  'wedgeEllipseCallout',
  'rightArrow',
  'leftArrow',
  'upArrow',
  'downArrow',
] as const;

export type DrawnShape = (typeof DRAWN_SHAPES)[number];

/** The controls of a form that are drawn of the cells they are set by, as a chart is. */
export const SET_FORMS: ReadonlySet<string> = new Set(['list', 'drop', 'spin']);

/** What the picture behind a sheet's cells is asked for by, in place of a thing's number. */
export const BACKDROP = -1;
