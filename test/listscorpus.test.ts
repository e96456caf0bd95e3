/**
 * Real lists as Excel left them: a filter asked again hides the very rows that the file hides, a sort made again moves no
 * cell, and an entry rule opened in its window and applied unchanged still says the same.
 */

import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after } from 'node:test';
import type { Session } from '../src/main/session/index.ts';
import { objectsShown } from '../src/main/sheets/prepare.ts';
import { readRule } from '../src/renderer/windows/tidyrules.ts';
import { partText } from '../src/xlsx/read/parts.ts';
import { attr, findTags, regionOf } from '../src/xlsx/read/tags.ts';
import { cellOf, cellRef } from '../src/xlsx/read/view.ts';
import { blockNamed, cellNamed } from './places.ts';
import { why } from './refusals.ts';
import { sessionOver } from './session.ts';
import { corpusTest } from './shared.ts';

const noted = (counts: Map<string, number>, what: string): void => void counts.set(what, (counts.get(what) ?? 0) + 1);

/**
 * The numbers of the hidden rows, in order, as one string, so that two states compare with a plain
 * equal.
 */
const hiddenOf = ({ prep }: Session, index: number): string =>
  (prep.reader.sheet(index)?.rows ?? []).flatMap(row => (row.hidden ? row.r : [])).join();

/**
 * Asks each filter again with the very choice its menu reads from the file. Filters stay applied
 * as it goes on, and the test undoes them afterwards.
 */
function siftsAgain(session: Session, name: string, counts: Map<string, number>): void {
  for (let index = 0; index < session.sheetCount(); index++) {
    for (const { area, sifted } of session.siftsOn(index)) {
      for (const colId of sifted) {
        // Filtered columns are counted from the left edge of the filter, beginning with 0: a left
        // of 2 and a colId of 3 give column 5.
        const ref = cellRef(area.top, area.left + colId);
        const menu = session.siftMenu(index, cellNamed(ref));
        assert.ok(menu.ok);
        if (!menu.current || menu.current.kind === 'unknown') {
          noted(counts, 'filter that cannot be worked out');
          continue;
        }
        // Taken before the filter is asked again, since that changes the rows it is compared with.
        const before = hiddenOf(session, index);
        assert.equal(why(session.siftColumn(index, cellNamed(ref), menu.current)), null, `${name} ${ref}`);
        assert.equal(hiddenOf(session, index), before, `${name} ${ref} hides other rows than Excel`);
        noted(counts, 'filter asked again');
      }
    }
  }
}

/** Sorts by values alone, as the sheets' and tables' notes have them. */
function sortsOf({
  prep,
}: Session): readonly (readonly [sheet: number, ref: string, keys: readonly string[], note: string])[] {
  const { book } = prep;
  const texts = [
    ...book.sheets.flatMap(({ index, part, type }) =>
      type === 'worksheet' && part !== null ? [[index, partText(book.pkg, part)] as const] : [],
    ),
    ...objectsShown(prep).tables.map(({ sheet, part }) => [Number(sheet), partText(book.pkg, part)] as const),
  ];
  return texts.flatMap(([index, text]) => {
    // Notes stand after the cells.
    const after = Math.max(0, text.lastIndexOf('</sheetData>'));
    return findTags(text, 'sortState', after).flatMap(tag => {
      const { start, end } = regionOf(text, tag);
      const keys = findTags(text, 'sortCondition', start, end);
      // Any sortBy or customList puts the whole sort aside, as its order does not come from values
      // alone. The length is asked because every() is true of an empty list.
      const plain = keys.length > 0 && keys.every(key => !attr(key, 'sortBy') && !attr(key, 'customList'));
      // A minus in front stands for descending, and sortsAgain takes it off again.
      const written = keys.map(key => `${attr(key, 'descending') === '1' ? '-' : ''}${attr(key, 'ref')}`);
      return plain ? [[index, attr(tag, 'ref') ?? '', written, text.slice(tag.start, tag.end)] as const] : [];
    });
  });
}

/** Its figures are formulas that came to others after the sort. */
const MOVED_ON = '131.xlsx C4:X14';

/**
 * Needs a session without changes, and undoes each sort before the next, so that every one meets
 * the rows as the file has them.
 */
