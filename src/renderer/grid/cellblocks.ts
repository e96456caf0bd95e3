/** The sheet's cells, fetched a block of rows at a time as they come into sight, and the look each is drawn in. */
import type { Cell, DrawnLook, GridState, Look } from './types.ts';

/** The rows of one request: more make an answer too slow to cross while a person scrolls. */
export const BLOCK = 128;

/** The look of a cell that no file says anything of. */
export const PLAIN_LOOK: Look = {
  font: {
    name: null,
    size: 11,
    bold: false,
    italic: false,
    underline: null,
    strike: false,
    color: '#000000',
    vertAlign: null,
  },
  fill: null,
  border: { left: null, right: null, top: null, bottom: null },
  align: { horizontal: 'general', vertical: 'bottom', wrap: false, indent: 0, rotation: 0, shrink: false },
  tick: false,
};

const NONE: readonly Cell[] = [];

export type CellBlocks = ReturnType<typeof makeCellBlocks>;

export function makeCellBlocks(state: GridState, schedule: () => void) {
  let requests = 0;
  let unanswered = 0;
  /** Who waits for the rows on their way. */
  let onCome: (() => void)[] = [];
  /** By block, the request whose answer stands. */
  let answered = new Map<number, number>();
  let answeredFor = state.rows;

  function need(first: number, last: number): void {
    const { loader, view } = state;
    if (!loader) return;
    for (let block = Math.floor((first - 1) / BLOCK); block <= Math.floor((last - 1) / BLOCK); block++) {
      if (state.pending.has(block)) continue;
      const request = ++requests;
      state.pending.set(block, request);
      const release = (): void => {
        if (state.pending.get(block) === request) state.pending.delete(block);
      };
      unanswered++;
      loader(block * BLOCK + 1, (block + 1) * BLOCK).then(
        answer => {
          unanswered--;
          if (state.view === view) {
            take(block, request, answer ?? []);
            tellCome();
            return;
          }
          // The sheet was laid out anew meanwhile. Where nobody asked again since, the next draw does.
          release();
          schedule();
          tellCome();
        },
        () => {
          unanswered--;
          release();
          tellCome();
        },
      );
    }
  }

  /** Some rows of the sheet are there, and no others on their way. */
  const areHere = (): boolean => !waiting() && state.rows.size > 0;

  function tellCome(): void {
    if (!areHere()) return;
    for (const tell of onCome) tell();
    onCome = [];
  }

  function take(block: number, request: number, answer: readonly (readonly [number, readonly Cell[]])[]): void {
    if (answeredFor !== state.rows) {
      answered = new Map();
      answeredFor = state.rows;
    }
    // An older answer that was overtaken says nothing new; somebody may have waited for it all the same.
    if ((answered.get(block) ?? 0) > request) {
      if (!waiting()) schedule();
      return;
    }
    answered.set(block, request);
    state.answers++;
    for (let row = block * BLOCK + 1; row <= (block + 1) * BLOCK; row++) state.rows.set(row, NONE);
    for (const [row, cells] of answer) state.rows.set(row, cells);
    schedule();
  }

  /** Rows were asked for that have not come. */
  const waiting = (): boolean => unanswered > 0;

  /** Resolves once the sheet's rows are there; where none can be had, never. */
  const come = (): Promise<void> => (areHere() ? Promise.resolve() : new Promise(resolve => onCome.push(resolve)));

  const cellsOfRow = (row: number): readonly Cell[] | null => state.rows.get(row) ?? null;

  /** A loaded cell, by halving its row. */
  function cellAt(row: number, col: number): Cell | null {
    const cells = state.rows.get(row);
    if (cells === undefined) return null;
    const at = firstFrom(cells, col);
    const cell = cells[at];
    return cell !== undefined && cell[0] === col ? cell : null;
  }

  /** The format of a cell the file does not have: its row's, else its column's. */
  function emptyStyle(row: number, col: number): number {
    const own = state.rowStyles.get(row);
    if (own !== undefined) return own;
    for (const [first, last, style] of state.colStyles) if (col >= first && col <= last) return style;
    return 0;
  }

  const lookFor = (style: Cell[1]): DrawnLook =>
    typeof style === 'object' ? style : (state.looks[style] ?? state.looks[0] ?? PLAIN_LOOK);

  /** What is drawn at a place: the loaded cell, else an empty one in the format its row or column has. */
  function drawnCell(row: number, col: number): Cell | null {
    const cell = cellAt(row, col);
    if (cell !== null) return cell;
    const style = emptyStyle(row, col);
    return style === 0 ? null : [col, style, '', 'blank', null, -1, '', false];
  }

  return { need, waiting, come, cellsOfRow, cellAt, emptyStyle, lookFor, drawnCell };
}

/** The place in a row of its first cell in that column or further. */
export function firstFrom(cells: readonly Cell[], col: number): number {
  let low = 0;
  let high = cells.length;
  while (low < high) {
    const middle = (low + high) >> 1;
    if (cells[middle]![0] < col) low = middle + 1;
    else high = middle;
  }
  return low;
}
