/**
 * A sheet's colour rules drawn: for any run of rows, which cells they change and how. The highest rule goes first and a
 * lower one fills only what it left; a rule that stops leaves every lower one out at that cell.
 */
import { isOver, together } from '../../formula/budget.ts';
import { compare } from '../../formula/coerce.ts';
import type { PlainValue } from '../../formula/types.ts';
import { isBlank, isError, orNull } from '../../formula/values.ts';
import { covers } from '../../read/areas.ts';
import type { Area } from '../../read/types.ts';
import { MAX_COL, MAX_ROW } from '../../read/view.ts';
import type {
  ColourRule,
  ColourRules,
  DxfLook,
  LaidBorder,
  LaidFont,
  ListedRule,
  RuleContext,
  RuleLook,
} from '../types.ts';
import { barFor, iconFor, scaleColour } from './draw.ts';
import { formatBorders, readDxfs } from './dxfs.ts';
import { keyOf, type RuleFigures, type StatsRoom, statsOf } from './figures.ts';
import { listRules, readRules } from './read.ts';

export { formatBorders, listRules, readDxfs, readRules, scaleColour };

/**
 * What the rules of one screen may ask: cells, and steps of their formulas, about a second's work each. A file can lay fifty
 * thousand rules over the whole sheet; the lowest of them then draw nothing.
 */
const MOST_ASKED = 5_000_000;
const SCREEN_STEPS = 8_000_000;

/** The cells that the figures of all a sheet's rules are gathered from. */
const MOST_READ = 20_000_000;

/** The kinds that draw something of their own and need no format. */
const DRAWN: ReadonlySet<string | null> = new Set(['colorScale', 'dataBar', 'iconSet']);

/** The kinds that give every number of their range the same kind of mark, and leave nothing for a lower one of their kind. */
const LEAVES_NOTHING: ReadonlySet<string | null> = new Set(['colorScale', 'dataBar']);

/** Null for a sheet without rules. `read` is what `listRules` answered for the sheet, where that is known. */
export function makeRules(
  sheetText: string,
  stylesText: string,
  context: RuleContext,
  read: readonly ListedRule[] = listRules(sheetText),
): ColourRules | null {
  const rules = read.toSorted((a, b) => a.priority - b.priority);
  if (rules.length === 0) return null;
  const formats = readDxfs(stylesText, context);
  const room = { left: MOST_READ };
  // A sheet may have tens of thousands of rules, and the screen shows cells of a few.
  const tests: Test[] = [];
  const given = formats.map(ownLook);
  const laid = laying([...given, NO_LOOK]);
  return {
    rules,
    forRows(first, last, lastCol = MAX_COL) {
      const looks = new Map<string, RuleLook>();
      const draw = (): void => layOver(looks, first, last, lastCol);
      together(draw, draw, SCREEN_STEPS);
      return looks;
    },
  };

  function layOver(looks: Map<string, RuleLook>, first: number, last: number, lastCol: number): void {
    const cells = new Map<number, CellNow>();
    let left = MOST_ASKED;
    /** Blocks in which all numbers have a mark of a kind. */
    const marked: { readonly type: string | null; readonly area: Area }[] = [];
    for (const [place, { areas, whole: read }] of rules.entries()) {
      for (const area of areas) {
        const bottom = Math.min(last, area.bottom, MAX_ROW);
        const right = Math.min(area.right, lastCol);
        const here = { top: Math.max(first, area.top), left: area.left, bottom, right };
        if (here.top > bottom || here.left > right) continue;
        const rule = read();
        const draws = DRAWN.has(rule.type);
        const format = given[rule.dxfId ?? -1];
        if (format === undefined && !draws) break;
        const own = format ?? NO_LOOK;
        const fills = !draws && !rule.stopIfTrue;
        tests[place] ??= testOf(rule, context, room);
        const test = tests[place];
        if (test === NEVER) break;
        const marks = LEAVES_NOTHING.has(rule.type) && !rule.stopIfTrue;
        if (marks && marked.some(({ type, area: over }) => type === rule.type && covers(over, here))) continue;
        let whole = marks;
        left -= (bottom - here.top + 1) * (right - here.left + 1);
        if (left < 0) return;
        for (let row = here.top; row <= bottom; row++) {
          if (isOver()) return;
          for (let col = area.left; col <= right; col++) {
            const at = row * MAX_COL + col;
            let cell = cells.get(at);
            if (cell === undefined) {
              cells.set(at, (cell = { value: valueAt(context, row, col), look: null, stopped: false }));
            }
            const { value, look } = cell;
            // Nor is a rule asked that would add nothing: copying cells about leaves a sheet with the same one many times.
            if (cell.stopped || (look !== null && fills && laid(look, own) === look)) continue;
            const answer = value === null ? false : test(value, row, col);
            if (answer === false) {
              if (typeof value === 'number') whole = false;
              continue;
            }
            if (answer === true) cell.look = look === null ? own : laid(look, own);
            else cell.look = under(look ?? NO_LOOK, answer);
            looks.set(`${row}:${col}`, cell.look);
            cell.stopped = rule.stopIfTrue;
          }
        }
        if (whole) marked.push({ type: rule.type, area: here });
      }
    }
  }
}

