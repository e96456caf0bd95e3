/**
 * Rules on what may be typed, and for colours, that go along with cells which are cut. What such a rule reads of the cells that
 * go is read where these went; the part of it over cells that stay keeps those. A rule cannot read one cell for some of its
 * cells and another for others: one that reads a cell beside its own, which stays behind, keeps the cells where they are.
 */
import { parseFormula } from '../../formula/references.ts';
import type { ScannedRef } from '../../formula/types.ts';
import { blockAround, common, cornerOf, covers, meets, offset } from '../../read/areas.ts';
import type { Area, CellPlace } from '../../read/types.ts';
import { formulasOfRule, ruleOver, ruleReading } from '../../tools/entryrules.ts';
import { joined, without } from '../../tools/rulecells.ts';
import { areasOfItem, formulasOfItem, newItem } from '../../tools/ruleitems.ts';
import type { EntryRule } from '../../tools/types.ts';
import { type BlockMove, translateFormula } from '../../write/refshift.ts';
import { sameName } from '../../write/sheetnames.ts';
import { itemOver, withFormulas } from '../../write/shiftrules.ts';
import { areaRef } from '../areas.ts';
import { keyOfWritten, partOfSheet, targetOf } from '../identity.ts';
import type { RulesRead } from '../looseformulas.ts';
import { inOrder, stillStanding } from '../state.ts';
import type { EntryOf, RailEntry } from '../types/entries.ts';
import type { RailState } from '../types/state.ts';
import type { BlockWent } from './carried.ts';
import { coloursNow, putRules, rulesNow, rulesOpened } from './entryrules.ts';
import { type Following, rulesFollowing } from './followers.ts';
import { copyRules } from './rulecopies.ts';

type RulesMove = BlockMove & BlockWent;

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

