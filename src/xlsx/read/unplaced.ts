/**
 * Rows and cells that leave out where they stand. A sheet may do so: a row without a number follows the row before it, and a
 * cell without an address the cell before it. Whoever reads and changes such a sheet has it as Excel writes it, each with its
 * place, and so it goes back to the file once it is changed: nothing put in between could move the rest then.
 */
import { attr, readTag, rootTag } from './tags.ts';
import { cellOf, cellRef, MAX_COL, MAX_ROW } from './view.ts';

/** Nearly every row and cell says first where it stands, and is passed over at once. */
const OTHERWISE = /<(?:row|c)(?! r=")[\s/>]/g;
const UNPLACED = /<(?:row|c)(?=[\s/>])(?![^<>]*\sr\s*=)/g;

/** Where one is found from a place on; -1 for none. */
function next(found: RegExp, text: string, from: number): number {
  found.lastIndex = from;
  return found.exec(text)?.index ?? -1;
}

/** The sheet with its places; null for any other part, and where it is not certain which cell is meant. */
export function withPlaces(text: string): string | null {
  const from = rootTag(text)?.name === 'worksheet' ? text.indexOf('<sheetData') : -1;
  // Scripts put such rows after those of a workbook of Excel's, too.
  const first = from < 0 ? -1 : next(OTHERWISE, text, from);
  if (first < 0 || next(UNPLACED, text, first) < 0) return null;
  const to = text.indexOf('</sheetData>', from);
  const data = text.slice(from, to);
  if (to < 0 || data.includes('<!')) return null;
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
