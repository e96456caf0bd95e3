/** Charts made of blocks of cells, and their titles. */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { corpusTest } from '../../../test/shared.ts';
import { parseRange } from '../read/sheet.ts';
import type { Area } from '../read/types.ts';
import { openWorkbook, textOf } from '../read/workbook.ts';
import {
  type ChartCell,
  type ChartCellKind,
  chartPart,
  colourOf,
  fixedRef,
  KINDS,
  layoutOf,
  MOST,
  newIds,
  seriesData,
  stylePart,
} from './chartmake.ts';
import { readChart } from './charts/index.ts';
import { titleProblem, titleWords, withTitle } from './charttitle.ts';

/** A block from A1 on: t words, n numbers, d dates, "-" nothing, x anything else. */
const KIND: Readonly<Record<string, ChartCellKind>> = { t: 'text', n: 'number', d: 'date', '-': 'empty', x: 'other' };

/**
 * Each string is a row and each letter a cell. The first row sets the width, so all rows of a case
 * need the same length. A refused block gives its reason instead of its series.
 */
function read(...rows: readonly string[]): string {
  const block: Area = { top: 1, left: 1, bottom: rows.length, right: rows[0]!.length };
  const layout = layoutOf(block, (row, col) => KIND[rows[row - 1]![col - 1]!]!);
  if (!layout.ok) return layout.why;
  const place = (area: Area | null): string => (area ? fixedRef('', area).replaceAll('$', '') : '');
  // A series reads name|labels|values, with nothing where an area is null: A1||A2:A3 has a name
  // and values but no labels.
  return layout.series.map(({ name, labels, values }) => [name, labels, values].map(place).join('|')).join(' ');
}

/**
 * The tail of a refusal; each case puts the reference of the offending cell in front of it.
 */
const AMONG =
  ' holds a date among the numbers. Choose cells with dates in their first column or row alone, and all the way along it.';

test('a block reads as Excel reads one for a chart', () => {
  // Two rows by two columns of numbers give a series for each row. A third row turns that round:
  // two series down the columns, not three along the rows. Dates across the top override this, and
  // the same three rows then stay three series.
  const cases: readonly [readonly string[], string][] = [
    [['-tt', 'tnn', 'tnn'], 'A2|B1:C1|B2:C2 A3|B1:C1|B3:C3'],
    [['-tt', 'tnn', 'tnn', 'tnn'], 'B1|A2:A4|B2:B4 C1|A2:A4|C2:C4'],
    [['-tt', 'nnn', 'nnn', 'nnn'], 'B1|A2:A4|B2:B4 C1|A2:A4|C2:C4'],
    [['-nnn', 'tnnn'], 'A2|B1:D1|B2:D2'],
    [['t', 'n', 'n'], 'A1||A2:A3'],
    [['nnn'], '||A1:C1'],
    [['tnn'], 'A1||B1:C1'],
    [['tnn', 'tnn'], 'A1||B1:C1 A2||B2:C2'],
    // Dates are labels on either side, with a heading and without, and name no series however few they are.
    [['tt', 'dn', 'dn'], 'B1|A2:A3|B2:B3'],
    [['-tt', 'dnn'], 'B1|A2|B2 C1|A2|C2'],
    [['dn', 'dn', 'dn'], '|A1:A3|B1:B3'],
    [['tdd', 'tnn', 'tnn', 'tnn'], 'A2|B1:C1|B2:C2 A3|B1:C1|B3:C3 A4|B1:C1|B4:C4'],
    [['ddd', 'nnn'], '|A1:C1|A2:C2'],
    [['ttt', 'ddn', 'ddn'], `B2${AMONG}`],
    [['tt', 'dn', 'tn'], `A2${AMONG}`],
    [['tn', 'dn'], `A2${AMONG}`],
    [['tdn'], `B1${AMONG}`],
    [['td', 'dn'], `B1${AMONG}`],
    [['t', 'd', 'd'], 'Those cells hold no numbers to draw.'],
    [['ntt', 'tnn'], 'B1 holds words among the numbers. A chart of words among numbers is not built yet.'],
    [['nx', 'tn'], 'A2 holds words among the numbers. A chart of words among numbers is not built yet.'],
    [['nx', 'nn'], 'B1 holds TRUE, FALSE or an error. A chart of those is not built yet.'],
    [['t', 'x'], 'Those cells hold no numbers to draw.'],
    [['n'], 'Choose the cells the chart is to draw: more than one.'],
  ];
  for (const [rows, wanted] of cases) assert.equal(read(...rows), wanted, rows.join('/'));
});

