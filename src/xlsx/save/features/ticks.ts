/**
 * Tick boxes read back: a look draws one only where the workbook's feature bags say so of the number in it. What gives the
 * looks is read with every cell; here stand the bags made for a workbook's first tick box.
 */
import { ticksUsed } from '../../rail/features/ticks.ts';
import { readRels, relatedPart } from '../../read/workbook.ts';
import { BAG_PART, BAG_REL, BAG_TYPE, FIRST_BAGS, tickComplements } from '../../write/ticks.ts';
import { mentions } from '../claims.ts';
import type { BookCheck, ReadBack, Side } from '../types.ts';

/** The numbers that mean a tick box in a workbook. */
export function tickNumbers({ book, text }: Side): ReadonlySet<number> {
  const part = relatedPart(book.pkg, readRels(book.pkg, book.workbookPart), BAG_REL);
  return part === null ? new Set() : tickComplements(text(part));
}

const made = ({ rail, opened, changed }: BookCheck): boolean =>
  Boolean(changed.get(BAG_PART)) && !opened.has(BAG_PART) && ticksUsed(rail);

export const ticksReadBack: ReadBack = {
  kinds: [],
  claims: check =>
    made(check)
      ? { words: "naming the tick boxes' bags", makes: [BAG_PART], relations: [BAG_REL], declares: [BAG_PART] }
      : null,
  parts: check => {
    if (!made(check)) return [];
    const problems: string[] = [];
    const { named, declared } = mentions(check.after, BAG_PART, BAG_REL, BAG_TYPE);
    if (check.after.text(BAG_PART) !== FIRST_BAGS) {
      problems.push("the tick boxes' feature bags are not the ones Excel writes");
    }
    if (named !== 1) problems.push("the workbook does not name the tick boxes' bags");
    if (declared !== 1) problems.push("the tick boxes' bags are there, and not declared");
    return problems;
  },
};
