/**
 * The check against writers that make mistakes: a workbook is changed, one written part is corrupted in one place, and
 * the check must name the fault. What the changes really wrote passes.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { assertNamed, type Fault } from '../../../test/faults.ts';
import { bookBytes } from '../../../test/package.ts';
import { openRail, type Rail } from '../rail/index.ts';
import { KINDS } from '../rail/kinds.ts';
import { put } from '../rail/state.ts';
import { bytesPart, textOf, textPart } from '../read/parts.ts';
import type { OpenedBook, PartsMap } from '../read/types.ts';
import { openWorkbook } from '../read/workbook.ts';
import { buildFile } from './build.ts';
import { READ_BACKS } from './readbacks.ts';
import { verify } from './verify.ts';

const SHEET = 'xl/worksheets/sheet1.xml';
const OTHER = 'xl/worksheets/sheet2.xml';
const STYLES = 'xl/styles.xml';
const CHAIN = 'xl/calcChain.xml';
const TYPES = '[Content_Types].xml';
const RELS = 'xl/_rels/workbook.xml.rels';
const METADATA = 'xl/metadata.xml';

const MAIN = 'http://schemas.openxmlformats.org/spreadsheetml/2006/main';

const STYLESHEET =
  `<styleSheet xmlns="${MAIN}">` +
  '<fonts count="2"><font><sz val="11"/><name val="Calibri"/></font><font><b/><sz val="11"/><name val="Calibri"/></font></fonts>' +
  '<fills count="1"><fill><patternFill patternType="none"/></fill></fills>' +
  '<borders count="1"><border><left/><right/><top/><bottom/></border></borders>' +
  '<cellStyleXfs count="1"><xf numFmtId="0" fontId="0" fillId="0" borderId="0"/></cellStyleXfs>' +
  '<cellXfs count="2"><xf numFmtId="0" fontId="0" fillId="0" borderId="0" xfId="0"/>' +
  '<xf numFmtId="0" fontId="1" fillId="0" borderId="0" xfId="0" applyFont="1"/></cellXfs>' +
  '<cellStyles count="1"><cellStyle name="Normal" xfId="0" builtinId="0"/></cellStyles></styleSheet>';

const FIRST =
  `<worksheet xmlns="${MAIN}"><sheetPr codeName="One"/><dimension ref="A1:C6"/>` +
  '<sheetViews><sheetView tabSelected="1" workbookViewId="0"/></sheetViews>' +
  '<cols><col min="2" max="3" width="12" customWidth="1"/></cols><sheetData>' +
  '<row r="1" spans="1:3"><c r="A1" s="1"><v>1</v></c><c r="B1"><v>2</v></c><c r="C1"><f>A1+B1</f><v>3</v></c></row>' +
  '<row r="2" ht="20" customHeight="1"><c r="A2"><f>A1*10</f><v>10</v></c><c r="B2" t="str"><f>"a"&amp;"b"</f><v>ab</v></c></row>' +
  '<row r="4"><c r="A4"><v>4</v></c><c r="B4"><v>5</v></c></row>' +
  '<row r="6"><c r="A6" s="1"/><c r="B6"/></row></sheetData>' +
  '<mergeCells count="1"><mergeCell ref="A6:B6"/></mergeCells>' +
  '<dataValidations count="1"><dataValidation type="whole" sqref="B4"><formula1>$A$4</formula1><formula2>10</formula2></dataValidation></dataValidations>' +
  '<pageMargins left="0.7" right="0.7" top="0.75" bottom="0.75" header="0.3" footer="0.3"/></worksheet>';

const SECOND = `<worksheet xmlns="${MAIN}"><sheetData><row r="1"><c r="A1"><f>One!A1*2</f><v>2</v></c></row></sheetData></worksheet>`;

const override = (part: string, type: string): string =>
  `<Override PartName="/${part}" ContentType="application/vnd.openxmlformats-officedocument.spreadsheetml.${type}+xml"/>`;

const workbook = (): Uint8Array =>
  bookBytes({
    sheets: { One: FIRST, Two: SECOND },
    relates: [
      ['styles', 'styles.xml'],
      ['calcChain', 'calcChain.xml'],
    ],
    parts: {
      [TYPES]: `<Types><Default Extension="xml" ContentType="application/xml"/>${override('xl/workbook.xml', 'sheet.main')}${override(SHEET, 'worksheet')}${override(OTHER, 'worksheet')}${override(STYLES, 'styles')}${override(CHAIN, 'calcChain')}</Types>`,
      [STYLES]: STYLESHEET,
      [CHAIN]: `<calcChain xmlns="${MAIN}"><c r="C1" i="1"/><c r="A2"/><c r="B2"/><c r="A1" i="2"/></calcChain>`,
      'xl/media/image1.png': new Uint8Array([1, 2, 3]),
    },
  });

type Changed = {
  readonly original: Uint8Array;
  readonly rail: Rail;
  readonly book: OpenedBook;
  readonly parts: PartsMap;
};

function changedBy(inputs: readonly (readonly [row: number, col: number, input: string])[]): Changed {
  const original = workbook();
  const book = openWorkbook(original);
  assert.ok(book.ok);
  const rail = openRail(book, { today: { y: 2026, m: 3, d: 14 } });
  for (const [row, col, input] of inputs) {
    const answer = rail.type(0, row, col, input);
    assert.ok(answer.ok, `${input}: ${answer.ok ? '' : answer.why}`);
  }
  return { original, rail, book, parts: rail.parts() };
}

const problemsOf = ({ original, rail, book }: Changed, parts: PartsMap): readonly string[] =>
  verify(original, buildFile(original, parts, book.pkg), rail, parts).problems;

/** A number over a formula's input, a date, text, a formula, a formula replaced, and a cell emptied. */
const typed = (): Changed =>
  changedBy([
    [1, 1, '7'],
    [3, 2, '14/3/2026'],
    [4, 1, 'words & <more>'],
    [4, 3, '=A1*3'],
    [2, 2, 'plain'],
    [1, 2, ''],
  ]);

