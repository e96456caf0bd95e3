/*
 * Checks that formula texts are parsed into the right tree, or refused with the right reason and
 * place. A tree is compared as text: `shown` puts brackets around the sides of each operator, so a
 * wrong order of binding shows up as a different string. The last test is about size: a very long
 * formula has to be parsed and walked, and very deep ones have to be refused in words.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { parse, walk } from './parser.ts';
import type { FormulaNode } from './types.ts';

/** A tree as text with every operator's sides in brackets. */
function shown(node: FormulaNode): string {
  const list = (nodes: readonly FormulaNode[]): string => nodes.map(shown).join(',');
  switch (node.t) {
    case 'num':
    case 'bool':
    case 'err':
      return String(node.v);
    case 'str':
      return `"${node.v}"`;
    // An argument left empty needs a sign of its own, or F(,) would look too much like F().
    case 'missing':
      return '_';
    case 'ref':
      // Only the top left corner is shown, so A1:B2 reads R1C1 just as A1 does; a wrong bottom or
      // right edge would not be noticed here.
      return `${node.sheet?.from ?? ''}R${node.top}C${node.left}`;
    case 'name':
      return `${node.external ? '[]' : ''}${node.name}`;
    case 'struct':
      return `${node.table}${node.spec}`;
    case 'param':
      return `${node.name}${node.optional ? '?' : ''}`;
    case 'fn':
      return `${node.name}(${list(node.args)})`;
    case 'call':
      // Pointed brackets set a call of a value or name apart from a function known by its name.
      return `<${shown(node.fn)}>(${list(node.args)})`;
    case 'array':
      return `{${node.rows.map(list).join(';')}}`;
    case 'union':
      return `[${list(node.items)}]`;
    case 'neg':
      return `-${shown(node.a)}`;
    case 'pos':
      return `+${shown(node.a)}`;
    case 'pct':
      return `${shown(node.a)}%`;
    case 'range':
      return `(${shown(node.a)}:${shown(node.b)})`;
    case 'isect':
      return `(${shown(node.a)} ${shown(node.b)})`;
    // What remains are the operators with two sides.
    default:
      return `(${shown(node.a)}${node.op}${shown(node.b)})`;
  }
}

test("a formula becomes a tree with Excel's precedence", () => {
  // A sign binds before a power: "(-2^2)" has the minus on the first 2, while the other reading
  // would be shown as "-(2^2)". Powers go from left to right.
  const cases: readonly (readonly [string, string])[] = [
    ['-2^2', '(-2^2)'],
    ['2^3^2', '((2^3)^2)'],
    ['2^-1', '(2^-1)'],
    ['-5%', '-5%'],
    ['2^50%%', '(2^50%%)'],
    ['1-2-3*4/5&6=7<>8', '(((((1-2)-((3*4)/5))&6)=7)<>8)'],
    ['1+ -+1', '(1+-+1)'],
    ['A1:B2 C1:C5', '(R1C1 R1C3)'],
    ['A1 +B1', '(R1C1+R1C2)'],
    ['A1  <= B1', '(R1C1<=R1C2)'],
    ['(A1,B1)*(2)', '([R1C1,R1C2]*2)'],
    ['SUM((A1,B1),C1)', 'SUM([R1C1,R1C2],R1C3)'],
    ['F()+F( )+F(,)+F(1,)', '(((F()+F())+F(_,_))+F(1,_))'],
    ['LAMBDA(_xlpm.x,_xlop.y,_xlpm.x+1)(5)(6)', '<<LAMBDA(x,y?,(x+1))>(5)>(6)'],
    ['Sheet1!Twice(2)+_xlpm.f(2)', '(<Twice>(2)+<f>(2))'],
    ['_xlfn._xlws.SORT(A1)', 'SORT(R1C1)'],
    ['A1:INDEX(B:B,3)', '(R1C1:INDEX(R1C2,3))'],
    ['SUM(A1 : B2)', 'SUM((R1C1:R2C2))'],
    ['First:Last', '(First:Last)'],
    ['1:3+1.5+.5+5.+1E5', '((((R1C1+1.5)+0.5)+5)+100000)'],
    ['{1,-2;TRUE,#n/a;"a""b",--+3}', '{1,-2;true,#N/A;"a"b",3}'],
    ['Sheet1!#REF!+[1]!Table1[Col]+Table1[Col]+[Col]', '(((#REF!+[]Table1)+Table1[Col])+null[Col])'],
    ['TRUE()+true', '(TRUE()+true)'],
  ];
  for (const [text, expected] of cases) {
    const answer = parse(text);
    assert.ok(answer.ok, `${text}: ${answer.ok ? '' : answer.why}`);
    assert.equal(shown(answer.ast), expected, text);
  }
});

// Places count from 1, so "A1 1" stops at 4, and a text that ends too early is refused one past
// its last character. An empty formula has no place.
test('what cannot be read is refused with the place where reading stopped', () => {
  const cases: readonly (readonly [string, string])[] = [
    ['', 'an empty formula'],
    [' \n ', 'an empty formula'],
    ['A1 1', 'text after the end of the formula at character 4'],
    ['1+', 'the formula ends where a value was expected at character 3'],
    ['(1', 'a bracket that is not closed at character 3'],
    ['"abc', 'a string that never ends at character 1'],
    ['.x', 'a number that cannot be read at character 1'],
    ['A1&1E400', 'a number larger than a cell holds at character 4'],
    ['#OOPS', 'an error value that cannot be read at character 1'],
    ['{1,A1}', 'something in an array constant that is not a constant at character 4'],
    ['{1 2}', 'an array constant that is not closed at character 4'],
    ['{1,2', 'an array constant that is not closed at character 5'],
    ['{1,2;3}', 'an array constant whose rows are not all the same length at character 8'],
    ['SUM(A1', 'a function call that is not closed at character 7'],
    ['Sales[Qty', 'a structured reference that is not closed at character 6'],
    ["'Sheet 1!A1", 'a sheet name that is not closed at character 1'],
    ['=A1', 'something that is not a value, a reference or a name at character 1'],
  ];
  for (const [text, why] of cases) {
    const answer = parse(text);
    // If the text is parsed after all, the left side is `true`, which equals no reason, and the
    // case fails.
    assert.equal(answer.ok || answer.why, why, text);
  }
});

test('no text is too long or too deep to be answered', () => {
  // A chain of additions leans to the left, so its tree is about as deep as the text has plus
  // signs, and `walk` has to get through it as well.
  const long = parse(`A1${'+A1'.repeat(100_000)}`);
  assert.ok(long.ok);
  let refs = 0;
  walk(long.ast, node => {
    if (node.t === 'ref') refs++;
  });
  // The first A1 and the 100,000 added ones.
  assert.equal(refs, 100_001);
  // Brackets, signs before a value, percent signs behind it and calls each nest in their own way,
  // so each is tried; the answer must be a refusal and not a thrown error.
  for (const deep of ['('.repeat(1e5), `${'-'.repeat(1e5)}1`, `1${'%'.repeat(1e5)}`, 'F('.repeat(1e5)]) {
    const answer = parse(deep);
    assert.ok(!answer.ok && answer.why.startsWith('more brackets, signs or calls inside each other'));
  }
});
