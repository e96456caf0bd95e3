/**
 * What a sheet holds besides its cells, read for the screen and never changed here: the objects of its drawing, the
 * image a picture shows, the part a chart is kept in, its notes and its threaded comments.
 *
 * Every call reads the parts again. Nothing throws for a missing or broken part: a list is empty, a chart's part is null,
 * an image is refused in a sentence that stands in its place.
 */
import { colourIn } from './colours.ts';
import { partText } from './parts.ts';
import { parseRef } from './sheet.ts';
import { textIn } from './strings.ts';
import {
  attr,
  decodeText,
  findTag,
  findTags,
  findTagsAmong,
  flagAttr,
  items,
  numberAttr,
  numberIn,
  region,
} from './tags.ts';
import { personsIn, threadsIn } from './threads.ts';
import type {
  ChartFacts,
  HeldKind,
  HeldObject,
  Marker,
  PictureFacts,
  Region,
  ShapeFacts,
  SheetNote,
  TagRecord,
  ThemeFacts,
  ThreadHead,
} from './types.ts';
import { extensionOf, type PartSource, readRels, relatedPart } from './workbook.ts';

/** EMU in one CSS pixel. */
export const EMU_PER_PX = 9525;

/** The largest image handed to the page, in bytes. */
export const MAX_PICTURE = 15 * 1024 * 1024;

/** The images handed to the page, by their part's extension. */
export const IMAGE_TYPES: ReadonlyMap<string, string> = new Map([
  ['png', 'image/png'],
  ['jpg', 'image/jpeg'],
  ['jpeg', 'image/jpeg'],
  ['gif', 'image/gif'],
  ['bmp', 'image/bmp'],
  ['webp', 'image/webp'],
]);

/** The part an internal relationship names, where the package has it. */
function relationPart(pkg: PartSource, source: string, rid: string | null): string | null {
  const rel = rid === null ? undefined : readRels(pkg, source).get(rid);
  return rel !== undefined && !rel.external && pkg.has(rel.target) ? rel.target : null;
}

/** The value of the first attribute of this local name, with a prefix or none. */
function anyAttr(tag: TagRecord | null, local: string): string | null {
  for (const [name, value] of tag?.attrs ?? []) if (name === local || name.endsWith(`:${local}`)) return value;
  return null;
}

const px = (emu: number | null): number => (emu ?? 0) / EMU_PER_PX;

// ---- The drawing ----------------------------------------------------------------------------------------------------

/** A sheet's drawing objects: two-cell anchors first, then one-cell, then absolute ones, each kind in file order. */
export function heldObjects(
  pkg: PartSource,
  sheetEntry: string,
  drawingId: string | null,
  theme?: ThemeFacts | null,
): HeldObject[] {
  const part = relationPart(pkg, sheetEntry, drawingId);
  if (part === null) return [];
  const text = partText(pkg, part);
  const objects: HeldObject[] = [];
  for (const anchor of items(text, 'twoCellAnchor')) {
    const from = markerIn(text, anchor, 'from');
    if (from === null) continue;
    objects.push({ ...objectIn(text, anchor, theme ?? null), from, to: markerIn(text, anchor, 'to'), size: null });
  }
  for (const anchor of items(text, 'oneCellAnchor')) {
    const from = markerIn(text, anchor, 'from');
    if (from !== null) objects.push({ ...objectIn(text, anchor, theme ?? null), from, size: sizeIn(text, anchor) });
  }
  for (const anchor of items(text, 'absoluteAnchor')) {
    const pos = findTag(text, 'pos', anchor.start, anchor.end);
    const at = { x: px(numberAttr(pos, 'x')), y: px(numberAttr(pos, 'y')) };
    objects.push({ ...objectIn(text, anchor, theme ?? null), at, size: sizeIn(text, anchor) });
  }
  return objects;
}

function markerIn(text: string, anchor: Region, local: string): Marker | null {
  const marker = region(text, local, anchor.start, anchor.end);
  if (marker === null || marker.tag.empty) return null;
  const child = (name: string): number => {
    const found = region(text, name, marker.start, marker.end);
    return found === null ? 0 : (numberIn(text.slice(found.start, found.end)) ?? 0);
  };
  return { col: child('col'), colOff: px(child('colOff')), row: child('row'), rowOff: px(child('rowOff')) };
}

function sizeIn(text: string, anchor: Region): HeldObject['size'] {
  const tag = findTags(text, 'ext', anchor.start, anchor.end).find(ext => attr(ext, 'cx') !== null);
  return tag === undefined ? null : { w: px(numberAttr(tag, 'cx')), h: px(numberAttr(tag, 'cy')) };
}

