/**
 * Formats read back: the stylesheet was only appended to; a cell, row or column looks as the standing changes ask and
 * otherwise as it did; a sheet's columns are as they were but for what was changed of them.
 *
 * Everything is read from the new stylesheet by the style reader, never through the writer that made it.
 */
import type { StyledLines } from '../rail/types/questions.ts';
import { hyperlinkStyle, readStyles } from '../read/styles.ts';
import { attr, findTag, findTags, isTrue, numberAttr, numberIn, readTag } from '../read/tags.ts';
import type { AlignmentFacts, BorderSide, CellFormat, FontFacts, TagRecord } from '../read/types.ts';
import { colName, MAX_COL } from '../read/view.ts';
import { familyOf } from '../write/fontfamilies.ts';
import { withoutTick } from '../write/ticks.ts';
import type { AlignChange, BorderLine, FontChange, StyleNeed } from '../write/types.ts';
import { attrsBut, childrenIn, cutOut, endOf, innerOf, type Span, spanAt } from './text.ts';
import type { LookRequest, Looks, SheetWants, SideLooks } from './types.ts';

// ---- The stylesheet, only appended to -----------------------------------------------------------------------------------

/** The stylesheet's lists in the order they are checked. */
const STYLE_LISTS: readonly { readonly list: string; readonly item: string; readonly mayBeNew: boolean }[] = [
  { list: 'numFmts', item: 'numFmt', mayBeNew: true },
  { list: 'fonts', item: 'font', mayBeNew: false },
  { list: 'fills', item: 'fill', mayBeNew: false },
  { list: 'borders', item: 'border', mayBeNew: false },
  { list: 'cellStyleXfs', item: 'xf', mayBeNew: true },
  { list: 'cellXfs', item: 'xf', mayBeNew: false },
  { list: 'dxfs', item: 'dxf', mayBeNew: true },
];

/**
 * One list of the stylesheet, kept both as text and as items. Anything between the tags that is
 * not an item is in inner but not in items, and comparing the two is how strays are found.
 */
type ListTexts = {
  readonly tag: TagRecord;
  /** Just past its close tag. */
  readonly end: number;
  /** Everything between its tags. */
  readonly inner: string;
  /**
   * In the order written. For fonts, fills, borders and cell formats the place in the list, from
   * 0, is the number by which others point at an entry.
   */
  readonly items: readonly string[];
};

/** A list of a stylesheet with each item's exact text; null when there is no such list. */
export function itemTexts(text: string, list: string, item: string): ListTexts | null {
  const tag = findTag(text, list);
  if (tag === null) return null;
  const inner = innerOf(text, tag);
  const items = childrenIn(text, tag.end, tag.end + inner.length).filter(child => child.tag.local === item);
  return { tag, end: endOf(text, tag), inner, items: items.map(child => child.text) };
}

const countOf = (list: ListTexts): string | null => attr(list.tag, 'count');

/**
 * Takes each list in turn, asks that it be the old one with entries added at its end, and notes
 * where it stands in both texts. At last the texts without those lists have to be the same. The
 * first problem found is returned, and null means none.
 */
