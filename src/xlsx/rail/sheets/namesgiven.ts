/**
 * From which change to which each sheet had a name. No two sheets have one at a time; changes taken back out of turn could
 * leave that, and then the newest ones could not go back: one of them would give a sheet the name that another has again.
 */
import { sheetInfo } from '../identity.ts';
import { kept, standing, standingIn, stillStanding } from '../state.ts';
import type { RailEntry, SheetKey } from '../types/entries.ts';
import type { RailState } from '../types/state.ts';

type Named = { readonly sheet: SheetKey; readonly name: string; readonly from: number; readonly until: number };

/** Why sheets could not go on with the names that they have and had, or null. */
export const namesProblem = kept<string | null>(rail => {
  const known = new Map<string, Named[]>();
  for (const held of namesGiven(rail)) {
    const name = held.name.toUpperCase();
    const others = known.get(name) ?? [];
    const other = others.find(one => one.sheet !== held.sheet && one.from < held.until && held.from < one.until);
    if (other) return problemOf(rail, other.from > held.from ? other : held);
    known.set(name, [...others, held]);
  }
  return null;
});

/** `later` took the name that another sheet would have had then. */
function problemOf(rail: RailState, { sheet, name, until }: Named): string {
  if (until === Number.POSITIVE_INFINITY) {
    return `A sheet called "${name}" is there now. Take back first what gave it that name, then this.`;
  }
  const now = sheetInfo(rail, sheet)?.name;
  const who = now === undefined ? 'A sheet deleted since' : `The sheet "${now}"`;
  const first = now === undefined ? 'its deletion and its renamings' : 'its renamings';
  return `${who} was called "${name}" in between. Take back ${first} first, then this.`;
}

function namesGiven(rail: RailState): readonly Named[] {
  const deleted = standing(rail, 'sheet-delete');
  const gone = new Map(deleted.map(entry => [entry.sheet, entry]));
  const added = [
    ...standing(rail, 'sheet-add'),
    ...deleted.flatMap(entry => entry.gone?.get(`sa:${entry.sheet}`) ?? []),
  ];
  return [
    ...rail.book.sheets.flatMap(({ index, name }) => {
      const entry = gone.get(index);
      const top = entry ? entry.gone?.get(`sn:${index}`) : standingIn(rail, `sn:${index}`);
      return namesFrom(rail, index, top, { name, until: entry?.id });
    }),
    ...added.flatMap(top =>
      namesFrom(rail, top.sheet as SheetKey, top, { until: gone.get(top.sheet as SheetKey)?.id }),
    ),
  ];
}

/** What a sheet was called, the last name first. `name` is what the file calls it. */
function namesFrom(
  rail: RailState,
  sheet: SheetKey,
  top: RailEntry | null | undefined,
  { name, until = Number.POSITIVE_INFINITY }: { readonly name?: string; readonly until?: number | undefined },
): readonly Named[] {
  const names: Named[] = [];
  let end = until;
  for (let one = stillStanding(rail, top); one; one = stillStanding(rail, one.under)) {
    const given = one.kind === 'sheet-name' ? one.to : one.kind === 'sheet-add' ? one.name : name;
    if (given !== undefined) names.push({ sheet, name: given, from: one.id, until: end });
    end = one.id;
  }
  return name === undefined ? names : [...names, { sheet, name, from: 0, until: end }];
}
