/**
 * The sheets that summary tables made here stand on. Such a sheet begins as its table lays it out, and every other change is
 * written into that.
 *
 * The table's cells have formats that are added to the stylesheet's end, each once for all tables. So their numbers depend
 * on which tables stand, and the sheet's text is worked out from that whenever it is asked for.
 */
import { attr, findTag } from '../read/tags.ts';
import type { CellPlace, ScannedSheet } from '../read/types.ts';
import { areaOfTable } from '../things/summary.ts';
import type { RowMemo } from '../write/place.ts';
import { prefixOf, spliced, withColon } from '../write/splice.ts';
import { cellXfsOf, listSplices, xfTexts } from '../write/stylelists.ts';
import { PIVOT_XFS, summarySheet } from '../write/summarysheet.ts';
import type { Attribute, SummaryRow } from '../write/types.ts';
import { areaRef, cellRef, inArea } from './areas.ts';
import { kept, keptFor, original, standing } from './state.ts';
import type { SheetKey, StyleNeed, SummaryEntry } from './types/entries.ts';
import type { OpenedPart, RailState } from './types/state.ts';

/** Where every table is laid out; rows and columns move it from there. */
export const CORNER = { row: 3, col: 1 };

/** The tables that were laid out here on a sheet's part: what the file says of such a one does not hold any more. */
export const summariesOn: (rail: RailState, part: string) => readonly SummaryEntry[] = keptFor((rail, part) =>
  standing(rail, 'summary').filter(entry => entry.part === part),
);

/** The name of the one that a cell is part of. */
export const summaryAt = (rail: RailState, part: string, cell: CellPlace): string | undefined =>
  summariesOn(rail, part).find(entry => inArea(cell, areaOfTable(entry)))?.table.name;

type SummaryMade = SummaryEntry & { readonly origin: { readonly kind: 'made' } };

/** The tables made here, the oldest first. */
export const summariesMade = kept<readonly SummaryMade[]>(rail =>
  standing(rail, 'summary').filter((entry): entry is SummaryMade => entry.origin.kind === 'made'),
);

/** Sheets with a table made here begin with formats whose numbers hang on which of them stand. */
export const summarySheets = (rail: RailState): readonly SheetKey[] => summariesMade(rail).map(({ sheet }) => sheet);

/** The table that a sheet's part was made for. */
export const summaryOn = (rail: RailState, part: string): SummaryMade | null => byPart(rail).get(part) ?? null;

const byPart = kept<ReadonlyMap<string, SummaryMade>>(
  rail => new Map(summariesMade(rail).map(entry => [entry.part, entry])),
);

// ---- The formats of its cells ---------------------------------------------------------------------------------------------

type SummaryFormats = {
  /** The cell format of each look that a standing table uses. */
  readonly numbers: ReadonlyMap<string, number>;
  /** The stylesheet with those that it did not have. */
  readonly styles: string;
};

const summaryFormats = kept<SummaryFormats | null>(rail => {
  const used = new Set(summariesMade(rail).flatMap(({ origin }) => origin.looks));
  if (used.size === 0 || rail.stylesPart === null) return null;
  const { text } = original(rail, rail.stylesPart);
  const list = cellXfsOf(text);
  if (list === null) throw new Error('rail: a summary table in a workbook without cell formats');
  const prefix = withColon(prefixOf(list.tag.name));
  const had = xfTexts(text);
  const numbers = new Map<string, number>();
  const added: string[] = [];
  const hasStyles = findTag(text, 'cellStyleXfs') !== null;
  for (const { look, xf } of PIVOT_XFS) {
    if (!used.has(look)) continue;
    // A format names a cell style only where the workbook keeps some.
    const markup = (hasStyles ? xf : xf.replace(' xfId="0"', '')).replace(/<(\/?)/g, `<$1${prefix}`);
    const own = had.indexOf(markup);
    numbers.set(look, own >= 0 ? own : had.length + added.length);
    if (own < 0) added.push(markup);
  }
  const splices = listSplices(text, list.tag, list.close, had.length, added);
  return { numbers, styles: spliced(text, splices, 'rail: two formats of summary tables overlap') };
});

/** The stylesheet that every other format is added to; null where no table needs one of its own. */
export const stylesWithLooks = (rail: RailState): string | null => summaryFormats(rail)?.styles ?? null;

/** The cell format that each look of the standing tables is written with. */
const summaryLooks = (rail: RailState): ReadonlyMap<string, number> => summaryFormats(rail)?.numbers ?? new Map();

