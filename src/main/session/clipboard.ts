/**
 * Copy, cut and paste. A copy puts the block on the clipboard for other programs and remembers it; a paste knows its own
 * copy by the clipboard's text, and puts in its cells rather than that text. Anything else there is another program's
 * text, each field read as if it were typed.
 */
import type { Copying, PasteWay } from '../../bridge/types.ts';
import { counted } from '../../xlsx/numbers/drawnumber.ts';
import { covers, meets, sameArea } from '../../xlsx/rail/areas.ts';
import type { PasteItem } from '../../xlsx/rail/cells/paste.ts';
import type { Rail } from '../../xlsx/rail/index.ts';
import { areaText, oneCell } from '../../xlsx/read/areas.ts';
import { withLineFeeds } from '../../xlsx/read/tags.ts';
import type { Area } from '../../xlsx/read/types.ts';
import type { CellsCopied } from '../../xlsx/tools/rulecells.ts';
import { htmlOf, raggedRowsOf, sizeOf, textOf } from '../clipboard.ts';
import { copyBlock, MAX_COPY_CELLS } from '../sheets/index.ts';
import { positionOf } from './addresses.ts';
import { notYet } from './answered.ts';
import { handMove } from './byhand.ts';
import { fromOutside } from './calls.ts';
import {
  asChosen,
  asUsed,
  besidesInTheWay,
  copiedCells,
  heightOf,
  isCovered,
  joinedInside,
  linesWord,
  rulesAlong,
  sized,
  usedCells,
  wholeLinesProblem,
  wholeOf,
  widthOf,
} from './copies.ts';
import { copyWithCells, leftBehind, moveWithCells } from './features/thingsalong.ts';
import { withGrowth } from './growth.ts';
import { fromPieces, linksCopied } from './linkcopies.ts';
import { notesCopied } from './notecopies.ts';
import { figuresSaid, formulasSaid, rulesSaid } from './pastedtext.ts';
import { hiddenSaid, noneShows, onlyShown, outOfSight, piecesOf, piecesRead } from './shownrows.ts';
import { copying, done, railOf, readOnlyNo, refused } from './steps.ts';
import { threadsCopied } from './threadcopies.ts';
import type { Copied, Refusal, SessionAnswer, SessionState, SheetKey } from './types.ts';
import { doneWithRoom } from './widening.ts';

type CopyAnswer =
  { readonly ok: true; readonly text: string; readonly html: string; readonly copying: Copying } | Refusal;

// ---- Copying ----------------------------------------------------------------------------------------------------------------

function copy(
  session: SessionState,
  key: SheetKey,
  chosen: Area,
  { cut = false }: { readonly cut?: boolean } = {},
): CopyAnswer {
  if (cut && session.readOnly) return readOnlyNo(session);
  const whole = wholeOf(chosen);
  if (whole === 'sheet') return copy(session, key, usedCells(session, key), { cut });
  const area = whole === null ? chosen : asUsed(session, chosen, whole, key);
  const index = positionOf(session, key);
  // Of what is joined across whole rows or columns, each has its own cells.
  const joined = whole === null ? joinsProblem(session, index, area) : null;
  if (joined) return refused(joined);
  const cells = heightOf(area) * widthOf(area);
  if (cells > MAX_COPY_CELLS) {
    return refused(`That is ${counted(cells)} cells. This app copies up to ${counted(MAX_COPY_CELLS)} at a time.`);
  }
  const pieces = piecesRead(session, key, area);
  if (pieces.length > 1 && (cut || whole !== null)) {
    return refused(
      cut
        ? (outOfSight(session, key, area, 'those would be moved') as string)
        : `A sift keeps some rows out of sight. Choose the cells you want instead of whole ${linesWord(whole as 'cols')}, and those that show are copied.`,
    );
  }
  const rows = pieces.flatMap(piece => copyBlock(session.prep, index, piece));
  const formulas = rows.reduce((sum, row) => sum + row.filter(({ formula }) => formula).length, 0);
  const early = formulas === 0 ? null : notYet(session, 'these cells can be copied');
  if (early !== null) return refused(early);
  const text = textOf(rows.map(row => row.map(cell => cell.text)));
  const exact = rows.some(row => row.some(cell => cell.typed !== null));
  handedOut = {
    text: withLineFeeds(text),
    typed: exact ? textOf(rows.map(row => row.map(cell => cell.typed ?? cell.text))) : null,
    formulas,
  };
  session.copied = { key, area, cut, text, whole, ...(pieces.length > 1 ? { pieces } : {}) };
  return { ok: true, text, html: htmlOf(rows), copying: copying(session) as Copying };
}

