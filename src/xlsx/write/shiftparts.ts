/**
 * What a sheet has beside its cells that rows and columns move: its notes, their boxes in the old-style drawing and its
 * tables, found through its relationships; and formulas and blocks in any part, moved where they stand.
 */
import { areaText } from '../read/areas.ts';
import { parseRange } from '../read/sheet.ts';
import { findTag, findTags, findTagsAmong } from '../read/tags.ts';
import type { Area, PackageView, Splice } from '../read/types.ts';
import { readRels } from '../read/workbook.ts';
import { closeOf, endOf } from './elements.ts';
import { formulaElements } from './formulaelements.ts';
import { attrSplice, encodeFormula, spliced } from './splice.ts';
import type { FormulaRewrite } from './types.ts';

export const CHART_TYPE = 'application/vnd.openxmlformats-officedocument.drawingml.chart+xml';
/** Charts of the newer kind: a waterfall, a treemap or the like. */
export const CHARTEX_TYPE = 'application/vnd.ms-office.chartex+xml';
export const TABLE_TYPE = 'application/vnd.openxmlformats-officedocument.spreadsheetml.table+xml';

/**
 * What holds the formulas of a chart. Of a series with something filtered out, `f` has the cells that show, and `sqref` in
 * an extension all of them: Excel builds the series from those.
 */
export const CHART_FORMULAS: ReadonlySet<string> = new Set(['f', 'sqref']);
/** What holds those of a sheet: of its cells, its rules and its sparklines. */
export const SHEET_FORMULAS: ReadonlySet<string> = new Set(['f', 'formula', 'formula1', 'formula2']);
export const TABLE_FORMULAS: ReadonlySet<string> = new Set(['calculatedColumnFormula', 'totalsRowFormula']);

export const splice = (text: string, splices: readonly Splice[]): string =>
  spliced(text, splices, 'shiftbook: two splices overlap — refusing to write a part');

/** A sheet's relationships by kind. */
export type SheetParts = {
  readonly notes: string | null;
  /** The old-style drawing that holds the notes' boxes. */
  readonly vml: string | null;
  readonly tables: readonly string[];
  readonly pivots: readonly string[];
  /** The drawing that holds its pictures, shapes and charts. */
  readonly drawing: string | null;
  readonly threads: string | null;
  /** Every other kind, by the last word of its type. */
  readonly others: readonly string[];
};

export function sheetParts(pkg: PackageView, part: string): SheetParts {
  let notes: string | null = null;
  let vml: string | null = null;
  // A file can relate to one part very many times.
  const tables = new Set<string>();
  const pivots = new Set<string>();
  let drawing: string | null = null;
  let threads: string | null = null;
  const others: string[] = [];
  for (const { type, target, external } of readRels(pkg, part).values()) {
    if (external) continue;
    if (type.endsWith('/comments')) notes = target;
    else if (type.endsWith('/vmlDrawing')) vml = target;
    else if (type.endsWith('/table')) tables.add(target);
    else if (type.endsWith('/pivotTable')) pivots.add(target);
    else if (type.endsWith('/drawing')) drawing = target;
    else if (/threadedComment/i.test(type)) threads = target;
    else if (!type.endsWith('/printerSettings') && !type.endsWith('/hyperlink')) others.push(type.split('/').at(-1)!);
  }
  return { notes, vml, tables: [...tables], pivots: [...pivots], drawing, threads, others };
}

// ---- The notes' boxes ----

/** A text inside a note's shape. */
type Piece = { readonly from: number; readonly to: number };

type NoteShape = {
  /** Its cell, counted from 0. */
  readonly row: number;
  readonly col: number;
  /** The whole shape. */
  readonly start: number;
  readonly end: number;
  readonly rowAt: Piece;
  readonly colAt: Piece;
  /**
   * Left column, offset, top row, offset, right column, offset, bottom row, offset, from 0; null unless there are
   * exactly these eight.
   */
  readonly anchor: (Piece & { readonly numbers: readonly number[] }) | null;
};

