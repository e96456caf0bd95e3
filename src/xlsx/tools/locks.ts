/**
 * The lock on a sheet (Excel's sheet protection) and on the workbook's structure, as the file keeps them, and the hash by
 * which both know their password. Such a lock keeps from mistakes: everything it locks stands in the file for all to read.
 */
import { hash, randomBytes, timingSafeEqual } from 'node:crypto';
import { MOST_SPIN, spun } from '../files/rounds.ts';
import { attr, findTag, flagAttr, isTrue, numberAttr } from '../read/tags.ts';
import type { TagRecord } from '../read/types.ts';
import { cellTableOf, endOf } from '../write/elements.ts';
import { attrsMarkup, prefixOf, withColon } from '../write/splice.ts';
import type { Allowance, BookLock, LockHash, SheetLock } from './types.ts';

/** What a lock may let through, in the file format's order. */
export const ALLOW: readonly Allowance[] = [
  'formatCells',
  'formatColumns',
  'formatRows',
  'insertColumns',
  'insertRows',
  'insertHyperlinks',
  'deleteColumns',
  'deleteRows',
  'sort',
  'autoFilter',
  'pivotTables',
  'objects',
  'scenarios',
];

export const ALLOWED: ReadonlySet<Allowance> = new Set(ALLOW);

/** What is written as "0" when let through; the last two are left out instead. */
export const ZERO: readonly Allowance[] = ALLOW.slice(0, 11);

// ---- The password ---------------------------------------------------------------------------------------------------------------

const ALGORITHM = 'SHA-512';
const SPIN = 100_000;

/** As Excel writes them. Anything else is no salt and no hash, though a lenient reader makes bytes of it. */
const BASE64 = /^(?:[A-Za-z\d+/]{4})*(?:[A-Za-z\d+/]{2}==|[A-Za-z\d+/]{3}=)?$/;

/** A password's hash (ECMA-376, protection of documents) in base64, as its salt is. It takes a while: do it in slices. */
export function* hashOf(password: string, salt: string, spin = SPIN): Generator<void, string> {
  const salted = Buffer.concat([Buffer.from(salt, 'base64'), Buffer.from(password, 'utf16le')]);
  return (yield* spun(hash('sha512', salted, 'buffer'), spin, 'sha512', 'after')).toString('base64');
}

/** A lock's hash for a password, with a salt of its own. */
export function* newHash(password: string): Generator<void, LockHash> {
  const salt = randomBytes(16).toString('base64');
  return { algorithm: ALGORITHM, hash: yield* hashOf(password, salt), salt, spin: SPIN };
}

/** Whether a lock's password can be checked here. Of an older one many passwords give the same hash. */
export function canBeOpened({ hash: has, legacy }: Pick<SheetLock, 'hash' | 'legacy'>): boolean {
  if (legacy) return false;
  if (has === null) return true;
  const { algorithm, hash: value, salt, spin } = has;
  const counts = Number.isInteger(spin) && spin >= 0 && spin <= MOST_SPIN;
  return algorithm === ALGORITHM && counts && BASE64.test(value) && BASE64.test(salt);
}

/** Whether a password opens a lock; null for one whose password cannot be checked here. */
export function* opens(password: string, lock: Pick<SheetLock, 'hash' | 'legacy'>): Generator<void, boolean | null> {
  if (!canBeOpened(lock)) return null;
  if (lock.hash === null) return true;
  const { hash: wanted, salt, spin } = lock.hash;
  const [made, kept] = [yield* hashOf(password, salt, spin), wanted].map(text => Buffer.from(text, 'base64'));
  return made!.length === kept!.length && timingSafeEqual(made!, kept!);
}

// ---- Reading ----------------------------------------------------------------------------------------------------------------------

const OF_A_SHEET = new Set<string>([
  'sheet',
  'objects',
  'scenarios',
  'algorithmName',
  'hashValue',
  'saltValue',
  'spinCount',
  'password',
  'selectLockedCells',
  'selectUnlockedCells',
  ...ZERO,
]);

const OF_A_BOOK = new Set([
  'lockStructure',
  'workbookAlgorithmName',
  'workbookHashValue',
  'workbookSaltValue',
  'workbookSpinCount',
  'workbookPassword',
  'lockWindows',
  'lockRevision',
]);

/** A sheet that is not locked: nothing is said to be let through, and every cell may be chosen. */
export const NO_LOCK: SheetLock = {
  on: false,
  hash: null,
  legacy: false,
  allow: new Set(),
  select: 'all',
  other: false,
  present: false,
};