const ENTRIES: Sort<EntryRule> = {
  areas: ({ areas }) => areas,
  over: (rule, areas) => ruleOver(rule, areas) ?? rule,
  formulas: formulasOfRule,
  withFormulas: ruleReading,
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

/** What of a rule's cells goes, and what stays. */
const parted = (areas: readonly Area[], { from, source, target, landed }: RulesMove) => ({
  going: areas.flatMap(area => (meets(area, from) ? common(area, from) : [])),
  staying: areas
    .flatMap(area => without(area, from))
    .flatMap(area => (source === target ? without(area, landed) : [area])),
});

const onSource =
  (rail: RailState, { source }: RulesMove) =>
  (sheet: ScannedRef['sheet']): boolean =>
    sheet === null || (sheet.to === null && sameName(sheet.from, targetOf(rail, source).name));

// ---- Whether they can go --------------------------------------------------------------------------------------------------------

/** What a reference of a formula, written as its first cell has it, means for all of a block of its cells. */
function readFrom({ top, left, bottom, right, abs }: ScannedRef, piece: Area, reader: CellPlace): Area {
  const [up, down] = [piece.top - reader.row, piece.bottom - reader.row];
  const [back, on] = [piece.left - reader.col, piece.right - reader.col];
  return {
    top: top + (abs.top ? 0 : up),
    left: left + (abs.left ? 0 : back),
    bottom: bottom + (abs.bottom ? 0 : down),
    right: right + (abs.right ? 0 : on),
  };
}

/** Whether a formula reads, from each of some cells, only what goes with them or what is fixed. */
function goesWhole(rail: RailState, text: string, cells: readonly Area[], reader: CellPlace, move: RulesMove): boolean {
  const { refs, bad } = parseFormula(text);
  const isOwn = onSource(rail, move);
  return (
    !bad &&
    refs.every(ref => {
      const { sheet, external, abs } = ref;
      if (external || !isOwn(sheet)) return true;
      const isFixed = abs.top && abs.left && abs.bottom && abs.right;
      // On another sheet it would have to be named.
      if (isFixed && move.source === move.target) return !meets(ref, move.landed);
      return cells.every(piece => covers(move.from, readFrom(ref, piece, reader)));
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

/** What a sheet's rules read where these stay, each as the first cell left to it does. */
export function formulasStaying(rail: RailState, part: string, move: RulesMove): RulesRead {
  const left = <Rule>(rules: readonly Rule[], sort: Sort<Rule>): readonly string[] =>
    rules.flatMap(rule => {
      const areas = sort.areas(rule);
      const { staying } = parted(areas, move);
      const isWhole = !areas.some(area => meets(area, move.from) || meets(area, move.landed));
      return isWhole ? sort.formulas(rule) : staying.length === 0 ? [] : sort.formulas(sort.over(rule, staying));
    });
  return { entries: left(rulesNow(rail, part), ENTRIES), colours: left(coloursNow(rail, part), COLOURS) };
}

// ---- Going ------------------------------------------------------------------------------------------------------------------------

/** The rules of the sheet that cells were cut from, given also as those read on that stay; the very list where nothing changes. */
function withMoved<Rule>(
  rules: readonly Rule[],
  following: readonly Rule[],
  sort: Sort<Rule>,
  move: RulesMove,
  goes: (text: string) => string,
): readonly Rule[] {
  const isHere = move.source === move.target;
  const lies = (area: Area): boolean => meets(area, move.from) || (isHere && meets(area, move.landed));
  const now: Rule[] = [];
  for (const [at, own] of rules.entries()) {
    const rule = following[at] as Rule;
    const areas = sort.areas(own);
    if (!areas.some(lies)) {
      now.push(rule);
      continue;
    }
    const { going, staying } = parted(areas, move);
    const landed = isHere ? going.map(area => offset(area, move.dr, move.dc)) : [];
    const was = going.length === 0 ? rule : sort.over(rule, going);
    const followed = sort.withFormulas(going.length === 0 ? own : sort.over(own, going), goes);
    const isSame = sort.formulas(was).join('\n') === sort.formulas(followed).join('\n');
    const all = isSame ? joined([...staying, ...landed]) : staying;
    if (all.length > 0) now.push(sort.over(rule, all));
    if (isSame || landed.length === 0) continue;
    const made = sort.over(followed, landed);
    now.push(staying.length === 0 ? made : sort.another(made, rules));
  }
  return now.length === rules.length && now.every((rule, at) => rule === rules[at]) ? rules : now;
}

/**
 * Has the rules of cut cells go along, as members of the change that an id leads: `went` is what a formula says that goes with
 * the cells, `follow` what one says that stays.
 */
export function moveRules(
  rail: RailState,
  move: RulesMove,
  { went, follow }: { readonly went: (text: string) => string; readonly follow: Following['follow'] },
  group: number,
): void {
  const { source, target, from, landed, dr, dc } = move;
  const part = partOfSheet(rail, source);
  if (part === null) return;
  const back = (text: string): string => translateFormula(text, -dr, -dc).text;
  if (source !== target) {
    copyRules(rail, target, { from: source, copies: [{ from, to: landed }], follow: text => went(back(text)) }, group);
  }
  const [rules, colours] = [rulesNow(rail, part), coloursNow(rail, part)];
  const following = rulesFollowing(rail, part, follow(source));
  // Written as if their own cells had not gone yet: `over` takes them there.
  const goes = (text: string): string => (went(text) === text ? text : back(went(text)));
  const rulesAfter = withMoved(rules, following.rules, ENTRIES, move, goes);
  const coloursAfter = withMoved(colours, following.colours, COLOURS, move, goes);
  if (rulesAfter === rules && coloursAfter === colours) return;
  const over = [...following.over, ...(source === target ? [landed] : [])].reduce(blockAround, from);
  const follows = following.over.length > 0;
  putRules(rail, source, over, { rules: rulesAfter, colours: coloursAfter, made: true, follows, group });
}

// ---- Brought back ------------------------------------------------------------------------------------------------------------------

/** The cells that rules lie on, or read, which a change took away and which come back without it. */
export function rulesBack(
  rail: RailState,
  isOfChange: (entry: RailEntry) => boolean,
): readonly { readonly part: string; readonly area: Area }[] {
  const found: { readonly part: string; readonly area: Area }[] = [];
  function look<Rule>(
    { part, area: over }: EntryOf<'rules'>,
    was: readonly Rule[],
    now: readonly Rule[],
    sort: Sort<Rule>,
  ) {
    const kept = new Set(now);
    for (const rule of was) {
      const cells = kept.has(rule)
        ? []
        : sort.areas(rule).flatMap(area => (meets(area, over) ? common(area, over) : []));
      if (cells.length === 0) continue;
      const reader = sort.reader(cells);
      const refs = sort.formulas(sort.over(rule, cells)).flatMap(text => parseFormula(text).refs);
      found.push(...cells.map(area => ({ part, area })));
      for (const ref of refs) {
        const on = ref.sheet === null ? part : partOfSheet(rail, keyOfWritten(rail, ref.sheet.from));
        if (on !== null && !ref.external)
          found.push(...cells.map(piece => ({ part: on, area: readFrom(ref, piece, reader) })));
      }
    }
  }
  for (const top of inOrder(rail, 'rules')) {
    for (let entry: RailEntry | null = top; entry?.kind === 'rules'; ) {
      const before: RailEntry | null = stillStanding(rail, entry.under);
      if (isOfChange(entry)) {
        const opened = rulesOpened(rail, entry.part);
        const under = before?.kind === 'rules' ? before : null;
        look(entry, under?.rules ?? opened.rules, entry.rules, ENTRIES);
        look(entry, under?.colours ?? opened.colours, entry.colours ?? opened.colours, COLOURS);
      }
      entry = before;
    }
  }
  return found;
}
