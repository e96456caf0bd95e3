/**
 * One insertion or deletion of rows or columns carried through the whole workbook: every part that it alters, as that
 * part then reads. The gate has been asked first.
 *
 * What moves is what Excel moves. Where a link points inside the workbook is left as it is.
 */
import type { CalcFormula, Calculator, SheetCell } from '../calc/types.ts';
import { functionsThat } from '../formula/functions/index.ts';
import type { SheetArea, SheetKey } from '../formula/types.ts';
import { partText } from '../read/parts.ts';
import { colName, parseRef } from '../read/sheet.ts';
import { findTag, findTags, prefixedAttr } from '../read/tags.ts';
import type { ScannedSheet, Splice } from '../read/types.ts';
import { contentTypesOf, readRels, relsFor } from '../read/workbook.ts';
import { closeOf } from './elements.ts';
import { axisEnd, lastLine, linesOf, moveIndex, moveSpan } from './refshift.ts';
import { naming, ownOrNaming, type ShiftBook } from './shiftgate.ts';
import {
  CHART_TYPE,
  movedRefs,
  sheetParts,
  shiftElements,
  splice,
  TABLE_BLOCKS,
  TABLE_TYPE,
  vmlShapes,
} from './shiftparts.ts';
import { afterCells, shiftFormulasOn, shiftSheet } from './shiftsheet.ts';
import { afterName, attrValueSpan, escapeAttr } from './splice.ts';
import { contentTypes, workbookRels } from './structure.ts';
import type { LineChange, ShiftTarget } from './types.ts';

export { changeWords, MAX_INSERT, naming, shiftProblem } from './shiftgate.ts';

const NAMES: ReadonlySet<string> = new Set(['definedName']);
const CHART_FORMULAS: ReadonlySet<string> = new Set(['f']);
const TABLE_FORMULAS: ReadonlySet<string> = new Set(['calculatedColumnFormula', 'totalsRowFormula']);
const NOTES: ReadonlySet<string> = new Set(['comment']);

const NOTE_GONE = 'shiftbook: a note the change takes away — shiftProblem refuses that';

export type ShiftedSheet = {
  readonly book: ShiftBook;
  readonly sheet: ShiftTarget;
  /** The scan of the sheet's text, where the caller has it. */
  readonly scan?: ScannedSheet | null;
};

/** Every part that changes: its name to its new text, or to null for a part that goes. */
export function shiftWorkbook(
  { book, sheet, scan }: ShiftedSheet,
  change: LineChange,
): ReadonlyMap<string, string | null> {
  const { pkg, workbookPart } = book;
  const out = new Map<string, string | null>();
  const put = (part: string, was: string, now: string): void => {
    if (now !== was) out.set(part, now);
  };
  const own = ownOrNaming(sheet.name);
  const names = naming(sheet.name);
  const parts = sheetParts(pkg, sheet.part);

  const was = partText(pkg, sheet.part);
  const now = shiftSheet(was, change, own, scan ?? undefined);
  put(sheet.part, was, now);

  if (sheet.orig !== null) {
    for (const other of book.sheets) {
      if (other.index === sheet.orig || other.type !== 'worksheet' || !other.part || !pkg.has(other.part)) continue;
      const text = partText(pkg, other.part);
      put(other.part, text, shiftFormulasOn(text, change, names));
    }
    const workbook = partText(pkg, workbookPart);
    put(workbookPart, workbook, shiftElements(workbook, NAMES, change, names).text);
    const typeOf = contentTypesOf(pkg);
    for (const part of pkg.names()) {
      const type = typeOf(part);
      if (type !== CHART_TYPE && type !== TABLE_TYPE) continue;
      const text = partText(pkg, part);
      if (type === CHART_TYPE) {
        put(part, text, shiftElements(text, CHART_FORMULAS, change, names).text);
        continue;
      }
      const here = parts.tables.includes(part);
      const moved = here ? movedRefs(text, TABLE_BLOCKS, change) : text;
      if (moved === null) throw new Error('shiftbook: a table the change takes away — shiftProblem refuses that');
      put(part, text, shiftElements(moved, TABLE_FORMULAS, change, here ? own : names).text);
    }
  }

  if (parts.notes !== null) {
    const text = partText(pkg, parts.notes);
    const moved = movedRefs(text, NOTES, change);
    if (moved === null) throw new Error(NOTE_GONE);
    put(parts.notes, text, moved);
  }
  if (parts.vml !== null) {
    const text = partText(pkg, parts.vml);
    put(parts.vml, text, movedBoxes(text, change));
  }

  const gone = linksGone(was, now);
  const rels = relsFor(sheet.part);
  if (gone.length > 0 && pkg.has(rels)) {
    const text = partText(pkg, rels);
    put(rels, text, workbookRels(text, [], gone));
  }
  if (sheet.orig !== null && sheet.sheetId !== null) moveChain(book, sheet.sheetId, change, put, out);
  return out;
}

