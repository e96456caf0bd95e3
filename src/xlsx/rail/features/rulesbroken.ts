/**
 * Cells that hold what their entry rules do not take. Only typing is held to the rules: text that was pasted is in by now,
 * and whoever pasted it is told which of it breaks one.
 */
import type { Calculator } from '../../calc/index.ts';
import { areaAt } from '../../formula/areaindex.ts';
import type { Area, CellPlace } from '../../read/types.ts';
import { checked, offeredItems, takenBy } from '../../tools/entryrules.ts';
import type { CellRule, EntryRule } from '../../tools/types.ts';
import { contentAt } from '../contents.ts';
import { partOfSheet } from '../identity.ts';
import { overStanding } from '../recalc.ts';
import type { CellValue, SheetKey } from '../types/entries.ts';
import type { RailState } from '../types/state.ts';
import { rulesNow } from './entryrules.ts';
import { Cannot, checkedBy, listCells, readsBlank } from './entryrulesasked.ts';

/** A cell, and the text that came for it. */
type Came = CellPlace & { readonly input: string };

type Asked = Came & { readonly rule: CellRule; readonly value: CellValue };

function rulesBroken(rail: RailState, sheet: SheetKey, cells: readonly Came[]): readonly CellPlace[] {
  const part = partOfSheet(rail, sheet);
  const rules = part === null ? [] : rulesNow(rail, part).filter(({ type }) => type !== 'none');
  if (rules.length === 0) return [];
  const known = new Map<EntryRule, CellRule>();
  const areas = rules.flatMap(rule => rule.areas.map((area): Area & { rule: EntryRule } => ({ ...area, rule })));
  const asked = cells.flatMap((cell): Asked | readonly [] => {
    const found = areaAt(areas, cell.row, cell.col)?.rule;
    if (!found?.showError) return [];
    const rule = known.get(found) ?? checked(found);
    known.set(found, rule);
    const { shown } = contentAt(rail, sheet, cell.row, cell.col);
    return shown.kind === 'blank' ? [] : { ...cell, rule, value: shown };
  });
  if (asked.length === 0) return [];
  return overStanding(rail, calc => {
    const lists = new Lists(calc, sheet);
    return asked.filter(one => (one.rule.type === 'list' ? !lists.take(one) : !meets(rail, calc, sheet, one)));
  });
}

/** The lists that cells offer, most of them the same one. */
class Lists {
  readonly #calc: Calculator;
  readonly #sheet: SheetKey;
  readonly #known = new Map<string, ReturnType<typeof takenBy>>();

  constructor(calc: Calculator, sheet: SheetKey) {
    this.#calc = calc;
    this.#sheet = sheet;
  }

  /** Excel leaves out a list that cannot be read. */
  take({ row, col, rule: { formula1, anchor }, value, input }: Asked): boolean {
    const literal = offeredItems(formula1);
    const areas = literal || !formula1 ? null : this.#calc.cellsNamed(this.#sheet, formula1, { row, col, anchor });
    if (!literal && !areas) return true;
    const name = areas ? JSON.stringify(areas) : `${formula1}`;
    const taken = this.#known.get(name) ?? takenBy(literal ? { literal } : { cells: listCells(this.#calc, areas!) });
    this.#known.set(name, taken);
    return taken(value, input);
  }
}

/** A rule that cannot be worked out is broken by nothing. */
function meets(rail: RailState, calc: Calculator, sheet: SheetKey, { row, col, rule, value }: Asked): boolean {
  if (readsBlank(calc, sheet, { row, col }, rule)) return true;
  try {
    return checkedBy(rail, rule, value, text => {
      const worked = calc.evaluateRule(sheet, row, col, text.replace(/^=/, ''), rule.anchor ?? { row, col });
      if (worked === null) throw new Cannot('it could not be worked out');
      return worked;
    }).meets;
  } catch (fault) {
    if (fault instanceof Cannot) return true;
    throw fault;
  }
}

export const rulesBrokenMembers = { rulesBroken };
