/*
 * Hands answeredRow the text of one row from before and after, with the cells wanted in it, and
 * checks whether the pair is accepted. The three tests take new answers of formulas that already
 * stood there, numbers typed in place of numbers, and typed formulas. Each table begins with what
 * is accepted and goes on to pairs spoiled in some respect, so a failing case names the rule that
 * broke. Nothing is calculated here: the numbers are made up and held against the wanted values,
 * so A5+1 may come to 8 beside a 1.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ValueEntry } from '../rail/types/entries.ts';
import type { AnswerValue, StyledCell } from '../rail/types/questions.ts';
import { answeredRow } from './answeredrows.ts';
import type { RecalculatedCell } from './types.ts';

/**
 * `more` adds marks to the value, such as `ca`, with which an answer is refused. `table` has to be
 * false, or no answer would be accepted at all.
 */
const answer = (v: number, more = {}): RecalculatedCell => ({ row: 5, value: { kind: 'n', v, ...more }, table: false });
/**
 * The row has no closing tag, which does no harm: what follows the last wanted cell is compared as
 * plain text, not parsed.
 */
const row = (...cells: readonly string[]): string => `<row r="5" spans="1:3">${cells.join('')}`;
const A5 = '<c r="A5"><v>1</v></c>';
/**
 * `v` goes in unescaped, so a case can close the value early and open a second one in the same
 * cell.
 */
const formula = (v: string, f = 'A5+1', more = ''): string => `<c r="B5" s="3"${more}><f>${f}</f><v>${v}</v></c>`;

test('a row is right as it stands only where new numbers of its formulas are all that is new', () => {
  const before = row(A5, formula('2'));
  // Another column hint in the row tag is refused here, though the last test lets one pass: it is
  // set aside just where a typed formula is wanted. With A5 gone, the text before B5 still agrees,
  // being the bare row tag; the refusal comes when the old A5 is compared with the new B5.
  const cases: readonly (readonly [string, string, RecalculatedCell | null, boolean])[] = [
    ['the new answer', row(A5, formula('8')), answer(8), true],
    ['the same answer', before, answer(2), true],
    ['another number', row(A5, formula('9')), answer(8), false],
    ['no new answer', before, answer(8), false],
    ['an answer that nobody asked for', row(A5, formula('8')), null, false],
    ['another formula', row(A5, formula('8', 'A5+2')), answer(8), false],
    ['another kind', row(A5, formula('8', 'A5+1', ' t="str"')), answer(8), false],
    ['a value changed beside it', row(A5.replace('1<', '3<'), formula('8')), answer(8), false],
    ['a cell gone', row(formula('8')), answer(8), false],
    ['a cell twice', row(A5, formula('8'), formula('8')), answer(8), false],
    ['a cell more', row(A5, formula('8'), '<c r="C5"/>'), answer(8), false],
    ['something after the number', row(A5, formula('8</v><v>8')), answer(8), false],
    ['another row tag', row(A5, formula('8')).replace('1:3', '1:2'), answer(8), false],
    ['a mark of its own', row(A5, formula('8')), answer(8, { ca: true }), false],
  ];
  for (const [what, after, wanted, right] of cases) {
    // With no cell wanted, both rows have to be equal to the letter, so even a plausible 8 is
    // refused.
    assert.equal(answeredRow(before, after, wanted === null ? [] : [{ ref: 'B5', answer: wanted }]), right, what);
  }
  const text = row(A5, '<c r="B5" t="str"><f>A5+1</f><v>a</v></c>');
  // The new cell would pass by itself, but the old tag says it held a text, and everything up to
  // the number has to be the same in both.
  assert.equal(answeredRow(text, row(A5, formula('8')), [{ ref: 'B5', answer: answer(8) }]), false, 'a text before');
  // The second B5 is the same in both rows, so comparing what is left would find nothing; looking
  // for another B5 after the first is what refuses it.
  const twice = (v: string): string => row(A5, formula(v), formula('2'));
  assert.equal(answeredRow(twice('2'), twice('8'), [{ ref: 'B5', answer: answer(8) }]), false, 'twice as it was');
});

