/*
 * Runs small pieces of VBA through the tokenizer, the parser and the check, and compares the
 * outcome with tables of expected results. Most tests wrap a few statements in a Sub, parse them
 * and flatten the tree to a short text, so that a wrong grouping or a lost statement shows as a
 * plain difference. Code that cannot be read is expected to come back as `unknown` statements with
 * a reason, not as an exception. The last test hands a parsed project to `check`, whose answer is
 * null or a sentence of refusal.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { check } from './check.ts';
import { parseModule, parseProject } from './parse.ts';
import { tokenize } from './tokens.ts';
import type { Expr, ModuleTree, Statement } from './tree.ts';

const moduleOf = (code: string): ModuleTree => parseModule({ name: 'M', kind: 'standard', code });

const bodyOf = (code: string): readonly Statement[] => moduleOf(`Sub T()\n${code}\nEnd Sub`).procs[0]!.body;

/** A value written with all its brackets. */
function shown(e: Expr | undefined): string {
  // Brackets in the result come from the shape of the tree, as `paren` nodes add none of their
  // own. An omitted argument, or the object before a leading dot, shows as nothing.
  switch (e?.k) {
    case 'bin':
      return `(${shown(e.a)} ${e.op} ${shown(e.b)})`;
    case 'un':
      return `(${e.op} ${shown(e.e)})`;
    case 'paren':
      return shown(e.e);
    case 'call':
      return `${shown(e.fn)}(${e.args.map(arg => (arg.name ? `${arg.name}:=` : '') + shown(arg.e)).join(',')})`;
    case 'member':
      return `${shown(e.of)}.${e.name}`;
    case 'name':
      return e.name;
    case 'num':
    case 'str':
    case 'bool':
      return String(e.v);
    default:
      return e?.k ?? '';
  }
}

test('numbers, words and comments are told apart', () => {
  // The kind follows from size, form and sign: 32767 still fits an Integer and 32768 does not. Hex
  // digits fill 16 bits before they are read, so &H8000 is -32768, while the & at its end makes it
  // the Long 32768.
  const numbers: readonly [text: string, v: number, vt: string][] = [
    ['32767', 32_767, 'Integer'],
    ['32768', 32_768, 'Long'],
    ['2147483648', 2_147_483_648, 'Double'],
    ['1.0', 1, 'Double'],
    ['1D2', 100, 'Double'],
    ['5&', 5, 'Long'],
    ['&H8000', -32_768, 'Integer'],
    ['&H8000&', 32_768, 'Long'],
    ['&HFFFFFFFF', -1, 'Long'],
    ['&O17', 15, 'Integer'],
    ['2^', 2, 'bad'],
  ];
  for (const [text, v, vt] of numbers) assert.deepEqual(tokenize(text)[0], { t: 'num', v, vt, line: 1 }, text);

  const words = (code: string): string[] => tokenize(code).map(({ t, v, line }) => `${line}${t === 'nl' ? '|' : v}`);
  // A line carried on by an underscore yields no line end between its parts, yet `b` keeps its own
  // line number.
  assert.deepEqual(words('a _\n b\nc'), ['1a', '2b', '2|', '3c', '3|']);
  assert.deepEqual(words("' one _\ntwo\nRem three\nx = Rem"), ['2|', '3|', '4x', '4=', '4Rem', '4|']);
  assert.deepEqual(words('"a""b" a.5+.5'), ['1a"b', '1a', '1.', '15', '1+', '10.5', '1|']);
  // For text it cannot take, the tokenizer puts the reason in `v`, which the parser can then
  // repeat.
  const bad = ['"open', '#1/1/2020#', '[A1]', '%', '\u0007'].map(code => tokenize(code)[0]!.v);
  assert.deepEqual(bad, [
    'a string with no end',
    'a date or file number written with #',
    'a name in square brackets',
    'the character "%"',
    'the character "\\u0007"',
  ]);
});

test('operators bind as VBA binds them', () => {
  // Only the "=" after `x` assigns; later ones compare, from left to right. A minus binds looser
  // than a ^ to its right, so -2 ^ 2 is -(2 ^ 2), but tighter than *, and straight after ^ it
  // belongs to the exponent alone.
  const cases: readonly [code: string, tree: string][] = [
    ['a = b = c', '((a = b) = c)'],
    ['-2 ^ 2', '(- (2 ^ 2))'],
    ['2 ^ -1 ^ 3', '((2 ^ (- 1)) ^ 3)'],
    ['Not a = b And c', '((not (a = b)) and c)'],
    ['a - -b * c', '(a - ((- b) * c))'],
    ['a Mod b \\ c * d + e & f', '(((a mod (b \\ (c * d))) + e) & f)'],
    ['a Imp b Eqv c Xor d Or e', '(a imp (b eqv (c xor (d or e))))'],
    ['f(, b)(c:=1).d', 'f(,b)(c:=1).d'],
    ['.a.b(1, )', '.a.b(1,)'],
  ];
  for (const [code, tree] of cases) {
    const [statement] = bodyOf(`x = ${code}`);
    // When the statement is not an assignment its kind is compared instead, so a failure names
    // what was read.
    assert.equal(statement?.k === 'assign' ? shown(statement.e) : statement?.k, tree, code);
  }
});

