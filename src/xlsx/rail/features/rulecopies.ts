/**
 * Rules that go along with copied cells: those on what may be typed, and those for colours. On the same sheet a rule grows by
 * the copies; on another one they get a rule that says the same, or are taken into the one that is there.
 */
import { blockAround, meets } from '../../read/areas.ts';
import { findTag, flagAttr, readTag } from '../../read/tags.ts';
import type { Area } from '../../read/types.ts';
import { ruleOver, ruleReading } from '../../tools/entryrules.ts';
import { type CellsCopied, cellsCopied, cellsPutIn, joined, without, writtenBy } from '../../tools/rulecells.ts';
import { areasOfItem, isLater, newItem, sansPriority } from '../../tools/ruleitems.ts';
import type { EntryRule } from '../../tools/types.ts';
import { translateFormula } from '../../write/refshift.ts';
import { itemOver, withFormulas } from '../../write/shiftrules.ts';
import { prefixOf } from '../../write/splice.ts';
import { namesThere } from '../cells/namesthere.ts';
import { framed } from '../frame.ts';
import { sheetInfo } from '../identity.ts';
import { inOrder, put, stillStanding } from '../state.ts';
import type { EntryOf, RailEntry, SheetKey } from '../types/entries.ts';
import type { RailFeature, RailState } from '../types/state.ts';
import { coloursNow, putRules, rulesNow, rulesOpened } from './entryrules.ts';

/** How rules of one sort are read and written. */
type Sort<Rule> = {
  readonly areas: (rule: Rule) => readonly Area[];
  /** The rule over other cells. */
  readonly over: (rule: Rule, areas: readonly Area[]) => Rule;
  /** Whether it says the same at every cell, which one that reads cells beside its own does not. */
  readonly isFixed: (rule: Rule) => boolean;
  /** The rule as it goes to another sheet, whose rules are these; null for one that cannot go there. */
  readonly elsewhere: (rule: Rule, there: readonly Rule[]) => Rule | null;
  readonly isAlike: (one: Rule, other: Rule) => boolean;
};

const fromBeside = (text: string): string => translateFormula(text, 1, 1).text;

const ENTRIES: Sort<EntryRule> = {
  areas: ({ areas }) => areas,
  over: (rule, areas) => ruleOver(rule, areas) ?? rule,
  isFixed: rule => ruleReading(rule, fromBeside) === rule,
  elsewhere: ({ xml: _, ...rule }) => ({ ...rule, ext: false, unchanged: false }),
  isAlike: (one, other) => one.ext === other.ext && saysOf(one) === saysOf(ruleOver(other, one.areas) ?? other),
};

const saysOf = ({ areas: _, ext: __, xml: ___, unchanged: ____, ...says }: EntryRule): string =>
  JSON.stringify(Object.entries(says).sort(([a], [b]) => (a < b ? -1 : 1)));

const COLOURS: Sort<string> = {
  // Those of a PivotTable stay with it.
  areas: item => (flagAttr(readTag(item, 0), 'pivot') ? [] : areasOfItem(item)),
  over: itemOver,
  isFixed: item => withFormulas(item, fromBeside) === item,
  elsewhere: (item, there) => (isLater(item) ? null : newItem(item, there)),
  isAlike: (one, other) =>
    isLater(one) === isLater(other) && sansPriority(one) === sansPriority(itemOver(other, areasOfItem(one))),
};

const elsewhereAs = <Rule>(sort: Sort<Rule>, made: (rule: Rule) => Rule): Sort<Rule> => ({
  ...sort,
  elsewhere: (rule, there) => sort.elsewhere(made(rule), there),
});

type RulesCopied = {
  readonly from: SheetKey;
  readonly copies: readonly CellsCopied[];
  /** Rows go in as columns. */
  readonly swapped?: boolean;
  /** Looks alone were copied. */
  readonly looks?: boolean;
  /** The cells were cut: what a formula that went to another sheet reads of them. */
  readonly follow?: (text: string) => string;
};

type Cells = readonly (readonly Area[])[];

/** The cells of every rule of a list. A sheet may have tens of thousands of rules, and cells be copied all day. */
const cellsKnown = new WeakMap<readonly unknown[], Cells>();

function cellsIn<Rule>(rules: readonly Rule[], areas: Sort<Rule>['areas']): Cells {
  const cells = cellsKnown.get(rules) ?? rules.map(areas);
  cellsKnown.set(rules, cells);
  return cells;
}

/** One rule for more blocks would have the file opened without its rules. */
const MOST_BLOCKS = 10_000;

