/** A sheet's entry rules, read back. */
import { rulesChanged, rulesNow } from '../../rail/features/entryrules.ts';
import type { RailState } from '../../rail/types.ts';
import { NUMERIC, rulesOf } from '../../tools/entryrules.ts';
import type { EntryRule } from '../../tools/types.ts';
import type { RenameMap } from '../../write/types.ts';
import { renamedFormula } from '../cells.ts';
import { refOfArea } from '../text.ts';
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

function* ruleProblems(rail: RailState, part: string, now: string, map: RenameMap): Generator<string> {
  const wanted = rulesNow(rail, part).filter(rule => !rule.ext && (rule.areas.length > 0 || rule.unchanged));
  const got = rulesOf(now).filter(rule => !rule.ext);
  if (got.length !== wanted.length) {
    yield `it has ${got.length} entry rules, and should have ${wanted.length}`;
    return;
  }
  for (const [at, rule] of got.entries()) {
    const meant = wanted[at]!;
    const formulas = boundsOf(rule);
    const same =
      ruleSays(rule) === ruleSays(meant) && boundsOf(meant).every((one, i) => renamedFormula(one, formulas[i]!, map));
    if (!same) yield `its entry rule on ${rule.areas.map(refOfArea).join(' ')} is not the one made`;
  }
}

export const entryRulesReadBack: ReadBack = {
  kinds: ['rules'],
  sheet: ({ rail, map }, { name }, part) =>
    rulesChanged(rail, part)
      ? {
          cuts: { ruled: true },
          problems: (_was, now) => [...ruleProblems(rail, part, now, map)].map(phrase => `${name}: ${phrase}`),
        }
      : null,
};
