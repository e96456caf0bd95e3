/**
 * Undo and Redo. Undo takes any change on the list back by its id. Redo makes again the very call that made it, the
 * change undone last first.
 *
 * Between the two the ground may have moved: a tab stands elsewhere, rows were put in. So a remembered call knows its
 * sheets by who they are and the rows and columns put in and taken out before it. It follows its sheets wherever their
 * tabs stand, and where its cells may have moved it is refused rather than made on the wrong ones.
 */
import type { Rail } from '../../xlsx/rail/index.ts';
import { listed, standingOnlyIn } from '../../xlsx/rail/state.ts';
import type { KeptEntries, RailEntry } from '../../xlsx/rail/types.ts';
import type { SheetKey } from '../../xlsx/read/types.ts';
import { supplied } from './calls.ts';
import { takenOut } from './refresh.ts';
import { NOTHING_STANDS } from './standing.ts';
import { done, keyAt, positionOf, refused } from './steps.ts';
import type { Made, Refusal, RememberedCall, SessionAnswer, SessionState } from './types.ts';

// ---- What a call made -------------------------------------------------------------------------------------------------------

/** Raised with every change of the rail and every id taken: the newest id there is. */
export const newestId = ({ rail }: SessionState): number => rail?.state.seq ?? 0;

/** The changes on the list with an id above `since`, in the order of making. Members of a change stand behind it. */
export function madeSince(session: SessionState, since: number): readonly RailEntry[] {
  const { rail } = session;
  if (!rail || rail.state.seq === since) return [];
  return listed(rail.state)
    .filter(({ id }) => id > since)
    .reverse();
}

// ---- What Redo remembers ----------------------------------------------------------------------------------------------------

type Path = readonly (number | string)[];

/** Where a change's arguments name a sheet by its tab. Every call not listed does so in its first. */
const TABS: ReadonlyMap<string, readonly Path[]> = new Map<string, readonly Path[]>([
  ['copyLook', [[0], [2]]],
  ['copySheet', [[0], [1, 'after']]],
  ['runMacro', [[1, 'sheet']]],
  ...['setDetails', 'setName', 'removeName', 'setCalcMode', 'lockBook', 'unlockBook', 'changeCode'].map(
    name => [name, []] as const,
  ),
]);

const at = (value: unknown, [first, ...rest]: Path): unknown => {
  if (first === undefined) return value;
  return typeof value === 'object' && value !== null ? at((value as Record<string, unknown>)[first], rest) : undefined;
};

function put(value: unknown, [first, ...rest]: Path, to: unknown): unknown {
  if (first === undefined) return to;
  const copy = Array.isArray(value) ? [...value] : { ...(value as object) };
  (copy as Record<string, unknown>)[first] = put((value as Record<string, unknown>)[first], rest, to);
  return copy;
}

/** Changes of the sheets themselves: where rows and columns stand is nothing to them. */
const NO_CELLS: ReadonlySet<string> = new Set(
  'addSheet copySheet moveSheet renameSheet deleteSheet sheetState setCalcMode setDetails'.split(' '),
);

const shiftsOf = (rail: Rail | null): RememberedCall['ground'] =>
  [...(rail?.state.byKind.get('shift')?.values() ?? [])]
    .sort((a, b) => a.id - b.id)
    .flatMap(entry => {
      if (entry.kind !== 'shift') return [];
      const { sheet, axis, at: first, count, insert } = entry;
      return [{ key: sheet, axis, at: first, count, insert }];
    });

/**
 * Calls that go on from what stands: a tab moved from where it is, a decimal place more than there are, 7.5 typed into a
 * cell that shows per cents.
 */
const GOES_ON: ReadonlySet<string> = new Set(['moveSheet', 'decimals', 'type']);

/** The calls of that name whose changes this one took the place of. */
function basisOf(
  { rail }: SessionState,
  before: KeptEntries,
  memory: ReadonlyMap<number, RememberedCall>,
  name: string,
): readonly RememberedCall[] {
  if (rail === null || !GOES_ON.has(name)) return [];
  return standingOnlyIn(before, rail.state.entries).flatMap(entry => {
    // A typed value that gave its cell no look leaves nothing to go on from.
    if (entry.kind === 'value' && !entry.styleChanges) return [];
    const call = memory.get(entry.id);
    return call?.name === name ? [call] : [];
  });
}

