/**
 * What is wrong with a kind, in sentences: everything that can be told without looking at it.
 *
 *   node scripts/run.js scripts/templates/check.ts [KIND …]
 */
import { wholeWidth } from '../../src/xlsx/display/textwidth.ts';
import { fileName } from '../../src/xlsx/formula/excelnames.ts';
import type { PlainValue } from '../../src/xlsx/formula/types.ts';
import { cellRef } from '../../src/xlsx/read/view.ts';
import { answers, contents, type Filling, kept } from './answers.ts';
import { LISTED } from './catalogue.ts';
import { DESIGNS } from './designs.ts';
import { kinds, proveResults, type Written } from './index.ts';
import { INCOMPLETE } from './plan.ts';
import type { LaidList } from './references.ts';
import { laidOut } from './shapes.ts';
import type { Format, Kind, Laid, LaidCell, Place } from './types.ts';
import { faultsAtWork } from './work.ts';
import { workbook } from './workbook.ts';

/** How much wider the widest heading typeface is than Calibri, its stand-in included. */
const WIDER = 1.16;
/** A digit of Calibri 11 in pixels, in which columns are counted. */
const DIGIT = 7;

/** How wide a text is at the most, in any design, in the characters that columns are counted in. */
function widest(text: string, { role }: LaidCell): number {
  return Math.max(
    ...DESIGNS.map(({ looks }) => {
      const { name = 'Calibri', size = 11, bold = false } = looks[role].font ?? {};
      const width =
        wholeWidth(text, { name: 'Calibri', size: 11, bold, italic: false, vertAlign: null }, { dpr: 1 }) ??
        text.length * 8;
      return ((width / DIGIT) * (name === 'Calibri' ? 1 : WIDER) * size) / 11;
    }),
  );
}

/** Texts that end at the next filled cell. */
function cutTexts(laid: Laid, kind: Kind): string[] {
  const faults: string[] = [];
  for (const filling of ['example', 'handed out'] as const) {
    const shown = contents(laid, kind, filling);
    const joined = new Map(laid.joined.map(area => area.split(':') as [string, string]));
    for (const cell of laid.cells) {
      const text = shown.get(cellRef(cell.row, cell.col));
      if (typeof text !== 'string' || text === '' || cell.format === 'words') continue;
      const end = joined.get(cellRef(cell.row, cell.col));
      let [from, to] = [cell.col, cell.col];
      while (end !== undefined && cellRef(cell.row, to) !== end) to += 1;
      const isFree = (col: number): boolean => {
        const ref = cellRef(cell.row, col);
        const formula = laid.cells.some(
          ({ row, col: own, formula }) => row === cell.row && own === col && formula !== null,
        );
        return end === undefined && !formula && !shown.has(ref);
      };
      // A formula's text and a plain one both run on over empty cells.
      if (cell.align !== 'right') while (to < laid.widths.length && isFree(to + 1)) to += 1;
      if (cell.align === 'right' || cell.align === 'center') while (from > 1 && isFree(from - 1)) from -= 1;
      const room = laid.widths.slice(from - 1, to).reduce((sum, width) => sum + width, 0);
      const needed = widest(text, cell) + (cell.align === 'inset' ? 1.3 : 0);
      if (needed > room) {
        faults.push(`${cellRef(cell.row, cell.col)}: “${text}” needs ${needed.toFixed(1)} characters and has ${room}`);
      }
    }
  }
  return [...new Set(faults)];
}

/** Errors, and totals that are left when the example has gone. */
function leftOvers(laid: Laid, kind: Kind): string[] {
  const faults: string[] = [];
  const whole = answers(laid, kind, 'example');
  for (const filling of ['example', 'handed out', 'emptied'] as const satisfies readonly Filling[]) {
    for (const [ref, answer] of answers(laid, kind, filling)) {
      if (typeof answer === 'object') faults.push(`${ref} is ${JSON.stringify(answer)} with the workbook ${filling}`);
      else if (filling === 'emptied' && typeof answer === 'number' && answer !== 0 && answer !== whole.get(ref)) {
        faults.push(`${ref} still says ${answer} with the example taken out`);
      }
    }
  }
  return faults;
}

