/** Where a place lies that a person types or a link names: an address, a block, whole lines, a defined name or a table. */
import type { NamedPlace } from '../../bridge/types.ts';
import { namesOf } from '../../xlsx/formula/reads.ts';
import { covers, EVERY_CELL } from '../../xlsx/read/areas.ts';
import { areasOf } from '../../xlsx/write/shiftrules.ts';
import { calcOf } from './prepare.ts';
import type { PreparedView } from './types.ts';

/** `index` is the sheet that an address without one speaks of. */
export function placeNamed(prep: PreparedView, index: number, words: string): NamedPlace {
  const name = words.trim().replace(/^=/, '');
  const inFile = name.replace(/(?<=^|!)(?=Print_(?:Area|Titles)$)/i, '_xlnm.');
  // An address on the sheet itself needs nobody to look names up.
  const [own] = areasOf(name.replaceAll('$', '').toUpperCase()).filter(area => covers(EVERY_CELL, area));
  const [area] = own === undefined ? (calcOf(prep).cellsNamed(index, inFile) ?? []) : [{ ...own, sheet: index }];
  const sheet = typeof area?.sheet === 'number' ? prep.book.sheets[area.sheet] : undefined;
  if (area === undefined || sheet === undefined) {
    const named = namesOf(prep.book).get(inFile.toLowerCase()) ?? [];
    const isName = named.some(({ scope }) => scope === -1 || scope === index);
    return isName
      ? { ok: false, why: `"${name}" is a name, and this app finds no cells that it stands for.`, known: true }
      : { ok: false, why: `There is no cell, block or name called "${name}" in this workbook.` };
  }
  if (sheet.state !== 'visible') {
    const way = sheet.state === 'hidden' ? '. Show that sheet first.' : " so that only Excel's own code can show it.";
    const why = `"${name}" lies on the sheet "${sheet.name}", which is hidden${way}`;
    return { ok: false, why, known: true };
  }
  const { top, left, bottom, right } = area;
  return { ok: true, sheet: sheet.index, area: { top, left, bottom, right } };
}
