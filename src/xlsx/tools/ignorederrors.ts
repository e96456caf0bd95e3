/** The warnings of Excel's error checks that a person waved away: the file keeps the cells, and what is not said there. */
import { holds } from '../read/areas.ts';
import { attr, findTags, flagAttr } from '../read/tags.ts';
import type { Area } from '../read/types.ts';
import { areasNamed } from './links.ts';

/** The kinds of warnings, by the attribute that silences them. */
const KINDS = {
  evalError: 'error',
  twoDigitTextYear: 'year',
  numberStoredAsText: 'words',
  formula: 'unlike',
  formulaRange: 'omits',
  unlockedFormula: 'unlocked',
} as const;

export type IgnoredErrors = { readonly areas: readonly Area[]; readonly kinds: readonly string[] };

/** As they stand after a sheet's cells. */
export function ignoredErrorsOf(text: string): readonly IgnoredErrors[] {
  if (!text.includes('ignoredError')) return [];
  return findTags(text, 'ignoredError').map(tag => ({
    areas: areasNamed(attr(tag, 'sqref') ?? ''),
    kinds: Object.entries(KINDS).flatMap(([name, kind]) => (flagAttr(tag, name) ? kind : [])),
  }));
}

type Warning = { readonly row: number; readonly col: number; readonly kind: string };

/** The warnings that nobody waved away. */
export const notIgnored = <One extends Warning>(
  warnings: readonly One[],
  ignored: readonly IgnoredErrors[],
): readonly One[] =>
  ignored.length === 0
    ? warnings
    : warnings.filter(
        ({ row, col, kind }) =>
          !ignored.some(({ areas, kinds }) => kinds.includes(kind) && areas.some(area => holds(area, row, col))),
      );
