/**
 * Rows and cells that leave out where they stand. A sheet may do so: a row without a number follows the row before it, and a
 * cell without an address the cell before it. Whoever reads and changes such a sheet has it as Excel writes it, each with its
 * place, and so it goes back to the file once it is changed: nothing put in between could move the rest then.
 */
import { attr, readTag, rootTag } from './tags.ts';
import { cellOf, cellRef, MAX_COL, MAX_ROW } from './view.ts';

/** Nearly every row and cell says first where it stands, and is passed over at once. */
const UNPLACED = /<(?:row|c)(?! r=")(?=[\s/>])(?![^<>]*\sr\s*=)/;

/** A sheet's cells; null for any other part. */
function cellsIn(text: string): readonly [from: number, to: number] | null {
  const from = rootTag(text)?.name === 'worksheet' ? text.indexOf('<sheetData') : -1;
  const to = from < 0 ? -1 : text.lastIndexOf('</sheetData>');
  return to < 0 ? null : [from, to];
}

/** Whoever leaves places out mostly does so in a sheet's first rows, or in those put after a workbook's of Excel's. */
const LOOKED_AT = 4096;

/** Whether places are left out at either end of a sheet: a look at all of it costs as much as decoding it. */
export function lacksPlaces(text: string): boolean {
  const [from, to] = cellsIn(text) ?? [0, 0];
  return [text.slice(from, Math.min(from + LOOKED_AT, to)), text.slice(Math.max(from, to - LOOKED_AT), to)].some(end =>
    UNPLACED.test(end),
  );
}

/** How rows and cells begin, nearly all with where they stand; and what is no markup though it may look like it. */
const OPEN = /<(row|c)(?: r="([A-Z]{0,3}\d{1,7})"|(?=[\s/>]))|<!--.*?-->|<!\[CDATA\[.*?\]\]>/gs;

/** The sheet with its places; null for one that has them all, for any other part, and where it is not certain which cell is meant. */
export function withPlaces(text: string): string | null {
  const [from, to] = cellsIn(text) ?? [0, 0];
  const data = text.slice(from, to);
  if (!UNPLACED.test(data)) return null;
  let [row, col] = [0, 0];
  let certain = true;
  const placed = data.replace(OPEN, (open, name: string | undefined, plain: string | undefined, at: number) => {
    if (name === undefined) {
      certain &&= !/<(?:row|c)[\s/>]/.test(open);
      return open;
    }
    const said = plain ?? attr(readTag(data, at), 'r');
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
