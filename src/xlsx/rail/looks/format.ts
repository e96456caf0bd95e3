/**
 * One property, or several as one change, put on a block of cells, on whole rows or columns, or on the whole sheet. Each
 * is one entry saying what is wanted; `styled` says how the cells then look. A format recalculates nothing.
 */

import { measured } from '../../display/heights.ts';
import { excelCode } from '../../numbers/typedformat.ts';
import type { Area } from '../../read/types.ts';
import { familyOf } from '../../write/fontfamilies.ts';
import { areaRef, blockOf, covers, inArea, meets, wholeKind } from '../areas.ts';
import { eachFileCell } from '../cellindex.ts';
import { NO_SUCH_SHEET } from '../checks.ts';
import { sheetInfo } from '../identity.ts';
import { keyOfEntry, placeKey } from '../kinds.ts';
import { gapsBetween, runAt } from '../runs.ts';
import { drop, inOrder, madeWithCodes, nextId, put, putAway, refused, standing } from '../state.ts';
import type {
  BackEntry,
  Block,
  FormatAttribute,
  FormatEntry,
  LedEntry,
  RailResult,
  Refusal,
  SheetKey,
} from '../types/entries.ts';
import type { Styled } from '../types/questions.ts';
import type { RailState } from '../types/state.ts';
import { counted } from '../words.ts';
import { linesChange, piecesOf } from './borderlines.ts';
import {
  checkFormat,
  checkWhole,
  MAX_WHOLE_CELLS,
  meetsProblem,
  NO_WHOLE_TICKS,
  sheetFormatProblem,
} from './formatchecks.ts';
import { NOT_A_BLOCK, withMerges } from './joins.ts';
import { showsNeed } from './looks.ts';
import { codesHere, customIdFor, NUMBER_FORMATS } from './numfmt.ts';
import { columnNeeds, commonColumns, needAt, rowNeeds } from './styled.ts';

type Attribute = FormatAttribute | 'numFmtCode';
export type FormatValue = string | number | boolean;

const H_ALIGN = ['general', 'left', 'center', 'right', 'fill', 'justify', 'centerContinuous', 'distributed'];
const V_ALIGN = ['top', 'center', 'bottom', 'justify', 'distributed'];

const STYLES =
  'thin|medium|thick|double|dashed|dotted|hair|mediumDashed|dashDot|mediumDashDot|dashDotDot|mediumDashDotDot|slantDashDot';
/** "<which>:<style>:<colour>". */
const BORDER_TO = new RegExp(
  `^(?:left|right|top|bottom|all|outline|inside|none):(?:${STYLES})?:(?:auto|[0-9A-F]{6})?$`,
);

const COLOUR = /^[0-9A-F]{6}$/;
const isFlag = (to: FormatValue): boolean => typeof to === 'boolean';
const oneOf =
  (...known: readonly string[]) =>
  (to: FormatValue): boolean =>
    typeof to === 'string' && known.includes(to);
const whole = (to: FormatValue, most: number): boolean =>
  typeof to === 'number' && Number.isInteger(to) && to >= 0 && to <= most;

/** What each property takes. */
const TAKES: { readonly [A in Attribute]: (to: FormatValue, rail: RailState) => boolean } = {
  bold: isFlag,
  italic: isFlag,
  underline: isFlag,
  strike: isFlag,
  color: to => typeof to === 'string' && COLOUR.test(to),
  fill: to => to === 'none' || (typeof to === 'string' && COLOUR.test(to)),
  numFmt: (to, rail) =>
    typeof to === 'number' && (NUMBER_FORMATS.has(to) || rail.codesMade.has(to) || rail.reader.styles.numFmts.has(to)),
  numFmtCode: to => typeof to === 'string' && to.length <= 255,
  border: to => typeof to === 'string' && BORDER_TO.test(to),
  hAlign: oneOf(...H_ALIGN),
  vAlign: oneOf(...V_ALIGN),
  indent: to => whole(to, 15),
  shrink: isFlag,
  wrap: isFlag,
  rotation: to => to === 255 || whole(to, 180),
  fontName: to => typeof to === 'string' && measured().fonts.includes(to) && familyOf(to) !== null,
  fontSize: to => typeof to === 'number' && measured().sizes.includes(to),
  vertAlign: oneOf('superscript', 'subscript', 'baseline'),
  tick: to => to === true,
  locked: isFlag,
  hidden: isFlag,
};

