/**
 * From so many cells on, what stands is taken to stand for long: it is kept as columns (`kept`), and written into its sheet
 * once (`written`). Small workbooks never come so far, unless a test lowers the numbers.
 */
export const MANY = { kept: 1_000, written: 2_000 };
