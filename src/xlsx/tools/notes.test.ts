/*
 * Builds small notes parts, drawings and conversations in memory, changes them, and compares the
 * result with exact text or with what the readers get back from it. Most checks are round trips,
 * so a writer and its reader are tested together. One evenly spaced grid, one box and one notes
 * part are shared by several tests; the functions return new strings, so the order of tests does
 * not matter. The last test runs over workbook files instead.
 */
import assert from 'node:assert/strict';
import test from 'node:test';
import { corpusTest } from '../../../test/shared.ts';
import { textOf } from '../read/parts.ts';
import { personsIn, threadsIn } from '../read/threads.ts';
import { openWorkbook } from '../read/workbook.ts';
import { boxOf, ownShapes, shapeXml, VML_END, vmlHead, withBlocks } from './noteboxes.ts';
import { authorsIn, notesIn, shapesIn } from './notes.ts';
import { commentsPart, withNotes } from './noteswritten.ts';
import { personsPart, placeholdersPart, placeholderWords, threadsPart, timeOf } from './threads.ts';
import type { MadeNote } from './types.ts';

/**
 * Columns are 48 points wide and rows 15, so the anchors expected below can be worked out by hand.
 */
const even = { colLeft: (col: number) => (col - 1) * 48, rowTop: (row: number) => (row - 1) * 15 };
const box = boxOf(even, 2, 2, 1.5)!;

const made = (ref: string, row: number, col: number, words: string, author = 'Ada'): MadeNote => ({
  ...{ ref, row, col, words, author },
});
const NONE: ReadonlyMap<string, null> = new Map();

/**
 * B2 and D9 leave gaps before, between and after them for new notes, and the ampersand makes the
 * author's name pass through escaping and back.
 */
const PART = commentsPart(
  ['Ada', 'A & B'],
  [
    { ref: 'B2', authorId: 0, words: 'One' },
    { ref: 'D9', authorId: 1, words: 'Two' },
  ],
);

test('notes go in by row and column, and what did not change keeps its bytes', () => {
  // The new notes are given out of order on purpose: A5 and C5 must both land before D9, and Z99
  // at the end of the list. "New" follows two known authors, so it gets id 2.
  const now = withNotes(PART, new Map([['D9', 'Two again']]), [
    made('C5', 5, 3, 'later'),
    made('A5', 5, 1, 'first', 'New'),
    made('Z99', 99, 26, 'last'),
  ])!;
  assert.deepEqual(
    notesIn(now).map(({ ref, authorId, words }) => [ref, authorId, words]),
    [
      ['B2', 0, 'One'],
      ['A5', 2, 'first'],
      ['C5', 0, 'later'],
      ['D9', 1, 'Two again'],
      ['Z99', 0, 'last'],
    ],
  );
  assert.deepEqual(authorsIn(now), ['Ada', 'A & B', 'New']);
  const first = notesIn(PART)[0]!;
  assert.ok(now.includes(PART.slice(first.start, first.end)));
  const none = new Map([
    ['B2', null],
    ['D9', null],
  ]);
  // Two notes less two, with none made, leaves nothing to write.
  assert.equal(withNotes(PART, none, []), null);
  // The XML declaration keeps its form because a question mark is no letter, and only the default
  // namespace is bound to the prefix.
  const prefixed = PART.replace(/<(\/?)(?=[a-zA-Z])/g, '<$1x:').replace('xmlns=', 'xmlns:x=');
  assert.match(withNotes(prefixed, NONE, [made('E1', 1, 5, ' x')])!, /<x:rPr><x:b\/>.*<x:t xml:space="preserve"> x</);
});

test('words come back as they were typed', () => {
  // These include a control character that XML cannot hold as it is, and words that look like an
  // escape themselves and must not come back as "A".
  for (const words of ['a\nb', '<&>', '\u0001', '😀', '_x0041_', ' edges ', 'it\'s "so"']) {
    const [note] = notesIn(withNotes(PART, NONE, [made('A1', 1, 1, words)])!);
    assert.equal(note!.words, words);
    const talk = { ref: 'A1', id: '{1}', dT: 'now', personId: '{2}', words, done: false, replies: [] };
    assert.equal(threadsIn(threadsPart([talk]))[0]!.words, words);
  }
});

test('a box goes right of its cell, and names only lines that there are', () => {
  // The left edge is 96 + 7.5 = 103.5, which is 7.5 points into the third column: index 2 and 10
  // pixels.
  assert.deepEqual(box, { left: 103.5, top: 10, width: 104, height: 61.5, anchor: [2, 10, 0, 13, 4, 20, 4, 15] });
  // Row 1 would give 0 - 5 = -5, which is raised to the least top.
  assert.equal(boxOf(even, 1, 1, 1.5)!.top, 1);
  assert.equal(boxOf(even, 1, 1, 1.25), null);
  const last = boxOf(even, 1_048_576, 16_384, 1.5)!.anchor;
  assert.deepEqual([last[0], last[4], last[6]], [16_383, 16_383, 1_048_575]);
  // Hidden columns lie on one edge: the last of them counts.
  const hidden = { ...even, colLeft: (col: number) => (col <= 2 ? (col - 1) * 40.5 : 48 + Math.max(0, col - 6) * 48) };
  // The box begins at 40.5 + 7.5 = 48, where columns 3 to 6 all begin; column 6 wins, so index 5
  // with offset 0.
  assert.deepEqual(boxOf(hidden, 2, 1, 1.5)!.anchor.slice(0, 2), [5, 0]);
});

