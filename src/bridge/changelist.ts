/**
 * The list of changes as it crosses: after a day's work it is long, and each answer carries it. The main process sends what is
 * new of it, and the page's end puts that to the list it had from the answer before. Where rows or columns were put in or taken
 * out, both ends move the typed values themselves. A page loaded since has none, and asks for the whole.
 */
import { cellRef } from './cellref.ts';
import type { ChangeRecord, LinesMoved } from './types.ts';

type News = {
  /** Which list this makes, and of which; 0 for none: then `put` is the whole. */
  readonly list: number;
  readonly after: number;
  /** The lines that moved what stays, in their turn. */
  readonly moved: readonly LinesMoved[];
  readonly gone: readonly number[];
  readonly put: readonly ChangeRecord[];
};

type Answer = { readonly changes: readonly ChangeRecord[] };
type Short = { readonly changes: { readonly news: News } };

const isRecord = (value: unknown): value is Readonly<Record<string, unknown>> =>
  typeof value === 'object' && value !== null;

const hasList = (answer: unknown): answer is Answer => isRecord(answer) && Array.isArray(answer['changes']);
const hasNews = (answer: unknown): answer is Short =>
  isRecord(answer) && isRecord(answer['changes']) && 'news' in answer['changes'];

/** Plain data, whose keys come in one order for a kind. */
function isSame(a: unknown, b: unknown): boolean {
  if (a === b) return true;
  if (!isRecord(a) || !isRecord(b)) return false;
  const keys = Object.keys(a);
  return keys.length === Object.keys(b).length && keys.every(key => isSame(a[key], b[key]));
}

/** What came and what stays as one list, the newest first, as each of the two is. */
export function newestFirst(came: readonly ChangeRecord[], stays: readonly ChangeRecord[]): readonly ChangeRecord[] {
  if (came.length === 0) return stays;
  const list = [...came, ...stays];
  // What came is newer than all others, or it was taken back and stands again.
  return stays.length === 0 || came.at(-1)!.id > stays[0]!.id ? list : list.sort((a, b) => b.id - a.id);
}

/** The changes of rows and columns in a list that was sent: the next one is held against them. */
const linesKnown = new WeakMap<readonly ChangeRecord[], readonly ChangeRecord[]>();

function linesIn(list: readonly ChangeRecord[]): readonly ChangeRecord[] {
  const known = linesKnown.get(list) ?? list.filter(change => change.moved !== undefined);
  linesKnown.set(list, known);
  return known;
}

/** The lines of a change that came since, or that was taken back: there is one such change at most. */
function movedSince(before: readonly ChangeRecord[], now: readonly ChangeRecord[]): readonly LinesMoved[] {
  const [then, there] = [linesIn(before), linesIn(now)];
  const newIn = (some: readonly ChangeRecord[], others: readonly ChangeRecord[]): readonly LinesMoved[] =>
    some.find((change, at) => change.id !== others[at]?.id)?.moved ?? [];
  if (there.length > then.length) return newIn(there, then);
  if (there.length === then.length) return [];
  return newIn(then, there)
    .map(lines => ({ ...lines, insert: !lines.insert }))
    .reverse();
}

function lineAfter(line: number, { at, count, insert }: LinesMoved): number {
  if (insert) return line < at ? line : line + count;
  return line < at + count ? line : line - count;
}

/** A typed value where its cell is once lines moved; the very same where they did not move it. */
function movedBy(change: ChangeRecord, moved: readonly LinesMoved[]): ChangeRecord {
  if (change.now === undefined) return change;
  let { row, col } = change;
  for (const lines of moved) {
    if (lines.sheet !== change.sheet) continue;
    if (lines.axis === 'row') row = lineAfter(row, lines);
    else col = lineAfter(col, lines);
  }
  return row === change.row && col === change.col ? change : { ...change, row, col, ref: cellRef(row, col) };
}

/** How many of the oldest in two lists are the very same records. */
function sameBelow(before: readonly ChangeRecord[], now: readonly ChangeRecord[]): number {
  const most = Math.min(before.length, now.length);
  let count = 0;
  while (count < most && before[before.length - 1 - count] === now[now.length - 1 - count]) count++;
  return count;
}

/** What is new in one list since another. Both have the newest first, and mostly the very same records. */
function between(before: readonly ChangeRecord[], now: readonly ChangeRecord[]): Pick<News, 'moved' | 'gone' | 'put'> {
  const moved = movedSince(before, now);
  const stay = moved.length === 0 ? sameBelow(before, now) : 0;
  const [end, last] = [before.length - stay, now.length - stay];
  const gone: number[] = [];
  const put: ChangeRecord[] = [];
  let at = 0;
  for (let next = 0; next < last; next++) {
    const change = now[next]!;
    for (; at < end && before[at]!.id > change.id; at++) gone.push(before[at]!.id);
    const was = at < end && before[at]!.id === change.id ? movedBy(before[at++]!, moved) : null;
    if (!isSame(was, change)) put.push(change);
  }
  for (; at < end; at++) gone.push(before[at]!.id);
  return { moved, gone, put };
}

/** The main process's end. */
export function listsSent(): (answer: unknown, isWhole: boolean) => unknown {
  let last: readonly ChangeRecord[] = [];
  let list = 0;
  return (answer, isWhole) => {
    if (!hasList(answer)) return answer;
    const { changes } = answer;
    const news: News = {
      after: isWhole ? 0 : list,
      list: ++list,
      ...between(isWhole ? [] : last, changes),
    };
    last = changes;
    return { ...answer, changes: { news } };
  };
}

/** The page's end. `askWhole` asks for the list of the workbook that the answer is about. */
export function listsHeard(): (answer: unknown, askWhole: () => Promise<unknown>) => unknown {
  let last: readonly ChangeRecord[] = [];
  let list = 0;
  const opened = async (answer: unknown, askWhole: () => Promise<unknown>): Promise<unknown> => {
    if (!hasNews(answer)) return answer;
    const { news } = answer.changes;
    if (news.after !== 0 && news.after !== list) {
      const whole = await opened(await askWhole(), askWhole);
      return { ...answer, changes: hasList(whole) ? whole.changes : [] };
    }
    const had = news.after === 0 ? [] : last;
    const newest = had[0]?.id ?? 0;
    // Mostly a value was typed where none was, and all others stay.
    const other = new Set([...news.gone, ...news.put.map(({ id }) => id)].filter(id => id <= newest));
    const left = other.size === 0 ? had : had.filter(({ id }) => !other.has(id));
    const stays = news.moved.length === 0 ? left : left.map(one => movedBy(one, news.moved));
    last = newestFirst(news.put, stays);
    list = news.list;
    return { ...answer, changes: last };
  };
  return opened;
}
