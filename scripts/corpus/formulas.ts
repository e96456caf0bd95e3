/** Every formula of a workbook worked out from the file's own inputs and compared with the answer Excel stored for it. */
import type { Calculator } from '../../src/xlsx/calc/index.ts';
import type { CalcFormula } from '../../src/xlsx/calc/types.ts';
import type { BookSheet } from '../../src/xlsx/read/types.ts';
import { Counter } from './counts.ts';
import type { KnownDifferences } from './known.ts';
import type { BookTask, FormulaReport, FormulaTally } from './types.ts';

type Outcome = keyof FormulaTally;

type Judged = { readonly outcome: Outcome; readonly reason: string };

const REPRODUCED: Judged = { outcome: 'reproduced', reason: '' };

/** The calculator's answer to a formula: null when it is reproduced, else what it came to or why it is refused. */
function judged(problem: string | null, cell: string, known: KnownDifferences): Judged {
  if (problem === null) return REPRODUCED;
  if (!/^(?:comes to|spills|fills) /.test(problem)) return { outcome: 'refused', reason: problem };
  const why = known.why(cell, problem);
  if (why !== null) return { outcome: 'known', reason: why };
  const far = inLastDigit(problem)
    ? 'the same fifteen digits as Excel stored, but not to the last'
    : 'another value than Excel stored';
  return { outcome: 'different', reason: `comes to ${far}` };
}

/** Two numbers that Excel shows alike, and takes for equal wherever it does not look them up. */
function inLastDigit(problem: string): boolean {
  const [, here, stored] = /^\w+(?: to)? (\S+) (?:into \S+ )?here, but the file says (\S+)$/.exec(problem) ?? [];
  const [a, b] = [Number(here), Number(stored)];
  return Number.isFinite(a) && Number.isFinite(b) && a.toPrecision(15) === b.toPrecision(15);
}

const textOf = ({ master, text }: CalcFormula): string =>
  master === null ? text : `${master.text} (as in ${master.ref})`;

type Running = { -readonly [Each in Outcome]: number };

const noneYet = (): Running => ({ reproduced: 0, refused: 0, known: 0, different: 0 });

export function formulasOf(
  calc: Calculator,
  sheets: readonly BookSheet[],
  known: KnownDifferences,
  list: BookTask['list'],
): FormulaReport {
  const all = noneYet();
  const reasons = new Counter();
  const functions = new Map<string, Running>();
  const listed: string[] = [];
  for (const sheet of sheets) {
    for (const formula of calc.sheetOf(sheet.index)?.formulas.values() ?? []) {
      const problem = calc.selfCheck(formula);
      const { outcome, reason } = judged(problem, `${sheet.name}!${formula.ref}`, known);
      all[outcome]++;
      const called = calc.functionsOf(formula);
      for (const name of called) {
        let own = functions.get(name);
        if (own === undefined) functions.set(name, (own = noneYet()));
        own[outcome]++;
      }
      if (problem === null) continue;
      reasons.add(reason);
      const asked = list.function === null ? list.all : called.has(list.function);
      if (asked && listed.length < list.most) {
        listed.push(`${sheet.name}!${formula.ref}  =${textOf(formula)}\n    ${problem}`);
      }
    }
  }
  return { ...all, reasons: reasons.list(), functions: [...functions], listed, gone: known.gone() };
}
