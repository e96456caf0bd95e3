/** Where a place lies that a person types or a link names: an address, a block, whole lines, a defined name or a table. */
import type { NamedPlace } from '../../bridge/types.ts';
import type { Area } from '../../xlsx/read/types.ts';
import { MAX_COL, MAX_ROW } from '../../xlsx/read/view.ts';
import { areasOf } from '../../xlsx/write/shiftrules.ts';
import { calcOf } from './prepare.ts';
import type { PreparedView } from './types.ts';

const onSheet = ({ top, left, bottom, right }: Area): boolean =>
  top >= 1 && left >= 1 && bottom <= MAX_ROW && right <= MAX_COL;

/** `index` is the sheet that an address without one speaks of. */
export function placeNamed(prep: PreparedView, index: number, words: string): NamedPlace {
  const name = words.trim().replace(/^=/, '');
  const inFile = name.replace(/(?<=^|!)(?=Print_(?:Area|Titles)$)/i, '_xlnm.');
  // An address on the sheet itself needs nobody to look names up.
  const [own] = areasOf(name.replaceAll('$', '').toUpperCase()).filter(onSheet);
  const [area] = own === undefined ? (calcOf(prep).cellsNamed(index, inFile) ?? []) : [{ ...own, sheet: index }];
  const sheet = typeof area?.sheet === 'number' ? prep.book.sheets[area.sheet] : undefined;
  if (area === undefined || sheet === undefined) {
    return { ok: false, why: `There is no cell, block or name called "${name}" in this workbook.` };
  }
  if (sheet.state !== 'visible') {
    const why = `"${name}" lies on the sheet "${sheet.name}", which is hidden. Show that sheet first.`;
    return { ok: false, why, hidden: true };
  }
  const { top, left, bottom, right } = area;
  return { ok: true, sheet: sheet.index, area: { top, left, bottom, right } };
}
