/**
 * Things written into a sheet's drawing as Excel's Insert writes them, and those of the file moved and taken away. Every
 * byte of a drawing that no change concerns stays.
 */

import { findTag, numberAttr, region } from '../read/tags.ts';
import type { Splice, TagRecord } from '../read/types.ts';
import { RELS_NS } from '../read/workbook.ts';
import { endOf } from '../write/elements.ts';
import { applySplices, attrsMarkup, escapeAttr, escapeText, opened, tagWithAttr } from '../write/splice.ts';
import { A_NS, C_NS, sizeOf, thingsIn, XDR_NS } from './drawing.ts';
import { type ImageTurn, UPRIGHT } from './images.ts';
import type { Corner, Thing, ThingPlace, ThingSpec } from './types.ts';

export const DRAWING_TYPE = 'application/vnd.openxmlformats-officedocument.drawing+xml';
export const DRAWING_REL = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships/drawing';
export const IMAGE_REL = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships/image';

/**
 * This and the other extension namespace are declared on the very elements that use them, as are
 * those of relationships and charts, so an anchor leans on its surroundings for the prefixes xdr
 * and a alone.
 */
const A14_NS = 'http://schemas.microsoft.com/office/drawing/2010/main';
const A16_NS = 'http://schemas.microsoft.com/office/drawing/2014/main';

const DECLARATION = '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\r\n';

/** The shapes put on here, by their preset geometry, with the name that Excel gives each. */
export const SHAPES: ReadonlyMap<string, string> = new Map([
  ['rect', 'Rectangle'],
  ['roundRect', 'Rectangle: Rounded Corners'],
  ['ellipse', 'Oval'],
  ['triangle', 'Isosceles Triangle'],
  ['rightArrow', 'Arrow: Right'],
]);
export const BOX_NAME = 'TextBox';
export const PICTURE_NAME = 'Picture';

// ---- New things -----------------------------------------------------------------------------------------------------

/** What a thing's markup is made of. */
export type WrittenThing = Pick<ThingSpec, 'type' | 'id' | 'name' | 'creation' | 'prst' | 'fill' | 'words' | 'lang'> &
  Partial<Pick<ThingSpec, 'image' | 'like'>>;

/**
 * The prefix comes with its colon. Columns and rows count from 0 and offsets are in EMU; the
 * schema fixes the order of the four elements.
 */
const cornerXml = (prefix: string, local: 'from' | 'to', { col, colOff, row, rowOff }: Corner): string =>
  `<${prefix}${local}><${prefix}col>${col}</${prefix}col><${prefix}colOff>${colOff}</${prefix}colOff>` +
  `<${prefix}row>${row}</${prefix}row><${prefix}rowOff>${rowOff}</${prefix}rowOff></${prefix}${local}>`;

/** The anchor of a thing made here; `rid` relates the drawing to its image or its chart. */
export function anchorXml(thing: WrittenThing, place: ThingPlace, rid: string | null): string {
  // The other types leave the attribute out, which reads back as twoCell.
  const editAs = thing.type === 'picture' ? ' editAs="oneCell"' : '';
  const corners = cornerXml('xdr:', 'from', place.from) + cornerXml('xdr:', 'to', place.to);
  // The schema wants this order: both corners, the object, then clientData, even when that is
  // empty.
  return `<xdr:twoCellAnchor${editAs}>${corners}${innerXml(thing, place, rid)}<xdr:clientData/></xdr:twoCellAnchor>`;
}

/**
 * A picture and a chart need a relationship, so their callers pass a rid; boxes and shapes ignore
 * it.
 */
function innerXml(thing: WrittenThing, place: ThingPlace, rid: string | null): string {
  switch (thing.type) {
    case 'picture':
      return thing.like === undefined
        ? pictureXml(thing, place, rid ?? '')
        : pictureLike(thing.like, thing, place, rid ?? '');
    case 'chart':
      return chartXml(thing, rid ?? '');
    case 'box':
      return boxXml(thing, place);
    case 'shape':
      return shapeXml(thing, place);
  }
}

