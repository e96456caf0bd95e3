/*
 * Checks the arithmetic behind what is drawn in and around cells with plain numbers and without a
 * document: bars, tiny charts, frames, icon sets, borders, colours and font lists. The scale `z`
 * returns a length unchanged, so the expected values are those at 100%. Fractions are compared
 * through `near`, whole pixels exactly. The border tests hand one row at a time to `edgesOf` and
 * look at the list of lines it returns.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { anchorBox, bar, pictureFrame, spark } from './cellgeometry.ts';
import { shapesOf } from './cellicons.ts';
import { edgesOf, pathsOf } from './edges.ts';
import { mixWhite, tickRect } from './marks.ts';
import { familiesFor } from './text.ts';
import type { Look } from './types.ts';

const z = (length: number): number => length;
const near = (actual: number, expected: number, what = ''): void =>
  assert.ok(Math.abs(actual - expected) < 0.001, `${what} ${actual}, not ${expected}`);

test('a data bar gives way to its axis', () => {
  const whole = bar({ from: 0, to: 0.5, axis: null }, 64, 20, z);
  // The room is the cell less its margins: 64 - 1.75 - 2.07 = 60.18 wide and 20 - 1.69 - 3.22 =
  // 15.09 high. Half of that width is the 30.09 of the fill.
  near(whole.room.width, 60.18);
  near(whole.room.height, 15.09);
  near(whole.fill!.width, 30.09);
  const axis = { at: 0.5, color: '#000000' };
  const up = bar({ from: 0.5, to: 1, axis }, 64, 20, z);
  // The axis stands at 30.09 in the room and its line begins 0.496 before that, at 29.594. A bar
  // to its right starts 0.784 after it, at 30.874; its end would move to 60.964 and is held at the
  // room's 60.18.
  near(up.axis!.left, 29.594);
  near(up.fill!.left, 30.874);
  near(up.fill!.left + up.fill!.width, 60.18);
  const down = bar({ from: 0.25, to: 0.5, axis }, 64, 20, z);
  // A bar to the left of the axis moves back by 0.496 at both ends: 15.045 becomes 14.549, and
  // 30.09 becomes 29.594, just where the line begins.
  near(down.fill!.left, 14.549);
  near(down.fill!.left + down.fill!.width, 29.594);
  // A fill 0.1 wide is under the least width of 0.16 and is left out. A cell 3 wide is narrower
  // than its margins, so its room is 0 and even a full bar has nothing to fill.
  assert.equal(bar({ from: 0, to: 0.1 / 60.18, axis: null }, 64, 20, z).fill, null);
  assert.equal(bar({ from: 0, to: 1, axis: null }, 3, 20, z).fill, null);
});

test('a tiny chart joins its points over gaps only when told, and its columns stand on the foot', () => {
  const spec = {
    foot: null,
    joined: false,
    marks: [],
    color: '#111111',
    negative: '#222222',
    axis: null,
    weight: 0.75,
  };
  // The gap in the middle splits the line into two runs of one point each; with `joined` the same
  // points make one run of two.
  const line = { ...spec, type: 'line', points: [0, null, 1] };
  assert.deepEqual(
    spark(line, 64, 20, z).runs.map(run => run.length),
    [1, 1],
  );
  assert.equal(spark({ ...line, joined: true }, 64, 20, z).runs[0]!.length, 2);
  // The first point equals the foot, so its column has no height and gets the least one, 0.48,
  // standing on the foot. The second is below the foot: its top is the foot's line, and it takes
  // the colour for negative values.
  const [flat, low] = spark({ ...spec, type: 'column', points: [0.5, 0.2], foot: 0.5 }, 64, 20, z).columns;
  near(flat!.h, 0.48);
  near(low!.y, flat!.y + flat!.h, 'a low column hangs from the foot');
  assert.equal(low!.fill, '#222222');
  // In a stacked chart a value of 0 has no column, so two points leave one.
  assert.equal(spark({ ...spec, type: 'stacked', points: [0, 1] }, 64, 20, z).columns.length, 1);
});

test('a turned picture and an anchored object stand where the file puts them', () => {
  const box = { left: 0, top: 0, width: 100, height: 50 };
  // The frame keeps the box's centre, (50, 25), while width and height change places: left is (100
  // - 50) / 2 = 25 and top is (50 - 100) / 2 = -25.
  assert.deepEqual(pictureFrame(90, box), { left: 25, top: -25, width: 50, height: 100 });
  assert.deepEqual(pictureFrame(-90, box), pictureFrame(270, box));
  // The range of lying pictures ends before 135, so the very same box comes back, not a copy.
  assert.equal(pictureFrame(135, box), box);
  const at = (line: number): number => [0, 0, 20, 20, 40][line] ?? 40;
  const from = { col: 0, colOff: 30, row: 1, rowOff: 9 };
  const size = { w: 30, h: 10 };
  assert.deepEqual(anchorBox({ from, size }, at, at, z), { left: 20, top: 20, width: 30, height: 10 });
});

test('every icon set has its icons, and no more', () => {
  const sets =
    '3Arrows 3ArrowsGray 3Flags 3TrafficLights1 3TrafficLights2 3Signs 3Symbols 3Symbols2 3Stars 3Triangles 4Arrows 4ArrowsGray 4RedToBlack 4Rating 4TrafficLights 5Arrows 5ArrowsGray 5Rating 5Quarters 5Boxes';
  for (const set of sets.split(' ')) {
    // The first character of a set's name is its number of icons, so the last valid index is one
    // less.
    const count = Number(set[0]);
    assert.ok(shapesOf(set, count - 1), set);
    assert.equal(shapesOf(set, count), null, set);
  }
  // A name that plain objects inherit must not be found as a set.
  assert.equal(shapesOf('constructor', 0), null);
});

test('two cells share one border, a merged area has none inside', () => {
  const thin = { width: 1, line: 'solid', color: '#000000' } as const;
  const thick = { width: 3, line: 'solid', color: '#FF0000' } as const;
  const none = { left: null, right: null, top: null, bottom: null };
  const borders = new Map<number, Look['border']>([
    [1, { ...none, right: thin, bottom: thin }],
    [2, { ...none, left: thick, bottom: thin }],
    [3, { ...none, left: thin, right: thin }],
  ]);
  // Columns 2 and 3 are one area, so the left border that column 3's format asks for lies inside
  // it and must not appear.
  const merged = { top: 1, left: 2, bottom: 1, right: 3 };
  const edges = edgesOf({
    row: 1,
    next: 2,
    columns: [1, 2, 3, 4],
    hasLead: false,
    over: null,
    beside: null,
    firstCol: 1,
    borders: [1, 2, 3, 4].map(col => borders.get(col) ?? null),
    under: [null, null, null, null],
    mergeAt: (row, col) => (row === 1 && col > 1 && col < 4 ? merged : null),
    left: col => (col - 1) * 50,
    height: 20,
    dpr: 1,
  });
  const drawn = edges.map(({ left, top, length, down, line }) => [left, top, length, down, line.width]);
  // Column 2 starts at 50, where a thin and a thick border meet: one line of width 3 from 48 is
  // left of them. The area's right border stands at 149, before 150. The bottom borders of columns
  // 1 and 2 become one line, from a pixel before the first column to 100.
  assert.deepEqual(drawn, [
    [48, 0, 20, true, 3],
    [149, 0, 20, true, 1],
    [-1, 19, 101, false, 1],
  ]);
  assert.equal(pathsOf(edges).size, 2, 'one drawing a colour');
});

test('the first column of a page draws its left border, which the one before it would', () => {
  const thin = { width: 1, line: 'solid', color: '#000000' } as const;
  const none = { left: null, right: null, top: null, bottom: null };
  const linesFrom = (firstCol: number, beside: Look['border'] | null = null) =>
    edgesOf({
      ...{ row: 1, next: 2, columns: [1, 2, 3, 4], hasLead: false, over: null, beside, firstCol },
      borders: [null, null, { ...none, left: thin }, null],
      under: [null, null, null, null],
      mergeAt: () => null,
      left: col => (col - 1) * 50,
      height: 20,
      dpr: 1,
    }).map(({ left }) => left);
  assert.deepEqual(linesFrom(1), [99]);
  // Column 3 starts at 100. The line at 99 belongs to the column before it; a page that begins
  // with column 3 needs another at 100, within its own first column.
  assert.deepEqual(linesFrom(3), [99, 100]);
  assert.deepEqual(linesFrom(3, { ...none, right: thin }), [99], 'on paper the title beside it has the line');
});

test('borders of any thickness that meet leave no corner open', () => {
  const line = (width: number) => (width === 0 ? null : ({ width, line: 'solid', color: '#000000' } as const));
  const none = { left: null, right: null, top: null, bottom: null };
  const widths = [0, 1, 2, 3];
  // Four arms with four widths each, 0 for none, give 256 crossings, all at the point (20, 20).
  for (const [up, down, left, right] of widths.flatMap(a =>
    widths.flatMap(b => widths.flatMap(c => widths.map(d => [a, b, c, d] as const))),
  )) {
    // The upper arm is the right border of the first cell and the lower arm that of the cell under
    // it; the left and right arms are the bottom borders of the first row's two cells.
    const rows = [
      [{ ...none, right: line(up), bottom: line(left) }, { ...none, bottom: line(right) }, none],
      [{ ...none, right: line(down) }, none, none],
      [none, none, none],
    ];
    const drawn = [0, 1].flatMap(at =>
      edgesOf({
        row: at + 1,
        next: at + 2,
        columns: [1, 2, 3],
        hasLead: false,
        over: null,
        beside: null,
        firstCol: 1,
        borders: rows[at]!,
        under: rows[at + 1]!,
        mergeAt: () => null,
        left: col => (col - 1) * 20,
        height: 20,
        dpr: 1,
      }).map(edge => ({ ...edge, top: edge.top + at * 20 })),
    );
    // A pixel is covered when its corner lies in some line's rectangle, with the far edges left
    // out so that touching lines don't count twice. `thick` is the width of a line that goes down
    // and the height of one that goes across.
    const holds = (x: number, y: number): boolean =>
      drawn.some(({ left, top, length, thick, down }) => {
        const [w, h] = down ? [thick, length] : [length, thick];
        return x >= left && x < left + w && y >= top && y < top + h;
      });
    // The square in which the thickest lines cross; a thick line's last pixel lies past the edge.
    const [across, along] = [Math.max(up, down), Math.max(left, right)];
    // Lines of 1 and 2 pixels end at the edge, from -1 and -2. One of 3 starts at -2 too and so
    // covers -2, -1 and 0. With no line in one of the directions there is no crossing, and the
    // loops check nothing.
    const from = (width: number): number => (width === 3 ? -2 : -width);
    for (let x = from(across); across > 0 && x < from(across) + across; x++) {
      for (let y = from(along); along > 0 && y < from(along) + along; y++) {
        assert.ok(holds(20 + x, 20 + y), `${[up, down, left, right]} at ${x}, ${y}`);
      }
    }
  }
});

test('colours, tick boxes and fonts', () => {
  // The first channel, 63 or 99, goes 0.847 of the way to 255 and becomes 231, which is e7. A
  // colour that isn't written with six digits gives white.
  assert.deepEqual(
    [mixWhite('#638EC6', 0.847), mixWhite('red', 0.5), mixWhite('#fff', 0.5)],
    ['#e7eef6', '#FFFFFF', '#FFFFFF'],
  );
  const look = (horizontal: string) => ({ font: { size: 11 }, align: { horizontal, vertical: 'bottom' } }) as Look;
  // The box of 12 is centred in 64, (64 - 12) / 2 = 26, and its foot is 2 above the cell's, 20 -
  // 12 - 2 = 6. Set to the right it ends at 61, 3 before the edge.
  assert.deepEqual(tickRect(look('general'), 64, 20, z), { left: 26, top: 6, size: 12 });
  assert.equal(tickRect(look('right'), 64, 20, z).left, 49);

  const narrow = '"Aptos Narrow", "Arial Narrow", "Liberation Sans Narrow", "Roboto Condensed", ';
  const usual = '"Calibri", "Carlito", "Segoe UI", sans-serif';
  assert.equal(familiesFor(null, {}), `${narrow}"Aptos Narrow", ${usual}`);
  assert.equal(familiesFor('Arial Narrow', { 'Arial Narrow': { stack: 'X, serif', exact: true } }), 'X, serif');
  // Quotes, semicolons, braces and backslashes are taken out of the name, since they could end the
  // quoted string or the declaration it is put into.
  assert.equal(familiesFor('A"; x{}\\', {}), `"A x", ${usual}`);
  // The table of known fonts is a plain object, so a name it merely inherits must count as
  // unknown.
  assert.equal(familiesFor('constructor', {}), `"constructor", ${usual}`);
});
