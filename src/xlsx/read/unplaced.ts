/**
 * Rows and cells that leave out where they stand. A sheet may do so: a row without a number follows the row before it, and a
 * cell without an address the cell before it. Whoever reads and changes such a sheet has it as Excel writes it, each with its
 * place, and so it goes back to the file once it is changed: nothing put in between could move the rest then.
 */
import { attr, readTag, rootTag } from './tags.ts';
import { cellOf, cellRef, MAX_COL, MAX_ROW } from './view.ts';

const UNPLACED = /<(?:row|c)(?=[\s/>])(?![^<>]*\sr\s*=)/;

/** Whoever leaves places out does so in a sheet's first rows, or in those put after a workbook's of Excel's. */
const LOOKED_AT = 4096;

/** The sheet with its places; null for any other part, and where it is not certain which cell is meant. */
export function withPlaces(text: string): string | null {
  const from = rootTag(text)?.name === 'worksheet' ? text.indexOf('<sheetData') : -1;
  const to = from < 0 ? -1 : text.lastIndexOf('</sheetData>');
  const ends = [text.slice(from, from + LOOKED_AT), text.slice(Math.max(from, to - LOOKED_AT), to)];
  if (to < 0 || !ends.some(end => UNPLACED.test(end))) return null;
  const data = text.slice(from, to);
  if (data.includes('<!')) return null;
  let [row, col] = [0, 0];
  let certain = true;
  const placed = data.replace(/<(row|c)(?=[\s/>])/g, (open, name, at: number) => {
    const tag = readTag(data, at);
    const said = attr(tag, 'r');
    if (name === 'row') {
      const number = said === null ? row + 1 : /^\d+$/.test(said) ? Number(said) : 0;
      // Out of order, a row without a number could follow another than the one it was written after.
      certain &&= number > row && number <= MAX_ROW;
      [row, col] = [number, 0];
      return said === null ? `${open} r="${row}"` : open;
    }
    const place = said === null ? { row, col: col + 1 } : cellOf(said);
    certain &&= place !== null && place.row === row && place.col > col && place.col <= MAX_COL;
    col = place?.col ?? col;
    return said === null ? `${open} r="${cellRef(row, col)}"` : open;
  });
  return certain ? text.slice(0, from) + placed + text.slice(to) : null;
}
