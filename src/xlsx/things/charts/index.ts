/** A chart's part read, and laid out with the cells as they stand. */
export { chartDrawing } from './layout.ts';
export { readChart } from './read.ts';
export { readable } from './readable.ts';
