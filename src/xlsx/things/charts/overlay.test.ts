import assert from 'node:assert/strict';
import { test } from 'node:test';
import { overlay } from './overlay.ts';

const place = (name: string, x: number, y: number): string =>
  `<cdr:${name}><cdr:x>${x}</cdr:x><cdr:y>${y}</cdr:y></cdr:${name}>`;
const anchor = (what: string): string =>
  `<cdr:relSizeAnchor>${place('from', 0.25, 0.1)}${place('to', 0.75, 0.5)}${what}</cdr:relSizeAnchor>`;
const RED = '<a:solidFill><a:srgbClr val="FF0000"/></a:solidFill>';
const said = (words: string, more = ''): string =>
  `<cdr:txBody><a:bodyPr lIns="0" tIns="0" rIns="0" bIns="0" anchor="ctr"/><a:p><a:pPr algn="ctr"/><a:r><a:rPr sz="1000"${more}/><a:t>${words}</a:t></a:r></a:p></cdr:txBody>`;

test('word boxes, plates and lines lie over the chart in shares of its size', () => {
  const form = (inside: string, words = ''): string =>
    anchor(`<cdr:sp><cdr:spPr><a:prstGeom prst="rect"/>${inside}</cdr:spPr>${words}</cdr:sp>`);
  const line = anchor(
    `<cdr:cxnSp><cdr:spPr><a:xfrm flipV="1"/><a:prstGeom prst="line"/><a:ln w="12700">${RED}</a:ln></cdr:spPr></cdr:cxnSp>`,
  );
  const items = overlay(
    `<c:userShapes>${form('', said('Sales', ' b="1"'))}${form(RED)}${line}</c:userShapes>`,
    null,
    200,
    100,
  );
  const box = { x: 50, y: 10, w: 100, h: 40 };
  assert.partialDeepStrictEqual(items, [
    { t: 'text', s: 'Sales', x: 100, y: 30, size: 10, bold: true, anchor: 'middle' },
    { t: 'rect', ...box, fill: '#FF0000', stroke: null },
    { t: 'line', x1: 50, y1: 50, x2: 150, y2: 10, stroke: '#FF0000', sw: 1 },
  ]);
  assert.equal(items.length, 3);
  assert.deepEqual(overlay('', null, 200, 100), []);
});
