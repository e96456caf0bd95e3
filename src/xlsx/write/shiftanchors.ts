/**
 * How pictures, shapes and charts hold on to a sheet's cells, and what inserted and deleted lines make of that. A thing goes
 * with the lines that its corners are in. One that keeps its size stays as large as it is; any other grows and shrinks with
 * the lines between its corners.
 */
import { plainCorner } from '../read/corners.ts';
import { findTag, findTagsAmong, numberAttr } from '../read/tags.ts';
import type { Splice } from '../read/types.ts';
import { closeOf, endOf } from './elements.ts';
import type { SheetMoves } from './linemoves.ts';
import { axisEnd, lastLine } from './refshift.ts';
import { splice } from './shiftparts.ts';
import type { LineChange } from './types.ts';

/** A thing along one axis: the lines that its corners are in, from 1. */
export type ThingLines = {
  readonly first: number;
  /** Null for one that says its size: its second corner is wherever that ends. */
  readonly last: number | null;
  /** It ends on the upper or left edge of its last line, so that nothing of it lies there. */
  readonly onEdge: boolean;
  readonly editAs: 'twoCell' | 'oneCell' | 'absolute';
};

/**
 * Whether lines change a thing in a way that its corners alone do not tell: one keeps its size and lies across them, or one of
 * its corners goes, or it ends just where they come in.
 */
export function isInWay({ first, last, onEdge, editAs }: ThingLines, change: LineChange): boolean {
  const { at, count, insert } = change;
  const end = last ?? first;
  if (at > end) return false;
  if (editAs === 'absolute') return true;
  if (insert) {
    if (at <= first) return end + count > axisEnd(change);
    return editAs === 'oneCell' || (at === end && onEdge) || end + count > axisEnd(change);
  }
  if (lastLine(change) < first) return false;
  return !(first < at && lastLine(change) < end) || editAs === 'oneCell';
}

/**
 * Whether one end of a thing that grows and shrinks with its cells is among lines that go, and not all of it: it ends at
 * their edge from then on.
 */
export function isShortened({ first, last, onEdge, editAs }: ThingLines, change: LineChange): boolean {
  if (change.insert || editAs !== 'twoCell' || last === null) return false;
  const goes = (line: number): boolean => line >= change.at && line <= lastLine(change);
  return (goes(first) || goes(last)) && !(goes(first) && goes(onEdge ? last - 1 : last));
}

/** Whether lines come in between those that a thing lies on, or some of these go. */
export function liesAcross({ first, last }: Pick<ThingLines, 'first' | 'last'>, change: LineChange): boolean {
  const end = last ?? first;
  return change.at <= end && (change.insert ? first < change.at : first <= lastLine(change));
}

// ---- In a drawing -----------------------------------------------------------------------------------------------------------

/** A number that an element holds. */
type Piece = { readonly from: number; readonly to: number; readonly value: number };

type Corner = { readonly row: Piece; readonly col: Piece; readonly rowOff: number; readonly colOff: number };

export type Anchored = {
  /** Read when it is asked for: of tens of thousands hardly one is. */
  readonly named: () => { readonly id: number | null; readonly name: string };
  readonly editAs: ThingLines['editAs'];
  readonly from: Corner;
  /** Null for one that says its size. */
  readonly to: Corner | null;
};

const ANCHORS: ReadonlySet<string> = new Set(['twoCellAnchor', 'oneCellAnchor']);

type Reading = { readonly text: string; readonly found: readonly Anchored[] | null };
/** A change asks for the same drawing before it is made and as it is written. Once it is made the reading is let go. */
let last: WeakRef<Reading> | null = null;

/** What a drawing holds that lies by cells; null when a corner cannot be read. */
export function anchoredIn(text: string): readonly Anchored[] | null {
  const known = last?.deref();
  if (known?.text === text) return known.found;
  const reading = { text, found: cornersIn(text) };
  last = new WeakRef(reading);
  return reading.found;
}

function cornersIn(text: string): readonly Anchored[] | null {
  const found: Anchored[] = [];
  for (const tag of findTagsAmong(text, ANCHORS)) {
    const end = closeOf(text, tag)?.at ?? tag.end;
    const from = cornerIn(text, 'from', tag.end, end);
    const to = tag.local === 'twoCellAnchor' ? cornerIn(text, 'to', tag.end, end) : null;
    if (from === null || (to === null && tag.local === 'twoCellAnchor')) return null;
    const says = tag.attrs.get('editAs');
    found.push({
      named: () => {
        const named = findTag(text, 'cNvPr', tag.end, end);
        return { id: numberAttr(named, 'id'), name: named?.attrs.get('name') ?? '' };
      },
      editAs: says === 'oneCell' || says === 'absolute' ? says : 'twoCell',
      from,
      to,
    });
  }
  return found;
}

function cornerIn(text: string, local: string, start: number, end: number): Corner | null {
  const plain = plainCorner(text, start, local);
  if (plain) {
    const { col, row, colAt, rowAt, colOff, rowOff } = plain;
    const pieceAt = (from: number, value: number): Piece => ({ from, to: text.indexOf('<', from), value });
    return { row: pieceAt(rowAt, row), col: pieceAt(colAt, col), rowOff, colOff };
  }
  const tag = findTag(text, local, start, end);
  if (tag === null) return null;
  const stop = endOf(text, tag);
  const piece = (name: string): Piece | null => {
    const held = findTag(text, name, tag.end, stop);
    const close = held && !held.empty ? closeOf(text, held) : null;
    if (!held || !close) return null;
    const written = text.slice(held.end, close.at);
    return /^\s*\d+\s*$/.test(written) ? { from: held.end, to: close.at, value: Number(written) } : null;
  };
  const [row, col] = [piece('row'), piece('col')];
  return row && col && { row, col, rowOff: piece('rowOff')?.value ?? 0, colOff: piece('colOff')?.value ?? 0 };
}

/** Where a thing is held along the axis of a change. */
export function thingLines({ from, to, editAs }: Anchored, axis: LineChange['axis']): ThingLines {
  return {
    first: from[axis].value + 1,
    last: to && to[axis].value + 1,
    onEdge: to !== null && (axis === 'row' ? to.rowOff : to.colOff) === 0,
    editAs,
  };
}

/**
 * A drawing with every corner in the line that it was in, wherever that is now. A corner whose line went is one of a thing
 * that was taken away or put elsewhere here: it stays as it is written.
 */
export function movedAnchors(text: string, moves: SheetMoves): string {
  const splices: Splice[] = [];
  for (const { from, to } of anchoredIn(text) ?? []) {
    for (const corner of to === null ? [from] : [from, to]) {
      for (const [piece, lines] of [
        [corner.col, moves.cols],
        [corner.row, moves.rows],
      ] as const) {
        const now = lines.line(piece.value + 1);
        if (now === 0 || now === piece.value + 1) continue;
        splices.push({ at: piece.from, end: piece.to, insert: String(now - 1) });
      }
    }
  }
  return splice(text, splices);
}
