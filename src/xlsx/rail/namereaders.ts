/**
 * Who reads a name: formulas in cells, which are worked out again when it changes, other names, and what stands in no cell,
 * which this app does not work out and which therefore keeps the names that it reads as they are.
 */
import type { Calculator, SheetCell } from '../calc/types.ts';
import { parseFormula } from '../formula/references.ts';
import { partText } from '../read/parts.ts';
import { attr, findTagsAmong } from '../read/tags.ts';
import { namesIn } from '../tools/names.ts';
import { calculator, frame } from './frame.ts';
import { addedEntries } from './identity.ts';
import { HOLDERS, looseFormulas, ruleFormulas } from './looseformulas.ts';
import { formulasTyped, original } from './state.ts';
import type { RailState, SheetKey } from './types.ts';

/** Names by their small letters: a formula may write them in any. */
type LowerNames = ReadonlySet<string>;

/** Whether a formula calls one of some names, or cannot be read and may. */
function callsName(text: string, names: LowerNames): boolean {
  const { bad, names: called } = parseFormula(text);
  return bad || called.some(({ name }) => names.has(name.toLowerCase()));
}

// ---- Formulas in cells --------------------------------------------------------------------------------------------------

type Callers = ReadonlyMap<string, readonly SheetCell[]>;

/** By calculator: the file's formulas never change while it lives. */
const callersKnown = new WeakMap<Calculator, Callers>();

function callersOf(rail: RailState): Callers {
  const calc = calculator(rail);
  const known = callersKnown.get(calc);
  if (known) return known;
  const callers = new Map<string, SheetCell[]>();
  const sheets: readonly SheetKey[] = [
    ...rail.book.sheets.map(({ index }) => index),
    ...addedEntries(rail).map(({ sheet }) => sheet),
  ];
  for (const sheet of sheets) {
    for (const formula of calc.sheetOf(sheet)?.formulas.values() ?? []) {
      // A what-if table says no formula of its own; the one it works out is a cell's.
      if (formula.t === 'dataTable') continue;
      for (const name of calc.namesReached(formula)) {
        const { row, col } = formula;
        const list = callers.get(name);
        if (list) list.push({ sheet, row, col });
        else callers.set(name, [{ sheet, row, col }]);
      }
    }
  }
  callersKnown.set(calc, callers);
  return callers;
}

/** The file's formulas that reach one of some names, through others too, where they stood as opened. */
export function nameCallers(rail: RailState, names: LowerNames): readonly SheetCell[] {
  if (names.size === 0) return [];
  const callers = callersOf(rail);
  // A formula that cannot be read may reach any.
  return [...names, '*'].flatMap(name => callers.get(name) ?? []);
}

/** The formulas of a calculator that read more of a table than their own row of it, by the table's name in small letters. */
const tableReadersKnown = new WeakMap<Calculator, Callers>();

const readsOwnRow = (spec: string): boolean => /#this row/i.test(spec);

/** The tables that a formula reads more of than its own row, in small letters. */
const tablesIn = (text: string): readonly string[] =>
  text.includes('[')
    ? parseFormula(text).tables.flatMap(({ table, spec }) => (readsOwnRow(spec) ? [] : (table?.toLowerCase() ?? [])))
    : [];

function readersOfTables(rail: RailState): Callers {
  const calc = calculator(rail);
  const known = tableReadersKnown.get(calc);
  if (known) return known;
  const readers = new Map<string, SheetCell[]>();
  const add = (table: string, cells: readonly SheetCell[]): void =>
    void readers.set(table, [...(readers.get(table) ?? []), ...cells]);
  const sheets: readonly SheetKey[] = [
    ...rail.book.sheets.map(({ index }) => index),
    ...addedEntries(rail).map(({ sheet }) => sheet),
  ];
  for (const sheet of sheets) {
    for (const formula of calc.sheetOf(sheet)?.formulas.values() ?? []) {
      const { row, col } = formula;
      for (const table of new Set(tablesIn((formula.master ?? formula).text))) add(table, [{ sheet, row, col }]);
    }
  }
  // Those as opened: who reads a name that changed is worked out again anyway.
  for (const { name, text } of namesIn(original(rail, rail.book.workbookPart).text)) {
    for (const table of new Set(tablesIn(text))) add(table, nameCallers(rail, new Set([name.toLowerCase()])));
  }
  tableReadersKnown.set(calc, readers);
  return readers;
}

