/*
 * Checks how pinned and split windows are built, moved, carried from zoom to zoom and written as
 * markup. Most cases spread one window, which shows 32 rows and 47 columns from A1, and replace
 * the fields they are about. Results are compared by their fields or as flattened markup. Expected
 * twips are the pixels of the headings plus those of the lines before the split, times 1440,
 * divided by the dpi.
 */
import assert from 'node:assert/strict';
import { describe, test } from 'node:test';
import {
  panesXml,
  pin,
  pinSplit,
  placed,
  rescaleSplit,
  rezoomedPanes,
  type SplitRequest,
  single,
  split,
  splitPane,
  twipsOf,
} from './panes.ts';
import { scanSheet } from './sheet.ts';
import type { PaneSetting } from './types.ts';
import { cellOf, readView } from './view.ts';

const at = (ref: string) => ({ active: cellOf(ref)!, sqref: ref });
const window = { top: 1, left: 1, visible: { rows: 32, cols: 47 } };
/**
 * Both ends of a tag become a blank, so neighbouring elements stand two blanks apart in the
 * expected strings.
 */
const xml = (setting: PaneSetting | null): string => panesXml(setting, 100, '').replace(/<|\/>/g, ' ').trim();

describe('pins', () => {
  test('are written as Excel writes them', () => {
    assert.equal(
      panesXml(pin({ how: 'here', ...window, ...at('C4') }), 100, 'x'),
      '<x:pane xSplit="2" ySplit="3" topLeftCell="C4" activePane="bottomRight" state="frozen"/><x:selection pane="topRight" activeCell="C1" sqref="C1"/><x:selection pane="bottomLeft" activeCell="A4" sqref="A4"/><x:selection pane="bottomRight" activeCell="C4" sqref="C4"/>',
    );
    // Row 5, the first on screen, is held, so the lower part starts at row 6. No column is held,
    // so the pane names column A although the window starts at D.
    const scrolled = pin({ how: 'row', ...window, top: 5, left: 4, ...at('F9') });
    assert.equal(scrolled?.topLeft, 'D5');
    assert.equal(
      xml(scrolled),
      'pane ySplit="1" topLeftCell="A6" activePane="bottomLeft" state="frozen"  selection activeCell="D5" sqref="D5"  selection pane="bottomLeft" activeCell="F9" sqref="F9"',
    );
    assert.equal(pin({ how: 'col', ...window, top: 8, ...at('C9') })?.pane?.topLeftCell, 'B1');
  });

  test('halve the window at its corner, and hold nothing when nothing shows', () => {
    // A1 is the window's own corner, so no lines lie before it and the visible ones are halved and
    // rounded down: 47 columns give 23, and a single one gives 0.
    const half = pin({ how: 'here', ...window, ...at('A1') });
    assert.deepEqual([half?.rows, half?.cols], [16, 23]);
    assert.equal(pin({ how: 'here', ...window, ...at('A1'), visible: { rows: 1, cols: 1 } }), null);
  });

  test('taken away leave only what is chosen', () => {
    assert.deepEqual(single(at('A1')).selections, []);
    assert.equal(xml(single({ ...at('B2'), topLeft: 'B1' })), 'selection activeCell="B2" sqref="B2"');
  });
});