/** In the order they are tried: a group that holds a picture reads as that picture. */
const OBJECT_KINDS: readonly (readonly [local: string, kind: HeldKind])[] = [
  ['graphicFrame', 'object'],
  ['pic', 'picture'],
  ['grpSp', 'group'],
  ['sp', 'shape'],
  ['cxnSp', 'connector'],
];

type ObjectFacts = Omit<HeldObject, 'from' | 'to' | 'at' | 'size'>;

function objectIn(text: string, anchor: Region, theme: ThemeFacts | null): ObjectFacts {
  for (const [local, kind] of OBJECT_KINDS) {
    const object = region(text, local, anchor.start, anchor.end);
    if (object === null) continue;
    const named = findTag(text, 'cNvPr', object.start, anchor.end);
    const alt = attr(named, 'descr') || null;
    const facts = {
      id: numberAttr(named, 'id') || null,
      name: attr(named, 'name') || alt,
      alt,
      hidden: flagAttr(named, 'hidden'),
    };
    if (kind === 'object') return { ...frameIn(text, object), ...facts, ...placeInGroup(text, anchor, object) };
    if (kind === 'picture') {
      return { kind, ...facts, picture: pictureFacts(text, object), ...placeInGroup(text, anchor, object) };
    }
    if (kind === 'shape') return { kind, ...facts, shape: shapeFacts(text, object, theme) };
    return { kind, ...facts };
  }
  return { kind: 'object', name: null };
}

type GroupPlace = NonNullable<HeldObject['inGroup']>;

/** Where an object lies in the group that holds it, and this in the next: the outermost is what the anchor places. */
function placeInGroup(text: string, anchor: Region, object: Region): Pick<HeldObject, 'inGroup'> {
  const groups = groupsRound(text, anchor.start, object.tag.start);
  let place = groups.length === 0 ? null : frameOf(text, object.start, object.end, 'off', 'ext');
  for (const from of groups.toReversed()) {
    const inside = frameOf(text, from, object.tag.start, 'chOff', 'chExt');
    const around = frameOf(text, from, object.tag.start, 'off', 'ext');
    if (place === null || inside === null || around === null) return {};
    const share = {
      x: (place.x - inside.x) / inside.w,
      y: (place.y - inside.y) / inside.h,
      w: place.w / inside.w,
      h: place.h / inside.h,
    };
    if (from === groups[0]) return { inGroup: share };
    place = {
      x: around.x + share.x * around.w,
      y: around.y + share.y * around.h,
      w: share.w * around.w,
      h: share.h * around.h,
    };
  }
  return {};
}

/** Where the content of each group begins that is still open at a place, the outermost first. */
function groupsRound(text: string, from: number, at: number): readonly number[] {
  const open: number[] = [];
  for (const mark of text.slice(from, at).matchAll(/<(\/?)(?:[\w.-]+:)?grpSp(?=[\s>])[^>]*>/g)) {
    if (mark[1] === '/') open.pop();
    else open.push(from + mark.index + mark[0].length);
  }
  return open;
}

/** The first frame that a stretch of the drawing names by these elements; null for one without a size. */
function frameOf(text: string, from: number, to: number, off: string, ext: string): GroupPlace | null {
  const xfrm = region(text, 'xfrm', from, to);
  if (xfrm === null) return null;
  const [corner, size] = [findTag(text, off, xfrm.start, xfrm.end), findTag(text, ext, xfrm.start, xfrm.end)];
  const [w, h] = [numberAttr(size, 'cx') ?? 0, numberAttr(size, 'cy') ?? 0];
  return w > 0 && h > 0 ? { x: numberAttr(corner, 'x') ?? 0, y: numberAttr(corner, 'y') ?? 0, w, h } : null;
}

function frameIn(text: string, frame: Region): Pick<HeldObject, 'kind' | 'chart'> {
  const data = findTag(text, 'graphicData', frame.start, frame.end);
  const uri = attr(data, 'uri') ?? '';
  if (uri.endsWith('/diagram')) return { kind: 'diagram' };
  if (data === null || !uri.endsWith('/chart')) return { kind: 'object' };
  return { kind: 'chart', chart: { rid: anyAttr(findTag(text, 'chart', data.end, frame.end), 'id') } };
}

