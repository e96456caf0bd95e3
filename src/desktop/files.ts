// The program's own files, answered to its page.

import { readFile, realpath } from 'node:fs/promises';
import { extname, join, sep } from 'node:path';
import type { Session } from './connection.ts';
import type { PageFile, WindowOptions } from './types.ts';

/** No such host exists anywhere (the ending is reserved for that), so no answer can ever come from outside. */
export const ORIGIN = 'https://program.invalid';

/**
 * Where the program's own document is, which holds the page. Of another site, so that the browser keeps the two apart. A
 * window begins with a file instead, which is there as soon as the window is.
 */
export const COVER = 'https://window.invalid';

/** All that may hold the page, as a policy names it. */
export const COVERS = `file: ${COVER}`;

/** The page can ask for no file, so whoever does is the window itself. */
export const isCover = (address: string): boolean => address.startsWith(`${COVER}/`) || address.startsWith('file:');

interface PageAnswer {
  readonly status: number;
  readonly headers: readonly { readonly name: string; readonly value: string }[];
  readonly body: Uint8Array;
}

type Served = Pick<WindowOptions, 'files' | 'policy' | 'made'>;

const TYPES = new Map([
  ['.html', 'text/html; charset=utf-8'],
  ['.js', 'text/javascript; charset=utf-8'],
  ['.css', 'text/css; charset=utf-8'],
  ['.json', 'application/json; charset=utf-8'],
  ['.svg', 'image/svg+xml'],
  ['.png', 'image/png'],
  ['.ico', 'image/x-icon'],
  ['.woff2', 'font/woff2'],
]);

/**
 * Answers the file that an address of `ORIGIN` names, made by the program or lying under its folder; "not found" for all
 * else, the policy always on.
 */
export async function answerPage({ files, policy, made }: Served, address: string): Promise<PageAnswer> {
  const url = URL.parse(address);
  const file = url?.origin === ORIGIN ? (made?.(url.pathname) ?? (await fileAt(files, url.pathname))) : null;
  return {
    status: file ? 200 : 404,
    headers: [
      { name: 'Content-Type', value: file?.type ?? 'text/plain' },
      { name: 'Content-Security-Policy', value: policy },
      { name: 'X-Content-Type-Options', value: 'nosniff' },
      { name: 'Cache-Control', value: 'no-store' },
    ],
    body: file?.bytes ?? new Uint8Array(),
  };
}

/**
 * The program's own document. Its script is the layer's, run by the browser itself; it holds the page and nothing else. The
 * policy stands in it, because the browser may read it from a file.
 */
export function coverText(title: string, background: string): string {
  const policy = `default-src 'none'; frame-src ${ORIGIN}; img-src data:; style-src 'unsafe-inline'`;
  const words = title.replace(/[<&]/g, sign => `&#${sign.charCodeAt(0)};`);
  const head = `<meta charset="utf-8"><meta http-equiv="Content-Security-Policy" content="${policy}"><title>${words}</title>`;
  return `<!doctype html>${head}<body style="background: ${background}">`;
}

export const answerCover = (text: string): PageAnswer => ({
  status: 200,
  headers: [{ name: 'Content-Type', value: 'text/html; charset=utf-8' }],
  body: Buffer.from(text),
});

/** Hands an answer to the request that a page waits with. */
export async function fulfill(session: Session, requestId: string, answer: PageAnswer): Promise<void> {
  const { status: responseCode, headers: responseHeaders, body } = answer;
  await session.send(
    'Fetch.fulfillRequest',
    { requestId, responseCode, responseHeaders },
    { name: 'body', bytes: body },
  );
}

async function fileAt(folder: string, path: string): Promise<PageFile | null> {
  try {
    const root = await realpath(folder);
    // Asked of the disk itself, so that neither ".." in any spelling nor a link leads out of the folder.
    const file = await realpath(join(root, decodeURIComponent(path)));
    if (!file.startsWith(root + sep)) return null;
    const type = TYPES.get(extname(path).toLowerCase()) ?? 'application/octet-stream';
    return { type, bytes: await readFile(file) };
  } catch {
    return null;
  }
}