export const validFormat = (rail: RailState, attribute: string, to: FormatValue): attribute is Attribute =>
  Object.hasOwn(TAKES, attribute) && TAKES[attribute as Attribute](to, rail);

export type Formatted = {
  readonly ok: true;
  /** Null when every cell shows it already. */
  readonly entry: FormatEntry | BackEntry | null;
  /** Older entries for the same thing went. */
  readonly removed: boolean;
  /** What was formatted: the block grown over joined cells. */
  readonly area: Block;
};

const UNSEEN_LINE =
  'That line would lie along the last row or column of the sheet, where nobody sees it. Choose the cells it is to lie along.';

// ---- One property -----------------------------------------------------------------------------------------------------------

type FormatOptions = {
  /** The leader that it belongs to. */
  readonly group?: number;
  /** The code of its number format. */
  readonly code?: string;
  /** These very cells, as a macro names them: a block that a person chooses takes in joined cells whole. */
  readonly isExact?: boolean;
};

export function formatWith(
  rail: RailState,
  sheet: SheetKey,
  block: Area,
  attribute: string,
  to: FormatValue,
  { isExact = false, ...extra }: FormatOptions = {},
): Formatted | Refusal {
  if (!validFormat(rail, attribute, to)) {
    throw new Error(`rail: no such format: ${attribute} ${JSON.stringify(to)}`);
  }
  const chosen = blockOf(block);
  if (attribute === 'numFmtCode') {
    const read = excelCode(String(to), codesHere(rail));
    return read.ok ? codeFormat(rail, sheet, block, read, extra) : refused(read.why);
  }
  const early = sheetFormatProblem(rail, sheet);
  if (early) return refused(early);
  if (!chosen) return refused(NOT_A_BLOCK);
  if (attribute === 'numFmt' && unspelledMoney(rail, Number(to))) {
    return refused("Money formats cannot be written for this computer's currency setting yet.");
  }

  const part = sheetInfo(rail, sheet)?.part as string;
  const grown = isExact ? chosen : withMerges(rail, part, chosen);
  const now = wholeKind(grown);
  if (now && attribute === 'tick') return refused(NO_WHOLE_TICKS);
  const area: Block = now ? { ...grown, kind: now } : grown;
  const problem = now
    ? (checkWhole(rail, sheet, grown, attribute) ?? crossingsProblem(rail, part, grown))
    : (checkFormat(rail, sheet, grown, attribute) ??
      (attribute === 'border' ? meetsProblem(rail, part, grown, String(to)) : null));
  if (problem) return refused(problem);
  if (now && attribute === 'border' && piecesOf(grown, linesChange(String(to)).which).length === 0) {
    return extra.group === undefined ? refused(UNSEEN_LINE) : { ok: true, entry: null, removed: false, area };
  }

  // An older entry wholly under this one would show nowhere, and is kept in it. Lines are set side by side, and stay; so do
  // members of other changes, which may go before this one.
  const covered = standing(rail, 'format').filter(
    entry =>
      entry.part === part &&
      entry.group === undefined &&
      entry.attr === attribute &&
      attribute !== 'border' &&
      covers(grown, entry.area),
  );
  for (const entry of covered) drop(rail, `f:${entry.id}`);
  const state = rail.ask.styled(rail);
  const differs = now
    ? wholeDiffers(rail, state, part, grown, attribute, to)
    : blockDiffers(rail, state, part, grown, attribute, to);
  const under = covered.at(-1);
  if (!differs && under === undefined) return { ok: true, entry: null, removed: false, area };
  const gone = new Map(covered.map(one => [keyOfEntry(one), one]));
  if (!differs && under && asInFile(rail, part, grown, attribute)) {
    return { ok: true, entry: putAway(rail, under, { ...extra, gone }), removed: true, area };
  }

  const entry: FormatEntry = {
    id: nextId(rail),
    kind: 'format',
    sheet,
    part,
    area,
    ref: areaRef(area),
    attr: attribute,
    to,
    ...extra,
    ...(gone.size > 0 ? { gone } : {}),
  };
  put(rail, entry);
  return { ok: true, entry, removed: false, area };
}

