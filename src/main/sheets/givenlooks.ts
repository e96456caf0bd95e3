/**
 * What is laid over a sheet's cells: its colour rules, tables and sparklines, each kept for as long as what it reads
 * stands as it is, and the looks they come to.
 */
import type { DrawnLook, SparkDraw } from '../../bridge/types.ts';
import { pivotLooks } from '../../xlsx/display/pivotlook.ts';
import { CONSTANT, formatBorders, listRules, makeRules, readDxfs } from '../../xlsx/display/rules/index.ts';
import { readSparklines, sparkCells } from '../../xlsx/display/sparklines.ts';
import { customStyles, tableLooks, tableSettings } from '../../xlsx/display/tablelook.ts';
import type {
  ColourRule,
  ColourRules,
  CustomStyles,
  LaidBorder,
  LaidFont,
  ListedRule,
  RuleContext,
  RuleLook,
  TableLook,
} from '../../xlsx/display/types.ts';
import { orNull } from '../../xlsx/formula/values.ts';
import { resolveColor, underlineOf } from '../../xlsx/read/looks.ts';
import { partText } from '../../xlsx/read/parts.ts';
import type { Area, Look, ReaderSheet } from '../../xlsx/read/types.ts';
import { cellsAt } from './cells.ts';
import { anything, kept, keptFor } from './kept.ts';
import { calcOf, objectsShown } from './prepare.ts';
import type { DrawnTable, PreparedView } from './types.ts';

const coloursOf = ({ theme, reader }: PreparedView) => ({ theme, indexed: reader.styles.indexed });

type KeptRules = {
  readonly made: ColourRules | null;
  /** The cells they read, where they read no others. */
  readonly areas: readonly Area[] | null;
};

/** Rules that read their own cells alone outlast changes elsewhere. */
const ruled = keptFor<KeptRules>(
  (prep, index, { areas }) => {
    const cells = areas === null ? null : cellsAt(prep, index);
    return cells === null || areas === null ? anything(prep) : [cells.sheet.around, cells.stampOf(areas)];
  },
  (prep, index) => {
    const sheet = prep.reader.sheet(index);
    const made = sheet === null || sheet.counts.conditionalFormatting === 0 ? null : drawnRules(prep, index, sheet);
    const own = made?.rules.every(rule => readsItsCellsAlone(rule.whole()))
      ? made.rules.flatMap(({ areas }) => areas)
      : null;
    return { made, areas: own };
  },
);

/** Null for a sheet without colour rules. */
export const rulesOf = (prep: PreparedView, index: number): ColourRules | null => ruled(prep, index).made;

/** Whether the values of a rule's own cells decide it, and no formula. */
const readsItsCellsAlone = ({ formulas, scale, bar, icons }: ColourRule): boolean =>
  formulas.every(text => CONSTANT.test(text)) &&
  [scale, bar, icons].every(points => points?.points.every(({ type }) => type !== 'formula') ?? true);

/** The rules as the sheet has them: a value that others are coloured by changes none of them. */
const rulesRead = keptFor<readonly ListedRule[]>(
  (prep, index) => [prep.reader.sheet(index)?.around],
  (prep, index) => listRules(prep.reader.sheet(index)?.around ?? ''),
);

function drawnRules(prep: PreparedView, index: number, sheet: ReaderSheet): ColourRules | null {
  const calc = calcOf(prep);
  const context: RuleContext = {
    ...coloursOf(prep),
    sheet: index,
    model: calc.model,
    evaluateRule: (text, row, col, anchor) => calc.evaluateRule(index, row, col, text, anchor),
  };
  return makeRules(sheet.around, prep.lookTexts.styles, context, rulesRead(prep, index));
}

/** The sheet's tables that have a style to draw, PivotTables among them. */
export const tablesOf: (prep: PreparedView, index: number) => readonly DrawnTable[] = keptFor(
  prep => [objectsShown(prep)],
  (prep, index) => {
    const objects = objectsShown(prep);
    const styled = objects.tablesOn(index).flatMap(table => {
      const settings = tableSettings(partText(prep.book.pkg, table.part));
      if (settings.style === null) return [];
      const engine = tableLooks({ ...table, ...settings }, { ...coloursOf(prep), custom: customStylesOf(prep) });
      return engine === null ? [] : [{ area: table.area, engine }];
    });
    const summed = objects
      .pivotsOn(index)
      .flatMap(
        ({ part }) =>
          pivotLooks(partText(prep.book.pkg, part), coloursOf(prep), format => bordersOf(prep)(format)) ?? [],
      );
    return [...styled, ...summed];
  },
);