describe('splits', () => {
  const request: SplitRequest = {
    ...window,
    ...at('C4'),
    at: null,
    px: null,
    lines: { rows: [20, 20, 20, 20], cols: [64, 64, 64] },
    digits: 3,
    dpi: 96,
    zoom: 100,
  };

  test('are saved in twips from the edge of the window, which depend on the screen', () => {
    const made = split(request)!;
    // At 96 dpi a pixel is 15 twips: 27 of headings and 2 × 64 of columns make 155 pixels, or
    // 2325; 19 and 3 × 20 make 79, or 1185.
    assert.deepEqual([splitPane(made, 100).xSplit, splitPane(made, 100).ySplit], [2325, 1185]);
    const wide = split({ ...request, dpi: 144, lines: { rows: [30, 30, 30], cols: [96, 96] } })!;
    assert.deepEqual([splitPane(wide, 100).xSplit, splitPane(wide, 100).ySplit], [2320, 1190]);
    const rowsOnly = split({ ...request, ...at('A4'), left: 1 })!;
    assert.equal(
      xml(rowsOnly),
      'pane ySplit="1185" topLeftCell="A4" activePane="bottomLeft"  selection pane="bottomLeft" activeCell="A4" sqref="A4"',
    );
    // The chosen A1 stays in the first part, so no active pane is written, nor a selection for
    // that part.
    const first = split({ ...request, ...at('A1'), at: { rows: 0, cols: 2 } })!;
    assert.equal(
      xml(first),
      'pane xSplit="2325" topLeftCell="C1"  selection pane="topRight" activeCell="C1" sqref="C1"',
    );
    assert.equal(twipsOf((100 * 1440) / 168), '857.1428571428571');
  });

  // The bar stands 36 pixels into the second column, whose size is therefore kept along with the
  // first's.
  const partWay = split({ ...request, at: { rows: 0, cols: 1 }, px: { x: 100, y: null } })!;

  test('let go part way into a line keep their share of it, rounded at every zoom', () => {
    // The first column shrinks to 58 pixels and the share, 36 / 64 × 58, rounds up to 33. Going
    // back, 33 / 58 × 64 rounds up to 37, hence 101 and not 100.
    const smaller = rescaleSplit(partWay, 90);
    assert.equal(smaller.px?.x, 91);
    assert.equal(rescaleSplit(smaller, 100).px?.x, 101);
    assert.equal(splitPane(partWay, 100).xSplit, (27 + 100) * 15);
    assert.equal(rescaleSplit(partWay, 100), partWay);
  });

  test('are pinned at the nearer line, the one before when it is a tie', () => {
    // 36 pixels lie behind the bar and 28 ahead, so the second column is held too; at 96 both are
    // 32 and the count stays 1.
    assert.equal(pinSplit(partWay, at('F1')).cols, 2);
    assert.equal(pinSplit({ ...partWay, px: { x: 96, y: null } }, at('F1')).cols, 1);
    const pinned = pinSplit(split(request)!, at('F9'));
    assert.equal(
      xml(pinned),
      'pane xSplit="2" ySplit="3" topLeftCell="C4" activePane="bottomRight" state="frozenSplit"  selection pane="topRight" activeCell="C1" sqref="C1"  selection pane="bottomLeft" activeCell="A4" sqref="A4"  selection pane="bottomRight" activeCell="F9" sqref="F9"',
    );
  });

  test('follow the window to where it stands', () => {
    const made = split({ ...request, ...at('A2'), at: { rows: 3, cols: 0 } })!;
    const moved = placed(made, {
      active: { row: 1, col: 1 },
      sqref: null,
      main: { row: 9, col: 5 },
      lead: { row: 2, col: 1 },
      part: 'topLeft',
    });
    // Only rows are split, so both parts share their columns: the first takes row 2 from its own
    // place and column E from the main part.
    assert.deepEqual([moved.pane?.topLeftCell, moved.pane?.activePane, moved.topLeft], ['A9', null, 'E2']);
    assert.deepEqual(
      moved.selections.map(({ pane }) => pane),
      ['bottomLeft'],
      'a first part at A1 says nothing',
    );
    const down = placed(moved, {
      active: { row: 12, col: 6 },
      sqref: 'F12:G13',
      main: { row: 9, col: 5 },
      part: 'bottomLeft',
    });
    assert.deepEqual(down.selections, [{ pane: 'bottomLeft', activeCell: 'F12', sqref: 'F12:G13' }]);
  });

  test('of the file are carried to another zoom after the same lines', () => {
    const view = (twips: number) =>
      scanSheet(
        `<w><sheetView><pane xSplit="${twips}" topLeftCell="C1" activePane="topRight"/><selection pane="topRight" activeCell="A1" sqref="A1"/></sheetView><sheetData/></w>`,
      ).views;
    const lines = { cols: [64, 64, 64], rows: [], dpi: 96 };
    // 155 pixels fit two whole columns, so the split becomes 41 + 2 × 96 = 233 pixels, or 3495
    // twips.
    assert.equal(
      rezoomedPanes(view(2325), 150, '', lines),
      '<pane xSplit="3495" topLeftCell="C1" activePane="topRight"/><selection pane="topRight"/>',
    );
    // 27 pixels of headings and 100 into the columns: one column and 36 pixels of the next.
    assert.match(rezoomedPanes(view(127 * 15), 150, '', lines), new RegExp(`xSplit="${(41 + 96 + 54) * 15}"`));
  });

  test('read back as they were written', () => {
    const made = split(request)!;
    const view = readView(`<sheetView>${panesXml(made, 100, '')}</sheetView>`);
    assert.deepEqual([view.pane, view.selections], [splitPane(made, 100), made.selections]);
  });
});
