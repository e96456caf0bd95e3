/**
 * Colour rules and dropdowns when rows or columns are inserted or deleted. Each holds its formulas once, as one cell reads
 * them: for a dropdown the first of its first block, for a colour rule the first of the block around all of its own. When
 * that cell changes or goes, the formulas are written anew as the next one reads them.
 * Both stand in a sheet in two forms: the sheet's own, and that of the extension list.
 */

import { areaOf } from '../formula/references.ts';
import { areaText, cornerOf } from '../read/areas.ts';
import { parseRange } from '../read/sheet.ts';
import { decodeText, eachTagAmong, findTag, findTags, findTagsAmong, numberIn } from '../read/tags.ts';
import type { Area, CellPlace, Splice, TagRecord } from '../read/types.ts';
import { closeOf, endOf } from './elements.ts';
import { anchoredText, formulaElements } from './formulaelements.ts';
import {
  anchoredHolds,
  growArea,
  isFigure,
  moveArea,
  type OnSheet,
  shiftFormula,
  translateFormula,
} from './refshift.ts';
import { applySplices, attrValueSpan, encodeFormula, valueAt } from './splice.ts';
import type { LineChange } from './types.ts';

// ---- Lists of cells ----

/** The blocks of a list of cells; whole columns and rows may be written "C:C" and "3:5". */
export function areasOf(sqref: string): Area[] {
  // Most lists are a single block.
  const only = parseRange(sqref);
  return only ? [only] : sqref.split(/\s+/).flatMap(piece => parseRange(piece) ?? wholeLines(piece) ?? []);
}

function wholeLines(piece: string): Area | null {
  const area = areaOf(piece);
  if (area?.kind !== 'cols' && area?.kind !== 'rows') return null;
  return { top: area.top, left: area.left, bottom: area.bottom, right: area.right };
}

export const sqrefOf = (areas: readonly Area[]): string => areas.map(areaText).join(' ');

/** A list of cells after the change: the same text where nothing moved, null when nothing is left. */
export function movedSqref(
  sqref: string,
  change: LineChange,
  move: (area: Area, change: LineChange) => Area | null = moveArea,
): string | null {
  const areas = areasOf(sqref);
  const moved = areas.map(area => move(area, change));
  const left = moved.filter(area => area !== null);
  if (left.length === 0) return null;
  const before = sqrefOf(areas);
  const now = sqrefOf(left);
  return now === before ? sqref : now;
}

// ---- Rules and dropdowns ----

/** A piece of text in a part; `quoted` for an attribute's value. */
type Piece = { readonly from: number; readonly to: number; readonly text: string; readonly quoted: boolean };

type AnchoredItem = {
  readonly what: 'rule' | 'dropdown';
  readonly tag: TagRecord;
  readonly end: number;
  readonly sqref: Piece;
  readonly formulas: readonly Piece[];
};

const ITEMS: ReadonlySet<string> = new Set(['conditionalFormatting', 'dataValidation']);
const OWN_FORMULAS: ReadonlySet<string> = new Set(['formula', 'formula1', 'formula2']);
const EXTENSION_FORMULAS: ReadonlySet<string> = new Set(['f']);

/** One rule's or dropdown's cells and formulas; null for one that names no cells. */
export function anchoredItem(text: string, tag: TagRecord): AnchoredItem | null {
  const what = tag.local === 'dataValidation' ? 'dropdown' : 'rule';
  const own = attributeOf(text, tag, 'sqref');
  const plain = own && plainItem(text, tag);
  if (plain) return { what, tag, sqref: own, ...plain };
  const end = endOf(text, tag);
  if (own !== null) {
    const formulas = elementsIn(text, OWN_FORMULAS, tag.end, end);
    // A colour scale or icon set may take its limits from cells, written as an attribute.
    const limits = findTags(text, 'cfvo', tag.end, end).flatMap(limit => {
      const value = attributeOf(text, limit, 'val');
      return value === null || numberIn(value.text) !== null ? [] : [value];
    });
    return { what, tag, end, sqref: own, formulas: [...formulas, ...limits] };
  }
  const list = findTag(text, 'sqref', tag.end, end);
  const close = list && closeOf(text, list);
  if (!list || !close) return null;
  const sqref = { from: list.end, to: close.at, text: decodeText(text.slice(list.end, close.at)), quoted: false };
  return { what, tag, end, sqref, formulas: elementsIn(text, EXTENSION_FORMULAS, tag.end, end) };
}

/**
 * The end and formulas of an item that holds nothing else than rules, which is nearly every one: there may be tens of
 * thousands. Null for any other.
 */
function plainItem(text: string, tag: TagRecord): Pick<AnchoredItem, 'end' | 'formulas'> | null {
  const formulas: Piece[] = [];
  if (tag.empty) return { end: tag.end, formulas };
  for (let at = tag.end; ; ) {
    const past = text.indexOf('>', at) + 1;
    if (past === 0 || text.charCodeAt(at) !== LT) return null;
    if (text.startsWith('</cfRule>', at)) at = past;
    else if (text.startsWith('</', at))
      return text.slice(at + 2, past - 1) === tag.name ? { end: past, formulas } : null;
    else if (text.startsWith('<cfRule ', at)) at = past;
    else if (text.startsWith('<formula', at)) {
      const to = text.indexOf('<', past);
      const name = text.slice(at + 1, past - 1);
      if (!OWN_FORMULAS.has(name) || !text.startsWith(`</${name}>`, to)) return null;
      if (to > past) formulas.push({ from: past, to, text: decodeText(text.slice(past, to)), quoted: false });
      at = to + name.length + 3;
    } else return null;
  }
}

