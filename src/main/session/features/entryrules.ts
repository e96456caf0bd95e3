/** What cells take: a rule read for the window that changes it, and one made from what a person typed there. */

import { figureReader, figureTyped, readTwoWays } from '../../../bridge/figures.ts';
import type { EntryRule as RuleView, WantedRule } from '../../../bridge/types.ts';
import { shownFormula } from '../../../xlsx/calc/typedformula.ts';
import type { RuleWanted } from '../../../xlsx/rail/features/entryrules.ts';
import { areaText, holds } from '../../../xlsx/read/areas.ts';
import type { Area, CellPlace } from '../../../xlsx/read/types.ts';
import { literalItems, NUMERIC, ruleReading } from '../../../xlsx/tools/entryrules.ts';
import type { EntryRule } from '../../../xlsx/tools/types.ts';
import { translateFormula } from '../../../xlsx/write/refshift.ts';
import { writesComma } from '../../formats.ts';
import { cellsAt } from '../../sheets/cells.ts';
import { dateTyped } from '../../sheets/index.ts';
import { positionOf } from '../addresses.ts';
import { done, railOf, refused } from '../steps.ts';
import type { Refusal, SessionAnswer, SessionState, SheetKey } from '../types.ts';
import { readTyped } from './sorts.ts';

/** The first rule that holds a cell, its formulas as the file would write them there. */
function ruleAt({ prep }: SessionState, index: number, { row, col }: CellPlace): EntryRule | null {
  const rules = cellsAt(prep, index)?.entryRules ?? [];
  const found = rules.find(({ areas }) => areas.some(area => holds(area, row, col)));
  if (!found) return null;
  const [first] = found.areas as [EntryRule['areas'][number]];
  return ruleReading(found, text => translateFormula(text, row - first.top, col - first.left).text);
}

/** As a person types it, without its "=". */
const typedAs = (text: string | null): string | null =>
  text === null || literalItems(text) ? text : shownFormula(text).slice(1);

function entryRule(
  session: SessionState,
  key: SheetKey,
  place: CellPlace,
): { readonly ok: true; readonly rule: RuleView | null } | Refusal {
  const index = positionOf(session, key);
  const found = ruleAt(session, index, place);
  if (!found) return { ok: true, rule: null };
  const { xml: _, unchanged: __, ext: ___, areas, imeMode: ____, ...rule } = found;
  const { type, formula1, formula2, errorTitle, error, promptTitle, prompt } = rule;
  const day = (text: string | null): string | null => {
    const number = text === null || text === '' ? Number.NaN : Number(text);
    return Number.isNaN(number) ? null : dateTyped(session.prep, number);
  };
  return {
    ok: true,
    rule: {
      ...rule,
      formula1: typedAs(formula1),
      formula2: typedAs(formula2),
      ...(type === 'date' || type === 'time' ? { days: [day(formula1), day(formula2)] as const } : {}),
      errorTitle: errorTitle ?? '',
      error: error ?? '',
      promptTitle: promptTitle ?? '',
      prompt: prompt ?? '',
      cells: areas.map(areaText).join(' '),
    },
  };
}

// ---- One made -----------------------------------------------------------------------------------------------------------------

/** Why what was typed is no rule. It never leaves this file. */
class Wrong extends Error {}

type Bound = { readonly formula: string; readonly number: number | null };

const SMALLEST = 'smallest it takes';
const LARGEST = 'largest it takes';

/** Reads a formula typed for a rule. */
type Reader = (typed: string) => string;

/** What is to be asked of a text that can mean two things at a computer whose decimals have a comma. */
function askOf(session: SessionState, there: EntryRule | null): (typed: string, isList: boolean) => void {
  const { locale } = session.options;
  return (typed, isList) => {
    // What stood already was nobody's typing.
    const stood = [there?.formula1, there?.formula2].some(text => text && (text === typed || text === quoted(typed)));
    if (stood || !writesComma(locale)) return;
    const why = isList ? partedOtherwise(typed, locale.own.thousands) : readTwoWays(typed);
    if (why !== null) throw new Wrong(why);
  };
}

const quoted = (items: string): string => `"${items.replaceAll('"', '""')}"`;

