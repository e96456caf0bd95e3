/** Variables: what each kind holds before it is given a value, and what it makes of one. */
import { Sheet } from './book.ts';
import { Lines, Range } from './cells.ts';
import { XlObject } from './objects.ts';
import type { MacroMemory, MacroValue, MacroVariable, MacroVariables, VariableKind } from './types.ts';
import {
  asKind,
  EMPTY,
  isObj,
  mismatch,
  NOTHING,
  NotDone,
  num,
  plain,
  toBool,
  toNum,
  toStr,
  VbaError,
} from './values.ts';

export type Slot = MacroVariable & {
  /** The caller's variable that a parameter stands for, when it is of another kind. */
  readonly of?: Slot;
};

export const DEFAULTS: { readonly [K in VariableKind]: MacroValue } = {
  variant: EMPTY,
  integer: num(0, 'Integer'),
  long: num(0, 'Long'),
  double: num(0, 'Double'),
  string: '',
  boolean: false,
  range: NOTHING,
  object: NOTHING,
  worksheet: NOTHING,
};

export const slotOf = (kind: VariableKind, value: MacroValue = DEFAULTS[kind], constant = false): Slot => ({
  value,
  kind,
  constant,
});

export const valueIn = (slot: Slot): MacroValue => (slot.of === undefined ? slot.value : valueIn(slot.of));

const fits = (kind: VariableKind, value: MacroValue): boolean =>
  kind === 'range'
    ? value instanceof Range || value instanceof Lines
    : kind === 'worksheet'
      ? value instanceof Sheet
      : isObj(value);

export const holdsObjects = (kind: VariableKind): boolean =>
  kind === 'range' || kind === 'object' || kind === 'worksheet';

/** A value as a variable of a kind holds it; `set` when it is given with Set. */
export function coerce(value: MacroValue, kind: VariableKind, set: boolean): MacroValue {
  if (holdsObjects(kind)) {
    if (!set) throw new VbaError(91, 'Object variable or With block variable not set');
    if (value !== NOTHING && !fits(kind, value)) throw mismatch();
    return value;
  }
  if (set) {
    if (kind !== 'variant') throw mismatch();
    if (value !== NOTHING && !isObj(value)) throw objectRequired();
    return value;
  }
  const held = plain(value);
  switch (kind) {
    case 'integer':
      return asKind(toNum(held).v, 'Integer');
    case 'long':
      return asKind(toNum(held).v, 'Long');
    case 'double':
      return asKind(toNum(held).v, 'Double');
    case 'string':
      return toStr(held);
    case 'boolean':
      return toBool(held);
    default:
      return held;
  }
}

export const objectRequired = (): VbaError => new VbaError(424, 'Object required');

export function give(slot: Slot, value: MacroValue, set: boolean): void {
  if (slot.constant) throw new NotDone('giving a constant a value');
  if (!set) {
    const held = valueIn(slot);
    if (isObj(held) && held !== LEFT_OUT) {
      // A variable for cells hands on what it is given to the cells it holds.
      if (holdsObjects(slot.kind)) {
        held.set('Value', value);
        return;
      }
      throw new NotDone('giving a value to a variable that holds an object is not run by this app yet');
    }
  }
  const own = coerce(value, slot.kind, set);
  if (slot.of === undefined) slot.value = own;
  else give(slot.of, own, set);
}

/** What an optional Variant holds that was given nothing: no more than that can be told of it. */
class LeftOut extends XlObject {
  readonly kind = 'value that was left out';
}

export const LEFT_OUT = new LeftOut();

// ---- Between runs -----------------------------------------------------------------------------------------------------

/** What a variable holds of a run that is over: what its cells are now cannot be known. */
class Earlier extends XlObject {
  readonly kind = 'object kept from an earlier run';
}

export const EARLIER = new Earlier();

export type Variables = Map<string, Slot>;

/** A run's own copy of what was kept. */
export type Memory = { readonly modules: Map<string, Variables>; readonly statics: Map<string, Variables> };

const copied = (kept: ReadonlyMap<string, MacroVariables> | undefined): Map<string, Variables> =>
  new Map(
    Array.from(kept ?? [], ([key, variables]) => [
      key,
      new Map(Array.from(variables, ([name, slot]) => [name, { ...slot }])),
    ]),
  );

export const memoryOf = (kept: MacroMemory | null | undefined): Memory => ({
  modules: copied(kept?.modules),
  statics: copied(kept?.statics),
});

const rememberedFrom = (held: ReadonlyMap<string, Variables>): Map<string, MacroVariables> =>
  new Map(
    Array.from(held, ([key, variables]) => [
      key,
      new Map(
        Array.from(variables, ([name, { value, kind, constant }]): [string, MacroVariable] => [
          name,
          { value: isObj(value) ? EARLIER : value, kind, constant },
        ]),
      ),
    ]),
  );

export const remembered = ({ modules, statics }: Memory): MacroMemory => ({
  modules: rememberedFrom(modules),
  statics: rememberedFrom(statics),
});
