/** Tick boxes read back: the bags that come with a workbook's first, and the number by which each look names one. */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { savedBook, takenBack } from '../../../../test/changedbook.ts';
import { assertNamed } from '../../../../test/faults.ts';
import { newWorkbook } from '../../files/blank.ts';
import { openRail } from '../../rail/index.ts';
import { textPart } from '../../read/parts.ts';
import { openWorkbook } from '../../read/workbook.ts';
import { BAG_PART } from '../../write/ticks.ts';
import { buildFile } from '../build.ts';
import { verify } from '../verify.ts';

const STYLES = 'xl/styles.xml';
const BOOK_RELS = 'xl/_rels/workbook.xml.rels';
const TYPES = '[Content_Types].xml';

test('the first tick boxes are saved with the bags that explain them, and each fault is named', () => {
  const original = newWorkbook();
  const book = openWorkbook(original);
  assert.ok(book.ok);
  const rail = openRail(book, { today: { y: 2026, m: 3, d: 14 } });
  // Rows 2 to 4 by columns 2 to 3 give three times two, the six boxes. The workbook is new, so
  // these are its first and the bags have to be made for them.
  const answer = rail.ticks(0, { top: 2, left: 2, bottom: 4, right: 3 });
  assert.ok(answer.ok, answer.ok ? '' : answer.why);
  savedBook(rail, original, 'six boxes');

  const parts = rail.parts();
  // With i turned from 0 to 4 the look still counts as having a box, since a number is there; it
  // fails one step later, because the bags do not list 4.
  const unexplained = 'has a tick box by the number 4, which nothing in the workbook explains';
  assertNamed(
    [
      [STYLES, 'xfComplement i="0"', 'xfComplement i="4"', unexplained],
      [STYLES, /<extLst><ext uri="{C7286773.*?<\/extLst>/, '', 'has no tick box, though one was put on'],
      [BAG_PART, 'Checkbox', 'Other', 'bags are not the ones Excel writes'],
      [BOOK_RELS, '/FeaturePropertyBag"', '/Other"', "the workbook does not name the tick boxes' bags"],
      [TYPES, 'featurepropertybag+xml', 'other+xml', 'are there, and not declared'],
    ],
    part => parts.get(part)!.text(),
    (part, corrupt) => {
      // The fault goes into a copy of the map, so the written parts stay whole for the next row.
      // The same copy builds the file and goes to verify, which therefore judges the faulty part.
      const changed = new Map(parts).set(part, textPart(corrupt));
      return verify(original, buildFile(original, changed, book.pkg), rail, changed).problems;
    },
  );
  takenBack(rail, ([first]) => first!);
});
