/**
 * The workbooks that the program checks itself on, and what Excel shows in their cells. What a check relies on in a
 * workbook stands beside it here.
 *
 * Nothing of this was taken from Calvora. A cell's shown text is the value as it stands, or the text given as `shown`: from
 * Excel's published rules for that format under British settings, at the widths of the file.
 */

import { cellCharts, chartsOn, pictures } from './drawn.ts';
import { LAST, lettersOf, type Moves, movesFrom } from './moves.ts';
import { type Cell, columnNumber, type Sheet, shownOf, type Value, type Workbook } from './workbook.ts';

type Cells = { [ref: string]: Cell | Value };

const DATE = { format: 14 } as const;
const HASHES = '########';

/** The 1st of January 1900 is day 1, and Excel counts a 29th of February in that year. */
const dayNumber = (year: number, month: number, day: number): number =>
  Math.round((Date.UTC(year, month - 1, day) - Date.UTC(1899, 11, 30)) / 86_400_000);

function table(rows: readonly (readonly (Cell | Value | null)[])[], top = 1): Cells {
  const cells: Cells = {};
  for (const [r, row] of rows.entries()) {
    for (const [c, cell] of row.entries()) if (cell !== null) cells[`${lettersOf(c + 1)}${top + r}`] = cell;
  }
  return cells;
}

// ---- The workbook most checks change -----------------------------------------------------------------------------------------

/**
 * Inputs!B2:B6 add up to 45, and with the prices beside them come to 262.5. Nothing reads E2 or E3. Column F is dates, and
 * somebody gave it a width too narrow for one. "Paper" stands in A2 and A5 and nowhere else. On Calc, P2:P5 are a run of
 * formulas kept as one.
 */
const editing: Workbook = {
  sheets: [
    {
      name: 'Inputs',
      columns: { F: { look: DATE, width: 8.7265625 } },
      cells: {
        ...table([
          ['Item', 'Quantity', 'Price', 'Unit', 'Stock'],
          ['Paper', 3, 2.5, 'ream', 100],
          ['Pens', 6, 3.75, 'box', 101],
          ['Folders', 9, 5, 'pack', 102],
          ['Paper', 12, 6.25, 'roll', 103],
          ['Clips', 15, 7.5, 'box', 104],
        ]),
        F1: { value: 'Due', look: {} },
        F2: { value: dayNumber(2026, 3, 14), shown: HASHES },
      },
    },
    {
      name: 'Calc',
      cells: {
        A1: 'Totals',
        B1: { formula: 'SUM(Inputs!B2:B6)', value: 45 },
        C1: { formula: 'SUMPRODUCT(Inputs!B2:B6,Inputs!C2:C6)', value: 262.5 },
        A2: 'Figures',
        D2: { formula: '1+1', value: 2 },
        ...table([['Steps', 'Doubled']].map(row => [...Array(14).fill(null), ...row])),
        O2: 1,
        O3: 2,
        O4: 3,
        O5: 4,
        P2: { formula: 'O2*2', value: 2, run: { id: 0, over: 'P2:P5' } },
        P3: { value: 4, run: { id: 0 } },
        P4: { value: 6, run: { id: 0 } },
        P5: { value: 8, run: { id: 0 } },
      },
    },
    {
      name: 'Sales data',
      cells: table([
        ['Month', 'Sales'],
        ['January', 1200],
        ['February', 1350],
        ['March', 1100],
      ]),
    },
    { name: 'Locked', locked: {}, cells: { A1: 'Nothing here can be typed over.', B2: 5 } },
    { name: 'Empty', cells: {} },
  ],
};

// ---- Rows and columns ----------------------------------------------------------------------------------------------------------

