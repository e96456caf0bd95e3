/** One decimal place more or fewer (Excel's two buttons): the active cell's number format, stepped, on every chosen cell. */
import { cellWidth } from '../../display/fit.ts';
import { stepCode, stepGeneral } from '../../numbers/decimals.ts';
import { EN_US, formatValue } from '../../numbers/numfmt.ts';
import { builtinOf, writtenCode } from '../../numbers/typedformat.ts';
import { defaultColPx } from '../../read/geometry.ts';
import type { Area, CellPlace } from '../../read/types.ts';
import { colName } from '../../read/view.ts';
import { blockOf, inArea } from '../areas.ts';
import { contentAt } from '../contents.ts';
import { standardFont } from '../frame.ts';
import { partOfSheet } from '../identity.ts';
import { colDevicePx } from '../rowsnow.ts';
import { refused } from '../state.ts';
import type { Refusal, SheetKey } from '../types/entries.ts';
import type { NumberFormat } from '../types/questions.ts';
import type { RailState } from '../types/state.ts';
import { codeFormat, type Formatted } from './format.ts';
import { codeMade, codesHere, FIRST_OWN, numberFormatNow } from './numfmt.ts';
import { heightLookOf } from './rowlooks.ts';
import { needAt } from './styled.ts';

function decimals(rail: RailState, sheet: SheetKey, block: Area, active: CellPlace, way: 1 | -1): Formatted | Refusal {
  const area = blockOf(block);
  if (!area) return refused('That is not a block of cells on this sheet.');
  if (!inArea(active, area)) return refused('The active cell is not among the chosen cells.');
  const { id, code } = numberFormatNow(rail, sheet, active.row, active.col);
  const unchanged: Formatted = { ok: true, entry: null, removed: false, area };
  const general = id === 0 || code.toLowerCase() === 'general';
  const step = general ? generalStep(rail, sheet, active, way) : codeStep(rail, { id, code }, way);
  if (step === null) return unchanged;
  if (!step.ok) return refused(step.why);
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
    : refused('Excel was not asked what one more or one fewer place does to that format.');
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
  if (room < Math.round(defaultColPx(8, dpr, standardFont(rail)) * dpr)) {
    const need = needAt(rail, rail.ask.styled(rail), part, row, col);
    const { name, size } = heightLookOf(rail, need).font;
    const width = cellWidth(room / dpr, { dpr, sizePt: size ?? undefined, font: name });
    const narrow = formatValue(value, 'General', { locale, width });
    if (narrow.hashes || narrow.text !== formatValue(value, 'General', { locale }).text) {
      return refused(
        `Column ${colName(col)} is narrower than the standard width, and there Excel counts the places of a number in General in a way this app was not able to pin down. Widen it, or give the cells a number format first.`,
      );
    }
  }
  return stepGeneral(value, way, locale);
}

export const decimalsMembers = { decimals };
