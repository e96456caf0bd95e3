/**
 * A number-format code of a person's own, as Excel stores it.
 *
 * Excel keeps no code as typed: what it reads as a symbol stays, any other character goes after a backslash, date
 * letters take Excel's own lengths, and a code that says the same as one of the computer's built-in formats becomes that
 * format. What it refuses, and what is not known of it, is refused here in a sentence.
 */
import { splitSections } from './formatcode.ts';
import { fitsMarkup } from './markup.ts';
import { BUILTIN_EN_US } from './numfmt.ts';
import type { CodeAnswer, WrittenCode } from './types.ts';

type CodeOptions = {
  /** The computer's built-in codes by id. */
  readonly builtins?: ReadonlyMap<number, string> | null | undefined;
  /** The computer's money sign. */
  readonly currency?: string | null | undefined;
};

type PieceKind =
  | 'quoted'
  | 'escaped'
  /** "_" or "*" with the character it takes. */
  | 'pair'
  | 'condition'
  | 'elapsed'
  | 'tag'
  | 'general'
  | 'ampm'
  | 'date'
  | 'exponent'
  | 'digit'
  | 'denominator'
  | 'symbol'
  | 'literal';

type Piece = { readonly kind: PieceKind; readonly text: string };

type Section = { readonly color: string; readonly pieces: readonly Piece[] };

/** A sentence refusing the code. Inside this file it is thrown, and caught by `written` alone. */
class BadCode extends Error {}

function refuse(why: string): never {
  throw new BadCode(why);
}

const COLOURS: ReadonlyMap<string, string> = new Map(
  ['Black', 'Blue', 'Cyan', 'Green', 'Magenta', 'Red', 'White', 'Yellow'].map(name => [name.toLowerCase(), name]),
);

/** Written after a backslash when typed bare, and those that are so only among date letters. */
const ESCAPED = new Set(" -+()$!^&'~{}<>=|€°");
const DATE_ESCAPED = new Set(',.- ');
/** Date and era letters, which a number's section refuses. */
const DATE_LETTERS = /^[bdeghmsy]$/i;

/** Unlike a stored code's, without a "+" sign and without an exponent. */
const CONDITION = /^(?:<=|>=|<>|<|>|=)-?(?:\d+(?:\.\d+)?|\.\d+)$/;

// ---------------------------------------------------------------- answers

/** What Excel would store for a typed code, and the built-in format it is, if any. */
export function excelCode(typed: string | null | undefined, options: CodeOptions = {}): CodeAnswer {
  const code = typed ?? '';
  if (code.trim() === '') return { ok: false, why: 'Type a number format code, such as 0.00 or #,##0.' };
  const answer = writtenCode(code, options);
  if (!answer.ok) return answer;
  const builtin = builtinOf(answer.code, options);
  if (builtin === null) return { ...answer, builtin };
  return { ok: true, code: (options.builtins ?? BUILTIN_EN_US).get(builtin)!, builtin };
}

/** The built-in format whose written form is exactly this code. */
export function builtinOf(code: string, { builtins, currency }: CodeOptions = {}): number | null {
  return builtinBySaying(builtins ?? BUILTIN_EN_US, currency ?? '').get(code) ?? null;
}

/** A code in the form Excel writes it in. */
export function writtenCode(code: string, { currency }: Pick<CodeOptions, 'currency'> = {}): WrittenCode {
  try {
    return { ok: true, code: written(code, currency ?? '') };
  } catch (error) {
    if (error instanceof BadCode) return { ok: false, why: error.message };
    throw error;
  }
}

/** Written forms by table and money sign. A table never changes, and its forms go when the table does. */
const said = new WeakMap<ReadonlyMap<number, string>, Map<string, ReadonlyMap<string, number>>>();

function builtinBySaying(builtins: ReadonlyMap<number, string>, currency: string): ReadonlyMap<string, number> {
  const byCurrency = said.get(builtins) ?? new Map<string, ReadonlyMap<string, number>>();
  said.set(builtins, byCurrency);
  const known = byCurrency.get(currency);
  if (known) return known;
  const ids = new Map<string, number>();
  for (const [id, code] of [...builtins].sort(([a], [b]) => a - b)) {
    const form = writtenCode(code, { currency });
    if (form.ok && !ids.has(form.code)) ids.set(form.code, id);
  }
  byCurrency.set(currency, ids);
  return ids;
}

// ---------------------------------------------------------------- writing

/** Everything up to a quote that is never closed. */
const CLOSED = /^(?:"[^"]*"|\[[^\]]*\]?|[\\_*].?|[^"])*/s;

