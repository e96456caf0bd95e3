/**
 * The packing of a macro project's streams (MS-OVBA 2.4.1): chunks that hold 4,096 bytes each, of literal bytes and
 * copies of what the chunk held before.
 */

const SIGNATURE = 0x01;
const CHUNK = 4096;
/** A chunk's header and body, at most. */
const CHUNK_SIZE = CHUNK + 2;
/** Earlier places of the same three bytes that are tried for a copy. */
const PLACES = 64;

/** How many bits of a copy say how far back it reaches, once a chunk holds so many bytes. */
const offsetBits = (held: number): number => Math.max(4, held <= 1 ? 0 : 32 - Math.clz32(held - 1));

/** What several containers may give together. Few packed bytes can stand for very many. */
export type Allowance = { left: number };

/** Thrown where a container gives more than is left to it. */
export class TooLong extends Error {}

/** The container's bytes; throws for one that cannot be undone. */
export function decompress(bytes: Uint8Array, at = 0, allowance: Allowance = { left: Infinity }): Uint8Array {
  if (bytes[at] !== SIGNATURE) throw new Error('decompress: no container begins here');
  const chunks: Uint8Array[] = [];
  for (let from = at + 1; from + 1 < bytes.length; ) {
    const header = bytes[from]! | (bytes[from + 1]! << 8);
    if (((header >> 12) & 7) !== 3) throw new Error('decompress: a chunk has no signature');
    const isPacked = (header & 0x8000) !== 0;
    const end = Math.min(bytes.length, from + (isPacked ? (header & 0xfff) + 3 : CHUNK_SIZE));
    const chunk = isPacked ? unpacked(bytes, from + 2, end) : bytes.subarray(from + 2, end);
    allowance.left -= chunk.length;
    if (allowance.left < 0) throw new TooLong('decompress: there is more than may be read');
    chunks.push(chunk);
    from = end;
  }
  return joined(chunks);
}

export const joined = (pieces: readonly Uint8Array[]): Uint8Array<ArrayBuffer> => new Uint8Array(Buffer.concat(pieces));

const buffer = new Uint8Array(CHUNK);

function unpacked(bytes: Uint8Array, from: number, end: number): Uint8Array {
  let made = 0;
  for (let at = from; at < end; ) {
    const flags = bytes[at++]!;
    for (let bit = 0; bit < 8 && at < end; bit++) {
      if ((flags & (1 << bit)) === 0) {
        if (made === CHUNK) throw new Error('decompress: a chunk gives too much');
        buffer[made++] = bytes[at++]!;
        continue;
      }
      if (at + 1 >= end) throw new Error('decompress: a copy is cut off');
      const token = bytes[at]! | (bytes[at + 1]! << 8);
      at += 2;
      const lengthBits = 16 - offsetBits(made);
      const length = (token & ((1 << lengthBits) - 1)) + 3;
      const back = (token >> lengthBits) + 1;
      if (back > made) throw new Error('decompress: a copy reaches before its chunk');
      if (made + length > CHUNK) throw new Error('decompress: a chunk gives too much');
      // Byte by byte: a copy may overlap what it makes.
      for (let n = 0; n < length; n++, made++) buffer[made] = buffer[made - back]!;
    }
  }
  return buffer.slice(0, made);
}

/** The container of these bytes; throws when a chunk grows by being packed. */
export function compress(data: Uint8Array): Uint8Array {
  const chunks: Uint8Array[] = [Uint8Array.of(SIGNATURE)];
  for (let at = 0; at < data.length; at += CHUNK) chunks.push(packed(data.subarray(at, at + CHUNK)));
  return joined(chunks);
}

function packed(data: Uint8Array): Uint8Array {
  const made: number[] = [0, 0];
  const places = new Map<number, number[]>();
  const bytesAt = (at: number): number => data[at]! | (data[at + 1]! << 8) | (data[at + 2]! << 16);
  const enter = (at: number): void => {
    if (at + 2 >= data.length) return;
    const list = places.get(bytesAt(at));
    if (list === undefined) places.set(bytesAt(at), [at]);
    else if (list.push(at) > PLACES) list.shift();
  };

  for (let at = 0; at < data.length; ) {
    const flagsAt = made.push(0) - 1;
    for (let bit = 0; bit < 8 && at < data.length; bit++) {
      const bits = offsetBits(at);
      const most = Math.min((0xffff >> bits) + 3, data.length - at);
      let [length, back] = [0, 0];
      const candidates = at + 2 < data.length ? (places.get(bytesAt(at)) ?? []) : [];
      for (let n = candidates.length - 1; n >= 0 && length < most; n--) {
        const place = candidates[n]!;
        let same = 3;
        while (same < most && data[place + same] === data[at + same]) same++;
        if (same > length) [length, back] = [same, at - place];
      }
      if (length === 0) {
        made.push(data[at]!);
        enter(at++);
        continue;
      }
      made[flagsAt]! |= 1 << bit;
      const token = ((back - 1) << (16 - bits)) | (length - 3);
      made.push(token & 0xff, token >> 8);
      for (const end = at + length; at < end; at++) enter(at);
    }
  }
  if (made.length > CHUNK_SIZE) throw new Error('compress: a chunk does not get shorter');
  const header = 0xb000 + made.length - 3;
  made[0] = header & 0xff;
  made[1] = header >> 8;
  return Uint8Array.from(made);
}
