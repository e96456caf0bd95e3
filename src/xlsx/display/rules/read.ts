/**
 * A sheet's colour rules as its part keeps them. They stand in two places: the elements of 2007, and an extension of
 * 2010 for what those cannot say: the finer settings of data bars, which belong to a rule of 2007, and icon sets of their
 * own. Both are joined here into one list. What cannot be read is left out.
 */

import { cornerOf } from '../../read/areas.ts';
import { parseRange } from '../../read/sheet.ts';
import { colourOf } from '../../read/strings.ts';
import {
  attr,
  decodeText,
  findTag,
  findTags,
  flagAttr,
  isOn,
  isTrue,
  items,
  numberAttr,
  readTag,
} from '../../read/tags.ts';
import type { Area, Region, TagRecord } from '../../read/types.ts';
import { contentOf, pastCells, type Stretch, textIn } from '../markup.ts';
import type { BarSettings, ColourRule, IconSettings, ListedRule, RulePoint } from '../types.ts';

/**
 * Reads every listed rule in full at once, where `listRules` lets a caller put that off until a
 * rule is needed.
 */
export const readRules = (sheetText: string): readonly ColourRule[] => listRules(sheetText).map(rule => rule.whole());

export function listRules(sheetText: string): readonly ListedRule[] {
  const from = pastCells(sheetText);
  // A closed block has at least the sheet's own closing tag after it, so one that runs to the end
  // of the text was never closed and is left out, as is an empty one.
  const blocks = items(sheetText, 'conditionalFormatting', from).filter(
    ({ tag, end }) => !tag.empty && end < sheetText.length,
  );
  // Shared by all blocks of the sheet, so a rule repeated in another block finds its content
  // already read.
  const known = new Map<string, RuleContent>();
  const rules = blocks.flatMap(block => earlierRules(sheetText, block, known));
  // The extension writes its cells as an element inside the block, not as an attribute, so a
  // missing `sqref` attribute marks its blocks.
  const later = blocks.filter(({ tag }) => attr(tag, 'sqref') === null);
  if (later.length === 0) return rules;
  // Joining needs the `extId` of each rule, which stands inside it, so here all rules are read at
  // once. A sheet without extension blocks has returned above with its plain rules still unread.
  const whole = rules.map(rule => rule.whole());
  return withLater(sheetText, later, whole).map(listed);
}

const listed = (rule: ColourRule): ListedRule => ({
  areas: rule.areas,
  anchor: rule.anchor,
  priority: rule.priority,
  whole: () => rule,
});

/** The blocks of cells in a list parted by white space; a piece that does not read is dropped. */
function areasIn(list: string | null): readonly Area[] {
  // Mostly it is a single one.
  const only = parseRange(list);
  return only ? [only] : (list ?? '').split(/\s+/).flatMap(piece => parseRange(piece) ?? []);
}

const NOWHERE: Stretch = { start: 0, end: 0 };

/** What stands inside a rule. Copying cells about leaves a sheet with the same rule thousands of times: it is read once. */
type RuleContent = Pick<ColourRule, 'formulas' | 'scale' | 'bar' | 'icons' | 'extId'>;

/** Nothing but formulas, as in nearly every rule. */
const FORMULAS = /^(?:<formula>[^<]*<\/formula>)*$/;

/**
 * Takes the short way by splitting when there is nothing inside but formulas, or nothing at all,
 * and otherwise searches for each kind of element. The result depends on `type` too, since bars
 * and icons are read only for their own kind.
 */
