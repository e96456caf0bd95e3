/**
 * A ZIP package whose entries are copied, not made again. What was not touched is written back as the compressed
 * bytes it arrived as, headers included, and a package that nobody changed is written as the very bytes it was opened
 * from.
 *
 * So a package is only opened when that can be promised. Everything is checked before the first part is handed over:
 * forms this cannot write, directories and headers that disagree, contents that do not match their length or checksum,
 * and sizes made to exhaust the machine. Each has its own sentence.
 */
import { isUtf8 } from 'node:buffer';
import { constants, crc32, deflateRawSync, inflateRawSync, type ZlibOptions } from 'node:zlib';

/** Why a file was refused: `message` is a sentence that is shown unchanged. */
export class OpcError extends Error {
  readonly code: string;

  constructor(code: string, message: string) {
    super(message);
    this.name = 'OpcError';
    this.code = code;
  }
}

const REFUSALS = {
  OLE_COMPOUND_FILE: 'This file is a compound file from an older program, not a package.',
  NOT_A_PACKAGE:
    'This file is not a workbook, or only the first part of one, as a download that broke off leaves it. The file on disk has not been changed.',
  HUGE: 'This file is an archive of more than 4 GB or 65,000 files, which no workbook is. The file on disk has not been changed.',
  SPLIT: 'This file is one piece of an archive kept in several files, so it cannot be opened by itself.',
  ENCRYPTED:
    'This file is a zip locked with a password by another program than Excel. Unpack it with that program first, then open the workbook inside.',
  UNKNOWN_COMPRESSION:
    'This file is compressed in a way that Excel does not use and this app could not save again unchanged. Open it in Excel and save it there, then open that.',
  DUPLICATE_ENTRY:
    'This file holds two parts of the same name, so it cannot be told which of them counts. It has been left as it is.',
  DAMAGED:
    'This file is damaged: what is in it does not match its own table of contents. The file on disk has not been changed.',
  TOO_LARGE:
    'This file unpacks to far more than a workbook of its size holds, so it has not been opened. The file on disk has not been changed.',
} as const;

const refuse = (code: keyof typeof REFUSALS): never => {
  throw new OpcError(code, REFUSALS[code]);
};

const LOCAL = 0x04034b50;
const CENTRAL = 0x02014b50;
const END = 0x06054b50;
const DESCRIPTOR = 0x08074b50;
/** A second record of where the directory lies, with numbers of eight bytes, and what leads to it. */
const WIDE_END = 0x06064b50;
const WIDE_LOCATOR = 0x07064b50;
const WIDE_END_SIZE = 56;
const WIDE_LOCATOR_SIZE = 20;

/** Stands for a number of four bytes that is kept elsewhere in eight. */
const ELSEWHERE = 0xffffffff;

const STORED = 0;
const DEFLATED = 8;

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

/** An entry as it lies in the opened bytes. */
type OpenedEntry = {
  readonly kind: 'opened';
  readonly name: string;
  /** The whole record: local header, content and descriptor. */
  readonly start: number;
  readonly end: number;
  readonly data: number;
  readonly packed: number;
  readonly size: number;
  readonly crc: number;
  readonly method: number;
  /** Its record in the directory. */
  readonly central: Uint8Array;
  /** Where that record has the start in eight bytes; null for one that has it in four. */
  readonly wideStart: number | null;
  /** The bytes of its name, where that is written otherwise than a part's is; a changed package has it put right. */
  readonly renamed: Uint8Array | null;
};

/** An entry written new, with the date of the one it replaces. */
type FreshEntry = {
  readonly kind: 'fresh';
  readonly name: string;
  readonly bytes: Uint8Array;
  readonly time: number;
  readonly date: number;
};

type Entry = OpenedEntry | FreshEntry;

/** What follows the directory: a comment, and before it the wide record, which some programs write for every archive. */
type Tail = { readonly comment: Uint8Array; readonly wide: boolean };

type Look = (name: string, content: Uint8Array) => void;

const viewOf = (bytes: Uint8Array): DataView => new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);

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
    look?: Look,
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

// ---- Reading --------------------------------------------------------------------------------------------------------

type Directory = { readonly entries: readonly OpenedEntry[]; readonly tail: Tail };