/**
 * Keys are row:col. The values B2:B6 are thus 5, 7.5, an error, words and an empty cell, and the
 * labels A2:A6 are words, a logical value and three empty cells.
 */
const CELLS: Readonly<Record<string, ChartCell>> = {
  '1:2': { kind: 'text', v: 'A & B', code: 'General' },
  '2:1': { kind: 'text', v: 'North', code: 'General' },
  '3:1': { kind: 'logical', v: '1', code: 'General' },
  '2:2': { kind: 'number', v: '5', code: 'General' },
  '3:2': { kind: 'number', v: '7.5', code: '0.0' },
  '4:2': { kind: 'error', v: '#N/A', code: '0.0' },
  '5:2': { kind: 'text', v: 'typed over', code: 'General' },
};
const cell = (row: number, col: number): ChartCell =>
  CELLS[`${row}:${col}`] ?? { kind: 'empty', v: '', code: 'General' };
const area = (ref: string): Area => parseRange(ref)!;
/**
 * The prefix is given already quoted and with its exclamation mark, and appears unchanged in the
 * formulas checked below.
 */
const series = seriesData([{ name: area('B1'), labels: area('A2:A6'), values: area('B2:B6') }], () => ({
  prefix: "'My sheet'!",
  cell,
}));

test('two axes never share a number', () => {
  // The first axis takes 7, the next two draws repeat it and are passed over, and 8 becomes the
  // second. The uid is the uuid without its first group, in capitals.
  const drawn = [7, 7, 7, 8];
  const uuid = (): string => 'aaaaaaaa-bbbb-4ccc-8ddd-eeeeeeeeeeee';
  assert.deepEqual(newIds({ int: () => drawn.shift()!, uuid }), { ax: [7, 8], uid: 'BBBB-4CCC-8DDD-EEEEEEEEEEEE' });
});

/**
 * Everything but kind and title is fixed, so two charts asked for alike can be compared as whole
 * strings.
 */
const asked = (kind: string, title: string | null = null) =>
  chartPart({ kind, lang: 'en-GB', title, series, ids: { ax: [1, 2], uid: 'BBBB-4CCC-8DDD-EEEEEEEEEEEE' } });

test('each kind is a chart that reads the cells it was made of', () => {
  // Going through KINDS itself means that a kind added there is tested here without a new case.
  for (const [kind, { pie }] of KINDS) {
    const text = asked(kind);
    const model = readChart(text);
    assert.ok(!('why' in model), kind);
    assert.ok(!text.includes('{{'), kind);
    assert.equal(text.includes('<c:legend>'), pie, `${kind}: one series has a legend only when it is round`);
    assert.match(stylePart(kind), /^<cs:chartStyle [^>]*id="\d+">.*<\/cs:chartStyle>$/s);
  }
  assert.throws(() => asked('cone'), /^Error: chartmake: "cone"/);
  const line = asked('line');
  assert.ok(line.includes("<c:f>'My sheet'!$B$2:$B$6</c:f>") && line.includes('<c:v>A &amp; B</c:v>'));
  // The count takes in all five cells, empty ones too. The cache as a whole has the code 0.0, so
  // the 5, which is General, states its own code on its point.
  assert.ok(line.includes('<c:formatCode>0.0</c:formatCode><c:ptCount val="5"/><c:pt idx="0" formatCode="General">'));
  // Index 2, the error, has no point at all, while the words at index 3 are drawn as 0. The empty
  // cell at index 4 is left out, so the list ends there.
  assert.ok(
    line.includes('<c:pt idx="1"><c:v>7.5</c:v></c:pt><c:pt idx="3" formatCode="General"><c:v>0</c:v></c:pt></c'),
  );
  assert.ok(line.includes('<c:pt idx="1"><c:v>TRUE</c:v></c:pt></c:strCache>'), 'empty labels are left out');
});