function contentAt(text: string, type: string | null, inside: Stretch): RuleContent {
  const own = text.slice(inside.start, inside.end);
  if (FORMULAS.test(own)) {
    // The text ends with a closing tag, so the last piece is empty and is cut off: two formulas
    // split into three pieces, of which two stay.
    const formulas = own.split('</formula>').slice(0, -1);
    const read = formulas.map(formula => decodeText(formula.slice('<formula>'.length)));
    return { formulas: read, scale: null, bar: null, icons: null, extId: null };
  }
  return {
    formulas: findTags(text, 'formula', inside.start, inside.end).map(formula => {
      // A formula without content still gives an empty text, so that a second formula keeps its
      // place as number 1.
      const { start, end } = contentOf(text, formula, inside.end) ?? NOWHERE;
      return decodeText(text.slice(start, end));
    }),
    scale: scaleOf(text, inside),
    bar: type === 'dataBar' ? barOf(text, inside) : null,
    icons: type === 'iconSet' ? iconsOf(text, inside) : null,
    extId: textIn(text, 'id', inside)?.trim() || null,
  };
}

/** A rule with nothing but formulas, as nearly all are written; the number is its priority. */
const PLAIN =
  /<cfRule(?: [\w:]+="[^"<>]*")*? priority="(\d+)"(?: [\w:]+="[^"<>]*")*(?:\/>|>(?:<formula>[^<]*<\/formula>)*<\/cfRule>)/y;

/**
 * Steps from one plain rule to the next and notes only place and priority, leaving the rest to
 * `whole`. A single rule that is not plain, or white space between two, drops what was gathered
 * and has the whole block searched and read at once.
 */
function earlierRules(text: string, block: Region, known: Map<string, RuleContent>): readonly ListedRule[] {
  const areas = areasIn(attr(block.tag, 'sqref'));
  if (areas.length === 0) return [];
  const anchor = cornerOf(areas);
  const ruleAt = (tag: TagRecord): ColourRule => ruleOf(text, tag, block.end, { areas, anchor }, known);
  const rules: ListedRule[] = [];
  for (let at = block.start; at < block.end; at = PLAIN.lastIndex) {
    // The pattern matches only exactly at `lastIndex`, and the loop goes on from where the match
    // ended. The pattern is shared by all calls, so the index must be set before each use.
    PLAIN.lastIndex = at;
    const plain = PLAIN.exec(text);
    if (plain === null) return findTags(text, 'cfRule', block.start, block.end).map(tag => listed(ruleAt(tag)));
    const start = at;
    let rule: ColourRule | null = null;
    // Reads the tag again from its place in the text on the first call and keeps the rule for
    // later ones.
    const whole = (): ColourRule => (rule ??= ruleAt(readTag(text, start)!));
    rules.push({ areas, anchor, priority: Number(plain[1]), whole });
  }
  return rules;
}

function ruleOf(
  text: string,
  tag: TagRecord,
  end: number,
  place: Pick<ColourRule, 'areas' | 'anchor'>,
  known: Map<string, RuleContent>,
): ColourRule {
  const inside = contentOf(text, tag, end) ?? NOWHERE;
  const type = attr(tag, 'type');
  // The type belongs to the key because the same inner text reads differently under another type.
  // Attributes such as priority and format stay out of it and are read for each rule, so rules may
  // share one content object.
  const key = `${type} ${text.slice(inside.start, inside.end)}`;
  const content = known.get(key) ?? contentAt(text, type, inside);
  known.set(key, content);
  return {
    ...place,
    type,
    priority: numberAttr(tag, 'priority') ?? 0,
    stopIfTrue: flagAttr(tag, 'stopIfTrue'),
    dxfId: numberAttr(tag, 'dxfId'),
    operator: attr(tag, 'operator'),
    rank: numberAttr(tag, 'rank'),
    percent: flagAttr(tag, 'percent'),
    bottom: flagAttr(tag, 'bottom'),
    aboveAverage: isOn(attr(tag, 'aboveAverage')),
    equalAverage: flagAttr(tag, 'equalAverage'),
    stdDev: numberAttr(tag, 'stdDev'),
    ...content,
  };
}

/** The most icons of a set. */
const MOST_POINTS = 5;