const FAULTS: readonly Fault[] = [
  // Cells.
  [SHEET, '<v>7</v>', '<v>8</v>', 'One!A1 does not hold what was typed'],
  [SHEET, '<v>7</v>', '', 'One!A1 does not hold what was typed'],
  [SHEET, '<c r="A1" s="1">', '<c r="A1">', 'One!A1 has a different cell format from the one it had'],
  [SHEET, '<c r="A1" s="1">', '<c r="A1" s="1" t="str">', 'One!A1 does not hold what was typed'],
  [SHEET, '<c r="A1" s="1">', '<c r="D1"><v>9</v></c><c r="A1" s="1">', 'One!D1 changed although nothing changed it'],
  [SHEET, '<c r="A1" s="1">', '<c r="A1" s="1"><v>7</v></c><c r="A1" s="1">', 'One!A1 is written twice'],
  [SHEET, /<c r="A1".*?<\/c>/, '', 'One!A1 is missing'],
  [SHEET, '<v>70</v>', '<v>71</v>', 'One!A2 does not hold the recalculated result'],
  [SHEET, '<f>A1*10</f>', '<f>A1*11</f>', "One!A2's formula changed, not just its result"],
  [SHEET, '<f>A1*10</f>', '<f ca="1">A1*10</f>', "One!A2's formula changed, not just its result"],
  [SHEET, /words &amp; &lt;more>|words &amp; &lt;more&gt;/, 'words', 'One!A4 does not hold what was typed'],
  [SHEET, '<f>A1*3</f>', '<f>A1*4</f>', 'One!C4 does not hold the formula typed'],
  [SHEET, '<v>21</v>', '<v>22</v>', "One!C4 does not hold its formula's answer"],
  [SHEET, /<c r="B3" s="\d+">/, '<c r="B3">', 'One!B3 has number format 0, not 14'],
  [SHEET, /<c r="B3" s="\d+">/, '<c r="B3" s="99">', 'One!B3 points at a cell format that is not there'],
  [SHEET, '<c r="B4"><v>5</v></c>', '', 'One!B4 changed although nothing changed it'],
  [SHEET, '<c r="B4"><v>5</v>', '<c r="B4"><v>6</v>', 'One!B4 changed although nothing changed it'],
  [SHEET, '<c r="B4"><v>5</v>', '<c r="B4" s="1"><v>5</v>', 'One!B4 changed although nothing changed it'],
  [SHEET, '<c r="B4"><v>5</v>', '<c r="B3"><v>5</v>', 'One!B4 calls itself B3'],
  // Rows.
  [SHEET, '<row r="2" ht="20"', '<row r="2" ht="21"', 'One: row 2 changed'],
  [SHEET, '<row r="6">', '<row r="6" hidden="1">', 'One: row 6 changed'],
  [SHEET, '<row r="6">', '<row r="3">', 'One: row 3 comes after row 4'],
  [
    SHEET,
    /<c r="A4".*?<\/c><c r="B4"><v>5<\/v><\/c>/,
    '<c r="B4"><v>5</v></c><c r="A4" t="inlineStr"><is><t>words &amp; &lt;more></t></is></c>',
    'One: A4 comes after B4',
  ],
  // The rest of the sheet.
  [SHEET, 'codeName="One"', 'codeName="Uno"', 'One: something besides its cells and columns changed'],
  [SHEET, 'tabSelected="1" ', '', 'One: something besides its cells and columns changed'],
  [SHEET, 'left="0.7"', 'left="0.8"', 'One: something besides its cells and columns changed'],
  [SHEET, '<dimension ref="A1:C6"/>', '', 'One: something besides its cells and columns changed'],
  [SHEET, '$A$4', '$A$5', 'One: a rule or dropdown changed in more than the names of renamed sheets'],
  [SHEET, 'width="12"', 'width="13"', 'One: column B changed although nothing changed it'],
  [SHEET, 'min="2" max="3"', 'min="2" max="2"', 'One: column C changed although nothing changed it'],
  [SHEET, 'A6:B6', 'A6:C6', 'One: its joined areas are A6:C6, and should be A6:B6'],
  [
    SHEET,
    '<mergeCells count="1">',
    '<mergeCells count="2">',
    'One: its joined areas changed, and nothing joined or separated them',
  ],
  // Markup that would not open.
  [SHEET, '</sheetData>', '', `${SHEET} is not well-formed: </worksheet> closes <sheetData>`],
  [SHEET, '&amp; &lt;', '& &lt;', 'a bare "&"'],
  [SHEET, '<row r="6">', '<row r="6" x:d="1">', `${SHEET} is not well-formed: the prefix "x" is not declared`],
  // Formats.
  [
    STYLES,
    '<b/>',
    '<i/>',
    'the stylesheet: an entry of its fonts changed, or something other than new entries was added to it',
  ],
  [STYLES, /<cellXfs count="\d+">/, '<cellXfs count="9">', 'the stylesheet: its cellXfs says 9 and holds 3'],
  [
    STYLES,
    '<cellStyles count="1">',
    '<cellStyles count="1" x="">',
    'the stylesheet: something outside its formats changed',
  ],
  [STYLES, /numFmtId="14"/, 'numFmtId="15"', 'One!B3 has number format 15, not 14'],
  [
    STYLES,
    /numFmtId="14" fontId="0"/,
    'numFmtId="14" fontId="1"',
    'One!B3 has a cell format that differs from its own in more than was asked',
  ],
  [
    STYLES,
    '</cellXfs>',
    '</cellXfs><dxfs count="1"><dxf/></dxfs>',
    'the stylesheet: it has 1 new formats of their own, and should have one for each of the 0 colour sifts made',
  ],
  [
    STYLES,
    '<fonts',
    '<numFmts count="1"><numFmt numFmtId="170" formatCode="0.0"/></numFmts><fonts',
    'the stylesheet: number format 170 is "0.0", and nothing made it',
  ],
  // The chain, the other sheet.
  [CHAIN, '<c r="A2"/>', '', 'the calculation chain is not the one opened, less the formulas taken away'],
  [
    CHAIN,
    '<c r="A2"/>',
    '<c r="A2" a="1"/>',
    'the calculation chain is not the one opened, less the formulas taken away',
  ],
  [CHAIN, 'r="A1" i="2"', 'r="A1" i="1"', 'the calculation chain is not the one opened, less the formulas taken away'],
  [OTHER, '<v>14</v>', '<v>15</v>', 'Two!A1 does not hold the recalculated result'],
];

