/**
 * The language in which the formulas of a column write months and days: TEXT takes that of the Excel that works it out, and the
 * answers that this stored tell which it was.
 */
import { dateNames, ENGLISH, LANGUAGE_TAGS } from '../numbers/datenames.ts';
import type { DateNames } from '../numbers/types.ts';
import { sheetOf } from './scan.ts';
import type { CalcFormula, CalcSheet, CalcState } from './types.ts';

/** What a format writes out in words. */
const FORMS: ReadonlyMap<string, keyof DateNames> = new Map([
  ['mmm', 'shortMonths'],
  ['mmmm', 'months'],
  ['ddd', 'shortDays'],
  ['dddd', 'days'],
]);

/** The forms that stand in the quoted texts of a formula. */
const formsIn = (formula: string): readonly string[] =>
  /TEXT\s*\(/i.test(formula)
    ? (formula.match(/"[^"]*"/g) ?? []).flatMap(quoted =>
        (quoted.toLowerCase().match(/m{3,}|d{3,}/g) ?? []).filter(form => FORMS.has(form)),
      )
    : [];

/** By a sheet's column; each holds for as long as the sheet is as it was read. */
const known = new WeakMap<CalcSheet, Map<number, readonly string[]>>();

const IN_ENGLISH = ['en'] as const;

/** English where that fits, or nothing does; else every language that all of the column's answers can be in. */
export function dateLanguages(state: CalcState, { sheet, col }: Pick<CalcFormula, 'sheet' | 'col'>): readonly string[] {
  const read = sheetOf(state, sheet);
  if (read === null) return IN_ENGLISH;
  const columns = known.get(read) ?? languagesIn(read);
  known.set(read, columns);
  return columns.get(col) ?? IN_ENGLISH;
}

function languagesIn({ formulas, values }: CalcSheet): Map<number, readonly string[]> {
  const answers = new Map<number, Map<string, Set<string>>>();
  for (const formula of formulas.values()) {
    const forms = formsIn((formula.master ?? formula).text);
    const stored = forms.length === 0 ? null : values.at(formula.row, formula.col);
    // Where there is no date yet, nothing is written.
    if (typeof stored !== 'string' || stored === '') continue;
    const column = answers.get(formula.col) ?? new Map<string, Set<string>>();
    answers.set(formula.col, column);
    for (const form of forms) column.set(form, (column.get(form) ?? new Set()).add(stored));
  }
  return new Map(Array.from(answers, ([col, column]) => [col, fitting(column)]));
}

function fitting(column: ReadonlyMap<string, ReadonlySet<string>>): readonly string[] {
  const isIn = (names: DateNames): boolean =>
    [...column].every(([form, answers]) => [...answers].every(answer => holdsOne(answer, names[FORMS.get(form)!])));
  const found = isIn(ENGLISH) ? IN_ENGLISH : LANGUAGE_TAGS.filter(tag => isIn(dateNames(tag)));
  return found.length === 0 ? IN_ENGLISH : found;
}

/** Whether one of some names stands in a text as a word. */
const holdsOne = (text: string, names: readonly string[]): boolean =>
  names.some(name => {
    // Some languages are known with figures alone.
    const at = /\p{L}/u.test(name) ? text.indexOf(name) : -1;
    return at >= 0 && !/\p{L}$/u.test(text.slice(0, at)) && !/^\p{L}/u.test(text.slice(at + name.length));
  });