/** B2:B11 add up to 650. A13:C13 are joined, M2 spills over three cells, B5 has a note and A15 a link. */
const shifts: Workbook = {
  sheets: [
    {
      name: 'Grid',
      cells: {
        A1: 'Row',
        B1: 'Value',
        ...table(
          Array.from({ length: 10 }, (_, at) => [`Row ${at + 2}`, (at + 2) * 10]),
          2,
        ),
        H1: 'Total',
        H2: { formula: 'SUM(B2:B11)', value: 650 },
        H4: 'Rows, and empty cells',
        H5: { formula: 'ROWS(B2:B11)', value: 10 },
        H6: { formula: 'COUNTBLANK(B2:B11)', value: 0 },
        A13: { value: 'Joined over three columns', look: { centred: true } },
        B13: { look: { centred: true } },
        C13: { look: { centred: true } },
        A15: { value: 'Website', look: { colour: '0563C1', underlined: true } },
        M1: 'Spilled',
        M2: { formula: '_xlfn.SEQUENCE(3)', value: 1, spills: 'M2:M4' },
        M3: 2,
        M4: 3,
      },
      joined: ['A13:C13'],
      links: { A15: 'https://example.com/' },
      notes: { B5: 'Counted twice' },
    },
    { name: 'Other', cells: { A1: { formula: 'Grid!B5', value: 50 } } },
  ],
};

// ---- Where the keyboard lands ----------------------------------------------------------------------------------------------------

/** B2:D5 hold eleven numbers, C3 is empty; further islands, a hidden row and the sheet's very last cell are filled. */
const ISLANDS: Cells = {
  ...Object.fromEntries(
    [2, 3, 4, 5].flatMap(row => [2, 3, 4].map(column => [`${lettersOf(column)}${row}`, row * 10 + column])),
  ),
  G2: 'East',
  H2: 'West',
  G4: 1,
  G5: 2,
  G6: 3,
  G8: 4,
  B9: 'One',
  C10: 'corner',
  B14: 'Hidden',
  B15: 'row',
  B16: 'inside',
  B20: { formula: '""', value: '' },
  D20: 'After nothing',
  [`${lettersOf(LAST.column)}${LAST.row}`]: 'The end',
};
delete ISLANDS['C3'];
const HIDDEN_ROWS = [15, 18];

const moves: Workbook = { sheets: [{ name: 'Islands', cells: ISLANDS, hiddenRows: HIDDEN_ROWS }] };

const STARTS =
  'A1 B1 C1 E1 G1 A2 B2 C2 D2 E2 F2 G2 H2 I2 B3 C3 D3 E3 B5 C5 D5 A7 F5 G4 G5 G6 G7 G8 B9 C10 D11 B14 B16 B17 B20 C20 D20';

export const MOVES: Moves = movesFrom({ filled: Object.keys(ISLANDS), hiddenRows: HIDDEN_ROWS }, STARTS.split(' '));

// ---- What the window must show ---------------------------------------------------------------------------------------------------

const sheets: Workbook = {
  sheets: [
    {
      name: 'Summary',
      cells: table([
        ['Quarter', 'Income', 'Costs', 'Left over'],
        ['First', 1200, 800, { formula: 'B2-C2', value: 400 }],
        ['Second', 1500, 950, { formula: 'B3-C3', value: 550 }],
        ['Share', { value: 0.25, look: { format: 9 }, shown: '25%' }, true, { value: '#N/A', formula: 'NA()' }],
      ]),
    },
    { name: 'Q1 > Q2', cells: { A1: 'Between the quarters' } },
    {
      name: 'Chart',
      cells: {},
      chartAlone: true,
      chart: { name: 'Chart 1', kind: 'columns', values: ['Summary!$B$2:$B$3'] },
    },
    { name: 'Café ✓ 日本', state: 'hidden', cells: { A1: 'Hidden' } },
    { name: 'Workings', state: 'veryHidden', cells: { A1: 'Very hidden' } },
  ],
};

/** The title is joined and centred over A1:E1; the headings in row 2 are the first filled cells. */
const HEADING = { fill: '00B0F0', bold: true } as const;
const layout: Workbook = {
  sheets: [
    {
      name: 'Plan',
      pinned: { rows: 2, columns: 1 },
      columns: { F: { hidden: true }, B: { width: 12.7265625 } },
      hiddenRows: [10],
      joined: ['A1:E1'],
      cells: {
        A1: { value: 'The year as planned', look: { centred: true } },
        ...table([['Task', 'Owner', 'Days', 'Done', 'Left', 'Kept'].map(value => ({ value, look: HEADING }))], 2),
        ...table(
          Array.from({ length: 18 }, (_, at) => [`Task ${at + 1}`, 'Ada', at + 3, at, 3, `kept ${at}`]),
          3,
        ),
      },
    },
  ],
};

