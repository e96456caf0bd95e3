/**
 * The parts of a replay as its steps make them. A step reads a part as an earlier one left it, else from the frame, and
 * a part that comes out as it was opened is no changed part.
 */
import { applySplices, splicedPart, textPart } from '../read/parts.ts';
import type { Splice } from '../read/types.ts';
import { baseOf } from './frame.ts';
import { original } from './state.ts';
import type { RailState, Replay, SheetDraft } from './types.ts';

/** Whether a part stands in the workbook as this replay leaves it. */
export function hasNow(rail: RailState, replay: Replay, part: string): boolean {
  const made = replay.out.get(part);
  if (made !== undefined) return made !== null;
  return (rail.book.pkg.has(part) || rail.originals.has(part)) && baseOf(rail, part) !== null;
}

/** A part's text as this replay has it so far. */
export function textNow(rail: RailState, replay: Replay, part: string): string {
  const made = replay.out.get(part);
  if (made !== undefined) return made?.text() ?? '';
  return baseOf(rail, part) ?? '';
}

/** Whether a part was in the package as opened: only such a part can come back to what it was. */
const opened = (rail: RailState, part: string): boolean => rail.book.pkg.has(part);

/** Gives a part its new text, with the mark it arrived with. One that reads as it was opened is left out. */
export function putText(rail: RailState, replay: Replay, part: string, text: string): void {
  if (!opened(rail, part)) {
    replay.out.set(part, textPart(text));
    return;
  }
  const before = original(rail, part);
  if (text === before.text) replay.out.delete(part);
  else replay.out.set(part, textPart(text, before.encoding));
}

/** A part goes from the package. */
export function removePart(rail: RailState, replay: Replay, part: string): void {
  if (opened(rail, part)) replay.out.set(part, null);
  else replay.out.delete(part);
}

/** A sheet's text with its cells spliced in, put together only when a step asks for it: most changes need no more. */
export class SheetText implements SheetDraft {
  readonly part: string;
  rels: string | null | undefined = undefined;
  readonly #base: string;
  readonly #splices: readonly Splice[];
  #text: string | null = null;
  /** A step changed more than the cells. */
  #rewritten = false;

  constructor(part: string, base: string, splices: readonly Splice[]) {
    this.part = part;
    this.#base = base;
    this.#splices = splices.filter(
      ({ at, end, insert }) => end - at !== insert.length || base.slice(at, end) !== insert,
    );
  }

  get text(): string {
    this.#text ??= applySplices(this.#base, this.#splices);
    return this.#text;
  }

  set text(text: string) {
    if (text === this.text) return;
    this.#text = text;
    this.#rewritten = true;
  }

  /** Puts the sheet among the changed parts, as its spans where no step changed more than its cells. */
  put(rail: RailState, replay: Replay, always: boolean): void {
    const { text: before, encoding } = original(rail, this.part);
    if (this.#rewritten) {
      if (always || this.text !== before) replay.out.set(this.part, textPart(this.text, encoding));
    } else if (always || this.#splices.length > 0 || this.#base !== before) {
      replay.out.set(this.part, splicedPart(this.#base, this.#splices, encoding));
    }
  }
}
