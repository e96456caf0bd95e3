/** Texts that have several looks inside one cell: each stretch in the font it is drawn in. */
import type { DrawnLook, TextRun } from '../../bridge/types.ts';
import type { LaidFont } from '../../xlsx/display/types.ts';
import { resolveColor, underlineOf } from '../../xlsx/read/looks.ts';
import { runsIn } from '../../xlsx/read/strings.ts';
import type { CellRecord, Look, ReaderSheet, RichRun, ShownCell } from '../../xlsx/read/types.ts';
import { fontWith } from './givenlooks.ts';
import type { PreparedView } from './types.ts';

/** Stretches of different texts that one answer brings: the largest screen has no room for so many letters. */
const MOST_SENT = 100_000;

/** Gives the cells of one answer the stretches of their texts. */
export function runsOn(prep: PreparedView, sheet: ReaderSheet) {
  /** The looks sent, and the shared texts that have them. */
  const sent = new Set<DrawnLook | number>();
  let count = 0;
  /**
   * A cell's look with the stretches of its text; the look as it is where the whole text has one. What a colour rule lays
   * over the cell's font it lays over every stretch.
   */
  return (
    cell: CellRecord,
    shown: ShownCell,
    style: number | DrawnLook,
    laid: LaidFont | undefined,
  ): number | DrawnLook => {
    const { index } = shown;
    if (count >= MOST_SENT && (index === undefined || !sent.has(index))) return style;
    const runs = runsOf(prep, sheet, cell, shown);
    if (runs === null) return style;
    const look = typeof style === 'object' ? style : (prep.looks[style] ?? prep.looks[0]!);
    const drawn = drawnWith(prep, runs, look, laid);
    if (drawn === look) return style;
    if (!sent.has(drawn)) count += runs.length;
    sent.add(drawn);
    if (index !== undefined) sent.add(index);
    return drawn;
  };
}

/**
 * What the stretches of a text come to in each look: thousands of cells may share a text of thousands of stretches. A look
 * belongs to the workbook's fonts and theme, and to the rule that lies over it.
 */
const drawnRuns = new WeakMap<readonly RichRun[], WeakMap<DrawnLook, DrawnLook>>();

function drawnWith(
  prep: PreparedView,
  runs: readonly RichRun[],
  look: DrawnLook,
  laid: LaidFont | undefined,
): DrawnLook {
  let known = drawnRuns.get(runs);
  if (known === undefined) drawnRuns.set(runs, (known = new WeakMap()));
  let drawn = known.get(look);
  if (drawn === undefined) {
    const fonts = runs.map(run => ({ text: run.text, font: fontOf(prep, run, look.font, laid) }));
    drawn = fonts.every(({ font }) => isSame(font, look.font)) ? look : { ...look, runs: fonts };
    known.set(look, drawn);
  }
  return drawn;
}

/** The whole text of some stretches. */
const wholeTexts = new WeakMap<readonly RichRun[], string>();

function wholeText(runs: readonly RichRun[]): string {
  let text = wholeTexts.get(runs);
  if (text === undefined) wholeTexts.set(runs, (text = runs.map(run => run.text).join('')));
  return text;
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
  return runs !== null && runs.length > 0 && wholeText(runs) === shown.text ? runs : null;
}

function fontOf(prep: PreparedView, run: RichRun, own: Look['font'], laid: LaidFont | undefined): TextRun['font'] {
  if (run.inherits) return own;
  const { theme, reader } = prep;
  const font = {
    name: run.font ?? own.name,
    size: run.size ?? own.size,
    bold: run.bold ?? false,
    italic: run.italic ?? false,
    underline: underlineOf(run.underline ?? null),
    strike: run.strike ?? false,
    color: resolveColor(run.color, { theme, indexed: reader.styles.indexed, fallback: '#000000' }),
    vertAlign: run.vertAlign ?? null,
  };
  return laid === undefined ? font : fontWith(font, laid);
}

const isSame = (a: Look['font'], b: Look['font']): boolean =>
  a === b || Object.entries(a).every(([key, value]) => (b[key as keyof Look['font']] ?? null) === value);
