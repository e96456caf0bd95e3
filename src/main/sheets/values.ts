/** What a cell of the file holds, as a plain value. */
import type { PlainCellValue } from '../../xlsx/numbers/types.ts';
import { textIn, unescapeX } from '../../xlsx/read/strings.ts';
import { numberIn } from '../../xlsx/read/tags.ts';
import type { CellRecord } from '../../xlsx/read/types.ts';
import type { SheetCells } from './cells.ts';
import type { PreparedView } from './types.ts';

const BLANK: PlainCellValue = { kind: 'blank', v: null };

export function heldValue({ reader }: PreparedView, { sheet }: SheetCells, cell: CellRecord): PlainCellValue {
  const { t, v, is } = cell;
  switch (t) {
    case 's':
      return v ? { kind: 's', v: reader.strings.texts[Number(v)] ?? '' } : BLANK;
    case 'str':
      return { kind: 's', v: unescapeX(v ?? '') };
    case 'inlineStr':
      return { kind: 's', v: is === null ? '' : textIn(cell.own ?? sheet.text, is[0], is[1]) };
    case 'b':
      return v === null ? BLANK : { kind: 'b', v: v === '1' || v === 'true' };
    case 'e':
      return v === null ? BLANK : { kind: 'e', v: reader.errorText(cell) };
    default: {
      if (!v) return BLANK;
      const number = numberIn(v);
      return number === null ? { kind: 's', v } : { kind: 'n', v: number };
    }
  }
}