/** Whether a property of a block is the file's own whatever is taken back: no other change gives its cells a look. */
const asInFile = (rail: RailState, part: string, area: Area, attribute: FormatAttribute): boolean =>
  // Typing gives cells a number format, and wraps them.
  attribute !== 'numFmt' &&
  attribute !== 'wrap' &&
  !inOrder(rail, 'format').some(entry => entry.part === part && meets(entry.area, area));

/** Formats a block in a code as Excel writes it, `builtin` naming the built-in it is on this computer. */
export function codeFormat(
  rail: RailState,
  sheet: SheetKey,
  block: Area,
  { code, builtin }: { readonly code: string; readonly builtin: number | null },
  extra: Pick<FormatEntry, 'group'> = {},
): Formatted | Refusal {
  if (builtin !== null) {
    return NUMBER_FORMATS.has(builtin)
      ? formatWith(rail, sheet, block, 'numFmt', builtin, extra)
      : refused("That code is one of Excel's own accounting formats, which this app does not write yet.");
  }
  const made = rail.codesMade.size;
  const id = customIdFor(rail, code);
  const isNew = rail.codesMade.size > made;
  const answer = formatWith(rail, sheet, block, 'numFmt', id, { ...extra, code });
  // Excel numbers only the codes that stand.
  if (isNew && (!answer.ok || !answer.entry)) rail.codesMade.delete(id);
  return answer;
}

/** A money format that neither the file nor this computer spells out. */
export const unspelledMoney = (rail: RailState, id: number): boolean =>
  id >= 5 && id <= 8 && !rail.reader.styles.numFmts.has(id) && !rail.options.codeFor?.(id);

export function blockDiffers(
  rail: RailState,
  state: Styled,
  part: string,
  { top, left, bottom, right }: Area,
  attribute: FormatAttribute,
  to: FormatValue,
): boolean {
  for (let row = top; row <= bottom; row++) {
    for (let col = left; col <= right; col++) {
      if (!showsNeed(rail, needAt(rail, state, part, row, col), attribute, to)) return true;
    }
  }
  return false;
}

// ---- Whole rows and columns ---------------------------------------------------------------------------------------------------

const lengthOf = (runs: readonly { readonly first: number; readonly last: number }[]): number =>
  runs.reduce((sum, { first, last }) => sum + last - first + 1, 0);

const within = <R extends { readonly first: number; readonly last: number }>(
  runs: readonly R[],
  first: number,
  last: number,
): readonly R[] =>
  runs.flatMap(run =>
    run.last < first || run.first > last
      ? []
      : [{ ...run, first: Math.max(run.first, first), last: Math.min(run.last, last) }],
  );

/**
 * Why whole lines would write too many cells where rows and columns with looks of their own meet, or null. They are
 * counted before any is made.
 */
