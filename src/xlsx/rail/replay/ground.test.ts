import assert from 'node:assert/strict';
import { test } from 'node:test';
import { assertFormatting } from '../../../../test/formattingread.ts';
import { madeRail } from '../../../../test/rail.ts';
import { cellsOf, scanSheet } from '../../read/sheet.ts';
import type { Rail } from '../index.ts';

const PART = 'xl/worksheets/sheet1.xml';

/** Every cell that holds a value, as the sheet is written: "row:column" to its text. */
function written(rail: Rail): ReadonlyMap<string, string> {
  const text = rail.parts().get(PART)?.text() ?? rail.reader.sheet(0)?.text ?? '';
  const cells = scanSheet(text).rows.flatMap(row => cellsOf(text, row));
  return new Map(
    cells.flatMap(({ row, col, v, is }) => {
      const shown = v ?? (is ? text.slice(...is).replace(/<[^>]*>/g, '') : '');
      return shown === '' ? [] : [[`${row}:${col}`, shown]];
    }),
  );
}

test('a sheet with thousands of cells pasted is written as it stands after any change, and as it was after all undone', () => {
  let seed = 5;
  const below = (limit: number): number => {
    seed = (seed * 48271) % 2147483647;
    return seed % limit;
  };
  const rail = madeRail({
    One: { A1: 1, B2: ['=A1*2', 2], C3: 'word', H9: ['=SUM(A1:C3)', 3], BB70: 5, D4: ['=Other!A1', 8] },
    Other: { A1: 8 },
  });
  const opened = [...written(rail)];
  const block = () => Array.from({ length: 50 }, () => Array.from({ length: 50 }, () => ({ input: `${below(900)}` })));
  const steps: readonly (() => unknown)[] = [
    () => rail.type(0, 1 + below(60), 1 + below(60), String(below(1000))),
    () => rail.type(0, 1 + below(60), 1 + below(60), ['', 'text', '=A1+1', '5%', "'7"][below(5)] as string),
    () => {
      const [top, left] = [1 + below(50), 1 + below(50)];
      const area = { top, left, bottom: top + below(8), right: left + below(8) };
      return below(3) === 0 ? rail.clear(0, area) : rail.format(0, area, 'bold', below(2) === 0);
    },
    () => {
      const [top, look] = [1 + below(30), below(4)] as const;
      const area = { top, left: 1 + below(9), bottom: top + 50, right: 30 + below(30) };
      if (look === 0) return rail.format(0, area, 'border', 'outline:thin:auto');
      return look === 1
        ? rail.format(0, area, 'fontSize', 14)
        : rail.format(0, area, 'fill', ['FF0000', '00FF00'][look - 2]!);
    },
    () => rail.format(0, { top: 1, bottom: 1_048_576, left: 1 + below(9), right: 9 }, 'fill', 'FFFF00'),
    () => rail.type(0, 1 + below(60), 1 + below(60), '=Other!A1+1'),
    () => rail.renameSheet(1, `Other ${below(9)}`),
    () => rail.paste(0, 1 + below(9), 1 + below(9), block()),
    () => {
      const [top, left] = [1 + below(20), 1 + below(20)];
      const from = { top, left, bottom: top + below(40), right: left + below(40) };
      return rail.move(0, from, 1 + below(30), 1 + below(30));
    },
    () => {
      const sums = Array.from({ length: 50 }, () =>
        Array.from({ length: 20 }, () => ({ input: `=SUM(A1:B${2 + below(9)})` })),
      );
      return rail.paste(0, 1, 40, sums);
    },
    () => {
      const list = rail.list().filter(entry => entry.group === undefined);
      const { id } = list[below(list.length)] ?? { id: 0 };
      return rail.undoProblem(id) === null && rail.undo(id);
    },
  ];
  assert.ok(rail.paste(0, 1, 1, block()).ok);
  for (let step = 0; step < 40; step++) {
    steps[below(steps.length)]?.();
    const values = written(rail);
    for (let look = 0; look < 200; look++) {
      const [row, col] = [1 + below(62), 1 + below(62)];
      const cell = rail.contentAt(0, row, col);
      if (cell.why === undefined) {
        assert.equal(values.get(`${row}:${col}`) ?? '', String(cell.shown.v ?? ''), `step ${step}, ${row}:${col}`);
      }
    }
    assertFormatting(rail, rail.parts());
  }
  rail.undoAll();
  assert.deepEqual([...written(rail)], opened);
});
