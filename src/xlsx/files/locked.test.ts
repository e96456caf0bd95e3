/*
 * Locks a made-up package and unlocks it again, then checks that each kind of changed, foreign or
 * oversized input gets its own refusal reason. One file is locked at load and shared by the tests,
 * so they alter it by rebuilding a container from its streams, not in place. Two tests don't lean
 * on the code they check: one builds a SHA-1 locked file by hand, the other repeats the hash
 * rounds with a plain loop.
 */
import assert from 'node:assert/strict';
import { createCipheriv, createHash, createHmac } from 'node:crypto';
import { test } from 'node:test';
import { readCompound, writeCompound } from './compound.ts';
import { isLocked, lock, REFUSALS, unlock } from './locked.ts';
import { done, spun } from './rounds.ts';
import type { LockReason } from './types.ts';

/** Something that begins as a package does. */
function packageOf(length: number): Uint8Array {
  const bytes = Uint8Array.from({ length }, (_, at) => (at * 31) & 255);
  // `unlock` checks the first two bytes after decrypting, so without them a correct round trip
  // would end as `damaged`.
  bytes.set([0x50, 0x4b, 3, 4]);
  return bytes;
}

const reasonOf = (bytes: Uint8Array, password = 'secret'): LockReason | null =>
  unlock(bytes, password).fault?.reason ?? null;

const streamOf = (bytes: Uint8Array, name: string): Uint8Array => readCompound(bytes)!.streamNamed(name)!;

/** The locked file with one of its streams as `change` leaves it. */
function withStream(bytes: Uint8Array, name: string, change: (stream: Uint8Array) => Uint8Array): Uint8Array {
  // Just these two streams are carried over. `unlock` reads no others, so the result still opens
  // when `change` leaves the data alone.
  const kids = ['EncryptionInfo', 'EncryptedPackage'].map(kid => {
    const data = streamOf(bytes, kid);
    return { name: kid, data: kid === name ? change(data) : data };
  });
  return writeCompound({ name: 'Root Entry', kids });
}

const described = (bytes: Uint8Array, edit: (markup: string) => string): Uint8Array =>
  withStream(bytes, 'EncryptionInfo', info => {
    // Latin-1 turns each byte into one character and back, so the eight binary bytes before the
    // markup survive the trip.
    const text = Buffer.from(info).toString('latin1');
    return Buffer.from(text.slice(0, 8) + edit(text.slice(8)), 'latin1');
  });

/**
 * 10,000 bytes make two full segments of 4096 and a last one of 1808, which is 113 whole AES
 * blocks, so no zeros are added.
 */
const original = packageOf(10_000);
/**
 * Locking runs 100,000 hash rounds, so it is done once here. Its keys and salts are random, so
 * tests can rely on lengths and structure but not on exact bytes.
 */
const locked = lock(original, 'secret').bytes!;

test('what is locked opens with its password and no other', () => {
  assert.deepEqual(unlock(locked, 'secret'), { bytes: original, fault: null });
  assert.deepEqual(unlock(locked, 'Secret'), {
    bytes: null,
    fault: { reason: 'wrongPassword', says: 'That is not the password for this workbook. Nothing has been opened.' },
  });
  assert.equal(reasonOf(locked, ''), 'wrongPassword');
  assert.equal(lock(original, '').fault?.reason, 'noPassword');
  // Exactly two segments, so the loops must stop without an empty third. The password goes beyond
  // ASCII because it is hashed as UTF-16.
  const segments = packageOf(8192);
  assert.deepEqual(unlock(lock(segments, 'ключ 🔑').bytes!, 'ключ 🔑').bytes, segments);
});

test('the locked file is laid out as Excel lays it out', () => {
  const file = readCompound(locked)!;
  // One header sector, one each for the two allocation tables, three for the directory, four for
  // the 1920 bytes of small streams and twenty for the package make 30.
  assert.equal(locked.length, 30 * 512);
  assert.deepEqual(
    file.entries.slice(0, 11).map(({ name, size }) => [name, size]),
    [
      ['Root Entry', 1920],
      ['\u0006DataSpaces', 0],
      ['EncryptionInfo', 1289],
      ['EncryptedPackage', 10_008],
      ['Version', 76],
      ['DataSpaceMap', 112],
      ['DataSpaceInfo', 0],
      ['TransformInfo', 0],
      ['StrongEncryptionDataSpace', 64],
      ['StrongEncryptionTransform', 0],
      ['\u0006Primary', 200],
    ],
  );
  assert.ok(isLocked(locked));
  assert.ok(!isLocked(writeCompound({ name: 'Root Entry', kids: [{ name: 'Workbook', data: original }] })));
  assert.ok(!isLocked(original));
});

