/**
 * The workbooks whose macros the person lets run, by where they are and the marks of their macro projects: one whose code
 * changed elsewhere is asked about again. What was recorded here is the person's own. A workbook has two marks then, that of
 * the code it was opened with and that of the code it has now, and either may be what its file holds in the end: both are
 * kept. What cannot be read trusts nothing.
 */
import type { BaseStore } from '../hearthkit/store.ts';
import type { Session } from './session/index.ts';
import { keptValue, putSetting } from './store.ts';

const SETTING = 'macro-trust';
const MOST = 500;

/** A workbook's absolute path, the mark of its macro project, and when it was trusted, in milliseconds since 1970. */
type Trusted = { readonly path: string; readonly project: string; readonly at: number };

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

/** Whether the person let this code run, or other code in a workbook at this path, or none. */
export type MacroTrust = 'known' | 'changed' | 'new';

function trustIn(store: BaseStore, path: string, marks: readonly string[]): MacroTrust {
  const here = trustedOf(store).filter(one => samePath(one.path, path));
  return here.length === 0 ? 'new' : here.some(({ project }) => marks.includes(project)) ? 'known' : 'changed';
}

/** Takes the place of what the path was trusted with before. */
function trust(store: BaseStore, path: string, marks: readonly string[], now = Date.now()): void {
  const others = trustedOf(store).filter(one => !samePath(one.path, path));
  const files = [...marks.map(project => ({ path, project, at: now })), ...others].slice(0, MOST);
  putSetting(store, SETTING, JSON.stringify({ files }));
}

export function createTrust(store: BaseStore) {
  const macroTrust = ({ path, macroMarks }: Session): MacroTrust => trustIn(store, path, macroMarks());
  const trustMacros = ({ path, macroMarks }: Session): void => trust(store, path, macroMarks());
  return {
    macroTrust,
    trustMacros,
    /** Does what may save the workbook: what was recorded is in its file then, which may be another one. */
    async savingTrust<Answer extends { readonly saved: boolean }>(
      book: Session,
      save: () => Promise<Answer>,
    ): Promise<Answer> {
      const isKnown = macroTrust(book) === 'known';
      const answer = await save();
      if (answer.saved && isKnown) trustMacros(book);
      return answer;
    },
  };
}
