/**
 * Whole rows and columns inserted and deleted. Such a change moves the ground that every other entry stands on: the frame
 * writes the parts anew by it, and the entries standing on its sheet move with their cells. Taking it back moves them
 * back.
 */

import { areaOfLines, axisEnd, cutsThrough, linesOf, overlaps, shiftFormula } from '../write/refshift.ts';
import { changeWords, naming, shiftProblem, shiftWorkbook } from '../write/shiftbook.ts';
import { areaRef, MAX_COL, MAX_ROW, refOf, wholeKind } from './areas.ts';
import { NO_SUCH_SHEET, NOT_WRITTEN_BACK, SUMMARY_HELD } from './checks.ts';
import { frame, olderBlocks, scanOf } from './frame.ts';
import { shiftedFrame } from './framesteps.ts';
import { isAdded, sheetInfo, targetOf } from './identity.ts';
import { keyOfEntry, PLACED } from './kinds.ts';
import { areasOfEntry, type FormulaOf, movedEntry } from './linesmoved.ts';
import { recalculation } from './recalc.ts';
import { NAMES_CHANGED, ruleNaming } from './sheets.ts';
import { allFormulas, formulaNames, namesSheet, whereOf } from './sheetsindex.ts';
import { drop, inOrder, nextId, original, put, readOnlyProblem, refuse, standing, stands, standsOn } from './state.ts';
import type {
  EntryKey,
  LineChange,
  RailEntry,
  RailFeature,
  RailKind,
  RailResult,
  RailState,
  Recalculation,
  SheetInfo,
  SheetKey,
  ShiftEntry,
  SubtotalsEntry,
} from './types.ts';
import { membersOf, takeBackMember } from './undo.ts';
import { sheetRef } from './words.ts';

const placedKinds: ReadonlySet<RailKind> = new Set(PLACED);

/** "So row 5 is left as it is." */
const leftAs = (change: LineChange): string =>
  `${changeWords(change)} ${change.count === 1 ? 'is left as it is' : 'are left as they are'}`;

// ---- The change -------------------------------------------------------------------------------------------------------------

export type LinesAsked = {
  readonly axis: string;
  readonly at: unknown;
  readonly count: unknown;
  readonly insert: unknown;
};

export function shiftLines(rail: RailState, key: SheetKey, asked: LinesAsked): RailResult {
  const change: LineChange = {
    axis: asked.axis === 'col' ? 'col' : 'row',
    at: Number(asked.at),
    count: Number(asked.count),
    insert: Boolean(asked.insert),
  };
  const problem = shiftCheck(rail, key, change);
  if (problem) return refuse(problem);
  const made = shiftApply(rail, key, change);
  if ('why' in made) return refuse(made.why);
  let worked: Recalculation | null = null;
  try {
    worked = recalculation(rail);
  } finally {
    // Also after a fault: nothing could be shown or saved with the change standing.
    if (!worked?.ok) takeBackShift(rail, made.entry);
  }
  if (!worked.ok) return refuse(`${worked.why}. So ${leftAs(change)}.`);
  return { ok: true, entry: made.entry, recalculated: worked.count };
}

// ---- Whether it can be made ---------------------------------------------------------------------------------------------------

export type ShiftOptions = {
  /** Check that every part the change writes can be written back; a batch asks it once. */
  readonly parts?: boolean;
  /** The batch whose own entries already stand on the sheet. */
  readonly group?: number | null;
};

/** Why rows or columns cannot be inserted or deleted, in one sentence, or null. */
export function shiftCheck(
  rail: RailState,
  key: SheetKey,
  change: LineChange,
  { parts = true, group = null }: ShiftOptions = {},
): string | null {
  const info = sheetInfo(rail, key);
  const early =
    (info?.part && besideChanged(rail, info.part)) ||
    (info && lockProblem(rail, key, change)) ||
    readOnlyProblem(rail) ||
    (stands(rail, 'name') ? NAMES_CHANGED : null);
  if (early) return early;
  if (!info) return NO_SUCH_SHEET;
  const { part, name } = info;
  if (part === null || info.type !== 'worksheet') {
    return `"${name}" is not a sheet of cells, so it has no rows or columns to change.`;
  }
  if (rail.ask.summaryOn(rail, part)) return SUMMARY_HELD;
  if (!original(rail, part).roundTrips) return NOT_WRITTEN_BACK;
  const sheet = targetOf(rail, key);
  const formulas = allFormulas(rail);
  const context = {
    book: frame(rail).view,
    sheet,
    formulas,
    whereOf: (formula: (typeof formulas)[number]) => whereOf(rail, formula),
    lockAsked: true,
    scan: scanOf(rail, part),
  };
  return (
    shiftProblem(context, change) ??
    copyProblem(rail, key, name) ??
    unmovedProblem(rail, { ...info, part }, change, group) ??
    blockProblem(rail, part, change) ??
    placedProblem(rail, part, name, change) ??
    (parts ? writtenProblem(rail, key, change) : null)
  );
}

