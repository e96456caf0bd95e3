/**
 * Formulas read before and after rows and columns moved: each says what it said, letter for letter, and every reference
 * in it names the same cells. Nothing is written anew to be compared; a formula is taken as its references and the text
 * between them.
 */
import { type Corner, PlainReader } from '../formula/plain.ts';
import { Recent } from '../formula/recent.ts';
import { parseFormula } from '../formula/references.ts';
import type { FormulaScan, ScannedRef, WrittenArea } from '../formula/types.ts';
import { cornerOf } from '../read/areas.ts';
import type { Area } from '../read/types.ts';
import { MAX_COL, MAX_ROW } from '../read/view.ts';
import type { LineChange } from '../write/types.ts';
import { areaAfter, type Moves, type Reads, type SheetLines } from './shiftmoves.ts';
import type { Place } from './shiftread.ts';
import { formulaTexts } from './text.ts';

/** So many rows and columns from the cell that a formula is written for. */
type Away = { readonly down: number; readonly across: number };

/** A formula's text as a cell reads it that stands elsewhere. */
export type Reading = Away & { readonly text: string };

const HERE: Away = { down: 0, across: 0 };

/** What a reference names, with its "$" marks; null for cells that are gone, or off the sheet. */
type Named = Pick<WrittenArea, 'top' | 'left' | 'bottom' | 'right' | 'abs'> | null;

const scans = new Recent<FormulaScan>();

const scanned = (text: string): FormulaScan => scans.of(text, parseFormula);

/** A reference read from another cell: what is written without "$" goes along. */
function readFrom(ref: NonNullable<Named>, { down, across }: Away): Named {
  if (down === 0 && across === 0) return ref;
  const { abs } = ref;
  const top = ref.top + (abs.top ? 0 : down);
  const bottom = ref.bottom + (abs.bottom ? 0 : down);
  const left = ref.left + (abs.left ? 0 : across);
  const right = ref.right + (abs.right ? 0 : across);
  const off =
    Math.min(top, bottom, left, right) < 1 || Math.max(top, bottom) > MAX_ROW || Math.max(left, right) > MAX_COL;
  return off ? null : inOrder({ top, left, bottom, right, abs });
}

/** With the upper and the left edge first. */
function inOrder({ top, left, bottom, right, abs }: NonNullable<Named>): Named {
  const [upsideDown, mirrored] = [bottom < top, right < left];
  return {
    top: upsideDown ? bottom : top,
    bottom: upsideDown ? top : bottom,
    left: mirrored ? right : left,
    right: mirrored ? left : right,
    abs: {
      top: upsideDown ? abs.bottom : abs.top,
      bottom: upsideDown ? abs.top : abs.bottom,
      left: mirrored ? abs.right : abs.left,
      right: mirrored ? abs.left : abs.right,
    },
  };
}

const sameNamed = (a: Named, b: Named): boolean =>
  a === null || b === null
    ? a === b
    : a.top === b.top &&
      a.left === b.left &&
      a.bottom === b.bottom &&
      a.right === b.right &&
      a.abs.top === b.abs.top &&
      a.abs.left === b.abs.left &&
      a.abs.bottom === b.abs.bottom &&
      a.abs.right === b.abs.right;

const LOST = '#REF!';

/** Whether a formula is another, letter for letter, with these references in place of its own; "#REF!" for a lost one. */
function saysRefs(was: string, wanted: (ref: ScannedRef, n: number) => Named, now: Reading): boolean {
  const before = scanned(was);
  const after = now.text === was ? before : scanned(now.text);
  if (after.bad) return false;
  let from = 0;
  let to = 0;
  let used = 0;
  for (const [n, ref] of before.refs.entries()) {
    const between = was.slice(from, ref.at + ref.prefixLen);
    if (!now.text.startsWith(between, to)) return false;
    from = ref.at + ref.len;
    to += between.length;
    const other = after.refs[used];
    let got: Named = null;
    if (other !== undefined && other.at + other.prefixLen === to) {
      if (other.kind !== ref.kind || other.spill !== ref.spill) return false;
      got = other.external ? other : readFrom(other, now);
      to = other.at + other.len;
      used++;
    } else if (now.text.startsWith(LOST, to)) to += LOST.length;
    else return false;
    if (!sameNamed(wanted(ref, n), got)) return false;
  }
  return used === after.refs.length && was.slice(from) === now.text.slice(to);
}

/** A formula as the cell reads it that it is written for. */
export const inPlace = (text: string): Reading => ({ text, ...HERE });

const [before, after] = [new PlainReader(), new PlainReader()];

const isAt = (area: Area | null, { from, to }: PlainReader): boolean =>
  area !== null && area.top === from.row && area.left === from.col && area.bottom === to.row && area.right === to.col;

const isFixedAlike = (a: Corner, b: Corner): boolean => a.rowFixed === b.rowFixed && a.colFixed === b.colFixed;