/** Makes a change and remembers, under each entry it puts on the list, how to make it again. */
export function remembered<Answer extends Made | Refusal>(
  session: SessionState,
  memory: Map<number, RememberedCall>,
  name: string,
  given: readonly unknown[],
  change: () => Answer,
): Answer {
  const since = newestId(session);
  const taken = session.outside.taken.length;
  const { copied } = session;
  const tabs = (TABS.get(name) ?? [[0]]).flatMap(path => {
    const key = keyAt(session, at(given, path));
    return key === null ? [] : [{ path, key }];
  });
  const ground = shiftsOf(session.rail);
  const before = new Set(session.prep.book.sheets.map(({ key }) => key));
  const stood = session.rail?.keep() ?? NOTHING_STANDS.entries;
  const answer = change();
  if (!answer.ok) return answer;
  const changes = madeSince(session, since).map(({ id }) => id);
  if (changes.length === 0) return answer;
  const call: RememberedCall = {
    name,
    given,
    outside: session.outside.taken.slice(taken),
    copied: name === 'paste' ? copied : null,
    tabs,
    basis: basisOf(session, stood, memory, name),
    ground,
    made: {
      changes,
      sheets: session.prep.book.sheets.flatMap(({ key }) => (key === undefined || before.has(key) ? [] : key)),
      thing: answer.thing?.id ?? null,
    },
  };
  for (const id of changes) memory.set(id, call);
  if (memory.size > MOST_REMEMBERED) forgetGone(session, memory);
  return answer;
}

/** A call may hold a whole picture. Past so many, those of changes that were replaced since are let go. */
const MOST_REMEMBERED = 1000;

function forgetGone({ rail }: SessionState, memory: Map<number, RememberedCall>): void {
  const entries = rail?.state.entries;
  if (entries === undefined || memory.size < 2 * entries.size) return;
  const standing = new Set(Array.from(entries.values(), ({ id }) => id));
  for (const id of [...memory.keys()]) if (!standing.has(id)) memory.delete(id);
}

// ---- Making it again ----------------------------------------------------------------------------------------------------------

const latest = <Name>(names: ReadonlyMap<Name, Name>, name: Name): Name => {
  let now = name;
  for (let next = names.get(now); next !== undefined; next = names.get(now)) now = next;
  return now;
};

const THING = /^thing/;
const thingKey = (key: SheetKey, thing: unknown): string => `${key}:${thing}`;

/** The call's arguments as they are to be given now, or why it cannot be made again. */
function translated(session: SessionState, { name, given, tabs, ground }: RememberedCall): readonly unknown[] | string {
  const { again, rail } = session;
  const was = ground.map(({ key, ...change }) => ({ key: latest(again.sheets, key), ...change }));
  if (!NO_CELLS.has(name) && JSON.stringify(was) !== JSON.stringify(shiftsOf(rail))) {
    return 'Rows or columns were put in or taken out since, so its cells may stand elsewhere now.';
  }
  // A name made here is known by the change that made it.
  let args: unknown = given.map(argument => {
    const made = typeof argument === 'string' ? /^nm:n:(\d+)$/.exec(argument) : null;
    return made ? `nm:n:${latest(again.changes, Number(made[1]))}` : argument;
  });
  for (const { path, key } of tabs) {
    const now = latest(again.sheets, key);
    const position = positionOf(session, now);
    if (position < 0) return 'The sheet it was made on is not in this workbook now.';
    args = put(args, path, position);
    const thing = THING.test(name) ? again.things.get(thingKey(now, given[1])) : undefined;
    if (thing !== undefined) args = put(args, [1], thing);
  }
  return args as readonly unknown[];
}

