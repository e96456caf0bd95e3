/**
 * Formulas between the two ways to name cells: by letters and numbers, as a file has them, and by rows and columns
 * counted from the formula's own cell, as macros write them.
 *
 * Neither way guesses. A formula with a reference that is not read for certain has no answer: a whole row or column, one
 * past the sheet's edge, a sheet's name in quotes, anything in square brackets that is no distance.
 */
import { colName, colNumber, MAX_COL, MAX_ROW } from '../read/view.ts';

const WORD = '[\\p{L}\\p{N}_.]';
/** What may not follow a reference: then it is the beginning of a name, or of a function's. */
const END = '(?![\\p{L}\\p{N}_.(])';
const LINE = '(?:\\[(-?\\d+)\\]|(\\d+))?';

const BEFORE = new RegExp(WORD, 'u');
const TEXT = /"[^"]*(?:""[^"]*)*"/y;
const NAME = new RegExp(`[\\p{L}_]${WORD}*`, 'uy');

const CELL_R1C1 = new RegExp(`R${LINE}C${LINE}${END}`, 'iuy');
const LINE_R1C1 = new RegExp(`[RC]${LINE}${END}`, 'iuy');

const CELL_A1 = new RegExp(`(\\$?)([A-Z]{1,3})(\\$?)(\\d+)${END}`, 'iuy');
const LINES_A1 = /\$?(?:[A-Z]+:\$?[A-Z]+|\d+:\$?\d+)(?![\p{L}\p{N}_(])/iuy;

type Turned = { readonly end: number; readonly text: string } | null;

const matchAt = (pattern: RegExp, text: string, at: number): RegExpExecArray | null => {
  pattern.lastIndex = at;
  return pattern.exec(text);
};

/**
 * Copies a formula piece by piece. `reference` turns what stands at a place: undefined where nothing does, null where
 * the formula cannot be turned.
 */
function turned(formula: string, reference: (at: number) => Turned | undefined): string | null {
  let made = '';
  for (let at = 0; at < formula.length; ) {
    const isInWord = at > 0 && BEFORE.test(formula[at - 1]!);
    const found = isInWord ? undefined : reference(at);
    if (found === null) return null;
    if (found !== undefined) {
      // What a "!" follows is a sheet's name, and one like a cell's stands in quotes.
      if (formula[found.end] === '!') return null;
      made += found.text;
      at = found.end;
      continue;
    }
    const char = formula[at]!;
    const piece = char === '"' ? matchAt(TEXT, formula, at)?.[0] : (matchAt(NAME, formula, at)?.[0] ?? char);
    if (piece === undefined || piece === "'" || piece === '[') return null;
    made += piece;
    at += piece.length;
  }
  return made;
}

/** The formula as a file has it, for the cell it goes in; null when it is not turned for certain. */
export function r1c1ToA1(formula: string, row: number, col: number): string | null {
  return turned(formula, at => {
    const cell = matchAt(CELL_R1C1, formula, at);
    if (cell) {
      const [whole, downBy, rowNumber, rightBy, colNumber] = cell;
      const r = rowNumber === undefined ? row + Number(downBy ?? 0) : Number(rowNumber);
      const c = colNumber === undefined ? col + Number(rightBy ?? 0) : Number(colNumber);
      if (r < 1 || r > MAX_ROW || c < 1 || c > MAX_COL) return null;
      const letters = `${colNumber === undefined ? '' : '$'}${colName(c)}`;
      return { end: at + whole.length, text: `${letters}${rowNumber === undefined ? '' : '$'}${r}` };
    }
    // A whole row or column; and what names cells the other way is a name here.
    const isOther = matchAt(LINE_R1C1, formula, at) ?? matchAt(CELL_A1, formula, at) ?? matchAt(LINES_A1, formula, at);
    return isOther || formula[at] === '$' ? null : undefined;
  });
}

/** The formula as a macro writes it for the cell it goes in; null when it is not turned for certain. */
export function a1ToR1C1(formula: string, row: number, col: number): string | null {
  const part = (letter: string, fixed: string | undefined, line: number, from: number): string =>
    fixed ? `${letter}${line}` : line === from ? letter : `${letter}[${line - from}]`;
  return turned(formula, at => {
    const cell = matchAt(CELL_A1, formula, at);
    if (cell) {
      const [whole, colFixed, letters, rowFixed, digits] = cell;
      const [r, c] = [Number(digits), colNumber(letters!.toUpperCase())];
      if (r < 1 || r > MAX_ROW || c > MAX_COL) return null;
      return { end: at + whole.length, text: part('R', rowFixed, r, row) + part('C', colFixed, c, col) };
    }
    return matchAt(LINES_A1, formula, at) ? null : undefined;
  });
}
