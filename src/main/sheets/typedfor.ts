/** What to type to get a cell's very value, where the text it shows gives another. */
import type { TypedCellFormat } from '../../xlsx/numbers/types.ts';
import { categoryOf, interpret, isPlainNumber } from '../../xlsx/numbers/typing.ts';
import { numberOf } from '../../xlsx/read/cellvalue.ts';
import { formatCodeOf } from '../../xlsx/read/styles.ts';
import type { CellRecord, ShownCell } from '../../xlsx/read/types.ts';
import { numberTyped } from './detail.ts';
import { todayOf } from './prepare.ts';
import type { PreparedView } from './types.ts';

const GENERAL: TypedCellFormat = { numFmtId: 0, code: 'General' };

/** A clock is typed to the second. */
const SECOND = 1 / 86_400;

/** Null where the shown text itself will do, or nothing would. */
export function typedFor(prep: PreparedView, cell: CellRecord, { text, kind }: ShownCell): string | null {
  const read = (typed: string) =>
    interpret(typed, GENERAL, { locale: prep.typing, today: todayOf(prep), date1904: prep.book.date1904 });
  if (kind === 'text') {
    const typed = read(text);
    return text === '' || (typed.why === undefined && typed.kind === 's' && typed.v === text) ? null : `'${text}`;
  }
  if (kind === 'number' && text === cell.v && isPlainNumber(text)) return null;
  const value = kind === 'number' ? numberOf(cell, prep.book.date1904) : null;
  if (value === null) return null;
  const exact = Number(value.toPrecision(15));
  const off = (typed: string): number => {
    const found = read(typed);
    return found.why === undefined && found.kind === 'n' ? Math.abs(found.v - exact) : Number.POSITIVE_INFINITY;
  };
  if (off(text) === 0) return null;
  // With all its places in the same dress, so that the format comes along: "$1,234.57" is typed "$1,234.5678".
  const dressed = text.replace(/\d[\d,]*(?:\.\d+)?/, shown => {
    const [whole = '', places] = String(Math.abs(exact)).split('.');
    const grouped = shown.includes(',') ? whole.replace(/\B(?=(?:\d{3})+$)/g, ',') : whole;
    return places === undefined ? grouped : `${grouped}.${places}`;
  });
  if (off(dressed) === 0) return dressed;
  const full = numberTyped(prep, cell);
  const isDate = categoryOf(formatCodeOf(prep.reader.styles, cell.s, prep.reader.locale)) === 'date';
  return off(full) <= (isDate ? SECOND : 0) ? full : null;
}
