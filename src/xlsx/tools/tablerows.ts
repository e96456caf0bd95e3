/** What a table's part says of its rows: how far it reaches, and what each new one of them holds. */
import { bothCorners } from '../read/areas.ts';
import { attr, decodeText, findTag, flagAttr, items, region } from '../read/tags.ts';
import type { Area } from '../read/types.ts';
import { applySplices, attrValueSpan } from '../write/splice.ts';

/** A formula that Excel puts in each row of a column. Its references are those of the first row under the headings. */
export type ColumnFormula = {
  /** The column's place in the table, from 0. */
  readonly at: number;
  readonly text: string;
  /** It is entered as an array formula in each cell. */
  readonly array: boolean;
};

export function columnFormulas(text: string): readonly ColumnFormula[] {
  if (!text.includes('calculatedColumnFormula')) return [];
  return items(text, 'tableColumn').flatMap(({ start, end }, at) => {
    const own = region(text, 'calculatedColumnFormula', start, end);
    const formula = own && decodeText(text.slice(own.start, own.end));
    return formula ? { at, text: formula, array: flagAttr(own.tag, 'array') } : [];
  });
}

/** A table's text with the table, and the sift it has, on another block. It has no totals. */
export function withTableArea(text: string, area: Area): string {
  const ref = bothCorners(area);
  const splices = ['table', 'autoFilter'].flatMap(local => {
    const tag = findTag(text, local);
    const span = tag && attr(tag, 'ref') !== ref ? attrValueSpan(text, tag.start, tag.end, 'ref') : null;
    return span ? { at: span[0], end: span[1], insert: ref } : [];
  });
  return splices.length === 0 ? text : applySplices(text, splices, 'table');
}