function written(code: string, currency: string): string {
  if (!fitsMarkup(code)) refuse('A code cannot have a character in it that no workbook can hold.');
  if (CLOSED.exec(code)![0].length < code.length) refuse('A quote is not closed: every " needs one after it.');
  const sections = splitSections(code);
  if (sections.length > 4) refuse('A code has at most four sections: positive; negative; zero; text.');
  const read = sections.map(section => {
    const { color, pieces } = piecesOf(section, currency);
    return { text: color + writeSection(pieces), asks: pieces.some(piece => piece.kind === 'condition') };
  });
  const texts = read.map(section => section.text);
  return read.length === 1 && read[0]!.asks ? `${texts[0]};General` : texts.join(';');
}

function writeSection(pieces: readonly Piece[]): string {
  const isDate = pieces.some(({ kind }) => kind === 'date' || kind === 'elapsed' || kind === 'ampm');
  if (isDate) return writeDate(pieces);
  if (pieces.some(piece => isSymbol(piece, ':'))) refuse('A : belongs in a time (h:mm), not in a number.');
  if (pieces.filter(piece => isSymbol(piece, '/')).length > 1) {
    refuse('A number can have one / — a fraction, like # ?/?.');
  }
  return grouped(pieces)
    .map(piece => (piece.kind === 'literal' ? writeLiteral(piece.text, false) : piece.text))
    .join('');
}

function writeDate(pieces: readonly Piece[]): string {
  let text = '';
  let inSecond = false;
  pieces.forEach((piece, at) => {
    if (piece.kind === 'digit') {
      if (!inSecond || piece.text !== '0') {
        refuse(
          'Digits and date letters cannot share a section, except a fraction of a second (ss.00). Put the letter in quotes, like 0"m".',
        );
      }
      text += piece.text;
      return;
    }
    inSecond = isSubSecond(pieces, at);
    const bare = (isSymbol(piece, '.') && !inSecond) || isSymbol(piece, ',');
    text += bare ? `\\${piece.text}` : piece.kind === 'literal' ? writeLiteral(piece.text, true) : piece.text;
  });
  return text;
}

function writeLiteral(c: string, inDate: boolean): string {
  const letter = /^[a-z]$/i.test(c);
  if (letter && !inDate && DATE_LETTERS.test(c)) {
    refuse(
      `"${c}" is a letter Excel reads in dates and times, so it cannot stand in a number's code. Put it in quotes: "${c}".`,
    );
  }
  if (letter || ESCAPED.has(c) || (inDate && DATE_ESCAPED.has(c))) return `\\${c}`;
  return refuse(
    `Excel was not asked how it writes "${c}" in a code of its own. Put it in quotes — "${c}" — or after a backslash.`,
  );
}

function isSymbol(piece: Piece | undefined, symbol: string): boolean {
  return piece?.kind === 'symbol' && piece.text === symbol;
}

