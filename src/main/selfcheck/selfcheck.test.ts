/*
 * Holds pieces of the self-check to fixed answers under Node's own test runner. The first three
 * tests run tables of cases through the comparison of texts, the contrast formula and the reading
 * of arguments. The last two build the corpus before anything else, and the very last reads its
 * protected workbook from disk, unlocks it and opens what comes out.
 */
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { test } from 'node:test';
import { runInNewContext } from 'node:vm';
import { PASSWORDS } from '../../../test/corpus-maker/books.ts';
import { makeCorpus } from '../../../test/corpus-maker/index.ts';
import { unlock } from '../../xlsx/files/locked.ts';
import { openWorkbook } from '../../xlsx/read/workbook.ts';
import { compareTexts, inWords } from './comparison.ts';
import { corpusPath, type SheetTexts } from './corpus.ts';
import { askedFor } from './driver.ts';
import { CONTRAST_HELPERS } from './probes/index.ts';
import { run } from './startup.ts';
import { WALKS } from './walks/index.ts';

/**
 * Row 20 lies past `r1`, which is why B20 is not missed when it is not drawn.
 */
const VISIBLE = { r0: 1, r1: 10, c0: 1, c1: 5 };

/**
 * Column C and row 4 are marked hidden in every case, so C2 and B4 are not expected on the screen.
 */
const texts = (atWidth: SheetTexts['atWidth']): SheetTexts => ({
  name: 'Sheet1',
  atWidth,
  columns: [['C', 0, 0, true]],
  rowHeights: [[4, 0, true]],
});

// Any run of # signs equals any other, and extra spaces do not count, but letter case does. An
// expected text in sight that is not drawn is wrong. A drawn text that is not expected is wrong
// too, yet not counted as compared, hence "0 compared; 1 wrong".
test("the cells on the screen are held to Excel's both ways", () => {
  const cases: readonly (readonly [
    drawn: { readonly [ref: string]: string },
    excel: SheetTexts['atWidth'],
    words: string,
  ])[] = [
    [{ A1: '###' }, { A1: '########' }, '1 compared'],
    [{ A1: '12' }, { A1: '####' }, '1 compared; 1 wrong: A1: "12" vs "####"'],
    [{ A1: 'a  b ' }, { A1: 'a b' }, '1 compared'],
    [{ A1: 'a' }, { A1: 'A' }, '1 compared; 1 wrong: A1: "a" vs "A"'],
    [{}, { B2: '5' }, '1 compared; 1 wrong: B2: "" vs "5"'],
    // Out of sight, or hidden: compared only when drawn.
    [{}, { B20: '5', C2: '5', B4: '5' }, '0 compared'],
    [{ Z99: 'x' }, {}, '0 compared; 1 wrong: Z99: drawn "x", Excel shows nothing'],
  ];
  for (const [drawn, excel, words] of cases) {
    assert.equal(inWords(compareTexts(texts(excel), drawn, VISIBLE)), words);
  }
});

// Black on white is (1 + 0.05) / (0 + 0.05) = 21, and a colour on itself is 1. The half-clear pair
// also gives 21, so opacity plays no part. Colour names and hex forms answer null instead of a
// ratio.
test('contrast is worked out from the colours a page computes, and from no others', () => {
  const cases = [
    ['rgb(0, 0, 0)', 'rgb(255, 255, 255)', 21],
    ['rgb(255, 255, 255)', 'rgb(255, 255, 255)', 1],
    ['rgba(0, 0, 0, 0.5)', 'color(srgb 1 1 1 / 0.5)', 21],
    ['black', 'rgb(255, 255, 255)', null],
    ['', '#ffffff', null],
  ] as const;
  for (const [one, other, ratio] of cases) {
    // The helpers are script text for the page, so they run in a bare context without page or Node
    // globals. The call comes last because its value is the script's result.
    const script = `${CONTRAST_HELPERS}; contrast(${JSON.stringify(one)}, ${JSON.stringify(other)})`;
    assert.equal(runInNewContext(script), ratio, `${one} on ${other}`);
  }
});

// The first `--only` counts and later ones are ignored. Names are split at commas and keep their
// case; an empty list means all the walks, as does none.
test('a run takes the walks it is asked for, and all of them otherwise', () => {
  const cases = [
    [['--ui-smoke', '--only=typing', '--only=paste'], ['typing']],
    [['--only=lines,Typing'], ['lines', 'Typing']],
    [['--only='], [...WALKS.keys()]],
    [[], [...WALKS.keys()]],
  ] as const;
  for (const [argv, walks] of cases) assert.deepEqual(askedFor(argv), walks);
});

test('the pieces of a start pass their own check', async () => {
  makeCorpus();
  assert.equal(await run('1.0.0'), 0);
});

test('a workbook locked by the published rules opens with its password alone', () => {
  makeCorpus();
  const locked = new Uint8Array(readFileSync(corpusPath('protected.xlsx')));
  const book = openWorkbook(unlock(locked, PASSWORDS.password).bytes!);
  // Gives false instead of a name if the workbook did not open, so the test fails here rather than
  // on a missing sheet.
  assert.equal(book.ok && book.sheets[0]?.name, 'Secret');
  // A wrong password has to come back as a fault with its reason, not as a thrown error.
  assert.equal(unlock(locked, PASSWORDS.near).fault?.reason, 'wrongPassword');
});
