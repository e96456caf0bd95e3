/** The lock on a sheet (Excel's sheet protection) and on the workbook's structure, as the file keeps them. */
import { attr, findTag, flagAttr, isTrue, numberAttr } from '../read/tags.ts';
import type { TagRecord } from '../read/types.ts';
import { cellTableOf } from '../write/elements.ts';
import type { Allowance, BookLock, LockHash, SheetLock } from './types.ts';

/** What a lock may let through, in the file format's order, with the words its window shows. */
export const ALLOW: readonly (readonly [Allowance, string])[] = [
  ['formatCells', "Change cells' looks"],
  ['formatColumns', 'Change columns'],
  ['formatRows', 'Change rows'],
  ['insertColumns', 'Put in columns'],
  ['insertRows', 'Put in rows'],
  ['insertHyperlinks', 'Put in links'],
  ['deleteColumns', 'Take out columns'],
  ['deleteRows', 'Take out rows'],
  ['sort', 'Sort'],
  ['autoFilter', 'Sift'],
  ['pivotTables', 'Use summary tables'],
  ['objects', 'Change pictures, shapes and notes'],
  ['scenarios', 'Change saved cases'],
];

export const ALLOWED: ReadonlySet<Allowance> = new Set(ALLOW.map(([key]) => key));

/** Those written as "0" when let through; the last two are left out instead. */
export const ZERO: readonly Allowance[] = ALLOW.map(([key]) => key).slice(0, 11);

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
  const kept = (key: string): boolean => tag.attrs.get(key) !== undefined && tag.attrs.get(key) !== '1';
  return {
    on,
    hash: hashOf(tag, ['algorithmName', 'hashValue', 'saltValue', 'spinCount']),
    legacy: tag.attrs.has('password'),
    allow,
    select: flagAttr(tag, 'selectUnlockedCells') ? 'none' : flagAttr(tag, 'selectLockedCells') ? 'unlocked' : 'all',
    other:
      [...tag.attrs.keys()].some(name => !OF_A_SHEET.has(name)) ||
      ZERO.some(key => tag.attrs.has(key) && tag.attrs.get(key) !== '0') ||
      kept('objects') ||
      kept('scenarios'),
    present: true,
  };
}

/** The lock on the workbook's tabs. */
export function readBookLock(text: string): BookLock {
  const tag = findTag(text, 'workbookProtection');
  return {
    on: flagAttr(tag, 'lockStructure'),
    hash: tag && hashOf(tag, ['workbookAlgorithmName', 'workbookHashValue', 'workbookSaltValue', 'workbookSpinCount']),
    legacy: tag?.attrs.has('workbookPassword') ?? false,
    windows: flagAttr(tag, 'lockWindows'),
    other:
      tag !== null && ([...tag.attrs.keys()].some(name => !OF_A_BOOK.has(name)) || isTrue(attr(tag, 'lockRevision'))),
    present: tag !== null,
  };
}

function hashOf(
  tag: TagRecord,
  [algorithm, hash, salt, spin]: readonly [string, string, string, string],
): LockHash | null {
  const value = attr(tag, hash);
  if (value === null) return null;
  return {
    algorithm: attr(tag, algorithm) ?? '',
    hash: value,
    salt: attr(tag, salt) ?? '',
    spin: numberAttr(tag, spin) ?? 0,
  };
}