test('boxes are shown, hidden and taken away, and controls keep their places', () => {
  const drawing = [vmlHead([1]), shapeXml(1025, 1, box, 2, 2, false), shapeXml(1026, 2, box, 3, 2, true), VML_END].join(
    '',
  );
  const places = (text: string | null) => shapesIn(text ?? '').map(({ id, note, shown }) => [id, note?.row, shown]);
  const changed = (
    text: string,
    ...changes: readonly (readonly [string, { shown: boolean } | null])[]
  ): string | null => {
    const { head, end, left } = ownShapes(text, new Map(changes), false);
    return left === 0 ? null : head + end;
  };
  const shown = changed(drawing, ['2:2', { shown: true }])!;
  assert.deepEqual(places(shown), [
    [1025, 2, true],
    [1026, 3, true],
  ]);
  // Hiding must take out the added line together with its line break, or the bytes would differ.
  assert.equal(changed(shown, ['2:2', { shown: false }]), drawing);
  // The box left over is renumbered to 1 and `z` comes back as 1, so the added box is stacked at
  // 2.
  const { head, end, z } = ownShapes(drawing, new Map([['2:2', null]]), true);
  const more = head + shapeXml(1030, z + 1, box, 9, 9, false) + end;
  assert.deepEqual(places(more), [
    [1026, 3, true],
    [1030, 9, false],
  ]);
  assert.deepEqual(
    [...more.matchAll(/z-index:(\d)/g)].map(found => found[1]),
    ['1', '2'],
  );
  assert.equal(changed(drawing, ['2:2', null], ['3:2', null]), null);
  // Only the first box becomes a button. It still counts as a shape left, so the drawing is kept
  // when the other goes.
  const beside = drawing.replace('ObjectType="Note"', 'ObjectType="Button"');
  assert.match(changed(beside, ['3:2', null])!, /z-index:1/);
  assert.match(withBlocks(drawing, [1, 7]), /data="1,7"/);
});

test('a conversation resolved keeps what its comments hold besides', () => {
  const talk = { ref: 'B2', id: '{1}', dT: 't', personId: '{2}', words: 'Hi', done: false };
  const reply = { id: '{3}', dT: 'u', personId: '{2}', words: 'Yes' };
  const text = threadsPart([{ ...talk, replies: [reply] }])!.replace(
    '</text>',
    '</text><mentions><mention/></mentions>',
  );
  const threads = threadsIn(text);
  const resolved = threadsPart([{ ...talk, done: true, replies: [reply] }], { text, threads })!;
  // Only the mark is added; the mentions stay because the words are the same.
  assert.equal(resolved, text.replace('id="{1}">', 'id="{1}" done="1">'));
  const changed = threadsPart([{ ...talk, words: 'Ho', replies: [reply] }], { text, threads })!;
  // New words drop the mentions, while the reply still names its parent.
  assert.ok(!changed.includes('mention') && changed.includes('parentId="{1}"'));
  assert.match(placeholderWords({ words: 'Hi', replies: [reply] }), /Comment:\n {4}Hi\nReply:\n {4}Yes$/);
  // The milliseconds are cut to two digits, not rounded: 987 gives 98.
  assert.equal(timeOf(new Date('2026-03-05T14:07:09.987Z')), '2026-03-05T14:07:09.98');
});

corpusTest('conversations, the notes beside them and their people are written as Excel wrote them', files => {
  let parts = 0;
  for (const file of files.filter(({ name }) => /^14[48]\./.test(name))) {
    const book = openWorkbook(file.read());
    assert.ok(book.ok);
    const text = (name: string) => textOf(book.pkg.read(name));
    // Notes parts are gathered by their content, so a conversation's placeholders are looked up
    // without following which sheet they belong to.
    const notes = new Set(
      book.pkg
        .names()
        .filter(name => /comments\d+\.xml$/.test(name))
        .map(text),
    );
    for (const name of book.pkg.names().filter(one => one.includes('threadedComments/'))) {
      const threads = threadsIn(text(name));
      assert.equal(threadsPart(threads), text(name));
      assert.equal(threadsPart(threads, { text: text(name), threads }), text(name));
      assert.ok(notes.has(placeholdersPart(threads)!), name);
      parts++;
    }
    const people = text('xl/persons/person.xml');
    assert.equal(personsPart(personsIn(people)), people);
    assert.equal(personsPart(personsIn(people), people), people);
    assert.equal(personsPart([], people), personsPart([]));
  }
  // Without this count the test would pass even if no conversation had been found.
  assert.equal(parts, 5);
});
