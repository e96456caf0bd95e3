/*
 * Checks the way from sheet markup to finished looks: rules are written as XML strings, read and
 * laid over a small map of cells by `makeRules`, and the looks from `forRows` are compared. A few
 * tests call `readRules`, `scaleColour` or `readDxfs` directly. Rule formulas run through the real
 * parser and evaluator, so the expected cells rest on those as well. Rules name the formats in
 * `STYLES` by position, so a new format belongs at its end. Several expectations also rely on the
 * order in which cells were first drawn, which the map of looks keeps.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type Cells, contextOf, modelOf } from '../../../../test/cells.ts';
import { cellResult, evaluate } from '../../formula/evaluate.ts';
import { FUNCTIONS } from '../../formula/functions/index.ts';
import { parse } from '../../formula/parser.ts';
import { Unsupported } from '../../formula/values.ts';
import { colName } from '../../read/sheet.ts';
import type { ColourRules, RuleContext, RuleLook } from '../types.ts';
import { makeRules, readDxfs, readRules, scaleColour } from './index.ts';

/**
 * A colour is looked up by its position, so `theme="1"` gives 000000.
 */
const theme = {
  colors: ['FFFFFF', '000000', 'E7E6E6', '44546A', '4472C4', 'ED7D31', null, null, null, null, null, null],
  majorFont: null,
  minorFont: null,
  lineWidths: [],
};

/** 0 red, 1 bold, 2 not bold on yellow, 3 a number format, 4 says there is no fill. */
const STYLES =
  '<styleSheet><dxfs count="5"><dxf><fill><patternFill><bgColor rgb="FFFF0000"/></patternFill></fill></dxf>' +
  '<dxf><font><b/></font></dxf><dxf><font><b val="0"/></font><fill><patternFill><bgColor rgb="FFFFFF00"/>' +
  '</patternFill></fill></dxf><dxf><numFmt numFmtId="9" formatCode="0%"/></dxf>' +
  '<dxf><fill><patternFill patternType="none"/></fill></dxf></dxfs></styleSheet>';

/**
 * Text goes in as it is, so formulas passed straight to it must already be escaped, as in
 * `A1&gt;0`.
 */
const block = (sqref: string, ...rules: string[]): string =>
  `<conditionalFormatting sqref="${sqref}">${rules.join('')}</conditionalFormatting>`;
/**
 * The blocks stand after the cell data because `listRules` starts its search past the cells.
 */
const sheet = (...blocks: string[]): string => `<worksheet><sheetData></sheetData>${blocks.join('')}</worksheet>`;

/**
 * A context over a few cells. `unreadable` names one cell, such as `A2`, whose reading throws
 * `Unsupported`, both when it is asked for alone and when a range is walked for a rule's figures.
 */
function contextOver(cells: Cells, unreadable?: string): RuleContext {
  const model = modelOf(cells);
  const refuse = (row: number, col: number): void => {
    if (colName(col) + row === unreadable) throw new Unsupported('a value this app does not read');
  };
  return {
    theme,
    indexed: null,
    sheet: 0,
    model: {
      cell(sheet, row, col) {
        refuse(row, col);
        return model.cell(sheet, row, col);
      },
      each: (sheet, area, visit) =>
        model.each(sheet, area, (row, col, value) => {
          refuse(row, col);
          return visit(row, col, value);
        }),
    },
    // Moves the formula by the distance from the rule's anchor: with anchor A1 and the cell A3,
    // `dr` is 2 and a reference to A1 reads A3. It reads the plain model, so the unreadable cell
    // is not refused to formulas.
    evaluateRule(text, row, col, anchor) {
      const parsed = parse(text);
      if (!parsed.ok) return null;
      const at = contextOf(model, FUNCTIONS, { row, col, dr: row - anchor.row, dc: col - anchor.col });
      return cellResult(evaluate(parsed.ast, at), at);
    },
  };
}

/**
 * The markup must hold at least one rule, as `makeRules` answers null otherwise.
 */
const drawnOver = (cells: Cells, markup: string): ColourRules => makeRules(markup, STYLES, contextOver(cells))!;