/**
 * Stops one past the largest set, so an overlong list is not read to its end and still shows by
 * its count of six that it is too long. The value may be an attribute or, as the extension writes
 * it, an `f` element inside.
 */
const pointsOf = (text: string, { start, end }: Stretch): readonly RulePoint[] =>
  items(text, 'cfvo', start, end, MOST_POINTS + 1).map(({ tag }) => {
    const inside = contentOf(text, tag, end);
    return {
      type: attr(tag, 'type'),
      val: attr(tag, 'val') ?? (inside === null ? null : textIn(text, 'f', inside)),
      gte: isOn(attr(tag, 'gte')),
    };
  });

/**
 * Points and colours are two lists matched by position only. Their counts are not compared here.
 */
function scaleOf(text: string, { start, end }: Stretch): ColourRule['scale'] {
  const tag = findTag(text, 'colorScale', start, end);
  if (tag === null) return null;
  const inside = contentOf(text, tag, end) ?? NOWHERE;
  return {
    points: items(text, 'cfvo', inside.start, inside.end, MOST_POINTS + 1).map(({ tag: point }) => ({
      type: attr(point, 'type'),
      val: attr(point, 'val'),
    })),
    colors: items(text, 'color', inside.start, inside.end, MOST_POINTS + 1).map(({ tag: colour }) => colourOf(colour)),
  };
}

/**
 * The lengths are percentages of the cell's width, 10 and 90 where none are written. The settings
 * from `gradient` down cannot be said in this element and get fixed values, which `laterBar`
 * replaces when the extension has a twin.
 */
function barOf(text: string, { start, end }: Stretch): BarSettings | null {
  const tag = findTag(text, 'dataBar', start, end);
  const inside = contentOf(text, tag, end);
  if (inside === null) return null;
  return {
    points: pointsOf(text, inside),
    color: colourOf(findTag(text, 'color', inside.start, inside.end)),
    minLength: numberAttr(tag, 'minLength') ?? 10,
    maxLength: numberAttr(tag, 'maxLength') ?? 90,
    showValue: isOn(attr(tag, 'showValue')),
    gradient: true,
    border: false,
    direction: 'context',
    axis: 'automatic',
    borderColor: null,
    negativeColor: null,
    negativeBorderColor: null,
    negativeSame: true,
    negativeBorderSame: true,
    axisColor: null,
    later: false,
  };
}

function iconsOf(text: string, { start, end }: Stretch): IconSettings | null {
  const tag = findTag(text, 'iconSet', start, end);
  if (tag === null) return null;
  // `isOn` takes a missing attribute for true, which is right for `showValue` but would turn round
  // every set that does not mention `reverse`. Hence the test for null.
  const reverse = attr(tag, 'reverse');
  return {
    set: attr(tag, 'iconSet') ?? '3TrafficLights1',
    points: pointsOf(text, contentOf(text, tag, end) ?? NOWHERE),
    showValue: isOn(attr(tag, 'showValue')),
    reverse: reverse !== null && isOn(reverse),
    custom: null,
  };
}

// ---- The extension of 2010 ------------------------------------------------------------------------------------------

/** The rules with what the extension's blocks say of them, then the icon sets that stand only there. */
function withLater(text: string, blocks: readonly Region[], rules: readonly ColourRule[]): readonly ColourRule[] {
  const joined = [...rules];
  const places = new Map<string, number>();
  // Where two rules carry the same id, the first keeps it. Ids are compared letter by letter, case
  // included.
  for (const [place, { extId }] of rules.entries()) if (extId !== null && !places.has(extId)) places.set(extId, place);

  for (const block of blocks) {
    const areas = areasIn(textIn(text, 'sqref', block));
    for (const tag of findTags(text, 'cfRule', block.start, block.end)) {
      const inside = contentOf(text, tag, block.end);
      if (inside === null) continue;
      const id = attr(tag, 'id');
      const place = id === null ? undefined : places.get(id);
      const twin = place === undefined ? undefined : joined[place];
      const type = attr(tag, 'type');
      if (type === 'dataBar' && place !== undefined && twin?.bar) {
        // Replaced at its own place, so cells, priority and the index in `places` stay valid. A
        // bar of the extension without such a twin is passed over.
        joined[place] = { ...twin, bar: laterBar(text, inside, twin.bar) };
      } else if (type === 'iconSet' && twin === undefined && areas.length > 0) {
        // Only a set without an earlier twin is added, and only with cells, as its anchor is
        // worked out from them. It goes to the end of the list; `makeRules` sorts by priority
        // afterwards.
        const icons = laterIcons(text, inside);
        if (icons !== null) joined.push(iconRule(areas, numberAttr(tag, 'priority') ?? 0, id, icons));
      }
    }
  }
  return joined;
}