export function stylesheetProblem(was: string, now: string): string | null {
  const cuts = { was: [] as Span[], now: [] as Span[] };
  for (const { list, item, mayBeNew } of STYLE_LISTS) {
    const before = itemTexts(was, list, item);
    const after = itemTexts(now, list, item);
    if (after === null) {
      if (before !== null) return `its ${list} went`;
      continue;
    }
    // Fonts, fills, borders and cell formats have to be there already; number formats, style
    // formats and dxfs may get their list now.
    if (before === null && !mayBeNew) return `it has ${list} it did not have`;
    const count = countOf(after);
    // A count that the file gave may not be dropped. One that it did not give may be added, and
    // then has to be right.
    if (count === null && before !== null && countOf(before) !== null) return `its ${list} changed`;
    // A list that nobody touched may say what it likes of itself, as other programs' do.
    const touched = before?.inner !== after.inner || countOf(before) !== count;
    // A file may come with count="3" over four fonts and pass while nobody touches the list. Once
    // a font is added, the count has to be 5.
    if (touched && count !== null && count !== String(after.items.length)) {
      return `its ${list} says ${count} and holds ${after.items.length}`;
    }
    if (before === null) {
      // The items joined have to make up the whole inner text, so even a space between them is
      // refused in a new list.
      if (after.inner !== after.items.join('')) return `its new ${list} holds something other than formats`;
      cuts.now.push([after.tag.start, after.end]);
      continue;
    }
    // The tag's name is compared with its prefix, and its attributes without the count, which
    // grows with the list.
    if (before.tag.name !== after.tag.name || attrsBut(before.tag, 'count') !== attrsBut(after.tag, 'count')) {
      return `its ${list} changed`;
    }
    // The old inner text has to stand unchanged at the front, followed by the new items alone.
    // With two fonts before and three now, old text plus the third must equal the new text. This
    // keeps the numbers of old entries good; a list that got shorter fails here, too.
    if (after.inner !== before.inner + after.items.slice(before.items.length).join('')) {
      return `an entry of its ${list} changed, or something other than new entries was added to it`;
    }
    // A format made of one that the file wrote so is written so, too.
    if (after.items.slice(before.items.length).some(switchWrong) && !before.items.some(switchWrong)) {
      return `a new entry of its ${list} has a switch that is neither on nor off`;
    }
    cuts.was.push([before.tag.start, before.end]);
    cuts.now.push([after.tag.start, after.end]);
  }
  // Cell styles follow a rule of their own. If they changed rightly, the call adds their place to
  // cuts; if they did not change, they stay in the text and are compared with the rest.
  const styles = cellStylesProblem(was, now, cuts);
  if (styles !== null) return styles;
  // Names of the lists that the old text had. Both sides use this one set, so they leave the same
  // marks.
  const had = new Set(cuts.was.map(([start]) => readTag(was, start)?.local));
  return marked(was, cuts.was, had) === marked(now, cuts.now, had) ? null : 'something outside its formats changed';
}

/**
 * Looks at the attributes of the entry's own tag: those beginning with "apply" and a capital,
 * quotePrefix and pivotButton. applyFont="yes" is wrong, and an entry without such attributes is
 * right.
 */
const switchWrong = (item: string): boolean =>
  [...(readTag(item, 0)?.attrs ?? [])].some(
    ([name, value]) => /^(?:apply[A-Z]|quotePrefix$|pivotButton$)/.test(name) && !/^(?:0|1|true|false)$/.test(value),
  );

/** The text without its lists, each that stood there before leaving a mark in its place. */
function marked(text: string, spans: readonly Span[], had: ReadonlySet<string | undefined>): string {
  // The places were gathered in the order of checking, with cell styles last although they may
  // stand before dxfs, and the slicing below needs them in the order of the text.
  const order = [...spans].sort((a, b) => a[0] - b[0]);
  let at = 0;
  let rest = '';
  for (const [start, end] of order) {
    const local = readTag(text, start)?.local;
    // The mark shows a list that moved to another place. A new list leaves none, because the old
    // text has nothing there to match it. A zero character is not allowed in XML, so a mark cannot
    // be mistaken for the file's own text.
    rest += text.slice(at, start) + (had.has(local) ? `\0${local}\0` : '');
    at = end;
  }
  return rest + text.slice(at);
}

/**
 * The whole entry has to be written just so: these three attributes in this order, with or without
 * a prefix, and closed at once.
 */
const HYPERLINK = /^<(?:[\w.-]+:)?cellStyle name="Hyperlink" xfId="\d+" builtinId="8"\/>$/;
/** The style of every cell without another, which a list made for the first link begins with. */
const NORMAL = /^<(?:[\w.-]+:)?cellStyle name="Normal" xfId="0" builtinId="0"\/>$/;

/**
 * Allows one change, the Hyperlink style put in where there was none. Null means the styles are
 * right.
 */
