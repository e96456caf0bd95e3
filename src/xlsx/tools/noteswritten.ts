/** The part that holds the words of a sheet's notes, written as Excel writes it: what did not change keeps its bytes. */
import { byPlace } from '../read/areas.ts';
import { findTag, withLineFeeds } from '../read/tags.ts';
import { closeOf, endOf } from '../write/elements.ts';
import { withIgnorable } from '../write/namespaces.ts';
import { NOTE_RPR, noteText } from '../write/place.ts';
import { applySplices, attrsMarkup, escapeText, opened, prefixOf, withColon } from '../write/splice.ts';
import type { Splice } from '../write/types.ts';
import { authorsIn, lookOfNote, notesIn } from './notes.ts';
import type { MadeNote, NewNote, NoteLook } from './types.ts';

export const COMMENTS_REL = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships/comments';
export const COMMENTS_TYPE = 'application/vnd.openxmlformats-officedocument.spreadsheetml.comments+xml';

/** What a notes part begins with, up to its authors. */
export const NOTES_HEAD =
  '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\r\n' +
  '<comments xmlns="http://schemas.openxmlformats.org/spreadsheetml/2006/main" ' +
  'xmlns:mc="http://schemas.openxmlformats.org/markup-compatibility/2006" mc:Ignorable="xr" ' +
  'xmlns:xr="http://schemas.microsoft.com/office/spreadsheetml/2014/revision">';

const authorXml = (name: string, pre = ''): string => `<${pre}author>${escapeText(name)}</${pre}author>`;

const prefixed = (xml: string, pre: string): string => (pre === '' ? xml : xml.replace(/<(\/?)/g, `<$1${pre}`));

const commentXml = (ref: string, authorId: number, text: string, pre: string): string =>
  `<${pre}comment ref="${ref}" authorId="${authorId}" shapeId="0">${text}</${pre}comment>`;

const noteXml = (ref: string, authorId: number, words: string, look: NoteLook | null = null, pre = ''): string =>
  commentXml(ref, authorId, textWith(words, look ?? { head: null, rPr: prefixed(NOTE_RPR, pre) }, pre), pre);

/** Words in a look: they keep the first of those before them, if they begin with these. */
function textWith(words: string, { head, rPr }: NoteLook, pre = ''): string {
  const now = withLineFeeds(words);
  if (head === null || !now.startsWith(head.words)) return noteText(now, rPr, pre);
  const rest = now.slice(head.words.length);
  const open = `<${pre}text>`;
  return rest === ''
    ? `${open}${head.run}</${pre}text>`
    : noteText(rest, rPr, pre).replace(open, () => open + head.run);
}

/** The words of a part's notes as they are written, by their cells, without the prefix that the part's elements may have. */
export function textsIn(part: string): ReadonlyMap<string, string> {
  const pre = withColon(prefixOf(findTag(part, 'comments')?.name ?? ''));
  return new Map(
    notesIn(part).flatMap(({ ref, start, end }) => {
      const tag = findTag(part, 'text', start, end);
      if (!tag) return [];
      const text = part.slice(tag.start, endOf(part, tag));
      return [[ref, pre === '' ? text : text.replaceAll(`</${pre}`, '</').replaceAll(`<${pre}`, '<')]];
    }),
  );
}

/** Words as written that are to say something else, in the look that they have. */
export const reworded = (text: string, words: string): string =>
  textWith(words, lookOfNote(text, 0, text.length) ?? { head: null, rPr: NOTE_RPR });

/** A note kept beside a conversation, for versions of Excel that know none. */
export function placeholderXml(ref: string, authorId: number, thread: string, words: string, pre = ''): string {
  const attrs = attrsMarkup([
    ['ref', ref],
    ['authorId', String(authorId)],
    ['shapeId', '0'],
    ['xr:uid', thread],
  ]);
  const text = escapeText(withLineFeeds(words)).replaceAll('\n', '\r\n');
  return `<${pre}comment${attrs}><${pre}text><${pre}t>${text}</${pre}t></${pre}text></${pre}comment>`;
}

/** Of many notes most are as they were when one more is written. */
const newNotes = new WeakMap<NewNote, string>();

