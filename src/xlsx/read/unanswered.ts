/**
 * Formulas without an answer. Excel stores one beside each; a script that fills in a workbook of Excel's often leaves it out,
 * and Excel works these out as it opens the file, whatever else the workbook says.
 */

/** The end of a formula after which its cell ends, whatever its prefix. */
const BARE = /<\/(\w+:)?f><\/\1c>/;
const NEARBY = 40;

/** Whether a part, as its bytes, has a formula without an answer. Hardly anything else is written so, and it is read once. */
export function hasUnanswered(entry: string, content: Uint8Array): boolean {
  if (!/\.xml$/i.test(entry)) return false;
  const bytes = Buffer.from(content.buffer, content.byteOffset, content.byteLength);
  for (let at = bytes.indexOf('f></'); at >= 0; at = bytes.indexOf('f></', at + 1)) {
    if (BARE.test(bytes.toString('latin1', Math.max(0, at - NEARBY), at + NEARBY))) return true;
  }
  return false;
}