const assertFaults = (changed: Changed, faults: readonly Fault[]): void =>
  assertNamed(
    faults,
    part => changed.parts.get(part)?.text() ?? '',
    (part, corrupt) => problemsOf(changed, new Map(changed.parts).set(part, textPart(corrupt))),
  );

test('what the changes wrote passes, and one fault in any written part is named', () => {
  const changed = typed();
  assert.deepEqual([...changed.parts.keys()].sort(), [CHAIN, STYLES, SHEET, OTHER].sort());
  assert.deepEqual(problemsOf(changed, changed.parts), []);
  assertFaults(changed, FAULTS);
});

/** Formats, sizes, a joined block and emptied cells. */
function formatted(): Changed {
  const changed = changedBy([]);
  const { rail } = changed;
  const block = (top: number, left: number, bottom = top, right = left) => ({ top, left, bottom, right });
  for (const answer of [
    rail.format(0, block(4, 1, 4, 2), 'fill', 'FFF2CC'),
    rail.format(0, block(4, 1), 'bold', true),
    rail.format(0, block(4, 5), 'hAlign', 'center'),
    rail.format(0, block(1, 2), 'border', 'outline:thin:0070C0'),
    rail.format(0, block(1, 4, 1_048_576, 4), 'italic', true),
    rail.format(0, block(9, 1, 9, 16_384), 'underline', true),
    rail.format(0, block(3, 6), 'numFmtCode', '0.000'),
    rail.clear(0, block(2, 1, 2, 2)),
    rail.format(0, block(2, 1), 'fontSize', 24),
    rail.join(0, block(6, 3, 7, 4)),
    rail.width(0, 3, 20),
    rail.rowsChange(0, 4, 4, { height: 30 }),
    rail.rowsChange(0, 12, 12, { hidden: true }),
  ]) {
    assert.ok(answer.ok, answer.ok ? '' : answer.why);
  }
  return { ...changed, parts: rail.parts() };
}

