/** Sheets made for a grid that stands without a session. */
import type { Cell, ChartAnswer, Look, PictureAnswer, RowCells, SheetLayout } from '../src/bridge/types.ts';
import { PLAIN_LOOK } from '../src/renderer/grid/cellblocks.ts';

export type GridSheet = {
  readonly view: SheetLayout;
  readonly looks: readonly Look[];
  readonly rows: (first: number, last: number) => RowCells;
  readonly picture: (n: number) => PictureAnswer;
  readonly chart?: (n: number) => ChartAnswer;
  /** Answers to `things`, `jump`, `region` and `lastCell`. */
  readonly ask?: (question: string, args: readonly unknown[]) => unknown;
};

const plainLook = (changes: Partial<Look> = {}): Look => ({
  ...PLAIN_LOOK,
  font: { ...PLAIN_LOOK.font, name: 'Calibri' },
  ...changes,
});

export type MadeSheet = {
  readonly rows: number;
  readonly cols: number;
  readonly zoom?: number;
  readonly dpr?: number;
  readonly looks?: readonly Look[];
  readonly layout?: Partial<SheetLayout['layout']>;
  readonly view?: Partial<SheetLayout>;
  /** What stands in a cell; null for nothing. */
  readonly cell: (row: number, col: number) => Cell | null;
};

/** A sheet made of a rule for its cells, in lines of the usual size; looks 0 to 2 are plain, filled and bordered. */
export function filledSheet(made: MadeSheet): GridSheet {
  const { rows, cols, zoom = 100, dpr = 1, cell } = made;
  const line = { width: 1, line: 'solid', color: '#000000' } as const;
  const border = { left: line, right: line, top: line, bottom: line };
  const layout = {
    defaultRowPx: 20,
    defaultColPx: 64,
    zeroHeight: false,
    widthUnit: { digit: Math.round(7 * dpr), padding: Math.round(5 * dpr), dpr },
    cols: [],
    rows: [],
    maxRow: rows,
    maxCol: cols,
    merges: [],
    colStyles: [],
    rowStyles: [],
    frozen: null,
    split: null,
    scrolled: { first: null, main: null },
    gridlines: true,
    headers: true,
    formulas: false,
    zoom,
    rightToLeft: false,
    mode: 'normal',
    ...made.layout,
  } satisfies SheetLayout['layout'];
  return {
    view: {
      ok: true,
      name: 'Sheet1',
      type: 'worksheet',
      layout,
      links: [],
      things: [],
      notes: [],
      threads: [],
      pivots: [],
      undrawn: { colourRules: 0, controls: 0, objects: 0 },
      minorFont: null,
      chosen: { block: { top: 1, left: 1, bottom: 1, right: 1 }, active: { row: 1, col: 1 } },
      ...made.view,
    },
    looks: made.looks ?? [plainLook(), plainLook({ fill: '#DDEBF7' }), plainLook({ border })],
    rows: (first, last) => {
      const answer: [number, Cell[]][] = [];
      for (let row = first; row <= Math.min(last, rows); row++) {
        const cells: Cell[] = [];
        for (let col = 1; col <= cols; col++) {
          const drawn = cell(row, col);
          if (drawn !== null) cells.push(drawn);
        }
        if (cells.length > 0) answer.push([row, cells]);
      }
      return answer;
    },
    picture: () => ({ ok: false, why: 'No picture.' }),
  };
}
