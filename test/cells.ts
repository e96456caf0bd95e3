/** A few cells to work formulas out over: what a test needs where no workbook is opened. */
import { evaluate } from '../src/xlsx/formula/evaluate.ts';
import { parse, walk } from '../src/xlsx/formula/parser.ts';
import { areaAt } from '../src/xlsx/formula/references.ts';
import type {
  CalcModel,
  EvalContext,
  FormulaValue,
  FunctionEntry,
  ModelName,
  PlainValue,
  TableRecord,
} from '../src/xlsx/formula/types.ts';
import { BLANK, err } from '../src/xlsx/formula/values.ts';
import { firstNot } from '../src/xlsx/read/ordered.ts';

/** Cells by their address, "B2", or "Other!B2" for a sheet but the first. A text that is an error's code is that error. */
export type Cells = Readonly<Record<string, number | string | boolean>>;

export type Surroundings = {
  /** "Sheet1" alone unless given. */
  readonly sheets?: readonly string[];
  /** Defined names of the workbook and their texts. */
  readonly names?: Readonly<Record<string, string>>;
  readonly tables?: readonly TableRecord[];
  readonly hiddenRows?: readonly number[];
  /** Cells, "B2", whose formulas call SUBTOTAL. */
  readonly subtotals?: readonly string[];
};

export function modelOf(cells: Cells, around: Surroundings = {}): CalcModel {
  const sheets = (around.sheets ?? ['Sheet1']).map(name => name.toLowerCase());
  const rows = new Map<string, PlainValue>();
  const filled: { readonly sheet: number; readonly row: number; readonly col: number; readonly value: PlainValue }[] =
    [];
  for (const [address, written] of Object.entries(cells)) {
    const bang = address.indexOf('!');
    const sheet = bang < 0 ? 0 : sheets.indexOf(address.slice(0, bang).toLowerCase());
    const place = areaAt(address, bang + 1)!;
    const value = typeof written === 'string' && /^#[A-Z]+[/!?A-Z0]*$/.test(written) ? err(written) : written;
    rows.set(`${sheet}:${place.top}:${place.left}`, value);
    filled.push({ sheet, row: place.top, col: place.left, value });
  }
  filled.sort((a, b) => a.row - b.row || a.col - b.col);

  const names = new Map<string, ModelName>();
  for (const [name, text] of Object.entries(around.names ?? {})) {
    const parsed = parse(text);
    let relative = false;
    if (parsed.ok) {
      walk(parsed.ast, node => {
        if (node.t === 'ref') relative ||= !(node.abs.top && node.abs.left && node.abs.bottom && node.abs.right);
      });
    }
    names.set(name.toLowerCase(), { name, scope: -1, text, parsed, relative });
  }
  const tables = around.tables ?? [];
  const subtotals = new Set(around.subtotals ?? []);
  const hidden = new Set(around.hiddenRows ?? []);
  return {
    cell: (sheet, row, col) => rows.get(`${sheet}:${row}:${col}`) ?? BLANK,
    each(sheet, area, visit) {
      const first = firstNot(filled.length, at => filled[at]!.row < area.top);
      for (let at = first; at < filled.length && filled[at]!.row <= area.bottom; at++) {
        const { sheet: on, row, col, value } = filled[at]!;
        if (on !== sheet || col < area.left || col > area.right) continue;
        const answer = visit(row, col, value);
        if (answer !== null && answer !== undefined) return answer;
      }
      return null;
    },
    stamp: () => 0,
    sheetIndex: name => sheets.indexOf(name.toLowerCase()),
    sheetsBetween: (from, to) => {
      const [first, last] = [Number(from), Number(to)].toSorted((a, b) => a - b) as [number, number];
      return Array.from({ length: last - first + 1 }, (_, at) => first + at);
    },
    name: name => names.get(name.toLowerCase()) ?? null,
    table: name => tables.find(table => table.displayName.toLowerCase() === name.toLowerCase()) ?? null,
    tableAt: (sheet, row, col) =>
      tables.find(
        ({ sheet: on, area }) =>
          on === sheet && row >= area.top && row <= area.bottom && col >= area.left && col <= area.right,
      ) ?? null,
    isSubtotal: (_sheet, row, col) =>
      [...subtotals].some(address => {
        const place = areaAt(address)!;
        return place.top === row && place.left === col;
      }),
    rowHidden: (_sheet, row) => hidden.has(row),
    rowSifted: () => false,
    spillAt: () => null,
  };
}

/** What a formula standing in A1 of the first sheet is worked out with; `fields` change what a test is about. */
export function contextOf(
  model: CalcModel,
  functions: ReadonlyMap<string, FunctionEntry> = new Map(),
  fields: Partial<EvalContext> = {},
): EvalContext {
  return {
    model,
    functions,
    root: null,
    sheet: 0,
    row: 1,
    col: 1,
    dr: 0,
    dc: 0,
    array: false,
    arrayFormula: false,
    locale: null,
    typing: null,
    today: { y: 2026, m: 6, d: 15 },
    date1904: false,
    ...fields,
  };
}

/** Reads a formula's stored text and works it out, its top node being the root. */
export function workOut(text: string, context: EvalContext): FormulaValue {
  const parsed = parse(text);
  if (!parsed.ok) throw new Error(`${text}: ${parsed.why}`);
  return evaluate(parsed.ast, { ...context, root: parsed.ast });
}
