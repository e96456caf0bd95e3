/**
 * What a field of a text file becomes in its cell, as Excel reads one: what typing it would make of it, a formula, or text.
 * What is no formula that can be read is the text it is.
 */
import type { PlainCellValue, Today, TypingLocale } from '../numbers/types.ts';
import { interpret, MAX_TEXT, REFUSE_SIGN_FORMULA } from '../numbers/typing.ts';

export type FieldContext = { readonly locale: Partial<TypingLocale>; readonly today: Today };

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

type FieldRefusal = { readonly refused: string };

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
export function fieldValue(field: string, ctx: FieldContext): FieldFormula | FieldCell | FieldRefusal | null {
  if (field === '') return null;
  if (field.length > MAX_TEXT) return { refused: 'a field longer than a cell can hold' };
  if (field.startsWith('=') && field.length > 1) return { formula: field.trimEnd() };
  const wrap = /[\r\n]/.test(field);
  const text: FieldCell = { kind: 's', v: field, numFmtId: null, numFmtCode: null, wrap };
  if (field.startsWith("'")) return text;
  if (field.length <= 13 && RICH_ERRORS.has(field.toLowerCase())) {
    return { ...text, unlike: `${field}, an error that Excel keeps in a way this app does not write` };
  }
  const { locale, today } = ctx;
  const typed = interpret(field, GENERAL, { locale, today, date1904: false, csv: true });
  if (typed.refused === undefined) {
    // A file may hold a million fields: no record more than needed for each.
    const { kind: is, v, numFmtId, numFmtCode = null } = typed;
    return { kind: is, v, numFmtId, numFmtCode, wrap } as FieldCell;
  }
  // A date with its month's name and a time, which typing does not take either, is text.
  if (typed.refused !== REFUSE_SIGN_FORMULA) return text;
  const formula = signFormula(field);
  return formula === null ? text : { formula };
}

/** The formula Excel makes of a field led by +, - or @; null for text. */
function signFormula(field: string): string | null {
  if (field.startsWith('@')) return /^@[\p{L}_][\p{L}\p{N}_.]*\(/u.test(field) ? `=${field.slice(1)}` : null;
  let formula = '=';
  let quoted = false;
  /** The last character that is not white space; a sign may follow these. */
  let before = '';
  for (let at = 0; at < field.length; at++) {
    const char = field.charAt(at);
    if (char === '"') quoted = !quoted;
    const signPlace = before === '' || '-+*/^&=<>(,'.includes(before);
    const dropped = !quoted && char === '+' && signPlace && /^[\d.]/.test(field.slice(at + 1));
    if (!dropped) formula += char;
    if (!/\s/.test(char)) before = char;
  }
  return formula;
}
