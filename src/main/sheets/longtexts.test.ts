import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { madeSession } from '../../../test/session.ts';
import type { RowCells } from '../../bridge/types.ts';
import { MAX_TEXT } from '../../xlsx/numbers/typing.ts';
import { colName } from '../../xlsx/read/sheet.ts';
import { MOST_LETTERS } from './longtexts.ts';
import { sheetRows } from './rows.ts';

/** A block of the longest texts a cell holds, all of them the same shared one, beside a short one in each row. */
function blockOf(rows: number, cols: number, format: number): string {
  const cells = (row: number): string =>
    Array.from({ length: cols }, (_, at) => `<c r="${colName(at + 2)}${row}" s="${format}" t="s"><v>0</v></c>`).join(
      '',
    );
  const each = Array.from(
    { length: rows },
    (_, at) => `<row r="${at + 1}"><c r="A${at + 1}" t="s"><v>1</v></c>${cells(at + 1)}</row>`,
  );
  return `<worksheet><sheetData>${each.join('')}</sheetData></worksheet>`;
}

const X = 'x'.repeat(MAX_TEXT - 4);
const TEXTS = { plain: `<t>${X}long</t>`, rich: `<r><rPr><b/></rPr><t>${X}</t></r><r><t>long</t></r>` };
const STYLES = `<styleSheet><fonts><font><sz val="11"/><name val="Calibri"/></font></fonts><fills><fill/></fills><borders><border/></borders><cellXfs><xf/>${['horizontal="right"', 'wrapText="1"'].map(align => `<xf applyAlignment="1"><alignment ${align}/></xf>`).join('')}</cellXfs></styleSheet>`;

/** What the page is sent of so many rows and columns. */
function sentOf(t: TestContext, text: string, rows: number, cols: number, format = 0): RowCells {
  const parts = {
    'xl/sharedStrings.xml': `<sst><si>${text}</si><si><t>short</t></si></sst>`,
    'xl/styles.xml': STYLES,
  };
  const made = { parts, relates: [['sharedStrings', 'sharedStrings.xml']] as const };
  return sheetRows(madeSession(t, { One: blockOf(rows, cols, format) }, made).prep, 0, 1, 128);
}

const lettersIn = (rows: RowCells): number =>
  rows.reduce((sum, [, cells]) => cells.reduce((all, [, , text]) => all + text.length, sum), 0);

test('a sheet of very long texts reaches the page, each as far as its cell has room', t => {
  for (const text of Object.values(TEXTS)) {
    const rows = sentOf(t, text, 100, 200);
    assert.ok(lettersIn(rows) < 2_000_000);
    for (const [, [first, ...cells]] of rows) {
      assert.equal(first?.[2], 'short');
      assert.equal(cells.length, 200);
      for (const [, style, words] of cells) {
        assert.match(words, /^x{30,}…$/);
        if (typeof style === 'object') assert.equal(style.runs?.map(run => run.text).join(''), words);
      }
    }
    // A few are sent whole.
    assert.ok(sentOf(t, text, 1, 20)[0]?.[1].every(([col, , words]) => col === 1 || words.length === MAX_TEXT));
  }
});

test('of a text that stands on the right its end is sent, and of wrapped ones no more than can arrive', t => {
  const [[, right] = []] = sentOf(t, TEXTS.rich, 40, 2, 1);
  assert.match(right?.[1]?.[2] ?? '', /^…x{20,}long$/);
  const wrapped = sentOf(t, TEXTS.plain, 100, 200, 2);
  assert.ok(lettersIn(wrapped) > MOST_LETTERS / 2 && lettersIn(wrapped) < MOST_LETTERS * 1.01);
  assert.match(wrapped[99]?.[1].at(-1)?.[2] ?? '', /^x{300,}…$/);
});
