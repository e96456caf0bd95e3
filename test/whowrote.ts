/**
 * The one thing that taking changes back must give, whatever their order: every cell holds what the changes that still stand
 * make of the opened file. It is worked out from nothing but the opened file and a list of who wrote what where, which knows
 * nothing of how the rail keeps its changes.
 */
import assert from 'node:assert/strict';
import { cellRef } from '../src/xlsx/rail/areas.ts';
import { openRail, type Rail } from '../src/xlsx/rail/index.ts';
import { shownBy } from '../src/xlsx/rail/looks/looks.ts';
import type { RailEntry, SheetKey } from '../src/xlsx/rail/types/entries.ts';
import type { RailOptions } from '../src/xlsx/rail/types/state.ts';
import { parseRange } from '../src/xlsx/read/sheet.ts';
import type { Area, OpenedBook } from '../src/xlsx/read/types.ts';
import { mixStep, randomFrom } from './mixes.ts';

/** One thing of a cell or a column that a change can write: "0:3:2 bold". */
type Thing = string;
/** A change, and what each thing it wrote was right after it; `since` where it goes on from an earlier one. */
type Written = {
  readonly id: number;
  readonly things: ReadonlyMap<Thing, { readonly since: number; readonly is: unknown }>;
  readonly joins: readonly Joins[];
};
type Joins = { readonly sheet: SheetKey; readonly area: Area; readonly areas: readonly Area[] };

const LOOKS = ['bold', 'italic', 'underline', 'color', 'fill', 'numFmt', 'hAlign', 'vAlign', 'rotation', 'fontSize'];
const FILLED = 'filled by a formula elsewhere';
/** The most cells that are looked at. */
const MOST = 120;

const meets = (a: Area, b: Area): boolean =>
  a.left <= b.right && b.left <= a.right && a.top <= b.bottom && b.top <= a.bottom;

/** Cells as "0:3:2": sheet, row and column. */
type Cells = ReadonlySet<string>;

const cellsOf = (sheet: SheetKey, { top, left, bottom, right }: Area): string[] => {
  const cells: string[] = [];
  for (let row = top; row <= bottom && cells.length < MOST; row++) {
    for (let col = left; col <= right && cells.length < MOST; col++) cells.push(`${sheet}:${row}:${col}`);
  }
  return cells;
};

class WhoWroteWhat {
  readonly #rail: Rail;
  readonly #cells: Cells;
  readonly #opened: Rail;
  readonly #written: Written[] = [];
  /** Things that a change sets by how the cell looks already. */
  readonly #unsure = new Set<Thing>();
  /** Things that nobody may write any more. */
  readonly #known = new Set<Thing>();

  constructor(rail: Rail, book: OpenedBook, cells: Cells) {
    this.#rail = rail;
    this.#cells = cells;
    this.#opened = openRail(book, rail.state.options);
  }