const bordersOf: (prep: PreparedView) => (format: number) => LaidBorder = kept(
  () => [],
  prep => formatBorders(prep.lookTexts.styles, coloursOf(prep)),
);

/** The stylesheet's own table styles. */
const customStylesOf: (prep: PreparedView) => CustomStyles = kept(
  () => [],
  prep => customStyles(prep.lookTexts.styles, readDxfs(prep.lookTexts.styles, coloursOf(prep))),
);

const NO_SPARKS: ReadonlyMap<string, SparkDraw> = new Map();

/** By "row:col". */
export const sparksOf: (prep: PreparedView, index: number) => ReadonlyMap<string, SparkDraw> = keptFor(
  anything,
  (prep, index) => {
    const sheet = prep.reader.sheet(index);
    const groups = sheet?.around.includes('sparklineGroup') ? readSparklines(sheet.around) : [];
    if (groups.length === 0) return NO_SPARKS;
    const budget = { left: MOST_CELLS };
    return sparkCells(
      groups,
      text => numbersNamed(prep, index, text, budget),
      (colour, fallback) => resolveColor(colour, { ...coloursOf(prep), fallback }),
    );
  },
);

/** The most rows, and columns, of a block that a sparkline reads. */
const MOST_POINTS = 1000;
/** The most cells that all the sparklines of a sheet read: about a second's work. Those past it draw nothing. */
const MOST_CELLS = 3_000_000;

/** The numbers of the cells a formula names, null for a cell without one; null when it names none. */
function numbersNamed(
  prep: PreparedView,
  index: number,
  text: string,
  budget: { left: number },
): readonly (number | null)[] | null {
  if (budget.left <= 0) return null;
  const calc = calcOf(prep);
  const areas = calc.cellsNamed(index, text);
  if (areas === null) return null;
  const numbers: (number | null)[] = [];
  for (const { sheet, top, left, bottom, right } of areas) {
    for (let row = top; row <= Math.min(bottom, top + MOST_POINTS - 1); row++) {
      for (let col = left; col <= Math.min(right, left + MOST_POINTS - 1); col++) {
        const value = orNull(() => calc.model.cell(sheet, row, col));
        numbers.push(typeof value === 'number' ? value : null);
      }
    }
  }
  budget.left -= numbers.length;
  return numbers;
}

// ---- Looks ------------------------------------------------------------------------------------------------------------

/** A table's look under a cell's own: it shows wherever the cell is as plain as the workbook's first format. */
export function tabled(base: Look, table: TableLook, plain: Look, hasOwnInk: boolean): Look {
  const set = Object.entries(table.font).filter(([name]) => {
    const property = name as keyof LaidFont;
    return property === 'color' ? !hasOwnInk : base.font[property] === plain.font[property];
  });
  const ownFill = base.fill !== null && base.fill !== plain.fill;
  const { left, right, top, bottom } = base.border;
  return {
    ...base,
    font: fontWith(base.font, Object.fromEntries(set)),
    fill: ownFill || table.fill === undefined ? base.fill : table.fill,
    border: {
      left: left ?? table.border.left ?? null,
      right: right ?? table.border.right ?? null,
      top: top ?? table.border.top ?? null,
      bottom: bottom ?? table.border.bottom ?? null,
    },
  };
}

/** A colour rule's look over a cell's. */
export function ruledLook(base: Look, { font, fill, border, bar, icon }: RuleLook): DrawnLook {
  const { left, right, top, bottom } = { ...base.border, ...border };
  return {
    ...base,
    font: fontWith(base.font, font),
    fill: fill === undefined ? base.fill : fill === 'none' ? null : fill,
    border: { left, right, top, bottom },
    ...(bar && { bar }),
    ...(icon && { icon }),
  };
}

/** "none" takes an underline away. */
export const fontWith = (font: Look['font'], laid: LaidFont): Look['font'] => ({
  ...font,
  ...laid,
  underline: laid.underline === undefined ? font.underline : underlineOf(laid.underline),
});
