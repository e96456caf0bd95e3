/** Sheets and defined names found by name, case set aside. */
import { parse, walk } from '../formula/parser.ts';
import type { DefinedName, ModelName, SheetKey } from '../formula/types.ts';
import { keyOfPlace } from '../read/sheetplaces.ts';
import type { CalcState } from './types.ts';

/** Sheets by their names in lower case; of an opened and an added sheet with the same name, the added one. */
export function sheetNames(sheets: CalcState['sheets']): ReadonlyMap<string, SheetKey> {
  const names = new Map<string, SheetKey>();
  for (const { name, index } of sheets) {
    const before = names.get(name.toLowerCase());
    if (before === undefined || (typeof index === 'string' && typeof before === 'number')) {
      names.set(name.toLowerCase(), index);
    }
  }
  return names;
}

/** The workbook's names by their name in lower case, those of sheets added since among them. */
export function scopedNames(
  names: ReadonlyMap<string, readonly DefinedName[]>,
  opened: number,
): ReadonlyMap<string, readonly DefinedName<SheetKey>[]> {
  const ofAdded = ({ scope }: DefinedName): boolean => scope >= opened;
  return new Map(
    Array.from(names, ([name, list]) => [
      name,
      list.some(ofAdded) ? list.map(one => ({ ...one, scope: keyOfPlace(one.scope, opened) })) : list,
    ]),
  );
}

/** -1 for a name no sheet has. */
export function sheetIndex(state: CalcState, name: string): SheetKey {
  return state.sheetNames.get(name.toLowerCase()) ?? -1;
}

/** A run of sheets from one to another, both among them; null where one of the two stands nowhere. */
export function sheetsBetween(
  { options, sheets }: CalcState,
  from: SheetKey,
  to: SheetKey,
): readonly SheetKey[] | null {
  // A formula that was typed over may name a sheet that is gone since.
  const asOpened = sheets.map(({ index }) => index);
  return sheetsFrom(options.order ?? asOpened, from, to) ?? sheetsFrom(asOpened, from, to);
}

/** A run of sheets among some in any order, both its ends among them; null where one of the two is not there. */
export function sheetsFrom(order: readonly SheetKey[], from: SheetKey, to: SheetKey): readonly SheetKey[] | null {
  const [first, last] = [order.indexOf(from), order.indexOf(to)].toSorted((a, b) => a - b) as [number, number];
  return first < 0 ? null : order.slice(first, last + 1);
}

/** The name local to the sheet, else the workbook's own, else null. */
export function nameAt(state: CalcState, name: string, scope: SheetKey): ModelName | null {
  const definitions = state.names.get(name.toLowerCase());
  if (definitions === undefined) return null;
  const found = definitions.find(each => each.scope === scope) ?? definitions.find(each => each.scope === -1);
  return found === undefined ? null : readName(state, found);
}

function readName(state: CalcState, definition: DefinedName<SheetKey>): ModelName {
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
