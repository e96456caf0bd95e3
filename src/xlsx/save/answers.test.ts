/** Answers worked out as a file opened, written wrongly in every way: each has to be named before a save takes them along. */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { assertNamed } from '../../../test/faults.ts';
import { madeRail } from '../../../test/rail.ts';
import { answered } from '../rail/answered.ts';
import { textPart } from '../read/parts.ts';
import { answersProblems } from './answers.ts';

const [SHEET, BOOK] = ['xl/worksheets/sheet1.xml', 'xl/workbook.xml'];

test('an answer that is not the one worked out is named, and so is all else that changed', () => {
  const { state } = madeRail({ One: { A1: 2, B1: ['A1*3', null], C1: ['"a"&A1', 0], D1: ['A1', 2] } });
  // The work is a generator, run here to its end; its return value, not a yielded one, holds the
  // parts and answers.
  const steps = answered(state);
  let step = steps.next();
  while (step.done !== true) step = steps.next();
  const { parts, answers } = step.value!;
  // The parts as made have to pass first, or the problems named below would prove nothing about
  // the corruptions.
  assert.deepEqual(answersProblems(state.book, parts, answers), []);
  // A1 is 2, so B1 comes to 6. A1 itself has no answer and is held to the file's own cell. Each
  // corrupted part replaces its good one in a copy of the map, so the other parts stay right.
  assertNamed(
    [
      [SHEET, '<v>6</v>', '<v>7</v>', 'B1 of xl/worksheets/sheet1.xml does not hold its answer'],
      [SHEET, '<v>6</v>', '', 'B1 of'],
      [SHEET, 't="str"', 't="n"', 'C1 of'],
      [SHEET, 'A1*3', 'A1*4', 'B1 of'],
      [SHEET, '<v>2</v>', '<v>3</v>', 'A1 of'],
      [SHEET, /<c r="C1".*?<\/c>/, '', 'C1 of'],
      [SHEET, '</sheetData>', '</sheetData><drawing/>', 'changed in more than its answers'],
      [BOOK, 'name="One"', 'name="Two"', 'says more than that it is to be worked out'],
    ],
    part => parts.get(part)!.text(),
    (part, corrupt) => answersProblems(state.book, new Map([...parts, [part, textPart(corrupt)]]), answers),
  );
});
