/**
 * Raised wherever a formula cannot be worked out exactly as Excel works it. Its message continues "uses …". Nothing in
 * the formula language catches it: the calculator makes a refusal of it.
 */
export class Unsupported extends Error {
  readonly unsupported = true;

  constructor(reason: string) {
    super(reason);
    this.name = 'Unsupported';
  }
}

/** Null for what the calculator does not work out. */
export function orNull<T>(work: () => T): T | null {
  try {
    return work();
  } catch (error) {
    if (error instanceof Unsupported) return null;
    throw error;
  }
}
