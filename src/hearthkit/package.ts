/**
 * A ZIP package whose entries are copied, not made again. What was not touched is written back as the compressed
 * bytes it arrived as, headers included, and a package that nobody changed is written as the very bytes it was opened
 * from.
 *
 * So a package is only opened when that can be promised. Everything is checked before the first part is handed over:
 * forms this cannot write, directories and headers that disagree, contents that do not match their length or checksum,
 * and sizes made to exhaust the machine. Each has its own sentence.
 */
import { constants, crc32, deflateRawSync, inflateRawSync, type ZlibOptions } from 'node:zlib';
import {
  CENTRAL,
  DEFLATED,
  type DirectoryPlace,
  ELSEWHERE,
  END,
  LOCAL,
  type OpenedEntry,
  readDirectory,
  refuse,
  STORED,
  type Tail,
  viewOf,
  WIDE_END,
  WIDE_END_SIZE,
  WIDE_LOCATOR,
  WIDE_LOCATOR_SIZE,
} from './archive.ts';

export { OpcError } from './archive.ts';

const MIB = 1024 * 1024;
/** A part longer than this could not be held as one text. */
const MAX_PART = 511 * MIB;
const MAX_TOTAL = 2048 * MIB;
/** Deflate cannot shrink further than this, whatever the content. */
const MOST_SHRUNK = 1040;
/**
 * Markup shrinks thirtyfold, rarely a hundredfold; past this a large part was made to hurt, and so was a package that is
 * large in all. An empty picture shrinks as much, but it is not read element by element.
 */
const SUSPECT_RATIO = 300;
const SUSPECT_FROM = 64 * MIB;
const SUSPECT_MARKUP_FROM = 8 * MIB;
const SUSPECT_TOTAL_FROM = 256 * MIB;
/** From here on markup written new stays clear of that ratio: many such parts could make a large package. */
const LOOSE_MARKUP_FROM = MIB;
/** How much of what the opening check inflated is kept for whoever reads it next. */
const KEEP_AT_MOST = 256 * MIB;

const isMarkup = (name: string): boolean => /\.(?:xml|rels|vml)$/i.test(name);

/** 1 January 1980, the time Excel gives every entry. */
const NO_DATE = 0x0021;

/** An entry written new, with the date of the one it replaces. */
type FreshEntry = {
  readonly kind: 'fresh';
  readonly name: string;
  readonly bytes: Uint8Array;
  readonly time: number;
  readonly date: number;
};

type Entry = OpenedEntry | FreshEntry;

type Visit = (name: string, content: Uint8Array) => void;

const NO_TEXTS: ReadonlyMap<string, string> = new Map();

export class OpcPackage {
  readonly #bytes: Uint8Array;
  readonly #opened: readonly Entry[];
  #entries: Map<string, Entry>;
  readonly #tail: Tail;
  /**
   * Contents that the opening check inflated, each for its first reader. Held weakly: whoever reads right after the
   * opening is spared a second inflation, and what nobody reads costs no memory.
   */
  readonly #inflated: Map<Entry, WeakRef<Uint8Array>>;
  /** Contents as texts, which whoever made the package still had. */
  readonly #texts: ReadonlyMap<string, string>;

  private constructor(
    bytes: Uint8Array,
    entries: readonly Entry[],
    tail: Tail,
    inflated: Map<Entry, WeakRef<Uint8Array>>,
    texts: ReadonlyMap<string, string> = NO_TEXTS,
  ) {
    this.#texts = texts;
    this.#bytes = bytes;
    this.#opened = entries;
    this.#entries = new Map(entries.map(entry => [entry.name, entry]));
    this.#tail = tail;
    this.#inflated = inflated;
  }

