import assert from 'node:assert/strict';
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import { buildPages } from '../../scripts/build.ts';
import { type MadeSheet, sheetXml } from '../../test/book.ts';
import { png } from '../../test/corpus-maker/image.ts';
import { enginesOn } from '../../test/engines.ts';
import { randomFrom } from '../../test/mixes.ts';
import { readPdf } from '../../test/pdf.ts';
import { blockNamed, cellNamed } from '../../test/places.ts';
import { folderFor, madeSession } from '../../test/session.ts';
import { pngBytes } from '../../test/things.ts';
import type { PrintJob } from '../bridge/types.ts';
import { RELS_NS } from '../xlsx/read/workbook.ts';
import { createPress, runsOf } from './press.ts';
import type { Session } from './session/index.ts';
import { sheetRows } from './sheets/index.ts';

/** A block of words, each its own place: "r2c3". */
const words = (rows: number, cols: number): MadeSheet =>
  Object.fromEntries(
    Array.from({ length: rows * cols }, (_, at) => {
      const [row, col] = [Math.floor(at / cols) + 1, (at % cols) + 1];
      const letters = col > 26 ? `A${String.fromCharCode(38 + col)}` : String.fromCharCode(64 + col);
      return [`${letters}${row}`, `r${row}c${col}`];
    }),
  );

const pictureOf = (bytes: Uint8Array) => ({ name: 'map.png', data: Buffer.from(bytes).toString('base64') });

type Sheet = {
  readonly cells: MadeSheet;
  readonly set?: (session: Session) => unknown;
  readonly pages: number;
  readonly size?: readonly [number, number];
  /** Its cells' words stand in a chart too. */
  readonly charted?: true;
  readonly pictures?: number;
};

const SHEETS: { readonly [what: string]: Sheet } = {
  'a wide one': { cells: words(5, 30), pages: 3 },
  'one column more than a page holds': { cells: words(5, 11), pages: 2 },
  'a long one': { cells: words(150, 4), pages: 4 },
  'one on its side': {
    cells: words(40, 12),
    set: session => session.setPaper(0, { page: { orientation: 'landscape' } }),
    pages: 2,
    size: [792, 612],
  },
  'a fitted one': {
    cells: words(10, 20),
    set: session => session.setPaper(0, { page: { fitToPage: true, fitToWidth: 1, fitToHeight: 0 } }),
    pages: 1,
  },
  'one with rows that repeat': {
    cells: words(100, 3),
    set: session => session.setPaper(0, { titles: { rows: '1:2', cols: '' } }),
    pages: 3,
  },
  'two print areas': {
    cells: words(30, 8),
    set: session => session.setPaper(0, { area: 'A1:B3, D10:E20' }),
    pages: 2,
  },
  'a chart': {
    cells: { A1: 'North', B1: 3, A2: 'South', B2: 5 },
    set: session => session.makeChart(0, blockNamed('A1:B2'), 'column', { x: 10, y: 80 }),
    pages: 1,
    charted: true,
  },
  'a small picture, a large one, and one that nobody could draw': {
    cells: { A1: 'Map' },
    set: session => {
      session.picture(0, cellNamed('B3'), pictureOf(png(40, 30, () => [200, 30, 30])));
      session.picture(
        0,
        cellNamed('F3'),
        pictureOf(png(200, 200, (x, y) => [(x * x * y) % 251, (x * y * y) % 241, (x ^ y) % 239])),
      );
      return session.picture(0, cellNamed('B9'), pictureOf(pngBytes()));
    },
    pages: 1,
    pictures: 2,
  },
  'slanted headings that wrap': {
    cells: { A1: 'A long heading here', B1: 'Share of the year', C1: 'Amounts in all, taxed', D1: 'Paid on the day' },
    set: session =>
      session.formatMany(0, blockNamed('A1:D1'), [
        ['rotation', 45],
        ['wrap', true],
      ]),
    pages: 1,
  },
  'letters of other scripts': { cells: { A1: 'Ελλάδα', A2: 'Київ', B2: 'żółć', A3: 'مرحبا', A4: 'שלום' }, pages: 1 },
  'black and white with errors': {
    cells: { A1: 'kept', A2: ['=1/0', '#DIV/0!'] },
    set: session => session.setPaper(0, { page: { blackAndWhite: true, errors: 'dash' } }),
    pages: 1,
  },
};

