/**
 * Holds the calculator to real workbooks: every formula of every workbook in a folder is worked out from the file's own
 * inputs and compared with what Excel stored for it.
 *
 *   npm run corpus -- [FOLDER] [--function NAME] [--book NAME] [--list N]
 *
 * Without a folder, the shared one that CALVORA_SHARED names. `--function` and `--book` list the formulas of one
 * function or workbook that are not reproduced, `--list` how many of each (20).
 */
import { readdirSync, readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { parseArgs } from 'node:util';
import { buildCalc } from '../src/xlsx/calc/index.ts';
import type { CalcFormula, CalcOptions } from '../src/xlsx/calc/types.ts';
import { FUNCTIONS } from '../src/xlsx/formula/functions/index.ts';
import { EN_US } from '../src/xlsx/numbers/numfmt.ts';
import { dynamicCm } from '../src/xlsx/read/arrays.ts';
import { partText } from '../src/xlsx/read/parts.ts';
import { fromPackage, REL } from '../src/xlsx/read/rich.ts';
import { readSharedStrings } from '../src/xlsx/read/strings.ts';
import type { OpenedBook } from '../src/xlsx/read/types.ts';
import { openWorkbook, readRels, relatedPart } from '../src/xlsx/read/workbook.ts';

type Outcome = 'agrees' | 'differs' | 'refused';

type Tally = { agrees: number; differs: number; refused: number; readonly reasons: Map<string, number> };

const newTally = (): Tally => ({ agrees: 0, differs: 0, refused: 0, reasons: new Map() });

/** What the change rail gives a calculator over a workbook as it was opened. */
export function calculatorOptions(book: OpenedBook): CalcOptions {
  const rels = readRels(book.pkg, book.workbookPart);
  const strings = relatedPart(book.pkg, rels, '/sharedStrings');
  const rich = fromPackage(book.pkg, rels, REL);
  const today = new Date();
  return {
    original: part => partText(book.pkg, part),
    strings: strings === null ? [] : readSharedStrings(partText(book.pkg, strings)).texts,
    locale: EN_US,
    typing: {},
    today: { y: today.getFullYear(), m: today.getMonth() + 1, d: today.getDate() },
    richOf: vm => rich.byVm.get(vm),
    dynamicCm: rich.meta === null ? null : dynamicCm(partText(book.pkg, rich.meta.part)),
    sheetRef: sheet => `${book.sheets[Number(sheet)]?.name ?? sheet}!`,
  };
}

function outcomeOf(problem: string | null): Outcome {
  if (problem === null) return 'agrees';
  return /^(?:comes to|spills|fills) /.test(problem) ? 'differs' : 'refused';
}

/** A reason without the values that make each one different. */
function reasonOf(problem: string): string {
  return outcomeOf(problem) === 'differs' ? 'comes to another value' : problem;
}

function count(tally: Tally, problem: string | null): void {
  tally[outcomeOf(problem)]++;
  if (problem === null) return;
  const reason = reasonOf(problem);
  tally.reasons.set(reason, (tally.reasons.get(reason) ?? 0) + 1);
}

function textOf(formula: CalcFormula): string {
  return formula.master === null ? formula.text : `${formula.master.text} (as in ${formula.master.ref})`;
}

const share = (tally: Tally): string => {
  const all = tally.agrees + tally.differs + tally.refused;
  return all === 0 ? '—' : `${((100 * tally.agrees) / all).toFixed(1)}%`;
};

const line = (name: string, tally: Tally): string =>
  `${name.padEnd(24)} ${String(tally.agrees).padStart(8)} agree ${String(tally.differs).padStart(7)} differ ` +
  `${String(tally.refused).padStart(7)} refused  ${share(tally).padStart(6)}`;

function main(): void {
  const { values, positionals } = parseArgs({
    allowPositionals: true,
    options: { function: { type: 'string' }, book: { type: 'string' }, list: { type: 'string', default: '20' } },
  });
  const shared = process.env['CALVORA_SHARED'];
  const folder = positionals[0] ?? (shared === undefined ? null : join(shared, 'corpus'));
  if (folder === null || !statSync(folder, { throwIfNoEntry: false })?.isDirectory()) {
    console.error('Name a folder of workbooks: npm run corpus -- FOLDER');
    process.exitCode = 2;
    return;
  }
  const most = Number(values.list);
  const functions = new Map<string, Tally>();
  const all = newTally();
  const listed: string[] = [];
  let faults = 0;
  for (const name of readdirSync(folder)
    .filter(each => /\.xls[xm]$/i.test(each))
    .sort()) {
    if (values.book !== undefined && !name.startsWith(values.book)) continue;
    const opened = openWorkbook(new Uint8Array(readFileSync(join(folder, name))));
    if (!opened.ok) {
      console.log(`${name.padEnd(24)} does not open: ${opened.why}`);
      continue;
    }
    const started = performance.now();
    const calc = buildCalc(opened, calculatorOptions(opened));
    const tally = newTally();
    for (const sheet of opened.sheets) {
      for (const formula of calc.sheetOf(sheet.index)?.formulas.values() ?? []) {
        let problem: string | null;
        try {
          problem = calc.selfCheck(formula);
        } catch (error) {
          faults++;
          problem = `stops the program: ${error instanceof Error ? error.message : error}`;
          if (faults <= 5) console.log(name, formula.key, textOf(formula), error);
        }
        count(tally, problem);
        count(all, problem);
        const called = calc.functionsOf(formula);
        for (const each of called) {
          let one = functions.get(each);
          if (one === undefined) functions.set(each, (one = newTally()));
          count(one, problem);
        }
        const asked = values.function === undefined ? values.book !== undefined : called.has(values.function);
        if (problem !== null && asked && listed.length < most) {
          listed.push(`${name} ${sheet.name}!${formula.ref}  =${textOf(formula)}\n    ${problem}`);
        }
      }
    }
    const took = performance.now() - started;
    if (tally.agrees + tally.differs + tally.refused > 0)
      console.log(line(name, tally), `${took.toFixed(0).padStart(7)} ms`);
  }

  console.log('\nBy function (a formula that calls several counts for each):');
  for (const [name, tally] of [...functions].sort(([a], [b]) => (a < b ? -1 : 1))) {
    console.log(line(FUNCTIONS.has(name) ? name : `${name} (not held)`, tally));
    const reasons = [...tally.reasons].sort((a, b) => b[1] - a[1]).slice(0, 3);
    for (const [reason, times] of reasons) console.log(`    ${String(times).padStart(7)} × ${reason}`);
  }
  console.log('\nWhy formulas are not reproduced:');
  for (const [reason, times] of [...all.reasons].sort((a, b) => b[1] - a[1]).slice(0, 40)) {
    console.log(`${String(times).padStart(8)} × ${reason}`);
  }
  if (listed.length > 0) console.log(`\n${listed.join('\n')}`);
  console.log(`\n${line('All', all)}`);
  if (faults > 0) process.exitCode = 1;
}

if (import.meta.main) main();