function cellStylesProblem(was: string, now: string, cuts: { was: Span[]; now: Span[] }): string | null {
  const before = itemTexts(was, 'cellStyles', 'cellStyle');
  const after = itemTexts(now, 'cellStyles', 'cellStyle');
  if (after === null) return before === null ? null : 'its cell styles went';
  // Nothing is cut here, so the list's own tag is still compared with everything outside the
  // formats.
  if (before?.inner === after.inner) return null;
  const had = before?.items ?? [];
  const known = new Set(had);
  // Entries that were not there before. Where the file had no styles at all, a Normal entry may
  // come along with the link's and is not counted.
  const fresh = after.items.filter(item => !known.has(item) && !(had.length === 0 && NORMAL.test(item)));
  const [made] = fresh;
  const rest = after.items.filter(item => known.has(item));
  const hasOne = findTags(before?.inner ?? '', 'cellStyle').some(tag => attr(tag, 'builtinId') === '8');
  // One new entry, of the right form, in a list that had no style with builtinId 8, and the old
  // entries all there in their order. Unlike in the other lists, the new entry may stand anywhere
  // among them.
  if (fresh.length !== 1 || !HYPERLINK.test(made ?? '') || hasOne || rest.join('\0') !== had.join('\0')) {
    return 'its cell styles changed in more than the Hyperlink style put in';
  }
  const count = countOf(after);
  if (count !== null && count !== String(after.items.length)) {
    return `its cellStyles says ${count} and holds ${after.items.length}`;
  }
  if (before !== null) cuts.was.push([before.tag.start, before.end]);
  cuts.now.push([after.tag.start, after.end]);
  return null;
}

// ---- The looks of one check ---------------------------------------------------------------------------------------------

export const looksOf = (text: string): SideLooks => ({
  facts: readStyles(text),
  xfs: itemTexts(text, 'cellXfs', 'xf')?.items ?? [],
  fonts: itemTexts(text, 'fonts', 'font')?.items ?? [],
});

/** Both stylesheets, read once; the very same record where nothing changed. */
export function bothLooks(was: string, now: string, ticks: ReadonlySet<number>): Looks {
  const before = looksOf(was);
  return { before, after: was === now ? before : looksOf(now), ticks, answers: new Map() };
}

type Child = { readonly local: string; readonly text: string };

/** An element's child elements in order; none for an empty element. */
function childrenOf(element: string): Child[] {
  // The text may have something before the element, so its first tag is looked for and not taken
  // to start at 0.
  const tag = readTag(element, element.indexOf('<'));
  if (tag === null || tag.empty) return [];
  return childrenIn(element, tag.end, tag.end + innerOf(element, tag).length).map(child => ({
    local: child.tag.local,
    text: child.text,
  }));
}

const innerText = (element: string): string => {
  const tag = readTag(element, 0);
  return tag === null ? '' : innerOf(element, tag);
};

/** A look that asks for nothing: the cell has to look as the format it starts from did. */
export const plainLook = (base: number): LookRequest => ({ base, need: {} });

/** What is wrong with the format a cell, row or column has now; null when it is what was asked. */
export function lookProblem(request: LookRequest, got: { readonly s: number } | null, looks: Looks): string | null {
  if (got === null) return 'is missing';
  // The answer hangs on the starting format, the format now and what was asked, and not on the
  // cell. A thousand cells changed alike are therefore judged once.
  const key = `${request.base}|${got.s}|${JSON.stringify(request.need)}`;
  const known = looks.answers.get(key);
  // Null is a kept answer, too, and means the format is right; undefined means it was not judged
  // yet.
  if (known !== undefined) return known;
  const answer = formatProblem(request, got.s, looks);
  looks.answers.set(key, answer);
  return answer;
}

/**
 * False, 0 and an empty text do ask for something: bold set to false asks for the bold to go,
 * while null or undefined leaves it alone.
 */
const asked = (value: unknown): boolean => value !== null && value !== undefined;
const anyAsked = (change: object | null | undefined): boolean => Object.values(change ?? {}).some(asked);

