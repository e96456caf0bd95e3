/**
 * A sheet's saved cases: listed, kept, taken away, and one shown, which puts its figures into their cells. Excel calls them
 * scenarios.
 */

import { decimalPoint, figureTyped } from '../../../bridge/figures.ts';
import type { CasesView, WantedCase } from '../../../bridge/types.ts';
import { builtinCode, formatValue } from '../../../xlsx/numbers/numfmt.ts';
import { serialOf } from '../../../xlsx/numbers/typing.ts';
import { MAX_PASTE_CELLS, type PasteItem } from '../../../xlsx/rail/cells/paste.ts';
import type { CellValue } from '../../../xlsx/rail/types/entries.ts';
import type { CellPlace } from '../../../xlsx/read/types.ts';
import { cellRef } from '../../../xlsx/read/view.ts';
import { without } from '../../../xlsx/tools/scenarios.ts';
import type { SavedCase, ScenarioSet } from '../../../xlsx/tools/types.ts';
import { editTextOf } from '../../sheets/index.ts';
import { cellIn, positionOf } from '../addresses.ts';
import { fromOutside } from '../calls.ts';
import { authorOf } from '../notebox.ts';
import { ended, railOf, readOnlyNo, refused } from '../steps.ts';
import type { Refusal, SessionAnswer, SessionState, SheetKey } from '../types.ts';
import { readTyped } from './sorts.ts';

/** The most cells that one case changes, as in Excel. */
const MOST_CELLS = 32;
/** Of a case's name, and of its note. */
const MOST_LETTERS = 255;
/** Of the name of who made it. */
const MOST_USER = 54;

/**
 * Stands for a sheet without saved cases, so callers can read a list and add to it without a null
 * check.
 */
const NONE: ScenarioSet = { current: 0, show: null, list: [] };
/**
 * Built once and shared by each lookup that finds no case.
 */
const NO_CASE = refused('That case is not on this sheet any more.');
const NOT_HERE = refused('A case changes cells on its own sheet only, as in Excel.');

type Cell = CellPlace & { readonly ref: string };

// ---- Cells as they are typed ----------------------------------------------------------------------------------------------

/** "B1:B2, D4" as its cells, each once; one more than a case may have where there are more. */
function cellsTyped(text: string): { readonly ok: true; readonly cells: readonly Cell[] } | Refusal {
  // Keyed by reference, so overlapping pieces count a cell once. The order of first mention is
  // kept, because figures are matched to cells by position: "B2, B1:B2" gives B2, then B1.
  const cells = new Map<string, Cell>();
  for (const typed of text.split(/[,;]/)) {
    const piece = typed.trim().replaceAll('$', '').toUpperCase();
    // Empty pieces are skipped, so a trailing comma does no harm and text with no cells gives an
    // empty list, which callers must handle.
    if (piece === '') continue;
    if (piece.includes('!')) return NOT_HERE;
    // A single cell is its own last corner. The default fills in only a missing part, so a second
    // part that cannot be read stays null and is refused, as is a third part.
    const [first, last = first, ...more] = piece.split(':').map(cellIn);
    if (!first || !last || more.length > 0) return refused(`${piece} is not a cell or a block of cells.`);
    // Corners may come in either order: B5:A1 covers the same cells as A1:B5.
    const [top, bottom] = [Math.min(first.row, last.row), Math.max(first.row, last.row)];
    const [left, right] = [Math.min(first.col, last.col), Math.max(first.col, last.col)];
    // Both loops stop at 33 cells, so a whole-sheet block costs no more than 33 steps and still
    // shows that the limit is passed.
    for (let row = top; row <= bottom && cells.size <= MOST_CELLS; row++) {
      for (let col = left; col <= right && cells.size <= MOST_CELLS; col++) {
        const ref = cellRef(row, col);
        cells.set(ref, { row, col, ref });
      }
    }
  }
  return { ok: true, cells: [...cells.values()] };
}

// ---- What the window is told ----------------------------------------------------------------------------------------------

