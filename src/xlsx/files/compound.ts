/**
 * Compound files (MS-CFB): a small file system inside one file. A workbook locked with a password is one, and so is the
 * macro project of a workbook with macros.
 *
 * Sectors of 512 bytes (4,096 in version 4) are chained through a table, the FAT; streams under 4,096 bytes share one
 * stream of their own, cut into sectors of 64 bytes with a table of theirs. The reader answers a whole file or none. It
 * trusts no count and no link: whatever it follows is bounded by the file's own length.
 */
import type { CompoundEntry, CompoundFile, CompoundNode } from './types.ts';

const SIGNATURE = [0xd0, 0xcf, 0x11, 0xe0, 0xa1, 0xb1, 0x1a, 0xe1];
const SECTOR = 512;
const SECTOR_V4 = 4096;
const MINI = 64;
const CUTOFF = 4096;
const ENTRY = 128;
/** FAT sector numbers in the header; the rest stand in sectors of their own, the DIFAT. */
const IN_HEADER = 109;

const FREE = 0xffffffff;
const END = 0xfffffffe;
const FAT_SECTOR = 0xfffffffd;
const DIFAT_SECTOR = 0xfffffffc;
const NONE = 0xffffffff;

const STORAGE = 1;
const STREAM = 2;
const ROOT = 5;

export function isCompound(bytes: unknown): bytes is Uint8Array {
  return bytes instanceof Uint8Array && bytes.length >= SECTOR && SIGNATURE.every((byte, at) => bytes[at] === byte);
}

// ---------------------------------------------------------------- reading

/** The file, or null when it is no compound file or cannot be read whole. */
export function readCompound(bytes: unknown): CompoundFile | null {
  if (!isCompound(bytes)) return null;
  const header = new DataView(bytes.buffer, bytes.byteOffset, SECTOR);
  const size = 2 ** header.getUint16(30, true);
  if ((size !== SECTOR && size !== SECTOR_V4) || header.getUint16(32, true) !== Math.log2(MINI)) return null;
  const cutoff = header.getUint32(56, true) || CUTOFF;

  const sectors = sectorsOf(bytes, size);
  const fat = readFat(header, sectors, Math.ceil(bytes.length / size));
  if (fat === null) return null;
  const whole = (start: number) => {
    const chain = chainOf(start, fat);
    return chain && joined(chain, sectors);
  };

  const directory = whole(header.getUint32(48, true));
  const entries = directory && readEntries(directory);
  const root = entries?.[0];
  if (!entries || root?.type !== ROOT) return null;

  const rootChain = root.size === 0 ? [] : chainOf(root.start, fat);
  const miniStream = rootChain && joined(rootChain, sectors, root.size);
  const miniTable = header.getUint32(64, true) === 0 ? new Uint8Array(0) : whole(header.getUint32(60, true));
  if (!miniStream || !miniTable) return null;
  const miniFat = numbersIn(miniTable);
  const miniSectors: Sectors = {
    size: MINI,
    at: n => (n * MINI < miniStream.length ? slice(miniStream, n, MINI) : null),
  };

  // A sector belongs to one stream. Without this, a small file could hold endless streams over the same sectors.
  const owners = new Map<Uint32Array, Uint32Array>([fat, miniFat].map(table => [table, new Uint32Array(table.length)]));
  const ids = new Map(entries.map((entry, id) => [entry, id]));
  const streamOf = (entry: CompoundEntry): Uint8Array | null => {
    if (entry.type !== STREAM) return null;
    if (entry.size === 0) return new Uint8Array(0);
    const [table, from] = entry.size >= cutoff ? [fat, sectors] : [miniFat, miniSectors];
    const chain = chainOf(entry.start, table, { owners: owners.get(table)!, id: ids.get(entry) ?? 0 });
    return chain && joined(chain, from, entry.size);
  };

  let children: ReadonlyMap<CompoundEntry, readonly CompoundEntry[]> | null = null;
  const childrenOf = (entry: CompoundEntry) => (children ??= familiesOf(entries)).get(entry) ?? [];
  const streamNamed = (name: string): Uint8Array | null => {
    const found = childrenOf(root).find(entry => entry.type === STREAM && entry.name === name);
    return found === undefined ? null : streamOf(found);
  };
  return { entries, root, streamOf, childrenOf, streamNamed };
}

