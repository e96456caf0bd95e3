/**
 * Working things out by hand, as Excel does it: a formula goes on showing the answer it showed until a person asks for
 * things to be worked out (F9).
 *
 * The rail always knows what every formula comes to. What stands here is the difference: the cells whose screen shows an
 * answer that is not theirs now (`held`). They move with their cells, and only the screen is drawn with them; a save never
 * is. "As you go, less what-if tables" is the same with nothing but what-if tables held.
 */

import { modeOf } from '../../xlsx/calc/calcmode.ts';
import { cellOfKey } from '../../xlsx/calc/cellkey.ts';
import { calcNow } from '../../xlsx/rail/frame.ts';
import { placesOf } from '../../xlsx/rail/framesteps.ts';
import type { Rail } from '../../xlsx/rail/index.ts';
import { cellKey, factsOf } from '../../xlsx/rail/kinds.ts';
import { sameValue } from '../../xlsx/rail/samevalue.ts';
import type { CellKey, LineChange, RailEntry } from '../../xlsx/rail/types/entries.ts';
import type { AnswerValue } from '../../xlsx/rail/types/questions.ts';
import { holds, offset } from '../../xlsx/read/areas.ts';
import { partText } from '../../xlsx/read/parts.ts';
import type { Area, OpenedBook, SheetKey } from '../../xlsx/read/types.ts';
import { moveIndex } from '../../xlsx/write/refshift.ts';
import { CALLS, type CallName, isChange } from './calls.ts';
import { reachOf } from './ledchanges.ts';
import type { ByHand, HandNote, HandState, Made, Refusal, SessionState } from './types.ts';

type Answers = ReadonlyMap<CellKey, AnswerValue>;
type Place = { readonly sheet: SheetKey; readonly row: number; readonly col: number };

const NOTHING: Answers = new Map();

const newHand = (mode: HandState['mode'], fresh: Answers = NOTHING): HandState => ({
  mode,
  held: NOTHING,
  fresh,
  pending: false,
  history: [],
});

/** The mode a workbook was saved in. */
export const fileCalcMode = (book: OpenedBook): ReturnType<typeof modeOf> =>
  book.pkg.has(book.workbookPart) ? modeOf(partText(book.pkg, book.workbookPart)) : 'auto';

/** What a session begins with: nothing waits in a workbook as opened. */
export function handAtOpening(book: OpenedBook): HandState | null {
  const mode = fileCalcMode(book);
  return mode === 'auto' ? null : newHand(mode);
}

export const byHandOf = ({ hand }: Pick<SessionState, 'hand'>): ByHand => hand && { waiting: hand.pending };

// ---- Cells by name ----------------------------------------------------------------------------------------------------------

const inTable = (rail: Rail, { sheet, row, col }: Place): boolean =>
  rail.state.ask.whatIfMadeAt(rail.state, sheet, row, col) !== null ||
  calcNow(rail.state).calc.whatIfAt(sheet, row, col) !== null;

/** Where the change under way puts a cell; null for one that goes. */
function movedPlace({ shifted, moved }: HandNote, { sheet, row, col }: Place): Place | null {
  if (shifted) {
    if (sheet !== shifted.key) return { sheet, row, col };
    const now = { row, col };
    for (const place of shifted.places) {
      const line = moveIndex(now[place.axis], place);
      if (line === null) return null;
      now[place.axis] = line;
    }
    return { sheet, ...now };
  }
  if (moved) {
    const { key, toKey, from, dr, dc } = moved;
    if (sheet === key && holds(from, row, col)) return { sheet: toKey, row: row + dr, col: col + dc };
    if (sheet === toKey && holds(offset(from, dr, dc), row, col)) return null;
  }
  return { sheet, row, col };
}

function placedBy(note: HandNote | null, answers: Answers): Map<CellKey, AnswerValue> {
  if (!note?.shifted && !note?.moved) return new Map(answers);
  const placed = new Map<CellKey, AnswerValue>();
  for (const [key, answer] of answers) {
    const to = movedPlace(note, cellOfKey(key));
    if (to) placed.set(cellKey(to.sheet, to.row, to.col), answer);
  }
  return placed;
}

// ---- What the screen shows ----------------------------------------------------------------------------------------------------

/** The answer a formula cell shows now. */
export function shownAnswer(
  session: SessionState,
  rail: Rail,
  key: SheetKey,
  row: number,
  col: number,
): AnswerValue | null {
  const name = cellKey(key, row, col);
  return session.hand?.held.get(name) ?? session.hand?.fresh.get(name) ?? rail.storedAnswer(key, row, col);
}

