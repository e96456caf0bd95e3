/**
 * Conversations on cells as Excel keeps them: a part of their own, a note beside each for versions of Excel that know no
 * conversations, and the people who wrote them, in one part for the whole workbook.
 *
 * A comment that did not change keeps its own markup, which may name a colleague or hold what only newer versions read.
 */
import { speltAttr } from '../read/spelling.ts';
import { attr, findTag, findTags, flagAttr, readTag, withLineFeeds } from '../read/tags.ts';
import type { Person, Thread, ThreadComment } from '../read/types.ts';
import { closeOf, endOf } from '../write/elements.ts';
import { attrsMarkup, escapeText, opened, prefixOf, tagWithAttr, withColon } from '../write/splice.ts';
import type { Attribute } from '../write/types.ts';
import { NOTES_HEAD, placeholderXml } from './noteswritten.ts';

const RELATED = 'http://schemas.microsoft.com/office/2017/10/relationships';
export const THREAD_REL = `${RELATED}/threadedComment`;
export const PERSON_REL = `${RELATED}/person`;
export const THREAD_TYPE = 'application/vnd.ms-excel.threadedcomments+xml';
export const PERSON_TYPE = 'application/vnd.ms-excel.person+xml';

/** What every note kept beside a conversation begins with. */
const PLACEHOLDER =
  '[Threaded comment]\n\nYour version of Excel allows you to read this threaded comment; however, any edits to it will ' +
  'get removed if the file is opened in a newer version of Excel. Learn more: ' +
  'https://go.microsoft.com/fwlink/?linkid=870924\n\nComment:\n    ';

const DECLARATION = '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\r\n';
const NAMESPACES =
  ' xmlns="http://schemas.microsoft.com/office/spreadsheetml/2018/threadedcomments"' +
  ' xmlns:x="http://schemas.openxmlformats.org/spreadsheetml/2006/main"';

const wordsXml = (words: string): string => escapeText(withLineFeeds(words)).replaceAll('\n', '\r\n');

// ---- Conversations --------------------------------------------------------------------------------------------------

type Talk = Omit<Thread, 'row' | 'col'>;

function commentXml(pre: string, ref: string, { id, dT, personId, words }: ThreadComment, more: Attribute[]): string {
  const attrs = attrsMarkup([['ref', ref], ['dT', dT], ['personId', personId], ['id', id], ...more]);
  return `<${pre}threadedComment${attrs}><${pre}text>${wordsXml(words)}</${pre}text></${pre}threadedComment>`;
}

/** The comments of a part as they are written, by their ids. */
function markupIn(text: string): ReadonlyMap<string, string> {
  const found = new Map<string, string>();
  for (const tag of findTags(text, 'threadedComment')) {
    const id = attr(tag, 'id');
    if (id !== null && !found.has(id)) found.set(id, text.slice(tag.start, endOf(text, tag)));
  }
  return found;
}

/** What a part of conversations is written over: its text, and what it says. */
type KnownThreads = { readonly text: string; readonly threads: readonly Thread[] };

/** The part of a sheet's conversations, in the order given; null for none. */
export function threadsPart(threads: readonly Talk[], known: KnownThreads | null = null): string | null {
  if (threads.length === 0) return null;
  const root = known && findTag(known.text, 'ThreadedComments');
  const pre = withColon(prefixOf(root?.name ?? ''));
  const markup = known ? markupIn(known.text) : new Map<string, string>();
  const before = new Map<string, ThreadComment & { readonly ref: string }>();
  for (const thread of known?.threads ?? []) {
    for (const one of [thread, ...thread.replies]) before.set(one.id, { ...one, ref: thread.ref });
  }
  const written = (ref: string, one: ThreadComment, more: Attribute[], done: boolean | null): string => {
    const own = markup.get(one.id);
    const was = before.get(one.id);
    const stays = was?.dT === one.dT && was.personId === one.personId && was.words === one.words;
    if (own === undefined || !stays) return commentXml(pre, ref, one, more);
    const { end } = readTag(own, 0)!;
    const first = own.slice(0, end);
    const tag = was.ref === ref ? first : tagWithAttr(first, 'ref', ref, []);
    return (done === null ? tag : withDone(tag, done)) + own.slice(end);
  };
  const comments = threads.flatMap(thread => {
    const first = written(thread.ref, thread, thread.done ? [['done', '1']] : [], thread.done);
    return [first, ...thread.replies.map(reply => written(thread.ref, reply, [['parentId', thread.id]], null))];
  });
  const inner = comments.join('');
  if (!known || !root || root.empty) return `${DECLARATION}<ThreadedComments${NAMESPACES}>${inner}</ThreadedComments>`;
  // What newer versions keep after the comments stays.
  const last = findTags(known.text, 'threadedComment').at(-1);
  return known.text.slice(0, root.end) + inner + known.text.slice(last ? endOf(known.text, last) : root.end);
}

