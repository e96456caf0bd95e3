/**
 * What a sheet's drawing part holds: its anchors, each one thing with its number, its name and its corners. Everything
 * inside an anchor goes where the anchor goes.
 */

import { cornerIn } from '../read/corners.ts';
import { decodeWords } from '../read/spelling.ts';
import {
  attr,
  closeOf,
  findTag,
  findTags,
  findTagsAmong,
  isTrue,
  items,
  numberAttr,
  prefixedAttr,
  region,
  regionOf,
} from '../read/tags.ts';
import type { Region, TagRecord } from '../read/types.ts';
import { prefixOf, withColon } from '../write/splice.ts';
import type { Corner, Thing, ThingAnchor, ThingKind } from './types.ts';

export const XDR_NS = 'http://schemas.openxmlformats.org/drawingml/2006/spreadsheetDrawing';
export const A_NS = 'http://schemas.openxmlformats.org/drawingml/2006/main';
/** The namespace of charts, by which a frame says that it holds one. */
export const C_NS = 'http://schemas.openxmlformats.org/drawingml/2006/chart';

const ANCHORS: ReadonlySet<string> = new Set(['twoCellAnchor', 'oneCellAnchor', 'absoluteAnchor']);

const KINDS: ReadonlyMap<string, ThingKind> = new Map([
  ['graphicFrame', 'chart'],
  ['pic', 'picture'],
  ['grpSp', 'group'],
  ['cxnSp', 'connector'],
  ['sp', 'shape'],
]);
/** What becomes of a thing with its cells, where it does not say so itself. */
const EDITED_AS: { readonly [local in Thing['local']]: string | null } = {
  twoCellAnchor: 'twoCell',
  oneCellAnchor: 'oneCell',
  absoluteAnchor: null,
};

const HOLDERS: ReadonlySet<string> = new Set(KINDS.keys());

/** A drawing's things in the order in which they lie over each other. */
export function thingsIn(text: string): readonly Thing[] {
  return findTagsAmong(text, ANCHORS).flatMap((tag): Thing[] => {
    const close = tag.empty ? text.length : closeOf(text, tag.name, tag.end);
    if (close === text.length) return [];
    const inside = { start: tag.end, end: close };
    const named = findTag(text, 'cNvPr', inside.start, inside.end);
    const local = tag.local as Thing['local'];
    return [
      {
        start: tag.start,
        end: text.indexOf('>', close) + 1,
        local,
        prefix: withColon(prefixOf(tag.name)),
        editAs: attr(tag, 'editAs') ?? EDITED_AS[local],
        id: numberAttr(named, 'id'),
        name: attr(named, 'name') ?? '',
        ...kindIn(text, inside),
      },
    ];
  });
}

type Span = Pick<Region, 'start' | 'end'>;

function kindIn(text: string, { start, end }: Span): Pick<Thing, 'kind' | 'rid'> {
  const [holder] = findTagsAmong(text, HOLDERS, start, end);
  const kind = holder && KINDS.get(holder.local);
  if (kind === 'picture') return { kind, rid: ridOf(findTag(text, 'blip', start, end), 'embed') };
  if (kind === 'shape') return { kind: isWordBox(text, start, end) ? 'box' : kind, rid: null };
  if (kind !== 'chart') return { kind: kind ?? 'object', rid: null };
  // Slicers, SmartArt and the newer charts stand in such frames too.
  const data = findTag(text, 'graphicData', start, end);
  if (data === null || attr(data, 'uri') !== C_NS) return { kind: 'object', rid: null };
  return { kind, rid: ridOf(findTag(text, 'chart', data.end, end), 'id') };
}

const isWordBox = (text: string, start: number, end: number): boolean =>
  findTags(text, 'cNvSpPr', start, end).some(tag => isTrue(attr(tag, 'txBox')));

const ridOf = (tag: TagRecord | null, local: string): string | null =>
  tag && (prefixedAttr(tag, local) ?? (local === 'embed' ? attr(tag, local) : null));

/** The highest number of an object, those inside groups among them. */
export const highestId = (text: string): number =>
  findTags(text, 'cNvPr').reduce((highest, tag) => Math.max(highest, numberAttr(tag, 'id') ?? 0), 1);

/** The corners of a thing that has two. */
export function cornersOf(text: string, { start, end, local }: Thing): { from: Corner; to: Corner } | null {
  if (local !== 'twoCellAnchor') return null;
  const inside = text.indexOf('>', start) + 1;
  const [from, to] = [cornerIn(text, inside, end, 'from'), cornerIn(text, inside, end, 'to')];
  return from && to && { from, to };
}

/** Where a thing lies: by two corners, or by one and its own size, as other programs than Excel anchor pictures. */
export function anchorIn(text: string, thing: Thing): ThingAnchor | null {
  const { start, end, local } = thing;
  if (local !== 'oneCellAnchor') return cornersOf(text, thing);
  const from = cornerIn(text, text.indexOf('>', start) + 1, end, 'from');
  const size = sizeOf(text, thing);
  const [cx, cy] = ['cx', 'cy'].map(name => numberAttr(size, name));
  return from && cx != null && cy != null ? { from, size: { cx, cy } } : null;
}

/** The tag of the size that stands beside a thing's one corner. */
export function sizeOf(text: string, { start, end }: Pick<Thing, 'start' | 'end'>): TagRecord | null {
  const corner = region(text, 'from', start, end);
  return corner && findTag(text, 'ext', corner.end, end);
}

/** The relationships that something in a stretch of a drawing names. */
export function ridsIn(text: string, start = 0, end = text.length): ReadonlySet<string> {
  const named = new Set<string>();
  for (const [, id] of text
    .slice(start, end)
    .matchAll(/\s[\w.-]+:(?:embed|link|id|pict|dm|lo|qs|cs)\s*=\s*["']([^"']*)["']/g)) {
    named.add(id!);
  }
  return named;
}

type ThingSays = { readonly words: string | null; readonly fill: string | null; readonly rid: string | null };

/** What a thing says of itself: its words, a line for each paragraph, and its own colour, null for the theme's. */
export function readThing(text: string, { start, end, rid }: Thing): ThingSays {
  const body = region(text, 'txBody', start, end);
  const words = body && items(text, 'p', body.start, body.end).map(paragraph => wordsIn(text, paragraph));
  return { words: words === null ? null : words.join('\n'), fill: fillIn(text, start, end), rid };
}

const wordsIn = (text: string, { start, end }: Region): string =>
  items(text, 't', start, end)
    .map(piece => decodeWords(text.slice(piece.start, piece.end)))
    .join('');

function fillIn(text: string, start: number, end: number): string | null {
  const properties = region(text, 'spPr', start, end);
  if (properties === null) return null;
  const line = findTag(text, 'ln', properties.start, properties.end)?.start ?? properties.end;
  const fill = findTag(text, 'solidFill', properties.start, line);
  if (fill === null) return null;
  const held = regionOf(text, fill, line);
  const colour = /^<(?:[\w.-]+:)?srgbClr val="([\da-f]{6})"\/>$/i.exec(text.slice(held.start, held.end));
  return colour?.[1]?.toUpperCase() ?? null;
}
