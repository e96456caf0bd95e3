/** Small pieces that the rail's sentences are made of, and values as the calculator and the rail each hold them. */
import type { PlainValue } from '../formula/types.ts';
import { BLANK, err, isBlank, isError } from '../formula/values.ts';
import type { RichError } from '../read/types.ts';
import type { CellValue } from './types/entries.ts';
import type { AnswerValue } from './types/questions.ts';

export { counted } from '../numbers/drawnumber.ts';

/** "Calc!B1 and Calc!C1", "Calc!B1, Calc!C1 and 4 more". */
export function listOf(names: readonly string[], total: number): string {
  if (total > names.length) return `${names.join(', ')} and ${total - names.length} more`;
  if (names.length < 2) return names[0] ?? '';
  return `${names.slice(0, -1).join(', ')} and ${names.at(-1)}`;
}

/** A sheet's name before "!" in a sentence. Simpler than the rule by which names are written into the file. */
export const sheetRef = (name: string): string =>
  /^[A-Za-z_][A-Za-z0-9_.]*$/.test(name) && !/^[A-Za-z]{1,3}\d+$/.test(name) ? name : `'${name.replaceAll("'", "''")}'`;

/** Why a change cannot be taken back before those made on a sheet since. */
export const newestFirst = (name: string): string =>
  `There are changes made on "${name}" since this one. Take those back first — newest first, as in Excel.`;

/** A cell's value as the calculator holds it. */
export function toCalc(value: CellValue): PlainValue {
  if (value.kind === 'e') return err(value.v);
  return value.kind === 'blank' ? BLANK : value.v;
}

type Marks = {
  readonly rich?: RichError | null | undefined;
  readonly ca?: boolean | undefined;
  readonly block?: string | undefined;
  readonly stopped?: boolean | undefined;
};

/** A calculator's value as a cell holds it, with the marks its answer is kept with. */
export function fromCalc(v: PlainValue, { rich, ca, block, stopped }: Marks = {}): AnswerValue {
  // As nearly every answer is.
  if (!rich && ca === undefined && block === undefined) return plain(v);
  return {
    ...plain(v),
    ...(rich ? { rich } : {}),
    ...(ca === undefined ? {} : { ca }),
    ...(block === undefined ? {} : { block, stopped: stopped ?? false }),
  };
}

function plain(v: PlainValue): CellValue {
  if (isBlank(v)) return { kind: 'blank', v: null };
  if (isError(v)) return { kind: 'e', v: v.code };
  if (typeof v === 'string') return { kind: 's', v };
  return typeof v === 'boolean' ? { kind: 'b', v } : { kind: 'n', v };
}
