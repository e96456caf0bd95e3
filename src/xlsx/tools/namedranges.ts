/**
 * The workbook's names as the document's own description lists them, under "Named Ranges": nothing reads the list to open
 * the workbook, but Explorer and others show it, and Excel keeps it true.
 */
import { parse } from '../formula/parser.ts';
import type { FormulaNode } from '../formula/types.ts';
import { decodeText, findTag, findTags, numberAttr, numberIn } from '../read/tags.ts';
import type { TagRecord } from '../read/types.ts';
import { closeOf, endOf, innerOf } from '../write/elements.ts';
import { writtenName } from '../write/sheetnames.ts';
import { applySplices, attrSplice, encodeFormula, prefixOf, withColon } from '../write/splice.ts';
import type { Splice } from '../write/types.ts';
import { namesIn, shownName } from './names.ts';

const LABEL = 'Named Ranges';

/** Whether a formula names cells of this workbook and works nothing out. */
function isCells(node: FormulaNode): boolean {
  if (node.t === 'union') return node.items.every(isCells);
  return node.t === 'struct' || (node.t === 'ref' && !node.external);
}

/**
 * What a workbook part's names are called there, a sheet's own with the sheet's name. Excel lists those that show and stand
 * for cells: no constant, no formula, nothing of another workbook.
 */
export const namedRangeTitles = (workbook: string, sheets: readonly string[]): readonly string[] =>
  namesIn(workbook).flatMap(({ name, scope, hidden, text }) => {
    const stands = hidden ? null : parse(`(${text})`);
    if (!stands?.ok || !isCells(stands.ast)) return [];
    const sheet = sheets[scope];
    return [sheet === undefined ? shownName(name) : `${writtenName(sheet)}!${shownName(name)}`];
  });

/** A vector of the description, its items with their texts. */
type Vector = { readonly tag: TagRecord; readonly items: readonly TagRecord[] };

function vectorIn(text: string, holder: string, item: string): Vector | null {
  const outer = findTag(text, holder);
  const tag = outer && !outer.empty ? findTag(text, 'vector', outer.end, endOf(text, outer)) : null;
  const close = tag && !tag.empty ? closeOf(text, tag) : null;
  return tag && close ? { tag, items: findTags(text, item, tag.end, close.at) } : null;
}

/** A heading and its titles, with where the pair of elements that stands for them lies, the number in it, and the titles. */
type Group = {
  readonly label: string;
  readonly titles: readonly string[];
  readonly pair: Span;
  readonly count: Span;
  readonly listed: Span;
};

type Span = Pick<Splice, 'at' | 'end'>;

type Listed = { readonly pairs: Vector; readonly titles: Vector; readonly groups: readonly Group[] };

const saysItsSize = ({ tag, items }: Vector): boolean =>
  !tag.attrs.has('size') || numberAttr(tag, 'size') === items.length;

/** Just past one of a vector's items, or where its first would stand. */
const pastItem = (text: string, { tag, items }: Vector, at: number): number => {
  const item = items[at];
  return item === undefined ? tag.end : endOf(text, item);
};

/** Null for a description that does not keep its list as Excel does. */
function listed(text: string): Listed | null {
  const pairs = vectorIn(text, 'HeadingPairs', 'variant');
  const titles = vectorIn(text, 'TitlesOfParts', 'lpstr');
  if (!pairs || !titles || ![pairs, titles].every(saysItsSize)) return null;
  const all = titles.items.map(tag => decodeText(innerOf(text, tag)));
  const groups: Group[] = [];
  let next = 0;
  for (let at = 0; at < pairs.items.length; at += 2) {
    const [first, second] = [pairs.items[at], pairs.items[at + 1]];
    const label = first && findTag(text, 'lpstr', first.end, endOf(text, first));
    const number = second && findTag(text, 'i4', second.end, endOf(text, second));
    const count = number ? numberIn(innerOf(text, number)) : null;
    if (!first || !second || !label || !number || count === null) return null;
    const before = pastItem(text, titles, next - 1);
    groups.push({
      label: decodeText(innerOf(text, label)),
      titles: all.slice(next, next + count),
      pair: { at: first.start, end: endOf(text, second) },
      count: { at: number.end, end: number.end + innerOf(text, number).length },
      listed:
        count === 0
          ? { at: before, end: before }
          : { at: titles.items[next]?.start ?? before, end: pastItem(text, titles, next + count - 1) },
    });
    next += count;
  }
  return next === all.length ? { pairs, titles, groups } : null;
}

/** The names that the description lists; none where it has no list that reads. */
export const appTitles = (text: string): readonly string[] =>
  listed(text)?.groups.find(({ label }) => label === LABEL)?.titles ?? [];

/** The description with these names listed, the very text where they are listed already; null where it has no such list. */
export function withNamedRanges(text: string, names: readonly string[]): string | null {
  const found = listed(text);
  if (found === null) return null;
  const { pairs, titles, groups } = found;
  const own = groups.find(({ label }) => label === LABEL);
  if ((own?.titles ?? []).join('\n') === names.join('\n') && (own !== undefined) === names.length > 0) return text;
  const p = withColon(prefixOf(pairs.tag.name));
  const variant = (inner: string): string => `<${p}variant>${inner}</${p}variant>`;
  const made = variant(`<${p}lpstr>${LABEL}</${p}lpstr>`) + variant(`<${p}i4>${names.length}</${p}i4>`);
  const title = `${withColon(prefixOf(titles.tag.name))}lpstr`;
  const insert = names.map(one => `<${title}>${encodeFormula(one)}</${title}>`).join('');
  const [pairsEnd, titlesEnd] = [pairs, titles].map(vector => pastItem(text, vector, vector.items.length - 1)) as [
    number,
    number,
  ];
  const count = groups.length + (own ? 0 : 1) - (names.length === 0 ? 1 : 0);
  // All else between the elements stays, white space too.
  return applySplices(
    text,
    [
      ...attrSplice(text, pairs.tag, 'size', String(2 * count)),
      own === undefined
        ? { at: pairsEnd, end: pairsEnd, insert: made }
        : names.length === 0
          ? { ...own.pair, insert: '' }
          : { ...own.count, insert: String(names.length) },
      ...attrSplice(text, titles.tag, 'size', String(titles.items.length - (own?.titles.length ?? 0) + names.length)),
      { ...(own?.listed ?? { at: titlesEnd, end: titlesEnd }), insert },
    ],
    'document',
  );
}
