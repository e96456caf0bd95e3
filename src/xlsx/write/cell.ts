/**
 * The markup of one cell: written new for every kind of value that can stand in it, or the cell's own markup with a new
 * answer or a new format and nothing else changed.
 *
 * Text always goes in as an inline string. Errors that Excel keeps only as rich values travel through the writer as a
 * placed mark in the cell's `vm`, until every sheet is written and the values can be numbered.
 */

import type { FormulaInPart } from '../formula/types.ts';
import type { PlainCellValue } from '../numbers/types.ts';
import { areaText, bothCorners } from '../read/areas.ts';
import { ERROR_TYPE, keyOf, PLACED, richOfCode } from '../read/rich.ts';
import { findTag, readTag } from '../read/tags.ts';
import type { CellRecord, RichError } from '../read/types.ts';
import { cellRef } from '../read/view.ts';
import { endOf } from './elements.ts';
import {
  afterName,
  attributeSpans,
  attrsMarkup,
  encodeFormula,
  escapeText,
  numberText,
  opened,
  prefixOf,
  preserves,
  spliced,
  tagClose,
  tagWithAttr,
  tagWithNew,
  valueTag,
  withColon,
} from './splice.ts';
import type {
  Attribute,
  FormulaAnswer,
  NewAnswer,
  SharedText,
  SpilledValue,
  Splice,
  TypedFormula,
  WhatIfTable,
  WhatIfValue,
  WrittenValue,
} from './types.ts';

// ---- Cells written new ----

/** A cell's markup, or "" when nothing needs to be written. `keep` holds the attributes of the cell it replaces. */
export function cellMarkup(ref: string, s: number, value: WrittenValue, keep: readonly Attribute[] = []): string {
  switch (value.kind) {
    case 'f':
      return typedFormulaMarkup(ref, s, value, keep);
    case 'spilled':
      return spilledMarkup(ref, s, value, keep);
    case 'whatif':
      return whatIfMarkup(ref, s, value, keep);
    case 'blank':
      return s === 0 && keep.length === 0 ? '' : emptyCell(ref, s, keep);
    case 'n': {
      const spelt = 'spelt' in value ? value.spelt : null;
      return cell(ref, s, [], keep, valueTag(spelt ? escapeText(spelt) : numberText(value.v)));
    }
    case 's': {
      if ('runs' in value && value.runs) return cell(ref, s, [['t', 'inlineStr']], keep, `<is>${value.runs}</is>`);
      const space = preserves(value.v) ? ' xml:space="preserve"' : '';
      return cell(ref, s, [['t', 'inlineStr']], keep, `<is><t${space}>${escapeText(value.v)}</t></is>`);
    }
    case 'b':
      return cell(ref, s, [['t', 'b']], keep, valueTag(answerText(value)));
    case 'e': {
      const rich = richOfCode(value.v);
      const mark: readonly Attribute[] = rich === null ? [] : [['vm', placedMark(rich)]];
      return cell(ref, s, [['t', 'e'], ...mark], keep, valueTag(answerText(value, rich)));
    }
    default:
      throw new Error(`edit: no such kind of value: ${(value as { kind: unknown }).kind}`);
  }
}

/** A cell that holds nothing but its format. */
export function emptyCell(ref: string, s: number, keep: readonly Attribute[]): string {
  return `<c${startAttrs(ref, s, [], keep)}/>`;
}

function typedFormulaMarkup(ref: string, s: number, value: TypedFormula, keep: readonly Attribute[]): string {
  const answer = value.result;
  if (!answer) throw new Error(`edit: ${ref}'s formula has no answer to write`);
  const rich = answer.rich ?? null;
  if (needsRich(answer, rich)) throw new Error(`edit: ${ref}'s ${answer.v} has no rich value to write`);

  const attrs: Attribute[] = typeMark(answer);
  if (value.cm) attrs.push(['cm', String(value.cm)]);
  if (rich !== null) attrs.push(['vm', placedMark(rich)]);

  const stopped = rich !== null && rich.err === '#SPILL!' && !('propagated' in rich);
  const formula: Attribute[] = [];
  if (value.cm) {
    formula.push(['t', 'array']);
    if (stopped) formula.push(['aca', '1']);
    formula.push(['ref', value.spillRef || ref]);
  } else if (value.cseRef) {
    formula.push(['t', 'array'], ['ref', value.cseRef]);
  }
  if (value.volatile || answer.ca || stopped) formula.push(['ca', '1']);
  if (preserves(value.text)) formula.push(['xml:space', 'preserve']);
  const f = `<f${attrsMarkup(formula)}>${encodeFormula(value.text)}</f>`;
  return cell(ref, s, attrs, keep, answer.kind === 'blank' ? f : f + valueTag(answerText(answer, rich)));
}

