/**
 * What one run may cost. Every bound is a count, never a time: a run made again, after a crash, has to come to
 * the same end on a slower machine. Together they give the program back within seconds, whatever the macro is.
 */
import { NotDone } from './values.ts';

/** Statements, and turns of loops. */
export const MAX_STEPS = 1_000_000;

export const MOST = {
  steps: MAX_STEPS,
  /** Values worked out inside them. */
  values: 20_000_000,
  /** Cells asked for their value, and jumps and the like that look over a sheet. */
  reads: 500_000,
  /** Cells given a value. */
  writes: 200_000,
  /** Blocks emptied or given a look, columns given a width. */
  changes: 50_000,
  /** Characters of one text. */
  text: 1_000_000,
  /** Characters of all texts made or gone through. */
  texts: 100_000_000,
  /**
   * Procedures (two each), loops, blocks and values being worked on within each other. It takes half of the stack at
   * most: what the workbook does for a macro needs some too.
   */
  depth: 900,
} as const;

const SAYS: { readonly [K in keyof typeof MOST]: string } = {
  steps: 'it ran past a million steps without ending — it may never end, which in Excel would hang the program',
  values: 'it works out more values than this app lets one run work out',
  reads: 'it reads more cells than this app lets one run read',
  writes: 'it gives more cells a value than this app lets one run give',
  changes: 'it changes the look of cells more often than this app lets one run do',
  text: 'a text longer than a million characters is not run by this app',
  texts: 'it makes and reads more text than this app lets one run do',
  depth: 'procedures that call each other this deep are not run by this app',
};

/** Texts up to this length cost no more than any value. */
const SHORT = 64;

type Counted = Exclude<keyof typeof MOST, 'steps' | 'values' | 'text' | 'depth'>;

export class Budget {
  readonly #spent: { [K in Counted]: number } = { reads: 0, writes: 0, changes: 0, texts: 0 };
  // Counted at every statement and every value, so by themselves.
  #steps = 0;
  #values = 0;
  #depth = 0;

  step(): void {
    if (++this.#steps > MOST.steps) throw new NotDone(SAYS.steps);
  }

  value(count = 1): void {
    if ((this.#values += count) > MOST.values) throw new NotDone(SAYS.values);
  }

  spend(what: Counted, count = 1): void {
    if ((this.#spent[what] += count) > MOST[what]) throw new NotDone(SAYS[what]);
  }

  /** Before a text is made. */
  make(length: number): void {
    if (length > MOST.text) throw new NotDone(SAYS.text);
    if (length > SHORT) this.spend('texts', length);
  }

  /** Before two texts are joined: the longer is not copied, only the shorter is new. */
  join(a: number, b: number): void {
    if (a + b > MOST.text) throw new NotDone(SAYS.text);
    const shorter = Math.min(a, b);
    if (shorter > SHORT) this.spend('texts', shorter);
  }

  /** Before a value is gone through, should it be a long text. */
  read(value: unknown): void {
    if (typeof value === 'string' && value.length > SHORT) this.spend('texts', value.length);
  }

  /** Before a text is taken apart character by character. */
  pieces(length: number): void {
    this.spend('texts', length * 10);
  }

  enter(depth = 1): void {
    if ((this.#depth += depth) > MOST.depth) throw new NotDone(SAYS.depth);
  }

  leave(depth = 1): void {
    this.#depth -= depth;
  }
}
