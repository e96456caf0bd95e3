/** Sheets, defined names and tables found by name, case set aside. */
import { parse, walk } from '../formula/parser.ts';
import type { DefinedName, ModelName, SheetKey, TableRecord } from '../formula/types.ts';
import type { CalcState } from './types.ts';

/** -1 for a name no sheet has; of an opened and an added sheet with the same name, the added one. */
export function sheetIndex(state: Pick<CalcState, 'sheets'>, name: string): SheetKey {
  const wanted = name.toLowerCase();
  let found: SheetKey = -1;
  let added = false;
  for (const sheet of state.sheets) {
    if (sheet.name.toLowerCase() !== wanted) continue;
    const isAdded = typeof sheet.index === 'string';
    if (found === -1 || (isAdded && !added)) {
      found = sheet.index;
      added = isAdded;
    }
  }
  return found;
}

/** The name local to the sheet, else the workbook's own, else null. */
export function nameAt(state: CalcState, name: string, scope: SheetKey): ModelName | null {
  const definitions = state.names.get(name.toLowerCase());
  if (definitions === undefined) return null;
  const found = definitions.find(each => each.scope === scope) ?? definitions.find(each => each.scope === -1);
  return found === undefined ? null : readName(state, found);
}

function readName(state: CalcState, definition: DefinedName): ModelName {
  const known = state.namesRead.get(definition);
  if (known !== undefined) return known;
  const parsed = parse(definition.text);
  let relative = false;
  if (parsed.ok) {
    walk(parsed.ast, node => {
      if (node.t !== 'ref') return;
      const { abs } = node;
      if (!(abs.top && abs.left && abs.bottom && abs.right)) relative = true;
    });
  }
  const read = { ...definition, parsed, relative };
  state.namesRead.set(definition, read);
  return read;
}

export function tableNamed(state: CalcState, name: string): TableRecord | null {
  const wanted = name.toLowerCase();
  for (const table of state.tables) {
    if (table.displayName.toLowerCase() === wanted || table.name.toLowerCase() === wanted) return table;
  }
  return null;
}

export function tableAt(state: CalcState, sheet: SheetKey, row: number, col: number): TableRecord | null {
  for (const table of state.tables) {
    const { area } = table;
    if (table.sheet !== sheet) continue;
    if (row >= area.top && row <= area.bottom && col >= area.left && col <= area.right) return table;
  }
  return null;
}
