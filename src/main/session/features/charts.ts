/** Charts made of a block of cells, as Excel's Insert makes them. What could not be drawn exactly is refused by its cell. */
import { randomInt, randomUUID } from 'node:crypto';
import { cellRef } from '../../../xlsx/rail/areas.ts';
import type { Area } from '../../../xlsx/read/types.ts';
import { MAX_COL, MAX_ROW } from '../../../xlsx/read/view.ts';
import { type ChartCellKind, KINDS, layoutOf, MOST, newIds, SIZE } from '../../../xlsx/things/chartmake.ts';
import { EMU_PER_PT, markerAt } from '../../../xlsx/things/edges.ts';
import type { ChartBlock } from '../../../xlsx/things/types.ts';
import { dateOrTime } from '../../../xlsx/tools/fill.ts';
import { fromOutside } from '../calls.ts';
import { railOf, refused } from '../steps.ts';
import type { SessionAnswer, SessionState, SheetKey } from '../types.ts';
import { linesNow, putOn } from './things.ts';

/** Excel's own money formats, which it words by the computer's currency: known where the workbook spells them out. */
const MONEY_FORMATS: ReadonlySet<number> = new Set([5, 6, 7, 8, 37, 38, 39, 40, 41, 42, 43, 44]);

const MOST_LINES = 4_000;

type ChartPlace = { readonly x: number; readonly y: number };

const isWhole = ({ top, left, bottom, right }: Area): boolean =>
  (top === 1 && bottom === MAX_ROW) || (left === 1 && right === MAX_COL);

/** Why a block cannot be drawn whatever it holds, or null. */
function blockProblem(area: Area): string | null {
  if (isWhole(area)) return 'A chart of whole rows or columns is not built yet: choose the cells it is to draw.';
  const { top, left, bottom, right } = area;
  return bottom - top >= MOST_LINES || right - left >= MOST_LINES
    ? 'A chart of more than 4,000 rows or columns is not built yet.'
    : null;
}

type Read = { readonly layout: ReturnType<typeof layoutOf>; readonly format: string | null };

/** Reads a block as a chart does; the first number in a format that no chart here writes refuses it. */
function readBlock(session: SessionState, key: SheetKey, area: Area): Read {
  const rail = railOf(session);
  let format: string | null = null;
  const at = (row: number, col: number): ChartCellKind => {
    const held = rail.contentAt(key, row, col);
    switch (held.shown.kind) {
      case 's':
        return 'text';
      case 'blank':
        return 'empty';
      case 'n': {
        const shown = rail.numberFormatAt(key, row, col);
        format ??= formatProblem(rail, shown, cellRef(row, col));
        return dateOrTime(shown.code).date ? 'date' : 'number';
      }
      default:
        return 'other';
    }
  };
  const layout = layoutOf(area, at);
  return { layout, format };
}

function formatProblem(
  rail: ReturnType<typeof railOf>,
  { id, code }: { readonly id: number; readonly code: string },
  ref: string,
): string | null {
  if (dateOrTime(code).time) {
    return `${ref} holds a time. A chart of times is not built yet.`;
  }
  return MONEY_FORMATS.has(id) && !rail.spellsFormat(id)
    ? `${ref} is in one of Excel's own money formats. A chart of those is not built yet: a format of your own is.`
    : null;
}

/** Why a kind of chart does not draw what was read, or null. */
function kindProblem(kind: string, { byRows, heads, labels, series }: ChartBlock): string | null {
  const { words, pie } = KINDS.get(kind)!;
  const what = words.toLowerCase();
  if (pie && !(heads && labels && !byRows)) {
    return `A ${what} is made here from labels down the left and numbers under a heading: choose those.`;
  }
  if (series.length > MOST) return 'A chart of more than 54 series is not built yet.';
  const slices = pie && series[0] ? series[0].values.bottom - series[0].values.top + 1 : 0;
  return slices > MOST ? `A ${what} of more than 54 slices is not built yet.` : null;
}

function makeChart(session: SessionState, key: SheetKey, area: Area, kind: string, place: ChartPlace): SessionAnswer {
  if (!KINDS.has(kind)) return refused('That is not a kind of chart this app makes.');
  const rail = railOf(session);
  const early = rail.lockStops(key, 'chart', null) ?? blockProblem(area) ?? rail.thingsProblem(key);
  if (early) return refused(early);
  const { layout, format } = readBlock(session, key, area);
  if (format) return refused(format);
  if (!layout.ok) return refused(layout.why);
  const problem = kindProblem(kind, layout);
  if (problem) return refused(problem);

  const { x, y } = place;
  if (!(Number.isFinite(x) && Number.isFinite(y) && x >= 0 && y >= 0))
    return refused('That is not a place on the sheet.');
  const lines = linesNow(session, key);
  if (!lines) return refused('Where this chart would go could not be worked out, so it is not made.');
  const [left, top] = [Math.round(x * EMU_PER_PT), Math.round(y * EMU_PER_PT)];
  const anchor = {
    from: markerAt(left, top, lines.edges),
    to: markerAt(left + SIZE.cx, top + SIZE.cy, lines.edges),
  };
  const ids = newIds({
    int: (low, high) => fromOutside(session, () => randomInt(low, high)),
    uuid: () => fromOutside(session, () => randomUUID()),
  });
  return putOn(session, key, { type: 'chart', anchor, chart: { kind, layout: { series: layout.series }, ids } });
}

export const chartMembers = { makeChart };
