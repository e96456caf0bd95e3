/** The five shapes: each lays out its kinds on one sheet, in the order in which a person fills it in. */
import { DAYS, Plan } from './plan.ts';
import type { Column, Form, Kind, Laid, Ledger, Named, Part, Planner, Summary, Tracker } from './types.ts';

const listsOf = (parts: readonly Part[] = []): readonly (readonly Column[])[] =>
  parts.flatMap(part => ('columns' in part ? [part.columns] : []));

/** A list that grows: its headings stay in sight. */
function listed(title: string, kind: Ledger | Tracker): Laid {
  const { list, beside } = kind;
  const plan = new Plan([list.columns, ...listsOf(kind.after)], beside?.columns);
  plan.banner(title, kind.how);
  plan.strip(kind.top ?? [], beside === undefined ? plan.last : plan.right - 2);
  const pinned = plan.row;
  if (beside !== undefined) plan.list(beside, { left: plan.right });
  plan.row = pinned;
  plan.list(list);
  parts(plan, kind.after);
  // Where a longer one stands beside, no line of it is squeezed.
  for (let row = pinned + 1; row <= pinned + (beside?.room ?? 0); row++) {
    if ((plan.heights.get(row) ?? 15) < 15) plan.heights.delete(row);
  }
  plan.notes(kind.notes);
  return plan.laid(kind.sheet, { landscape: kind.turned, onePage: kind.pages === 'one', pinned });
}

/** One under the other, each list apart from what stands above it. */
function parts(plan: Plan, each: readonly Part[] = []): void {
  for (const part of each) {
    if ('columns' in part && plan.lists.length > 0) plan.gap();
    plan.part(part);
  }
}

function summary(title: string, kind: Summary): Laid {
  const plan = new Plan(listsOf(kind.parts));
  plan.banner(title, kind.how);
  plan.strip(kind.top ?? []);
  parts(plan, kind.parts);
  plan.notes(kind.notes);
  const { sheet, turned, pages, prints } = kind;
  return plan.laid(sheet, { landscape: turned, onePage: pages !== 'many', pinned: 0, prints });
}

function form(title: string, kind: Form): Laid {
  const plan = new Plan(listsOf(kind.parts));
  plan.banner(title, kind.how);
  const top = plan.row;
  plan.parties(kind.parties ?? []);
  plan.row = Math.max(plan.row, plan.beside(kind.details ?? [], kind.parties ? top + 1 : top));
  if (plan.row > top) plan.gap();
  parts(plan, kind.parts);
  const under = plan.row;
  if (kind.payment) plan.parties([kind.payment]);
  if (kind.sums) plan.row = Math.max(plan.row, plan.beside(kind.sums, under));
  plan.notes(kind.notes);
  plan.signed(kind.signed);
  return plan.laid(kind.sheet, { landscape: kind.turned ?? false, onePage: kind.pages !== 'many', pinned: 0 });
}

const WEEK: Named = {
  name: 'Week starting',
  format: 'date',
  value: '2026-03-02',
  rule: { holds: 'WEEKDAY({Week starting},2)=1', says: 'The week starts on a Monday: type the date of one.' },
};

function planner(title: string, kind: Planner): Laid {
  const { before, day, after = [], ...list } = kind.list;
  const columns = [
    ...before.map((column): Column => ({ format: day.format ?? 'words', width: 20, ...column })),
    ...DAYS.map((head): Column => ({ format: 'words', width: 15, align: 'center', ...day, head })),
    ...after,
  ];
  const plan = new Plan([columns, ...listsOf(kind.after)]);
  plan.banner(title, kind.how);
  plan.strip([WEEK, ...(kind.top ?? [])]);
  plan.list({ ...list, columns }, { dates: WEEK.name });
  parts(plan, kind.after);
  plan.notes(kind.notes);
  // Over a list without them the days would say what is not so.
  const hasDays = listsOf(kind.after).every(list => list.some(({ head }) => head === DAYS[0]));
  const pinned = hasDays ? plan.lists[0]!.head : 0;
  return plan.laid(kind.sheet, { landscape: kind.turned ?? true, onePage: kind.pages !== 'many', pinned });
}

export function laidOut(title: string, kind: Kind): Laid {
  switch (kind.shape) {
    case 'ledger':
    case 'tracker':
      return listed(title, kind);
    case 'summary':
      return summary(title, kind);
    case 'form':
      return form(title, kind);
    case 'planner':
      return planner(title, kind);
  }
}
