/**
 * One sheet on its way through a replay: its text in the frame and the spans that replace parts of it.
 *
 * The whole text is put together only when a step asks for it. What stands around the rows is small beside them, so
 * steps change it apart, and their change comes out as a few spans again: a typed value on a sheet of 100,000 rows costs
 * no more when the sheet has another zoom or was renamed.
 */

import { applySplices, splicedPart, textPart } from '../../read/parts.ts';
import { findTag } from '../../read/tags.ts';
import type { ChangedPart, ScannedSheet, Splice } from '../../read/types.ts';
import { cellTableOf } from '../../write/elements.ts';
import { renameInElements } from '../../write/sheetnames.ts';
import { SHEET_FORMULAS } from '../../write/shiftparts.ts';
import type { RenameMap } from '../../write/types.ts';
import { readsAsOpened } from '../restingsheets.ts';
import type { OpenedPart, SheetDraft } from '../types/state.ts';

export class SheetText implements SheetDraft {
  readonly part: string;
  rels: string | null | undefined = undefined;
  readonly #base: string;
  readonly #scan: ScannedSheet;
  /** Where the rows lie in the base, and the dimension, which follows from them. */
  readonly #rows: { readonly start: number; readonly end: number };
  readonly #dimension: { readonly start: number; readonly end: number };
  /** Spans among the rows or in the dimension, and spans around them; each list in order. */
  #cells: readonly Splice[];
  #outside: readonly Splice[];
  /** The whole text, once a step changed it; from then on there are no spans. */
  #whole: string | null = null;

  constructor(part: string, base: string, scan: ScannedSheet, splices: readonly Splice[]) {
    this.part = part;
    this.#base = base;
    this.#scan = scan;
    // A cell table that closes itself has no place for rows between its tags. Such a sheet is small: it is changed whole.
    const open = scan.rows.length > 0 || base.startsWith('</sheetData', scan.data.end);
    this.#rows = open ? scan.data : { start: 0, end: base.length };
    this.#dimension = findTag(base, 'dimension', 0, this.#rows.start) ?? { start: -1, end: -1 };
    const inRows = ({ at, end }: Splice): boolean => at >= this.#rows.start && end <= this.#rows.end;
    // What is put in right after the dimension is not part of it.
    const inDimension = ({ at }: Splice): boolean => at >= this.#dimension.start && at < this.#dimension.end;
    const cells: Splice[] = [];
    const outside: Splice[] = [];
    for (const splice of splices) {
      const { at, end, insert } = splice;
      if (splice.head) {
        cells.push(splice);
        continue;
      }
      if (end - at === insert.length && base.startsWith(insert, at)) continue;
      (inRows(splice) || inDimension(splice) ? cells : outside).push(splice);
    }
    this.#cells = cells;
    this.#outside = outside;
  }

  get text(): string {
    return this.#whole ?? applySplices(this.#base, this.#splices());
  }

  set text(text: string) {
    if (text !== this.text) this.#whole = text;
  }

  get around(): string {
    if (this.#changedWhole()) return this.text;
    const { start, end } = this.#rows;
    const before = this.#outside.filter(splice => splice.end <= start);
    const after = this.#outside.slice(before.length).map(one => ({ ...one, at: one.at - end, end: one.end - end }));
    return applySplices(this.#base.slice(0, start), before) + applySplices(this.#base.slice(end), after);
  }

  set around(around: string) {
    if (this.#changedWhole()) {
      this.text = around;
      return;
    }
    const place = cellTableOf(around)?.tag.end;
    if (place === undefined) throw new Error(`rail: ${this.part} lost its cell table`);
    const { start, end } = this.#rows;
    const [head, tail] = [around.slice(0, place), around.slice(place)];
    // The dimension stays apart: it changes with the cells, the rest does not.
    const hint = this.#base.slice(this.#dimension.start, this.#dimension.end);
    const at = hint === '' ? 0 : head.indexOf(hint);
    if (at < 0) throw new Error(`rail: the dimension of ${this.part} was changed without its cells`);
    const [from, to] = hint === '' ? [0, 0] : [this.#dimension.start, this.#dimension.end];
    this.#outside = [
      ...difference(this.#base.slice(0, from), head.slice(0, at), 0),
      ...difference(this.#base.slice(to, start), head.slice(at + hint.length), to),
      ...difference(this.#base.slice(end), tail, end),
    ];
  }

  /** Gives every formula the new names of the sheets it reads. `known` are those spans in the base as it stands. */
  rename(map: RenameMap, known: readonly Splice[]): void {
    const renamed = (text: string): string => renameInElements(text, SHEET_FORMULAS, map).text;
    if (this.#changedWhole()) {
      this.text = renamed(this.text);
      return;
    }
    this.around = renamed(this.around);
    const own = this.#cells.map(splice => renamedSpan(splice, map, renamed));
    const { start, end } = this.#rows;
    const others: Splice[] = [];
    let next = 0;
    for (const splice of known) {
      if (splice.at < start || splice.end > end) continue;
      while (next < own.length && (own[next] as Splice).end <= splice.at) next++;
      if (splice.end <= (own[next]?.at ?? Number.POSITIVE_INFINITY)) others.push(splice);
    }
    this.#cells = inOrder([...own, ...others]);
  }

  /** The sheet as a changed part; null when it reads as it was opened. */
  changed(opened: OpenedPart): ChangedPart | null {
    const { encoding } = opened;
    if (this.#whole !== null) return readsAsOpened(opened, this.#whole) ? null : textPart(this.#whole, encoding);
    const splices = this.#splices();
    return splices.length === 0 && readsAsOpened(opened, this.#base)
      ? null
      : splicedPart(this.#base, splices, encoding, this.#scan);
  }

  #changedWhole(): boolean {
    return this.#whole !== null || this.#rows.start === 0;
  }

  #splices(): readonly Splice[] {
    return this.#outside.length === 0 ? this.#cells : inOrder([...this.#outside, ...this.#cells]);
  }
}

/** By spans that stay the very same while one types, as rows written ahead do. */
const renamedSpans = new WeakMap<Splice, { readonly map: RenameMap; readonly now: Splice }>();

/** A span that names no renamed sheet stays as it is, with its rows read already. */
function renamedSpan(splice: Splice, map: RenameMap, renamed: (text: string) => string): Splice {
  const known = renamedSpans.get(splice);
  if (known?.map === map) return known.now;
  const { at, end } = splice;
  const insert = renamed(splice.insert);
  const now = insert === splice.insert ? splice : { at, end, insert };
  renamedSpans.set(splice, { map, now });
  return now;
}

/** A stable order: insertions at one place stay as they were given. */
const inOrder = (splices: readonly Splice[]): Splice[] => splices.toSorted((a, b) => a.at - b.at || a.end - b.end);

/** One span for what differs between two texts, the first of which lies at an offset. */
function difference(before: string, after: string, offset: number): Splice[] {
  if (before === after) return [];
  const shorter = Math.min(before.length, after.length);
  let first = 0;
  while (first < shorter && before.charCodeAt(first) === after.charCodeAt(first)) first++;
  let last = 0;
  while (
    last < shorter - first &&
    before.charCodeAt(before.length - 1 - last) === after.charCodeAt(after.length - 1 - last)
  ) {
    last++;
  }
  return [{ at: offset + first, end: offset + before.length - last, insert: after.slice(first, after.length - last) }];
}
