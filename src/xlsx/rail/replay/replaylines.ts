/** What a replay writes of whole rows and columns: their formats, sizes, groups, and the joined areas. */
import { columnAt } from '../../read/ordered.ts';
import type { RowEntry, ScannedSheet } from '../../read/types.ts';
import { layersOfRows, withRows } from '../../write/changedrows.ts';
import { rowAt } from '../../write/place.ts';
import type { RowAttributes } from '../../write/types.ts';
import { descentAttribute, framed, scanOf } from '../frame.ts';
import { inOrder, partsWith } from '../state.ts';
import type { AutoRow, RowState } from '../types/questions.ts';
import type { LinesDraft, RailState, Replay } from '../types/state.ts';

function linesOf(rail: RailState, replay: Replay, part: string): LinesDraft {
  const known = replay.lines.get(part);
  if (known) return known;
  const made: LinesDraft = { cols: new Map(), rows: new Map(), defaultWidth: rail.ask.defaultWidthOf(rail, part) };
  replay.lines.set(part, made);
  return made;
}

export function writeLines(rail: RailState, replay: Replay): void {
  const { styled, indexOf } = replay;
  for (const axis of ['cols', 'rows'] as const) {
    for (const { part, first, last, need, changes } of [...styled[axis].values()].flat()) {
      if (!changes) continue;
      const formats = linesOf(rail, replay, part)[axis];
      const format = indexOf(need);
      for (let line = first; line <= last; line++) formats.set(line, format);
    }
  }
  for (const part of partsWith(rail, 'merge', 'unmerge')) {
    linesOf(rail, replay, part).merges = rail.ask.mergesNow(rail, part);
  }
  for (const part of partsWith(rail, 'rows', 'sift', 'outline', 'value', 'clear', 'format')) {
    const attrs = rowAttributes(rail, part);
    if (attrs.size > 0) linesOf(rail, replay, part).rowAttrs = attrs;
  }
  for (const part of partsWith(rail, 'cols', 'outline')) {
    const { touched, outline } = rail.ask.colsNow(rail, part);
    const lines = linesOf(rail, replay, part);
    lines.shown = touched;
    lines.outline = outline;
  }
}

type RowsMade = { readonly sized: ReadonlyMap<number, RowAttributes>; readonly scan: ScannedSheet };

/** By the fitted rows, which mostly stay the same while one types. */
const attributesMade = new WeakMap<
  ReadonlyMap<number, AutoRow>,
  RowsMade & { readonly all: ReadonlyMap<number, RowAttributes> }
>();

/** The attributes of each row that the entries size, hide, group or make Excel fit again. */
function rowAttributes(rail: RailState, part: string): ReadonlyMap<number, RowAttributes> {
  const fits = rail.ask.autoRows(rail, part);
  const made = { sized: sizedRows(rail, part), scan: scanOf(rail, part) };
  return fits.size === 0 ? made.sized : fittedAttributes(rail, part, fits, made);
}

/** Of rows fitted since most of them were, only these are gone through. */
function fittedAttributes(
  rail: RailState,
  part: string,
  fits: ReadonlyMap<number, AutoRow>,
  made: RowsMade,
): ReadonlyMap<number, RowAttributes> {
  const known = attributesMade.get(fits);
  if (known?.sized === made.sized && known.scan === made.scan) return known.all;
  const { ground, since } = layersOfRows(fits);
  const attributesOf = attributesFor(rail, part, made);
  let all: ReadonlyMap<number, RowAttributes>;
  if (ground === fits) {
    const own = new Map(made.sized);
    for (const [row, fit] of fits) {
      const attrs = attributesOf(row, fit);
      if (attrs.size > 0) own.set(row, attrs);
    }
    all = own;
  } else {
    const changes = new Map<number, RowAttributes | null>();
    for (const [row, fit] of since) {
      const attrs = fit === null ? made.sized.get(row) : attributesOf(row, fit);
      changes.set(row, attrs?.size ? attrs : null);
    }
    all = withRows(fittedAttributes(rail, part, ground, made), changes);
  }
  attributesMade.set(fits, { ...made, all });
  return all;
}

/** By what rows say without a fit, and by their fit: rows that came to one share its record, and so their attributes. */
type SharedAttributes = WeakMap<RowAttributes, WeakMap<AutoRow, RowAttributes>>;

const sharedAttributes = new WeakMap<
  ScannedSheet,
  { readonly own: SharedAttributes; readonly fitted: SharedAttributes }
>();

const NOTHING_SAID: RowAttributes = new Map();

