/**
 * What is done to the rows that a filter leaves in sight, where they stand in very many pieces: one paste over the whole
 * block, with nothing for the rows out of sight. Each piece as a change of its own would ask everything anew.
 */
import type { Area } from '../../read/types.ts';
import { contentAt, needOf } from '../contents.ts';
import { readingRows } from '../frame.ts';
import { type FormatValue, unspelledMoney, validFormat } from '../looks/format.ts';
import { sheetFormatProblem, stylesProblem } from '../looks/formatchecks.ts';
import { withAttribute } from '../looks/looks.ts';
import { refused } from '../state.ts';
import type { FormatAttribute, Refusal, SheetKey, StyleNeed } from '../types/entries.ts';
import type { RailState } from '../types/state.ts';
import type { LedMade } from './led.ts';
import { type PasteItem, paste, pasteProblem } from './paste.ts';

type Items = readonly (readonly (PasteItem | null)[])[];

/** The block's rows: an item for each cell in sight. */
function itemsOf(area: Area, pieces: readonly Area[], itemAt: (row: number, col: number) => PasteItem | null): Items {
  const width = area.right - area.left + 1;
  const rows: (PasteItem | null)[][] = Array.from({ length: area.bottom - area.top + 1 }, () => []);
  for (const { top, bottom } of pieces) {
    for (let row = top; row <= bottom; row++) {
      rows[row - area.top] = Array.from({ length: width }, (_, at) => itemAt(row, area.left + at));
    }
  }
  return rows;
}

/** Lines are set side by side, and a code or a tick box makes something of its own: those go piece by piece. */
const BY_PIECE: ReadonlySet<string> = new Set(['border', 'numFmtCode', 'tick', 'locked', 'hidden']);

export const maySetAtOnce = (changes: readonly (readonly [string, FormatValue])[]): boolean =>
  changes.every(([attribute]) => !BY_PIECE.has(attribute));

/** Sets properties on the cells in sight; `words` say what, for the list of changes. */
function formatPieces(
  rail: RailState,
  sheet: SheetKey,
  area: Area,
  pieces: readonly Area[],
  changes: readonly (readonly [string, FormatValue])[],
  words: string,
): LedMade | Refusal {
  for (const [attribute, to] of changes) {
    if (!validFormat(rail, attribute, to)) throw new Error(`rail: no such format: ${attribute} ${JSON.stringify(to)}`);
  }
  const { top, left, bottom, right } = area;
  const problem =
    sheetFormatProblem(rail, sheet) ??
    stylesProblem(rail) ??
    pasteProblem(rail, sheet, top, left, bottom - top + 1, right - left + 1);
  if (problem) return refused(problem);
  if (changes.some(([attribute, to]) => attribute === 'numFmt' && unspelledMoney(rail, Number(to)))) {
    return refused("Money formats cannot be written for this computer's currency setting yet.");
  }
  // Cells that look alike go on sharing one look.
  const made = new Map<StyleNeed, PasteItem>();
  const items = itemsOf(area, pieces, (row, col) => {
    const was = needOf(rail, sheet, row, col);
    const known = made.get(was);
    if (known) return known;
    const item = {
      need: changes.reduce((need, [attr, to]) => withAttribute(rail, need, attr as FormatAttribute, to), was),
    };
    made.set(was, item);
    return item;
  });
  return paste(rail, sheet, top, left, items, { how: 'looks', extra: { words } });
}

/** Empties the cells in sight; they keep their looks. */
function clearPieces(
  rail: RailState,
  sheet: SheetKey,
  area: Area,
  pieces: readonly Area[],
  words: string,
): LedMade | Refusal {
  const { top, left, bottom, right } = area;
  const problem = pasteProblem(rail, sheet, top, left, bottom - top + 1, right - left + 1);
  if (problem) return refused(problem);
  const empty: PasteItem = { value: { kind: 'blank', v: null } };
  const items = itemsOf(area, pieces, (row, col) => {
    const held = contentAt(rail, sheet, row, col);
    return held.why === undefined && held.value.kind === 'blank' ? null : empty;
  });
  return paste(rail, sheet, top, left, items, { how: 'values', extra: { words } });
}

export const piecesMembers = { formatPieces: readingRows(formatPieces), clearPieces: readingRows(clearPieces) };
