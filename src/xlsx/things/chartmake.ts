/**
 * Charts made of a block of cells, as Excel's Insert makes them. Which cells are headings, labels and numbers is read from
 * the block; the markup is Excel's own for each kind, with the series put in (`chartmakes.json`).
 */

import { type Refusal, refused } from '../numbers/refusal.ts';
import { fixedText, oneCell } from '../read/areas.ts';
import type { Area } from '../read/types.ts';
import { cellRef } from '../read/view.ts';
import { dateOrTime } from '../tools/fill.ts';
import { encodeFormula, escapeAttr, escapeText } from '../write/splice.ts';
import makes from './chartmakes.json' with { type: 'json' };
import { richTitle } from './charttitle.ts';
import { filled } from './filled.ts';
import type { ChartBlock, ChartCells, ChartIds, ChartMade, ChartSeriesCells } from './types.ts';

type ChartKind = keyof typeof makes.kinds;

/** What each kind is called, and whether it is drawn round, each point in a colour of its own. */
export const KINDS: ReadonlyMap<string, { readonly words: string; readonly pie: boolean }> = new Map<
  ChartKind,
  { words: string; pie: boolean }
>([
  ['column', { words: 'Columns', pie: false }],
  ['column-stacked', { words: 'Stacked columns', pie: false }],
  ['bar', { words: 'Bars', pie: false }],
  ['line', { words: 'Line', pie: false }],
  ['line-markers', { words: 'Line with dots', pie: false }],
  ['area', { words: 'Area', pie: false }],
  ['pie', { words: 'Pie', pie: true }],
  ['doughnut', { words: 'Ring', pie: true }],
]);

export const NAME = 'Chart';
/** The size of every chart made, in EMU: 5 by 3 inches. */
export const SIZE = { cx: 4_572_000, cy: 2_743_200 } as const;

export const CHART_TYPE = 'application/vnd.openxmlformats-officedocument.drawingml.chart+xml';
export const STYLE_TYPE = 'application/vnd.ms-office.chartstyle+xml';
export const COLORS_TYPE = 'application/vnd.ms-office.chartcolorstyle+xml';
export const CHART_REL = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships/chart';
export const STYLE_REL = 'http://schemas.microsoft.com/office/2011/relationships/chartStyle';
export const COLORS_REL = 'http://schemas.microsoft.com/office/2011/relationships/chartColorStyle';

const ACCENTS = [...makes.colors.matchAll(/<a:schemeClr val="(accent\d)"\/>/g)].map(([, accent]) => accent!);
const VARIATIONS = [...makes.colors.matchAll(/<cs:variation(?:\/>|>(.*?)<\/cs:variation>)/g)].map(
  ([, mods = '']) => mods,
);

/** How many series, or slices, get a colour of their own. */
export const MOST = ACCENTS.length * VARIATIONS.length;

// ---- How a block reads ----------------------------------------------------------------------------------------------

/** What a cell holds: words, a number, a date, nothing, or anything else. */
export type ChartCellKind = 'text' | 'number' | 'date' | 'empty' | 'other';

