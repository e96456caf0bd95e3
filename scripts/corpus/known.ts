/**
 * Differences whose cause is known and lies in the workbook. They are told apart from all others and do not fail a run.
 *
 * A workbook may say itself that its results are not final: saved while Excel was still calculating, or to be worked out
 * again by whoever opens it. Anything else stands in the list here, with the calculator's very words, so that another
 * answer of ours is a difference again.
 */
import { createHash } from 'node:crypto';
import { attr, findTag } from '../../src/xlsx/read/tags.ts';

export type ListedDifference = {
  /** The SHA-256 of the workbook's bytes. */
  readonly workbook: string;
  /** As a formula names it: Sheet!A1. */
  readonly cell: string;
  /** What the calculator says of its formula. */
  readonly problem: string;
  /** Follows the cell. */
  readonly why: string;
};

const LISTED: readonly ListedDifference[] = [
  {
    workbook: 'd09e76b68dddb04fabbd458492221c2d14d8b565a3d2584df614c407b0279d37',
    cell: 'DebtSchedule!K27',
    problem: 'spills -1432.0994065954974 into O27 here, but the file says -1432.0994065954965',
    why: 'is =K44:O44, and the file holds another last digit in O44: Excel stopped going round a loop of formulas there',
  },
  {
    workbook: 'de5d5029342aa4cdae58c463ae179ee4c5cb61a81023038e1092a15469c0bee1',
    cell: 'CHRONO_TIMEZONE!C245',
    problem: 'comes to #VALUE! here, but the file says ""',
    why: 'is from before B245:B247 held errors: it hands errors on, as C101 does with the same steps over the same dates',
  },
];

export type KnownDifferences = {
  /** Why the file's answer is not Excel's own for its inputs, or null where that is not known. */
  readonly why: (cell: string, problem: string) => string | null;
  /** Cells listed for this workbook that were never asked about: they do not differ any more. */
  readonly gone: () => readonly string[];
};

export function knownDifferences(
  bytes: Uint8Array,
  workbookText: string,
  listed: readonly ListedDifference[] = LISTED,
): KnownDifferences {
  const unfinished = unfinishedWhy(workbookText);
  const digest = createHash('sha256').update(bytes).digest('hex');
  const own = new Map(listed.filter(({ workbook }) => workbook === digest).map(one => [one.cell, one]));
  const different = new Set<string>();
  return {
    why(cell, problem) {
      different.add(cell);
      const known = own.get(cell);
      return known?.problem === problem ? `${cell} ${known.why}` : unfinished;
    },
    gone: () => [...own.keys()].filter(cell => !different.has(cell)),
  };
}

function unfinishedWhy(workbookText: string): string | null {
  const settings = findTag(workbookText, 'calcPr');
  const says = (name: string, ...values: readonly string[]): boolean => values.includes(attr(settings, name) ?? '');
  if (says('calcCompleted', '0', 'false')) return 'was saved before Excel had worked everything out, as the file says';
  if (says('fullCalcOnLoad', '1', 'true')) return 'is to be worked out again by whoever opens the file, as it says';
  return null;
}
