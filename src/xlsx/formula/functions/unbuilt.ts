/**
 * What the rules about formulas have to know of functions that are not worked out here yet. Whoever builds one takes its
 * facts along into the definition.
 */
import { whatIf } from '../callwords.ts';
import type { FunctionFacts } from '../types.ts';

export const UNBUILT: Readonly<Record<string, FunctionFacts>> = {
  /** How a what-if table is written, which the calculator works out by itself. */
  TABLE: { said: whatIf },
  AGGREGATE: { totals: true, subtotals: true },
  SHEET: { sheets: { why: 'reads where a sheet stands', after: ['rename', 'add', 'copy', 'move', 'delete'] } },
  SHEETS: { sheets: { why: 'counts the sheets', after: ['add', 'copy', 'delete'] } },
  NPV: { brings: 'money' },
  PMT: { brings: 'money' },
  IPMT: { brings: 'money' },
  VDB: { brings: 'money' },
  GROUPBY: { gives: 1 },
  PIVOTBY: { gives: 1 },
  TRIMRANGE: { cells: 'maybe' },
};
