/**
 * Notes read back from the file to be saved: their words, their boxes, and that nothing else changed in the parts that hold
 * them. What notes and conversations share is here too.
 */
import { noted, notesNow, notesSet } from '../../rail/features/notes.ts';
import { threadsNow } from '../../rail/features/threads.ts';
import { standing } from '../../rail/state.ts';
import { byPlace } from '../../read/areas.ts';
import { attr, findTag, findTags, prefixedAttr } from '../../read/tags.ts';
import { contentTypesOf, readRels, relsFor } from '../../read/workbook.ts';
import { VML_REL } from '../../tools/noteboxes.ts';
import { authorsIn, notesIn, shapesIn } from '../../tools/notes.ts';
import { COMMENTS_REL } from '../../tools/noteswritten.ts';
import { THREAD_REL } from '../../tools/threads.ts';
import { withElement } from '../../write/sheetxml.ts';
import { mentions } from '../claims.ts';
import { cellRef, TYPES } from '../text.ts';
import type { BookCheck, Claims, ReadBack, SheetClaims, Side } from '../types.ts';
import { isToTable } from './summaries.ts';

// ---- The parts ------------------------------------------------------------------------------------------------------

const OWN_RELS: ReadonlySet<string> = new Set([COMMENTS_REL, THREAD_REL]);

/**
 * A path here is a part that one side's package really holds. It is null where no inner
 * relationship of the sheet leads to a part that is there, so a caller can read any path that is
 * not null.
 */
type SheetNotes = {
  readonly notes: string | null;
  readonly threads: string | null;
  readonly drawing: string | null;
  /** It names a drawing, be it there or not. */
  readonly legacy: boolean;
};

/** Where one side keeps a sheet's notes. */
export function notesOn(side: Side, part: string, sheet: string): SheetNotes {
  // A sheet can relate to more than one VML drawing, such as one for the pictures of its printed
  // header. The id in <legacyDrawing> is what tells the notes' drawing from the others.
  const tag = findTag(sheet, 'legacyDrawing');
  const drawn = tag && prefixedAttr(tag, 'id');
  const found = { notes: null as string | null, threads: null as string | null, drawing: null as string | null };
  for (const [id, { type, target, external }] of readRels(side.book.pkg, part)) {
    // A target that the package lacks counts as none. That is how `legacy` can be true while
    // `drawing` is null, which boxProblems reports.
    if (external || !side.has(target)) continue;
    // For notes and conversations the first part found is kept, and a second relationship of the
    // same type is passed over.
    if (type === COMMENTS_REL) found.notes ??= target;
    else if (type === THREAD_REL) found.threads ??= target;
    else if (type === VML_REL && id === drawn) found.drawing = target;
  }
  return { ...found, legacy: tag !== null };
}

/**
 * The first of each pair is also a field of SheetNotes, so declaredProblems can look up the path
 * on both sides with it. The second is the content type that a part of that kind must be declared
 * with.
 */
const KINDS = [
  ['notes', 'application/vnd.openxmlformats-officedocument.spreadsheetml.comments+xml'],
  ['threads', 'application/vnd.ms-excel.threadedcomments+xml'],
] as const;

/** What notes or conversations changed on some sheets may do to the package. */
export function noteClaims({ opened, before, after }: BookCheck, parts: readonly string[]): Claims | null {
  // With no sheet whose notes changed there is nothing to claim, and null says so.
  if (parts.length === 0) return null;
  // Both sides are asked because a part may stand on one only: notes taken away are known from the
  // side before, and notes just made from the side after.
  const own = new Set<string>();
  for (const part of parts) {
    for (const side of [before, after]) {
      const { notes, threads, drawing } = notesOn(side, part, side.text(part));
      for (const one of [notes, threads, drawing]) if (one) own.add(one);
    }
  }
  // The sheets' own relationship parts belong here too. A sheet's first note needs a relationship
  // to lead to it, which may mean a new relationship part or a changed one.
  const reached = [...own, ...parts.map(relsFor)];
  return {
    words: "the notes' parts",
    goes: reached,
    changes: [...reached, TYPES],
    makes: reached.filter(part => !opened.has(part)),
    declares: own,
    extensions: ['vml'],
  };
}

