/*
 * Builds archives in memory, changes chosen bytes, and holds the package to two promises: what it
 * opens it gives back byte for byte, and what it cannot keep whole it refuses with a code.
 * Ordinary samples come from `newArchive`, those with 64-bit fields from `wideArchive`, and damage
 * is laid on copies so that a sample can be used again. `refusal` serves cases whose code is known
 * beforehand, while `checkDamaged` accepts either outcome and can therefore be run over any byte.
 * The last test does the same to real workbooks.
 */
import assert from 'node:assert/strict';
import { describe, test } from 'node:test';
import { crc32 } from 'node:zlib';
import { spreadTest } from '../../test/shared.ts';
import { newArchive, OpcError, OpcPackage } from './package.ts';

const bytesOf = (text: string): Uint8Array => new TextEncoder().encode(text);
const textOf = (bytes: Uint8Array): string => new TextDecoder().decode(bytes);

/**
 * Three kinds of entry in one sample: 300 bytes that get deflated, six bytes that stay stored
 * because deflating would not make them shorter, and an empty one whose name is not plain ASCII.
 */
const small = (): Uint8Array =>
  newArchive([
    { name: 'one.xml', bytes: bytesOf('<one/>'.repeat(50)) },
    { name: 'two.xml', bytes: bytesOf('<two/>') },
    { name: 'three/ü.xml', bytes: new Uint8Array(0) },
  ]);

/** The code a file is refused with, or null when it opens. Anything but an `OpcError` fails the test. */
function refusal(bytes: Uint8Array): string | null {
  try {
    OpcPackage.open(bytes);
    return null;
  } catch (error) {
    assert.ok(error instanceof OpcError, String(error));
    assert.match(error.message, /\.$/);
    return error.code;
  }
}

/** The bytes with some of them written over. */
function patched(bytes: Uint8Array, at: number, ...values: readonly number[]): Uint8Array {
  const copy = bytes.slice();
  // A negative place counts from the end: -18 is byte 4 of the 22-byte end record when no comment
  // follows it.
  copy.set(values, at < 0 ? copy.length + at : at);
  return copy;
}

/**
 * Counts from 0, so `nth` 1 gives the second place where the mark stands; -1 when it is not there.
 */
const find = (bytes: Uint8Array, mark: string, nth = 0): number => {
  let at = Buffer.from(bytes).indexOf(mark);
  for (let n = 0; n < nth; n++) at = Buffer.from(bytes).indexOf(mark, at + 1);
  return at;
};

