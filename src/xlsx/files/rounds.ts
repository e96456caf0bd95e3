/**
 * A password's hash hashed over and over, which is what makes guessing slow, and checking a password too: how often is the
 * file's to say, and ten million rounds take some ten seconds. So the work goes in steps, and whoever has somebody waiting
 * does them in slices.
 */
import { hash } from 'node:crypto';

export type HashName = 'sha1' | 'sha256' | 'sha384' | 'sha512';

/** The most rounds that a file's figure is followed for. */
export const MOST_SPIN = 10_000_000;

/** About a millisecond. */
const STEP = 500;

/**
 * Each round hashes the one before, the first being a hash of that kind too, with the round's number `before` it, as locked
 * files do, or `after` it, as locked sheets.
 */
export function* spun(
  first: Uint8Array,
  rounds: number,
  name: HashName,
  number: 'before' | 'after',
): Generator<void, Buffer> {
  const round = Buffer.alloc(4 + first.length);
  const [numberAt, hashAt] = number === 'before' ? [0, 4] : [first.length, 0];
  let h = Buffer.from(first);
  for (let i = 0; i < rounds; i++) {
    round.writeUInt32LE(i, numberAt);
    round.set(h, hashAt);
    h = hash(name, round, 'buffer');
    if (i % STEP === STEP - 1) yield;
  }
  return h;
}

/** Work in steps done at once. */
export function done<Answer>(steps: Iterator<void, Answer>): Answer {
  for (;;) {
    const step = steps.next();
    if (step.done === true) return step.value;
  }
}
