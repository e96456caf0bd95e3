/** A cell's place from its reference, "B2" being row 2, column 2. */
export const rowOf = (ref: string): number => Number(/\d+$/.exec(ref)?.[0]);

export const columnOf = (ref: string): number =>
  [.../^[A-Z]+/.exec(ref)![0]].reduce((sum, letter) => sum * 26 + letter.charCodeAt(0) - 64, 0);
