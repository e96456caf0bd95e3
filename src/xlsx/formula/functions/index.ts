/**
 * The worksheet functions by name: every Excel function this app works out, each held to Excel's own answers, and the
 * few it knows and refuses with a reason. Names are in capitals, without the prefixes a file writes.
 *
 * A family is a module that exports one operation, which registers its functions. To add one, add it to the list.
 */
import type { DefineFunction, FunctionEntry } from '../types.ts';
import { arrays } from './arrays.ts';
import { date } from './date.ts';
import { finance } from './finance.ts';
import { info } from './info.ts';
import { lambda } from './lambda.ts';
import { logic } from './logic.ts';
import { lookup } from './lookup.ts';
import { math } from './math.ts';
import { numbase } from './numbase.ts';
import { shaping } from './shaping.ts';
import { stats } from './stats.ts';
import { text } from './text.ts';
import { textparts } from './textparts.ts';

const FAMILIES: readonly ((def: DefineFunction) => void)[] = [
  math,
  stats,
  logic,
  text,
  info,
  lookup,
  date,
  finance,
  arrays,
  lambda,
  shaping,
  textparts,
  numbase,
];

/** A registry of the given families; a name registered twice is a programmer's error. */
export function registryOf(families: readonly ((def: DefineFunction) => void)[]): ReadonlyMap<string, FunctionEntry> {
  const registry = new Map<string, FunctionEntry>();
  const def: DefineFunction = (name, min, max, fn, extra) => {
    if (registry.has(name)) throw new Error(`functions: ${name} is defined twice`);
    registry.set(name, { ...extra, min, max, fn });
  };
  for (const family of families) family(def);
  return registry;
}

export const FUNCTIONS: ReadonlyMap<string, FunctionEntry> = registryOf(FAMILIES);