/** The sectors of a file or of the mini stream; null for one past the end. The last may be short. */
type Sectors = { readonly size: number; readonly at: (n: number) => Uint8Array | null };

function slice(bytes: Uint8Array, n: number, size: number): Uint8Array {
  return bytes.subarray(n * size, (n + 1) * size);
}

function sectorsOf(bytes: Uint8Array, size: number): Sectors {
  // The header takes the place of the first sector.
  return { size, at: n => ((n + 1) * size < bytes.length ? slice(bytes, n + 1, size) : null) };
}

function numbersIn(bytes: Uint8Array): Uint32Array {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.length);
  return Uint32Array.from({ length: bytes.length >> 2 }, (_, at) => view.getUint32(at * 4, true));
}

function readFat(header: DataView, sectors: Sectors, sectorCount: number): Uint32Array | null {
  const perSector = sectors.size >> 2;
  const wholeSector = (n: number) => {
    const sector = sectors.at(n);
    return sector?.length === sectors.size ? sector : null;
  };
  // Whatever the header says, entries for sectors past the file's end are of no use.
  const count = Math.min(header.getUint32(44, true), Math.ceil(sectorCount / perSector));
  const places: number[] = [];
  const take = (n: number) => {
    if (n !== FREE && places.length < count) places.push(n);
  };
  for (let at = 0; at < IN_HEADER; at++) take(header.getUint32(76 + at * 4, true));

  const met = new Set<number>();
  let next = header.getUint32(68, true);
  for (let left = header.getUint32(72, true); left > 0 && next !== END && next !== FREE; left--) {
    const sector = wholeSector(next);
    if (sector === null || met.has(next)) return null;
    met.add(next);
    const numbers = numbersIn(sector);
    numbers.subarray(0, -1).forEach(take);
    next = numbers.at(-1)!;
  }

  const fat = new Uint32Array(places.length * perSector);
  for (const [at, place] of places.entries()) {
    const sector = wholeSector(place);
    if (sector === null) return null;
    fat.set(numbersIn(sector), at * perSector);
  }
  return fat;
}

/**
 * The sectors from `start` on, or null for a broken chain: one that leaves its table, comes back to itself, or runs into
 * another stream's.
 */
function chainOf(
  start: number,
  table: Uint32Array,
  claim?: { readonly owners: Uint32Array; readonly id: number },
): number[] | null {
  const chain: number[] = [];
  for (let n = start; n !== END && n !== FREE; n = table[n]!) {
    // A chain longer than its table has met a sector twice.
    if (n >= table.length || chain.length >= table.length) return null;
    if (claim) {
      const owner = claim.owners[n]!;
      if (owner !== 0 && owner !== claim.id) return null;
      claim.owners[n] = claim.id;
    }
    chain.push(n);
  }
  return chain;
}

/** The chain's bytes, or its first `size`; null when a sector is missing or there are fewer. */
function joined(chain: readonly number[], sectors: Sectors, size?: number): Uint8Array | null {
  const length = size ?? chain.length * sectors.size;
  if (length > chain.length * sectors.size) return null;
  const bytes = new Uint8Array(length);
  let filled = 0;
  for (const n of chain) {
    const sector = sectors.at(n);
    if (sector === null) return null;
    const piece = sector.subarray(0, length - filled);
    bytes.set(piece, filled);
    filled += piece.length;
  }
  if (filled === length) return bytes;
  return size === undefined ? bytes.subarray(0, filled) : null;
}

function readEntries(directory: Uint8Array): CompoundEntry[] {
  const view = new DataView(directory.buffer, directory.byteOffset, directory.length);
  return Array.from({ length: Math.floor(directory.length / ENTRY) }, (_, id) => {
    const from = id * ENTRY;
    const units = (Math.min(view.getUint16(from + 64, true), 64) >> 1) - 1;
    let name = '';
    for (let at = 0; at < units; at++) name += String.fromCharCode(view.getUint16(from + at * 2, true));
    const link = (offset: number) => view.getUint32(from + offset, true);
    return {
      name,
      type: view.getUint8(from + 66),
      left: link(68),
      right: link(72),
      child: link(76),
      start: link(116),
      size: link(120),
    };
  });
}

/**
 * Every storage's children, its tree walked in order. Storages are taken from the root down, then whatever the root does
 * not reach; an entry met before ends its branch.
 */