function crossingsProblem(rail: RailState, part: string, area: Area): string | null {
  const { top, left, bottom, right } = area;
  const kind = wholeKind(area);
  if (kind === 'sheet') return null;
  const most = counted(MAX_WHOLE_CELLS);
  // Each row with a look of its own is a row of the file, also where it is empty.
  if (kind === 'rows' && bottom - top >= MAX_WHOLE_CELLS) {
    return `That is ${counted(bottom - top + 1)} rows. This app formats up to ${most} at a time. Choose the columns instead.`;
  }
  const state = rail.ask.styled(rail);
  const rows = within(rowNeeds(rail, state, part), top, bottom);
  const differ = kind === 'rows' ? commonColumns(rail, state, part).differ : [];
  const crosses = (row: number, col: number): boolean =>
    kind === 'cols' ? runAt(rows, row) !== null : runAt(rows, row) === null && runAt(differ, col) !== null;
  let count =
    kind === 'cols' ? lengthOf(rows) * (right - left + 1) : (bottom - top + 1 - lengthOf(rows)) * lengthOf(differ);
  eachFileCell(rail, part, area, ({ row, col }) => {
    if (!crosses(row, col)) count++;
  });
  for (const cell of state.cells.values()) {
    if (cell.part === part && !cell.exists && inArea(cell, area) && !crosses(cell.row, cell.col)) count++;
  }
  return count > MAX_WHOLE_CELLS
    ? `That would write ${counted(count)} cells where rows and columns with formats of their own meet it. This app formats up to ${most} at a time.`
    : null;
}

/** Whether setting a property over whole lines would change anything. */
function wholeDiffers(
  rail: RailState,
  state: Styled,
  part: string,
  area: Area,
  attribute: FormatAttribute,
  to: FormatValue,
): boolean {
  const { top, left, bottom, right } = area;
  const kind = wholeKind(area);
  const shows = (need: Parameters<typeof showsNeed>[1]): boolean => showsNeed(rail, need, attribute, to);
  const allShow = (runs: readonly { readonly value: Parameters<typeof showsNeed>[1] }[]): boolean =>
    runs.every(({ value }) => shows(value));

  if (kind !== 'rows' && !allShow(within(columnNeeds(rail, state, part), left, right))) return true;
  const rows = within(rowNeeds(rail, state, part), top, bottom);
  if (!allShow(rows)) return true;
  if (kind === 'rows' && gapsBetween(rows, top, bottom).length > 0) {
    const { common, differ } = commonColumns(rail, state, part);
    if (!shows(common) || !allShow(differ)) return true;
  }
  for (const cell of state.cells.values()) {
    if (cell.part === part && inArea(cell, area) && !shows(cell.need)) return true;
  }
  const byFormat = new Map<number, boolean>();
  let differs = false;
  eachFileCell(rail, part, area, ({ row, col, s }) => {
    const known = byFormat.get(s) ?? shows({ base: s });
    byFormat.set(s, known);
    differs = !known && !state.cells.has(placeKey(part, row, col));
    return differs;
  });
  return differs;
}

// ---- Several properties ---------------------------------------------------------------------------------------------------------

/** Several properties as one change; one refused refuses them all. */
function formatMany(
  rail: RailState,
  sheet: SheetKey,
  block: Area,
  changes: readonly (readonly [attribute: string, to: FormatValue])[],
): RailResult {
  const area = blockOf(block);
  if (!area) return refused(NOT_A_BLOCK);
  const part = sheetInfo(rail, sheet)?.part ?? null;
  if (part === null) return refused(NO_SUCH_SHEET);
  return madeWithCodes(rail, () => {
    const id = nextId(rail);
    const leader: LedEntry = { id, kind: 'led', sheet, part, area, ref: areaRef(area), how: 'looks' };
    put(rail, leader);
    let made = 0;
    for (const [attribute, to] of changes) {
      const answer = formatWith(rail, sheet, area, attribute, to, { group: id });
      if (!answer.ok) return answer;
      if (answer.entry) made++;
    }
    if (made > 0) return { ok: true, entry: leader };
    drop(rail, keyOfEntry(leader));
    return { ok: true, entry: null };
  });
}

export const formatMembers = { format: formatWith, formatMany };