/** Whether a plain formula is seen to read what another did. False leaves the answer to those who read all of both. */
function plainlyMoved(was: string, now: string, reads: Reads): boolean {
  before.begin(was);
  after.begin(now);
  for (;;) {
    const [from, to] = [before.end, after.end];
    const more = before.next();
    if (after.next() !== more || before.odd || after.odd) return false;
    const between = (more ? before.start : was.length) - from;
    if (between !== (more ? after.start : now.length) - to) return false;
    for (let at = 0; at < between; at++) if (was.charCodeAt(from + at) !== now.charCodeAt(to + at)) return false;
    if (!more) return true;
    const { block, whole, span, from: first, to: last } = before;
    if (block !== after.block || whole !== after.whole) return false;
    if (!isFixedAlike(first, after.from) || !isFixedAlike(last, after.to)) return false;
    const area = { top: first.row, left: first.col, bottom: last.row, right: last.col };
    const lines = reads(span);
    if (!isAt(lines.still ? area : lines.area(area), after)) return false;
  }
}

/**
 * Whether a formula reads what another did: every reference into lines that moved goes with them, or is "#REF!" where
 * they are gone, and nothing else changed. One that cannot be read must stand as it was.
 */
export function movedFormula(was: Reading, now: Reading, reads: Reads): boolean {
  const { text } = was;
  const isHere = was.down === 0 && was.across === 0 && now.down === 0 && now.across === 0;
  if (isHere && plainlyMoved(text, now.text, reads)) return true;
  if (scanned(text).bad) return text === now.text;
  return saysRefs(
    text,
    ref => {
      if (ref.external) return ref;
      const own = readFrom(ref, was);
      const lines = own && reads(ref.sheet);
      if (own === null || lines === null || lines.still) return own;
      const to = lines.area(own);
      return to && { ...to, abs: own.abs };
    },
    now,
  );
}

/** Whether a formula reads in its cell what another does in its own. */
export const readsSame = (was: Reading, now: Reading): boolean =>
  scanned(was.text).bad
    ? was.text === now.text
    : saysRefs(was.text, ref => (ref.external ? ref : readFrom(ref, was)), now);

/** The places of the formulas that some elements hold, each to read what it did. */
export const formulaPlaces = (
  text: string,
  locals: Iterable<string>,
  reads: Reads,
  says: string,
  from = 0,
  to = text.length,
): Place[] =>
  formulaTexts(text, locals, from, to).map(({ start, end, text: was }) => ({
    start,
    end,
    right: now => movedFormula(inPlace(was), inPlace(now), reads),
    says,
  }));

// ---- Texts held for many cells ----------------------------------------------------------------------------------------

/** What rules and dropdowns name, and formulas written as the first of those cells reads them. */
type Anchored = {
  readonly areas: readonly Area[];
  readonly formulas: readonly string[];
  /** The formulas are counted from the block around all of the areas, as a rule's are; else from the first of them. */
  readonly around: boolean;
};

type AnchoredNow = {
  readonly areas: readonly Area[];
  /** Whether a text is what a formula has become. */
  readonly says: (n: number, now: string) => boolean;
};

/**
 * A rule or dropdown through every change in turn, since its formulas are written anew whenever its first cell goes; null
 * when none of its cells is left.
 */
export function anchoredNow(
  { areas: opened, formulas, around }: Anchored,
  own: SheetLines,
  reads: Reads,
  { steps }: Moves,
): AnchoredNow | null {
  let areas = opened;
  const refs = formulas.map(text => scanned(text).refs.map((ref): Named => ref));
  for (const { change, on } of steps) {
    let away = HERE;
    let above = false;
    if (on === own) {
      const left = areas.filter(area => areaAfter(area, change) !== null);
      if (left.length === 0) return null;
      const counted = (all: readonly Area[]): readonly Area[] => (around ? all : all.slice(0, 1));
      const from = cornerOf(counted(areas));
      const to = cornerOf(counted(left).map(area => ({ ...area, ...firstLeft(area, change) })));
      away = { down: to.row - from.row, across: to.col - from.col };
      // Whole columns begin with the very rows put in above all others.
      above = change.insert && change.at === 1 && counted(left).some(area => areaAfter(area, change) === area);
      areas = left.flatMap(area => areaAfter(area, change, true) ?? []);
    }
    for (const [n, text] of formulas.entries()) {
      refs[n] = scanned(text).refs.map((ref, at) => {
        const named = refs[n]?.[at] ?? null;
        const read = named === null || ref.external ? named : readFrom(named, away);
        if (read === null || ref.external || reads(ref.sheet) !== on) return read;
        const to = areaAfter(read, change);
        return to && (above ? fixedMoved(read, to) : { ...to, abs: read.abs });
      });
    }
  }
  return {
    areas,
    says: (n, now) => {
      const was = formulas[n] as string;
      return scanned(was).bad ? now === was : saysRefs(was, (_, at) => refs[n]?.[at] ?? null, inPlace(now));
    },
  };
}

/** The first cell of a block that a change leaves, where it stood before. */
function firstLeft({ top, left }: Area, { axis, at, count, insert }: LineChange): Pick<Area, 'top' | 'left'> {
  const past = (line: number): number => (!insert && at <= line && line < at + count ? at + count : line);
  return axis === 'row' ? { top: past(top), left } : { top, left: past(left) };
}

/** What is written without "$" stays as far from the first cell as it was. */
const fixedMoved = ({ top, left, bottom, right, abs }: NonNullable<Named>, to: Area): Named =>
  inOrder({
    top: abs.top ? to.top : top,
    left: abs.left ? to.left : left,
    bottom: abs.bottom ? to.bottom : bottom,
    right: abs.right ? to.right : right,
    abs,
  });
