import { randomUUID } from 'node:crypto';
import type { Token } from '../bridge/types.ts';

/**
 * The names under which the page knows listed files. It is shown a file's name and folder and hands a token back; only the
 * main process knows which path that is. A path keeps its token for the run.
 */
export class Handles {
  readonly #paths = new Map<Token, string>();
  readonly #tokens = new Map<string, Token>();

  for(path: string): Token {
    const known = this.#tokens.get(path);
    if (known !== undefined) return known;
    const token = randomUUID();
    this.#tokens.set(path, token);
    this.#paths.set(token, path);
    return token;
  }

  /** Null for anything that is not a token of this run. */
  resolve(token: unknown): string | null {
    return this.#paths.get(token as Token) ?? null;
  }

  /** Answers whether the path had a token. */
  drop(path: string): boolean {
    const token = this.#tokens.get(path);
    if (token === undefined) return false;
    this.#tokens.delete(path);
    return this.#paths.delete(token);
  }

  get size(): number {
    return this.#paths.size;
  }
}