/**
 * The extension here is itself an element named ext. Whoever looks for a size by that name must
 * therefore search within the xfrm or straight after a corner, not through the whole thing.
 */
const propertiesXml = ({ id, name, creation }: WrittenThing): string =>
  `<xdr:cNvPr id="${id}" name="${escapeAttr(name)}"><a:extLst><a:ext uri="{FF2B5EF4-FFF2-40B4-BE49-F238E27FC236}">` +
  `<a16:creationId xmlns:a16="${A16_NS}" id="${creation}"/></a:ext></a:extLst></xdr:cNvPr>`;

type Placing = Pick<ThingPlace, 'off' | 'ext'>;

/** In the units of the file. */
const DEGREE = 60_000;

/** The frame that a thing has before it is turned. Near a quarter turn its corners hold it as it then stands. */
function unturned({ off, ext: { cx, cy } }: Placing, degrees: number): Placing {
  // Brings any angle, negative ones too, into 0 up to 180, since a half turn leaves the outline
  // alone: both -90 and 270 become 90.
  const turn = ((degrees % 180) + 180) % 180;
  if (turn < 45 || turn >= 135) return { off, ext: { cx, cy } };
  // The frame swaps its sides about the same centre. One of 200 by 100 at (0, 0) gives 50 here, so
  // it becomes 100 by 200 at (50, -50), and the centre stays at (100, 50).
  const across = Math.round((cx - cy) / 2);
  return { off: { x: off.x + across, y: off.y - across }, ext: { cx: cy, cy: cx } };
}

/**
 * The place is where the thing is seen, while the file wants the frame before the turn together
 * with the turn itself. Degrees become file units, so 90 is written as 5400000; no turn and no
 * flip write no attribute.
 */
function placingXml(place: Placing, { rot, flipH }: ImageTurn = UPRIGHT): string {
  const { off, ext } = unturned(place, rot);
  const turned = `${rot === 0 ? '' : ` rot="${rot * DEGREE}"`}${flipH ? ' flipH="1"' : ''}`;
  return `<a:xfrm${turned}><a:off x="${off.x}" y="${off.y}"/><a:ext cx="${ext.cx}" cy="${ext.cy}"/></a:xfrm>`;
}

/**
 * The empty list of adjustments leaves the preset at its default proportions.
 */
const formXml = (prst: string): string => `<a:prstGeom prst="${prst}"><a:avLst/></a:prstGeom>`;

const pictureXml = (thing: WrittenThing, place: ThingPlace, rid: string): string =>
  `<xdr:pic><xdr:nvPicPr>${propertiesXml(thing)}<xdr:cNvPicPr><a:picLocks noChangeAspect="1"/></xdr:cNvPicPr></xdr:nvPicPr>` +
  `<xdr:blipFill><a:blip xmlns:r="${RELS_NS}" r:embed="${rid}"><a:extLst><a:ext uri="{28A0092B-C50C-407E-A947-70E740481C1C}">` +
  `<a14:useLocalDpi xmlns:a14="${A14_NS}" val="0"/></a:ext></a:extLst></a:blip><a:stretch><a:fillRect/></a:stretch></xdr:blipFill>` +
  `<xdr:spPr>${placingXml(place, thing.image?.turn)}${formXml('rect')}</xdr:spPr></xdr:pic>`;