/** The cells of A1:F20 that a rule with the red format holds at. */
function held(cells: Cells, attributes: string, formulas: readonly string[] = [], sqref = 'A1:A9'): string {
  const inner = formulas.map(text => `<formula>${text}</formula>`).join('');
  const looks = drawnOver(cells, sheet(block(sqref, `<cfRule dxfId="0" ${attributes}>${inner}</cfRule>`))).forRows(
    1,
    20,
  );
  // Keys such as `3:1` become `A3`. They come in the order the cells were drawn, block by block
  // and row by row, and the expected texts follow that order.
  return Array.from(looks.keys(), key => colName(Number(key.split(':')[1])) + key.split(':')[0]).join(' ');
}

/**
 * Fills column A downwards from A1. Null leaves its cell out of the map, which makes it blank but
 * still counts as a row.
 */
const column = (...values: (number | string | boolean | null)[]): Cells =>
  Object.fromEntries(values.flatMap((value, at) => (value === null ? [] : [[`A${at + 1}`, value]])));

test('rules hold where Excel draws them', () => {
  // A2 and A7 to A9 are blank and compare as 0, so they are less than 5. Text and TRUE rank above
  // any number, so A3 and A6 are greater than 5. The error in A5 meets no comparison at all.
  const mixed = column(3, null, 'abc', 7, '#N/A', true);
  // Ties may exceed the rank: with 9, 9, 9, 9, 1 and rank 3 the threshold is 9, which four cells
  // reach. Ten per cent of five numbers still picks one. For duplicates, `a` and `A` are the same,
  // as are 0.3 and 0.1 + 0.2, but the number 1 and the text `1` are not.
  const cases: readonly (readonly [holds: string, cells: Cells, attributes: string, formulas?: string[]])[] = [
    ['A1 A2 A7 A8 A9', mixed, 'type="cellIs" operator="lessThan"', ['5']],
    ['A3 A4 A6', mixed, 'type="cellIs" operator="greaterThan"', ['5']],
    ['A3', mixed, 'type="cellIs" operator="equal"', ['"ABC"']],
    ['A1 A4', mixed, 'type="cellIs" operator="between"', ['10', '1']],
    ['A2 A3 A6 A7 A8 A9', mixed, 'type="cellIs" operator="notBetween"', ['1', '10']],
    ['', mixed, 'type="cellIs" operator="equal"', ['1/0']],
    ['', mixed, 'type="cellIs" operator="equal"'],
    // Relative references move with the cell, from the first of the rule's block.
    ['A3 A4', column(1, 2, 9, 9), 'type="expression"', ['A1&gt;A4+4']],
    ['', column(1, 2), 'type="expression"', ['"TRUE"']],
    ['A2', column(1, 2), 'type="expression"', ['IF(A1=2,2,0)']],
    ['A1 A3 A4 A5 A6', mixed, 'type="notContainsBlanks"', ['LEN(TRIM(A1))&gt;0']],
    ['A3', mixed, 'type="containsText" operator="containsText" text="zzz"', ['NOT(ISERROR(SEARCH("b",A1)))']],
    ['A3', column(1, 2, 5, 3, 4), 'type="top10" percent="1" rank="10"'],
    ['A1 A2 A3 A4', column(9, 9, 9, 9, 1), 'type="top10" rank="3"'],
    ['A1 A2 A3', column(3, 1, 2, '7'), 'type="top10" rank="10"'],
    ['A2 A3', column(3, 1, 2), 'type="top10" bottom="1" rank="2"'],
    ['A3', column(1, 2, 9, '#DIV/0!'), 'type="aboveAverage"'],
    ['', column(1, 2, 9, '#DIV/0!'), 'type="aboveAverage" stdDev="1"'],
    // The deviation of the whole population: 4.94 above, where that of a sample would ask for 5.27.
    ['A4', column(1, 2, 3, 5), 'type="aboveAverage" stdDev="1"'],
    ['A1 A2', column(1, 2, 3), 'type="aboveAverage" aboveAverage="0" equalAverage="1"'],
    ['A1 A2 A5 A6', column('a', 'A', 1, '1', 0.3, 0.1 + 0.2), 'type="duplicateValues"'],
    ['A3 A4', column('a', 'A', 1, '1', null), 'type="uniqueValues"'],
    ['', column(1, 2), 'type="somethingNew"'],
  ];
  for (const [holds, cells, attributes, formulas] of cases) {
    assert.equal(held(cells, attributes, formulas), holds, `${attributes} ${formulas ?? ''}`);
  }
  // Over several blocks they are written as the first cell of all of them together reads them, be it in none.
  assert.equal(held({ A6: 1, B2: 1, B3: 2, B4: 1 }, 'type="expression"', ['A2=1'], 'A6:A7 B2:B4'), 'A6 B2 B4');
  // A cell in two blocks of one rule is counted once.
  assert.equal(held(column(1, 2), 'type="duplicateValues"', [], 'A1:A2 A1:A9'), '');
});

