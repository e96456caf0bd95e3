/** A conversation begun on a cell, replied to, resolved, opened again, saved and taken away, through its window. */
import { corpusPath, openCopy, savedPart } from '../corpus.ts';
import { handsOn, until } from '../hands.ts';
import { isInCorner, READ_THREAD, type ThreadReading } from '../probes/notes.ts';
import type { FamilyKit } from '../types.ts';

/**
 * The time and the ids differ from run to run, so they are matched by form and only the words and
 * the cell exactly. The reply must follow the first comment directly and name a parent.
 */
const STARTED =
  /<threadedComment ref="B2" dT="[^"]+" personId="\{[^"]+\}" id="\{[^"]+\}"><text>Check this figure<\/text><\/threadedComment><threadedComment ref="B2"[^>]* parentId="\{[^"]+\}"><text>Agrees with the bank<\/text>/;

/**
 * One conversation on B2 is carried through all the steps: no rows, then one, then two, resolved
 * and opened again, saved, and gone. Each step needs the state the one before left.
 */
export async function commentsLive(kit: FamilyKit): Promise<void> {
  const { js, say, shot, step } = kit;
  const { seen, menu, press, key, insert, choose } = handsOn(kit);
  const reads = seen<ThreadReading>(READ_THREAD);
  // Makes the test a wait needs for a given number of rows. A closed window has no rows at all, so
  // it matches no number, not even 0.
  const rows =
    (count: number) =>
    ({ window }: ThreadReading): boolean =>
      window?.rows.length === count;

  // The path is kept because step 7 reads the saved parts from this very file on the disk.
  const copy = await openCopy(kit, corpusPath('notes.xlsx'), 'Comments test.xlsx');

  await step(2, async () => {
    await choose('B2');
    await press('#tab-edit');
    await press('#rb-comment');
    const { window } = await reads(reading => reading.window !== null);
    // The name after "by" is whoever uses the computer, so it may be any or missing. With nothing
    // said yet there is nothing to resolve, hence no such button.
    say(
      /^A conversation on B2(?:, by .+)?\.$/.test(window?.cell ?? '') &&
        window?.rows.length === 0 &&
        window.post === 'Start the conversation' &&
        window.resolve === null,
      'the Comment window of a cell without any is empty',
      JSON.stringify(window),
    );
  });
  await step(3, async () => {
    await insert('Check this figure');
    await shot('comments-window');
    await press('#threader-post');
    // The row, the corner and the words beside the bar are three separate signs of one comment,
    // and the wait ends only when all three are there.
    const now = await reads(reading => rows(1)(reading) && reading.corner !== null && reading.extra !== '');
    say(
      now.corner?.colour === 'rgb(123, 63, 228)' &&
        isInCorner(now.corner) &&
        now.changes[0] === 'Sheet1: Comment started' &&
        /Comment from .+: Check this figure/.test(now.extra),
      '⭐ a conversation begun marks the corner of its cell, and its words stand beside the bar',
      JSON.stringify(now),
    );
  });
  await step(4, async () => {
    await insert('Agrees with the bank');
    // The first comment was sent with the button, the reply by Ctrl+Enter, so both ways are gone
    // through.
    await key('Enter', { ctrl: true });
    const { window, changes } = await reads(rows(2));
    say(
      window?.rows[1]?.endsWith('|Agrees with the bank') === true &&
        window.post === 'Reply' &&
        changes[0] === 'Sheet1: Reply added',
      'a reply stands under it',
      JSON.stringify({ window, changes }),
    );
    await shot('comments-thread');
  });
  await step(5, async () => {
    await press('#threader-resolve');
    // The one button serves both ways: its words turn to Open it again once the conversation is
    // resolved, which is how step 6 can press it to undo that.
    const now = await reads(({ window, extra }) => window?.resolve === 'Open it again' && extra.includes('resolved'));
    say(
      now.window?.resolve === 'Open it again' &&
        now.changes[0] === 'Sheet1: Comment resolved' &&
        now.extra.includes('resolved'),
      'resolved, it can be opened again',
      JSON.stringify(now),
    );
  });
  await step(6, async () => {
    await press('#threader-close');
    // The window must be seen to close first; otherwise the two rows waited for next could be
    // those of the old window.
    await reads(({ window }) => window === null);
    await menu('comment-open');
    const now = await reads(rows(2));
    say(
      now.window?.rows.length === 2 && now.window.cell.includes('resolved'),
      'Ctrl+Shift+F2 opens it again',
      JSON.stringify(now.window),
    );
    // Opened again before the save, because STARTED leaves no room for a further attribute after
    // the first comment's id.
    await press('#threader-resolve');
    await reads(({ window }) => window?.resolve === 'Resolve');
  });
  await step(7, async () => {
    await menu('save');
    // The saved file is read again and again until the part is in it, as the save may still be
    // running. The persons and the older notes are read only after that.
    const threads = await until(async () => savedPart(copy, 'xl/threadedComments/threadedComment1.xml'));
    const persons = savedPart(copy, 'xl/persons/person.xml');
    say(
      STARTED.test(threads) && persons.includes('providerId="None"/>') && savedPart(copy, 'xl/comments1.xml') !== '',
      '⭐ the saved workbook holds the conversation, who wrote it, and the note for older versions',
      `${threads.slice(-160)} ${persons.slice(-140)}`,
    );
  });
  await step(8, async () => {
    // The selector meets the first row, the comment that began it all. Its reply goes too, so the
    // window closes and the corner mark disappears.
    await press('.cv-thread-row [data-action="comment-delete"]');
    const now = await reads(({ window, corner }) => window === null && corner === null);
    say(
      now.window === null && now.corner === null && now.changes[0] === 'Sheet1: Comment taken away',
      'the first comment taken away takes the conversation with it',
      JSON.stringify(now),
    );
    await js(`document.getElementById('tab-cells').click()`);
  });
}
