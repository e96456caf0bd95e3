/**
 * Things on real workbooks: each kind put on, and each of the file's own moved or taken away or refused. Every state is
 * what a save writes, passes the check and the published schemas, and all of it taken back is the opened file.
 *
 * CALVORA_EVERY=1 takes every workbook and holds each state to the schemas; the usual run takes a share of both.
 */

import assert from 'node:assert/strict';
import { savedBook } from '../../../test/changedbook.ts';
import { randomFrom, worksheets } from '../../../test/mixes.ts';
import { corpusTest } from '../../../test/shared.ts';
import { sheetThings } from '../../../test/sheetthings.ts';
import { between, chartHere, newPicture, newShape } from '../../../test/things.ts';
import { openRail, type Rail } from '../rail/index.ts';
import type { SheetInfo } from '../rail/types/state.ts';
import type { OpenedBook } from '../read/types.ts';
import { openWorkbook } from '../read/workbook.ts';
import { buildFile } from '../save/build.ts';
import { verify } from '../save/verify.ts';
import { KINDS } from './chartmake.ts';
import { SHAPES } from './drawingwritten.ts';

const EVERY = Number(process.env['CALVORA_EVERY'] ?? 24);
/** Of the workbooks taken, one in so many is held to the published schemas. */
const CHECKED = EVERY === 1 ? 1 : 6;
const options = { today: { y: 2026, m: 3, d: 14 }, dpr: 1.5 } as const;

/** What a save would write passes its own check, and opens. */
function readBack(rail: Rail, original: Uint8Array, what: string): OpenedBook {
  const parts = rail.parts();
  const bytes = buildFile(original, parts);
  assert.deepEqual(verify(original, bytes, rail, parts).problems, [], what);
  const book = openWorkbook(bytes);
  assert.ok(book.ok, what);
  return book;
}

/** The saved file shows the things that stand, by the screen's own reader. */
function assertShown(rail: Rail, book: OpenedBook, { key, part }: SheetInfo, what: string): void {
  const { rid } = openRail(book).thingsOfFile(part!);
  const held = sheetThings(book.pkg, part!, rid).map(({ id, name }) => `${id} ${name ?? ''}`);
  const stands = rail.thingsNow(key).map(({ id, name }) => `${id} ${name}`);
  assert.deepEqual(held.sort(), stands.sort(), what);
}

corpusTest('things are put on, moved and taken away in real workbooks', files => {
  const counts = { put: 0, moved: 0, gone: 0, refused: 0 };
  let books = 0;
  const sentences = new Map<string, number>();
  for (const [at, file] of files.entries()) {
    const original = file.read();
    const book = openWorkbook(original);
    assert.ok(book.ok, file.name);
    const things = book.pkg.names().some(name => /^xl\/drawings\/drawing/.test(name));
    if (book.readOnly || (at % EVERY !== 0 && !(things && at % Math.ceil(EVERY / 8) === 0))) continue;
    const saved = books++ % CHECKED === 0 ? savedBook : readBack;
    const rail = openRail(book, options);
    const random = randomFrom(at);
    const sheets = worksheets(rail).filter(({ key }) => rail.thingsProblem(key) === null);
    for (const sheet of sheets) {
      for (const thing of rail.thingsNow(sheet.key)) {
        const stays = rail.moveProblem(thing);
        const kept = rail.removeProblem(sheet.key, thing);
        for (const why of [stays, kept]) {
          if (why === null) continue;
          counts.refused++;
          const alike = why.replace(thing.name, 'X');
          sentences.set(alike, (sentences.get(alike) ?? 0) + 1);
        }
        if (stays === null) rail.setThing(sheet.key, thing.id, { anchor: between(2, 2) });
        if (stays === null) counts.moved++;
      }
    }
    if (counts.moved > 0) saved(rail, original, `${file.name}: moved`);
    for (const { key } of sheets) {
      for (const thing of rail.thingsNow(key)) {
        if (rail.removeProblem(key, thing) !== null) continue;
        rail.setThing(key, thing.id, null);
        counts.gone++;
      }
    }
    saved(rail, original, `${file.name}: taken away`);

    const [sheet] = sheets;
    if (sheet) {
      const put = (thing: Parameters<Rail['putThing']>[1]): void => {
        rail.putThing(sheet.key, thing);
        counts.put++;
      };
      put(newPicture());
      put(newShape({ type: 'box', words: 'One\n\ntwo' }));
      for (const prst of SHAPES.keys()) put(newShape({ prst, fill: '00B050' }));
      const opened = rail.reader.sheet(sheet.orig ?? 0);
      const rows = opened?.rows.slice(0, 40) ?? [];
      for (const kind of KINDS.keys()) {
        const chart = rows
          .flatMap(({ r }) => [1, 2, 3, 4].map(left => ({ top: r, left, bottom: r + 2, right: left + 1 })))
          .reduce<ReturnType<typeof chartHere>>(
            (found, block) => found ?? chartHere(rail, sheet.key, block, random, kind),
            null,
          );
        if (chart) put(chart);
      }
      assertShown(rail, saved(rail, original, `${file.name}: put on`), sheet, file.name);
    }
    rail.undoAll();
    assert.equal(rail.parts().size, 0, file.name);
  }
  console.log(JSON.stringify(counts), [...sentences].map(([why, count]) => `${count} × ${why}`).join('\n'));
});
