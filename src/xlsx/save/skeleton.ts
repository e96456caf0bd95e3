/**
 * A sheet's text with its cells, and everything else that is compared on its own, cut out. Two skeletons are equal only
 * when every other byte is, and what was cut stood in the same places.
 */
import { scanSheet } from '../read/sheet.ts';
import { findTag, findTags } from '../read/tags.ts';
import type { ScannedSheet, TagRecord } from '../read/types.ts';
import { PAPER_ELEMENTS } from '../tools/paper.ts';
import {
  attributeSpan,
  cellsEnd,
  childrenIn,
  elementsOf,
  endOf,
  type Found,
  formulaTexts,
  innerOf,
  SHEET_FORMULAS,
} from './text.ts';
import type { SkeletonCuts } from './types.ts';

type Skeleton = {
  readonly text: string;
  /** The formulas of its rules and dropdowns, decoded, in order. */
  readonly formulas: readonly string[];
};

const COLOURS = /^<(?:[\w.-]+:)?conditionalFormatting[\s>/]/;

/** A stretch cut out, and the mark it leaves; '' for none. */
type Cut = { readonly start: number; readonly end: number; readonly mark: string };

const markOf = (word: string): string => `\0${word}\0`;

export function skeletonOf(text: string, cuts: SkeletonCuts, scan: ScannedSheet = scanSheet(text)): Skeleton {
  const all: Cut[] = [];
  const cut = (
    span: { readonly start: number; readonly end: number } | readonly [number, number] | null,
    mark = '',
  ): void => {
    if (span === null) return;
    const [start, end] = 'start' in span ? [span.start, span.end] : span;
    all.push({ start, end, mark });
  };
  const whole = (tag: TagRecord): Found => ({ start: tag.start, end: endOf(text, tag), text: '' });

  const table = findTag(text, 'sheetData');
  const head = table?.start ?? text.length;
  const tableEnd = cellsEnd(text, table, scan);
  if (table !== null) cut([table.start, tableEnd], markOf('cells'));
  for (const cols of findTags(text, 'cols', 0, head)) cut(whole(cols));
  const dimension = findTag(text, 'dimension', 0, head);
  if (dimension !== null) cut([dimension.start, dimension.end], markOf('dimension'));

  const properties = findTag(text, 'sheetPr', 0, head);
  if (properties !== null) for (const span of propertyCuts(text, properties, cuts)) cut(span);
  const view = findTag(text, 'sheetView', 0, head);
  if (view !== null) {
    if (cuts.viewed) cut(whole(onlyView(text, view, head)));
    else if (cuts.selected) cut(attributeSpan(text, view, 'tabSelected'));
  }
  const apart = [
    ...(cuts.outlined ? ['outlineLevelRow', 'outlineLevelCol'] : []),
    ...(cuts.unlisted ? ['zeroHeight'] : []),
  ];
  const format = apart.length > 0 ? findTag(text, 'sheetFormatPr', 0, head) : null;
  if (format !== null) for (const name of apart) cut(attributeSpan(text, format, name));

  const aside = new Set<string>(cuts.papered ? PAPER_ELEMENTS : []);
  if (cuts.ruled) for (const name of ['dataValidations', 'conditionalFormatting']) aside.add(name);
  if (cuts.sifted?.sift) aside.add('autoFilter');
  if (cuts.sifted?.sort) aside.add('sortState');
  let merged = false;
  const gone: Found[] = [];
  for (const element of childrenIn(text, tableEnd, text.length)) {
    if (cuts.ruled && element.tag.local === 'extLst') {
      for (const rules of extendedRules(text, element)) {
        cut(rules);
        gone.push(rules);
      }
      continue;
    }
    const merges: boolean = element.tag.local === 'mergeCells' && !merged;
    merged ||= merges;
    if (!merges && !aside.has(element.tag.local)) continue;
    cut(element);
    // Of rules for colours there may be more or fewer, and as many gaps between them.
    const before = gone.at(-1);
    if (before && COLOURS.test(element.text) && COLOURS.test(before.text)) cut([before.end, element.start]);
    gone.push(element);
  }
  const formulas: string[] = [];
  for (const formula of formulaTexts(text, SHEET_FORMULAS, tableEnd)) {
    if (gone.some(({ start, end }) => start <= formula.start && formula.start < end)) continue;
    cut(formula, markOf('formula'));
    formulas.push(formula.text);
  }

  let rest = '';
  let at = 0;
  for (const { start, end, mark } of all.sort((a, b) => a.start - b.start)) {
    if (start < at) continue;
    rest += text.slice(at, start) + mark;
    at = end;
  }
  return { text: rest + text.slice(at), formulas };
}

