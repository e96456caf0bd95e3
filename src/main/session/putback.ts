/**
 * The journal of a workbook just opened, and work that a stopped run left put back: the workbook as it was opened, every
 * change made again, all or nothing, shown as changes not saved.
 */
import { existsSync, readFileSync } from 'node:fs';
import { basename, extname } from 'node:path';
import type { BookView, JournalId, OpenAnswer } from '../../bridge/types.ts';
import { makeLocale } from '../../xlsx/numbers/numfmt.ts';
import type { SystemSettings, Today } from '../../xlsx/numbers/types.ts';
import { currencyCodes, typingLocale } from '../../xlsx/numbers/typing.ts';
import { openWorkbook } from '../../xlsx/read/workbook.ts';
import { KINDS } from '../../xlsx/tools/textfile.ts';
import { fingerprintOf } from '../disk.ts';
import { forget, isWaiting, type JournalHeader, openJournal, readJournal } from '../journal.ts';
import { openSession, type Session } from './index.ts';
import { textWorkbook } from './textfile.ts';
import type { Refusal, SessionOptions, SheetKey, TextKindKey } from './types.ts';

type Place = {
  /** The program's data folder; null when it cannot be had. */
  readonly dir: string | null;
  /** This computer's regional settings. */
  readonly system: SystemSettings;
  /** The program's version. */
  readonly app: string;
};

/**
 * Gives a workbook just opened its journal. One locked with a password keeps none, since that would be its cells on the
 * disk, not locked; nor does a template, which never changes.
 */
export function keepJournal(session: Session, { dir, system, app, dpr }: Place & { readonly dpr: number }): void {
  const { path, label, textKind, fingerprint, today, lock, lockOnDisk, book, options } = session;
  if (dir === null || lock !== null || lockOnDisk !== null || book.readOnly) return;
  const header = { path, label, textKind, disk: fingerprint, today, dpr, system, app, at: Date.now() };
  // The file's own bytes: the workbook is made of them again, and a save needs them.
  session.journal = openJournal(dir, { header, base: options.text?.disk ?? options.bytes });
}

const NOT_PUT_BACK = 'That work could not be put back. Nothing has been changed, and it is still waiting.';

type PutBackOptions = Place &
  Pick<SessionOptions, 'printer' | 'userName'> & {
    /** Asks about unsaved work on screen. */
    readonly mayLeave: () => Promise<boolean>;
    readonly showSession: (session: Session, path: string) => BookView;
  };

export async function putBack(id: JournalId, options: PutBackOptions): Promise<OpenAnswer> {
  const { dir, mayLeave, showSession } = options;
  const refused = (reason: string, label?: string): OpenAnswer => ({
    opened: false,
    reason,
    ...(label === undefined ? {} : { label }),
  });
  if (dir === null || !isWaiting(dir, id)) return refused('That work is no longer waiting to be put back.');
  const journal = readJournal(dir, id);
  if (journal?.base == null) {
    forget(dir, id);
    return refused('That work could not be read whole, so it cannot be put back.');
  }
  const { header, base, lines, stopped } = journal;
  const label = header.label || basename(header.path);
  const made = asItWas(header, base, options);
  if ('why' in made) return refused(made.why, label);
  if (!(await mayLeave())) return { opened: false, canceled: true };

  let session: Session;
  try {
    session = openSession(made);
  } catch {
    return refused(NOT_PUT_BACK, label);
  }
  const replayed = session.replay(lines);
  if (!replayed.ok) return refused(`${replayed.why} It is still waiting, to let go when you choose.`, label);

  session.shownSheet = lastWorkedOn(session) ?? session.shownSheet;
  const again = openJournal(dir, { header: { ...header, at: Date.now() }, base }, replayed.lines);
  session.journal = again;
  let view: BookView;
  try {
    view = showSession(session, session.path);
  } catch {
    again.clear();
    return refused(NOT_PUT_BACK, label);
  }
  // Only now, with the work on the screen and written down again, does what waited go.
  if (again.started) forget(dir, id);
  return { ...view, says: saysOf(session, stopped) };
}

