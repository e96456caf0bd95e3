import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  attr,
  closeOf,
  decodeAttribute,
  decodeEntities,
  decodeText,
  elements,
  findTag,
  findTags,
  readTag,
} from './tags.ts';

test('texts are decoded as an XML processor does, once', () => {
  const cases: readonly [(raw: string) => string, string, string][] = [
    [decodeEntities, '&lt;&gt;&amp;&quot;&apos;', '<>&"\''],
    [decodeEntities, '&amp;lt;', '&lt;'],
    [decodeEntities, '&amp;lt;&amp;amp;&lt;&no;'.repeat(100), '&lt;&amp;<&no;'.repeat(100)],
    [decodeEntities, '&#65;&#x42;&#x1F600;', 'AB😀'],
    [decodeEntities, '&#x110000; &nbsp; &#x; &#X41; &', '&#x110000; &nbsp; &#x; &#X41; &'],
    [decodeText, 'a\r\nb\rc&#13;d', 'a\nb\nc\rd'],
    [decodeAttribute, 'a\tb\r\nc&#10;d', 'a b c\nd'],
  ];
  for (const [decode, raw, text] of cases) assert.equal(decode(raw), text, raw);
});

test('a tag is read to the ">" outside its quotes, or not at all', () => {
  const tag = readTag('<x:sheet name="Q1 > Q2"r:id=\'7\' id = "1" id="2" />', 0);
  assert.deepEqual([tag?.name, tag?.local, tag?.empty, tag?.end], ['x:sheet', 'sheet', true, 50]);
  assert.deepEqual(
    [...(tag?.attrs ?? [])],
    [
      ['name', 'Q1 > Q2'],
      ['r:id', '7'],
      ['id', '2'],
    ],
  );
  for (const text of ['</a>', '<!-- a -->', '<?xml?>', '<é>', '<a b>', '<a b=c>', '<a b="c', '<a ', 'a', '']) {
    assert.equal(readTag(text, 0), null, text);
  }
});

test('elements are found by local name, never inside comments, CDATA or attribute values', () => {
  const text = '<a b><!-- <s n="1"/> --><![CDATA[<s n="2"/>]]><x:s n="3" r:id="r"/><t v="<s n=\'4\'/>"/><s n="5">…</s>';
  assert.deepEqual(
    findTags(text, 's').map(tag => attr(tag, 'n')),
    ['3', '5'],
  );
  assert.equal(attr(findTag(text, 's'), 'id'), null);
  assert.equal(findTag(`${text}<!-- <s n="6"/>`, 's', text.length), null);
  assert.equal(findTag(text, 's', 0, text.indexOf('<x:s')), null);
});

test("an element's content ends at its own close tag, or where the search does", () => {
  const text = '<r><c>1</c ><cc>2</cc><c/><c>3';
  assert.deepEqual(
    elements(text, 'c').map(({ start, end }) => text.slice(start, end)),
    ['1', '', '3'],
  );
  assert.equal(closeOf(text, 'r', 3, 9), 9);
});