  /** Notes a change on the list that was just made, by the entries made with it. */
  note(id: number, made: readonly RailEntry[]): void {
    const things = new Map<Thing, { readonly since: number; readonly is: unknown }>();
    for (const thing of made.flatMap(entry => this.#things(entry))) {
      things.set(thing, { since: id, is: this.#now(this.#rail, thing) });
      this.#known.add(thing);
    }
    for (const { kind, sheet, ...entry } of made) {
      // Typed over, a cell keeps the number format that typing gave it.
      if (!('need' in entry) || entry.need.numFmtBy === undefined) continue;
      const thing = `${sheet}:${entry.row}:${entry.col} numFmt`;
      if (this.#cells.has(thing.split(' ')[0]!) && !things.has(thing))
        things.set(thing, { since: entry.need.numFmtBy, is: entry.need.numFmtId });
    }
    // In their order: cells that move by less than they are wide are joined again where they were separated.
    const inOrder = made.toSorted((a, b) => a.id - b.id);
    const joins = inOrder.flatMap(entry => {
      if (entry.kind !== 'merge' && entry.kind !== 'unmerge') return [];
      return { sheet: entry.sheet, area: entry.area, areas: entry.kind === 'merge' ? entry.areas : [] };
    });
    this.#written.push({ id, things, joins });
  }

  takenBack(id: number): void {
    const at = this.#written.findIndex(one => one.id === id);
    assert.ok(at >= 0, `change ${id} was made`);
    this.#written.splice(at, 1);
  }

  assertStands(): void {
    const told = (expected: unknown) => (expected === undefined ? 'nothing' : JSON.stringify(expected));
    for (const thing of this.#known) {
      if (this.#unsure.has(thing)) continue;
      const writers = this.#written.flatMap(one => one.things.get(thing) ?? []);
      const last = writers.sort((a, b) => a.since - b.since).at(-1);
      const expected = last ? last.is : this.#now(this.#opened, thing);
      const now = this.#now(this.#rail, thing);
      if (now === FILLED || expected === FILLED) continue;
      assert.equal(told(now), told(expected), `${thing}, ${last ? `as change ${last.since} left it` : 'as opened'}`);
    }
    for (const { key, part } of this.#rail.sheetsNow()) {
      if (part === null) continue;
      let areas = this.#opened.mergesOf(part);
      for (const one of this.#written.flatMap(({ joins }) => joins)) {
        if (one.sheet === key) areas = [...areas.filter(area => !meets(area, one.area)), ...one.areas];
      }
      assert.deepEqual(this.#rail.mergesOf(part), areas, `joined on ${part}`);
    }
  }

  /** What an entry writes. */
  #things(entry: RailEntry): Thing[] {
    switch (entry.kind) {
      case 'value': {
        const cell = `${entry.sheet}:${entry.row}:${entry.col}`;
        if (!this.#cells.has(cell)) return [];
        const { numFmtId, numFmtBy } = entry.need;
        return [`${cell} value`, ...(numFmtId === null || numFmtBy !== undefined ? [] : [`${cell} numFmt`])];
      }
      case 'back':
        return this.#things(entry.under).filter(thing => !thing.endsWith('numFmt'));
      case 'clear':
        return this.#cellsIn(entry.sheet, entry.area).map(cell => `${cell} value`);
      case 'format': {
        const cells = this.#cellsIn(entry.sheet, entry.area);
        if (entry.attr === 'look') return cells.flatMap(cell => LOOKS.map(look => `${cell} ${look}`));
        // Excel indents only what stands at an edge.
        if (entry.attr === 'indent') for (const cell of cells) this.#unsure.add(`${cell} hAlign`);
        return LOOKS.includes(entry.attr) ? cells.map(cell => `${cell} ${entry.attr}`) : [];
      }
      case 'width':
        return [`${entry.sheet}:1:${entry.col} width`];
      case 'rows': {
        if (entry.hidden !== undefined) return [];
        const rows = this.#cellsIn(entry.sheet, { top: entry.top, bottom: entry.bottom, left: 1, right: 16_384 });
        return rows.map(cell => cell.replace(/\d+$/, '1 height'));
      }
      case 'cols':
        // A hidden column says nothing of its width.
        for (let col = entry.left; col <= entry.right; col++) this.#unsure.add(`${entry.sheet}:1:${col} width`);
        return [];
      default:
        return [];
    }
  }

  #cellsIn(sheet: SheetKey, { top, left, bottom, right }: Area): string[] {
    return [...this.#cells].filter(cell => {
      const [on, row, col] = cell.split(':');
      return on === String(sheet) && +row! >= top && +row! <= bottom && +col! >= left && +col! <= right;
    });
  }

  #now(rail: Rail, thing: Thing): unknown {
    const [cell = '', what = ''] = thing.split(' ');
    const [name = '', row = 1, col = 1] = cell.split(':').map((text, at) => (at === 0 ? text : Number(text)));
    const sheet = (/^\d+$/.test(String(name)) ? Number(name) : name) as SheetKey;
    const [r, c] = [Number(row), Number(col)];
    if (what === 'width') return rail.lineNow(sheet, 'col', c).size;
    if (what === 'height') return rail.lineNow(sheet, 'row', r).size;
    if (what !== 'value') return shownBy(rail.state, rail.needOf(sheet, r, c), what);
    const part = rail.sheetInfo(sheet)?.part ?? '';
    // What a formula elsewhere fills in, or filled in the file, nobody wrote.
    if (rail.spilledCells(part).has(cellRef(r, c)) || rail.unspilledCells(part).has(cellRef(r, c))) return FILLED;
    const held = rail.contentAt(sheet, r, c);
    if (held.why !== undefined) return held.why;
    return held.value.kind === 'f' ? `=${held.value.text}` : [held.value.kind, held.value.v];
  }
}

/** The steps that change cells, their looks and their joins where they stand. */
const CELL_STEPS: ReadonlySet<string> = new Set([
  ...['type', 'looks', 'several as one', 'emptied', 'joined or separated', 'sizes', 'pasted', 'moved', 'filled'],
]);

/**
 * Makes changes at random and takes them back in any order, all of them in the end. They are made twice: it takes all of them
 * to know which cells to look at from the beginning.
 */
export function takenBackInAnyOrder(book: OpenedBook, seed: number, steps: number, options: RailOptions): void {
  const cells = new Set<string>();
  played(book, seed, steps, options, (_, entries) => {
    for (const { sheet, ref } of entries) {
      const area = /^[A-Z]+\d+(?::[A-Z]+\d+)?$/.test(ref) && sheet !== null ? parseRange(ref) : null;
      for (const cell of area ? cellsOf(sheet!, area) : []) if (cells.size < MOST) cells.add(cell);
    }
    return null;
  });
  let wrote: WhoWroteWhat | null = null;
  const all = played(book, seed, steps, options, (rail, entries) => {
    wrote ??= new WhoWroteWhat(rail, book, cells);
    for (const { id, group } of entries.toReversed()) {
      if (group === undefined)
        wrote.note(
          id,
          entries.filter(one => one.id === id || one.group === id),
        );
    }
    return wrote;
  });
  assert.deepEqual([all.list().length, all.parts().size], [0, 0], 'everything can be taken back');
}

function played(
  book: OpenedBook,
  seed: number,
  steps: number,
  options: RailOptions,
  made: (rail: Rail, entries: readonly RailEntry[]) => WhoWroteWhat | null,
): Rail {
  const rail = openRail(book, options);
  const random = randomFrom(seed);
  const told: string[] = [];
  let wrote: WhoWroteWhat | null = null;
  const back = (): boolean => {
    const open = rail.list().filter(({ group }) => group === undefined);
    let entry: RailEntry | null = null;
    // What cannot go yet waits for another.
    while (open.length > 0 && entry === null) {
      const [one] = open.splice(random.below(open.length), 1);
      if (one && rail.undoOrWhy(one.id) === null) entry = one;
    }
    const newest = entry ?? rail.list().find(({ group }) => group === undefined);
    if (!newest) return false;
    const along = entry ? [] : rail.undoNewest(newest.id);
    if (along === null) return false;
    for (const { id, kind, ref } of [newest, ...along]) {
      told.push(`${id} taken back (${kind} ${ref})`);
      wrote?.takenBack(id);
    }
    wrote?.assertStands();
    return true;
  };
  try {
    for (let at = 0; at < steps; at++) {
      const step = mixStep(random);
      if (!CELL_STEPS.has(step.name)) continue;
      const since = rail.state.seq;
      if (!step.make(rail, random)?.ok) continue;
      const entries = rail.list().filter(({ id }) => id > since);
      for (const { id, kind, ref, group } of entries.toReversed()) {
        if (group === undefined) told.push(`${id} ${step.name} (${kind} ${ref})`);
      }
      wrote = made(rail, entries);
      if (random.below(3) === 0) back();
    }
    while (back());
  } catch (fault) {
    throw new Error(`${told.join('\n')}\n${fault instanceof Error ? fault.message : fault}`);
  }
  return rail;
}
