/**
 * Text cut at marks (TEXTBEFORE, TEXTAFTER, TEXTSPLIT) and values written as text. A form of argument whose answer in
 * Excel is not known is refused.
 */
import { spend } from '../budget.ts';
import { numberText } from '../coerce.ts';
import type {
  ErrorValue,
  FormulaNode,
  FormulaValue,
  FunctionFamily,
  FunctionHelper,
  PlainValue,
  WorksheetFunction,
} from '../types.ts';
import { array, isBlank, isError, MISSING, NA, tallOf, VALUE } from '../values.ts';
import { fitsCell, type LiftedValue, liftedValues, plain, unasked, whole } from './common.ts';
import { fits, madeCalc, valuesOf } from './lists.ts';

/**
 * TEXTBEFORE and TEXTAFTER share all their work in `around` and differ only in the slice: with
 * "a-b-c" and a hit at 1 of length 1, one gives "a" and the other "b-c".
 */
export const textparts = (): FunctionFamily => ({
  TEXTBEFORE: {
    args: 'text, mark, [which], [any case], [end counts], [if none]',
    does: 'What stands before a mark in the text, such as a comma.',
    one: [1, 3, 4, 5, 6],
    fn: around((text, hit) => text.slice(0, hit.at)),
  },
  TEXTAFTER: {
    args: 'text, mark, [which], [any case], [end counts], [if none]',
    does: 'What stands after a mark in the text, such as a comma.',
    one: [1, 3, 4, 5, 6],
    fn: around((text, hit) => text.slice(hit.at + hit.length)),
  },
  TEXTSPLIT: {
    args: 'text, between columns, [between rows], [skip empty], [any case], [fill with]',
    does: 'Splits a text into cells at the marks you give.',
    array: 'list',
    fn: split,
  },
  VALUETOTEXT: {
    args: 'value, [exact]',
    does: 'The value as text.',
    one: [1, 2],
    fn: valueToText,
  },
  ARRAYTOTEXT: {
    args: 'range, [exact]',
    does: 'All the values of a range in one text.',
    one: [2],
    fn: arrayToText,
  },
});

// ---------------------------------------------------------------- arguments

/** What keeping one more takes, in steps. */
const NEW_MARK = 8;

/** The texts to cut at; null when the argument is left out. */
function marksOf(node: FormulaNode | undefined, h: FunctionHelper): readonly string[] | ErrorValue | null {
  const value: FormulaValue = node === undefined ? MISSING : h.evArray(node);
  // Null is kept apart from an empty text: `around` puts an empty mark in its place, while `split`
  // takes it as no cut in that direction.
  if (value === MISSING) return null;
  if (isError(value)) return value;
  // A whole column of them mostly says the same again and again.
  const marks = new Set<string>();
  const values = valuesOf(h.toArray(value));
  for (const one of values) {
    const mark = h.toText(one);
    const before = marks.size;
    marks.add(isError(mark) ? unasked('an error among the marks') : mark);
    // Only a mark not met before is charged, so a column that repeats one comma pays this once.
    if (marks.size > before) spend(NEW_MARK);
  }
  // The values are counted here, not the different marks, so two empty ones are refused as well.
  // After this an empty mark can only stand alone, which is why `hitOf` and `split` look at the
  // first mark only.
  if (values.length > 1 && marks.has('')) unasked('an empty mark among others');
  return [...marks];
}

/**
 * Null is no list either, so callers have to rule it out before they take a failed check for an
 * error.
 */
const isMarks = (marks: readonly string[] | ErrorValue | null): marks is readonly string[] => Array.isArray(marks);

function flagOf(node: FormulaNode | undefined, what: string, h: FunctionHelper): boolean | ErrorValue {
  const value: FormulaValue = node === undefined ? MISSING : h.evArray(node);
  if (value === MISSING) return false;
  if (h.isMany(value)) unasked(`a list as ${what}`);
  const n = h.toNumber(value);
  if (isError(n)) return n;
  // 0 and 1 are the two settings; any other whole number, such as 2, is #VALUE!, and a fraction
  // such as 0.5 is refused.
  if (n === 0 || n === 1) return n === 1;
  return Number.isInteger(n) ? VALUE : unasked(`${what} given as ${n}`);
}

// ---------------------------------------------------------------- finding marks

type Hit = { readonly at: number; readonly length: number };