/** Today as this computer writes a short date. */
function todayShort({ today, options: { locale }, book: { date1904 } }: SessionState): string {
  // The day number is counted in the workbook's own date system and has to be formatted with the
  // same setting, or the date would come out years off.
  const day = serialOf(today.y, today.m, today.d, date1904);
  return day === null ? '' : formatValue(day, builtinCode(14, locale), { locale, date1904 }).text;
}

function cases(session: SessionState, key: SheetKey, chosen: string): CasesView | Refusal {
  const index = positionOf(session, key);
  const rail = railOf(session);
  const { list, show } = rail.scenariosNow(key) ?? NONE;
  // A session that is read-only gives its own reason before the sheet is asked for one.
  const why = session.readOnly ? readOnlyNo(session).why : rail.scenariosProblem(key);
  // Text that cannot be read, or more than 32 cells, does not fail the call. It only leaves
  // nothing chosen, and the saved cases are still listed.
  const read = cellsTyped(chosen);
  const cells = read.ok && read.cells.length <= MOST_CELLS ? read.cells : [];
  return {
    ok: true,
    cases: list.map(({ name, cells: changes, comment }, at) => ({
      name,
      cells: changes.map(({ ref, val }) => ({ ref, val })),
      comment: comment ?? '',
      shown: at === show,
    })),
    chosen:
      cells.length === 0 ? null : { cells: chosen, figures: cells.map(cell => editTextOf(session.prep, index, cell)) },
    user: authorOf(session),
    today: todayShort(session),
    editable: why === null,
    why,
  };
}

// ---- One kept -------------------------------------------------------------------------------------------------------------

/** A figure as a case keeps it, or why it cannot. */
function figureOf(
  session: SessionState,
  typed: string | undefined,
  ref: string,
): { readonly ok: true; readonly val: string } | Refusal {
  const text = typed?.trim() ?? '';
  if (text === '') return refused(`Give a figure for ${ref}.`);
  const read = readTyped(session, text);
  // JavaScript writes large and tiny numbers with a small e, so 1e21 becomes "1e+21" and is kept
  // as "1E+21". What was typed as 12% is kept as 0.12.
  if (read.why === undefined && read.kind === 'n') return { ok: true, val: String(read.v).replace('e', 'E') };
  if (read.why === undefined && read.kind === 's') return { ok: true, val: read.v };
  return refused(`${text}, for ${ref}: a case keeps a number or words.`);
}

function caseCells(
  session: SessionState,
  key: SheetKey,
  { cells: typed, figures }: WantedCase,
): { readonly ok: true; readonly cells: SavedCase['cells'] } | Refusal {
  const read = cellsTyped(typed);
  if (!read.ok) return read;
  const { cells } = read;
  if (cells.length === 0) return refused('Choose the cells the case changes.');
  // Has to come before the figures are counted: the list stops at 33 cells, so a message naming
  // its length would be wrong for a larger block.
  if (cells.length > MOST_CELLS) return refused('A case changes at most 32 cells, as in Excel.');
  if (figures.length !== cells.length) {
    return refused(
      cells.length === 1
        ? `Give one figure, for ${cells[0]!.ref}.`
        : `Give a figure for each of the ${cells.length} cells.`,
    );
  }
  const rail = railOf(session);
  const kept: { ref: string; val: string }[] = [];
  // Figure at belongs to cell at, in the order the cells were typed. The first problem ends the
  // loop, and nothing has been saved by then.
  for (const [at, { row, col, ref }] of cells.entries()) {
    const problem = rail.check(key, row, col);
    if (problem) return refused(problem);
    if (rail.holdsFormula(key, row, col)) {
      return refused(`${ref} holds a formula. A case gives cells figures — choose cells that hold figures.`);
    }
    const figure = figureOf(session, figures[at], ref);
    if (!figure.ok) return figure;
    // Shown, the case would put words where formulas read a number.
    const says = Number.isNaN(Number(figure.val)) ? decimalPoint(figure.val) : null;
    // The cell is looked up only when the figure is words that look like a number with another
    // decimal sign. So "1,5" is refused for B1 while B1 holds 25, but is kept as words where the
    // cell holds no number.
    const index = says === null ? -1 : positionOf(session, key);
    if (index >= 0 && !Number.isNaN(figureTyped(editTextOf(session.prep, index, { row, col }))))
      return refused(`${ref}: ${says}`);
    kept.push({ ref, val: figure.val });
  }
  return { ok: true, cells: kept };
}

