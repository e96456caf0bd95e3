/**
 * Groups of rows or of columns, as Excel's outline treats them: what grouping, closing, opening and the level buttons do
 * to the lines of one axis. Nothing is read or written here: `at` answers a line as it now stands, and each question
 * answers the lines that change.
 *
 * A group is a run of lines deeper than the line that sums it up, which comes after it (`below`) or before it.
 */

export type LineState = {
  /** How many groups the line is in, 0 to 7. */
  readonly level: number;
  readonly hidden: boolean;
  /** The mark that a closed group's summary carries. */
  readonly collapsed: boolean;
};

export type LineReader = (line: number) => LineState;
export type ChangedLines = ReadonlyMap<number, LineState>;
type Detail = { readonly lo: number; readonly hi: number; readonly level: number };
type OutlineGroup = Detail & { readonly summary: number | null };
type Shown = { readonly lines: ChangedLines; readonly detail: Detail };

export const MAX_LEVEL = 7;

/** Changes gathered: a line's later change lies over its earlier one. */
class Changes extends Map<number, LineState> {
  readonly #at: LineReader;

  constructor(at: LineReader) {
    super();
    this.#at = at;
  }

  change(line: number, { level, hidden, collapsed }: Partial<LineState>): void {
    const now = this.get(line) ?? this.#at(line);
    this.set(line, stateOf(level ?? now.level, hidden ?? now.hidden, collapsed ?? now.collapsed));
  }
}

/** There are few ways for a line to stand, and there may be a million lines: those that stand alike share one record. */
const STATES = Array.from({ length: (MAX_LEVEL + 1) * 4 }, (_, at): LineState => {
  return { level: at >> 2, hidden: (at & 2) > 0, collapsed: (at & 1) > 0 };
});

export const stateOf = (level: number, hidden: boolean, collapsed: boolean): LineState =>
  // A file may say anything.
  STATES[level * 4 + (hidden ? 2 : 0) + (collapsed ? 1 : 0)] ?? { level, hidden, collapsed };

// ---- Grouping -------------------------------------------------------------------------------------------------------

export function group(
  at: LineReader,
  lo: number,
  hi: number,
): { readonly lines: ChangedLines } | { readonly tooDeep: number } {
  const lines = new Changes(at);
  for (let line = lo; line <= hi; line++) {
    const { level } = at(line);
    if (level >= MAX_LEVEL) return { tooDeep: line };
    lines.change(line, { level: level + 1 });
  }
  return { lines };
}

export function ungroup(
  at: LineReader,
  lo: number,
  hi: number,
): { readonly lines: ChangedLines } | { readonly none: true } {
  const lines = new Changes(at);
  for (let line = lo; line <= hi; line++) {
    const { level } = at(line);
    if (level > 0) lines.change(line, { level: level - 1 });
  }
  return lines.size > 0 ? { lines } : { none: true };
}

// ---- Which group ----------------------------------------------------------------------------------------------------

/** The lines summed up at a line. */
function detailOf(at: LineReader, summary: number, below: boolean, last: number): Detail | null {
  const { level } = at(summary);
  const step = below ? -1 : 1;
  const deeper = (line: number): boolean => line >= 1 && line <= last && at(line).level > level;
  const near = summary + step;
  if (!deeper(near)) return null;
  let far = near;
  while (deeper(far + step)) far += step;
  return { lo: Math.min(near, far), hi: Math.max(near, far), level: level + 1 };
}

/** The line that sums up the group a line is in at its own level. */
function totalsLineOf(at: LineReader, line: number, below: boolean, last: number): number | null {
  const { level } = at(line);
  if (level === 0) return null;
  const step = below ? 1 : -1;
  let summary = line;
  while (summary >= 1 && summary <= last && at(summary).level >= level) summary += step;
  return summary >= 1 && summary <= last ? summary : null;
}

/** Every group among the grouped lines, the shallowest level first. */
export function groupsOf(
  at: LineReader,
  grouped: Iterable<number>,
  below: boolean,
  last: number,
): readonly OutlineGroup[] {
  const lines = [...grouped].sort((a, b) => a - b);
  const deepest = lines.reduce((most, line) => Math.max(most, at(line).level), 0);
  const groups: OutlineGroup[] = [];
  for (let level = 1; level <= deepest; level++) {
    let lo: number | null = null;
    let hi = 0;
    const finish = (): void => {
      if (lo === null) return;
      const summary = below ? hi + 1 : lo - 1;
      groups.push({ lo, hi, level, summary: summary < 1 || summary > last ? null : summary });
      lo = null;
    };
    for (const line of lines) {
      if (at(line).level < level) continue;
      if (lo !== null && line !== hi + 1) finish();
      lo ??= line;
      hi = line;
    }
    finish();
  }
  return groups;
}

// ---- Closing and opening --------------------------------------------------------------------------------------------

/** Closes the group summed up at a line, else the one the line is in. */
export function close(at: LineReader, line: number, below: boolean, last: number): Shown | null {
  let summary: number | null = line;
  let detail = detailOf(at, line, below, last);
  if (!detail) {
    summary = totalsLineOf(at, line, below, last);
    detail = summary === null ? null : detailOf(at, summary, below, last);
  }
  if (summary === null || !detail) return null;
  const lines = new Changes(at);
  for (let one = detail.lo; one <= detail.hi; one++) lines.change(one, { hidden: true });
  lines.change(summary, { collapsed: true });
  return { lines, detail };
}

/** Opens the group summed up at a line; groups inside it that are closed stay closed. */
export function open(at: LineReader, summary: number, below: boolean, last: number): Shown | null {
  const detail = detailOf(at, summary, below, last);
  if (!detail) return null;
  const lines = new Changes(at);
  const show = (lo: number, hi: number, level: number): void => {
    for (let line = lo; line <= hi; line++) {
      if (at(line).level <= level) {
        lines.change(line, { hidden: false });
        continue;
      }
      const from = line;
      while (line < hi && at(line + 1).level > level) line++;
      const inner = below ? line + 1 : from - 1;
      const closed = inner >= detail.lo && inner <= detail.hi && at(inner).collapsed;
      if (!closed) show(from, line, level + 1);
    }
  };
  show(detail.lo, detail.hi, detail.level);
  lines.change(summary, { collapsed: false });
  return { lines, detail };
}

/** The level buttons: lines in fewer than `shown` groups show. */
export function showLevels(
  at: LineReader,
  shown: number,
  grouped: Iterable<number>,
  below: boolean,
  last: number,
): { readonly lines: ChangedLines } {
  const all = [...grouped];
  const lines = new Changes(at);
  for (const line of all) lines.change(line, { hidden: at(line).level >= shown });
  for (const { summary, level } of groupsOf(at, all, below, last)) {
    if (summary !== null && level <= shown) lines.change(summary, { collapsed: level === shown });
  }
  return { lines };
}

/** Every group goes and its lines show. A line hidden by hand outside any group stays hidden. */
export function clear(
  at: LineReader,
  grouped: Iterable<number>,
  marked: Iterable<number>,
): { readonly lines: ChangedLines } {
  const lines = new Changes(at);
  for (const line of grouped) lines.change(line, { level: 0, hidden: false });
  for (const line of marked) lines.change(line, { collapsed: false });
  return { lines };
}
