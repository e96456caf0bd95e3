/*
 * Checks the replay of cell format needs over a small stylesheet, and the functions that rewrite a
 * single font, border or protection element. Most cases compare whole strings, so order, counts
 * and untouched markup are checked along with the values. The replay cases share one stylesheet
 * with two cell formats, indexes 0 and 1, so the first format added gets index 2. Expected
 * stylesheets are made from that same text by replacement, which means a change to the shared
 * constants reaches many cases at once.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { stylesheetProblem } from '../save/looks.ts';
import { borderVariant, fontVariant, protectedInner } from './styleparts.ts';
import { replayStyles } from './styles.ts';
import type { StyleNeed } from './types.ts';

const FONT = '<font><sz val="11"/><color theme="1"/><name val="Calibri"/><family val="2"/><scheme val="minor"/></font>';
const BORDER = '<border><left/><right/><top/><bottom/><diagonal/></border>';
const XF = '<xf numFmtId="0" fontId="0" fillId="0" borderId="0" xfId="0"/>';
/**
 * Has another attribute order and one single-quoted value, so a need that comes to this format
 * shows that formats are matched by meaning and not by their text.
 */
const ALIGNED = `<xf xfId="0" numFmtId='0' fontId="0" fillId="0" borderId="0" applyAlignment="1"><alignment horizontal="center"/></xf>`;
const STYLES =
  `<styleSheet xmlns="m"><fonts count="1">${FONT}</fonts><fills count="1"><fill><patternFill patternType="none"/></fill></fills>` +
  `<borders count="1">${BORDER}</borders><cellStyleXfs count="1">${XF}</cellStyleXfs>` +
  `<cellXfs count="2">${XF}${ALIGNED}</cellXfs>` +
  '<cellStyles count="2"><cellStyle name="Bad" xfId="0" builtinId="27"/><cellStyle name="Normal" xfId="0" builtinId="0"/></cellStyles>' +
  '<dxfs count="1"><dxf><font><b/></font></dxf></dxfs></styleSheet>';

/**
 * Ids above 163 get a code to write, and the rest get null, so no `numFmt` is added for them. No
 * options are passed.
 */
const replay = (needs: readonly StyleNeed[], text = STYLES) =>
  replayStyles(text, needs, id => (id > 163 ? '0.0"x"' : null));

test('a need that changes nothing, or that a format already meets, adds nothing', () => {
  // Each need is paired with the index it should come to. The first does add a format, at 2:
  // naming even the same font removes its `scheme`, which makes it a different font.
  const needs: [need: StyleNeed, index: number][] = [
    [{ base: 0, font: { name: 'Calibri' } }, 2],
    [{ base: 0, fill: 'none' }, 0],
    [{ base: 1, align: { horizontal: 'center' } }, 1],
    [{ base: 0, align: { horizontal: 'center' } }, 1],
    [{ base: 0, font: { bold: false, size: 11 } }, 0],
  ];
  for (const [need, index] of needs) {
    const { text, indexOf } = replay([need]);
    assert.equal(indexOf(need), index);
    // Indexes 0 and 1 were there already, so the text must come back unchanged.
    if (index < 2) assert.equal(text, STYLES);
  }
  assert.equal(replay([]).text, STYLES);
});

test('a new format is put at the end with what it needs, once', () => {
  // `bold` and `alike` have different keys, but turning off an italic that is not there changes
  // nothing, so both give the same font and share format 2.
  const bold: StyleNeed = { base: 0, font: { bold: true } };
  const alike: StyleNeed = { base: 0, font: { bold: true, italic: false } };
  const dated: StyleNeed = { base: 0, numFmtId: 164, fill: 'FFFF00' };
  const { text, indexOf } = replay([bold, alike, { ...bold }, dated]);
  // The need with base 7 was not replayed, so the lookup falls back to its own base.
  assert.deepEqual([indexOf(bold), indexOf(alike), indexOf(dated), indexOf({ base: 7 })], [2, 2, 3, 7]);
  // The new `numFmts` list is expected before the fonts, and the code's quotes are escaped. The
  // two bold needs and the copy add one font and one format between them, so `cellXfs` goes from 2
  // to 4 with the dated one.
  const now = STYLES.replace(
    '<fonts count="1">',
    '<numFmts count="1"><numFmt numFmtId="164" formatCode="0.0&quot;x&quot;"/></numFmts><fonts count="2">',
  )
    .replace('</fonts>', `${FONT.replace('<font>', '<font><b/>')}</fonts>`)
    .replace('<fills count="1">', '<fills count="2">')
    .replace(
      '</fills>',
      '<fill><patternFill patternType="solid"><fgColor rgb="FFFFFF00"/><bgColor indexed="64"/></patternFill></fill></fills>',
    )
    .replace('<cellXfs count="2">', '<cellXfs count="4">')
    .replace(
      '</cellXfs>',
      '<xf numFmtId="0" fontId="1" fillId="0" borderId="0" xfId="0" applyFont="1"/>' +
        '<xf numFmtId="164" fontId="0" fillId="1" borderId="0" xfId="0" applyNumberFormat="1" applyFill="1"/></cellXfs>',
    );
  assert.equal(text, now);
});

