/** A sheet's entry rules, and its rules for colours, read back. */
import { coloursNow, rulesChanged, rulesNow } from '../../rail/features/entryrules.ts';
import type { RailState } from '../../rail/types/state.ts';
import { NUMERIC, rulesOf } from '../../tools/entryrules.ts';
import type { EntryRule } from '../../tools/types.ts';
import type { RenameMap } from '../../write/types.ts';
import { renamedFormula, renamedFormulas } from '../cells.ts';
import { elementsOf, formulaTexts, type Parted, parted, refOfArea, SHEET_FORMULAS } from '../text.ts';
import type { ReadBack } from '../types.ts';

/** What a rule says of its cells, but for its formulas. */
const ruleSays = (rule: EntryRule): string =>
  JSON.stringify([
    rule.type,
    NUMERIC.has(rule.type) && rule.operator,
    rule.errorStyle,
    [rule.allowBlank, rule.showDropDown, rule.showInput, rule.showError],
    [rule.errorTitle, rule.error, rule.promptTitle, rule.prompt].map(words => words || null),
    rule.areas.map(refOfArea),
  ]);

/** A second bound counts only where a rule has two. */
const boundsOf = ({ type, operator, formula1, formula2 }: EntryRule): readonly string[] => [
  formula1 ?? '',
  (NUMERIC.has(type) && /between/i.test(operator) && formula2) || '',
];

/** Rules in the order that a sheet has them: those that Excel keeps in the extension come last. */
const extensionLast = <Rule>(rules: readonly Rule[], isLater: (rule: Rule) => boolean): readonly Rule[] => [
  ...rules.filter(rule => !isLater(rule)),
  ...rules.filter(isLater),
];

/**
 * Yields phrases without the sheet's name, which the caller puts in front. Rules are matched by
 * their place in the list, so the order matters as much as the content.
 */
function* ruleProblems(rail: RailState, part: string, now: string, map: RenameMap): Generator<string> {
  // A rule whose areas have all gone is not expected in the sheet, unless it is one of the
  // extension's or is marked as unchanged.
  const wanted = extensionLast(rulesNow(rail, part), ({ ext }) => ext).filter(
    rule => rule.ext || rule.areas.length > 0 || rule.unchanged,
  );
  const got = rulesOf(now);
  // With one rule missing, each later one would be held against the wrong partner, so a wrong
  // count is reported alone and ends the check.
  if (got.length !== wanted.length) {
    yield `it has ${got.length} entry rules, and should have ${wanted.length}`;
    return;
  }
  for (const [at, rule] of got.entries()) {
    const meant = wanted[at]!;
    // Formulas are compared apart from the rest because a renamed sheet changes their text
    // rightly, and the map allows for that. Both lists of bounds have exactly two entries, with an
    // empty text for one that does not count, so a second formula left on a numeric "greaterThan"
    // rule makes no difference.
    const formulas = boundsOf(rule);
    const same =
      ruleSays(rule) === ruleSays(meant) && boundsOf(meant).every((one, i) => renamedFormula(one, formulas[i]!, map));
    if (!same) yield `its entry rule on ${rule.areas.map(refOfArea).join(' ')} is not the one made`;
  }
}

/** A rule's formulas, and its markup without them. */
const colourSays = (item: string): Parted => parted(item, formulaTexts(item, SHEET_FORMULAS));

function* colourProblems(rail: RailState, part: string, now: string, map: RenameMap): Generator<string> {
  // Only the item's own opening tag is searched, since the pattern stops at the first ">". An item
  // with sqref="A1:A9" there is an ordinary one; an item that gives its cells in an element
  // further in counts as the extension's and is expected after the others.
  const isLater = (item: string): boolean => !/^[^>]*\ssqref\s*=/.test(item);
  const wanted = extensionLast(coloursNow(rail, part), isLater).map(colourSays);
  const got = elementsOf(now, 'conditionalFormatting').map(({ text }) => colourSays(text));
  // All markup outside the formulas must be equal to the letter; the formulas need only agree
  // under the sheets' new names.
  const same = (one: Parted, meant: Parted | undefined): boolean =>
    one.rest === meant?.rest && renamedFormulas(meant.said, one.said, map);
  if (got.length !== wanted.length || !got.every((one, at) => same(one, wanted[at]))) {
    yield 'its rules for colours are not the ones that stand';
  }
}

export const entryRulesReadBack: ReadBack = {
  kinds: ['rules'],
  // Once rulesChanged says yes, both kinds of rules are checked. The sheet's earlier text is not
  // used, because what is expected comes from the rail and not from the sheet as it was.
  sheet: ({ rail, map }, { name }, part) =>
    rulesChanged(rail, part)
      ? {
          cuts: { ruled: true },
          problems: (_was, now) =>
            [...ruleProblems(rail, part, now, map), ...colourProblems(rail, part, now, map)].map(
              phrase => `${name}: ${phrase}`,
            ),
        }
      : null,
};
