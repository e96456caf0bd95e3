/** The lines of a sheet as a replay leaves them: what the things on it are placed by. */
import { rowPx, sheetLayout } from '../../read/geometry.ts';
import { scanSheet } from '../../read/sheet.ts';
import { lineStarts, type Starts, withRowHeights } from '../../read/starts.ts';
import type { LayoutFacts, ScannedSheet } from '../../read/types.ts';
import { type Edges, edgesOf, placeOf } from '../../things/edges.ts';
import type { ThingAnchor, ThingPlace } from '../../things/types.ts';
import { rowAt } from '../../write/place.ts';
import { hidesRest } from '../../write/rowheads.ts';
import { scanOf, standardFont } from '../frame.ts';
import { asListed } from '../rowsnow.ts';
import { keptFor } from '../state.ts';
import type { RailState, Replay, SheetDraft } from '../types/state.ts';

const layoutOf = (rail: RailState, scan: ScannedSheet): LayoutFacts =>
  sheetLayout(scan, { dpr: rail.dpr, font: standardFont(rail) });

/** A sheet's lines before anything is written to it: a hundred thousand rows are gone through once. */
const linesBefore = keptFor((rail, part: string) => layoutOf(rail, asListed(rail, part, scanOf(rail, part))));

export function startsNow(rail: RailState, replay: Replay, sheet: SheetDraft): Starts {
  const scan = asListed(rail, sheet.part, scanOf(rail, sheet.part));
  const before = linesBefore(rail, sheet.part);
  const around = layoutOf(rail, { ...scanSheet(sheet.around), rows: [] });
  const starts = lineStarts({ ...around, rows: before.rows });
  const heights = new Map<number, number>();
  for (const [row, attrs] of replay.lines.get(sheet.part)?.rowAttrs ?? []) {
    if (!attrs.has('ht') && !attrs.has('hidden')) continue;
    const file = rowAt(scan, row).row;
    const hidden = attrs.has('hidden') ? attrs.get('hidden') === '1' : (file?.hidden ?? hidesRest(scan));
    const height = attrs.has('ht') ? attrs.get('ht') : file?.height;
    heights.set(row, hidden ? 0 : (rowPx(height == null ? null : Number(height)) ?? before.defaultRowPx));
  }
  return withRowHeights(starts, heights);
}

/** Where things lie by some lines. Rows that the screen fits to their text are as high as it draws them. */
export function placesBy(starts: Starts, usualRow: number): (anchor: ThingAnchor) => ThingPlace {
  const edges: Edges = edgesOf(starts);
  return anchor => {
    const tall = 'size' in anchor ? (anchor.tall ?? []) : [];
    const own = tall.filter(([row]) => starts.row(row + 1) - starts.row(row) === usualRow);
    return placeOf(anchor, own.length === 0 ? edges : edgesOf(withRowHeights(starts, own)));
  };
}

export const usualRowOn = (rail: RailState, part: string): number => linesBefore(rail, part).defaultRowPx;
