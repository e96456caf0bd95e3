/**
 * A sheet's sparklines where the cells that they stand in, or those that they draw, went elsewhere: one entry has all groups of
 * the sheet, each as its own markup.
 */
import { areaText, covers, offset } from '../../read/areas.ts';
import { parseRange } from '../../read/sheet.ts';
import { findTags } from '../../read/tags.ts';
import { withLaterItems } from '../../tools/ruleitems.ts';
import { endOf } from '../../write/elements.ts';
import { formulaElements } from '../../write/formulaelements.ts';
import { afterCells } from '../../write/shiftaround.ts';
import { withElements } from '../../write/shiftparts.ts';
import { framed, scanOf } from '../frame.ts';
import { partOfSheet } from '../identity.ts';
import { entryAt, keptFor, nextId, put, standing } from '../state.ts';
import type { SheetKey } from '../types/entries.ts';
import type { PartTexts, RailFeature, RailState } from '../types/state.ts';
import type { BlockWent } from './carried.ts';

export const SPARKLINE_CELLS: ReadonlySet<string> = new Set(['sqref']);

const groupsOn: (rail: RailState, part: string) => readonly string[] = keptFor((rail, part) => {
  const set = entryAt(rail, 'sparklines', `sl:${part}`);
  if (set) return set.groups;
  const text = framed(rail, part);
  const from = afterCells(text, scanOf(rail, part).rows.at(-1)?.end);
  return findTags(text, 'sparklineGroup', from).map(tag => text.slice(tag.start, endOf(text, tag)));
});

/** What these elements of a sheet's sparklines hold: what they draw, or the cells that they stand in. */
export const heldBySparklines = (rail: RailState, part: string, locals: ReadonlySet<string>): readonly string[] =>
  groupsOn(rail, part).flatMap(group => Array.from(formulaElements(group, locals), ({ text }) => text));

/** Has the sparklines of a sheet hold something else there. */
export function putSparklines(
  rail: RailState,
  sheet: SheetKey,
  locals: ReadonlySet<string>,
  now: (held: string) => string,
  group: number,
): void {
  const part = partOfSheet(rail, sheet)!;
  const was = groupsOn(rail, part);
  const groups = was.map(one => withElements(one, locals, now));
  if (groups.every((one, at) => one === was[at])) return;
  put(rail, { id: nextId(rail), kind: 'sparklines', sheet, part, ref: '', groups, group });
}

/** Has them go along with their cells on a sheet. */
export function moveSparklines(rail: RailState, { source, from, landed }: BlockWent, group: number): void {
  const [down, across] = [landed.top - from.top, landed.left - from.left];
  const there = (ref: string): string => {
    const area = parseRange(ref);
    return area && covers(from, area) ? areaText(offset(area, down, across)) : ref;
  };
  putSparklines(rail, source, SPARKLINE_CELLS, there, group);
}

/** The sheets that have others than the file, with these. */
export function sparklineTexts(rail: RailState): PartTexts {
  return new Map(
    standing(rail, 'sparklines').map(({ part, groups }) => {
      const text = framed(rail, part);
      const { start, end } = scanOf(rail, part).data;
      const around = withLaterItems(text.slice(0, start) + text.slice(end), 'sparklineGroup', groups);
      return [part, text.slice(0, end) + around.slice(start)];
    }),
  );
}

export const sparklinesFeature: RailFeature = {
  writes: ['sparklines'],
  sheetSteps: {
    rules: (rail, _replay, sheet) => {
      const set = entryAt(rail, 'sparklines', `sl:${sheet.part}`);
      if (set) sheet.around = withLaterItems(sheet.around, 'sparklineGroup', set.groups);
    },
  },
};