/** A result in a box of its own that says nothing yet: nobody knows what the empty box is for. */
function emptyBoxes(laid: Laid, kind: Kind): string[] {
  return (['handed out', 'emptied'] as const).flatMap(filling => {
    const all = answers(laid, kind, filling);
    const boxes = Map.groupBy(
      laid.cells.filter(({ role, formula }) => role === 'main' && formula !== null),
      ({ row }) => row,
    );
    return [...boxes]
      .filter(([, cells]) => cells.every(({ row, col }) => all.get(cellRef(row, col)) === ''))
      .map(([row]) => `row ${row} has an empty box with the workbook ${filling}`);
  });
}

/** Formats of figures that add up. */
const ADDED: ReadonlySet<Format> = new Set(['money', 'whole', 'number', 'decimal', 'hours']);

/**
 * A figure or a word filled in alone on a new line, such as money paid that nobody planned, or a shift that is nobody's yet: a
 * total that was the sum of its lines has to stay that.
 */
function lostFigures(laid: Laid, kind: Kind): string[] {
  const faults = new Set<string>();
  const before = answers(laid, kind, 'example');
  for (const list of laid.lists) {
    const { first, last, columns } = list;
    const inLines = laid.cells.filter(
      ({ row, col }) => row >= first && row <= last && col >= list.left && col < list.left + columns.size,
    );
    const free = inLines.findLast(({ value, formula, row }) => value !== null && formula === null && row < last)?.row;
    const line = inLines.filter(({ row }) => row === (free ?? first - 1) + 1);
    if (line.some(({ value }) => value !== null)) continue;
    /** How far the total under a column is from the sum of its lines; null where it is none. */
    const apart = (head: string, col: number, all: ReadonlyMap<string, PlainValue>, typed: number): number | null => {
      const total = laid.named.get(`${list.name}.${head}`);
      const said = total && all.get(cellRef(total.row, total.col));
      if (typeof said !== 'number') return null;
      const lines = inLines
        .filter(cell => cell.col === col)
        .map(({ row, value, format }) => all.get(cellRef(row, col)) ?? (value === null ? null : kept(value, format)));
      return Math.abs(said - typed - lines.reduce<number>((sum, one) => sum + (typeof one === 'number' ? one : 0), 0));
    };
    for (const cell of line) {
      const isFigure = ADDED.has(cell.format);
      const word = inLines.find(({ col, value }) => col === cell.col && typeof value === 'string')?.value;
      const filling = isFigure ? 7 : word;
      if (!cell.typed || filling === undefined || filling === null) continue;
      const after = answers(laid, kind, 'example', new Map([[cell, kept(filling, cell.format)]]));
      const filled = [...columns].find(([, col]) => col === cell.col)![0];
      for (const [head, col] of columns) {
        const [was, is] = [apart(head, col, before, 0), apart(head, col, after, isFigure && col === cell.col ? 7 : 0)];
        if (was === null || was > 1e-6 || (is !== null && is < 1e-6)) continue;
        faults.add(`${list.name}: the total of “${head}” is not its lines’ with “${filled}” alone filled in`);
      }
    }
  }
  return [...faults];
}

const isIn = ({ row, col }: Place, { first, left, columns }: LaidList, last: number): boolean =>
  row >= first && row <= last && col >= left && col < left + columns.size;

/**
 * What a person sees in a list is in its totals: a figure that stands alone on its line, also one typed over a formula, in every
 * line; and a line put in, which has no formulas yet. A list beside may lack the figure: it counts by words, and there are none.
 */
