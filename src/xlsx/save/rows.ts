/**
 * The rows of a written sheet read back: each may differ only in the height, format, group and hiding it was given, and
 * rows and cells stand in order.
 */
import type { RowState, StyledLines } from '../rail/types/questions.ts';
import { isTrue, numberIn } from '../read/tags.ts';
import type { RowEntry, ScannedSheet } from '../read/types.ts';
import { lineAt, lookProblem } from './looks.ts';
import { cellRef } from './text.ts';
import type { CellReading, FittedRow, Looks, SheetReading, SheetWants } from './types.ts';

type RowsContext = {
  /** The sheet's name now. */
  readonly name: string;
  readonly wasScan: ScannedSheet;
  readonly wants: SheetWants;
  readonly looks: Looks;
};

type Attrs = ReadonlyMap<string, string>;

const NO_ATTRS: Attrs = new Map();
const HIDDEN = [['hidden', '1']] as const;

/**
 * Each of these has a check and a message of its own in rowProblems, so restOf is told to leave
 * them out.
 */
const ROW_OWN = ['s', 'customFormat', 'ht', 'customHeight', 'hidden', 'outlineLevel', 'collapsed'];
/**
 * What fitting a row to its text may rewrite. In a row that was not fitted, thickTop and thickBot
 * count among the rest and may not change.
 */
const FITTED = ['ht', 'thickTop', 'thickBot'];
const FIT_OWN = [...ROW_OWN, ...FITTED];

/**
 * The prefix before the name is the file's own choice, so only the end of the name is matched.
 */
const isDescent = (name: string): boolean => /(?:^|:)dyDescent$/.test(name);

/** What a row says besides what may change of it; the number alone counts as nothing. */
function restOf(attrs: Attrs | null, row: number, except: readonly string[], fitted: boolean): string {
  const pairs = [...(attrs ?? [['r', String(row)] as const])];
  // The pairs keep the order they were read in, so two of them that changed places count as a
  // change.
  return JSON.stringify(pairs.filter(([name]) => !except.includes(name) && !(fitted && isDescent(name))));
}

/** What a row is held to, and all that it said and says but its number: neighbours mostly agree in all of it. */
type RowSeen = {
  readonly state: RowState | undefined;
  readonly fitted: FittedRow | undefined;
  readonly look: StyledLines | undefined;
  readonly said: string | null;
  readonly before: string | null;
};

/**
 * The first three are compared by identity. Equal copies are not recognised, which costs one more
 * full check and never a wrong answer.
 */
const sameRow = (a: RowSeen, b: RowSeen): boolean =>
  a.state === b.state && a.fitted === b.fitted && a.look === b.look && a.said === b.said && a.before === b.before;

/** "" for a row that is not there, null for one whose number does not come first. */
function besidesNumber(text: string | undefined, row: number): string | null {
  // Rows 4 and 5 that both say s="2" leave the same `,["s","2"]]` once the number is cut off, and
  // so can be compared as strings.
  const number = `[["r","${row}"]`;
  return text === undefined ? '' : text.startsWith(number) ? text.slice(number.length) : null;
}

/**
 * Four passes: the rows written, the rows asked for and not written, the ends of each formatted
 * run, and the rows that went. A row's reading is its attributes as JSON pairs, so in the first
 * pass a row that nothing was asked of is settled by comparing strings, without parsing.
 */