/** As a sheet begins on which things can be put. */
const ROOT = `<worksheet xmlns:r="${RELS_NS}"><sheetFormatPr defaultRowHeight="15"/>`;

/** The texts of the cells that a page shows. */
function expected(session: Session, { errors }: PrintJob, page: PrintJob['pages'][number]): readonly string[] {
  const [rows, cols] = [
    [page.rows, page.titleRows],
    [page.cols, page.titleCols],
  ];
  const isIn = (spans: typeof rows, at: number): boolean => spans.some(span => span && at >= span[0] && at <= span[1]);
  return sheetRows(session.prep, 0, 1, 2000)
    .filter(([row]) => isIn(rows, row))
    .flatMap(([, cells]) => cells.filter(([col, , text]) => text !== '' && isIn(cols, col)))
    .map(([, , text, kind]) => (kind === 'error' ? (errors ?? text) : text));
}

const inOrder = (texts: readonly string[]): readonly string[] => texts.filter(text => text !== '').toSorted();

async function pdfOf(t: TestContext, session: Session, patience?: number) {
  await buildPages();
  const folder = folderFor(t);
  const press = createPress(folder, patience);
  const printing = press.begin()!;
  assert.equal(press.begin(), null);
  const drawing = printing.draw(session, 0);
  return {
    folder,
    drawing,
    /** Nothing is left of it. */
    end: async () => {
      await printing.end();
      // What writes down the browser's own crashes ends a moment after it.
      for (let tries = 0; tries < 100 && enginesOn(folder).length > 0; tries++) await pause(50);
      assert.deepEqual([readdirSync(folder), enginesOn(folder)], [[], []]);
    },
  };
}

for (const [what, { cells, set, pages, size = [612, 792], charted, pictures = 0 }] of Object.entries(SHEETS)) {
  test(`a PDF of ${what} has its pages, each with its own words`, async t => {
    const session = madeSession(t, { Sheet: sheetXml(cells).replace('<worksheet>', ROOT) });
    const answer = set?.(session) as { readonly ok: boolean } | undefined;
    assert.notEqual(answer?.ok, false, JSON.stringify(answer));
    const { drawing, end } = await pdfOf(t, session);
    // What is typed from now on is not in it.
    session.type(0, cellNamed('A1'), 'too late');
    const drawn = await drawing;
    await end();
    session.undoAll();
    assert.ok(drawn.ok, JSON.stringify(drawn));
    const read = readPdf(drawn.pdf!);
    assert.deepEqual([drawn.count, read.length], [pages, pages]);
    for (const [at, page] of read.entries()) {
      const own = expected(session, drawn.job, drawn.job.pages[at]!);
      const found = page.text.split('\n');
      const texts = charted ? found.filter(text => own.includes(text)) : found;
      assert.deepEqual(inOrder(texts), inOrder(charted ? [...own, ...own] : own), `page ${at + 1}`);
      assert.deepEqual(page.size, size);
      assert.equal(page.pictures, pictures);
    }
  });
}