/** A sheet's lock. `from` may name a place known to lie among its cells, which saves walking over them. */
export function readSheetLock(text: string, from = 0): SheetLock {
  const table = cellTableOf(text, from);
  const tag = table && findTag(text, 'sheetProtection', table.close.end);
  if (!tag) return NO_LOCK;
  const on = flagAttr(tag, 'sheet');
  const allow = new Set(ZERO.filter(key => tag.attrs.has(key) && !flagAttr(tag, key)));
  for (const key of ['objects', 'scenarios'] as const) if (on && !flagAttr(tag, key)) allow.add(key);
  return {
    on,
    hash: hashIn(tag, ['algorithmName', 'hashValue', 'saltValue', 'spinCount']),
    legacy: tag.attrs.has('password'),
    allow,
    select: flagAttr(tag, 'selectUnlockedCells') ? 'none' : flagAttr(tag, 'selectLockedCells') ? 'unlocked' : 'all',
    other: [...tag.attrs.keys()].some(name => !OF_A_SHEET.has(name)),
    present: true,
  };
}

/** The lock on the workbook's tabs. */
export function readBookLock(text: string): BookLock {
  const tag = findTag(text, 'workbookProtection');
  return {
    on: flagAttr(tag, 'lockStructure'),
    hash: tag && hashIn(tag, ['workbookAlgorithmName', 'workbookHashValue', 'workbookSaltValue', 'workbookSpinCount']),
    legacy: tag?.attrs.has('workbookPassword') ?? false,
    windows: flagAttr(tag, 'lockWindows'),
    other:
      tag !== null && ([...tag.attrs.keys()].some(name => !OF_A_BOOK.has(name)) || isTrue(attr(tag, 'lockRevision'))),
    present: tag !== null,
  };
}

function hashIn(
  tag: TagRecord,
  [algorithm, value, salt, spin]: readonly [string, string, string, string],
): LockHash | null {
  const kept = attr(tag, value);
  if (kept === null) return null;
  return {
    algorithm: attr(tag, algorithm) ?? '',
    hash: kept,
    salt: attr(tag, salt) ?? '',
    spin: tag.attrs.has(spin) ? (numberAttr(tag, spin) ?? Number.NaN) : 0,
  };
}

// ---- Writing ----------------------------------------------------------------------------------------------------------------------

type Attributes = [name: string, value: string][];

const element = (name: string, prefix: string, attributes: Attributes): string | null =>
  attributes.length === 0 ? null : `<${withColon(prefix)}${name}${attrsMarkup(attributes)}/>`;

/** A sheet's lock as Excel writes it; null where there is nothing to say, as for most sheets that are not locked. */
export function sheetLockXml({ on, hash: has, allow, select }: SheetLock, prefix = ''): string | null {
  const attributes: Attributes = [];
  const said = (keys: readonly Allowance[]): void => {
    for (const key of keys) if (allow.has(key)) attributes.push([key, '0']);
  };
  if (on) {
    if (has) {
      attributes.push(['algorithmName', has.algorithm], ['hashValue', has.hash], ['saltValue', has.salt]);
      attributes.push(['spinCount', String(has.spin)]);
    }
    attributes.push(['sheet', '1']);
    for (const key of ['objects', 'scenarios'] as const) if (!allow.has(key)) attributes.push([key, '1']);
  }
  said(ZERO.slice(0, 8));
  if (on && select !== 'all') attributes.push(['selectLockedCells', '1']);
  said(ZERO.slice(8));
  if (on && select === 'none') attributes.push(['selectUnlockedCells', '1']);
  return element('sheetProtection', prefix, attributes);
}

/** The lock on the tabs as Excel writes it; null for none. */
export function bookLockXml({ on, hash: has }: BookLock, prefix = ''): string | null {
  if (!on) return null;
  const attributes: Attributes = [];
  if (has) {
    attributes.push(['workbookAlgorithmName', has.algorithm], ['workbookHashValue', has.hash]);
    attributes.push(['workbookSaltValue', has.salt], ['workbookSpinCount', String(has.spin)]);
  }
  attributes.push(['lockStructure', '1']);
  return element('workbookProtection', prefix, attributes);
}

/** The workbook part with this lock on its tabs in place of the one it has. */
export function withBookLock(text: string, lock: BookLock): string {
  const own = findTag(text, 'workbookProtection');
  const next = own ?? findTag(text, 'bookViews') ?? findTag(text, 'sheets');
  if (next === null) throw new Error('locks: a workbook part without a list of sheets');
  const made = bookLockXml(lock, prefixOf(next.name)) ?? '';
  return text.slice(0, next.start) + made + text.slice(own ? endOf(text, own) : next.start);
}
