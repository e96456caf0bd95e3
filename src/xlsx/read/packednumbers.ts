/**
 * Long lists of numbers kept small while nobody reads them. Side by side they say of many records what each says: in most of
 * these lists nearly every number lies as far from the one before as that from its own.
 */
import { deflateRawSync, inflateRawSync } from 'node:zlib';

/** Lists of one length. */
export function packedNumbers(lists: readonly Int32Array[]): Uint8Array {
  const length = lists[0]?.length ?? 0;
  const steps = new Int32Array(length * lists.length);
  for (const [nth, list] of lists.entries()) {
    let before = 0;
    for (let at = 0; at < length; at++) {
      steps[nth * length + at] = list[at]! - before;
      before = list[at]!;
    }
  }
  return deflateRawSync(steps, { level: 1 });
}

export function unpackedNumbers(packed: Uint8Array, lists: number): readonly Int32Array[] {
  const { buffer, byteOffset, byteLength } = inflateRawSync(packed);
  const numbers = new Int32Array(buffer, byteOffset, byteLength / Int32Array.BYTES_PER_ELEMENT);
  const length = numbers.length / lists;
  return Array.from({ length: lists }, (_, nth) => {
    const list = numbers.subarray(nth * length, (nth + 1) * length);
    for (let at = 1; at < length; at++) list[at]! += list[at - 1]!;
    return list;
  });
}