function attributesFor(
  rail: RailState,
  part: string,
  { sized, scan }: RowsMade,
): (row: number, fit: AutoRow) => RowAttributes {
  const states = rail.ask.rowsNow(rail, part);
  const attribute = descentAttribute(framed(rail, part));
  const shared = sharedAttributes.get(scan) ?? { own: new WeakMap(), fitted: new WeakMap() };
  sharedAttributes.set(scan, shared);
  return (row, fit) => {
    const custom = states.get(row)?.custom ?? rowAt(scan, row).row?.customHeight === true;
    const before = sized.get(row) ?? NOTHING_SAID;
    const alike = shared[custom ? 'own' : 'fitted'];
    const made = alike.get(before) ?? new WeakMap<AutoRow, RowAttributes>();
    alike.set(before, made);
    const known = made.get(fit);
    if (known) return known;
    const attrs: Attrs = new Map(before);
    fitRow(attrs, fit, custom, scan.format.defaultRowHeight, attribute);
    made.set(fit, attrs);
    return attrs;
  };
}

/** By the rows, which belong to one scan. */
const sizesMade = new WeakMap<ReadonlyMap<number, RowState>, ReadonlyMap<number, RowAttributes>>();

/** What is said of the rows that entries size, hide or group: the very same map while one types, however many they are. */
function sizedRows(rail: RailState, part: string): ReadonlyMap<number, RowAttributes> {
  const rows = rail.ask.rowsNow(rail, part);
  const known = sizesMade.get(rows);
  if (known) return known;
  const all = new Map<number, RowAttributes>();
  const scan = scanOf(rail, part);
  // Rows that stand alike and stood alike in the file are written alike.
  let attrs: Attrs = new Map();
  let [lastState, lastWas]: [RowState | null, RowEntry | null] = [null, null];
  for (const [row, state] of rows) {
    const was = rowAt(scan, row).row;
    if (lastState !== state || !sameSize(lastWas, was)) {
      attrs = new Map();
      sizeRow(attrs, state, was);
      [lastState, lastWas] = [state, was];
    }
    if (attrs.size > 0) all.set(row, attrs);
  }
  sizesMade.set(rows, all);
  return all;
}

type Attrs = Map<string, string | number | null>;

/** Whether two rows of the file say the same of all that `sizeRow` asks. */
const sameSize = (a: RowEntry | null, b: RowEntry | null): boolean =>
  a?.customHeight === b?.customHeight && a?.outlineLevel === b?.outlineLevel && a?.collapsed === b?.collapsed;

function sizeRow(attrs: Attrs, state: RowState, row: RowEntry | null): void {
  if (state.custom) attrs.set('ht', state.height).set('customHeight', '1');
  else if (row?.customHeight) attrs.set('customHeight', null);
  attrs.set('hidden', state.hidden ? '1' : null);
  if (state.level !== (row?.outlineLevel ?? 0))
    attrs.set('outlineLevel', state.level === 0 ? null : String(state.level));
  if (state.collapsed !== (row?.collapsed ?? false)) attrs.set('collapsed', state.collapsed ? '1' : null);
}

/** A row with a height of its own keeps it, whatever its text would need. */
function fitRow(
  attrs: Attrs,
  { fit, descent }: AutoRow,
  custom: boolean,
  defaultHeight: number,
  attribute: ReturnType<typeof descentAttribute>,
): void {
  if (attribute) attrs.set(attribute.name, (attribute.isWritten && (fit ? fit.dyText : descent)) || null);
  if (!fit) return;
  if (!custom) attrs.set('ht', fit.ht === defaultHeight ? null : fit.ht);
  attrs.set('thickTop', fit.top ? '1' : null).set('thickBot', fit.bottom ? '1' : null);
}

/** The widths, the oldest first: a column that took another's and was then given its own keeps its own. */
export function writeWidths(rail: RailState, replay: Replay): void {
  for (const entry of inOrder(rail, 'width').sort((a, b) => a.id - b.id)) {
    const { part, col, width, fit, copies = [] } = entry;
    const widths = replay.widths.get(part) ?? new Map<number, number>();
    replay.widths.set(part, widths);
    for (const { left, right, width: taken = width } of copies) {
      for (let at = left; at <= right; at++) widths.set(at, taken);
    }
    widths.set(col, width);
    if (fit) (linesOf(rail, replay, part).fitted ??= new Set()).add(col);
  }
}

/** What a place without a cell element shows: the format of its row, else of its column. */
export function emptyFormat(rail: RailState, replay: Replay, part: string, row: number, col: number): number {
  const lines = replay.lines.get(part);
  const scan = scanOf(rail, part);
  return (
    lines?.rows.get(row) ?? rowAt(scan, row).row?.style ?? lines?.cols.get(col) ?? columnAt(scan.cols, col)?.style ?? 0
  );
}
