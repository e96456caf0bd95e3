/**
 * What real workbooks keep over their cells: every colour rule, table and sparkline is drawn, and the cells that a rule
 * picks out by figures of its range are those that a slow and obvious reckoning picks.
 */
import assert from 'node:assert/strict';
import { corpusTest } from '../../../test/shared.ts';
import { buildCalc, type Calculator } from '../calc/index.ts';
import type { PlainValue } from '../formula/types.ts';
import { Unsupported } from '../formula/values.ts';
import { EN_US } from '../numbers/numfmt.ts';
import { readTheme, resolveColor } from '../read/looks.ts';
import { partText } from '../read/parts.ts';
import { readWorkbook } from '../read/reader.ts';
import { parseRange } from '../read/sheet.ts';
import { attr, findTag, numberAttr } from '../read/tags.ts';
import type { Reader } from '../read/types.ts';
import { openWorkbook, readRels } from '../read/workbook.ts';
import { makeRules, readDxfs } from './rules/index.ts';
import { readSparklines, sparkCells } from './sparklines.ts';
import { customStyles, tableLooks, tableSettings } from './tablelook.ts';
import type { ColourRule, RuleContext, RuleLook } from './types.ts';

const counted = new Map<string, number>();
const count = (what: string, by = 1): void => void counted.set(what, (counted.get(what) ?? 0) + by);

corpusTest('real workbooks are drawn with their rules, tables and sparklines', files => {
  for (const file of files) {
    const book = openWorkbook(file.read());
    if (!book.ok) continue;
    const reader = readWorkbook(book);
    const styles = partText(book.pkg, reader.stylesPart);
    const colours = { theme: readTheme(partText(book.pkg, reader.themePart)), indexed: reader.styles.indexed };
    let calculator: Calculator | null = null;
    const calc = (): Calculator => (calculator ??= calculatorOver(reader));
    for (const { index, part, type, name } of book.sheets) {
      if (type !== 'worksheet' || part === null) continue;
      const text = partText(book.pkg, part);
      const where = `${file.name} ${name}`;
      if (text.includes('conditionalFormatting')) {
        const context: RuleContext = {
          ...colours,
          sheet: index,
          model: calc().model,
          evaluateRule: (formula, row, col, anchor) => calc().evaluateRule(index, row, col, formula, anchor),
        };
        drawRules(text, styles, context, where);
      }
      if (text.includes('sparklineGroup')) drawSparklines(text, calc(), index, where);
      for (const { type: kind, target } of readRels(book.pkg, part).values()) {
        if (!kind.endsWith('/table')) continue;
        const table = partText(book.pkg, target);
        const root = findTag(table, 'table');
        const area = parseRange(attr(root, 'ref'));
        const settings = tableSettings(table);
        if (area === null || settings.style === null) continue;
        const custom = customStyles(styles, readDxfs(styles, colours));
        const headerRows = numberAttr(root, 'headerRowCount') ?? 1;
        const totalsRows = numberAttr(root, 'totalsRowCount') ?? 0;
        const looks = tableLooks({ ...settings, area, headerRows, totalsRows }, { ...colours, custom });
        assert.ok(looks?.look(area.top, area.left), `${where}: ${settings.style}`);
        count('tables');
      }
    }
  }
  console.log([...counted].map(([what, times]) => `${times} ${what}`).join(', '));
  for (const what of ['tables', 'sparklines', 'top10', 'aboveAverage', 'colorScale', 'dataBar', 'iconSet']) {
    assert.ok((counted.get(what) ?? 0) > 0, what);
  }
});

function calculatorOver(reader: Reader): Calculator {
  const { book } = reader;
  return buildCalc(book, {
    textOf: part => partText(book.pkg, part),
    strings: reader.strings.text,
    locale: EN_US,
    typing: {},
    today: { y: 2026, m: 3, d: 14 },
    sheetRef: sheet => `${sheet}!`,
  });
}

function drawSparklines(text: string, calc: Calculator, sheet: number, where: string): void {
  const groups = readSparklines(text);
  const cells = sparkCells(
    groups,
    f =>
      calc.cellsNamed(sheet, f)?.flatMap(area => {
        const numbers: (number | null)[] = [];
        for (let row = area.top; row <= area.bottom; row++) {
          for (let col = area.left; col <= area.right; col++) {
            const value = calc.model.cell(area.sheet, row, col);
            numbers.push(typeof value === 'number' ? value : null);
          }
        }
        return numbers;
      }),
    (colour, fallback) => resolveColor(colour, { fallback }),
  );
  assert.ok(groups.length > 0 && cells.size > 0, where);
  for (const { points, marks } of cells.values()) assert.equal(points.length, marks.length, where);
  count('sparklines', cells.size);
}

// ---- Colour rules -----------------------------------------------------------------------------------------------------

const MOST_ROWS = 400;

/** Each rule is drawn alone, so that what it holds at can be told; its format is the first with a look of its own. */
function drawRules(text: string, styles: string, context: RuleContext, where: string): void {
  const all = makeRules(text, styles, context);
  all?.forRows(1, MOST_ROWS, 64);
  for (const listed of all?.rules ?? []) {
    const rule = listed.whole();
    count(rule.type ?? 'none');
    const area = rule.areas[0]!;
    if (rule.areas.length > 1 || (area.bottom - area.top + 1) * (area.right - area.left + 1) > 5000) continue;
    const values = valuesOf(rule, context);
    const expected = values === null ? null : EXPECTED.get(rule.type ?? '')?.(rule, values);
    if (values === null || !expected) continue;
    const alone = makeRules(markupOf(rule), ONE_FORMAT, context)!.forRows(area.top, area.bottom);
    for (const { row, col, value } of values) {
      const look = alone.get(`${row}:${col}`);
      assert.equal(expected(value, look), true, `${where} ${rule.type} at ${row}:${col}, ${value}`);
      count('cells reckoned again');
    }
  }
}

