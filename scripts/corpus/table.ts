/** The run in words: one line a workbook, then what a person can quote. */
import { FUNCTIONS } from '../../src/xlsx/formula/functions/index.ts';
import { counted } from '../../src/xlsx/numbers/drawnumber.ts';
import { Counter } from './counts.ts';
import type { AnswersReport, BookReport, Counts, FormulaTally } from './types.ts';

const many = (count: number, thing: string): string => `${counted(count)} ${thing}${count === 1 ? '' : 's'}`;

const NONE: FormulaTally = { reproduced: 0, refused: 0, known: 0, different: 0 };

/** The room for the count of changes made. */
const CHANGES = 10;

export const HEADINGS = `workbook        sheets  reproduced  refused  known  different  ${'changes'.padEnd(CHANGES)}saved, undone  seconds`;

/** How many kinds of change stood, of those that the workbook has a place for. */
function changeWords({ changes }: BookReport): string {
  const asked = changes.filter(({ made }) => made !== null);
  return `${asked.filter(({ made }) => made).length} of ${asked.length}`;
}

export function lineOf(report: BookReport): string {
  const { name, refused, sheets, formulas, changes, faults, seconds } = report;
  if (refused !== null) return `${name.padEnd(16)}is refused: ${refused}`;
  const tally = formulas ?? NONE;
  const stood = !changes.some(({ made }) => made) ? 'unchanged' : faults.length > 0 ? 'NO' : 'yes';
  const figures = [
    name.padEnd(16),
    String(sheets).padStart(6),
    counted(tally.reproduced).padStart(12),
    counted(tally.refused).padStart(9),
    counted(tally.known).padStart(7),
    counted(tally.different).padStart(11),
    `  ${changeWords(report).padEnd(CHANGES)}`,
    stood.padEnd(13),
    seconds.toFixed(1).padStart(9),
  ];
  return [figures.join(''), ...faults.map(fault => `    FAULT: ${name} ${fault}`)].join('\n');
}

const allOf = ({ reproduced, refused, known, different }: FormulaTally): number =>
  reproduced + refused + known + different;

const share = (tally: FormulaTally): string => {
  const all = allOf(tally);
  return all === 0 ? 'none' : `${((100 * tally.reproduced) / all).toFixed(2)}%`;
};

const sum = (tallies: readonly FormulaTally[]): FormulaTally => ({
  reproduced: tallies.reduce((all, one) => all + one.reproduced, 0),
  refused: tallies.reduce((all, one) => all + one.refused, 0),
  known: tallies.reduce((all, one) => all + one.known, 0),
  different: tallies.reduce((all, one) => all + one.different, 0),
});

function listed(title: string, lists: readonly Counts[], most: number): readonly string[] {
  const all = new Counter();
  /** In how many workbooks. */
  const books = new Counter();
  for (const counts of lists) {
    all.addAll(counts);
    for (const [sentence] of counts) books.add(sentence);
  }
  const reach = new Map(books.list());
  const lines = all.list().map(([sentence, times]) => {
    return `${counted(times).padStart(8)} in ${String(reach.get(sentence)).padStart(3)}  ${sentence}`;
  });
  if (lines.length === 0) return [];
  const rest = lines.length > most ? [`          and ${many(lines.length - most, 'more sentence')}`] : [];
  return ['', `${title} (times, in how many workbooks):`, ...lines.slice(0, most), ...rest];
}

function functionLines(reports: readonly BookReport[]): readonly string[] {
  const functions = new Map<string, FormulaTally[]>();
  for (const { formulas } of reports) {
    for (const [name, tally] of formulas?.functions ?? []) {
      functions.set(name, [...(functions.get(name) ?? []), tally]);
    }
  }
  const lines = [...functions]
    .map(([name, tallies]) => [name, sum(tallies)] as const)
    .filter(([, { refused, different }]) => refused + different > 0)
    .sort(([, a], [, b]) => b.refused + b.different - a.refused - a.different)
    .map(([name, tally]) => {
      const { refused, different } = tally;
      const held = FUNCTIONS.has(name) ? '' : '  not held';
      return `${name.padEnd(20)}${counted(refused).padStart(8)} refused${counted(different).padStart(8)} different  ${share(tally)} reproduced${held}`;
    });
  return lines.length === 0 ? [] : ['', 'Functions in formulas that are not reproduced:', ...lines];
}