// ---- Links ----

/** The relationships of links that went with their cells and that nothing else on the sheet names. */
function linksGone(was: string, now: string): readonly string[] {
  const linked = (text: string): string[] =>
    findTags(text, 'hyperlink', afterCells(text)).flatMap(tag => prefixedAttr(tag, 'id') ?? []);
  const left = new Set(linked(now));
  const gone = linked(was).filter(id => !left.has(id));
  if (gone.length === 0) return gone;
  const ids = now.slice(afterCells(now)).matchAll(/\s[\w.-]+:id\s*=\s*(?:"([^"]*)"|'([^']*)')/g);
  const named = new Set([...ids].map(([, a, b]) => a ?? b));
  return gone.filter(id => !named.has(id));
}

// ---- The notes' boxes ----

/** The old-style drawing with every note's box moved exactly as far as the note's cell. */
function movedBoxes(text: string, change: LineChange): string {
  const rows = change.axis === 'row';
  const splices: Splice[] = [];
  for (const { row, col, rowAt, colAt, anchor } of vmlShapes(text).notes) {
    const line = rows ? row : col;
    const to = moveIndex(line + 1, change);
    if (to === null) throw new Error(NOTE_GONE);
    const by = to - 1 - line;
    if (by === 0) continue;
    const at = rows ? rowAt : colAt;
    splices.push({ at: at.from, end: at.to, insert: String(to - 1) });
    if (anchor) {
      const moves = rows ? [2, 6] : [0, 4];
      let place = 0;
      const numbers = text.slice(anchor.from, anchor.to).replace(/-?\d+(?:\.\d+)?/g, number => {
        return moves.includes(place++) ? String(Number(number) + by) : number;
      });
      splices.push({ at: anchor.from, end: anchor.to, insert: numbers });
    }
  }
  return splice(text, splices);
}

// ---- The calculation chain ----

function moveChain(
  { pkg, workbookPart }: ShiftBook,
  sheetId: number,
  change: LineChange,
  put: (part: string, was: string, now: string) => void,
  out: Map<string, string | null>,
): void {
  const found = [...readRels(pkg, workbookPart)].find(
    ([, rel]) => rel.type.endsWith('/calcChain') && !rel.external && pkg.has(rel.target),
  );
  if (!found) return;
  const [id, { target }] = found;
  const was = partText(pkg, target);
  const now = chainShifted(was, sheetId, change);
  if (now !== null) {
    put(target, was, now);
    return;
  }
  out.set(target, null);
  const rels = relsFor(workbookPart);
  const relsText = partText(pkg, rels);
  put(rels, relsText, workbookRels(relsText, [], [id]));
  const types = partText(pkg, '[Content_Types].xml');
  put('[Content_Types].xml', types, contentTypes(types, [], [target]));
}

