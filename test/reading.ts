/** The answer of a reading that goes step by step, taken to its end at once. */
export function readThrough<Answer>(reading: Generator<void, Answer, void>): Answer {
  for (;;) {
    const step = reading.next();
    if (step.done === true) return step.value;
  }
}
