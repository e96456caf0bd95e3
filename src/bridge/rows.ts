/**
 * Rows on their way to the page. In a table, or under a colour rule, nearly every cell has a look laid over its own: of
 * thousands a dozen are different, and each of those crosses once. After that a cell names it by its place among them,
 * -1 the first.
 */
import type { Cell, DrawnLook, RowCells } from './types.ts';

function restyled(cell: Cell, style: Cell[1]): Cell {
  const other = cell.slice();
  other[1] = style;
  return other as unknown as Cell;
}

const mapped = (rows: RowCells, turn: (cell: Cell) => Cell): RowCells =>
  rows.map(([row, cells]) => [row, cells.map(turn)]);

export function packedRows(rows: RowCells): RowCells {
  const places = new Map<DrawnLook | string, number>();
  let count = 0;
  return mapped(rows, cell => {
    const look = cell[1];
    if (typeof look === 'number') return cell;
    let place = places.get(look);
    if (place === undefined) {
      const written = JSON.stringify(look);
      place = places.get(written);
      if (place === undefined) {
        places.set(look, count).set(written, count);
        count++;
        return cell;
      }
      places.set(look, place);
    }
    return restyled(cell, -1 - place);
  });
}

export function openedRows(rows: RowCells): RowCells {
  const looks: DrawnLook[] = [];
  return mapped(rows, cell => {
    const style = cell[1];
    if (typeof style === 'object') looks.push(style);
    return typeof style === 'object' || style >= 0 ? cell : restyled(cell, looks[-1 - style] ?? 0);
  });
}