/** A surface chart, which is not drawn; a colour rule and a list to pick from; a note on D3 and a link in D2. */
const objects: Workbook = {
  sheets: [
    {
      name: 'Things',
      cells: {
        ...table([
          ['Name', 'Score', 'Grade', 'More'],
          ['Ann', 3, 'A', { value: 'Website', look: { colour: '0563C1', underlined: true } }],
          ['Ben', 8, 'B', 'Noted'],
          ['Cas', 5, 'A', null],
        ]),
      },
      rules:
        '<conditionalFormatting sqref="B2:B4"><cfRule type="cellIs" dxfId="0" priority="1" operator="greaterThan"><formula>6</formula></cfRule></conditionalFormatting>',
      entryRules:
        '<dataValidations count="1"><dataValidation type="list" allowBlank="1" showInputMessage="1" showErrorMessage="1" sqref="C2:C4"><formula1>"A,B,C"</formula1></dataValidation></dataValidations>',
      links: { D2: 'https://quorvel.com/' },
      notes: { D3: 'Ask Ben about this' },
      chart: { name: 'Chart 1', kind: 'surface', values: ['Things!$B$2:$B$4', 'Things!$B$2:$B$4'] },
    },
  ],
};

/** Each code with a value and what Excel shows; the text in A16 is longer than its column and B16 too narrow a cell. */
const CODES: readonly (readonly [code: string | number, value: Value, shown: string])[] = [
  [0, 1234.5, '1234.5'],
  [1, 1234.5, '1235'],
  [2, 1234.5, '1234.50'],
  [3, 1234567, '1,234,567'],
  [4, -1234.567, '-1,234.57'],
  [9, 0.256, '26%'],
  [10, 0.256, '25.60%'],
  [11, 12345, '1.23E+04'],
  [14, dayNumber(2026, 2, 1), '01/02/2026'],
  ['yyyy\\-mm\\-dd', dayNumber(2024, 2, 29), '2024-02-29'],
  ['h:mm', 0.75, '18:00'],
  ['[h]:mm', 1.5, '36:00'],
  ['0.0"kg"', 2.25, '2.3kg'],
  ['"£"#,##0.00', 1234.5, '£1,234.50'],
];
const numbers: Workbook = {
  sheets: [
    {
      name: 'Codes',
      columns: { A: { width: 14.7265625 }, B: { width: 12.7265625 } },
      cells: {
        ...table([['Code', 'Shown']]),
        ...table(
          CODES.map(([format, value, shown]) => [`Code ${format}`.slice(0, 14), { value, look: { format }, shown }]),
          2,
        ),
        A16: 'A text that runs on past the edge of its column',
        B16: { value: 123456789012345, look: { format: 4 }, shown: HASHES },
      },
    },
  ],
};

const formulas: Workbook = {
  sheets: [
    {
      name: 'Data',
      cells: table([
        ['Item', 'Size', 'Price', 'Sold'],
        ...[4, 8, 15, 16, 23].map((sold, at) => [`Item ${at + 1}`, at + 1, at + 2, sold]),
      ]),
    },
    { name: 'Answers', cells: { A1: 'Sold', B1: { formula: 'SUM(Data!D2:D6)', value: 66 } } },
  ],
};

/** Each cell holds a hundred times its row and the columns before it: F5000 shows 500005. */
const big: Workbook = {
  sheets: [
    {
      name: 'Long',
      cells: table(
        Array.from({ length: 5000 }, (_, row) => Array.from({ length: 6 }, (_, at) => (row + 1) * 100 + at)),
      ),
    },
  ],
};

const plain: Workbook = {
  sheets: [
    {
      name: 'People',
      cells: table([
        ['Name', 'Town'],
        ['Ada', 'London'],
        ['Grace', 'New York'],
      ]),
    },
  ],
};

