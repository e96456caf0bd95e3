/**
 * Rows put in right above a table's totals, or right under its headings, belong to the table, and what names the table's column
 * reads them. Of what reads the same cells by their addresses only Excel knows whether it takes the new rows in, so it refuses
 * them.
 */
import { parseFormula } from '../../formula/references.ts';
import { bodyOf } from '../../formula/tables.ts';
import type { FormulaScan } from '../../formula/types.ts';
import { areaText } from '../../read/areas.ts';
import type { Area, CellPlace } from '../../read/types.ts';
import { ownOrNaming } from '../../write/shiftgate.ts';
import { startUpper } from '../../write/shiftwords.ts';
import { cellRef } from '../areas.ts';
import { asInFile, formulasOf } from '../formularuns.ts';
import { sheetsNow, targetOf } from '../identity.ts';
import { HOLDERS, looseFormulas, ruleFormulas } from '../looseformulas.ts';
import { objectsNow } from '../objects.ts';
import { formulasTyped } from '../state.ts';
import type { LineChange, SheetKey } from '../types/entries.ts';
import type { RailState } from '../types/state.ts';
import { sheetRef } from '../words.ts';

/** Why rows cannot be put in at the end of a table's rows, or at their head, or null. */
export function atEdgeProblem(rail: RailState, key: SheetKey, { axis, at, insert }: LineChange): string | null {
  if (axis !== 'row' || !insert) return null;
  for (const table of objectsNow(rail).tablesOn(key)) {
    const body = bodyOf(table);
    const isLast = table.totalsRows > 0 && body.bottom + 1 === at;
    const isFirst = table.headerRows > 0 && body.top === at && body.bottom > body.top;
    const reader = isLast || isFirst ? readerOf(rail, key, body, isLast) : null;
    if (reader === null) continue;
    const [where, instead] = isLast ? ['right above its totals', 'up'] : ['right under its headings', 'down'];
    return `The table "${table.displayName}" is in the way (${areaText(table.area)}). ${startUpper(reader)} reads its rows by their cells, and rows ${where} would be left out. Insert them further ${instead}.`;
  }
  return null;
}

/** What names all rows of a table by their cells and ends with them, or begins, in words. */
function readerOf(rail: RailState, key: SheetKey, body: Area, ends: boolean): string | null {
  const here = ownOrNaming(targetOf(rail, key).name);
  /** `by`: how far a formula stands from the cell whose text it shares. */
  const names = ({ refs }: FormulaScan, on: SheetKey | null, by: CellPlace = { row: 0, col: 0 }): boolean =>
    refs.some(({ kind, sheet, external, abs, top, left, bottom, right }) => {
      if (kind !== 'area' || external || !here(sheet) || (sheet === null && on !== key)) return false;
      const [down, across] = [(fixed: boolean) => (fixed ? 0 : by.row), (fixed: boolean) => (fixed ? 0 : by.col)];
      const [first, last] = [top + down(abs.top), bottom + down(abs.bottom)];
      return (
        (ends ? last === body.bottom && first <= body.top : first === body.top && last >= body.bottom) &&
        left + across(abs.left) <= body.right &&
        right + across(abs.right) >= body.left
      );
    });
  const reads = (text: string, on: SheetKey | null): boolean => text.includes(':') && names(parseFormula(text), on);

  const typed = formulasTyped(rail).find(({ sheet, value }) => reads(value.text, sheet));
  const at = (sheet: string, ref: string): string => `the formula in ${sheetRef(sheet)}!${ref}`;
  for (const { key: on, name, part } of sheetsNow(rail)) {
    if (typed?.sheet === on) return at(name, typed.ref);
    const shared = new Map<string | null, { readonly at: CellPlace; readonly scan: FormulaScan }>();
    for (const { t, si, text, row, col } of part === null ? [] : formulasOf(rail, part)) {
      if (t === 'shared' && text.includes(':')) shared.set(si, { at: { row, col }, scan: parseFormula(text) });
      const first = t === 'shared' ? shared.get(si) : undefined;
      const found = first
        ? names(first.scan, on, { row: row - first.at.row, col: col - first.at.col })
        : reads(text, on);
      if (found && asInFile(rail, part!, { row, col })) return at(name, cellRef(row, col));
    }
  }
  const rule = ruleFormulas(rail).find(({ sheet, text }) => reads(text, sheet));
  if (rule) return `a rule or dropdown on "${rule.name}"`;
  const loose = looseFormulas(rail).find(({ text }) => reads(text, null));
  return loose ? (loose.where === 'name' ? `the name ${loose.name}` : HOLDERS[loose.where]) : null;
}
