/**
 * The workbooks opened lately and those pinned, as a list of paths. A path is a row's identity: a file moved or deleted
 * outside the program stays in the list with the reason why it does not open, and is never looked for elsewhere.
 */
import { type Stats, statSync } from 'node:fs';
import { stat } from 'node:fs/promises';
import { basename, dirname, extname, parse } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import type { BaseStore } from '../hearthkit/store.ts';

/** How many workbooks that are not pinned are kept. */
export const KEEP_RECENT = 50;

/** The kinds of file this program opens. */
const OPENABLE: readonly string[] = ['.xlsx', '.xlsm', '.xltx', '.xltm', '.csv', '.txt', '.tsv'];

const LIST_LENGTH = 100;

type Availability = { readonly available: boolean /** A sentence. */; readonly reason: string | null };

type RecentRow = Availability & {
  readonly path: string;
  readonly label: string;
  readonly folder: string;
  /** Milliseconds since 1970, as the next. */
  readonly openedAt: number;
  readonly pinned: boolean;
  /** When a listing first found it missing. */
  readonly missingAt: number | null;
};

const usable = (value: unknown, otherwise: number): number =>
  typeof value === 'number' && Number.isFinite(value) && value !== 0 ? Math.trunc(value) : otherwise;

export function isOpenablePath(value: unknown): value is string {
  return typeof value === 'string' && OPENABLE.includes(extname(value).toLowerCase());
}

export const labelFor = (path: string): string => basename(path);

// ---- What the list keeps --------------------------------------------------------------------------------------------------

/** Puts a workbook that opened on the list, or to its top. Throws for a path of another kind. */
export function remember(
  store: BaseStore,
  path: string,
  now: number = Date.now(),
): { readonly path: string; readonly label: string; readonly openedAt: number } {
  if (!isOpenablePath(path)) throw new Error(`not a path this app opens (${OPENABLE.join(' or ')})`);
  const label = labelFor(path);
  const openedAt = Number.isFinite(now) ? Math.trunc(now) : Date.now();
  store.transaction(() => {
    // Its pin stays as it is.
    store.db
      .prepare(
        `INSERT INTO recent_workbooks (path, label, opened_at, pinned, missing_at) VALUES (?, ?, ?, 0, NULL)
         ON CONFLICT (path) DO UPDATE SET label = excluded.label, opened_at = excluded.opened_at, missing_at = NULL`,
      )
      .run(path, label, openedAt);
    trim(store);
  });
  return { path, label, openedAt };
}

/** Answers whether the path is on the list. */
export function setPinned(store: BaseStore, path: string, pinned: boolean): boolean {
  const pin = store.db.prepare('UPDATE recent_workbooks SET pinned = ? WHERE path = ?');
  return Number(pin.run(pinned ? 1 : 0, path).changes) > 0;
}

/** Takes a row off the list; the file is not touched. Answers whether there was one. */
export function forget(store: BaseStore, path: string): boolean {
  return Number(store.db.prepare('DELETE FROM recent_workbooks WHERE path = ?').run(path).changes) > 0;
}

/** Keeps the newest of the rows that are not pinned. */
function trim(store: BaseStore): void {
  const cut = store.db.prepare(
    `DELETE FROM recent_workbooks WHERE pinned = 0 AND path NOT IN
       (SELECT path FROM recent_workbooks WHERE pinned = 0 ORDER BY opened_at DESC LIMIT ?)`,
  );
  cut.run(KEEP_RECENT);
}

// ---- Listing --------------------------------------------------------------------------------------------------------------

const REASONS: ReadonlyMap<string, string> = new Map([
  ['ENOENT', 'It is not where it was. It may have been moved, renamed or deleted.'],
  ['ENOTDIR', 'It is not where it was. It may have been moved, renamed or deleted.'],
  ['EACCES', 'It is there, but this computer will not let the app read it.'],
  ['EPERM', 'It is there, but this computer will not let the app read it.'],
  ['EBUSY', 'Something else on this machine is holding the file.'],
]);

const missing = (reason: string): Availability => ({ available: false, reason });
const THERE: Availability = { available: true, reason: null };
const AWAY = missing('It could not be reached where it is.');

function byStatus(status: Stats): Availability {
  if (status.isDirectory()) return missing('There is a folder at this location now, not a file.');
  return status.isFile() ? THERE : missing('What is at this location is no longer an ordinary file.');
}

function byFailure(error: unknown): Availability {
  const reason = REASONS.get((error as NodeJS.ErrnoException).code ?? '');
  return reason === undefined ? AWAY : missing(reason);
}

/** Whether there is a file at the path now. Nothing is opened. */
export function availability(path: string): Availability {
  try {
    return byStatus(statSync(path));
  } catch (error) {
    return byFailure(error);
  }
}

/** A drive on a network that is away takes a minute to say so, and a listing is waited for, in milliseconds. */
const PATIENCE = 500;

/** The drives that are being asked. */
const asking = new Map<string, Promise<void>>();

/** Which paths have a file, on the drives that answer in time. Each drive is asked for one file after the other. */
async function availabilities(paths: readonly string[], ask: typeof stat): Promise<ReadonlyMap<string, Availability>> {
  const found = new Map<string, Availability>();
  let isOver = false;
  const asked = [...Map.groupBy(paths, path => parse(path).root)].map(([drive, own]) => {
    const before = asking.get(drive);
    const all = (async () => {
      await before;
      for (const path of own) if (!isOver) found.set(path, await ask(path).then(byStatus, byFailure));
    })();
    asking.set(drive, all);
    return all;
  });
  await Promise.race([Promise.all(asked), pause(PATIENCE, undefined, { ref: false })]);
  isOver = true;
  return new Map(found);
}

const rowsOf = (store: BaseStore, limit: number) =>
  store.db
    .prepare('SELECT * FROM recent_workbooks ORDER BY pinned DESC, opened_at DESC LIMIT ?')
    .all(usable(limit, LIST_LENGTH));

/** The folder of the first workbook on the list that is there; null without one. */
export function lastFolder(store: BaseStore): string | null {
  const paths = rowsOf(store, 10).map(row => String(row['path']));
  const there = paths.find(path => availability(path).available);
  return there === undefined ? null : dirname(there);
}

/**
 * Pinned rows first, the newest first among each. Whether a file is there is asked each time: files come back, as on a
 * network drive. One whose drive does not answer in time is taken to be as it was.
 */
export async function list(
  store: BaseStore,
  {
    limit = LIST_LENGTH,
    now = Date.now(),
    ask = stat,
  }: { readonly limit?: number; readonly now?: number; readonly ask?: typeof stat } = {},
): Promise<readonly RecentRow[]> {
  const found = rowsOf(store, limit);
  const states = await availabilities(
    found.map(row => String(row['path'])),
    ask,
  );
  const rows = found.map((row): RecentRow => {
    const path = String(row['path']);
    const known = row['missing_at'] === null ? null : Number(row['missing_at']);
    const state = states.get(path) ?? (known === null ? THERE : AWAY);
    return {
      path,
      label: String(row['label']),
      folder: dirname(path),
      openedAt: Number(row['opened_at']),
      pinned: row['pinned'] === 1,
      ...state,
      missingAt: state.available ? null : (known ?? now),
    };
  });
  const changed = rows.filter(({ missingAt }, at) => missingAt !== found[at]?.['missing_at']);
  if (changed.length > 0) {
    const note = store.db.prepare('UPDATE recent_workbooks SET missing_at = ? WHERE path = ?');
    store.transaction(() => {
      for (const { path, missingAt } of changed) note.run(missingAt, path);
    });
  }
  return rows;
}
