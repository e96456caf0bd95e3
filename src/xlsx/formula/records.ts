/**
 * The formulas of a sheet's cells as they are kept: there may be hundreds of thousands, in several states of the sheet at
 * once. Nearly all are plain ones, which have a cell and a text and nothing else to say.
 */
import { packedNumbers, unpackedNumbers } from '../read/packednumbers.ts';
import { decodeText } from '../read/tags.ts';
import { cellRef } from '../read/view.ts';
import { apart, Recent } from './recent.ts';
import type { FormulaInPart, FormulaRecord } from './types.ts';

export type FormulaSaid = Omit<FormulaRecord, 'row' | 'col' | 'ref' | 'text'>;

export const PLAIN: FormulaSaid = { t: 'normal', area: null, si: null, ca: false, dt: null, attrs: null };

class Formula implements FormulaRecord {
  readonly row: number;
  readonly col: number;
  readonly text: string;
  readonly said: FormulaSaid;

  constructor(row: number, col: number, text: string, said: FormulaSaid) {
    this.row = row;
    this.col = col;
    this.text = text;
    this.said = said;
  }

  get ref(): string {
    return cellRef(this.row, this.col);
  }

  get t(): string {
    return this.said.t;
  }

  get area(): FormulaRecord['area'] {
    return this.said.area;
  }

  get si(): string | null {
    return this.said.si;
  }

  get ca(): boolean {
    return this.said.ca;
  }

  get dt(): FormulaRecord['dt'] {
    return this.said.dt;
  }

  get attrs(): FormulaRecord['attrs'] {
    return this.said.attrs;
  }
}

class PartFormula extends Formula implements FormulaInPart {
  readonly from: number;
  readonly to: number;

  constructor(row: number, col: number, text: string, said: FormulaSaid, from: number, to: number) {
    super(row, col, text, said);
    this.from = from;
    this.to = to;
  }
}

const saidOf = (record: FormulaRecord): FormulaSaid => (record instanceof Formula ? record.said : record);

export const formulaInPart = (
  row: number,
  col: number,
  text: string,
  said: FormulaSaid,
  from: number,
  to: number,
): FormulaInPart => new PartFormula(row, col, text, said, from, to);

/** A formula in another cell, or with another text. */
export const formulaAs = (record: FormulaRecord, row: number, col: number, text: string): FormulaRecord =>
  new Formula(row, col, text, saidOf(record));

/** Where each stands and how long it is written, what it says, and the first that has its text. */
const LISTS = 6;

/** The formulas of a part kept small while nobody reads them; given the part's text, they are made again. */
export function packedFormulas(formulas: readonly FormulaInPart[]): (text: string) => FormulaInPart[] {
  const says = new Map<FormulaSaid, number>();
  const texts = new Recent<number>();
  const lists = Array.from({ length: LISTS }, () => new Int32Array(formulas.length));
  const [rows, cols, places, sizes, said, same] = lists as [
    Int32Array,
    Int32Array,
    Int32Array,
    Int32Array,
    Int32Array,
    Int32Array,
  ];
  for (const [at, formula] of formulas.entries()) {
    const own = saidOf(formula);
    if (!says.has(own)) says.set(own, says.size);
    rows[at] = formula.row;
    cols[at] = formula.col;
    places[at] = formula.from;
    sizes[at] = formula.to - formula.from;
    said[at] = says.get(own)!;
    const known = texts.get(formula.text);
    same[at] = known ?? at;
    if (known === undefined) texts.set(formula.text, at);
  }
  return formulasFrom(packedNumbers(lists), [...says.keys()]);
}

const formulasFrom =
  (packed: Uint8Array, says: readonly FormulaSaid[]) =>
  (text: string): FormulaInPart[] => {
    const [rows, cols, places, sizes, said, same] = unpackedNumbers(packed, LISTS);
    const formulas: FormulaInPart[] = [];
    for (let at = 0; at < rows!.length; at++) {
      const from = places![at]!;
      const to = from + sizes![at]!;
      const first = formulas[same![at]!];
      const content = first === undefined ? decodeText(apart(text.slice(from, to))) : first.text;
      formulas.push(new PartFormula(rows![at]!, cols![at]!, content, says[said![at]!]!, from, to));
    }
    return formulas;
  };