describe('a package', () => {
  test('is written as the bytes it was opened from until something changes', () => {
    const bytes = small();
    const opened = OpcPackage.open(bytes);
    assert.deepEqual(opened.names(), ['one.xml', 'two.xml', 'three/ü.xml']);
    // The first reader may get the very array the opening check inflated. The package lets go of
    // it at that moment, so the second read unpacks anew and must not see these zeros.
    opened.read('one.xml').fill(0);
    assert.equal(textOf(opened.read('one.xml')), '<one/>'.repeat(50), 'a reader got its own copy');
    // Adding and removing leaves the same entries in the same order, which is what `toBuffer`
    // compares; no flag remembers that something was touched in between.
    opened.add('four.xml', bytesOf('4'));
    opened.remove('four.xml');
    assert.deepEqual(opened.toBuffer(), bytes);
  });

  test('leaves the bytes it was opened from alone, also those of a file just read', () => {
    // A `Buffer` on purpose, since its `slice` shares memory. With two.xml stored and not
    // deflated, a read that did not copy would let the `fill` below reach these bytes.
    const bytes = Buffer.from(small());
    const opened = OpcPackage.open(bytes);
    opened.replace('one.xml', bytesOf('<longer than before/>'.repeat(9)));
    opened.toBuffer();
    opened.read('two.xml').fill(0);
    assert.deepEqual(new Uint8Array(bytes), small());
  });

  test('copies untouched entries as they lie and keeps replaced ones in their place', () => {
    const bytes = small();
    const opened = OpcPackage.open(bytes);
    opened.replace('two.xml', bytesOf('<deux/>'));
    opened.add('four.xml', bytesOf('<four/>'));
    opened.remove('three/ü.xml');
    const written = opened.toBuffer();
    const again = OpcPackage.open(written);
    assert.deepEqual(again.names(), ['one.xml', 'two.xml', 'four.xml']);
    assert.equal(textOf(again.read('two.xml')), '<deux/>');
    // The second local header begins where the first entry ends, so everything before it is
    // one.xml with its header, which must come out as it went in.
    const first = find(bytes, 'PK\x03\x04', 1);
    assert.deepEqual(written.subarray(0, first), bytes.subarray(0, first));
  });

  test('keeps the descriptor behind an entry that was written as a stream', () => {
    const plain = newArchive([
      { name: 'a', bytes: bytesOf('streamed') },
      { name: 'b', bytes: bytesOf('b') },
    ]);
    // The sample is turned into a streamed one by hand: 16 bytes go in behind the first entry, and
    // each offset that points past them grows by 16.
    const second = find(plain, 'PK\x03\x04', 1);
    const directory = find(plain, 'PK\x01\x02');
    const descriptor = new Uint8Array(16);
    descriptor.set(bytesOf('PK\x07\x08'));
    // Bytes 14 to 26 of a local header are the checksum and both lengths, which is just what a
    // descriptor repeats after its signature.
    descriptor.set(plain.subarray(14, 26), 4);
    const streamed = Buffer.concat([plain.subarray(0, second), descriptor, plain.subarray(second)]);
    // Bit 3 of the flags says that a descriptor follows. It has to be set in the local header and
    // in the directory alike, and the three numbers in the local header become zero.
    streamed[6] = 8;
    streamed.fill(0, 14, 26);
    streamed[directory + 16 + 8] = 8;
    streamed.writeUInt32LE(second + 16, find(plain, 'PK\x01\x02', 1) + 16 + 42);
    streamed.writeUInt32LE(directory + 16, streamed.length - 6);
    const opened = OpcPackage.open(streamed);
    // Without a change the opened bytes would simply be handed back; removing the other entry
    // forces a new archive, into which the first is copied with its descriptor.
    opened.remove('b');
    const written = opened.toBuffer();
    assert.deepEqual(written.subarray(0, second + 16), new Uint8Array(streamed.subarray(0, second + 16)));
    assert.equal(textOf(OpcPackage.open(written).read('a')), 'streamed');
  });

  test('may give an entry’s lengths where those of huge files stand, as some programs do for every entry', () => {
    const plain = newArchive([{ name: 'a.xml', bytes: bytesOf('<a/>') }]);
    const { length } = bytesOf('<a/>');
    // `size` is the unpacked length told in the local header's extra field, `length` the packed
    // one. The directory keeps the true numbers, so a `size` one too large makes the two disagree.
    const withLengths = (size: number): Uint8Array => {
      const extra = Buffer.alloc(20);
      extra.writeUInt16LE(1);
      extra.writeUInt16LE(16, 2);
      extra.writeBigUInt64LE(BigInt(size), 4);
      extra.writeBigUInt64LE(BigInt(length), 12);
      // The name ends at byte 35, 30 for the header and 5 for "a.xml", and the extra field belongs
      // right behind it. The directory then starts 20 bytes later, which the end record must say.
      const bytes = Buffer.concat([plain.subarray(0, 35), extra, plain.subarray(35)]);
      bytes.fill(0xff, 18, 26);
      bytes.writeUInt16LE(extra.length, 28);
      const end = bytes.length - 22;
      bytes.writeUInt32LE(bytes.readUInt32LE(end + 16) + extra.length, end + 16);
      return new Uint8Array(bytes);
    };
    const opened = OpcPackage.open(withLengths(length));
    assert.equal(textOf(opened.read('a.xml')), '<a/>');
    opened.add('b.xml', bytesOf('<b/>'));
    assert.equal(textOf(OpcPackage.open(opened.toBuffer()).read('a.xml')), '<a/>');
    assert.equal(refusal(withLengths(length + 1)), 'DAMAGED');
  });

  test('may be packed as huge archives are, which report generators do for every size', () => {
    const bytes = wideArchive({ 'a.xml': '<a/>', 'b.xml': '<b/>', 'c.xml': '<c/>' });
    const opened = OpcPackage.open(bytes);
    assert.deepEqual(opened.toBuffer(), bytes);
    opened.replace('a.xml', bytesOf('<longer/>'));
    const written = opened.toBuffer();
    assert.ok(find(written, 'PK\x06\x06') > 0, 'it goes on saying where its directory is in both ways');
    const again = OpcPackage.open(written);
    assert.deepEqual(
      again.names().map(name => textOf(again.read(name))),
      ['<longer/>', '<b/>', '<c/>'],
    );
    // Flips the lowest bit of each byte in turn, so that every field of the wide records is wrong
    // once.
    for (let at = 0; at < bytes.length; at++)
      checkDamaged(patched(bytes, at, (bytes[at] as number) ^ 1), partsOf(bytes));
  });

  test('has its parts by their names, however the archive spells them, and spells them right once it changes', () => {
    const entries = {
      ...{ '[content_types].xml': '1', '/_RELS/.rels': '2', 'xl\\Sheet1.xml': '3', 'xl\\_rels\\sheet1.xml.rels': '4' },
      'xl\\ü.xml': '5',
    };
    // The relationships of a sheet are expected under the sheet's own spelling: "sheet1.xml.rels"
    // becomes "Sheet1.xml.rels", because the part is called "Sheet1.xml".
    const names = ['[Content_Types].xml', '_rels/.rels', 'xl/Sheet1.xml', 'xl/_rels/Sheet1.xml.rels', 'xl/ü.xml'];
    const plain = newArchive(Object.entries(entries).map(([name, text]) => ({ name, bytes: bytesOf(text) })));
    // The wide archive sets no flag for UTF-8 names, unlike the plain one, yet "ü" has to be read
    // the same from both.
    for (const bytes of [plain, wideArchive(entries)]) {
      const opened = OpcPackage.open(bytes);
      assert.deepEqual(opened.names(), names);
      assert.deepEqual(opened.toBuffer(), bytes);
      // Spelling is put right only when an archive is written anew, so something has to change
      // first. The digits then show that each content stayed with its part and in its order.
      opened.add('new.xml', bytesOf('6'));
      const written = opened.toBuffer();
      const again = OpcPackage.open(written);
      assert.equal(
        again
          .names()
          .map(name => textOf(again.read(name)))
          .join(''),
        '123456',
      );
      assert.equal(find(written, 'xl\\'), -1);
    }
    // Two names to `newArchive`, which compares them as they are, but one name once the backslash
    // is read as a slash.
    const twice = newArchive(['a/b.xml', 'a\\b.xml'].map(name => ({ name, bytes: bytesOf(name) })));
    assert.equal(refusal(twice), 'DUPLICATE_ENTRY');
  });

  test('is refused before any part is read when it could not be written back, or could hurt', () => {
    const bytes = small();
    const central = find(bytes, 'PK\x01\x02');
    // `newArchive` throws on two equal names, so the second entry is renamed afterwards by turning
    // every byte "b" into "a", in its header and in the directory.
    const doubled = newArchive([
      { name: 'a.xml', bytes: bytesOf('1') },
      { name: 'b.xml', bytes: bytesOf('2') },
    ]).map(byte => (byte === 'b'.charCodeAt(0) ? 'a'.charCodeAt(0) : byte));
    // Nine MiB lies above the 8 MiB from which markup is suspect and below the 64 MiB for other
    // parts. Zeros shrink about a thousandfold, far past the ratio of 300, so the ending of the
    // name alone decides.
    const blank = (name: string) => newArchive([{ name, bytes: new Uint8Array(9 * 1024 * 1024) }]);
    // Packed as a picture is, and then said to be markup.
    const bomb = new Uint8Array(
      Buffer.from(Buffer.from(blank('a.bmp')).toString('latin1').replaceAll('a.bmp', 'a.xml'), 'latin1'),
    );
    // Offsets from `central` lie in the directory header of one.xml: 8 flags, 10 method, 16
    // checksum, 24 unpacked length. Writing 9 there turns 300 into 265, as only the low byte
    // changes. In the wide archive the last 98 bytes are records of 56, 20 and 22, so -66 is byte
    // 32 of the first, the total count of entries.
    const cases: readonly [string, Uint8Array, string][] = [
      ['an old compound file', ole(), 'OLE_COMPOUND_FILE'],
      ['nothing', new Uint8Array(0), 'NOT_A_PACKAGE'],
      ['a text', bytesOf('a,b,c\r\n'.repeat(20)), 'NOT_A_PACKAGE'],
      ['the first half', bytes.slice(0, bytes.length / 2), 'NOT_A_PACKAGE'],
      ['a length that is said to stand elsewhere', patched(bytes, central + 24, 255, 255, 255, 255), 'DAMAGED'],
      ['more files than a workbook has', patched(wideArchive({ a: '' }), -66, 255, 255), 'HUGE'],
      ['a split archive', patched(bytes, -18, 1), 'SPLIT'],
      ['an encrypted entry', patched(bytes, central + 8, 1), 'ENCRYPTED'],
      ['another compression', patched(bytes, central + 10, 12), 'UNKNOWN_COMPRESSION'],
      ['two entries of one name', doubled, 'DUPLICATE_ENTRY'],
      ['a wrong checksum', patched(bytes, central + 16, 1, 2, 3, 4), 'DAMAGED'],
      ['a wrong length', patched(bytes, central + 24, 9), 'DAMAGED'],
      ['a small file that unpacks to a huge one', bomb, 'TOO_LARGE'],
    ];
    for (const [name, file, code] of cases) assert.equal(refusal(file), code, name);
    assert.ok(OpcPackage.open(blank('picture.bmp')).has('picture.bmp'));
    // Written as markup from the start, the same zeros are packed with Huffman codes only. That
    // takes at least one bit for each byte, so they shrink eightfold at most and stay clear of the
    // limit.
    assert.equal(refusal(blank('a.xml')), null, 'what is written here opens here');
  });

  test('names a caller who asks for what is not there', () => {
    const opened = OpcPackage.open(small());
    // The pattern is matched against the error with its name, so this also asks for a plain
    // `Error`: a caller's mistake is not a refusal of the file.
    assert.throws(() => opened.read('none'), /^Error: package: none is not in the package$/);
    assert.throws(
      () => opened.add('one.xml', new Uint8Array(0)),
      /^Error: package: one\.xml is in the package already$/,
    );
  });
});

