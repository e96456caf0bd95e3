/** The preset forms that the page draws, by their names in a file. */
export const DRAWN_SHAPES = [
  'rect',
  'roundRect',
  'round2SameRect',
  'flowChartTerminator',
  'ellipse',
  'triangle',
  'rightArrow',
  'leftArrow',
  'upArrow',
  'downArrow',
] as const;

export type DrawnShape = (typeof DRAWN_SHAPES)[number];
