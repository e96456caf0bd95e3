/**
 * When Excel works a workbook's formulas out: as you go, as you go less what-if tables, or by hand. The workbook part
 * keeps it in `calcMode` of its `calcPr`; as you go, Excel writes no `calcMode` at all.
 */
import { attr, findTag, flagAttr, isOn, region } from '../read/tags.ts';
import type { TagRecord } from '../read/types.ts';

export type CalcMode = 'auto' | 'autoNoTable' | 'manual';

export const WORDS: { readonly [mode in CalcMode]: string } = {
  manual: 'by hand',
  autoNoTable: 'as you go, less what-if tables',
  auto: 'as you go',
};

export function modeOf(text: string): CalcMode {
  const mode = attr(findTag(text, 'calcPr'), 'calcMode');
  return mode === 'manual' || mode === 'autoNoTable' ? mode : 'auto';
}

/** "Set precision as displayed": Excel keeps every figure rounded to what its cell shows. */
export const roundsAsShown = (text: string): boolean => !isOn(attr(findTag(text, 'calcPr'), 'fullPrecision'));

/** The workbook part's text with that mode; "auto" takes the attribute away. */
export function withMode(text: string, mode: CalcMode): string {
  const made = mode === 'auto' ? '' : ` calcMode="${mode}"`;
  const tag = findTag(text, 'calcPr');
  if (tag !== null) {
    const left = withoutAttribute(text.slice(tag.start, tag.end));
    const at = attributeIn(left, 'calcId')?.end ?? tag.name.length + 1;
    return text.slice(0, tag.start) + left.slice(0, at) + made + left.slice(at) + text.slice(tag.end);
  }
  return made === '' ? text : withSettings(text, made);
}

/** The workbook part's text with a `calcPr`, which it has not. */
function withSettings(text: string, attributes: string): string {
  const at = placeFor(text);
  const root = findTag(text, 'workbook')?.name ?? '';
  return `${text.slice(0, at)}<${root.slice(0, root.indexOf(':') + 1)}calcPr${attributes}/>${text.slice(at)}`;
}

/** The text as it is compared when only the mode may differ: without `calcMode`, and without a `calcPr` it leaves bare. */
export function withoutMode(text: string): string {
  const tag = findTag(text, 'calcPr');
  if (tag === null) return text;
  const left = withoutAttribute(text.slice(tag.start, tag.end));
  return text.slice(0, tag.start) + (isBare(tag) ? '' : left) + text.slice(tag.end);
}

/**
 * Whether Excel works the workbook out as it opens it, by what its workbook part says: the answers in it are not final, or
 * nobody says whose they are.
 */
export function asksForAnswers(text: string): boolean {
  const tag = findTag(text, 'calcPr');
  if (tag === null || attr(tag, 'calcId') === null) return true;
  return flagAttr(tag, 'fullCalcOnLoad') || !isOn(attr(tag, 'calcCompleted'));
}

/** The workbook part's text, telling Excel to work everything out as it opens the file. */
export function askingForAnswers(text: string): string {
  const tag = findTag(text, 'calcPr');
  if (flagAttr(tag, 'fullCalcOnLoad')) return text;
  const asks = ' fullCalcOnLoad="1"';
  if (tag === null) return withSettings(text, asks);
  const own = text.slice(tag.start, tag.end);
  // A space before the end stays there: only then does the text come back once this is taken out.
  const last = own.slice(0, tag.empty ? -2 : -1).trimEnd().length;
  const at = attributeIn(own, 'fullCalcOnLoad') ?? { start: last, end: last };
  return text.slice(0, tag.start) + own.slice(0, at.start) + asks + own.slice(at.end) + text.slice(tag.end);
}

/** The text as it is compared when only that may differ. */
export function withoutAsking(text: string): string {
  const tag = findTag(text, 'calcPr');
  if (tag === null) return text;
  const own = text.slice(tag.start, tag.end);
  const asks = attributeIn(own, 'fullCalcOnLoad');
  const isBare = tag.empty && tag.attrs.size === (asks === null ? 0 : 1);
  const left = asks === null ? own : own.slice(0, asks.start) + own.slice(asks.end);
  return text.slice(0, tag.start) + (isBare ? '' : left) + text.slice(tag.end);
}

const isBare = ({ attrs, empty }: TagRecord): boolean => empty && attrs.size === (attrs.has('calcMode') ? 1 : 0);

function withoutAttribute(tag: string): string {
  const own = attributeIn(tag, 'calcMode');
  return own === null ? tag : tag.slice(0, own.start) + tag.slice(own.end);
}

/** Where an attribute lies in a start tag's text, the white space before it included. Values are stepped over whole. */
function attributeIn(tag: string, name: string): { readonly start: number; readonly end: number } | null {
  for (const found of tag.matchAll(/\s+([^\s=/>"']+)\s*=\s*(?:"[^"]*"|'[^']*')/g)) {
    if (found[1] === name) return { start: found.index, end: found.index + found[0].length };
  }
  return null;
}

/** The workbook's elements before `calcPr` in the order of the file format; a workbook always has the first. */
const BEFORE_CALC = ['sheets', 'functionGroups', 'externalReferences', 'definedNames'] as const;

const placeFor = (text: string): number => placeAfter(text, 'definedNames');

/** Just past the last of the elements up to `last` that a workbook part has: where the one that follows goes. */
function placeAfter(text: string, last: (typeof BEFORE_CALC)[number]): number {
  for (const local of BEFORE_CALC.slice(0, BEFORE_CALC.indexOf(last) + 1).reverse()) {
    const before = region(text, local);
    if (before !== null) return before.tag.empty ? before.end : text.indexOf('>', before.end) + 1;
  }
  throw new Error('calcmode: a workbook part without <sheets>');
}
