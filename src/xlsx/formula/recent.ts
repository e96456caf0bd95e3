/**
 * Answers kept by the text they are for. In a table's column every row often has the very same formula, in another sheet
 * each formula is written once: so only the latest texts are kept, and a sheet of a hundred thousand different ones does
 * not fill the memory with answers that nobody asks for again.
 */
const MOST = 2_000;

/** The same text by itself: one cut out of a sheet's would hold on to all of that. */
export const apart = (text: string): string =>
  text.length < CUT_OUT ? text : [text.slice(0, 1), text.slice(1)].join('');

/** The engine copies what is shorter. */
const CUT_OUT = 13;

export class Recent<T> {
  readonly #answers = new Map<string, T>();

  get(text: string): T | undefined {
    return this.#answers.get(text);
  }

  set(text: string, answer: T): void {
    if (this.#answers.size >= MOST) this.#answers.clear();
    this.#answers.set(text, answer);
  }

  /**
   * The answer for a text, made when it is not known. Whoever keeps answers for longer than the texts asks here: a piece cut
   * out of a sheet's text holds all of that in the memory, so a copy of it is kept and read.
   */
  of(text: string, make: (text: string) => T): T {
    const known = this.#answers.get(text);
    if (known !== undefined) return known;
    const own = apart(text);
    const answer = make(own);
    this.set(own, answer);
    return answer;
  }
}