test('colours go round the accents and then round their shades', () => {
  // Six accents in nine shades make 54, numbered 0 to 53. Number 5 is the last plain accent, 6
  // starts again at accent1 in the next shade, and 53 is accent6 in the last one.
  assert.equal(MOST, 54);
  assert.equal(colourOf(5), '<a:schemeClr val="accent6"/>');
  assert.equal(colourOf(6), '<a:schemeClr val="accent1"><a:lumMod val="60000"/></a:schemeClr>');
  assert.equal(colourOf(53), '<a:schemeClr val="accent6"><a:lumMod val="50000"/><a:lumOff val="50000"/></a:schemeClr>');
});

test('a title takes other words in the look that it has, and one of several looks or lines keeps its own', () => {
  const plain = asked('column');
  assert.deepEqual([titleProblem(plain), titleWords(plain)], [null, null]);
  // The title holds an ampersand, a tag and double braces, so it comes back whole only if it is
  // escaped and its braces are not filled in.
  const titled = withTitle(plain, 'A & <b> {{lang}}');
  assert.equal(titleWords(titled), 'A & <b> {{lang}}');
  assert.equal(asked('column', 'A & <b> {{lang}}'), titled, 'one made with a title reads the same');

  // Splits the words into two runs after the ampersand, the second with another language and a
  // baseline of 0, and adds end-of-paragraph properties. None of these counts as a second look.
  const cut = titled
    .replace('</a:t></a:r></a:p>', '</a:t></a:r><a:endParaRPr lang="en-US" b="1"><a:effectLst/></a:endParaRPr></a:p>')
    .replace('&amp; ', '&amp;</a:t></a:r><a:r><a:rPr lang="pt-BR" baseline="0"/><a:t> ');
  assert.equal(titleWords(cut), 'A & <b> {{lang}}', 'a cut is no look');
  // The regular expression must stay without groups: the title is used as a replacement string,
  // and with a group the $1 in A!$A$1 below would be filled in.
  const whole = (title: string) => titled.replace(/<c:title>.*?<\/c:title>/s, title);
  const rich = (runs: string) =>
    `<c:title><c:tx><c:rich><a:bodyPr/><a:lstStyle/><a:p><a:pPr><a:defRPr/></a:pPr>${runs}</a:p></c:rich></c:tx></c:title>`;
  const red = '<a:r><a:rPr lang="en-GB" sz="2000"/><a:t>Old</a:t></a:r>';
  // Each pair is a chart and a piece that must be in it once its title is New. The first piece
  // runs from the start of the title through its first text tag, so the look before the words has
  // to survive.
  const taken: (readonly [chart: string, now: string])[] = [
    [cut, cut.slice(cut.indexOf('<c:title>'), cut.indexOf('<a:t>') + 5)],
    [whole(rich('<a:r><a:rPr lang="en-GB"/><a:t>Old</a:t></a:r>')), '<a:rPr lang="en-GB"/><a:t>New</a:t></a:r></a:p>'],
    [whole(rich(red)), '<a:rPr lang="en-GB" sz="2000"/><a:t>New</a:t>'],
    [whole('<c:title/>'), '<a:bodyPr/><a:lstStyle/><a:p><a:pPr><a:defRPr/></a:pPr><a:r>'],
    [
      whole('<c:title><c:txPr><a:bodyPr/><a:p><a:pPr><a:defRPr b="0"/></a:pPr></a:p></c:txPr></c:title>'),
      '<c:rich><a:bodyPr/><a:p><a:pPr><a:defRPr b="0"/></a:pPr><a:r><a:rPr lang="en-US"/><a:t>New</a:t></a:r></a:p></c:rich>',
    ],
  ];
  // One that has none gets it above its plot, also where Excel would show an automatic one.
  for (const none of ['', '<c:autoTitleDeleted val="1"/>', '<c:autoTitleDeleted/>']) {
    // Takes the title away, then sets the switch to absent, on, or present without a value.
    const chart = whole('').replace(/<c:autoTitleDeleted[^>]*>/, none);
    const changed = withTitle(chart, 'New');
    assert.match(changed, /<c:chart><c:title><c:tx>.*<\/c:tx><c:overlay val="0"\/><\/c:title>/);
    // A switch that was there must end up as 0, and one that was absent must not be added.
    assert.equal(/<c:autoTitleDeleted[^>]*>/.exec(changed)?.[0], none ? '<c:autoTitleDeleted val="0"/>' : undefined);
    // These charts join the list, so the general checks below run on them too.
    taken.push([chart, '<a:t>New</a:t>']);
  }
  for (const [chart, now] of taken) {
    assert.equal(titleProblem(chart), null, chart);
    const changed = withTitle(chart, 'New');
    assert.ok(changed.includes(now), changed.slice(changed.indexOf('<c:title>'), changed.indexOf('</c:title>')));
    assert.equal(titleWords(changed), 'New');
    // From the plot area to the end, the chart must be the same to the letter.
    assert.ok(changed.endsWith(chart.slice(chart.indexOf('<c:plotArea>'))));
  }

  const look = "This chart's title has a look of its own. Changing its words is not built yet.";
  // In turn: two runs of different looks, two paragraphs, and a title taken from a cell.
  const refused: readonly (readonly [chart: string, why: string])[] = [
    [whole(rich(`${red}<a:r><a:t>er</a:t></a:r>`)), look],
    [titled.replace('</a:p>', '</a:p><a:p><a:r><a:t>B</a:t></a:r></a:p>'), look],
    [
      whole('<c:title><c:tx><c:strRef><c:f>A!$A$1</c:f></c:strRef></c:tx></c:title>'),
      "This chart's title shows what a cell says: type the words there.",
    ],
  ];
  // The words are null here as they are for a chart without a title; only the reason tells the two
  // apart.
  for (const [chart, why] of refused) assert.deepEqual([titleProblem(chart), titleWords(chart)], [why, null]);
});

