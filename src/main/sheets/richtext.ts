/** Texts that have several looks inside one cell: each stretch in the font it is drawn in. */
import type { DrawnLook, TextRun } from '../../bridge/types.ts';
import type { LaidFont } from '../../xlsx/display/types.ts';
import { resolveColor } from '../../xlsx/read/looks.ts';
import { runsIn } from '../../xlsx/read/strings.ts';
import type { CellRecord, Look, ReaderSheet, RichRun, ShownCell } from '../../xlsx/read/types.ts';
import { fontWith } from './overlays.ts';
import type { PreparedView } from './types.ts';

/**
 * A cell's look with the stretches of its text; the look as it is where the whole text has one. What a colour rule lays
 * over the cell's font it lays over every stretch.
 */
export function withRuns(
  prep: PreparedView,
  sheet: ReaderSheet,
  cell: CellRecord,
  shown: ShownCell,
  style: number | DrawnLook,
  laid: LaidFont | undefined,
): number | DrawnLook {
  const read = runsOf(prep, sheet, cell, shown);
  if (read === null) return style;
  const look = typeof style === 'object' ? style : (prep.looks[style] ?? prep.looks[0]!);
  const runs = read.map(run => ({ text: run.text, font: fontOf(prep, run, look.font, laid) }));
  return runs.every(({ font }) => isSame(font, look.font)) ? style : { ...look, runs };
}

function runsOf(
  { reader }: PreparedView,
  sheet: ReaderSheet,
  cell: CellRecord,
  shown: ShownCell,
): readonly RichRun[] | null {
  if (shown.kind !== 'text') return null;
  let runs: readonly RichRun[] | null = null;
  if (cell.t === 's') runs = reader.strings.runs.get(shown.index ?? -1) ?? null;
  else if (cell.t === 'inlineStr' && cell.is !== null) runs = runsIn(cell.own ?? sheet.text, ...cell.is);
  // A format may put words of its own round the text: what is shown then has one look.
  return runs !== null && runs.length > 0 && runs.map(({ text }) => text).join('') === shown.text ? runs : null;
}

function fontOf(prep: PreparedView, run: RichRun, own: Look['font'], laid: LaidFont | undefined): TextRun['font'] {
  if (run.inherits) return own;
  const { theme, reader } = prep;
  const font = {
    name: run.font ?? own.name,
    size: run.size ?? own.size,
    bold: run.bold ?? false,
    italic: run.italic ?? false,
    underline: run.underline ?? null,
    strike: run.strike ?? false,
    color: resolveColor(run.color, { theme, indexed: reader.styles.indexed, fallback: '#000000' }),
    vertAlign: run.vertAlign ?? null,
  };
  return laid === undefined ? font : fontWith(font, laid);
}

const isSame = (a: Look['font'], b: Look['font']): boolean =>
  a === b || Object.entries(a).every(([key, value]) => (b[key as keyof Look['font']] ?? null) === value);
