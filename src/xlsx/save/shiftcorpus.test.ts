/**
 * Real workbooks with rows and columns put in and taken out many times over: the check finds nothing wrong with what is
 * written, and finds whatever else is then changed in it.
 *
 * CALVORA_SEED chooses other changes and other faults; CALVORA_EVERY=1 takes every workbook.
 */
import assert from 'node:assert/strict';
import { plantedIn } from '../../../test/faults.ts';
import { randomFrom } from '../../../test/mixes.ts';
import { spreadTest } from '../../../test/shared.ts';
import { after, afterAll, over, type Texts } from '../../../test/shifts.ts';
import { partText } from '../read/parts.ts';
import { scanSheet } from '../read/sheet.ts';
import { contentTypesOf, openWorkbook } from '../read/workbook.ts';
import { shiftProblem } from '../write/shiftbook.ts';
import type { LineChange } from '../write/types.ts';
import { linesProblems } from './shiftcheck.ts';
import type { LineStep } from './shiftmoves.ts';

const SEED = Number(process.env['CALVORA_SEED'] ?? 1);
const CHANGES = 10;
/** Faults planted in each part written, and the longest part in which they are. */
const FAULTS = 12;
const LONGEST = 200_000;

spreadTest('rows and columns changed many times over pass the check, and faults in what they write do not', files => {
  let changes = 0;
  let faults = 0;
  for (const [at, file] of files.entries()) {
    const book = openWorkbook(file.read());
    assert.ok(book.ok, file.name);
    const sheets = book.sheets.filter(sheet => sheet.part !== null && sheet.type === 'worksheet');
    // The stream depends on the seed and on the workbook's place in `files`: seed 1 gives the
    // third workbook 1002. A failure comes back only with the same seed and the same list of
    // files.
    const random = randomFrom(SEED * 1000 + at);
    const steps: LineStep[] = [];
    let written: Texts = new Map();
    for (let n = 0; n < CHANGES && sheets.length > 0; n++) {
      const { index, part, name, sheetId } = random.pick(sheets);
      const target = { orig: index, part: part ?? '', name, shown: name, sheetId };
      // Sheets are picked from the file as opened, but each change is tried against the book with
      // all earlier ones already in it.
      const now = over(book, written);
      const axis = random.pick(['row', 'col'] as const);
      // Rows are counted in the sheet's current text, since earlier changes may have moved its
      // end; a sheet without rows counts as having one.
      const last = axis === 'col' ? 20 : (scanSheet(partText(now.pkg, target.part)).rows.at(-1)?.r ?? 1);
      const c: LineChange = {
        axis,
        at: 1 + random.below(Math.min(last, 400)),
        count: 1 + random.below(3),
        insert: random.below(5) > 1,
      };
      // A refused change is dropped, not drawn again, so `steps` may hold fewer than `CHANGES`, or
      // none.
      if (shiftProblem({ book: now, sheet: target, formulas: [], whereOf: () => '' }, c) !== null) continue;
      written = after(book, written, { c, target });
      steps.push({ c, target });
    }
    changes += steps.length;
    // All of them at once come to what they came to one by one.
    const together = afterAll(book, steps);
    // Only the part names are compared here, and one way; the texts of both results go through the
    // check below.
    assert.deepEqual(
      [...together.keys()].filter(part => !written.has(part)),
      [],
      file.name,
    );

    const opened = new Map(book.pkg.names().map(part => [part, () => partText(book.pkg, part)]));
    const problemsIn = (texts: Texts, parts: readonly string[]): readonly string[] => {
      const before = (part: string): string | null => opened.get(part)?.() ?? null;
      return linesProblems({
        book,
        steps,
        parts,
        added: [],
        typeOf: contentTypesOf(book.pkg),
        untouched: part => !texts.has(part),
        before,
        // `has` comes first because a null entry means that the part is gone, while a part with no
        // entry still reads as it did.
        after: part => (texts.has(part) ? (texts.get(part) ?? null) : before(part)),
      });
    };
    const where = `${file.name} (seed ${SEED}) ${JSON.stringify(steps.map(({ c, target }) => [target.name, c]))}`;
    for (const texts of [written, together]) assert.deepEqual(problemsIn(texts, book.pkg.names()), [], where);
    for (const [part, text] of written) {
      if (text === null || text.length > LONGEST) continue;
      // Spreads the faults over the text, reckoning one candidate for every ten characters: 12,000
      // characters give 100, and later gaps are drawn below 200, so they average about that.
      const every = Math.max(1, Math.floor(text.length / 10 / FAULTS));
      let next = random.below(every);
      let planted = 0;
      for (const fault of plantedIn(text)) {
        if (next-- > 0) continue;
        next = random.below(2 * every);
        // Stops at the pick after the last one allowed, before it is counted in `faults`.
        if (planted++ === FAULTS) break;
        faults++;
        // The fault goes into a copy of the map, so each is looked for alone.
        const found = problemsIn(new Map(written).set(part, fault.text), [part]);
        assert.notDeepEqual(found, [], `${where} ${part}: ${fault.what}`);
      }
    }
  }
  // Without this, a run in which every change was refused or no fault was planted would pass
  // having tested nothing.
  assert.ok(changes > 0 && faults > 0);
  console.log(`${changes} row and column changes read back, ${faults} faults found`);
});