function formatProblem({ base, need }: LookRequest, s: number, looks: Looks): string | null {
  const { before, after, ticks } = looks;
  // A base named in the need goes before the one the cell had. A number that points at no old
  // format is read as format 0.
  const start = need.base ?? base;
  const nowText = after.xfs[s];
  const wasText = before.xfs[start] ?? before.xfs[0];
  if (nowText === undefined) {
    // A workbook without a stylesheet has the one format, which nothing changes.
    return before.xfs.length === 0 && after.xfs.length === 0 && s === start
      ? null
      : 'points at a cell format that is not there';
  }
  if (wasText === undefined) return 'started from a cell format that is not there';
  // This comes before the single checks and covers all that the need does not name. Those below
  // then have to judge just what was set aside here.
  if (ownText(nowText, need) !== ownText(wasText, need)) {
    return 'has a cell format that differs from its own in more than was asked';
  }
  const now = after.facts.xfs[s] as CellFormat;
  const was = (before.facts.xfs[start] ?? before.facts.xfs[0]) as CellFormat;
  // The first check with something to say gives the answer. The order matters for the later ones:
  // fonts of links are judged after the link's style was found in the stylesheet.
  return (
    marksProblem(need, now, ticks) ??
    (need.cellStyle === 'Hyperlink' ? styleProblem(need, now, after) : null) ??
    (anyAsked(need.font) ? fontProblem(need, now, was, looks) : null) ??
    bordersProblem(need, now, was, looks) ??
    alignmentProblem(need.align, now, was) ??
    fillProblem(need.fill, now, after)
  );
}

/** A cell format's text without everything that the need may change of it. */
function ownText(xf: string, need: Partial<StyleNeed>): string {
  // Both formats go through here with the same need, and the two results have to be equal. What
  // the need asks for is left out and judged elsewhere by its value.
  const tag = readTag(xf, 0);
  if (tag === null) return xf;
  const aside = new Set<string>();
  const set = (when: boolean, ...names: readonly string[]): void => {
    if (when) for (const name of names) aside.add(name);
  };
  // Putting on the link's style changes the font and the style number together, so both are set
  // aside even when no font was asked for.
  set(need.cellStyle === 'Hyperlink', 'fontId', 'applyFont', 'xfId');
  set(asked(need.numFmtId), 'numFmtId', 'applyNumberFormat');
  set(anyAsked(need.font), 'fontId', 'applyFont');
  set(asked(need.fill), 'fillId', 'applyFill');
  set(asked(need.quotePrefix), 'quotePrefix');
  set(need.applyBorder === true || bordersAsked(need), 'borderId', 'applyBorder');
  set(anyAsked(need.align), 'applyAlignment');
  const locks = asked(need.locked) || asked(need.hidden);
  set(locks, 'applyProtection');

  let inner = innerText(xf);
  // Cuts out the element whole, with its content, so that one newly made and one that was there
  // before come to the same.
  const drop = (local: string): void => {
    const found = findTag(inner, local);
    if (found !== null) inner = cutOut(inner, [[found.start, endOf(inner, found)]]);
  };
  if (anyAsked(need.align)) drop('alignment');
  if (locks) drop('protection');
  if (asked(need.tick)) inner = withoutTick(inner);
  // Sorted by name, so that the order in which attributes are written makes no difference while
  // their values do.
  const attrs = [...tag.attrs].filter(([name]) => !aside.has(name)).sort(([a], [b]) => (a < b ? -1 : a > b ? 1 : 0));
  return JSON.stringify([attrs, inner]);
}

/**
 * Null counts here, unlike in asked, because it asks for a side's line to be taken away. Only
 * undefined leaves a side alone.
 */
const bordersAsked = ({ border }: Partial<StyleNeed>): boolean =>
  Object.values(border ?? {}).some(side => side !== undefined);

/**
 * Checks the marks that the format itself carries: number format, apostrophe, tick box, and the
 * two of protection. One that was not asked for is passed over, as ownText has compared it or the
 * caller did not change it.
 */