test('higher rules leave the rest to lower ones, unless they stop them', () => {
  // Gives the look of A1 alone, or undefined where no rule drew anything.
  const look = (...rules: string[]): RuleLook | undefined =>
    drawnOver(column(1), sheet(block('A1', ...rules)))
      .forRows(1, 1)
      .get('1:1');
  // The formula is true everywhere, so only priority, format and stopping decide the outcome.
  const rule = (priority: number, dxfId: number | null, more = ''): string =>
    `<cfRule type="expression" priority="${priority}"${dxfId === null ? '' : ` dxfId="${dxfId}"`}${more}><formula>TRUE</formula></cfRule>`;
  // The bold rule is written second but has priority 1, so its bold stands against the lower
  // rule's `b val="0"`, which still adds its yellow fill.
  assert.deepEqual(look(rule(2, 2), rule(1, 1)), { font: { bold: true }, border: {}, fill: '#FFFF00' });
  assert.deepEqual(look(rule(2, 2), rule(1, 1, ' stopIfTrue="1"')), { font: { bold: true }, border: {} });
  // A fill of `none` is a setting like any other: it takes the place, and the red of the next rule
  // does not get in.
  assert.deepEqual(look(rule(1, 4), rule(2, 0), rule(3, 3)), { font: {}, border: {}, fill: 'none', numFmt: '0%' });
  // A rule without a format neither draws nor stops.
  assert.deepEqual(look(rule(1, null, ' stopIfTrue="1"'), rule(2, 0))?.fill, '#FF0000');
  // Only five formats exist, so number 99 finds none and the rule is passed over together with its
  // `stopIfTrue`.
  assert.deepEqual(look(rule(1, 99, ' stopIfTrue="1"'), rule(2, 0))?.fill, '#FF0000');
});

test('a rule is not asked where higher ones left it nothing to add', () => {
  const asked: string[] = [];
  const context = contextOver(column(1, 2));
  // Notes the formula and the row of each question before passing it on, so both the number and
  // the order of evaluations can be checked.
  const counting: RuleContext = {
    ...context,
    evaluateRule(text, row, col, anchor) {
      asked.push(`${text} ${row}`);
      return context.evaluateRule(text, row, col, anchor);
    },
  };
  const rule = (formula: string, priority: number, dxfId: number, more = ''): string =>
    `<cfRule type="expression" dxfId="${dxfId}" priority="${priority}"${more}><formula>${formula}</formula></cfRule>`;
  const rules = [rule('A1=1', 1, 0), rule('A1&gt;0', 2, 0), rule('A1=2', 3, 0), rule('A1=A1', 4, 1)];
  // The fifth rule would add nothing to a red cell but must still be asked, because it may stop
  // the sixth. It holds at A1, where 1 is less than 2, and not at A2.
  const last = [rule('A1&lt;2', 5, 0, ' stopIfTrue="1"'), rule('A1&lt;9', 6, 3)];
  const looks = makeRules(sheet(block('A1:A2', ...rules, ...last)), STYLES, counting)!.forRows(1, 2);
  const red = { font: { bold: true }, border: {}, fill: '#FF0000' };
  assert.deepEqual([looks.get('1:1'), looks.get('2:1')], [red, { ...red, numFmt: '0%' }]);
  // A1 is red after the first rule, so the second is asked at row 2 only and the third, red again,
  // nowhere. Bold is new to both cells. The last rule is asked at row 2 alone, as A1 was stopped.
  assert.deepEqual(asked, ['A1=1 1', 'A1=1 2', 'A1>0 2', 'A1=A1 1', 'A1=A1 2', 'A1<2 1', 'A1<2 2', 'A1<9 2']);
});

