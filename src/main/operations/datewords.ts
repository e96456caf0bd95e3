/** What is said of a date that was typed as this computer's people write one, and became a text. */
import type { Today, TypingLocale } from '../../xlsx/numbers/types.ts';
import { serialOf } from '../../xlsx/numbers/typing.ts';

const POINTED = /^(\d{1,2})\.\s?(\d{1,2})\.$/;
const NAMED = /^(\d{1,2})\.?\s(?:de\s)?(\p{L}+)\.?(?:\s(?:de\s)?(\d{4}))?$/u;

/** A month's name as dates have it, in full and cut short. */
function monthNames(language: string, month: number): readonly string[] {
  const day = Date.UTC(2026, month - 1, 1);
  return (['long', 'short'] as const).map(length => {
    const format = new Intl.DateTimeFormat(language, { day: 'numeric', month: length, timeZone: 'UTC' });
    const name = format.formatToParts(day).find(({ type }) => type === 'month')?.value ?? '';
    return name.toLowerCase().replace('.', '');
  });
}

function monthNamed(language: string, name: string): number {
  const wanted = name.toLowerCase();
  try {
    return (
      1 + Array.from({ length: 12 }, (_, at) => monthNames(language, at + 1)).findIndex(one => one.includes(wanted))
    );
  } catch {
    return 0;
  }
}

/** How the day that a text means would be typed here; null for a text that means none. */
export function datesSaid(
  typed: string,
  language: string,
  { order, points }: Partial<TypingLocale>,
  { y: thisYear }: Today,
): string | null {
  const text = typed.trim();
  const pointed = points ? POINTED.exec(text) : null;
  const named = NAMED.exec(text);
  const [, day = '', month = '', year = String(thisYear)] = pointed ?? named ?? [];
  const number = pointed ? Number(month) : named ? monthNamed(language, month) : 0;
  if (serialOf(Number(year), number, Number(day)) === null) return null;
  const parts = order === 'mdy' ? [number, Number(day), year] : [Number(day), number, year];
  return `This is text here. A date is typed as ${parts.join(points ? '.' : '/')}.`;
}
