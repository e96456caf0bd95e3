/**
 * A workbook's sheets as the page is sent them, read straight off the file: geometry, looks and rows, without what colour
 * rules, tables and sparklines lay over them. For looking at the grid and measuring it where no session is at hand.
 */
import type { Cell, Look, PictureAnswer, RowCells, SheetLayout } from '../src/bridge/types.ts';
import type { CellWidth } from '../src/xlsx/numbers/types.ts';
import { heldObjects, notesOf, pictureBytes, threadsOf } from '../src/xlsx/read/drawings.ts';
import { sheetLayout } from '../src/xlsx/read/geometry.ts';
import { looks, readTheme } from '../src/xlsx/read/looks.ts';
import { readWorkbook } from '../src/xlsx/read/reader.ts';
import { parseRange } from '../src/xlsx/read/sheet.ts';
import { openWorkbook, textOf } from '../src/xlsx/read/workbook.ts';

export type RecordedSheet = {
  readonly view: SheetLayout;
  readonly looks: readonly Look[];
  readonly rows: (first: number, last: number) => RowCells;
  readonly picture: (n: number) => PictureAnswer;
};

/** Digits of the standard font are 7 pixels wide; everything is taken to be as wide as a digit. */
const roomOf = (px: number, dpr: number): CellWidth => {
  const digit = Math.round(7 * dpr);
  return { avail: Math.round(px * dpr) - 5 * dpr, digit, measure: text => text.length * digit };
};

export function recordedBook(bytes: Uint8Array): {
  readonly names: readonly string[];
  readonly sheet: (index: number, dpr?: number) => RecordedSheet | null;
} {
  const book = openWorkbook(bytes);
  if (!book.ok) throw new Error(book.why);
  const reader = readWorkbook(book);
  const { pkg } = book;
  const theme = reader.themePart === null ? null : readTheme(textOf(pkg.read(reader.themePart)));
  const table = looks(reader.styles, theme);

  function sheet(index: number, dpr = 1): RecordedSheet | null {
    const scan = reader.sheet(index);
    const part = book.ok ? (book.sheets[index]?.part ?? null) : null;
    if (scan === null || part === null) return null;
    const layout = sheetLayout(scan, { parseRange, dpr });
    const widths = new Map<number, number>();
    for (const [first, last, px] of layout.cols) for (let col = first; col <= last; col++) widths.set(col, px);
    const widthOf = (col: number): number => widths.get(col) ?? layout.defaultColPx;
    const joined = new Map(layout.merges.map(([top, left, , right]) => [`${top}:${left}`, right]));
    const held = heldObjects(pkg, part, scan.drawing, theme);
    const links = scan.hyperlinks.map(({ ref, location, tooltip }) => {
      const area = parseRange(ref);
      return {
        ref,
        range: area && ([area.top, area.left, area.bottom, area.right] as const),
        target: location && `#${location}`,
        tooltip,
        internal: location !== null,
      };
    });
    const view: SheetLayout = {
      ok: true,
      name: scan.info.name,
      type: scan.info.type,
      layout,
      links,
      held,
      notes: notesOf(pkg, part),
      threads: threadsOf(pkg, part),
      holds: { colourRules: 0, controls: 0, objects: held.length },
      minorFont: theme?.minorFont ?? null,
    };

    function rows(first: number, last: number): RowCells {
      const shown = reader.rows(index, first, last, ({ row, col }) => {
        let room = 0;
        for (let c = col; c <= (joined.get(`${row}:${col}`) ?? col); c++) room += widthOf(c);
        return roomOf(room, dpr);
      });
      return shown.map(({ row, cells }) => {
        const drawn: Cell[] = [];
        for (const { cell, shown: value } of cells) {
          if (value === null && cell.s === 0) continue;
          drawn.push(
            value === null
              ? [cell.col, cell.s, '', 'blank', null, -1, '', false]
              : [
                  cell.col,
                  cell.s,
                  value.text,
                  value.kind,
                  value.color,
                  value.fill?.at ?? -1,
                  value.fill?.ch ?? '',
                  value.hashes,
                ],
          );
        }
        return [row.r, drawn] as const;
      });
    }

    function picture(n: number): PictureAnswer {
      const facts = held[n]?.picture;
      if (!facts) return { ok: false, why: 'No picture.' };
      const answer = pictureBytes(pkg, part!, scan!.drawing, facts);
      if (!answer.ok) return answer;
      return { ok: true, url: `data:${answer.type};base64,${Buffer.from(answer.bytes).toString('base64')}` };
    }
    return { view, looks: table, rows, picture };
  }
  return { names: book.sheets.map(({ name }) => name), sheet };
}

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
      held: [],
      notes: [],
      threads: [],
      holds: { colourRules: 0, controls: 0, objects: 0 },
      minorFont: null,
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
