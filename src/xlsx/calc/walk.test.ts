/** Lists whose rows read whole columns of each other: what a change reaches there, and in which order. */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { MadeSheet } from '../../../test/book.ts';
import { cell, madeCalc, madeState } from '../../../test/calculator.ts';
import { randomFrom } from '../../../test/mixes.ts';
import { holds } from '../read/areas.ts';
import { reach } from './check.ts';
import { fileFormulas, readsOf } from './readers.ts';
import type { CalcFormula, CalcState } from './types.ts';

const ROWS = 60;
const rows = Array.from({ length: ROWS }, (_, at) => at + 1);

/** What stands in each column of a list, by the row. */
type Columns = { readonly [letter: string]: (row: number) => number | readonly [formula: string, value: number] };

const listOf = (columns: Columns): MadeSheet =>
  Object.fromEntries(rows.flatMap(row => Object.entries(columns).map(([letter, at]) => [`${letter}${row}`, at(row)])));

/** Who reads whom, found by asking each formula about each. */
function readersOfEach(state: CalcState): ReadonlyMap<CalcFormula, readonly CalcFormula[]> {
  const formulas = fileFormulas(state);
  const reads = new Map(formulas.map(formula => [formula, readsOf(state, formula)]));
  // A formula whose area holds its own cell comes out among its own readers. The areas are
  // searched anew for each cell, with nothing told once for many readers as the walk does it, so
  // the two can be held to each other.
  const reading = ({ row, col }: CalcFormula) =>
    formulas.filter(one => reads.get(one)!.some(area => holds(area, row, col)));
  return new Map(formulas.map(formula => [formula, reading(formula)]));
}

test('each formula of a list comes after all that it reads, and those that wait for a loop are told', () => {
  let loops = 0;
  for (let seed = 1; seed <= 30; seed++) {
    const random = randomFrom(seed);
    /** Of ten lists one has a row that reads a column which reads it. */
    const odd = random.below(3) === 0 ? 1 + random.below(ROWS) : 0;
    // The text is picked once for a whole column, so its rows share one shape and differ by row
    // number alone. The stored 0 is a filler: this test asks about reach and order, not about
    // values.
    const made = (texts: readonly ((row: number) => string)[]) => {
      const text = random.pick(texts);
      return (row: number) => [`=${text(row)}`, 0] as const;
    };
    const amount = made([row => `B${row}*2`, row => `SUM(A${row}:B${row})`, row => `B${row}+SUM(B$1:B$${ROWS})`]);
    // D, E and F lead back to C, and C reads them in row `odd` alone. G is empty, so a block that
    // picks G for both corners closes no loop. A list without such a row has `odd` at 0, which
    // matches no row because rows begin at 1.
    const list = listOf({
      A: row => row,
      B: row => row % 3,
      C: row =>
        row === odd
          ? [`=MAX(${random.pick('DEFG'.split(''))}$1:${random.pick('DEFG'.split(''))}$${ROWS})`, 0]
          : amount(row),
      D: made([row => `C${row}/SUM(C$1:C$${ROWS})`, row => `SUM(C$1:C${row})`, row => `SUM(C${row}:C$${ROWS})`]),
      E: made([
        row => `COUNTIF(D$1:D$${ROWS},D${row})`,
        () => `SUM(C$${ROWS - 9}:D$${ROWS})`,
        row => `SUM(B${row}:D${row})`,
      ]),
      F: made([
        row => `RANK(E${row},E$1:E$${ROWS})`,
        row => `SUM(C$1:E${row})`,
        row => `SUM(D${row}:E${Math.min(ROWS, row + 20)})`,
      ]),
    });
    const state = madeState({ S: list }, { calc: { left: [] } });
    const readers = readersOfEach(state);
    // Column 2 is B. Seed 1 types in rows 1, 5, 9 and so on to 57, 15 of the 60, so what is
    // reached depends on whether C reads B by the row or as a whole.
    const typed = rows.filter(row => row % 4 === seed % 4).map(row => ({ sheet: 0, row, col: 2 }));
    const reached = reach(state, typed, []);
    assert.ok(reached.ok);

    const all = new Set(
      fileFormulas(state).filter(one =>
        typed.some(({ row, col }) => readsOf(state, one).some(area => holds(area, row, col))),
      ),
    );
    // A set also visits what is added while it is looped over, so this one pass goes on until no
    // new reader turns up.
    for (const one of all) for (const reader of readers.get(one)!) all.add(reader);
    const { walk, order, looped } = reached;
    assert.deepEqual(new Set(walk.formulas), all, `${seed}: what is reached`);
    const place = new Map(Array.from(order, (at, nth) => [walk.formulas[at]!, nth]));
    // A formula put in the order twice counts once in the map, which would leave this sum short.
    assert.equal(place.size + looped.length, all.size);
    for (const [one, nth] of place) {
      // A reader left out of the order counts as place 3,600, behind the 240 formulas a list can
      // have, so it passes here. One that reads itself fails if it was given a place.
      for (const reader of readers.get(one)!) {
        assert.ok((place.get(reader) ?? ROWS ** 2) > nth, `${seed}: ${reader.ref} reads ${one.ref}`);
      }
    }
    // Each that is left over waits for another that is.
    const waiting = new Set(looped.flatMap(one => readers.get(one)!));
    // Formulas behind a loop are left over too, so each need only read one that is left over, not
    // lie on the loop itself.
    assert.ok(
      looped.every(one => waiting.has(one)),
      `${seed}: ${looped.map(({ ref }) => ref).join()}`,
    );
    if (looped.length > 0) loops++;
  }
  // Keeps the mix honest: lists with a loop and lists without one must both have come up.
  assert.ok(loops > 3 && loops < 15, `${loops} lists have a loop`);
});

