/**
 * A disk that fails, or a process that dies, at one chosen file operation. A dead process reaches the disk no more: from
 * its last operation on every other one fails too, so that what lies on the disk afterwards is what a kill would leave.
 */
import fs from 'node:fs';

const OPERATIONS = [
  'accessSync',
  'appendFileSync',
  'closeSync',
  'existsSync',
  'fchmodSync',
  'fchownSync',
  'fsyncSync',
  'mkdirSync',
  'openSync',
  'readFileSync',
  'readdirSync',
  'realpathSync',
  'renameSync',
  'rmSync',
  'statSync',
  'statfsSync',
  'truncateSync',
  'unlinkSync',
  'writeFileSync',
  'writeSync',
] as const;

export type DiskFault =
  | { readonly at: number; readonly kind: 'fails'; readonly code: string }
  /** Dies before the operation, or with half of what it writes written. */
  | { readonly at: number; readonly kind: 'dies' | 'tears' }
  /** Another program does something just before the operation. */
  | { readonly at: number; readonly kind: 'meanwhile'; readonly act: () => void };

/** What was done, and the names of the operations it took. */
export type Outcome<T> = { readonly result: T | null; readonly operations: readonly string[] };

type Call = (...args: unknown[]) => unknown;

export function onFaultyDisk<T>(fault: DiskFault | null, act: () => T): Outcome<T> {
  const disk = fs as unknown as Record<string, Call>;
  const real = new Map(OPERATIONS.map(name => [name, disk[name]!]));
  const operations: string[] = [];
  let dead = false;
  /** An operation that the system's own module makes inside another is no step of its own. */
  let inside = false;
  const died = (): Error => Object.assign(new Error('the process is dead'), { code: 'EDEAD' });
  for (const [name, call] of real) {
    disk[name] = (...args) => {
      if (inside) return call(...args);
      if (dead) throw died();
      const now = operations.push(name) - 1;
      inside = true;
      try {
        if (fault?.at !== now) return call(...args);
        if (fault.kind === 'meanwhile') {
          fault.act();
          return call(...args);
        }
        if (fault.kind === 'fails') throw Object.assign(new Error(fault.code), { code: fault.code });
        dead = true;
        if (fault.kind === 'tears') tear(name, call, args);
        throw died();
      } finally {
        inside = false;
      }
    };
  }
  try {
    return { result: act(), operations };
  } catch (error) {
    if (!dead) throw error;
    return { result: null, operations };
  } finally {
    for (const [name, call] of real) disk[name] = call;
  }
}

function tear(name: string, call: Call, args: readonly unknown[]): void {
  const [where, data] = args;
  if (name === 'writeSync') {
    const bytes = data as Uint8Array;
    call(where, bytes, 0, bytes.length >> 1);
  } else if (name === 'appendFileSync') call(where, String(data).slice(0, String(data).length >> 1));
}