const BESIDE: readonly (readonly [RailKind, string])[] = [
  ['link', 'Links'],
  ['note', 'Notes'],
  ['thread', 'Comments'],
  ['thing', 'Pictures or shapes'],
];

function besideChanged(rail: RailState, part: string): string | null {
  const found = BESIDE.find(([kind]) => standsOn(rail, part, kind));
  return found
    ? `${found[1]} were changed on this sheet since the workbook was saved. Save it first, then put rows or columns in or take them out.`
    : null;
}

function lockProblem(rail: RailState, key: SheetKey, change: LineChange): string | null {
  const { axis, at, count, insert } = change;
  if (!Number.isInteger(at) || !Number.isInteger(count) || at < 1 || count < 1) return null;
  const act = `${insert ? 'insert' : 'delete'}-${axis === 'row' ? 'rows' : 'columns'}` as const;
  return rail.ask.lockStops(rail, key, act, areaOfLines(change));
}

/** A copy made here has its formulas from the sheet as opened, and nothing moves what they read elsewhere. */
function copyProblem(rail: RailState, key: SheetKey, name: string): string | null {
  const { name: written } = targetOf(rail, key);
  const reader = allFormulas(rail).find(
    formula =>
      formula.where.kind === 'sheet' &&
      isAdded(formula.where.sheet) &&
      formula.where.sheet !== key &&
      formulaNames(formula, written),
  );
  return reader
    ? `The formula in ${whereOf(rail, reader)} is on a copy made since this workbook was saved, and reads "${name}". Save the workbook first, then change its rows or columns.`
    : null;
}

/** What a change of the sheet was that does not move with lines, in words; null for one that does. */
function unmoved(entry: RailEntry): string | null {
  switch (entry.kind) {
    case 'rules':
      return 'entry rules were changed';
    case 'sift':
      return 'it was sifted';
    case 'paste':
      // Only a sort's note that the sheet itself keeps is moved.
      return entry.how === 'sort' && entry.sortState?.where !== 'sheet' ? 'it was sorted' : null;
    case 'whatif':
      return 'a what-if table was made';
    case 'scenarios':
    case 'scenarios-shown':
      return 'its saved cases were changed';
    case 'view':
      return entry.aspect === 'panes' ? 'its panes were set' : null;
    default:
      return null;
  }
}

const UNMOVED_PAPER = new Map([
  ['breaks', 'its page breaks were set'],
  ['area', 'its print area was set'],
  ['titles', 'what repeats on every page was set'],
]);

function unmovedProblem(
  rail: RailState,
  { key, name, part }: SheetInfo & { readonly part: string },
  change: LineChange,
  group: number | null,
): string | null {
  const sentence = (sheet: string, what: string): string =>
    `"${sheet}" has changes from when ${what} here, which do not move with inserted or deleted ${change.axis === 'row' ? 'rows' : 'columns'} yet. Undo them first, or save and open the workbook again.`;
  for (const entry of rail.entries.values()) {
    if (entry.part !== part || (group !== null && (entry.group === group || entry.id === group))) continue;
    const what = unmoved(entry);
    if (what) return sentence(name, what);
  }
  for (const entry of inOrder(rail, 'paper')) {
    const what = entry.part === part ? UNMOVED_PAPER.get(entry.aspect) : undefined;
    if (what) return sentence(name, what);
  }
  const rule = ruleNaming(rail, targetOf(rail, key).name, part);
  if (rule !== null) return sentence(rule, 'entry rules were changed');
  const summary = inOrder(rail, 'summary').find(entry => entry.list.sheet === key);
  return summary ? sentence(name, 'a summary table was made of its cells') : null;
}

/** An array formula of the older kind typed here, which the change would cut through. */
function blockProblem(rail: RailState, part: string, change: LineChange): string | null {
  const cut = olderBlocks(rail, part).find(({ typed, area }) => typed && cutsThrough(area, change));
  return cut
    ? `The array formula in ${refOf(cut.row, cut.col)} covers ${areaRef(cut.area)}, and this change would cut through it. Excel refuses to change part of an array.`
    : null;
}