test('a row is right as it stands where each number typed into it stands in place of another, and its answers are new', () => {
  const typedA5 = (cell: string): string => row(cell, formula('8'));
  const SEVEN = '<c r="A5"><v>7</v></c>';
  // Fields left out get their defaults in the loop. A `look` of null means that none is known,
  // since undefined would bring the default back.
  type Typed = {
    readonly before?: string;
    readonly value?: unknown;
    readonly look?: object | null;
    readonly more?: string;
  };
  // The format expected comes from `look`: an originalS of 2 on a cell that exists asks for s="2",
  // which the typed 7 lacks, while 0 asks for no s at all.
  const cases: readonly (readonly [string, string, Typed, boolean])[] = [
    ['the number', typedA5(SEVEN), {}, true],
    ['another number', typedA5('<c r="A5"><v>6</v></c>'), {}, false],
    ['what stood before', typedA5(A5), {}, false],
    ['another format', typedA5('<c r="A5" s="2"><v>7</v></c>'), {}, false],
    ['a format that the cell had before', typedA5(SEVEN), { look: { exists: true, originalS: 2, base: 0 } }, false],
    ['a format given to the cell', typedA5(SEVEN), { look: { changes: true, exists: true, originalS: 0 } }, false],
    ['no look known', typedA5(SEVEN), { look: null }, false],
    ['another kind', typedA5('<c r="A5" t="b"><v>7</v></c>'), {}, false],
    ['a text typed', typedA5(SEVEN), { value: { kind: 's', v: '7' } }, false],
    ['a text before', typedA5(SEVEN), { before: '<c r="A5" t="s"><v>1</v></c>' }, false],
    ['a formula before', typedA5(SEVEN), { before: '<c r="A5"><f>1</f><v>1</v></c>' }, false],
    ['a second value', typedA5('<c r="A5"><v>7</v><v>7</v></c>'), {}, false],
    ['another cell typed into that is not there', typedA5(SEVEN), { more: 'C5' }, false],
    ['an old answer beside it', row(SEVEN, formula('2')), {}, false],
  ];
  for (const [what, after, typed, right] of cases) {
    const { before = A5, value = { kind: 'n', v: 7 }, look = { exists: true, originalS: 0 }, more } = typed;
    const entry = { typed: { value } as ValueEntry, look: (look ?? undefined) as StyledCell | undefined };
    // The order is that of the cells in the row, as each is searched for from the end of the one
    // before; C5 therefore comes last.
    const wanted = [
      { ref: 'A5', ...entry },
      { ref: 'B5', answer: answer(8) },
      ...(more === undefined ? [] : [{ ref: more, ...entry }]),
    ];
    assert.equal(answeredRow(row(before, formula('2')), after, wanted), right, what);
  }
});

test('so it is where formulas were typed that come to numbers, in new cells or over values', () => {
  // The formula is escaped here and plain in `wanted`, because the written text is decoded before
  // the two are compared.
  const C5 = '<c r="C5" s="4"><f>IF(A5&lt;&gt;1,A5,2)</f><v>8</v></c>';
  const wanted = { value: { kind: 'f', text: 'IF(A5<>1,A5,2)' } };
  // A cell that did not exist takes its format from `base`, so 4 has to be written as s="4".
  const look = { exists: false, originalS: null, base: 4 };
  const eight = { kind: 'n', v: 8 };
  type Typed = { readonly before?: string; readonly value?: object; readonly look?: object; readonly result?: object };
  const cases: readonly (readonly [string, string, Typed, boolean])[] = [
    ['a new cell', C5, {}, true],
    ['over a value', C5, { before: '<c r="C5" s="4"><v>3</v></c>' }, true],
    ['over an empty cell', C5, { before: '<c r="C5" s="4"/>' }, true],
    // Other cells may have had its text.
    ['over a formula', C5, { before: '<c r="C5" s="4"><f t="shared" ref="C5:C9" si="0">A5</f><v>3</v></c>' }, false],
    ['another formula', C5.replace(',2)', ',3)'), {}, false],
    ['another number', C5.replace('>8<', '>9<'), {}, false],
    ['no number', C5.replace('<v>8</v>', ''), {}, false],
    ['another format', C5.replace('s="4"', 's="5"'), {}, false],
    ['a text', C5.replace('s="4"', 's="4" t="str"'), {}, false],
    ['written as an array', C5.replace('<f>', '<f t="array" ref="C5">'), {}, false],
    ['a format given to the cell', C5, { look: { ...look, changes: true } }, false],
    ['an answer that is more', C5, { result: { ...eight, ca: true } }, false],
    ['an array typed', C5, { value: { ...wanted.value, block: {} } }, false],
    ['nothing written', '', {}, false],
  ];
  for (const [what, cell, typed, right] of cases) {
    const entry = {
      ref: 'C5',
      typed: { value: typed.value ?? wanted.value } as ValueEntry,
      look: (typed.look ?? look) as StyledCell,
      result: (typed.result ?? eight) as AnswerValue,
    };
    // For a new cell the row before has nothing between A5 and D5. D5 shows that the comparison
    // goes on from the right place in both rows, past a cell that just one of them has.
    const before = row(A5, typed.before ?? '', '<c r="D5"/>');
    const after = row(A5, cell, '<c r="D5"/>');
    assert.equal(answeredRow(before, after, [entry]), right, what);
    // Its hint takes in the cell, and nothing else of the row changes.
    assert.equal(answeredRow(before, after.replace('1:3', '1:4'), [entry]), right, `${what}, another hint`);
    // Only the column hint may differ between the row tags, so a height makes even the accepted
    // cases fail.
    assert.equal(
      answeredRow(before, after.replace('r="5"', 'r="5" ht="9"'), [entry]),
      false,
      `${what}, another height`,
    );
  }
});
