import assert from 'node:assert/strict';
import { test } from 'node:test';
import { colourIn } from './colours.ts';
import { applyTint, blend, hlsToRgb, looks, readTheme, resolveColor, rgbToHls } from './looks.ts';
import { readStyles } from './styles.ts';

const theme =
  readTheme(`<a:theme><a:clrScheme name="x"><a:dk1><a:sysClr val="windowText" lastClr="000000"/></a:dk1><a:lt1><a:srgbClr val="FFFFFE"/></a:lt1>
  <a:accent1><a:srgbClr val="4472C4"/></a:accent1><a:accent2><a:srgbClr val="ED7D31"/></a:accent2></a:clrScheme>
  <a:majorFont><a:latin typeface="Head"/></a:majorFont><a:minorFont><a:latin typeface=""/></a:minorFont>
  <a:lnStyleLst><a:ln w="6350"><a:round/></a:ln><a:ln/></a:lnStyleLst></a:theme>`);

test('a theme lists dark before light, cells count light first', () => {
  assert.deepEqual(theme.colors.slice(0, 6), ['FFFFFE', '000000', null, null, '4472C4', 'ED7D31']);
  assert.deepEqual([theme.majorFont, theme.minorFont, theme.lineWidths], ['Head', null, [6350, 9525]]);
  assert.deepEqual(readTheme('').colors, new Array(12).fill(null));
});

test('tints change the luminance as Excel does', () => {
  const cases: readonly [string, number, string][] = [
    ['4472C4', 0.3999755851924192, '#8EA9DB'],
    ['4472C4', 0.4, '#8EA9DB'],
    ['FFFFFF', -0.1499984740745262, '#D9D9D9'],
    ['44546A', 0.7999816888943144, '#D6DCE4'],
    ['ED7D31', -0.249977111117893, '#C65911'],
    ['000000', 0.499984740745262, '#808080'],
    ['abcdef', 0, '#ABCDEF'],
  ];
  for (const [hex, tint, tinted] of cases) assert.equal(applyTint(hex, tint), tinted);
  assert.deepEqual(rgbToHls([255, 0, 0]), [0, 120, 240]);
  assert.deepEqual(hlsToRgb([0, 120, 240]), [255, 0, 0]);
});

test('colours resolve through theme and palette, or to the fallback', () => {
  const fallback = '#123456';
  const own = ['FF010203', '00AABBCC'];
  assert.equal(resolveColor({ rgb: '80FF0000' }), '#FF0000');
  assert.equal(resolveColor({ theme: 1 }, { theme }), '#000000');
  assert.equal(resolveColor({ indexed: 12 }), '#0000FF');
  assert.equal(resolveColor({ indexed: 1 }, { indexed: own }), '#AABBCC');
  for (const colour of [
    null,
    { auto: 1, rgb: 'FF000000' },
    { indexed: 64 },
    { rgb: 'red' },
    { theme: 2 },
    { theme: 40 },
  ]) {
    assert.equal(resolveColor(colour, { theme, fallback }), fallback);
  }
  assert.equal(resolveColor({ indexed: 12 }, { indexed: own, fallback }), fallback, 'never past an own palette');
  assert.equal(blend('000000', 'FFFFFF', 0.25), '#BFBFBF');
});

test('a look has everything resolved', () => {
  const styles = readStyles(`<s><fonts><font><name val="Arial"/><color theme="1"/></font></fonts>
    <fills><fill/><fill><patternFill patternType="solid"><fgColor indexed="64"/><bgColor rgb="FF00FF00"/></patternFill></fill><fill><patternFill patternType="lightGray"/></fill></fills>
    <borders><border/><border><left style="slantDashDot"/><top style="odd"><color theme="4"/></top></border></borders>
    <cellXfs><xf/><xf fontId="9" fillId="1" borderId="1"><x:xfComplement i="3"/></xf><xf fillId="2"/></cellXfs></s>`);
  const [plain, full, pattern] = looks(styles, theme, new Set([3]));
  assert.deepEqual(
    [plain?.fill, plain?.tick, plain?.align.horizontal, plain?.align.vertical],
    [null, false, 'general', 'bottom'],
  );
  assert.deepEqual([full?.font.name, full?.font.size, full?.fill, full?.tick], ['Arial', 11, '#00FF00', true]);
  assert.deepEqual(full?.border, {
    left: { width: 2, line: 'dashed', color: '#000000' },
    right: null,
    top: { width: 1, line: 'solid', color: '#4472C4' },
    bottom: null,
  });
  assert.equal(pattern?.fill, '#BFBFBF');
});

test('a line from corner to corner is one only where the file says which way it runs', () => {
  const diagonal = '<diagonal style="thick"><color rgb="FFC00000"/></diagonal>';
  const styles = readStyles(`<s><borders><border diagonalUp="1" diagonalDown="0">${diagonal}</border>
    <border diagonalDown="true">${diagonal}</border><border>${diagonal}</border><border diagonalUp="1"><diagonal/></border></borders>
    <cellXfs>${[0, 1, 2, 3].map(at => `<xf borderId="${at}"/>`).join('')}</cellXfs></s>`);
  const line = { width: 3, line: 'solid', color: '#C00000' };
  assert.deepEqual(
    looks(styles, theme).map(look => look.diagonal),
    [{ ...line, up: true, down: false }, { ...line, up: false, down: true }, undefined, undefined],
  );
});

test('drawing colours go through their transforms in order', () => {
  const cases: readonly [string, string | null][] = [
    ['<a:srgbClr val="ff8000"/>', '#FF8000'],
    ['<x:srgbClr val="000000"/><srgbClr val="FFFFFF"/>', '#FFFFFF'],
    ['<a:schemeClr val="tx1"/>', '#000000'],
    ['<a:schemeClr val="accent2"><a:lumMod val="75000"/></a:schemeClr>', '#C55A11'],
    [
      '<a:schemeClr val="accent1"><a:lumMod val="60000"/><a:lumOff val="40000"/><a:alpha val="1"/></a:schemeClr>',
      '#8FAADC',
    ],
    ['<a:srgbClr val="000000"><a:tint val="50000"/></a:srgbClr>', '#BCBCBC'],
    ['<a:srgbClr val="FFFFFF"><a:shade val="50000"/></a:srgbClr>', '#BCBCBC'],
    ['<a:sysClr val="window"/>', '#FFFFFF'],
    ['<a:prstClr val="dkSlateGrey"/>', '#2F4F4F'],
    ['<a:schemeClr val="phClr"/>', null],
    ['<a:scrgbClr r="0" g="0" b="0"/>', null],
    ['', null],
  ];
  for (const [text, colour] of cases) assert.equal(colourIn(text, 0, text.length, theme), colour, text);
});