/** What the formulas of a sheet show that show something other than the file has for them. */
export function shownOn(session: SessionState, key: SheetKey): ReadonlyMap<CellKey, AnswerValue | null> {
  const { hand, rail } = session;
  const shown = new Map<CellKey, AnswerValue | null>();
  if (hand === null || rail === null) return shown;
  for (const name of new Set([...hand.fresh.keys(), ...hand.held.keys()])) {
    const { sheet, row, col } = cellOfKey(name);
    if (sheet === key) shown.set(name, shownAnswer(session, rail, sheet, row, col));
  }
  return shown;
}

/** Tells the change under way that a sheet shows what was noted of it, or of the one that it copies. */
export function handShows(
  { handNote }: SessionState,
  key: SheetKey,
  shown: ReadonlyMap<CellKey, AnswerValue | null>,
): void {
  for (const [name, answer] of shown) {
    const { row, col } = cellOfKey(name);
    handNote?.copied.set(cellKey(key, row, col), answer);
  }
}

/** Begins or ends the state as the workbook's mode says, and works out what the screen shows after a change. */
export function settleHand(session: SessionState, rail: Rail): void {
  const mode = rail.calcModeNow();
  if (mode === 'auto') session.hand = null;
  else if (session.hand?.mode !== mode) session.hand = newHand(mode, rail.freshAnswers());
  if (session.hand) holdAnswers(session.hand, session.handNote, rail);
}

function holdAnswers(hand: HandState, note: HandNote | null, rail: Rail): void {
  const fresh = rail.freshAnswers();
  if (note?.restore) {
    hand.held = new Map(note.restore);
    hand.fresh = fresh;
    return;
  }
  const before = placedBy(note, hand.fresh);
  const held = placedBy(note, hand.held);
  const stored = (key: CellKey): AnswerValue | null => {
    const { sheet, row, col } = cellOfKey(key);
    return rail.storedAnswer(sheet, row, col);
  };
  /** Holds what a cell shows where that is not what it comes to. */
  const show = (key: CellKey, shown: AnswerValue | null | undefined): void => {
    const now = fresh.get(key) ?? stored(key);
    if (shown && !(now && sameValue(shown, now))) held.set(key, shown);
  };

  for (const key of new Set([...before.keys(), ...fresh.keys()])) {
    if (!held.has(key)) show(key, before.get(key) ?? stored(key));
  }
  for (const [key, shown] of note?.copied ?? []) {
    held.delete(key);
    show(key, shown);
  }
  const isFormula = (key: CellKey): boolean => {
    const { sheet, row, col } = cellOfKey(key);
    return rail.holdsFormula(sheet, row, col);
  };
  for (const key of [...held.keys()]) if (!isFormula(key)) held.delete(key);

  if (note) {
    const entered = [...enteredIn(note, rail)].filter(key => !note.copied.has(key) && isFormula(key));
    for (const key of entered) held.delete(key);
    const beside = entered.length > 0 && held.size > 0 ? rail.answersBeside(held) : null;
    for (const key of entered) show(key, beside?.get(key) ?? fresh.get(key));
  }
  if (hand.mode === 'autoNoTable') holdTablesOnly(held, fresh, show, stored, rail);
  hand.held = held;
  hand.fresh = fresh;
}

/** The cells that the change under way typed a formula into, or gave one otherwise. */
function enteredIn({ since, entered }: HandNote, rail: Rail): ReadonlySet<CellKey> {
  const all = new Set(entered);
  for (const entry of rail.list()) {
    if (entry.id <= since) break;
    if (entry.kind === 'value' && entry.value.kind === 'f') all.add(cellKey(entry.sheet, entry.row, entry.col));
  }
  return all;
}

/** Only what-if tables wait; every other formula is worked out at once, from what the tables show. */
function holdTablesOnly(
  held: Map<CellKey, AnswerValue>,
  fresh: Answers,
  show: (key: CellKey, shown: AnswerValue | null) => void,
  stored: (key: CellKey) => AnswerValue | null,
  rail: Rail,
): void {
  for (const key of [...held.keys()]) if (!inTable(rail, cellOfKey(key))) held.delete(key);
  const beside = held.size > 0 ? rail.answersBeside(held) : null;
  if (!beside) return;
  for (const key of new Set([...beside.keys(), ...fresh.keys()])) {
    if (!held.has(key) && !inTable(rail, cellOfKey(key))) show(key, beside.get(key) ?? stored(key));
  }
}

/** Tells the change under way that a block moves: every answer it shows goes along. */
export function handMove(
  session: SessionState,
  rail: Rail,
  key: SheetKey,
  from: Area,
  dr: number,
  dc: number,
  toKey: SheetKey = key,
): void {
  const note = session.handNote;
  if (!note) return;
  note.moved = { key, toKey, from, dr, dc };
  const part = rail.sheetInfo(key)?.part;
  const sheet = session.prep.book.sheets.find(one => one.key === key);
  const rows = part && sheet ? (session.prep.reader.sheet(sheet.index)?.rows ?? []) : [];
  const last = Math.min(from.bottom, rows.at(-1)?.r ?? 0);
  for (let row = from.top; row <= last; row++) {
    for (let col = from.left; col <= from.right; col++) {
      if (!rail.holdsFormula(key, row, col)) continue;
      note.copied.set(cellKey(toKey, row + dr, col + dc), shownAnswer(session, rail, key, row, col));
    }
  }
}

