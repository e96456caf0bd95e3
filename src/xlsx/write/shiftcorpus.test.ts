/**
 * Real workbooks with rows and columns put in and taken out again at the same place: every formula reads as before, and
 * the workbook in between is one that the published schemas accept and this app opens.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type CorpusFile, corpusTest, packageChecker } from '../../../test/shared.ts';
import { over, type Texts } from '../../../test/shifts.ts';
import { OpcPackage } from '../../hearthkit/package.ts';
import { parseFormula } from '../formula/references.ts';
import { encodePart, partText } from '../read/parts.ts';
import { scanSheet } from '../read/sheet.ts';
import { openWorkbook } from '../read/workbook.ts';
import { cellFinder, cellFormulas, formulaElements, type PlacedFormula } from './formulaelements.ts';
import { translateFormula, writeRef } from './refshift.ts';
import { afterCells } from './shiftaround.ts';
import { shiftProblem, shiftWorkbook } from './shiftbook.ts';
import type { LineChange } from './types.ts';

/** The first cell of each shared formula, which has its text. */
function firstCells(formulas: readonly PlacedFormula[]): ReadonlyMap<string, PlacedFormula> {
  const shared = formulas.filter(({ tag, text }) => tag.attrs.get('t') === 'shared' && text !== '');
  return new Map(shared.toReversed().map(formula => [formula.tag.attrs.get('si') ?? '', formula]));
}

/** References as the writer spells them, so that only their meaning counts. */
function spelt(formula: string): string {
  let now = '';
  let cursor = 0;
  for (const ref of parseFormula(formula).refs) {
    now += formula.slice(cursor, ref.at + ref.prefixLen) + writeRef(ref);
    cursor = ref.at + ref.len;
  }
  return now + formula.slice(cursor);
}

const AFTER: ReadonlySet<string> = new Set(['formula', 'formula1', 'formula2', 'f', 'sqref']);
const ELSEWHERE: ReadonlySet<string> = new Set(['definedName', 'f', 'calculatedColumnFormula', 'totalsRowFormula']);

/** Every formula of a part: each cell's own, also where many share one text. */
function formulasOf(part: string, text: string): readonly string[] {
  if (!part.startsWith('xl/worksheets/')) return Array.from(formulaElements(text, ELSEWHERE), one => spelt(one.text));
  const scan = scanSheet(text);
  const cellOf = cellFinder(text, scan);
  const cells = cellFormulas(text, scan).flatMap(formula => cellOf(formula) ?? []);
  const firsts = firstCells(cells);
  const own = cells.map(({ row, col, text: formula, tag }) => {
    const first = tag.attrs.get('t') === 'shared' ? firsts.get(tag.attrs.get('si') ?? '') : undefined;
    const read = first ? translateFormula(first.text, row - first.row, col - first.col).text : formula;
    return `${row}:${col} ${spelt(read)}`;
  });
  return [...own, ...Array.from(formulaElements(text, AFTER, afterCells(text)), one => spelt(one.text))];
}

function packageOf(file: CorpusFile, texts: Texts): Uint8Array {
  const pkg = OpcPackage.open(file.read());
  for (const [part, text] of texts) {
    if (text === null) pkg.remove(part);
    else pkg.replace(part, encodePart(text));
  }
  return pkg.toBuffer();
}

corpusTest('rows and columns put in and taken out again give back every formula', files => {
  const folder = mkdtempSync(join(tmpdir(), 'calvora-shift-'));
  const written: string[] = [];
  let changes = 0;
  try {
    for (const file of files.filter((_, i) => i % 4 === 0)) {
      const opened = openWorkbook(file.read());
      assert.ok(opened.ok);
      const book = over(opened, new Map());
      for (const { index, part, name, type, sheetId } of book.sheets.slice(0, 4)) {
        if (part === null || type !== 'worksheet') continue;
        const sheet = { orig: index, part, name, shown: name, sheetId };
        const last = scanSheet(partText(book.pkg, part)).rows.at(-1)?.r ?? 1;
        for (const change of [
          { axis: 'row', at: Math.ceil(last / 2), count: 2, insert: true },
          { axis: 'col', at: 3, count: 1, insert: true },
        ] satisfies LineChange[]) {
          const asked = { sheet, formulas: [], whereOf: () => '' };
          if (shiftProblem({ ...asked, book }, change) !== null) continue;
          const once = shiftWorkbook({ book, sheet }, change);
          const between = over(opened, once);
          const back = { ...change, insert: false };
          // Columns put in among frozen ones are frozen too.
          if (shiftProblem({ ...asked, book: between }, back) !== null) continue;
          const twice = shiftWorkbook({ book: between, sheet }, back);
          for (const [one, text] of new Map([...once, ...twice])) {
            const was = partText(opened.pkg, one);
            assert.deepEqual(formulasOf(one, text ?? ''), formulasOf(one, was), `${file.name} ${name} ${one}`);
          }
          changes++;
          if (changes % 16 !== 1) continue;
          const bytes = packageOf(file, once);
          assert.ok(openWorkbook(bytes).ok);
          written.push(join(folder, `${changes}-${file.name}`));
          writeFileSync(written.at(-1)!, bytes);
        }
      }
    }
    assert.ok(changes > 0, 'some workbook lets its rows be changed');
    packageChecker()?.(written);
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
});