export function layoutOf(block: Area, at: (row: number, col: number) => ChartCellKind): ChartBlock | Refusal {
  const { top, left, bottom, right } = block;
  const rows = bottom - top + 1;
  const cols = right - left + 1;
  if (rows * cols === 1) return refused('Choose the cells the chart is to draw: more than one.');
  const isWords = (row: number, col: number): boolean => at(row, col) === 'text';
  const every = (first: number, last: number, holds: (line: number) => boolean): boolean => {
    for (let line = first; line <= last; line++) if (!holds(line)) return false;
    return true;
  };
  const dates = datesIn(block, at);
  const across = dates === 'across' || every(left + 1, right, col => isWords(top, col));
  const down = dates === 'down' || every(top + 1, bottom, row => isWords(row, left));
  const corner = at(top, left);
  // Years are numbers too: whoever means them for labels leaves the corner over them empty.
  const isLabel = (row: number, col: number): boolean => isWords(row, col) || at(row, col) === 'number';
  const leftOut = (): boolean =>
    (dates === 'across' || every(left + 1, right, col => isLabel(top, col))) &&
    (dates === 'down' || every(top + 1, bottom, row => isLabel(row, left)));
  const both = rows > 1 && cols > 1 && (corner === 'empty' ? leftOut() : corner === 'text' && across && down);
  // Without a heading of their own, dates begin in the corner.
  const heads = both || (rows > 1 && across && corner === (dates === 'across' ? 'date' : 'text'));
  const labels = both || (!heads && cols > 1 && down && corner === (dates === 'down' ? 'date' : 'text'));
  const numbers: Area = { top: heads ? top + 1 : top, left: labels ? left + 1 : left, bottom, right };

  const why = numbersProblem(numbers, at);
  if (why !== null) return refused(why);
  // Dates are labels, and name no series.
  const byRows = dates === null ? numbers.bottom - numbers.top <= numbers.right - numbers.left : dates === 'across';
  return { ok: true, byRows, heads, labels, series: seriesOf(block, numbers, { byRows, heads, labels }) };
}

/** Where dates stand beside the numbers: all the way down the first column, or across the first row. */
function datesIn(
  { top, left, bottom, right }: Area,
  at: (row: number, col: number) => ChartCellKind,
): 'down' | 'across' | null {
  let [down, across] = [bottom > top && right > left, bottom > top && right > left];
  for (let row = top + 1; down && row <= bottom; row++) down = at(row, left) === 'date';
  for (let col = left + 1; across && col <= right; col++) across = at(top, col) === 'date';
  return down === across ? null : down ? 'down' : 'across';
}

function numbersProblem(numbers: Area, at: (row: number, col: number) => ChartCellKind): string | null {
  let count = 0;
  let date: string | null = null;
  let words: string | null = null;
  let other: string | null = null;
  for (let row = numbers.top; row <= numbers.bottom; row++) {
    for (let col = numbers.left; col <= numbers.right; col++) {
      const kind = at(row, col);
      if (kind === 'number') count++;
      else if (kind === 'date') date ??= cellRef(row, col);
      else if (kind === 'text') words ??= cellRef(row, col);
      else if (kind === 'other') other ??= cellRef(row, col);
    }
  }
  if (count === 0) return 'Those cells hold no numbers to draw.';
  if (date) {
    return `${date} holds a date among the numbers. Choose cells with dates in their first column or row alone, and all the way along it.`;
  }
  if (words) return `${words} holds words among the numbers. A chart of words among numbers is not built yet.`;
  return other && `${other} holds TRUE, FALSE or an error. A chart of those is not built yet.`;
}

/** All cells that a chart draws. */
export const cellsOfChart = ({ layout }: ChartMade): readonly ChartCells[] =>
  layout.series.flatMap(({ name, labels, values }) => [name ?? [], labels ?? [], values].flat());

function seriesOf(
  { top, left }: Area,
  numbers: Area,
  { byRows, heads, labels }: Pick<ChartBlock, 'byRows' | 'heads' | 'labels'>,
): readonly ChartSeriesCells[] {
  const series: ChartSeriesCells[] = [];
  const [first, last] = byRows ? [numbers.top, numbers.bottom] : [numbers.left, numbers.right];
  for (let line = first; line <= last; line++) {
    series.push(
      byRows
        ? {
            name: labels ? oneCell(line, left) : null,
            labels: heads ? { ...numbers, top, bottom: top } : null,
            values: { ...numbers, top: line, bottom: line },
          }
        : {
            name: heads ? oneCell(top, line) : null,
            labels: labels ? { ...numbers, left, right: left } : null,
            values: { ...numbers, left: line, right: line },
          },
    );
  }
  return series;
}

// ---- What its cells hold --------------------------------------------------------------------------------------------

export type ChartCell = {
  readonly kind: 'text' | 'number' | 'empty' | 'logical' | 'error';
  /** The cell's own text for its value. */
  readonly v: string;
  /** Its number format's code, in Excel's English words. */
  readonly code: string;
};

