/**
 * The lines that a person drew around pieces of a PivotTable. Excel keeps them by what they stand for, its grand total or
 * its data, and draws them around wherever that lies now; the cells themselves do not have them.
 */
import { attr, findTag, flagAttr, items, numberAttr, region } from '../read/tags.ts';
import type { Area, LookLine, Region } from '../read/types.ts';
import type { LaidBorder, LaidSide, TableLook } from './types.ts';

type Box = { readonly area: Area; readonly border: LaidBorder };

/** Of more formats than this the last ones count, which lie over the others. */
const MOST = 200;

/** The lines at a cell, a side missing where no box says anything of it; null for a table without boxes. */
export function pivotBoxes(
  text: string,
  area: Area,
  borderOf: (format: number) => LaidBorder,
): ((row: number, col: number) => TableLook['border']) | null {
  const list = region(text, 'formats');
  if (list === null) return null;
  const lined = items(text, 'format', list.start, list.end).flatMap(format => {
    const border = borderOf(numberAttr(format.tag, 'dxfId') ?? -1);
    return Object.keys(border).length === 0 ? [] : [{ format, border }];
  });
  if (lined.length === 0) return null;
  const areasOf = piecesOf(text, area);
  const boxes = lined
    .slice(-MOST)
    .flatMap(({ format, border }): Box[] => areasOf(format).map(area => ({ area, border })))
    .slice(-MOST);
  return (row, col) => {
    const lines = new Map<keyof TableLook['border'], LookLine>();
    for (const { area, border } of boxes) {
      if (row < area.top || row > area.bottom || col < area.left || col > area.right) continue;
      const set = (side: keyof TableLook['border'], isEdge: boolean, inner: LaidSide): void => {
        const line = border[isEdge ? side : inner];
        if (line) lines.set(side, line);
        else if (line === null) lines.delete(side);
      };
      set('left', col === area.left, 'vertical');
      set('right', col === area.right, 'vertical');
      set('top', row === area.top, 'horizontal');
      set('bottom', row === area.bottom, 'horizontal');
    }
    return Object.fromEntries(lines);
  };
}

/** Where the pieces lie that a format names. Of a table with several fields in its rows or columns only the plainest. */
function piecesOf(text: string, area: Area): (format: Region) => readonly Area[] {
  const place = findTag(text, 'location');
  const firstRow = area.top + Math.max(0, numberAttr(place, 'firstDataRow') ?? 1);
  const firstCol = area.left + Math.max(0, numberAttr(place, 'firstDataCol') ?? 1);
  const [labels, headings] = [
    { ...area, top: firstRow, right: firstCol - 1 },
    { ...area, bottom: firstRow - 1, left: firstCol },
  ];
  const isPlain = firstRow === area.top + 1 && firstCol === area.left + 1;
  const [fields, rows] = [region(text, 'rowFields'), region(text, 'rowItems')];
  const rowField = fields && attr(findTag(text, 'field', fields.start, fields.end), 'x');
  const listed = !isPlain || rows === null ? [] : items(text, 'i', rows.start, rows.end).map(itemOf);

  /** The item that a row stands for, or what total it is. */
  function itemOf({ tag, start, end }: Region): number | string {
    return attr(tag, 't') ?? numberAttr(findTag(text, 'x', start, end), 'v') ?? 0;
  }

  /** The labels of the rows that pass, each run of them a piece. */
  function labelled(passes: (item: number | string) => boolean): readonly Area[] {
    const runs: Area[] = [];
    for (const [at, item] of listed.entries()) {
      const top = firstRow + at;
      if (!passes(item) || top > area.bottom) continue;
      const last = runs.at(-1);
      if (last?.bottom === top - 1) runs[runs.length - 1] = { ...last, bottom: top };
      else runs.push({ ...labels, top, bottom: top });
    }
    return runs;
  }

  return format => {
    const piece = findTag(text, 'pivotArea', format.start, format.end);
    const kind = attr(piece, 'type') ?? 'normal';
    const [named, ...more] = items(text, 'reference', format.start, format.end);
    const isLabel = flagAttr(piece, 'labelOnly');
    const axis = attr(piece, 'axis');
    if (attr(piece, 'offset') !== null || more.length > 0) return [];
    if (kind === 'all') return [area];
    if (kind === 'button') return isPlain && axis === 'axisRow' ? [{ ...labels, top: area.top, bottom: area.top }] : [];
    if (kind !== 'normal') return [];
    if (named !== undefined) {
      if (!isLabel || attr(named.tag, 'field') !== rowField) return [];
      const chosen = new Set<number | string>(
        items(text, 'x', named.start, named.end).map(({ tag }) => numberAttr(tag, 'v') ?? 0),
      );
      return labelled(item => (chosen.size === 0 ? typeof item === 'number' : chosen.has(item)));
    }
    if (flagAttr(piece, 'grandRow')) return isLabel ? labelled(item => item === 'grand') : [];
    if (flagAttr(piece, 'grandCol')) return [];
    if (isLabel) return isPlain && axis === 'axisValues' ? [headings] : [];
    return [{ ...area, top: firstRow, left: firstCol }];
  };
}