/** The rules of a sheet with those that copied cells bring; the very list where nothing changes. */
function withCopied<Rule>(
  rules: readonly Rule[],
  { areas, over, isFixed, elsewhere, isAlike }: Sort<Rule>,
  /** Null: the same sheet's. */
  source: readonly Rule[] | null,
  { copies, swapped = false }: RulesCopied,
): readonly Rule[] {
  const swappedCopies = swapped ? copies.map(turnedFrom) : copies;
  const putIn = (rule: Rule, was: readonly Area[]): readonly Area[] => {
    if (!copies.some(({ from }) => was.some(area => meets(area, from))) || (swapped && !isFixed(rule))) return [];
    const cells = joined(cellsPutIn(swapped ? was.map(turned) : was, swappedCopies));
    return cells.length > MOST_BLOCKS ? [] : cells;
  };
  let changed = false;
  const now: Rule[] = [];
  const cellsNow: (readonly Area[])[] = [];
  for (const [at, was] of cellsIn(rules, areas).entries()) {
    const rule = rules[at] as Rule;
    const cells = cellsCopied(was, copies, source === null ? putIn(rule, was) : []);
    changed ||= cells !== was;
    if (cells !== was && cells.length === 0) continue;
    now.push(cells === was ? rule : over(rule, cells));
    cellsNow.push(cells);
  }
  for (const [place, was] of source === null ? [] : cellsIn(source, areas).entries()) {
    const rule = source?.[place] as Rule;
    const cells = putIn(rule, was);
    const made = cells.length === 0 ? null : elsewhere(over(rule, cells), now);
    if (made === null) continue;
    changed = true;
    const at = now.findIndex(one => isAlike(made, one));
    const all = joined([...(cellsNow[at] ?? []), ...cells]);
    now[at < 0 ? now.length : at] = at < 0 ? made : over(now[at] as Rule, all);
    cellsNow[at < 0 ? cellsNow.length : at] = all;
  }
  if (!changed) return rules;
  cellsKnown.set(now, cellsNow);
  return now;
}

const turned = ({ top, left, bottom, right }: Area): Area => ({ top: left, left: top, bottom: right, right: bottom });
const turnedFrom = (copy: CellsCopied): CellsCopied => ({ ...copy, from: turned(copy.from) });

/** Has the rules of copied cells go along, as members of the change that an id leads. A locked sheet keeps its own. */
export function copyRules(rail: RailState, sheet: SheetKey, copied: RulesCopied, group: number): void {
  const [part, from] = [sheet, copied.from].map(key => sheetInfo(rail, key)?.part);
  if (!part || !from || copied.copies.length === 0 || rail.ask.lockStops(rail, sheet, 'rules', null)) return;
  const source = <Rule>(now: (rail: RailState, part: string) => readonly Rule[]) =>
    from === part ? null : now(rail, from);
  // Markup goes only where its names mean the same.
  const prefix = prefixOf(findTag(framed(rail, part), 'sheetData')?.name ?? '');
  const isKnown = (item: string): boolean => prefixOf(readTag(item, 0)?.name ?? '') === prefix;
  const [rules, colours] = [rulesNow(rail, part), coloursNow(rail, part)];
  const there = namesThere(rail, copied.from, sheet);
  const written = (text: string): string => there.written(copied.follow ? copied.follow(text) : text);
  const entryRules = elsewhereAs(ENTRIES, rule => ruleReading(rule, written));
  const colourRules = elsewhereAs(COLOURS, item => withFormulas(item, written));
  const rulesAfter = copied.looks ? rules : withCopied(rules, entryRules, source(rulesNow), copied);
  const coloursAfter = withCopied(colours, colourRules, source(coloursNow)?.filter(isKnown) ?? null, copied);
  if (rulesAfter === rules && coloursAfter === colours) return;
  const area = copied.copies.map(writtenBy).reduce(blockAround);
  putRules(rail, sheet, area, { rules: rulesAfter, colours: coloursAfter, made: true, group });
}

// ---- Taken back from under newer rules --------------------------------------------------------------------------------------

/**
 * An entry holds all the rules of a sheet, so those that lie over a change that was taken back still have what it did. Its
 * cells get the rules again that they had before it, but for those that a newer change gave others.
 */
function rulesTakenBack(rail: RailState, id: number): void {
  for (const top of inOrder(rail, 'rules')) {
    const newer: EntryOf<'rules'>[] = [];
    let under: RailEntry | null = top;
    while (under?.kind === 'rules' && (under.group ?? under.id) !== id) {
      newer.push(under);
      under = under.under ?? null;
    }
    if (under?.kind !== 'rules' || newer.length === 0) continue;
    const before = stillStanding(rail, under.under);
    const opened = rulesOpened(rail, top.part);
    const [rules, colours] =
      before?.kind === 'rules' ? [before.rules, before.colours ?? opened.colours] : [opened.rules, opened.colours];
    let cells: readonly Area[] = [under.area];
    let made: RailEntry = under;
    for (const entry of newer.reverse()) {
      cells = cells.flatMap(area => without(area, entry.area));
      const copied = { from: top.sheet, copies: cells.map(area => ({ from: area, to: area })) };
      const again = <Rule>(now: readonly Rule[], sort: Sort<Rule>, was: readonly Rule[]): readonly Rule[] =>
        withCopied(now, { ...sort, elsewhere: rule => rule }, was, copied);
      made = {
        ...entry,
        under: made,
        rules: again(entry.rules, ENTRIES, rules),
        colours: entry.colours && again(entry.colours, COLOURS, colours),
      };
    }
    put(rail, made);
  }
}

export const ruleCopiesFeature: RailFeature = { takenBack: rulesTakenBack };

export const ruleCopiesMembers = { copyRules };
