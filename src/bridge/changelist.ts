/**
 * The list of changes as it crosses: after a day's work it is long, and each answer carries it. The main process sends what is
 * new of it, and the page's end puts that to the list it had from the answer before. A page loaded since has none, and asks
 * for the whole.
 */
import type { ChangeRecord } from './types.ts';

type News = {
  /** Which list this makes, and of which; 0 for none: then `put` is the whole. */
  readonly list: number;
  readonly after: number;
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

/** The main process's end. */
export function listsSent(): (answer: unknown, isWhole: boolean) => unknown {
  let last: ReadonlyMap<number, ChangeRecord> = new Map();
  let list = 0;
  return (answer, isWhole) => {
    if (!hasList(answer)) return answer;
    const now = new Map(answer.changes.map(change => [change.id, change]));
    const before = isWhole ? new Map<number, ChangeRecord>() : last;
    const news: News = {
      after: isWhole ? 0 : list,
      list: ++list,
      gone: [...before.keys()].filter(id => !now.has(id)),
      put: answer.changes.filter(change => !isSame(before.get(change.id), change)),
    };
    last = now;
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
    const other = new Set([...news.gone, ...news.put.map(({ id }) => id)]);
    const stays = news.after === 0 ? [] : last.filter(({ id }) => !other.has(id));
    // The newest first, as it was made.
    last = news.put.length === 0 ? stays : [...news.put, ...stays].sort((a, b) => b.id - a.id);
    list = news.list;
    return { ...answer, changes: last };
  };
  return opened;
}