const BEYOND_ASCII = /[^\0-\x7f]/;

/** How the text and the marks are compared; places in the folded text are places in the text itself. */
function folder(anyCase: boolean, text: string, marks: readonly string[]): (text: string) => string {
  // One step for every eight marks, so fewer than eight cost nothing here.
  spend(marks.length >> 3);
  if (!anyCase) return one => one;
  // Lower case can change the length beyond ASCII: "İ" becomes two units, and every place after it
  // would no longer fit the text itself.
  if (BEYOND_ASCII.test(text) || marks.some(mark => BEYOND_ASCII.test(mark)))
    unasked('letters beyond a–z matched whatever their case');
  return one => one.toLowerCase();
}

/** One mark is looked for in a moment; of very many each lies somewhere else in the memory. */
const ONE_MARK = 1 / 8;

/**
 * Gives the marks that begin at this place, in the order of the list, which `marksIn` relies on.
 * Text and marks must be folded already.
 */
function marksAt(text: string, marks: readonly string[], at: number): readonly string[] {
  spend(marks.length === 1 ? ONE_MARK : 2 * marks.length);
  // An empty mark begins at every place; let through, it would make `marksIn` move on by 0 and
  // never end.
  return marks.filter(mark => mark !== '' && text.startsWith(mark, at));
}

/** The first so many marks, from the start on; they never overlap. */
function marksIn(text: string, marks: readonly string[], wanted: number): Hit[] {
  const found: Hit[] = [];
  let at = 0;
  while (at < text.length && found.length < wanted) {
    const here = marksAt(text, marks, at);
    if (here.length === 0) {
      at++;
      continue;
    }
    const longest = here.reduce((best, mark) => (mark.length > best.length ? mark : best));
    // With {"-","--"} the longest comes last, nothing of another length follows it, and "--" is
    // taken. With {"--","-"} the shorter one follows the longest, and that is refused.
    if (here.slice(here.indexOf(longest)).some(mark => mark.length !== longest.length))
      unasked('two marks of different lengths at one place, the longer first in the list');
    found.push({ at, length: longest.length });
    // Going on behind the mark is what keeps hits apart: "aa" in "aaaa" is found at 0 and 2, not
    // at 1.
    at += longest.length;
  }
  return found;
}

/** The last so many marks, from the end back. */
function marksBack(text: string, marks: readonly string[], wanted: number): Hit[] {
  const found: Hit[] = [];
  // Nothing is found yet, so the first hit from the end cannot overlap anything.
  let end = Number.POSITIVE_INFINITY;
  for (let at = text.length - 1; at >= 0 && found.length < wanted; at--) {
    const here = marksAt(text, marks, at);
    if (here.length === 0) continue;
    const { length } = here[0]!;
    // For "aa" in "aaaa" the first hit is at 2. At 1 another would reach to 3, past that start,
    // and is refused. The loop stops once enough are found, so a count of -1 never gets this far.
    if (here.some(mark => at + mark.length > end)) unasked('marks that overlap, counted back');
    if (here.some(mark => mark.length !== length))
      unasked('two marks of different lengths at one place, counting back');
    found.push({ at, length });
    end = at;
  }
  return found;
}

// ---------------------------------------------------------------- TEXTBEFORE and TEXTAFTER

function around(part: (text: string, hit: Hit) => string): WorksheetFunction {
  return (args, h) => {
    // Marks and settings are read once, before any text, so an error among these arguments is the
    // answer for the whole call, even if the text is an error too.
    const given = marksOf(args[1], h);
    if (given !== null && !isMarks(given)) return given;
    const marks = given ?? [''];
    const anyCase = flagOf(args[3], 'any case', h);
    if (isError(anyCase)) return anyCase;
    const endCounts = flagOf(args[4], 'end counts', h);
    if (isError(endCounts)) return endCounts;
    // An error here is not returned at once; it only shows when no mark is found.
    const ifNone: FormulaValue | null = args[5] === undefined ? null : h.evArray(args[5]);
    if (ifNone !== null && h.isMany(ifNone)) unasked('a list as "if none"');

    // Works out one place of the answer; `liftedValues` calls it with a text and a count, while
    // marks and settings stay the same for all of them.
    const one = (textGiven: LiftedValue | undefined, whichGiven: LiftedValue | undefined): PlainValue => {
      const text = h.toText(plain(textGiven));
      if (isError(text)) return text;
      const n = whichGiven === undefined || whichGiven === MISSING ? 1 : h.toNumber(whichGiven);
      if (isError(n)) return n;
      const which = whole(n);
      if (which === 0) return VALUE;
      const hit = hitOf(text, marks, which, anyCase, endCounts);
      if (hit !== null) return part(text, hit);
      if (ifNone === null) return NA;
      // An argument not written gives #N/A above, but one written and left empty is refused.
      return ifNone === MISSING ? unasked('an empty "if none"') : h.scalar(ifNone);
    };
    const text = h.ev(args[0]!);
    const which: FormulaValue = args[2] === undefined ? MISSING : h.ev(args[2]);
    return liftedValues([text, which], h, values => one(values[0], values[1]));
  };
}