/** Entries whose cells the change would delete, or push off the sheet. */
function placedProblem(rail: RailState, part: string, name: string, change: LineChange): string | null {
  const rows = change.axis === 'row';
  for (const entry of rail.entries.values()) {
    if (entry.part !== part || !placedKinds.has(entry.kind)) continue;
    if (rows ? entry.kind === 'width' || entry.kind === 'cols' : entry.kind === 'rows') continue;
    for (const area of areasOfEntry(entry)) {
      const whole = area.kind ?? wholeKind(area);
      if (whole === 'sheet' || whole === (rows ? 'cols' : 'rows')) continue;
      if (change.insert && linesOf(area, change)[1] > axisEnd(change) - change.count) {
        return `There are changes standing at the end of "${name}" (${entry.ref}) that would be pushed off it. Undo them first.`;
      }
      if (!change.insert && overlaps(area, change)) {
        return `There are changes standing in ${changeWords(change)} of "${name}" (${entry.ref}). Undo them first, then delete.`;
      }
    }
  }
  return null;
}

/** Markup, but for the texts and looks of cells, which no line moves. */
const MOVED_PARTS = /^(?!.*(?:sharedStrings|styles|theme\d*)\.xml$).*\.(?:xml|vml|rels)$/i;

/** A part that the change would write, and that does not write back exactly. */
function writtenProblem(rail: RailState, key: SheetKey, change: LineChange): string | null {
  const { pkg } = rail.book;
  const odd = pkg.names().filter(part => MOVED_PARTS.test(part) && !original(rail, part).roundTrips);
  // Working the change out for every part is only worth it where one could refuse it.
  if (odd.length === 0) return null;
  const written = shiftWorkbook({ book: frame(rail).view, sheet: targetOf(rail, key) }, change);
  return odd.some(part => written.has(part))
    ? `Part of this workbook that changing ${changeWords(change)} would rewrite is stored in a way this app cannot write back exactly as it was, so it is left as it is.`
    : null;
}

// ---- Making it ------------------------------------------------------------------------------------------------------------------

/** What the formulas typed here become, by the text they had and the sheet they stand on; or why one cannot follow. */
function typedFormulas(rail: RailState, key: SheetKey, change: LineChange): FormulaOf | { readonly why: string } {
  const names = naming(targetOf(rail, key).name);
  const shifted = (text: string, sheet: SheetKey) =>
    shiftFormula(text, change, prefix => (prefix === null ? sheet === key : names(prefix)));
  for (const { sheet, ref, value } of inOrder(rail, 'value')) {
    if (value.kind !== 'f') continue;
    const { bad, lost } = shifted(value.text, sheet);
    const where = `${sheetRef(sheetInfo(rail, sheet)?.name ?? '')}!${ref}`;
    if (bad) return { why: `The formula typed in ${where} could not be read again, so ${leftAs(change)}.` };
    if (lost) {
      return {
        why: `The formula typed in ${where} reads cells this would delete — it would read #REF!. Change it or undo it first.`,
      };
    }
  }
  return (text, sheet) => shifted(text, sheet).text;
}

/**
 * Makes the entry and moves the sheet's entries with their cells. Nothing is worked out yet: a batch does that once, at
 * its end. `extra` goes on the entry.
 */
export function shiftApply(
  rail: RailState,
  key: SheetKey,
  change: LineChange,
  extra: { readonly group?: number } = {},
): { readonly entry: ShiftEntry } | { readonly why: string } {
  const formulaOf = typedFormulas(rail, key, change);
  if (typeof formulaOf !== 'function') return formulaOf;
  const before = new Map<EntryKey, RailEntry>();
  const moved = new Map<RailEntry, RailEntry>();
  const standing: RailEntry[] = [];
  for (const [at, entry] of rail.entries) {
    const now = movedEntry(entry, key, change, formulaOf);
    const placed = entry.sheet === key && placedKinds.has(entry.kind);
    if (!placed && now === entry) continue;
    before.set(at, entry);
    standing.push(now);
    noteMoved(moved, now, entry);
  }
  const { part } = targetOf(rail, key);
  const lines = areaOfLines(change);
  const ref = areaRef(
    change.axis === 'row' ? { ...lines, left: 1, right: MAX_COL } : { ...lines, top: 1, bottom: MAX_ROW },
  );
  const entry: ShiftEntry = {
    ...change,
    id: nextId(rail),
    kind: 'shift',
    sheet: key,
    part,
    ref,
    before,
    moved,
    ...extra,
  };
  for (const at of before.keys()) drop(rail, at);
  for (const one of standing) put(rail, one);
  put(rail, entry);
  return { entry };
}