// ---- Locks ----------------------------------------------------------------------------------------------------------------------

/** The password put on and taken off in the window, and one that differs from it in its last letter only. */
export const PASSWORDS = { password: 'fixture-keyline', near: 'fixture-keylinf' } as const;

/** B2 and B3 come to 7 in C3, and nothing is locked yet. */
const locking: Workbook = {
  sheets: [
    {
      name: 'Sheet1',
      cells: table([
        ['Item', 'Count', 'Together'],
        ['Paper', 3, null],
        ['Pens', 4, { formula: 'SUM(B2:B3)', value: 7 }],
      ]),
    },
  ],
};

/** A sheet for each password, locked with it; one with a lock of the older kind; tabs locked with a password. */
export const LOCKED = {
  sheets: { Short: 'a', Long: 'long '.repeat(51), Letters: 'Schlüssel 鍵 🔑', Prefixed: 'under a prefix' },
  tabs: 'tabs only',
} as const;

const lockedSheets: Workbook = {
  prefixed: true,
  locked: { password: LOCKED.tabs, rounds: 1000 },
  sheets: [
    ...Object.entries(LOCKED.sheets).map(([name, password], at) => ({
      name,
      cells: { A1: name },
      locked: { password, rounds: [100_000, 1, 0, 777][at]! },
      ...(name === 'Prefixed' ? { prefixed: true as const } : {}),
    })),
    { name: 'Older', cells: { A1: 'Older' }, locked: { older: 'CC1A' } },
    { name: 'Open', cells: { A1: 'Open' } },
  ],
};

const protectedBook: Workbook = { sheets: [{ name: 'Secret', cells: { A1: 'Opened with its password' } }] };

const template: Workbook = {
  template: true,
  sheets: [{ name: 'Form', cells: { A1: 'Name', B1: 'Amount', B2: 1, A4: 'Saved as a template' } }],
};

// ---- Lists ----------------------------------------------------------------------------------------------------------------------------

/** Column A reads East, North, north, South, West and an empty cell. B20:B24 on "between" are empty and take anything. */
const siftBefore: Workbook = {
  sheets: [
    {
      name: 'value-one',
      cells: table([
        ['Region', 'Sales', 'Item', 'Stock'],
        ['North', 12, 'Pens', 4],
        ['South', 7, 'Paper', 9],
        ['East', 5, 'Clips', 2],
        ['North', 9, 'Paper', 6],
        ['West', 3, 'Pens', 8],
        [null, 4, 'Clips', 1],
        ['South', 8, 'Pens', 3],
        ['north', 6, 'Paper', 5],
      ]),
    },
    { name: 'between', cells: table([['Score'], [4], [9]]) },
  ],
};

/** Neither list has headings. The smallest number of the second stands in its seventh row. */
const sortBefore: Workbook = {
  sheets: [
    {
      name: 'two-keys',
      cells: table([
        ['South', 1],
        ['North', 3],
        ['East', 5],
        ['North', 8],
        ['East', 9],
        ['South', 4],
        ['East', 2],
      ]),
    },
    {
      name: 'numbers-asc',
      cells: table([3, 12.5, 0, 100, 41, 7, -7.25, 2, 99, 18].map((number, at) => [number, `row ${at + 1}`])),
    },
  ],
};

/** Two of its five rows repeat an earlier one. */
const repeatsBefore: Workbook = {
  sheets: [
    {
      name: 'two-columns',
      cells: table([
        ['a', 1],
        ['a', 2],
        ['A', 1],
        ['b', 1],
        ['a', 2],
      ]),
    },
  ],
};

const splitBefore: Workbook = {
  sheets: [{ name: 'comma', cells: table([['a,b,c'], ['1,2.5,z'], ['x,,y'], ['7'], ['one,two'], ['p,q,r']]) }],
};

/** Each cell says where it stands: A3 is 31. */
const groupsBefore: Workbook = {
  sheets: [
    {
      name: 'rows-one',
      cells: table(Array.from({ length: 12 }, (_, at) => [1, 2, 3, 4, 5].map(col => (at + 1) * 10 + col))),
    },
  ],
};

