/**
 * The green triangles of cells that an error check warns about. They are asked for once the cells in sight have come to
 * rest, for these alone, and again after cells changed; until then those drawn stay.
 */
import type { Part, Parts } from './heads.ts';
import type { GridState } from './types.ts';

/** Milliseconds. */
const AT_REST = 60;

const NONE: ReadonlySet<number> = new Set();

export const isWarned = (state: GridState, row: number, col: number): boolean =>
  state.warned.get(row)?.has(col) === true;

export function makeWarnings(state: GridState, schedule: () => void) {
  let wanted = '';
  let view: GridState['view'] = null;
  let timer: ReturnType<typeof setTimeout> | undefined;

  /** Called with what every draw showed. */
  function look({ main, top, left, corner }: Parts): void {
    const { warnings, answers } = state;
    if (!warnings) return;
    const parts = [main, top, left, corner].filter(part => part !== null);
    const now = `${answers} ${parts.map(({ r0, r1, c0, c1 }) => `${r0}:${r1}:${c0}:${c1}`).join(' ')}`;
    if (now === wanted && view === state.view) return;
    wanted = now;
    view = state.view;
    clearTimeout(timer);
    timer = setTimeout(() => {
      for (const part of parts) {
        const { r0: top, r1: bottom, c0: left, c1: right } = part;
        warnings({ top, left, bottom, right }).then(
          found => {
            if (wanted === now && view === state.view && take(part, found)) schedule();
          },
          // Asked again with the next change.
          () => {},
        );
      }
    }, AT_REST);
  }

  /** Whether a triangle came or went. A row's set stays the same one as long as it says the same. */
  function take({ r0, r1, c0, c1 }: Part, found: readonly (readonly [row: number, col: number])[]): boolean {
    let changed = false;
    const byRow = Map.groupBy(found, ([row]) => row);
    for (let row = r0; row <= r1; row++) {
      const before = state.warned.get(row) ?? NONE;
      const beside = [...before].filter(col => col < c0 || col > c1);
      const after = new Set([...beside, ...(byRow.get(row) ?? []).map(([, col]) => col)]);
      if (after.size === before.size && [...after].every(col => before.has(col))) continue;
      state.warned.set(row, after);
      changed = true;
    }
    return changed;
  }

  return { look };
}
