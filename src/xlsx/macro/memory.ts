/**
 * What a project's variables keep from run to run, as a text: so a run made again, after a crash, can start from
 * the variables it started from. The text may come from a file that anybody wrote, so nothing about it is believed.
 */
import type { MacroMemory, MacroValue, MacroVariable, MacroVariables, VariableKind } from './types.ts';
import { EMPTY, isNum, isObj, NOTHING, num } from './values.ts';
import { DEFAULTS, EARLIER } from './variables.ts';

/** [name, kind, value, and 1 for a constant] */
type Remembered = readonly [name: string, kind: string, value: unknown, constant: number];

function textValue(value: MacroValue): unknown {
  if (isObj(value)) return ['object'];
  if (isNum(value)) return [value.vt, String(value.v), ...(value.variant ? [1] : [])];
  return value === EMPTY ? ['Empty'] : value === NOTHING ? ['Nothing'] : value;
}

const listed = (held: MacroMemory['modules']): unknown =>
  Array.from(held, ([key, variables]) => [
    key,
    Array.from(
      variables,
      ([name, { kind, value, constant }]): Remembered => [name, kind, textValue(value), Number(constant)],
    ),
  ]);

/** Empty where nothing is kept. */
export function memoryText({ modules, statics }: MacroMemory): string {
  const isEmpty = [...modules.values(), ...statics.values()].every(variables => variables.size === 0);
  return isEmpty ? '' : JSON.stringify([listed(modules), listed(statics)]);
}

const listIn = (value: unknown): readonly unknown[] => (Array.isArray(value) ? value : []);

function valueFrom(kept: unknown): MacroValue {
  if (typeof kept === 'string' || typeof kept === 'boolean') return kept;
  const [kind, figures, variant] = listIn(kept);
  if (kind === 'Integer' || kind === 'Long' || kind === 'Double') return num(Number(figures), kind, variant === 1);
  return kind === 'object' ? EARLIER : kind === 'Nothing' ? NOTHING : EMPTY;
}

const isKind = (kind: unknown): kind is VariableKind => typeof kind === 'string' && Object.hasOwn(DEFAULTS, kind);

const variablesFrom = (kept: unknown): MacroVariables =>
  new Map(
    listIn(kept).flatMap((one): [string, MacroVariable][] => {
      const [name, kind, value, constant] = listIn(one);
      if (typeof name !== 'string' || !isKind(kind)) return [];
      return [[name, { value: valueFrom(value), kind, constant: constant === 1 }]];
    }),
  );

const modulesFrom = (kept: unknown): Map<string, MacroVariables> =>
  new Map(
    listIn(kept).flatMap((one): [string, MacroVariables][] => {
      const [key, variables] = listIn(one);
      return typeof key === 'string' ? [[key, variablesFrom(variables)]] : [];
    }),
  );

/** Null for a text that keeps nothing. */
export function memoryFrom(text: string): MacroMemory | null {
  if (text === '') return null;
  try {
    const [modules, statics] = listIn(JSON.parse(text));
    return { modules: modulesFrom(modules), statics: modulesFrom(statics) };
  } catch {
    return null;
  }
}
