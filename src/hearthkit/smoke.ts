/**
 * The record of a program checking itself from the command line: one line a check on the console, pictures for a person to
 * look at, and an exit code. Also the brand table that the makers' programs share.
 */
import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';

export class SmokeRun {
  readonly #shots: string | null;
  #passed = 0;
  #failed = 0;
  #threw = false;

  /** `shots` is the folder for pictures; without one none are kept. */
  constructor({ shots = null }: { readonly shots?: string | null } = {}) {
    this.#shots = shots;
  }

  /** Records one check; a failed one stops nothing. */
  say(ok: boolean, label: string, detail: unknown = ''): void {
    if (ok) this.#passed++;
    else this.#failed++;
    const words = typeof detail === 'string' ? detail : JSON.stringify(detail);
    console.log(`${ok ? '✔' : '✖'} ${label}${words ? ` (${words})` : ''}`);
  }

  /** Keeps the PNG that `maker` gives under that name. */
  async shot(name: string, maker: () => Promise<Uint8Array>): Promise<void> {
    const picture = await maker();
    if (this.#shots === null) return;
    mkdirSync(this.#shots, { recursive: true });
    const path = resolve(join(this.#shots, `${name}.png`));
    writeFileSync(path, picture);
    console.log(`  ${path}`);
  }

  /** Where a file of that name goes beside the pictures, an older one taken away; null where none are kept. */
  placeFor(name: string): string | null {
    if (this.#shots === null) return null;
    mkdirSync(this.#shots, { recursive: true });
    const path = resolve(join(this.#shots, name));
    rmSync(path, { force: true });
    return path;
  }

  /** An error ended the run early. */
  threw(error: unknown): void {
    this.#threw = true;
    console.error('✖ The run ended early:', error);
  }

  /** The exit code: 0 only when every check passed and nothing threw. */
  finish(): number {
    console.log(`${this.#passed} passed, ${this.#failed} failed${this.#threw ? ', ended early' : ''}`);
    return this.#failed === 0 && !this.#threw ? 0 : 1;
  }
}

/** A pause of that many milliseconds. */
export const settle = (ms: number): Promise<void> => pause(ms);

/** By the program's slug. */
export const APPS = {
  calvora: { accent: '#0891b2', icon: 'calvora' },
} as const;
