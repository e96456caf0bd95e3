/**
 * A CSV or text file as the workbook Excel opens it as. That workbook's bytes are the model from then on, as an opened
 * file's are: its formulas are typed on a rail of their own here, so that they are written and worked out exactly as typed
 * ones are, and are no changes of the person's.
 */

import { isThousandfold, writtenHere } from '../../bridge/figures.ts';
import { newWorkbook } from '../../xlsx/files/blank.ts';
import { CHANGE_STEPS, stepsTaken, together } from '../../xlsx/formula/budget.ts';
import { FUNCTION_HELP } from '../../xlsx/formula/functions/index.ts';
import { counted } from '../../xlsx/numbers/drawnumber.ts';
import { refused } from '../../xlsx/numbers/refusal.ts';
import type { Locale, MoneyCodes, Today, TypingLocale } from '../../xlsx/numbers/types.ts';
import { MAX_PASTE_CELLS, type PasteItem } from '../../xlsx/rail/cells/paste.ts';
import { openRail, type Rail } from '../../xlsx/rail/index.ts';
import type { RailOptions } from '../../xlsx/rail/types/state.ts';
import type { OpenedBook } from '../../xlsx/read/types.ts';
import { cellRef } from '../../xlsx/read/view.ts';
import { openWorkbook } from '../../xlsx/read/workbook.ts';
import { buildFile } from '../../xlsx/save/build.ts';
import { verify } from '../../xlsx/save/verify.ts';
import {
  type DecodedText,
  decode,
  kindOf,
  savedKind,
  sheetNameFor,
  type TextMarks,
  type TextReading,
} from '../../xlsx/tools/textfile.ts';
import { type FormulaAlone, leftText, type TextFormula, workbookFrom } from '../../xlsx/tools/textfilebook.ts';
import { fieldsIn } from '../../xlsx/tools/textfilelines.ts';
import { type FoundMarks, marksOf, plainMarks } from '../../xlsx/tools/textfilemarks.ts';
import { writesComma, writesOtherLetters } from '../formats.ts';
import { today } from './clock.ts';
import type { Refusal, TextKindKey } from './types.ts';

export type TextFileOptions = {
  /** In lower case, with its point. */
  readonly ext: string;
  /** The file's name without its extension. */
  readonly stem: string;
  /** The person chose to read the bytes as UTF-8. */
  readonly letters?: 'utf8' | null;
  /** What it is read by; found in the file where absent. */
  readonly marks?: TextMarks | null;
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
  readonly readAs: TextReading;
  /** What Excel would read in another way, as a sentence. */
  readonly says: string | null;
};

/** The letters as the file says they are written, or as the person says. */
const read = (bytes: Uint8Array, { ext, letters }: Pick<TextFileOptions, 'ext' | 'letters'>): DecodedText | Refusal =>
  letters === 'utf8'
    ? { ok: true, text: new TextDecoder().decode(bytes), kind: ext === '.csv' ? 'csv8bare' : 'tab8bare' }
    : decode(bytes, ext);

/** What a file is written with; null where its letters cannot be read. */
export function foundMarks(
  bytes: Uint8Array,
  { locale, ...how }: Pick<TextFileOptions, 'ext' | 'letters' | 'locale'>,
): FoundMarks | null {
  const text = read(bytes.subarray(0, BYTES_LOOKED_AT), how);
  return text.ok ? marksOf(text.text, text.kind, locale.own) : null;
}

/** The marks that earlier versions read every file by: their journals do not say. */
export function earlierMarks(bytes: Uint8Array, how: Pick<TextFileOptions, 'ext' | 'letters'>): TextMarks | null {
  const text = read(bytes.subarray(0, BYTES_LOOKED_AT), how);
  return text.ok ? plainMarks(text.text, text.kind) : null;
}