/**
 * Lays the extension's settings over the earlier bar. `color` and `showValue` are kept from it,
 * and so are the points unless exactly two new ones are given. Lengths not written here go back to
 * 10 and 90, whatever the earlier rule said.
 */
function laterBar(text: string, { start, end }: Stretch, bar: BarSettings): BarSettings {
  const tag = findTag(text, 'dataBar', start, end);
  if (tag === null) return bar;
  const inside = contentOf(text, tag, end) ?? NOWHERE;
  const points = pointsOf(text, inside);
  // The value for a missing attribute differs by name, so each call passes its own: a negative bar
  // has its own colour unless told otherwise, but shares the border colour.
  const flag = (name: string, absent: boolean): boolean => {
    const written = attr(tag, name);
    return written === null ? absent : isTrue(written);
  };
  const colour = (local: string) => colourOf(findTag(text, local, inside.start, inside.end));
  return {
    ...bar,
    points: points.length === 2 ? points : bar.points,
    minLength: numberAttr(tag, 'minLength') ?? 10,
    maxLength: numberAttr(tag, 'maxLength') ?? 90,
    gradient: flag('gradient', true),
    border: flag('border', false),
    direction: attr(tag, 'direction') ?? 'context',
    axis: attr(tag, 'axisPosition') ?? 'automatic',
    borderColor: colour('borderColor'),
    negativeColor: colour('negativeFillColor'),
    negativeBorderColor: colour('negativeBorderColor'),
    negativeSame: flag('negativeBarColorSameAsPositive', false),
    negativeBorderSame: flag('negativeBarBorderColorSameAsPositive', true),
    axisColor: colour('axisColor'),
    later: true,
  };
}

function laterIcons(text: string, stretch: Stretch): IconSettings | null {
  const icons = iconsOf(text, stretch);
  const tag = findTag(text, 'iconSet', stretch.start, stretch.end);
  if (icons === null || !flagAttr(tag, 'custom')) return icons;
  const { start, end } = contentOf(text, tag, stretch.end) ?? NOWHERE;
  // The icons are listed in the order of the points, so none may be dropped: the position says
  // which cut an icon belongs to.
  const custom = findTags(text, 'cfIcon', start, end).map(icon => ({
    set: attr(icon, 'iconSet'),
    id: numberAttr(icon, 'iconId') ?? 0,
  }));
  return { ...icons, custom };
}

/**
 * Builds a rule that `ruleOf` never saw, with the values it would give for missing attributes;
 * `aboveAverage` is therefore true. It needs no format, since an icon set draws its own mark.
 */
const iconRule = (areas: readonly Area[], priority: number, extId: string | null, icons: IconSettings): ColourRule => ({
  areas,
  anchor: cornerOf(areas),
  type: 'iconSet',
  priority,
  stopIfTrue: false,
  dxfId: null,
  operator: null,
  rank: null,
  percent: false,
  bottom: false,
  aboveAverage: true,
  equalAverage: false,
  stdDev: null,
  formulas: [],
  scale: null,
  bar: null,
  icons,
  extId,
});