function pictureFacts(text: string, { start, end }: Region): PictureFacts {
  const blip = findTag(text, 'blip', start, end);
  const rid = anyAttr(blip, 'embed') || null;
  const cropped = findTag(text, 'srcRect', start, end);
  const share = (side: string): number => (numberAttr(cropped, side) ?? 0) / 100_000;
  const turned = findTag(text, 'xfrm', start, end);
  return {
    rid,
    linked: rid === null && Boolean(anyAttr(blip, 'link')),
    crop: [share('l'), share('t'), share('r'), share('b')],
    rot: (numberAttr(turned, 'rot') ?? 0) / 60_000,
    flipH: flagAttr(turned, 'flipH'),
    flipV: flagAttr(turned, 'flipV'),
    line: pictureLine(text, start, end),
  };
}

/** A picture's line, drawn only in a colour of its own and at least a pixel wide. */
function pictureLine(text: string, from: number, to: number): PictureFacts['line'] {
  const line = items(text, 'ln', from, to).find(
    ({ start, end }) =>
      start < end && findTag(text, 'noFill', start, end) === null && findTag(text, 'srgbClr', start, end),
  );
  if (line === undefined) return null;
  const colour = attr(findTag(text, 'srgbClr', line.start, line.end), 'val');
  return {
    width: Math.max(EMU_PER_PX, numberAttr(line.tag, 'w') ?? EMU_PER_PX) / EMU_PER_PX,
    color: colour ? `#${colour.toUpperCase()}` : '#000000',
  };
}

// ---- Shapes ---------------------------------------------------------------------------------------------------------

const FILLS: ReadonlySet<string> = new Set(['solidFill', 'gradFill', 'blipFill', 'pattFill']);

/** A stretch's own colour: null for none at all, undefined when it says nothing of its own. */
function ownColour(text: string, from: number, to: number, theme: ThemeFacts | null): string | null | undefined {
  const first = findTagsAmong(text, FILLS, from, to)[0];
  const none = findTag(text, 'noFill', from, first?.start ?? to);
  if (none?.empty) return null;
  const solid = region(text, 'solidFill', from, to);
  return solid === null ? undefined : (colourIn(text, solid.start, solid.end, theme) ?? undefined);
}

type StyleReference = { readonly idx: number; readonly colour: string | null };

function shapeFacts(text: string, shape: Region, theme: ThemeFacts | null): ShapeFacts {
  const { start, end } = shape;
  const properties = items(text, 'spPr', start, end).find(found => found.start < found.end);
  const line = properties === undefined ? null : region(text, 'ln', properties.start, properties.end);
  const style = region(text, 'style', start, end);
  const reference = (local: string): StyleReference => {
    const found = style === null ? null : region(text, local, style.start, style.end);
    if (found === null) return { idx: 0, colour: null };
    return { idx: numberAttr(found.tag, 'idx') ?? 0, colour: colourIn(text, found.start, found.end, theme) };
  };
  const styled = ({ idx, colour }: StyleReference): string | null => (idx > 0 ? colour : null);

  const fill =
    properties === undefined ? undefined : ownColour(text, properties.start, line?.tag.start ?? properties.end, theme);
  const lineStyle = reference('lnRef');
  const ownLine = line === null ? undefined : ownColour(text, line.start, line.end, theme);
  const colour = ownLine === undefined ? styled(lineStyle) : ownLine;
  const width =
    numberAttr(line?.tag ?? null, 'w') ??
    (lineStyle.idx > 0 ? (theme?.lineWidths[lineStyle.idx - 1] ?? EMU_PER_PX) : EMU_PER_PX);

  const body = region(text, 'txBody', start, end);
  return {
    prst: attr(findTag(text, 'prstGeom', start, end), 'prst'),
    box: flagAttr(findTag(text, 'cNvSpPr', start, end), 'txBox'),
    fill: fill === undefined ? styled(reference('fillRef')) : fill,
    line: colour === null ? null : { colour, width: width / EMU_PER_PX },
    words: body === null ? null : wordsIn(text, body),
    say: body === null ? null : sayOf(text, body, reference('fontRef').colour, theme),
  };
}

/** One line a paragraph. */
const wordsIn = (text: string, body: Region): string =>
  items(text, 'p', body.start, body.end)
    .filter(({ tag }) => !tag.empty)
    .map(({ start, end }) =>
      items(text, 't', start, end)
        .map(piece => decodeText(text.slice(piece.start, piece.end)))
        .join(''),
    )
    .join('\n');

