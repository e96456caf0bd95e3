/** The pieces of a cell format with some of their settings changed: fonts, borders, alignment and protection. */
import { findTag, readTag } from '../read/tags.ts';
import type { TagRecord } from '../read/types.ts';
import { closeOf, endOf } from './elements.ts';
import { familyOf } from './fontfamilies.ts';
import { attrsMarkup, escapeAttr, FONT_ORDER, numberText, opened, placeInOrder, withColon } from './splice.ts';
import type { AlignChange, BorderChange, FontChange, StyleNeed } from './types.ts';

/** An element's children by their text; a caller that changes none of them keeps the element as it was. */
type Child = { readonly local: string; readonly text: string };

/**
 * Goes from one direct child to the next by jumping to each child's end, so anything nested stays
 * inside that child's `text`. Comments and loose text between children are not collected, and are
 * lost once a caller joins the children again. A parent without a close, or a child that cannot be
 * read, throws the caller's `complaint`.
 */
function childrenOf(text: string, tag: TagRecord, complaint: string): Child[] {
  const close = closeOf(text, tag);
  if (!close) throw new Error(complaint);
  const children: Child[] = [];
  let i = text.indexOf('<', tag.end);
  while (i >= 0 && i < close.at) {
    if (text.startsWith('<!--', i)) {
      i = text.indexOf('<', text.indexOf('-->', i) + 3);
      continue;
    }
    const child = readTag(text, i);
    const end = child && closeOf(text, child)?.end;
    if (!child || !end) throw new Error(complaint);
    children.push({ local: child.local, text: text.slice(child.start, end) });
    i = text.indexOf('<', end);
  }
  return children;
}

/** A font with some of its settings changed; `theme` gives it a theme colour. */
export function fontVariant(
  fontText: string,
  change: FontChange & { readonly theme?: number },
  prefix: string,
): string {
  const tag = readTag(fontText, 0);
  if (!tag) throw new Error('edit: a font that cannot be read');
  const children = childrenOf(fontText, tag, 'edit: a font setting that cannot be read');
  const p = withColon(prefix);
  let changed = false;

  // Puts one setting into `children`: null removes it, a string replaces it where it stands, and a
  // setting not yet there goes in at its place in `FONT_ORDER`. `changed` turns true only when the
  // text differs, so size 11 over `<sz val="11"/>` leaves it false.
  const set = (local: string, attrs: string | null) => {
    const at = children.findIndex(child => child.local === local);
    if (attrs === null) {
      if (at >= 0) children.splice(at, 1);
      changed ||= at >= 0;
      return;
    }
    const child = { local, text: `<${p}${local}${attrs}/>` };
    if (at >= 0) {
      changed ||= children[at]!.text !== child.text;
      children[at] = child;
      return;
    }
    const place = placeInOrder(
      children.map(one => one.local),
      local,
      FONT_ORDER,
    );
    children.splice(place, 0, child);
    changed = true;
  };
  // False removes the element instead of writing an off value, and undefined leaves the setting as
  // it was.
  const flag = (local: string, on: boolean | undefined) => {
    if (on !== undefined) set(local, on ? '' : null);
  };

  flag('b', change.bold);
  flag('i', change.italic);
  flag('u', change.underline);
  if (change.color !== undefined) set('color', ` rgb="FF${change.color}"`);
  // Must come after the plain colour: both write the one `color` element, so a theme wins when
  // both are given.
  if (change.theme !== undefined) set('color', ` theme="${change.theme}"`);
  flag('strike', change.strike);
  if (change.vertAlign !== undefined) {
    // The baseline is written as no element at all.
    set('vertAlign', change.vertAlign === 'baseline' ? null : ` val="${escapeAttr(change.vertAlign)}"`);
  }
  if (change.size !== undefined) set('sz', ` val="${numberText(change.size)}"`);
  if (change.name !== undefined) {
    set('name', ` val="${escapeAttr(change.name)}"`);
    // A font named on its own is no longer the theme's.
    set('scheme', null);
    // A name with no known family keeps the family already there; "Times New Roman" turns
    // `val="2"` into `val="1"`.
    const family = familyOf(change.name);
    if (family !== null) set('family', ` val="${family}"`);
  }

  // Gives back the very same string, so the spacing, quotes and comments of an unchanged font
  // survive.
  if (!changed) return fontText;
  const start = opened(fontText.slice(tag.start, tag.end));
  // The opening tag loses its last `>` and ends in `/>`, so `<font>` with nothing left in it
  // becomes `<font/>`.
  if (children.length === 0) return `${start.slice(0, -1)}/>`;
  return `${start}${children.map(child => child.text).join('')}</${tag.name}>`;
}

const BORDER_ORDER = ['start', 'end', 'left', 'right', 'top', 'bottom', 'diagonal', 'vertical', 'horizontal'];

