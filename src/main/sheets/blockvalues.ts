/**
 * What the cells of a block hold, for tools that go over very many of them: column by column in lists of plain numbers, where a
 * record for each cell of a long and wide list would not find room.
 */
import type { PlainCellValue } from '../../xlsx/numbers/types.ts';
import type { Area } from '../../xlsx/read/types.ts';

export type BlockValue = {
  readonly value: PlainCellValue;
  /** Its number is shown as a date. */
  readonly isDay: boolean;
};

const NOTHING = 0;
const KINDS: readonly PlainCellValue['kind'][] = ['blank', 'n', 's', 'b', 'e'];
/** Beside the kind of a number. */
const DAY = 8;

type Column = {
  /** The place of each cell's kind, by row. */
  readonly kinds: Uint8Array;
  /** Numbers, and truth values as 1 and 0. */
  readonly numbers: Float64Array;
  readonly texts: Map<number, string>;
};

export class BlockValues {
  readonly #area: Area;
  readonly #columns = new Map<number, Column>();

  constructor(area: Area) {
    this.#area = area;
  }

  put(row: number, col: number, { kind, v }: PlainCellValue, isDay: boolean): void {
    if (kind === 'blank') return;
    const { top, bottom } = this.#area;
    const height = bottom - top + 1;
    const column = this.#columns.get(col) ?? {
      kinds: new Uint8Array(height),
      numbers: new Float64Array(height),
      texts: new Map<number, string>(),
    };
    this.#columns.set(col, column);
    column.kinds[row - top] = KINDS.indexOf(kind) + (isDay ? DAY : 0);
    if (typeof v === 'string') column.texts.set(row - top, v);
    else column.numbers[row - top] = Number(v);
  }

  /** Undefined for a cell that holds nothing. */
  at(row: number, col: number): BlockValue | undefined {
    const column = this.#columns.get(col);
    const place = row - this.#area.top;
    const written = column?.kinds[place] ?? NOTHING;
    if (column === undefined || written === NOTHING) return undefined;
    const kind = KINDS[written % DAY]!;
    const number = column.numbers[place]!;
    const v = kind === 'n' ? number : kind === 'b' ? number === 1 : column.texts.get(place);
    return { value: { kind, v } as PlainCellValue, isDay: written >= DAY };
  }
}
