/**
 * The signs that people write figures and lists with at a computer: by its settings, or by its language where they say
 * nothing. No cell is drawn with them; files and texts of this computer's other programs are read by them.
 */
import type { OwnMarks, SystemSettings } from './types.ts';

/** The pieces of a figure as a language writes it; none for a language that is not known. */
function piecesOf(language: string, figure: number): readonly Intl.NumberFormatPart[] {
  try {
    return new Intl.NumberFormat(language).formatToParts(figure);
  } catch {
    return [];
  }
}

const signIn = (language: string, figure: number, kind: 'decimal' | 'group'): string | null =>
  piecesOf(language, figure).find(({ type }) => type === kind)?.value ?? null;

export function ownMarks({ name, decimal, thousands, grouping, list }: SystemSettings): OwnMarks {
  const language = name || 'en-US';
  const mark = (decimal || signIn(language, 0.5, 'decimal')) === ',' ? ',' : '.';
  // Some languages part only the longer numbers.
  const parts = asKeys(thousands || signIn(language, 1_000_000, 'group') || ',');
  return {
    decimal: mark,
    thousands: parts !== mark ? parts : mark === ',' ? '.' : ',',
    pairs: grouping ? /^3;2/.test(grouping) : piecesOf(language, 100_000).length === 5,
    // A comma that is taken parts no list. In Switzerland it does not either.
    list: list?.length === 1 ? list : mark === ',' || parts === "'" ? ';' : ',',
  };
}

/** A sign that parts thousands as keys write it. */
const asKeys = (sign: string): string => sign.replace(/\s/, ' ').replace('’', "'");
