/**
 * A CSV or text file as the workbook Excel opens it as. That workbook's bytes are the model from then on, as an opened
 * file's are: its formulas are typed on a rail of their own here, so that they are written and worked out exactly as typed
 * ones are, and are no changes of the person's.
 */
import { counted } from '../../xlsx/numbers/drawnumber.ts';
import type { Locale, MoneyCodes, Today, TypingLocale } from '../../xlsx/numbers/types.ts';
import { openRail } from '../../xlsx/rail/index.ts';
import type { OpenedBook } from '../../xlsx/read/types.ts';
import { openWorkbook } from '../../xlsx/read/workbook.ts';
import { buildFile } from '../../xlsx/save/build.ts';
import { verify } from '../../xlsx/save/verify.ts';
import {
  type DecodedText,
  decode,
  parse,
  savedKind,
  sheetNameFor,
  type TextFormula,
  workbookFrom,
} from '../../xlsx/tools/textfile.ts';
import type { Refusal, TextKindKey } from './types.ts';

/** Each formula works everything standing out again, so the work grows with their square. */
const MAX_TEXT_FORMULAS = 2000;

export type TextFileOptions = {
  /** In lower case, with its point. */
  readonly ext: string;
  /** The file's name without its extension. */
  readonly stem: string;
  /** The person chose to read the bytes as UTF-8. */
  readonly letters?: 'utf8' | null;
  readonly locale: Locale;
  readonly typing?: Partial<TypingLocale> | null;
  readonly codeFor: MoneyCodes;
  readonly dpr?: number;
  readonly today?: Today;
};

export type OpenedText = {
  readonly ok: true;
  readonly bytes: Uint8Array;
  readonly book: OpenedBook;
  /** What the file is saved back as. */
  readonly kind: TextKindKey;
};

const refused = (why: string): Refusal => ({ ok: false, why });

export function today(now: Date = new Date()): Today {
  return { y: now.getFullYear(), m: now.getMonth() + 1, d: now.getDate() };
}

/** The letters as the file says they are written, or as the person says. */
const read = (bytes: Uint8Array, { ext, letters }: TextFileOptions): DecodedText | Refusal =>
  letters === 'utf8'
    ? { ok: true, text: new TextDecoder().decode(bytes), kind: ext === '.csv' ? 'csv8bare' : 'tab8bare' }
    : decode(bytes, ext);

export function textWorkbook(bytes: Uint8Array, options: TextFileOptions): OpenedText | Refusal {
  const text = read(bytes, options);
  if (!text.ok) return refused(text.why);
  const parsed = parse(text.text, text.kind);
  if (!parsed.ok) return refused(parsed.why);
  const { stem, typing, codeFor } = options;
  const day = options.today ?? today();
  const plain = workbookFrom(parsed.rows, {
    name: sheetNameFor(stem),
    ctx: { locale: typing ?? {}, today: day },
    codeFor,
  });
  if (!plain.ok) return refused(plain.why);
  const made = withFormulas(plain.bytes, plain.formulas, { ...options, today: day });
  if (!made.ok) return made;
  const book = openWorkbook(made.bytes);
  return book.ok ? { ok: true, bytes: made.bytes, book, kind: savedKind(text.kind, text.text) } : refused(book.why);
}

function withFormulas(
  bytes: Uint8Array,
  formulas: readonly TextFormula[],
  { locale, typing, codeFor, today: day, dpr = 1 }: TextFileOptions,
): { readonly ok: true; readonly bytes: Uint8Array } | Refusal {
  if (formulas.length === 0) return { ok: true, bytes };
  if (formulas.length > MAX_TEXT_FORMULAS) {
    return refused(
      `This file holds ${counted(formulas.length)} formulas — more than this app works out as a file opens. Nothing has been opened.`,
    );
  }
  const book = openWorkbook(bytes);
  if (!book.ok) return refused(book.why);
  const rail = openRail(book, { locale, typing: typing ?? null, codeFor, today: day ?? null, dpr });
  for (const { row, col, ref, text } of formulas) {
    const typed = rail.type(0, row, col, text, { today: day ?? null });
    if (typed.ok) continue;
    const why = typed.why.replace(/\.$/, '');
    return refused(
      `${ref} holds the formula ${text}, which this app cannot work out as Excel would (${why}), so this file is not opened.`,
    );
  }
  const parts = rail.parts();
  const whole = buildFile(bytes, parts, book.pkg);
  return verify(bytes, whole, rail, parts).ok
    ? { ok: true, bytes: whole }
    : refused('This app could not make the workbook this file opens as, so nothing has been opened.');
}
