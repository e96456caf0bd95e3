/**
 * The workbooks in which it is looked at how a sheet is drawn: looks, colour rules, tables, views and tabs; and what Excel
 * shows there. Fills and texts follow from the rules in the file, the theme and Excel's published definitions; they are
 * worked out here, from nothing of the program's.
 */
import { lettersOf } from './moves.ts';
import type { Cell, Value, Workbook } from './workbook.ts';

type Cells = { [ref: string]: Cell | Value };

/** "RRGGBB" as Excel's own colour number, the red in its lowest byte. */
const colourNumber = (hex: string): number => Number.parseInt(hex.match(/../g)!.reverse().join(''), 16);

const down = (column: string, values: readonly Value[], from = 2): Cells =>
  Object.fromEntries(values.map((value, at) => [`${column}${from + at}`, value]));

// ---- Looks, views and tabs -----------------------------------------------------------------------------------------------

/** On "Inputs" A10:C10 is the one joined block, and B2:C3 hold values. */
const looks: Workbook = {
  typeface: 'Aptos Narrow',
  sheets: [
    {
      name: 'Inputs',
      cells: { A1: 'Item', B1: 'Quantity', C1: 'Price', ...down('B', [3, 6, 9]), ...down('C', [2.5, 3.75, 5]) },
      joined: ['A10:C10'],
    },
    { name: 'Empty', cells: {} },
    { name: 'Last', cells: { A1: 'The last sheet' } },
  ],
};

/** "gridlines-off" is seen as Excel shows a new sheet, whatever its name says: what is done to it is the check's. */
const view: Workbook = {
  typeface: 'Aptos Narrow',
  sheets: [
    { name: 'plain', cells: { A1: 'Plain' } },
    {
      name: 'gridlines-off',
      cells: Object.fromEntries(
        Array.from({ length: 480 }, (_, at) => [`${lettersOf((at % 12) + 1)}${Math.floor(at / 12) + 1}`, at]),
      ),
    },
  ],
};

const SUMS = 'sum,count,average,max,min,product,count-numbers,stdev,stdevp,var,varp'.split(',');

const named = (names: readonly string[]): Workbook => ({
  typeface: 'Aptos Narrow',
  sheets: names.map((name, at) => ({
    name,
    cells: at === 0 ? { A1: 'Amount', ...down('B', [4, 8, 15, 16, 23, 42, 7, 9, 11, 13]) } : { A1: name },
  })),
});

/** 33 sheets, and 17 of which the first has figures in B2:B11. */
const many = named([
  ...SUMS,
  ...SUMS.map(name => `${name}-two`),
  ...SUMS.slice(1).map(name => `sorted-${name}`),
  'sorted-own',
]);
const some = named(['nothing', ...SUMS, ...SUMS.slice(0, 5).map(name => `hidden-${name}`)]);

// ---- Formulas filled down, and lists to pick from --------------------------------------------------------------------------

const shared: Workbook = {
  sheets: [
    {
      name: 'Shared',
      cells: {
        ...down('A', [1, 2, 3, 4]),
        B2: { formula: 'A2+1', value: 2, run: { id: 0, over: 'B2:B5' } },
        B3: { value: 3, run: { id: 0 } },
        B4: { value: 4, run: { id: 0 } },
        B5: { value: 5, run: { id: 0 } },
      },
    },
  ],
};

const DAY = { format: 14 } as const;
const listRule = (cell: string, list: string, more = ''): string =>
  `<dataValidation type="list" allowBlank="1" showInputMessage="1" showErrorMessage="1"${more} sqref="${cell}"><formula1>${list}</formula1></dataValidation>`;

/** B1 takes a colour, B2 what stands in E1:E3, a date among it, and B3 a size without showing its arrow. */
const lists: Workbook = {
  sheets: [
    {
      name: 'Lists',
      columns: { E: { width: 12.7265625 } },
      cells: {
        A1: 'Colour',
        A2: 'Day',
        A3: 'Size',
        E1: 'First',
        // The 14th of March 2026.
        E2: { value: 46095, look: DAY },
        E3: 12.5,
      },
      entryRules: `<dataValidations count="3">${listRule('B1', '"Red,Green,Blue"')}${listRule('B2', '$E$1:$E$3')}${listRule('B3', '"Small,Large"', ' showDropDown="1"')}</dataValidations>`,
    },
  ],
};

const LISTS = {
  source: "computed: each item as Excel's published rules show its cell, British settings",
  cases: [
    { name: 'words', cell: 'B1', items: ['Red', 'Green', 'Blue'] },
    { name: 'range', cell: 'B2', items: ['First', '14/03/2026', '12.5'] },
    { name: 'no-arrow', cell: 'B3', items: [] },
  ],
};