/** The notes of an old-style drawing, and whether it holds anything else. Excel writes these parts with fixed prefixes. */
export function vmlShapes(text: string): { readonly notes: readonly NoteShape[]; readonly other: boolean } {
  const notes: NoteShape[] = [];
  let other = false;
  for (const shape of findTags(text, 'shape').filter(tag => tag.name === 'v:shape')) {
    const end = closeOf(text, shape)?.at ?? shape.end;
    const pieceOf = (local: string): Piece | null => {
      const tag = findTag(text, local, shape.end, end);
      const close = tag && !tag.empty ? closeOf(text, tag) : null;
      return tag && close && { from: tag.end, to: close.at };
    };
    const data = findTag(text, 'ClientData', shape.end, end);
    const rowAt = pieceOf('Row');
    const colAt = pieceOf('Column');
    if (data?.attrs.get('ObjectType') !== 'Note' || !rowAt || !colAt) {
      other = true;
      continue;
    }
    const anchorAt = pieceOf('Anchor');
    const numbers = anchorAt ? text.slice(anchorAt.from, anchorAt.to).split(',').map(Number) : [];
    notes.push({
      row: Number(text.slice(rowAt.from, rowAt.to)),
      col: Number(text.slice(colAt.from, colAt.to)),
      start: shape.start,
      end: endOf(text, shape),
      rowAt,
      colAt,
      anchor: anchorAt && numbers.length === 8 && numbers.every(Number.isFinite) ? { ...anchorAt, numbers } : null,
    });
  }
  return { notes, other };
}

// ---- Formulas and blocks in any part ----

type ShiftedElements = {
  readonly text: string;
  /** A reference became #REF!. */
  readonly lost: boolean;
  /** The first formula that cannot be read. */
  readonly bad: string | null;
};

/** A part with the formulas that these elements hold moved. */
export function shiftElements(
  text: string,
  locals: ReadonlySet<string>,
  moved: (formula: string) => FormulaRewrite,
): ShiftedElements {
  const splices: Splice[] = [];
  let lost = false;
  let bad: string | null = null;
  for (const formula of formulaElements(text, locals)) {
    const now = moved(formula.text);
    if (now.bad) bad ??= formula.text;
    lost ||= now.lost;
    if (now.changed) splices.push({ at: formula.from, end: formula.to, insert: encodeFormula(now.text) });
  }
  return { text: splice(text, splices), lost, bad };
}

/** A part with what these elements hold said otherwise. */
export const withElements = (text: string, locals: ReadonlySet<string>, now: (held: string) => string): string =>
  shiftElements(text, locals, held => ({ text: now(held), changed: now(held) !== held, bad: false, lost: false })).text;

/** The elements of a table's part that name blocks of its sheet. */
const TABLE_BLOCKS: ReadonlySet<string> = new Set(['table', 'autoFilter', 'sortState', 'sortCondition']);

/**
 * A table's part with its blocks moved; null when one of them is gone. Its filter goes down to its totals, also over rows
 * put in right above these.
 */
export function movedTable(text: string, move: (area: Area) => Area | null): string | null {
  const table = findTag(text, 'table');
  const area = parseRange(table?.attrs.get('ref') ?? '');
  const totals = Number(table?.attrs.get('totalsRowCount') ?? 0);
  const now = area && move(area);
  return movedRefs(text, TABLE_BLOCKS, (block, local) => {
    const moved = move(block);
    const toTotals = local === 'autoFilter' && totals > 0 && block.bottom === (area?.bottom ?? 0) - totals;
    return moved && now && toTotals ? { ...moved, bottom: now.bottom - totals } : moved;
  });
}

/** A part with the blocks that these elements name moved; null when one of them is gone. */
export function movedRefs(
  text: string,
  locals: ReadonlySet<string>,
  move: (area: Area, local: string) => Area | null,
): string | null {
  const splices: Splice[] = [];
  for (const tag of findTagsAmong(text, locals)) {
    const ref = tag.attrs.get('ref');
    const area = ref === undefined ? null : parseRange(ref);
    if (!area) continue;
    const moved = move(area, tag.local);
    if (!moved) return null;
    const now = areaText(moved);
    if (now !== ref) splices.push(...attrSplice(text, tag, 'ref', now));
  }
  return splice(text, splices);
}
