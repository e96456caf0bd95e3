/**
 * The boxes that notes are read in: where a new one goes, and the drawing of the older kind that holds them, written as
 * Excel writes it. A box that is there already never moves.
 */
import { halfUp } from '../read/digits.ts';
import { lastWhere } from '../read/ordered.ts';
import { MAX_COL, MAX_ROW } from '../read/view.ts';
import { applySplices } from '../write/splice.ts';
import type { Splice } from '../write/types.ts';
import { shapesIn } from './notes.ts';
import type { BoxChange, NewBox, NoteBox } from './types.ts';

export const VML_REL = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships/vmlDrawing';
export const VML_TYPE = 'application/vnd.openxmlformats-officedocument.vmlDrawing';

// ---- Where a box goes -----------------------------------------------------------------------------------------------

/** A new box's measures in points by the screen's scale. */
const BOX = new Map([[1.5, { width: 104, height: 61.5, left: 7.5, up: 5, least: 1 }]]);

/** Where columns and rows begin, in points from the sheet's top left corner; both count from 1. */
export type Edges = { readonly colLeft: (col: number) => number; readonly rowTop: (row: number) => number };

/** Where Excel puts the box of a new note; null at a scale that was not measured. */
export function boxOf({ colLeft, rowTop }: Edges, row: number, col: number, scale: number): NewBox | null {
  const measures = BOX.get(scale);
  if (measures === undefined) return null;
  const { width, height } = measures;
  const left = colLeft(col + 1) + measures.left;
  const top = Math.max(measures.least, rowTop(row) - measures.up);
  const corner = (x: number, y: number): number[] => [...placeOn(colLeft, x, MAX_COL), ...placeOn(rowTop, y, MAX_ROW)];
  return { left, top, width, height, anchor: [...corner(left, top), ...corner(left + width, top + height)] };
}

/** The line that a point falls in, from 0, and how far into it, in pixels of 96 to the inch. */
function placeOn(edge: (line: number) => number, point: number, last: number): readonly [number, number] {
  const line = lastWhere(1, last, one => edge(one) <= point);
  return [line - 1, Math.floor((point - edge(line)) * (4 / 3) + 1e-9)];
}

// ---- One box --------------------------------------------------------------------------------------------------------

const points = (length: number): string => `${halfUp(length * 1000) / 1000}pt`;

/** A box of the file, to be carried to another cell; null where it does not say in a known way where it lies. */
export function carriedBox(own: string): NoteBox | null {
  // Scripts leave the cells out that it lies over. Then it lies where its style says, whichever cell it is about.
  if (!own.includes('<x:Anchor')) return { anchor: [], own };
  const anchor = (/<x:Anchor>([^<]*)<\/x:Anchor>/.exec(own)?.[1] ?? '').split(',').map(Number);
  return anchor.length === 8 && anchor.every(Number.isInteger) ? { anchor, own } : null;
}

/** The box where its cell went, by so many rows and columns, and not past the sheet's first. */
export function boxBy(box: NoteBox, down: number, across: number): NoteBox {
  const [left = 0, , top = 0] = box.anchor;
  const [right, under] = [Math.max(across, -left), Math.max(down, -top)];
  const by = [right, 0, under, 0, right, 0, under, 0];
  return { ...box, anchor: box.anchor.map((number, place) => number + by[place]!) };
}

function carriedXml(own: string, id: number, z: number, anchor: readonly number[], row: number, col: number): string {
  return own
    .replace(/\bid="[^"]*"/, `id="_x0000_s${id}"`)
    .replace(/z-index:\s*\d+/, `z-index:${z}`)
    .replace(/<x:Anchor>[^<]*</, `<x:Anchor>\r\n    ${anchor.join(', ')}<`)
    .replace(/<x:Row>[^<]*</, `<x:Row>${row - 1}<`)
    .replace(/<x:Column>[^<]*</, `<x:Column>${col - 1}<`);
}

/** One box's markup. `id` is its number among all shapes of the workbook, `z` its place over the others of its sheet. */
export function shapeXml(id: number, z: number, box: NoteBox, row: number, col: number, shown: boolean): string {
  if (box.own !== undefined) return shownShape(carriedXml(box.own, id, z, box.anchor, row, col), shown);
  const { left, top, width, height, anchor } = box;
  return [
    `<v:shape id="_x0000_s${id}" type="#_x0000_t202" style='position:absolute;`,
    `  margin-left:${points(left)};margin-top:${points(top)};width:${points(width)};height:${points(height)};z-index:${z};`,
    `  visibility:${shown ? 'visible' : 'hidden'}' fillcolor="infoBackground [80]" strokecolor="none [81]"`,
    '  o:insetmode="auto">',
    '  <v:fill color2="infoBackground [80]"/>',
    '  <v:shadow color="none [81]" obscured="t"/>',
    '  <v:path o:connecttype="none"/>',
    "  <v:textbox style='mso-direction-alt:auto'>",
    "   <div style='text-align:left'></div>",
    '  </v:textbox>',
    '  <x:ClientData ObjectType="Note">',
    '   <x:MoveWithCells/>',
    '   <x:SizeWithCells/>',
    '   <x:Anchor>',
    `    ${anchor.join(', ')}</x:Anchor>`,
    '   <x:AutoFill>False</x:AutoFill>',
    `   <x:Row>${row - 1}</x:Row>`,
    `   <x:Column>${col - 1}</x:Column>`,
    ...(shown ? ['   <x:Visible/>'] : []),
    '  </x:ClientData>',
    ' </v:shape>',
  ].join('\r\n');
}