test('a value that cannot be read leaves out its cell, or a rule that needs them all', () => {
  const cells = column(1, 2, 3);
  // The same attributes serve both types: `cellIs` makes no use of the rank, and `top10` none of
  // the operator and formula.
  const markup = (type: string): string =>
    sheet(
      block('A1:A3', `<cfRule type="${type}" operator="greaterThan" dxfId="0" rank="9"><formula>0</formula></cfRule>`),
    );
  const keys = (type: string): string[] => [
    ...makeRules(markup(type), STYLES, contextOver(cells, 'A2'))!.forRows(1, 9).keys(),
  ];
  assert.deepEqual(keys('cellIs'), ['1:1', '3:1']);
  // The threshold needs every number of the range. One that cannot be read leaves the rule without
  // figures, so it draws nowhere, while `cellIs` above loses just the one cell.
  assert.deepEqual(keys('top10'), []);
  assert.equal(makeRules(sheet(), STYLES, contextOver(cells)), null);
});

test('only the rows and columns asked for are drawn, with the figures of the whole range', () => {
  const rules = drawnOver(
    column(1, 5, 3, 4),
    sheet(block('A1:XFD1048576', '<cfRule type="top10" dxfId="0" rank="2"/>')),
  );
  // Over the whole column the top two are 5 and 4, and only the 4 lies in the rows asked for.
  // Figures taken from rows 3 to 40 alone would give a threshold of 3 and draw A3 too.
  assert.deepEqual([...rules.forRows(3, 40, 3).keys()], ['4:1']);
});

test('a colour scale gives each number its place between two colours', () => {
  const scale = (points: number[], ...colors: string[]) => ({ points, colors });
  const colours = ['#F8696B', '#FFEB84', '#63BE7B'];
  assert.equal(scaleColour(5, scale([0, 10], '#F8696B', '#63BE7B')), '#AE9373');
  assert.equal(scaleColour(12, scale([0, 10, 20], '#000000', '#000000', '#2D0000')), '#080000');
  // With all points equal the last colour wins, and a value below the first point takes the first
  // colour. A point or colour that is null gives no colour at all.
  assert.equal(scaleColour(3, scale([3, 3, 3], ...colours)), '#63BE7B');
  assert.equal(scaleColour(-1, scale([0, 10, 20], ...colours)), '#F8696B');
  assert.equal(scaleColour(1, { points: [0, null], colors: colours.slice(1) }), null);
  assert.equal(scaleColour(1, { points: [0, 1], colors: ['#000000', null] }), null);

  // Points out of order are put in order, the colours stay.
  const written = (color: string): string =>
    sheet(
      block(
        'A1:A3',
        `<cfRule type="colorScale"><colorScale><cfvo type="max"/><cfvo type="percentile" val="0"/><color ${color}/><color rgb="FF00FF00"/></colorScale></cfRule>`,
      ),
    );
  const fills = (color: string): unknown =>
    Array.from(
      drawnOver(column(1, 2, 3), written(color))
        .forRows(1, 9)
        .values(),
      look => look.fill,
    );
  // The points are written as 3 and then 1. Sorted they are 1 and 3, while blue stays first and
  // green last, so 1 is blue, 3 is green and 2 lies halfway.
  assert.deepEqual(fills('rgb="FF0000FF"'), ['#0000FF', '#007F80', '#00FF00']);
  assert.deepEqual(fills('auto="1"'), []);
});