export function rowProblems(
  { name, wasScan, wants, looks }: RowsContext,
  before: SheetReading,
  after: SheetReading,
): string[] {
  const problems: string[] = [];
  /** What a row says by not being listed. */
  const unlistedHidden = wants.unlistedHidden ?? wasScan.format.zeroHeight;
  // Where unlisted rows are hidden, a row 9 that is new in the file has to say hidden="1", or it
  // would come to show.
  const unlisted = (row: number): Attrs => new Map([['r', String(row)], ...(unlistedHidden ? HIDDEN : [])]);
  const attrsOf = (text: string | undefined): Attrs | null =>
    text === undefined ? null : new Map(JSON.parse(text) as [string, string][]);
  // The last row found right. One that agrees with it in all but the number is right as well, so a
  // long run formatted alike is parsed once.
  let sound: RowSeen | null = null;
  for (const [row, text] of after.rows) {
    const old = before.rows.get(row);
    const state = wants.rows.get(row);
    const fitted = wants.fitted.get(row);
    const look = lineAt(wants.rowLooks, row);
    if (!state && !fitted && !look) {
      if (text !== (old ?? JSON.stringify([...unlisted(row)]))) problems.push(`${name}: row ${row} changed`);
      continue;
    }
    const seen = { state, fitted, look, said: besidesNumber(text, row), before: besidesNumber(old, row) };
    if (sound !== null && sameRow(sound, seen)) continue;
    const found = problems.length;
    const now = attrsOf(text)!;
    const was = attrsOf(old) ?? unlisted(row);
    const say = (phrase: string): void => void problems.push(`${name}: row ${row} ${phrase}`);
    const format = (): void => {
      const problem = look && lookProblem(look, { s: numberIn(now.get('s')) ?? 0 }, looks);
      if (problem) say(problem);
    };
    // A row that was given a state answers to that state. One that was only fitted to its text has
    // to keep its group, its hiding and whether its height is fixed.
    if (state || fitted) {
      if (state) for (const phrase of sizeProblems(state, now)) say(phrase);
      else if (['customHeight', 'hidden', 'outlineLevel', 'collapsed'].some(one => now.get(one) !== was?.get(one))) {
        say('changed in more than its height');
      }
      // Whether the height is fixed: as asked, or as the row said before where nobody sized it. A
      // fixed height is not refitted.
      const custom = state ? state.custom : isTrue(was?.get('customHeight') ?? null);
      if (fitted)
        for (const phrase of fitProblems(
          fitted,
          { sized: state !== undefined, custom },
          now,
          was,
          wasScan.format.defaultRowHeight,
        ))
          say(phrase);
      else if (state && !state.custom && !state.fit && now.get('ht') !== was?.get('ht')) {
        say('changed its height, and nothing sized it');
      }
      if (look) format();
      else if (now.get('s') !== was?.get('s') || now.get('customFormat') !== was?.get('customFormat')) {
        say('changed its format, and nothing formatted it');
      }
      const own = fitted ? FIT_OWN : ROW_OWN;
      if (restOf(now, row, own, fitted !== undefined) !== restOf(was, row, own, fitted !== undefined)) {
        say('changed in more than its height, its format, its group and whether it shows');
      }
    } else {
      // A row's s takes effect only beside customFormat, so an s alone is no format given.
      if (isTrue(now.get('customFormat') ?? null)) format();
      else say('was given a format and does not say it has one');
      const own = ['s', 'customFormat'];
      if (restOf(now, row, own, false) !== restOf(was, row, own, false)) say('changed in more than its format');
    }
    // A row with a problem is no measure for the next, so each faulty one is named. Nor is one
    // whose number does not come first: its null would equal any other null.
    if (problems.length === found && seen.said !== null && seen.before !== null) sound = seen;
  }
  // A row that is not listed is judged by what its absence says. One to be 30 high fails for want
  // of customHeight, and one to be shown fails where unlisted rows are hidden.
  for (const [row, state] of wants.rows) {
    if (after.rows.has(row)) continue;
    for (const phrase of sizeProblems(state, unlisted(row))) problems.push(`${name}: row ${row} ${phrase}`);
  }
  for (const row of wants.rowLooks.flatMap(({ first, last }) => (first === last ? [first] : [first, last]))) {
    if (!after.rows.has(row)) problems.push(`${name}: row ${row} was given a format and does not say it has one`);
  }
  for (const [row, text] of before.rows) {
    if (after.rows.has(row)) continue;
    const was = attrsOf(text) ?? NO_ATTRS;
    // Such a row showed only because it was listed. This is told by itself, and what else the row
    // said is not looked at.
    if (unlistedHidden && !wants.rows.has(row) && !isTrue(was.get('hidden') ?? null)) {
      problems.push(`${name}: row ${row} went, and is hidden by that`);
      continue;
    }
    const fitted = wants.fitted.get(row);
    // What it was to lose it may go without: a height that its text alone had made, the group it was in.
    const lost = new Set(['r', ...(wants.rows.has(row) ? ROW_OWN : []), ...(fitted?.fit ? FITTED : [])]);
    // A fitted row that said only its number, ht and descent may go. Had it an s too, it would
    // also need an entry in `wants.rows`.
    if ([...was.keys()].some(attribute => !lost.has(attribute) && !isDescent(attribute))) {
      problems.push(`${name}: row ${row} went`);
    } else if (fitted?.fit) {
      const how = { sized: wants.rows.has(row), custom: false };
      // No attributes stand for the missing row, so it may be gone only where its fit is the
      // default height without heavy lines.
      for (const phrase of fitProblems(fitted, how, NO_ATTRS, was, wasScan.format.defaultRowHeight)) {
        problems.push(`${name}: row ${row} ${phrase}`);
      }
    }
  }
  return problems;
}