/** Whether a formula's element says nothing but its text, and that as it is. The same formula elsewhere differs in its references. */
export const isBareFormula = ({ text, cm, cseRef, volatile }: TypedFormula): boolean =>
  !cm && !cseRef && !volatile && !preserves(text) && encodeFormula(text) === text;

export function spilledMarkup(ref: string, s: number, value: SpilledValue, keep: readonly Attribute[]): string {
  return cell(ref, s, typeMark(value.result), keep, valueTag(answerText(value.result)));
}

function whatIfMarkup(ref: string, s: number, value: WhatIfValue, keep: readonly Attribute[]): string {
  const answer = value.result;
  if (!answer || answer.kind === 's' || (answer.kind as string) === 'blank') {
    throw new Error(`edit: ${ref}'s what-if answer cannot be written`);
  }
  const table = value.table ? whatIfF(value.table) : '';
  return cell(ref, s, typeMark(answer), keep, table + valueTag(answerText(answer)));
}

/** The formula element that stands in a what-if table's first cell. */
export function whatIfF(table: WhatIfTable): string {
  const { twoWay, row, r1, r2 } = table.dt;
  const attrs: Attribute[] = [
    ['t', 'dataTable'],
    ['ref', bothCorners(table.body)],
    ['dt2D', twoWay ? '1' : '0'],
    ['dtr', row ? '1' : '0'],
  ];
  if (r1 !== null) attrs.push(['r1', cellRef(r1.row, r1.col)]);
  if (twoWay && r2 !== null) attrs.push(['r2', cellRef(r2.row, r2.col)]);
  return `<f${attrsMarkup(attrs)}/>`;
}

function cell(ref: string, s: number, more: readonly Attribute[], keep: readonly Attribute[], inner: string): string {
  return `<c${startAttrs(ref, s, more, keep)}>${inner}</c>`;
}

function startAttrs(ref: string, s: number, more: readonly Attribute[], keep: readonly Attribute[]): string {
  const format = s ? ` s="${s}"` : '';
  return ` r="${ref}"${format}${attrsMarkup(more)}${attrsMarkup(keep)}`;
}

/** The `t` that says what a formula's answer is; a number has none. */
function typeOf(answer: PlainCellValue): string | null {
  return answer.kind === 'n' || answer.kind === 'blank' ? null : answer.kind === 's' ? 'str' : answer.kind;
}

function typeMark(answer: PlainCellValue): Attribute[] {
  const type = typeOf(answer);
  return type === null ? [] : [['t', type]];
}

/** The text of a value element. A rich error says #VALUE!, which is what older readers show. */
function answerText(answer: FormulaAnswer, rich: RichError | null = null): string {
  if (rich !== null) return '#VALUE!';
  if (answer.kind === 'n') return numberText(answer.v);
  if (answer.kind === 'b') return answer.v ? '1' : '0';
  return escapeText(answer.v);
}

function needsRich(answer: PlainCellValue, rich: RichError | null): boolean {
  return answer.kind === 'e' && rich === null && ERROR_TYPE.has(answer.v);
}

// ---- Cells that keep their own markup ----

