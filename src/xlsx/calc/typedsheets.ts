/** The sheets that a typed formula names, alone or as a run: Jan:Mar!B2 is that cell of each sheet from Jan to Mar. */

import { walk } from '../formula/parser.ts';
import { writtenName, writtenPrefix } from '../formula/sheetprefix.ts';
import type { FormulaNode, SheetSpan } from '../formula/types.ts';
import type { FormulaContext } from './typedformula.ts';
import type { Read } from './typedtables.ts';
import { noSheet } from './typedwords.ts';

/** What stands before the cells in the file, with its "!". Excel writes a run from the left to the right. */
export function typedPrefix({ from, to }: SheetSpan, { sheets, cell }: FormulaContext): Read<string> {
  const placeOf = (typed: string): number => sheets.findIndex(one => one.name.toLowerCase() === typed.toLowerCase());
  const first = placeOf(from);
  if (first < 0) return { ok: false, why: noSheet(from) };
  if (to === null) return { ok: true, found: `${writtenName(sheets[first]!.opened)}!` };
  if (cell === undefined)
    return {
      ok: false,
      why: 'A run of sheets (like Jan:Mar) is not built in here yet. Add it up in a cell, and name that.',
    };
  const last = placeOf(to);
  if (last < 0) return { ok: false, why: noSheet(to) };
  const [left, right] = [sheets[Math.min(first, last)]!, sheets[Math.max(first, last)]!];
  return { ok: true, found: `${writtenPrefix(left.opened, left === right ? null : right.opened)}!` };
}

/** Functions that take the cells of a run all together, in Excel as here. Nearly all others come to an error. */
const TAKE_RUNS: ReadonlySet<string> = new Set(
  (
    'SUM AVERAGE AVERAGEA COUNT COUNTA MAX MAXA MIN MINA MEDIAN PRODUCT LARGE SMALL ' +
    'STDEV STDEV.S STDEV.P STDEVA STDEVP STDEVPA VAR VAR.S VAR.P VARA VARP VARPA'
  ).split(' '),
);

export const RUN_OF_CELLS =
  'A run of sheets is taken in SUM, AVERAGE, COUNT, MAX, MIN and the like, before cells that each of its sheets has: SUM(Jan:Mar!B2).';

/** Whether a run of sheets stands anywhere but where such a function takes it. */
export function runMisplaced(tree: FormulaNode): boolean {
  const taken = new Set<FormulaNode>();
  const runs: FormulaNode[] = [];
  walk(tree, node => {
    if (node.t === 'ref' && node.sheet?.to != null) runs.push(node);
    if (node.t === 'fn' && TAKE_RUNS.has(node.name)) for (const one of node.args) taken.add(one);
  });
  return runs.some(run => !taken.has(run));
}