/**
 * Nothing but the first eight bytes is set, so these alone must lead to the code for a compound
 * file and not to NOT_A_PACKAGE.
 */
const ole = (): Uint8Array => patched(new Uint8Array(512), 0, 0xd0, 0xcf, 0x11, 0xe0, 0xa1, 0xb1, 0x1a, 0xe1);

/** A stored archive whose numbers stand in the fields made for huge ones, and nowhere else. */
function wideArchive(entries: Readonly<Record<string, string>>): Uint8Array {
  // Each value is written as 64 bits, low byte first, and then cut to its size. So `all` gives
  // 0xffff in a field of two bytes and 0xffffffff in one of four.
  const record = (...fields: readonly (readonly [size: 2 | 4 | 8, value: number])[]): Buffer =>
    Buffer.concat(
      fields.map(([size, value]) => {
        const field = Buffer.alloc(8);
        field.writeBigUInt64LE(BigInt(value));
        return field.subarray(0, size);
      }),
    );
  const all = 0xffffffff;
  const records: Buffer[] = [];
  const directory: Buffer[] = [];
  let at = 0;
  for (const [name, text] of Object.entries(entries)) {
    const content = Buffer.from(text);
    const { length } = content;
    // The run of fields that local and directory headers have in common, from the version needed
    // to the unpacked length. Both lengths are all ones, which sends the reader to the extra
    // field.
    const said = [
      [2, 45],
      [2, 0],
      [2, 0],
      [4, 0],
      [4, crc32(content)],
      [4, all],
      [4, all],
    ] as const;
    const size = Buffer.byteLength(name);
    // The name has to stand between the fixed 30 bytes and the extra field, so this record is cut
    // there when it is pushed. The extra field's 20 bytes are 4 of its own header and two lengths
    // of 8.
    const local = record(
      [4, 0x04034b50],
      ...said,
      [2, size],
      [2, 20],
      ...([
        [2, 1],
        [2, 16],
      ] as const),
    );
    records.push(
      local.subarray(0, 30),
      Buffer.from(name),
      local.subarray(30),
      record([8, length], [8, length]),
      content,
    );
    // Here the extra field has 28 bytes, since the place of the local header is moved into it too,
    // behind the two lengths.
    const central = record(
      [4, 0x02014b50],
      [2, 45],
      ...said,
      [2, size],
      [2, 28],
      [2, 0],
      [2, 0],
      [2, 0],
      [4, 0],
      [4, all],
    );
    directory.push(central, Buffer.from(name), record([2, 1], [2, 24], [8, length], [8, length], [8, at]));
    // Where the next local header will begin and, after the last round, where the directory does.
    at = Buffer.concat(records).length;
  }
  const { length } = Buffer.concat(directory);
  // Three pieces were pushed for each entry: header, name and extra field.
  const count = directory.length / 3;
  // The record has 56 bytes, and its length field leaves out the first 12, hence 44. The
  // directory's length and start complete it when all is joined below.
  const wide = [
    [4, 0x06064b50],
    [8, 44],
    [2, 45],
    [2, 45],
    [4, 0],
    [4, 0],
    [8, count],
    [8, count],
  ] as const;
  // Points at the wide end record, which follows directly on the directory.
  const locator = [
    [4, 0x07064b50],
    [4, 0],
    [8, at + length],
    [4, 1],
  ] as const;
  const end = [
    [4, 0x06054b50],
    [4, 0],
    [2, all],
    [2, all],
    [4, all],
    [4, all],
    [2, 0],
  ] as const;
  return new Uint8Array(
    Buffer.concat([...records, ...directory, record(...wide, [8, length], [8, at], ...locator, ...end)]),
  );
}

