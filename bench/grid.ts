/**
 * How long the grid takes to draw while a person scrolls a full screen of filled cells, beside making a plain box with a
 * text for every cell on the screen. Measured in the page of a real window; of all passes the slowest but one in twenty counts.
 * People scroll all day: what is promised holds from the second second on, when the browser has compiled what runs.
 */
import type { Cell } from '../src/bridge/types.ts';
import { openGridPage } from '../test/gridpage.ts';
import { filledSheet } from '../test/gridsheets.ts';
import type { Limit, Measure, Times } from './measure.ts';

const MOST_BOXES = 3000;

/** Times every draw pass, which the grid makes in an animation frame. */
const LISTEN = `
globalThis.times = [];
globalThis.next = requestAnimationFrame.bind(globalThis);
globalThis.requestAnimationFrame = draw => next(at => {
  const started = performance.now();
  draw(at);
  times.push(performance.now() - started);
});`;

const WINDOW = { width: 1920, height: 1080 };
const COLUMNS = 80;

/** Cells on the screen, of the usual size at 100%. */
const onScreen = (zoom: number): number => {
  const size = zoom / 100;
  return Math.round((WINDOW.height / (20 * size)) * Math.min(COLUMNS, WINDOW.width / (64 * size)));
};

/** Steps, of which a second has sixty. */
const FIRST_SECOND = 60;

const scrolling = (dx: number, dy: number, cells: number, from: number): string => `(async () => {
  const box = document.querySelector('.g-scroll');
  const late = list => list.toSorted((a, b) => a - b)[Math.floor(list.length * 0.95)] ?? 0;
  let most = 0;
  let dx = ${dx};
  for (let i = 0; i < ${from + 2 * FIRST_SECOND}; i++) {
    if (i === ${from}) times.length = 0;
    const { scrollLeft } = box;
    box.scrollLeft += dx;
    // At the sheet's side it goes back.
    if (dx !== 0 && box.scrollLeft === scrollLeft) box.scrollLeft += dx = -dx;
    box.scrollTop += ${dy};
    await new Promise(resolve => next(() => next(resolve)));
    most = Math.max(most, document.querySelectorAll('.g-cell').length);
  }
  const took = late(times);
  const plain = Array.from({ length: 20 }, () => {
    const started = performance.now();
    const host = document.createElement('div');
    for (let i = 0; i < ${cells}; i++) {
      const cell = document.createElement('div');
      cell.textContent = String(i * 7919);
      host.append(cell);
    }
    document.body.append(host);
    host.remove();
    return performance.now() - started;
  });
  return { took, unavoidable: late(plain), most };
})()`;

const texts = (row: number, col: number): Cell =>
  col % 3 === 0
    ? [col, 2, `Item ${row} of ${col}, kept in words`, 'text', null, -1, '', false]
    : [col, col % 3, String((row * 7919 + col * 104729) % 100000), 'number', null, -1, '', false];

const scrolled = (
  how: string,
  zoom: number,
  [dx, dy]: readonly [number, number],
  promised: Limit | null,
  from = FIRST_SECOND,
): Measure => ({
  what: `${how} at ${zoom}%, of 1,048,576 rows`,
  beside: 'a plain box for each cell',
  promised,
  async measure(): Promise<Times> {
    const page = await openGridPage(WINDOW);
    try {
      await page.run(LISTEN);
      await page.show(filledSheet({ rows: 1_048_576, cols: COLUMNS, zoom, cell: texts }));
      const { most, ...times } = (await page.run(scrolling(dx, dy, onScreen(zoom), from))) as Times & {
        readonly most: number;
      };
      if (most >= MOST_BOXES) throw new Error(`bench: ${most} cells drawn at a time, ${MOST_BOXES} are too many`);
      return times;
    } finally {
      await page.close();
    }
  },
});

const SMOOTH: Limit = { ms: 8 };

export const measures: readonly Measure[] = [
  scrolled('scrolling down', 100, [0, 100], SMOOTH),
  scrolled('scrolling across', 100, [60, 0], SMOOTH),
  scrolled('scrolling down', 25, [0, 100], SMOOTH),
  scrolled('the same from the first moment', 25, [0, 100], null, 0),
  scrolled('a whole screen further', 100, [0, 900], null),
  scrolled('a whole screen further', 25, [0, 900], null),
];
