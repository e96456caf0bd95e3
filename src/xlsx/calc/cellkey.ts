import type { CellKey, SheetCell } from './types.ts';

/** The cell that a key names: its sheet, one of the file or one added since, then its row and its column. */
export function cellOfKey(key: CellKey): SheetCell {
  const [name = '', row, col] = key.split(':');
  const sheet = name.startsWith('n') ? (name as `n${number}`) : Number(name);
  return { sheet, row: Number(row), col: Number(col) };
}