/** Opens a damaged copy: refused, or every part it hands over is whole and it is written back as it is. */
function checkDamaged(bytes: Uint8Array, parts: ReadonlyMap<string, string>): boolean {
  let opened: OpcPackage;
  try {
    opened = OpcPackage.open(bytes);
  } catch (error) {
    assert.ok(error instanceof OpcError, String(error));
    return false;
  }
  for (const name of opened.names()) {
    const part = parts.get(name);
    // Damage may have changed a name, and then there is nothing to compare with; a part still
    // found under its old name must have its old content. Latin-1 makes one character of each
    // byte, so equal texts mean equal bytes.
    if (part !== undefined) assert.equal(Buffer.from(opened.read(name)).toString('latin1'), part);
  }
  assert.ok(Buffer.compare(opened.toBuffer(), bytes) === 0);
  return true;
}

const partsOf = (bytes: Uint8Array): ReadonlyMap<string, string> => {
  const opened = OpcPackage.open(bytes);
  return new Map(opened.names().map(name => [name, Buffer.from(opened.read(name)).toString('latin1')]));
};

test('a text handed over as a package is opened is its entry’s until that is replaced', () => {
  const pkg = OpcPackage.open(
    newArchive([
      { name: 'a.xml', bytes: bytesOf('<a/>') },
      { name: 'b.xml', bytes: bytesOf('<b/>') },
    ]),
    undefined,
    new Map([['a.xml', '<a/>']]),
  );
  // b.xml was not handed over as text, so it has none, though its bytes can be read as ever.
  assert.deepEqual([pkg.text('a.xml'), pkg.text('b.xml'), textOf(pkg.read('a.xml'))], ['<a/>', null, '<a/>']);
  pkg.replace('a.xml', bytesOf('<c/>'));
  assert.equal(pkg.text('a.xml'), null);
});

