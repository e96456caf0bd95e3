/** Number formats: the codes made here, and what a cell has now. */
import { builtinCode, EN_US } from '../../numbers/numfmt.ts';
import { formatCodeOf } from '../../read/styles.ts';
import { partOfSheet } from '../identity.ts';
import { kept } from '../state.ts';
import type { SheetKey, StyleNeed } from '../types/entries.ts';
import type { NumberFormat } from '../types/questions.ts';
import type { RailState } from '../types/state.ts';
import { formatAt } from './looks.ts';
import { needAt } from './styled.ts';

/** The built-in formats that a block may be given. */
export const NUMBER_FORMATS: ReadonlySet<number> = new Set([
  ...Array.from({ length: 23 }, (_, id) => id),
  37,
  38,
  39,
  40,
  45,
  46,
  47,
  48,
  49,
]);

/** The first id that a code of one's own may have. */
export const FIRST_OWN = 164;

/** This computer's built-in codes and money sign, for every code typed or stepped here. */
export const codesHere = (rail: RailState) => ({
  builtins: (rail.reader.locale ?? EN_US).builtins,
  currency: rail.typingLocale.currency ?? '',
});

// ---- Codes of one's own ---------------------------------------------------------------------------------------------------

/** The id that a code is stored under: the file's, one made here, or the next that Excel would give. */
export function customIdFor(rail: RailState, code: string): number {
  const file = byCode(rail.reader.styles.numFmts);
  const made = byCode(rail.codesMade);
  const known = file.ids.get(code) ?? made.ids.get(code);
  if (known !== undefined) return known;
  let id = Math.max(file.most, made.most) + 1;
  while (idsNamed(rail).has(id)) id++;
  rail.codesMade.set(id, code);
  made.ids.set(code, id);
  indexes.set(rail.codesMade, { ids: made.ids, most: id, size: rail.codesMade.size });
  return id;
}

/** Cells whose format names a code that the file does not spell out must not be given one. */
const idsNamed = kept<ReadonlySet<number>>(
  ({ reader: { styles } }) => new Set([...styles.xfs, ...styles.styleXfs].map(({ numFmtId }) => numFmtId)),
);

type Codes = { readonly ids: Map<string, number>; readonly most: number; readonly size: number };

const indexes = new WeakMap<ReadonlyMap<number, string>, Codes>();

/** The first id of each code, and the highest of all. A macro may give every cell a code of its own. */
function byCode(codes: ReadonlyMap<number, string>): Codes {
  const had = indexes.get(codes);
  if (had?.size === codes.size) return had;
  const ids = new Map<string, number>();
  let most = FIRST_OWN - 1;
  for (const [id, code] of codes) {
    if (!ids.has(code)) ids.set(code, id);
    most = Math.max(most, id);
  }
  const found = { ids, most, size: codes.size };
  indexes.set(codes, found);
  return found;
}

/** The code of a number format made here; null for an id that is not one. */
export const codeMade = (rail: RailState, id: number): string | null => rail.codesMade.get(id) ?? null;

/** The code that a stylesheet is given for an id it lacks: one made here, or money in this computer's currency. */
export const codeMadeFor = (rail: RailState, id: number): string | null =>
  codeMade(rail, id) ?? rail.options.codeFor?.(id) ?? null;

/** The code of a number format that the workbook spells out, or will once it is used. */
export const spelledCode = (rail: RailState, id: number): string | null =>
  rail.reader.styles.numFmts.get(id) ?? codeMadeFor(rail, id);

// ---- What a cell has now ------------------------------------------------------------------------------------------------------

export function numberFormatNow(rail: RailState, sheet: SheetKey, row: number, col: number): NumberFormat {
  const part = partOfSheet(rail, sheet);
  if (part === null) return { id: 0, code: 'General' };
  return formatOfNeed(rail, needAt(rail, rail.ask.styled(rail), part, row, col));
}

export function formatOfNeed(rail: RailState, { base, numFmtId }: StyleNeed): NumberFormat {
  if (numFmtId == null) {
    return { id: formatAt(rail, base).numFmtId, code: formatCodeOf(rail.reader.styles, base, rail.locale) };
  }
  const code = rail.reader.styles.numFmts.get(numFmtId) ?? codeMade(rail, numFmtId);
  return { id: numFmtId, code: code ?? builtinCode(numFmtId, rail.reader.locale) };
}

export const numberFormatMembers = {
  numberFormatAt: numberFormatNow,
  codeMadeFor,
  spellsFormat: (rail: RailState, id: number) => spelledCode(rail, id) !== null,
};
