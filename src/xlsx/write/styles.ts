/**
 * The stylesheet with the cell formats that the standing changes need. A need comes to a format that the stylesheet
 * already has with exactly the same meaning, or to one put at the end of the list; fonts, fills, borders and styles
 * likewise. Nothing that is there is ever edited, so every index keeps its meaning.
 */

import { counted } from '../numbers/drawnumber.ts';
import { ChangeRefused } from './refused.ts';
import { attrsMarkup, signature, solidFill, spliced, withColon, xfMarkup } from './splice.ts';
import { codeSplices, listSplices, NO_LIST, type OpenSheet, openSheet, stylesheetOf } from './stylelists.ts';
import { alignedInner, borderVariant, fontVariant, protectedInner } from './styleparts.ts';
import type { StyleNeed, StylesOptions, StylesReplay } from './types.ts';

/** How many cell formats a workbook may have; Excel repairs one with more, and its cells lose their looks. */
export const MAX_FORMATS = 65_490;

const FULL = `This workbook has as many different cell formats as Excel allows (${counted(MAX_FORMATS)}), so no cell can be given another. Nothing has been changed.`;

/**
 * The new stylesheet, and the cell format each need came to. `codeFor` gives the code to write for a number format id
 * that the stylesheet lacks, or null for one that Excel knows by itself.
 */
export function replayStyles(
  text: string,
  needs: readonly StyleNeed[],
  codeFor: (id: number) => string | null | undefined,
  options: StylesOptions = {},
): StylesReplay {
  if (needs.length === 0) return { text, indexOf: need => need.base };
  const read = stylesheetOf(text);
  const { formats } = read;
  const sheet = openSheet(read);
  const { prefix } = sheet;

  const codes = new Set(read.codes);
  const newFormats: string[] = [];
  const usual = text.slice(formats.items[0]!.start, formats.items[0]!.end);
  const newMarks = new Map<string, number>();
  const newCodes: string[] = [];
  const resolved = new Map<string, number>();

  for (const need of needs) {
    const key = keyOfNeed(need);
    if (resolved.has(key)) continue;
    const base = formats.items[need.base] ?? formats.items[0]!;
    const attrs = new Map(base.tag.attrs);
    const inner = changedFormat(need, attrs, base.inner, sheet, options);
    const mark = signature(attrs, inner);
    if (mark === signature(base.tag.attrs, base.inner)) {
      resolved.set(key, need.base);
      continue;
    }
    let index = read.marks.get(mark) ?? newMarks.get(mark);
    if (index === undefined) {
      index = nextNumber();
      if (index >= MAX_FORMATS) throw new ChangeRefused(FULL);
      newMarks.set(mark, index);
      newFormats.push(xfMarkup(base.tag.name, attrs, inner));
      addCode(Number(attrs.get('numFmtId') ?? 0));
    }
    resolved.set(key, index);
  }

  const splices = [
    ...listSplices(text, formats.tag, formats.close, formats.items.length, newFormats),
    ...sheet.splices(),
    ...codeSplices(text, newCodes, prefix),
  ];
  return {
    text: spliced(text, splices, 'edit: two stylesheet splices overlap — refusing to write'),
    indexOf: need => resolved.get(keyOfNeed(need)) ?? need.base,
  };

  /** Cells that name a format which is not there show the first one, and go on doing so. */
  function nextNumber(): number {
    const next = () => formats.items.length + newFormats.length;
    if (newFormats.length === 0) {
      for (let left = (options.counted?.() ?? 0) - next(); left > 0; left--) newFormats.push(usual);
    }
    return next();
  }

  function addCode(id: number): void {
    if (codes.has(id)) return;
    const code = codeFor(id);
    if (!isGiven(code)) return;
    codes.add(id);
    newCodes.push(
      `<${withColon(prefix)}numFmt${attrsMarkup([
        ['numFmtId', String(id)],
        ['formatCode', code],
      ])}/>`,
    );
  }
}

/** Writes a need into a copy of its base's attributes and answers the inner markup. */
function changedFormat(
  need: StyleNeed,
  attrs: Map<string, string>,
  baseInner: string,
  { prefix, fonts, fills, borders, hyperlink }: OpenSheet,
  { tick = null, withTick }: StylesOptions,
): string {
  let inner = baseInner;
  const idOf = (name: string) => Number(attrs.get(name) ?? 0) || 0;
  if (isGiven(need.numFmtId)) {
    attrs.set('numFmtId', String(need.numFmtId));
    attrs.set('applyNumberFormat', '1');
  }
  if (need.quotePrefix === true) attrs.set('quotePrefix', '1');
  if (need.quotePrefix === false) attrs.delete('quotePrefix');
  if (need.cellStyle === 'Hyperlink') {
    const style = hyperlink();
    attrs.set('fontId', String(style.fontId));
    attrs.set('xfId', String(style.xfId));
    attrs.delete('applyFont');
  }
  if (hasMember(need.font)) {
    if (!fonts) throw new ChangeRefused(NO_LIST);
    const id = fonts.variant(idOf('fontId'), font => fontVariant(font, need.font!, prefix));
    if (id !== idOf('fontId')) {
      attrs.set('fontId', String(id));
      attrs.set('applyFont', '1');
    }
  }
  if (isGiven(need.fill)) {
    if (!fills) throw new ChangeRefused(NO_LIST);
    const id = need.fill === 'none' ? 0 : fills.placeOf(solidFill(need.fill, prefix));
    if (id !== idOf('fillId')) {
      attrs.set('fillId', String(id));
      attrs.set('applyFill', '1');
    }
  }
  if (hasMember(need.border) || need.applyBorder) {
    if (!borders) throw new ChangeRefused(NO_LIST);
    const id = borders.variant(idOf('borderId'), border =>
      hasMember(need.border) ? borderVariant(border, need.border!, prefix) : border,
    );
    attrs.set('borderId', String(id));
    attrs.set('applyBorder', '1');
  }
  if (hasMember(need.align)) {
    inner = alignedInner(inner, need.align!, prefix);
    attrs.set('applyAlignment', '1');
  }
  if (isGiven(need.locked) || isGiven(need.hidden)) {
    inner = protectedInner(inner, need, prefix);
    attrs.set('applyProtection', '1');
  }
  if (need.tick) {
    if (tick === null || !withTick) throw new Error('edit: a tick box with no complement to write it with');
    inner = withTick(inner, tick, prefix);
  }
  return inner;
}

function isGiven<T>(value: T | null | undefined): value is T {
  return value !== null && value !== undefined;
}

function hasMember(change: object | null | undefined): boolean {
  return isGiven(change) && Object.values(change).some(value => value !== undefined);
}

/** Needs with one key set the same, and come to one format. */
export function keyOfNeed(need: StyleNeed): string {
  const sorted = (change: object | null | undefined) =>
    Object.entries(change ?? {})
      .filter(([, value]) => value !== undefined)
      .sort(([a], [b]) => (a < b ? -1 : 1))
      .map(([name, value]) => [name, value?.style === undefined ? value : [value.style, value.color]]);
  return JSON.stringify([
    need.base,
    need.numFmtId ?? null,
    need.quotePrefix ?? null,
    sorted(need.font),
    need.fill ?? null,
    sorted(need.align),
    sorted(need.border),
    need.applyBorder ?? false,
    need.cellStyle ?? null,
    need.tick ?? false,
    need.locked ?? null,
    need.hidden ?? null,
  ]);
}
