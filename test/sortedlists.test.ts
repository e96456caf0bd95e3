/** The lists of real workbooks that Excel noted as sorted by their values: put in order again, they stay as they stand. */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after } from 'node:test';
import { objectsShown } from '../src/main/sheets/prepare.ts';
import { blockCells } from '../src/main/sheets/queries.ts';
import { partText } from '../src/xlsx/read/parts.ts';
import { parseRange } from '../src/xlsx/read/sheet.ts';
import { attr, elements, findTags, flagAttr } from '../src/xlsx/read/tags.ts';
import { sortOrder } from '../src/xlsx/tools/sortorder.ts';
import { sessionOver } from './session.ts';
import { corpusTest } from './shared.ts';

const folder = mkdtempSync(join(tmpdir(), 'calvora-'));
after(() => rmSync(folder, { recursive: true, force: true }));

corpusTest('the order that Excel left lists in is the order of a sort', files => {
  let lists = 0;
  const others: string[] = [];
  for (const { name, read } of files) {
    // The bytes are written under the same name in the passing folder, so the session's file is a
    // copy.
    const { prep } = sessionOver(join(folder, name), read());
    for (const { index, part } of prep.book.sheets) {
      const tables = objectsShown(prep).tables.filter(table => table.sheet === index);
      // A sort is noted in the sheet's own part or in that of a table on it, so both are searched.
      for (const source of [part, ...tables.map(table => table.part)]) {
        const text = source === null ? '' : partText(prep.book.pkg, source);
        for (const { tag, start, end } of elements(text, 'sortState')) {
          const keys = findTags(text, 'sortCondition', start, end);
          // One key that names a sortBy or a custom list leaves out the whole list, since plain
          // values may not explain its order.
          if (keys.some(key => attr(key, 'sortBy') ?? attr(key, 'customList'))) continue;
          const { top, left, bottom, right } = parseRange(attr(tag, 'ref'))!;
          const cells = blockCells(prep, index, { top, left, bottom, right });
          // One line for each row, with a value for each key in the keys' order: C4:X14 gives 11
          // lines, the first for row 4. A cell that the block does not hold counts as blank.
          const lines = Array.from({ length: bottom - top + 1 }, (_, at) =>
            keys.map(key => {
              const { left: col } = parseRange(attr(key, 'ref'))!;
              return cells.get(`${top + at}:${col}`)?.value ?? ({ kind: 'blank', v: null } as const);
            }),
          );
          const order = sortOrder(
            lines,
            keys.map(key => ({ descending: flagAttr(key, 'descending') })),
          );
          lists++;
          // `order` tells for each place which line comes there, so a list already in order gives
          // 0, 1, 2 and so on; a single line from elsewhere notes the list.
          if (order.some((from, at) => from !== at)) others.push(`${name} ${attr(tag, 'ref')}`);
        }
      }
    }
  }
  // With no list found, the comparison below would pass on nothing.
  assert.ok(lists > 0);
  // Its figures are formulas that came to others after the sort.
  assert.deepEqual(
    others.filter(list => list !== '131.xlsx C4:X14'),
    [],
  );
});
