/**
 * A workbook locked with a password, as ECMA-376's agile encryption has it: the package encrypted in pieces of 4 KB, and
 * beside it how the password opens it, both as streams of a compound file.
 */
import { createCipheriv, createHash, createHmac } from 'node:crypto';
import { compoundFile } from './compound.ts';

/**
 * The hashing loop and the spinCount in the XML both take this number, as a reader has to repeat
 * the same count to reach the same key.
 */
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
  // 20 bytes get 16 - 4 = 12 zeros, and 32 bytes get 16 % 16 = 0, so no block too many. With
  // automatic padding off, final() throws on a length that is not a multiple of 16.
  const whole = Buffer.concat([plain, Buffer.alloc((16 - (plain.length % 16)) % 16)]);
  return Buffer.concat([cipher.update(whole), cipher.final()]);
}

/** The salts and keys are worked out from the password, so that the same workbook always gives the same bytes. */
export function locked(plain: Uint8Array, password: string): Uint8Array {
  // The word keeps the five values apart, though they come from one password. A SHA-512 hash has
  // 64 bytes, so no more than that can be drawn.
  const drawn = (what: string, length: number): Buffer => sha(Buffer.from(`${password} ${what}`)).subarray(0, length);
  const [dataSalt, keySalt, packageKey] = [drawn('data', 16), drawn('key', 16), drawn('package', 32)];
  const [verifier, integrityKey] = [drawn('verifier', 16), drawn('integrity', 64)];

  let spun = sha(keySalt, Buffer.from(password, 'utf16le'));
  for (let turn = 0; turn < SPIN; turn++) spun = sha(numbered(turn), spun);
  // The purpose is hashed in after the spinning, so one long run serves all three keys. AES-256
  // takes the first 32 of the 64 bytes.
  const byPassword = (purpose: string, what: Uint8Array): string =>
    encrypted(sha(spun, Buffer.from(purpose, 'hex')).subarray(0, 32), keySalt, what).toString('base64');
  const start = (purpose: Uint8Array): Buffer => sha(dataSalt, purpose).subarray(0, 16);

  // The length stands unencrypted in eight bytes, low half first, and tells a reader where the
  // added zeros begin. The high half is fixed at 0, so numbered() throws from 4 GiB up.
  const pieces: Buffer[] = [numbered(plain.length), numbered(0)];
  for (let at = 0; at * PIECE < plain.length; at++) {
    // Each piece is chained afresh from a start made with its number. 9,000 bytes give two pieces
    // of 4,096 and one of 808, filled up to 816.
    pieces.push(encrypted(packageKey, start(numbered(at)), plain.subarray(at * PIECE, (at + 1) * PIECE)));
  }
  const stream = Buffer.concat(pieces);
  const sealed = (purpose: string, what: Uint8Array): string =>
    encrypted(packageKey, start(Buffer.from(purpose, 'hex')), what).toString('base64');
  // Taken over the encrypted stream with its length in front, so all pieces must be there first.
  const integrity = createHmac('sha512', integrityKey).update(stream).digest();

  const how = (salt: Buffer): string =>
    `saltSize="16" blockSize="16" keyBits="256" hashSize="64" cipherAlgorithm="AES" cipherChaining="ChainingModeCBC" hashAlgorithm="SHA512" saltValue="${salt.toString('base64')}"`;
  const information = `<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\r\n<encryption xmlns="${NAMESPACE}/encryption" xmlns:p="${NAMESPACE}/keyEncryptor/password"><keyData ${how(dataSalt)}/><dataIntegrity encryptedHmacKey="${sealed(FOR.integrityKey, integrityKey)}" encryptedHmacValue="${sealed(FOR.integrityValue, integrity)}"/><keyEncryptors><keyEncryptor uri="${NAMESPACE}/keyEncryptor/password"><p:encryptedKey spinCount="${SPIN}" ${how(keySalt)} encryptedVerifierHashInput="${byPassword(FOR.verifierInput, verifier)}" encryptedVerifierHashValue="${byPassword(FOR.verifierHash, sha(verifier))}" encryptedKeyValue="${byPassword(FOR.packageKey, packageKey)}"/></keyEncryptor></keyEncryptors></encryption>`;
  const version = Buffer.from([4, 0, 4, 0, 0x40, 0, 0, 0]);
  return compoundFile([
    { name: 'EncryptedPackage', bytes: stream },
    { name: 'EncryptionInfo', bytes: Buffer.concat([version, Buffer.from(information)]) },
  ]);
}