const LT = 0x3c;

const elementsIn = (text: string, locals: ReadonlySet<string>, from: number, to: number): Piece[] =>
  Array.from(formulaElements(text, locals, from, to), element => ({
    from: element.from,
    to: element.to,
    text: element.text,
    quoted: false,
  }));

function attributeOf(text: string, tag: TagRecord, name: string): Piece | null {
  const value = tag.attrs.get(name);
  if (value === undefined) return null;
  const from = text.indexOf(`${name}="`, tag.start) + name.length + 2;
  if (from < tag.end && text.startsWith(`${value}"`, from))
    return { from, to: from + value.length, text: value, quoted: true };
  const span = attrValueSpan(text, tag.start, tag.end, name);
  return span && { from: span[0], to: span[1], text: tag.attrs.get(name) ?? '', quoted: true };
}

/** The cell as which the formulas of a rule or dropdown over these blocks are written. */
const readerOf = (what: AnchoredItem['what'], areas: readonly Area[]): CellPlace =>
  cornerOf(what === 'rule' ? areas : areas.slice(0, 1));

/** The splices that move a rule or dropdown with its cells; null when none of its cells is left. */
export function anchoredSplices(
  text: string,
  item: AnchoredItem,
  change: LineChange,
  onSheet: OnSheet,
): Splice[] | null {
  const areas = areasOf(item.sqref.text);
  const left = areas.flatMap(area => growArea(area, change) ?? []);
  const sqref = movedSqref(item.sqref.text, change, growArea);
  if (left.length === 0 || sqref === null) return null;
  const splices: Splice[] = [];
  const put = (held: Piece, now: string): void => {
    if (now !== held.text) splices.push(spliceOf(text, held, now));
  };
  put(item.sqref, sqref);
  const [from, to] = [readerOf(item.what, areas), readerOf(item.what, left)];
  for (const formula of item.formulas) {
    put(formula, anchoredText(formula.text, from, to, change, onSheet));
  }
  return splices;
}

/**
 * One rule or dropdown as its own markup, moved; null when none of its cells is left. `here`: it is on the sheet that
 * changes, and its cells move too.
 */
export function movedItem(text: string, change: LineChange, onSheet: OnSheet, here: boolean): string | null {
  const [tag] = findTagsAmong(text, ITEMS);
  const item = tag ? anchoredItem(text, tag) : null;
  if (item === null) return text;
  if (here && areasOf(item.sqref.text).length > 0) {
    const splices = anchoredSplices(text, item, change, onSheet);
    return splices && applySplices(text, splices, 'rule');
  }
  return withFormulas(text, formula => shiftFormula(formula, change, onSheet).text);
}

/** One rule or dropdown as its own markup, over other cells: its formulas are written as the first of those reads them. */
export function itemOver(text: string, areas: readonly Area[]): string {
  const [tag] = findTagsAmong(text, ITEMS);
  const item = tag ? anchoredItem(text, tag) : null;
  if (item === null) return text;
  const { row, col } = readerOf(item.what, areasOf(item.sqref.text));
  const to = readerOf(item.what, areas);
  const now = (formula: string): string =>
    isFigure(formula) ? formula : translateFormula(formula, to.row - row, to.col - col).text;
  const splices = [
    spliceOf(text, item.sqref, sqrefOf(areas)),
    ...item.formulas.map(formula => spliceOf(text, formula, now(formula.text))),
  ];
  return applySplices(text, splices, 'rule');
}

/** One rule's or dropdown's markup with its formulas replaced. */
export function withFormulas(text: string, now: (formula: string) => string): string {
  const [tag] = findTagsAmong(text, ITEMS);
  const splices = (tag ? (anchoredItem(text, tag)?.formulas ?? []) : []).flatMap(formula => {
    const written = now(formula.text);
    return written === formula.text ? [] : [spliceOf(text, formula, written)];
  });
  return applySplices(text, splices, 'rule');
}

const spliceOf = (text: string, { from, to, quoted }: Piece, now: string): Splice => ({
  at: from,
  end: to,
  insert: quoted ? valueAt(text, from, now) : encodeFormula(now),
});

type AnchoredProblem = {
  readonly what: AnchoredItem['what'];
  /** Its cells as written. */
  readonly sqref: string;
};

/**
 * The first rule, else the first dropdown, after the cells that would read differently from cell to cell after the change.
 * `here`: it is on the sheet that changes, and its cells move too.
 */
export function anchoredProblem(
  text: string,
  change: LineChange,
  onSheet: OnSheet,
  here: boolean,
  from = 0,
): AnchoredProblem | null {
  let dropdown: AnchoredProblem | null = null;
  for (const tag of eachTagAmong(text, ITEMS, from)) {
    const item = anchoredItem(text, tag);
    if (item === null || (item.what === 'dropdown' && dropdown !== null)) continue;
    const { what, sqref, formulas } = item;
    if (formulas.every(formula => isFigure(formula.text))) continue;
    const areas = areasOf(sqref.text);
    if (areas.length === 0) continue;
    const reader = readerOf(what, areas);
    const holds = ({ text: formula }: Piece): boolean => anchoredHolds(formula, reader, areas, change, onSheet, here);
    if (formulas.every(holds)) continue;
    if (what === 'rule') return { what, sqref: sqref.text };
    dropdown = { what, sqref: sqref.text };
  }
  return dropdown;
}