test('every cell of a sheet is on paper once, however wide and high its lines are', async t => {
  const random = randomFrom(Number(process.env['CALVORA_SEED'] ?? 7));
  for (let made = 0; made < 6; made++) {
    const [rows, cols] = [1 + random.below(90), 1 + random.below(34)];
    const session = madeSession(t, { Sheet: sheetXml(words(rows, cols)).replace('<worksheet>', ROOT) });
    for (let sized = random.below(6); sized > 0; sized--) {
      const col = 1 + random.below(cols);
      session.width(0, col, col, 6 + random.below(40));
    }
    if (random.below(2) === 0) session.setPaper(0, { page: { orientation: 'landscape' } });
    const { drawing, end } = await pdfOf(t, session);
    const drawn = await drawing;
    await end();
    assert.ok(drawn.ok, JSON.stringify(drawn));
    const found = readPdf(drawn.pdf!).flatMap(page => page.text.split('\n').filter(text => text !== ''));
    assert.deepEqual(found.toSorted(), Object.values(words(rows, cols)).toSorted(), `${rows} by ${cols}`);
  }
});

test('a text that runs over many pages goes on from each to the next, to its end', async t => {
  const numbers = Array.from({ length: 300 }, (_, at) => String(1000 + at));
  const { drawing, end } = await pdfOf(t, madeSession(t, { Sheet: { A1: numbers.join(' ') } }));
  const drawn = await drawing;
  await end();
  assert.ok(drawn.ok, JSON.stringify(drawn));
  const pages = readPdf(drawn.pdf!).map(page => page.text.replaceAll('\n', ''));
  assert.equal(pages.length, drawn.count);
  for (const [at, number] of numbers.entries()) {
    // One may be cut where a page ends.
    const halved = pages.some(
      (page, n) => page.includes(numbers[at - 1] ?? '') && pages[n + 1]?.includes(numbers[at + 1] ?? ''),
    );
    assert.ok(halved || pages.some(page => page.includes(number)), number);
  }
  assert.ok(
    pages.every(page => page.length < 150),
    'each shows its own part',
  );
});

test('a browser that ends while it draws, and one that takes too long, leave a sentence and nothing else', async t => {
  const session = madeSession(t, { Sheet: words(400, 8) });
  const killed = await pdfOf(t, session);
  while (enginesOn(killed.folder).length === 0) await pause(20);
  for (const pid of enginesOn(killed.folder)) process.kill(pid, 'SIGKILL');
  const gone = await killed.drawing;
  assert.ok(
    !gone.ok && 'why' in gone && /^The (pages could not be drawn|browser .* did not start)/.test(gone.why),
    JSON.stringify(gone),
  );
  await killed.end();

  const slow = await pdfOf(t, session, 30);
  assert.deepEqual(await slow.drawing, {
    ok: false,
    why: 'The pages took too long to draw, so nothing was made.',
  });
  await slow.end();
});

test('very many pages say how far they are, and are given up at once', async t => {
  const folder = folderFor(t);
  const press = createPress(folder);
  const printing = press.begin()!;
  const drawing = printing.draw(madeSession(t, { Sheet: words(4000, 4) }), 0);
  while (!press.going()?.done) await pause(20);
  assert.ok(press.going()!.done < press.going()!.count);
  press.stop();
  assert.deepEqual(await drawing, { ok: false, canceled: true });
  await printing.end();
  assert.deepEqual([readdirSync(folder), enginesOn(folder), press.going()], [[], [], null]);
});

test('a sheet that cannot be laid out, and a disk without room for the browser, are said', async t => {
  const session = madeSession(t, { Sheet: {}, Other: { A1: 1 } });
  const printing = createPress(join(folderFor(t), 'gone')).begin()!;
  const [empty, nowhere] = [await printing.draw(session, 0), await printing.draw(session, 1)];
  await printing.end();
  assert.deepEqual(empty, { ok: false, why: 'There is nothing on this sheet to print.' });
  assert.deepEqual(nowhere, {
    ok: false,
    why: 'The pages could not be drawn — that folder is not there any more.',
  });
});

test('rows that touch or overlap are fetched once', () => {
  assert.deepEqual(runsOf([[40, 90], [1, 2], [], [91, 95], [1, 3], [200, 200]]), [
    [1, 3],
    [40, 95],
    [200, 200],
  ]);
});
