/**
 * Where the keyboard's jumps land on a sheet: Excel's rules, read afresh and walked one cell at a time. Slow and plain on
 * purpose, so that it can judge a program that does the same with indexes.
 *
 * A cell counts as filled when it holds a value or a formula. Ctrl and an arrow goes on through filled cells to the last of
 * them, otherwise to the next filled cell or the edge of the sheet; hidden rows and columns are stepped over. The region
 * of a cell grows while a filled cell touches it, corners included.
 */
import { placeOf } from './workbook.ts';

export const LAST = { row: 1_048_576, column: 16_384 } as const;

type Place = { readonly row: number; readonly column: number };

export type Field = {
  readonly filled: readonly string[];
  readonly hiddenRows?: readonly number[];
};

export type Moves = {
  readonly from: {
    readonly [ref: string]: Record<'up' | 'down' | 'left' | 'right' | 'region', string>;
  };
  readonly last: string;
};

export function lettersOf(column: number): string {
  const before = Math.floor((column - 1) / 26);
  return (before > 0 ? lettersOf(before) : '') + String.fromCharCode(65 + ((column - 1) % 26));
}

const refOf = ({ row, column }: Place): string => `${lettersOf(column)}${row}`;

const STEPS = {
  up: { row: -1, column: 0 },
  down: { row: 1, column: 0 },
  left: { row: 0, column: -1 },
  right: { row: 0, column: 1 },
} as const;

export function movesFrom({ filled, hiddenRows = [] }: Field, starts: readonly string[]): Moves {
  const held = new Set(filled);
  const places = filled.map(placeOf);
  const hidden = new Set(hiddenRows);

  const jump = (start: Place, way: keyof typeof STEPS): Place => {
    const step = STEPS[way];
    const next = (place: Place): Place | null => {
      let { row, column } = place;
      do {
        row += step.row;
        column += step.column;
        if (row < 1 || column < 1 || row > LAST.row || column > LAST.column) return null;
      } while (hidden.has(row));
      return { row, column };
    };
    const isFilled = (place: Place | null): place is Place => place !== null && held.has(refOf(place));
    let at = start;
    let ahead = next(at);
    if (isFilled(start) && isFilled(ahead)) {
      while (isFilled(ahead)) {
        at = ahead;
        ahead = next(at);
      }
      return at;
    }
    while (ahead !== null) {
      at = ahead;
      if (isFilled(at)) return at;
      ahead = next(at);
    }
    return at;
  };

  const region = (start: Place): string => {
    const area = { top: start.row, bottom: start.row, left: start.column, right: start.column };
    for (let grown = true; grown; ) {
      grown = false;
      for (const { row, column } of places) {
        const touches =
          row >= area.top - 1 && row <= area.bottom + 1 && column >= area.left - 1 && column <= area.right + 1;
        const inside = row >= area.top && row <= area.bottom && column >= area.left && column <= area.right;
        if (!touches || inside) continue;
        area.top = Math.min(area.top, row);
        area.bottom = Math.max(area.bottom, row);
        area.left = Math.min(area.left, column);
        area.right = Math.max(area.right, column);
        grown = true;
      }
    }
    const [from, to] = [refOf({ row: area.top, column: area.left }), refOf({ row: area.bottom, column: area.right })];
    return from === to ? from : `${from}:${to}`;
  };

  const answers = starts.map(ref => {
    const start = placeOf(ref);
    const { up, down, left, right } = { up: 'up', down: 'down', left: 'left', right: 'right' } as const;
    const landed = Object.fromEntries([up, down, left, right].map(way => [way, refOf(jump(start, way))]));
    return [ref, { ...landed, region: region(start) }];
  });
  const last = {
    row: Math.max(...places.map(({ row }) => row)),
    column: Math.max(...places.map(({ column }) => column)),
  };
  return { from: Object.fromEntries(answers), last: refOf(last) };
}
