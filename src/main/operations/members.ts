/**
 * The operations without a handler: the session's member of the same name answers them, given what the page's handles name and
 * what the row's own rules make of the rest. One that changes the workbook ends in `afterChange`.
 */
import { type AnswerOf, OPERATIONS, type Ruled } from '../../bridge/operations.ts';
import type { ChangeAnswer } from '../../bridge/types.ts';
import { type ChangeName, madeBy, type Stepping } from '../session/calls.ts';
import type { Session } from '../session/index.ts';
import { afterChange, type Result } from './replies.ts';
import type { Answers, Found } from './types.ts';

type Rows = typeof OPERATIONS;

/** Whether a member answers all that its row promises; a change answers what every change does, and nothing of its own. */
type Keeps<Name, Answer, Promised> = Name extends ChangeName | Stepping
  ? [ChangeAnswer, keyof Extract<Promised, ChangeAnswer>] extends [Promised, keyof ChangeAnswer]
    ? true
    : false
  : [Answer] extends [Promised]
    ? true
    : false;

/** The rows that may do without: their member takes all that they pass, and a rule leaves nothing of it to be looked at. */
type MemberName = {
  [Name in keyof Rows & keyof Session]: Ruled<Rows[Name], Found> extends [Session, ...infer Given]
    ? [unknown] extends [Given[number]]
      ? never
      : Session[Name] extends (...given: Given) => infer Answer
        ? [Given['length'], Keeps<Name, Answer, AnswerOf<Rows[Name]>>] extends [
            Parameters<Session[Name]>['length'],
            true,
          ]
          ? Name
          : never
        : never
    : never;
}[keyof Rows & keyof Session];

/** What has a handler: a row that has neither one nor a member of the session that serves it does not compile. */
export type Handled = Omit<Answers, MemberName>;

const CHANGES: readonly unknown[] = ['change', 'undo', 'redo'];

type Members = Readonly<Record<string, (...given: readonly unknown[]) => unknown>>;

const answers = Object.entries(OPERATIONS).map(([name, { rules }]) => [
  name,
  (book: Session, ...sent: readonly unknown[]) => {
    const given = rules.slice(1).map((rule, place) => ('names' in rule ? sent[place] : rule(sent[place])));
    const answer = (book as unknown as Members)[name]!(...given);
    return CHANGES.includes(madeBy(name)) ? afterChange(book, answer as Result) : answer;
  },
]);

export const BY_MEMBER = Object.fromEntries(answers) as Pick<Answers, MemberName>;