test('a changed file is told apart from a wrong password', () => {
  const flipped = (name: string, at: number) =>
    withStream(locked, name, stream => stream.map((byte, n) => (n === at ? byte ^ 1 : byte)));
  assert.equal(reasonOf(flipped('EncryptedPackage', 5000)), 'altered');
  // Byte 0 belongs to the length, which the HMAC covers too. The flip makes 10,000 into 10,001,
  // more than the stream holds, yet the answer is `altered` because the HMAC is compared before
  // the length is read.
  assert.equal(reasonOf(flipped('EncryptedPackage', 0)), 'altered');
  assert.equal(reasonOf(locked.subarray(0, 4000)), 'damaged');
  assert.equal(reasonOf(original), 'damaged');
  // The integrity tag is optional to `unlock`. With it gone the HMAC step is skipped, so the false
  // lengths below reach the check in `decryptPackage`.
  const unchecked = described(locked, markup => markup.replace(/<dataIntegrity[^>]*>/, ''));
  assert.deepEqual(unlock(unchecked, 'secret').bytes, original);
  // Both exceed the 10,000 bytes the stream holds, and are refused before an array of that size is
  // allocated.
  for (const size of [10_001 + 16, 2 ** 31]) {
    const lying = withStream(unchecked, 'EncryptedPackage', stream => {
      const copy = Buffer.from(stream);
      copy.writeBigUInt64LE(BigInt(size));
      return copy;
    });
    assert.equal(reasonOf(lying), 'damaged');
  }
});

test('an older or unknown lock is refused before any hashing', () => {
  // A string pattern changes the first match only, which for the attributes both tags share is the
  // one in `keyData`. One unsuitable tag is enough for a refusal.
  const edits: [string | RegExp, string][] = [
    [/hashSize="64"/g, 'hashSize="0"'],
    ['hashSize="64"', 'hashSize="4"'],
    ['hashAlgorithm="SHA512"', 'hashAlgorithm="MD5"'],
    ['cipherAlgorithm="AES"', 'cipherAlgorithm="RC2"'],
    ['ChainingModeCBC', 'ChainingModeCFB'],
    ['keyBits="256"', 'keyBits="64"'],
    ['spinCount="100000"', 'spinCount="10000001"'],
    ['spinCount="100000"', 'spinCount="-1"'],
    ['spinCount="100000"', 'spinCount="1.5"'],
    ['<keyData ', '<keyDatum '],
    ['<p:encryptedKey ', '<c:encryptedKey '],
  ];
  for (const [from, to] of edits) {
    assert.equal(reasonOf(described(locked, markup => markup.replace(from, to))), 'olderLock', to);
  }
  // Byte 2 is the low byte of the minor version, so this reads as 4.2 instead of 4.4 and is
  // refused before the markup is looked at.
  const standard = withStream(locked, 'EncryptionInfo', info =>
    Uint8Array.from(info, (byte, at) => (at === 2 ? 2 : byte)),
  );
  assert.equal(reasonOf(standard), 'olderLock');
});

test('a file over 200 MiB is refused unread', () => {
  const most = 200 * 1024 * 1024;
  assert.equal(reasonOf(new Uint8Array(most + 1)), 'tooBig');
  // The limit itself is allowed: these zeros pass the size check and fail later, as no compound
  // file.
  assert.equal(reasonOf(new Uint8Array(most)), 'damaged');
  assert.equal(REFUSALS.tooBig, 'This locked workbook is too big for this app to open. It is left exactly as it is.');
});