const PLAIN: StyleNeed = { base: 0 };
const SET_IN: ReadonlyMap<string, StyleNeed> = new Map([
  ['label', { base: 0, align: { horizontal: 'left' } }],
  ['inner', { base: 0, align: { horizontal: 'left', indent: 1 } }],
]);

/**
 * A table's look as one that a copied cell keeps when the table goes, for a format that the file does not have. It is the very
 * same record at each time: by that a cell is known to look as it did.
 */
const summaryNeeds = kept<ReadonlyMap<number, StyleNeed>>(
  rail => new Map(Array.from(summaryLooks(rail), ([look, number]) => [number, SET_IN.get(look) ?? PLAIN])),
);

/** Cells that the file gives one format share one look, so whoever works looks out does so once. */
const formatNeeds = new Map<number, StyleNeed>();

/** The look of a cell format. A table's own have numbers past the file's; any other that is not there is drawn as the first. */
export function needOfFormat(rail: RailState, s: number): StyleNeed {
  const { xfs } = rail.reader.styles;
  const isThere = xfs[s] !== undefined;
  const laid = isThere ? undefined : summaryNeeds(rail).get(s);
  if (laid) return laid;
  const base = isThere || xfs.length === 0 ? s : 0;
  const need = formatNeeds.get(base) ?? { base };
  formatNeeds.set(base, need);
  return need;
}

// ---- The sheet ------------------------------------------------------------------------------------------------------------

/** A sheet made for a table: blank until the table stands, and again when it was taken back. */
export class SummarySheet implements OpenedPart {
  readonly encoding = 'utf-8';
  readonly roundTrips = true;
  readonly isMade = true;
  /** As it was added. */
  readonly blank: string;
  readonly #textNow: () => string;
  /** What was read of the last text. */
  #read: Pick<OpenedPart, 'text' | 'scan' | 'formulas' | 'rows'>;

  constructor(rail: RailState, part: string, blank: string) {
    this.blank = blank;
    this.#textNow = () => textMade(rail, part) ?? blank;
    this.#read = { text: blank, scan: null, formulas: null, rows: new Map() };
  }

  get text(): string {
    return this.#textNow();
  }

  get scan(): ScannedSheet | null {
    return this.#now().scan;
  }

  set scan(scan: ScannedSheet | null) {
    this.#now().scan = scan;
  }

  get formulas(): OpenedPart['formulas'] {
    return this.#now().formulas;
  }

  set formulas(formulas: OpenedPart['formulas']) {
    this.#now().formulas = formulas;
  }

  get rows(): RowMemo {
    return this.#now().rows;
  }

  #now() {
    const { text } = this;
    if (this.#read.text !== text) this.#read = { text, scan: null, formulas: null, rows: new Map() };
    return this.#read;
  }
}

/** The blank sheet that a standing table was laid out on; null for any other part. */
export function summaryBlank(rail: RailState, part: string): string | null {
  const sheet = rail.originals.get(part);
  return sheet instanceof SummarySheet && summaryOn(rail, part) !== null ? sheet.blank : null;
}

const textMade: (rail: RailState, part: string) => string | null = keptFor((rail, part) => {
  const entry = summaryOn(rail, part);
  const blank = summaryBlank(rail, part);
  if (entry === null || blank === null) return null;
  const { grid, widths } = entry.origin;
  const numbers = summaryLooks(rail);
  const descent = descentIn(blank);
  const rows = new Map<number, SummaryRow & { readonly cells: SummaryRow['cells'][number][] }>();
  for (const { row, col, v, look } of grid.cells) {
    const r = CORNER.row + row;
    const line = rows.get(r) ?? { r, spans: `1:${grid.width}`, descent, cells: [] };
    rows.set(r, line);
    const value = typeof v === 'number' ? ({ kind: 'n', v } as const) : ({ kind: 's', v } as const);
    line.cells.push({
      ref: cellRef(r, CORNER.col + col),
      s: look === null ? 0 : (numbers.get(look) ?? 0),
      value,
    });
  }
  const cols = widths.map(({ col, width }) => ({ col: col + 1, width }));
  return summarySheet(blank, { ref: areaRef(areaOfTable({ corner: CORNER, grid })), cols, rows: [...rows.values()] });
});

/** The text descent that the sheet gives its rows, under the name that it has there. */
function descentIn(blank: string): Attribute | null {
  const format = findTag(blank, 'sheetFormatPr');
  const name = [...(format?.attrs.keys() ?? [])].find(one => one.endsWith(':dyDescent'));
  const value = name === undefined ? null : attr(format, name);
  return name === undefined || value === null ? null : [name, value];
}