function newNoteXml(note: NewNote): string {
  const { ref, authorId, words, text: own } = note;
  const text =
    newNotes.get(note) ?? (own === undefined ? noteXml(ref, authorId, words) : commentXml(ref, authorId, own, ''));
  newNotes.set(note, text);
  return text;
}

/** The markup of notes put in among a file's own: most are as they were when one more is written. */
const madeNotes = new WeakMap<MadeNote, { readonly authorId: number; readonly pre: string; readonly text: string }>();

function madeNoteXml(note: MadeNote, authorId: number, pre: string): string {
  const known = madeNotes.get(note);
  if (known?.authorId === authorId && known.pre === pre) return known.text;
  const { ref, words, thread } = note;
  const own = (): string =>
    note.text === undefined
      ? noteXml(ref, authorId, words, undefined, pre)
      : commentXml(ref, authorId, prefixed(note.text, pre), pre);
  const text = thread === undefined ? own() : placeholderXml(ref, authorId, thread, words, pre);
  madeNotes.set(note, { authorId, pre, text });
  return text;
}

/** A sheet's first notes, in the order they are to stand. */
export function commentsPart(authors: readonly string[], notes: readonly NewNote[]): string {
  let text = `${NOTES_HEAD}<authors>${authors.map(name => authorXml(name)).join('')}</authors><commentList>`;
  // Added up rather than joined: it is copied once, when somebody reads it.
  for (const note of notes) text += newNoteXml(note);
  return `${text}</commentList></comments>`;
}

/** A notes part whose list closes itself, with room in it. */
function withRoom(text: string, local: string): string {
  const tag = findTag(text, local);
  if (!tag) throw new Error(`noteswritten: a notes part without its ${local}`);
  const list = `${opened(text.slice(tag.start, tag.end))}</${tag.name}>`;
  return tag.empty ? text.slice(0, tag.start) + list + text.slice(tag.end) : text;
}

const REVISIONS = 'http://schemas.microsoft.com/office/spreadsheetml/2014/revision';

/** A notes part in which the ids of conversations can be written: parts of older versions have none. */
function withRevisions(text: string): string {
  const root = findTag(text, 'comments');
  return root === null ? text : withIgnorable(text, root, 'xr', REVISIONS);
}

const endOfList = (text: string, local: string): number => closeOf(text, findTag(text, local)!)?.at ?? text.length;

/**
 * The part with notes put in, and some of its own given other words, or taken away for null: one that is changed keeps its
 * author and its look. Null when none is left.
 */
export function withNotes(
  given: string,
  own: ReadonlyMap<string, string | null>,
  made: readonly MadeNote[],
): string | null {
  const named = made.some(({ thread }) => thread !== undefined) ? withRevisions(given) : given;
  const text = made.length === 0 ? named : ['authors', 'commentList'].reduce(withRoom, named);
  const pre = withColon(prefixOf(findTag(text, 'comments')?.name ?? ''));
  const notes = notesIn(text);
  const splices: Splice[] = [];
  let left = notes.length;
  for (const { ref, words, authorId, look, start, end } of notes) {
    const now = own.get(ref);
    if (now === undefined) continue;
    if (now === null) {
      splices.push({ at: start, end, insert: '' });
      left--;
    } else if (withLineFeeds(words) !== withLineFeeds(now)) {
      splices.push({ at: start, end, insert: noteXml(ref, authorId, now, look, pre) });
    }
  }
  if (left + made.length === 0) return null;
  if (made.length > 0) {
    const authors = [...authorsIn(text)];
    const known = authors.length;
    const last = endOfList(text, 'commentList');
    let next = 0;
    for (const note of made.toSorted(byPlace)) {
      const { author } = note;
      const authorId = authors.includes(author) ? authors.indexOf(author) : authors.push(author) - 1;
      // Each goes before the first that stands further on.
      while (next < notes.length && byPlace(notes[next]!, note) <= 0) next++;
      const at = notes[next]?.start ?? last;
      splices.push({ at, end: at, insert: madeNoteXml(note, authorId, pre) });
    }
    const at = endOfList(text, 'authors');
    const names = authors.slice(known).map(name => authorXml(name, pre));
    splices.push({ at, end: at, insert: names.join('') });
  }
  return applySplices(text, splices, 'notes');
}
