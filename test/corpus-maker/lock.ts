/**
 * A workbook locked with a password, as ECMA-376's agile encryption has it: the package encrypted in pieces of 4 KB, and
 * beside it how the password opens it, both as streams of a compound file.
 */
import { createCipheriv, createHash, createHmac } from 'node:crypto';

const SPIN = 100_000;
const PIECE = 4096;
const NAMESPACE = 'http://schemas.microsoft.com/office/2006';

/** What each key is derived for. */
const FOR = {
  verifierInput: 'fea7d2763b4b9e79',
  verifierHash: 'd7aa0f6d3061344e',
  packageKey: '146e0be7abacd0d6',
  integrityKey: '5fb2ad010cb9e1f6',
  integrityValue: 'a0677f02b22c8433',
};

const sha = (...parts: readonly Uint8Array[]): Buffer => createHash('sha512').update(Buffer.concat(parts)).digest();

const numbered = (value: number): Buffer => {
  const bytes = Buffer.alloc(4);
  bytes.writeUInt32LE(value);
  return bytes;
};

/** Filled up to whole blocks with zeros. */
function encrypted(key: Uint8Array, start: Uint8Array, plain: Uint8Array): Buffer {
  const cipher = createCipheriv('aes-256-cbc', key, start).setAutoPadding(false);
  const whole = Buffer.concat([plain, Buffer.alloc((16 - (plain.length % 16)) % 16)]);
  return Buffer.concat([cipher.update(whole), cipher.final()]);
}

/** The salts and keys are worked out from the password, so that the same workbook always gives the same bytes. */
export function locked(plain: Uint8Array, password: string): Uint8Array {
  const drawn = (what: string, length: number): Buffer => sha(Buffer.from(`${password} ${what}`)).subarray(0, length);
  const [dataSalt, keySalt, packageKey] = [drawn('data', 16), drawn('key', 16), drawn('package', 32)];
  const [verifier, integrityKey] = [drawn('verifier', 16), drawn('integrity', 64)];

  let spun = sha(keySalt, Buffer.from(password, 'utf16le'));
  for (let turn = 0; turn < SPIN; turn++) spun = sha(numbered(turn), spun);
  const byPassword = (purpose: string, what: Uint8Array): string =>
    encrypted(sha(spun, Buffer.from(purpose, 'hex')).subarray(0, 32), keySalt, what).toString('base64');
  const start = (purpose: Uint8Array): Buffer => sha(dataSalt, purpose).subarray(0, 16);

  const pieces: Buffer[] = [numbered(plain.length), numbered(0)];
  for (let at = 0; at * PIECE < plain.length; at++) {
    pieces.push(encrypted(packageKey, start(numbered(at)), plain.subarray(at * PIECE, (at + 1) * PIECE)));
  }
  const stream = Buffer.concat(pieces);
  const sealed = (purpose: string, what: Uint8Array): string =>
    encrypted(packageKey, start(Buffer.from(purpose, 'hex')), what).toString('base64');
  const integrity = createHmac('sha512', integrityKey).update(stream).digest();

  const how = (salt: Buffer): string =>
    `saltSize="16" blockSize="16" keyBits="256" hashSize="64" cipherAlgorithm="AES" cipherChaining="ChainingModeCBC" hashAlgorithm="SHA512" saltValue="${salt.toString('base64')}"`;
  const information = `<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\r\n<encryption xmlns="${NAMESPACE}/encryption" xmlns:p="${NAMESPACE}/keyEncryptor/password"><keyData ${how(dataSalt)}/><dataIntegrity encryptedHmacKey="${sealed(FOR.integrityKey, integrityKey)}" encryptedHmacValue="${sealed(FOR.integrityValue, integrity)}"/><keyEncryptors><keyEncryptor uri="${NAMESPACE}/keyEncryptor/password"><p:encryptedKey spinCount="${SPIN}" ${how(keySalt)} encryptedVerifierHashInput="${byPassword(FOR.verifierInput, verifier)}" encryptedVerifierHashValue="${byPassword(FOR.verifierHash, sha(verifier))}" encryptedKeyValue="${byPassword(FOR.packageKey, packageKey)}"/></keyEncryptor></keyEncryptors></encryption>`;
  const version = Buffer.from([4, 0, 4, 0, 0x40, 0, 0, 0]);
  return compoundFile(stream, Buffer.concat([version, Buffer.from(information)]));
}

const SECTOR = 512;
const SMALL = 64;
const END = 0xfffffffe;
const FREE = 0xffffffff;
const TABLE = 0xfffffffd;

/**
 * The two streams in a compound file: the package in sectors of its own, the short stream beside it among the small
 * sectors that the root entry keeps.
 */
function compoundFile(pack: Buffer, information: Buffer): Uint8Array {
  const whole = (bytes: Buffer, size: number): Buffer =>
    Buffer.concat([bytes, Buffer.alloc((size - (bytes.length % size)) % size)]);
  const small = whole(information, SMALL);
  const smallTable = whole(
    Buffer.concat(
      Array.from({ length: small.length / SMALL }, (_, at) => numbered((at + 1) * SMALL < small.length ? at + 1 : END)),
    ),
    SECTOR,
  ).fill(0xff, (small.length / SMALL) * 4);

  const kept = [whole(pack, SECTOR), whole(small, SECTOR), smallTable, Buffer.alloc(SECTOR)];
  const chains: number[] = [];
  const starts = kept.map(({ length }) => {
    const first = chains.length;
    for (let left = length / SECTOR; left > 0; left--) chains.push(left > 1 ? chains.length + 1 : END);
    return first;
  });
  let tables = 1;
  while (tables * (SECTOR / 4) < chains.length + tables) tables++;
  const firstTable = chains.length;
  for (let at = 0; at < tables; at++) chains.push(TABLE);
  while (chains.length % (SECTOR / 4) !== 0) chains.push(FREE);
  if (tables > 109) throw new Error('corpus-maker: a locked workbook of more than 7 MB');

  const directory = kept[3]!;
  const entry = (
    at: number,
    name: string,
    kind: number,
    links: readonly number[],
    start: number,
    size: number,
  ): void => {
    const record = directory.subarray(at * 128, (at + 1) * 128);
    record.write(name, 0, 'utf16le');
    record.writeUInt16LE((name.length + 1) * 2, 64);
    record[66] = kind;
    record[67] = 1;
    for (const [i, link] of links.entries()) record.writeUInt32LE(link, 68 + i * 4);
    record.writeUInt32LE(start, 116);
    record.writeUInt32LE(size, 120);
  };
  entry(0, 'Root Entry', 5, [FREE, FREE, 1], starts[1]!, small.length);
  entry(1, 'EncryptedPackage', 2, [2, FREE, FREE], starts[0]!, pack.length);
  entry(2, 'EncryptionInfo', 2, [FREE, FREE, FREE], 0, information.length);
  for (const link of [68, 72, 76]) directory.writeUInt32LE(FREE, 3 * 128 + link);

  const header = Buffer.alloc(SECTOR, 0xff);
  header.fill(0, 0, 76);
  header.write('d0cf11e0a1b11ae1', 0, 'hex');
  header.write('3e000300feff09000600', 24, 'hex');
  for (const [at, value] of [tables, starts[3]!, 0, 4096, starts[2]!, smallTable.length / SECTOR, END, 0].entries()) {
    header.writeUInt32LE(value, 44 + at * 4);
  }
  for (let at = 0; at < tables; at++) header.writeUInt32LE(firstTable + at, 76 + at * 4);
  return Buffer.concat([header, ...kept, ...chains.map(numbered)]);
}
