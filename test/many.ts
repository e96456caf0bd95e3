/** Few cells taken for many, so that small workbooks keep and write them as long lists are. */
import { MANY } from '../src/xlsx/rail/many.ts';

/** Does something with other numbers than the usual ones. */
export function withMany<T>(numbers: Readonly<typeof MANY>, work: () => T): T {
  const usual = { ...MANY };
  Object.assign(MANY, numbers);
  try {
    return work();
  } finally {
    Object.assign(MANY, usual);
  }
}
