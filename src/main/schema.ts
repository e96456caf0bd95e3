/**
 * The local database's tables: what a person has arranged for themselves, and never anything that a workbook holds. A
 * migration that has shipped is never edited; a change to the tables is a new text at the end of the list.
 */

export const MODULE = 'calvora';

export const MIGRATIONS: readonly string[] = [
  `
  CREATE TABLE recent_workbooks (
    path TEXT PRIMARY KEY,
    label TEXT NOT NULL,
    opened_at INTEGER NOT NULL,
    pinned INTEGER NOT NULL DEFAULT 0,
    missing_at INTEGER
  ) WITHOUT ROWID;
  CREATE INDEX recent_by_time ON recent_workbooks (opened_at DESC);

  -- The shared library expects the next two. They are always empty here.
  CREATE TABLE secrets (
    scope TEXT NOT NULL,
    name TEXT NOT NULL,
    sealed BLOB NOT NULL,
    created_at INTEGER NOT NULL,
    PRIMARY KEY (scope, name)
  ) WITHOUT ROWID;
  CREATE TABLE attachment (
    id INTEGER PRIMARY KEY CHECK (id = 1),
    kind TEXT NOT NULL,
    server_url TEXT NOT NULL,
    workspace TEXT,
    attached_at INTEGER NOT NULL,
    last_seen_at INTEGER
  );

  CREATE TABLE settings (name TEXT PRIMARY KEY, value TEXT NOT NULL);
  `,
];

/** Every table the migrations make. */
export const TABLES: readonly string[] = ['recent_workbooks', 'secrets', 'attachment', 'settings'];

/** The tables of Postrel, the maker's other program over the shared library: one of them here, and the wrong schema was used. */
export const POSTREL_TABLES: readonly string[] = [
  'accounts',
  'blobs',
  'messages',
  'synced_ranges',
  'folders',
  'search_map',
  'thread_map',
  'outbox',
  'auto_sent',
  'calendars',
  'events',
  'event_attendees',
  'contact_books',
  'contacts',
  'contact_fields',
];