export function textWorkbook(bytes: Uint8Array, options: TextFileOptions): OpenedText | Refusal {
  const text = read(bytes, options);
  if (!text.ok) return refused(text.why);
  const { stem, typing, codeFor, locale } = options;
  const marks = options.marks ?? marksOf(text.text, text.kind, locale.own).marks;
  const readAs: TextReading = { kind: text.kind, marks };
  const day = options.today ?? today();
  const plain = workbookFrom(text.text, marks, {
    name: sheetNameFor(stem),
    ctx: { locale: typing ?? {}, today: day },
    codeFor,
    alone: workedAlone({ ...options, today: day }),
  });
  if (!plain.ok) return refused(plain.why);
  const made = withFormulas(plain.bytes, plain.formulas, { ...options, today: day });
  if (!made.ok) return made;
  const book = openWorkbook(made.bytes, null, plain.formulas.length === 0 ? plain.texts : undefined);
  if (!book.ok) return refused(book.why);
  const { unlike, unlikeCount } = plain;
  const points = writesComma(locale) && marks.decimal === '.' ? commaWords(text.text, marks, locale) : null;
  const told = points ?? unlikeWords([...unlike, ...made.unlike], unlikeCount + made.unlikeCount);
  const isWestern = writesOtherLetters(locale.name) && kindOf(text.kind).code === 'windows-1252';
  const letters = isWestern && bytes.subarray(0, BYTES_LOOKED_AT).some(byte => byte >= 0x80) ? LETTERS : null;
  const says = letters && told ? `${letters} ${told}` : (letters ?? told);
  return { ok: true, bytes: made.bytes, book, kind: savedKind(readAs, text.text), readAs, says };
}

/** Letters past ASCII stand in the first of them already, and what a file is written with shows there. */
const BYTES_LOOKED_AT = 1 << 20;

const LETTERS =
  "This file's letters are read as Western European ones. If they look wrong, save it as UTF-8 in the program that made it, and open it again.";

/** Amounts stand in the first lines already. */
const LINES_LOOKED_AT = 1000;

/**
 * In a file whose decimals have a point: the first figure with a comma before them, which is text here, and what to do about
 * it; null where there is none. Beside such figures a point may part thousands too, and one of those came as another figure:
 * that is said first.
 */
function commaWords(text: string, marks: TextMarks, { own: { thousands } }: Locale): string | null {
  let wrong = '';
  let decimals: string | null = null;
  for (const { row, col, field } of fieldsIn(text, marks, LINES_LOOKED_AT)) {
    const came = `${cellRef(row, col)} came as ${field}`;
    if (wrong === '' && field.length < 10 && isThousandfold(field, true, thousands)) {
      wrong = `${came}. ${writtenHere(field, true)} `;
    } else if (decimals === null && /^[-+]?\d[\d.\s]*,\d{1,2}$/.test(field) && writtenHere(field, true) !== null) {
      decimals = `${came}, which is text here. Tidy, “Split text” makes figures of its column.`;
    }
    if (wrong !== '' && decimals !== null) break;
  }
  return decimals === null ? null : `${wrong}${decimals}`;
}

/** What is told of a file that Excel would read in another way; null where there is nothing. */
function unlikeWords([first]: readonly string[], count: number): string | null {
  if (first === undefined) return null;
  const others = count === 1 ? '' : ` So ${count === 2 ? 'is 1 other' : `are ${counted(count - 1)} others`}.`;
  return `${first}. It stands here as the file has it, and a save leaves it so.${others}`;
}

// ---- Formulas -------------------------------------------------------------------------------------------------------------

type WithFormulas = {
  readonly ok: true;
  readonly bytes: Uint8Array;
  readonly unlike: readonly string[];
  readonly unlikeCount: number;
};

/**
 * So many formulas that cannot be worked out are looked for one by one, and so much is tried for it, in formulas typed in.
 * Where there are more, those beside them stay text too; with twice as much tried, all others do.
 */
const MOST_LOOKED_FOR = 200;
const MOST_TRIED = 120_000;
/** Formulas that stand already, and have to be gone through again with each try, for one typed in. */
const STANDING_AT_ONCE = 8;

/**
 * What the formulas may take before the file shows, in steps of working out: under two seconds for a few of them, however
 * much each goes through, and up to what any change has for very many.
 */
const FEW_STEPS = 25_000_000;
const STEPS_EACH = 1000;

const KNOWN: ReadonlySet<string> = new Set(FUNCTION_HELP.map(({ name }) => name));

