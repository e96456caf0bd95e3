/**
 * Whether the answers that a rail keeps still hold. What feeds one is listed by hand where it is asked (`kept` and `keptFor` of
 * `rail/state`), and a feed left out shows, or saves, what stood before. So each question is held to two things:
 *
 * - it names a feed of every kind of change that it reads, by itself or by asking others;
 * - now and then, when an answer is used again after a change, it is worked out anew, and is the same.
 */
import { KINDS } from '../src/xlsx/rail/kinds.ts';
import { keeping, type Question } from '../src/xlsx/rail/state.ts';
import type { RailKind } from '../src/xlsx/rail/types/entries.ts';
import type { RailState } from '../src/xlsx/rail/types/state.ts';
import { difference } from './difference.ts';

/** Of the uses of a question's answers after a change so many are looked at, and then one in so many. */
const FIRST = 10;
const ONE_IN = 30;

/** The questions being answered, the one that asked first before the others. */
const asking: Question[] = [];
/** The kinds of change that a question was seen to read. */
const readBy = new Map<Question, Set<RailKind>>();

const called = ({ make }: Question): string => `${String(make).replace(/\s+/g, ' ').slice(0, 160)} …`;

function reads(kind: RailKind): void {
  for (const [at, question] of [...asking.entries()].reverse()) {
    const known = readBy.get(question);
    if (known?.has(kind)) continue;
    if (KINDS[kind].feeds.some(feed => question.feeds.includes(feed))) {
      readBy.set(question, (known ?? new Set()).add(kind));
      continue;
    }
    const by = asking.slice(at + 1).map(one => `\n  by way of ${called(one)}`);
    throw new Error(
      `An answer kept for ${question.feeds.join(', ') || 'good'} reads changes of the kind "${kind}", which feed ` +
        `${KINDS[kind].feeds.join(', ')}:\n  ${called(question)}${by.join('')}`,
    );
  }
}

function answered(rail: RailState, question: Question, about: string | number | undefined): unknown {
  asking.push(question);
  try {
    return question.make(rail, about as never);
  } finally {
    asking.pop();
  }
}

/** By the question, and what it is about: the last change after which an answer was made or looked at. */
const lookedAt = new WeakMap<RailState, Map<Question, Map<unknown, number>>>();
/** How often each question's answers were used after a change. */
const uses = new Map<Question, number>();

/** Whether something changed since an answer was looked at. That is now. */
function changedSince(rail: RailState, question: Question, about: unknown): boolean {
  const questions = lookedAt.get(rail) ?? new Map<Question, Map<unknown, number>>();
  const times = questions.get(question) ?? new Map<unknown, number>();
  const before = times.get(about);
  lookedAt.set(rail, questions.set(question, times.set(about, rail.ticks)));
  return before !== rail.ticks;
}

const witness: typeof keeping.witness = {
  makes: (rail, question, about) => {
    watch(rail);
    changedSince(rail, question, about);
    return answered(rail, question, about);
  },
  uses: (rail, question, had, about) => {
    for (const kind of readBy.get(question) ?? []) reads(kind);
    // What is told nothing of the workbook is a place that others fill.
    if (question.make.length === 0 || !changedSince(rail, question, about)) return;
    const use = uses.get(question) ?? 0;
    uses.set(question, use + 1);
    if (use >= FIRST && use % ONE_IN > 0) return;
    const differs = difference(had.value, answered(rail, question, about));
    if (differs === null) return;
    const asked = about === undefined ? '' : ` about ${about}`;
    throw new Error(`A kept answer${asked} is another by now: ${differs}\n  ${called(question)}`);
  },
};

/** From now on, for every rail of this process. */
export const holdKeptAnswers = (): void => {
  keeping.witness = witness;
};

// ---- Seeing what is read ------------------------------------------------------------------------------------------------

const BEHIND = Symbol('behind');

/** The same object, whose members say when they are called. */
const heard = <T extends object>(object: T, calls: (name: string | symbol, given: unknown) => void): T =>
  new Proxy(object, {
    get: (_, name) => {
      if (name === BEHIND) return object;
      const member = Reflect.get(object, name, object);
      if (typeof member !== 'function') return member;
      return (...given: unknown[]) => {
        calls(name, given[0]);
        return member.apply(object, given);
      };
    },
  });

const behind = <T extends object>(object: T): T => (object as { readonly [BEHIND]?: T })[BEHIND] ?? object;

const watched = new WeakSet<RailState>();

function watch(rail: RailState): void {
  if (watched.has(rail)) return;
  watched.add(rail);
  let { revisions, byKind, entries } = rail;
  const anything = (): void => {
    if (asking.length > 0) for (const kind of Object.keys(KINDS)) reads(kind as RailKind);
  };
  Object.defineProperties(rail, {
    // Another record each time: an answer that was used a moment ago is used before the witness again.
    revisions: {
      get: () => ({ ...revisions }),
      set: (now: typeof revisions) => {
        revisions = now;
      },
    },
    byKind: {
      get: () => heard(byKind, (name, kind) => (name === 'get' ? reads(kind as RailKind) : undefined)),
      set: (now: typeof byKind) => {
        byKind = behind(now);
      },
    },
    entries: {
      get: () => heard(entries, (_, key) => (typeof key === 'number' ? reads('value') : anything())),
      set: (now: typeof entries) => {
        entries = behind(now);
      },
    },
  });
}
