/** A calculator over a workbook of a few cells, for tests; `cell('Sheet1!B3')` and the like name its cells shortly. */
import { buildCalc, type Calculator, type Renamed, stateOver } from '../src/xlsx/calc/index.ts';
import type { CalcOptions, CalcState, SheetCell } from '../src/xlsx/calc/types.ts';
import { EN_US } from '../src/xlsx/numbers/numfmt.ts';
import { dynamicCm, REL } from '../src/xlsx/read/arrays.ts';
import { savedOn } from '../src/xlsx/read/details.ts';
import { partText, textOf } from '../src/xlsx/read/parts.ts';
import { fromPackage } from '../src/xlsx/read/rich.ts';
import { parseRef } from '../src/xlsx/read/sheet.ts';
import { readSharedStrings } from '../src/xlsx/read/strings.ts';
import type { OpenedBook, ReadableBook } from '../src/xlsx/read/types.ts';
import { readRels, relatedPart } from '../src/xlsx/read/workbook.ts';
import { translateFormula } from '../src/xlsx/write/refshift.ts';
import { type MadeOptions, type MadeSheet, madeBook } from './book.ts';

export type MadeSheets = { readonly [name: string]: MadeSheet };

export type CalculatorOptions = MadeOptions & { readonly calc?: Partial<CalcOptions> };

function optionsOver(book: ReadableBook, options: Partial<CalcOptions> = {}): CalcOptions {
  return {
    textOf: part => textOf(book.pkg.read(part)),
    locale: EN_US,
    typing: {},
    today: { y: 2026, m: 3, d: 14 },
    sheetRef: sheet => `${book.sheets[Number(sheet)]?.name ?? sheet}!`,
    translate: translateFormula,
    ...options,
  };
}

export function madeCalc(
  sheets: MadeSheets,
  options: CalculatorOptions = {},
  renamed: Renamed | null = null,
): Calculator {
  const book = madeBook(sheets, options);
  return buildCalc(book, optionsOver(book, options.calc), renamed);
}

/** The calculator's own state over made sheets, for tests of its modules. */
export function madeState(sheets: MadeSheets, options: CalculatorOptions = {}): CalcState {
  const book = madeBook(sheets, options);
  return stateOver(book, optionsOver(book, options.calc));
}

/** "B3" on the first sheet, "2!B3" on the third. */
export function cell(text: string): SheetCell {
  const [, sheet, ref] = /^(?:(\d+)!)?(.*)$/.exec(text)!;
  return { sheet: Number(sheet ?? 0), ...parseRef(ref!)! };
}

/** What the change rail gives a calculator over a real workbook as it was opened. */
export function calculatorOptions(book: OpenedBook): CalcOptions {
  const rels = readRels(book.pkg, book.workbookPart);
  const strings = relatedPart(book.pkg, rels, '/sharedStrings');
  const rich = fromPackage(book.pkg, rels, REL);
  const today = new Date();
  return {
    textOf: part => partText(book.pkg, part),
    strings: strings === null ? undefined : readSharedStrings(partText(book.pkg, strings)).text,
    locale: EN_US,
    typing: {},
    today: { y: today.getFullYear(), m: today.getMonth() + 1, d: today.getDate() },
    savedOn: savedOn(book.pkg),
    translate: translateFormula,
    richOf: vm => rich.byVm.get(vm),
    dynamicCm: rich.meta === null ? null : dynamicCm(partText(book.pkg, rich.meta.part)),
    sheetRef: sheet => `${book.sheets[Number(sheet)]?.name ?? sheet}!`,
  };
}
