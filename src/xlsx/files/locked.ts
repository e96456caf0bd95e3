/**
 * Workbooks locked with a password, both ways.
 *
 * Such a file is a compound file that holds the whole package encrypted, beside a description of how (ECMA-376 agile
 * encryption, MS-OFFCRYPTO 2.3.4.10 to 2.3.4.15). Excel opens what `lock` makes and `unlock` opens what Excel makes; older
 * kinds of encryption are refused. The password is only ever an argument: nothing here keeps it.
 */
import { createCipheriv, createDecipheriv, createHmac, hash, randomBytes, timingSafeEqual } from 'node:crypto';
import { isCompound, readCompound, writeCompound } from './compound.ts';
import { done, type HashName, MOST_SPIN, spun } from './rounds.ts';
import type { CompoundNode, LockReason, LockResult } from './types.ts';

/** The largest locked file that is opened. Whoever writes one asks this first, so as not to write what stays closed. */
export const MOST_BYTES = 200 * 1024 * 1024;

/** Bytes of package encrypted under one initialisation vector. */
const SEGMENT = 4096;
const BLOCK_SIZE = 16;
const SPIN = 100_000;

/** What each key or vector is made for, as MS-OFFCRYPTO fixes it. */
const BLOCK = {
  verifierInput: Buffer.from('fea7d2763b4b9e79', 'hex'),
  verifierHash: Buffer.from('d7aa0f6d3061344e', 'hex'),
  key: Buffer.from('146e0be7abacd0d6', 'hex'),
  hmacKey: Buffer.from('5fb2ad010cb9e1f6', 'hex'),
  hmacValue: Buffer.from('a0677f02b22c8433', 'hex'),
};

/** Hash names as a file writes them, with the bytes of each. */
const HASHES: ReadonlyMap<string, { readonly name: HashName; readonly size: number }> = new Map([
  ['SHA1', { name: 'sha1', size: 20 }],
  ['SHA256', { name: 'sha256', size: 32 }],
  ['SHA384', { name: 'sha384', size: 48 }],
  ['SHA512', { name: 'sha512', size: 64 }],
]);

export const REFUSALS: { readonly [reason in LockReason]: string } = {
  noPassword: 'A password needs at least one character, so nothing has been changed.',
  wrongPassword: 'That is not the password for this workbook. Nothing has been opened.',
  olderLock:
    'This workbook is locked in an older way this app cannot open, so it is left exactly as it is. Open it in Excel, and save it again there to bring it up to date.',
  damaged: 'This locked workbook is damaged, so it cannot be opened. It is left exactly as it is.',
  altered:
    'This locked workbook has been changed since it was locked, so it is not opened. It is left exactly as it is.',
  tooBig: 'This locked workbook is too big for this app to open. It is left exactly as it is.',
};

function notUnlocked(reason: LockReason): LockResult {
  return { bytes: null, fault: { reason, says: REFUSALS[reason] } };
}

/** Whether this is a workbook locked with a password; an old .xls, a compound file too, is not. */
export function isLocked(bytes: unknown): boolean {
  if (!isCompound(bytes)) return false;
  const file = readCompound(bytes);
  return file?.childrenOf(file.root).some(({ name }) => name === 'EncryptionInfo') ?? false;
}

// ---------------------------------------------------------------- keys

function digest(name: HashName, ...pieces: readonly Uint8Array[]): Buffer {
  return hash(name, Buffer.concat(pieces), 'buffer');
}

function littleEndian(n: number): Buffer {
  const bytes = Buffer.alloc(4);
  bytes.writeUInt32LE(n);
  return bytes;
}

/** A hash made as long as a key or vector needs. */
function fit(bytes: Uint8Array, length: number): Buffer {
  const fitted = Buffer.alloc(length, 0x36);
  fitted.set(bytes.subarray(0, length));
  return fitted;
}

const passwordHash = (password: string, salt: Uint8Array, spin: number, name: HashName): Generator<void, Buffer> =>
  spun(digest(name, salt, Buffer.from(password, 'utf16le')), spin, name, 'before');

function encrypt(data: Uint8Array, key: Uint8Array, vector: Uint8Array): Buffer {
  const cipher = createCipheriv(`aes-${key.length * 8}-cbc`, key, vector).setAutoPadding(false);
  return Buffer.concat([cipher.update(data), cipher.final()]);
}

