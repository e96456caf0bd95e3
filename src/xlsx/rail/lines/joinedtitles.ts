/**
 * What joined cells show stands in the first of them. Where rows or columns take that one and leave others, as with a title over
 * several columns, the first that is left has it from then on.
 */
import type { Area } from '../../read/types.ts';
import { lastLine, moveArea, shiftFormula } from '../../write/refshift.ts';
import { ownOrNaming } from '../../write/shiftgate.ts';
import { areaRef } from '../areas.ts';
import { CellChecks } from '../cells/cellchecks.ts';
import { Members } from '../cells/led.ts';
import { contentAt, needOf } from '../contents.ts';
import { targetOf } from '../identity.ts';
import type { EntryValue, LineChange, SheetKey, ShiftEntry, StyleNeed } from '../types/entries.ts';
import type { RailState } from '../types/state.ts';

type Title = { readonly to: Area; readonly value: EntryValue; readonly need: StyleNeed };

/** The titles whose first cells go, as they are to stand afterwards, or why one cannot go on. `places` are carried out in turn. */
export function titlesLeft(rail: RailState, sheet: SheetKey, places: readonly LineChange[]): readonly Title[] | string {
  if (places.every(({ insert }) => insert)) return [];
  const { part, name } = targetOf(rail, sheet);
  const titles: Title[] = [];
  for (const joined of rail.ask.mergesNow(rail, part)) {
    const goes = places.some(place => {
      const first = place.axis === 'row' ? joined.top : joined.left;
      return !place.insert && place.at <= first && first <= lastLine(place);
    });
    const to = goes ? places.reduce<Area | null>((area, place) => area && moveArea(area, place), joined) : null;
    const held = to && contentAt(rail, sheet, joined.top, joined.left);
    if (!to || !held || (held.why === undefined && held.value.kind === 'blank')) continue;
    if (held.why !== undefined) return `${held.holds}, joined over ${areaRef(joined)}. Separate those cells first.`;
    const { value } = held;
    const text = (formula: string): string =>
      places.reduce((now, place) => shiftFormula(now, place, ownOrNaming(name)).text, formula);
    const moved = value.kind === 'f' ? { ...value, text: text(value.text) } : value;
    titles.push({ to, value: moved, need: needOf(rail, sheet, joined.top, joined.left) });
  }
  return titles;
}

/** Puts them there, as members of the change of lines; answers why one cannot stand there, or null. */
export function putTitles(rail: RailState, { id, sheet }: ShiftEntry, titles: readonly Title[]): string | null {
  if (titles.length === 0) return null;
  const members = new Members(rail, id);
  for (const { to, value, need } of titles) {
    const made = new CellChecks(rail, sheet, to).entry(to.top, to.left, { copied: value });
    if (!made.ok) return made.why;
    members.value(made, need);
  }
  members.put();
  return null;
}