function readDirectory(bytes: Uint8Array): Directory {
  const view = viewOf(bytes);
  if (bytes.length >= 8 && view.getUint32(0) === 0xd0cf11e0 && view.getUint32(4) === 0xa1b11ae1) {
    refuse('OLE_COMPOUND_FILE');
  }
  const end = endOfDirectory(view);
  if (end === null) return refuse('NOT_A_PACKAGE');
  const locator = end - WIDE_LOCATOR_SIZE;
  const wide = locator >= 0 && view.getUint32(locator, true) === WIDE_LOCATOR;
  const { count, length, start, past } = wide ? wideEnd(view, locator) : plainEnd(view, end);
  if (start + length > past) refuse('DAMAGED');
  if (count >= 0xffff) refuse('HUGE');

  const records: CentralRecord[] = [];
  let at = start;
  for (let n = 0; n < count; n++) {
    if (at + 46 > start + length || view.getUint32(at, true) !== CENTRAL) refuse('DAMAGED');
    const nameLength = view.getUint16(at + 28, true);
    const extraLength = view.getUint16(at + 30, true);
    const next = at + 46 + nameLength + extraLength + view.getUint16(at + 32, true);
    if (next > start + length) refuse('DAMAGED');
    records.push(readCentral(bytes.subarray(at, next), nameLength, extraLength));
    at = next;
  }
  if (at !== start + length) refuse('DAMAGED');
  const names = partNames(records.map(record => nameText(record.rawName)));
  if (new Set(names).size < count) refuse('DUPLICATE_ENTRY');
  return {
    entries: placed(bytes, records, names, start),
    tail: { comment: bytes.slice(end + 22, end + 22 + view.getUint16(end + 20, true)), wide },
  };
}

/** How many records the directory has, where it lies, and the first place that it cannot reach. */
type DirectoryPlace = {
  readonly count: number;
  readonly length: number;
  readonly start: number;
  readonly past: number;
};

function plainEnd(view: DataView, end: number): DirectoryPlace {
  const count = view.getUint16(end + 10, true);
  if (view.getUint16(end + 4, true) !== 0 || view.getUint16(end + 6, true) !== 0) refuse('SPLIT');
  if (view.getUint16(end + 8, true) !== count) refuse('DAMAGED');
  return { count, length: view.getUint32(end + 12, true), start: view.getUint32(end + 16, true), past: end };
}

function wideEnd(view: DataView, locator: number): DirectoryPlace {
  const wide = (at: number): number => Number(view.getBigUint64(at, true));
  const end = wide(locator + 8);
  if (end + WIDE_END_SIZE > locator || view.getUint32(end, true) !== WIDE_END) refuse('DAMAGED');
  if (end + 12 + wide(end + 4) !== locator) refuse('DAMAGED');
  if (view.getUint32(end + 16, true) !== 0 || view.getUint32(end + 20, true) !== 0) refuse('SPLIT');
  return { count: wide(end + 32), length: wide(end + 40), start: wide(end + 48), past: end };
}

/** Where the end record stands: the last one whose comment reaches to the end of the file, else the last one at all. */
function endOfDirectory(view: DataView): number | null {
  let last: number | null = null;
  for (let at = view.byteLength - 22; at >= 0 && at >= view.byteLength - 22 - 0xffff; at--) {
    if (view.getUint8(at) !== 0x50 || view.getUint32(at, true) !== END) continue;
    const end = at + 22 + view.getUint16(at + 20, true);
    if (end === view.byteLength) return at;
    if (end < view.byteLength) last ??= at;
  }
  return last;
}

type CentralRecord = Omit<OpenedEntry, 'kind' | 'name' | 'renamed' | 'end' | 'data'> & {
  readonly flags: number;
  readonly rawName: Uint8Array;
};

function readCentral(central: Uint8Array, nameLength: number, extraLength: number): CentralRecord {
  const view = viewOf(central);
  const flags = view.getUint16(8, true);
  const method = view.getUint16(10, true);
  // Bits 0, 6 and 13: encrypted content, strongly encrypted content, an encrypted directory.
  if ((flags & 0x2041) !== 0) refuse('ENCRYPTED');
  if (view.getUint16(34, true) !== 0) refuse('SPLIT');
  if (method !== STORED && method !== DEFLATED) refuse('UNKNOWN_COMPRESSION');
  const extra = 46 + nameLength;
  let wide = wideField(view, extra, extra + extraLength);
  // In the order in which those kept in eight bytes follow each other.
  const [size, packed, start] = [24, 20, 42].map(at => {
    const said = view.getUint32(at, true);
    if (said !== ELSEWHERE) return { value: said, wideAt: null };
    if (wide === null || wide + 8 > extra + extraLength) return refuse('DAMAGED');
    wide += 8;
    return { value: Number(view.getBigUint64(wide - 8, true)), wideAt: wide - 8 };
  }) as [Told, Told, Told];
  return {
    rawName: central.subarray(46, extra),
    start: start.value,
    packed: packed.value,
    size: size.value,
    crc: view.getUint32(16, true),
    method,
    flags,
    central,
    wideStart: start.wideAt,
  };
}

type Told = { readonly value: number; readonly wideAt: number | null };

/** Where the numbers of eight bytes begin among the extra fields of an entry; null where it has none. */
function wideField(view: DataView, from: number, to: number): number | null {
  for (let at = from; at + 4 <= to; at += 4 + view.getUint16(at + 2, true)) {
    if (view.getUint16(at, true) === 1) return at + 4;
  }
  return null;
}

