/** What all of Excel's objects do alike, and how their members read the values they are given. */
import type { MacroArgument, MacroObject, MacroValue } from './types.ts';
import { EMPTY, even, mismatch, NotDone, overflow, toNum, VbaError } from './values.ts';

export type Args = readonly MacroArgument[];

export const outside = (): VbaError => new VbaError(1004, 'Application-defined or object-defined error');

/** An object that does nothing: each refuses what it has no answer for. */
export abstract class XlObject implements MacroObject {
  readonly vt = 'Object';
  abstract readonly kind: string;

  /** "a block of cells", in a sentence. */
  get #called(): string {
    return this.kind.startsWith('the ') ? this.kind : `a ${this.kind}`;
  }

  defaultValue(): MacroValue {
    throw new NotDone(`using ${this.#called} as a value is not run by this app yet`);
  }

  get(name: string, _args: Args): MacroValue {
    throw new NotDone(`.${name} of ${this.#called} is not run by this app yet`);
  }

  set(name: string, _value: MacroValue): void {
    throw new NotDone(`setting .${name} of ${this.#called} is not run by this app yet`);
  }

  call(name: string, args: Args): MacroValue {
    return this.get(name, args);
  }

  item(_args: Args): MacroValue {
    throw new NotDone(`${this.#called} given values in brackets is not run by this app yet`);
  }
}

export function noArgs(args: Args, what: string): void {
  if (args.length > 0) throw new NotDone(`${what} given values is not run by this app yet`);
}

/** A row, a column, a count: a whole number, half to even. */
export function whole(value: MacroValue | undefined): number {
  const { v } = toNum(value ?? EMPTY);
  if (!Number.isFinite(v)) throw mismatch();
  const n = even(v);
  if (n < -2_147_483_648 || n > 2_147_483_647) throw overflow();
  return n;
}

/** Refuses any number but the one that leaves cells as they are. */
export function only(value: MacroValue, wanted: number, why: string): void {
  if (toNum(value).v !== wanted) throw new NotDone(`${why} is not run by this app yet`);
}