/** A copy of a picture, with its own number, name and place. */
function pictureLike(like: string, { id, name, creation }: WrittenThing, place: ThingPlace, rid: string): string {
  // Every position is found in the unchanged markup and the splices are applied together at the
  // end. Only opening tags are replaced, so cNvPr and the creationId inside it do not overlap.
  const splices: Splice[] = [];
  const set = (tag: TagRecord | null, values: Readonly<Record<string, string | number>>): void => {
    if (tag === null) return;
    // Sets the attributes one after another on the tag's own text, so whatever else the tag says
    // is kept. A tag that the copied picture lacks is skipped and not added.
    const insert = Object.entries(values).reduce(
      (text, [attribute, value]) => tagWithAttr(text, attribute, escapeAttr(String(value)), []),
      like.slice(tag.start, tag.end),
    );
    splices.push({ at: tag.start, end: tag.end, insert });
  };
  const blip = findTag(like, 'blip');
  // The attribute is taken under whatever prefix the copied markup gives it.
  const shown = [...(blip?.attrs.keys() ?? [])].filter(one => one.endsWith(':embed'));
  const frame = region(like, 'xfrm');
  // The turn is the copied picture's own, read from its xfrm and not from the image of the new
  // thing. The rot attribute stays as it is, so the frame written must be the one before that
  // turn.
  const { off, ext } = unturned(place, (numberAttr(frame?.tag ?? null, 'rot') ?? 0) / DEGREE);
  set(findTag(like, 'cNvPr'), { id, name });
  set(findTag(like, 'creationId'), { id: creation });
  set(blip, Object.fromEntries(shown.map(one => [one, rid])));
  // Searched for inside the xfrm only, because extension lists earlier in a picture hold elements
  // named ext as well.
  set(frame && findTag(like, 'off', frame.start, frame.end), off);
  set(frame && findTag(like, 'ext', frame.start, frame.end), ext);
  return applySplices(like, splices, 'drawing');
}

/** A chart's own frame is written at nought: its corners say where it is. */
const chartXml = (thing: WrittenThing, rid: string): string =>
  `<xdr:graphicFrame macro=""><xdr:nvGraphicFramePr>${propertiesXml(thing)}<xdr:cNvGraphicFramePr/></xdr:nvGraphicFramePr>` +
  '<xdr:xfrm><a:off x="0" y="0"/><a:ext cx="0" cy="0"/></xdr:xfrm>' +
  `<a:graphic><a:graphicData uri="${C_NS}"><c:chart xmlns:c="${C_NS}" xmlns:r="${RELS_NS}" r:id="${rid}"/></a:graphicData></a:graphic></xdr:graphicFrame>`;

/**
 * The colour stands alone, with no children such as a tint; this is the form that the reader
 * recognises as a thing's own colour.
 */
const ownFill = (colour: string): string => `<a:solidFill><a:srgbClr val="${colour.toUpperCase()}"/></a:solidFill>`;

function boxXml(thing: WrittenThing, place: ThingPlace): string {
  // No colour of its own means the theme's light one, written out because the box's style refers
  // to no theme fill. It reads back as null.
  const fill = thing.fill === null ? '<a:solidFill><a:schemeClr val="lt1"/></a:solidFill>' : ownFill(thing.fill);
  // Index 0 refers to no theme style, so line, fill and effect are only what the box itself
  // states.
  const none = (local: string): string => `<a:${local} idx="0"><a:scrgbClr r="0" g="0" b="0"/></a:${local}>`;
  // The txBox mark is what tells a box from a shape when the drawing is read again.
  return (
    `<xdr:sp macro="" textlink=""><xdr:nvSpPr>${propertiesXml(thing)}<xdr:cNvSpPr txBox="1"/></xdr:nvSpPr>` +
    `<xdr:spPr>${placingXml(place)}${formXml('rect')}${fill}` +
    '<a:ln w="9525" cmpd="sng"><a:solidFill><a:schemeClr val="lt1"><a:shade val="50000"/></a:schemeClr></a:solidFill></a:ln></xdr:spPr>' +
    `<xdr:style>${none('lnRef')}${none('fillRef')}${none('effectRef')}<a:fontRef idx="minor"><a:schemeClr val="dk1"/></a:fontRef></xdr:style>` +
    '<xdr:txBody><a:bodyPr vertOverflow="clip" horzOverflow="clip" vert="horz" rtlCol="0" anchor="t"/><a:lstStyle/>' +
    `${paragraphs(thing.words, thing.lang)}</xdr:txBody></xdr:sp>`
  );
}

