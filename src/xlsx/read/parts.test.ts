import assert from 'node:assert/strict';
import { test } from 'node:test';
import { decodePart, encodePart } from './parts.ts';

const MAIN = 'http://schemas.openxmlformats.org/spreadsheetml/2006/main';

test('a part whose elements have a prefix is read without it, and goes back with it', () => {
  const others = 'xmlns:x14ac="a" xmlns:r="r"';
  const written = `<?xml version="1.0"?>\r\n<x:worksheet ${others} xmlns:x="${MAIN}"><x:sheetData /><x14:a>x:b &lt;x:c></x14:a></x:worksheet>`;
  const { text, encoding, exact } = decodePart(new TextEncoder().encode(written));
  assert.deepEqual(
    [text.slice(23), encoding, exact],
    [`<worksheet ${others} xmlns="${MAIN}"><sheetData /><x14:a>x:b &lt;x:c></x14:a></worksheet>`, 'utf-8 x', true],
  );
  const changed = text.replace('<sheetData />', '<sheetData><row r="1"/></sheetData>');
  assert.equal(
    new TextDecoder().decode(encodePart(changed, encoding)),
    written.replace('<x:sheetData />', '<x:sheetData><x:row r="1"/></x:sheetData>'),
  );
});

test('a part that would not come back with its prefix as it was is read as it stands', () => {
  const root = `<x:worksheet xmlns:x="${MAIN}">`;
  for (const written of [
    `${root}<!-- <x:row> --></x:worksheet>`,
    `${root}<own/></x:worksheet>`,
    `${root}<x:a xmlns:x="other"/></x:worksheet>`,
    `${root}<a:b xmlns="other"/></x:worksheet>`,
    '<x:wsDr xmlns:x="drawing"/>',
    `<worksheet xmlns="${MAIN}"/>`,
  ]) {
    const read = decodePart(new TextEncoder().encode(written));
    assert.deepEqual(read, { text: written, encoding: 'utf-8', exact: true });
  }
});
