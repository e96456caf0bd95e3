/**
 * The local database, opened once a run, and its settings rows. The program starts whatever has become of it: deleting it
 * costs a list of paths and some settings, and not one spreadsheet.
 */
import { BaseStore, openOrRenew } from '../hearthkit/store.ts';
import { MIGRATIONS, MODULE } from './schema.ts';

const SCHEMA = { migrations: MIGRATIONS, module: MODULE };

/** The longest value that `keepValue` writes. */
const LONGEST_VALUE = 40;

/**
 * A damaged database is put aside and a new one made. Where there can be none, or no path is given, the store lives in
 * memory and is gone with the run.
 */
export function openStore(path: string | null): BaseStore {
  return (path === null ? null : openOrRenew(path, SCHEMA)) ?? new BaseStore(':memory:', SCHEMA);
}

/** A setting's text; null when there is none, it is empty, or it cannot be read. */
export function keptValue(store: BaseStore, name: string): string | null {
  try {
    const value = store.db.prepare('SELECT value FROM settings WHERE name = ?').get(name)?.['value'];
    return typeof value === 'string' && value !== '' ? value : null;
  } catch {
    return null;
  }
}

/** Writes a short setting. One that could not be kept is asked for again, nothing worse. */
export function keepValue(store: BaseStore, name: string, value: unknown): void {
  try {
    putSetting(store, name, String(value ?? '').slice(0, LONGEST_VALUE));
  } catch {}
}

/** Writes a setting whole. Throws when the database does. */
export function putSetting(store: BaseStore, name: string, value: string): void {
  store.db
    .prepare('INSERT INTO settings (name, value) VALUES (?, ?) ON CONFLICT (name) DO UPDATE SET value = excluded.value')
    .run(name, value);
}
