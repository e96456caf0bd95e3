/**
 * Two large workbooks as scripts write them: every formula written out whole, its right answer beside it. Formulas filled down
 * in Excel are kept as one text; these, of which a person sees no difference, are hundreds of thousands.
 */
import { type BookParts, bookBytes } from '../test/package.ts';

const SETTINGS: Pick<BookParts, 'names' | 'parts' | 'relates'> = {
  names: '<calcPr calcId="191029"/>',
  parts: {
    'xl/styles.xml':
      '<styleSheet><fonts count="1"><font><sz val="11"/><name val="Calibri"/></font></fonts><fills count="1"><fill><patternFill patternType="none"/></fill></fills><borders count="1"><border/></borders><cellXfs count="1"><xf numFmtId="0" fontId="0" fillId="0" borderId="0"/></cellXfs></styleSheet>',
  },
  relates: [['styles', 'styles.xml']],
};

type Cell = number | string | { readonly formula: string; readonly answer: number | string };

function cellXml(ref: string, cell: Cell): string {
  const [formula, value] = typeof cell === 'object' ? [`<f>${cell.formula}</f>`, cell.answer] : ['', cell];
  if (typeof value === 'number') return `<c r="${ref}">${formula}<v>${value}</v></c>`;
  return formula === ''
    ? `<c r="${ref}" t="inlineStr"><is><t>${value}</t></is></c>`
    : `<c r="${ref}" t="str">${formula}<v>${value}</v></c>`;
}

/** A sheet of headings and, from row 2 on, as many rows as asked for. */
function sheetOf(headings: readonly string[], rows: number, cellsOf: (row: number) => readonly Cell[]): string {
  const lines = Array.from({ length: rows + 1 }, (_, at) => {
    const row = at + 1;
    const cells = at === 0 ? headings : cellsOf(row);
    return `<row r="${row}">${cells.map((cell, col) => cellXml(`${'ABCDEFGH'[col]}${row}`, cell)).join('')}</row>`;
  });
  const text = `<worksheet><sheetViews><sheetView workbookViewId="0"/></sheetViews><sheetFormatPr defaultRowHeight="15"/><sheetData>${lines.join('')}</sheetData></worksheet>`;
  return Buffer.from(text, 'latin1').toString('latin1');
}

// ---- Orders -----------------------------------------------------------------------------------------------------------------

export const ORDERS = 100_000;
const ARTICLES = 3000;

/** What an article is called, costs and weighs, in quarters, so that every product is exact. */
const named = (article: number): string => `Article no. ${article}`;
const priceOf = (article: number): number => ((article * 37) % 4000) / 4 + 1;
const weightOf = (article: number): number => ((article * 11) % 90) / 4;

/** 100,000 orders, each of which looks its article up three times: 18 million letters of formulas. */
export function orders(): Uint8Array {
  const lookedUp = (row: number, column: number, answer: number | string): Cell => ({
    formula: `VLOOKUP($B${row},'Articles in stock'!$A$2:$D$${ARTICLES + 1},${column},FALSE)`,
    answer,
  });
  return bookBytes({
    ...SETTINGS,
    sheets: {
      Orders: sheetOf(['Order', 'Article', 'Pieces', 'Name', 'Price', 'Weight', 'Amount'], ORDERS, row => {
        const article = 1000 + ((row * 7919) % ARTICLES);
        const pieces = (row % 24) + 1;
        return [
          row,
          article,
          pieces,
          lookedUp(row, 2, named(article)),
          lookedUp(row, 3, priceOf(article)),
          lookedUp(row, 4, weightOf(article)),
          { formula: `C${row}*E${row}`, answer: pieces * priceOf(article) },
        ];
      }),
      'Articles in stock': sheetOf(['Article', 'Name', 'Price', 'Weight'], ARTICLES, row => {
        const article = 998 + row;
        return [article, named(article), priceOf(article), weightOf(article)];
      }),
    },
  });
}

// ---- Thirty -----------------------------------------------------------------------------------------------------------------

const SHEETS = 30;
const ACCOUNTS = 10_000;

const sheetName = (sheet: number): string => `Day ${sheet}`;
const amountOf = (sheet: number, account: number): number => ((account * 31 + sheet * 7) % 8000) / 4;
/** Every sheet has its accounts in an order of its own. */
const accountOn = (sheet: number, row: number): number => 1 + (((row - 2) * 7 + sheet * 13) % ACCOUNTS);

/** 30 sheets of 10,000 accounts, each row of which looks three times into the sheet before: 870,000 formulas. */
export function thirty(): Uint8Array {
  const sheets = Array.from({ length: SHEETS }, (_, at) => {
    const sheet = at + 1;
    const before = (column: string): string => `'${sheetName(sheet - 1)}'!$${column}$2:$${column}$${ACCOUNTS + 1}`;
    const text = sheetOf(['Account', 'Amount', 'Before', 'The same', 'All before'], ACCOUNTS, row => {
      const account = accountOn(sheet, row);
      const amount = amountOf(sheet, account);
      if (sheet === 1) return [account, amount];
      const answer = amountOf(sheet - 1, account);
      return [
        account,
        amount,
        { formula: `_xlfn.XLOOKUP($A${row},${before('A')},${before('B')})`, answer },
        { formula: `INDEX(${before('B')},MATCH($A${row},${before('A')},0))`, answer },
        { formula: `SUMIFS(${before('B')},${before('A')},$A${row})`, answer },
      ];
    });
    return [sheetName(sheet), text] as const;
  });
  return bookBytes({ ...SETTINGS, sheets: Object.fromEntries(sheets) });
}