function sayOf(text: string, body: Region, fontColour: string | null, theme: ThemeFacts | null): ShapeFacts['say'] {
  const { start, end } = body;
  const sits = findTag(text, 'bodyPr', start, end);
  const inset = (name: string, usual: number): number => numberAttr(sits, name) ?? usual;
  const run = region(text, 'rPr', start, end) ?? region(text, 'endParaRPr', start, end);
  const tag = run?.tag ?? null;
  const filled = run === null ? null : region(text, 'solidFill', run.start, run.end);
  const own = filled === null ? null : colourIn(text, filled.start, filled.end, theme);
  return {
    anchor: attr(sits, 'anchor') ?? 't',
    algn: attr(findTag(text, 'pPr', start, end), 'algn') ?? 'l',
    size: (numberAttr(tag, 'sz') || 1100) / 100,
    colour: own ?? fontColour ?? '#000000',
    bold: attr(tag, 'b') === '1',
    italic: attr(tag, 'i') === '1',
    insets: [inset('lIns', 91_440), inset('tIns', 45_720), inset('rIns', 91_440), inset('bIns', 45_720)],
    wrap: attr(sits, 'wrap') !== 'none',
  };
}

// ---- Pictures and charts asked for ----------------------------------------------------------------------------------

export type PictureAnswer =
  | { readonly ok: true; readonly type: string; readonly bytes: Uint8Array }
  | { readonly ok: false; readonly why: string };

const noPicture = (why: string): PictureAnswer => ({ ok: false, why });

/** The image a picture shows, or why it is not drawn. */
export function pictureBytes(
  pkg: PartSource,
  sheetEntry: string,
  drawingId: string | null,
  picture: Pick<PictureFacts, 'rid' | 'linked'>,
): PictureAnswer {
  if (picture.linked) {
    return noPicture('This picture is a link to a file outside the workbook, which this app never opens.');
  }
  const drawing = relationPart(pkg, sheetEntry, drawingId);
  const part = drawing === null ? null : relationPart(pkg, drawing, picture.rid);
  if (part === null) return noPicture('This picture could not be found in the workbook.');
  const extension = extensionOf(part);
  const type = IMAGE_TYPES.get(extension.toLowerCase());
  if (type === undefined) {
    return noPicture(
      `This picture is kept as ${extension.toUpperCase()}, a kind of drawing this version does not draw. It is kept exactly as it is in the file.`,
    );
  }
  const bytes = pkg.read(part);
  if (bytes.length > MAX_PICTURE) {
    return noPicture('This picture is too large to draw here. It is kept exactly as it is in the file.');
  }
  return { ok: true, type, bytes };
}

/** The part a chart is kept in. */
export function chartPart(
  pkg: PartSource,
  sheetEntry: string,
  drawingId: string | null,
  chart: ChartFacts,
): string | null {
  const drawing = relationPart(pkg, sheetEntry, drawingId);
  return drawing === null ? null : relationPart(pkg, drawing, chart.rid);
}

// ---- Notes and threads ----------------------------------------------------------------------------------------------

/** A sheet's notes, without those Excel keeps for threaded comments. */
export function notesOf(pkg: PartSource, sheetEntry: string): SheetNote[] {
  const text = partText(pkg, relatedPart(pkg, readRels(pkg, sheetEntry), '/comments'));
  const list = region(text, 'authors');
  const authors =
    list === null
      ? []
      : items(text, 'author', list.start, list.end).map(({ start, end }) => decodeText(text.slice(start, end)));
  return items(text, 'comment').flatMap(({ tag, start, end }) => {
    const ref = attr(tag, 'ref') ?? '';
    const place = parseRef(ref);
    const author = authors[numberAttr(tag, 'authorId') ?? 0] || null;
    if (tag.empty || place === null || author?.startsWith('tc={')) return [];
    return [{ ref, ...place, author, text: textIn(text, start, end) }];
  });
}

/** A sheet's threaded comments, each with its first comment and how many replies it has. */
export function threadsOf(pkg: PartSource, sheetEntry: string): ThreadHead[] {
  const part = relatedPart(pkg, readRels(pkg, sheetEntry), 'threadedComment');
  if (part === null) return [];
  const persons = partText(pkg, relatedPart(pkg, readRels(pkg, 'xl/workbook.xml'), '/person'));
  const names = new Map(personsIn(persons).map(person => [person.id, person.displayName]));
  return threadsIn(partText(pkg, part)).map(({ ref, row, col, personId, words, replies, done }) => ({
    ref,
    row,
    col,
    author: names.get(personId) ?? null,
    words,
    replies: replies.length,
    done,
  }));
}