const FORMAT_FAULTS: readonly Fault[] = [
  [SHEET, /<c r="A4" s="\d+">/, '<c r="A4">', 'One!A4 has a font that differs|One!A4 is not bold'],
  [SHEET, /<c r="A4" s="\d+">/, '<c r="A4" s="1">', 'One!A4 is not filled FFF2CC'],
  [SHEET, /<c r="E4" s="\d+"\/>/, '', 'One!E4 lost the format given it'],
  [SHEET, /<c r="E4" s="(\d+)"\/>/, '<c r="E4"/>', 'One!E4 is aligned {"horizontal":null,'],
  [SHEET, /<c r="B1" s="\d+">/, '<c r="B1">', 'One!B1 has the left line null, not {"style":"thin"'],
  [SHEET, /<c r="B1"( s="\d+")>.*?<\/c>/, '<c r="B1"><v>3</v></c>', 'One!B1 changed in more than how it looks'],
  [SHEET, /<col min="4" max="4"[^>]*>/, '', 'One: column D has no <col>, and a change gives it a format'],
  [SHEET, 'width="20.7', 'width="21.7', 'One: column C is not 20 characters wide'],
  [SHEET, /<row r="9"[^>]*>/, '<row r="9">', 'One: row 9 was given a format and does not say it has one'],
  [SHEET, 'ht="20"', 'ht="31.5"', 'One: row 2 lost the height it was given'],
  [SHEET, 'ht="30"', 'ht="31"', 'One: row 4 is not the height it was given'],
  [SHEET, /<row r="12"[^>]*>/, '<row r="12"/>', 'One: row 12 is not hidden as it should be'],
  [SHEET, 'mergeCells count="2"', 'mergeCells count="4"', 'One: it says it has 4 joined areas, and has 2'],
  [SHEET, 'C6:D7', 'C6:D8', 'One: its joined areas are A6:B6, C6:D8, and should be A6:B6, C6:D7'],
  [SHEET, '<c r="C6"', '<c r="C6" cm="1"', 'One!C6 was written for a join and holds something'],
  [STYLES, 'applyFill="1"', 'applyFill="7"', 'a new entry of its cellXfs has a switch that is neither on nor off'],
  [STYLES, 'FFFFF2CC', 'FFFFF2CD', 'One!A4 is not filled FFF2CC'],
  [STYLES, 'formatCode="0.000"', 'formatCode="0.00"', 'and nothing made it'],
  [STYLES, '<font><i/><sz', '<font><i/><strike/><sz', 'has a font that differs from its own in more than was asked'],
];

