/**
 * What a field of a text file becomes in its cell, as Excel reads one: what typing it would make of it, a formula, or text.
 * What is no formula that can be read is the text it is.
 */
import type { PlainCellValue, Today, TypedValue, TypingLocale } from '../numbers/types.ts';
import { interpret, MAX_TEXT, REFUSE_SIGN_FORMULA, signFormula } from '../numbers/typing.ts';
import type { TextMarks } from './textfile.ts';

export type FieldContext = {
  readonly locale: Partial<TypingLocale>;
  readonly today: Today;
  /** Null where figures are written as they are typed. */
  readonly figures?: FigureSigns | null;
};

/** Figures in signs of their own. */
type FigureSigns = {
  readonly comma: boolean;
  /** A figure as it is typed, "1.234,50 €" as "1,234.50 €"; null for one that is typed so, and for most other texts. */
  readonly typed: (field: string) => string | null;
};

const LONGEST_FIGURE = 60;

/** How a file's figures are read; null where they are written as they are typed. */
export function figureSigns({ decimal, thousands, pairs }: TextMarks): FigureSigns | null {
  if (decimal === '.' && thousands === ',' && !pairs) return null;
  const part = /\s/.test(thousands) ? '\\s' : /['’]/.test(thousands) ? "['’]" : `\\${thousands}`;
  const whole = `[1-9]\\d{0,2}(?:${part}\\d{3})+${pairs ? '|[1-9]\\d?(?:,\\d{2})*,\\d{3}' : ''}`;
  // Before decimals every other sign can only part thousands.
  const before = decimal === ',' ? "|[1-9]\\d{0,2}(?:[.\\s'’]\\d{3})+(?=,)" : '';
  const figure = new RegExp(
    `^([^\\d.,]*)(${whole}${before}|\\d*)(?:\\${decimal}(\\d*))?((?:e[+-]?\\d+)?[^\\d.,]*)$`,
    'i',
  );
  const typed = (field: string): string | null => {
    const found = field.length > LONGEST_FIGURE ? null : figure.exec(field);
    if (found === null) return null;
    const [, first = '', digits = '', places, last = ''] = found;
    const plain = digits.replace(/\D/g, '');
    const parted = plain === digits ? plain : plain.replace(/\B(?=(?:\d{3})+$)/g, ',');
    const plainly = `${first}${parted}${places === undefined ? '' : `.${places}`}${last}`;
    return plainly === field ? null : plainly;
  };
  return { comma: decimal === ',', typed };
}

type FieldFormula = {
  /** With its "=". */
  readonly formula: string;
};

/** A value with its look. */
export type FieldCell = PlainCellValue & {
  readonly numFmtId: number | null;
  readonly numFmtCode: string | null;
  readonly wrap: boolean;
  /** What the field is to Excel where it stands as text here, as a phrase after "A1 holds". */
  readonly unlike?: string;
};

type TooLong = { readonly tooLong: string };

/** The errors Excel keeps as rich values, and #GETTING_DATA, which it keeps as another error. */
const RICH_ERRORS: ReadonlySet<string> = new Set([
  '#spill!',
  '#calc!',
  '#blocked!',
  '#connect!',
  '#field!',
  '#unknown!',
  '#getting_data',
]);

const GENERAL = { numFmtId: 0, code: 'General' };

/** Null for no cell. */
export function fieldValue(field: string, ctx: FieldContext): FieldFormula | FieldCell | TooLong | null {
  if (field === '') return null;
  if (field.length > MAX_TEXT) return { tooLong: 'a field longer than a cell can hold' };
  const wrap = /[\r\n]/.test(field);
  const text: FieldCell = { kind: 's', v: field, numFmtId: null, numFmtCode: null, wrap };
  if (field.startsWith('=') && field.length > 1) {
    // Where a comma marks decimals, a formula has it for nothing else, and would be another one here.
    return ctx.figures?.comma && commaOutside(field) ? text : { formula: field.trimEnd() };
  }
  if (field.startsWith("'")) return text;
  if (field.length <= 13 && RICH_ERRORS.has(field.toLowerCase())) {
    return { ...text, unlike: `${field}, an error that Excel keeps in a way this app does not write` };
  }
  const { locale, today, figures } = ctx;
  const options = { locale, today, date1904: false, csv: true };
  const figure = figures?.typed(field) ?? null;
  const asTyped = figure === null ? null : interpret(figure, GENERAL, options);
  const typed = asTyped?.kind === 'n' ? asTyped : interpret(field, GENERAL, options);
  if (figures?.comma && typed !== asTyped && isPointed(field, typed)) {
    return { ...text, unlike: `${field}, written with a point where this file's decimals are read with a comma` };
  }
  if (typed.why === undefined) {
    // A file may hold a million fields: no record more than needed for each.
    const { kind: is, v, numFmtId, numFmtCode = null } = typed;
    return { kind: is, v, numFmtId, numFmtCode, wrap } as FieldCell;
  }
  // A date with its month's name and a time, which typing does not take either, is text.
  if (typed.why !== REFUSE_SIGN_FORMULA) return text;
  const formula = signFormula(field);
  return formula === null || (figures?.comma && commaOutside(field)) ? text : { formula };
}

/** Whether a formula has a comma outside its texts. */
const commaOutside = (formula: string): boolean => formula.replace(/"[^"]*"/g, '').includes(',');

/** Whether a text was read as a number by its point or commas, and not as a day or a time. */
const isPointed = (field: string, typed: TypedValue): boolean =>
  typed.kind === 'n' && /[.,]/.test(field) && !DAYS_AND_TIMES.has(typed.numFmtId ?? 0);

const DAYS_AND_TIMES: ReadonlySet<number> = new Set([14, 15, 16, 17, 18, 19, 20, 21, 22, 45, 46, 47]);
