/** Conversations on cells: begun, replied to, changed, resolved and taken away by the person at this computer. */

import { randomUUID } from 'node:crypto';
import type { ThreadView } from '../../../bridge/types.ts';
import { builtinCode, formatValue } from '../../../xlsx/numbers/numfmt.ts';
import type { Rail } from '../../../xlsx/rail/index.ts';
import type { ThreadEntry } from '../../../xlsx/rail/types/entries.ts';
import { withLineFeeds } from '../../../xlsx/read/tags.ts';
import type { CellPlace, Person, Thread, ThreadComment } from '../../../xlsx/read/types.ts';
import { newId, timeOf } from '../../../xlsx/tools/threads.ts';
import { fromOutside } from '../calls.ts';
import { serialAt } from '../clock.ts';
import { authorOf, boxesOn } from '../notebox.ts';
import { done, railOf, readOnlyNo, refused } from '../steps.ts';
import type { Refusal, SessionAnswer, SessionState, SheetKey } from '../types.ts';
import { coveredProblem, MOST_LETTERS, type OnCell, onCell } from './notes.ts';

// ---- Reading ----------------------------------------------------------------------------------------------------------------

const DATE_AND_TIME = 22;

/** A comment's time in this computer's words. */
function whenWords({ options: { locale } }: SessionState, dT: string): string {
  // The stored time has no zone of its own. Without the added Z, `Date` would take it for local
  // time and the hour shown would be off by this computer's distance from UTC.
  const date = new Date(`${dT}Z`);
  // A time that cannot be read gives an empty string, so the message is still shown, only without
  // its time.
  if (Number.isNaN(date.getTime())) return '';
  return formatValue(serialAt(date), builtinCode(DATE_AND_TIME, locale), { locale }).text;
}

/** The person at this computer, as the workbook knows one who wrote in it without an account. */
const writerAmong = (persons: Iterable<Person>, name: string): Person | undefined =>
  [...persons].find(one => one.displayName === name && one.providerId === 'None');

const threadOn = (rail: Rail, { key, ref }: OnCell): Thread | null =>
  rail.threadsNow(key).find(thread => thread.ref === ref) ?? null;

function threadAt(session: SessionState, key: SheetKey, cell: CellPlace): ThreadView | Refusal {
  const at = onCell(key, cell);
  const rail = railOf(session);
  const thread = threadOn(rail, at);
  const persons = rail.personsNow();
  // Undefined where this person has not written in the workbook yet; then no message counts as
  // their own.
  const here = writerAmong(persons.values(), authorOf(session))?.id;
  // The opening comment is laid out as the first message, before its replies, and no conversation
  // gives an empty list.
  const messages = (thread ? [thread, ...thread.replies] : []).map(({ id, personId, dT, words }) => {
    const author = persons.get(personId)?.displayName ?? '';
    return { id, author, own: personId === here, when: whenWords(session, dT), words };
  });
  // The first reason found is the one given, with read-only ahead of the others; null means the
  // conversation may be changed.
  const why = session.readOnly
    ? readOnlyNo(session).why
    : (rail.threadsProblem(at.key) ?? rail.otherOn(at.key, at.ref, 'comment'));
  // A cell without a conversation is a good answer too, with `thread` null, and still says who
  // would write and whether they may.
  return {
    ok: true,
    thread: thread && { ref: thread.ref, done: thread.done, messages },
    author: authorOf(session),
    editable: why === null,
    why,
  };
}

// ---- Changing ---------------------------------------------------------------------------------------------------------------

/** Who writes, and what a new comment takes from outside. Asked for in one order, so that the same come back with the call. */
type Writer = { readonly person: Person; readonly id: string; readonly dT: string };

function writerOf(session: SessionState, rail: Rail): Writer {
  const name = fromOutside(session, () => authorOf(session));
  // The first id is for the comment, the second for the person. Both are asked for even where the
  // person is known, so the number and order of outside answers do not depend on the workbook.
  const [id, own] = [fromOutside(session, () => newId(randomUUID)), fromOutside(session, () => newId(randomUUID))];
  const dT = fromOutside(session, () => timeOf(new Date()));
  // A known person is used again with the id they have; under a new one, their earlier comments
  // would no longer count as their own.
  const known = writerAmong(rail.personsNow().values(), name);
  return { person: known ?? { displayName: name, id: own, userId: name, providerId: 'None' }, id, dT };
}

type Now = NonNullable<ThreadEntry['now']>;
/**
 * Three kinds of answer: a conversation to store, null to take it away, or a string that refuses.
 */
type Change = (had: Now | null, writer: Writer, at: OnCell) => Now | null | string;