// ---- Colour rules ----------------------------------------------------------------------------------------------------------

/** What the rule puts on a cell, as the workbook's second format for rules has it. */
const GOOD = { fill: 'C6EFCE', ink: '006100' } as const;
const NO_FILL = 16_777_215;

const HELD = [3, 25, 10, 11] as const;

/** From one colour to the other in nineteen equal steps: every channel's step is a whole number. */
const SCALE = { from: [248, 105, 107], to: [58, 200, 126] } as const;
const SCALE_COLUMN = 'AD';
const hexOf = (channels: readonly number[]): string =>
  channels.map(channel => channel.toString(16).padStart(2, '0').toUpperCase()).join('');
const scaled = (step: number): string =>
  hexOf(SCALE.from.map((from, at) => from + ((SCALE.to[at]! - from) / 19) * step));

const rules: Workbook = {
  sheets: [
    {
      name: 'Rules',
      cells: {
        B1: 'Above ten',
        ...down('B', HELD),
        ...down(
          SCALE_COLUMN,
          Array.from({ length: 20 }, (_, step) => step + 1),
        ),
      },
      rules: `<conditionalFormatting sqref="B2:B5"><cfRule type="cellIs" dxfId="1" priority="1" operator="greaterThan"><formula>10</formula></cfRule></conditionalFormatting><conditionalFormatting sqref="${SCALE_COLUMN}2:${SCALE_COLUMN}21"><cfRule type="colorScale" priority="2"><colorScale><cfvo type="min"/><cfvo type="max"/><color rgb="FF${hexOf(SCALE.from)}"/><color rgb="FF${hexOf(SCALE.to)}"/></colorScale></cfRule></conditionalFormatting>`,
    },
  ],
};

const RULES = {
  source: 'computed: the formats and colours that the rules in the file name, a scale in equal steps',
  cases: [
    {
      name: 'greater-10',
      col: 'B',
      cells: HELD.map(value =>
        value > 10 ? [colourNumber(GOOD.fill), 1, colourNumber(GOOD.ink)] : [NO_FILL, -4142, 0],
      ),
    },
    {
      name: 'scale-2-clean',
      col: SCALE_COLUMN,
      cells: Array.from({ length: 20 }, (_, step) => [colourNumber(scaled(step)), 1, 0]),
    },
  ],
};

// ---- A table ---------------------------------------------------------------------------------------------------------------

/** The theme's first accent, and what Excel's palette names 80% lighter of it. */
const ACCENT = { plain: '4472C4', lightest: 'D9E1F2' } as const;

const HEADINGS = ['Region', 'Sales', 'Units'] as const;
const BODY: readonly (readonly Value[])[] = [
  ['North', 12, 3],
  ['South', 7, 5],
  ['East', 9, 1],
  ['West', 15, 8],
];

const tables: Workbook = {
  sheets: [
    {
      name: 'Tables',
      scrolledTo: 'A26',
      cells: Object.fromEntries(
        [HEADINGS, ...BODY].flatMap((line, row) => line.map((value, at) => [`${lettersOf(at + 2)}${row + 2}`, value])),
      ),
      tables: [{ name: 'T1', ref: 'B2:D6', headings: HEADINGS, style: 'TableStyleMedium2' }],
    },
  ],
};

/** That style fills its heading with the accent, its first row and every second after it with the lightest shade. */
const TABLES = {
  source: "computed: the published definition of the table's style over the workbook's theme",
  tables: [
    {
      name: 'T1',
      cells: [2, 3, 4, 5, 6].flatMap(row =>
        [2, 3, 4].map(column => {
          if (row === 2) return [row, column, colourNumber(ACCENT.plain), 1, colourNumber('FFFFFF'), true];
          const isBanded = row % 2 === 1;
          return [row, column, isBanded ? colourNumber(ACCENT.lightest) : NO_FILL, isBanded ? 1 : -4142, 0, false];
        }),
      ),
    },
  ],
};

/** One empty sheet, as a new workbook has it. */
const base: Workbook = { typeface: 'Aptos Narrow', sheets: [{ name: 'Sheet1', cells: {} }] };

export const SEEN_BOOKS: { readonly [file: string]: Workbook } = {
  'files/base.xlsx': base,
  'looks/looks.xlsx': looks,
  'view/view-before.xlsx': view,
  'tabs/many.xlsx': many,
  'tabs/some.xlsx': some,
  'shared/shared.xlsx': shared,
  'lists/lists.xlsx': lists,
  'rules/rules.xlsx': rules,
  'tables/tables.xlsx': tables,
};

export const SEEN: { readonly [file: string]: object } = {
  'lists/lists.json': LISTS,
  'rules/rules.json': RULES,
  'tables/tables.json': TABLES,
};
