/**
 * Rules on what may be typed, and for colours, that go along with cells which are cut. What such a rule reads of the cells that
 * go is read where these went; the part of it over cells that stay keeps those. A rule cannot read one cell for some of its
 * cells and another for others: one that reads a cell beside its own, which stays behind, keeps the cells where they are.
 */
import { parseFormula } from '../../formula/references.ts';
import type { ScannedRef } from '../../formula/types.ts';
import { blockAround, cornerOf, covers, meets } from '../../read/areas.ts';
import type { Area, CellPlace } from '../../read/types.ts';
import { literalItems, ruleOver } from '../../tools/entryrules.ts';
import { joined, without } from '../../tools/rulecells.ts';
import { areasOfItem, formulasOfItem, newItem } from '../../tools/ruleitems.ts';
import type { EntryRule } from '../../tools/types.ts';
import { type BlockMove, moveFormula, translateFormula } from '../../write/refshift.ts';
import { sameName } from '../../write/sheetnames.ts';
import { itemOver, withFormulas } from '../../write/shiftrules.ts';
import { areaRef } from '../areas.ts';
import { partOfSheet, targetOf } from '../identity.ts';
import type { SheetKey } from '../types/entries.ts';
import type { RailState } from '../types/state.ts';
import { coloursNow, putRules, rulesNow } from './entryrules.ts';
import { copyRules } from './rulecopies.ts';

/** A block cut on one sheet, and where it lands. */
type RulesMove = BlockMove & { readonly source: SheetKey; readonly target: SheetKey; readonly landed: Area };

/** How rules of one sort are read and written. */
type Sort<Rule> = {
  readonly areas: (rule: Rule) => readonly Area[];
  readonly over: (rule: Rule, areas: readonly Area[]) => Rule;
  readonly formulas: (rule: Rule) => readonly string[];
  readonly withFormulas: (rule: Rule, now: (text: string) => string) => Rule;
  /** The cell as which its formulas are written. */
  readonly reader: (areas: readonly Area[]) => CellPlace;
  /** One more rule for a sheet that has these. */
  readonly another: (rule: Rule, others: readonly Rule[]) => Rule;
};

const isRead = (text: string | null): text is string => text !== null && literalItems(text) === null;

const ENTRIES: Sort<EntryRule> = {
  areas: ({ areas }) => areas,
  over: (rule, areas) => ruleOver(rule, areas) ?? rule,
  formulas: ({ formula1, formula2 }) => [formula1, formula2].filter(isRead),
  withFormulas: (rule, now) => {
    const [formula1, formula2] = [rule.formula1, rule.formula2].map(text => (isRead(text) ? now(text) : text));
    return { ...rule, formula1: formula1 ?? null, formula2: formula2 ?? null, unchanged: false };
  },
  reader: areas => cornerOf(areas.slice(0, 1)),
  another: rule => rule,
};

const COLOURS: Sort<string> = {
  areas: areasOfItem,
  over: itemOver,
  formulas: formulasOfItem,
  withFormulas,
  reader: cornerOf,
  another: newItem,
};

const cut = (a: Area, b: Area): readonly Area[] =>
  meets(a, b)
    ? [
        {
          top: Math.max(a.top, b.top),
          left: Math.max(a.left, b.left),
          bottom: Math.min(a.bottom, b.bottom),
          right: Math.min(a.right, b.right),
        },
      ]
    : [];

const by = ({ top, left, bottom, right }: Area, { dr, dc }: BlockMove): Area => ({
  top: top + dr,
  left: left + dc,
  bottom: bottom + dr,
  right: right + dc,
});

/** What of a rule's cells goes, and what stays. */
const parted = (areas: readonly Area[], { from, source, target, landed }: RulesMove) => ({
  going: areas.flatMap(area => cut(area, from)),
  staying: areas
    .flatMap(area => without(area, from))
    .flatMap(area => (source === target ? without(area, landed) : [area])),
});

const onSource =
  (rail: RailState, { source }: RulesMove) =>
  (sheet: ScannedRef['sheet']): boolean =>
    sheet === null || (sheet.to === null && sameName(sheet.from, targetOf(rail, source).name));

// ---- Whether they can go --------------------------------------------------------------------------------------------------------

/** Whether a formula reads, from each of some cells, only what goes with them or what is fixed. */
function goesWhole(rail: RailState, text: string, cells: readonly Area[], reader: CellPlace, move: RulesMove): boolean {
  const { refs, bad } = parseFormula(text);
  const isOwn = onSource(rail, move);
  return (
    !bad &&
    refs.every(({ sheet, external, top, left, bottom, right, abs }) => {
      if (external || !isOwn(sheet)) return true;
      const isFixed = abs.top && abs.left && abs.bottom && abs.right;
      // On another sheet it would have to be named.
      if (isFixed && move.source === move.target) return !meets({ top, left, bottom, right }, move.landed);
      return cells.every(piece => {
        const [up, down] = [piece.top - reader.row, piece.bottom - reader.row];
        const [back, on] = [piece.left - reader.col, piece.right - reader.col];
        return covers(move.from, {
          top: top + (abs.top ? 0 : up),
          left: left + (abs.left ? 0 : back),
          bottom: bottom + (abs.bottom ? 0 : down),
          right: right + (abs.right ? 0 : on),
        });
      });
    })
  );
}

