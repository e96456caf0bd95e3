/*
 * Feeds small stylesheets to `readStyles` and checks the facts it returns, along with the two
 * lookups that work on them, `formatCodeOf` and `hyperlinkStyle`. The cases centre on fallbacks:
 * missing lists, missing attributes, unusable values and ids defined in more than one place.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { makeLocale } from '../numbers/numfmt.ts';
import { formatCodeOf, hyperlinkStyle, readStyles } from './styles.ts';

test('a workbook without a stylesheet has one plain cell format', () => {
  const styles = readStyles('');
  assert.equal(styles.xfs.length, 1);
  assert.deepEqual([styles.xfs[0]?.locked, styles.xfs[0]?.alignment, styles.indexed], [true, null, null]);
  // The 9 is a style index, not a format id. It lies past the single format, so the first one
  // answers with id 0.
  assert.equal(formatCodeOf(styles, 9), 'General');
  assert.equal(hyperlinkStyle(styles), null);
});

test("the file's own codes win, and a colour rule's never change what cells are drawn with", () => {
  // The differential formats stand before the list, so the result can't depend on document order.
  // Id 14 is below 164 and is ignored there, 164 yields to the listed code, and 200 is taken
  // because nothing else defines it. The code of id 166 is 6000 letters long, over the limit of
  // 5000.
  const styles = readStyles(`<x:styleSheet>
    <x:dxfs><x:dxf><x:numFmt numFmtId="14" formatCode="0%"/></x:dxf><x:dxf><x:numFmt numFmtId="164" formatCode="late"/></x:dxf><x:dxf><x:numFmt numFmtId="200" formatCode="own"/></x:dxf></x:dxfs>
    <x:numFmts><x:numFmt numFmtId="9" formatCode="0.000%"/><x:numFmt numFmtId="164" formatCode="0 &quot;kg&quot;"/><x:numFmt numFmtId="165" formatCode=""/><x:numFmt numFmtId="166" formatCode="${'0.'.repeat(3000)}"/></x:numFmts>
    <x:cellXfs><x:xf numFmtId="14"/><x:xf numFmtId="9"/><x:xf numFmtId="164"/><x:xf numFmtId="165"/><x:xf numFmtId="200"/><x:xf numFmtId="166"/></x:cellXfs></x:styleSheet>`);
  const gb = makeLocale({ name: 'en-GB', shortDate: 'dd/MM/yyyy' });
  // Index '2' arrives as text and is read as a number; 99 has no format and falls back to the
  // first, whose id 14 gives the locale's date.
  assert.deepEqual(
    [0, 1, '2', 3, 4, 5, 99].map(s => formatCodeOf(styles, s, gb)),
    ['dd/mm/yyyy', '0.000%', '0 "kg"', 'General', 'own', 'General', 'dd/mm/yyyy'],
  );
});

test('fonts, fills, borders and formats are read as the file means them', () => {
  const styles = readStyles(`<styleSheet>
    <fonts><font/><font><b/><i val="0"/><strike val="true"/><u/><sz val="0"/><color/><name val="Arial"/></font><font><u val="double"/><color theme="1" tint="-0.25"/></font></fonts>
    <fills><fill><patternFill/></fill><fill><patternFill patternType="solid"><fgColor rgb="FF112233"/><bgColor indexed="64"/></patternFill></fill><fill><gradientFill/></fill></fills>
    <borders><border><left/><start style="thin"><color auto="1"/></start><right style="none"/><top style="double"/><diagonal style="thin"/></border></borders>
    <cellStyleXfs><xf/><xf fontId="2"/></cellStyleXfs>
    <cellXfs><xf quotePrefix="true"><protection locked="false" hidden="true"/><alignment wrapText="true" shrinkToFit="true" textRotation="45"/></xf><xf quotePrefix="1" fontId="x"><extLst><ext><x:xfComplement i="0"/></ext></extLst></xf></cellXfs>
    <cellStyles><cellStyle name="Hyperlink" xfId="0"/><cellStyle name="Link" xfId="1" builtinId="8"/></cellStyles>
    <colors><indexedColors><rgbColor rgb="FF000000"/></indexedColors></colors></styleSheet>`);
  const [, bold, coloured] = styles.fonts;
  // A size of 0 counts as none, and the first font has no size to lend, so it stays null. A colour
  // without attributes is null too.
  assert.deepEqual(
    [bold?.bold, bold?.italic, bold?.strike, bold?.underline, bold?.size, bold?.color],
    [true, false, true, 'single', null, null],
  );
  assert.deepEqual([coloured?.underline, coloured?.color], ['double', { theme: 1, tint: -0.25 }]);
  assert.deepEqual(styles.fills, [
    { type: 'none', fg: null, bg: null },
    { type: 'solid', fg: { rgb: 'FF112233' }, bg: { indexed: 64 } },
    { type: 'gradient', fg: null, bg: null },
  ]);
  // An empty `left` gives way to `start`. The diagonal has a style but neither direction flag, so
  // its key is left out altogether.
  assert.deepEqual(styles.borders, [
    { left: { style: 'thin', color: { auto: 1 } }, right: null, top: { style: 'double', color: null }, bottom: null },
  ]);
  const [free, ticked] = styles.xfs;
  assert.deepEqual([free?.quotePrefix, free?.locked, free?.hidden, free?.complement], [true, false, true, null]);
  // `readingOrder` and `justifyLastLine` appear only when the file sets them; strict comparison
  // would fail on extra keys.
  assert.deepEqual(free?.alignment, {
    horizontal: null,
    vertical: null,
    wrap: true,
    indent: 0,
    rotation: 45,
    shrink: true,
  });
  // A font id that is no number becomes 0, a complement of 0 stays distinct from null, and a
  // format without protection is locked.
  assert.deepEqual([ticked?.quotePrefix, ticked?.fontId, ticked?.complement, ticked?.locked], [true, 0, 0, true]);
  // Built-in id 8 wins over the style merely named Hyperlink, though that one comes first. Its
  // `xfId` 1 leads to the second style format, which has font 2.
  assert.deepEqual(hyperlinkStyle(styles), { xfId: 1, fontId: 2 });
  assert.deepEqual(styles.indexed, ['FF000000']);
});

test('a font without a name or a size has those of the first', () => {
  const { fonts } = readStyles(
    '<styleSheet><fonts><font><sz val="11"/><name val="Calibri"/><family val="2"/><scheme val="minor"/></font>' +
      '<font><b/></font><font><sz val="9"/><name val="Arial"/></font></fonts></styleSheet>',
  );
  // Family and scheme travel with the name: Arial has its own name, so its missing family and
  // scheme stay null and are not taken from Calibri.
  assert.deepEqual(
    fonts.map(({ name, size, family, scheme, bold }) => [name, size, family, scheme, bold]),
    [
      ['Calibri', 11, 2, 'minor', false],
      ['Calibri', 11, 2, 'minor', true],
      ['Arial', 9, null, null, false],
    ],
  );
});
