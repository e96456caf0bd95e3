/** A picture asked for: read only when it may be one, and put on the sheet it was asked of. */

import assert from 'node:assert/strict';
import { truncateSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { cellNamed } from '../../../test/places.ts';
import { folderFor, madeSession } from '../../../test/session.ts';
import { pngBytes } from '../../../test/things.ts';
import { RELS_NS } from '../../xlsx/read/workbook.ts';
import { thingHandlers } from './things.ts';
import type { Shell } from './types.ts';

const SHEET = `<worksheet xmlns:r="${RELS_NS}"><sheetFormatPr defaultRowHeight="15"/><sheetData/></worksheet>`;

test('the picker is answered with nothing, with a film, with no file, and with a picture for a sheet that moved', async t => {
  const session = madeSession(t, { One: SHEET, Two: SHEET });
  const folder = folderFor(t);
  const [film, logo] = [join(folder, 'film.png'), join(folder, 'logo.png')];
  writeFileSync(film, '');
  truncateSync(film, 15 * 1024 * 1024 + 1);
  writeFileSync(logo, pngBytes());
  let picked: string | null = null;
  const shell = {
    books: new Map([[1, session]]),
    askFile: async () => {
      if (picked === logo) session.moveSheet(0, 1);
      return picked;
    },
  } as unknown as Shell;
  const { pictureIn, thingAt, thingWords, thingFill, wordBox } = thingHandlers(shell);
  const answers: unknown[] = [];
  for (picked of [null, film, join(folder, 'none.png'), logo]) {
    const {
      ok,
      why = null,
      canceled = false,
    } = (await pictureIn(session, 0, cellNamed('B2'))) as {
      readonly ok: boolean;
      readonly why?: string | null;
      readonly canceled?: boolean;
    };
    answers.push(ok || why || canceled);
  }
  assert.deepEqual(answers, [
    true,
    'That picture is larger than 15 MB, so it is not put in.',
    'That file could not be read.',
    true,
  ]);
  assert.deepEqual(
    [0, 1].map(sheet => thingAt(session, sheet, 3).ok),
    [true, false],
    'it is on the sheet that was shown',
  );
  const gone = 'That is not on the sheet any more.';
  for (const answer of [
    thingAt(session, 0, 1.5),
    thingWords(session, 0, 3, { words: 1 }),
    thingFill(session, 0, 3, 'red'),
  ]) {
    assert.deepEqual([answer.ok, 'why' in answer && answer.why], [false, gone]);
  }
  const long = wordBox(session, 0, cellNamed('A1'), 'x'.repeat(40_001));
  assert.equal('why' in long && long.why, 'That is too long for a word box.');
});