function problemOf<Rule>(rail: RailState, rules: readonly Rule[], sort: Sort<Rule>, move: RulesMove, is: string) {
  for (const rule of rules) {
    const { going } = parted(sort.areas(rule), move);
    const [first] = going;
    if (!first) continue;
    const reader = sort.reader(going);
    if (!sort.formulas(sort.over(rule, going)).every(text => goesWhole(rail, text, going, reader, move))) {
      return `${areaRef(first)} has ${is}, and that reads cells which would stay behind. Copy the cells and paste them, then empty the first ones.`;
    }
  }
  return null;
}

/** Why the rules of cells that are cut cannot go with them, or null. */
export function rulesStay(rail: RailState, move: RulesMove): string | null {
  const [part, there] = [move.source, move.target].map(sheet => partOfSheet(rail, sheet));
  if (!part || !there) return null;
  const [rules, colours] = [rulesNow(rail, part), coloursNow(rail, part)];
  const lies = (areas: readonly Area[]): boolean => areas.some(area => meets(area, move.from));
  if (rules.some(rule => lies(rule.areas)) || colours.some(item => lies(areasOfItem(item)))) {
    const locked =
      rail.ask.lockStops(rail, move.source, 'rules', null) ?? rail.ask.lockStops(rail, move.target, 'rules', null);
    if (locked) return locked;
  }
  return (
    problemOf(rail, rules, ENTRIES, move, 'a rule on what may be typed') ??
    problemOf(rail, colours, COLOURS, move, 'a rule that colours cells')
  );
}

/** The formulas of a sheet's rules where these stay, each as the first cell left to it reads it. */
export function formulasStaying(rail: RailState, part: string, move: RulesMove): readonly string[] {
  const left = <Rule>(rules: readonly Rule[], sort: Sort<Rule>): readonly string[] =>
    rules.flatMap(rule => {
      const areas = sort.areas(rule);
      const { staying } = parted(areas, move);
      const isWhole = !areas.some(area => meets(area, move.from) || meets(area, move.landed));
      return isWhole ? sort.formulas(rule) : staying.length === 0 ? [] : sort.formulas(sort.over(rule, staying));
    });
  return [...left(rulesNow(rail, part), ENTRIES), ...left(coloursNow(rail, part), COLOURS)];
}

// ---- Going ------------------------------------------------------------------------------------------------------------------------

/** The rules of the sheet that cells were cut from; the very list where none lies on them. */
function withMoved<Rule>(rail: RailState, rules: readonly Rule[], sort: Sort<Rule>, move: RulesMove): readonly Rule[] {
  const isHere = move.source === move.target;
  const lies = (area: Area): boolean => meets(area, move.from) || (isHere && meets(area, move.landed));
  if (!rules.some(rule => sort.areas(rule).some(lies))) return rules;
  const now: Rule[] = [];
  for (const rule of rules) {
    const areas = sort.areas(rule);
    if (!areas.some(lies)) {
      now.push(rule);
      continue;
    }
    const { going, staying } = parted(areas, move);
    const landed = isHere ? going.map(area => by(area, move)) : [];
    const was = going.length === 0 ? rule : sort.over(rule, going);
    const followed = sort.withFormulas(was, text => followedBack(rail, text, move));
    const isSame = sort.formulas(was).join('\n') === sort.formulas(followed).join('\n');
    const all = isSame ? joined([...staying, ...landed]) : staying;
    if (all.length > 0) now.push(sort.over(rule, all));
    if (isSame || landed.length === 0) continue;
    const made = sort.over(followed, landed);
    now.push(staying.length === 0 ? made : sort.another(made, rules));
  }
  return now;
}

/** A formula that follows the cells it reads, written as if its own had not gone yet: `over` takes it there. */
function followedBack(rail: RailState, text: string, move: RulesMove): string {
  const followed = moveFormula(text, move, onSource(rail, move)).text;
  return followed === text ? text : translateFormula(followed, -move.dr, -move.dc).text;
}

/** Has the rules of cut cells go along, as members of the change that an id leads. */
export function moveRules(rail: RailState, move: RulesMove, group: number): void {
  const { source, target, from, landed, dr, dc } = move;
  const part = partOfSheet(rail, source);
  if (part === null) return;
  if (source !== target) {
    const follow = (text: string): string =>
      moveFormula(translateFormula(text, -dr, -dc).text, move, onSource(rail, move)).text;
    copyRules(rail, target, { from: source, copies: [{ from, to: landed }], follow }, group);
  }
  const [rules, colours] = [rulesNow(rail, part), coloursNow(rail, part)];
  const [rulesAfter, coloursAfter] = [withMoved(rail, rules, ENTRIES, move), withMoved(rail, colours, COLOURS, move)];
  if (rulesAfter === rules && coloursAfter === colours) return;
  putRules(rail, source, source === target ? blockAround(from, landed) : from, {
    rules: rulesAfter,
    ...(coloursAfter === colours ? {} : { colours: coloursAfter }),
    made: true,
    group,
  });
}