/** What the five changes have in common; `make` answers the conversation as it is to be, or a refusal's sentence. */
function threadChange(session: SessionState, key: SheetKey, cell: CellPlace, make: Change): SessionAnswer {
  const at = onCell(key, cell);
  const rail = railOf(session);
  const problem = rail.threadsProblem(at.key);
  if (problem) return refused(problem);
  // Asked for before `make` runs, also for changes that do not use it, so each change that gets
  // this far takes the same things from outside.
  const writer = writerOf(session, rail);
  const thread = threadOn(rail, at);
  const now = make(thread && contentOf(thread), writer, at);
  // A refusal leaves before `setThread`, so the conversation stays as it was.
  if (typeof now === 'string') return refused(now);
  // With null the conversation goes, and no person is passed along.
  rail.setThread(at.key, at.row, at.col, now, now && writer.person);
  return done(session, { relayout: true });
}

/**
 * Leaves out `ref`, as `setThread` is told the place by row and column.
 */
const contentOf = ({ id, dT, personId, words, done: resolved, replies }: Thread): Now => {
  return { id, dT, personId, words, done: resolved, replies };
};

/**
 * Trimming is for the check alone: spaces around the words are kept and count towards the length.
 */
function wordsProblem(words: string): string | null {
  if (words.trim() === '') return 'A comment needs some words.';
  return words.length > MOST_LETTERS ? 'A comment holds at most 32,767 characters.' : null;
}

const NO_COMMENT = 'That cell has no comment.';
const NO_REPLY = 'That reply is not there any more.';
const NOT_YOURS = 'Only the person who wrote a comment can change it, as in Excel.';

/**
 * Begins a conversation or adds to one, depending on what the cell has. Line ends are made alike
 * first, so the length is measured on the words as they are stored.
 */
function comment(session: SessionState, key: SheetKey, cell: CellPlace, given: string): SessionAnswer {
  const words = withLineFeeds(given);
  return threadChange(session, key, cell, (had, { person, id, dT }, at) => {
    const problem = wordsProblem(words);
    if (problem) return problem;
    const said: ThreadComment = { id, dT, personId: person.id, words };
    if (had?.done) return 'This conversation is resolved. Open it again first, then reply.';
    // Replies go at the end, which keeps them in the order written. The checks below are for a new
    // conversation only, as this one has its place on the cell already.
    if (had) return { ...had, replies: [...had.replies, said] };
    const noted = railOf(session).otherOn(at.key, at.ref, 'comment');
    if (noted) return noted;
    const covered = coveredProblem(session, at);
    if (covered) return covered;
    const box = boxesOn(session, at.key)(at.row, at.col);
    // The conversation carries the id of its opening comment, which is how `edit` and `remove`
    // tell that comment from a reply.
    return box === null
      ? "Where this comment's box would go could not be worked out, so it is not put on."
      : { ...said, done: false, replies: [], box };
  });
}

function edit(session: SessionState, key: SheetKey, cell: CellPlace, id: string, given: string): SessionAnswer {
  const words = withLineFeeds(given);
  return threadChange(session, key, cell, (had, { person }) => {
    if (had === null) return NO_COMMENT;
    const problem = wordsProblem(words);
    if (problem) return problem;
    // Finds the opening comment or a reply by id. The very object is kept, so the comparisons with
    // `own` below need no second look at ids.
    const own = had.id === id ? had : had.replies.find(reply => reply.id === id);
    if (own === undefined) return NO_REPLY;
    if (own.personId !== person.id) return NOT_YOURS;
    // Only the words are replaced; id, time and writer stay as they were.
    if (own === had) return { ...had, words };
    return { ...had, replies: had.replies.map(reply => (reply === own ? { ...reply, words } : reply)) };
  });
}

const remove = (session: SessionState, key: SheetKey, cell: CellPlace, id: string): SessionAnswer =>
  threadChange(session, key, cell, had => {
    if (had === null) return NO_COMMENT;
    // Taking away the opening comment ends the conversation, replies included.
    if (had.id === id) return null;
    const replies = had.replies.filter(reply => reply.id !== id);
    // An unchanged length means that no reply had this id.
    return replies.length === had.replies.length ? NO_REPLY : { ...had, replies };
  });

const resolve = (session: SessionState, key: SheetKey, cell: CellPlace, resolved: boolean): SessionAnswer =>
  threadChange(session, key, cell, had => {
    if (had === null) return NO_COMMENT;
    // Asking for the state it is in already is refused, so no change is recorded that would do
    // nothing.
    if (had.done === resolved) return resolved ? 'It is resolved already.' : 'It is open already.';
    return { ...had, done: resolved };
  });

/**
 * The session offers these under longer names: `commentEdit` runs `edit`, for example.
 */
export const threadMembers = { threadAt, comment, commentEdit: edit, commentDelete: remove, commentResolve: resolve };