/** Four regions of three rows each: the sales of East come to 34, and all of them to 157. */
const subtotalsBefore: Workbook = {
  sheets: [
    {
      name: 'sum',
      cells: table([
        ['Region', 'Item', 'Sales', 'Units'],
        ['East', 'Clips', 10, 1],
        ['East', 'Paper', 11, 4],
        ['East', 'Pens', 13, 2],
        ['North', 'Clips', 7, 6],
        ['North', 'Paper', 21, 3],
        ['North', 'Pens', 5, 9],
        ['South', 'Clips', 16, 8],
        ['South', 'Paper', 12, 2],
        ['South', 'Pens', 9, 5],
        ['West', 'Clips', 14, 7],
        ['West', 'Paper', 20, 1],
        ['West', 'Pens', 19, 3],
      ]),
    },
  ],
};

// ---- Figures for the tools ------------------------------------------------------------------------------------------------------

const BOLD = { bold: true } as const;

/** Several lists on one sheet, each with room beside it and under it for what a tool writes. */
const lists = (
  ...each: readonly (readonly [left: string, top: number, rows: Parameters<typeof table>[0]])[]
): Workbook => ({
  sheets: [
    {
      name: 'Sheet1',
      cells: Object.assign(
        {},
        ...each.map(([left, top, rows]) => {
          const gap = new Array<null>(columnNumber(left) - 1).fill(null);
          return table(
            rows.map(row => [...gap, ...row]),
            top,
          );
        }),
      ),
    },
  ],
});

/** Debits and credits both come to 500. Words over words are headings where the first is bold. */
const booksFigures = lists(
  ['B', 1, [['Net'], [100], [250.5], [80], [19.99]]],
  [
    'F',
    1,
    [
      ['Account', 'Debit', 'Credit'],
      ['Bank', 500, null],
      ['Sales', null, 300],
      ['Stock', null, 200],
    ],
  ],
  [
    'J',
    1,
    [
      ['Region', 'Q1', 'Q2'],
      ['North', 10, 20],
      ['South', 30, 40],
    ],
  ],
  ['O', 1, [[{ value: 'Ref', look: BOLD }], ['A1'], ['B2'], ['C3'], ['D4']]],
  ['Q', 1, [['Bank ref'], ['B2'], ['D4']]],
  ['S', 1, [[-50.25]]],
  [
    'A',
    7,
    [
      ['Customer', 'Due', 'Owed'],
      ['North', { value: dayNumber(2026, 8, 15), look: DATE }, 100],
      ['South', { value: dayNumber(2026, 11, 20), look: DATE }, 50],
    ],
  ],
);

const numbersFigures = lists(
  [
    'A',
    1,
    [
      ['Region', 'Item', 'Sales'],
      ['North', 'Mugs', 10],
      ['South', 'Pots', 20],
      ['north', 'Pots', 5],
      ['West', 'Mugs', 7],
    ],
  ],
  ['I', 1, [[{ value: 'Name', look: BOLD }], ['  nora   vale '], ['TOM reed']]],
  ['L', 1, [['Score'], [72], [88], [72], [95]]],
  ['Q', 1, [['Sold'], [12], [30.5], [18]]],
  ['V', 1, [[{ value: 'Code', look: BOLD }], ['BM-01'], ['XX-99']]],
  [
    'Y',
    1,
    [
      ['Code', 'Item'],
      ['BM-01', 'Blue mug'],
      ['TP-02', 'Teapot'],
    ],
  ],
  ['AB', 1, [[{ value: 'Ref', look: BOLD }], ['A'], ['B'], ['a'], ['C']]],
);

