/** A calculator over a workbook of a few cells, for tests; `cell('Sheet1!B3')` and the like name its cells shortly. */
import { buildCalc, stateOver } from '../src/xlsx/calc/index.ts';
import type { CalcOptions, CalcState, Calculator, SheetCell } from '../src/xlsx/calc/types.ts';
import { EN_US } from '../src/xlsx/numbers/numfmt.ts';
import { textOf } from '../src/xlsx/read/parts.ts';
import { parseRef } from '../src/xlsx/read/sheet.ts';
import type { ReadableBook } from '../src/xlsx/read/types.ts';
import { type MadeOptions, type MadeSheet, madeBook } from './book.ts';

export type MadeSheets = { readonly [name: string]: MadeSheet };

export type CalculatorOptions = MadeOptions & { readonly calc?: Partial<CalcOptions> };

function optionsOver(book: ReadableBook, options: Partial<CalcOptions> = {}): CalcOptions {
  return {
    original: part => textOf(book.pkg.read(part)),
    locale: EN_US,
    typing: {},
    today: { y: 2026, m: 3, d: 14 },
    sheetRef: sheet => `${book.sheets[Number(sheet)]?.name ?? sheet}!`,
    ...options,
  };
}

export function madeCalc(sheets: MadeSheets, options: CalculatorOptions = {}): Calculator {
  const book = madeBook(sheets, options);
  return buildCalc(book, optionsOver(book, options.calc));
}

/** The same with the calculator's own state, for tests of its modules. */
export function madeState(sheets: MadeSheets, options: CalculatorOptions = {}): CalcState {
  const book = madeBook(sheets, options);
  return stateOver(book, optionsOver(book, options.calc));
}

/** "B3" on the first sheet, "2!B3" on the third. */
export function cell(text: string): SheetCell {
  const [, sheet, ref] = /^(?:(\d+)!)?(.*)$/.exec(text)!;
  return { sheet: Number(sheet ?? 0), ...parseRef(ref!)! };
}