/** Notes how an entry was before it moved, and the entries that it keeps to be put back. */
function noteMoved(moved: Map<RailEntry, RailEntry>, now: RailEntry, was: RailEntry): void {
  moved.set(now, was);
  if (now.under && was.under) noteMoved(moved, now.under, was.under);
  const [gone, wasGone] = [now, was].map(one => (one.kind === 'clear' || one.kind === 'together' ? one.gone : null));
  if (!gone || !wasGone) return;
  const byId = new Map(Array.from(wasGone.values(), one => [one.id, one]));
  for (const one of gone.values()) noteMoved(moved, one, byId.get(one.id) ?? one);
}

// ---- Taking it back ---------------------------------------------------------------------------------------------------------------

/** The entries that the change moved and that still stand, or stand again, go back to where they were. */
function takeBackShift(rail: RailState, { moved, ...entry }: ShiftEntry): void {
  const back: RailEntry[] = [];
  for (const [at, one] of [...rail.entries]) {
    const was = moved.get(one);
    if (!was) continue;
    drop(rail, at);
    back.push(was);
  }
  for (const one of back) put(rail, one);
  drop(rail, `sh:${entry.id}`);
}

/** A change of many totals, with the rows it put in or took out. */
export function takeBackGroup(rail: RailState, leader: SubtotalsEntry): void {
  const members = membersOf(rail, leader.id);
  for (const member of members) if (member.kind !== 'shift') takeBackMember(rail, member);
  for (const member of members) if (member.kind === 'shift') takeBackShift(rail, member);
  for (const [at, entry] of [...rail.entries]) if (entry.group === leader.id) drop(rail, at);
  drop(rail, keyOfEntry(leader));
}

/** Kinds that stand on a sheet's lines without moving with them; a newer one keeps an older shift where it is. */
const STANDS_ON_LINES: ReadonlySet<RailKind> = new Set<RailKind>([
  ...PLACED,
  'shift',
  'subtotals',
  'rules',
  'sift',
  'whatif',
  'scenarios',
  'scenarios-shown',
  'link',
  'note',
  'thread',
  'thing',
  'summary',
]);

const onLines = (entry: RailEntry): boolean =>
  STANDS_ON_LINES.has(entry.kind) ||
  (entry.kind === 'paper' && UNMOVED_PAPER.has(entry.aspect)) ||
  (entry.kind === 'view' && entry.aspect === 'panes');

const newestFirst = (name: string): string =>
  `There are changes made on "${name}" since this one. Take those back first — newest first, as in Excel.`;

const nameNow = (rail: RailState, sheet: SheetKey): string =>
  sheetInfo(rail, sheet)?.name ?? targetOf(rail, sheet).name;

function shiftBackProblem(rail: RailState, entry: ShiftEntry): string | null {
  const { name } = targetOf(rail, entry.sheet);
  const reads = (text: string | null): boolean => text !== null && namesSheet(text, name);
  const newer = [...rail.entries.values()].filter(one => one.id > entry.id);
  const stays = newer.some(one => {
    if (one.part === entry.part) return onLines(one);
    if (one.kind === 'value') return one.value.kind === 'f' && reads(one.value.text);
    if (one.kind === 'rules') return one.rules.some(rule => reads(rule.formula1) || reads(rule.formula2));
    return one.kind === 'summary' && one.list.sheet === entry.sheet;
  });
  if (stays) return newestFirst(nameNow(rail, entry.sheet));
  // A formula that a newer change on another sheet rewrote as well would go back to before both.
  const moved = new Set([...entry.before.values()].map(one => one.id));
  const later = standing(rail, 'shift').find(
    one => one.id > entry.id && [...one.before.values()].some(was => moved.has(was.id)),
  );
  return later ? newestFirst(nameNow(rail, later.sheet)) : null;
}

function totalsBackProblem(rail: RailState, entry: SubtotalsEntry): string | null {
  const newer = [...rail.entries.values()].some(
    one => one.id > entry.id && one.part === entry.part && one.group !== entry.id,
  );
  return newer ? newestFirst(nameNow(rail, entry.sheet)) : null;
}

export const linesFeature: RailFeature = {
  answers: { shiftedFrame },
  undo: { shift: takeBackShift, subtotals: takeBackGroup },
  undoProblem: { shift: shiftBackProblem, subtotals: totalsBackProblem },
};

export const linesMembers = (rail: RailState) => ({
  shiftLines: (key: SheetKey, change: LinesAsked) => shiftLines(rail, key, change),
});