/** A point after seconds and before a digit place starts a part of a second. */
function isSubSecond(pieces: readonly Piece[], at: number): boolean {
  if (!isSymbol(pieces[at], '.') || pieces[at + 1]?.kind !== 'digit') return false;
  const before = pieces
    .slice(0, at)
    .findLast(({ kind }) => kind !== 'literal' && kind !== 'quoted' && kind !== 'escaped');
  return (before?.kind === 'date' || before?.kind === 'elapsed') && /^\[?s/.test(before.text);
}

/** A number's pieces with the commas of its integer part where Excel puts them: "0,0" is "#,#00". */
function grouped(pieces: readonly Piece[]): readonly Piece[] {
  const end = pieces.findIndex(piece => isSymbol(piece, '.') || piece.kind === 'exponent');
  const before = end < 0 ? pieces : pieces.slice(0, end);
  const first = before.findIndex(piece => piece.kind === 'digit');
  const last = before.findLastIndex(piece => piece.kind === 'digit');
  const stretch = before.slice(first, last + 1);
  const places = stretch.filter(piece => piece.kind === 'digit');
  const commas = stretch.filter(piece => isSymbol(piece, ','));
  if (first < 0 || commas.length === 0 || places.length + commas.length < stretch.length) return pieces;

  const usual = stretch.every((piece, at) => {
    if (piece.kind === 'digit') return true;
    const right = stretch.slice(at).filter(({ kind }) => kind === 'digit').length;
    return right > 0 && right % 3 === 0;
  });
  if (usual) return pieces;
  if (places.length > 4) {
    refuse(
      'Excel was not asked how it writes a number with more than four places and its commas out of their usual places.',
    );
  }
  const four = places
    .map(piece => piece.text)
    .join('')
    .padStart(4, '#');
  const pattern: Piece = { kind: 'digit', text: `${four[0]},${four.slice(1)}` };
  return [...pieces.slice(0, first), pattern, ...pieces.slice(last + 1)];
}

// ---------------------------------------------------------------- reading

const DATE_RUN = /y+|m+|d+|h+|s+/iy;
const NUMBER_RUN = /[1-9]\d*/y;

/** A section read from left to right; its colour is kept apart, since Excel writes it first. */
function piecesOf(section: string, currency: string): Section {
  const pieces: Piece[] = [];
  let color = '';
  let at = 0;
  const take = (kind: PieceKind, length: number, text = section.slice(at, at + length)) => {
    pieces.push({ kind, text });
    at += length;
  };

  while (at < section.length) {
    const c = section[at]!;
    const next = section[at + 1];
    if (c === '"') {
      take('quoted', section.indexOf('"', at + 1) + 1 - at);
      continue;
    }
    if (c === '\\') {
      if (next === undefined) refuse('A code cannot end with a backslash.');
      take('escaped', 2);
      continue;
    }
    if (c === '_' || c === '*') {
      if (next === undefined) refuse(`A code cannot end with ${c}: it takes the character after it.`);
      take('pair', 2);
      continue;
    }
    if (c === '[') {
      const end = section.indexOf(']', at);
      if (end < 0) refuse('A [ is not closed.');
      const body = section.slice(at + 1, end);
      const named = COLOURS.get(body.toLowerCase());
      if (named !== undefined) {
        if (color !== '') refuse('A section can have one colour.');
        color = `[${named}]`;
        at = end + 1;
        continue;
      }
      const { kind, text } = bracket(body);
      if (kind === 'condition' && pieces.some(piece => piece.kind === 'condition')) {
        refuse('A section can have one condition.');
      }
      take(kind, end + 1 - at, text);
      continue;
    }
    const rest = section.slice(at, at + 7).toLowerCase();
    if (rest === 'general') take('general', 7, 'General');
    else if (rest.startsWith('am/pm')) take('ampm', 5, 'AM/PM');
    else if (rest.startsWith('a/p')) take('ampm', 3);
    else if (/[ymdhs]/i.test(c)) {
      const run = matchAt(DATE_RUN, section, at);
      take('date', run.length, dateRun(run.toLowerCase()));
    } else if (c === 'E' && (next === '+' || next === '-')) take('exponent', 2);
    else if (c === '0' || c === '#' || c === '?') take('digit', 1);
    else if (c >= '1' && c <= '9' && isSymbol(pieces.at(-1), '/')) {
      take('denominator', matchAt(NUMBER_RUN, section, at).length);
    } else if ('.,%/:@'.includes(c)) take('symbol', 1);
    else if (currency !== '' && section.startsWith(currency, at)) take('quoted', currency.length, `"${currency}"`);
    else take('literal', 1);
  }
  return { color, pieces };
}

function matchAt(pattern: RegExp, text: string, at: number): string {
  pattern.lastIndex = at;
  return pattern.exec(text)?.[0] ?? '';
}

/** A run of one date letter at Excel's length. */
function dateRun(run: string): string {
  const letter = run[0]!;
  switch (letter) {
    case 'y':
      return run.length <= 2 ? 'yy' : 'yyyy';
    case 'm':
      return run.length <= 5 ? run : 'mmmm';
    case 'd':
      return run.length <= 4 ? run : 'dddd';
    default:
      return run.slice(0, 2);
  }
}

function bracket(body: string): Piece {
  const bare = body.replace(/\s+/g, '');
  if (CONDITION.test(bare)) return { kind: 'condition', text: `[${bare}]` };
  if (/^(?:h+|m+|s+)$/i.test(body)) return { kind: 'elapsed', text: `[${body.toLowerCase()}]` };
  if (body.startsWith('$')) {
    return { kind: 'tag', text: `[${body.replace(/-x-sysdate$/i, '-F800').replace(/-x-euro2$/i, '-2')}]` };
  }
  if (/^DBNum[1-4]$/i.test(body)) return { kind: 'tag', text: `[${body}]` };
  if (/^color\s*\d+$/i.test(body)) {
    refuse(
      `Excel was not asked about numbered colours like [${body}]. Use a colour by its name: [Black] [Blue] [Cyan] [Green] [Magenta] [Red] [White] [Yellow].`,
    );
  }
  return refuse(`[${body}] is not a colour, a condition or a tag Excel knows.`);
}
