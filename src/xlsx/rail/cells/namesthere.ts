/**
 * What the names in a formula mean where it goes to another sheet. One that counts on its own sheet alone is written with
 * that sheet before it, and so goes on meaning the same; but where the other sheet has a name of its own so called, it is that.
 */
import { parseFormula } from '../../formula/references.ts';
import { writtenName } from '../../write/sheetnames.ts';
import { renameTables } from '../../write/tablenames.ts';
import { targetOf } from '../identity.ts';
import { scopeOf } from '../sheetsindex.ts';
import type { SheetKey } from '../types/entries.ts';
import type { RailState } from '../types/state.ts';

type NamesThere = {
  /** The formula as it is written there. */
  readonly written: (text: string) => string;
  /** The first name in it that is another one there. */
  readonly other: (text: string) => string | undefined;
};

const SAME: NamesThere = { written: text => text, other: () => undefined };

export function namesThere(rail: RailState, from: SheetKey, to: SheetKey): NamesThere {
  const on = (key: SheetKey): readonly string[] =>
    rail.ask.namesNow(rail).flatMap(({ name, scope }) => (scopeOf(rail, scope) === key ? [name] : []));
  const theirs = from === to ? [] : on(to);
  const own = from === to ? [] : on(from);
  if (theirs.length + own.length === 0) return SAME;
  const others = new Set(theirs.map(name => name.toUpperCase()));
  const prefix = `${writtenName(targetOf(rail, from).name)}!`;
  const longer = new Map(
    own.flatMap(name => (others.has(name.toUpperCase()) ? [] : [[name.toUpperCase(), prefix + name]])),
  );
  return {
    written: text => renameTables(text, longer, { called: true }),
    other: text =>
      others.size === 0
        ? undefined
        : parseFormula(text).names.find(({ name, sheet }) => sheet === null && others.has(name.toUpperCase()))?.name,
  };
}

export const namesThereMembers = { namesThere };