/** A comment's start tag, of a conversation that is resolved or open. */
const withDone = (tag: string, done: boolean): string =>
  flagAttr(readTag(tag, 0), 'done') === done ? tag : tagWithAttr(tag, 'done', done ? '1' : null, []);

// ---- The notes kept beside them -------------------------------------------------------------------------------------

export const placeholderWords = ({ words, replies }: Pick<Talk, 'words' | 'replies'>): string =>
  [PLACEHOLDER + withLineFeeds(words), ...replies.map(reply => `Reply:\n    ${withLineFeeds(reply.words)}`)].join('\n');

/** Who such a note says it is by: its conversation. */
export const placeholderAuthor = (thread: string): string => `tc=${thread}`;

/** The notes kept beside a sheet's conversations; null for none. */
export function placeholdersPart(threads: readonly Talk[]): string | null {
  if (threads.length === 0) return null;
  const authors = threads.map(({ id }) => `<author>${escapeText(placeholderAuthor(id))}</author>`);
  const notes = threads.map((thread, at) => placeholderXml(thread.ref, at, thread.id, placeholderWords(thread)));
  return `${NOTES_HEAD}<authors>${authors.join('')}</authors><commentList>${notes.join('')}</commentList></comments>`;
}

// ---- People ---------------------------------------------------------------------------------------------------------

const personXml = (pre: string, { displayName, id, userId, providerId }: Person): string =>
  `<${pre}person${attrsMarkup([
    ['displayName', speltAttr(displayName)],
    ['id', id],
    ['userId', speltAttr(userId)],
    ['providerId', providerId],
  ])}/>`;

/** The people of a workbook, in their order. Those that `known`, the part as it was, has already keep their markup there. */
export function personsPart(persons: readonly Person[], known: string | null = null): string {
  const root = known === null ? null : findTag(known, 'personList');
  const pre = withColon(prefixOf(root?.name ?? ''));
  const markup = new Map<string | null, string>();
  for (const tag of known === null ? [] : findTags(known, 'person')) {
    if (!markup.has(attr(tag, 'id'))) markup.set(attr(tag, 'id'), known!.slice(tag.start, endOf(known!, tag)));
  }
  const inner = persons.map(person => markup.get(person.id) ?? personXml(pre, person)).join('');
  if (known === null || !root) {
    const head = `${DECLARATION}<personList${NAMESPACES}`;
    return inner === '' ? `${head}/>` : `${head}>${inner}</personList>`;
  }
  const tag = opened(known.slice(root.start, root.end));
  const last = findTags(known, 'person').at(-1);
  const close = closeOf(known, root)?.at ?? known.length;
  const more = last && !root.empty ? known.slice(endOf(known, last), close) : '';
  const list = inner + more === '' ? `${tag.slice(0, -1)}/>` : `${tag}${inner}${more}</${root.name}>`;
  return known.slice(0, root.start) + list + known.slice(endOf(known, root));
}

/** The people that a conversation names: those who wrote in it, and those mentioned. */
export function personsNamed(threads: readonly Talk[], part: string | null): ReadonlySet<string> {
  const ids = new Set(threads.flatMap(thread => [thread.personId, ...thread.replies.map(reply => reply.personId)]));
  for (const tag of findTags(part ?? '', 'mention')) ids.add(attr(tag, 'mentionpersonId') ?? '');
  return ids;
}

// ---- Ids and times --------------------------------------------------------------------------------------------------

/** A comment's or a person's id, from a random UUID. */
export const newId = (random: () => string): string => `{${random().toUpperCase()}}`;

/** A moment as a comment has it: on the world's clock, to the hundredth of a second. */
export const timeOf = (date: Date): string => date.toISOString().slice(0, -2);
