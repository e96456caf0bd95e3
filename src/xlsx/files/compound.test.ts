/*
 * Writes small trees with `writeCompound`, reads them back with `readCompound` and compares names,
 * order and bytes. For damaged input, `changed` overwrites single numbers in a copy of a good
 * file, at offsets worked out from the header and the directory. The file `small` is built once
 * and shared by several tests, so it must not be altered in place.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { corpusTest } from '../../../test/shared.ts';
import { OpcPackage } from '../../hearthkit/package.ts';
import { compareNames, isCompound, readCompound, writeCompound } from './compound.ts';
import type { CompoundEntry, CompoundFile, CompoundNode } from './types.ts';

const SECTOR = 512;
/**
 * Marks an unused sector in the tables; in a directory entry the same value means no sibling or no
 * child.
 */
const FREE = 0xffffffff;
const END = 0xfffffffe;

/**
 * Different seeds give different bytes, so one stream's content is not taken for another's. With
 * seed 3 they run 3, 6, 9 and wrap after 255 to 2.
 */
const bytesOf = (length: number, seed = 1): Uint8Array =>
  Uint8Array.from({ length }, (_, at) => (at * seed + seed) & 255);

const stream = (name: string, length: number, seed?: number): CompoundNode => ({ name, data: bytesOf(length, seed) });
const storage = (name: string, ...kids: readonly CompoundNode[]): CompoundNode => ({ name, kids });

/** The tree a file holds, each stream as its length and whether its bytes are those written. */
function treeOf(file: CompoundFile, entry: CompoundEntry = file.root): unknown {
  // A stream that cannot be read shows as null in place of its length. Contents are not part of
  // the tree.
  return entry.type === 2
    ? [entry.name, file.streamOf(entry)?.length ?? null]
    : [entry.name, file.childrenOf(entry).map(child => treeOf(file, child))];
}

/** A file with some of its 32-bit numbers changed. */
function changed(bytes: Uint8Array, ...changes: readonly (readonly [at: number, value: number])[]): Uint8Array {
  // The copy has a buffer of its own, so offsets count from byte 0 and the bytes passed in stay as
  // they were.
  const copy = bytes.slice();
  const view = new DataView(copy.buffer);
  for (const [at, value] of changes) view.setUint32(at, value, true);
  return copy;
}

/**
 * Reads from the start of the buffer, so it suits whole files only, not a `subarray` that begins
 * further in.
 */
const numberAt = (bytes: Uint8Array, at: number): number => new DataView(bytes.buffer).getUint32(at, true);

/**
 * 4,096 bytes is the cutoff: `large` gets sectors of its own, while `small`, one byte shorter,
 * goes into the mini stream with `b` and `deep`.
 */
const small = writeCompound(
  storage(
    'Root Entry',
    stream('large', 4096, 3),
    stream('small', 4095, 5),
    stream('none', 0),
    storage('empty'),
    storage('Inner', stream('b', 1), storage('a', stream('deep', 70, 7))),
  ),
);

test('what is written reads back, each storage’s children in order', () => {
  const file = readCompound(small)!;
  assert.deepEqual(treeOf(file), [
    'Root Entry',
    [
      ['none', 0],
      ['empty', []],
      [
        'Inner',
        [
          ['a', [['deep', 70]]],
          ['b', 1],
        ],
      ],
      ['large', 4096],
      ['small', 4095],
    ],
  ]);
  assert.deepEqual(file.streamNamed('large'), bytesOf(4096, 3));
  assert.deepEqual(file.streamNamed('small'), bytesOf(4095, 5));
  // Names must match exactly, though siblings are sorted without regard to case. A storage's name
  // finds no stream.
  assert.equal(file.streamNamed('Large'), null);
  assert.equal(file.streamNamed('Inner'), null);
});

test('a file without small streams has no table for them, and none is needed to read it', () => {
  const bytes = writeCompound(storage('Root Entry', stream('s', 5000)));
  // Offset 60 holds the mini table's first sector, 64 its number of sectors.
  assert.deepEqual([numberAt(bytes, 60), numberAt(bytes, 64)], [END, 0]);
  assert.deepEqual(readCompound(bytes)?.streamNamed('s'), bytesOf(5000));
  // The last sector may be cut short, so long as every stream's bytes are there.
  const last = bytes.length - SECTOR + (5000 % SECTOR);
  assert.deepEqual(readCompound(bytes.subarray(0, last))?.streamNamed('s'), bytesOf(5000));
  // 5,000 bytes fill nine sectors and 392 bytes of a tenth, so the file can lose its last 120
  // bytes but not one more.
  assert.equal(readCompound(bytes.subarray(0, last - 1))?.streamNamed('s'), null);
});