/** The file's formulas whose answers more rows of a table can change, where they stood as opened. */
export function tableReaders(rail: RailState, table: string): readonly SheetCell[] {
  const called = table.toLowerCase();
  // Without brackets a table is named as a defined name is.
  return [...(readersOfTables(rail).get(called) ?? []), ...(callersOf(rail).get(called) ?? [])];
}

// ---- Everything else ------------------------------------------------------------------------------------------------------

/** The names, and every other that reaches one of them. */
function widened(rail: RailState, names: LowerNames): LowerNames {
  const wide = new Set(names);
  const others = rail.ask.namesNow(rail).map(({ name, text }) => ({ name: name.toLowerCase(), text }));
  for (let size = -1; size !== wide.size; ) {
    size = wide.size;
    for (const { name, text } of others) if (!wide.has(name) && callsName(text, wide)) wide.add(name);
  }
  return wide;
}

/** What is tied to a name in an attribute: a PivotTable's source, and the name that Excel makes for a slicer. */
const TIED: readonly (readonly [part: RegExp, what: string])[] = [
  [/^xl\/pivotCache\/pivotCacheDefinition/, HOLDERS.pivot],
  [/^xl\/slicerCaches\//, 'a slicer'],
  [/^xl\/timelineCaches\//, 'a timeline'],
];
const BY_NAME: ReadonlySet<string> = new Set([
  'worksheetSource',
  'rangeSet',
  'slicerCacheDefinition',
  'timelineCacheDefinition',
]);

/** What besides a cell reads one of some names, in words; null for nothing. */
export function readBeside(rail: RailState, names: LowerNames): string | null {
  const wide = widened(rail, names);
  const rule = ruleFormulas(rail).find(({ text }) => callsName(text, wide));
  if (rule) return `a rule or dropdown on "${rule.name}"`;
  for (const { where, text } of looseFormulas(rail)) {
    if (where !== 'name' && callsName(text, wide)) return HOLDERS[where];
  }
  return tiedTo(rail, wide);
}

/** What is tied to one of some names, or tables, by an attribute; `except` are parts not asked. */
export function tiedTo(rail: RailState, names: LowerNames, except: ReadonlySet<string> = new Set()): string | null {
  const { pkg } = frame(rail).view;
  const tied = (part: string): boolean =>
    findTagsAmong(partText(pkg, part), BY_NAME).some(tag => names.has((attr(tag, 'name') ?? '').toLowerCase()));
  const asked = pkg.names().filter(part => !except.has(part));
  for (const [parts, what] of TIED) if (asked.some(part => parts.test(part) && tied(part))) return what;
  return null;
}

/** Whether anything works with a name: a formula in a cell, the file's or typed, or what stands in none. */
export function isNameRead(rail: RailState, name: string): boolean {
  const names = widened(rail, new Set([name.toLowerCase()]));
  return (
    formulasTyped(rail).some(({ value }) => callsName(value.text, names)) ||
    nameCallers(rail, names).length > 0 ||
    readBeside(rail, names) !== null
  );
}

/** How many formulas say a name: in cells, typed or the file's, and behind other names. */
export function timesUsed(rail: RailState, name: string): number {
  const names = new Set([name.toLowerCase()]);
  const typed = formulasTyped(rail).filter(({ value }) => callsName(value.text, names));
  const others = rail.ask.namesNow(rail).filter(one => callsName(one.text, names));
  return nameCallers(rail, names).length + typed.length + others.length;
}
