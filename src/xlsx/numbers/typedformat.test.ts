/*
 * Runs tables of typed format codes through `excelCode` and compares each whole answer: the code
 * as stored, the built-in id it matches, or the sentence that refuses it. The cases share one
 * British set of options. Direct calls to `writtenCode` and `builtinOf` check the two steps that
 * `excelCode` joins, and calls without options use the default table and no money sign.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { makeLocale } from './numfmt.ts';
import { builtinOf, excelCode, writtenCode } from './typedformat.ts';

const uk = { builtins: makeLocale({ name: 'en-GB' }).builtins, currency: '£' };

test('a typed code is stored in Excel’s own writing', () => {
  // Each code here must also miss the built-in table, since the loop expects a null id. In "0,0"
  // the comma has one place to its right, not a multiple of three, so the two places are padded to
  // "##00" and written "#,#00".
  const cases: [string, string][] = [
    ['0 "kg"', '0\\ "kg"'],
    ['[red]0', '[Red]0'],
    ['0[Blue]', '[Blue]0'],
    ['[Red]-0', '[Red]\\-0'],
    ['[> 100]0', '[>100]0;General'],
    ['[>100]0;0', '[>100]0;0'],
    ['$0', '\\$0'],
    ['£0', '"£"0'],
    ['(0)', '\\(0\\)'],
    ['A0!', '\\A0\\!'],
    ['y', 'yy'],
    ['yyy', 'yyyy'],
    ['mmmmmm', 'mmmm'],
    ['mmmmm', 'mmmmm'],
    ['ddddd', 'dddd'],
    ['sss', 'ss'],
    ['hh:mm am/pm', 'hh:mm\\ AM/PM'],
    ['dd.mm.yyyy', 'dd\\.mm\\.yyyy'],
    ['hh:mm:ss.000', 'hh:mm:ss.000'],
    ['[S].0', '[s].0'],
    ['d, b', 'd\\,\\ \\b'],
    ['0 x', '0\\ \\x'],
    ['0,0', '#,#00'],
    ['#,#,#', '#,###'],
    ['#,##0,000.0,', '#,##0,000.0,'],
    ['# ?/8', '#\\ ?/8'],
    ['[$-x-sysdate]dddd', '[$-F800]dddd'],
    ['[$€-x-euro2] #,##0', '[$€-2]\\ #,##0'],
    ['[DBNum1]0', '[DBNum1]0'],
    ['d-mmm-yy', 'd\\-mmm\\-yy'],
  ];
  for (const [typed, code] of cases) assert.deepEqual(excelCode(typed, uk), { ok: true, code, builtin: null }, typed);
  // The money sign is looked for before single characters, so "$" is quoted here but takes a
  // backslash where the currency is "£".
  assert.deepEqual(writtenCode('$0', { currency: '$' }), { ok: true, code: '"$"0' });
});

test('a code that says what a built-in says is that built-in', () => {
  // Matching is done on written forms, but the answer carries the table's own spelling: 37 is
  // found through "\-" and comes back with a bare minus.
  const cases: [string, number, string][] = [
    ['DD/MM/YYYY', 14, 'dd/mm/yyyy'],
    ['hhh:mm', 20, 'hh:mm'],
    ['general', 0, 'General'],
    ['0.00', 2, '0.00'],
    ['# ?/?', 12, '# ?/?'],
    ['mm:ss.0', 47, 'mm:ss.0'],
    ['#,##0;-#,##0', 37, '#,##0;-#,##0'],
  ];
  for (const [typed, builtin, code] of cases)
    assert.deepEqual(excelCode(typed, uk), { ok: true, code, builtin }, typed);
  assert.deepEqual(excelCode('d-mmm-yy'), { ok: true, code: 'd-mmm-yy', builtin: 15 });
  assert.deepEqual(excelCode('#,##0;-#,##0'), { ok: true, code: '#,##0;\\-#,##0', builtin: null });
  // `builtinOf` expects a code already in written form; the bare minus on the next line therefore
  // finds nothing.
  assert.equal(builtinOf('#,##0;\\-#,##0', uk), 37);
  assert.equal(builtinOf('#,##0;-#,##0', uk), null);
});

test('what Excel refuses, or was not asked, is refused in a sentence', () => {
  const digits =
    'Digits and date letters cannot share a section, except a fraction of a second (ss.00). Put the letter in quotes, like 0"m".';
  // Only a capital E before a sign is an exponent, so "0.0e+0" ends here. "0 kg" names the g,
  // because k merely takes a backslash.
  const letter = (c: string) =>
    `"${c}" is a letter Excel reads in dates and times, so it cannot stand in a number's code. Put it in quotes: "${c}".`;
  const quote = (c: string) =>
    `Excel was not asked how it writes "${c}" in a code of its own. Put it in quotes — "${c}" — or after a backslash.`;
  const unknown = (body: string) => `[${body}] is not a colour, a condition or a tag Excel knows.`;
  // With several faults the earliest check answers: "[Orange]0;"" is refused for its open quote
  // before any bracket is read.
  const cases: [string | null, string][] = [
    [null, 'Type a number format code, such as 0.00 or #,##0.'],
    ['  ', 'Type a number format code, such as 0.00 or #,##0.'],
    ['[Orange]0;"', 'A quote is not closed: every " needs one after it.'],
    ['0;0;0;@;0', 'A code has at most four sections: positive; negative; zero; text.'],
    ['0\\', 'A code cannot end with a backslash.'],
    ['0" \uffff"', 'A code cannot have a character in it that no workbook can hold.'],
    ['0" \ud83d"', 'A code cannot have a character in it that no workbook can hold.'],
    ['0_', 'A code cannot end with _: it takes the character after it.'],
    ['[Red0;"a"', 'A [ is not closed.'],
    ['[Red][Blue]0', 'A section can have one colour.'],
    ['[>1][<5]0', 'A section can have one condition.'],
    [
      '[Color 10]0',
      'Excel was not asked about numbered colours like [Color 10]. Use a colour by its name: [Black] [Blue] [Cyan] [Green] [Magenta] [Red] [White] [Yellow].',
    ],
    ['[Orange]0', unknown('Orange')],
    ['[>+5]0', unknown('>+5')],
    ['[>1E3]0', unknown('>1E3')],
    ['ss.##', digits],
    ['0M', digits],
    ['h0', digits],
    ['0:00', 'A : belongs in a time (h:mm), not in a number.'],
    ['# ?/?/?', 'A number can have one / — a fraction, like # ?/?.'],
    [
      '0,00000',
      'Excel was not asked how it writes a number with more than four places and its commas out of their usual places.',
    ],
    ['0.0e+0', letter('e')],
    ['0b', letter('b')],
    ['0 kg', letter('g')],
    ['0é', quote('é')],
    ['01', quote('1')],
  ];
  for (const [typed, why] of cases) assert.deepEqual(excelCode(typed, uk), { ok: false, why }, String(typed));
});
