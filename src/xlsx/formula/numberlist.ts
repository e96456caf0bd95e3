const NONE = new Int32Array(0);

/** Whole numbers one after another, kept in four bytes each: of a large sheet's formulas there may be millions. */
export class NumberList {
  length = 0;
  #numbers = NONE;

  push(number: number): void {
    if (this.length === this.#numbers.length) {
      const more = new Int32Array(8 + Math.ceil(this.length * 1.5));
      more.set(this.#numbers);
      this.#numbers = more;
    }
    this.#numbers[this.length++] = number;
  }

  at(place: number): number {
    return this.#numbers[place]!;
  }
}
