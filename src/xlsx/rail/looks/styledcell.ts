import { cellRef } from '../areas.ts';
import type { ValueEntry } from '../types/entries.ts';
import type { StyledCell } from '../types/questions.ts';

/** What cells of one sheet that went through the same have in common. */
export type StyledAlike = Omit<StyledCell, 'row' | 'col' | 'ref' | 'value'>;

/** How one cell looks. A column made bold has a hundred thousand, so what is alike is kept once for all of them. */
export class OneStyled implements StyledCell {
  readonly row: number;
  readonly col: number;
  readonly value: ValueEntry | null;
  readonly alike: StyledAlike;

  constructor(row: number, col: number, alike: StyledAlike, value: ValueEntry | null) {
    this.row = row;
    this.col = col;
    this.alike = alike;
    this.value = value;
  }

  get ref(): string {
    return this.value?.ref ?? cellRef(this.row, this.col);
  }

  get sheet(): StyledCell['sheet'] {
    return this.alike.sheet;
  }

  get part(): string {
    return this.alike.part;
  }

  get exists(): boolean {
    return this.alike.exists;
  }

  get originalS(): number | null {
    return this.alike.originalS;
  }

  get base(): number {
    return this.alike.base;
  }

  get need(): StyledCell['need'] {
    return this.alike.need;
  }

  get changes(): boolean {
    return this.alike.changes;
  }
}
