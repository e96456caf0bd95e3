/**
 * What names cells and stands in none, where those are elsewhere now: names, the columns of tables, rules, charts, shapes,
 * sparklines and the lists of PivotTables. Each follows as a member of the change that puts the cells elsewhere, or has a table grow over more.
 */
import { parseFormula } from '../../formula/references.ts';
import type { ScannedRef } from '../../formula/types.ts';
import { blockAround, fixedCorners } from '../../read/areas.ts';
import { parseRange } from '../../read/sheet.ts';
import type { ChartCells } from '../../things/types.ts';
import { ruleReading } from '../../tools/entryrules.ts';
import { areasOfItem } from '../../tools/ruleitems.ts';
import { columnReading, columnTexts } from '../../tools/tables.ts';
import { withFormulas } from '../../write/shiftrules.ts';
import { areaRef } from '../areas.ts';
import { keyOfWritten, sheetsNow } from '../identity.ts';
import { chartReading, SPARKLINE_FORMULAS } from '../lines/placedbeside.ts';
import { objectsNow } from '../objects.ts';
import { nextId, put, standing } from '../state.ts';
import type { RailEntry, SheetKey } from '../types/entries.ts';
import type { RailState } from '../types/state.ts';
import { putDrawn } from './drawn.ts';
import { coloursNow, putRules, rulesNow } from './entryrules.ts';
import { namesMoved, putNamesMoved } from './names.ts';
import { putSparklines } from './sparklines.ts';
import { putTable, tableText } from './tables.ts';

/** Which references follow. */
export type Meant = (ref: ScannedRef) => boolean;

/** What every row of a table reads alike. */
export const IN_ALL_ROWS: Meant = ({ abs }) => abs.top && abs.bottom;

export type Following = {
  /** What a formula says now that stands on a sheet, or on none. */
  readonly follow: (on: SheetKey | null) => (text: string) => string;
  /** What one says that a table's column has for every row. */
  readonly ofColumn: (text: string, on: SheetKey) => string;
};

/** Has everything follow; `apart` is a sheet whose rules are seen to by themselves. */
export function putFollowing(
  rail: RailState,
  { follow, ofColumn }: Following,
  group: number,
  apart: SheetKey | null = null,
): void {
  putNamesMoved(rail, namesMoved(rail, follow(null)), group);
  // What names its sheet says the same wherever it stands.
  const drawnOn = (on: SheetKey) => (text: string) => follow(text.includes('!') ? null : on)(text);

  for (const { key, part, type } of sheetsNow(rail)) {
    if (part === null || type !== 'worksheet') continue;
    for (const table of objectsNow(rail).tablesOn(key)) {
      const changes = columnTexts(tableText(rail, table.part)).flatMap(column => {
        const now = columnReading(column, text => ofColumn(text, key), follow(key));
        return now === column ? [] : now;
      });
      if (changes.length > 0) putTable(rail, key, table, group, { columns: changes });
    }
    putSparklines(rail, key, SPARKLINE_FORMULAS, drawnOn(key), group);
    const { rules, colours, over } = rulesFollowing(rail, part, follow(key));
    if (key === apart || over.length === 0) continue;
    putRules(rail, key, over.reduce(blockAround), { rules, colours, made: true, follows: true, group });
  }

  putDrawn(rail, drawnOn, group);
  const cellsNow =
    (sheet: SheetKey) =>
    (was: ChartCells): ChartCells => {
      const [now] = parseFormula(follow(was.on ?? sheet)(fixedCorners(was))).refs;
      if (!now) return was;
      const { top, left, bottom, right } = now;
      const on = now.sheet ? keyOfWritten(rail, now.sheet.from) : (was.on ?? sheet);
      return { top, left, bottom, right, ...(on === sheet ? {} : { on }) };
    };
  for (const { group: _group, under: _under, ...entry } of standing(rail, 'thing')) {
    if (entry.now === null || !('chart' in entry.now) || !entry.now.chart) continue;
    const chart = chartReading(entry.now.chart, cellsNow(entry.sheet));
    if (chart === entry.now.chart) continue;
    put(rail, { ...entry, id: nextId(rail), group, now: { ...entry.now, chart } } as RailEntry);
  }
  for (const { group: _group, under: _under, ...entry } of standing(rail, 'summary')) {
    const area = entry.list.table === null ? parseRange(entry.list.ref) : null;
    if (area === null) continue;
    const { on: sheet = entry.list.sheet, ...now } = cellsNow(entry.list.sheet)(area);
    const ref = areaRef(now);
    if (ref === entry.list.ref && sheet === entry.list.sheet) continue;
    put(rail, { ...entry, id: nextId(rail), group, ref, list: { ...entry.list, sheet, ref } });
  }
}

/** A sheet's rules with their formulas rewritten, each in its place, and the cells of those that say something else now. */
export function rulesFollowing(rail: RailState, part: string, now: (text: string) => string) {
  const [was, coloured] = [rulesNow(rail, part), coloursNow(rail, part)];
  const rules = was.map(rule => ruleReading(rule, now));
  const colours = coloured.map(item => withFormulas(item, now));
  const coloursOver = coloured.flatMap((item, at) => (item === colours[at] ? [] : areasOfItem(item)));
  const over = [...was.flatMap((rule, at) => (rule === rules[at] ? [] : rule.areas)), ...coloursOver];
  return { rules, colours: coloursOver.length === 0 ? coloured : colours, over };
}