/**
 * Without a colour no fill is written and the style's accent1 applies, whereas an own fill in spPr
 * overrides it. A missing preset falls back to a rectangle.
 */
const shapeXml = (thing: WrittenThing, place: ThingPlace): string =>
  `<xdr:sp macro="" textlink=""><xdr:nvSpPr>${propertiesXml(thing)}<xdr:cNvSpPr/></xdr:nvSpPr>` +
  `<xdr:spPr>${placingXml(place)}${formXml(thing.prst ?? 'rect')}${thing.fill === null ? '' : ownFill(thing.fill)}</xdr:spPr>` +
  '<xdr:style><a:lnRef idx="2"><a:schemeClr val="accent1"><a:shade val="15000"/></a:schemeClr></a:lnRef>' +
  '<a:fillRef idx="1"><a:schemeClr val="accent1"/></a:fillRef><a:effectRef idx="0"><a:schemeClr val="accent1"/></a:effectRef>' +
  '<a:fontRef idx="minor"><a:schemeClr val="lt1"/></a:fontRef></xdr:style>' +
  '<xdr:txBody><a:bodyPr vertOverflow="clip" horzOverflow="clip" rtlCol="0" anchor="ctr"/><a:lstStyle/>' +
  `${paragraphs(thing.words, thing.lang, 'ctr')}</xdr:txBody></xdr:sp>`;

/** A thing's words: each line is a paragraph. */
function paragraphs(words: string | null, lang: string, algn: string | null = null): string {
  const aligned = algn === null ? '' : `<a:pPr algn="${algn}"/>`;
  // The size is in hundredths of a point, so this is 11 points.
  const look = `lang="${escapeAttr(lang)}" sz="1100"`;
  // Null and empty words still give one paragraph, which a text body must have. For "a\n\nb" there
  // are three, the middle one without a run but with its language and size, so that reading joins
  // them into the same words.
  return (words ?? '')
    .split('\n')
    .map(line =>
      line === ''
        ? `<a:p>${aligned}<a:endParaRPr ${look}/></a:p>`
        : `<a:p>${aligned}<a:r><a:rPr ${look}/><a:t>${escapeText(line)}</a:t></a:r></a:p>`,
    )
    .join('');
}

/** A sheet's first drawing. */
export const drawingPart = (anchors: readonly string[]): string =>
  `${DECLARATION}<xdr:wsDr xmlns:xdr="${XDR_NS}" xmlns:a="${A_NS}">${anchors.join('')}</xdr:wsDr>`;

// ---- A drawing changed ----------------------------------------------------------------------------------------------

type DrawingChange = {
  /** By their numbers. */
  readonly gone?: ReadonlySet<number>;
  /**
   * New places by number. Things on an absolute anchor stay where they are, even if named here.
   */
  readonly moved?: ReadonlyMap<number, ThingPlace>;
  /** Anchors, which go over everything that the drawing holds. */
  readonly added?: readonly string[];
};

/**
 * Removes and moves first, then adds to the result. All splices count from the text as given, so
 * they are gathered over the whole drawing before any is applied; adding looks up the root afresh
 * because positions have shifted by then.
 */
export function withThings(text: string, { gone, moved, added = [] }: DrawingChange): string {
  const splices: Splice[] = [];
  for (const thing of thingsIn(text)) {
    // A thing without a number cannot be addressed and is left alone.
    const place = thing.id === null ? undefined : moved?.get(thing.id);
    // Taking away goes before moving, so a number in both is removed.
    if (thing.id !== null && gone?.has(thing.id)) splices.push({ at: thing.start, end: thing.end, insert: '' });
    else if (place && thing.local === 'twoCellAnchor') splices.push(...movedTo(text, thing, place));
    else if (place && thing.local === 'oneCellAnchor') splices.push(...movedAlone(text, thing, place));
  }
  const changed = applySplices(text, splices, 'drawing');
  return added.length === 0 ? changed : withAdded(changed, added);
}

