/**
 * Formulas without an answer. Excel stores one beside each; a script that fills in a workbook of Excel's, or says that it is
 * Excel, often leaves it out, and Excel works these out as it opens the file, whatever else the workbook says.
 */

/**
 * How a formula ends that has none: its cell ends too, or there is room for an answer and nothing in it. Texts this short are
 * looked for in the quickest way.
 */
const ENDS = ['f></', 'f><v/', 'f><v><'];
const BARE = /<\/(\w+:)?f>(?:<\1v(?:\s*\/>|><\/\1v>))?<\/\1c>/;

/** An empty text is an answer, and said to be one. */
const IS_TEXT = /\st\s*=\s*["']str["']/;

/** Of formulas that come to an empty text, so many are looked at. */
const LOOKED_AT = 20;
const NEARBY = 40;

/** Whether a part, as its bytes, has a formula without an answer. Hardly anything else is written so. */
export function hasUnanswered(entry: string, content: Uint8Array): boolean {
  if (!/\.xml$/i.test(entry)) return false;
  const bytes = Buffer.from(content.buffer, content.byteOffset, content.byteLength);
  return ENDS.some(end => {
    let looked = 0;
    for (let at = bytes.indexOf(end); at >= 0 && looked < LOOKED_AT; at = bytes.indexOf(end, at + 1)) {
      if (!BARE.test(bytes.toString('latin1', Math.max(0, at - NEARBY), at + NEARBY))) continue;
      looked++;
      // Back over "</f" and the formula's own tag to that of its cell.
      const close = bytes.lastIndexOf('<', at);
      const cell = bytes.lastIndexOf('<', bytes.lastIndexOf('<', close - 1) - 1);
      if (!IS_TEXT.test(bytes.toString('latin1', cell, close))) return true;
    }
    return false;
  });
}