/** Whether a formula calls what this app does not work out, as far as its letters tell. */
const isDoubtful = (text: string): boolean =>
  (text.match(/[A-Za-z][\w.]*(?=\()/g) ?? []).some(name => !KNOWN.has(name.toUpperCase()));

/** The formulas typed in, block by block: each block has everything that stands worked out once. */
function withFormulas(
  bytes: Uint8Array,
  formulas: readonly TextFormula[],
  options: TextFileOptions,
): WithFormulas | Refusal {
  if (formulas.length === 0) return { ok: true, bytes, unlike: [], unlikeCount: 0 };
  const book = openWorkbook(bytes);
  if (!book.ok) return refused(book.why);
  const rail = openRail(book, railOptions(options));
  const standing = new Set<TextFormula>();
  let unlike: string | null = null;
  let [alone, tried] = [0, 0];
  const leave = (formula: TextFormula, why: string): void => {
    unlike ??= leftText(formula, why);
  };

  const typed = (block: readonly TextFormula[]): void => {
    if (tried >= 2 * MOST_TRIED) return;
    tried += block.length + standing.size / STANDING_AT_ONCE;
    const answer = placed(rail, block, ({ text }) => ({ input: text }), options.today);
    if (answer.ok) {
      for (const formula of block) standing.add(formula);
      return;
    }
    if (block.length === 1 || alone >= MOST_LOOKED_FOR || tried >= MOST_TRIED) {
      leave(block[0] as TextFormula, answer.why.replace(/\.? So nothing is pasted\.$|\.$/, ''));
      alone += block.length;
      return;
    }
    const half = block.length >> 1;
    typed(block.slice(0, half));
    typed(block.slice(half));
  };
  // Those that name what this app does not work out come last, so that the others stand without being looked through.
  const { sound = [], doubtful = [] } = Object.groupBy(formulas, ({ text }) =>
    isDoubtful(text) ? 'doubtful' : 'sound',
  );
  together(
    () => [...blocksOf(sound), ...blocksOf(doubtful)].forEach(typed),
    () => undefined,
    Math.min(CHANGE_STEPS, FEW_STEPS + STEPS_EACH * formulas.length),
  );
  const texts = formulas.filter(formula => !standing.has(formula));
  if (texts[0]) leave(texts[0], 'the formulas of this file take too long');
  for (const block of blocksOf(texts)) {
    const answer = placed(rail, block, ({ field }) => ({ value: { kind: 's', v: field } }), options.today);
    if (!answer.ok) return refused(answer.why);
  }
  const parts = rail.parts();
  const whole = buildFile(bytes, parts, book.pkg);
  return verify(bytes, whole, rail, parts).ok
    ? { ok: true, bytes: whole, unlike: unlike === null ? [] : [unlike], unlikeCount: texts.length }
    : refused('This app could not make the workbook this file opens as, so nothing has been opened.');
}

/** Works out formulas that read no cell over a blank workbook, for as long as all of them may take. */
function workedAlone(options: TextFileOptions): (text: string) => FormulaAlone | null {
  let rail: Rail | null = null;
  let left = CHANGE_STEPS;
  return text => {
    rail ??= blankRail(options);
    if (rail === null || left < 0) return null;
    const before = stepsTaken();
    const answer = rail.writtenAlone(text);
    left -= stepsTaken() - before;
    return answer;
  };
}

function blankRail(options: TextFileOptions): Rail | null {
  const book = openWorkbook(newWorkbook());
  return book.ok ? openRail(book, railOptions(options)) : null;
}

const railOptions = ({ locale, typing, codeFor, today: day, dpr = 1 }: TextFileOptions): RailOptions => ({
  ...{ locale, typing: typing ?? null, codeFor, today: day ?? null, dpr },
});

/** Formulas that lie row by row, in runs that each fit into one block of cells. */
function* blocksOf(formulas: readonly TextFormula[]): Generator<readonly TextFormula[]> {
  let from = 0;
  let [left, right] = [Infinity, 0];
  for (const [at, { row, col }] of formulas.entries()) {
    const width = Math.max(right, col) - Math.min(left, col) + 1;
    if (at > from && width * (row - (formulas[from] as TextFormula).row + 1) > MAX_PASTE_CELLS) {
      yield formulas.slice(from, at);
      from = at;
      [left, right] = [Infinity, 0];
    }
    left = Math.min(left, col);
    right = Math.max(right, col);
  }
  if (from < formulas.length) yield formulas.slice(from);
}

function placed(
  rail: Rail,
  block: readonly TextFormula[],
  itemOf: (formula: TextFormula) => PasteItem,
  day: Today | undefined,
): ReturnType<Rail['paste']> {
  const top = (block[0] as TextFormula).row;
  const bottom = (block.at(-1) as TextFormula).row;
  const left = block.reduce((least, { col }) => Math.min(least, col), Infinity);
  const cells: (PasteItem | null)[][] = Array.from({ length: bottom - top + 1 }, () => []);
  for (const formula of block) {
    const line = cells[formula.row - top] as (PasteItem | null)[];
    while (line.length < formula.col - left) line.push(null);
    line.push(itemOf(formula));
  }
  return rail.paste(0, top, left, cells, { today: day ?? null });
}
