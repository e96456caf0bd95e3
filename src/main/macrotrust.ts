/**
 * The workbooks whose macros the person lets run, by where they are and what their macro project is: one whose code changed
 * since is asked about again. What cannot be read trusts nothing.
 */
import type { BaseStore } from '../hearthkit/store.ts';
import { keptValue, putSetting } from './store.ts';

const SETTING = 'macro-trust';
const MOST = 500;

/** A workbook's absolute path, the mark of its macro project, and when it was trusted, in milliseconds since 1970. */
export type Trusted = { readonly path: string; readonly project: string; readonly at: number };

const isTrustedRow = (row: unknown): row is Trusted =>
  typeof row === 'object' &&
  row !== null &&
  typeof (row as Trusted).path === 'string' &&
  typeof (row as Trusted).project === 'string';

const samePath = (a: string, b: string): boolean => a.toLowerCase() === b.toLowerCase();

/** The newest first. */
export function trustedOf(store: BaseStore): readonly Trusted[] {
  try {
    const files: unknown = JSON.parse(keptValue(store, SETTING) ?? '{}')?.files;
    return Array.isArray(files) ? files.filter(isTrustedRow) : [];
  } catch {
    return [];
  }
}

export const isTrusted = (store: BaseStore, path: string, project: string): boolean =>
  trustedOf(store).some(one => samePath(one.path, path) && one.project === project);

/** Takes the place of what the path was trusted with before. */
export function trust(store: BaseStore, path: string, project: string, now = Date.now()): void {
  const others = trustedOf(store).filter(one => !samePath(one.path, path));
  const files = [{ path, project, at: now }, ...others].slice(0, MOST);
  putSetting(store, SETTING, JSON.stringify({ files }));
}
