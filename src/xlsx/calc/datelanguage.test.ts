/** Months and days that TEXT wrote where Excel speaks another language. */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { cellsOfPart, madeRail, said, typeInto } from '../../../test/rail.ts';

/** 1 February, 1 March and 1 October 2025. */
const [FEB, MAR, OCT] = [45_689, 45_717, 45_931];

/** A column of dates, each with what its month was stored as beside it; the first is then typed over, and a formula added. */
function afterTyping(form: string, answers: readonly (readonly [date: number, stored: string])[]) {
  const rows = answers.flatMap(([date, stored], i) => [
    [`A${i + 1}`, date] as const,
    [`B${i + 1}`, [`=TEXT(A${i + 1},"${form}")`, stored]] as const,
  ]);
  const rail = madeRail({ Sales: Object.fromEntries(rows) });
  const typed = said(typeInto(rail, 'A1', '12/1/2025'));
  const added = said(typeInto(rail, 'B9', `=TEXT(DATE(2025,5,1),"${form}")`));
  const cells = cellsOfPart(rail) ?? '';
  const shown = (ref: string) => new RegExp(`r="${ref}"[^>]*>.*?<v>([^<]*)`).exec(cells)?.[1] ?? null;
  return [typed, shown('B1'), added, shown('B9')];
}

test('a new answer of TEXT is in the language that those of its column fit', () => {
  assert.deepEqual(
    afterTyping('mmm', [
      [FEB, 'fev'],
      [OCT, 'out'],
    ]),
    ['done', 'dez', 'done', 'mai'],
  );
  assert.deepEqual(
    afterTyping('mmm yyyy', [
      [FEB, 'Feb 2025'],
      [MAR, 'Mrz 2025'],
    ]),
    ['done', 'Dez 2025', 'done', 'Mai 2025'],
  );
  assert.deepEqual(
    afterTyping('mmmm', [
      [FEB, 'February'],
      [OCT, 'October'],
    ]),
    ['done', 'December', 'done', 'May'],
  );
});

test('a column that fits no language, or several that would write the new answer otherwise, refuses', () => {
  const [mixed] = afterTyping('mmm', [
    [FEB, 'fev'],
    [OCT, 'Okt'],
  ]);
  assert.match(String(mixed), /B1 holds "fev", worked out where months and days have other names/);
  const [open] = afterTyping('mmm', [[MAR, 'mar']]);
  assert.match(String(open), /a month or a day in a language that the answers beside it leave open/);
});
