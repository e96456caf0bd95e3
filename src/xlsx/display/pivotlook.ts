/**
 * The look of a PivotTable in the style that Excel gives every new one; in any other its cells are drawn as they are. The
 * table lists its rows, and says of each whether it is a total or stands over others.
 */
import { resolveColor } from '../read/looks.ts';
import { parseRange } from '../read/sheet.ts';
import { attr, children, findTag, findTagsAmong, flagAttr, numberAttr, region } from '../read/tags.ts';
import type { Area } from '../read/types.ts';
import type { Colours } from './rules/dxfs.ts';
import type { TableLook, TableLooks } from './types.ts';

const STYLE = 'PivotStyleLight16';
const ACCENT = { theme: 4 };
const PALE = 0.7999816888943144;
const SOFT = 0.3999755851924192;

const BOLD: TableLook = { font: { bold: true }, border: {} };

/** Null for a table in another style. */
export function pivotLooks(
  text: string,
  colours: Colours,
): { readonly area: Area; readonly engine: TableLooks } | null {
  const style = findTag(text, 'pivotTableStyleInfo');
  const place = findTag(text, 'location');
  const area = parseRange(attr(place, 'ref'));
  if (attr(style, 'name') !== STYLE || area === null) return null;

  const color = resolveColor({ ...ACCENT, tint: SOFT }, { ...colours, fallback: '#000000' });
  const line = { width: 1, line: 'solid', color } as const;
  const shaded: TableLook = {
    font: { bold: true },
    fill: resolveColor({ ...ACCENT, tint: PALE }, colours),
    border: {},
  };
  const heading: TableLook = { ...shaded, border: { bottom: line } };
  const total: TableLook = { ...shaded, border: { top: line } };

  const first = area.top + Math.max(0, numberAttr(place, 'firstDataRow') ?? 1);
  const looks = new Map<number, TableLook>();
  if (flagAttr(style, 'showColHeaders')) {
    for (let row = area.top; row < Math.min(first, area.bottom + 1); row++)
      looks.set(row, row === first - 1 ? heading : shaded);
  }
  let before: RowKind = 'plain';
  for (const [at, kind] of rowKinds(text).entries()) {
    if (first + at > area.bottom) break;
    if (kind === 'grand') looks.set(first + at, before === 'grand' ? shaded : total);
    else if (kind === 'total' || (kind === 'outer' && flagAttr(style, 'showRowHeaders'))) looks.set(first + at, BOLD);
    before = kind;
  }
  const { left, right } = area;
  return { area, engine: { look: (row, col) => (col < left || col > right ? null : (looks.get(row) ?? null)) } };
}

type RowKind = 'plain' | 'outer' | 'total' | 'grand';

const ITEMS: ReadonlySet<string> = new Set(['i', 'x']);

/** Of each row under the headings. A row of an outer field names fewer items than there are fields. */
function rowKinds(text: string): readonly RowKind[] {
  const [fields, rows] = [region(text, 'rowFields'), region(text, 'rowItems')];
  if (rows === null) return [];
  const depth = fields === null ? 0 : children(text, fields.start, fields.end).length;
  // Read in one pass: there may be hundreds of thousands.
  const listed: { readonly type: string; named: number }[] = [];
  for (const tag of findTagsAmong(text, ITEMS, rows.start, rows.end)) {
    if (tag.local === 'i') listed.push({ type: attr(tag, 't') ?? 'data', named: numberAttr(tag, 'r') ?? 0 });
    else if (listed.length > 0) listed.at(-1)!.named++;
  }
  return listed.map(({ type, named }) => {
    if (type === 'grand') return 'grand';
    if (type !== 'data') return type === 'blank' ? 'plain' : 'total';
    return named < depth ? 'outer' : 'plain';
  });
}