test('of the scales over one another the first that draws has the cell', () => {
  // Each scale gets a block of its own, so that two of them can cover different cells.
  const scale = (priority: number, low: string, sqref = 'A1:A9'): string =>
    block(
      sqref,
      `<cfRule type="colorScale" priority="${priority}"><colorScale><cfvo type="min"/><cfvo type="max"/><color ${low}/><color rgb="FF00FF00"/></colorScale></cfRule>`,
    );
  const firstOf = (...scales: string[]): unknown =>
    Array.from(drawnOver(column(1, 2), sheet(scales.join(''))).forRows(1, 9), ([at, { fill }]) => `${at} ${fill}`);
  const [red, blue, none] = ['rgb="FFFF0000"', 'rgb="FF0000FF"', 'auto="1"'];
  assert.deepEqual(firstOf(scale(2, blue), scale(1, red)), ['1:1 #FF0000', '2:1 #00FF00']);
  // The red scale sees the single number 2, so its points are equal and its last colour, green, is
  // used. A2 comes first in the list because the higher rule is drawn first. A1 is left to the
  // blue scale, where it is the lowest of A1:A9.
  assert.deepEqual(firstOf(scale(2, blue), scale(1, red, 'A2')), ['2:1 #00FF00', '1:1 #0000FF']);
  // An automatic colour gives the higher scale nothing to draw, so it must not count as having
  // covered its cells.
  assert.deepEqual(firstOf(scale(2, blue), scale(1, none)), ['1:1 #0000FF', '2:1 #00FF00']);
});

// ---- Bars and icons -------------------------------------------------------------------------------------------------

const BAR =
  '<cfRule type="dataBar" priority="1"><dataBar><cfvo type="min"/><cfvo type="max"/><color rgb="FF638EC6"/></dataBar>' +
  '<extLst><ext><x14:id>{A-1}</x14:id></ext></extLst></cfRule>';
/**
 * Wraps rules as the extension holds them, with the cells in an `sqref` element that always names
 * A1:A9. That element in place of an attribute is how the reader tells these blocks apart.
 */
const later = (inner: string): string =>
  `<extLst><ext><x14:conditionalFormattings><x14:conditionalFormatting>${inner}<xm:sqref>A1:A9</xm:sqref>` +
  '</x14:conditionalFormatting></x14:conditionalFormattings></ext></extLst>';
/**
 * The default id is the one in `BAR`, which joins the two; any other leaves the bar as it was in
 * 2007. Lengths are fixed at 0 and 100, so spans run over the full width.
 */
const laterBar = (attributes: string, inner = '', id = '{A-1}'): string =>
  later(
    `<x14:cfRule type="dataBar" id="${id}"><x14:dataBar minLength="0" maxLength="100" ${attributes}><x14:cfvo type="autoMin"/><x14:cfvo type="autoMax"/>${inner}</x14:dataBar></x14:cfRule>`,
  );

/**
 * Spans are fractions such as 1/3, which need not come out the same to the last bit, hence the
 * tolerance.
 */
const near = (actual: readonly number[], expected: readonly number[], what: string): void => {
  for (const [at, value] of expected.entries()) assert.ok(Math.abs(actual[at]! - value) < 1e-12, `${what}: ${actual}`);
};