test('statements that cannot be read are kept with their words and why', () => {
  const cases: readonly [code: string, why: string | RegExp][] = [
    ['On Error Resume Next', /^catching errors as it runs/],
    ['here:', 'a line label (and GoTo) is not run by this app yet'],
    ['ReDim a(3)', 'arrays are not run by this app yet'],
    ['x = 2^3', /^a number written with a type sign/],
    ['x = a!b', /^a ! between names \(a collection's member by name\)/],
    ['x = (1', 'a ) was expected'],
    ['x = f(1 2)', 'a , or ) was expected in the list of values'],
    ['x = New Y', 'New is not run by this app yet'],
    ['Set x', 'Set must give something a value'],
    ['If x = 1', 'Then was expected'],
    ['If x Then y = 1 z = 2', 'the end of the statement was expected'],
    ['Exit Loop', 'Exit loop is not VBA'],
    ['Dim s As String * 5', 'a String of a fixed length is not run by this app yet'],
    ['Mid(s, 1) = "a"', /^changing part of words in place/],
    ['x = 1 = "', 'a string with no end'],
  ];
  for (const [code, why] of cases) {
    const [statement] = bodyOf(code);
    assert.equal(statement?.k, 'unknown', code);
    const said = statement?.k === 'unknown' ? statement.why : '';
    if (why instanceof RegExp) assert.match(said, why);
    else assert.equal(said, why);
  }
  // An unreadable statement keeps the rest of its line, colon included, so `y = 2` is not read
  // separately. `Name` and `Line` also begin VBA statements, but here "=" and "." show them to be
  // plain names.
  assert.deepEqual(
    bodyOf('x = 1: Foo!Bar: y = 2\nName = 5: Line.Count').map(one => (one.k === 'unknown' ? one.words : one.k)),
    ['assign', 'Foo ! Bar : y = 2', 'assign', 'call'],
  );
});

test('a block without its end is kept by its first line, and what it holds is read once', () => {
  const kinds = (code: string): string =>
    bodyOf(code)
      .map(one => (one.k === 'unknown' ? `${one.line}:${one.why}` : one.k))
      .join(', ');
  // The If becomes an `unknown` at its first line, and the statements it held follow it in the
  // same list.
  assert.equal(kinds('If a Then\nb = 1\nFoo'), '2:End If was expected, assign, call');
  // Next closes the For although the If inside is still open; the unknown If stays within the
  // For's body and so is not listed here.
  assert.equal(kinds('For i = 1 To 2\nIf a Then\nb = 1\nNext\nc = 1'), 'for, assign');
  assert.equal(
    kinds('For i = 1 To 2\nFor j = 1 To 2\nb = 1\nNext j, i\nc = 1'),
    '2:Next closing more than one For is not run by this app yet, 3:Next closing more than one For is not run by this app yet, assign, assign',
  );
  assert.equal(kinds('Do While a\nb = 1\nLoop Until c'), '2:a Do with a condition at both ends is not VBA, assign');
  assert.equal(kinds('Select Case x\ny = 1'), '2:Case was expected');
  // Line numbers before Case, Next and End Select must not hide the words that close or divide a
  // block.
  assert.equal(kinds('Select Case x\n10 Case 1\nFor i = 1 To 2\n20 Next\n30 End Select\nb = 1'), 'select, assign');

  // Open blocks, each inside the one before: this would never end if any were read again for those around it.
  const open = bodyOf('If a Then\nFor i = 1 To 2\nDo\n'.repeat(10_000));
  // None of the 30,000 blocks is closed, so each ends as one statement in a single flat list.
  assert.equal(open.length, 30_000);
});

test('declarations and procedures are read', () => {
  const read = moduleOf(
    'Option Explicit\nPrivate a, b As Long, c$()\nConst X = 1, Y As Integer = 2\nType T\nn As Long\nEnd Type\n' +
      'Dim d As New Collection\nPublic Declare PtrSafe Function Ticks Lib "k" () As Long\n' +
      'Friend Static Function F(ByVal p As Excel.Range, Optional q = 5, ParamArray r()) As String\nEnd Function',
  );
  // `As Long` belongs to `b` alone, so `a` stays a Variant.
  assert.deepEqual(
    [read.explicit, read.vars.map(({ name, type }) => `${name} ${type}`)],
    [true, ['a variant', 'b long', 'c$ variant']],
  );
  assert.deepEqual(
    read.consts.map(({ name }) => name),
    ['X', 'Y'],
  );
  assert.deepEqual(
    read.unknown.map(({ line, why }) => `${line} ${why}`),
    ['4 Type is not run by this app yet', '7 As New is not run by this app yet', '8 a Windows call (Declare)'],
  );
  const [proc] = read.procs;
  assert.deepEqual([proc?.static, proc?.returns, proc?.line, proc?.end], [true, 'string', 9, 10]);
  // The library before the dot in `Excel.Range` is dropped and the type put in lower case. Without
  // ByVal a parameter counts as passed by reference.
  assert.deepEqual(
    proc?.params.map(({ name, type, byval, optional, paramArray }) => [name, type, byval, optional, paramArray]),
    [
      ['p', 'range', true, false, false],
      ['q', 'variant', false, true, false],
      ['r', 'variant', false, false, true],
    ],
  );
});

test('the check by itself goes by the lists of what is run', () => {
  const said = (code: string): string | null => {
    const project = parseProject([{ name: 'M', kind: 'standard', code }]);
    // Procedures are looked up by name in lower case, and each name holds a list.
    return check(project, project.procs.get('t')![0]!);
  };
  // Without Option Explicit an undeclared `y` passes as a variable; given values in brackets, as
  // in the next case, it is refused.
  assert.equal(said('Sub T()\nx = y\nCells(1, 1) = Len("a")\nEnd Sub'), null);
  assert.equal(said('Sub T()\nx = y(1)\nEnd Sub'), 'line 2 of M uses y, which this app does not know or run yet.');
  // The check of `T` follows its call into `U`, so the line named is the one in `U`.
  assert.equal(
    said('Sub T()\nU\nEnd Sub\nSub U()\nBeep\nEnd Sub'),
    'line 5 of M uses Beep, which this app does not run yet: it makes a sound.',
  );
});
