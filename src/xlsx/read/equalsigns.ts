/**
 * Formulas that begin with an equals sign, as a person types them. A file has none there, but scripts write it, after the
 * format's own published examples among others, and Excel reads over it. Whoever reads and changes such a part has it
 * without, and so it goes back to the file once it is changed.
 */

import { rootTag } from './tags.ts';

const HAVE_FORMULAS: ReadonlySet<string> = new Set(['worksheet', 'workbook', 'table']);

const SIGNED = /(<(?:f|formula[12]?|definedName|calculatedColumnFormula|totalsRowFormula)(?:\s[^<>]*)?>\s*)=/g;

/** Whether the first formula over several cells begins with the sign. A longer text is looked for in a slower way. */
function hasSignedArray(text: string): boolean {
  const at = text.indexOf('f t="a');
  return at >= 0 && text[text.indexOf('>', at) + 1] === '=';
}

/** The part without these signs; null for one that has none. */
export function withoutSigns(text: string): string | null {
  if (!HAVE_FORMULAS.has(rootTag(text)?.name ?? '')) return null;
  // Of a sheet's cells, which may be very many, plain formulas tell that there are any, or the first over several cells. The
  // engine looks for a text by its first letter, and "<" stands everywhere.
  const around = text.lastIndexOf('</sheetData>');
  if (!text.includes('>=', around) && !(around >= 0 && (text.includes('f>=') || hasSignedArray(text)))) return null;
  const plain = text.replace(SIGNED, '$1');
  return plain === text ? null : plain;
}
