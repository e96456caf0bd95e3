/**
 * One decimal place more or fewer, as Excel's two commands do it.
 *
 * A stored code changes in every section that draws a number; a number in General gets the format that shows it as
 * General does, one place longer or shorter. Dates, fractions and text stay as they are.
 */

import { fromNumber } from './decimal.ts';
import { general } from './drawnumber.ts';
import { splitSections } from './formatcode.ts';
import type { Refusal } from './refusal.ts';
import type { Locale, StepAnswer } from './types.ts';

const MAX_CODE = 255;

const UNKNOWN_KIND = 'Excel was not asked what one more or one fewer place does to a format like that.';

/**
 * These names are those of the groups in PIECE, because piecesOf takes the kind from the group
 * that matched; the two must change together.
 */
type PieceKind = 'text' | 'bracket' | 'general' | 'date' | 'exponent' | 'digit' | 'point' | 'slash' | 'at' | 'other';

/**
 * `at` counts from the start of the section's text, which lets stepSection cut the text itself at
 * a piece.
 */
type Piece = { readonly kind: PieceKind; readonly at: number; readonly text: string };

/** Each piece of a section; the first alternative that fits is what stands there. */
const PIECE =
  /(?<text>"[^"]*"?|[\\_*].?)|(?<date>\[(?:h+|m+|s+)(?:\]|$)|AM\/PM|A\/P|[ymdhsb]|g(?!eneral)|e(?![+-]))|(?<bracket>\[[^\]]*\]?)|(?<general>General)|(?<exponent>e[+-])|(?<digit>[0#?])|(?<point>\.)|(?<slash>\/)|(?<at>@)|(?<other>.)/gis;

/**
 * One named group is set per match, and the last alternative takes any single character, so the
 * pieces cover the section without a gap. Digits in quotes or after a backslash end up inside a
 * text piece and are not taken for places.
 */
function piecesOf(section: string): Piece[] {
  return Array.from(section.matchAll(PIECE), found => {
    const [kind] = Object.entries(found.groups!).find(([, text]) => text !== undefined)!;
    return { kind: kind as PieceKind, at: found.index, text: found[0] };
  });
}

type SectionKind = 'empty' | 'general' | 'date' | 'fraction' | 'number' | 'mixed' | 'text' | 'words';

/**
 * The order decides: "dd/mm/yyyy" has slashes but is a date, and "# ?/?" has digits but is a
 * fraction.
 */
function kindOf(pieces: readonly Piece[]): SectionKind {
  const has = (kind: PieceKind) => pieces.some(piece => piece.kind === kind);
  if (pieces.length === 0) return 'empty';
  if (has('general')) return 'general';
  if (has('date')) return 'date';
  if (has('slash')) return 'fraction';
  if (has('digit')) return has('at') ? 'mixed' : 'number';
  return has('at') ? 'text' : 'words';
}

/** A code as the file stores it, one place longer (`way` 1) or shorter (-1). */
export function stepCode(code: string, way: 1 | -1): StepAnswer {
  const sections = splitSections(code).map(text => {
    const pieces = piecesOf(text);
    return { text, pieces, kind: kindOf(pieces) };
  });
  // splitSections gives at least one section even for an empty code, so the first exists. For
  // these kinds it decides alone: ";0" stays as it is although its second section has a digit.
  const first = sections[0]!.kind;
  if (first === 'date' || first === 'fraction' || first === 'text' || first === 'empty')
    return { ok: true, code: null };
  // A later section may draw words, text or nothing, but a date, a fraction or General there
  // refuses the whole code, as in "0.00;General".
  if (first !== 'number' || sections.some(({ kind }) => !['number', 'words', 'text', 'empty'].includes(kind))) {
    return { ok: false, why: UNKNOWN_KIND };
  }

  const stepped: string[] = [];
  for (const { text, pieces, kind } of sections) {
    const answer = kind === 'number' ? stepSection(text, pieces, way) : { ok: true as const, code: text };
    if (!answer.ok) return answer;
    stepped.push(answer.code);
  }
  const changed = stepped.join(';');
  if (changed === code) return { ok: true, code: null };
  if (changed.length > MAX_CODE) {
    return { ok: false, why: 'A number format code can be at most 255 characters long.' };
  }
  return { ok: true, code: changed };
}

type Stepped = { readonly ok: true; readonly code: string } | Refusal;

function stepSection(section: string, all: readonly Piece[], way: 1 | -1): Stepped {
  const exponent = all.findIndex(piece => piece.kind === 'exponent');
  // Placeholders after the exponent are not decimal places: "0.0E+00" grows to "0.00E+00".
  const pieces = exponent < 0 ? all : all.slice(0, exponent);
  const put = (from: number, to: number, text: string): Stepped => ({
    ok: true,
    code: section.slice(0, from) + text + section.slice(to),
  });
  const isDigit = (piece: Piece | undefined) => piece?.kind === 'digit';

  const point = pieces.findIndex(piece => piece.kind === 'point');
  if (point >= 0 && isDigit(pieces[point + 1])) {
    let end = point + 1;
    while (isDigit(pieces[end])) end++;
    const last = pieces[end - 1]!;
    // The last placeholder is repeated, so "0.#" becomes "0.##" and not "0.#0".
    if (way > 0) return put(last.at, last.at, last.text);
    // The point stays as long as another digit follows it, even one further off: '0.0 "x" 0'
    // becomes '0. "x" 0'.
    if (end - point > 2 || pieces.slice(end).some(isDigit)) return put(last.at, last.at + 1, '');
    if (!pieces.slice(0, point).some(isDigit)) {
      return { ok: false, why: 'Excel was not asked what it does when the last digit of a code goes.' };
    }
    // The only place goes together with its point, and what follows is kept: "0.0,," becomes
    // "0,,".
    return put(pieces[point]!.at, last.at + 1, '');
  }
  if (point >= 0 && pieces.slice(point).some(isDigit)) {
    return {
      ok: false,
      why: 'Excel was not asked how many places a code like that has: its point is not followed by a digit.',
    };
  }
  if (way < 0) return { ok: true, code: section };

  const before = point < 0 ? pieces : pieces.slice(0, point);
  const first = before.findIndex(isDigit);
  if (first < 0) return { ok: false, why: 'Excel was not asked where the places go in a code like that.' };
  const last = before.findLastIndex(isDigit);
  // Commas may stand between the digits, as in "#,##0"; anything else there leaves no single end
  // to put the places at.
  if (before.slice(first, last).some(piece => !isDigit(piece) && piece.text !== ',')) {
    return { ok: false, why: "Excel was not asked where the places go when a code's digits stand apart." };
  }
  // The places go straight after the last digit, before scaling commas and before a point already
  // there: "0,," becomes "0.0,," and "0." becomes "0.0.".
  const end = before[last]!.at + 1;
  return put(end, end, '.0');
}

/** The format for a number in General, one place longer or shorter than General shows it. */
export function stepGeneral(value: number, way: 1 | -1, locale: Locale): StepAnswer {
  const [mantissa, exponent] = general(fromNumber(value), locale)!.split('E') as [string, string?];
  // The text must be split at the decimal sign of the same locale that drew it, or the places
  // would count as none. A minus stays in the mantissa and does not change the count.
  const places = (mantissa.split(locale.decimal)[1]?.length ?? 0) + way;
  if (places < 0) return { ok: true, code: null };
  return {
    ok: true,
    code: (places === 0 ? '0' : `0.${'0'.repeat(places)}`) + (exponent === undefined ? '' : 'E+00'),
  };
}