/** The mark asked for; a negative count counts from the end. */
function hitOf(
  text: string,
  marks: readonly string[],
  which: number,
  anyCase: boolean,
  endCounts: boolean,
): Hit | null {
  // The end of the text as a mark without length: the far end counting forward, the start counting
  // back.
  const end = { at: which > 0 ? text.length : 0, length: 0 };
  // An empty mark is met before the first letter, or behind the last one counting back. So
  // TEXTAFTER("abc","") and TEXTBEFORE("abc","",-1) both give "abc". Any positive count gives the
  // same place.
  if (marks.length === 1 && marks[0] === '') {
    if (endCounts) unasked('an empty mark with "end counts"');
    if (which < -1) unasked('an empty mark counted back past the first');
    return { at: which > 0 ? 0 : text.length, length: 0 };
  }
  const fold = folder(anyCase, text, marks);
  const wanted = Math.abs(which);
  // Both searches list hits in the order they count, so the one asked for is the last of `wanted`,
  // whichever way they went.
  const found = (which > 0 ? marksIn : marksBack)(fold(text), marks.map(fold), wanted);
  if (found.length >= wanted) return found[wanted - 1]!;
  // The end stands in for one missing mark only: "a-b-c" has two dashes, so a count of 3 gives the
  // whole text before it, and 4 finds nothing.
  return endCounts && found.length === wanted - 1 ? end : null;
}

// ---------------------------------------------------------------- TEXTSPLIT

function cutAt(text: string, marks: readonly string[], fold: (text: string) => string): string[] {
  const pieces: string[] = [];
  let from = 0;
  // Places come from the folded text but the pieces from the text itself, so these keep their
  // case. There is one piece more than marks: "a,,b" is cut at 1 and 2 into "a", "" and "b".
  for (const { at, length } of marksIn(fold(text), marks.map(fold), Number.POSITIVE_INFINITY)) {
    pieces.push(text.slice(from, at));
    from = at + length;
  }
  pieces.push(text.slice(from));
  return pieces;
}

/**
 * Null in `across` or `down` means no cut that way; the two are never both null here, as `split`
 * refuses that first.
 */
type Cutting = {
  readonly across: readonly string[] | null;
  readonly down: readonly string[] | null;
  readonly leaveOutEmpty: boolean;
  readonly anyCase: boolean;
};

/** The pieces in rows, of different lengths yet; no rows when every piece is left out. */
function piecesOf(text: string, { across, down, leaveOutEmpty, anyCase }: Cutting): readonly (readonly string[])[] {
  // One folder serves both directions, so with any case a letter beyond ASCII in either list of
  // marks refuses the whole split.
  const fold = folder(anyCase, text, [...(across ?? []), ...(down ?? [])]);
  const kept = (pieces: readonly string[]) => (leaveOutEmpty ? pieces.filter(piece => piece !== '') : pieces);
  // Empty pieces are left out twice, first as whole rows and then inside each row.
  const rows = kept(down === null ? [text] : cutAt(text, down, fold)).map(row =>
    kept(across === null ? [row] : cutAt(row, across, fold)),
  );
  // With "," cut at commas the row itself is not empty, but both its pieces are left out, and no
  // row remains. This has to come before the next check, which is for some rows emptied and others
  // not.
  if (rows.every(row => row.length === 0)) return [];
  if (rows.some(row => row.length === 0)) unasked('a row all of whose pieces are left out');
  return rows;
}

