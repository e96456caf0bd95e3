/*
 * Gives recalcFormula pairs of start tags around one unchanged formula, with no sheet renamed, so
 * that the tags and the answer's marks alone decide each result.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { AnswerValue } from '../rail/types/questions.ts';
import { NO_RENAMES, recalcFormula } from './cells.ts';
import type { CellReading } from './types.ts';

const holding = (tag: string): CellReading => ({ f: 'A1:A2', fRaw: `${tag}A1:A2</f>` }) as CellReading;

test('a formula worked out again keeps its tag but for the marks of its answer, however other programs write one', () => {
  // A block sets ref and drops aca, which only stopped puts back: the fifth row's ref is right,
  // yet its kept aca="1" fails it. In the fourth the tags are identical, but a given block bars
  // the early return, and B1:B2 is not B1.
  const cases: readonly (readonly [was: string, now: string, marks: object, right: boolean])[] = [
    ['<f t="array" ref="B1:B2">', '<f t="array" aca="1" ref="B1">', { block: 'B1', stopped: true }, true],
    ["<f t='array' ref='B1:B2'>", "<f t='array' ref='B1'>", { block: 'B1' }, true],
    ['<f t="array" ref="B1:B2" >', '<f t="array" ref="B1" >', { block: 'B1' }, true],
    ["<f t='array' ref='B1:B2'>", "<f t='array' ref='B1:B2'>", { block: 'B1' }, false],
    ['<f t="array" aca="1" ref="B1">', '<f t="array" aca="1" ref="B1:B2">', { block: 'B1:B2' }, false],
    ["<f ca='1'>", '<f>', { ca: false }, true],
    ['<f>', '<f ca="1">', { ca: true }, true],
    ['<f>', '<f ca="1">', {}, false],
    ['<f bx="1">', '<f>', {}, false],
  ];
  for (const [was, now, marks, right] of cases) {
    const value = { kind: 'n', v: 1, ...marks } as AnswerValue;
    assert.equal(recalcFormula(holding(was), holding(now), NO_RENAMES, value), right, `${was} → ${now}`);
  }
});
