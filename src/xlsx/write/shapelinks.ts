/** The cells whose texts shapes show: `textlink="Costs!$C$2"`, in the drawings of sheets and of charts. */
import { findTag, findTags, numberAttr } from '../read/tags.ts';
import type { Splice } from '../read/types.ts';
import { applySplices, attrValueSpan, valueAt } from './splice.ts';
import type { FormulaRewrite } from './types.ts';

export const DRAWING_TYPES: ReadonlySet<string | null> = new Set([
  'application/vnd.openxmlformats-officedocument.drawing+xml',
  'application/vnd.openxmlformats-officedocument.drawingml.chartshapes+xml',
]);

/** A shape's link, and the shape's number. */
type ShapeLink = { readonly id: number; readonly formula: string; readonly from: number; readonly to: number };

export function shapeLinks(text: string): readonly ShapeLink[] {
  // Excel writes an empty one on every shape.
  if (!/\stextlink\s*=\s*(?:"[^"]|'[^'])/.test(text)) return [];
  return findTags(text, 'sp').flatMap(shape => {
    const formula = shape.attrs.get('textlink');
    const span = formula ? attrValueSpan(text, shape.start, shape.end, 'textlink') : null;
    const id = numberAttr(findTag(text, 'cNvPr', shape.end), 'id') ?? 0;
    return span === null ? [] : [{ id, formula: formula!, from: span[0], to: span[1] }];
  });
}

/** A drawing with its shapes' links rewritten. */
export function rewrittenLinks(text: string, rewrite: (formula: string) => Pick<FormulaRewrite, 'text'>): string {
  const splices = shapeLinks(text).flatMap(({ formula, from, to }): Splice[] => {
    const now = rewrite(formula).text;
    return now === formula ? [] : [{ at: from, end: to, insert: valueAt(text, from, now) }];
  });
  return splices.length === 0 ? text : applySplices(text, splices, 'link');
}
