/**
 * PivotTables when rows, columns and sheets change. A table lays out its own cells, so it moves as a whole or not at all. Its
 * cache names the list that it is made of, and a chart of it names the sheet that it stands on.
 */
import { areaText } from '../read/areas.ts';
import { attr, decodeEntities, findTag, findTagsAmong, prefixedAttr } from '../read/tags.ts';
import type { Area, TagRecord } from '../read/types.ts';
import { closeOf, innerOf } from './elements.ts';
import type { MovesRead, SheetMoves } from './linemoves.ts';
import { movedFormula } from './movedformulas.ts';
import { cutsThrough, overlaps } from './refshift.ts';
import { movedRefs, splice } from './shiftparts.ts';
import { pivotCut } from './shiftwords.ts';
import { attrSplice, encodeFormula } from './splice.ts';
import type { FormulaRewrite, LineChange, RenameMap } from './types.ts';

const SHEETML = 'application/vnd.openxmlformats-officedocument.spreadsheetml';
export const PIVOT_CACHE_TYPE = `${SHEETML}.pivotCacheDefinition+xml`;
export const PIVOT_TABLE_TYPE = `${SHEETML}.pivotTable+xml`;

// ---- The table ----------------------------------------------------------------------------------------------------------

const LOCATION: ReadonlySet<string> = new Set(['location']);

/** Lines go in and out beside a table, never through it. */
export const pivotInWay = (name: string, area: Area, change: LineChange): string | null =>
  (change.insert ? cutsThrough : overlaps)(area, change) ? pivotCut(name, areaText(area), change) : null;

export function movedPivotTable(text: string, moves: SheetMoves): string {
  const now = movedRefs(text, LOCATION, area => moves.area(area));
  if (now === null) throw new Error('edit: a PivotTable the change takes away — the gate refuses that');
  return now;
}

// ---- The list that it is made of ------------------------------------------------------------------------------------------

const SOURCES: ReadonlySet<string> = new Set(['worksheetSource', 'rangeSet']);

/** The cells of this workbook that a cache is made of, each as its sheet and a reference. */
const sourcesIn = (
  text: string,
): readonly { readonly tag: TagRecord; readonly sheet: string; readonly ref: string }[] =>
  findTagsAmong(text, SOURCES).flatMap(tag => {
    const [sheet, ref] = [attr(tag, 'sheet'), attr(tag, 'ref')];
    return sheet !== null && ref !== null && prefixedAttr(tag, 'id') === null ? [{ tag, sheet, ref }] : [];
  });

export function movedSource(text: string, reads: MovesRead): Pick<FormulaRewrite, 'text' | 'lost'> {
  let lost = false;
  const splices = sourcesIn(text).flatMap(({ tag, sheet, ref }) => {
    const moves = reads({ from: sheet, to: null });
    const now = movedFormula(ref, () => moves);
    lost ||= now.lost;
    return now.changed ? attrSplice(text, tag, 'ref', now.text) : [];
  });
  return { text: splice(text, splices), lost };
}

/** The source with renamed sheets' names. */
export const renamedSource = (text: string, map: RenameMap): string =>
  splice(
    text,
    sourcesIn(text).flatMap(({ tag, sheet }) => {
      const to = map.get(sheet.toUpperCase());
      return to === undefined ? [] : attrSplice(text, tag, 'sheet', to);
    }),
  );

// ---- Its charts -----------------------------------------------------------------------------------------------------------

/** "[Book.xlsx]PNL 2!PivotTable2": the sheet's name is never quoted here. */
function pivotSourceIn(
  text: string,
): { readonly name: TagRecord; readonly raw: string; readonly parts: string[] } | null {
  const source = findTag(text, 'pivotSource');
  const name = source && findTag(text, 'name', source.end, closeOf(text, source)?.at);
  if (!name || name.empty) return null;
  const raw = innerOf(text, name);
  return { name, raw, parts: /^(\[[^\]]*\])?(.*)$/s.exec(decodeEntities(raw))?.slice(1) ?? [] };
}

/** The PivotTable that a chart draws, with its sheet before it: "PNL 2!PivotTable2". */
export const pivotOfChart = (text: string): string | null => pivotSourceIn(text)?.parts[1] ?? null;

export function renamedPivotOfChart(text: string, map: RenameMap): string {
  const source = pivotSourceIn(text);
  if (source === null) return text;
  const { name, raw } = source;
  const [book = '', rest = ''] = source.parts;
  // Both names may have exclamation marks in them.
  for (let at = rest.lastIndexOf('!'); at > 0; at = rest.lastIndexOf('!', at - 1)) {
    const to = map.get(rest.slice(0, at).toUpperCase());
    if (to === undefined) continue;
    const insert = encodeFormula(book + to + rest.slice(at));
    return splice(text, [{ at: name.end, end: name.end + raw.length, insert }]);
  }
  return text;
}
