/*
 * Checks how names of foreign namespaces are written into markup whose prefixes are somebody
 * else's choice. Tags are read from short strings and handed over as the surroundings, and the
 * attributes or the whole changed tag are compared letter by letter. The first test is about
 * naming a relationship, the other two about asking for and adding a prefix that readers may pass
 * over.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { readTag } from '../read/tags.ts';
import { isIgnorable, relationshipId, withIgnorable } from './namespaces.ts';
import { attrsMarkup } from './splice.ts';

const RELS = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships';
const STRICT = 'http://purl.oclc.org/ooxml/officeDocument/relationships';

test('a relationship is named by the prefix that is bound at that very place, which is declared where none is', () => {
  const declared = ` xmlns:r="${RELS}" r:id="rId1"`;
  // In the sixth case the inner tag binds `r` to something else, which hides the outer binding, so
  // the prefix is declared anew. In the last the root's own namespace is strict, and the
  // declaration follows it.
  const cases: readonly (readonly [around: readonly string[], named: string])[] = [
    [[`<sheet xmlns:r="${RELS}">`], ' r:id="rId1"'],
    [[`<sheet xmlns:x="u" xmlns:rel='${RELS}'>`, '<list>'], ' rel:id="rId1"'],
    [['<sheet xmlns="u">', `<list xmlns:a="${RELS}">`], ' a:id="rId1"'],
    [['<sheet>'], declared],
    // As the default it names elements, and no attribute.
    [[`<sheet xmlns="${RELS}">`], declared],
    [[`<sheet xmlns:r="${RELS}">`, '<list xmlns:r="other">'], declared],
    [['<sheet xmlns="http://purl.oclc.org/ooxml/spreadsheetml/main">'], ` xmlns:r="${STRICT}" r:id="rId1"`],
  ];
  for (const [around, named] of cases) {
    const tags = around.map(text => readTag(text, 0));
    assert.equal(attrsMarkup(relationshipId(tags, 'rId1')), named, around.join(''));
  }
});

test('what only some readers know is written where the others are told to pass over it', () => {
  const markup = 'xmlns:m="http://schemas.openxmlformats.org/markup-compatibility/2006"';
  const said = (more: string): boolean => isIgnorable(readTag(`<worksheet xmlns:a="u" ${markup}${more}>`, 0), 'a');
  // In the third, `n` is not bound to the compatibility namespace, so its attribute says nothing.
  assert.deepEqual([' m:Ignorable="b a"', ' m:Ignorable="b"', ' n:Ignorable="a"', ''].map(said), [
    true,
    false,
    false,
    false,
  ]);
});

test('a prefix is bound so that the others pass over it', () => {
  const uri = 'http://schemas.openxmlformats.org/markup-compatibility/2006';
  const done = `<a xmlns:m="${uri}" m:Ignorable="b x" xmlns:x="u"/>`;
  // Three different beginnings lead to `done`, itself among them: doing it twice adds nothing.
  const cases: readonly (readonly [string, string])[] = [
    ['<a/>', `<a xmlns:mc="${uri}" mc:Ignorable="x" xmlns:x="u"/>`],
    [`<a xmlns:m="${uri}" m:Ignorable="b"/>`, done],
    [`<a xmlns:m="${uri}" m:Ignorable="b" xmlns:x="u"/>`, done],
    [done, done],
  ];
  for (const [before, after] of cases) assert.equal(withIgnorable(before, readTag(before, 0)!, 'x', 'u'), after);
});
