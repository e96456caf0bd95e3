/** Number formats of one's own, one decimal place more or fewer, and the number format a cell has now. */
import { cellWidth } from '../display/fit.ts';
import { stepCode, stepGeneral } from '../numbers/decimals.ts';
import { builtinCode, EN_US, formatValue } from '../numbers/numfmt.ts';
import { builtinOf, writtenCode } from '../numbers/typedformat.ts';
import { defaultColPx } from '../read/geometry.ts';
import { formatCodeOf } from '../read/styles.ts';
import type { Area, CellPlace } from '../read/types.ts';
import { colName } from '../read/view.ts';
import { blockOf, inArea } from './areas.ts';
import { contentAt } from './contents.ts';
import { type Formatted, formatWith } from './format.ts';
import { partOfSheet } from './identity.ts';
import { formatAt } from './looks.ts';
import { heightLookOf } from './rowfit.ts';
import { colDevicePx } from './rowsnow.ts';
import { inOrder, refuse } from './state.ts';
import { needAt } from './styled.ts';
import type { FormatEntry, NumberFormat, RailState, Refusal, SheetKey } from './types.ts';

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

const FIRST_OWN = 164;

/** This computer's built-in codes and money sign, for every code typed or stepped here. */
export const codesHere = (rail: RailState) => ({
  builtins: (rail.reader.locale ?? EN_US).builtins,
  currency: rail.typingLocale.currency ?? '',
});

// ---- Codes of one's own ---------------------------------------------------------------------------------------------------

/** The id that a code is stored under: the file's, one made here, or the next that Excel would give. */
export function customIdFor(rail: RailState, code: string): number {
  const all = [...rail.reader.styles.numFmts, ...rail.codesMade];
  const known = all.find(([, one]) => one === code);
  if (known) return known[0];
  const id = all.reduce((most, [one]) => Math.max(most, one), FIRST_OWN - 1) + 1;
  rail.codesMade.set(id, code);
  return id;
}

/** The code of a number format made here; null for an id that is not one. */
export const codeMade = (rail: RailState, id: number): string | null => rail.codesMade.get(id) ?? null;

/** The same, and the money formats in this computer's currency: what a stylesheet is given for an id it lacks. */
export const codeMadeFor = (rail: RailState, id: number): string | null =>
  codeMade(rail, id) ?? rail.options.codeFor?.(id) ?? null;

/** Formats a block in a code as Excel writes it, `builtin` naming the built-in it is on this computer. */
export function codeFormat(
  rail: RailState,
  sheet: SheetKey,
  block: Area,
  { code, builtin }: { readonly code: string; readonly builtin: number | null },
  extra: Pick<FormatEntry, 'group'> = {},
): Formatted | Refusal {
  if (builtin !== null) {
    return NUMBER_FORMATS.has(builtin)
      ? formatWith(rail, sheet, block, 'numFmt', builtin, extra)
      : refuse("That code is one of Excel's own accounting formats, which this app does not write yet.");
  }
  const made = rail.codesMade.size;
  const id = customIdFor(rail, code);
  const isNew = rail.codesMade.size > made;
  const answer = formatWith(rail, sheet, block, 'numFmt', id, { ...extra, code });
  // Excel numbers only the codes that stand.
  if (isNew && (!answer.ok || !answer.entry)) rail.codesMade.delete(id);
  return answer;
}

// ---- What a cell has now ------------------------------------------------------------------------------------------------------

export function numberFormatNow(rail: RailState, sheet: SheetKey, row: number, col: number): NumberFormat {
  const part = partOfSheet(rail, sheet);
  if (part === null) return { id: 0, code: 'General' };
  const { base, numFmtId } = needAt(rail, rail.ask.styled(rail), part, row, col);
  if (numFmtId == null) {
    return { id: formatAt(rail, base).numFmtId, code: formatCodeOf(rail.reader.styles, base, rail.locale) };
  }
  const code = rail.reader.styles.numFmts.get(numFmtId) ?? codeMade(rail, numFmtId);
  return { id: numFmtId, code: code ?? builtinCode(numFmtId, rail.reader.locale) };
}

/** Whether a number format was given to the cell after an entry was made. */
export const numberFormatSetSince = (
  rail: RailState,
  sheet: SheetKey,
  row: number,
  col: number,
  since: number,
): boolean =>
  inOrder(rail, 'format').some(
    entry => entry.attr === 'numFmt' && entry.id > since && entry.sheet === sheet && inArea({ row, col }, entry.area),
  );

// ---- One decimal place more or fewer --------------------------------------------------------------------------------------------

export function decimals(
  rail: RailState,
  sheet: SheetKey,
  block: Area,
  active: CellPlace,
  way: 1 | -1,
): Formatted | Refusal {
  const area = blockOf(block);
  if (!area) return refuse('That is not a block of cells on this sheet.');
  if (!inArea(active, area)) return refuse('The active cell is not among the chosen cells.');
  const { id, code } = numberFormatNow(rail, sheet, active.row, active.col);
  const unchanged: Formatted = { ok: true, entry: null, removed: false, area };
  const general = id === 0 || code.toLowerCase() === 'general';
  const step = general ? generalStep(rail, sheet, active, way) : codeStep(rail, { id, code }, way);
  if (step === null) return unchanged;
  if (!step.ok) return refuse(step.why);
  if (step.code === null) return unchanged;
  const builtin = builtinOf(step.code, codesHere(rail));
  return codeFormat(rail, sheet, area, { code: step.code, builtin });
}

type Step = ReturnType<typeof stepCode>;

function codeStep(rail: RailState, { id, code }: NumberFormat, way: 1 | -1): Step {
  const ofTable = id < FIRST_OWN && !rail.reader.styles.numFmts.has(id) && codeMade(rail, id) === null;
  if (!ofTable) return stepCode(code, way);
  const written = writtenCode(code, codesHere(rail));
  return written.ok
    ? stepCode(written.code, way)
    : refuse('Excel was not asked what one more or one fewer place does to that format.');
}

/** A number in General has as many places as it shows; null where the cell shows no number. */
function generalStep(rail: RailState, sheet: SheetKey, { row, col }: CellPlace, way: 1 | -1): Step | null {
  const part = partOfSheet(rail, sheet);
  const content = contentAt(rail, sheet, row, col);
  const value = content.why === undefined && content.shown.kind === 'n' ? content.shown.v : Number.NaN;
  if (part === null || !Number.isFinite(value)) return null;
  const { dpr } = rail;
  const joined = rail.ask.mergesNow(rail, part).find(({ top, left }) => top === row && left === col);
  let room = 0;
  for (let at = col; at <= (joined?.right ?? col); at++) room += colDevicePx(rail, part, at);
  const locale = rail.reader.locale ?? EN_US;
  if (room < Math.round(defaultColPx(8, dpr) * dpr)) {
    const need = needAt(rail, rail.ask.styled(rail), part, row, col);
    const width = cellWidth(room / dpr, { dpr, sizePt: heightLookOf(rail, need).font.size ?? undefined });
    const narrow = formatValue(value, 'General', { locale, width });
    if (narrow.hashes || narrow.text !== formatValue(value, 'General', { locale }).text) {
      return refuse(
        `Column ${colName(col)} is narrower than the standard width, and there Excel counts the places of a number in General in a way this app was not able to pin down. Widen it, or give the cells a number format first.`,
      );
    }
  }
  return stepGeneral(value, way, locale);
}
