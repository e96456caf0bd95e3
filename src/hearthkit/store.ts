/**
 * A small local database whose tables are made by numbered migrations. Several modules may keep their tables in one file:
 * `schema_versions` records how many migrations of each have run. Beside the file lie its write-ahead companions, the same
 * name with "-wal" and "-shm" appended; whoever moves or deletes the file takes all three.
 */
import { existsSync, renameSync, rmSync } from 'node:fs';
import { DatabaseSync } from 'node:sqlite';

type Schema = {
  /** SQL texts in order. One that has shipped is never edited: a change is a new text at the end. */
  readonly migrations: readonly string[];
  /** Whose migrations these are. */
  readonly module: string;
};

/** How many of a module's migrations have run. */
export function versionOf(db: DatabaseSync, module: string): number {
  const row = db.prepare('SELECT max(version) AS version FROM schema_versions WHERE module = ?').get(module);
  return Number(row?.['version'] ?? 0);
}

export class BaseStore {
  readonly db: DatabaseSync;
  readonly schemaModule: string;

  /** Opens or creates the database and runs the migrations not yet run. Throws when it cannot be used. */
  constructor(path: string, { migrations, module }: Schema) {
    this.schemaModule = module;
    this.db = new DatabaseSync(path, { timeout: 2000 });
    try {
      this.db.exec('PRAGMA journal_mode = WAL');
      this.db.exec(`CREATE TABLE IF NOT EXISTS schema_versions (
        module TEXT NOT NULL, version INTEGER NOT NULL, ran_at INTEGER NOT NULL, PRIMARY KEY (module, version)
      ) WITHOUT ROWID`);
      this.migrate(migrations);
    } catch (error) {
      this.db.close();
      throw error;
    }
  }

  private migrate(migrations: readonly string[]): void {
    const record = this.db.prepare('INSERT INTO schema_versions (module, version, ran_at) VALUES (?, ?, ?)');
    for (let ran = versionOf(this.db, this.schemaModule); ran < migrations.length; ran++) {
      this.transaction(() => {
        this.db.exec(migrations[ran]!);
        record.run(this.schemaModule, ran + 1, Date.now());
      });
    }
  }

  /** Runs the work at once: all its statements stand, or, when it throws, none. Inside another one it is part of that. */
  transaction<Result>(work: () => Result): Result {
    if (this.db.isTransaction) return work();
    this.db.exec('BEGIN IMMEDIATE');
    try {
      const result = work();
      this.db.exec('COMMIT');
      return result;
    } catch (error) {
      // Some failures (a full disk among them) have rolled back already.
      if (this.db.isTransaction) this.db.exec('ROLLBACK');
      throw error;
    }
  }

  close(): void {
    this.db.close();
  }
}

const COMPANIONS = ['', '-wal', '-shm'];

/** SQLite's codes for what is wrong with the file itself: a statement its tables refuse, corruption, not a database. */
const DAMAGE = new Set([1, 11, 26]);

function isDamage(error: unknown): boolean {
  const code = (error as { errcode?: unknown } | null)?.errcode;
  return typeof code === 'number' && DAMAGE.has(code & 0xff);
}

function openSound(path: string, schema: Schema): BaseStore {
  const store = new BaseStore(path, schema);
  try {
    const found = store.db.prepare('PRAGMA quick_check(1)').get();
    if (found?.['quick_check'] !== 'ok') throw Object.assign(new Error('The database is damaged.'), { errcode: 11 });
    return store;
  } catch (error) {
    store.close();
    throw error;
  }
}

function move(from: string, to: string): void {
  for (const companion of COMPANIONS) {
    rmSync(to + companion, { force: true });
    if (existsSync(from + companion)) renameSync(from + companion, to + companion);
  }
}

/**
 * The store for a program that must start whatever has become of its database. A damaged one is put aside, ".damaged"
 * appended to its name, and a new one made. Null when there can be none (the folder cannot be written, another program
 * holds the file): the program then runs without.
 */
export function openOrRenew(path: string, schema: Schema): BaseStore | null {
  try {
    return openSound(path, schema);
  } catch (error) {
    if (!isDamage(error)) return null;
  }
  const aside = `${path}.damaged`;
  try {
    move(path, aside);
  } catch {
    return null;
  }
  try {
    return openSound(path, schema);
  } catch {
    // The file was not what stood in the way: it goes back to where it was.
    try {
      move(aside, path);
    } catch {}
    return null;
  }
}