test('data bars run where Excel prints them', () => {
  // Spans are parts of the cell's width from its left edge. Without the extension, 5 between 0 and
  // 10 ends at 0.1 + 0.5 × 0.8 = 0.5. With it, -5 to 10 covers 15 units, so the axis stands at
  // 5/15 and the bar for 5 ends at 10/15. An axis in the middle leaves each side half the width,
  // and 5 out of 10 ends at 0.75.
  const cases: readonly (readonly [
    numbers: number[],
    extension: string,
    spans: [number, number][],
    axis: number | null,
  ])[] = [
    [
      [0, 5, 10],
      '',
      [
        [0, 0.1],
        [0, 0.5],
        [0, 0.9],
      ],
      null,
    ],
    [
      [4, 4],
      '',
      [
        [0, 0.5],
        [0, 0.5],
      ],
      null,
    ],
    [
      [-5, 10],
      '',
      [
        [0, 0.1],
        [0, 0.9],
      ],
      null,
    ],
    [
      [10, 5, -5],
      laterBar(''),
      [
        [1 / 3, 1],
        [1 / 3, 2 / 3],
        [0, 1 / 3],
      ],
      1 / 3,
    ],
    [
      [10, 5, -5],
      laterBar('axisPosition="middle"'),
      [
        [0.5, 1],
        [0.5, 0.75],
        [0.25, 0.5],
      ],
      0.5,
    ],
    [
      [10, -5],
      laterBar('direction="rightToLeft"'),
      [
        [0, 2 / 3],
        [2 / 3, 1],
      ],
      2 / 3,
    ],
    // Another letter case is another rule.
    [
      [0, 10],
      laterBar('', '', '{a-1}'),
      [
        [0, 0.1],
        [0, 0.9],
      ],
      null,
    ],
  ];
  for (const [numbers, extension, spans, axis] of cases) {
    const looks = [
      ...drawnOver(column(...numbers), sheet(block('A1:A9', BAR), extension))
        .forRows(1, 9)
        .values(),
    ];
    const bars = looks.map(look => look.bar!);
    for (const [at, span] of spans.entries()) near([bars[at]!.from, bars[at]!.to], span, `${numbers} ${extension}`);
    if (axis === null) assert.equal(bars[0]!.axis, null);
    else near([bars[0]!.axis!.at], [axis], 'axis');
    assert.equal(looks[0]!.hideValue, false);
  }
  // Both numbers shape the bar's ends, but only row 1, the negative one, is asked for.
  const negative = (extension: string) => drawnOver(column(-5, 5), sheet(block('A1:A9', BAR), extension)).forRows(1, 1);
  const bar = negative(laterBar('border="1" gradient="0"', '<x14:borderColor rgb="FF112233"/>')).get('1:1')!.bar!;
  // No negative colour is written and sharing is off by default, so the bar falls back to red. The
  // border does share by default and takes the positive one's colour.
  assert.deepEqual(
    [bar.color, bar.border, bar.gradient, bar.towards, bar.negative],
    ['#FF0000', '#112233', false, 'left', true],
  );
  // Told to share, the negative bar takes the colour of the 2007 rule, which the extension does
  // not repeat.
  assert.equal(negative(laterBar('negativeBarColorSameAsPositive="1"')).get('1:1')!.bar!.color, '#638EC6');
});

test('icon sets choose by the last cut reached', () => {
  const icons = (attributes: string, third = ''): string =>
    block(
      'A1:A9',
      `<cfRule type="iconSet"><iconSet iconSet="3Arrows" ${attributes}><cfvo type="percent" val="0"/><cfvo type="percent" val="33"/><cfvo type="percent" val="67"${third}/></iconSet></cfRule>`,
    );
  // The numbers run from 0 to 100, so a cut at 67 per cent is the value 67 itself and 66.9 falls
  // just short of it.
  const chosen = (markup: string): unknown =>
    Array.from(
      drawnOver(column(0, 66.9, 67, 100), sheet(markup))
        .forRows(1, 9)
        .values(),
      look => look.icon?.index,
    );
  assert.deepEqual(chosen(icons('')), [0, 1, 2, 2]);
  // With `gte="0"` a value must exceed the cut, so 67 drops back to the second icon while 100
  // keeps the third.
  assert.deepEqual(chosen(icons('', ' gte="0"')), [0, 1, 1, 2]);
  assert.deepEqual(chosen(icons('reverse="1"')), [2, 1, 0, 0]);

  // A set put together by hand stands only in the extension.
  const own = later(
    '<x14:cfRule type="iconSet" priority="3" id="{B}"><x14:iconSet custom="1" showValue="0"><x14:cfvo type="num"><xm:f>0</xm:f></x14:cfvo><x14:cfvo type="num"><xm:f>50</xm:f></x14:cfvo><x14:cfIcon iconSet="NoIcons"/><x14:cfIcon iconSet="3Flags" iconId="2"/></x14:iconSet></x14:cfRule>',
  );
  const looks = drawnOver(column(0, 66), sheet(own)).forRows(1, 9);
  // The value 0 reaches only the first cut, whose icon is from `NoIcons`: no icon is drawn, yet
  // the number is hidden as the set asks. The value 66 passes the cut at 50 and gets the second
  // icon listed.
  assert.deepEqual(looks.get('1:1'), { font: {}, border: {}, hideValue: true });
  assert.deepEqual(looks.get('2:1'), { font: {}, border: {}, icon: { set: '3Flags', index: 2 }, hideValue: true });
});

