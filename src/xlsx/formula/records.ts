/**
 * The formulas of a sheet's cells as they are kept: there may be hundreds of thousands, in several states of the sheet at
 * once. Nearly all are plain ones, which have a cell and a text and nothing else to say.
 */
import { colName } from '../read/view.ts';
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
    return `${colName(this.col)}${this.row}`;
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

/** A formula that belongs to no run of shared ones. */
export const formulaAlone = (record: FormulaRecord): FormulaRecord =>
  new Formula(record.row, record.col, record.text, { ...saidOf(record), t: 'normal' });