  /**
   * Opens a package or throws an `OpcError`. The bytes are kept, not copied, and must not change afterwards. What lies
   * in `known`, an opened package, as the same compressed bytes was checked when that was opened and is not inflated
   * again, and neither is an entry of a package just made here, of which `texts` has the content. `look` is shown the
   * content of every other entry, and may throw a refusal of its own.
   */
  static open(
    bytes: Uint8Array,
    known?: OpcPackage,
    texts: ReadonlyMap<string, string> = NO_TEXTS,
    look?: Visit,
  ): OpcPackage {
    if (known !== undefined && known.#bytes === bytes) {
      return new OpcPackage(bytes, known.#opened, known.#tail, known.#inflated, known.#texts);
    }
    const { entries, tail } = readDirectory(bytes);
    const others = new Map((known === undefined ? [] : known.#opened).map(entry => [entry.name, entry]));
    const isKnown = (entry: OpenedEntry): boolean =>
      texts.has(entry.name) || (known !== undefined && samePacked(entry, bytes, others.get(entry.name), known.#bytes));
    return new OpcPackage(bytes, entries, tail, checkContents(bytes, entries, isKnown, look), texts);
  }

  has(name: string): boolean {
    return this.#entries.has(name);
  }

  /** A copy of the entry's content. */
  read(name: string): Uint8Array {
    const entry = this.#entry(name);
    if (entry.kind === 'fresh') return copyOf(entry.bytes);
    const kept = this.#inflated.get(entry)?.deref();
    this.#inflated.delete(entry);
    return kept ?? unpack(this.#bytes, entry);
  }

  /** The entry's content as text, where that was handed over as the package was opened; else null. */
  text(name: string): string | null {
    return this.#entry(name).kind === 'opened' ? (this.#texts.get(name) ?? null) : null;
  }

  /** Whether an entry has the same content in another package; nothing is inflated where the compressed bytes agree. */
  sameContent(name: string, other: OpcPackage): boolean {
    const [mine, its] = [this.#entries.get(name), other.#entries.get(name)];
    if (mine === undefined || its === undefined) return false;
    if (mine.kind === 'opened' && samePacked(mine, this.#bytes, its, other.#bytes)) return true;
    return Buffer.compare(this.read(name), other.read(name)) === 0;
  }

  /** Every entry's name, in package order. */
  names(): readonly string[] {
    return [...this.#entries.keys()];
  }

  /** Gives an entry new content; it keeps its place. */
  replace(name: string, bytes: Uint8Array): void {
    const entry = this.#entry(name);
    const stamp =
      entry.kind === 'fresh'
        ? entry
        : { time: viewOf(entry.central).getUint16(12, true), date: viewOf(entry.central).getUint16(14, true) };
    this.#entries.set(name, { kind: 'fresh', name, bytes: copyOf(bytes), time: stamp.time, date: stamp.date });
  }

  /** Puts a new entry after all others. */
  add(name: string, bytes: Uint8Array): void {
    if (this.#entries.has(name)) throw new Error(`package: ${name} is in the package already`);
    this.#entries.set(name, { kind: 'fresh', name, bytes: copyOf(bytes), time: 0, date: NO_DATE });
  }

  remove(name: string): void {
    this.#entry(name);
    this.#entries.delete(name);
  }

  /** The package's bytes, the opened ones when nothing changed. Quick as a new archive can be. */
  toBuffer({ quick = false }: { readonly quick?: boolean } = {}): Uint8Array {
    const entries = [...this.#entries.values()];
    if (entries.length === this.#opened.length && entries.every((entry, at) => entry === this.#opened[at])) {
      return copyOf(this.#bytes);
    }
    return writeArchive(entries, this.#bytes, this.#tail, quick);
  }

  #entry(name: string): Entry {
    const entry = this.#entries.get(name);
    if (entry === undefined) throw new Error(`package: ${name} is not in the package`);
    return entry;
  }
}

/** The bytes of a new archive of these entries, in order. A quick one is made in a third of the time, and is larger. */
export function newArchive(
  entries: readonly { readonly name: string; readonly bytes: Uint8Array }[],
  { quick = false }: { readonly quick?: boolean } = {},
): Uint8Array {
  const fresh = entries.map(({ name, bytes }): Entry => ({ kind: 'fresh', name, bytes, time: 0, date: NO_DATE }));
  if (new Set(entries.map(entry => entry.name)).size < entries.length) {
    throw new Error('package: two entries of one name');
  }
  return writeArchive(fresh, new Uint8Array(0), { comment: new Uint8Array(0), wide: false }, quick);
}

// ---- Checking ---------------------------------------------------------------------------------------------------------

/** Whether two opened entries are the same compressed bytes, said to hold the same. */
function samePacked(entry: OpenedEntry, bytes: Uint8Array, other: Entry | undefined, its: Uint8Array): boolean {
  if (other?.kind !== 'opened') return false;
  const { method, size, crc, packed } = other;
  if (entry.method !== method || entry.size !== size || entry.crc !== crc || entry.packed !== packed) return false;
  const content = bytes.subarray(entry.data, entry.data + packed);
  return Buffer.compare(content, its.subarray(other.data, other.data + packed)) === 0;
}

/** Inflates every entry once and holds it to the directory; what fits the budget is kept for its first reader. */
function checkContents(
  bytes: Uint8Array,
  entries: readonly OpenedEntry[],
  isKnown: (entry: OpenedEntry) => boolean,
  look?: Visit,
): Map<Entry, WeakRef<Uint8Array>> {
  let total = 0;
  for (const { name, size, packed, method } of entries) {
    total += size;
    const suspect = isMarkup(name) ? SUSPECT_MARKUP_FROM : SUSPECT_FROM;
    if (method === STORED ? size !== packed : size > packed * MOST_SHRUNK) refuse('DAMAGED');
    if (size > MAX_PART || total > MAX_TOTAL || (size > suspect && size > packed * SUSPECT_RATIO)) refuse('TOO_LARGE');
  }
  if (total > SUSPECT_TOTAL_FROM && total > bytes.length * SUSPECT_RATIO) refuse('TOO_LARGE');
  const inflated = new Map<Entry, WeakRef<Uint8Array>>();
  let kept = 0;
  for (const entry of entries) {
    if (isKnown(entry)) continue;
    const content =
      entry.method === STORED ? bytes.subarray(entry.data, entry.data + entry.packed) : unpack(bytes, entry);
    if (crc32(content) !== entry.crc) refuse('DAMAGED');
    look?.(entry.name, content);
    if (entry.method === DEFLATED && kept + entry.size <= KEEP_AT_MOST) {
      kept += entry.size;
      inflated.set(entry, new WeakRef(content));
    }
  }
  return inflated;
}

function unpack(bytes: Uint8Array, entry: OpenedEntry): Uint8Array {
  const packed = bytes.subarray(entry.data, entry.data + entry.packed);
  if (entry.method === STORED) return copyOf(packed);
  let content: Uint8Array;
  try {
    // One chunk for the whole content, and a byte more, so that it is neither joined from pieces nor cut to fit.
    content = inflateRawSync(packed, { chunkSize: Math.max(64, entry.size + 1), maxOutputLength: entry.size + 1 });
  } catch {
    return refuse('DAMAGED');
  }
  if (content.length !== entry.size) refuse('DAMAGED');
  return new Uint8Array(content.buffer, content.byteOffset, content.length);
}

// ---- Writing --------------------------------------------------------------------------------------------------------

function writeArchive(entries: readonly Entry[], opened: Uint8Array, tail: Tail, quick = false): Uint8Array {
  if (entries.length >= 0xffff) refuse('HUGE');
  const records: Uint8Array[] = [];
  const directory: Uint8Array[] = [];
  let at = 0;
  for (const entry of entries) {
    const made = entry.kind === 'opened' ? copied(entry, opened) : packedNew(entry, quick);
    if (made.wideStart === null) viewOf(made.central).setUint32(42, at, true);
    else viewOf(made.central).setBigUint64(made.wideStart, BigInt(at), true);
    records.push(...made.local);
    directory.push(made.central);
    at += lengthOf(made.local);
    if (at >= ELSEWHERE) refuse('HUGE');
  }
  const { length: count } = entries;
  const ends = endRecords({ count, length: lengthOf(directory), start: at }, tail);
  const written = Buffer.concat([...records, ...directory, ...ends]);
  return new Uint8Array(written.buffer, written.byteOffset, written.length);
}

function endRecords(
  { count, length, start }: Omit<DirectoryPlace, 'past'>,
  { comment, wide }: Tail,
): readonly Uint8Array[] {
  const end = new Uint8Array(22);
  const view = viewOf(end);
  view.setUint32(0, END, true);
  view.setUint16(8, count, true);
  view.setUint16(10, count, true);
  view.setUint32(12, length, true);
  view.setUint32(16, start, true);
  view.setUint16(20, comment.length, true);
  if (!wide) return [end, comment];

  const before = new Uint8Array(WIDE_END_SIZE + WIDE_LOCATOR_SIZE);
  const its = viewOf(before);
  its.setUint32(0, WIDE_END, true);
  its.setBigUint64(4, BigInt(WIDE_END_SIZE - 12), true);
  // The version of the format that has these records, as who wrote them and as who may read them.
  its.setUint16(12, 45, true);
  its.setUint16(14, 45, true);
  for (const [at, value] of [count, count, length, start].entries()) its.setBigUint64(24 + 8 * at, BigInt(value), true);
  its.setUint32(WIDE_END_SIZE, WIDE_LOCATOR, true);
  its.setBigUint64(WIDE_END_SIZE + 8, BigInt(start + length), true);
  its.setUint32(WIDE_END_SIZE + 16, 1, true);
  return [before, end, comment];
}

/** Bytes of their own. A file just read comes as a `Buffer`, whose `slice` would go on sharing them. */
const copyOf = (bytes: Uint8Array): Uint8Array => new Uint8Array(bytes);

const lengthOf = (pieces: readonly Uint8Array[]): number => pieces.reduce((sum, piece) => sum + piece.length, 0);

type WrittenEntry = Pick<OpenedEntry, 'central' | 'wideStart'> & { readonly local: readonly Uint8Array[] };

function copied({ start, end, central, wideStart, renamed }: OpenedEntry, opened: Uint8Array): WrittenEntry {
  const record = opened.subarray(start, end);
  if (renamed === null) return { local: [record], central: copyOf(central), wideStart };
  const now = withName(central, 28, 46, renamed);
  return {
    local: [withName(record, 26, 30, renamed)],
    central: now,
    wideStart: wideStart === null ? null : wideStart + now.length - central.length,
  };
}

/** A record with another name, which begins at `from` and whose length is written at `lengthAt`. */
function withName(record: Uint8Array, lengthAt: number, from: number, name: Uint8Array): Uint8Array {
  const rest = record.subarray(from + viewOf(record).getUint16(lengthAt, true));
  const made = new Uint8Array(from + name.length + rest.length);
  made.set(record.subarray(0, from));
  made.set(name, from);
  made.set(rest, from + name.length);
  viewOf(made).setUint16(lengthAt, name.length, true);
  return made;
}

function packedNew(entry: FreshEntry, quick: boolean): WrittenEntry {
  const name = new TextEncoder().encode(entry.name);
  // Markup shrinks to less than a quarter, which then comes in one chunk and is not joined from pieces.
  const chunkSize = Math.max(constants.Z_DEFAULT_CHUNK, entry.bytes.length >> 2);
  const pack = (how: ZlibOptions): Uint8Array => deflateRawSync(entry.bytes, { chunkSize, ...how });
  const tight = pack(quick ? { level: constants.Z_BEST_SPEED } : {});
  const loose = isMarkup(entry.name) ? LOOSE_MARKUP_FROM : SUSPECT_FROM;
  const suspect = entry.bytes.length > loose && entry.bytes.length > tight.length * SUSPECT_RATIO;
  // Without looking for what comes again: no reader that is wary of such shrinking, this one among them, refuses it then.
  const deflated = suspect ? pack({ strategy: constants.Z_HUFFMAN_ONLY }) : tight;
  const method = deflated.length < entry.bytes.length ? DEFLATED : STORED;
  const content = method === DEFLATED ? deflated : entry.bytes;

  // The fields both headers share, in the order both have them, from "version needed" to the length of the name.
  const shared = new Uint8Array(24);
  const view = viewOf(shared);
  view.setUint16(0, 20, true);
  view.setUint16(2, name.length === entry.name.length ? 0 : 0x0800, true);
  view.setUint16(4, method, true);
  view.setUint16(6, entry.time, true);
  view.setUint16(8, entry.date, true);
  view.setUint32(10, crc32(entry.bytes), true);
  view.setUint32(14, content.length, true);
  view.setUint32(18, entry.bytes.length, true);
  view.setUint16(22, name.length, true);

  const local = new Uint8Array(30 + name.length);
  viewOf(local).setUint32(0, LOCAL, true);
  local.set(shared, 4);
  local.set(name, 30);

  const central = new Uint8Array(46 + name.length);
  viewOf(central).setUint32(0, CENTRAL, true);
  viewOf(central).setUint16(4, 20, true);
  central.set(shared, 6);
  central.set(name, 46);
  return { local: [local, content], central, wideStart: null };
}
