/**
 * A workbook that macros run over, held in memory: values in cells, and a list of what was asked for.
 *
 *   const host = macroHost({ Sheet1: { A1: 5 }, Sheet2: {} });
 *
 * It reads texts as a typist's plainest: a number, True and False, a formula kept as its words. Cells of `dates` and
 * `money` hold numbers shown so; what stands in `refuse` is refused as it is written.
 */

import { r1c1ToA1 } from '../src/xlsx/macro/r1c1.ts';
import type { HostSheet, HostState, MacroHost, MacroValue } from '../src/xlsx/macro/types.ts';
import { cellNumberText, EMPTY, HostRefusal, num } from '../src/xlsx/macro/values.ts';
import { areaText, covers, meets } from '../src/xlsx/read/areas.ts';
import { parseRange } from '../src/xlsx/read/sheet.ts';
import type { Area, CellPlace } from '../src/xlsx/read/types.ts';
import { cellOf, cellRef } from '../src/xlsx/read/view.ts';
import { jump, rowIndex } from '../src/xlsx/tools/moves.ts';
import { filledByRow } from './jumps.ts';

export type HeldValue = number | string | boolean;

export type HostOptions = {
  readonly sheets?: { readonly [name: string]: Partial<HostSheet> };
  readonly book?: string | null;
  readonly decimal?: string;
  readonly joins?: readonly string[];
  readonly hiddenRows?: readonly number[];
  readonly dates?: readonly string[];
  readonly money?: readonly string[];
  readonly refuse?: readonly string[];
  /** States that the cells are not in: `unless` refuses them. */
  readonly otherwise?: readonly HostState['property'][];
};

export type HeldHost = MacroHost & {
  /** What cells hold, by "Sheet1!A1". */
  readonly cells: Map<string, HeldValue>;
  /** Changes of looks, widths and emptyings, in order: "Sheet1!A1:B2 bold true". */
  readonly asked: string[];
  reads: number;
};

export function macroHost(
  books: { readonly [name: string]: { readonly [ref: string]: HeldValue } } = { Sheet1: {} },
  options: HostOptions = {},
): HeldHost {
  const sheets = Object.keys(books).map((name, index): HostSheet => {
    return { index, name, codeName: `Code${name}`, hasCells: true, hidden: false, ...options.sheets?.[name] };
  });
  const cells = new Map<string, HeldValue>();
  for (const [name, held] of Object.entries(books)) {
    for (const [ref, value] of Object.entries(held)) cells.set(`${name}!${ref}`, value);
  }
  const asked: string[] = [];
  const named = (sheet: number): string => {
    const found = sheets[sheet];
    if (found === undefined) throw new HostRefusal('That sheet is not in this workbook.');
    return found.name;
  };
  const at = (sheet: number, row: number, col: number): string => `${named(sheet)}!${cellRef(row, col)}`;
  const joins = (options.joins ?? []).map(ref => parseRange(ref)!);
  const note = (sheet: number, area: Area, words: string): void => {
    asked.push(`${named(sheet)}!${areaText(area)} ${words}`);
  };
  const filled = (sheet: number): CellPlace[] =>
    Array.from(cells.keys(), key => key.split('!') as [string, string])
      .filter(([name]) => name === named(sheet))
      .map(([, ref]) => cellOf(ref)!);

  const host: HeldHost = {
    cells,
    asked,
    reads: 0,
    sheets: () => sheets,
    bookCodeName: () => (options.book === undefined ? 'ThisWorkbook' : options.book),
    decimal: () => options.decimal ?? '.',
    read(sheet, row, col): MacroValue {
      host.reads++;
      const value = cells.get(at(sheet, row, col));
      if (typeof value === 'string' && value.startsWith('#')) {
        const ref = cellRef(row, col);
        throw new HostRefusal(
          `${ref} holds the error ${value}. A macro reading an error value is not run by this app yet.`,
        );
      }
      return value === undefined ? EMPTY : typeof value === 'number' ? num(value, 'Double', true) : value;
    },
    shows(_sheet, row, col) {
      const ref = cellRef(row, col);
      return options.dates?.includes(ref) ? 'date' : options.money?.includes(ref) ? 'money' : 'number';
    },
    write(sheet, row, col, value, how, place) {
      const key = at(sheet, row, col);
      if (options.refuse?.includes(cellRef(row, col))) throw new HostRefusal(`${cellRef(row, col)} is locked.`, place);
      if (value === EMPTY || value === '') cells.delete(key);
      else if (typeof value === 'boolean') cells.set(key, value);
      else if (typeof value === 'string') {
        const formula = value.startsWith('=') && how === 'r1c1' ? r1c1ToA1(value, row, col) : value;
        if (formula === null) {
          throw new HostRefusal(`The formula ${value} names cells in a way this app does not read yet.`, place);
        }
        const words = formula.trim();
        cells.set(key, words !== '' && Number.isFinite(Number(words)) ? Number(words) : formula);
      } else if ('v' in value) cells.set(key, Number(cellNumberText(value.v) ?? value.v));
      else throw new HostRefusal('A value of that kind cannot go in a cell yet.', place);
    },
    format: (sheet, area, { property, value }) => note(sheet, area, `${property} ${value}`),
    clear(sheet, area) {
      note(sheet, area, 'clear');
      for (const { row, col } of filled(sheet)) {
        if (covers(area, { top: row, bottom: row, left: col, right: col })) cells.delete(at(sheet, row, col));
      }
    },
    width: (sheet, left, right, chars) => note(sheet, { top: 1, bottom: 1, left, right }, `width ${chars}`),
    unless(_sheet, _area, { property }) {
      if (options.otherwise?.includes(property)) throw new HostRefusal(`The cells are not so already (${property}).`);
    },
    jump(sheet, { row, col }, direction) {
      return jump(
        rowIndex(filledByRow(filled(sheet)), new Set(options.hiddenRows), new Set(), joins),
        row,
        col,
        direction,
      );
    },
    joined(_sheet, area) {
      let whole = area;
      for (let before: Area | null = null; before !== whole; ) {
        before = whole;
        for (const join of joins) {
          if (!meets(join, whole) || covers(whole, join)) continue;
          whole = {
            top: Math.min(whole.top, join.top),
            left: Math.min(whole.left, join.left),
            bottom: Math.max(whole.bottom, join.bottom),
            right: Math.max(whole.right, join.right),
          };
        }
      }
      return whole;
    },
    settle() {},
  };
  return host;
}
