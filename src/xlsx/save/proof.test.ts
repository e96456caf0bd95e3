/** What keeps other programs from opening a file: each fault in what was written is named, and none that was there before. */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { encodePart, splicedPart, textPart } from '../read/parts.ts';
import type { ChangedPart, ReadableBook } from '../read/types.ts';
import { proofProblems } from './proof.ts';
import type { Side } from './types.ts';

const RELS = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships';
const SHEET = 'xl/worksheets/sheet1.xml';
/**
 * The path has to keep this shape: ownersOf turns it back into the sheet's own path, so a case
 * that changes just this list still has the sheet's ids checked against it.
 */
const SHEET_RELS = 'xl/worksheets/_rels/sheet1.xml.rels';
const NOTES = 'xl/comments1.xml';
const TYPES = '[Content_Types].xml';

/**
 * What goes in `more` is put in as raw attribute text, so it has to bring its own leading space.
 */
const rel = (id: string, target: string, more = ''): string =>
  `<Relationship Id="${id}" Type="t" Target="${target}"${more}/>`;
const rels = (...each: readonly string[]): string => `<Relationships>${each.join('')}</Relationships>`;
/**
 * Binding r to the relationships namespace is what makes an r:id count as a relationship's id. Put
 * such tags in `after`, since ids are not looked for between the sheetData tags.
 */
const sheet = (rows: string, after = ''): string =>
  `<worksheet xmlns:r="${RELS}"><sheetData>${rows}</sheetData>${after}</worksheet>`;
const override = (part: string): string => `<Override PartName="/${part}" ContentType="t"/>`;

/**
 * The baseline must be free of faults, because a fault already here would excuse the same one in a
 * case. The sheet names rId1, its list leads that to the comments, and both parts have a content
 * type. There is none for vml, so a case that adds such a part must declare it.
 */
const OPENED: Readonly<Record<string, string>> = {
  [TYPES]: `<Types><Default Extension="rels" ContentType="r"/>${override(SHEET)}${override(NOTES)}</Types>`,
  [SHEET]: sheet('<row r="1"><c r="A1"><v>1</v></c></row>', '<legacyDrawing r:id="rId1"/>'),
  [SHEET_RELS]: rels(rel('rId1', '../comments1.xml')),
  [NOTES]: '<comments/>',
};

/**
 * The package is a stub with three methods behind a cast, so a check that reaches for more of the
 * book fails at run time, not in the types. A part that is absent reads as empty text.
 */
function sideOf(parts: Readonly<Record<string, string>>): Side {
  const has = (part: string): boolean => Object.hasOwn(parts, part);
  const text = (part: string): string => parts[part] ?? '';
  const names = (): readonly string[] => Object.keys(parts);
  const bytes = (part: string): Uint8Array => encodePart(text(part));
  return { book: { pkg: { has, names, read: bytes } } as ReadableBook, has, names, bytes, text };
}

/**
 * Parts in `now` replace or join those of `was`, and they alone count as changed.
 */
const said = (now: Readonly<Record<string, string>>, was = OPENED): readonly string[] => {
  const changed = new Map(Object.entries(now).map(([part, text]) => [part, textPart(text)]));
  return proofProblems(sideOf(was), sideOf({ ...was, ...now }), changed);
};