/** Each part made for notes is declared as what it is, and none that went. */
export function declaredProblems({ before, after }: BookCheck, part: string): string[] {
  const problems: string[] = [];
  // `was` and `is` follow the order of the array, before and then after. Both are there for
  // certain, since the array has two members, and the `!` below rests on that.
  const [was, is] = [before, after].map(side => notesOn(side, part, side.text(part)));
  for (const [kind, type] of KINDS) {
    const now = is![kind];
    const gone = was![kind];
    // Exactly one declaration will do: none and two are both told of in the same words.
    if (now && mentions(after, now, '', type).declared !== 1) problems.push(`${now} is there, and not declared`);
    // A part that was there before is asked about only if the package no longer has it. One that
    // kept its path was judged by the line above.
    if (gone && !after.has(gone) && mentions(after, gone, '', type).declared > 0) {
      problems.push(`${gone} is declared, and not there`);
    }
  }
  const drawing = is!.drawing;
  // The kind of the drawing is looked up and not counted like the others, for a package may
  // declare it once for a whole extension. A drawing with no kind at all fails here too.
  if (drawing && !contentTypesOf(after.book.pkg)(drawing)?.endsWith('.vmlDrawing'))
    problems.push('a drawing for notes is there, and its kind is not declared');
  return problems;
}

/** What a sheet relates to for links, pictures and the like. */
const BESIDE = /\/(?:hyperlink|drawing)$/;

/** The sheet's other relationships, as they are written. A drawing for its printed header is one of them. */
function otherRels(check: BookCheck, side: Side, part: string, sheet: string): string {
  const text = side.text(relsFor(part));
  const named = findTag(sheet, 'legacyDrawing');
  const drawn = named && prefixedAttr(named, 'id');
  // Left out are the notes' and conversations' relationships, the one for the notes' drawing,
  // links, drawings, and those that isToTable picks out. What remains is meant to be the same on
  // both sides.
  const others = findTags(text, 'Relationship').filter(tag => {
    const type = attr(tag, 'Type') ?? '';
    return !OWN_RELS.has(type) && attr(tag, 'Id') !== drawn && !BESIDE.test(type) && !isToTable(check, part, type);
  });
  // The tags are compared as written and in the order of the file, so a new id, a new target or
  // another order each count as a change.
  return others.map(tag => text.slice(tag.start, tag.end)).join('\n');
}

/**
 * The sort is by text, which puts A10 before A2. That does no harm so long as the list compared
 * with it is sorted the same way, as boxProblems does. Two boxes on one cell stay two entries.
 */
const placed = (shapes: ReturnType<typeof shapesIn>): readonly string[] =>
  shapes.flatMap(({ note }) => (note ? [cellRef(note.row, note.col)] : [])).sort();

/** The cells of notes that had no box before anything changed. */
function withoutBoxes(side: Side, { notes, drawing }: SheetNotes): ReadonlySet<string> {
  // Where there is no drawing the set of boxes is empty, and each note of the sheet counts as
  // having no box.
  const boxes = new Set(placed(shapesIn(drawing ? side.text(drawing) : '')));
  return new Set(notesIn(notes ? side.text(notes) : '').flatMap(({ ref }) => (boxes.has(ref) ? [] : ref)));
}

/** What has to hold of a sheet whose notes or comments changed, whichever they are. `what` is "note" or "comment". */
export function boxProblems(
  check: BookCheck,
  name: string,
  part: string,
  [was, now]: readonly [was: string, now: string],
  what: 'note' | 'comment',
): string[] {
  const { before, after } = check;
  const problems: string[] = [];
  const { notes, drawing, legacy } = notesOn(after, part, now);
  const { key } = check.now.find(one => one.part === part)!;
  const boxless = withoutBoxes(before, notesOn(before, part, was));
  // Notes and conversations are put together because both have their boxes in the one drawing of
  // the sheet.
  const cells = [...notesNow(check.rail, key), ...threadsNow(check.rail, key)].map(({ ref }) => ref);
  const boxes = placed(shapesIn(drawing ? after.text(drawing) : ''));
  // Cells that lacked a box from the start are dropped from both lists, so these are not blamed on
  // the changes. The rest is compared as joined text: boxes on A1, A1 and B2 against notes on A1
  // and B2 do not match, so a doubled box is found as well as a lacking one.
  const boxed = (refs: readonly string[]): string => refs.filter(ref => !boxless.has(ref)).join();
  if (boxed(boxes) !== boxed(cells.sort())) problems.push(`its ${what}s' boxes are not one for each ${what}`);
  if (legacy && !drawing) problems.push('its <legacyDrawing> names no drawing');
  if (notes && !drawing) problems.push(`its ${what}s have no drawing for their boxes`);
  if (otherRels(check, before, part, was) !== otherRels(check, after, part, now)) {
    problems.push(`a relationship other than its ${what}s' changed`);
  }
  return problems.map(problem => `${name}: ${problem}`);
}

/**
 * The element comes and goes with the notes' drawing, so it is taken out of the sheet's text. What
 * it must say is judged by boxProblems.
 */
