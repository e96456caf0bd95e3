/** Sheets handed to a grid without a session: those of a workbook, as the main process answers them, and made ones. */
import type { Cell, ChartAnswer, Look, PictureAnswer, RowCells, SheetLayout } from '../src/bridge/types.ts';
import {
  chartAt,
  jumpFrom,
  lastCellOf,
  pictureAt,
  prepare,
  regionAround,
  sheetRows,
  sheetView,
} from '../src/main/sheets/index.ts';
import { openWorkbook } from '../src/xlsx/read/workbook.ts';

export type RecordedSheet = {
  readonly view: SheetLayout;
  readonly looks: readonly Look[];
  readonly rows: (first: number, last: number) => RowCells;
  readonly picture: (n: number) => PictureAnswer;
  /**
   * filledSheet leaves this out, and `ask` too, so a caller has to see whether they are there.
   */
  readonly chart?: (n: number) => ChartAnswer;
  /** Answers to `jump`, `region` and `lastCell`. */
  readonly ask?: (question: string, args: readonly unknown[]) => unknown;
};

/**
 * Opens and prepares the workbook once; the sheets given out later share that one prepared book
 * and its looks. Bytes that cannot be opened throw at once, while an index that has no view
 * answers null later, from `sheet`.
 */
export function recordedBook(bytes: Uint8Array): {
  readonly names: readonly string[];
  readonly sheet: (index: number, dpr?: number) => RecordedSheet | null;
} {
  const book = openWorkbook(bytes);
  if (!book.ok) throw new Error(book.why);
  const shown = prepare(book);
  return {
    names: book.sheets.map(({ name }) => name),
    sheet(index, dpr = 1) {
      const view = sheetView(shown, index, dpr);
      if (!view.ok) return null;
      return {
        view,
        looks: shown.looks,
        rows: (first, last) => sheetRows(shown, index, first, last),
        picture: n => pictureAt(shown, index, n),
        chart: n => chartAt(shown, index, n),
        // What `args` must hold depends on the question: lastCell reads none of it, region a row
        // and a column, and any other question is taken as a jump, which reads a direction too.
        ask(question, [row, col, dir]) {
          if (question === 'lastCell') return lastCellOf(shown, index);
          if (question === 'region') return regionAround(shown, index, Number(row), Number(col));
          return jumpFrom(shown, index, Number(row), Number(col), dir as 'up');
        },
      };
    },
  };
}

/**
 * Changes are laid over the top level only. A font given here must be whole, since it takes the
 * place of the entire font; `{ border }` likewise replaces all four sides.
 */
const plainLook = (changes: Partial<Look> = {}): Look => ({
  font: {
    name: 'Calibri',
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
export function filledSheet(made: MadeSheet): RecordedSheet {
  const { rows, cols, zoom = 100, dpr = 1, cell } = made;
  const line = { width: 1, line: 'solid', color: '#000000' } as const;
  const border = { left: line, right: line, top: line, bottom: line };
  // Digit and padding are rounded to whole numbers: at a dpr of 1.5 they are 11 (from 10.5) and 8
  // (from 7.5). `made.layout` comes last and so wins, but another maxRow in it does not change how
  // many rows `rows` answers.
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
  // `made.view` is spread last, so a `layout` in it replaces the whole one above, `made.layout`
  // included.
  return {
    view: {
      ok: true,
      name: 'Sheet1',
      type: 'worksheet',
      layout,
      links: [],
      held: [],
      notes: [],
      threads: [],
      holds: { colourRules: 0, controls: 0, objects: 0 },
      minorFont: null,
      chosen: { block: { top: 1, left: 1, bottom: 1, right: 1 }, active: { row: 1, col: 1 } },
      ...made.view,
    },
    looks: made.looks ?? [plainLook(), plainLook({ fill: '#DDEBF7' }), plainLook({ border })],
    // Rows count from 1 and both ends belong to the answer. The last is cut to the sheet's own:
    // with 100 rows, asking for 95 to 120 gives 95 to 100, and asking from 101 on gives an empty
    // list.
    rows: (first, last) => {
      const answer: [number, Cell[]][] = [];
      for (let row = first; row <= Math.min(last, rows); row++) {
        const cells: Cell[] = [];
        for (let col = 1; col <= cols; col++) {
          const drawn = cell(row, col);
          if (drawn !== null) cells.push(drawn);
        }
        // A row without cells is left out, so a place in the answer does not tell the row; the
        // number beside the cells does.
        if (cells.length > 0) answer.push([row, cells]);
      }
      return answer;
    },
    picture: () => ({ ok: false, why: 'No picture.' }),
  };
}
