/**
 * A summary table made of a list: the window and what it offers, a refusal inside it, the table on its own sheet, cells that
 * hold still, and what the saved file then holds.
 */
import { corpusPath, openCopy, savedPart } from '../corpus.ts';
import { handsOn, until } from '../hands.ts';
import { probe } from '../probes/index.ts';
import type { FamilyKit } from '../types.ts';

type Reading = {
  readonly shown: boolean;
  readonly what: string;
  readonly down: string;
  readonly inner: string;
  readonly across: string;
  readonly value: string;
  readonly how: string;
  readonly said: string;
  readonly cells: string;
  readonly tabs: string;
  readonly newest: string;
  readonly note: string;
  readonly editor: boolean;
  readonly keyboard: boolean;
};

const READ = probe(`
  const options = id => [...$(id).options].map(option => option.text).join();
  const cells = drawn();
  return {
    shown: shown('summarer'),
    what: text('summarer-what'),
    down: options('summarer-down'),
    inner: options('summarer-inner'),
    across: options('summarer-across'),
    value: $('summarer-value').selectedOptions[0]?.text ?? '',
    how: $('summarer-how').value,
    said: said('summarer-said'),
    cells: [3, 4, 5, 6, 7].flatMap(row => [cells['A' + row] ?? '', cells['B' + row] ?? '']).join('|'),
    tabs: all('[data-index]', $('sheet-tabs'))
      .map(tab => tab.textContent + (tab.classList.contains('cv-tab-on') ? '*' : '')).join(),
    newest: (hook.changes[0]?.sheetName ?? '') + ': ' + (hook.changes[0]?.what ?? ''),
    note: note(),
    editor: shown('cell-editor'),
    keyboard: grid.contains(document.activeElement),
  };`);

export async function summaryLive(kit: FamilyKit): Promise<void> {
  const { say, shot, step, js } = kit;
  const { seen, menu, press, choose, key } = handsOn(kit);
  const reads = seen<Reading>(READ);
  const pick = (list: string, value: string): Promise<unknown> =>
    js(`document.getElementById('summarer-${list}').value = ${JSON.stringify(value)}`);

  const copy = await openCopy(kit, corpusPath('before.xlsx', 'summary'), 'Summary test.xlsx');
  let now: Reading;

  await step(1, async () => {
    await choose('A1', 'C7');
    await press('#tab-add');
    await press('#rb-summary');
    now = await reads(({ shown }) => shown);
    say(
      now.what === 'A summary table of A1:C7, on a new sheet put in before this one.' &&
        now.down === 'Region,Product' &&
        now.inner === 'Nothing,Region,Product' &&
        now.across === 'Nothing,Region,Product' &&
        now.value === 'Sales' &&
        now.how === 'sum',
      'the window offers the list’s words for its sides, and its numbers added up',
      now,
    );
    await shot('summary-window');
  });
  await step(2, async () => {
    await pick('value', '1');
    await press('#summarer-make');
    now = await reads(({ said }) => said !== '');
    say(
      now.shown && now.said.includes('"Product" holds words: its entries can be counted, not added up'),
      '⛔ words are not added up: the window says so, and stays',
      now.said,
    );
  });
  await step(3, async () => {
    await pick('value', '2');
    await pick('how', 'sum');
    await press('#summarer-make');
    now = await reads(({ cells, shown }) => cells.startsWith('Row Labels') && !shown);
    say(
      now.cells === 'Row Labels|Sum of Sales|East|28|North|19|South|13|Grand Total|60' &&
        now.tabs === 'Sheet2*,Sheet1' &&
        now.newest === 'Sheet1: Summary table made' &&
        !now.shown &&
        now.keyboard,
      '⭐ the table stands on a new sheet before the list’s, in front, its totals in Excel’s order',
      now,
    );
    await shot('summary-made');
  });
  await step(4, async () => {
    await choose('B4');
    await key('9');
    now = await reads(({ note }) => note.includes('PivotTable'));
    say(
      now.note.includes('is part of the PivotTable') && now.cells.includes('East|28|') && !now.editor,
      '⛔ its cells hold still: typing opens no editor and says why',
      now,
    );
  });
  await step(5, async () => {
    await menu('save');
    const text = (part: string): string => savedPart(copy, part);
    await until(async () => text('xl/pivotTables/pivotTable1.xml'));
    const book = text('xl/workbook.xml');
    const sheets = [...book.matchAll(/<sheet [^>]*name="([^"]*)"/g)].map(([, name]) => name).join();
    say(
      text('xl/pivotTables/pivotTable1.xml').includes('<location ref="A3:B7"') &&
        text('xl/pivotCache/pivotCacheDefinition1.xml').includes('<worksheetSource ref="A1:C7" sheet="Sheet1"/>') &&
        text('xl/pivotCache/pivotCacheRecords1.xml') !== '' &&
        /<pivotCaches><pivotCache cacheId="1" r:id="rId\d+"\/><\/pivotCaches>/.test(book) &&
        sheets === 'Sheet2,Sheet1',
      '⭐ the saved file holds the table, its cache and its records as Excel writes them',
      text('xl/pivotTables/pivotTable1.xml').slice(0, 120),
    );
    await press('#tab-cells');
  });
}