/** The chain with one sheet's entries moved, or gone with their cells; null when none is left. */
export function chainShifted(text: string, sheetId: number, change: LineChange): string | null {
  const chain = findTag(text, 'calcChain');
  const entries = chain && !chain.empty ? findTags(text, 'c', chain.end, closeOf(text, chain)?.at) : [];
  if (entries.length === 0) return text;
  const splices: Splice[] = [];
  let sheet: string | null = null;
  let keptSheet: string | null = null;
  let kept = 0;
  for (const [place, tag] of entries.entries()) {
    const own = tag.attrs.get('i');
    sheet = own ?? sheet;
    const cell = sheet !== null && Number(sheet) === sheetId ? parseRef(tag.attrs.get('r') ?? '') : null;
    if (cell) {
      const to = moveIndex(change.axis === 'row' ? cell.row : cell.col, change);
      if (to === null) {
        splices.push({ at: tag.start, end: closeOf(text, tag)?.end ?? tag.end, insert: '' });
        continue;
      }
      const ref = change.axis === 'row' ? `${colName(cell.col)}${to}` : `${colName(to)}${cell.row}`;
      const span = attrValueSpan(text, tag.start, tag.end, 'r');
      if (span && ref !== tag.attrs.get('r')) splices.push({ at: span[0], end: span[1], insert: ref });
    }
    kept++;
    // An entry says its sheet only where it differs from the one before, which may have gone.
    if (own === undefined && place > 0 && sheet !== null && sheet !== keptSheet) {
      const at = tag.start + afterName(text, tag.start);
      splices.push({ at, end: at, insert: ` i="${escapeAttr(sheet)}"` });
    }
    keptSheet = sheet;
  }
  return kept === 0 ? null : splice(text, splices);
}

// ---- Formulas whose answers can move ----

const TELL_PLACES = [...functionsThat(({ tells }) => tells === 'place')];
const TELL_FORMULAS = [...functionsThat(({ tells }) => tells === 'formula')];

/**
 * The formulas of some sheets to which a change can give another answer, where they stand before it: those that read a block which does
 * not move as a whole, and those that ask where something is that moves. Whoever reads them is found from them.
 */
export function movedFormulas(
  calculator: Calculator,
  sheets: readonly SheetKey[],
  target: SheetKey,
  change: LineChange,
): SheetCell[] {
  const found: SheetCell[] = [];
  for (const sheet of sheets) {
    for (const formula of calculator.sheetOf(sheet)?.formulas.values() ?? []) {
      if (canMove(calculator, formula, target, change)) found.push({ sheet, row: formula.row, col: formula.col });
    }
  }
  return found;
}

function canMove(calculator: Calculator, formula: CalcFormula, target: SheetKey, change: LineChange): boolean {
  const reads = calculator.readsOf(formula).filter(area => area.sheet === target);
  if (!reads.every(area => movesWhole(area, change))) return true;
  if (formula.sheet === target && partsSpill(formula, reads, change)) return true;
  const called = calculator.functionsOf(formula);
  if (TELL_FORMULAS.some(name => called.has(name))) return true;
  if (!TELL_PLACES.some(name => called.has(name))) return false;
  const line = change.axis === 'row' ? formula.row : formula.col;
  return (
    (formula.sheet === target && moveIndex(line, change) !== line) ||
    reads.some(area => moveSpan(...linesOf(area, change), change)?.[0] !== linesOf(area, change)[0])
  );
}

/** The change comes between a dynamic array and the first cells that it fills, or is kept from. */
function partsSpill(formula: CalcFormula, reads: readonly SheetArea[], change: LineChange): boolean {
  const line = change.axis === 'row' ? formula.row : formula.col;
  return formula.t === 'array' && change.at === line + 1 && reads.some(area => linesOf(area, change)[0] === change.at);
}

function movesWhole(area: SheetArea, change: LineChange): boolean {
  const [first, last] = linesOf(area, change);
  if (change.at > last) return true;
  return change.insert ? change.at <= first && last + change.count <= axisEnd(change) : lastLine(change) < first;
}