/** A box's markup, shown all the time or only when its cell is pointed at. */
function shownShape(text: string, shown: boolean): string {
  const now = text.replace(/visibility:(?:visible|hidden)/, `visibility:${shown ? 'visible' : 'hidden'}`);
  if (!shown) return now.replace(/(?:\r\n|\r|\n)?[ \t]*<x:Visible\s*\/>/, '');
  if (/<x:Visible\s*\/>/.test(now)) return now;
  const line = /\r\n|\r|\n/.exec(now)?.[0] ?? '\r\n';
  return now.replace('</x:Column>', `</x:Column>${line}   <x:Visible/>`);
}

// ---- The drawing ----------------------------------------------------------------------------------------------------

const layoutXml = (blocks: readonly number[]): string =>
  [' <o:shapelayout v:ext="edit">', `  <o:idmap v:ext="edit" data="${blocks.join(',')}"/>`, ' </o:shapelayout>'].join(
    '\r\n',
  );

/** What every box refers to. */
const SHAPE_TYPE = [
  '<v:shapetype id="_x0000_t202" coordsize="21600,21600" o:spt="202"',
  '  path="m,l,21600r21600,l21600,xe">',
  '  <v:stroke joinstyle="miter"/>',
  '  <v:path gradientshapeok="t" o:connecttype="rect"/>',
  ' </v:shapetype>',
].join('\r\n');

/** What a new drawing begins with that takes its shapes' numbers from these blocks: its boxes follow, one after another. */
export const vmlHead = (blocks: readonly number[]): string =>
  [
    '<xml xmlns:v="urn:schemas-microsoft-com:vml"',
    ' xmlns:o="urn:schemas-microsoft-com:office:office"',
    ' xmlns:x="urn:schemas-microsoft-com:office:excel">',
    layoutXml(blocks) + SHAPE_TYPE,
  ].join('\r\n');

export const VML_END = '</xml>';

/** Every block of shape numbers that a drawing keeps; none in those of office programs that number their shapes otherwise. */
export const blocksIn = (text: string): readonly number[] =>
  (/<o:idmap\b[^>]*\bdata="([^"]*)"/.exec(text)?.[1] ?? '').match(/\d+/g)?.map(Number) ?? [];

/** The root of a drawing that binds what a box is written with. */
const ROOT = /<xml(?=[^>]*\sxmlns:v=)(?=[^>]*\sxmlns:o=)(?=[^>]*\sxmlns:x=)[^>]*>/;

/** Whether boxes can be put into a drawing of the file. */
export const takesBoxes = (text: string): boolean => blocksIn(text).length > 0 || ROOT.test(text);

/** The drawing taking numbers from further blocks too. */
export function withBlocks(text: string, blocks: readonly number[]): string {
  const known = blocksIn(text);
  const more = blocks.filter(block => !known.includes(block));
  if (more.length === 0) return text;
  if (known.length === 0) {
    const type = text.includes('"_x0000_t202"') ? '' : SHAPE_TYPE;
    return text.replace(ROOT, root => `${root}\r\n${layoutXml(more)}${type}`);
  }
  return text.replace(/(<o:idmap\b[^>]*\bdata=")([^"]*)"/, (_, tag: string, data: string) => {
    return `${tag}${[data, ...more].join(',')}"`;
  });
}

const Z_INDEX = /z-index:\s*(\d+)/g;

/** A drawing with its own boxes as they now are. Boxes put on since go between `head` and `end`, stacked above `z`. */
export type OwnShapes = {
  readonly head: string;
  readonly end: string;
  readonly z: number;
  /** How many shapes are left in it. */
  readonly left: number;
};

/**
 * The drawing with the boxes of some cells shown, hidden or taken away, by "row:col" from 1. `more` says that others are to
 * follow.
 */
export function ownShapes(
  text: string,
  changes: ReadonlyMap<string, Pick<BoxChange, 'shown'> | null>,
  more: boolean,
): OwnShapes {
  const splices: Splice[] = [];
  const shapes = shapesIn(text);
  let left = shapes.length;
  for (const { note, shown, start, end } of shapes) {
    const change = note ? changes.get(`${note.row}:${note.col}`) : undefined;
    if (change === undefined) continue;
    if (change === null) {
      splices.push({ at: start, end, insert: '' });
      left--;
    } else if (change.shown !== shown) {
      splices.push({ at: start, end, insert: shownShape(text.slice(start, end), change.shown) });
    }
  }
  let now = applySplices(text, splices, 'drawing');
  let z = 0;
  // Controls are stacked with the boxes, and keep their places.
  if (!shapes.every(shape => shape.note !== null)) {
    for (const [, index] of text.matchAll(Z_INDEX)) z = Math.max(z, Number(index));
  } else if (more || now !== text) {
    now = now.replace(Z_INDEX, () => `z-index:${++z}`);
  }
  const at = now.lastIndexOf(VML_END);
  if (at < 0 && more) throw new Error('noteboxes: a drawing that never ends');
  return at < 0 ? { head: now, end: '', z, left } : { head: now.slice(0, at), end: now.slice(at), z, left };
}
