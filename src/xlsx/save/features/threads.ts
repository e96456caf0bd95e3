/** Conversations read back from the file to be saved, with the notes kept beside them and the people who wrote them. */
import { notesNow, notesSet } from '../../rail/features/notes.ts';
import { personsNow, threaded, threadsNow } from '../../rail/features/threads.ts';
import { standing, stands } from '../../rail/state.ts';
import { attr, findTags, readTag } from '../../read/tags.ts';
import { personsIn, threadsIn } from '../../read/threads.ts';
import type { Person, Thread } from '../../read/types.ts';
import { readRels } from '../../read/workbook.ts';
import { authorsIn, notesIn } from '../../tools/notes.ts';
import { PERSON_REL, PERSON_TYPE, placeholdersPart, placeholderWords } from '../../tools/threads.ts';
import { mentions } from '../claims.ts';
import type { BookCheck, ReadBack, SheetClaims, Side } from '../types.ts';
import { boxProblems, declaredProblems, noteClaims, notesOn, withoutDrawing } from './notes.ts';

const threadedParts = ({ rail, now }: BookCheck): string[] =>
  now.flatMap(({ part, type }) => (part !== null && type === 'worksheet' && threaded(rail, part) ? [part] : []));

const said = ({ ref, id, dT, personId, words, done, replies }: Thread): unknown => [
  ref,
  [id, dT, personId, words, done],
  replies.map(reply => [reply.id, reply.dT, reply.personId, reply.words]),
];

/** Whether a part of notes has the one that Excel keeps beside each conversation, and no other of the kind. */
function hasTwins(text: string, threads: readonly Thread[], changed: ReadonlySet<string>): boolean {
  const authors = authorsIn(text);
  const kept = notesIn(text).flatMap(({ ref, authorId, words, start }) => {
    const author = authors[authorId] ?? '';
    const id = attr(readTag(text, start), 'xr:uid');
    return author.startsWith('tc=') ? [[ref, { author, id, words: words.replace(/\r\n?/g, '\n') }] as const] : [];
  });
  const found = new Map(kept);
  return (
    kept.length === threads.length &&
    threads.every(thread => {
      const note = found.get(thread.ref);
      if (note?.author !== `tc=${thread.id}`) return false;
      return !changed.has(thread.ref) || (note.id === thread.id && note.words === placeholderWords(thread));
    })
  );
}

function threadProblems(check: BookCheck, name: string, part: string, was: string, now: string): string[] {
  const { rail, after } = check;
  const sheet = check.now.find(one => one.part === part)!;
  const wanted = threadsNow(rail, sheet.key);
  const { notes, threads } = notesOn(after, part, now);
  const got = threadsIn(threads ? after.text(threads) : null);
  const problems: string[] = [];
  const say = (phrase: string): void => void problems.push(`${name}: ${phrase}`);
  if (JSON.stringify(got.map(said)) !== JSON.stringify(wanted.map(said))) say('its comments are not the ones set here');
  const noted = notesNow(rail, sheet.key).length + notesSet(rail, part).length > 0;
  const changed = new Set(standing(rail, 'thread').flatMap(one => (one.part === part ? one.ref : [])));
  const keptRight = (text: string | null): boolean =>
    text !== null && (noted ? hasTwins(text, wanted, changed) : text === placeholdersPart(wanted));
  if (wanted.length === 0 && (threads || (notes && notesNow(rail, sheet.key).length === 0))) {
    say('its last comment went, and its parts are still there');
  } else if (wanted.length > 0 && !keptRight(notes && after.text(notes))) {
    say("the notes kept beside its comments are not Excel's for them");
  }
  return [...problems, ...boxProblems(check, name, part, [was, now], 'comment'), ...declaredProblems(check, part)];
}

// ---- The people -----------------------------------------------------------------------------------------------------

function personsPartOf(side: Side): string | null {
  for (const { type, target, external } of readRels(side.book.pkg, side.book.workbookPart).values()) {
    if (type === PERSON_REL && !external && side.has(target)) return target;
  }
  return null;
}

function personProblems(check: BookCheck): string[] {
  const { rail, now, before, after } = check;
  if (!stands(rail, 'thread')) return [];
  const used = new Set<string>();
  const wrote = new Set<string>();
  for (const { key, part } of now) {
    for (const { personId, replies } of threadsNow(rail, key)) {
      for (const id of [personId, ...replies.map(reply => reply.personId)]) wrote.add(id);
    }
    const { threads } = part === null ? { threads: null } : notesOn(after, part, after.text(part));
    for (const tag of findTags(threads ? after.text(threads) : '', 'mention'))
      used.add(attr(tag, 'mentionpersonId') ?? '');
  }
  const known = personsNow(rail);
  const wanted: readonly Person[] = [...known.values()].filter(({ id }) => used.has(id) || wrote.has(id));
  const part = personsPartOf(after);
  const problems: string[] = [];
  if (JSON.stringify(personsIn(part && after.text(part))) !== JSON.stringify(wanted)) {
    problems.push("the workbook's persons are not exactly those its comments are by");
  }
  for (const id of wrote)
    if (!known.has(id)) problems.push(`a comment is by a person the workbook does not name (${id})`);
  if (part && !personsPartOf(before)) {
    const { named, declared } = mentions(after, part, PERSON_REL, PERSON_TYPE);
    if (named !== 1) problems.push(`the workbook names ${part} ${named} times`);
    if (declared !== 1) problems.push(`${part} is there, and not declared`);
  }
  return problems;
}

export const threadsReadBack: ReadBack = {
  kinds: ['thread'],
  claims: check => {
    const claims = noteClaims(check, threadedParts(check));
    if (!stands(check.rail, 'thread')) return claims;
    const [was, is] = [personsPartOf(check.before), personsPartOf(check.after)];
    if (is === null) return claims;
    return {
      ...claims,
      changes: [...(claims?.changes ?? []), is],
      ...(was === null
        ? {
            makes: [...(claims?.makes ?? []), is],
            relations: [PERSON_REL],
            declares: [...(claims?.declares ?? []), is],
          }
        : {}),
    };
  },
  parts: personProblems,
  sheet: (check, { name }, part): SheetClaims | null =>
    threaded(check.rail, part)
      ? { strip: withoutDrawing, problems: (was, now) => threadProblems(check, name, part, was, now) }
      : null,
};