/** Office writes names in ASCII. Any other that is not UTF-8 keeps its bytes apart, one character each. */
function nameText(raw: Uint8Array): string {
  try {
    return new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(raw);
  } catch {
    return Buffer.from(raw).toString('latin1');
  }
}

/**
 * The parts that entries stand for. Some programs part folders with a backslash, or begin at the root, as Excel takes it.
 * Letter case does not count in a part's name either, and what is kept beside a part is looked for by that name: such lists
 * are called as their part is spelt.
 */
function partNames(entries: readonly string[]): readonly string[] {
  const names = entries.map(name => name.replaceAll('\\', '/').replace(/^\/+/, ''));
  const spelt = new Map(names.map(name => [name.toLowerCase(), name]));
  return names.map(name => {
    const [, folder, part] = /^(.*?)_rels\/([^/]*)\.rels$/i.exec(name) ?? [];
    if (folder === undefined || part === undefined) return /^\[content_types\]\.xml$/i.test(name) ? TYPES : name;
    const source = spelt.get((folder + part).toLowerCase()) ?? folder + part;
    return `${source.slice(0, folder.length)}_rels/${source.slice(folder.length)}.rels`;
  });
}

const TYPES = '[Content_Types].xml';

/** Holds each record to its local header and finds where it ends. Records that overlap are how a small file explodes. */
function placed(
  bytes: Uint8Array,
  records: readonly CentralRecord[],
  names: readonly string[],
  directory: number,
): OpenedEntry[] {
  const view = viewOf(bytes);
  const starts = records.map(record => record.start).sort((a, b) => a - b);
  const limits = new Map(starts.map((start, at) => [start, starts[at + 1] ?? directory]));
  if (limits.size < records.length) refuse('DAMAGED');

  return records.map((record, n) => {
    const { start, flags, rawName, packed, size, crc, method, central, wideStart } = record;
    const limit = limits.get(start) as number;
    if (start + 30 > limit || view.getUint32(start, true) !== LOCAL) refuse('DAMAGED');
    const nameEnd = start + 30 + view.getUint16(start + 26, true);
    const data = nameEnd + view.getUint16(start + 28, true);
    if (data + packed > limit || view.getUint16(start + 8, true) !== method) refuse('DAMAGED');
    if (Buffer.compare(bytes.subarray(start + 30, nameEnd), rawName) !== 0) refuse('DAMAGED');
    if ((view.getUint16(start + 6, true) & 0x2041) !== 0) refuse('ENCRYPTED');
    const streamed = (flags & 8) !== 0;
    const lengths = streamed ? null : localLengths(view, start, nameEnd, data);
    if (
      lengths !== null &&
      (view.getUint32(start + 14, true) !== crc || lengths[0] !== packed || lengths[1] !== size)
    ) {
      refuse('DAMAGED');
    }
    const end = data + packed + (streamed ? descriptorLength(view, data + packed, limit, record) : 0);
    const name = names[n] as string;
    const renamed = name === nameText(rawName) ? null : Buffer.from(name, isUtf8(rawName) ? 'utf8' : 'latin1');
    return { kind: 'opened', name, renamed, start, end, data, packed, size, crc, method, central, wideStart };
  });
}

/**
 * The packed and the whole length that a local header gives. Programs that did not know them beforehand put them into a
 * field made for huge files, though the directory then needs none.
 */
function localLengths(
  view: DataView,
  start: number,
  extra: number,
  end: number,
): readonly [packed: number, size: number] {
  const packed = view.getUint32(start + 18, true);
  const size = view.getUint32(start + 22, true);
  const wide = packed === ELSEWHERE && size === ELSEWHERE ? wideField(view, extra, end) : null;
  if (wide === null || wide + 16 > end) return [packed, size];
  return [Number(view.getBigUint64(wide + 8, true)), Number(view.getBigUint64(wide, true))];
}

/**
 * A streamed entry repeats its checksum and lengths behind its content, with or without a signature and with lengths of
 * four or eight bytes. Nothing that reads like it: the directory alone counts, and there is nothing to copy.
 */
function descriptorLength(view: DataView, at: number, limit: number, record: CentralRecord): number {
  const signed = at + 4 <= limit && view.getUint32(at, true) === DESCRIPTOR ? 4 : 0;
  for (const lead of signed === 0 ? [0] : [4, 0]) {
    if (at + lead + 12 > limit || view.getUint32(at + lead, true) !== record.crc) continue;
    if (view.getUint32(at + lead + 4, true) !== record.packed) continue;
    if (view.getUint32(at + lead + 8, true) === record.size) return lead + 12;
    if (at + lead + 20 <= limit && view.getUint32(at + lead + 12, true) === record.size) return lead + 20;
  }
  return 0;
}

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
  look?: Look,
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