function marksProblem(need: Partial<StyleNeed>, now: CellFormat, ticks: ReadonlySet<number>): string | null {
  if (asked(need.numFmtId) && now.numFmtId !== need.numFmtId) {
    return `has number format ${now.numFmtId}, not ${need.numFmtId}`;
  }
  if (need.quotePrefix === true && !now.quotePrefix) return 'lost the apostrophe it was typed with';
  // A format has a box when its complement is a number of any value, 0 included, so the test is
  // against null.
  if (asked(need.tick) && (now.complement !== null) !== need.tick) {
    return need.tick ? 'has no tick box, though one was put on' : 'still has its tick box, though it was taken away';
  }
  // The box was found by the check before, so complement is a number here. It also has to be one
  // that the workbook's bags explain.
  if (need.tick === true && !ticks.has(now.complement!)) {
    return `has a tick box by the number ${now.complement}, which nothing in the workbook explains`;
  }
  if (asked(need.locked) && now.locked !== need.locked) {
    return need.locked ? 'is not locked, though it was marked so' : 'is locked, though it was marked not to be';
  }
  if (asked(need.hidden) && now.hidden !== need.hidden) {
    return need.hidden
      ? 'does not hide its formula, though it was marked to'
      : 'hides its formula, though it was marked not to';
  }
  return null;
}

function styleProblem(need: Partial<StyleNeed>, now: CellFormat, after: SideLooks): string | null {
  const style = hyperlinkStyle(after.facts);
  if (style === null) return 'is of the Hyperlink style, and the stylesheet has none';
  if (now.xfId !== style.xfId) return `is of cell style ${now.xfId}, not the Hyperlink style (${style.xfId})`;
  // With a font change asked for as well, the format needs a font of its own, and fontProblem
  // compares that with the style's font.
  return !anyAsked(need.font) && now.fontId !== style.fontId ? "does not have the Hyperlink style's font" : null;
}

// ---- Fonts ----------------------------------------------------------------------------------------------------------------

/** The elements of a font that each property sets. */
const FONT_CHILD: { readonly [key in keyof FontChange]-?: readonly string[] } = {
  bold: ['b'],
  italic: ['i'],
  underline: ['u'],
  color: ['color'],
  strike: ['strike'],
  name: ['name', 'scheme', 'family'],
  size: ['sz'],
  vertAlign: ['vertAlign'],
};

const FONT_WORDS: { readonly [key in 'bold' | 'italic' | 'strike' | 'underline']: string } = {
  bold: 'bold',
  italic: 'italic',
  strike: 'struck through',
  underline: 'underlined',
};

function fontProblem(
  need: Partial<StyleNeed>,
  now: CellFormat,
  was: CellFormat,
  { before, after }: Looks,
): string | null {
  const font = after.facts.fonts[now.fontId];
  const text = after.fonts[now.fontId];
  const styled = need.cellStyle === 'Hyperlink' ? hyperlinkStyle(after.facts) : null;
  // A cell made a link starts from the font of the Hyperlink style, which may be new and is
  // therefore looked up in the new stylesheet. Any other starts from the font it had in the old
  // one.
  const from = styled === null ? (before.fonts[was.fontId] ?? before.fonts[0]) : after.fonts[styled.fontId];
  if (font === undefined || text === undefined || from === undefined) return 'points at a font that is not there';

  const change = need.font ?? {};
  // Taken from the table and not from the change, so that the properties are checked in the same
  // order whatever order they were asked in.
  const keys = (Object.keys(FONT_CHILD) as (keyof FontChange)[]).filter(key => asked(change[key]));
  for (const key of keys) {
    const problem = propertyProblem(key, change, font);
    if (problem !== null) return problem;
  }
  // Where familyOf gives null for a name, the family is not checked.
  const family = change.name === undefined ? null : familyOf(change.name);
  if (family !== null && font.family !== family) {
    return `has the family ${font.family ?? 'none'}, and Excel writes ${family} for ${change.name}`;
  }
  // The elements of the properties asked for are put aside and the others must match in text and
  // order. For bold, a font with <b/> and one without it are the same as long as size, name and
  // colour agree; a new name also sets scheme and family aside.
  const set = new Set(keys.flatMap(key => FONT_CHILD[key]));
  const rest = (element: string): string =>
    JSON.stringify(
      childrenOf(element)
        .filter(child => !set.has(child.local))
        .map(child => child.text),
    );
  return rest(text) === rest(from) ? null : 'has a font that differs from its own in more than was asked';
}