function uncounted(laid: Laid, kind: Kind): string[] {
  const faults = new Set<string>();
  const shown = answers(laid, kind, 'example');
  for (const list of laid.lists) {
    const inLines = (cell: LaidCell): boolean => isIn(cell, list, list.last);
    const apart = laid.lists.filter(other => other.left !== list.left);
    const results = laid.cells.filter(
      cell =>
        cell.formula !== null &&
        !apart.some(other => isIn(cell, other, other.close + 1)) &&
        !laid.lists.some(other => isIn(cell, other, other.last)),
    );
    const come = (cells: readonly LaidCell[]): readonly PlainValue[] => {
      const all = answers({ ...laid, cells }, kind, 'example');
      return results.map(({ row, col }) => all.get(cellRef(row, col)) ?? '');
    };
    const numbers = (values: readonly PlainValue[]): readonly number[] => values.map(value => Number(value) || 0);
    const isFilled = ({ typed, given, value }: LaidCell): boolean => typed && !given && value !== null;
    const full = numbers(come(laid.cells));

    const one = laid.cells.find(cell => inLines(cell) && isFilled(cell))?.row;
    const put = come(laid.cells.map(cell => (inLines(cell) && cell.row === one ? { ...cell, formula: null } : cell)));
    for (const [at, result] of results.entries()) {
      if (put[at] === INCOMPLETE || Math.abs(numbers(put)[at]! - full[at]!) < 1e-6) continue;
      faults.add(`${cellRef(result.row, result.col)} lacks a line of ${list.name} that was put in`);
    }

    const empty = laid.cells.map(cell => (inLines(cell) && isFilled(cell) ? { ...cell, value: null } : cell));
    const none = numbers(come(empty));
    for (const [head, col] of list.columns) {
      const column = laid.cells.filter(cell => inLines(cell) && cell.col === col);
      const figures = column.flatMap(({ row, value, format }) => {
        const figure = shown.get(cellRef(row, col)) ?? (value === null ? null : kept(value, format));
        return typeof figure === 'number' && figure !== 0 ? figure : [];
      });
      const sum = figures.reduce((total, figure) => total + figure, 0);
      if (!ADDED.has(column[0]!.format) || sum === 0) continue;
      const alone = empty.map(cell =>
        inLines(cell) && cell.col === col ? { ...cell, formula: null, typed: true, value: cell.row } : cell,
      );
      const typed = numbers(come(alone));
      const rows = column.reduce((total, { row }) => total + row, 0);
      results.forEach((result, at) => {
        // What stands under another column is that one's, and elsewhere a single figure tells nothing.
        const isUnder = result.row > list.last && [...list.columns.values()].includes(result.col);
        if (isUnder ? result.col !== col : figures.length < 2) return;
        const adds = [1, -1].find(sign => Math.abs(full[at]! - none[at]! - sign * sum) < 1e-6);
        if (adds !== undefined && Math.abs(typed[at]! - none[at]! - adds * rows) > 1e-6)
          faults.add(`${cellRef(result.row, result.col)} lacks what stands alone under “${list.name}.${head}”`);
      });
    }
  }
  return [...faults];
}

/** An amount as the page shows it; 0 where there is none. */
const pence = (amount: PlainValue | undefined): number =>
  typeof amount === 'number' ? Math.round(Math.abs(amount) * 100 + 1e-6) * Math.sign(amount) : 0;

/**
 * Half a box sold, a quarter of an hour worked: a total of amounts that are worked out has to stay what those on the page add up
 * to, to the penny.
 */
