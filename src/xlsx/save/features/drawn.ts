/**
 * What charts draw and shapes show since those cells went elsewhere, read back: each formula that followed says what it is to
 * say, and nothing else of its part changed with it. So do the sparklines of a sheet. Every other comparison then goes by the parts as they so read.
 */
import { framed } from '../../rail/frame.ts';
import { standing } from '../../rail/state.ts';
import { renamedFormulas } from '../cells.ts';
import { stripped } from '../claims.ts';
import {
  CHART_FORMULAS,
  DRAWING_TYPES,
  elementsOf,
  formulaTexts,
  linkTexts,
  type Parted,
  parted,
  without,
} from '../text.ts';
import type { BookCheck, ReadBack } from '../types.ts';

const saidIn = (text: string, type: string | null): Parted =>
  parted(
    text,
    DRAWING_TYPES.has(type) ? linkTexts(text).filter(link => link.text !== '') : formulaTexts(text, CHART_FORMULAS),
  );

/** Whether a saved chart draws what it is to draw, under the names that the sheets have now. */
function isSaved({ before, after, claims, map, typeOf }: BookCheck, part: string): boolean {
  if (DRAWING_TYPES.has(typeOf(part)) || !after.has(part)) return true;
  const [was, now] = [before, after].map(side => saidIn(stripped(claims, side, part), typeOf(part)).said);
  return renamedFormulas(was!, now!, map);
}

/** A sheet's groups of sparklines, and all else of it but for the list that may come or go with them. */
function sparklinesIn(text: string): { readonly groups: readonly string[]; readonly rest: string } {
  const others = elementsOf(text, 'ext').filter(one => !one.text.includes('sparklineGroups'));
  return {
    groups: elementsOf(text, 'sparklineGroup').map(one => one.text),
    rest: [without(text, 'extLst'), ...others.map(one => one.text)].join('\n'),
  };
}

export const drawnReadBack: ReadBack = {
  kinds: ['drawn', 'sparklines'],
  parts: check => [
    ...[...Map.groupBy(standing(check.rail, 'drawn'), ({ target }) => target)].flatMap(([part, entries]) => {
      const type = check.typeOf(part);
      const [was, now] = [framed(check.rail, part), check.before.text(part)].map(text => saidIn(text, type));
      const wanted = was!.said.map((text, at) => entries.find(entry => entry.at === at)?.text ?? text);
      const isSaid = was!.rest === now!.rest && JSON.stringify(wanted) === JSON.stringify(now!.said);
      return isSaid && isSaved(check, part) ? [] : [`${part} does not draw the cells that it should`];
    }),
    ...standing(check.rail, 'sparklines').flatMap(({ part, groups }) => {
      const [was, now] = [framed(check.rail, part), check.before.text(part)].map(sparklinesIn);
      const isSaid = was!.rest === now!.rest && JSON.stringify(now!.groups) === JSON.stringify(groups);
      return isSaid ? [] : [`${part} does not have the sparklines that it should`];
    }),
  ],
};
