// What is handed to the system's own programs: an address, a folder, a file for the Recycle Bin. Each tool is named by its
// absolute path and given its arguments as a list.

import { spawn } from 'node:child_process';
import { existsSync } from 'node:fs';
import { win32 } from 'node:path';

export interface OutsideProcess {
  readonly program: string;
  readonly args: readonly string[];
  /** Added to the environment: a way for a path to reach a script without being part of it. */
  readonly environment?: Readonly<Record<string, string>>;
}

/** The first Linux tool that is there, or null. */
function linuxTool(names: readonly string[], exists: (path: string) => boolean): string | null {
  return names.map(name => `/usr/bin/${name}`).find(exists) ?? null;
}

const windowsTool = (...names: string[]) => win32.join(process.env['SystemRoot'] ?? 'C:\\Windows', ...names);

/** Windows' own interpreter, whatever else of that name a search would find first. */
export const powershell = (): string => windowsTool('System32', 'WindowsPowerShell', 'v1.0', 'powershell.exe');

/** How an address or a folder is opened with the program the person has chosen for it; null when there is no way. */
export function opener(
  target: string,
  platform: NodeJS.Platform = process.platform,
  exists: (path: string) => boolean = existsSync,
): OutsideProcess | null {
  if (platform === 'win32') {
    return { program: windowsTool('System32', 'rundll32.exe'), args: ['url.dll,FileProtocolHandler', target] };
  }
  if (platform === 'darwin') return { program: '/usr/bin/open', args: [target] };
  const program = linuxTool(['xdg-open'], exists);
  return program ? { program, args: [target] } : null;
}

/** How a file is moved to the Recycle Bin. */
export function binner(
  path: string,
  platform: NodeJS.Platform = process.platform,
  exists: (path: string) => boolean = existsSync,
): OutsideProcess | null {
  if (platform === 'win32') {
    const script =
      'Add-Type -AssemblyName Microsoft.VisualBasic; ' +
      "[Microsoft.VisualBasic.FileIO.FileSystem]::DeleteFile($env:CALVORA_BIN, 'OnlyErrorDialogs', 'SendToRecycleBin', 'ThrowException')";
    return {
      program: powershell(),
      args: ['-NoProfile', '-NonInteractive', '-Command', script],
      environment: { CALVORA_BIN: path },
    };
  }
  if (platform === 'darwin') return { program: '/usr/bin/trash', args: [path] };
  const program = linuxTool(['gio'], exists);
  return program ? { program, args: ['trash', '--', path] } : null;
}

/** Runs it to its end, in no window; answers its exit code, or null when it did not start or was ended. */
export function runOutside(outside: OutsideProcess): Promise<number | null> {
  return new Promise(resolve => {
    const child = spawn(outside.program, outside.args, {
      stdio: 'ignore',
      windowsHide: true,
      env: { ...process.env, ...outside.environment },
    });
    child.once('error', () => resolve(null));
    child.once('exit', resolve);
  });
}

const endsWell = async (outside: OutsideProcess | null): Promise<boolean> =>
  outside !== null && (await runOutside(outside)) === 0;

/** Opens an address or a folder outside the program. The caller has decided that it may be opened. */
export function openOutside(target: string): Promise<boolean> {
  return endsWell(opener(target));
}

/** Moves a file to the Recycle Bin; false when it is still where it was. */
export async function moveToBin(path: string): Promise<boolean> {
  return (await endsWell(binner(path))) && !existsSync(path);
}