test('no damage to a package gets past the opening', () => {
  const bytes = small();
  const parts = partsOf(bytes);
  for (let at = 0; at < bytes.length; at++) {
    for (const bit of [1, 8, 0x80, 0xff]) checkDamaged(patched(bytes, at, (bytes[at] as number) ^ bit), parts);
    // The end record lies at the very end, so no shorter beginning of the archive may open, not
    // even one that lacks a single byte.
    assert.equal(checkDamaged(bytes.slice(0, at), parts), false);
  }
});

spreadTest(
  'real workbooks open, are written back unchanged, and survive thousands of changed bytes and cuts',
  files => {
    // The same sequence at every run, so that a failure can be looked at again.
    let seed = 12345;
    // The mask keeps the seed from going negative, so the result lies between 0 and `below` - 1
    // and can serve as an index.
    const random = (below: number): number => {
      seed = (Math.imul(seed, 1103515245) + 12345) & 0x7fffffff;
      return seed % below;
    };
    for (const file of files) {
      const bytes = file.read();
      const opened = OpcPackage.open(bytes);
      assert.ok(Buffer.compare(opened.toBuffer(), bytes) === 0, file.name);
      const first = opened.names()[0] as string;
      const before = partsOf(bytes);
      // The content is the same but the entry counts as new, so the archive is really written
      // again, with all the others copied.
      opened.replace(first, opened.read(first));
      assert.deepEqual(partsOf(opened.toBuffer()), before, file.name);
      if (bytes.length > 40_000) continue;
      for (let n = 0; n < 20; n++) {
        // The value drawn may be the one already there. That does no harm, as `checkDamaged` also
        // accepts a package that opens whole.
        checkDamaged(patched(bytes, random(bytes.length), random(256)), before);
        // The directory and its end are where a change does most.
        checkDamaged(patched(bytes, bytes.length - 1 - random(Math.min(2000, bytes.length)), random(256)), before);
        checkDamaged(bytes.slice(0, random(bytes.length)), before);
      }
    }
  },
);
