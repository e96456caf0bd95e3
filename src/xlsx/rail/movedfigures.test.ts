/**
 * Figures that are typed, cut and pasted, copied and emptied, and every change taken back at some time: what stands is always
 * what the changes left make one after the other. So no figure is ever lost, or stands twice.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { randomFrom } from '../../../test/mixes.ts';
import { madeRail, typeInto } from '../../../test/rail.ts';
import { cellRef } from '../read/view.ts';
import type { Rail } from './index.ts';

const SEED = Number(process.env['CALVORA_SEED'] ?? 1);
const MIXES = Number(process.env['CALVORA_MIXES'] ?? 400);

/** What each cell holds, by "sheet:row:col"; empty ones are not there. */
type Cells = Map<string, number>;
type Change = { readonly id: number; readonly words: string; readonly does: (cells: Cells) => void };
type Block = { readonly top: number; readonly left: number; readonly bottom: number; readonly right: number };

const SIDE = 4;
const TOTAL = ['SUM(A1:D4)', 3000] as const;
/** Cells that a total reads go to no other sheet by themselves. */
const fileOf = (hasTotal: boolean) => ({
  One: { A1: 1000, B3: 2000, ...(hasTotal && { F1: TOTAL }) },
  Two: { A1: 4000 },
});
const OPENED: Cells = new Map([
  ['0:1:1', 1000],
  ['0:3:2', 2000],
  ['1:1:1', 4000],
]);

const placesOf = (sheet: number | string, { top, left, bottom, right }: Block): string[] => {
  const places: string[] = [];
  for (let row = top; row <= bottom; row++)
    for (let col = left; col <= right; col++) places.push(`${sheet}:${row}:${col}`);
  return places;
};

function put(cells: Cells, places: readonly string[], values: readonly (number | undefined)[]): void {
  for (const [at, place] of places.entries()) {
    const value = values[at];
    if (value === undefined) cells.delete(place);
    else cells.set(place, value);
  }
}

function held(rail: Rail): Cells {
  const cells: Cells = new Map();
  for (const { key } of rail.sheetsNow()) {
    for (const place of placesOf(key, { top: 1, left: 1, bottom: SIDE, right: SIDE })) {
      const [, row, col] = place.split(':').map(Number);
      const { shown } = rail.contentAt(key, row!, col!);
      if (shown.kind === 'n') cells.set(place, shown.v);
    }
  }
  return cells;
}

const sorted = (cells: Cells): string =>
  [...cells]
    .map(([place, value]) => `${place}=${value}`)
    .sort()
    .join(' ');

test('every figure stands once, whatever is moved and taken back', () => {
  let [moves, refusals] = [0, 0];
  for (let seed = SEED * 10_000; seed < SEED * 10_000 + MIXES; seed++) {
    const random = randomFrom(seed);
    const hasTotal = seed % 2 === 0;
    const rail = madeRail(fileOf(hasTotal));
    const changes: Change[] = [];
    const told: string[] = [];
    const corner = (size: number): number => 1 + random.below(SIDE - size + 1);
    const made = (words: string, answer: { readonly ok: boolean }, does: Change['does']): void => {
      const id = rail.list().find(({ group }) => group === undefined)?.id;
      if (!answer.ok || id === undefined || changes.some(one => one.id === id)) return;
      told.push(`${id} ${words}`);
      changes.push({ id, words, does });
    };
    const back = (at: number): boolean => {
      const [change] = changes.slice(at, at + 1);
      // What lies whole under a newer change is not on the list until that goes.
      const isListed = rail.list().some(({ id }) => id === change?.id);
      const why = change && isListed ? rail.undoOrWhy(change.id) : 'not listed';
      if (!change || why !== null) {
        assert.ok(at < changes.length - 1, `seed ${seed}\n${told.join('\n')}\nthe newest goes back: ${why}`);
        refusals++;
        return false;
      }
      told.push(`${change.id} taken back`);
      changes.splice(at, 1);
      return true;
    };
    const check = (): void => {
      const cells = new Map(OPENED);
      for (const { does } of changes) does(cells);
      assert.equal(sorted(held(rail)), sorted(cells), `seed ${seed}\n${told.join('\n')}`);
      if (!hasTotal) return;
      const sum = placesOf(0, { top: 1, left: 1, bottom: SIDE, right: SIDE }).reduce(
        (all, one) => all + (cells.get(one) ?? 0),
        0,
      );
      assert.deepEqual(
        rail.contentAt(0, 1, 6).shown,
        { kind: 'n', v: sum },
        `the total, seed ${seed}\n${told.join('\n')}`,
      );
    };
    for (let step = 0; step < 12; step++) {
      const [height, width] = [1 + random.below(2), 1 + random.below(2)];
      const [top, left, row, col] = [corner(height), corner(width), corner(height), corner(width)];
      const [from, to] = [random.below(4) === 0 ? 1 : 0, random.below(4) === 0 ? 1 : 0];
      const area = { top, left, bottom: top + height - 1, right: left + width - 1 };
      const target = { top: row, left: col, bottom: row + height - 1, right: col + width - 1 };
      const where = `${from}!${cellRef(top, left)}:${cellRef(area.bottom, area.right)}`;
      const figure = 1 + step;
      switch (random.below(8)) {
        case 0:
        case 1: {
          const answer = typeInto(rail, cellRef(top, left), String(figure), from);
          made(
            `${figure} typed into ${from}!${cellRef(top, left)}`,
            answer,
            cells => void cells.set(`${from}:${top}:${left}`, figure),
          );
          break;
        }
        case 2:
        case 3:
        case 4: {
          const answer = from === to ? rail.move(from, area, row, col) : rail.moveAcross(from, area, to, row, col);
          if (answer.ok) moves++;
          made(`${where} moved to ${to}!${cellRef(row, col)}`, answer, cells => {
            const values = placesOf(from, area).map(place => cells.get(place));
            put(cells, placesOf(from, area), []);
            put(cells, placesOf(to, target), values);
          });
          break;
        }
        case 5: {
          const answer = rail.clear(from, area);
          if (answer.ok && answer.changed)
            made(`${where} emptied`, answer, cells => put(cells, placesOf(from, area), []));
          break;
        }
        case 6: {
          const values = placesOf(from, area).map(place => held(rail).get(place));
          const rows = Array.from({ length: height }, (_, down) =>
            values.slice(down * width, (down + 1) * width).map(v => {
              return { value: v === undefined ? ({ kind: 'blank', v: null } as const) : ({ kind: 'n', v } as const) };
            }),
          );
          const answer = rail.paste(to, row, col, rows);
          made(`${where} copied to ${to}!${cellRef(row, col)}`, answer, cells =>
            put(cells, placesOf(to, target), values),
          );
          break;
        }
        default:
          if (changes.length > 0) back(random.below(changes.length));
      }
      check();
    }
    while (changes.length > 0) {
      if (!back(random.below(changes.length))) back(changes.length - 1);
      check();
    }
    assert.equal(rail.parts().size, 0);
  }
  assert.ok(moves > MIXES && refusals > 0);
});