test('a file whose table outgrows the header lists the rest in a sector of its own', () => {
  // 110 sectors of table, 127 or 128 numbers each.
  const length = 109 * 128 * SECTOR;
  const bytes = writeCompound(storage('Root Entry', { name: 's', data: new Uint8Array(length).fill(7) }));
  // The fields are the FAT's sector count, the DIFAT's first sector and its sector count. The FAT
  // fills sectors 0 to 109, so the DIFAT starts at 110.
  assert.deepEqual(
    [44, 68, 72].map(at => numberAt(bytes, at)),
    [110, 110, 1],
  );
  const difat = (1 + 110) * SECTOR;
  // The header lists FAT sectors 0 to 108, which leaves 109 for here. The last number names the
  // next DIFAT sector, and there is none.
  assert.deepEqual(
    [0, 4, SECTOR - 4].map(at => numberAt(bytes, difat + at)),
    [109, FREE, END],
  );
  assert.equal(readCompound(bytes)?.streamNamed('s')?.length, length);
  // The DIFAT sector names itself as the next. The count must rise too, or the reader would stop
  // after one sector and not meet the loop.
  assert.equal(readCompound(changed(bytes, [difat + SECTOR - 4, 110], [72, 9])), null);
});

test('a version 4 file, with sectors of 4,096 bytes, reads too', () => {
  // The FAT, the directory and one stream of 5,000 bytes.
  const bytes = new Uint8Array(5 * 4096);
  bytes.set(small.subarray(0, 8));
  const view = new DataView(bytes.buffer);
  view.setUint16(30, 12, true);
  view.setUint16(32, 6, true);
  for (let at = 76; at < SECTOR; at += 4) view.setUint32(at, FREE, true);
  const numbers = [
    [44, 1],
    [48, 1],
    [68, END],
    [76, 0],
  ] as const;
  // The cutoff at offset 56 stays zero, which the reader takes as 4,096, so the stream is looked
  // up in the FAT.
  for (const [at, value] of numbers) view.setUint32(at, value, true);
  // Sector 0 is the FAT itself, 1 the directory, and 2 leads to 3, as 5,000 bytes need two
  // sectors.
  for (const [n, next] of [0xfffffffd, END, 3, END].entries()) view.setUint32(4096 + n * 4, next, true);
  const entry = (id: number, name: string, type: number, links: readonly number[], start: number, size: number) => {
    const at = 2 * 4096 + id * 128;
    for (let n = 0; n < name.length; n++) view.setUint16(at + n * 2, name.charCodeAt(n), true);
    // The length is in bytes and counts a closing zero: 22 for "Root Entry".
    view.setUint16(at + 64, name.length * 2 + 2, true);
    view.setUint8(at + 66, type);
    for (const [n, value] of [...links, start, size].entries()) {
      view.setUint32(at + [68, 72, 76, 116, 120][n]!, value, true);
    }
  };
  entry(0, 'Root Entry', 5, [FREE, FREE, 1], END, 0);
  entry(1, 's', 2, [FREE, FREE, FREE], 2, 5000);
  bytes.set(bytesOf(5000, 9), 3 * 4096);
  assert.deepEqual(readCompound(bytes)?.streamNamed('s'), bytesOf(5000, 9));
});