/** The extensions that hold rules; the whole list where it holds nothing else. */
function extendedRules(
  text: string,
  { tag, start, end, text: own }: Found & { readonly tag: TagRecord },
): readonly Found[] {
  const extensions = elementsOf(text, 'ext', tag.end, end);
  const rules = extensions.filter(one =>
    /<(?:[\w.-]+:)?(?:conditionalFormattings|dataValidations)[\s>/]/.test(one.text),
  );
  return rules.length === extensions.length ? [{ start, end, text: own }] : rules;
}

/** A sheet's list of views where that holds but the one: it comes with a sheet's first view. */
function onlyView(text: string, view: TagRecord, head: number): TagRecord {
  const list = findTag(text, 'sheetViews', 0, head);
  const alone = list !== null && innerOf(text, list).trim() === text.slice(view.start, endOf(text, view));
  return alone ? list : view;
}

function propertyCuts(text: string, tag: TagRecord, cuts: SkeletonCuts): (readonly [number, number])[] {
  const end = endOf(text, tag);
  const whole = [tag.start, end] as const;
  const inner = innerOf(text, tag);
  // What a change put there may have been all that it said.
  if (cuts.properties || (tag.attrs.size === 0 && inner.trim() === '')) return [whole];
  if (!cuts.papered && !cuts.sifted?.filterMode) return [];
  const setUp = cuts.papered ? findTag(text, 'pageSetUpPr', tag.end, end) : null;
  const left = setUp === null ? inner : inner.replace(text.slice(setUp.start, endOf(text, setUp)), '');
  const mark = cuts.sifted?.filterMode ? attributeSpan(text, tag, 'filterMode') : null;
  const says = tag.attrs.size > (mark === null ? 0 : 1);
  if (left.trim() === '' && !says) return [whole];
  const spans: (readonly [number, number])[] = mark === null ? [] : [mark];
  // What closes on itself is opened for the first thing in it.
  if (left.trim() === '') spans.push([saidUpTo(text, tag), end]);
  else if (setUp !== null) spans.push([setUp.start, endOf(text, setUp)]);
  return spans;
}

/** Just past what a start tag says: a space before its end goes when the tag is opened for something. */
const saidUpTo = (text: string, { start, end, empty }: TagRecord): number =>
  start + text.slice(start, end - (empty ? 2 : 1)).trimEnd().length;

/** What the sheet's properties say, less the mark that it is sifted where that is read back by itself; '' for nothing. */
export function propertiesOf(text: string, { sifted }: Pick<SkeletonCuts, 'sifted'>): string {
  const head = findTag(text, 'sheetData')?.start ?? text.length;
  const tag = findTag(text, 'sheetPr', 0, head);
  if (tag === null) return '';
  const mark = sifted?.filterMode ? attributeSpan(text, tag, 'filterMode') : null;
  const inner = innerOf(text, tag);
  if (inner.trim() === '' && tag.attrs.size === (mark === null ? 0 : 1)) return '';
  // However it closes: what was the only thing in it may have been taken out.
  const close = saidUpTo(text, tag);
  const [from, to] = mark ?? [close, close];
  return `${text.slice(tag.start, from)}${text.slice(to, close)}>${inner}`;
}