/** A formula's cell with a new answer, and a new format when `s` is given. The formula itself keeps its bytes. */
export function formulaCellMarkup(text: string, cell: CellRecord, value: NewAnswer, s?: number | null): string {
  const plain = s === undefined || s === null ? numberInPlace(text, cell, value) : null;
  if (plain !== null) return plain;
  const start = readTag(text, cell.start);
  if (!start || start.empty) throw new Error('edit: a formula cell with no contents');
  const rich = value.rich ?? null;
  if (needsRich(value, rich)) throw new Error(`edit: a recalculated ${value.v} has no rich value to write`);

  let tag = tagWithAttr(text.slice(start.start, start.end), 't', typeOf(value), ['s', 'r']);
  if (s !== undefined && s !== null) tag = withStyle(tag, s);
  tag = withVm(tag, rich === null ? null : placedMark(rich));

  const splices: Splice[] = [{ at: start.start, end: start.end, insert: tag }];
  const formula = findTag(text, 'f', start.end, cell.end);
  if (formula && (value.ca !== undefined || value.block)) {
    const changed = withFormulaAttrs(text.slice(formula.start, formula.end), {
      ca: value.ca === undefined ? undefined : value.ca ? '1' : null,
      ...(value.block ? { ref: value.block, aca: value.stopped ? '1' : null } : {}),
    });
    splices.push({ at: formula.start, end: formula.end, insert: changed });
  }

  const old = findTag(text, 'v', start.end, cell.end);
  if (value.kind === 'blank') {
    if (old) splices.push({ at: old.start, end: endOf(text, old), insert: '' });
  } else if (old) {
    const shown = answerText(value, rich);
    splices.push({ at: old.start, end: endOf(text, old), insert: valueTag(shown, old.name) });
  } else {
    if (!formula) throw new Error('edit: a formula cell with no formula');
    const at = endOf(text, formula);
    const shown = answerText(value, rich);
    splices.push({ at, end: at, insert: valueTag(shown, `${withColon(prefixOf(formula.name))}v`) });
  }
  const inCell = splices.map(one => ({ ...one, at: one.at - cell.start, end: one.end - cell.start }));
  return spliced(text.slice(cell.start, cell.end), inCell, 'edit: two splices overlap — refusing to write a part');
}

const VALUE = '<v>';
const VALUE_CLOSE = '</v></c>';

/** A number in place of a number, in a cell written as Excel writes nearly every one; null for any other. */
function numberInPlace(text: string, cell: CellRecord, value: NewAnswer): string | null {
  if (value.kind !== 'n' || value.rich || value.ca !== undefined || value.block) return null;
  const close = cell.end - VALUE_CLOSE.length;
  if (cell.t !== 'n' || cell.attrs.size > 0 || !text.startsWith(VALUE_CLOSE, close)) return null;
  const from = text.lastIndexOf(VALUE, close) + VALUE.length;
  const tag = text.slice(cell.start, text.indexOf('>', cell.start));
  if (from < cell.start + tag.length || tag.includes(' t=')) return null;
  return text.slice(cell.start, from) + numberText(value.v) + VALUE_CLOSE;
}

/**
 * The span that makes a number of an answer, whatever it was: nothing is read of the cell but where its formula stands. Of a
 * hundred thousand formulas each is written so in a fraction of the time.
 */
export function numberBeside(
  text: string,
  { from, to }: Pick<FormulaInPart, 'from' | 'to'>,
  value: number,
): Splice | null {
  const start = text.lastIndexOf('<c ', from);
  const end = text.indexOf('>', start);
  // A tag that breaks its line after the name is passed by, and the one before it found.
  const isOwn = start >= 0 && text.indexOf('>', end + 1) + 1 === from;
  if (!isOwn || /\s(?:t|vm|cm)\s*=/.test(text.slice(start, end))) return null;
  const at = text.startsWith('</f>', to) ? to + 4 : to;
  const next = text.indexOf('</c>', at);
  const old = text.slice(at, next);
  return /^(?:<v>[^<]*<\/v>|<v\/>|)$/.test(old) ? { at, end: next, insert: `${VALUE}${numberText(value)}</v>` } : null;
}

/** An existing cell with its format set and nothing else changed. */
export function restyle(text: string, cell: CellRecord, s: number): string {
  const tag = readTag(text, cell.start);
  if (!tag) throw new Error('edit: a cell whose start tag cannot be read');
  return withStyle(text.slice(tag.start, tag.end), s) + text.slice(tag.end, cell.end);
}

/** A cell's start tag with its format; format 0 is written as none. */
export function withStyle(tag: string, s: number): string {
  return tagWithAttr(tag, 's', s === 0 ? null : String(s), ['r']);
}