test('the first link makes the Hyperlink style, the next ones use it', () => {
  // Makes a new object on each call, so the lookups below work by what a need holds and not by
  // identity.
  const link = (base: number): StyleNeed => ({ base, cellStyle: 'Hyperlink' });
  const { text, indexOf } = replay([link(0), link(1)]);
  // The bases differ in alignment, so the links need two formats although they share one style.
  assert.deepEqual([indexOf(link(0)), indexOf(link(1))], [2, 3]);
  assert.match(
    text,
    /<cellStyles count="3"><cellStyle name="Bad"[^>]*><cellStyle name="Hyperlink" xfId="1" builtinId="8"\/>/,
  );
  assert.match(text, /<font><u\/><sz val="11"\/><color theme="10"\/>/);
  // Replaying over its own output must find the style and format 2 again and add nothing.
  const again = replay([link(0)], text);
  assert.equal(again.text, text);
  assert.equal(again.indexOf(link(0)), 2);
});

test('a link makes the lists of cell styles that a stylesheet lacks', () => {
  const need: StyleNeed = { base: 0, cellStyle: 'Hyperlink' };
  const formats = /<cellStyleXfs.*<\/cellStyleXfs>/;
  const styles = /<cellStyles.*<\/cellStyles>/;
  // Three starting points: both lists missing, both there but empty in two spellings, and only the
  // named styles missing.
  for (const text of [
    STYLES.replace(formats, '').replace(styles, ''),
    STYLES.replace(formats, '<cellStyleXfs/>').replace(styles, '<cellStyles></cellStyles>'),
    STYLES.replace(styles, ''),
  ]) {
    const made = replay([need], text).text;
    assert.match(
      made,
      /<cellStyleXfs count="2"><xf [^>]*fontId="0"[^>]*><xf [^>]*fontId="1"[^>]*><\/cellStyleXfs><cellXfs count="3">.*<\/cellXfs><cellStyles count="2"><cellStyle name="Hyperlink" xfId="1" builtinId="8"\/><cellStyle name="Normal" xfId="0" builtinId="0"\/><\/cellStyles>/,
    );
    assert.equal(stylesheetProblem(text, made), null);
  }
  // The first replacement gives "Bad" the link's built-in id, and the second points it at style
  // format 9, while the stylesheet has just one. The replay must throw instead of using it.
  const astray = STYLES.replace('builtinId="27"', 'builtinId="8"').replace(
    'xfId="0" builtinId="8"',
    'xfId="9" builtinId="8"',
  );
  assert.throws(() => replay([need], astray), /lacks a part of its list of formats/);
});

test('a font keeps what is not changed', () => {
  const cases = [
    [{ bold: true }, FONT.replace('<font>', '<font><b/>')],
    [
      { name: 'Times New Roman' },
      '<font><sz val="11"/><color theme="1"/><name val="Times New Roman"/><family val="1"/></font>',
    ],
    [{ name: 'Odd & Co' }, '<font><sz val="11"/><color theme="1"/><name val="Odd &amp; Co"/><family val="2"/></font>'],
    [
      { underline: true, vertAlign: 'superscript', size: 10.5 },
      FONT.replace('<sz val="11"/>', '<u/><vertAlign val="superscript"/><sz val="10.5"/>'),
    ],
    [{ strike: false, vertAlign: 'baseline' }, FONT],
  ] as const;
  for (const [change, now] of cases) assert.equal(fontVariant(FONT, change, ''), now);
  // Settings are found by local name, so `x:b` is removed, and the new element is written with the
  // prefix.
  assert.equal(fontVariant('<x:font><x:b/></x:font>', { bold: false, italic: true }, 'x'), '<x:font><x:i/></x:font>');
  // Removing the last setting leaves a self-closed element.
  assert.equal(fontVariant('<font><b/></font>', { bold: false }, ''), '<font/>');
});

test('a border is written with every side, in order', () => {
  // Only `left` is asked for. The `top` line and the `diagonalUp` attribute stay, and the missing
  // sides are added empty.
  assert.equal(
    borderVariant(
      '<border diagonalUp="1"><top style="thin"><color rgb="FF000000"/></top></border>',
      { left: { style: 'thin', color: null } },
      '',
    ),
    '<border diagonalUp="1"><left style="thin"><color indexed="64"/></left><right/>' +
      '<top style="thin"><color rgb="FF000000"/></top><bottom/><diagonal/></border>',
  );
});

test('the lock marks are read in either form and written once', () => {
  // Locking again removes the element, since locked is the default. In the last case the old
  // `locked="0"` is kept beside the new mark, and the element returns to its place before
  // `extLst`.
  const cases: [inner: string, need: Pick<StyleNeed, 'locked' | 'hidden'>, now: string][] = [
    ['', { locked: false }, '<protection locked="0"/>'],
    ['<protection locked="0"/>', { locked: true }, ''],
    [
      '<alignment/><protection locked="0"></protection><extLst/>',
      { hidden: true },
      '<alignment/><protection locked="0" hidden="1"/><extLst/>',
    ],
  ];
  for (const [inner, need, now] of cases) assert.equal(protectedInner(inner, need, ''), now);
});

test('what the stylesheet cannot hold is stopped', () => {
  assert.throws(() => replay([{ base: 0, tick: true }]), /a tick box with no complement to write it with/);
  // The need changes nothing but must be there: an empty list returns before the stylesheet is
  // read.
  assert.throws(() => replay([{ base: 0 }], '<styleSheet/>'), /lacks a part of its list of formats/);
});
