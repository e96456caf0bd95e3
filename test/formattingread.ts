/**
 * Reads a changed workbook's parts back and holds them to what the rail says stands: how cells, rows and columns look,
 * what is empty and joined, how wide and high lines are, and the view.
 */
import assert from 'node:assert/strict';
import type { Rail } from '../src/xlsx/rail/index.ts';
import { SIDES } from '../src/xlsx/rail/looks/borderlines.ts';
import { lineOn, shownBy } from '../src/xlsx/rail/looks/looks.ts';
import type { StyleNeed } from '../src/xlsx/rail/types/entries.ts';
import type { StyledCell } from '../src/xlsx/rail/types/questions.ts';
import type { RailState } from '../src/xlsx/rail/types/state.ts';
import { cellsOf, scanSheet } from '../src/xlsx/read/sheet.ts';
import { readStyles } from '../src/xlsx/read/styles.ts';
import type { PartsMap, ScannedSheet } from '../src/xlsx/read/types.ts';
import { cellRef } from '../src/xlsx/read/view.ts';
import { rowAt } from '../src/xlsx/write/place.ts';

const ATTRIBUTES = [
  'bold',
  'italic',
  'underline',
  'strike',
  'color',
  'fontName',
  'fontSize',
  'vertAlign',
  'fill',
  'hAlign',
  'vAlign',
  'indent',
  'rotation',
  'shrink',
  'wrap',
  'locked',
  'hidden',
  'numFmt',
];

/** The most cells whose looks are compared; a spread of them where there are more. */
const COMPARED = 400;

export function assertFormatting(rail: Rail, parts: PartsMap): void {
  const styles = rail.stylesPart === null ? undefined : parts.get(rail.stylesPart);
  const now = styles ? readStyles(styles.text()) : rail.reader.styles;
  /** The rail's questions of a look, asked of the stylesheet as written. */
  const written = { ...rail.state, reader: { ...rail.reader, styles: now } } as RailState;
  const assertLook = (need: StyleNeed, s: number, where: string): void => {
    for (const attribute of ATTRIBUTES) {
      const wanted = shownBy(rail.state, need, attribute);
      assert.equal(shownBy(written, { base: s }, attribute), wanted, `${where}: ${attribute}`);
    }
    for (const side of SIDES) {
      assert.equal(lineOn(written, { base: s }, side), lineOn(rail.state, need, side), `${where}: ${side} line`);
    }
  };

  const { ask } = rail.state;
  const styled = ask.styled(rail.state);
  const cells = [...styled.cells.values()];
  const step = Math.max(1, Math.floor(cells.length / COMPARED));
  const byPart = Map.groupBy(
    cells.filter((_, at) => at % step === 0),
    cell => cell.part,
  );
  const [cols, rows] = [styled.cols, styled.rows].map(lines => [...lines.values()].flat());
  for (const { part, type } of rail.sheetsNow()) {
    const text = part === null ? undefined : parts.get(part)?.text();
    if (part === null || text === undefined || type !== 'worksheet') continue;
    const scan = scanSheet(text);
    for (const cell of byPart.get(part) ?? []) {
      assertLook(cell.need, formatAt(text, scan, cell), `${part} ${cell.ref}`);
    }
    for (const { part: on, first, last, need } of rows!) {
      if (on !== part) continue;
      for (const row of new Set([first, last])) {
        const style = rowAt(scan, row).row?.style ?? null;
        if (style !== null) assertLook(need, style, `${part} row ${row}`);
      }
    }
    for (const { part: on, first, last, need } of cols!) {
      if (on !== part) continue;
      for (const col of new Set([first, last]))
        assertLook(need, columnAt(scan, col)?.style ?? 0, `${part} column ${col}`);
    }
    assert.deepEqual(scan.merges, rail.mergesOf(part), `${part}: joined areas`);
    assertLines(rail, part, scan);
    assertView(rail, part, scan);
  }
  for (const { part, row, col } of [...ask.clearedNow(rail.state).values()].slice(0, COMPARED)) {
    const ref = cellRef(row, col);
    const text = parts.get(part)?.text();
    if (text === undefined || rail.spilledCells(part).has(ref)) continue;
    const entry = rowAt(scanSheet(text), row).row;
    const cell = entry && cellsOf(text, entry).find(one => one.col === col);
    assert.equal(cell?.v ?? cell?.f ?? '', '', `${part} ${ref} is empty`);
  }
}

const columnAt = ({ cols }: ScannedSheet, col: number) => cols.find(one => one.min <= col && col <= one.max);

/** The format a cell has, or that its place shows. */
function formatAt(text: string, scan: ScannedSheet, { row, col }: StyledCell): number {
  const entry = rowAt(scan, row).row;
  const cell = entry ? cellsOf(text, entry).find(one => one.col === col) : undefined;
  return cell?.s ?? entry?.style ?? columnAt(scan, col)?.style ?? 0;
}

function assertLines(rail: Rail, part: string, scan: ScannedSheet): void {
  const { ask } = rail.state;
  for (const [row, { hidden, custom, height }] of ask.rowsNow(rail.state, part)) {
    const entry = rowAt(scan, row).row;
    assert.equal(entry?.hidden ?? false, hidden, `${part} row ${row} hidden`);
    assert.equal(entry?.customHeight ?? false, custom, `${part} row ${row} has a height of its own`);
    if (custom) assert.equal(entry?.height, height, `${part} row ${row}'s height`);
  }
  for (const [row, { fit }] of ask.autoRows(rail.state, part)) {
    const entry = rowAt(scan, row).row;
    if (!fit || entry?.customHeight) continue;
    const height = fit.ht === null ? (entry?.height ?? null) : (entry?.height ?? scan.format.defaultRowHeight);
    assert.equal(height, fit.ht, `${part} row ${row} fitted`);
  }
  const { touched } = ask.colsNow(rail.state, part);
  for (const [col, { hidden, width }] of touched) {
    assert.equal(columnAt(scan, col)?.hidden, hidden, `${part} column ${col} hidden`);
    assert.equal(columnAt(scan, col)?.width, width, `${part} column ${col}'s width`);
  }
  for (const entry of rail.list()) {
    if (entry.kind !== 'width' || entry.part !== part || touched.has(entry.col)) continue;
    assert.equal(columnAt(scan, entry.col)?.width, entry.width, `${part} column ${entry.ref}'s width`);
  }
}

function assertView(rail: Rail, part: string, { views }: ScannedSheet): void {
  const { changed, zoom, gridlines, headings, formulas, tab, mode, mapZoom } = rail.viewNow(part);
  const inMap = mode === 'pageBreakPreview';
  if (changed.has('zoom')) assert.equal(inMap ? views.zoomNormal : views.zoom, zoom, `${part}: zoom`);
  if (changed.has('mode')) assert.equal(views.mode, mode, `${part}: mode`);
  if (changed.has('mapZoom')) assert.equal(views.zoomMap, mapZoom, `${part}: the page map's zoom`);
  if (changed.has('gridlines')) assert.equal(views.showGridLines, gridlines, `${part}: gridlines`);
  if (changed.has('headings')) assert.equal(views.showHeaders, headings, `${part}: headings`);
  if (changed.has('formulas')) assert.equal(views.showFormulas, formulas, `${part}: formulas`);
  if (changed.has('tab')) assert.deepEqual(views.tab, tab, `${part}: tab`);
}
