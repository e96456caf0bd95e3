/**
 * Sparklines when rows or columns are inserted or deleted. Each stands in a cell and draws others, and a group of them may
 * take its dates from some. One goes with its cell; one whose cells would all go while it stays refuses the change.
 */
import { findTag, findTags } from '../read/tags.ts';
import type { Splice, TagRecord } from '../read/types.ts';
import { closeOf, innerOf } from './elements.ts';
import { type OnSheet, shiftFormula } from './refshift.ts';
import { decodeFormula } from './sheetnames.ts';
import { movedSqref } from './shiftrules.ts';
import { encodeFormula } from './splice.ts';
import type { FormulaRewrite, LineChange } from './types.ts';

/** The text of an element right inside another. */
type Inner = { readonly text: string; readonly from: number; readonly to: number };

function innerText(text: string, tag: TagRecord, local: string): Inner | null {
  const end = closeOf(text, tag)?.at ?? tag.end;
  // A group's own cells stand before its sparklines, which have theirs.
  const before = findTag(text, 'sparklines', tag.end, end)?.start ?? end;
  const found = findTag(text, local, tag.end, before);
  if (!found || found.empty) return null;
  const raw = innerOf(text, found);
  return { text: decodeFormula(raw), from: found.end, to: found.end + raw.length };
}

const spliceOf = ({ text, from, to }: Inner, now: string): readonly Splice[] =>
  now === text ? [] : [{ at: from, end: to, insert: encodeFormula(now) }];

/** What a sparkline, or a group's dates, are drawn from. */
export function drawnSplices(text: string, tag: TagRecord, change: LineChange, onSheet: OnSheet): readonly Splice[] {
  const drawn = innerText(text, tag, 'f');
  return drawn === null ? [] : spliceOf(drawn, shiftFormula(drawn.text, change, onSheet).text);
}

/** A sparkline with its cell; null when that is gone. */
export function sparklineSplices(
  text: string,
  tag: TagRecord,
  change: LineChange,
  onSheet: OnSheet,
): readonly Splice[] | null {
  const cell = innerText(text, tag, 'sqref');
  const now = cell && movedSqref(cell.text, change);
  if (cell && now === null) return null;
  return [...(cell ? spliceOf(cell, now!) : []), ...drawnSplices(text, tag, change, onSheet)];
}

/**
 * The cell of the first sparkline after a place that would have nothing left to draw, or null. `here`: it is on the sheet
 * that changes.
 */
export function emptiedSparkline(
  text: string,
  change: LineChange,
  onSheet: OnSheet,
  here: boolean,
  from: number,
): string | null {
  if (!text.includes('sparklineGroup', from)) return null;
  const loses = (tag: TagRecord): boolean => {
    const drawn = innerText(text, tag, 'f');
    const now: FormulaRewrite | null = drawn && shiftFormula(drawn.text, change, onSheet);
    return now !== null && (now.lost || now.bad);
  };
  for (const group of findTags(text, 'sparklineGroup', from)) {
    const end = closeOf(text, group)?.at ?? group.end;
    const left = findTags(text, 'sparkline', group.end, end).flatMap(tag => {
      const cell = innerText(text, tag, 'sqref')?.text ?? '';
      return here && movedSqref(cell, change) === null ? [] : [{ tag, cell }];
    });
    const emptied = left.length > 0 && loses(group) ? left[0] : left.find(({ tag }) => loses(tag));
    if (emptied) return emptied.cell;
  }
  return null;
}
