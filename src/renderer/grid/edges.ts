/**
 * The borders a row's cells have of their own. Two cells share one edge, which both may draw: it is one line, standing on
 * the last pixels of the cell before it, where the gridline would be. Inside a merged area there are none.
 */
import type { Area, Look } from './types.ts';

type Line = NonNullable<Look['border']['left']>;
type Border = Look['border'] | null;

/** A line from a place, across or down, in the row's own coordinates. */
type Edge = {
  readonly left: number;
  readonly top: number;
  readonly length: number;
  readonly down: boolean;
  /** As the screen draws it: whole device pixels. */
  readonly thick: number;
  readonly line: Line;
};

/** Lines of one look as one drawing: filled where they are solid, else stroked in dashes. */
export type EdgePath = { readonly colour: string; readonly dash: string | null; readonly width: number; d: string };

type EdgeRow = {
  readonly row: number;
  /** The next row that shows. */
  readonly next: number;
  /** The columns that show, in order: those drawn, with one after them whose left border is drawn here. */
  readonly columns: readonly number[];
  /** A column stands before them that is not drawn, only looked at: lines meet and go on there. */
  readonly hasLead: boolean;
  /**
   * For a row whose upper edge none above it draws, the borders in these columns of what stands over it all the same: on
   * paper the titles. Empty for none; null for any other row.
   */
  readonly over: readonly Border[] | null;
  /** The column whose left edge none before it draws, and on paper the border of the title beside it. */
  readonly firstCol: number;
  readonly beside: Border;
  /** The borders in these columns, of the row and of the next. */
  readonly borders: readonly Border[];
  readonly under: readonly Border[];
  readonly mergeAt: (row: number, col: number) => Area | null;
  readonly left: (col: number) => number;
  readonly height: number;
  readonly dpr: number;
};

const RANK = { dotted: 0, dashed: 1, solid: 2, double: 3 };

/** Which of the two lines on a shared edge is seen. */
const stronger = (a: Line | null, b: Line | null): Line | null => {
  if (a === null || b === null) return a ?? b;
  if (a.width !== b.width) return a.width > b.width ? a : b;
  return RANK[b.line] > RANK[a.line] ? b : a;
};

const same = (a: Line | null, b: Line | null): boolean =>
  a === b || (a !== null && b !== null && a.width === b.width && a.line === b.line && a.color === b.color);

