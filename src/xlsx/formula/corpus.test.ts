/** The formulas of real workbooks: every one reads, and every reference stands where it is said to. */
import assert from 'node:assert/strict';
import { spreadTest } from '../../../test/shared.ts';
import { partText } from '../read/parts.ts';
import { colName } from '../read/sheet.ts';
import { openWorkbook } from '../read/workbook.ts';
import { parse, walk } from './parser.ts';
import { PlainReader } from './plain.ts';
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

/** What a plain formula names, as it is told from its characters; null for any other. */
function toldPlainly(text: string): readonly Told[] | null {
  const found: Told[] = [];
  const plain = new PlainReader();
  plain.begin(text);
  while (plain.next()) {
    const { from, to, span, start, end } = plain;
    const abs = { top: from.rowFixed, left: from.colFixed, bottom: to.rowFixed, right: to.colFixed };
    found.push([span?.from, start, end, from.row, from.col, to.row, to.col, abs]);
  }
  return plain.odd ? null : found;
}

type Told = readonly unknown[];

const toldOf = ({ sheet, at, len, prefixLen, top, left, bottom, right, abs }: ScannedRef): Told => {
  return [sheet?.from, at + prefixLen, at + len, top, left, bottom, right, abs];
};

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
        const told = toldPlainly(text);
        if (told !== null) assert.deepEqual(told, refs.map(toldOf), where);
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
