/**
 * A workbook that leaves its answers to whoever opens it is worked out as it opens. What comes of it is the model, as the
 * workbook made of a text file is: the answers are no changes of the person's. The file's own bytes stay beside it, and are
 * what a save writes when no change stands.
 */

import type { Today } from '../../xlsx/numbers/types.ts';
import { answered, leavesAnswers } from '../../xlsx/rail/answered.ts';
import { openRail } from '../../xlsx/rail/index.ts';
import type { ChangedPart, PackageView } from '../../xlsx/read/types.ts';
import { answersProblems } from '../../xlsx/save/answers.ts';
import { buildFile } from '../../xlsx/save/build.ts';
import type { Answered, SessionOptions } from './types.ts';

export function answeredBook({ bytes, book, locale, typing, dpr }: SessionOptions, today: Today): Answered | null {
  if (!leavesAnswers(book)) return null;
  const rail = openRail(book, { locale, typing: typing ?? null, today, dpr: dpr ?? 1 });
  const steps = answered(rail.state);
  let step = steps.next();
  while (step.done !== true) step = steps.next();
  if (step.value === null) return null;
  const { parts, answers, left } = step.value;
  let made: Uint8Array | null = null;
  let unchecked: typeof answers | null = answers;
  let problems: readonly string[] = [];
  return {
    filed: bytes,
    book: { ...book, pkg: withParts(book.pkg, parts) },
    bytes: () => (made ??= buildFile(bytes, parts, book.pkg)),
    left,
    problems: () => {
      if (unchecked !== null) problems = answersProblems(book, parts, unchecked);
      unchecked = null;
      return problems;
    },
  };
}

/** The opened package with some of its parts as texts, which readers take without decoding them again. */
const withParts = (pkg: PackageView, parts: ReadonlyMap<string, ChangedPart>): PackageView => ({
  has: name => pkg.has(name),
  read: name => parts.get(name)?.bytes() ?? pkg.read(name),
  names: () => pkg.names(),
  text: name => parts.get(name)?.text() ?? pkg.text?.(name) ?? null,
});
