/*
 * Checks how the bytes of a workbook part become plain text and how edited text becomes bytes
 * again. Decoding gives the text, an encoding label and an exact flag; the label has to go back
 * into encoding, since it can also carry a namespace prefix to restore. Most cases pair a written
 * form with the plain form expected from it, covering prefixes, character sets, missing row and
 * cell places, end tags and formulas. Others hold input whose meaning is uncertain and which has
 * to come through unchanged.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { decodePart, encodePart } from './parts.ts';

const MAIN = 'http://schemas.openxmlformats.org/spreadsheetml/2006/main';

test('a part whose elements have a prefix is read without it, and goes back with it', () => {
  const others = 'xmlns:x14ac="a" xmlns:r="r"';
  const written = `<?xml version="1.0"?>\r\n<x:worksheet ${others} xmlns:x="${MAIN}"><x:sheetData /><x14:a>x:b &lt;x:c></x14:a></x:worksheet>`;
  // The label "utf-8 x" remembers the prefix. The first 23 characters, the XML declaration and its
  // line break, are cut off before comparing. Names with another prefix and the words "x:b" inside
  // text stay as they are.
  const { text, encoding, exact } = decodePart(new TextEncoder().encode(written));
  assert.deepEqual(
    [text.slice(23), encoding, exact],
    [`<worksheet ${others} xmlns="${MAIN}"><sheetData /><x14:a>x:b &lt;x:c></x14:a></worksheet>`, 'utf-8 x', true],
  );
  // The row is added without a prefix, as code working on the plain text would do, and still has
  // to come out as x:row.
  const changed = text.replace('<sheetData />', '<sheetData><row r="1"/></sheetData>');
  assert.equal(
    new TextDecoder().decode(encodePart(changed, encoding)),
    written.replace('<x:sheetData />', '<x:sheetData><x:row r="1"/></x:sheetData>'),
  );
});

test('a part in which some elements have a prefix is read and written without', () => {
  const of = (inside: string, root = `<worksheet xmlns="${MAIN}">`) => `${root}${inside}</worksheet>`;
  const other = 'xmlns:a="other"';
  // Each pair is the part as stored and the text expected from it. Prefixes inside comments and
  // CDATA are content and stay, while a prefix goes from a tag only where it is bound to the main
  // namespace at that point.
  const cases: readonly (readonly [written: string, plain: string])[] = [
    // What a program puts into a workbook of Excel's.
    [
      of(`<c r="A1"/><x:c r="B1" xmlns:x="${MAIN}"><x:v>1</x:v></x:c><x:c xmlns:x='${MAIN}'/>`),
      of('<c r="A1"/><c r="B1"><v>1</v></c><c/>'),
    ],
    [`<x:worksheet xmlns:x="${MAIN}"><!-- <x:row> --><x:a/></x:worksheet>`, of('<!-- <x:row> --><a/>')],
    [
      `<x:worksheet ${other} xmlns:x="${MAIN}"><x:v><![CDATA[</x:v>]]></x:v></x:worksheet>`,
      `<worksheet xmlns="${MAIN}" ${other}><v><![CDATA[</x:v>]]></v></worksheet>`,
    ],
    [`<x:worksheet xmlns="${MAIN}" xmlns:x="${MAIN}"><x:a><b/></x:a></x:worksheet>`, of('<a><b/></a>')],
    [
      `<x:worksheet xmlns:x="${MAIN}"><x:a/><q:b xmlns:q="${MAIN}"/></x:worksheet>`,
      `<worksheet xmlns="${MAIN}"><a/><b/></worksheet>`,
    ],
    // Bound to something else, a prefix says something else.
    [of(`<x:a xmlns:x="${MAIN}"><x:b xmlns:x="other"/></x:a>`), of('<a><x:b xmlns:x="other"/></a>')],
    // What is named has to stay declared.
    [
      `<worksheet xmlns="${MAIN}" xmlns:x="${MAIN}" xmlns:mc="mc" mc:Ignorable="q x"><x:a/></worksheet>`,
      `<worksheet xmlns="${MAIN}" xmlns:x="${MAIN}" xmlns:mc="mc" mc:Ignorable="q x"><a/></worksheet>`,
    ],
    [`<x:worksheet xmlns:x="${MAIN}"><x:a/><b xmlns="other"/></x:worksheet>`, of('<a/><b xmlns="other"/>')],
    // Where a plain name is another's, the prefix is needed.
    [
      `<x:worksheet xmlns:x="${MAIN}"><x:a/><b xmlns="other"><x:c/></b></x:worksheet>`,
      `<worksheet xmlns="${MAIN}" xmlns:x="${MAIN}"><a/><b xmlns="other"><x:c/></b></worksheet>`,
    ],
  ];
  for (const [written, plain] of cases) {
    const read = decodePart(new TextEncoder().encode(written));
    assert.deepEqual([read.text, read.exact], [plain, true]);
    // Writing gives the plain form here, not the stored one: with prefixed and plain names mixed,
    // no single prefix could be put back on all elements.
    assert.equal(new TextDecoder().decode(encodePart(read.text, read.encoding)), plain);
  }
});

test('a part of which it is not certain what its names stand for is read as it stands', () => {
  const root = `<x:worksheet xmlns:x="${MAIN}">`;
  // In turn: a plain element without a namespace, an end tag that doesn't match its start, a
  // default namespace that is another's, a root of another namespace, and a part with no prefix to
  // take off. The label stays "utf-8", so nothing is added on writing either.
  for (const written of [
    `${root}<own/></x:worksheet>`,
    `${root}<!-- --><x:a></x:b></x:worksheet>`,
    `<x:worksheet xmlns="other" xmlns:x="${MAIN}"><x:a/></x:worksheet>`,
    `<x:wsDr xmlns:x="drawing" xmlns:y="${MAIN}"><y:a/></x:wsDr>`,
    `<worksheet xmlns="${MAIN}"/>`,
  ]) {
    const read = decodePart(new TextEncoder().encode(written));
    assert.deepEqual(read, { text: written, encoding: 'utf-8', exact: true });
  }
});

test('a part in the letters of some system is read by what it says, and written in those that Excel knows', () => {
  const part = (encoding: string, words: string): string =>
    `<?xml version="1.0" encoding="${encoding}"?><a>${words}</a>`;
  for (const [said, bytes, words] of [
    ['us-ascii', [0x6f, 0x6b], 'ok'],
    ['ISO-8859-1', [0x47, 0x72, 0xfc, 0xdf, 0x65], 'Grüße'],
    ['windows-1251', [0xc4, 0xe0], 'Да'],
  ] as const) {
    // The markup is cut at the star and the raw bytes are set between the halves, because a script
    // string can't hold bytes of another character set. The declaration around them is plain
    // ASCII, which reads the same in all three.
    const [before = '', after = ''] = part(said, '*').split('*');
    const read = decodePart(Buffer.concat([Buffer.from(before), Buffer.from(bytes), Buffer.from(after)]));
    // The declaration in the text now says UTF-8 as well, so it agrees with the bytes written
    // later.
    assert.deepEqual([read.text, read.exact], [part('UTF-8', words), true]);
    assert.equal(new TextDecoder().decode(encodePart(read.text, read.encoding)), part('UTF-8', words));
  }
});

test('rows and cells that leave out where they stand are read and written with their places', () => {
  const sheet = (data: string, root = 'worksheet') =>
    `<${root} xmlns="${MAIN}"><sheetData>${data}</sheetData></${root}>`;
  const read = (written: string) => decodePart(new TextEncoder().encode(written));
  // A missing place counts on from the one before: the cell after D1 is E1, and the row after 4 is
  // 5. The first cell of a row starts at A.
  const bare = read(
    sheet('<row><c t="b"><v>1</v></c><c r="D1"/><c/></row><row r="4" ht="9"><c><f>A1</f></c></row><row/>'),
  );
  const placed = sheet(
    '<row r="1"><c r="A1" t="b"><v>1</v></c><c r="D1"/><c r="E1"/></row><row r="4" ht="9"><c r="A4"><f>A1</f></c></row><row r="5"/>',
  );
  assert.equal(bare.text, placed);
  assert.equal(bare.exact, true);
  assert.equal(new TextDecoder().decode(encodePart(bare.text, bare.encoding)), placed);

  // Turns the default namespace into a prefixed one and puts x: on every start and end tag, to
  // show that places are filled in and the prefix still returns.
  const prefixed = sheet('<row><c/></row>')
    .replace('xmlns=', 'xmlns:x=')
    .replace(/<(\/?)/g, '<$1x:');
  const { text, encoding } = read(prefixed);
  assert.equal(text, sheet('<row r="1"><c r="A1"/></row>'));
  assert.match(new TextDecoder().decode(encodePart(text, encoding)), /<x:row r="1"><x:c r="A1"\/><\/x:row>/);

  // Also far down, after those of a workbook that a script filled in.
  const many = Array.from({ length: 200 }, (_, at) => `<row r="${at + 1}"><c r="A${at + 1}"/></row>`).join('');
  assert.equal(read(sheet(`${many}<row><c/></row>`)).text, sheet(`${many}<row r="201"><c r="A201"/></row>`));

  // In the middle, or beside a comment.
  const amid = (row: string) => sheet(many + row + many.replace(/\d+/g, number => String(1000 + Number(number))));
  // The rows after the gap start at 1001, so the number 201 can only come from the row before it.
  // The second cell follows A201 and becomes B201.
  assert.equal(read(amid('<row><c r="A201"/><c/></row>')).text, amid('<row r="201"><c r="A201"/><c r="B201"/></row>'));
  assert.equal(read(sheet('<!-- rows --><row><c/></row>')).text, sheet('<!-- rows --><row r="1"><c r="A1"/></row>'));

  // Places that contradict each other or run backwards, a comment among the cells, or a root other
  // than worksheet: counting on could give a wrong place, so nothing is filled in.
  for (const unsure of [
    sheet('<row><c r="A3"/></row>'),
    sheet('<row r="2"/><row r="1"/><row/>'),
    sheet('<row><c r="B1"/><c r="A1"/><c/></row>'),
    sheet('<row><!-- <c> --><c/></row>'),
    sheet('<row><c/></row>', 'other'),
  ]) {
    assert.deepEqual(read(unsure), { text: unsure, encoding: 'utf-8', exact: true });
  }
});

test('end tags with blanks in them are read as usual ones, in a long part too', () => {
  // About 1.7 million characters, so that a search for the blanks which slows down badly with
  // length would show.
  const many = '<row r="1"></row>'.repeat(100_000);
  for (const rows of ['', many]) {
    const written = `<worksheet><sheetData>${rows}</sheetData ></worksheet\t>`;
    assert.equal(decodePart(Buffer.from(written)).text, written.replace(' >', '>').replace('\t', ''));
  }
});

test('formulas are read without the equals sign that scripts begin them with', () => {
  // Only an equals sign that begins a formula goes: the one in A1>=2 stays, and so does a blank
  // before it. Cell values and formulas in a shared string part keep theirs. In IF(f>=1,2) the
  // characters "f>=" only look like the end of an f tag followed by a formula.
  const cases: readonly (readonly [root: string, written: string, plain: string])[] = [
    [
      'worksheet',
      '<sheetData><f>=A1>=2</f><f t="array"> =B1</f></sheetData>',
      '<sheetData><f>A1>=2</f><f t="array"> B1</f></sheetData>',
    ],
    [
      'worksheet',
      '<sheetData></sheetData><formula1>=Lists!$A$1</formula1>',
      '<sheetData></sheetData><formula1>Lists!$A$1</formula1>',
    ],
    [
      'worksheet',
      '<sheetData><f t="array">1</f><f t="shared" si="0" ref="A1:A2">=A1</f></sheetData>',
      '<sheetData><f t="array">1</f><f t="shared" si="0" ref="A1:A2">A1</f></sheetData>',
    ],
    ['workbook', '<definedName name="a">=1</definedName>', '<definedName name="a">1</definedName>'],
    ['sst', '<si><f>=1</f></si>', '<si><f>=1</f></si>'],
    [
      'worksheet',
      '<sheetData><v>=1</v><f>IF(f>=1,2)</f></sheetData>',
      '<sheetData><v>=1</v><f>IF(f>=1,2)</f></sheetData>',
    ],
  ];
  for (const [root, written, plain] of cases) {
    const read = decodePart(new TextEncoder().encode(`<${root}>${written}</${root}>`));
    assert.deepEqual([read.text, read.exact], [`<${root}>${plain}</${root}>`, true]);
  }
});
