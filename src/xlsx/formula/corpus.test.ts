/** The formulas of real workbooks: every one reads, and every reference stands where it is said to. */
import assert from 'node:assert/strict';
import { spreadTest } from '../../../test/shared.ts';
import { partText } from '../read/parts.ts';
import { colName } from '../read/sheet.ts';
import { openWorkbook } from '../read/workbook.ts';
import { parse, walk } from './parser.ts';
import { formulasIn } from './reads.ts';
import { parseFormula } from './references.ts';
import type { FormulaNode, RefNode, ScannedRef } from './types.ts';

/** A reference as its fields say it is written, corners in order. */
function written({ kind, top, left, bottom, right, abs }: RefNode): string {
  const col = (n: number, fixed: boolean): string => (kind === 'rows' ? '' : `${fixed ? '$' : ''}${colName(n)}`);
  const row = (n: number, fixed: boolean): string => (kind === 'cols' ? '' : `${fixed ? '$' : ''}${n}`);
  const first = col(left, abs.left) + row(top, abs.top);
  return kind === 'cell' ? first : `${first}:${col(right, abs.right)}${row(bottom, abs.bottom)}`;
}

const samePlace = (node: RefNode, ref: ScannedRef): boolean =>
  node.sheet?.from === ref.sheet?.from && node.sheet?.to === ref.sheet?.to && node.external === ref.external;

spreadTest('every formula parses, and its references stand in the text where the scan says', files => {
  let formulas = 0;
  for (const file of files) {
    const book = openWorkbook(file.read());
    assert.ok(book.ok, file.name);
    for (const sheet of book.sheets) {
      if (sheet.type !== 'worksheet' || sheet.part === null) continue;
      for (const { ref, text } of formulasIn(partText(book.pkg, sheet.part)).formulas) {
        if (text === '') continue;
        formulas++;
        const where: string = `${file.name} ${sheet.name}!${ref}: ${text}`;
        const answer = parse(text);
        assert.ok(answer.ok, where);
        const { refs, bad } = parseFormula(text);
        assert.equal(bad, false, where);
        let next = 0;
        walk(answer.ast, (node: FormulaNode) => {
          if (node.t !== 'ref') return;
          const scanned = refs[next++]!;
          const found = text.slice(scanned.at + scanned.prefixLen, scanned.at + scanned.len);
          assert.equal(found.toUpperCase().replace(/#$/, ''), written(node), where);
          assert.ok(samePlace(node, scanned), where);
        });
        assert.equal(next, refs.length, where);
      }
    }
  }
  assert.ok(formulas > 0);
});
