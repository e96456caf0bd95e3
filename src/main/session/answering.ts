/**
 * A workbook that leaves its answers to whoever opens it is worked out as it opens. What comes of it is the model, as the
 * workbook made of a text file is: the answers are no changes of the person's. The file's own bytes stay beside it, and are
 * what a save writes when no change stands.
 */
import { isNone, sameAnswer } from '../../xlsx/calc/stored.ts';
import type { WorkedCell } from '../../xlsx/calc/types.ts';
import type { PlainValue } from '../../xlsx/formula/types.ts';
import { BLANK } from '../../xlsx/formula/values.ts';
import type { Today } from '../../xlsx/numbers/types.ts';
import { answered } from '../../xlsx/rail/answered.ts';
import { fromCalc, openRail } from '../../xlsx/rail/index.ts';
import { cellKey } from '../../xlsx/rail/kinds.ts';
import type { CellKey } from '../../xlsx/rail/types/entries.ts';
import type { AnswerValue } from '../../xlsx/rail/types/questions.ts';
import type { ChangedPart, PackageView } from '../../xlsx/read/types.ts';
import { answersProblems } from '../../xlsx/save/answers.ts';
import { buildFile } from '../../xlsx/save/build.ts';
import { fileCalcMode } from './byhand.ts';
import { preparedOver } from './refresh.ts';
import type { Answered, SessionOptions, SessionState } from './types.ts';

/** The answers of one workbook, on their way. */
export class Answering {
  readonly #steps: Generator<number, Answered | null, void>;
  /** From 0 to 1. */
  done = 0;
  isOver = false;

  constructor(options: SessionOptions, today: Today) {
    this.#steps = answering(options, today);
  }

  /** Works on for so many milliseconds. Null while it goes on, and for a workbook without formulas. */
  workOn(most: number): Answered | null {
    const until = performance.now() + most;
    do {
      const step = this.#steps.next();
      if (step.done === true) {
        this.isOver = true;
        return step.value;
      }
      this.done = step.value;
    } while (performance.now() < until);
    return null;
  }
}

function* answering(
  { bytes, book, locale, typing, dpr }: SessionOptions,
  today: Today,
): Generator<number, Answered | null, void> {
  const rail = openRail(book, { locale, typing: typing ?? null, today, dpr: dpr ?? 1 });
  const found = yield* answered(rail.state);
  if (found === null) return null;
  const { parts, answers, left } = found;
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

/** Works on at the answers of a workbook that is shown already. It is read anew once they are there. */
export function workOn(session: SessionState, most: number): void {
  const { answering, options } = session;
  if (answering === null) return;
  const made = answering.workOn(most);
  if (!answering.isOver) return;
  session.answering = null;
  if (made === null) return;
  // Nothing stands on it: it was only asked.
  session.rail = null;
  session.answered = made;
  session.book = made.book;
  session.prep = preparedOver(made.book, session.overlay, options.locale);
  session.prep.typing = options.typing ?? {};
  session.prep.today = session.today;
}

/** Answers that Excel keeps in a way that is not read stay out of it. */
const filedAnswers = (answers: readonly WorkedCell[]): ReadonlyMap<CellKey, AnswerValue> =>
  new Map(
    answers.flatMap(({ sheet, row, col, value, was, filled }) => {
      if (filled || sameAnswer(value, was) || (!isNone(was) && typeof was === 'object' && was.kind === 'unread'))
        return [];
      return [[cellKey(sheet, row, col), fromCalc(isNone(was) ? BLANK : (was as PlainValue))] as const];
    }),
  );

/** The opened package with some of its parts as texts, which readers take without decoding them again. */
const withParts = (pkg: PackageView, parts: ReadonlyMap<string, ChangedPart>): PackageView => ({
  has: name => pkg.has(name),
  read: name => parts.get(name)?.bytes() ?? pkg.read(name),
  names: () => pkg.names(),
  text: name => {
    const made = parts.get(name);
    if (made === undefined) return pkg.text?.(name) ?? null;
    return made.encoding === 'utf-8' ? made.text() : null;
  },
});
