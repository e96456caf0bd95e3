/** Which sides of which cells a border draws along a block, and where these are once rows or columns went in or out. */
import type { Area } from '../../read/types.ts';
import { growArea } from '../../write/refshift.ts';
import type { BorderLine } from '../../write/types.ts';
import { MAX_COL, MAX_ROW, sameArea, wholeKind } from '../areas.ts';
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

// ---- A border in pieces ---------------------------------------------------------------------------------------------------------

/** The first line of a stretch, its last, and those between them. */
function parts(first: number, last: number): readonly (readonly [number, number])[] {
  if (first === last) return [[first, last]];
  const ends = [[first, first] as const, [last, last] as const] as const;
  return last - first < 2 ? ends : [ends[0], [first + 1, last - 1], ends[1]];
}

/** Up to nine blocks whose cells have the same sides each. */
const cellsAlike = ({ top, left, bottom, right }: Area): readonly Area[] =>
  parts(top, bottom).flatMap(([from, to]) =>
    parts(left, right).map(([first, last]) => ({ top: from, left: first, bottom: to, right: last })),
  );

/** What cells have drawn on their sides; those that `faces` a line beside them lose theirs on that side. */
const drawnOn = (area: Area, sides: readonly Side[], faces = false): LinePiece => ({ area, sides, faces });

export const piecesOf = (area: Area, which: LineAlong): readonly LinePiece[] => [
  ...(wholeKind(area) === null
    ? cellsAlike(area).map(one => drawnOn(one, sidesAt(area, one.top, one.left, which)))
    : wholePieces(area, which)),
  ...facingStrips(area, which).map(({ strip, side }) => drawnOn(strip, [side], true)),
];

/**
 * Whole rows and columns stay whole. Along the sheet's first row and its first column they have their edge; its last ones are
 * beyond all that anybody sees or prints, and cells there would make the sheet a million rows long.
 */
function wholePieces(area: Area, which: LineAlong): readonly LinePiece[] {
  const { top, left, bottom, right } = area;
  const [isDeep, isWide] = [top === 1 && bottom === MAX_ROW, left === 1 && right === MAX_COL];
  const [rows, cols] = [isDeep ? [[top, bottom]] : parts(top, bottom), isWide ? [[left, right]] : parts(left, right)];
  const pieces = rows.flatMap(([from, to]) =>
    cols.map(([first, last]) => {
      const sides = sidesAt(area, isDeep ? top + 1 : from!, isWide ? left + 1 : first!, which);
      return drawnOn({ top: from!, left: first!, bottom: to!, right: last! }, sides);
    }),
  );
  const edges = [
    ...(isDeep ? [{ strip: { ...area, bottom: top }, side: 'top' as const }] : []),
    ...(isWide ? [{ strip: { ...area, right: left }, side: 'left' as const }] : []),
  ];
  const atEdge = edges.flatMap(({ strip, side }) => {
    if (which === side || which === 'outline') return drawnOn(strip, [side]);
    if (which !== 'inside') return [];
    return wholeKind(strip) === null
      ? { ...drawnOn(strip, [side]), stay: true as const }
      : drawnOn(strip, [side], true);
  });
  return [...pieces.filter(({ sides }) => sides.length > 0), ...atEdge];
}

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