/**
 * An attribute that is not there reads as shown, level 0 and not closed, so this serves unlisted
 * rows too. Without a custom height it only refuses customHeight; ht itself is judged by the
 * caller or by fitProblems.
 */
function* sizeProblems(state: RowState, now: Attrs): Generator<string> {
  const says = (name: string): boolean => isTrue(now.get(name) ?? null);
  const custom = state.custom
    ? says('customHeight') && numberIn(now.get('ht')) === state.height
    : !says('customHeight');
  if (!custom) yield 'is not the height it was given';
  if (says('hidden') !== state.hidden) yield `is not ${state.hidden ? 'hidden' : 'shown'} as it should be`;
  const level = numberIn(now.get('outlineLevel')) ?? 0;
  if (level !== state.level) yield `is at group level ${level}, and should be at ${state.level}`;
  if (says('collapsed') !== state.collapsed) {
    yield `${state.collapsed ? 'does not say' : 'says'} the group it sums up is closed`;
  }
}

function* fitProblems(
  { fit, dyText }: FittedRow,
  { sized, custom }: { readonly sized: boolean; readonly custom: boolean },
  now: Attrs,
  was: Attrs | null,
  defaultHeight: number,
): Generator<string> {
  // No fit means that only the descent was to be renewed: the heavy lines stay as they were, and
  // so does ht unless the row was sized, which sizeProblems judges.
  if (fit === null) {
    const kept = sized ? ['thickTop', 'thickBot'] : ['ht', 'thickTop', 'thickBot'];
    if (kept.some(name => now.get(name) !== was?.get(name))) {
      yield "changed in more than its text's descent";
    }
  } else {
    // A row as high as the default says no ht: with a default of 15, a fit of 15 expects none and
    // a fit of 18 expects 18.
    const height = fit.ht === defaultHeight ? null : fit.ht;
    if (custom ? !sized && now.get('ht') !== was?.get('ht') : numberIn(now.get('ht')) !== height) {
      yield custom ? 'lost the height it was given' : 'is not the height its fonts and lines make it';
    }
    if (isTrue(now.get('thickTop') ?? null) !== fit.top || isTrue(now.get('thickBot') ?? null) !== fit.bottom) {
      yield 'does not say the heavy lines along it';
    }
  }
  const descent = [...now].find(([name]) => isDescent(name))?.[1];
  // A row that says nothing of its text is one that Excel is to fit.
  if (descent !== undefined && descent !== dyText) yield "does not say its text's descent";
}

/** The two things Excel repairs a sheet for: rows, and cells in a row, that do not rise. A row of the file's may have had them. */
export function orderProblems(
  name: string,
  rows: readonly RowEntry[],
  before: SheetReading,
  after: SheetReading,
): string[] {
  // An equal number is late as well. For rows 1, 4, 3 this finds the third, told as row 3 after
  // row 4.
  const late = rows.findIndex((row, at) => at > 0 && row.r <= rows[at - 1]!.r);
  const problems = late > 0 ? [`${name}: row ${rows[late]!.r} comes after row ${rows[late - 1]!.r}`] : [];
  const cells = lateCells(after);
  const had = new Set(cells.length === 0 ? [] : lateCells(before));
  // Both cells are named in the wording, so a pair that the file already had out of order is
  // passed over and only a new one is told.
  const fresh = cells.find(said => !had.has(said));
  return fresh === undefined ? problems : [...problems, `${name}: ${fresh}`];
}

function lateCells({ cells }: SheetReading): readonly string[] {
  const late: string[] = [];
  let last: CellReading | null = null;
  for (const cell of cells.values()) {
    if (cell.twice) continue;
    if (last?.row === cell.row && cell.col <= last.col) {
      late.push(`${cellRef(cell.row, cell.col)} comes after ${cellRef(last.row, last.col)}`);
    }
    // Moves on even after a late cell: for C2, A2, B2 only A2 is told, since B2 rises from it.
    last = cell;
  }
  return late;
}
