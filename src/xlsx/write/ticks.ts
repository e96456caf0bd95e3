/**
 * Tick boxes: cells that show a box, ticked for TRUE. A box belongs to a cell's format, which names by number one of the
 * workbook's feature complements; a part of its own says which complements are tick boxes.
 */
import { attr, findTag, findTags } from '../read/tags.ts';
import type { TagRecord } from '../read/types.ts';
import { closeOf } from './elements.ts';
import { prefixOf, withColon } from './splice.ts';

export const BAG_PART = 'xl/featurePropertyBag/featurePropertyBag.xml';
export const BAG_REL = 'http://schemas.microsoft.com/office/2022/11/relationships/FeaturePropertyBag';
export const BAG_TYPE = 'application/vnd.ms-excel.featurepropertybag+xml';
export const BAG_NS = 'http://schemas.microsoft.com/office/spreadsheetml/2022/featurepropertybag';
export const EXT_URI = '{C7286773-470A-42A8-94C5-96B5CB345126}';

/** The part that Excel writes with a workbook's first tick box: its complement 0 is one. */
export const FIRST_BAGS = [
  '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\r\n',
  `<FeaturePropertyBags xmlns="${BAG_NS}">`,
  '<bag type="Checkbox"/>',
  '<bag type="XFControls"><bagId k="CellControl">0</bagId></bag>',
  '<bag type="XFComplement"><bagId k="XFControls">1</bagId></bag>',
  '<bag type="XFComplements" extRef="XFComplementsMapperExtRef">',
  '<a k="MappedFeaturePropertyBags"><bagId>2</bagId></a></bag>',
  '</FeaturePropertyBags>',
].join('');

// ---- Which complements are tick boxes -------------------------------------------------------------------------------

type Bag = {
  readonly type: string;
  /** The other bags it names, by key. */
  readonly refs: ReadonlyMap<string, number>;
  /** The bags its list maps, in order. */
  readonly list: readonly number[];
};

const BAG_ID = /<(?:[\w.-]+:)?bagId(?: k="([^"]*)")?>\s*(\d+)\s*<\//g;
const MAPPED = /<((?:[\w.-]+:)?a) k="MappedFeaturePropertyBags">([\s\S]*?)<\/\1>/g;

/** The bags of a part; each is known by its place. */
function bagsIn(text: string): readonly Bag[] {
  return findTags(text, 'bag').map(tag => {
    const end = tag.empty ? tag.end : text.indexOf(`</${tag.name}>`, tag.end);
    const inner = end < 0 ? '' : text.slice(tag.end, end);
    const refs = Array.from(inner.matchAll(BAG_ID)).filter(([, key]) => key !== undefined);
    return {
      type: attr(tag, 'type') ?? '',
      refs: new Map(refs.map(([, key, id]) => [key!, Number(id)])),
      list: Array.from(inner.matchAll(MAPPED)).flatMap(([, , items]) =>
        Array.from(items!.matchAll(BAG_ID))
          .filter(([, key]) => key === undefined)
          .map(([, , id]) => Number(id)),
      ),
    };
  });
}

/** The numbers of the complements that are tick boxes. */
export function tickComplements(text: string | null | undefined): ReadonlySet<number> {
  const bags = text ? bagsIn(text) : [];
  /** The bag of that type that a bag names under a key. */
  const named = (bag: Bag | undefined, key: string, type: string): Bag | undefined => {
    const found = bags[bag?.refs.get(key) ?? -1];
    return found?.type === type ? found : undefined;
  };
  const ticks = new Set<number>();
  for (const [place, id] of (bags.find(bag => bag.type === 'XFComplements')?.list ?? []).entries()) {
    const complement = bags[id]?.type === 'XFComplement' ? bags[id] : undefined;
    if (named(named(complement, 'XFControls', 'XFControls'), 'CellControl', 'Checkbox')) ticks.add(place);
  }
  return ticks;
}

// ---- The mark in a cell format --------------------------------------------------------------------------------------

const tickIn = (text: string, from: number, to: number): TagRecord | undefined =>
  findTags(text, 'ext', from, to).find(tag => attr(tag, 'uri') === EXT_URI);

/**
 * The inner markup with the tick box of a complement. The mark goes after everything else, as the last extension where
 * the format has others, since a format holds one list of them.
 */
export function withTick(inner: string, n: number, prefix = ''): string {
  const clean = withoutTick(inner);
  const list = findTag(clean, 'extLst');
  const p = withColon(list === null ? prefix : prefixOf(list.name));
  const mark = `<${p}ext uri="${EXT_URI}" xmlns:xfpb="${BAG_NS}"><xfpb:xfComplement i="${n}"/></${p}ext>`;
  const close = list === null || list.empty ? null : closeOf(clean, list);
  if (close !== null) return clean.slice(0, close.at) + mark + clean.slice(close.at);
  const whole = `<${p}extLst>${mark}</${p}extLst>`;
  return list?.empty ? clean.slice(0, list.start) + whole + clean.slice(list.end) : clean + whole;
}

/** The inner markup without a tick box; a list of extensions that held nothing else goes too. */
export function withoutTick(inner: string | null | undefined): string {
  if (!inner) return '';
  const list = findTag(inner, 'extLst');
  const close = list === null || list.empty ? null : closeOf(inner, list);
  if (list === null || close === null) return inner;
  const tick = tickIn(inner, list.end, close.at);
  const tickClose = tick === undefined ? null : closeOf(inner, tick);
  if (tick === undefined || tickClose === null) return inner;
  const rest = inner.slice(list.end, tick.start) + inner.slice(tickClose.end, close.at);
  if (rest.trim() === '') return inner.slice(0, list.start) + inner.slice(close.end);
  return inner.slice(0, tick.start) + inner.slice(tickClose.end);
}