function sortsAgain(session: Session, name: string, counts: Map<string, number>): void {
  for (const [index, ref, written, note] of sortsOf(session)) {
    if (`${name} ${ref}` === MOVED_ON) continue;
    const keys = written.map(key => {
      // From "-C4:C14" the minus goes, "C4" is left before the colon, and the key is column 3,
      // descending.
      const at = cellOf(key.replace('-', '').split(':')[0]!)?.col ?? 0;
      return { at, descending: key.startsWith('-') };
    });
    // Without headings the first row of the range is sorted with the others.
    const how = { headings: false, matchCase: note.includes('caseSensitive="1"'), across: false, textAsNumbers: false };
    const answer = session.sort(index, blockNamed(ref), { keys, ...how });
    const said = why(answer);
    if (said !== null) {
      noted(counts, 'sort refused');
      continue;
    }
    // The sorts before were undone, and the test undid the filters, so the change found here is
    // the sort just made.
    const id = session.changes()[0]!.id;
    // Of part of a table nobody can say what Excel sorted: a table is sorted whole here.
    if (answer.ok && answer.sorted !== ref) {
      noted(counts, 'sort of part of a table');
      assert.equal(why(session.undo(id)), null);
      continue;
    }
    // A sort that finds its rows in order already moves no cell, and so its change has no members.
    assert.equal(session.rail?.membersOf(id).length, 0, `${name} ${ref} would be in another order`);
    noted(counts, 'sort made again');
    assert.equal(why(session.undo(id)), null);
  }
}

/**
 * Takes each rule the way its window does, through readRule, and applies it unchanged to the first
 * of its ranges.
 */
function rulesAgain(session: Session, name: string, counts: Map<string, number>): void {
  for (const { index, type } of session.prep.book.sheets) {
    const part = session.prep.book.sheets[index]!.part;
    if (type !== 'worksheet' || part === null) continue;
    const text = partText(session.prep.book.pkg, part);
    for (const tag of findTags(text, 'dataValidation', Math.max(0, text.lastIndexOf('</sheetData>')))) {
      // The cells stand in an attribute, or else in an element of their own within the rule, with
      // or without a prefix.
      const sqref = attr(tag, 'sqref') ?? /<(?:\w+:)?sqref>([^<]*)/.exec(text.slice(tag.start))?.[1] ?? '';
      // Of "A1:A5 C1" the first range is "A1:A5", and the rule is read at A1.
      const [range = ''] = sqref.split(' ');
      const ref = range.split(':')[0]!;
      // Whole columns such as "A:A" leave "A", which names no cell, and are passed over with empty
      // ranges.
      if (!/^[A-Z]+\d+$/.test(ref)) continue;
      const before = session.entryRule(index, cellNamed(ref));
      assert.ok(before.ok && before.rule, `${name} ${ref}`);
      const said = why(session.setEntryRule(index, blockNamed(range), readRule(before.rule).rule));
      // A refusal does not fail the test but is counted by its words; those about the extension
      // share one count.
      if (said !== null) {
        noted(counts, said.startsWith('A cell here has a rule Excel keeps') ? 'rule of the extension' : said);
        continue;
      }
      const after = session.entryRule(index, cellNamed(ref));
      assert.ok(after.ok && after.rule);
      // The cells are left out of the comparison, because the rule was applied to one range and
      // may have stood on several.
      assert.deepEqual({ ...after.rule, cells: '' }, { ...before.rule, cells: '' }, `${name} ${ref}`);
      noted(counts, 'rule applied again');
    }
  }
}

corpusTest('lists that Excel sifted, sorted and gave rules are the same when that is asked again', files => {
  const counts = new Map<string, number>();
  const folder = mkdtempSync(join(tmpdir(), 'calvora-'));
  after(() => rmSync(folder, { recursive: true, force: true }));
  for (const { name, read } of files) {
    const session = sessionOver(join(folder, name), read());
    siftsAgain(session, name, counts);
    // Filters hide rows, and the sorts must begin from the file as it was opened. The rail is
    // asked for first, as a session may have none.
    if (session.rail) session.undoAll();
    sortsAgain(session, name, counts);
    rulesAgain(session, name, counts);
    if (session.rail) session.undoAll();
    assert.equal(session.rail?.parts().size ?? 0, 0, name);
  }
  // Refusals and passed-over rules are let by above, so each kind must have succeeded at least
  // once in the whole corpus.
  for (const what of ['filter asked again', 'sort made again', 'rule applied again']) {
    assert.ok(counts.has(what), `no ${what}: nothing was proved`);
  }
});
