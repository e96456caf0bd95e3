/**
 * Macros that ask very much of a workbook: each with the sheet it works on. Whatever they do, a run ends within seconds, done
 * or refused.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { macroBook, moduleOf } from './macrobook.ts';
import { sessionOver } from './session.ts';

type HeavyMacro = {
  readonly what: string;
  readonly code: string;
  readonly sheet: string;
  readonly parts?: Readonly<Record<string, string>>;
};

const sheetOf = (rows: string, after = ''): string =>
  `<worksheet><sheetViews><sheetView workbookViewId="0"/></sheetViews><sheetFormatPr defaultRowHeight="15"/><sheetData>${rows}</sheetData>${after}</worksheet>`;

const times = (count: number, make: (at: number) => string): string =>
  Array.from({ length: count }, (_, at) => make(at + 1)).join('');

const EMPTY = sheetOf('');

/** Joined cells that reach into each other's rows, so that one of them draws all others in; the last stands first. */
const CHAIN = sheetOf(
  '',
  `<mergeCells>${times(5000, at => {
    const [row, col] = [5001 - at, 'AB'[at % 2]];
    return `<mergeCell ref="${col}${row}:${col}${row + 1}"/>`;
  })}</mergeCells>`,
);

/** One cell, and a formula that goes through a hundred thousand others for it. */
const LONG_WAY = sheetOf(
  '<row r="1"><c r="A1"><v>1</v></c><c r="B1"><f>SUMPRODUCT((ROW(A1:A100000)&gt;0)*A1)</f><v>100000</v></c></row>',
);

/** A long list with a hidden row near its end, and one look in which text is turned, which no cell of the list has. */
const LIST = sheetOf(
  times(100_000, row => `<row r="${row}"${row === 90_000 ? ' hidden="1"' : ''}><c r="A${row}"><v>1</v></c></row>`),
);
const TURNED = {
  'xl/styles.xml':
    '<styleSheet><fonts><font/></fonts><fills><fill/></fills><borders><border/></borders><cellXfs><xf/><xf><alignment textRotation="45"/></xf></cellXfs></styleSheet>',
};

const endless = (...lines: readonly string[]): string => ['Do', 'i = i + 1', ...lines, 'Loop'].join('\n');

export const HEAVY_MACROS: readonly HeavyMacro[] = [
  { what: 'chooses joined cells', code: endless('Range("A1:B1").Select'), sheet: CHAIN },
  {
    what: 'writes a cell and reads what it reaches',
    code: endless('Range("A1") = i', 'x = Range("B1")'),
    sheet: LONG_WAY,
  },
  {
    what: 'gives each cell a number format of its own',
    code: endless('Cells(i, 1).NumberFormat = "0.0" & Chr(34) & i & Chr(34)'),
    sheet: EMPTY,
  },
  {
    what: 'gives each cell a look and reads it',
    code: endless('Cells(i, 1).NumberFormat = "0.0" & Chr(34) & i & Chr(34)', 'Cells(i, 1) = i', 'x = Cells(i, 1)'),
    sheet: EMPTY,
  },
  {
    what: 'empties a long column again and again',
    code: endless('Columns(1).ClearContents', 'Range("A1") = i'),
    sheet: sheetOf(times(20_000, row => `<row r="${row}"><c r="A${row}"><v>1</v></c></row>`)),
  },
  { what: 'gives all columns width after width', code: endless('Cells.ColumnWidth = 1 + i Mod 200'), sheet: EMPTY },
  { what: 'gives a look beside joined cells', code: endless('Range("D1:E" & i).Font.Bold = True'), sheet: CHAIN },
  {
    what: 'sets the text of a long list upright again and again',
    code: endless('Range("A1:Z99999").Orientation = 0'),
    sheet: LIST,
    parts: TURNED,
  },
  { what: 'jumps to the end of a long list', code: endless('x = Cells(1, 1).End(xlDown).Row'), sheet: LIST },
  {
    what: 'puts very long formulas into cell after cell',
    code: `x = "=1" & Replace(Space(2699), " ", "+1")\n${endless('Cells(i, 2) = x')}`,
    sheet: EMPTY,
  },
];

/** Milliseconds of the processor that one of them takes, whatever it comes to. */
export function runHeavy({ code, sheet, parts = {} }: HeavyMacro): number {
  const folder = mkdtempSync(join(tmpdir(), 'calvora-'));
  try {
    const bytes = macroBook([moduleOf(`Sub Go()\nDim i As Long, x\n${code}\nEnd Sub`)], { Sheet1: sheet }, { parts });
    const session = sessionOver(join(folder, 'Heavy.xlsm'), bytes);
    const before = process.threadCpuUsage();
    session.runMacro('Go', { sheet: 0, ref: 'A1', active: 'A1' });
    return process.threadCpuUsage(before).user / 1000;
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}
