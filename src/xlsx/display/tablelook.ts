/**
 * The look a table's style gives its cells. A style is a handful of parts (the whole table, its header, a band of rows),
 * each with a look of its own. They are laid over each other in a fixed order, each over the cells it covers, with its
 * lines along the outside of those and between them.
 */
import { holds, oneCell } from '../read/areas.ts';
import { resolveColor } from '../read/looks.ts';
import { attr, elements, findTag, findTags, flagAttr, numberAttr } from '../read/tags.ts';
import type { Area, FileColour, LookLine } from '../read/types.ts';
import { contentOf } from './markup.ts';
import { type Colours, lineOf } from './rules/dxfs.ts';
import type {
  CustomPart,
  CustomStyles,
  DxfLook,
  LaidBorder,
  LaidFont,
  StyledTable,
  TableContext,
  TableLook,
  TableLooks,
  TableSettings,
} from './types.ts';

/** The parts of a style in the order they are laid, a later one over an earlier. */
const ORDER = [
  'wholeTable',
  'firstColumnStripe',
  'secondColumnStripe',
  'firstRowStripe',
  'secondRowStripe',
  'lastColumn',
  'firstColumn',
  'headerRow',
  'totalRow',
  'firstHeaderCell',
  'lastHeaderCell',
  'firstTotalCell',
  'lastTotalCell',
] as const;

type PartName = (typeof ORDER)[number];

// ---- Reading --------------------------------------------------------------------------------------------------------

/** The settings a table's part gives. */
export function tableSettings(text: string): TableSettings {
  const tag = findTag(text, 'tableStyleInfo');
  return {
    style: attr(tag, 'name'),
    showFirstColumn: flagAttr(tag, 'showFirstColumn'),
    showLastColumn: flagAttr(tag, 'showLastColumn'),
    showRowStripes: flagAttr(tag, 'showRowStripes'),
    showColumnStripes: flagAttr(tag, 'showColumnStripes'),
  };
}

/** The table styles that a workbook defines itself; `dxfs` are its differential formats. */
export function customStyles(stylesText: string, dxfs: readonly DxfLook[]): CustomStyles {
  const styles = new Map<string, ReadonlyMap<string, CustomPart>>();
  for (const tag of findTags(stylesText, 'tableStyle')) {
    const name = attr(tag, 'name');
    const inside = contentOf(stylesText, tag, stylesText.length);
    if (name === null || inside === null) continue;
    const parts = new Map<string, CustomPart>();
    for (const { tag: part } of elements(stylesText, 'tableStyleElement', inside.start, inside.end)) {
      const type = attr(part, 'type');
      const dxf = dxfs[numberAttr(part, 'dxfId') ?? -1];
      if (type !== null && dxf !== undefined) parts.set(type, { dxf, stripe: numberAttr(part, 'size') ?? 1 });
    }
    styles.set(name, parts);
  }
  return styles;
}

type BuiltInPart = {
  readonly font?: { readonly bold?: boolean; readonly italic?: boolean; readonly color?: FileColour };
  readonly fill?: FileColour;
  readonly lines?: Readonly<Record<string, { readonly style: string; readonly color: FileColour }>>;
  readonly stripe: number;
};

/** Excel's own styles by name; none when their table is missing or unreadable. */
const BUILT_IN: ReadonlyMap<string, Readonly<Record<string, BuiltInPart>>> = await import('./tablestyles.json', {
  with: { type: 'json' },
}).then(
  ({ default: { styles } }) => new Map<string, Readonly<Record<string, BuiltInPart>>>(Object.entries(styles)),
  () => new Map(),
);

// ---- A style's parts --------------------------------------------------------------------------------------------------

/** A part ready to be laid. A missing fill leaves the one under it, null takes it away. */
type LaidPart = {
  readonly font: LaidFont;
  readonly fill?: string | null;
  readonly lines: LaidBorder;
  readonly stripe: number;
};

function customPart({ dxf, stripe }: CustomPart): LaidPart {
  const fill = dxf.fill === null ? {} : { fill: dxf.fill === 'none' ? null : dxf.fill };
  return { font: dxf.font, ...fill, lines: dxf.border, stripe };
}

function builtInPart({ font, fill, lines, stripe }: BuiltInPart, colours: Colours): LaidPart {
  const black = (colour: FileColour): string => resolveColor(colour, { ...colours, fallback: '#000000' });
  const { color, ...weight } = font ?? {};
  return {
    font: { ...weight, ...(color && { color: black(color) }) },
    ...(fill && { fill: resolveColor(fill, colours) }),
    lines: Object.fromEntries(
      Object.entries(lines ?? {}).map(([side, line]) => [side, { ...lineOf(line.style), color: black(line.color) }]),
    ),
    stripe,
  };
}

function partsOf(style: string, { custom, ...colours }: TableContext): ReadonlyMap<string, LaidPart> | null {
  const own = custom.get(style);
  if (own !== undefined) return new Map(Array.from(own, ([name, part]) => [name, customPart(part)]));
  const builtIn = BUILT_IN.get(style);
  if (builtIn === undefined) return null;
  return new Map(Object.entries(builtIn).map(([name, part]) => [name, builtInPart(part, colours)]));
}

// ---- Laying them ------------------------------------------------------------------------------------------------------

type Side = 'left' | 'right' | 'top' | 'bottom';
type RankedLine = LookLine & { readonly rank: number };
type LaidCell = {
  readonly font: LaidFont;
  readonly fill?: string | null;
  readonly lines: { readonly [side in Side]?: RankedLine };
};

