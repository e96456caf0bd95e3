/** A check held to what it is for: one written part is corrupted in one place, and the check must name the fault. */
import assert from 'node:assert/strict';

/** Where a part is corrupted, what stands there instead, and what the check says; "|" parts several answers that do. */
export type Fault = readonly [part: string, from: string | RegExp, to: string, says: string];

export function assertNamed(
  faults: readonly Fault[],
  textOf: (part: string) => string,
  problemsWith: (part: string, corrupt: string) => readonly string[],
): void {
  for (const [part, from, to, says] of faults) {
    const text = textOf(part);
    const corrupt = text.replace(from, () => to);
    assert.ok(corrupt !== text, `${part} does not hold ${from}: ${text}`);
    const problems = problemsWith(part, corrupt);
    assert.ok(
      says.split('|').some(one => problems.some(problem => problem.includes(one))),
      `${part}: ${from} → ${to}\n  wanted: ${says}\n  said: ${problems.join('\n        ')}`,
    );
  }
}
