/**
 * How long the grid takes to draw while a person scrolls: a full screen of filled cells, a step at a time, every way and
 * at several zooms. `node bench/grid.ts [scale]` opens a window off the screen and prints the times measured in the page.
 */
import type { Cell } from '../src/bridge/types.ts';
import { openGridPage } from '../test/gridpage.ts';
import { filledSheet } from '../test/recorded.ts';

const scale = Number(process.argv[2] ?? 1);
const page = await openGridPage({ scale, width: 1920, height: 1080 });

const MEASURE = `
globalThis.times = [];
const next = requestAnimationFrame.bind(globalThis);
globalThis.requestAnimationFrame = draw => next(at => {
  const started = performance.now();
  draw(at);
  times.push(performance.now() - started);
});`;

/** Scrolls by a step a frame and answers the draw passes' times in order, and the most cell boxes there were. */
const scrolling = (dx: number, dy: number): string => `(async () => {
  const box = document.querySelector('.g-scroll');
  times.length = 0;
  let most = 0;
  for (let i = 0; i < 120; i++) {
    box.scrollLeft += ${dx};
    box.scrollTop += ${dy};
    await new Promise(resolve => next(() => next(resolve)));
    most = Math.max(most, document.querySelectorAll('.g-cell').length);
  }
  return { times: times.toSorted((a, b) => a - b), most };
})()`;

const texts = (row: number, col: number): Cell =>
  col % 3 === 0
    ? [col, 2, `Item ${row} of ${col}, kept in words`, 'text', null, -1, '', false]
    : [col, col % 3, String((row * 7919 + col * 104729) % 100000), 'number', null, -1, '', false];

try {
  await page.run(MEASURE);
  for (const zoom of [100, 60, 25, 10]) {
    await page.show(filledSheet({ rows: 1_048_576, cols: 80, zoom, dpr: scale, cell: texts }));
    for (const [name, dx, dy] of [
      ['down', 0, 100],
      ['a page down', 0, 900],
      ['across', 60, 0],
    ] as const) {
      const { times, most } = (await page.run(scrolling(dx, dy))) as { times: number[]; most: number };
      const at = (share: number): string => (times[Math.floor((times.length - 1) * share)] ?? 0).toFixed(1);
      console.log(`${zoom}% ${name}: half ${at(0.5)} ms, 95% ${at(0.95)} ms, most ${at(1)} ms; ${most} cell boxes`);
    }
  }
} finally {
  await page.close();
}