const ONE_FORMAT = '<styleSheet><dxfs><dxf><font><b/></font></dxf></dxfs></styleSheet>';

/** The rule by itself, with the one format there is. */
function markupOf(rule: ColourRule): string {
  const { top, left, bottom, right } = rule.areas[0]!;
  const letters = (col: number): string =>
    col > 26 ? letters(Math.floor((col - 1) / 26)) + letters(((col - 1) % 26) + 1) : String.fromCharCode(64 + col);
  const flag = (name: 'percent' | 'bottom' | 'aboveAverage' | 'equalAverage') => `${name}="${rule[name] ? 1 : 0}"`;
  const number = (name: 'rank' | 'stdDev') => (rule[name] === null ? '' : `${name}="${rule[name]}"`);
  const point = ({ type, val }: { readonly type: string | null; readonly val: string | null }): string =>
    `<cfvo type="${type}"${val === null ? '' : ` val="${val}"`}/>`;
  const scale = rule.scale?.points.map(point).join('') ?? '';
  const greys = rule.scale?.points.map(
    (_, at) => `<color rgb="FF${(0x101010 * (5 * at + 1)).toString(16).padStart(6, '0')}"/>`,
  );
  return (
    `<conditionalFormatting sqref="${letters(left)}${top}:${letters(right)}${bottom}"><cfRule type="${rule.type}" dxfId="0" ` +
    `${flag('percent')} ${flag('bottom')} ${flag('aboveAverage')} ${flag('equalAverage')} ${number('rank')} ${number('stdDev')}>` +
    `${scale === '' ? '' : `<colorScale>${scale}${greys!.join('')}</colorScale>`}</cfRule></conditionalFormatting>`
  );
}

type Found = { readonly row: number; readonly col: number; readonly value: PlainValue };

function valuesOf({ areas }: ColourRule, { model, sheet }: RuleContext): readonly Found[] | null {
  const found: Found[] = [];
  const { top, left, bottom, right } = areas[0]!;
  try {
    for (let row = top; row <= bottom; row++) {
      for (let col = left; col <= right; col++) found.push({ row, col, value: model.cell(sheet, row, col) });
    }
  } catch (error) {
    if (error instanceof Unsupported) return null;
    throw error;
  }
  return found;
}

type Expectation = (value: PlainValue, look: RuleLook | undefined) => boolean;

const numbersOf = (values: readonly Found[]): readonly number[] =>
  values.flatMap(({ value }) => (typeof value === 'number' ? [value] : []));

/** By counting, for every cell anew, how many others are beyond it. */
const EXPECTED = new Map<string, (rule: ColourRule, values: readonly Found[]) => Expectation | null>([
  [
    'top10',
    ({ rank, percent, bottom }, values) => {
      const numbers = numbersOf(values);
      const places = Math.max(1, percent ? Math.floor((numbers.length * rank!) / 100) : rank!);
      return (value, look) => {
        const beyond = numbers.filter(other => (bottom ? other < Number(value) : other > Number(value))).length;
        return (look !== undefined) === (typeof value === 'number' && beyond < places);
      };
    },
  ],
  [
    'aboveAverage',
    ({ aboveAverage, equalAverage, stdDev }, values) => {
      const numbers = numbersOf(values);
      if (stdDev !== null) return null;
      let sum = 0;
      for (const one of numbers) sum += one;
      return (value, look) => {
        const beyond = typeof value === 'number' ? (value - sum / numbers.length) * (aboveAverage ? 1 : -1) : -1;
        return (look !== undefined) === (beyond > 0 || (equalAverage && beyond === 0));
      };
    },
  ],
  [
    'duplicateValues',
    (_, values) => (value, look) => {
      const key = (one: PlainValue): string => `${typeof one} ${typeof one === 'string' ? one.toLowerCase() : one}`;
      const alike = values.filter(other => key(other.value) === key(value)).length;
      return typeof value === 'object' || (look !== undefined) === alike > 1;
    },
  ],
  [
    'colorScale',
    ({ scale }, values) => {
      // A grey between those of the points, darkest for the lowest.
      const sorted = [...numbersOf(values)].sort((a, b) => a - b);
      const points = scale!.points.map(({ type, val }) => {
        if (type === 'min') return sorted[0]!;
        if (type === 'max') return sorted.at(-1)!;
        if (type === 'num') return Number(val);
        if (type !== 'percentile') return null;
        const place = ((sorted.length - 1) * Number(val)) / 100;
        const [low, high] = [sorted[Math.floor(place)]!, sorted[Math.ceil(place)]!];
        return low + (high - low) * (place % 1);
      });
      if (sorted.length === 0 || points.some(point => point === null)) return null;
      const known = points as number[];
      return (value, look) => {
        if (typeof value !== 'number') return look === undefined;
        let grey = value <= known[0]! ? 16 : 16 + 80 * (known.length - 1);
        for (let at = known.length - 2; at >= 0; at--) {
          const [low, high] = [known[at]!, known[at + 1]!];
          if (value < high && value > low) grey = 16 + 80 * (at + (value - low) / (high - low));
          else if (value === high && value > known[0]! && value < known.at(-1)!) grey = 16 + 80 * (at + 1);
        }
        const drawn = Number.parseInt(look?.fill?.slice(1, 3) ?? '', 16);
        return Math.abs(drawn - grey) <= 1;
      };
    },
  ],
]);
