/**
 * New versions of a program, asked for at its maker's server and believed by their signature alone.
 *
 * A server has one file a platform, the release that stands now:
 *
 *     {"signature":"…","release":{"program":"calvora","platform":"win32","version":"0.2.0","size":…,"sha256":"…","place":"…"}}
 *
 * The signature covers the release's bytes as they were sent. Whoever holds the server, or the way to it, can withhold a
 * release or offer an older one that was signed, and nothing else.
 */
import { verify } from 'node:crypto';
import type { IncomingMessage } from 'node:http';

export type Release = {
  readonly program: string;
  readonly platform: string;
  /** Three numbers: "0.10.0", which is newer than "0.9.2". */
  readonly version: string;
  /** The installer's, in bytes. */
  readonly size: number;
  /** The installer's, in lower-case hexadecimal. */
  readonly sha256: string;
  /** Where the installer lies, below the server's own address: "updates/calvora/0.2.0/setup.exe". */
  readonly place: string;
};

export type UpdateQuestion = {
  /** HTTPS, or plain HTTP to this very machine. */
  readonly manifestUrl: string;
  /** Ed25519, as PEM text. */
  readonly publicKey: string;
  readonly program: string;
  readonly platform: string;
  readonly currentVersion: string;
};

/** What was sent is not a release that the maker signed for this program. */
export class UpdateVerificationError extends Error {
  override readonly name = 'UpdateVerificationError';
  readonly code: string;

  constructor(code: string, message: string) {
    super(message);
    this.code = code;
  }
}

const LONGEST_MANIFEST = 65_536;
/**
 * In milliseconds: a server that says nothing for so long is given up, and so is one that has not told its release by then,
 * whatever it said meanwhile. An installer may take its time.
 */
const PATIENCE = 30_000;

const MANIFEST = /^\{"signature":"([0-9a-f]{128})","release":(\{.*\})\}\n?$/s;
const VERSION = /^\d{1,9}\.\d{1,9}\.\d{1,9}$/;
const DIGEST = /^[0-9a-f]{64}$/;
/** Names with "/" between them; none begins with a dot, and none has a sign that an address would read otherwise. */
const PLACE = /^\w[\w.-]*(\/\w[\w.-]*)*$/;

/** Which server each verified release came from: nothing else is ever downloaded. */
const servers = new WeakMap<Release, string>();

/**
 * Asks whether there is a release newer than the version that runs. Throws an `UpdateVerificationError` when the answer does
 * not verify, an error with the code "NO_RELEASE" when the server has none, and any other when it cannot be reached.
 */
export async function checkForUpdate(
  { manifestUrl, publicKey, program, platform, currentVersion }: UpdateQuestion,
  patience = PATIENCE,
): Promise<{ readonly available: boolean; readonly manifest: Release }> {
  const address = new URL(manifestUrl);
  const sent = await fetchBytes(address, LONGEST_MANIFEST, patience, 'whole').catch(error => {
    throw ['HTTP_404', 'HTTP_410'].includes(error.code) ? failure('NO_RELEASE', 'there is no release') : error;
  });
  const manifest = signedRelease(sent, publicKey);
  if (manifest.program !== program || manifest.platform !== platform) {
    throw new UpdateVerificationError('OTHER_PROGRAM', 'the release is for another program or platform');
  }
  servers.set(manifest, address.origin);
  return { available: isNewer(manifest.version, currentVersion), manifest };
}

/** The installer of a release that `checkForUpdate` answered, its bytes being those that were signed. */
export async function downloadUpdate(manifest: Release, patience = PATIENCE): Promise<Uint8Array> {
  const server = servers.get(manifest);
  if (server === undefined) throw new Error('updates: only a verified release is downloaded');
  const bytes = await fetchBytes(new URL(`/${manifest.place}`, server), manifest.size, patience, 'silence');
  await verifyPayload(bytes, manifest);
  return bytes;
}

/** Throws unless the bytes are exactly what the signed release describes. */
export async function verifyPayload(bytes: Uint8Array, { size, sha256 }: Release): Promise<void> {
  // Worked out beside the program's own thread: an installer is large, and somebody may be typing.
  const digest = await crypto.subtle.digest('SHA-256', bytes as Uint8Array<ArrayBuffer>);
  if (bytes.length !== size || Buffer.from(digest).toString('hex') !== sha256) {
    throw new UpdateVerificationError('OTHER_BYTES', 'the installer is not the one that was signed');
  }
}

function signedRelease(sent: Uint8Array, publicKey: string): Release {
  const [, signature = '', release = ''] = MANIFEST.exec(Buffer.from(sent).toString('latin1')) ?? [];
  if (!verify(null, Buffer.from(release, 'latin1'), publicKey, Buffer.from(signature, 'hex'))) {
    throw new UpdateVerificationError('NOT_SIGNED', 'the release is not signed with the key of this program');
  }
  const read: Release = JSON.parse(release);
  const { version, size, sha256, place } = read;
  const isWhole = VERSION.test(version) && Number.isSafeInteger(size) && DIGEST.test(sha256) && PLACE.test(place);
  if (!isWhole) throw new UpdateVerificationError('MALFORMED', 'the release was signed, but cannot be read');
  return read;
}

function isNewer(version: string, than: string): boolean {
  const [ours, theirs] = [than, version].map(text => text.split('.').map(part => Number.parseInt(part, 10)));
  const at = theirs!.findIndex((part, place) => part !== ours![place]);
  return at >= 0 && theirs![at]! > ours![at]!;
}

const failure = (code: string, message: string): Error => Object.assign(new Error(message), { code });

/**
 * At most so many bytes from an address. Whatever it answers, no other address is gone to. `timed` is what the patience is
 * for: the whole answer, or each silence in it.
 */
async function fetchBytes(
  address: URL,
  most: number,
  patience: number,
  timed: 'whole' | 'silence',
): Promise<Uint8Array> {
  const { protocol, hostname } = address;
  const isHere = protocol === 'http:' && ['127.0.0.1', '[::1]', 'localhost'].includes(hostname);
  if (protocol !== 'https:' && !isHere) throw failure('NOT_SECURE', 'updates come over HTTPS');

  // Loaded with the first question: it takes longer than everything else here, and no start waits for it.
  const { get } = await (isHere ? import('node:http') : import('node:https'));
  const answered = Promise.withResolvers<IncomingMessage>();
  const request = get(address, { agent: false, timeout: patience }, answered.resolve);
  request.on('error', answered.reject);
  let late: Error | null = null;
  const giveUp = () => {
    late = failure('SILENT', 'the server took too long to answer');
    request.destroy(late);
  };
  request.on('timeout', giveUp);
  const clock = timed === 'whole' ? setTimeout(giveUp, patience) : undefined;
  try {
    const response = await answered.promise;
    if (response.statusCode !== 200) throw failure(`HTTP_${response.statusCode}`, 'the server did not send it');
    const bytes = Buffer.allocUnsafe(most);
    let length = 0;
    for await (const piece of response as AsyncIterable<Uint8Array>) {
      if (length + piece.length > most)
        throw new UpdateVerificationError('TOO_LONG', 'more was sent than can be right');
      bytes.set(piece, length);
      length += piece.length;
    }
    return bytes.subarray(0, length);
  } catch (error) {
    throw late ?? error;
  } finally {
    clearTimeout(clock);
    request.destroy();
  }
}