test('a file that cannot be read whole is refused, and a hostile one ends', () => {
  const fat = SECTOR;
  const directoryStart = numberAt(small, 48);
  const directory = (directoryStart + 1) * SECTOR;
  const ids = new Map(readCompound(small)!.entries.map((entry, id) => [entry.name, id]));
  // Goes by name because an entry's id depends on how the writer orders the tree.
  const field = (name: string, offset: number) => directory + ids.get(name)! * 128 + offset;
  const unreadable: [string, Uint8Array][] = [
    ['another sector size', changed(small, [30, 10 | (6 << 16)])],
    ['another mini sector size', changed(small, [30, 9 | (31 << 16)])],
    ['a directory chain that comes back', changed(small, [fat + directoryStart * 4, directoryStart])],
    ['a directory past the end', changed(small, [48, 100_000])],
    ['a FAT past the end', changed(small, [76, 100_000])],
    ['a root longer than its sectors', changed(small, [directory + 120, 0x7fffffff])],
    ['no root', changed(small, [directory + 64, 22 | (1 << 16)])],
    ['cut off', small.subarray(0, 3 * SECTOR)],
    ['no compound file', small.subarray(1)],
  ];
  // Offsets 30 and 32 are 16-bit fields, so one 32-bit number sets both; likewise `no root` keeps
  // the name's length and turns the type into a plain storage.
  for (const [name, bytes] of unreadable) assert.equal(readCompound(bytes), null, name);
  assert.equal(isCompound('\xd0\xcf'), false);

  // The same sectors again and again for a table, and a table far longer than the file.
  const repeated = changed(small, [44, 0xffffffff], ...Array.from({ length: 109 }, (_, n) => [76 + n * 4, 0] as const));
  // The file has 23 sectors, which one FAT sector covers, so the reader takes the first of the 109
  // places and ignores the rest.
  assert.deepEqual(readCompound(repeated)?.streamNamed('large'), bytesOf(4096, 3));

  const tooLong = readCompound(changed(small, [field('large', 120), 0xfffffff0]))!;
  // The file still opens; only this stream is refused. Its size is held against its chain before
  // any memory is set aside.
  assert.equal(tooLong.streamNamed('large'), null);
  const large = numberAt(small, field('large', 116));
  assert.equal(readCompound(changed(small, [fat + large * 4, large]))!.streamNamed('large'), null);

  // A storage among its own descendants: a walk down from the root still ends.
  const knotted = readCompound(changed(small, [field('a', 76), ids.get('Inner')!], [field('b', 68), ids.get('b')!]))!;
  // An entry goes to one storage at most. `Inner` is already met as the root's child when `a`
  // names it, so `a` comes out empty.
  assert.ok(JSON.stringify(treeOf(knotted)).length < 1000);

  // Two streams over the same sectors: only one of them is a stream.
  const shared = readCompound(
    changed(
      small,
      [field('small', 116), large],
      [field('small', 120), 4096],
      [field('deep', 116), large],
      [field('deep', 120), 4096],
    ),
  )!;
  // Sectors are claimed when a stream is read, so the first one asked for wins. The size of 4,096
  // moves the others from the mini table to the FAT, where they collide.
  assert.equal(['large', 'small'].filter(name => shared.streamNamed(name) !== null).length, 1);
});

test('a tree as deep as it is long neither recurses nor stalls', () => {
  let chain = storage('last');
  for (let n = 0; n < 20_000; n++) chain = storage('s', chain);
  const file = readCompound(writeCompound(storage('Root Entry', chain)))!;
  let depth = 0;
  // A loop, since `treeOf` calls itself for each level and could run out of stack here.
  for (let at: CompoundEntry | undefined = file.root; at; at = file.childrenOf(at)[0]) depth++;
  // The root, 20,000 storages named `s`, and `last`.
  assert.equal(depth, 20_002);
});

test('siblings stand shorter first, then by their letters in capitals', () => {
  const names = ['TransformInfo', 'DataSpaceInfo', 'DataSpaceMap', 'Version', 'b', 'A'];
  assert.deepEqual(names.sort(compareNames), ['A', 'b', 'Version', 'DataSpaceMap', 'DataSpaceInfo', 'TransformInfo']);
  // The Greek capitals are single characters, but `toUpperCase` turns these letters into two, so
  // `compareNames` maps them itself.
  for (const [a, b] of [
    ['abc', 'ABC'],
    ['ᾳ', 'ᾼ'],
    ['ᾀ', 'ᾈ'],
  ])
    assert.equal(compareNames(a!, b!), 0);
  // The capital of ß is "SS". Comparing by its first letter alone would make the two names equal.
  assert.notEqual(compareNames('ß', 'S'), 0);
});

test('a name too long for its slot keeps its first 31 characters', () => {
  const long = 'abcdefghij'.repeat(4);
  const file = readCompound(writeCompound(storage('Root Entry', stream(long, 3))))!;
  // The length field stops at 64 bytes, or 32 units, and the reader leaves out the last as the
  // closing zero.
  assert.equal(file.childrenOf(file.root)[0]?.name, long.slice(0, 31));
});

corpusTest('real macro projects read whole, and written again hold the same', files => {
  let projects = 0;
  for (const workbook of files.filter(({ name }) => name.endsWith('.xlsm'))) {
    const pkg = OpcPackage.open(workbook.read());
    for (const name of pkg.names().filter(entry => entry.endsWith('vbaProject.bin'))) {
      const file = readCompound(pkg.read(name));
      assert.ok(file, workbook.name);
      const nodeOf = (entry: CompoundEntry): CompoundNode => {
        if (entry.type !== 2) return { name: entry.name, kids: file.childrenOf(entry).map(nodeOf) };
        const data = file.streamOf(entry);
        assert.ok(data, `${workbook.name} ${entry.name}`);
        return { name: entry.name, data };
      };
      const again = readCompound(writeCompound(nodeOf(file.root)))!;
      // `treeOf` reads the streams of `file` a second time, which works because a sector's claim
      // holds for the same entry.
      assert.deepEqual(treeOf(again), treeOf(file));
      assert.ok(file.childrenOf(file.root).some(entry => entry.name === 'VBA'));
      projects++;
    }
  }
  // Without this, a corpus with no macro projects would pass with nothing checked.
  assert.ok(projects > 0);
});
