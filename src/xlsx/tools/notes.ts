/** A sheet's notes as two parts keep them: their words in one, their boxes in a drawing of the older kind. */
import { parseRef } from '../read/sheet.ts';
import { decodeWords } from '../read/spelling.ts';
import { textIn } from '../read/strings.ts';
import { attr, findTag, findTags, numberAttr, withLineFeeds } from '../read/tags.ts';
import type { NoteBoxPlace } from '../read/types.ts';
import { closeOf, endOf, innerOf } from '../write/elements.ts';
import type { FileNote, NoteLook, NoteShape } from './types.ts';

/** The notes of a comments part, in its order. One whose cell cannot be read is left out. */
export function notesIn(text: string): readonly FileNote[] {
  return findTags(text, 'comment').flatMap(tag => {
    const ref = attr(tag, 'ref') ?? '';
    const place = /^[A-Z]{1,3}\d+$/.test(ref) ? parseRef(ref) : null;
    if (tag.empty || !place) return [];
    const end = endOf(text, tag);
    return [
      {
        ref,
        ...place,
        authorId: numberAttr(tag, 'authorId') ?? 0,
        words: textIn(text, tag.end, end),
        look: lookOfNote(text, tag.end, end),
        start: tag.start,
        end,
      },
    ];
  });
}

/** What helps to choose a font where a computer has not the one named: it shows nowhere else. */
const FONT_HINTS = /<(?:\w+:)?(?:charset|family)\b[^>]*>/g;

/** The look of a note's words; null for those that have others than their first and all behind it. */
export function lookOfNote(text: string, from: number, to: number): NoteLook | null {
  const runs = findTags(text, 'r', from, to).flatMap(tag => {
    const end = endOf(text, tag);
    const words = textIn(text, tag.end, end);
    const look = findTag(text, 'rPr', tag.end, end);
    const rPr = look ? text.slice(look.start, endOf(text, look)) : '';
    // Nobody sees how a line break looks.
    return tag.empty || words.trim() === '' ? [] : { run: text.slice(tag.start, end), words, rPr };
  });
  const [first, second] = runs;
  const looks = runs.map(({ rPr }) => rPr.replace(FONT_HINTS, ''));
  if (new Set(looks.slice(1)).size > 1) return null;
  if (!first || !second || looks[0] === looks[1]) return { head: null, rPr: first?.rPr ?? '' };
  return { head: { run: first.run, words: withLineFeeds(first.words) }, rPr: second.rPr };
}

export function authorsIn(text: string): readonly string[] {
  const list = findTag(text, 'authors');
  if (!list || list.empty) return [];
  const close = closeOf(text, list)?.at ?? text.length;
  return findTags(text, 'author', list.end, close).map(tag => decodeWords(innerOf(text, tag)));
}

/** The shapes of a drawing of the older kind, in its order. */
export function shapesIn(text: string): readonly NoteShape[] {
  return Array.from(text.matchAll(/<v:shape(?=[\s/>])[\s\S]*?<\/v:shape>/g), match => {
    const [shape] = match;
    const row = /<x:Row>\s*(\d+)\s*<\/x:Row>/.exec(shape)?.[1];
    const col = /<x:Column>\s*(\d+)\s*<\/x:Column>/.exec(shape)?.[1];
    const isNote = shape.includes('<x:ClientData ObjectType="Note"') && row !== undefined && col !== undefined;
    const id = /\bid="_x0000_s(\d+)"/.exec(shape)?.[1];
    return {
      id: id === undefined ? null : Number(id),
      note: isNote ? { row: Number(row) + 1, col: Number(col) + 1 } : null,
      shown: shape.includes('visibility:visible'),
      start: match.index,
      end: match.index + shape.length,
    };
  });
}

/** The cells that the boxes shown all the time lie over, by the cell they are about: "2:5" is E2. */
export function boxesShown(text: string): ReadonlyMap<string, NoteBoxPlace> {
  const boxes = new Map<string, NoteBoxPlace>();
  for (const { note, shown, start, end } of shapesIn(text)) {
    const anchor = /<x:Anchor>([^<]*)<\/x:Anchor>/.exec(text.slice(start, end))?.[1];
    const places = anchor?.split(',').map(Number);
    if (!shown || note === null || places?.length !== 8 || places.some(place => !(place >= 0))) continue;
    const at = (from: number) => {
      const [col, colOff, row, rowOff] = places.slice(from) as [number, number, number, number];
      return { col, colOff, row, rowOff };
    };
    boxes.set(`${note.row}:${note.col}`, { from: at(0), to: at(4) });
  }
  return boxes;
}