// ---- Reading --------------------------------------------------------------------------------------------------------

test('rules are read with their cells and settings', () => {
  const [rule, ...more] = readRules(
    sheet(
      block('C5:A1 $E$1:$E$5 H:H', '<cfRule type="cellIs"><formula>A1&lt;&gt;""</formula><formula/></cfRule>'),
      block('#REF!', '<cfRule type="cellIs"/>'),
      '<conditionalFormatting sqref="A1"><cfRule type="cellIs"/>',
    ),
  );
  // The second block has no readable cells and the third is never closed, so neither adds a rule.
  assert.deepEqual(more, []);
  // Corners written the wrong way round are put in order and dollar signs are ignored, while `H:H`
  // does not read and is dropped.
  assert.deepEqual(rule?.areas, [
    { top: 1, left: 1, bottom: 5, right: 3 },
    { top: 1, left: 5, bottom: 5, right: 5 },
  ]);
  assert.deepEqual(
    [rule?.anchor, rule?.priority, rule?.dxfId, rule?.aboveAverage],
    [{ row: 1, col: 1 }, 0, null, true],
  );
  // Escapes are decoded, and the empty second formula is kept as an empty text.
  assert.deepEqual(rule?.formulas, ['A1<>""', '']);

  const [bar] = readRules(sheet(block('A1:A9', BAR), laterBar('gradient="0" border="1" axisPosition="middle"')));
  const { points, minLength, maxLength, gradient, border, axis, later: isLater } = bar!.bar!;
  // The lengths 0 and 100 come from the extension and replace the 10 and 90 that the earlier
  // element gets by default.
  assert.deepEqual([minLength, maxLength, gradient, border, axis, isLater], [0, 100, false, true, 'middle', true]);
  assert.deepEqual(
    points.map(point => point.type),
    ['autoMin', 'autoMax'],
  );
});

test('differential formats are read as they are written', () => {
  // The empty format in front checks that such entries keep their place, since rules refer to
  // formats by number; the one under test is therefore at 1.
  const dxf = (inner: string): unknown =>
    readDxfs(`<styleSheet><dxfs><dxf/><dxf>${inner}</dxf></dxfs></styleSheet>`, { theme, indexed: null })[1];
  // What a format that says nothing reads as. The cases list only what differs from it, and a side
  // written empty, such as `<left/>`, is null and not simply absent.
  const plain = { font: {}, fill: null, border: {}, numFmt: null };
  const cases: readonly (readonly [inner: string, look: object])[] = [
    ['', {}],
    [
      '<font><b/><i val="0"/><u/><color theme="1"/></font>',
      { font: { bold: true, italic: false, underline: 'single', color: '#000000' } },
    ],
    ['<fill><patternFill><fgColor rgb="FF111111"/><bgColor rgb="FF222222"/></patternFill></fill>', { fill: '#222222' }],
    [
      '<fill><patternFill patternType="solid"><fgColor rgb="FF111111"/><bgColor/></patternFill></fill>',
      { fill: '#111111' },
    ],
    ['<fill><patternFill patternType="none"><bgColor rgb="FF222222"/></patternFill></fill>', { fill: 'none' }],
    ['<fill><patternFill><bgColor auto="1"/></patternFill></fill>', {}],
    [
      '<border><left/><top style="thick"><color rgb="FFFF0000"/></top></border>',
      { border: { left: null, top: { width: 3, line: 'solid', color: '#FF0000' } } },
    ],
    ['<numFmt numFmtId="170" formatCode="0.0&quot;x&quot;"/>', { numFmt: '0.0"x"' }],
  ];
  for (const [inner, look] of cases) assert.deepEqual(dxf(inner), { ...plain, ...look }, inner);
  assert.deepEqual(readDxfs('', { theme, indexed: null }), []);
});