/** A cell while the rules are laid over it. */
type CellNow = { readonly value: PlainValue | null; look: RuleLook | null; stopped: boolean };

/** A cell's value, or null for one that cannot be read exactly. */
const valueAt = ({ model, sheet }: RuleContext, row: number, col: number): PlainValue | null =>
  orNull(() => model.cell(sheet, row, col));

// ---- Looks laid over each other -------------------------------------------------------------------------------------

const NO_LOOK: RuleLook = { font: {}, border: {} };

const ownLook = (format: DxfLook | undefined): RuleLook => ({
  font: format?.font ?? {},
  border: format?.border ?? {},
  ...(format?.fill != null && { fill: format.fill }),
  ...(format?.numFmt != null && { numFmt: format.numFmt }),
});

/** A look with a lower rule's under it, which fills what the higher ones left open. */
const under = (look: RuleLook, lower: Partial<RuleLook>): RuleLook => ({
  ...lower,
  ...look,
  font: lower.font === undefined ? look.font : ({ ...lower.font, ...look.font } satisfies LaidFont),
  border: lower.border === undefined ? look.border : ({ ...lower.border, ...look.border } satisfies LaidBorder),
});

/** Whether a look has a place open for anything of a lower rule's. */
const isOpenFor = (look: RuleLook, { font, border, ...lower }: RuleLook): boolean =>
  [
    [look, lower],
    [look.font, font],
    [look.border, border],
  ].some(([over, own]) => Object.keys(own!).some(name => !(name in over!)));

/**
 * As `under`, for the rules' own formats: where the same rules hold, cells have the very same look, and one to which a rule
 * adds nothing stays as it is.
 */
function laying(own: readonly RuleLook[]): (look: RuleLook, lower: RuleLook) => RuleLook {
  const known = new Map(own.map(look => [look, new Map<RuleLook, RuleLook>()]));
  return (look, lower) => {
    // What a scale or a bar drew is this cell's alone.
    const over = known.get(look);
    if (over === undefined) return under(look, lower);
    let both = over.get(lower);
    if (both === undefined) {
      both = isOpenFor(look, lower) ? under(look, lower) : look;
      over.set(lower, both);
      if (both !== look) known.set(both, new Map());
    }
    return both;
  };
}

// ---- Whether a rule holds -------------------------------------------------------------------------------------------

/** True for the rule's own format, false for nothing, else what the rule draws itself. */
type Answer = boolean | Partial<RuleLook>;
type Test = (value: PlainValue, row: number, col: number) => Answer;

const NEVER: Test = () => false;

/** A formula that is a number or a text, and so comes to the same at every cell. */
export const CONSTANT = /^(-?[\d.]+|"[^"]*")$/;

