import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createPictures } from './pictures.ts';

test('a picture is found by the name it was given, as it is now, and only while its workbook is open', () => {
  const [book, other] = [{}, {}];
  const open = new Set([book, other]);
  const pictures = createPictures(owner => open.has(owner));
  let bytes = Uint8Array.of(1);
  const read = () => ({ type: 'image/png', bytes });
  const [path, another] = [pictures.offer(book, 'a', read), pictures.offer(book, 'b', read)];
  assert.match(path, /^\/picture\/[\da-f-]{36}$/);
  assert.notEqual(path, another);
  bytes = Uint8Array.of(2);
  assert.deepEqual(pictures.at(path), { type: 'image/png', bytes });
  for (const wrong of ['/picture/', `${path}/`, path.slice(1), path.toUpperCase()])
    assert.equal(pictures.at(wrong), null);
  open.delete(book);
  assert.equal(pictures.at(path), null);
  pictures.offer(other, 'a', read);
  open.add(book);
  assert.equal(pictures.at(path), null);
});

test('a picture asked for again keeps its name, and is read as it was asked for last', () => {
  const pictures = createPictures(() => true);
  const read = (byte: number) => () => ({ type: 'image/png', bytes: Uint8Array.of(byte) });
  const path = pictures.offer(pictures, 'a', read(1));
  assert.equal(pictures.offer(pictures, 'a', read(2)), path);
  assert.deepEqual(pictures.at(path)?.bytes, Uint8Array.of(2));
  assert.notEqual(pictures.offer({}, 'a', read(3)), path);
});