function propertyProblem(key: keyof FontChange, change: FontChange, font: FontFacts): string | null {
  switch (key) {
    case 'name':
    case 'size':
    case 'vertAlign': {
      // A font that says nothing of vertAlign stands on the baseline, so asking for "baseline" is
      // met by a missing element.
      const is = key === 'vertAlign' ? (font.vertAlign ?? 'baseline') : font[key];
      if (is === change[key]) return null;
      const has = JSON.stringify([font.name, font.size, font.vertAlign ?? 'baseline']);
      return `has the font ${has}, not ${key} ${change[key]}`;
    }
    case 'color':
      return isColour(font.color, change.color ?? '') ? null : `is not coloured ${change.color}`;
    case 'underline':
      // True asks for a single underline, so a double one does not meet it; false asks for none.
      if (font.underline === (change.underline ? 'single' : null)) return null;
      break;
    default:
      if (font[key] === change[key]) return null;
  }
  // The phrase turns with what was asked: "is not bold" when bold was wanted, "is not unbold" when
  // it should have gone.
  return `is not ${change[key] ? '' : 'un'}${FONT_WORDS[key]}`;
}

/** The colour is these six digits and nothing else. */
const isColour = (colour: object | null, digits: string): boolean =>
  JSON.stringify(colour).toUpperCase() === JSON.stringify({ rgb: `FF${digits}` }).toUpperCase();

// ---- Lines, alignment, fill -------------------------------------------------------------------------------------------------

const SIDES = ['left', 'right', 'top', 'bottom'] as const;

function bordersProblem(
  need: Partial<StyleNeed>,
  now: CellFormat,
  was: CellFormat,
  { before, after }: Looks,
): string | null {
  if (!bordersAsked(need)) return null;
  const border = after.facts.borders[now.borderId];
  if (border === undefined) return 'points at a border that is not there';
  for (const side of SIDES) {
    const change = need.border?.[side];
    // All four sides are compared even when one was asked for. A side left undefined has to keep
    // its old line, read from the old stylesheet, and null wants no line.
    const wanted = change === undefined ? (before.facts.borders[was.borderId]?.[side] ?? null) : lineOf(change);
    const got = JSON.stringify(border[side]);
    if (got !== JSON.stringify(wanted)) return `has the ${side} line ${got}, not ${JSON.stringify(wanted)}`;
  }
  return null;
}

/**
 * The line as the style reader should give it back. Colour 70AD47 is expected as FF70AD47, and a
 * line without a colour as indexed 64.
 */
const lineOf = (line: BorderLine | null): BorderSide | null =>
  line === null
    ? null
    : { style: line.style, color: line.color === null ? { indexed: 64 } : { rgb: `FF${line.color}` } };

type Alignment = { readonly [key in keyof AlignmentFacts]: AlignmentFacts[key] };

/** In the order the phrase names them; "general" and "bottom" are what a cell has without saying so. */
const alignmentOf = (align: Partial<Alignment> | null): object => ({
  horizontal: align?.horizontal === 'general' ? null : (align?.horizontal ?? null),
  vertical: align?.vertical === 'bottom' ? null : (align?.vertical ?? null),
  indent: align?.indent ?? 0,
  shrink: align?.shrink ?? false,
  wrap: align?.wrap ?? false,
  rotation: align?.rotation ?? 0,
});

function alignmentProblem(align: AlignChange | null | undefined, now: CellFormat, was: CellFormat): string | null {
  if (!align || !anyAsked(align)) return null;
  // Properties not asked for are dropped before the merge; a null left in would overwrite what the
  // cell had.
  const given = Object.fromEntries(Object.entries(align).filter(([, value]) => asked(value)));
  const got = JSON.stringify(alignmentOf(now.alignment));
  // A centred cell asked to wrap has to read as centred and wrapped. Both sides go through
  // alignmentOf, so "general" and a missing value are equal.
  const wanted = JSON.stringify(alignmentOf({ ...was.alignment, ...given }));
  return got === wanted ? null : `is aligned ${got}, not ${wanted}`;
}