function decrypt(data: Uint8Array, key: Uint8Array, vector: Uint8Array): Buffer {
  const decipher = createDecipheriv(`aes-${key.length * 8}-cbc`, key, vector).setAutoPadding(false);
  return Buffer.concat([decipher.update(data), decipher.final()]);
}

/** The vector for a segment of the package, or for what a block key stands for. */
function vectorFor(salt: Uint8Array, part: number | Uint8Array, name: HashName): Buffer {
  return fit(digest(name, salt, typeof part === 'number' ? littleEndian(part) : part), BLOCK_SIZE);
}

// ---------------------------------------------------------------- locking

/** The package as a locked workbook. Every lock draws new keys, so no two are alike. */
export function lock(packageBytes: Uint8Array, password: string): LockResult {
  if (typeof password !== 'string' || password === '') return notUnlocked('noPassword');
  const dataSalt = randomBytes(16);
  const packageKey = randomBytes(32);
  const stream = encryptPackage(packageBytes, packageKey, dataSalt);

  const hmacKey = randomBytes(64);
  const hmacValue = createHmac('sha512', hmacKey).update(stream).digest();
  const sealed = (value: Uint8Array, block: Uint8Array) =>
    encrypt(value, packageKey, vectorFor(dataSalt, block, 'sha512')).toString('base64');

  const salt = randomBytes(16);
  const h = done(passwordHash(password, salt, SPIN, 'sha512'));
  const verifier = randomBytes(16);
  const underPassword = (value: Uint8Array, block: Uint8Array) =>
    encrypt(value, fit(digest('sha512', h, block), 32), salt).toString('base64');

  const info = describe({
    dataSalt: dataSalt.toString('base64'),
    hmacKey: sealed(hmacKey, BLOCK.hmacKey),
    hmacValue: sealed(hmacValue, BLOCK.hmacValue),
    salt: salt.toString('base64'),
    verifierInput: underPassword(verifier, BLOCK.verifierInput),
    verifierHash: underPassword(digest('sha512', verifier), BLOCK.verifierHash),
    key: underPassword(packageKey, BLOCK.key),
  });
  const bytes = writeCompound({
    name: 'Root Entry',
    kids: [DATA_SPACES, { name: 'EncryptionInfo', data: info }, { name: 'EncryptedPackage', data: stream }],
  });
  return { bytes, fault: null };
}

/** The package's length, then its segments, the last filled up with zeros to whole blocks. */
function encryptPackage(bytes: Uint8Array, key: Uint8Array, salt: Uint8Array): Buffer {
  const stream = Buffer.alloc(8 + Math.ceil(bytes.length / BLOCK_SIZE) * BLOCK_SIZE);
  stream.writeBigUInt64LE(BigInt(bytes.length));
  stream.set(bytes, 8);
  for (let at = 8, n = 0; at < stream.length; at += SEGMENT, n++) {
    const segment = stream.subarray(at, at + SEGMENT);
    segment.set(encrypt(segment, key, vectorFor(salt, n, 'sha512')));
  }
  return stream;
}

const ENCRYPTION = 'http://schemas.microsoft.com/office/2006/encryption';
const BY_PASSWORD = 'http://schemas.microsoft.com/office/2006/keyEncryptor/password';
const BY_CERTIFICATE = 'http://schemas.microsoft.com/office/2006/keyEncryptor/certificate';

type Description = {
  readonly [value in 'dataSalt' | 'hmacKey' | 'hmacValue' | 'salt' | 'verifierInput' | 'verifierHash' | 'key']: string;
};

/** The description of the lock: version 4.4, agile, then markup that is always 1,281 bytes long. */
function describe(values: Description): Buffer {
  const cipher =
    'saltSize="16" blockSize="16" keyBits="256" hashSize="64" cipherAlgorithm="AES" cipherChaining="ChainingModeCBC" hashAlgorithm="SHA512"';
  const markup = [
    '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\r\n',
    `<encryption xmlns="${ENCRYPTION}" xmlns:p="${BY_PASSWORD}" xmlns:c="${BY_CERTIFICATE}">`,
    `<keyData ${cipher} saltValue="${values.dataSalt}"/>`,
    `<dataIntegrity encryptedHmacKey="${values.hmacKey}" encryptedHmacValue="${values.hmacValue}"/>`,
    `<keyEncryptors><keyEncryptor uri="${BY_PASSWORD}">`,
    `<p:encryptedKey spinCount="${SPIN}" ${cipher} saltValue="${values.salt}"`,
    ` encryptedVerifierHashInput="${values.verifierInput}" encryptedVerifierHashValue="${values.verifierHash}"`,
    ` encryptedKeyValue="${values.key}"/>`,
    '</keyEncryptor></keyEncryptors></encryption>',
  ].join('');
  return Buffer.concat([Buffer.from([4, 0, 4, 0, 0x40, 0, 0, 0]), Buffer.from(markup)]);
}

