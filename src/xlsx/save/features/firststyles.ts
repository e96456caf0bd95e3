/**
 * The stylesheet made for a workbook without one, read back: it is named and declared, and a cell that nobody formatted
 * looks as it did. What was added to it is read with every other stylesheet's.
 */
import { readStyles } from '../../read/styles.ts';
import { findTag } from '../../read/tags.ts';
import { STYLES_TYPE } from '../../write/firststyles.ts';
import { relationshipType } from '../../write/namespaces.ts';
import { mentions } from '../claims.ts';
import type { BookCheck, ReadBack } from '../types.ts';

/**
 * A part counts as made here only if the rail names it, the opened file lacks it, and the changes
 * hold content for it. In any other case both the claims and the check below have nothing to say.
 */
const madeIn = ({ rail: { stylesPart }, opened, changed }: BookCheck): string | null =>
  stylesPart !== null && !opened.has(stylesPart) && changed.get(stylesPart) ? stylesPart : null;

/**
 * The type is worked out from the root tag of the opened workbook, so what is claimed and what is
 * later looked for are the same relationship.
 */
const relationIn = ({ opened }: BookCheck): string =>
  relationshipType(findTag(opened.text(opened.book.workbookPart), 'workbook'), 'styles');

export const firstStylesReadBack: ReadBack = {
  kinds: [],
  claims: check => {
    const part = madeIn(check);
    return part === null
      ? null
      : { words: 'naming its stylesheet', makes: [part], relations: [relationIn(check)], declares: [part] };
  },
  parts: check => {
    const part = madeIn(check);
    if (part === null) return [];
    const problems: string[] = [];
    // Each count must be exactly one: a stylesheet named twice is as wrong as one not named.
    const { named, declared } = mentions(check.after, part, relationIn(check), STYLES_TYPE);
    if (named !== 1) problems.push('the workbook does not name its new stylesheet');
    if (declared !== 1) problems.push('the new stylesheet is there, and not declared');
    const { fonts, fills, borders, xfs } = readStyles(check.after.text(part));
    // The first format matters because a cell without a style of its own takes format 0, which
    // here must point to font, fill and border 0.
    const [font, fill, border, format] = [fonts[0], fills[0], borders[0], xfs[0]];
    // Anything missing fails instead of passing: no font and no fill join to ",,,", and an absent
    // border is replaced by an object with a true side, since an empty one would satisfy every().
    const plain =
      [font?.name, font?.size, font?.bold, fill?.type].join() === 'Calibri,11,false,none' &&
      Object.values(border ?? { none: true }).every(side => !side) &&
      [format?.numFmtId, format?.fontId, format?.fillId, format?.borderId].join() === '0,0,0,0';
    if (!plain) problems.push("the new stylesheet's first format is not the usual one");
    return problems;
  },
};
