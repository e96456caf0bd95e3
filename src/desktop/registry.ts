// A read-only look at the Windows registry, through the system's own query tool.

import { execFile, spawnSync } from 'node:child_process';
import { win32 } from 'node:path';
import { promisify } from 'node:util';

const PATIENCE = 3000;

export interface QueryProcess {
  readonly program: string;
  readonly args: readonly string[];
  readonly folder: string;
}

/**
 * The query's output, or null: off Windows, when there is no such key or value, or when it takes too long. Without `value`
 * the whole key is shown.
 */
export function queryRegistry(
  key: string,
  value: string | null,
  platform: NodeJS.Platform = process.platform,
  run: (query: QueryProcess) => string = runQuery,
): string | null {
  const query = platform === 'win32' ? queryFor(key, value) : null;
  try {
    return query && run(query);
  } catch {
    return null;
  }
}

/** Asks without holding the program up, in the 64-bit view, where what is installed for everybody stands. */
export async function askRegistry(
  key: string,
  value: string | null,
  platform: NodeJS.Platform = process.platform,
  run: (query: QueryProcess) => Promise<string> = askQuery,
): Promise<string | null> {
  const query = platform === 'win32' ? queryFor(key, value, ' /reg:64') : null;
  try {
    return query && (await run(query));
  } catch {
    return null;
  }
}

function queryFor(key: string, value: string | null, view = ''): QueryProcess | null {
  // These end the quoted text, or mean something to the interpreter inside it.
  if (/["%^&|<>\r\n]/.test(key + (value ?? ''))) return null;
  const system = win32.join(process.env['SystemRoot'] ?? 'C:\\Windows', 'System32');
  const tool = (name: string) => win32.join(system, name);
  // Written in the console's old code page, signs such as £ could not be read back: so it is switched first, for this one
  // hidden console. Both tools are named in full, or one lying in the working directory would be run in their place.
  const asked = `${tool('reg.exe')} query "${key}"${value === null ? '' : ` /v "${value}"`}${view}`;
  const line = `"${tool('chcp.com')} 65001 >nul & ${asked}"`;
  return { program: tool('cmd.exe'), args: ['/d', '/s', '/c', line], folder: system };
}

const SETTINGS = { encoding: 'utf8', timeout: PATIENCE, windowsHide: true, windowsVerbatimArguments: true } as const;

function runQuery({ program, args, folder }: QueryProcess): string {
  const done = spawnSync(program, args, { ...SETTINGS, cwd: folder, stdio: ['ignore', 'pipe', 'ignore'] });
  if (done.error || done.status !== 0) throw done.error ?? new Error('desktop: the registry query failed');
  return done.stdout;
}

const askQuery = async ({ program, args, folder }: QueryProcess): Promise<string> =>
  (await promisify(execFile)(program, args, { ...SETTINGS, cwd: folder })).stdout;

/** A text value of a query's output; null when it is not there or empty. */
export function registryText(output: string | null, name: string): string | null {
  for (const line of output?.split(/\r?\n/) ?? []) {
    const found = /^\s+(.+?)\s+REG_(?:EXPAND_)?SZ(?:\s+(.*?))?\s*$/.exec(line);
    if (found?.[1]?.toLowerCase() === name.toLowerCase()) return found[2] || null;
  }
  return null;
}

/** The first binary value of a query's output, or null. */
export function registryBytes(output: string | null): Uint8Array | null {
  const digits = /\sREG_BINARY\s+([0-9A-Fa-f]+)\s*$/m.exec(output ?? '')?.[1];
  return digits ? Buffer.from(digits, 'hex') : null;
}
