/** What a change leaves as it was, and a person would otherwise find out too late: one sentence for the foot of the window. */
import type { ChangeName } from './calls.ts';
import type { Made, Refusal, SessionState } from './types.ts';

/** Another order of the same records comes to the same totals. */
const ORDERS: ReadonlySet<ChangeName> = new Set<ChangeName>(['sort', 'quickSort']);

export function withNote<Answer extends Made | Refusal>(
  session: SessionState,
  name: ChangeName,
  change: () => Answer,
): Answer {
  const before = new Set(session.rail?.olderSummaries().map(({ of }) => of));
  const answer = change();
  if (!answer.ok || answer.noted !== undefined || ORDERS.has(name)) return answer;
  const noted = olderSaid(session, before);
  return noted === null ? answer : { ...answer, noted };
}

/** Said once, as a table begins to be older than its list. */
function olderSaid(session: SessionState, before: ReadonlySet<unknown>): string | null {
  const [first, ...others] = session.rail?.olderSummaries().filter(({ of }) => !before.has(of)) ?? [];
  if (!first) return null;
  const refreshed = 'Excel refreshes it as it opens the saved workbook.';
  const on = session.prep.book.sheets.find(({ key }) => key === first.sheet)?.name;
  return others.length === 0 && on !== undefined
    ? `The summary table on "${on}" is older than its list now. ${refreshed}`
    : `Summary tables are older than this list now. ${refreshed.replace('it', 'them')}`;
}
