/** How a sheet is shown, read back: what the changes write passes, and each thing wrong in a view is named. */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { assertNamed } from '../../../../test/faults.ts';
import { bookBytes } from '../../../../test/package.ts';
import { openRail } from '../../rail/index.ts';
import { textPart } from '../../read/parts.ts';
import { openWorkbook } from '../../read/workbook.ts';
import { buildFile } from '../build.ts';
import { verify } from '../verify.ts';

const SHEET = 'xl/worksheets/sheet1.xml';

/**
 * The sheet already holds what the faults below need to spoil: a rightToLeft attribute, a pane
 * with a chosen cell, and margins. Its pane has an xSplit and no state, which counts as a split
 * and not as frozen. It has no pageSetup, so putting it in the page map has to give it one.
 */
const original = bookBytes({
  sheets: {
    One:
      '<worksheet><sheetViews><sheetView rightToLeft="0" workbookViewId="0"><pane xSplit="1500" topLeftCell="C1"/>' +
      '<selection pane="topRight" activeCell="C2" sqref="C2"/></sheetView></sheetViews><sheetData/>' +
      '<pageMargins left="1" right="1" top="1" bottom="1" header="1" footer="1"/></worksheet>',
  },
});

/** A text of the written sheet, what stands there instead, and what the check says of the sheet. */
type ViewFault = readonly [from: string | RegExp, to: string, says: string];

/** The first two rows pinned, and a cell below them chosen. */
const PINNED = {
  kind: 'pin',
  rows: 2,
  cols: 0,
  pane: { xSplit: null, ySplit: 2, topLeftCell: 'A3', activePane: 'bottomLeft', state: 'frozen' },
  topLeft: null,
  selections: [{ pane: 'bottomLeft', activeCell: 'B5', sqref: 'B5' }],
};

/**
 * Each case opens the workbook anew, so its changes stand alone and none carries over to the next.
 */
const CASES: readonly {
  readonly changes: readonly (readonly [aspect: string, value: unknown])[];
  /**
   * Faults are tried one at a time on the text written after all the changes of the case. The
   * first match of a phrase is what matters, so a phrase may stop before the details, as 'its
   * panes are {' does.
   */
  readonly faults: readonly ViewFault[];
}[] = [
  {
    changes: [
      ['zoom', 150],
      ['gridlines', false],
      ['headings', false],
      ['tab', { rgb: '70AD47' }],
    ],
    faults: [
      ['zoomScale="150"', 'zoomScale="140"', 'its zoom is 140%, and should be 150%'],
      [' zoomScaleNormal="150"', '', 'its zoom is 150%, and should be 150%'],
      [' showGridLines="0"', '', 'its gridlines show, and should be hidden'],
      [' showRowColHeaders="0"', '', 'its row numbers and column letters show, and should be hidden'],
      ['<sheetView ', '<sheetView showFormulas="1" ', 'its formulas show, and should be hidden'],
      ['rightToLeft="0"', 'rightToLeft="1"', 'its view says something else besides what was changed'],
      ['<sheetView ', '<sheetView view="pageBreakPreview" ', 'it is in the page map, and should be in the normal view'],
      ['topLeftCell="C1"', 'topLeftCell="D1"', 'its panes changed, and nothing pinned or split them'],
      ['<sheetView ', '<sheetView tabSelected="1" ', 'its tab was selected or let go'],
      ['</sheetView>', '<extLst/></sheetView>', 'its view holds something else that changed'],
      [/<sheetView .*<\/sheetView>/, '', 'its view is gone'],
      ['70AD47', '70AD48', 'its tab reads as {"rgb":"70AD48"}, and should be {"rgb":"70AD47"}'],
    ],
  },
  {
    changes: [['mode', 'pageBreakPreview']],
    faults: [
      [' view="pageBreakPreview"', '', 'it is in the normal view, and should be in the page map'],
      ['zoomScale="60"', 'zoomScale="70"', 'its zoom is 70%, and should be 60%'],
      ['<sheetView ', '<sheetView zoomScaleSheetLayoutView="60" ', "its page map's zoom is not the one given it here"],
      [/orientation="\w+"/, 'orientation="other"', "the page it was given in the page map is not the printer's"],
      ['left="1"', 'left="2"', 'its pageMargins changed'],
    ],
  },
  {
    changes: [['panes', PINNED]],
    faults: [
      ['ySplit="2"', 'ySplit="3"', 'its panes are {'],
      [/activeCell="\w+"/, 'activeCell="Z9"', 'what its panes have chosen is ['],
      ['<sheetView ', '<sheetView topLeftCell="B2" ', 'it is scrolled to B2, and should be at A1'],
    ],
  },
];

test('zoom, page map, lines, headings, panes and the tab: each fault in a written view is named', () => {
  for (const { changes, faults } of CASES) {
    const book = openWorkbook(original);
    assert.ok(book.ok);
    const rail = openRail(book, { today: { y: 2026, m: 3, d: 14 } });
    // The changes are made in the order listed, all on sheet 0, and one that is refused fails the
    // test with its own reason.
    for (const change of changes) {
      const answer = rail.viewChange(0, ...change);
      assert.ok(answer.ok, answer.ok ? '' : answer.why);
    }
    const parts = rail.parts();
    // Puts the given text in the sheet's place, leaves the other written parts as they are, and
    // returns what verify finds in the file built from them.
    const problemsOf = (text: string): readonly string[] => {
      const changed = new Map(parts).set(SHEET, textPart(text));
      return verify(original, buildFile(original, changed, book.pkg), rail, changed).problems;
    };
    const written = parts.get(SHEET)?.text() ?? '';
    // The text as written has to pass before it is spoiled. Otherwise a phrase expected below
    // could come from the writing itself and not from the fault put in.
    assert.deepEqual(problemsOf(written), []);
    // Problems of a sheet begin with its name, so "One: " is put before each phrase. All the rows
    // are about the one sheet, so the text is the same whatever part is asked for.
    assertNamed(
      faults.map(([from, to, says]) => [SHEET, from, to, `One: ${says}`]),
      () => written,
      (_, corrupt) => problemsOf(corrupt),
    );
  }
});