/** What the call made then, and what stands for it now. */
function noteAgain(session: SessionState, before: RememberedCall, now: RememberedCall | undefined): void {
  if (!now) return;
  const { again } = session;
  before.made.changes.forEach((id, place) => {
    const next = now.made.changes[place];
    if (next !== undefined) again.changes.set(id, next);
  });
  before.made.sheets.forEach((key, place) => {
    const next = now.made.sheets[place];
    if (next !== undefined) again.sheets.set(key, next);
  });
  const key = now.tabs[0]?.key;
  if (before.made.thing !== null && now.made.thing !== null && key !== undefined) {
    again.things.set(thingKey(key, before.made.thing), now.made.thing);
  }
}

/** An entry that a change of many made goes back with them, never alone. */
function isListed(rail: Rail | null, id: number): boolean {
  for (const entry of rail?.state.entries.values() ?? []) if (entry.id === id) return entry.group === undefined;
  return false;
}

/** The sheet that a change added; null for any other change, also for a sheet's new name. */
function addedBy(rail: Rail | null, id: number): SheetKey | null {
  for (const entry of rail?.state.byKind.get('sheet-add')?.values() ?? []) {
    if (entry.id === id && entry.kind === 'sheet-add') return entry.under ? null : entry.sheet;
  }
  return null;
}

/** Lets Redo bring back a sheet added here that went, with all that stood on it: no entry is left to do so. */
export function keepGone(session: SessionState, before: KeptEntries, key: SheetKey): void {
  if (session.rail) session.redoStack.push({ gone: session.rail.goneSince(before), key });
}

export function historyMembers(session: SessionState, memory: ReadonlyMap<number, RememberedCall>) {
  const undo = (id: number): SessionAnswer => {
    const change = Number(id);
    const { rail } = session;
    if (!isListed(rail, change)) return refused('That change is not on the list any more.');
    const why = rail?.undoProblem(change) ?? null;
    if (why) return refused(why);
    const added = addedBy(rail, change);
    const before = added === null ? null : rail?.keep();
    rail?.undo(change);
    const call = memory.get(change);
    if (before && added !== null) keepGone(session, before, added);
    else if (call) session.redoStack.push(call);
    return done(session, {}, { keepRedo: true });
  };

  const undoAll = (): SessionAnswer => {
    if (!session.rail?.undoAll()) return refused('There are no changes to undo.');
    return done(session, {});
  };

  /** The sheet added here that went last, with everything on it. */
  const bringBack = (): SessionAnswer => {
    const { rail } = session;
    const taken = session.redoStack.at(-1);
    if (!rail || !taken || !('gone' in taken)) return refused('No sheet was deleted just now.');
    session.redoStack.pop();
    const answer = rail.bringBack(taken.gone);
    if (!answer.ok) return refused(answer.why);
    const made = done(session, {}, { keepRedo: true });
    return { ...made, show: positionOf(session, taken.key) };
  };

  const makeAgain = (call: RememberedCall): SessionAnswer => {
    for (const one of call.basis) {
      const answer = makeAgain(one);
      if (!answer.ok) return answer;
    }
    const given = translated(session, call);
    if (typeof given === 'string') return refused(`That cannot be done again: ${given}`);
    const since = newestId(session);
    const { copied } = session;
    if (call.copied) session.copied = { ...call.copied, key: latest(session.again.sheets, call.copied.key) };
    session.redoing = true;
    try {
      const answer = supplied(session, call.outside, () => session.call(call.name, ...given));
      if (!answer.ok) {
        session.copied = copied;
        return refused(`That cannot be done again: ${answer.why}`);
      }
      const [first] = madeSince(session, since);
      if (first) noteAgain(session, call, memory.get(first.id));
      return answer;
    } finally {
      session.redoing = false;
    }
  };

  const redo = (): SessionAnswer => {
    if ('gone' in (session.redoStack.at(-1) ?? {})) {
      const answer = session.call('bringBack');
      return answer.ok ? answer : refused(`That cannot be done again: ${answer.why}`);
    }
    const call = session.redoStack.pop() as RememberedCall | undefined;
    if (!call) return refused('There is nothing to redo.');
    const before = session.rail?.keep();
    const answer = makeAgain(call);
    if (!answer.ok && before && call.basis.length > 0) takenOut(session, before);
    return answer;
  };

  return { undo, undoAll, redo, bringBack };
}
