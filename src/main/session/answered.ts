/**
 * A workbook that leaves its answers to whoever opens it is worked out as it opens. What comes of it is the model, as the
 * workbook made of a text file is: the answers are no changes of the person's. The file's own bytes stay beside it, and are
 * what a save writes when no change stands.
 */

import { isNone } from '../../xlsx/calc/stored.ts';
import type { WorkedCell } from '../../xlsx/calc/types.ts';
import type { PlainValue } from '../../xlsx/formula/types.ts';
import { BLANK } from '../../xlsx/formula/values.ts';
import { counted } from '../../xlsx/numbers/drawnumber.ts';
import type { Today } from '../../xlsx/numbers/types.ts';
import { answered, leavesAnswers } from '../../xlsx/rail/answered.ts';
import { fromCalc, openRail } from '../../xlsx/rail/index.ts';
import { cellKey } from '../../xlsx/rail/kinds.ts';
import type { AnswerValue, CellKey } from '../../xlsx/rail/types.ts';
import type { ChangedPart, PackageView } from '../../xlsx/read/types.ts';
import { answersProblems } from '../../xlsx/save/answers.ts';
import { buildFile } from '../../xlsx/save/build.ts';
import { fileCalcMode } from './byhand.ts';
import { refresh } from './refresh.ts';
import { cellAt, keyAt, railOf } from './steps.ts';
import type { Answered, SessionOptions, SessionState } from './types.ts';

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
    held: fileCalcMode(book) === 'manual' ? filedAnswers(answers) : null,
    problems: () => {
      if (unchecked !== null) problems = answersProblems(book, parts, unchecked);
      unchecked = null;
      return problems;
    },
  };
}

/** Answers that Excel keeps in a way that is not read stay out of it. */
const filedAnswers = (answers: readonly WorkedCell[]): ReadonlyMap<CellKey, AnswerValue> =>
  new Map(
    answers.flatMap(({ sheet, row, col, was, filled }) => {
      if (filled || (!isNone(was) && typeof was === 'object' && was.kind === 'unread')) return [];
      return [[cellKey(sheet, row, col), fromCalc(isNone(was) ? BLANK : (was as PlainValue))] as const];
    }),
  );

/** By hand the file's answers are shown, and wait. */
export function showFiled(session: SessionState): void {
  const { answered, hand } = session;
  if (hand === null || !answered?.held?.size) return;
  hand.held = answered.held;
  hand.pending = true;
  railOf(session);
  refresh(session);
}

/** The opened package with some of its parts as texts, which readers take without decoding them again. */
const withParts = (pkg: PackageView, parts: ReadonlyMap<string, ChangedPart>): PackageView => ({
  has: name => pkg.has(name),
  read: name => parts.get(name)?.bytes() ?? pkg.read(name),
  names: () => pkg.names(),
  text: name => parts.get(name)?.text() ?? pkg.text?.(name) ?? null,
});

// ---- What cannot be worked out ---------------------------------------------------------------------------------------------

/** Why a formula has no answer of this app's, by its cell, as a phrase after its place. */
function leftNow({ rail, answered }: SessionState): ReadonlyMap<CellKey, string> {
  if (rail !== null) return rail.leftNow();
  return new Map((answered?.left ?? []).map(({ sheet, row, col, why }) => [cellKey(sheet, row, col), why]));
}

/** One sentence that counts them; '' where there are none. */
export function leftWords(session: SessionState): string {
  const count = session.answered === null ? 0 : leftNow(session).size;
  if (count === 0) return '';
  return count === 1
    ? '1 formula cannot be worked out here. Choose its cell to read why.'
    : `${counted(count)} formulas cannot be worked out here. Choose one to read why.`;
}

export const answeredMembers = (session: SessionState) => ({
  /** Why the formula in a cell is not worked out, as a sentence; null for every other cell. `shown` is what the cell shows. */
  leftAt: (index: number, ref: string, shown: string): string | null => {
    const [key, cell] = [keyAt(session, index), cellAt(ref)];
    if (session.answered === null || key === null || cell === null) return null;
    const why = leftNow(session).get(cellKey(key, cell.row, cell.col));
    if (why === undefined) return null;
    return `${ref} ${why}. ${shown === '' ? 'It is left empty here.' : 'It shows what the file has.'}`;
  },
});