test('a workbook locked with SHA-1 and AES-128, as older versions do, opens', () => {
  const sha1 = (...pieces: readonly Uint8Array[]) => createHash('sha1').update(Buffer.concat(pieces)).digest();
  const number = (n: number) => Buffer.from(Uint32Array.of(n).buffer);
  const aes = (data: Uint8Array, key: Uint8Array, vector: Uint8Array) => {
    const cipher = createCipheriv('aes-128-cbc', key, vector).setAutoPadding(false);
    return Buffer.concat([cipher.update(data), Buffer.alloc(-data.length & 15), cipher.final()]);
  };
  // `-length & 15` is the gap to the next whole block: 20 bytes of SHA-1 get 12 zeros, and
  // `unlock` must cut the decrypted HMAC value back to 20 before comparing.
  const padded = (data: Uint8Array) => Buffer.concat([data, Buffer.alloc(-data.length & 15)]);
  const hex = (text: string) => Buffer.from(text, 'hex');
  const salt = Buffer.alloc(16, 1);
  const dataSalt = Buffer.alloc(16, 2);
  const key = Buffer.alloc(16, 3);
  const verifier = Buffer.alloc(16, 4);

  // The three rounds must match `spinCount="3"` in the markup below, with the round number hashed
  // ahead of the previous hash.
  let h = sha1(salt, Buffer.from('old', 'utf16le'));
  for (let n = 0; n < 3; n++) h = sha1(number(n), h);
  const sealed = (data: Uint8Array, block: string) =>
    aes(padded(data), sha1(h, hex(block)).subarray(0, 16), salt).toString('base64');
  const vector = (part: Uint8Array) => sha1(dataSalt, part).subarray(0, 16);

  const bytes = packageOf(5000);
  // The last 904 bytes are padded to 912, so the stream is 8 + 4096 + 912 = 5016 bytes. The
  // declared 5000 tells `unlock` where to drop the padding.
  const segments = [bytes.subarray(0, 4096), padded(bytes.subarray(4096))];
  const stream = Buffer.concat([
    number(5000),
    number(0),
    ...segments.map((part, n) => aes(part, key, vector(number(n)))),
  ]);
  const hmacKey = Buffer.alloc(20, 5);
  const hmac = createHmac('sha1', hmacKey).update(stream).digest();
  // No `cipherChaining` is given, which `unlock` accepts, since it turns away only CFB.
  const common = 'saltSize="16" blockSize="16" keyBits="128" hashSize="20" cipherAlgorithm="AES" hashAlgorithm="SHA1"';
  const markup =
    `<encryption><keyData ${common} saltValue="${dataSalt.toString('base64')}"/>` +
    `<dataIntegrity encryptedHmacKey="${aes(padded(hmacKey), key, vector(hex('5fb2ad010cb9e1f6'))).toString('base64')}"` +
    ` encryptedHmacValue="${aes(padded(hmac), key, vector(hex('a0677f02b22c8433'))).toString('base64')}"/>` +
    `<p:encryptedKey spinCount="3" ${common} saltValue="${salt.toString('base64')}"` +
    ` encryptedVerifierHashInput="${sealed(verifier, 'fea7d2763b4b9e79')}"` +
    ` encryptedVerifierHashValue="${sealed(sha1(verifier), 'd7aa0f6d3061344e')}"` +
    ` encryptedKeyValue="${sealed(key, '146e0be7abacd0d6')}"/></encryption>`;
  const file = writeCompound({
    name: 'Root Entry',
    kids: [
      { name: 'EncryptionInfo', data: Buffer.concat([hex('0400040040000000'), Buffer.from(markup)]) },
      { name: 'EncryptedPackage', data: stream },
    ],
  });
  assert.deepEqual(unlock(file, 'old'), { bytes, fault: null });
  assert.equal(reasonOf(file, 'new'), 'wrongPassword');
});

test('a hash is hashed on with the number of each round on either side, in steps', () => {
  const first = Buffer.alloc(64, 'start');
  const slowly = (rounds: number, before: boolean): string => {
    let h: Buffer = first;
    for (let i = 0; i < rounds; i++) {
      const number = Buffer.from(Uint32Array.of(i).buffer);
      h = createHash('sha512')
        .update(Buffer.concat(before ? [number, h] : [h, number]))
        .digest();
    }
    return h.toString('hex');
  };
  for (const side of ['before', 'after'] as const) {
    assert.equal(done(spun(first, 1_200, 'sha512', side)).toString('hex'), slowly(1_200, side === 'before'), side);
    assert.equal(done(spun(first, 0, 'sha512', side)).toString('hex'), first.toString('hex'));
  }
  // Spreading a generator collects what it yields and drops what it returns, so this counts the
  // pauses within 1,200 rounds.
  assert.equal([...spun(first, 1_200, 'sha512', 'after')].length, 2);
});
