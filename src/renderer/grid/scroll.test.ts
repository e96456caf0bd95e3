import assert from 'node:assert/strict';
import { test } from 'node:test';
import { scrollAxis } from './scroll.ts';

const sheet = (rows: number, rowPx: number, visible = 800) => {
  const axis = scrollAxis(Math.round);
  const spacer = axis.resize(rows * rowPx, visible);
  return { axis, spacer, last: rows * rowPx - visible, end: spacer - visible };
};

test('a small sheet scrolls as the box does', () => {
  const { axis, spacer } = sheet(1000, 20);
  assert.equal(spacer, 20_000);
  axis.heard(1234);
  assert.equal(axis.position(), 1234);
});

test('every row of the longest sheet is reached, at any zoom', () => {
  for (const rowPx of [2, 20, 80]) {
    const { axis, spacer, last, end } = sheet(1_048_576, rowPx);
    assert.ok(spacer <= 8_000_000);
    axis.heard(end);
    assert.equal(axis.position(), last, `dragged to the end, rows of ${rowPx}`);
    axis.heard(0);
    assert.equal(axis.position(), 0);
    assert.ok(axis.moveTo(last) === end, 'the scrollbar stands at its end');
  }
});

test('a wheel moves a long sheet by what it says, wherever the scrollbar stands', () => {
  const { axis } = sheet(1_048_576, 20);
  const from = 10_000_000;
  let offset = axis.moveTo(from);
  for (let turn = 0; turn < 50; turn++) axis.heard((offset += 100));
  assert.equal(axis.position(), from + 5000);
  const rest = axis.moveTo(axis.position());
  assert.notEqual(rest, offset, 'at rest the scrollbar goes to where the sheet stands');
  axis.heard(rest);
  assert.equal(axis.position(), from + 5000, 'the box telling of it moves nothing');
});

test('a shorter sheet holds the position', () => {
  const { axis } = sheet(1000, 20);
  axis.moveTo(15_000);
  axis.resize(5000, 800);
  assert.equal(axis.position(), 4200);
});