/** A border with some of its sides written anew. It is always written whole, as Excel writes it. */
export function borderVariant(borderText: string, sides: BorderChange, prefix: string): string {
  const tag = readTag(borderText, 0);
  if (!tag) throw new Error('edit: a border that cannot be read');
  const children = childrenOf(borderText, tag, 'edit: a border side that cannot be read');
  const p = withColon(prefix);
  // Keyed by local name, so a later child of the same name replaces an earlier one. Sides that are
  // not changed keep their text as it was.
  const written = new Map(children.map(child => [child.local, child.text]));
  for (const side of ['left', 'right', 'top', 'bottom'] as const) {
    const line = sides[side];
    // Undefined leaves a side alone, while null goes on and clears it to an empty element.
    if (line === undefined) continue;
    // A colour of `000000` becomes `FF000000`; a line without a colour gets `indexed="64"`.
    const color = line?.color ? `rgb="FF${line.color}"` : 'indexed="64"';
    const text = line ? `<${p}${side} style="${escapeAttr(line.style)}"><${p}color ${color}/></${p}${side}>` : null;
    written.set(side, text ?? `<${p}${side}/>`);
  }
  // Fills in the five sides that are written even when empty. The other names in `BORDER_ORDER`
  // appear only if the border had them.
  for (const side of ['left', 'right', 'top', 'bottom', 'diagonal']) {
    if (!written.has(side)) written.set(side, `<${p}${side}/>`);
  }
  const known = BORDER_ORDER.map(side => written.get(side) ?? '').join('');
  // Children with names outside `BORDER_ORDER` are kept and put after the known ones, so nothing
  // unknown is dropped.
  const others = children.filter(child => !BORDER_ORDER.includes(child.local)).map(child => child.text);
  return `${opened(borderText.slice(tag.start, tag.end))}${known}${others.join('')}</${tag.name}>`;
}

const ALIGN_ORDER = [
  'horizontal',
  'vertical',
  'textRotation',
  'wrapText',
  'indent',
  'relativeIndent',
  'justifyLastLine',
  'shrinkToFit',
  'readingOrder',
];

/** A cell format's inner markup with its alignment changed. */
export function alignedInner(inner: string, align: AlignChange, prefix: string): string {
  const own = findTag(inner, 'alignment');
  // A copy, so edits do not reach the tag's own record; it starts empty when there is no alignment
  // element.
  const attrs = new Map(own?.attrs);
  const set = (name: string, value: string | number | boolean | undefined, usual: string | number | boolean) => {
    if (value === undefined) return;
    // A usual value is expressed by leaving the attribute out. Rotation 0 therefore deletes
    // `textRotation`, and 45 writes `textRotation="45"`.
    if (value === usual) attrs.delete(name);
    else attrs.set(name, value === true ? '1' : String(value));
  };
  set('horizontal', align.horizontal, 'general');
  set('vertical', align.vertical, 'bottom');
  set('indent', align.indent, 0);
  set('shrinkToFit', align.shrink, false);
  set('wrapText', align.wrap, false);
  set('textRotation', align.rotation, 0);

  const rest = own ? inner.slice(0, own.start) + inner.slice(endOf(inner, own)) : inner;
  // With no attribute left the element goes altogether, as in a format that never had one.
  if (attrs.size === 0) return rest;
  const rank = (name: string) => {
    const at = ALIGN_ORDER.indexOf(name);
    // Names outside the list all rank 9, after the known ones, and the stable sort keeps their
    // order among themselves.
    return at < 0 ? ALIGN_ORDER.length : at;
  };
  const ordered = [...attrs].sort(([a], [b]) => rank(a) - rank(b));
  return `<${withColon(prefix)}alignment${attrsMarkup(ordered)}/>${rest}`;
}

/** A cell format's inner markup with its lock marks changed. A locked cell whose formula shows needs none. */
export function protectedInner(inner: string, need: Pick<StyleNeed, 'locked' | 'hidden'>, prefix: string): string {
  const own = findTag(inner, 'protection');
  const was = (name: string) => own?.attrs.get(name);
  // A missing mark means locked, so only an explicit `0` or `false` unlocks. The need's own value
  // comes first, and null or undefined falls back to what the format had.
  const locked = need.locked ?? !(was('locked') === '0' || was('locked') === 'false');
  const hidden = need.hidden ?? (was('hidden') === '1' || was('hidden') === 'true');
  const rest = own ? inner.slice(0, own.start) + inner.slice(endOf(inner, own)) : inner;
  if (locked && !hidden) return rest;
  const marks = `${locked ? '' : ' locked="0"'}${hidden ? ' hidden="1"' : ''}`;
  // The element goes before `extLst` if there is one, otherwise at the end, which also keeps it
  // behind an alignment.
  const at = findTag(rest, 'extLst')?.start ?? rest.length;
  return `${rest.slice(0, at)}<${withColon(prefix)}protection${marks}/>${rest.slice(at)}`;
}
