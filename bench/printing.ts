/** What a PDF costs, beside what the browser engine needs for as many pages of plain boxes with the same texts. */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { buildPages } from '../scripts/build.ts';
import { openHidden } from '../src/desktop/hidden.ts';
import { createPress } from '../src/main/press.ts';
import type { Session } from '../src/main/session/index.ts';
import { sheetRows } from '../src/main/sheets/index.ts';
import { CSP } from '../src/main/window.ts';
import { ledger, openedSession, packed } from './ledger.ts';
import { type Measure, must } from './measure.ts';

/**
 * This sets the size of the sheet, 24 * 43 = 1,032 rows, and is also the count that the finished
 * PDF is checked against.
 */
const PAGES = 24;
const RUNS = 3;

/** Milliseconds for the work, its engine's start aside. */
async function pdfOf(session: Session): Promise<number> {
  // The press is begun and awaited before the clock starts, which keeps its start out of the
  // figure. It is ended before the count is checked, so a wrong count does not leave it open.
  const printing = createPress(tmpdir()).begin()!;
  await printing.ready();
  const started = performance.now();
  const { count } = must(await printing.draw(session, 0));
  const took = performance.now() - started;
  await printing.end();
  if (count !== PAGES) throw new Error(`bench: ${count} pages, not ${PAGES}`);
  return took;
}

/**
 * Runs as a module in the hidden page, so the compiler does not check it. It asks for the texts,
 * builds one box for each, and tells 'drawn' once all are in the document; without that message
 * the measurement would wait for ever.
 */
const PLAIN = `
  const pages = await host.ask('texts', []);
  for (const texts of pages) {
    const page = document.createElement('div');
    page.className = 'page';
    for (const [x, y, text] of texts) {
      const box = document.createElement('div');
      box.textContent = text;
      box.style.left = x + 'px';
      box.style.top = y + 'px';
      page.append(box);
    }
    document.body.append(page);
  }
  host.tell('drawn', []);
`;
/**
 * At 96 pixels to 72 points, 612pt by 792pt is 816 by 1,056 pixels, so each .page box fills
 * exactly one sheet of paper. A change to one size needs the other changed too, and the size given
 * to toPdf as well.
 */
const STYLE =
  '@page { size: 612pt 792pt; margin: 0 } body { margin: 0; font: 15px Carlito } .page { position: relative; width: 816px; height: 1056px; contain: strict } .page > * { position: absolute }';

async function plainPdfOf(session: Session): Promise<number> {
  const files = mkdtempSync(join(tmpdir(), 'calvora-plain-'));
  writeFileSync(
    join(files, 'plain.html'),
    `<link rel="icon" href="data:,"><link rel="stylesheet" href="plain.css"><script type="module" src="plain.js"></script>`,
  );
  writeFileSync(join(files, 'plain.css'), STYLE);
  writeFileSync(join(files, 'plain.js'), PLAIN);
  const drawn = Promise.withResolvers<void>();
  // Each text gets a place by column and by row within its page. The first row of a page stands at
  // (0 + 3) * 20 = 60 pixels and the forty-third at 900, inside the height of 1,056; column number
  // 2 stands at 128 pixels.
  const texts = must(session.printJob(0)).pages.map(({ rows: [first, last] }) =>
    sheetRows(session.prep, 0, first, last).flatMap(([row, cells]) =>
      cells.map(cell => [cell[0] * 64, (row - first + 3) * 20, cell[2]]),
    ),
  );
  const page = await openHidden({
    title: 'Plain',
    files,
    policy: CSP,
    temporary: tmpdir(),
    preload: 'host => { globalThis.host = host; }',
    // The page uses two channels: 'texts' is answered with the list, and whatever else arrives
    // counts as the sign that drawing is done.
    onRequest: channel => (channel === 'texts' ? texts : drawn.resolve()),
    onFault: fault => console.error(fault),
  });
  // The clock starts once the engine is up, as in pdfOf, so both figures leave its start aside.
  // Loading, building the boxes and making the PDF all count.
  const started = performance.now();
  await page.load('plain.html');
  await drawn.promise;
  await page.toPdf([612, 792]);
  const took = performance.now() - started;
  await page.end();
  rmSync(files, { recursive: true });
  return took;
}

const pdf: Measure = {
  what: `a PDF of ${PAGES} full pages`,
  beside: 'as many plain boxes with the same texts',
  promised: { times: 2 },
  measure: async () => {
    // The program's pages are built before anything is timed, so the build is in neither figure.
    await buildPages();
    // Letter pages, each of 43 rows and of all columns.
    const session = openedSession(packed({ Ledger: ledger({ rows: PAGES * 43 }) }));
    must(session.setPaper(0, { margins: { left: 0.7, right: 0.7 } }));
    const [took, unavoidable]: [number[], number[]] = [[], []];
    // The two sides take turns, so that a slow spell of the machine is less likely to hit one side
    // alone. The shortest run of each is kept, since disturbance only adds time.
    for (let run = 0; run < RUNS; run++) {
      unavoidable.push(await plainPdfOf(session));
      took.push(await pdfOf(session));
    }
    return { took: Math.min(...took), unavoidable: Math.min(...unavoidable) };
  },
};

export const measures: readonly Measure[] = [pdf];