/** A chart part without its cells, its numbers and its language; two orders of its last switches are one. */
const bare = (text: string): string =>
  text
    .replace(/<c:f>[^<]*<\/c:f>/g, '')
    .replace(/<c:(str|num)Cache>.*?<\/c:\1Cache>/gs, '')
    .replace(/<c:tx><c:strRef><\/c:strRef><\/c:tx>/g, '')
    .replace(/<c:lang [^>]*>|<c:pageMargins[^>]*>|<c:showDLblsOverMax val="0"\/>/g, '')
    .replace(/ (?:lang|formatCode|xmlns:\w+)="[^"]*"/g, '')
    .replace(/(<c:(?:axId|crossAx)|uniqueId) val="[^"]*"/g, '$1');

corpusTest("charts made here are Excel's own but for their cells", files => {
  const book = files.find(({ name }) => name === '275.xlsx');
  // Without this workbook among the files the test ends here and compares nothing.
  if (!book) return;
  const opened = openWorkbook(book.read());
  assert.ok(opened.ok);
  for (const [part, kind, count] of [['chart5', 'line', 6] as const, ['chart2', 'area', 1] as const]) {
    // One series repeated will do, since bare strips the references and cached values. It strips
    // the axis numbers and the uid as well, so any ids serve.
    const made = chartPart({
      kind,
      lang: 'en-GB',
      title: null,
      series: Array.from({ length: count }, () => series[0]!),
      ids: { ax: [1, 2], uid: 'U' },
    });
    assert.equal(bare(made), bare(textOf(opened.pkg.read(`xl/charts/${part}.xml`))), part);
  }
});