/** The sheet of the newest change, for whoever looks where the work went. */
function lastWorkedOn(session: Session): SheetKey | null {
  const { sheets } = session.prep.book;
  const on = session.changes().map(({ sheet }) => (sheet === null ? undefined : sheets[sheet]));
  return on.find(sheet => sheet?.state === 'visible')?.key ?? null;
}

/**
 * The workbook as it was opened, with what the changes were made with. The header comes from a file: what of it makes no
 * sense is taken from now.
 */
function asItWas(
  { path, system, dpr, textKind, today, disk }: JournalHeader,
  base: Uint8Array,
  options: PutBackOptions,
): SessionOptions | Refusal {
  const settings = typeof system === 'object' && system !== null ? system : options.system;
  const kind = KINDS.has(String(textKind)) ? (textKind as TextKindKey) : null;
  const made = {
    locale: makeLocale(settings),
    typing: typingLocale(settings),
    codeFor: currencyCodes(settings),
    dpr: Number(dpr) > 0 && Number(dpr) <= 8 ? Number(dpr) : 1,
  };
  const day = dayOf(today);
  const common = {
    ...made,
    filePath: path,
    today: day,
    knownDisk: typeof disk === 'string' ? disk : null,
    printer: options.printer ?? null,
    userName: options.userName ?? null,
  };
  if (kind === null || isPackage(base)) {
    const book = openWorkbook(base);
    // An earlier version kept the workbook of a text file alone.
    const text = kind && { kind, disk: base, readAs: null };
    return book.ok ? { ...common, bytes: base, book, text } : { ok: false, why: book.why };
  }
  const ext = extname(path);
  const letters = kind.endsWith('bare') ? 'utf8' : null;
  const stem = basename(path, ext);
  const opened = textWorkbook(base, { ...made, ext: ext.toLowerCase(), stem, letters, ...(day && { today: day }) });
  if (!opened.ok) return opened;
  const { bytes, book, readAs } = opened;
  return { ...common, bytes, book, text: { kind, disk: base, readAs } };
}

const isPackage = ([a, b, c, d]: Uint8Array): boolean => a === 0x50 && b === 0x4b && c === 3 && d === 4;

/** A day kept in a journal, taken only when whole. */
function dayOf(day: unknown): Today | null {
  const { y, m, d } = (typeof day === 'object' && day !== null ? day : {}) as Readonly<Record<string, unknown>>;
  const isIn = (value: unknown, most: number): value is number =>
    Number.isInteger(value) && (value as number) >= 1 && (value as number) <= most;
  return Number.isInteger(y) && isIn(m, 12) && isIn(d, 31) ? { y: y as number, m, d } : null;
}

function saysOf(session: Session, stopped: boolean): string {
  const { label } = session;
  if (!session.dirty()) return `Nothing in ${label} was left unsaved when the app stopped.`;
  const count = session.changes().filter(({ saved }) => !saved).length;
  const made =
    count === 0
      ? 'Put back the work as it stood when the app stopped. It is not saved yet.'
      : count === 1
        ? 'Put back 1 change made before the app stopped. It is not saved yet.'
        : `Put back ${count} changes made before the app stopped. They are not saved yet.`;
  const missing = stopped ? ' The changes after these could not be written down, so they are not here.' : '';
  return `${made}${missing}${diskSays(session)}`;
}

function diskSays({ path, label, fingerprint }: Session): string {
  try {
    if (existsSync(path)) {
      return fingerprintOf(readFileSync(path)) === fingerprint
        ? ''
        : ` ${label} has changed on the disk since: Save will not write over it, and can save a copy.`;
    }
  } catch {
    // A file that cannot be read is not there for a save either.
  }
  return ` ${label} is not where it was: Save will say so, and can save a copy.`;
}
