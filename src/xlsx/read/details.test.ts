import assert from 'node:assert/strict';
import { test } from 'node:test';
import { APP, CORE, decode, encode, partsProblem, readDetails, valueProblem, withDetails } from './details.ts';
import type { DetailKey } from './types.ts';

const root =
  '<cp:coreProperties xmlns:cp="http://schemas.openxmlformats.org/package/2006/metadata/core-properties" xmlns:dc="http://purl.org/dc/elements/1.1/" xmlns:dcterms="http://purl.org/dc/terms/">';
const core = `${root}<dc:title></dc:title><dc:creator>Ann &amp; Bo</dc:creator><dcterms:created xsi:type="dcterms:W3CDTF">2024</dcterms:created><cp:category/></cp:coreProperties>`;
const app = '<Properties><Application>x</Application><TitlesOfParts/><LinksUpToDate>false</LinksUpToDate></Properties>';

const change = (
  part: typeof CORE | typeof APP,
  text: string,
  ...changes: readonly (readonly [DetailKey, string])[]
): string => withDetails(text, part, new Map(changes));

test('details are read from both parts', () => {
  const details = readDetails(core, '<Properties><Company>C &lt;o&gt;</Company></Properties>');
  assert.deepEqual(
    [details.author, details.category, details.made, details.company],
    ['Ann & Bo', '', '2024', 'C <o>'],
  );
  assert.equal(readDetails(null, null).title, '');
});

test('a changed detail goes where Excel writes it, and nothing else changes', () => {
  const cases: readonly [string, string, readonly [DetailKey, string], string][] = [
    [
      core,
      'an empty element filled',
      ['title', 'Q1 $& "a" <b>'],
      core.replace('<dc:title>', () => '<dc:title>Q1 $&amp; "a" &lt;b&gt;'),
    ],
    [core, 'an element cleared stays', ['author', ''], core.replace('Ann &amp; Bo', '')],
    [
      core,
      'a new one before the next of the order',
      ['tags', 't'],
      core.replace('<dcterms:created', '<cp:keywords>t</cp:keywords><dcterms:created'),
    ],
    [
      core,
      'a new one at the end',
      ['status', 's'],
      core.replace('</cp:core', '<cp:contentStatus>s</cp:contentStatus></cp:core'),
    ],
    [core, 'a closed element stays closed when nothing is in it', ['category', ''], core],
    [
      core,
      'a closed element opened',
      ['category', 'A'],
      core.replace('<cp:category/>', '<cp:category>A</cp:category>'),
    ],
    [core, 'nothing written for nothing', ['subject', ''], core],
    [core, "the other part's detail", ['company', 'C'], core],
  ];
  for (const [text, name, changed, expected] of cases) assert.equal(change(CORE, text, changed), expected, name);
  assert.equal(change(APP, app, ['manager', 'M']), app.replace('<LinksUp', '<Manager>M</Manager><LinksUp'));
});

test('a detail goes into a root that binds nothing, or holds nothing, as scripts write it', () => {
  const bare = '<cp:coreProperties xmlns:cp="http://schemas.openxmlformats.org/package/2006/metadata/core-properties"';
  const dc = ' xmlns:dc="http://purl.org/dc/elements/1.1/"';
  const bound = `${bare}${dc} xmlns:dcterms="http://purl.org/dc/terms/">`;
  const cases = [
    [
      `${bare}><dc:creator${dc}>me</dc:creator></cp:coreProperties>`,
      `${bound}<dc:title>T</dc:title><dc:creator${dc}>me</dc:creator></cp:coreProperties>`,
    ],
    [`${bare} />`, `${bound}<dc:title>T</dc:title></cp:coreProperties>`],
  ] as const;
  for (const [text, now] of cases) {
    assert.equal(partsProblem(text, null, ['title', 'author']), null);
    assert.equal(change(CORE, text, ['title', 'T']), now);
    assert.equal(change(CORE, text, ['title', '']), text);
  }
  const other = `${bare}><ns0:title xmlns:ns0="http://purl.org/dc/elements/1.1/">a</ns0:title></cp:coreProperties>`;
  assert.notEqual(partsProblem(other, null, ['title']), null);
});

test('texts come back as they were typed', () => {
  assert.equal(encode('one\r\ntwo\t'), 'one_x000d_\r\ntwo\t');
  for (const text of ['one\r\ntwo', ' & &lt; "q" ', '\u0001']) assert.equal(decode(encode(text)), text);
  assert.equal(decode('&amp;lt;&#x1F600;&#x110000;'), '&lt;😀&#x110000;');
});

test('what cannot be written is refused in a sentence', () => {
  assert.equal(valueProblem('title', 'x'.repeat(2000)), null);
  assert.equal(valueProblem('title', 'x'.repeat(2001)), 'Title can be at most 2,000 letters long here.');
  assert.equal(valueProblem('title', 'a_x41_'), null);
  assert.match(valueProblem('tags', 'a_x0041_') ?? '', /^Tags holds "_x" and four letters and "_", which/);
  assert.equal(valueProblem('__proto__', 'x'), "That is not one of a workbook's details.");
  assert.equal(partsProblem(core, app, ['title', 'company']), null);
  assert.equal(partsProblem(null, null, ['title', 'company']), null);
  assert.match(
    partsProblem(core.replace('xmlns:dc="', 'xmlns:dc="urn:'), app, ['title']) ?? '',
    /in a way this app does not change yet/,
  );
});
