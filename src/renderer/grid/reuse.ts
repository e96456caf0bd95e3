/**
 * What was drawn for one cell serves another that looks the same, and what has to be made is copied from the last of its
 * kind: setting styles one by one is most of what drawing a cell costs, and a column's cells are alike.
 */
import { px } from './elements.ts';
import { refAt } from './geometry.ts';
import type { Cell, GridState } from './types.ts';

const MOST_MODELS = 5_000;

/** A cell, and where it stands in its strip, which gives it the height. */
export type Spot = {
  readonly row: number;
  readonly col: number;
  readonly left: number;
  readonly width: number;
  readonly height: number;
};

/** What was drawn for a cell, and may be moved to another. */
export type Drawn = { readonly node: HTMLElement; row: number; col: number; left: number; width: number };

export const sameCell = (a: Cell | null, b: Cell | null): boolean =>
  a === b || (a !== null && b !== null && a.length === b.length && a.every((value, i) => value === b[i]));

/** Gives what was drawn for one cell to another that looks the same. */
export function moveTo(drawn: Drawn, { row, col, left, width }: Spot): void {
  const { node } = drawn;
  if (drawn.row !== row || drawn.col !== col) node.setAttribute('data-ref', refAt(row, col));
  if (drawn.left !== left) node.style.marginLeft = px(left);
  if (drawn.width !== width) node.style.width = px(width);
  drawn.row = row;
  drawn.col = col;
  drawn.left = left;
  drawn.width = width;
}

export const standsAt = (drawn: Drawn, { row, col, left, width }: Spot): boolean =>
  drawn.row === row && drawn.col === col && drawn.left === left && drawn.width === width;

/** Empty elements by what they were made for, copied for each cell. */
export function makeModels(state: GridState): (model: string, make: () => HTMLElement) => HTMLElement {
  let models = new Map<string, HTMLElement>();
  let modelsFor = -1;
  return (model, make) => {
    if (modelsFor !== state.drawn || models.size > MOST_MODELS) {
      models = new Map();
      modelsFor = state.drawn;
    }
    let made = models.get(model);
    if (made === undefined) models.set(model, (made = make()));
    return made.cloneNode(false) as HTMLElement;
  };
}
