/**
 * Charts made here, written from their cells as they stand. A typed value asks for every cell that a chart reads, so the
 * cells are asked of the rail and not of the sheet's text, and a chart whose cells are what they were is not written again.
 */
import { builtinCode, EN_US } from '../numbers/numfmt.ts';
import type { CellPlace } from '../read/types.ts';
import { type ChartCell, chartPart, seriesData } from '../things/chartmake.ts';
import type { ChartMade, ChartSeriesCells, ThingSpec } from '../things/types.ts';
import { writtenName } from '../write/sheetnames.ts';
import { numberText } from '../write/splice.ts';
import { refOf } from './areas.ts';
import { answersNow } from './contents.ts';
import { cellOf } from './frame.ts';
import { partOfSheet, sheetInfo } from './identity.ts';
import { cellKey, placeKey } from './kinds.ts';
import { formatAt } from './looks.ts';
import { codeMadeFor } from './numfmt.ts';
import { spilledCells, typedAnswers, unspilledCells } from './recalc.ts';
import { entryAt, kept, keptFor } from './state.ts';
import { needAt } from './styled.ts';
import type { CellValue, RailState, SheetKey, StyleNeed } from './types.ts';
import { originalValue } from './typing.ts';

// ---- Number formats -----------------------------------------------------------------------------------------------------

/** The codes of looks: cells that look alike share theirs. */
const codesOf = kept([], () => new WeakMap<StyleNeed, string>());

function codeOf(rail: RailState, need: StyleNeed): string {
  const codes = codesOf(rail);
  const known = codes.get(need);
  if (known !== undefined) return known;
  const id = need.numFmtId ?? formatAt(rail, need.base).numFmtId;
  const code = rail.reader.styles.numFmts.get(id) ?? codeMadeFor(rail, id) ?? builtinCode(id, EN_US);
  codes.set(need, code);
  return code;
}

/** A cell's number format as a chart's part writes it: in Excel's English words, whatever this computer's language. */
export function chartCodeAt(rail: RailState, key: SheetKey, row: number, col: number): string {
  const part = partOfSheet(rail, key);
  return part === null ? 'General' : codeOf(rail, needAt(rail, rail.ask.styled(rail), part, row, col));
}

// ---- Cells --------------------------------------------------------------------------------------------------------------

const BLANK: CellValue = { kind: 'blank', v: null };

/** What the file's cells hold, of those that charts read. */
const fileValues: (rail: RailState, part: string) => Map<number, CellValue> = keptFor(
  ['frame', 'sheets'],
  () => new Map(),
);

/** What a sheet's cells show: a formula's answer, and what others spill. */
function shownOn(rail: RailState, key: SheetKey, part: string): (row: number, col: number) => CellValue {
  const known = fileValues(rail, part);
  const inFile = (place: number, row: number, col: number): CellValue => {
    let value = known.get(place);
    if (value === undefined) {
      value = originalValue(rail, part, cellOf(rail, part, row, col).cell);
      known.set(place, value);
    }
    return value;
  };
  const [spilled, unspilled] = [spilledCells(rail, part), unspilledCells(rail, part)];
  const [typed, answers] = [typedAnswers(rail), answersNow(rail)];
  const cleared = rail.ask.clearedNow(rail);
  return (row, col) => {
    const place = placeKey(part, row, col);
    if (spilled.size > 0) {
      const value = spilled.get(refOf(row, col));
      if (value !== undefined) return value;
    }
    const value = entryAt(rail, 'value', place)?.value;
    if (value && value.kind !== 'f') return value;
    if (value || typed.size > 0) {
      const answer = typed.get(cellKey(key, row, col));
      if (value || answer) return answer ?? BLANK;
    }
    if (cleared.has(place)) return BLANK;
    if (unspilled.size > 0 && unspilled.has(refOf(row, col))) return BLANK;
    return (answers.size > 0 ? answers.get(cellKey(key, row, col)) : undefined) ?? inFile(place, row, col);
  };
}

function cellWith(value: CellValue, code: string): ChartCell {
  switch (value.kind) {
    case 'n':
      return { kind: 'number', v: ('spelt' in value && value.spelt) || numberText(value.v), code };
    case 's':
      return value.v === '' ? { kind: 'empty', v: '', code } : { kind: 'text', v: value.v, code };
    case 'b':
      return { kind: 'logical', v: value.v ? '1' : '0', code };
    case 'e':
      return { kind: 'error', v: value.v, code };
    case 'blank':
      return { kind: 'empty', v: '', code };
  }
}

// ---- Charts -------------------------------------------------------------------------------------------------------------

type Read = { readonly value: CellValue; readonly code: string };

type Written = {
  readonly head: string;
  readonly cells: readonly Read[];
  readonly text: string;
};

/** Each chart as it was last written. */
const written = new WeakMap<ChartMade, Written>();

/** The part of a chart made here. */
export function chartTextNow(
  rail: RailState,
  key: SheetKey,
  { chart, title, lang }: Pick<ThingSpec, 'title' | 'lang'> & { readonly chart: ChartMade },
): string {
  const info = sheetInfo(rail, key);
  if (!info?.part) throw new Error('rail: a chart on a sheet that has no cells');
  const { part, name } = info;
  const prefix = `${writtenName(name)}!`;
  const { series } = chart.layout;
  const shown = shownOn(rail, key, part);
  const styled = rail.ask.styled(rail);
  const cells = placesIn(series).map(
    ({ row, col }): Read => ({ value: shown(row, col), code: codeOf(rail, needAt(rail, styled, part, row, col)) }),
  );
  const head = JSON.stringify([prefix, title, lang]);
  const last = written.get(chart);
  if (last?.head === head && last.cells.every((cell, at) => sameRead(cell, cells[at]!))) return last.text;

  const byPlace = new Map(placesIn(series).map(({ row, col }, at) => [`${row}:${col}`, cells[at]!]));
  const data = seriesData(prefix, series, (row, col) => {
    const { value, code } = byPlace.get(`${row}:${col}`)!;
    return cellWith(value, code);
  });
  const text = chartPart({ kind: chart.kind, lang, title, ids: chart.ids, series: data });
  written.set(chart, { head, cells, text });
  return text;
}

const sameRead = (a: Read, b: Read): boolean =>
  a.code === b.code && (a.value === b.value || (a.value.kind === b.value.kind && Object.is(a.value.v, b.value.v)));

const places = new WeakMap<readonly ChartSeriesCells[], readonly CellPlace[]>();

/** Every cell that a chart reads, each once. */
function placesIn(series: readonly ChartSeriesCells[]): readonly CellPlace[] {
  const known = places.get(series);
  if (known) return known;
  const found = new Map<string, CellPlace>();
  for (const { name, labels, values } of series) {
    if (name) found.set(`${name.row}:${name.col}`, name);
    for (const area of labels ? [labels, values] : [values]) {
      for (let row = area.top; row <= area.bottom; row++) {
        for (let col = area.left; col <= area.right; col++) found.set(`${row}:${col}`, { row, col });
      }
    }
  }
  const all = [...found.values()];
  places.set(series, all);
  return all;
}