test('formats, sizes and joined cells: one fault in what was written is named', () => {
  const changed = formatted();
  assert.deepEqual(problemsOf(changed, changed.parts), []);
  assertFaults(changed, FORMAT_FAULTS);
});

test('columns put in beside one that was fitted to what it holds take its width', () => {
  const changed = changedBy([]);
  const { rail } = changed;
  const fitted = { id: 1000, col: 2, ref: 'B', chars: null, width: 15, was: 12, fit: true } as const;
  put(rail.state, { ...fitted, kind: 'width', sheet: 0, part: SHEET });
  assert.ok(rail.shiftLines(0, { axis: 'col', at: 3, count: 2, insert: true }).ok);
  assert.deepEqual(problemsOf(changed, rail.parts()), []);
});

test('a lock is held to the one set, on a sheet and on the tabs', () => {
  const changed = changedBy([]);
  const { state } = changed.rail;
  const hash = { algorithm: 'SHA-512', hash: 'aGFzaA==', salt: 'c2FsdA==', spin: 100_000 };
  const lock = { on: true, hash: null, legacy: false, other: false } as const;
  const common = { id: 1, ref: '' } as const;
  put(state, {
    ...common,
    kind: 'lock',
    sheet: 0,
    part: SHEET,
    now: { ...lock, allow: new Set(['sort']), select: 'all' },
  });
  put(state, { ...common, kind: 'book-lock', sheet: null, part: null, now: { ...lock, hash, windows: false } });
  const written = (sheetLock: string, bookLock: string): PartsMap => {
    const book = changed.book.pkg.read('xl/workbook.xml');
    return new Map([
      [SHEET, textPart(FIRST.replace('<mergeCells', `${sheetLock}<mergeCells`))],
      ['xl/workbook.xml', textPart(textOf(book).replace('<sheets>', `${bookLock}<sheets>`))],
    ]);
  };
  const sheet = '<sheetProtection sheet="1" objects="1" scenarios="1" sort="0"/>';
  const book =
    '<workbookProtection workbookAlgorithmName="SHA-512" workbookHashValue="aGFzaA==" workbookSaltValue="c2FsdA==" workbookSpinCount="100000" lockStructure="1"/>';
  assert.deepEqual(problemsOf(changed, written(sheet, book)), []);
  const notSheet = ['One: its lock is not the one set here'];
  const notBook = ["the workbook's sheets are locked, and should be locked with a password"];
  for (const [sheetLock, bookLock, says] of [
    ['', book, notSheet],
    [sheet.replace(' sort="0"', ''), book, notSheet],
    [sheet.replace('sheet="1"', 'sheet="1" password="AB"'), book, notSheet],
    [sheet, '<workbookProtection lockStructure="1"/>', notBook],
    [sheet, `${book}<x/>`, ['the workbook part changed in more than its lock']],
  ] as const) {
    assert.deepEqual(problemsOf(changed, written(sheetLock, bookLock)), says, sheetLock + bookLock);
  }
});

test('a part that no change reaches, one too many, one missing and one changed on the way are named', () => {
  const changed = typed();
  const extra = bytesPart(new Uint8Array([9]));
  const cases: readonly (readonly [PartsMap, string])[] = [
    [
      new Map(changed.parts).set('xl/media/image1.png', extra),
      'xl/media/image1.png was changed, and no change reaches it',
    ],
    [new Map(changed.parts).set('xl/new.xml', extra), 'xl/new.xml was changed, and no change reaches it'],
    [
      new Map(changed.parts).set('xl/media/image1.png', null),
      'xl/media/image1.png was taken away, and nothing takes it away',
    ],
  ];
  for (const [parts, says] of cases) assert.ok(problemsOf(changed, parts).includes(says), says);

  const { original, rail, book, parts } = changed;
  const without = new Map(parts);
  without.delete(SHEET);
  assert.ok(problemsOf(changed, without).includes('One was meant to change and did not'));
  const other = buildFile(original, new Map(parts).set(SHEET, textPart(FIRST)), book.pkg);
  assert.ok(verify(original, other, rail, parts).problems.includes(`${SHEET} is not what the changes made it`));
  const [problem] = verify(original, original.slice(0, 100), rail, parts).problems;
  assert.match(problem ?? '', /^it would not open: /);
});