function joinsProblem({ prep }: SessionState, index: number, area: Area): string | null {
  for (const joined of prep.reader.sheet(index)?.merges ?? []) {
    if (!meets(joined, area)) continue;
    if (!covers(area, joined)) {
      return `${areaText(joined)} is a merged area only partly in what is chosen. Choose all of it, or none of it.`;
    }
  }
  return null;
}

// ---- Pasting ------------------------------------------------------------------------------------------------------------------

const WAYS: ReadonlySet<string> = new Set<PasteWay>(['all', 'values', 'formats', 'formulas', 'transposed']);

export type PasteAnswer = SessionAnswer<{
  readonly pasted: string;
  readonly recalculated: number;
  /** How many rows out of sight it wrote over, what became of another program's figures, what stayed behind; or null. */
  readonly said?: string | null;
}>;

function paste(
  session: SessionState,
  key: SheetKey,
  chosen: Area,
  { how = 'all', text = '' }: { readonly how?: string; readonly text?: string } = {},
): PasteAnswer {
  if (!WAYS.has(how)) return refused('That is not a way of pasting this app knows.');
  const way = how as PasteWay;
  const { copied } = session;
  // Some desktops write line ends their own way.
  const own =
    copied !== null && positionOf(session, copied.key) >= 0 && withLineFeeds(copied.text) === withLineFeeds(text);
  // A whole sheet goes onto another one as it lies.
  const isSheet = own && wholeOf(chosen) === 'sheet' && sameArea(copied.area, usedCells(session, copied.key));
  const area = isSheet ? oneCell(1, 1) : chosen;
  if (!own) return pasteText(session, key, area, way, text);
  if (!copied.cut) return pasteCopy(session, copied, key, area, way, { keepCopy: true });
  if (way !== 'all') return refused('Cut cells are moved whole. To paste a part of them, copy them instead.');
  return pasteCut(session, copied, key, area);
}

/** A block of cells, and whether it stands for whole rows or columns. */
type Taken = Pick<Copied, 'key' | 'area' | 'whole' | 'pieces'>;

export function pasteCut(session: SessionState, copied: Taken, key: SheetKey, chosen: Area): PasteAnswer {
  const lines = wholeLinesProblem(copied.whole, chosen);
  return lines ? refused(lines) : moveBlock(session, copied, key, chosen.top, chosen.left);
}

/** Moves a block so that its first cell lands on another. */
function moveBlock(session: SessionState, taken: Taken, key: SheetKey, top: number, left: number): PasteAnswer {
  const moved = moveCells(session, taken, key, top, left);
  return moved.ok ? withGrowth(session, key, moved.area, done(session, moved.made)) : moved;
}

/** Moves the block on the rail alone, with the things that lie in it. */
export function moveCells(
  session: SessionState,
  { key: from, area: block, whole }: Taken,
  key: SheetKey,
  top: number,
  left: number,
  between?: true,
) {
  const area = whole === null ? block : asUsed(session, block, whole, from, key);
  const unseen = outOfSight(session, from, area, 'those would be moved');
  if (unseen) return refused(unseen);
  const rail = railOf(session);
  if (session.handNote) handMove(session, rail, from, area, top - area.top, left - area.left, key);
  const options = { today: session.today, lines: whole, between };
  const part = rail.sheetInfo(from)?.part ?? null;
  const joined = part !== null && rail.mergesOf(part).some(one => covers(area, one));
  const sifted = rail.siftWithin(from, area) !== null;
  const answer =
    from === key ? rail.move(key, area, top, left, options) : rail.moveAcross(from, area, key, top, left, options);
  if (!answer.ok) return refused(answer.why);
  const { entry } = answer;
  const along = from === key && moveWithCells(session, key, area, { top, left }, entry.id);
  const placed = joined || sifted || along || whole !== null ? { relayout: true } : {};
  const said = from === key ? null : leftBehind(session, from, area);
  const over = asChosen(answer.area, whole);
  const made = { pasted: areaText(over), recalculated: answer.recalculated, said, ...placed };
  return { ok: true, entry, area: answer.area, made } as const;
}

