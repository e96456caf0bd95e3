/** Threaded comments and the people who wrote them, as their parts hold them. */
import { decodeWords, wordsAttr } from './spelling.ts';
import { attr, findTags, flagAttr, items, region } from './tags.ts';
import type { Person, Region, Thread, ThreadComment } from './types.ts';
import { cellOf } from './view.ts';

/** Every thread in the part's order, its replies with it. A comment whose place is no plain reference is left out. */
export function threadsIn(text: string | null): Thread[] {
  const comments = items(text ?? '', 'threadedComment');
  const replies = new Map<string, ThreadComment[]>();
  for (const comment of comments) {
    const parent = attr(comment.tag, 'parentId');
    if (!parent) continue;
    const known = replies.get(parent);
    if (known === undefined) replies.set(parent, [commentOf(text ?? '', comment)]);
    else known.push(commentOf(text ?? '', comment));
  }
  return comments.flatMap(comment => {
    const ref = attr(comment.tag, 'ref') ?? '';
    const place = /^[A-Z]{1,3}\d+$/.test(ref) ? cellOf(ref) : null;
    if (attr(comment.tag, 'parentId') || place === null) return [];
    const head = commentOf(text ?? '', comment);
    return [{ ref, ...place, ...head, done: flagAttr(comment.tag, 'done'), replies: replies.get(head.id) ?? [] }];
  });
}

function commentOf(text: string, { tag, start, end }: Region): ThreadComment {
  const words = start === end ? null : region(text, 'text', start, end);
  return {
    id: attr(tag, 'id') ?? '',
    dT: attr(tag, 'dT') ?? '',
    personId: attr(tag, 'personId') ?? '',
    words: words === null ? '' : decodeWords(text.slice(words.start, words.end)).replace(/\r\n?/g, '\n'),
  };
}

export const personsIn = (text: string | null): Person[] =>
  findTags(text ?? '', 'person').map(tag => ({
    displayName: wordsAttr(tag, 'displayName') ?? '',
    id: attr(tag, 'id') ?? '',
    userId: wordsAttr(tag, 'userId') ?? '',
    providerId: attr(tag, 'providerId') || 'None',
  }));