export function edgesOf(given: EdgeRow): readonly Edge[] {
  const { row, next, columns, hasLead, over, firstCol, beside, borders, under, mergeAt, left, height, dpr } = given;
  const has = (border: Border): boolean =>
    border !== null && (border.left ?? border.right ?? border.top ?? border.bottom) !== null;
  const start = hasLead ? 1 : 0;
  const count = columns.length - 1;
  if (count <= start || (!borders.some(has) && !under.some(has))) return [];

  /** A line's thickness as the screen draws it: whole device pixels, rounded down. */
  const thick = (line: Line): number => Math.max(1, Math.floor(line.width * dpr)) / dpr;
  /** How far a line reaches past the edge: only a thick one's last third does. */
  const past = (line: Line): number => (line.width >= 3 ? Math.max(1, Math.floor(dpr)) / dpr : 0);
  const hair = Math.max(1, Math.floor(dpr)) / dpr;
  const joined = (r: number, c: number, otherRow: number, otherCol: number): boolean => {
    const area = mergeAt(r, c);
    return area !== null && area === mergeAt(otherRow, otherCol);
  };

  /** The line between two neighbours of one row. */
  const between = (r: number, of: readonly Border[], i: number): Line | null =>
    joined(r, columns[i]!, r, columns[i + 1]!) ? null : stronger(of[i]?.right ?? null, of[i + 1]?.left ?? null);

  /** The lines down that meet after a column, above and below its lower edge. */
  const linesDownAfter = (i: number): readonly Line[] =>
    [between(row, borders, i), between(next, under, i)].filter(line => line !== null);

  const edges: Edge[] = [];
  const across = (lineOf: (i: number) => Line | null, topOf: (line: Line) => number): void => {
    for (let i = start; i < count; ) {
      const line = lineOf(i);
      let end = i + 1;
      while (end < count && same(lineOf(end), line)) end++;
      if (line !== null) {
        // From where the lines down at its start begin to where those at its end do, so that corners close.
        const corner = i === 0 ? [] : linesDownAfter(i - 1);
        const goesOn = i === start && hasLead && same(lineOf(0), line);
        const before = goesOn ? 0 : Math.max(hair, ...corner.map(met => thick(met) - past(met)));
        const after = Math.max(0, ...linesDownAfter(end - 1).map(past));
        const from = left(columns[i]!) - before;
        const length = left(columns[end - 1]! + 1) + after - from;
        edges.push({ left: from, top: topOf(line), length, down: false, thick: thick(line), line });
      }
      i = end;
    }
  };

  for (let i = start; i < count; i++) {
    const line = between(row, borders, i);
    if (line === null) continue;
    const place = left(columns[i]! + 1) - thick(line) + past(line);
    edges.push({ left: place, top: 0, length: height, down: true, thick: thick(line), line });
  }
  const first = borders[columns.indexOf(firstCol)]?.left;
  if (first && !beside?.right) {
    edges.push({ left: left(firstCol), top: 0, length: height, down: true, thick: thick(first), line: first });
  }

  if (over !== null)
    across(
      i => (over[i]?.bottom ? null : (borders[i]?.top ?? null)),
      () => 0,
    );
  across(
    i =>
      joined(row, columns[i]!, next, columns[i]!) ? null : stronger(borders[i]?.bottom ?? null, under[i]?.top ?? null),
    line => height - thick(line) + past(line),
  );
  return edges;
}

const MOST_KEPT = 50_000;
let uprights = new Map<number, Map<number, string>>();
let written = 0;
/**
 * A line down a whole row, a few pixels wide. Rows of one height have the same ones, thousands at a small zoom: each is
 * written once.
 */
export function upright(x: number, width: number, height: number): string {
  if (written > MOST_KEPT) {
    uprights = new Map();
    written = 0;
  }
  let known = uprights.get(height);
  if (known === undefined) uprights.set(height, (known = new Map()));
  const key = x * 64 + width;
  let path = known.get(key);
  if (path === undefined) {
    known.set(key, (path = `M${x} 0h${width}v${height}h${-width}z`));
    written++;
  }
  return path;
}

const DASHES = { dotted: [1, 1], dashed: [3, 1] } as const;

/** The drawings of a row's edges, few however many there are. */
export function pathsOf(edges: readonly Edge[]): ReadonlyMap<string, EdgePath> {
  const paths = new Map<string, EdgePath>();
  const pathFor = (key: string, made: Omit<EdgePath, 'd'>): EdgePath => {
    let path = paths.get(key);
    if (path === undefined) paths.set(key, (path = { ...made, d: '' }));
    return path;
  };
  for (const { left, top, length, down, thick, line } of edges) {
    const { line: kind, color: colour } = line;
    if (kind === 'solid' || kind === 'double') {
      const path = pathFor(colour, { colour, dash: null, width: 0 });
      const rect = (at: number, size: number): string =>
        down ? upright(left + at, size, length) : `M${left} ${top + at}h${length}v${size}h${-length}z`;
      const third = thick / 3;
      path.d += kind === 'solid' ? rect(0, thick) : rect(0, third) + rect(thick - third, third);
    } else {
      const dash = DASHES[kind].map(part => part * thick * (kind === 'dashed' && line.width > 1 ? 1.5 : 1)).join(' ');
      const path = pathFor(`${colour} ${kind} ${thick}`, { colour, dash, width: thick });
      path.d += down ? `M${left + thick / 2} ${top}v${length}` : `M${left} ${top + thick / 2}h${length}`;
    }
  }
  return paths;
}