type MadePoint = { readonly v: string; readonly code: string };

type MadeSeries = {
  readonly name: { readonly ref: string; readonly text: string | null } | null;
  readonly labels: {
    readonly ref: string;
    readonly texts: readonly (string | null)[];
    /** Where they are numbers, such as years. */
    readonly numbers: Omit<MadeSeries['values'], 'first'> | null;
  } | null;
  readonly values: {
    readonly ref: string;
    readonly code: string;
    /** The code of the first series' first cell, the same in every series. */
    readonly first: string;
    /** Null for a gap. */
    readonly points: readonly (MadePoint | null)[];
  };
};

const GENERAL = 'General';

export type ChartSheet = {
  /** Its name as a formula writes it, with its "!". */
  readonly prefix: string;
  readonly cell: (row: number, col: number) => ChartCell;
};

export function seriesData(
  series: readonly ChartSeriesCells[],
  sheetOf: (cells: ChartCells) => ChartSheet,
): readonly MadeSeries[] {
  const refOf = (area: ChartCells): string => fixedRef(sheetOf(area).prefix, area);
  const cellsIn = (area: ChartCells): readonly ChartCell[] => cellsOf(area, sheetOf(area).cell);
  const [start] = series;
  const first = start ? sheetOf(start.values).cell(start.values.top, start.values.left).code : GENERAL;
  const known = new Map<string, MadeSeries['labels']>();
  const labelsOf = (area: ChartCells): MadeSeries['labels'] => {
    const ref = refOf(area);
    const cells = cellsIn(area);
    const areNumbers = cells.every(({ kind }) => kind === 'number');
    const numbers = areNumbers ? { ref, ...pointsOf(cells) } : null;
    const labels = known.get(ref) ?? { ref, texts: cells.map(wordsOf), numbers };
    known.set(ref, labels);
    return labels;
  };
  return series.map(({ name, labels, values }) => {
    return {
      name: name && { ref: refOf(name), text: wordsOf(cellsIn(name)[0]!) },
      labels: labels && labelsOf(labels),
      values: {
        ref: refOf(values),
        first,
        ...pointsOf(cellsIn(values)),
      },
    };
  });
}

function cellsOf({ top, left, bottom, right }: Area, cell: (row: number, col: number) => ChartCell): ChartCell[] {
  const cells: ChartCell[] = [];
  for (let row = top; row <= bottom; row++) for (let col = left; col <= right; col++) cells.push(cell(row, col));
  return cells;
}

function wordsOf({ kind, v }: ChartCell): string | null {
  if (kind === 'empty') return null;
  return kind === 'logical' ? (v === '1' || v === 'true' ? 'TRUE' : 'FALSE') : v;
}

function pointOf({ kind, v, code }: ChartCell): MadePoint | null {
  if (kind === 'empty' || kind === 'error') return null;
  return { v: kind === 'number' ? v : '0', code };
}

function pointsOf(cells: readonly ChartCell[]): {
  readonly code: string;
  readonly points: readonly (MadePoint | null)[];
} {
  const points = cells.map(pointOf);
  return { code: points.find(point => point && point.code !== GENERAL)?.code ?? GENERAL, points };
}

/** A block's place as a chart's formulas write it. */
export const fixedRef = (prefix: string, area: Area): string => prefix + fixedText(area);

// ---- The parts ------------------------------------------------------------------------------------------------------

/** The colour of series, or slice, number k from 0. */
export function colourOf(k: number): string {
  const accent = ACCENTS[k % ACCENTS.length]!;
  const mods = VARIATIONS[Math.floor(k / ACCENTS.length) % VARIATIONS.length]!;
  return mods === '' ? `<a:schemeClr val="${accent}"/>` : `<a:schemeClr val="${accent}">${mods}</a:schemeClr>`;
}

type ChartAsked = {
  readonly kind: string;
  readonly lang: string;
  /** Its own words; null for Excel's automatic title. */
  readonly title: string | null;
  readonly ids: ChartIds;
  readonly series: readonly MadeSeries[];
};