/** How a list has to be typed whose items are parted by semicolons; null for one that has none. */
function partedOtherwise(typed: string, thousands: string): string | null {
  if (!typed.includes(';')) return null;
  const figure = figureReader({ decimal: ',', thousands });
  const items = typed.split(';').map(item => figure(item)?.replaceAll(',', '') ?? item.trim());
  return items.some(item => item.includes(','))
    ? 'A comma parts items here. Put these into cells, and give the cells, like =$A$1:$A$5.'
    : `A comma parts items here: ${items.join(',')}.`;
}

/** What stands there already is left as the file has it, also where nobody could type it here. */
const readerFor =
  (session: SessionState, key: SheetKey, there: EntryRule | null, isList: boolean): Reader =>
  typed => {
    const same = [there?.formula1, there?.formula2].find(text => text && typed === `=${typedAs(text)}`);
    if (same) return same;
    const read = railOf(session).ruleFormula(key, typed, isList);
    if (!read.ok) throw new Wrong(read.why);
    return read.text;
  };

/** How what was typed is read, and what is asked of it first. */
type Typed = { readonly reads: Reader; readonly ask: ReturnType<typeof askOf> };

/** A bound as the file keeps it: a number in fifteen figures, or a formula. */
function boundOf(session: SessionState, { reads, ask }: Typed, typed: string, what: string, type: string): Bound {
  const text = typed.trim();
  if (text === '' || text === '=') throw new Wrong(`Give the ${what}.`);
  if (text.startsWith('=')) return { formula: reads(text), number: null };
  ask(text, false);
  const read = readTyped(session, text);
  const number = read.why === undefined && read.kind === 'n' ? read.v : figureTyped(text);
  if (Number.isNaN(number)) {
    const kinds = type === 'date' || type === 'time' ? `a number, a ${type},` : 'a number';
    throw new Wrong(`The ${what} is not ${kinds} or a formula.`);
  }
  return { formula: String(Number(number.toPrecision(15))), number };
}

function formulasOf(session: SessionState, typed: Typed, rule: WantedRule): Pick<RuleWanted, 'formula1' | 'formula2'> {
  const { reads, ask } = typed;
  const { type, operator, value1 = '', value2 = '' } = rule;
  const text = value1.trim();
  if (type === 'list') {
    if (text === '' || text === '=') {
      throw new Wrong('Give the items of the list, apart by commas, or the cells they are in.');
    }
    if (text.startsWith('=')) return { formula1: reads(text), formula2: null };
    ask(text, true);
    return { formula1: quoted(text), formula2: null };
  }
  if (type === 'custom') {
    if (!/^=./.test(text)) {
      throw new Wrong('A rule of its own is a formula, beginning with =, that comes to TRUE for what the cell takes.');
    }
    return { formula1: reads(text), formula2: null };
  }
  if (!NUMERIC.has(type as EntryRule['type'])) return { formula1: null, formula2: null };
  const two = operator === 'between' || operator === 'notBetween';
  const first = boundOf(session, typed, value1, two ? SMALLEST : 'value to compare with', type);
  const second = two ? boundOf(session, typed, value2, LARGEST, type) : null;
  if (first.number !== null && second?.number != null && second.number < first.number) {
    throw new Wrong('The largest it takes must not be less than the smallest.');
  }
  const parts = [first, second].some(one => one?.number != null && !Number.isInteger(one.number));
  if (type === 'whole' && parts) throw new Wrong('A rule for whole numbers is compared with whole numbers.');
  return { formula1: first.formula, formula2: second?.formula ?? null };
}

function setEntryRule(
  session: SessionState,
  key: SheetKey,
  area: Area,
  rule: WantedRule | null,
): SessionAnswer<{ readonly rules: true }> {
  const index = positionOf(session, key);
  let wanted: RuleWanted | null = null;
  try {
    if (rule) {
      const { value1: _, value2: __, ...rest } = { ...rule, operator: rule.operator || 'between' };
      const { top: row, left: col } = area;
      const there = ruleAt(session, index, { row, col });
      const typed = { reads: readerFor(session, key, there, rule.type === 'list'), ask: askOf(session, there) };
      const formulas = formulasOf(session, typed, { ...rule, operator: rest.operator });
      wanted = { ...(rest as unknown as RuleWanted), ...formulas };
    }
  } catch (fault) {
    if (fault instanceof Wrong) return refused(fault.message);
    throw fault;
  }
  const answer = railOf(session).setRules(key, area, wanted);
  return answer.ok ? done(session, { rules: true as const }) : refused(answer.why);
}

export const ruleMembers = { entryRule, setEntryRule };