const total = rows.reduce((sum, row) => sum + 2 * (row % 3), 0);
/**
 * The stored results are true ones here, as values are worked out below. Each three rows add 2, 4
 * and 0, so the total is 20 * 6 = 120 and D8 holds 4/120.
 */
const SHARES = {
  B: row => row % 3,
  C: (row: number): readonly [string, number] => [`=B${row}*2`, 2 * (row % 3)],
  D: row => [`=C${row}/SUM(C$1:C$${ROWS})`, (2 * (row % 3)) / total],
} satisfies Columns;

test('a row that reads its own cell as many others do is refused by its name', () => {
  // B1 reaches C9 by way of C1. Every share in D reads C9 and so waits with it, yet the refusal
  // has to name C9.
  const own = listOf({ ...SHARES, C: row => (row === 9 ? [`=0*SUM(C$1:C$${ROWS})`, 0] : SHARES.C(row)) });
  const answer = madeCalc({ S: own }).affected([cell('B1')]);
  assert.equal(answer.ok || answer.why, 'S!C9 is part of a loop of formulas that depend on each other');
});

test('values typed one after another come to what they come to at once', () => {
  const calc = madeCalc({ S: listOf(SHARES) });
  const typed = [7, 20, 7, 33].map((row, at) => ({ ...cell(`B${row}`), value: at + 5 }));
  for (let count = 1; count <= typed.length; count++) {
    // Row 7 is typed twice, and the map keeps the later value: at the third step B7 is 7, not 5.
    const now = [...new Map(typed.slice(0, count).map(one => [one.row, one])).values()];
    const [answer, anew] = [calc, madeCalc({ S: listOf(SHARES) })].map(one => one.recalculate(now));
    assert.ok(answer?.ok && anew?.ok);
    const said = (results: typeof answer.results) =>
      new Set(Array.from(results, ({ ref, value }) => `${ref} ${value}`));
    assert.deepEqual(said(answer.results), said(anew.results));
    // A new total moves the share of each row whose amount is not 0, at least 40 of the 60.
    assert.equal(answer.results.length > ROWS / 2, true);
  }
  // One figure tried out reaches a share by way of its amount, and by way of the total.
  const trial = calc.trialOf(cell('B7'), cell('D8'), []);
  const tried = trial?.(4);
  // With 4 in B7, C7 goes from 2 to 8 and the total from 120 to 126, while C8 stays 4. The values
  // typed in the loop above must have left no trace.
  assert.deepEqual(tried, { ok: true, value: 4 / (total + 6) });
});