const NEIGHBOURS: readonly (readonly [side: Side, facing: Side, down: number, right: number])[] = [
  ['left', 'right', 0, -1],
  ['right', 'left', 0, 1],
  ['top', 'bottom', -1, 0],
  ['bottom', 'top', 1, 0],
];

/** Null when the style is neither the workbook's own nor one of Excel's. */
export function tableLooks(table: StyledTable, context: TableContext): TableLooks | null {
  const parts = table.style === null ? null : partsOf(table.style, context);
  if (parts === null) return null;
  const stripe = (name: PartName): number => Math.max(1, parts.get(name)?.stripe ?? 1);
  const bands = (line: 'Row' | 'Column'): number => stripe(`first${line}Stripe`) + stripe(`second${line}Stripe`);
  const coverOf = coverage(table, stripe);
  const { area } = table;
  const isInside = (row: number, col: number): boolean => holds(area, row, col);

  function laid(row: number, col: number): LaidCell {
    const lines: { [side in Side]?: RankedLine } = {};
    let font: LaidFont = {};
    let fill: string | null | undefined;
    for (const [rank, name] of ORDER.entries()) {
      const part = parts!.get(name);
      const cover = part === undefined ? null : coverOf(name, row, col);
      if (part === undefined || cover === null) continue;
      font = { ...font, ...part.font };
      if (part.fill !== undefined) fill = part.fill;
      const take = (side: Side, outside: boolean, between: 'vertical' | 'horizontal'): void => {
        const line = part.lines[outside ? side : between];
        if (line) lines[side] = { ...line, rank };
      };
      take('left', col === cover.left, 'vertical');
      take('right', col === cover.right, 'vertical');
      take('top', row === cover.top, 'horizontal');
      take('bottom', row === cover.bottom, 'horizontal');
    }
    return { font, ...(fill !== undefined && { fill }), lines };
  }

  function look(row: number, col: number): TableLook {
    const { lines, ...rest } = laid(row, col);
    const border: { [side in Side]?: LookLine } = {};
    for (const [side, facing, down, right] of NEIGHBOURS) {
      const line = lines[side];
      if (line === undefined) continue;
      // Two cells share the edge: the line of the later part is drawn.
      const beyond = isInside(row + down, col + right) ? laid(row + down, col + right).lines[facing] : undefined;
      const { rank, ...drawn } = line;
      if (beyond === undefined || beyond.rank <= rank) border[side] = drawn;
    }
    return { ...rest, border };
  }

  // Away from the edges looks repeat with the bands: a large table has a few dozen.
  const rowKind = repeating(area.top + table.headerRows, area.bottom - table.totalsRows, bands('Row'));
  const colKind = repeating(area.left, area.right, bands('Column'));
  const known = new Map<string, TableLook>();
  return {
    look(row, col): TableLook | null {
      if (!isInside(row, col)) return null;
      const kind = `${rowKind(row)}:${colKind(col)}`;
      let found = known.get(kind);
      if (found === undefined) known.set(kind, (found = look(row, col)));
      return found;
    },
  };
}

/** A line for which every line's look stands: itself near an edge, between them one of the first that is like it. */
function repeating(first: number, last: number, every: number): (line: number) => number {
  const from = first + 2;
  return line => (line < from || line > last - 2 ? line : from + ((line - from) % every));
}

/** Says which cells a part covers around a cell; null where it does not cover the cell. */
function coverage(
  table: StyledTable,
  stripe: (name: PartName) => number,
): (name: PartName, row: number, col: number) => Area | null {
  const { top, left, bottom, right } = table.area;
  const first = top + table.headerRows;
  const last = bottom - table.totalsRows;
  const [rowStripe, colStripe] = [stripe('firstRowStripe'), stripe('firstColumnStripe')];
  const rowBands = rowStripe + stripe('secondRowStripe');
  const colBands = colStripe + stripe('secondColumnStripe');
  const header = table.headerRows > 0;
  const totals = table.totalsRows > 0;
  const within = (shown: boolean, area: Area, row: number, col: number): Area | null =>
    shown && holds(area, row, col) ? area : null;

  return (name, row, col) => {
    const isFirstRowBand = (row - first) % rowBands < rowStripe;
    const isFirstColBand = (col - left) % colBands < colStripe;
    const band = (shown: boolean, area: Area): Area | null =>
      within(shown && row >= first && row <= last, area, row, col);
    switch (name) {
      case 'wholeTable':
        return table.area;
      case 'firstColumnStripe':
      case 'secondColumnStripe':
        return band(table.showColumnStripes && isFirstColBand === (name === 'firstColumnStripe'), {
          top: first,
          left: col,
          bottom: last,
          right: col,
        });
      case 'firstRowStripe':
      case 'secondRowStripe':
        return band(table.showRowStripes && isFirstRowBand === (name === 'firstRowStripe'), {
          top: row,
          left,
          bottom: row,
          right,
        });
      case 'lastColumn':
        return within(table.showLastColumn, { top, left: right, bottom, right }, row, col);
      case 'firstColumn':
        return within(table.showFirstColumn, { top, left, bottom, right: left }, row, col);
      case 'headerRow':
        return within(header, { top, left, bottom: first - 1, right }, row, col);
      case 'totalRow':
        return within(totals, { top: last + 1, left, bottom, right }, row, col);
      case 'firstHeaderCell':
        return within(header && table.showFirstColumn, oneCell(top, left), row, col);
      case 'lastHeaderCell':
        return within(header && table.showLastColumn, oneCell(top, right), row, col);
      case 'firstTotalCell':
        return within(totals && table.showFirstColumn, oneCell(bottom, left), row, col);
      case 'lastTotalCell':
        return within(totals && table.showLastColumn, oneCell(bottom, right), row, col);
    }
  };
}