export function pasteCopy(
  session: SessionState,
  copied: Taken,
  key: SheetKey,
  chosen: Area,
  way: PasteWay,
  { keepCopy }: { readonly keepCopy: boolean },
): PasteAnswer {
  const { whole } = copied;
  const lines = wholeLinesProblem(whole, chosen);
  if (lines) return refused(lines);
  // Swapped round they have no end.
  if (whole !== null && way === 'transposed') {
    return refused(`Whole ${linesWord(whole)} are pasted whole. To paste a part of them, copy their cells instead.`);
  }
  const rail = railOf(session);
  const made = copiedCells(session, rail, copied, chosen, way, key);
  if (!made.ok) return refused(made.why);
  const { pieces } = copied;
  // One row put into many goes where rows show; more rows at once go in one under the other, as in Excel.
  const isRow = whole === null && !pieces && heightOf(copied.area) === 1;
  const inSight = piecesOf(session, key, made.area);
  if (inSight.length === 0) return noneShows(made.area);
  const shown = isRow ? inSight : [made.area];
  // Whole lines are copied as far as either sheet is used.
  const block = whole === null ? copied.area : asUsed(session, copied.area, whole, copied.key, key);
  const from = { key: copied.key, area: block, ...(pieces ? { cameFrom: fromPieces(pieces, chosen) } : {}) };
  const carried: { readonly any: boolean; readonly put: (group: number) => void }[] = [];
  for (const area of shown) {
    const target = { key, area };
    const besides =
      way === 'transposed' ? besidesInTheWay(session, copied, target, 'Pasting cells swapped round') : null;
    if (besides) return refused(besides);
    if (way !== 'all') continue;
    const links = linksCopied(session, from, target);
    if (!links.ok) return refused(links.why);
    const notes = notesCopied(session, { key: copied.key, pieces: pieces ?? [block] }, target);
    if (!notes.ok) return refused(notes.why);
    const threads = threadsCopied(session, { key: copied.key, pieces: pieces ?? [block] }, target);
    if (!threads.ok) return refused(threads.why);
    carried.push(links, notes, threads);
  }
  const { lines: sizes } = made;
  const merges = shown.length === 1 ? made.merges : made.merges.filter(one => shown.some(piece => covers(piece, one)));
  const answer = rail.paste(key, chosen.top, chosen.left, onlyShown(made.cells, made.area, shown), {
    how: way,
    merges,
    lines: sizes,
    today: session.today,
  });
  if (!answer.ok) return refused(answer.why);
  const { area, recalculated } = answer;
  for (const { put } of carried) put(answer.entry.id);
  if (way === 'all' || way === 'formats' || way === 'transposed') {
    const copies = pieces ? piecesPutIn(pieces, made.area) : rulesAlong(copied, made, shown);
    const how = { swapped: way === 'transposed', looks: way === 'formats' };
    rail.copyRules(key, { from: copied.key, copies, ...how }, answer.entry.id);
  }
  // Pictures lie over cells, and are told from their places.
  const pictures =
    way !== 'all'
      ? null
      : copied.key === key
        ? copyWithCells(session, key, asChosen(block, whole), made.over, answer.entry.id)
        : { any: false, said: leftBehind(session, copied.key, asChosen(block, whole)) };
  const placed =
    merges.length + sizes.length > 0 || pictures?.any || carried.some(({ any }) => any) ? { relayout: true } : {};
  const hidden = isRow ? null : hiddenSaid(inSight, made.area);
  const said =
    [hidden, otherNameSaid(rail, copied.key, key, made.cells), pictures?.said].filter(Boolean).join(' ') || null;
  const ending = done(session, { pasted: areaText(made.over), recalculated, said, ...placed }, { keepCopy });
  return way === 'formats' ? ending : withGrowth(session, key, area, ending);
}

/** Said where formulas were pasted whose sheet has a name so called of its own, which they read now. */
function otherNameSaid(
  rail: Rail,
  from: SheetKey,
  to: SheetKey,
  cells: readonly (readonly PasteItem[])[],
): string | null {
  if (from === to) return null;
  const there = rail.namesThere(from, to);
  for (const { value } of cells.flat()) {
    const name = value?.kind === 'f' ? there.other(value.text) : undefined;
    if (name !== undefined) return `The pasted formulas read the name "${name}" that this sheet has of its own.`;
  }
  return null;
}

