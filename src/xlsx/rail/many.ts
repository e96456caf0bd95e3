/**
 * From so many cells on, what stands is taken to stand for long: it is kept as columns (`kept`), and written into its sheet
 * once (`written`). Small workbooks never come so far, unless a test has them do it.
 */
export const MANY = { kept: 1_000, written: 2_000 };

/** Does something with other numbers. */
export function withMany<T>(numbers: Readonly<typeof MANY>, work: () => T): T {
  const usual = { ...MANY };
  Object.assign(MANY, numbers);
  try {
    return work();
  } finally {
    Object.assign(MANY, usual);
  }
}
