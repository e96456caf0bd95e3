/** Saved cases read back: those that are meant, and every case that nobody touched as it was to the letter. */
import { casesSetOn, scenariosNow } from '../../rail/features/scenarios.ts';
import { readScenarios } from '../../tools/scenarios.ts';
import type { ScenarioSet } from '../../tools/types.ts';
import { elementText, withElement } from '../../write/sheetxml.ts';
import { elementsOf } from '../text.ts';
import type { ReadBack, SheetClaims } from '../types.ts';

/** Each case of a sheet as its text has it, by what it says. */
function casesIn(sheet: string): ReadonlyMap<string, string> {
  const { list } = readScenarios(sheet) ?? { list: [] };
  const texts = elementsOf(elementText(sheet, 'scenarios') ?? '', 'scenario');
  return new Map(list.map((one, at) => [JSON.stringify(one), texts[at]?.text ?? '']));
}

function problemsOf(name: string, wanted: ScenarioSet | null, was: string, now: string): string[] {
  const problems: string[] = [];
  if (JSON.stringify(readScenarios(now)) !== JSON.stringify(wanted)) {
    problems.push(`${name}: its saved cases are not the ones set here`);
  }
  const before = casesIn(was);
  const changed = [...casesIn(now)].some(([said, text]) => before.has(said) && before.get(said) !== text);
  if (changed) problems.push(`${name}: a saved case the changes did not touch changed`);
  return problems;
}

export const scenariosReadBack: ReadBack = {
  kinds: ['scenarios', 'scenarios-shown'],
  sheet: ({ rail }, { name }, part): SheetClaims | null => {
    const sheet = casesSetOn(rail, part);
    if (sheet === null) return null;
    return {
      strip: text => withElement(text, 'scenarios', null),
      problems: (was, now) => problemsOf(name, scenariosNow(rail, sheet), was, now),
    };
  },
};