/** A rule's test. Its figures are worked out the first time a cell asks for them, and kept. */
function testOf(rule: ColourRule, context: RuleContext, room: StatsRoom): Test {
  let figures: RuleFigures | null | undefined;
  const withFigures =
    (test: (value: PlainValue, known: RuleFigures) => Answer): Test =>
    value => {
      if (figures === undefined) figures = statsOf(rule, context, room);
      return figures !== null && test(value, figures);
    };
  const constants = new Map<number, PlainValue | null>();
  /** The value of one of the rule's formulas at a cell; null where it has none or it cannot be worked out. */
  const formulaAt = (place: number, row: number, col: number): PlainValue | null => {
    const text = rule.formulas[place];
    if (text === undefined) return null;
    let value = constants.get(place);
    if (value === undefined) {
      value = context.evaluateRule(text, row, col, rule.anchor);
      if (CONSTANT.test(text)) constants.set(place, value);
    }
    return value;
  };
  const truth: Test = (_, row, col) => {
    const value = formulaAt(0, row, col);
    return typeof value === 'number' ? value !== 0 : value === true;
  };

  switch (rule.type) {
    case 'cellIs':
      return (value, row, col) => orNull(() => cellIs(rule, value, place => formulaAt(place, row, col))) ?? false;
    case 'expression':
    case 'containsText':
    case 'notContainsText':
    case 'beginsWith':
    case 'endsWith':
    case 'containsBlanks':
    case 'containsErrors':
    case 'notContainsErrors':
    case 'timePeriod':
      return truth;
    case 'notContainsBlanks':
      // The formula Excel writes for it gives an error there.
      return (value, row, col) => isError(value) || truth(value, row, col);
    case 'top10':
      return withFigures((value, { threshold }) => {
        if (typeof value !== 'number' || threshold === null) return false;
        return rule.bottom ? value <= threshold : value >= threshold;
      });
    case 'aboveAverage':
      return withFigures((value, known) => typeof value === 'number' && beyondAverage(rule, value, known));
    case 'duplicateValues':
    case 'uniqueValues':
      return withFigures((value, { counts }) => {
        if (isBlank(value)) return false;
        const count = counts?.get(keyOf(value)) ?? 0;
        return rule.type === 'uniqueValues' ? count === 1 : count > 1;
      });
    case 'colorScale':
      return withFigures((value, known) => {
        const fill = typeof value === 'number' ? scaleColour(value, known) : null;
        return fill !== null && { fill };
      });
    case 'dataBar':
      return withFigures((value, { points: [lo = null, hi = null, ...more] }) => {
        const { bar } = rule;
        if (typeof value !== 'number' || bar === null || lo === null || hi === null || more.length > 0) return false;
        return { bar: barFor(value, [lo, hi], bar, context), hideValue: !bar.showValue };
      });
    case 'iconSet':
      return withFigures((value, { points }) => {
        const { icons } = rule;
        const cuts = points.filter(cut => cut !== null);
        if (typeof value !== 'number' || icons === null || cuts.length < points.length) return false;
        const icon = iconFor(value, cuts, icons);
        return { ...(icon && { icon }), hideValue: !icons.showValue };
      });
    default:
      return NEVER;
  }
}

/** Excel's comparison; null stands for what nothing is compared with: no value, or an error. */
function cellIs({ operator }: ColourRule, value: PlainValue, formula: (place: number) => PlainValue | null): boolean {
  if (isError(value)) return false;
  const order = (a: PlainValue, b: PlainValue, equality = false): number => compare(a, b, {}, equality) as number;
  const first = formula(0);
  if (first === null || isError(first)) return false;
  switch (operator) {
    case 'between':
    case 'notBetween': {
      const second = formula(1);
      if (second === null || isError(second)) return false;
      const [low, high] = order(first, second) <= 0 ? [first, second] : [second, first];
      const inside = order(value, low) >= 0 && order(value, high) <= 0;
      return inside === (operator === 'between');
    }
    case 'equal':
      return order(value, first, true) === 0;
    case 'notEqual':
      return order(value, first, true) !== 0;
    case 'greaterThan':
      return order(value, first) > 0;
    case 'lessThan':
      return order(value, first) < 0;
    case 'greaterThanOrEqual':
      return order(value, first) >= 0;
    case 'lessThanOrEqual':
      return order(value, first) <= 0;
    default:
      return false;
  }
}

function beyondAverage(rule: ColourRule, value: number, { mean, sd, hasError }: RuleFigures): boolean {
  if (mean === null) return false;
  if (rule.stdDev !== null) {
    if (hasError || sd === null) return false;
    return rule.aboveAverage ? value > mean + rule.stdDev * sd : value < mean - rule.stdDev * sd;
  }
  if (rule.equalAverage && value === mean) return true;
  return rule.aboveAverage ? value > mean : value < mean;
}