/** A cell's start tag with its rich value's mark or number, or with none. */
function withVm(tag: string, vm: string | number | null): string {
  return tagWithAttr(tag, 'vm', vm === null ? null : String(vm), ['cm', 't', 's', 'r']);
}

/** Attributes of a formula's start tag: a missing one stays as it was, null takes one away. */
type FormulaAttrs = {
  readonly aca?: string | null | undefined;
  readonly ref?: string | null | undefined;
  readonly ca?: string | null | undefined;
};

/** A formula's start tag with those attributes, in the order Excel writes them: t, aca, ref, ca, si, bx. */
export function withFormulaAttrs(tag: string, { aca, ref, ca }: FormulaAttrs): string {
  let now = tag;
  if (aca !== undefined) now = withFormulaAttr(now, 'aca', aca, ['t']);
  if (ref !== undefined) now = withFormulaAttr(now, 'ref', ref, ['aca', 't']);
  if (ca !== undefined) {
    const spans = attributeSpans(now, 0, now.length);
    const next = spans.find(span => span.name === 'si' || span.name === 'bx');
    const isNew = ca !== null && !spans.some(span => span.name === 'ca');
    now = isNew ? tagWithNew(now, next?.space ?? tagClose(now), 'ca', ca) : tagWithAttr(now, 'ca', ca, []);
  }
  return now;
}

function withFormulaAttr(tag: string, name: string, value: string | null, after: readonly string[]): string {
  const spans = attributeSpans(tag, 0, tag.length);
  const placed = spans.some(span => span.name === name || after.includes(span.name));
  return placed || value === null ? tagWithAttr(tag, name, value, after) : tagWithNew(tag, afterName(tag), name, value);
}

/** A cell whose formula only names the one that it shares, with that one's text. */
export function withSharedText(markup: string, { text, area }: SharedText): string {
  const formula = findTag(markup, 'f', 1);
  if (!formula) throw new Error('edit: a cell that shares no formula');
  let tag = opened(markup.slice(formula.start, formula.end));
  if (area) tag = withFormulaAttrs(tag, { ref: areaText(area) });
  if (preserves(text)) tag = tagWithNew(tag, tagClose(tag), 'xml:space', 'preserve');
  const now = `${tag}${encodeFormula(text)}</${formula.name}>`;
  return markup.slice(0, formula.start) + now + markup.slice(endOf(markup, formula));
}

// ---- The marks of rich values ----

/** What a cell's `vm` holds until its rich value has a number. */
function placedMark(rich: RichError): string {
  return PLACED + keyOf(rich);
}

/** A quick look whether any cell may keep a rich value. */
export function holdsValueMarks(text: string): boolean {
  return text.includes(' vm=');
}

/** The `vm` of every cell that has one, in the order the cells stand. */
export function valueMarks(text: string): string[] {
  return markSpans(text).map(mark => mark.value);
}

/** The sheet with every cell's `vm` as `numberOf` answers it. */
export function withValueMarks(text: string, numberOf: (vm: string) => string | number): string {
  const splices: Splice[] = [];
  for (const { value, from, to } of markSpans(text)) {
    const insert = String(numberOf(value));
    if (insert !== value) splices.push({ at: from, end: to, insert });
  }
  return spliced(text, splices, 'edit: two splices overlap — refusing to write a part');
}

/**
 * Finds the marks by the attribute's name rather than by reading every cell: a sheet of a million cells may keep two.
 * Markup never holds a "<" within a tag, so the last one before the name begins the tag it belongs to.
 */
export function markSpans(text: string): { value: string; from: number; to: number }[] {
  const marks: { value: string; from: number; to: number }[] = [];
  let i = text.indexOf('vm=');
  while (i >= 0) {
    const start = text.lastIndexOf('<', i);
    const tag = start < 0 ? null : readTag(text, start);
    let next = i + 3;
    if (tag && tag.end > i) {
      next = tag.end;
      const value = tag.local === 'c' ? tag.attrs.get('vm') : undefined;
      const span =
        value === undefined ? undefined : attributeSpans(text, start, tag.end).find(one => one.name === 'vm');
      if (value !== undefined && span) marks.push({ value, from: span.from, to: span.to });
    }
    i = text.indexOf('vm=', next);
  }
  return marks;
}
