/** Sentences counted, whatever cells, names and numbers they speak of. */
import type { Counts } from './types.ts';

export class Counter {
  readonly #counts = new Map<string, number>();

  add(sentence: string, times = 1): void {
    this.#counts.set(sentence, (this.#counts.get(sentence) ?? 0) + times);
  }

  addAll(counts: Counts): void {
    for (const [sentence, times] of counts) this.add(sentence, times);
  }

  /** The commonest first. */
  list(): Counts {
    return [...this.#counts].sort(([a, most], [b, times]) => times - most || (a < b ? -1 : 1));
  }
}

const NAMED = /"[^"]*"|“[^”]*”/g;
const SHEET = /(?:'(?:[^']|'')+'|[\p{L}_][\p{L}\p{N}_.]*)!/gu;
const CELLS = /\$?\b[A-Z]{1,3}\$?\d+(?::\$?[A-Z]{1,3}\$?\d+)?\b/g;

/** A sentence without what makes it another for every cell: "D7 on "Costs" is locked." and "… on "…" is locked." */
export const likeSentence = (sentence: string): string =>
  sentence
    .replace(NAMED, '"…"')
    .replace(SHEET, '')
    .replace(CELLS, '…')
    .replace(/\d[\d,.]*\d|\d/g, 'n');
