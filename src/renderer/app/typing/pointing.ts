/**
 * Writing a formula's references with the sheet: where a value goes next, a click, a drag or an arrow puts a cell in, and
 * the next one takes its place.
 */
import type { Place } from '../../../bridge/types.ts';
import type { Direction, PointRequest } from '../../grid/types.ts';
import { qor } from '../bridge.ts';
import { $ } from '../elements.ts';
import { cellsBoxNow } from '../inputs.ts';
import { gridOf } from '../sheetgrid.ts';
import { showSheet } from '../sheets/sheets.ts';
import { state } from '../state.ts';
import type { PointedBlock, Typing } from '../types.ts';
import { isFormula, pointable, refText, sheetPrefix } from './formula.ts';
import { formulaChanged, placeEditor, showMode, sizeEditor } from './typedtext.ts';
import { inBar, typeInto, typingBox } from './typingbox.ts';

type Spot = Place & { readonly on: PointRequest['on'] };

/** The pointed reference the next one would replace. */
const liveIn = (editing: Typing, box: HTMLTextAreaElement) =>
  editing.pointed?.end === box.selectionEnd ? editing.pointed : null;

/** Whether a reference would go in at the caret, or in the place of what is marked. */
export function canPoint(): boolean {
  const { editing } = state;
  if (editing === null || editing.committing) return false;
  const box = typingBox();
  const { value, selectionStart: start, selectionEnd: end } = box;
  if (!isFormula(value)) return false;
  const live = liveIn(editing, box);
  if (live && (start === end || start === live.start)) return true;
  const left = value.slice(0, start) + value.slice(end);
  // A name before a bracket is a function's.
  return pointable(left, start) && (start === end || value[end] !== '(');
}

const same = (a: PointedBlock, b: PointedBlock): boolean => refText(a) === refText(b);

function putPointed(block: PointedBlock): void {
  const editing = state.editing!;
  const box = typingBox();
  const live = liveIn(editing, box);
  if (live && same(live.block, block)) return;
  const name = state.sheet === editing.sheet ? null : state.book?.sheets[state.sheet ?? -1]?.name;
  const text = `${name ? sheetPrefix(name) : ''}${refText(block)}`;
  const start = live?.start ?? box.selectionStart;
  typeInto(box, text, start, box.selectionEnd);
  editing.pointed = { start, end: start + text.length, block };
  showMode();
}

/** Whole lines from a heading, cells from a cell. */
function blockOf(a: Spot, b: Place): PointedBlock {
  const [top, bottom] = [Math.min(a.row, b.row), Math.max(a.row, b.row)];
  const [left, right] = [Math.min(a.col, b.col), Math.max(a.col, b.col)];
  if (a.on === 'col') return { whole: 'cols', left, right };
  return a.on === 'row' ? { whole: 'rows', top, bottom } : { top, left, bottom, right };
}

const kindOf = ({ whole }: PointedBlock): Spot['on'] => (whole === 'cols' ? 'col' : whole === 'rows' ? 'row' : 'cell');

/** Where the cells in a box of a menu begin, and that box. */
let boxFrom: (Spot & { readonly box: HTMLInputElement }) | null = null;

/** A box of a menu that takes cells gets those pointed at, in place of what it holds. */
function pointedInBox({ phase, on, row = 0, col = 0, withKey }: PointRequest): boolean {
  const box = cellsBoxNow();
  const name = state.sheetId === state.menuSheet ? null : state.book?.sheets[state.sheet ?? -1]?.name;
  const goesOn = withKey === 'shift' && boxFrom?.box === box && boxFrom?.on === on && box?.value !== '';
  if (phase === 'down' && !goesOn) boxFrom = box && { box, on, row: row || 1, col: col || 1 };
  if (box === null || boxFrom === null) return false;
  if (boxFrom.on === 'cell' && on !== 'cell') return true;
  const block = blockOf(boxFrom, { row: row || boxFrom.row, col: col || boxFrom.col });
  box.value = `${name ? sheetPrefix(name) : ''}${refText(block)}`;
  return true;
}

/** True when the press was taken: the box keeps the keyboard, and what is chosen stays. */
export function pointedAt(request: PointRequest): boolean {
  const { phase, on, row = 0, col = 0, withKey } = request;
  const { editing } = state;
  if (editing === null) return pointedInBox(request);
  const from = editing.pointFrom;
  if (phase === 'down') {
    if (!canPoint()) return false;
    const box = typingBox();
    const live = liveIn(editing, box);
    // What is typed lets go of the reference before the comma.
    if (withKey === 'ctrl' && live) typeInto(box, ',', box.selectionEnd);
    const spot = { on, row: row || 1, col: col || 1 };
    const goesOn = withKey === 'shift' && live !== null && kindOf(live.block) === on;
    const begin = goesOn && editing.pointAnchor ? { ...editing.pointAnchor, on } : spot;
    editing.pointFrom = begin;
    editing.pointAnchor = begin;
    editing.pointFar = spot;
    putPointed(blockOf(begin, spot));
  } else if (from !== null && !(from.on === 'cell' && on !== 'cell')) {
    const far = { row: row || from.row, col: col || from.col };
    editing.pointFar = far;
    putPointed(blockOf(from, far));
  }
  return true;
}

/** Where the arrow keys go on from: the reference last pointed at, or the cell typed into. */
function pointedFrom(editing: Typing): { readonly live: boolean; readonly from: Place } {
  const live = liveIn(editing, typingBox()) !== null && editing.pointFar !== null;
  const own = state.sheet === editing.sheet ? editing : gridOf().selected();
  return { live, from: live ? editing.pointFar! : own };
}

function pointTo(next: Place, extend: boolean): void {
  const editing = state.editing!;
  const { live, from } = pointedFrom(editing);
  const anchor = extend ? (live ? editing.pointAnchor! : { row: from.row, col: from.col }) : next;
  editing.pointFrom = null;
  putPointed(blockOf({ ...anchor, on: 'cell' }, next));
  editing.pointAnchor = anchor;
  editing.pointFar = next;
  gridOf().reveal(next.row, next.col);
}

export function pointByKey(dr: number, dc: number, extend: boolean): void {
  const { row, col } = pointedFrom(state.editing!).from;
  pointTo(gridOf().stepFrom(row, col, dr, dc), extend);
}

/** As far as the filled cells go, as Ctrl and an arrow do on the sheet. */
export async function pointToEdge(dir: Direction, extend: boolean): Promise<void> {
  const { editing, book, sheet } = state;
  const { row, col } = pointedFrom(editing!).from;
  const next = await qor.jump(book!.bookId, sheet!, row, col, dir).catch(() => null);
  if (next && state.editing === editing && state.sheet === sheet) pointTo(next, extend);
}

/** The typing goes on in the bar. */
export function moveToBar(start: number, end = start): void {
  const editing = state.editing!;
  const box = inBar();
  box.value = typingBox().value;
  editing.inBar = true;
  $('cellbar-text').hidden = true;
  box.hidden = false;
  box.focus({ preventScroll: true });
  box.setSelectionRange(start, end);
}

/** Another sheet is shown to point at; the formula stays in the bar, and its cell where it is. */
export async function pointToSheet(index: number): Promise<void> {
  const editing = state.editing!;
  const { selectionStart, selectionEnd } = typingBox();
  if (!editing.inBar) moveToBar(selectionStart, selectionEnd);
  await showSheet(index);
  if (state.editing !== editing) return;
  if (state.sheet === editing.sheet) placeEditor();
  sizeEditor();
  inBar().focus({ preventScroll: true });
  formulaChanged();
}
