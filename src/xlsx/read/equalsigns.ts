/**
 * Formulas that begin with an equals sign, as a person types them. A file has none there, but scripts write it, after the
 * format's own published examples among others, and Excel reads over it. Whoever reads and changes such a part has it
 * without, and so it goes back to the file once it is changed.
 */

import { rootTag } from './tags.ts';

const HAVE_FORMULAS: ReadonlySet<string> = new Set(['worksheet', 'workbook', 'table']);

const SIGNED = /(<(?:f|formula[12]?|definedName|calculatedColumnFormula|totalsRowFormula)(?:\s[^<>]*)?>\s*)=+/g;

/** Whether one of a sheet's formulas begins with the sign. The engine finds a text by its first letter, and "<" is everywhere. */
function hasSigned(text: string): boolean {
  if (text.includes('f>=')) return true;
  for (let at = text.indexOf('f '); at >= 0; at = text.indexOf('f ', at + 2)) {
    if (text[at - 1] === '<' && text[text.indexOf('>', at) + 1] === '=') return true;
  }
  return false;
}

/** The part without these signs; null for one that has none. */
export function withoutSigns(text: string): string | null {
  if (!HAVE_FORMULAS.has(rootTag(text)?.name ?? '')) return null;
  const around = text.lastIndexOf('</sheetData>');
  if (!text.includes('>=', around) && !(around >= 0 && hasSigned(text))) return null;
  const plain = text.replace(SIGNED, '$1');
  return plain === text ? null : plain;
}
