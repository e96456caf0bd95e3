/** Tables that took in rows, read back: each reaches as far as it should, with its sift, and says all else that it did. */
import { standing } from '../../rail/state.ts';
import { attr, findTag } from '../../read/tags.ts';
import { refOfArea, withoutAttribute } from '../text.ts';
import type { BookCheck, ReadBack } from '../types.ts';

/** A table's text without how far it and its sift reach. */
const lessRef = (text: string): string => withoutAttribute(text, ['table', 'autoFilter'], 'ref');

const grown = ({ rail, gone }: BookCheck) =>
  standing(rail, 'table').filter(({ target, part }) => !gone.has(target) && !gone.has(part));

export const tableRowsReadBack: ReadBack = {
  kinds: ['table'],
  claims: check => {
    const strips = new Map(grown(check).map(({ target }) => [target, lessRef] as const));
    return strips.size === 0 ? null : { words: 'the rows it took in', strips };
  },
  book: check =>
    grown(check).flatMap(({ target, area }) => {
      const text = check.after.has(target) ? check.after.text(target) : '';
      const wanted = refOfArea(area);
      const filter = findTag(text, 'autoFilter');
      if (attr(findTag(text, 'table'), 'ref') !== wanted) return [`${target} does not reach over ${wanted}`];
      return filter && attr(filter, 'ref') !== wanted ? [`${target}: its sift does not reach over ${wanted}`] : [];
    }),
};