/** Pieces of a block, each where it went in under the one before. */
function piecesPutIn(pieces: readonly Area[], { top: first, left }: Area): readonly CellsCopied[] {
  let top = first;
  return pieces.map(from => {
    const to = sized(top, left, heightOf(from), widthOf(from));
    top = to.bottom + 1;
    return { from, to };
  });
}

/**
 * The text last copied, and what another workbook of this program is to read in its place, if anything: a number shown with
 * fewer places, or with money typing does not know, would go in as less than it is, or as words. There is one clipboard, and
 * one of this.
 */
let handedOut: { readonly text: string; readonly typed: string | null; readonly formulas: number } | null = null;

/** What is left behind of cells that were copied in this program and go in as text; null for nothing. */
function onlyFigures({ copyEnded }: SessionState, text: string): string | null {
  if (handedOut?.text !== text) return null;
  if (copyEnded && withLineFeeds(copyEnded.text) === text) {
    const ended = copyEnded.by === 'change' ? 'something was changed since they were copied' : 'the copy was ended';
    return `Only the figures were pasted, without formulas and looks: ${ended}.`;
  }
  const { formulas } = handedOut;
  if (formulas === 0) return null;
  const came = formulas === 1 ? 'formula came as a figure' : 'formulas came as figures';
  return `${counted(formulas)} ${came}: only in their own workbook are formulas pasted.`;
}

/** Whether a text on the clipboard is what this program put there last. */
export const isCopiedHere = (text: string): boolean => handedOut?.text === withLineFeeds(text);

function pasteText(
  session: SessionState,
  key: SheetKey,
  { top, left }: Area,
  way: PasteWay,
  given: string,
): PasteAnswer {
  if (given === '') return refused('There is nothing on the clipboard to paste.');
  // Made again later, the paste must not depend on what was copied since.
  const text = fromOutside(session, () => (isCopiedHere(given) ? (handedOut?.typed ?? '') : '')) || given;
  if (way === 'formats' || way === 'formulas') {
    const { copyEnded } = session;
    if (copyEnded && withLineFeeds(copyEnded.text) === withLineFeeds(given)) {
      const why = copyEnded.by === 'change' ? 'The copy ended when something was changed.' : 'The copy was ended.';
      return refused(`${why} Copy the cells again.`);
    }
    return refused(
      "What is on the clipboard comes from another program: it is text, with no formats or formulas of this workbook's in it. Paste it as it is.",
    );
  }
  const rows = raggedRowsOf(text);
  const size = sizeOf(rows);
  const [height, width] = way === 'transposed' ? [size.cols, size.rows] : [size.rows, size.cols];
  const rail = railOf(session);
  // Asked before shorter rows are filled up: a single long one would make millions of cells.
  const early = rail.pasteProblem(key, top, left, height, width);
  if (early) return refused(early);
  const target = { key, area: sized(top, left, height, width) };
  const pieces = piecesOf(session, key, target.area);
  if (pieces.length === 0) return noneShows(target.area);
  const joined = joinedInside(rail, key, target.area);
  // A formula that comes alone is refused with what is wrong with it; one of many is no reason to keep the others out.
  const lenient = height * width > 1 || !text.startsWith('=');
  const cells = Array.from({ length: height }, (_, down) =>
    Array.from({ length: width }, (__, across): PasteItem | null => {
      const [row, col] = way === 'transposed' ? [across, down] : [down, across];
      const input = rows[row]?.[col] ?? '';
      // Joined cells come with empty ones for those that they cover, which are left alone where the same are joined.
      return input === '' && isCovered(joined, { row: top + down, col: left + across }) ? null : { input, lenient };
    }),
  );
  const put = () => rail.paste(key, top, left, cells, { how: 'text', today: session.today });
  const answer = put();
  if (!answer.ok) return refused(answer.why);
  const figures = isCopiedHere(given)
    ? onlyFigures(session, withLineFeeds(given))
    : figuresSaid(cells, { row: top, col: left }, session.options.locale);
  const came = [formulasSaid, rulesSaid].map(what => what(session, key, cells, { row: top, col: left }));
  const said = [hiddenSaid(pieces, target.area), ...came, figures].filter(Boolean).join(' ') || null;
  const pasted = { pasted: areaText(answer.area), recalculated: answer.recalculated, said };
  return withGrowth(session, key, target.area, doneWithRoom(session, key, target.area, answer.entry, put, pasted));
}

export const clipboardMembers = { copy, paste };