function textsOf(kind: string): (typeof makes.kinds)['pie'] {
  if (!KINDS.has(kind)) throw new Error(`chartmake: ${JSON.stringify(kind)} is no kind of chart made here`);
  return makes.kinds[kind as 'pie'];
}

export function chartPart({ kind, lang, title, ids, series }: ChartAsked): string {
  const texts = textsOf(kind);
  const pie = KINDS.get(kind)!.pie;
  return filled(texts.chart, {
    lang: escapeAttr(lang),
    title: title === null ? '' : richTitle(title),
    series: series.map((one, i) => seriesXml(texts, one, i, ids)).join(''),
    legend: pie || series.length > 1 ? makes.legend : '',
    ax1: String(ids.ax[0]),
    ax2: String(ids.ax[1]),
    labelsFormat: series[0]?.labels ? makes.labelsFormat : '',
    // Left to itself Excel puts dates in order, and leaves room for the days between them.
    auto: dateOrTime(series[0]?.labels?.numbers?.code ?? GENERAL).date ? '0' : '1',
    valuesFormat: escapeAttr(series[0]?.values.first ?? GENERAL),
  });
}

function seriesXml(texts: ReturnType<typeof textsOf>, one: MadeSeries, i: number, { uid }: ChartIds): string {
  const { name, labels, values } = one;
  const point = (_: unknown, p: number): string => filled(texts.point, { p: String(p), colour: colourOf(p) });
  return filled(texts.series, {
    i: String(i),
    name: name ? `<c:tx>${wordsXml(name.ref, [name.text])}</c:tx>` : '',
    colour: colourOf(i),
    points: texts.point === undefined ? '' : values.points.map(point).join(''),
    labels: labels
      ? `<c:cat>${labels.numbers ? valuesXml(labels.numbers) : wordsXml(labels.ref, labels.texts)}</c:cat>`
      : '',
    values: `<c:val>${valuesXml(values)}</c:val>`,
    uid: `{${i.toString(16).toUpperCase().padStart(8, '0')}-${uid}}`,
  });
}

const placeXml = (ref: string): string => `<c:f>${encodeFormula(ref)}</c:f>`;

function wordsXml(ref: string, texts: readonly (string | null)[]): string {
  const points = texts.map((text, idx) =>
    text === null ? '' : `<c:pt idx="${idx}"><c:v>${escapeText(text)}</c:v></c:pt>`,
  );
  return `<c:strRef>${placeXml(ref)}<c:strCache><c:ptCount val="${texts.length}"/>${points.join('')}</c:strCache></c:strRef>`;
}

function valuesXml({ ref, code, points }: Omit<MadeSeries['values'], 'first'>): string {
  const written = points.map((point, idx) => {
    if (point === null) return '';
    const own = point.code === code ? '' : ` formatCode="${escapeAttr(point.code)}"`;
    return `<c:pt idx="${idx}"${own}><c:v>${escapeText(point.v)}</c:v></c:pt>`;
  });
  return `<c:numRef>${placeXml(ref)}<c:numCache><c:formatCode>${escapeText(code)}</c:formatCode><c:ptCount val="${points.length}"/>${written.join('')}</c:numCache></c:numRef>`;
}

export const stylePart = (kind: string): string => textsOf(kind).style;
export const colorsPart = (): string => makes.colors;
/** A chart's relationships to its look and its colours, which have its number. */
export const relsPart = (n: number): string => filled(makes.rels, { n: String(n) });

type Random = {
  /** A whole number, at least the low one and below the high one. */
  readonly int: (low: number, high: number) => number;
  readonly uuid: () => string;
};

export function newIds({ int, uuid }: Random): ChartIds {
  const axis = (): number => int(1_000_000_000, 2_147_483_647);
  const first = axis();
  let second = axis();
  while (second === first) second = axis();
  return { ax: [first, second], uid: uuid().toUpperCase().split('-').slice(1).join('-') };
}
