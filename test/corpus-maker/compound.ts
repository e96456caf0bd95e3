/**
 * Compound files (MS-CFB) of 512-byte sectors: what a locked workbook and a macro project are kept in. Streams under 4 KB
 * share one stream of their own, in pieces of 64 bytes.
 */

/** A stream has bytes, a storage what is in it. */
export type Node = { readonly name: string; readonly bytes?: Uint8Array; readonly holds?: readonly Node[] };

const SECTOR = 512;
const SMALL = 64;
const CUTOFF = 4096;
/**
 * Ends a chain of sectors, and is also the start given for a stream with no bytes.
 */
const END = 0xfffffffe;
/**
 * Marks an unused place in a table, and in a directory record the lack of a sibling or child.
 */
const FREE = 0xffffffff;
const TABLE = 0xfffffffd;

const numbers = (values: readonly number[]): Buffer => {
  const bytes = Buffer.alloc(values.length * 4);
  for (const [at, value] of values.entries()) bytes.writeUInt32LE(value, at * 4);
  return bytes;
};

/**
 * The outer remainder keeps a full length as it is: at a size of 512, 512 bytes gain nothing and
 * 513 gain 511.
 */
const whole = (bytes: Uint8Array, size: number, fill = 0): Buffer =>
  Buffer.concat([bytes, Buffer.alloc((size - (bytes.length % size)) % size, fill)]);

/** Names stand by their length, then by their letters. */
const inOrder = (nodes: readonly Node[]): readonly Node[] =>
  nodes.toSorted((a, b) => a.name.length - b.name.length || (a.name.toUpperCase() < b.name.toUpperCase() ? -1 : 1));

type Entry = { readonly node: Node; readonly kind: number; next: number; first: number };

/** Every node before those in it; each row of siblings hangs on the first, one on the next. */
function listed(root: readonly Node[]): Entry[] {
  const entries: Entry[] = [{ node: { name: 'Root Entry', holds: root }, kind: 5, next: FREE, first: FREE }];
  const hang = (owner: Entry): void => {
    // A storage's contents are pushed before its next sibling, so siblings need not be neighbours:
    // a storage at 1 holding one stream puts that at 2 and its sibling at 3. Hence the kept
    // places.
    const places = inOrder(owner.node.holds ?? []).map(node => {
      const entry = { node, kind: node.holds ? 1 : 2, next: FREE, first: FREE };
      const place = entries.push(entry) - 1;
      if (node.holds) hang(entry);
      return place;
    });
    owner.first = places[0] ?? FREE;
    for (const [at, place] of places.entries()) entries[place]!.next = places[at + 1] ?? FREE;
  };
  hang(entries[0]!);
  return entries;
}

export function compoundFile(holds: readonly Node[]): Uint8Array {
  const entries = listed(holds);
  const sectors: Buffer[] = [];
  const chains: number[] = [];
  /** Keeps bytes in sectors of their own; answers the first. */
  const keep = (bytes: Uint8Array): number => {
    if (bytes.length === 0) return END;
    const first = chains.length;
    const kept = whole(bytes, SECTOR);
    sectors.push(kept);
    // Entry n of the chains speaks of sector n, so both lists must grow together. Two sectors kept
    // from place 3 on push 4, then END.
    for (let left = kept.length / SECTOR; left > 0; left--) chains.push(left > 1 ? chains.length + 1 : END);
    return first;
  };

  const small: Buffer[] = [];
  const smallChains: number[] = [];
  const starts = entries.map(({ node: { bytes } }) => {
    if (bytes === undefined || bytes.length === 0) return bytes === undefined ? 0 : END;
    if (bytes.length >= CUTOFF) return keep(bytes);
    const first = smallChains.length;
    const kept = whole(bytes, SMALL);
    small.push(kept);
    for (let left = kept.length / SMALL; left > 0; left--) smallChains.push(left > 1 ? smallChains.length + 1 : END);
    return first;
  });
  const shared = Buffer.concat(small);
  // The root's start is that of the shared stream, known only once every small stream has been
  // gathered.
  starts[0] = keep(shared);
  const smallTable = whole(numbers(smallChains), SECTOR, 0xff);
  const smallStart = keep(smallTable);

  const records = entries.map(({ node: { name, bytes }, kind, next, first }, at) => {
    const record = Buffer.alloc(128);
    record.write(name, 0, 'utf16le');
    // The length is in bytes and counts a closing zero: "Root Entry" gives 22. A name may have 31
    // UTF-16 units at most, as its field ends at byte 64.
    record.writeUInt16LE((name.length + 1) * 2, 64);
    record[66] = kind;
    // Black.
    record[67] = 1;
    numbers([FREE, next, first]).copy(record, 68);
    record.writeUInt32LE(starts[at]!, 116);
    record.writeUInt32LE(at === 0 ? shared.length : (bytes?.length ?? 0), 120);
    return record;
  });
  const none = Buffer.alloc(128);
  numbers([FREE, FREE, FREE]).copy(none, 68);
  while (records.length % (SECTOR / 128) !== 0) records.push(none);
  const directory = keep(Buffer.concat(records));

  let tables = 1;
  // The table must list its own sectors too: 127 chained sectors fit one table sector of 128
  // entries, but 128 need two.
  while (tables * (SECTOR / 4) < chains.length + tables) tables++;
  // The header has room for 109 table places, (512 - 76) / 4.
  if (tables > 109) throw new Error('corpus-maker: a compound file of more than 7 MB');
  const firstTable = chains.length;
  // No sector may be kept after this, since the table sectors stand last in the file.
  for (let at = 0; at < tables; at++) chains.push(TABLE);

  const header = Buffer.alloc(SECTOR, 0xff);
  header.fill(0, 0, 76);
  header.write('d0cf11e0a1b11ae1', 0, 'hex');
  header.write('3e000300feff09000600', 24, 'hex');
  const smallSectors = smallTable.length / SECTOR;
  numbers([tables, directory, 0, CUTOFF, smallStart, smallSectors, END, 0]).copy(header, 44);
  numbers(Array.from({ length: tables }, (_, at) => firstTable + at)).copy(header, 76);
  return Buffer.concat([header, ...sectors, whole(numbers(chains), SECTOR, 0xff)]);
}
