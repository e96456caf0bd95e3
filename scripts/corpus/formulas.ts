/** Every formula of a workbook worked out from the file's own inputs and compared with the answer Excel stored for it. */
import type { CalcFormula, Calculator } from '../../src/xlsx/calc/types.ts';
import type { BookSheet } from '../../src/xlsx/read/types.ts';
import { Counter } from './counts.ts';
import type { BookTask, FormulaReport, FormulaTally } from './types.ts';

type Outcome = keyof FormulaTally;

/** The calculator's answer to a formula: null when it is reproduced, else what it came to or why it is refused. */
function outcomeOf(problem: string | null): Outcome {
  if (problem === null) return 'reproduced';
  return /^(?:comes to|spills|fills) /.test(problem) ? 'different' : 'refused';
}

const textOf = ({ master, text }: CalcFormula): string =>
  master === null ? text : `${master.text} (as in ${master.ref})`;

type Running = { -readonly [Each in Outcome]: number };

const noneYet = (): Running => ({ reproduced: 0, refused: 0, different: 0 });

export function formulasOf(calc: Calculator, sheets: readonly BookSheet[], list: BookTask['list']): FormulaReport {
  const all = noneYet();
  const reasons = new Counter();
  const functions = new Map<string, Running>();
  const listed: string[] = [];
  for (const sheet of sheets) {
    for (const formula of calc.sheetOf(sheet.index)?.formulas.values() ?? []) {
      const problem = calc.selfCheck(formula);
      const outcome = outcomeOf(problem);
      all[outcome]++;
      const called = calc.functionsOf(formula);
      for (const name of called) {
        let own = functions.get(name);
        if (own === undefined) functions.set(name, (own = noneYet()));
        own[outcome]++;
      }
      if (problem === null) continue;
      reasons.add(outcome === 'different' ? 'comes to another value than Excel stored' : problem);
      const asked = list.function === null ? list.all : called.has(list.function);
      if (asked && listed.length < list.most) {
        listed.push(`${sheet.name}!${formula.ref}  =${textOf(formula)}\n    ${problem}`);
      }
    }
  }
  return { ...all, reasons: reasons.list(), functions: [...functions], listed };
}