function fillProblem(fill: string | null | undefined, now: CellFormat, after: SideLooks): string | null {
  if (fill === null || fill === undefined) return null;
  const got = after.facts.fills[now.fillId];
  if (got === undefined) return 'points at a fill that is not there';
  // The word "none" asks for the fill to go; anything else is six digits of a colour, which has to
  // be a solid fill's foreground.
  if (fill === 'none') return got.type === 'none' ? null : 'is still filled';
  return got.type === 'solid' && isColour(got.fg, fill) ? null : `is not filled ${fill}`;
}

// ---- Columns ------------------------------------------------------------------------------------------------------------------

type ColumnRead = { readonly min: number; readonly max: number; readonly attrs: ReadonlyMap<string, string> };

/** The columns that a sheet's text describes, in the order written. */
function colTags(text: string): ColumnRead[] {
  const table = findTag(text, 'sheetData');
  return findTags(text, 'col', 0, table?.start ?? text.length).map(tag => {
    // A missing min is read as 1 and a missing max as min, so a tag without either describes
    // column 1.
    const min = numberAttr(tag, 'min') ?? 1;
    return { min, max: numberAttr(tag, 'max') ?? min, attrs: tag.attrs };
  });
}

type ColumnWants = Pick<SheetWants, 'widths' | 'colLooks' | 'shownCols' | 'colOutline' | 'defaultWidth'>;

/** What is wrong with a sheet's columns; columns are compared where a change stands and at the edges of every span. */
export function columnsProblem(was: string, now: string, wants: ColumnWants, looks: Looks): string | null {
  const before = colTags(was);
  const after = colTags(now);
  // Columns that a change names are looked at in any case, since one of them may lie in the middle
  // of a wide span.
  const named = [wants.widths, wants.shownCols, wants.colOutline].flatMap(map => [...map.keys()]);
  for (const { first, last } of wants.colLooks) named.push(first, last);
  const placesOf = (columns: readonly ColumnRead[]): string => columns.map(({ min, max }) => `${min}:${max}`).join();
  // Order is checked when a column change was asked for or the spans differ. A file that came with
  // odd columns, and had none of them touched, is not blamed for it.
  if (named.length > 0 || placesOf(before) !== placesOf(after)) {
    const bad = after.some(
      ({ min, max }, at) => !(min >= 1 && min <= max && max <= MAX_COL && min > (after[at - 1]?.max ?? 0)),
    );
    if (bad) return 'its columns are out of order, or overlap';
  }
  const runs = wants.colLooks.map(({ first, last }) => ({ min: first, max: last }));
  // Between two edges nothing differs from one column to the next, so these places stand for all.
  // A span 2:5 gives 1, 2, 5 and 6, and columns 3 and 4 read as 2 does.
  const edges = [...before, ...after, ...runs].flatMap(({ min, max }) => [min - 1, min, max, max + 1]);
  const [wasAt, nowAt] = [spanAt(before), spanAt(after)];
  // The set takes out repeats, and edges that fall off the sheet are dropped, such as the 0 that a
  // span from column 1 gives.
  for (const col of new Set([...named, ...edges.filter(edge => edge >= 1 && edge <= MAX_COL)])) {
    const problem = columnProblem(col, wasAt(col), nowAt(col), wants, looks);
    if (problem !== null) return `column ${colName(col)} ${problem}`;
  }
  return null;
}

/**
 * A column without a tag gives an empty list, the same as one whose attributes are all among the
 * exceptions.
 */
const othersOf = (column: ColumnRead | null, except: readonly string[]): string =>
  JSON.stringify([...(column?.attrs ?? [])].filter(([name]) => !except.includes(name)));