function familiesOf(entries: readonly CompoundEntry[]): ReadonlyMap<CompoundEntry, readonly CompoundEntry[]> {
  const families = new Map<CompoundEntry, readonly CompoundEntry[]>();
  const met = new Set<number>();
  const list = (entry: CompoundEntry): CompoundEntry[] => {
    const children: CompoundEntry[] = [];
    // Not by recursion: one branch can chain every entry of the file.
    const above: number[] = [];
    for (let id = entry.child; ; ) {
      while (id < entries.length && !met.has(id)) {
        met.add(id);
        above.push(id);
        id = entries[id]!.left;
      }
      const top = above.pop();
      if (top === undefined) return children;
      children.push(entries[top]!);
      id = entries[top]!.right;
    }
  };
  for (const [id, first] of entries.entries()) {
    if (families.has(first) || (first.type !== STORAGE && first.type !== ROOT)) continue;
    met.add(id);
    const waiting = [first];
    for (let entry = waiting.pop(); entry !== undefined; entry = waiting.pop()) {
      const children = list(entry);
      families.set(entry, children);
      for (const child of children) if (child.type === STORAGE) waiting.push(child);
    }
  }
  return families;
}

// ---------------------------------------------------------------- writing

type Slot = {
  readonly node: CompoundNode;
  left: number;
  right: number;
  child: number;
  start: number;
  size: number;
};

/** The bytes of a version 3 compound file holding this tree; its top is the root storage. */
export function writeCompound(root: CompoundNode): Uint8Array {
  const slots = slotsOf(root);
  const streams = slots.filter(slot => slot.node.data !== undefined);
  const small = streams.filter(slot => slot.size > 0 && slot.size < CUTOFF);
  const large = streams.filter(slot => slot.size >= CUTOFF);

  const miniCount = small.reduce((count, { size }) => count + Math.ceil(size / MINI), 0);
  const inSectors = (length: number) => Math.ceil(length / SECTOR);
  const directory = inSectors(slots.length * ENTRY);
  const miniTable = inSectors(miniCount * 4);
  const miniStream = inSectors(miniCount * MINI);
  const data = large.reduce((count, { size }) => count + inSectors(size), directory + miniTable + miniStream);
  const { fat, difat } = tableSizes(data);

  const bytes = new Uint8Array((1 + fat + difat + data) * SECTOR);
  const view = new DataView(bytes.buffer);
  const put = (at: number, value: number) => view.setUint32(at, value, true);
  const sectorAt = (n: number) => (n + 1) * SECTOR;

  // The FAT lies first, in one run, so entry n of it stands at a place of its own.
  const fatAt = sectorAt(0);
  bytes.fill(0xff, fatAt, sectorAt(fat));
  let placed = 0;
  /** The first sector of the next run of so many, each naming the next in the FAT or carrying `mark`. */
  const place = (count: number, mark?: number): number => {
    if (count === 0) return END;
    const first = placed;
    placed += count;
    for (let n = first; n < placed; n++) put(fatAt + n * 4, mark ?? (n + 1 < placed ? n + 1 : END));
    return first;
  };
  place(fat, FAT_SECTOR);
  const difatStart = place(difat, DIFAT_SECTOR);
  const directoryStart = place(directory);
  const miniTableStart = place(miniTable);
  const miniStreamStart = place(miniStream);

  if (miniCount > 0) bytes.fill(0xff, sectorAt(miniTableStart), sectorAt(miniTableStart + miniTable));
  let mini = 0;
  for (const slot of small) {
    slot.start = mini;
    bytes.set(slot.node.data!, sectorAt(miniStreamStart) + mini * MINI);
    const end = mini + Math.ceil(slot.size / MINI);
    for (; mini < end; mini++) put(sectorAt(miniTableStart) + mini * 4, mini + 1 < end ? mini + 1 : END);
  }
  for (const slot of large) {
    slot.start = place(inSectors(slot.size));
    bytes.set(slot.node.data!, sectorAt(slot.start));
  }
  slots[0]!.start = miniStreamStart;
  slots[0]!.size = miniCount * MINI;

  bytes.set(SIGNATURE);
  for (const [at, value] of [
    [24, 0x003e],
    [26, 3],
    [28, 0xfffe],
    [30, 9],
    [32, 6],
  ] as const) {
    view.setUint16(at, value, true);
  }
  put(44, fat);
  put(48, directoryStart);
  put(56, CUTOFF);
  put(60, miniTableStart);
  put(64, miniTable);
  put(68, difatStart);
  put(72, difat);
  for (let n = 0; n < IN_HEADER; n++) put(76 + n * 4, n < fat ? n : FREE);
  const perSector = SECTOR / 4 - 1;
  for (let k = 0; k < difat; k++) {
    const at = sectorAt(difatStart + k);
    for (let slot = 0; slot < perSector; slot++) {
      const n = IN_HEADER + perSector * k + slot;
      put(at + slot * 4, n < fat ? n : FREE);
    }
    put(at + perSector * 4, k + 1 < difat ? difatStart + k + 1 : END);
  }

  const directoryAt = sectorAt(directoryStart);
  for (let id = 0; id < directory * (SECTOR / ENTRY); id++) {
    writeEntry(view, directoryAt + id * ENTRY, slots[id], id === 0);
  }
  return bytes;
}