/** A locked sheet lets a case be changed or taken away when the case is not locked, or saved cases are let through. */
const lockedCase = (session: SessionState, key: SheetKey, { locked }: SavedCase): string | null =>
  locked ? railOf(session).lockStops(key, 'cases', null) : null;

/**
 * With wanted.was null a case is added at the end; otherwise the case of that name is replaced in
 * its place. All checks come before the single setScenarios call, so a refusal changes nothing.
 */
function keepCase(session: SessionState, key: SheetKey, wanted: WantedCase): SessionAnswer<{ readonly kept: string }> {
  const rail = railOf(session);
  const problem = rail.scenariosProblem(key);
  if (problem) return refused(problem);
  const name = wanted.name.trim();
  if (name === '') return refused('Give the case a name.');
  if (name.length > MOST_LETTERS) return refused("A case's name can be at most 255 characters long, as in Excel.");
  if (wanted.comment.length > MOST_LETTERS) {
    return refused(
      "A case's note can be at most 255 characters long, as in Excel. Shorten it, and keep the case again.",
    );
  }
  const set = rail.scenariosNow(key) ?? NONE;
  const { list } = set;
  // A new case gets the place just past the end, where the list holds nothing, so was is null. A
  // name no longer there gives -1, also with nothing found, and only the test on at tells the two
  // apart.
  const at = wanted.was === null ? list.length : list.findIndex(one => one.name === wanted.was);
  const was = list[at] ?? null;
  if (at < 0) return NO_CASE;
  const locked = was && lockedCase(session, key, was);
  if (locked) return refused(locked);
  // The case's own place is left out, so it can keep its name or change only its capitals.
  if (list.some((one, place) => place !== at && one.name.toLowerCase() === name.toLowerCase())) {
    return refused(`There is a case called ${name} on this sheet already.`);
  }
  const read = caseCells(session, key, wanted);
  if (!read.ok) return read;
  // A changed case keeps the user it had. A new one takes the present author's name, cut to 54
  // letters, or null when that is empty.
  const user = was ? was.user : fromOutside(session, () => authorOf(session)).slice(0, MOST_USER) || null;
  // What the old case carried in others is taken over, and so is that of each cell whose reference
  // is still among the changed ones. A newly added cell starts without it.
  const made: SavedCase = {
    name,
    locked: true,
    hidden: false,
    user,
    comment: wanted.comment || null,
    cells: read.cells.map(cell => ({ ...cell, ...othersOf(was?.cells.find(({ ref }) => ref === cell.ref)) })),
    ...othersOf(was),
  };
  // Builds a new set and leaves the old one untouched. Changing a case makes it the current one;
  // adding one leaves current where it was.
  const now = {
    ...set,
    current: was ? at : set.current,
    list: was ? list.with(at, made) : [...list, made],
  };
  return ended(session, rail.setScenarios(key, now, `Case ${name} ${was ? 'changed' : 'saved'}`), { kept: name });
}

/**
 * Leaves the key out altogether when there is nothing to carry, so spreading the result never adds
 * an undefined others.
 */
const othersOf = (one: Pick<SavedCase, 'others'> | null | undefined): Pick<SavedCase, 'others'> =>
  one?.others ? { others: one.others } : {};

// ---- One taken away, one shown --------------------------------------------------------------------------------------------

type Found = {
  readonly ok: true;
  readonly set: ScenarioSet;
  /**
   * The place of one in set.list, needed to cut it out of the set.
   */
  readonly at: number;
  readonly one: SavedCase;
};

function caseOn(session: SessionState, key: SheetKey, name: string): Found | Refusal {
  const set = railOf(session).scenariosNow(key) ?? NONE;
  // The name must match exactly, capitals included. A miss gives -1, where the list has nothing,
  // and so ends as the refusal.
  const at = set.list.findIndex(one => one.name === name);
  const one = set.list[at];
  return one === undefined ? NO_CASE : { ok: true, set, at, one };
}