// What says that the package is encrypted, the same in every locked file (MS-OFFCRYPTO 2.1 and 2.2).

/** A text with its length before it, filled up to four bytes. */
function lengthPrefixed(text: string): Buffer {
  const units = Buffer.from(text, 'utf16le');
  return Buffer.concat([littleEndian(units.length), units, Buffer.alloc(-units.length & 3)]);
}

const numbers = (...values: readonly number[]) => Buffer.concat(values.map(littleEndian));

/** Reader, updater and writer version, each 1.0. */
const VERSIONS = numbers(1, 1, 1);

const DATA_SPACES: CompoundNode = {
  name: '\u0006DataSpaces',
  kids: [
    { name: 'Version', data: Buffer.concat([lengthPrefixed('Microsoft.Container.DataSpaces'), VERSIONS]) },
    {
      name: 'DataSpaceMap',
      data: Buffer.concat([
        numbers(8, 1, 104, 1, 0),
        lengthPrefixed('EncryptedPackage'),
        lengthPrefixed('StrongEncryptionDataSpace'),
      ]),
    },
    {
      name: 'DataSpaceInfo',
      kids: [
        {
          name: 'StrongEncryptionDataSpace',
          data: Buffer.concat([numbers(8, 1), lengthPrefixed('StrongEncryptionTransform')]),
        },
      ],
    },
    {
      name: 'TransformInfo',
      kids: [
        {
          name: 'StrongEncryptionTransform',
          kids: [
            {
              name: '\u0006Primary',
              data: Buffer.concat([
                numbers(88, 1),
                lengthPrefixed('{FF9A3F03-56EF-4613-BDD5-5A41C1D07246}'),
                lengthPrefixed('Microsoft.Container.EncryptionTransform'),
                VERSIONS,
                numbers(0, 0, 0, 4),
              ]),
            },
          ],
        },
      ],
    },
  ],
};

// ---------------------------------------------------------------- unlocking

/** The package inside a locked workbook. */
export const unlock = (bytes: Uint8Array, password: string): LockResult => done(unlocking(bytes, password));

/** Unlocks in steps. What needs no hashing is checked first: the hashing is the slow part. */
export function* unlocking(bytes: Uint8Array, password: string): Generator<void, LockResult> {
  if (typeof password !== 'string' || password === '') return notUnlocked('wrongPassword');
  if (bytes.length > MOST_BYTES) return notUnlocked('tooBig');
  const file = readCompound(bytes);
  const info = file?.streamNamed('EncryptionInfo');
  const stream = file?.streamNamed('EncryptedPackage');
  if (!info || !stream || info.length < 8 || stream.length < 8) return notUnlocked('damaged');
  if (info[0] !== 4 || info[1] !== 0 || info[2] !== 4 || info[3] !== 0) return notUnlocked('olderLock');
  const locked = readDescription(new TextDecoder().decode(info.subarray(8)));
  if (locked === null) return notUnlocked('olderLock');
  try {
    return yield* open(locked, stream, password);
  } catch {
    // A value that is no whole number of blocks, or of a length its key cannot have.
    return notUnlocked('damaged');
  }
}

type Attributes = (name: string) => string | null;

type LockedBy = {
  readonly encryptor: Attributes;
  readonly data: Attributes;
  readonly integrity: Attributes | null;
  readonly passwordHashName: HashName;
  readonly dataHashName: HashName;
  /** In bytes. */
  readonly passwordKeyLength: number;
  readonly packageKeyLength: number;
  readonly spin: number;
};

