/**
 * What a change of lines moved, by the entries' ids, so that it can be taken back whatever was altered since. After a large
 * paste nearly all of it are values that only went to another line: of those the ids are kept, and nothing else.
 */
import { unmoveIndex } from '../../write/refshift.ts';
import { cellRef } from '../areas.ts';
import type { LineChange, MovedEntry, RailEntry, ValueEntry } from '../types.ts';

export class MovedEntries {
  readonly #notes = new Map<number, MovedEntry>();
  /** Null for a change at several places: it keeps a note of each entry. */
  readonly #change: LineChange | null;
  /** First and last id of each run of values that only went to another line, in their order once they are asked for. */
  #runs: (readonly [first: number, last: number])[] = [];
  #inOrder = true;

  constructor(change: LineChange | null) {
    this.#change = change;
  }

  /** The notes on an entry that was changed otherwise too; null for none. */
  get(id: number): MovedEntry | null {
    return this.#notes.get(id) ?? null;
  }

  set(id: number, note: MovedEntry): void {
    this.#notes.set(id, note);
  }

  /** Takes in a value that only went to another line; false for any other, which needs a note. */
  takes(was: RailEntry, now: RailEntry): boolean {
    if (this.#change === null || was.kind !== 'value' || now.kind !== 'value') return false;
    // A cell emptied since it was typed into stands blank, and what was typed is kept elsewhere under the same id.
    if (was.value.kind === 'blank' || this.#notes.has(was.id) || !onlyPlaced(was, now)) return false;
    const last = this.#runs.at(-1);
    if (last?.[1] === was.id - 1) this.#runs[this.#runs.length - 1] = [last[0], was.id];
    else {
      this.#inOrder &&= last === undefined || last[1] < was.id;
      this.#runs.push([was.id, was.id]);
    }
    return true;
  }

  /** Gives a value that was taken in a note of its own, because more is to change on it. */
  note(entry: RailEntry): void {
    const was = this.#notes.has(entry.id) ? null : this.before(entry);
    if (was) this.set(entry.id, { was, now: entry, other: null });
  }

  /** An entry as the lines left it, or a value that only went to another one, as it was; null for any other. */
  before(entry: RailEntry): RailEntry | null {
    const notes = this.get(entry.id);
    for (let note = notes; note !== null; note = note.other) if (note.now === entry) return note.was;
    if (notes !== null || this.#change === null || entry.kind !== 'value' || !this.#placed(entry.id)) return null;
    const { axis } = this.#change;
    const at = { row: entry.row, col: entry.col };
    at[axis] = unmoveIndex(at[axis], this.#change);
    return { ...entry, ...at, ref: cellRef(at.row, at.col) };
  }

  has(id: number): boolean {
    return this.#notes.has(id) || this.#placed(id);
  }

  /** Whether another change moved any of the same entries. */
  meets(other: MovedEntries): boolean {
    for (const id of this.#notes.keys()) if (other.has(id)) return true;
    for (const [first, last] of this.#runs) for (let id = first; id <= last; id++) if (other.has(id)) return true;
    return false;
  }

  #placed(id: number): boolean {
    if (!this.#inOrder) {
      this.#runs.sort((a, b) => a[0] - b[0]);
      this.#inOrder = true;
    }
    let [low, high] = [0, this.#runs.length - 1];
    while (low <= high) {
      const middle = (low + high) >>> 1;
      const [first, last] = this.#runs[middle]!;
      if (id < first) high = middle - 1;
      else if (id > last) low = middle + 1;
      else return true;
    }
    return false;
  }
}

/** Whether two states of a value differ in nothing but their place. */
function onlyPlaced(was: ValueEntry, now: ValueEntry): boolean {
  if (was.under || was.gone || was.ref !== cellRef(was.row, was.col)) return false;
  let members = 0;
  for (const name in now) {
    members++;
    if (name === 'row' || name === 'col' || name === 'ref') continue;
    if (now[name as keyof ValueEntry] !== was[name as keyof ValueEntry]) return false;
  }
  for (const _ in was) members--;
  return members === 0;
}