test("a workbook's first dynamic array brings its metadata part, named and declared once", () => {
  const changed = changedBy([[4, 4, '=SEQUENCE(2)']]);
  assert.deepEqual(problemsOf(changed, changed.parts), []);
  assertFaults(changed, [
    [
      METADATA,
      'fDynamic="1"',
      'fDynamic="0"',
      'the metadata part of the formulas Excel keeps as arrays is not the one Excel writes',
    ],
    [RELS, '/sheetMetadata"', '/other"', `the workbook names ${METADATA} 0 times, and should once`],
    [
      RELS,
      'Target="styles.xml"',
      'Target="style.xml"',
      "the workbook's relationships changed in more than naming the metadata part",
    ],
    [
      TYPES,
      `<Override PartName="/${METADATA}"`,
      '<Override PartName="/xl/m.xml"',
      `the package declares ${METADATA} 0 times, and should once`,
    ],
    [TYPES, 'application/xml', 'text/xml', 'the content types changed in more than naming the metadata part'],
    [SHEET, '<c r="D5"><v>2</v></c>', '<c r="D5"><v>3</v></c>', 'One!D5 does not hold the answer spilled into it'],
  ]);
});

test('each of thousands of cells that a formula fills is held to its answer', () => {
  const changed = changedBy([[4, 4, '=SEQUENCE(500,2)']]);
  assert.deepEqual(problemsOf(changed, changed.parts), []);
  const row = '<row r="300"><c r="D300"><v>593</v></c><c r="E300"><v>594</v></c></row>';
  const wrong = ' does not hold the answer spilled into it';
  assertFaults(changed, [
    [SHEET, row, row.replace('593', '592'), `One!D300${wrong}`],
    [SHEET, row, row.replace('<c r="E300"><v>594</v></c>', ''), 'One!E300 is not the answer spilled into it'],
    [SHEET, row, '', 'One!D300 is not the answer spilled into it'],
    [SHEET, row, row.replace('r="E300"', 'r="E300" s="1"'), 'One!E300 has a different cell format from the one it had'],
    [
      SHEET,
      row,
      row.replace('</row>', '<c r="F300"><v>1</v></c></row>'),
      'One!F300 changed although nothing changed it',
    ],
    [SHEET, row, row.replace('r="300">', 'r="300" hidden="1">'), 'One: row 300 changed'],
  ]);
});

test('a change that nothing reads back is refused', () => {
  const changed = typed();
  const { original, rail, book, parts } = changed;
  const { problems } = verify(original, buildFile(original, parts, book.pkg), rail, parts, []);
  assert.deepEqual(problems, ['a change of the kind "value" stands, and nothing reads it back']);
  assert.deepEqual(new Set(READ_BACKS.flatMap(({ kinds }) => kinds)), new Set(Object.keys(KINDS)));
});

test('a row that only its text made high may go with it', () => {
  const high = STYLESHEET.replace('<b/><sz val="11"/>', '<sz val="18"/>');
  const cells = '<row r="1" ht="23.25"><c r="A1" s="1"><v>1</v></c></row>';
  const original = bookBytes({
    sheets: {
      One: `<worksheet xmlns="${MAIN}"><sheetFormatPr defaultRowHeight="15"/><sheetData>${cells}</sheetData></worksheet>`,
    },
    relates: [['styles', 'styles.xml']],
    parts: { [STYLES]: high },
  });
  const book = openWorkbook(original);
  assert.ok(book.ok);
  const rail = openRail(book);
  assert.ok(rail.move(0, { top: 1, left: 1, bottom: 1, right: 1 }, 5, 1).ok);
  const parts = rail.parts();
  assert.doesNotMatch(parts.get(SHEET)!.text(), /<row r="1"/);
  assert.deepEqual(verify(original, buildFile(original, parts), rail, parts).problems, []);
});