/** M21:N24 waits to become a what-if table: prices down its side, the takings at its head. */
const moneyFigures = lists(
  [
    'A',
    1,
    [
      ['Line', 'Budget', 'Actual'],
      ['Rent', 1000, 1000],
      ['Travel', 200, 260],
      ['Phones', 100, 80],
    ],
  ],
  ['A', 21, [['Cash'], [-1000], [600], [600]]],
  ['F', 21, [['Forecast'], [500], [-200]]],
  [
    'J',
    21,
    [
      ['Price', 25],
      ['Sold', 400],
      ['Takings', { formula: 'K21*K22', value: 10_000 }],
    ],
  ],
  ['M', 21, [[null, { formula: 'K23', value: 10_000 }], [20], [25], [30]]],
);

/** Words to put links on, and one to go to. */
const linked: Workbook = {
  sheets: [{ name: 'Sheet1', cells: { A1: 'Tovarnell', A2: 'See the totals', A5: 'Totals' } }],
};
/** Nothing stands beside its cells: the first note or comment on B2 makes every part that one needs. */
const notes: Workbook = { sheets: [{ name: 'Sheet1', cells: { A1: 'Totals', B2: 42 } }] };

// ---- Paper ------------------------------------------------------------------------------------------------------------

/** A cell shows its row and, in three figures, its column: "20001" in A20. */
const counted = (rows: number, columns: number): Cells =>
  Object.fromEntries(
    Array.from({ length: rows * columns }, (_, at) => {
      const [row, column] = [Math.floor(at / columns) + 1, (at % columns) + 1];
      return [`${lettersOf(column)}${row}`, row * 1000 + column];
    }),
  );

const LETTER = '<pageSetup orientation="portrait"/>';

/**
 * On "manual" the breaks before rows 20 and 180 are put in by hand. On Letter paper a page takes 45 rows and ten columns:
 * 314 rows and 30 columns make eight pages down and three across.
 */
const pages: Workbook = {
  sheets: [
    {
      name: 'manual',
      cells: counted(314, 30),
      paper: {
        rowHeight: 15,
        page: `${LETTER}<rowBreaks count="2" manualBreakCount="2"><brk id="19" max="16383" man="1"/><brk id="179" max="16383" man="1"/></rowBreaks>`,
      },
    },
    { name: 'titles-rows', cells: counted(100, 2), paper: { rowHeight: 15, page: LETTER } },
    {
      name: 'headings',
      cells: counted(5, 2),
      paper: { options: '<printOptions headings="1"/>', page: LETTER },
    },
    {
      name: 'fit-2x3',
      cells: counted(180, 30),
      paper: { fitted: true, page: '<pageSetup fitToWidth="2" fitToHeight="3" orientation="portrait"/>' },
    },
  ],
  names: `<definedName name="_xlnm.Print_Titles" localSheetId="1">'titles-rows'!$1:$3</definedName>`,
};

const pageViews: Workbook = {
  sheets: [
    {
      name: 'breaks-80',
      cells: counted(100, 2),
      paper: { view: ' view="pageBreakPreview" zoomScale="80" zoomScaleNormal="100"', page: LETTER },
    },
    {
      name: 'layout',
      cells: counted(5, 2),
      paper: { view: ' view="pageLayout" zoomScaleNormal="100"', page: LETTER },
    },
  ],
};

/** It says nothing of its page. */
const paperBefore: Workbook = { sheets: [{ name: 'Sales', cells: counted(20, 6) }] };

/** The left of its header has a typeface of its own. */
const fancyHeader: Workbook = {
  sheets: [
    {
      name: 'Sales',
      cells: counted(3, 2),
      paper: {
        page: `${LETTER}<headerFooter><oddHeader>&amp;L&amp;"Arial,Bold"Fancy&amp;RPlain</oddHeader></headerFooter>`,
      },
    },
  ],
};

/** By the file's place in the corpus. */
// ---- Things put on a sheet --------------------------------------------------------------------------------------------------------

/** Nothing but words in A1, and the second sheet in front. */
const adding: Workbook = {
  sheets: [
    { name: 'Sheet1', cells: { A1: 'Tovarnell' } },
    { name: 'Sheet2', cells: {} },
  ],
  front: 1,
  newColours: true,
};

/** The largest figure makes Excel's axis run to 18; 30 in its place makes it run to 35. */
const charting: Workbook = {
  sheets: [
    {
      name: 'Sheet1',
      cells: table([
        [null, 'Sales', 'Costs'],
        ['North', 12, 7],
        ['South', 16, 9],
        ['East', 5, 4],
      ]),
    },
  ],
};

