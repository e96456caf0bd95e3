/**
 * Rules as their own markup, where a sheet keeps them: those for colours among the elements after its cells, and what Excel
 * keeps of both sorts in the extension list.
 */
import { attr, findTag, findTags, findTagsAmong, numberAttr } from '../read/tags.ts';
import type { Area, Splice } from '../read/types.ts';
import { closeOf, endOf } from '../write/elements.ts';
import { topLevel, withElement } from '../write/sheetxml.ts';
import { anchoredItem, areasOf } from '../write/shiftrules.ts';
import { applySplices, prefixOf, tagWithAttr, withColon } from '../write/splice.ts';

type ItemName = 'conditionalFormatting' | 'dataValidation' | 'sparklineGroup';

/** The rules for colours that stand from a place after the cells on, the sheet's own before those of the extension. */
export const colourItems = (text: string, from: number): readonly string[] =>
  findTagsAmong(text, COLOURS, from).map(tag => text.slice(tag.start, endOf(text, tag)));

const COLOURS: ReadonlySet<string> = new Set(['conditionalFormatting']);

/** One that the extension keeps names its cells in an element. */
export const isLater = (item: string): boolean => attr(findTag(item, 'conditionalFormatting'), 'sqref') === null;

const anchored = (item: string): ReturnType<typeof anchoredItem> => {
  const tag = findTag(item, 'conditionalFormatting');
  return tag && anchoredItem(item, tag);
};

/** The cells that a rule for colours lies on. */
export const areasOfItem = (item: string): readonly Area[] => areasOf(anchored(item)?.sqref.text ?? '');

export const formulasOfItem = (item: string): readonly string[] =>
  anchored(item)?.formulas.map(({ text }) => text) ?? [];

const PRIORITY = /(<[\w:]*cfRule\b[^>]*?\spriority=)(["'])\d+\2/g;

/** What it says, wherever it stands among the others. */
export const sansPriority = (item: string): string => item.replace(PRIORITY, '$1$2$2');

/** A rule for a sheet that has others, which come first. The extension's finer settings stay with the sheet it is from. */
export function newItem(item: string, others: readonly string[]): string {
  let last = 0;
  for (const other of others) {
    for (const rule of findTags(other, 'cfRule')) last = Math.max(last, numberAttr(rule, 'priority') ?? 0);
  }
  const own = findTags(item, 'extLst').map(tag => ({ at: tag.start, end: endOf(item, tag), insert: '' }));
  return applySplices(item, own, 'rule').replace(PRIORITY, (_, before, quote) => `${before}${quote}${++last}${quote}`);
}

/** The sheet with these rules for colours in place of its own. */
export function withColours(around: string, items: readonly string[]): string {
  const own = topLevel(around).filter(({ local }) => local === 'conditionalFormatting');
  const [first, second, last] = [own[0], own[1], own.at(-1)];
  // They stand apart as they did.
  const gap = first && second ? around.slice(first.end, second.start) : '';
  const made = items.filter(item => !isLater(item)).join(gap);
  const text =
    first && last
      ? applySplices(around, [{ at: first.start, end: last.end, insert: made }], 'rule')
      : withElement(around, 'conditionalFormatting', made === '' ? null : made);
  return withLaterItems(text, 'conditionalFormatting', items.filter(isLater));
}

/** The sheet with these rules, or groups of sparklines, in its extension. Excel writes no empty list: one left empty goes. */
export function withLaterItems(around: string, local: ItemName, items: readonly string[]): string {
  const lists = topLevel(around).find(one => one.local === 'extLst');
  if (!lists) {
    return items.length === 0
      ? around
      : withElement(around, 'extLst', prefix => {
          const p = withColon(prefix);
          return `<${p}extLst>${newExtension(p, local, items)}</${p}extLst>`;
        });
  }
  const extensions = findTags(around, 'ext', lists.tag.end, lists.end);
  const splices: Splice[] = [];
  let made = items.join('');
  let gone = 0;
  for (const ext of extensions) {
    const end = endOf(around, ext);
    const list = findTag(around, `${local}s`, ext.end, end);
    const close = list && closeOf(around, list);
    if (!list || !close) continue;
    if (made === '') {
      gone++;
      splices.push({ at: ext.start, end, insert: '' });
      continue;
    }
    const head = around.slice(list.start, list.end);
    const counted = list.attrs.has('count') ? tagWithAttr(head, 'count', String(items.length), []) : head;
    splices.push({ at: list.start, end: list.end, insert: counted }, { at: list.end, end: close.at, insert: made });
    made = '';
  }
  if (gone > 0 && gone === extensions.length)
    return applySplices(around, [{ at: lists.start, end: lists.end, insert: '' }], 'rule');
  if (made !== '') {
    const names = Object.keys(URIS);
    const earlier = new Set(names.slice(0, names.indexOf(local)).map(name => `${name}s`));
    const before = extensions.findLast(ext => findTagsAmong(around, earlier, ext.end, endOf(around, ext)).length > 0);
    const at = before ? endOf(around, before) : lists.tag.end;
    splices.push({ at, end: at, insert: newExtension(withColon(prefixOf(lists.tag.name)), local, items) });
  }
  return applySplices(around, splices, 'rule');
}

const LATER = 'http://schemas.microsoft.com/office/spreadsheetml/2009/9/main';
const CELLS_OF_LATER = 'http://schemas.microsoft.com/office/excel/2006/main';
/** In Excel's order. */
const URIS: { readonly [local in ItemName]: string } = {
  conditionalFormatting: '{78C0D931-6437-407d-A8EE-F0AAD7539E65}',
  dataValidation: '{CCE6A557-97BC-4b89-ADB6-D9C93CAAB3DF}',
  sparklineGroup: '{05C60535-1F16-4fd2-B633-F4F36F0B64E0}',
};

/** An extension for rules that come to stand where the one they were in went with its last cells. */
function newExtension(p: string, local: ItemName, items: readonly string[]): string {
  const own = prefixOf(findTag(items[0]!, local)!.name);
  const made = items.join('');
  const count = local === 'dataValidation' ? ` count="${items.length}"` : '';
  const cells = made.includes(' xmlns:xm=') ? '' : ` xmlns:xm="${CELLS_OF_LATER}"`;
  const list = `${withColon(own)}${local}s`;
  const bound = `xmlns${own === '' ? '' : ':'}${own}="${LATER}"`;
  return `<${p}ext uri="${URIS[local]}" ${bound}><${list}${cells}${count}>${made}</${list}></${p}ext>`;
}