/** How the workbook is locked, or null for a way that is not read here. */
function readDescription(markup: string): LockedBy | null {
  const data = startTag(markup, 'keyData');
  const encryptor = startTag(markup, 'p:encryptedKey');
  if (!data || !encryptor) return null;

  const hashes = [encryptor, data].map(attributes => {
    const found = HASHES.get((attributes('hashAlgorithm') ?? '').toUpperCase());
    // A shorter hash would be checked by fewer bytes, one of no length by none at all.
    return found && Number(attributes('hashSize') ?? 64) === found.size ? found.name : null;
  });
  const lengths = [encryptor, data].map(attributes => Number(attributes('keyBits')) / 8);
  const spin = encryptor('spinCount') ?? '';
  const [passwordHashName, dataHashName] = hashes;
  if (!passwordHashName || !dataHashName || !lengths.every(length => [16, 24, 32].includes(length))) return null;
  if (data('cipherAlgorithm')?.toUpperCase() !== 'AES') return null;
  if ([encryptor, data].some(attributes => attributes('cipherChaining') === 'ChainingModeCFB')) return null;
  if (!/^\d+$/.test(spin) || Number(spin) > MOST_SPIN) return null;
  return {
    encryptor,
    data,
    integrity: startTag(markup, 'dataIntegrity'),
    passwordHashName,
    dataHashName,
    passwordKeyLength: lengths[0]!,
    packageKeyLength: lengths[1]!,
    spin: Number(spin),
  };
}

/** The attributes of the first start tag of this very name. */
function startTag(markup: string, name: string): Attributes | null {
  const start = markup.search(new RegExp(`<${name}\\b`));
  const end = start < 0 ? -1 : markup.indexOf('>', start);
  if (end < 0) return null;
  const tag = markup.slice(start, end);
  return attribute => new RegExp(`\\b${attribute}="([^"]*)"`).exec(tag)?.[1] ?? null;
}

function* open(locked: LockedBy, stream: Uint8Array, password: string): Generator<void, LockResult> {
  const { encryptor, data, integrity, passwordHashName, dataHashName } = locked;
  const decoded = (attributes: Attributes, name: string) => Buffer.from(attributes(name) ?? '', 'base64');
  // AES knows no other.
  if (Number(data('blockSize') ?? BLOCK_SIZE) !== BLOCK_SIZE) return notUnlocked('damaged');

  const salt = decoded(encryptor, 'saltValue');
  const h = yield* passwordHash(password, salt, locked.spin, passwordHashName);
  const underPassword = (name: string, block: Uint8Array) => {
    const key = fit(digest(passwordHashName, h, block), locked.passwordKeyLength);
    return decrypt(decoded(encryptor, name), key, fit(salt, BLOCK_SIZE));
  };
  const verifier = underPassword('encryptedVerifierHashInput', BLOCK.verifierInput).subarray(
    0,
    Number(encryptor('saltSize') ?? 16),
  );
  const expected = digest(passwordHashName, verifier);
  const stored = underPassword('encryptedVerifierHashValue', BLOCK.verifierHash).subarray(0, expected.length);
  if (!timingSafeEqual(stored, expected)) return notUnlocked('wrongPassword');

  const packageKey = underPassword('encryptedKeyValue', BLOCK.key).subarray(0, locked.packageKeyLength);
  const dataSalt = decoded(data, 'saltValue');
  if (integrity) {
    const size = digest(dataHashName).length;
    const sealed = (name: string, block: Uint8Array) =>
      decrypt(decoded(integrity, name), packageKey, vectorFor(dataSalt, block, dataHashName)).subarray(0, size);
    const written = sealed('encryptedHmacValue', BLOCK.hmacValue);
    const worked = createHmac(dataHashName, sealed('encryptedHmacKey', BLOCK.hmacKey)).update(stream).digest();
    if (written.length !== worked.length || !timingSafeEqual(written, worked)) return notUnlocked('altered');
  }

  const bytes = decryptPackage(stream, packageKey, dataSalt, dataHashName);
  const isPackage = bytes !== null && bytes.length >= 4 && bytes[0] === 0x50 && bytes[1] === 0x4b;
  return isPackage ? { bytes, fault: null } : notUnlocked('damaged');
}

/** The package, or null when the stream does not hold as much as it says. */
function decryptPackage(stream: Uint8Array, key: Uint8Array, salt: Uint8Array, name: HashName): Uint8Array | null {
  const declared = new DataView(stream.buffer, stream.byteOffset, 8).getBigUint64(0, true);
  const available = Math.floor((stream.length - 8) / BLOCK_SIZE) * BLOCK_SIZE;
  if (declared > BigInt(Math.min(MOST_BYTES, available))) return null;
  const size = Number(declared);
  const bytes = new Uint8Array(size);
  for (let at = 0, n = 0; at < size; at += SEGMENT, n++) {
    const segment = stream.subarray(8 + at, 8 + Math.min(at + SEGMENT, available));
    const plain = decrypt(segment, key, vectorFor(salt, n, name));
    bytes.set(plain.subarray(0, size - at), at);
  }
  return bytes;
}
