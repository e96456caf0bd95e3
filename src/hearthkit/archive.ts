/**
 * How a ZIP archive says what is in it: the records behind its content, and the header before each entry. All of them are held
 * to each other here, and an archive of which they tell different things is refused.
 */
import { isUtf8 } from 'node:buffer';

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

export const refuse = (code: keyof typeof REFUSALS): never => {
  throw new OpcError(code, REFUSALS[code]);
};

export const LOCAL = 0x04034b50;
export const CENTRAL = 0x02014b50;
export const END = 0x06054b50;
const DESCRIPTOR = 0x08074b50;
/** A second record of where the directory lies, with numbers of eight bytes, and what leads to it. */
export const WIDE_END = 0x06064b50;
export const WIDE_LOCATOR = 0x07064b50;
export const WIDE_END_SIZE = 56;
export const WIDE_LOCATOR_SIZE = 20;

/** Stands for a number of four bytes that is kept elsewhere in eight. */
export const ELSEWHERE = 0xffffffff;

export const STORED = 0;
export const DEFLATED = 8;

export const viewOf = (bytes: Uint8Array): DataView => new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);

// ---- What is told -----------------------------------------------------------------------------------------------------

/** An entry as it lies in the opened bytes. */
export type OpenedEntry = {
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

/** What follows the directory: a comment, and before it the wide record, which some programs write for every archive. */
export type Tail = { readonly comment: Uint8Array; readonly wide: boolean };

// ---- Reading it -------------------------------------------------------------------------------------------------------

type Directory = { readonly entries: readonly OpenedEntry[]; readonly tail: Tail };

export function readDirectory(bytes: Uint8Array): Directory {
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
export type DirectoryPlace = {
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