function lostPence(laid: Laid, kind: Kind): string[] {
  const faults = new Set<string>();
  const before = answers(laid, kind, 'example');
  const isAmount = ({ format, formula }: LaidCell): boolean => format === 'money' && formula !== null;
  const inLines = ({ row }: LaidCell): boolean => laid.lists.some(({ first, last }) => row >= first && row <= last);
  for (const [price, quantity] of [
    [0.07, 0.25],
    [0.11, 0.75],
    [0.29, 0.5],
  ] as const) {
    const odd = new Map<LaidCell, number>();
    for (const cell of laid.cells) {
      const more = cell.format === 'money' ? price : ['number', 'decimal'].includes(cell.format) ? quantity : 0;
      if (more > 0 && cell.typed && typeof cell.value === 'number' && inLines(cell)) odd.set(cell, cell.value + more);
    }
    const after = answers(laid, kind, 'example', odd);
    for (const { first, last, columns } of laid.lists) {
      for (const [head, col] of columns) {
        const lines = laid.cells.filter(
          cell => isAmount(cell) && cell.col === col && cell.row >= first && cell.row <= last,
        );
        const sum = (all: ReadonlyMap<string, PlainValue>): number =>
          lines.reduce((total, { row }) => total + pence(all.get(cellRef(row, col))), 0);
        for (const cell of laid.cells) {
          const at = cellRef(cell.row, cell.col);
          const was = pence(before.get(at));
          if (!isAmount(cell) || lines.includes(cell) || was === 0 || was !== sum(before)) continue;
          const apart = Math.abs(pence(after.get(at)) - sum(after));
          if (apart > 0 && apart < 10) faults.add(`${at} is not what the amounts of “${head}” add up to, to the penny`);
        }
      }
    }
  }
  return [...faults];
}

const FUNCTION = /([A-Z][A-Z0-9.]*)\(/g;

function formulaFaults({ cells, colourRules }: Laid): string[] {
  const faults = new Set<string>();
  for (const { formula } of cells) {
    for (const [, name = ''] of (formula ?? '').replace(/"[^"]*"/g, '').matchAll(FUNCTION)) {
      if (name === 'TODAY' || name === 'NOW') faults.add(`${name}() in a cell: ${formula}`);
      if (fileName(name) !== name) faults.add(`${name} is not known to every Excel since 2010: ${formula}`);
    }
  }
  for (const { formula } of colourRules) {
    if (/\bNOW\(/.test(formula)) faults.add(`NOW() in a colour rule: ${formula}`);
  }
  return [...faults];
}

/**
 * The gallery's search looks inside words. "invoice" is to find the sales kinds and who owes by how late, and "invoice due"
 * the invoice alone.
 */
function searchFaults(id: string, { what }: Kind): string[] {
  const { name, category } = LISTED.find(listed => listed.id === id)!;
  const text = `${name} ${what}`.toLowerCase();
  const faults: string[] = [];
  const isOwed = id === 'aged-debtors';
  if (category !== 'sales' && text.includes('invoice') !== isOwed)
    faults.push(`“invoice” ${isOwed ? 'does not find' : 'finds'} it`);
  const hasBoth = text.includes('due') && (category === 'sales' || isOwed);
  if (hasBoth !== (id === 'invoice')) faults.push(`“invoice due” ${hasBoth ? 'finds' : 'does not find'} it`);
  return faults;
}

export function faultsOf({ id, title, kind }: Written): readonly string[] {
  const laid = laidOut(title, kind);
  try {
    proveResults(id, kind, laid);
  } catch (error) {
    return [String(error)];
  }
  const faults = [
    ...searchFaults(id, kind),
    ...formulaFaults(laid),
    ...leftOvers(laid, kind),
    ...emptyBoxes(laid, kind),
    ...lostFigures(laid, kind),
    ...uncounted(laid, kind),
    ...lostPence(laid, kind),
    ...cutTexts(laid, kind),
  ];
  if (faults.length > 0) return faults;
  return faultsAtWork(workbook(laid, contents(laid, kind, 'handed out'), DESIGNS[0]!), laid, kind);
}

if (import.meta.main) {
  for (const written of await kinds(process.argv.slice(2))) {
    const faults = faultsOf(written);
    console.log(`${faults.length === 0 ? '✔' : '✖'} ${written.id}`);
    for (const fault of faults) console.log(`    ${fault}`);
    if (faults.length > 0) process.exitCode = 1;
  }
}