/** How many sectors the FAT takes for so many of data, itself included, and the DIFAT that lists it. */
function tableSizes(data: number): { readonly fat: number; readonly difat: number } {
  for (let fat = Math.max(1, Math.floor(data / 128)); ; fat++) {
    const difat = Math.ceil(Math.max(0, fat - IN_HEADER) / 127);
    if (data + fat + difat <= fat * 128) return { fat, difat };
  }
}

/** Every node with its id as its place: a storage's children stand together, in order. */
function slotsOf(root: CompoundNode): Slot[] {
  const slot = (node: CompoundNode): Slot => ({
    node,
    left: NONE,
    right: NONE,
    child: NONE,
    start: END,
    size: node.data?.length ?? 0,
  });
  const slots = [slot(root)];
  const storages = [slots[0]!];
  for (let storage = storages.pop(); storage !== undefined; storage = storages.pop()) {
    const first = slots.length;
    const kids = (storage.node.kids ?? []).toSorted((a, b) => compareNames(a.name, b.name)).map(slot);
    for (const kid of kids) slots.push(kid);
    // The middle one on top, those before it on its left, those after it on its right.
    const tree = (from: number, to: number): number => {
      if (from > to) return NONE;
      const middle = Math.floor((from + to) / 2);
      kids[middle]!.left = tree(from, middle - 1);
      kids[middle]!.right = tree(middle + 1, to);
      return first + middle;
    };
    storage.child = tree(0, kids.length - 1);
    // Depth first, the first child's own before the second's.
    for (const kid of kids.toReversed()) if (kid.node.kids !== undefined) storages.push(kid);
  }
  return slots;
}

function writeEntry(view: DataView, at: number, slot: Slot | undefined, isRoot: boolean): void {
  view.setUint32(at + 68, slot?.left ?? NONE, true);
  view.setUint32(at + 72, slot?.right ?? NONE, true);
  view.setUint32(at + 76, slot?.child ?? NONE, true);
  if (slot === undefined) return;
  const { name } = slot.node;
  const units = Math.min(name.length, 32);
  for (let n = 0; n < units; n++) view.setUint16(at + n * 2, name.charCodeAt(n), true);
  view.setUint16(at + 64, Math.min((name.length + 1) * 2, 64), true);
  const isStorage = slot.node.kids !== undefined;
  view.setUint8(at + 66, isRoot ? ROOT : isStorage ? STORAGE : STREAM);
  // Black, as every entry of a balanced tree may be.
  view.setUint8(at + 67, 1);
  if (isStorage && !isRoot) return;
  view.setUint32(at + 116, slot.start, true);
  view.setUint32(at + 120, slot.size, true);
}

/** The order of siblings: the shorter name first, then by upper-cased units. */
export function compareNames(a: string, b: string): number {
  if (a.length !== b.length) return a.length - b.length;
  for (let at = 0; at < a.length; at++) {
    const difference = upperUnit(a, at) - upperUnit(b, at);
    if (difference !== 0) return difference;
  }
  return 0;
}

/** One unit upper-cased by Unicode's simple mapping, which never makes two characters of one. */
function upperUnit(text: string, at: number): number {
  const unit = text.charCodeAt(at);
  const upper = text[at]!.toUpperCase();
  if (upper.length === 1) return upper.charCodeAt(0);
  // Greek letters with an iota below have a capital of their own beside the long form.
  if (unit >= 0x1f80 && unit <= 0x1faf) return unit | 8;
  return unit === 0x1fb3 || unit === 0x1fc3 || unit === 0x1ff3 ? unit + 9 : unit;
}