test('each fault that other programs trip over is named, but not where the file had it', () => {
  // Null expects no problem at all. The long lists pass 20,000 characters (19 × 5000 = 95,000 in
  // the first), so tags are searched for repeated attributes just in the first and last 10,000;
  // the doubled r sits at the very end to be found.
  const cases: readonly (readonly [Readonly<Record<string, string>>, RegExp | null])[] = [
    [{ [SHEET]: sheet('<row r="1"/>', '<legacyDrawing r:id="rId1"/>') }, null],
    [{ [SHEET]: sheet('<row r="1">') }, /sheet1\.xml is not well-formed: <\/sheetData> closes <row>/],
    [{ [SHEET]: sheet('<row r="1" a:b="1"/>') }, /the prefix "a" is not declared/],
    [{ [SHEET]: sheet('<row r="1" ht="1" ht="2"/>') }, /a tag says something twice/],
    [{ [SHEET]: sheet('<row r="1" ht="2"/>'.repeat(5000)) }, null],
    [{ [SHEET]: sheet(`${'<row r="1"/>'.repeat(5000)}<row r="1" r="2"/>`) }, /a tag says something twice/],
    [{ [SHEET]: sheet('<row r="1"><c><is><t>a\u000bb</t></is></c></row>') }, /holds a character that no such part can/],
    [{ [SHEET]: sheet('<row r="1"><c><is><t>&#x1F;</t></is></c></row>') }, /holds a character that no such part can/],
    [{ [SHEET]: sheet('<row r="1"><c><is><t>&#10;&#x9;&#31321;</t></is></c></row>') }, null],
    [{ [SHEET]: sheet('', '<drawing r:id="rId2"/>') }, /names the relationship rId2, which it has not/],
    [{ [SHEET]: sheet('', `<drawing xmlns:q='${RELS}' q:id='rId2'/>`) }, /names the relationship rId2/],
    [
      { [SHEET_RELS]: rels(rel('rId1', '../comments1.xml'), rel('rId2', '../drawings/a.vml')) },
      /relates to xl\/drawings\/a\.vml \(rId2\), which is not there/,
    ],
    [{ [SHEET_RELS]: rels(rel('rId1', '../comments1.xml'), rel('rId2', 'https://a', ' TargetMode="External"')) }, null],
    [{ [SHEET_RELS]: rels(rel('rId1', '../comments1.xml'), rel('rId2', "#'Two &amp; more'!A1")) }, null],
    [{ [SHEET_RELS]: rels(rel('rId1', '../comments1.xml'), rel('rId1', '../comments1.xml')) }, /share an id/],
    [{ [SHEET_RELS]: rels() }, /names the relationship rId1, which it has not/],
    // As Excel itself breaks a line in a drawing of the older kind, and nowhere else.
    [{ 'a.vml': '<xml><br></xml>', [TYPES]: OPENED[TYPES]!.replace('</Types>', `${override('a.vml')}</Types>`) }, null],
    [{ [NOTES]: '<comments><br></comments>' }, /comments1\.xml is not well-formed/],
    [{ 'xl/persons/person.xml': '<a/>' }, /^xl\/persons\/person\.xml has no content type$/],
    [
      { [TYPES]: OPENED[TYPES]!.replace('</Types>', `${override(NOTES)}</Types>`) },
      /comments1\.xml has two content types/,
    ],
  ];
  for (const [now, says] of cases) {
    const problems = said(now);
    // Problems are joined by line breaks, so a pattern anchored at both ends also demands that its
    // problem be the only one.
    if (says === null) assert.deepEqual(problems, [], JSON.stringify(now));
    else assert.match(problems.join('\n'), says, JSON.stringify(now));
    // With the case laid over the opened side too, both sides hold the same fault, and nothing may
    // be reported.
    assert.deepEqual(said(now, { ...OPENED, ...now }), [], 'the file had it');
  }
});

test('of a part with a few spans replaced, those are looked at, in their tags', () => {
  const base = sheet('<row r="1" ht="15"><c r="A1"/></row><row r="2"/>', '<legacyDrawing r:id="rId1"/>');
  // Replaces an empty span right behind the first `mark`, which must occur in the base and end
  // inside a tag, so that the insert becomes an attribute of it.
  const after = (mark: string, insert: string): ChangedPart =>
    splicedPart(base, [{ at: base.indexOf(mark) + mark.length, end: base.indexOf(mark) + mark.length, insert }]);
  const problems = (made: ChangedPart): readonly string[] =>
    proofProblems(sideOf(OPENED), sideOf({ ...OPENED, [SHEET]: made.text() }), new Map([[SHEET, made]]));
  // The piece looked at is the whole tag around the insert, `<row r="2" ht="20"/>`; the ht of row
  // 1 lies in another tag and does not clash.
  assert.deepEqual(problems(after('<row r="2"', ' ht="20"')), []);
  // Row 1 has ht="15" already, outside the inserted text, so the fault shows only when the piece
  // is widened to its tag.
  assert.match(problems(after('<row r="1"', ' ht="20"')).join(), /says something twice/);
  assert.match(problems(after('<c r="A1"', ' t="\u0001"')).join(), /holds a character/);
});