/** A list of sales: 28 in the East, 19 in the North, 13 in the South. */
const summarised: Workbook = {
  typeface: 'Aptos Narrow',
  sheets: [
    {
      name: 'Sheet1',
      cells: table([
        ['Region', 'Product', 'Sales'],
        ['South', 'Kettles', 6],
        ['East', 'Kettles', 20],
        ['North', 'Lamps', 19],
        ['South', 'Lamps', 4],
        ['East', 'Lamps', 8],
        ['South', 'Kettles', 3],
      ]),
    },
  ],
};

/** By the file's place in the corpus. */
export const BOOKS: { readonly [file: string]: Workbook & { readonly password?: string } } = {
  'files/editing.xlsx': editing,
  'files/shifts.xlsx': shifts,
  'files/sheets.xlsx': sheets,
  'files/layout.xlsx': layout,
  'files/objects.xlsx': objects,
  'files/numbers.xlsx': numbers,
  'files/formulas.xlsx': formulas,
  'files/notes.xlsx': notes,
  'summary/before.xlsx': summarised,
  'files/big.xlsx': big,
  'files/plain.xlsx': plain,
  'files/links.xlsx': linked,
  'files/protected.xlsx': { ...protectedBook, password: PASSWORDS.password },
  'files/template.xltx': template,
  'moves/moves.xlsx': moves,
  'locking/before.xlsx': locking,
  'locking/locked.xlsx': lockedSheets,
  'sift/sift-before.xlsx': siftBefore,
  'sort/sort-before.xlsx': sortBefore,
  'repeats/repeats-before.xlsx': repeatsBefore,
  'split/split-before.xlsx': splitBefore,
  'pages/pages.xlsx': pages,
  'pages/pageview.xlsx': pageViews,
  'paper/paper-before.xlsx': paperBefore,
  'paper/fancy-header.xlsx': fancyHeader,
  'groups/groups-before.xlsx': groupsBefore,
  'subtotals/subtotals-before.xlsx': subtotalsBefore,
  'adding/before.xlsx': adding,
  'chartmaking/removed.xlsx': charting,
  'books/Books.xlsx': booksFigures,
  'books/Numbers.xlsx': numbersFigures,
  'books/Money.xlsx': moneyFigures,
  'cellcharts/cellcharts.xlsx': { sheets: [cellCharts] },
  'pictures/pictures.xlsx': { sheets: [pictures] },
  'charts/charts.xlsx': { sheets: [chartsOn('classic')] },
  'charts-modern/charts.xlsx': { sheets: [chartsOn('modern')] },
};

// ---- What Excel shows ---------------------------------------------------------------------------------------------------------------

type SheetTexts = {
  readonly name: string;
  readonly atWidth: { readonly [ref: string]: string };
  readonly columns: readonly (readonly [letters: string, width: number, points: number, hidden: boolean])[];
  readonly rowHeights: readonly (readonly [row: number, points: number, hidden: boolean])[];
};

const WIDTH = 8.7265625;
const pointsOf = (width: number): number => Math.round(width * 11) / 2;

const textsOf = ({ name, cells, columns = {}, hiddenRows = [] }: Sheet): SheetTexts => ({
  name,
  atWidth: Object.fromEntries(
    Object.entries(cells)
      .map(([ref, cell]) => [ref, shownOf(cell)] as const)
      .filter(([, shown]) => shown !== ''),
  ),
  columns: Object.entries(columns).map(([letters, { width = WIDTH, hidden = false }]) => {
    return [letters, width, hidden ? 0 : pointsOf(width), hidden];
  }),
  rowHeights: hiddenRows.map(row => [row, 0, true]),
});

/** The texts of a workbook, with where they are from. */
export const textsFor = (book: Workbook): { readonly source: string; readonly sheets: readonly SheetTexts[] } => ({
  source: "computed: Excel's published rules for each format, British settings",
  sheets: book.sheets.map(textsOf),
});