/** How many workbooks took each kind of change, of those that had a place for it; the least taken first. */
function changeLines(reports: readonly BookReport[]): readonly string[] {
  const kinds = new Map<string, { made: number; asked: number }>();
  for (const { what, made } of reports.flatMap(({ changes }) => changes)) {
    const kind = kinds.get(what) ?? { made: 0, asked: 0 };
    kinds.set(what, { made: kind.made + Number(made ?? false), asked: kind.asked + Number(made !== null) });
  }
  const lines = [...kinds]
    .sort(([, a], [, b]) => a.made / (a.asked || 1) - b.made / (b.asked || 1))
    .map(([what, { made, asked }]) => `  ${what.padEnd(18)}${String(made).padStart(4)} of ${asked}`);
  return lines.length === 0
    ? []
    : ['', 'Workbooks that took each kind of change, of those with a place for it:', ...lines, ''];
}

function chartLines(reports: readonly BookReport[]): readonly string[] {
  const drawn = reports.reduce((sum, { charts }) => sum + charts.drawn, 0);
  const refused = new Counter();
  for (const { charts } of reports) for (const why of charts.refused) refused.add(why);
  const reasons = refused.list();
  const others = reasons.reduce((sum, [, times]) => sum + times, 0);
  if (drawn + others === 0) return [];
  return [
    `Of ${many(drawn + others, 'chart')}, ${counted(drawn)} drawn, ${counted(others)} refused.`,
    ...reasons.map(([why, times]) => `${counted(times).padStart(8)}  ${why}`),
  ];
}

/** Of workbooks whose answers nobody else worked out: how many are there, and whether the figures can be worked on. */
function answerLines(reports: readonly BookReport[]): readonly string[] {
  const own = reports.flatMap(({ answers }) => answers ?? []);
  if (own.length === 0) return [];
  const total = (of: keyof AnswersReport): number => own.reduce((count, one) => count + one[of], 0);
  const worked = `${counted(total('formulas') - total('left'))} of ${many(total('formulas'), 'formula')} worked out`;
  const typed = `${counted(total('taken'))} of ${many(total('tried'), 'figure')} beside them typed over`;
  return [`${many(own.length, 'workbook')} left the answers to whoever opens the file: ${worked}, ${typed}.`];
}

/** `most` sentences of each list are printed. */
export function totals(reports: readonly BookReport[], most: number, withFunctions: boolean): string {
  const opened = reports.filter(({ refused }) => refused === null);
  const all = sum(reports.flatMap(({ formulas }) => formulas ?? []));
  const faulty = reports.filter(({ faults }) => faults.length > 0);
  const gone = reports.flatMap(({ name, formulas }) => (formulas?.gone ?? []).map(cell => `${name} ${cell}`));
  const changed = opened.filter(({ changes }) => changes.some(({ made }) => made));
  const good = changed.filter(({ faults }) => faults.length === 0);
  const checked = good.filter(one => one.checked).length;
  return [
    ...listed(
      'Why formulas are not reproduced',
      reports.map(({ formulas: one }) => one?.reasons ?? []),
      most,
    ),
    ...(withFunctions ? functionLines(reports) : []),
    ...listed(
      'Why changes were refused',
      reports.map(({ refusals }) => refusals),
      most,
    ),
    ...(gone.length > 0 ? ['', 'Listed as known differences, and gone (take them off the list):', ...gone] : []),
    ...(faulty.length > 0 ? ['', 'Faults:'] : []),
    ...faulty.flatMap(({ name, faults }) => faults.map(fault => `${name} ${fault}`)),
    '',
    `${counted(opened.length)} of ${many(reports.length, 'workbook')} opened. Of ${many(allOf(all), 'formula')}, ${share(all)} reproduced, ${counted(all.refused)} refused with a reason, ${counted(all.known)} whose stored answer is known not to be final, ${counted(all.different)} different.`,
    ...answerLines(reports),
    ...chartLines(reports),
    ...changeLines(opened),
    `${counted(good.length)} of ${counted(changed.length)} changed workbooks were saved, opened again with their changes and undone to the same bytes${checked > 0 ? `; ${counted(checked)} held to the published schemas` : ''}.`,
  ].join('\n');
}
