/**
 * Answers that were rounded as they were stored. Excel writes a figure with up to seventeen digits; a program that signs its
 * workbooks as Excel's writes fifteen, of formulas that it worked out from figures with all of theirs.
 */

/** How a formula ends that has an answer. */
const END = 'f><v>';
/** So many answers tell a program. */
const MOST_LOOKED_AT = 20_000;
/** One figure in a hundred of Excel's own has no more digits by chance, and several have not. */
const SEVERAL = 3;
const ROUNDED = 15;
/** The longest figure with its sign and its exponent. */
const LONGEST = 26;

/** Looks through the parts of a workbook, as their bytes, for as long as that can tell something. */
export class AnswerDigits {
  #looked = 0;
  #rounded = 0;
  #isLonger = false;

  /** Several answers have fifteen digits, and none has more. */
  get areRounded(): boolean {
    return !this.#isLonger && this.#rounded >= SEVERAL;
  }

  see(entry: string, content: Uint8Array): void {
    if (this.#isLonger || this.#looked >= MOST_LOOKED_AT || !/\.xml$/i.test(entry)) return;
    const bytes = Buffer.from(content.buffer, content.byteOffset, content.byteLength);
    for (let at = bytes.indexOf(END); at >= 0 && !this.#isLonger; at = bytes.indexOf(END, at + END.length)) {
      if (++this.#looked > MOST_LOOKED_AT) return;
      const from = at + END.length;
      const digits = digitsOf(bytes.toString('latin1', from, from + LONGEST));
      if (digits === ROUNDED) this.#rounded++;
      this.#isLonger = digits > ROUNDED;
    }
  }
}

/** How many digits a figure with places behind its point has; 0 for anything else that stands there. */
function digitsOf(text: string): number {
  const [, whole, places] = /^-?(\d+)\.(\d+)(?:[eE][-+]?\d+)?</.exec(text) ?? [];
  return whole === undefined ? 0 : `${whole}${places}`.replace(/^0+/, '').length;
}