/** One with a single corner keeps its size beside that. */
function movedAlone(text: string, thing: Thing, { from, ext: { cx, cy } }: ThingPlace): readonly Splice[] {
  const corner = findTag(text, 'from', thing.start, thing.end);
  const size = sizeOf(text, thing);
  // Both must be there, or the anchor is left exactly as it was.
  if (corner === null || size === null) return [];
  // Only the first corner and the size are written, as this kind of anchor has no second corner.
  // The prefix and the tag name are the file's own, so they stay bound to its namespaces.
  return [
    { at: corner.start, end: endOf(text, corner), insert: cornerXml(thing.prefix, 'from', from) },
    { at: size.start, end: endOf(text, size), insert: `<${size.name} cx="${cx}" cy="${cy}"/>` },
  ];
}

/** A chart's frame stays at nought; a group's is its own, within which its members keep their places. */
function movedTo(text: string, { start, end, prefix }: Thing, place: ThingPlace): readonly Splice[] {
  const splices: Splice[] = [];
  // Replaces the whole element with its content, not just its opening tag.
  const replace = (tag: TagRecord, insert: string): void =>
    void splices.push({ at: tag.start, end: endOf(text, tag), insert });
  // Moves past each corner found, so that the search for the frame starts behind them.
  let last = start;
  for (const local of ['from', 'to'] as const) {
    const corner = findTag(text, local, start, end);
    if (corner === null) continue;
    replace(corner, cornerXml(prefix, local, place[local]));
    last = endOf(text, corner);
  }
  const frame = region(text, 'xfrm', last, end);
  // A graphicFrame opening before the first xfrm means the thing is such a frame, and its corners
  // are enough. A group that merely holds one has its own xfrm first and goes on to be rewritten.
  if (frame === null || frame.tag.empty || findTag(text, 'graphicFrame', start, frame.tag.start)) return splices;
  // The turn stays in the file, so the seen place is turned back into the frame before it: a rot
  // of 5400000 is 90 degrees and swaps the sides.
  const { off: at, ext: size } = unturned(place, (numberAttr(frame.tag, 'rot') ?? 0) / DEGREE);
  // Only off and ext are replaced. A group's chOff and chExt stay, and its members are scaled from
  // them into the new frame.
  const off = findTag(text, 'off', frame.start, frame.end);
  const ext = findTag(text, 'ext', frame.start, frame.end);
  if (off) replace(off, `<${off.name} x="${at.x}" y="${at.y}"/>`);
  if (ext) replace(ext, `<${ext.name} cx="${size.cx}" cy="${size.cy}"/>`);
  return splices;
}

function withAdded(text: string, added: readonly string[]): string {
  const root = findTag(text, 'wsDr');
  if (root === null) throw new Error('things: a drawing without its root');
  // A prefix that the root binds to another namespace counts as missing too; declaring it on the
  // anchor overrides the root's binding just there.
  const missing = [
    ['xmlns:xdr', XDR_NS],
    ['xmlns:a', A_NS],
  ].filter(([name, uri]) => root.attrs.get(name!) !== uri) as [string, string][];
  const anchors = added.map(anchor => {
    // The first bracket closes the anchor's opening tag, since its attributes hold none, and the
    // declarations go in before it.
    const at = anchor.indexOf('>');
    return `${anchor.slice(0, at)}${attrsMarkup(missing)}${anchor.slice(at)}`;
  });
  if (root.empty) {
    // The root's own tag is opened, filled with the anchors and closed by its full name, prefix
    // included.
    return `${text.slice(0, root.start)}${opened(text.slice(root.start, root.end))}${anchors.join('')}</${root.name}>${text.slice(root.end)}`;
  }
  // The last closing tag is the root's. Anchors put before it come after all others, and later
  // ones lie on top.
  const close = text.lastIndexOf('</');
  return text.slice(0, close) + anchors.join('') + text.slice(close);
}
