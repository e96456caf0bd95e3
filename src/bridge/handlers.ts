/** The main process's end of the bridge: the handlers of one table, each found by its operation's name. */
import {
  type Found,
  type Handlers,
  type NothingFound,
  OPERATIONS,
  type Operation,
  PRINT_MESSAGES,
  PRINT_OPERATIONS,
} from './operations.ts';
import type { Nameable } from './types.ts';

/** Answers one request. Throws for a name that the table does not have, which the page's end never asks. */
type Answerer = (name: string, sent: readonly unknown[]) => unknown;

type Handler = (...sent: readonly unknown[]) => unknown;

/** Finds what a handle names, in the workbook that one before it named; or says why there is none. */
export type Finder = (
  names: Nameable,
  handle: unknown,
  book: unknown,
) => { readonly ok: true; readonly found: unknown } | { readonly ok: false; readonly why: string };

type Row = Operation<never>;

function foundIn(
  { rules }: Row,
  sent: readonly unknown[],
  find: Finder | null,
): { readonly ok: true; readonly given: readonly unknown[] } | { readonly ok: false; readonly why: string } {
  const given: unknown[] = [];
  let book: unknown = null;
  for (const [place, rule] of rules.entries()) {
    const value = sent[place];
    if (find === null || !('names' in rule) || (rule.orNull && value === null)) {
      given.push(value);
      continue;
    }
    const answer = find(rule.names, value, book);
    if (!answer.ok) return answer;
    if (rule.names === 'book') book = answer.found;
    given.push(answer.found);
  }
  return { ok: true, given };
}

/** Without a finder the handlers are given the handles themselves. */
function answererOver(rows: Readonly<Record<string, Row>>, handlers: object, find: Finder | null): Answerer {
  const byName = new Map(Object.entries(rows));
  return (name, sent) => {
    const row = byName.get(name);
    if (row === undefined) throw new Error(`bridge: nothing answers ${name}`);
    const handler = (handlers as Readonly<Record<string, Handler>>)[name]!;
    const read = foundIn(row, sent, find);
    const answer = read.ok ? handler(...read.given) : row.unfound ? row.unfound(read.why) : read;
    return row.short === undefined ? answer : row.short.packed(answer);
  };
}

export const answersOf = <Things extends Found = NothingFound>(
  handlers: Handlers<typeof OPERATIONS, Things>,
  find: Finder | null = null,
): Answerer => answererOver(OPERATIONS, handlers, find);

export const printAnswersOf = (
  handlers: Handlers<typeof PRINT_OPERATIONS> & Handlers<typeof PRINT_MESSAGES>,
): Answerer => answererOver({ ...PRINT_OPERATIONS, ...PRINT_MESSAGES }, handlers, null);