function removeCase(session: SessionState, key: SheetKey, name: string): SessionAnswer {
  const found = caseOn(session, key, name);
  if (!found.ok) return found;
  const { set, at, one } = found;
  // Found first, because whether the lock applies depends on the case's own locked mark.
  const locked = lockedCase(session, key, one);
  if (locked) return refused(locked);
  return ended(session, railOf(session).setScenarios(key, without(set, at), `Case ${name} taken away`), {});
}

/**
 * Accepts 5, 5., .5 and 1E+21. It keeps out forms that Number would also take, such as 0x10 or
 * Infinity, and those go in as words.
 */
const PLAIN_NUMBER = /^[+-]?(?:\d+(?:\.\d*)?|\.\d+)(?:E[+-]?\d+)?$/i;

/** What a case's figure puts into its cell. A case keeps numbers written plainly, so anything else is words. */
function figureIn(val: string): CellValue {
  // Tested first: an empty figure clears the cell and does not put empty words into it.
  if (val === '') return { kind: 'blank', v: null };
  const number = PLAIN_NUMBER.test(val) ? Number(val) : Number.NaN;
  // A plainly written number too large to hold, such as 1E999, reads as Infinity and therefore
  // goes in as words.
  return Number.isFinite(number) ? { kind: 'n', v: number } : { kind: 's', v: val };
}

function showCase(session: SessionState, key: SheetKey, name: string): SessionAnswer<{ readonly shown: string }> {
  const found = caseOn(session, key, name);
  if (!found.ok) return found;
  const { one } = found;
  const cells = one.cells.map(({ ref, val }) => ({ at: cellIn(ref), val }));
  // Every reference is checked before anything is written, so one unreadable cell refuses the
  // whole case. The at! below relies on this.
  if (cells.length === 0 || cells.some(({ at }) => at === null)) {
    return refused(`The case ${name} names a cell this app cannot read.`);
  }
  const answer = putIn(
    session,
    key,
    name,
    cells.map(({ at, val }) => ({ ...at!, value: figureIn(val) })),
  );
  return ended(session, answer, { shown: name });
}

type Figure = CellPlace & { readonly value: CellValue };

/** Puts a case's figures into their cells and marks it as the one shown: one change, whole or not at all. */
function putIn(session: SessionState, key: SheetKey, name: string, figures: readonly Figure[]): { ok: true } | Refusal {
  const rail = railOf(session);
  const words = `Case ${name} shown`;
  const [rows, cols] = [figures.map(({ row }) => row), figures.map(({ col }) => col)];
  // The smallest block around all the cells. B1 and D4 give 4 rows by 3 columns; B1 and XFD1048576
  // give 1,048,576 by 16,383, far too many to lay out as a grid.
  const [top, left] = [Math.min(...rows), Math.min(...cols)];
  const [height, width] = [Math.max(...rows) - top + 1, Math.max(...cols) - left + 1];
  if (height * width > MAX_PASTE_CELLS) {
    // Cells that lie far apart go in one by one.
    return rail.together(words, () => {
      for (const { row, col, value } of figures) {
        const put = rail.paste(key, row, col, [[{ value }]], { how: 'case' });
        // A failed paste is handed back to together, and the case is then not marked as shown.
        if (!put.ok) return put;
      }
      return rail.scenarioShown(key, name, 0);
    });
  }
  // Cells between the case's own stay null, which leaves them as they are. For B1 and D4 that is
  // ten of twelve. Were a cell named twice, the later figure would win.
  const items = Array.from({ length: height }, () => new Array<PasteItem | null>(width).fill(null));
  for (const { row, col, value } of figures) items[row - top]![col - left] = { value };
  const put = rail.paste(key, top, left, items, { how: 'case', extra: { words } });
  if (!put.ok) return put;
  const marked = rail.scenarioShown(key, name, put.entry.id);
  // The paste has already gone in by now, so it is taken back when the mark is refused. Otherwise
  // the figures would stay in the cells with the case not marked as shown.
  if (!marked.ok) rail.undo(put.entry.id);
  return marked;
}

export const scenarioMembers = { cases, keepCase, removeCase, showCase };