// ---- Round every change -----------------------------------------------------------------------------------------------------------

/** Whether a change can alter what a formula comes to. */
function altersAnswers(rail: Rail, entry: RailEntry): boolean {
  switch (entry.kind) {
    case 'back':
      return altersAnswers(rail, entry.under);
    case 'together':
    case 'subtotals':
      return rail.membersOf(entry.id).some(member => altersAnswers(rail, member));
    case 'led':
      return reachOf(entry) !== 'looks';
    // Some formulas leave hidden rows out.
    case 'rows':
      return entry.hidden !== undefined;
    case 'outline':
      return entry.axis === 'row' && entry.runs.some(({ says }) => says.hidden !== undefined);
    case 'sift':
      return entry.rowsHidden.size > 0;
    default: {
      // Not by 'sheets' alone: a new name or order of the tabs that alters an answer is refused.
      const { about } = factsOf(entry);
      return about.includes('values') || about.includes('frame');
    }
  }
}

function stopped(hand: HandState, name: CallName): string | null {
  const words = isChange(name) ? CALLS[name].scatters : null;
  if (words === null) return null;
  if (hand.mode === 'manual') {
    return `${words} moves cells round, which is not built yet while things are worked out by hand. Work things out as you go (Checks) to do it, then by hand again.`;
  }
  return hand.held.size > 0
    ? `${words} moves cells round, which is not built yet while a what-if table waits to be worked out. Press F9 first.`
    : null;
}

const opposite = ({ axis, at, count, insert }: LineChange): LineChange => ({ axis, at, count, insert: !insert });

/** What an undo brings back: the screen as it was, or the way back for the cells an older change moved. */
function noteUndo(note: HandNote, hand: HandState, rail: Rail, id: number): void {
  const newest = hand.history.at(-1);
  if (newest?.ids.has(id)) {
    note.restore = newest.held;
    return;
  }
  const entry = rail.list().find(one => one.id === id);
  if (entry?.kind === 'shift') note.shifted = { key: entry.sheet, places: placesOf(entry).toReversed().map(opposite) };
  if (entry?.kind !== 'led' || entry.how !== 'move' || entry.from === undefined) return;
  const { area, from, sheet, fromSheet = sheet } = entry;
  note.moved = { key: sheet, toKey: fromSheet, from: area, dr: from.top - area.top, dc: from.left - area.left };
}

/** Makes a change, and keeps what the screen shows true to Excel's way of working by hand. */
export function withHand<Answer extends Made | Refusal>(
  session: SessionState,
  name: CallName,
  given: readonly unknown[],
  change: () => Answer,
): Answer | Refusal {
  if (session.handNote) return change();
  const { hand } = session;
  const said = (answer: Answer): Answer => (answer.ok ? { ...answer, byHand: byHandOf(session) } : answer);
  if (!hand) return said(change());
  const why = stopped(hand, name);
  if (why) return { ok: false, why };

  const standing = session.rail?.list() ?? [];
  const since = standing[0]?.id ?? 0;
  const note: HandNote = {
    since,
    copied: new Map(),
    entered: new Set(),
    moved: null,
    shifted: null,
    restore: null,
  };
  const undoing = name === 'undo' || name === 'undoAll';
  const alters = (entry: RailEntry): boolean => session.rail !== null && altersAnswers(session.rail, entry);
  const undone = name === 'undo' ? standing.filter(({ id }) => id === Number(given[0])) : undoing ? standing : [];
  const undoAlters = undone.some(alters);
  if (name === 'undo' && session.rail) noteUndo(note, hand, session.rail, Number(given[0]));
  if (name === 'undoAll') note.restore = hand.history[0]?.held ?? NOTHING;
  const { held, fresh, history } = hand;
  session.handNote = note;
  try {
    const answer = change();
    if (answer.ok && session.hand === hand) {
      const made = (session.rail?.list() ?? []).filter(entry => entry.id > since);
      if (name === 'undo' && note.restore) hand.history = history.slice(0, -1);
      else if (undoing) hand.history = [];
      else if (made.length > 0) hand.history = [...history, { ids: new Set(made.map(({ id }) => id)), held }];
      if (hand.mode === 'autoNoTable') hand.pending = hand.held.size > 0;
      else if (undoAlters || made.some(alters)) hand.pending = true;
    }
    return said(answer);
  } catch (fault) {
    // The change is taken out again, and with it what the screen was to show of it.
    Object.assign(hand, { held, fresh });
    throw fault;
  } finally {
    session.handNote = null;
  }
}
