import assert from 'node:assert/strict';
import { test } from 'node:test';
import { askingForAnswers, modeOf, withMode, withoutAsking, withoutMode } from './calcmode.ts';

const book = (calcPr: string): string => `<workbook><sheets><sheet/></sheets>${calcPr}<extLst/></workbook>`;

test('the mode goes straight after calcId, and nothing else of the part moves', () => {
  const cases: readonly (readonly [string, string])[] = [
    ['<calcPr calcId="191029"/>', '<calcPr calcId="191029" calcMode="manual"/>'],
    [
      '<calcPr calcId="191029" fullCalcOnLoad="1" calcMode="autoNoTable"/>',
      '<calcPr calcId="191029" calcMode="manual" fullCalcOnLoad="1"/>',
    ],
    ["<calcPr calcId='1'  calcMode = 'auto' refMode='A1' />", "<calcPr calcId='1' calcMode=\"manual\" refMode='A1' />"],
    ['<calcPr fullCalcOnLoad="1"/>', '<calcPr calcMode="manual" fullCalcOnLoad="1"/>'],
  ];
  for (const [was, now] of cases) {
    assert.equal(withMode(book(was), 'manual'), book(now));
    assert.equal(modeOf(book(now)), 'manual');
    assert.equal(modeOf(withMode(book(now), 'auto')), 'auto');
  }
  assert.equal(withMode(book('<calcPr calcId="1" calcMode="manual"/>'), 'auto'), book('<calcPr calcId="1"/>'));
});

test('a part without the element gains one where the file format wants it', () => {
  const named = '<x:workbook><x:sheets/><x:definedNames><x:definedName>A</x:definedName></x:definedNames></x:workbook>';
  const now = withMode(named, 'autoNoTable');
  assert.equal(now, named.replace('</x:workbook>', '<x:calcPr calcMode="autoNoTable"/></x:workbook>'));
  assert.equal(withoutMode(now), named);
  assert.equal(withMode(book(''), 'manual'), book('<calcPr calcMode="manual"/>'));
  assert.equal(withMode(named, 'auto'), named);
  assert.equal(modeOf(named), 'auto');
  assert.equal(withoutMode(book('<calcPr calcId="1" calcMode="manual"/>')), book('<calcPr calcId="1"/>'));
});

test('Excel is asked to work everything out, and nothing else of the part moves', () => {
  const cases: readonly (readonly [string, string])[] = [
    ['', '<calcPr fullCalcOnLoad="1"/>'],
    ['<calcPr/>', '<calcPr fullCalcOnLoad="1"/>'],
    ['<calcPr calcId="1" />', '<calcPr calcId="1" fullCalcOnLoad="1" />'],
    ['<calcPr fullCalcOnLoad="0" calcId="1"></calcPr>', '<calcPr fullCalcOnLoad="1" calcId="1"></calcPr>'],
    ['<calcPr fullCalcOnLoad="true"/>', '<calcPr fullCalcOnLoad="true"/>'],
  ];
  for (const [was, now] of cases) {
    assert.equal(askingForAnswers(book(was)), book(now));
    assert.equal(withoutAsking(book(now)), withoutAsking(book(was)));
  }
});