export const withoutDrawing = (text: string): string => withElement(text, 'legacyDrawing', null);

// ---- Notes ----------------------------------------------------------------------------------------------------------

type Read = readonly [ref: string, words: string, author: string, shown: boolean];

function notesRead(side: Side, part: string, sheet: string): { readonly notes: readonly Read[]; text: string } {
  const { notes, drawing } = notesOn(side, part, sheet);
  const text = notes ? side.text(notes) : '';
  const authors = authorsIn(text);
  // Only cells whose box is shown are gathered. A note without a box therefore reads as hidden.
  const shown = new Set(placed(shapesIn(drawing ? side.text(drawing) : '').filter(shape => shape.shown)));
  // Some programs list them as they were made.
  const inOrder = notesIn(text).toSorted(byPlace);
  // Notes are sorted by place and line ends become one \n, so "a\r\nb" and "a\nb" read alike. An
  // author id with no author behind it reads as an empty name.
  const read = inOrder.flatMap(({ ref, words, authorId }): Read[] => {
    const author = authors[authorId] ?? '';
    // Those kept beside conversations are told of with these.
    return author.startsWith('tc={') ? [] : [[ref, words.replace(/\r\n?/g, '\n'), author, shown.has(ref)]];
  });
  return { notes: read, text };
}

/** Notes that nobody changed, as they are written. */
const untouched = (text: string, changed: ReadonlySet<string>): string =>
  notesIn(text)
    .filter(({ ref }) => !changed.has(ref))
    .map(({ start, end }) => text.slice(start, end))
    .join('\n');

function noteProblems(check: BookCheck, name: string, part: string, was: string, now: string): string[] {
  const { rail, before, after } = check;
  const set = notesSet(rail, part);
  const sheet = check.now.find(one => one.part === part)!;
  // The members must stand in the order of `Read`, because the two lists are compared as JSON,
  // where order counts.
  const wanted = notesNow(rail, sheet.key).map(({ ref, words, author, shown }): Read => [ref, words, author, shown]);
  const [old, got] = [notesRead(before, part, was), notesRead(after, part, now)];
  const problems: string[] = [];
  const say = (phrase: string): void => void problems.push(`${name}${phrase}`);
  if (JSON.stringify(got.notes) !== JSON.stringify(wanted)) say(': its notes are not the ones set here');
  // Cells of changed conversations count as changed too, since a conversation keeps a note of its
  // own in the same part.
  const changed = new Set([...set, ...standing(rail, 'thread').filter(one => one.part === part)].map(one => one.ref));
  // This compares the notes' raw text, so it also finds changes that words and author do not show,
  // such as in formatting. It is passed over when no plain note is left.
  if (got.notes.length > 0 && untouched(old.text, changed) !== untouched(got.text, changed)) {
    say(': a note the changes did not touch changed');
  }
  const { drawing } = notesOn(after, part, now);
  const text = drawing ? after.text(drawing) : '';
  const shapes = new Map(
    shapesIn(text).flatMap(({ note, start, end }) =>
      note ? [[cellRef(note.row, note.col), text.slice(start, end)]] : [],
    ),
  );
  for (const { ref, now: note } of set) {
    // A note taken away has no `now`, and one without a worked out anchor has no place to hold it
    // to.
    if (!note?.box?.anchor.length) continue;
    // The text has to match to the letter, with the line break, the four spaces and a comma and
    // space between numbers. An anchor of 1, 15, 0, 2 is looked for as "1, 15, 0, 2" after that
    // indent.
    const anchor = `<x:Anchor>\r\n    ${note.box.anchor.join(', ')}</x:Anchor>`;
    // A cell with no shape at all fails here as well, since nothing is found for it.
    if (!shapes.get(ref)?.includes(anchor)) say(`!${ref}: its note's box is not where it was worked out`);
  }
  return [...problems, ...boxProblems(check, name, part, [was, now], 'note'), ...declaredProblems(check, part)];
}

/**
 * Sheets with no part of their own and sheets of other types are left out, so noteClaims gets only
 * paths that it can read.
 */
const notedParts = ({ rail, now }: BookCheck): string[] =>
  now.flatMap(({ part, type }) => (part !== null && type === 'worksheet' && noted(rail, part) ? [part] : []));

export const notesReadBack: ReadBack = {
  kinds: ['note'],
  claims: check => noteClaims(check, notedParts(check)),
  sheet: (check, { name }, part): SheetClaims | null =>
    noted(check.rail, part)
      ? { strip: withoutDrawing, problems: (was, now) => noteProblems(check, name, part, was, now) }
      : null,
};
