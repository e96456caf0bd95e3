/** What a cell of a file holds, a formula's stored answer included. */
import type { PlainCellValue } from '../numbers/types.ts';
import { serialOf } from '../numbers/typing.ts';
import { unescapeX } from './spelling.ts';
import { textIn } from './strings.ts';
import { isTrue, numberIn } from './tags.ts';
import type { CellRecord, Reader } from './types.ts';

const BLANK: PlainCellValue = { kind: 'blank', v: null };

/** `text` is what the cell's offsets count in. A number that does not read as one is the text it shows as. */
export function fileValue(
  { book, strings, errorText, valueName }: Pick<Reader, 'book' | 'strings' | 'errorText' | 'valueName'>,
  cell: CellRecord,
  text: string,
): PlainCellValue {
  const { t, v, is } = cell;
  if (t === 'inlineStr') return { kind: 's', v: is === null ? '' : textIn(text, is[0], is[1]) };
  if (t === 'str') return { kind: 's', v: unescapeX(v ?? '') };
  if (v === null || v === '') return BLANK;
  switch (t) {
    case 's':
      return { kind: 's', v: strings.text(Number(v)) ?? '' };
    case 'b':
      return { kind: 'b', v: isTrue(v) };
    case 'e': {
      const name = valueName(cell);
      return name === null ? { kind: 'e', v: errorText(cell) } : { kind: 's', v: name };
    }
    default: {
      const number = numberOf(cell, book.date1904);
      return number === null ? { kind: 's', v } : { kind: 'n', v: number };
    }
  }
}

/** The number a cell holds that is neither text, TRUE, FALSE nor an error; null where its value is none. */
export const numberOf = ({ t, v }: Pick<CellRecord, 't' | 'v'>, date1904: boolean): number | null =>
  t === 'd' ? isoSerial(v ?? '', date1904) : numberIn(v);

/** How the format's strict dialect writes dates: "2024-01-15", "2024-01-15T08:30:00.5". */
const ISO = /^(\d{4})-(\d\d)-(\d\d)(?:T(\d\d):(\d\d)(?::(\d\d(?:\.\d+)?))?Z?)?$/;

export function isoSerial(text: string, date1904: boolean): number | null {
  const read = ISO.exec(text);
  if (read === null) return null;
  const [year, month, day, hours, minutes, seconds] = read.slice(1).map(part => Number(part ?? 0));
  const serial = serialOf(year!, month!, day!, date1904);
  const time = hours! * 3600 + minutes! * 60 + seconds!;
  return serial === null || time >= 86_400 ? null : serial + time / 86_400;
}