const split: WorksheetFunction = (args, h) => {
  const given = h.evArray(args[0]!);
  if (isError(given)) return given;
  const across = marksOf(args[1], h);
  if (across !== null && !isMarks(across)) return across;
  const down = marksOf(args[2], h);
  if (down !== null && !isMarks(down)) return down;
  if (across === null && down === null) unasked('TEXTSPLIT with no mark to cut at');
  // `marksOf` lets an empty mark through only when it is alone, so the first one tells.
  if (across?.[0] === '') return VALUE;
  if (down?.[0] === '') unasked('an empty "down" mark');
  const leaveOutEmpty = args[3] === undefined ? false : h.bool(args[3]);
  if (isError(leaveOutEmpty)) return leaveOutEmpty;
  const anyCase = flagOf(args[4], 'any case', h);
  if (isError(anyCase)) return anyCase;
  const padding: FormulaValue = args[5] === undefined ? NA : h.evArray(args[5]);
  if (padding === MISSING) unasked('an empty pad');
  if (h.isMany(padding)) unasked('a list as the pad');
  const pad = h.scalar(padding);
  const cutting = { across, down, leaveOutEmpty, anyCase };

  // Of each text in a list only its first piece has a place.
  if (h.isMany(given)) {
    // The answer keeps the shape of the list: "a,b" above "c,d" gives "a" above "c".
    return array(
      h.toArray(given).rows.map(row =>
        row.map(value => {
          const text = h.toText(value);
          if (isError(text)) return unasked('an error in a list of texts to split');
          if (text === '') unasked('an empty text in a list of texts to split');
          return piecesOf(text, cutting)[0]?.[0] ?? unasked('a text in a list all of whose pieces are left out');
        }),
      ),
    );
  }
  const text = h.toText(given);
  if (isError(text)) return text;
  if (text === '') return VALUE;
  const rows = piecesOf(text, cutting);
  if (rows.length === 0) return madeCalc(h);
  const width = Math.max(...rows.map(row => row.length));
  // The size is checked before the rows are filled up, so an answer too large is not built first.
  fits(rows.length, width);
  // For "a,b;c" the width is 2, and the second row takes one pad.
  return array(rows.map(row => [...row, ...new Array<PlainValue>(width - row.length).fill(pad)]));
};

// ---------------------------------------------------------------- values written as text

/** One value as text; strict ones can be read back. `empty` says what an empty value is strictly. */
function written(value: PlainValue, strict: boolean, empty: () => string, h: FunctionHelper): string {
  // Inner quotes are doubled, so a"b becomes "a""b".
  if (typeof value === 'string') return strict ? `"${value.replaceAll('"', '""')}"` : value;
  if (typeof value === 'number') return numberText(value, h.ctx.locale);
  if (typeof value === 'boolean') return value ? 'TRUE' : 'FALSE';
  if (isError(value)) return value.code;
  if (!isBlank(value)) unasked('a value of a kind not asked');
  // `empty` is a function so that a caller can refuse, and does so only when a strict empty value
  // really comes up.
  return strict ? empty() : '';
}

const valueToText: WorksheetFunction = (args, h) => {
  const strict = flagOf(args[1], 'the way to write it', h);
  if (isError(strict)) return strict;
  return liftedValues([h.ev(args[0]!)], h, ([value]) => {
    const text = written(plain(value), strict, () => unasked('an empty cell made strict'), h);
    // Measured after writing, so added quotes count.
    fitsCell(text.length);
    return text;
  });
};

const arrayToText: WorksheetFunction = (args, h) => {
  const list = h.evArray(args[0]!);
  // Only an error in place of the whole list is refused; one inside the list is written as its
  // code.
  if (isError(list)) unasked('an error as the whole list');
  const strict = flagOf(args[1], 'the way to write it', h);
  if (isError(strict)) return strict;
  const values = h.toArray(list);
  const { last, height } = tallOf(values);
  // Something stands between any two.
  fitsCell(height * last.length - 1);
  // Only the strict form keeps the rows apart: {1,"a";TRUE,#N/A} stays as it is, while the loose
  // one runs on as 1, a, TRUE, #N/A.
  const rows = values.rows.map(row => row.map(value => written(value, strict, () => '', h)).join(strict ? ',' : ', '));
  const text = strict ? `{${rows.join(';')}}` : rows.join(', ');
  fitsCell(text.length);
  return text;
};
