import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  argAt,
  cycleRef,
  hintParts,
  insideString,
  pointable,
  refsIn,
  refText,
  sheetPrefix,
  wordAt,
} from './formula.ts';

test('references are found where they stand, and nothing else is one', () => {
  const cases: readonly (readonly [string, readonly string[]])[] = [
    ['=SUM(A1:B2)', ['A1:B2']],
    ['=LOG10(2)+ATAN2(1,2)', []],
    ['=Table1[Col]+Table1[[#This Row],[A1]]', []],
    ['=#REF!+A1+#N/A', ['A1']],
    ['=IF(B1="A1 ""A2""",C3,"D4', ['B1', 'C3']],
    ["='My Sheet'!B:B+Data!$3:$5", ["'My Sheet'!B:B", 'Data!$3:$5']],
    ['=[Book2.xlsx]Sheet1!A1+B2', ['B2']],
    ["='[Book2.xlsx]Sheet 1'!A1", ["'[Book2.xlsx]Sheet 1'!A1"]],
    ['=XFD1+XFE1+A0+A1048577+Total1x+_A1', ['XFD1']],
    ['=C1#+A1:B', ['C1', 'A1']],
    ['A1+B2', []],
    ['+A1-B2', ['A1', 'B2']],
  ];
  for (const [formula, found] of cases) {
    assert.deepEqual(
      refsIn(formula).map(({ start, end }) => formula.slice(start, end)),
      found,
      formula,
    );
  }
  const [quoted] = refsIn("='Bob''s'!$C$4:B2");
  assert.deepEqual(
    [quoted!.sheet, quoted!.top, quoted!.left, quoted!.bottom, quoted!.right, quoted!.key],
    ["Bob's", 2, 2, 4, 3, "bob's!2:2:4:3"],
  );
  assert.deepEqual([...new Set(refsIn('=a1+$A$1').map(({ key }) => key))], ['!1:1:1:1']);
  assert.equal(refsIn('=Sheet2!B:B')[0]!.key, 'sheet2!1:2:1048576:2');
});

test('a caret says whether a cell may be pointed at, which name is typed and which argument it is in', () => {
  // The caret stands at "|".
  const at = (marked: string) => [marked.replace('|', ''), marked.indexOf('|')] as const;
  const points: readonly (readonly [string, boolean])[] = [
    ['=|', true],
    ['=SUM(|)', true],
    ['=A1:|', true],
    ['=A1+ |', true],
    ['=A1|', false],
    ['="|', false],
    ['="a"|', false],
    ['|=A1', false],
    ['=|A1', false],
    ['-|', true],
    ['-5|', false],
  ];
  for (const [marked, may] of points) assert.equal(pointable(...at(marked)), may, marked);

  const words: readonly (readonly [string, string | null])[] = [
    ['=SU|', 'SU'],
    ['=1+ STDEV.S|', 'STDEV.S'],
    ['=A1:B|', null],
    ['=2|', null],
    ['=SU|M', null],
    ['="SU|', null],
    ['=A1 SU|', null],
  ];
  for (const [marked, word] of words) assert.equal(wordAt(...at(marked))?.word ?? null, word, marked);

  const args: readonly (readonly [string, string | null])[] = [
    ['=IF(A1>0, SUM(1,2), |', 'IF 2'],
    ['=SUM({1,2,3}|', 'SUM 0'],
    ['=SUM((A1+B1),|', 'SUM 1'],
    ['=SUM((A1,|', 'SUM 0'],
    ['=TEXT(A1,"0,0|', 'TEXT 1'],
    ["=SUM('a,(b'!A1,|", 'SUM 1'],
    ['=SUM(1)|', null],
  ];
  for (const [marked, found] of args) {
    const arg = argAt(...at(marked));
    assert.equal(arg && `${arg.name} ${arg.arg}`, found, marked);
  }
  assert.equal(insideString('="a""b"', 4), true);
  assert.equal(insideString('="a""b"', 7), false);
});

test('F4 goes round the forms of dollar signs and writes letters large', () => {
  const round = (formula: string, from: number, to?: number) => {
    const forms = [];
    for (let text = formula; forms.length < 4; forms.push(text)) {
      const next = cycleRef(text, from, to);
      if (!next) return null;
      assert.equal(next.text.slice(next.from, next.end), next.with);
      text = next.text;
    }
    return forms;
  };
  assert.deepEqual(round('=A1', 2), ['=$A$1', '=A$1', '=$A1', '=A1']);
  assert.deepEqual(round('=a1:$b2', 1)?.slice(0, 2), ['=$A$1:$B$2', '=A$1:B$2']);
  assert.deepEqual(round("='x!y'!C:C", 9)?.slice(0, 2), ["='x!y'!$C:$C", "='x!y'!C:C"]);
  assert.deepEqual(round('=3:$5', 1)?.slice(0, 2), ['=$3:$5', '=3:5']);
  assert.equal(cycleRef('=1+A1', 0, 5)?.text, '=1+$A$1');
  assert.equal(cycleRef('=1+2', 2), null);
});

test('sheets and blocks are written as a formula takes them', () => {
  const names = {
    Sheet1: 'Sheet1!',
    Data_2024: 'Data_2024!',
    Übersicht: 'Übersicht!',
    'My sheet': "'My sheet'!",
    "Bob's": "'Bob''s'!",
    A1: "'A1'!",
    TRUE: "'TRUE'!",
    R1C1: "'R1C1'!",
    rc: "'rc'!",
    '2024': "'2024'!",
  };
  for (const [name, prefix] of Object.entries(names)) assert.equal(sheetPrefix(name), prefix);
  assert.equal(refText({ top: 2, left: 2 }), 'B2');
  assert.equal(refText({ top: 2, left: 2, bottom: 5, right: 3 }), 'B2:C5');
  assert.equal(refText({ whole: 'cols', left: 2, right: 2 }), 'B:B');
  assert.equal(refText({ whole: 'rows', top: 3, bottom: 5 }), '3:5');
});

test('the hint marks the argument typed, round a repeated group', () => {
  const marked = (args: string, arg: number) => hintParts(args, arg).find(({ now }) => now)?.text ?? null;
  assert.equal(marked('number, …', 5), 'number');
  assert.equal(marked('range, condition, …2', 2), 'range');
  assert.equal(marked('range, condition, …2', 3), 'condition');
  assert.equal(marked('cells to add, range, condition, …2', 3), 'range');
  assert.equal(marked('number, [base]', 2), null);
  assert.deepEqual(hintParts('', 0), []);
  assert.equal(hintParts('range, condition, …2', 0).at(-1)!.text, '…');
});