function columnProblem(
  col: number,
  was: ColumnRead | null,
  now: ColumnRead | null,
  wants: ColumnWants,
  looks: Looks,
): string | null {
  const width = wants.widths.get(col);
  const look = lineAt(wants.colLooks, col);
  const shown = wants.shownCols.get(col);
  const group = wants.colOutline.get(col);
  // The ends of the span are left out, because a change beside it may split it. When 1:5 becomes
  // 1:2, 3:3 and 4:5 for a change to column 3, column 4 still has to say what it said.
  if (!width && !look && !shown && !group) {
    return othersOf(was, ['min', 'max']) === othersOf(now, ['min', 'max'])
      ? null
      : 'changed although nothing changed it';
  }
  const read = (column: ColumnRead | null, name: string): string | null => column?.attrs.get(name) ?? null;
  const says = (name: string): boolean => isTrue(read(now, name));
  const numberOf = (column: ColumnRead | null, name: string): number | null => numberIn(read(column, name));

  if (group) {
    if (now === null) {
      // A tag may go along with its group if it held nothing but the group and the sheet's usual
      // width. With any other change asked for, or a level or closed mark still wanted, a missing
      // tag is a problem.
      const plain = was === null || othersOf(was, [...GROUPED, 'width']) === '[]';
      const usual = was === null || numberOf(was, 'width') === wants.defaultWidth;
      if (!width && !shown && !look && group.level === 0 && !group.collapsed && plain && usual) return null;
      return 'has no <col>, and its group changed';
    }
    const level = numberOf(now, 'outlineLevel') ?? 0;
    if (level !== group.level) return `is at group level ${level}, and should be at ${group.level}`;
    if (says('collapsed') !== group.collapsed) {
      return group.collapsed ? 'does not say the group it sums up is closed' : 'says the group it sums up is closed';
    }
  }
  // A missing group was dealt with above, so what remains is a column with just a look, and a look
  // needs a tag to hold its style.
  if (now === null && !width && !shown) return 'has no <col>, and a change gives it a format';

  // Hiding or showing goes before a width: the record in shown has its own width and custom mark,
  // and those are what the tag must say.
  if (shown) {
    const right =
      numberOf(now, 'width') === shown.width &&
      says('customWidth') === shown.custom &&
      says('hidden') === shown.hidden &&
      !says('bestFit');
    if (!right) return `is not ${shown.hidden ? 'hidden' : 'shown'} as it should be`;
  } else if (width) {
    const fit = width.fit === true;
    // A width that was set has to be marked custom, fitted or not; bestFit has to be there just
    // when the column was fitted.
    const right = numberOf(now, 'width') === width.width && says('customWidth') && says('bestFit') === fit;
    if (!right) return fit ? 'is not fitted to what it holds' : `is not ${width.chars ?? width.width} characters wide`;
  } else if (was !== null) {
    // Compared as written, so even the same width in other digits counts as a change.
    if (['width', 'customWidth', 'bestFit'].some(name => read(was, name) !== read(now, name))) {
      return 'changed its width, and nothing widened it';
    }
  } else if (numberOf(now, 'width') !== wants.defaultWidth || says('customWidth') || says('bestFit')) {
    // A tag made for a column that had none has to say a width. It must be the sheet's default,
    // unmarked, so that the column looks as wide as before.
    return "was given a <col> for its format at a width other than the sheet's default";
  }

  const style = numberOf(now, 'style') ?? 0;
  // A column inside a run of looks is judged by what was asked of it; any other keeps its style
  // number, where a missing one is 0.
  if (look) {
    const problem = lookProblem(look, { s: style }, looks);
    if (problem !== null) return problem;
  } else if (style !== (numberOf(was, 'style') ?? 0)) return 'changed its format, and nothing formatted it';

  // These were judged above. Hidden and the group's two are added just when asked for, so a column
  // that became hidden while its width was set is caught here.
  const own = ['min', 'max', 'width', 'customWidth', 'bestFit', 'style'];
  if (shown) own.push('hidden');
  if (group) own.push('outlineLevel', 'collapsed');
  return othersOf(was, own) === othersOf(now, own) ? null : 'changed in more than its width, its format and its group';
}

/** The run that a column or row belongs to. */
export const lineAt = (runs: readonly StyledLines[], line: number): StyledLines | undefined =>
  runs.find(({ first, last }) => first <= line && line <= last);

/** What a column says of itself when only its group does. */
const GROUPED = ['min', 'max', 'outlineLevel', 'collapsed'];
