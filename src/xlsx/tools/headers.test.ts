import assert from 'node:assert/strict';
import { test } from 'node:test';
import { codesOf, headerProblem, headerRuns, partsOf, textOfParts, wordsOf } from './headers.ts';

test('a header falls into its three parts and is put together again', () => {
  for (const [text, left, centre, right, again] of [
    ['&CPage &P of &N', '', 'Page &P of &N', '', '&CPage &P of &N'],
    ['plain', '', 'plain', '', '&Cplain'],
    ['&Lone&CB&ltwo&Rend&', 'onetwo', 'B', 'end&', '&Lonetwo&CB&Rend&'],
    ['&L&&L&&R', '&&L&&R', '', '', '&L&&L&&R'],
  ] as const) {
    const parts = partsOf(text);
    assert.deepEqual(parts, { left, centre, right });
    assert.equal(textOfParts(parts), again);
  }
});

test('a part is shown in words where exactly those bring it back', () => {
  for (const [part, words] of [
    ['Page &P of &n', 'Page [page] of [pages]'],
    ['&D &T &F &A &Z', '[date] [time] [file] [sheet] [folder]'],
    ['Fish && Chips', 'Fish & Chips'],
    ['&&L', '&L'],
    ['two\nlines', 'two\nlines'],
    ['&12big', null],
    ['&"Arial,Bold"x', null],
    ['end&', null],
    // Typed as plain words, it would come back as the page's number.
    ['see [page]', null],
  ] as const) {
    assert.equal(wordsOf(part), words, part);
  }
  assert.equal(codesOf('a\r\nb & [page]'), 'a\nb && &P');
});

test('a header holds 255 characters, its codes counted', () => {
  assert.equal(headerProblem('x'.repeat(255), 'header'), null);
  assert.match(headerProblem('x'.repeat(1256), 'footer') ?? '', /^The footer would hold 1,256 characters/);
});

test('a part is drawn in runs of one look, its codes filled in', () => {
  const values = { page: 3, pages: 9, date: 'D', time: 'T', file: 'f.xlsx', sheet: 'S', folder: '/x/' };
  const drawn = (text: string) =>
    headerRuns(text, values).runs.map(({ text: said, ...look }) => {
      const on = Object.entries(look).filter(([, value]) => value !== null && value !== false);
      return [said, ...on.map(([name, value]) => (value === true ? name : `${name} ${value}`))].join('|');
    });
  for (const [text, ...runs] of [
    ['a&Bb&Bc', 'a', 'b|bold', 'c'],
    ['&P+1 &p-4 &P+ of &N && &Z&F', '4 -1 3+ of 9 & /x/f.xlsx'],
    ['&"-,Bold"a&"Arial"b&"Arial,Regular"c', 'a|bold', 'b|font Arial|bold', 'c|font Arial'],
    ['&14a&U&Eb&Sc', 'a|size 14', 'b|size 14|underline double', 'c|size 14|underline double|strike'],
    ['&Xa&Yb&yc', 'a|vert super', 'b|vert sub', 'c'],
    ['&K00ff00a&K01+000b', 'a|color #00FF00', 'b|color #00FF00'],
    ['&Oa&"Arial', 'a'],
  ] as const) {
    assert.deepEqual(drawn(text), runs, text);
  }
  assert.deepEqual(headerRuns('&G', values), { runs: [], picture: true });
});
