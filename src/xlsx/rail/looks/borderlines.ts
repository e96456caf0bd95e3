/** Which sides of which cells a border draws along a block, and where these are once rows or columns went in or out. */
import type { Area } from '../../read/types.ts';
import { growArea } from '../../write/refshift.ts';
import type { BorderLine } from '../../write/types.ts';
import { MAX_COL, MAX_ROW, sameArea } from '../areas.ts';
import { sameValue } from '../samevalue.ts';
import type { FormatEntry, LineChange, LinePiece } from '../types/entries.ts';

export type Side = 'left' | 'right' | 'top' | 'bottom';
export const SIDES: readonly Side[] = ['left', 'right', 'top', 'bottom'];

type LineAlong = Side | 'all' | 'outline' | 'inside' | 'none';
export type LinesChange = { readonly which: LineAlong; readonly line: BorderLine | null };

/** "outline:thin:auto" read. A style left empty draws no line. */
export function linesChange(to: string): LinesChange {
  const [which = '', style = '', colour = ''] = to.split(':');
  const line =
    which === 'none' || style === '' ? null : { style, color: colour === 'auto' || colour === '' ? null : colour };
  return { which: which as LineAlong, line };
}

export function sidesAt(area: Area, row: number, col: number, which: LineAlong): readonly Side[] {
  const { top, left, bottom, right } = area;
  const edge = { left: col === left, right: col === right, top: row === top, bottom: row === bottom };
  switch (which) {
    case 'all':
    case 'none':
      return SIDES;
    case 'outline':
      return SIDES.filter(side => edge[side]);
    case 'inside':
      return SIDES.filter(side => !edge[side]);
    default:
      return edge[which] ? [which] : [];
  }
}

/**
 * The cells just outside a block along whose edge a change draws, each strip with the side that faces the block: a line
 * between two cells is kept on one of them only, so theirs goes.
 */
export function facingStrips(area: Area, which: LineAlong): readonly { readonly strip: Area; readonly side: Side }[] {
  const { top, left, bottom, right } = area;
  const strips: readonly { readonly edge: Side; readonly strip: Area; readonly side: Side }[] = [
    { edge: 'top', strip: { ...area, top: top - 1, bottom: top - 1 }, side: 'bottom' },
    { edge: 'bottom', strip: { ...area, top: bottom + 1, bottom: bottom + 1 }, side: 'top' },
    { edge: 'left', strip: { ...area, left: left - 1, right: left - 1 }, side: 'right' },
    { edge: 'right', strip: { ...area, left: right + 1, right: right + 1 }, side: 'left' },
  ];
  return strips.filter(
    ({ edge, strip }) =>
      which !== 'inside' &&
      (which === edge || which === 'all' || which === 'outline' || which === 'none') &&
      isOnSheet(strip),
  );
}

const isOnSheet = ({ top, left, bottom, right }: Area): boolean =>
  top >= 1 && left >= 1 && bottom <= MAX_ROW && right <= MAX_COL;

// ---- Rows and columns put in or taken out -----------------------------------------------------------------------------------

/** Up to nine blocks whose cells have the same sides each. */
function cellsAlike({ top, left, bottom, right }: Area): readonly Area[] {
  const parts = (first: number, last: number): (readonly [number, number])[] =>
    last - first < 2
      ? first === last
        ? [[first, first]]
        : [
            [first, first],
            [last, last],
          ]
      : [
          [first, first],
          [first + 1, last - 1],
          [last, last],
        ];
  return parts(top, bottom).flatMap(([from, to]) =>
    parts(left, right).map(([first, last]) => ({ top: from, left: first, bottom: to, right: last })),
  );
}

const piecesOf = (area: Area, which: LineAlong): readonly LinePiece[] => [
  ...cellsAlike(area).map(one => ({ area: one, sides: sidesAt(area, one.top, one.left, which), faces: false })),
  ...facingStrips(area, which).map(({ strip, side }) => ({ area: strip, sides: [side], faces: true })),
];

/**
 * A border once lines went in or out, which its block may not say any more: a row put in takes the lines of the one above it,
 * and one taken out takes its own along.
 */
export function borderAfter(was: FormatEntry, now: FormatEntry, change: LineChange): FormatEntry {
  if (was.attr !== 'border' || now.attr !== 'border') return now;
  const { which } = linesChange(String(was.to));
  const had = was.lines ?? piecesOf(was.area, which);
  const areas = had.map(({ area }) => growArea(area, change));
  if (had.every(({ area }, at) => areas[at] !== null && sameArea(area, areas[at]!))) return now;
  const lines = had.flatMap((piece, at) => {
    const area = areas[at];
    return area && isOnSheet(area) ? [{ ...piece, area }] : [];
  });
  const { lines: _, ...plain } = now;
  return sameValue(lines, piecesOf(now.area, which)) ? plain : { ...plain, lines };
}
