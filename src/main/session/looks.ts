/**
 * The commands on looks, sizes, joined cells, rows and columns. Each is a thin door: the rail holds every rule.
 */

import { meets, wholeKind } from '../../xlsx/rail/areas.ts';
import { maySetAtOnce } from '../../xlsx/rail/cells/shownpieces.ts';
import { placesOf } from '../../xlsx/rail/framesteps.ts';
import type { Rail } from '../../xlsx/rail/index.ts';
import type { FormatValue } from '../../xlsx/rail/looks/format.ts';
import type { RowsChange } from '../../xlsx/rail/looks/sizes.ts';
import type { Area, CellPlace } from '../../xlsx/read/types.ts';
import { MAX_COL } from '../../xlsx/read/view.ts';
import { formatWords } from '../formats.ts';
import { filledIn } from '../sheets/index.ts';
import { siftsOf } from '../sheets/sifts.ts';
import { positionOf } from './addresses.ts';
import { copyGoesAlong } from './copies.ts';
import { type Emptied, emptied } from './features/links.ts';
import { marksProblem } from './features/locks.ts';
import { sizedThings } from './features/things.ts';
import { changeShown, noneShows, outOfSight, piecesOf, type Stood } from './shownrows.ts';
import { done, ended, railOf, refused } from './steps.ts';
import type { Refusal, SessionAnswer, SessionState, SheetKey } from './types.ts';
import { doneWithRoom } from './widening.ts';

/** A format the rail does not know is a caller's error there, and a refusal here: the page sent it. */
function known<Answer>(ask: () => Answer): Answer | Refusal {
  try {
    return ask();
  } catch (error) {
    // The match is on the start of the message, so the rail's wording is part of the contract:
    // reworded there, an unknown format would leave here as a thrown error. Other errors are
    // thrown on as they are.
    if (error instanceof Error && error.message.startsWith('rail: no such format')) {
      return refused('That is not a format this app can set.');
    }
    throw error;
  }
}

/** What can make a number wider. */
const WIDENS: ReadonlySet<string> = new Set(['numFmt', 'numFmtCode', 'fontSize', 'fontName']);

/** The change that may have made numbers wider, or null; one made piece by piece where a filter hides rows is let be. */
const widerBy = <Entry>(
  attributes: readonly string[],
  made: readonly { readonly entry: Entry | null }[],
): Entry | null => (made.length === 1 && attributes.some(one => WIDENS.has(one)) ? (made[0]?.entry ?? null) : null);

/**
 * No rail is kept between calls: a member that needs it asks railOf when it runs. Changes that
 * succeed end in done, doneWithRoom or ended, which build the answer for the page.
 */
export function lookMembers(session: SessionState) {
  /** Whole columns are formatted as columns, whatever a filter shows of them. */
  const formatShown = <Answer extends { readonly ok: true } | Refusal>(
    key: SheetKey,
    area: Area,
    change: (rail: Rail, piece: Area) => Answer,
    changes: readonly (readonly [string, FormatValue])[],
  ): readonly Stood<Answer>[] | Refusal => {
    const rail = railOf(session);
    const whole = wholeKind(area);
    // A plain block and whole rows are changed only where rows show; any other whole kind goes to
    // the rail as one area.
    if (whole === null || whole === 'rows') {
      const together = (pieces: readonly Area[]): Answer | null => {
        // Null declines the single step: whole rows, and changes that maySetAtOnce turns down, are
        // left to be changed piece by piece.
        if (whole !== null || !maySetAtOnce(changes)) return null;
        const [attribute = '', to = ''] = changes[0] ?? [];
        const what = changes.length === 1 ? formatWords(attribute, to) : 'Look changed';
        const words = `${what}, where rows show`;
        return known(() => rail.formatPieces(key, area, pieces, changes, words)) as unknown as Answer;
      };
      return changeShown(session, key, area, piece => change(rail, piece), together);
    }
    const answer = change(rail, area);
    // The lone answer goes into a list so that success has one shape; callers tell it from a
    // refusal by looking for length.
    return answer.ok ? [answer as Stood<Answer>] : refused(answer.why);
  };

  return {
    format: (key: SheetKey, area: Area, attribute: string, to: FormatValue) => {
      const marks = marksProblem(railOf(session), key, [attribute]);
      if (marks) return refused(marks);
      // Kept as a function because it is used twice: run here for the first answer, and handed to
      // doneWithRoom along with the entry that may have widened numbers.
      const put = () =>
        formatShown(key, area, (rail, piece) => known(() => rail.format(key, piece, attribute, to)), [[attribute, to]]);
      const made = put();
      if (!('length' in made)) return made;
      // When exactly one piece was changed, that piece is reported, which may be smaller than the
      // block asked for; otherwise the whole block is.
      const changed = made.length === 1 && made[0] ? made[0].area : area;
      const extra = { relayout: wholeKind(changed) !== null, area: changed };
      return doneWithRoom(session, key, changed, widerBy([attribute], made), put, extra);
    },

    formatMany: (key: SheetKey, area: Area, changes: readonly (readonly [string, FormatValue])[]) => {
      const marks = marksProblem(
        railOf(session),
        key,
        changes.map(([attribute]) => attribute),
      );
      if (marks) return refused(marks);
      const put = () =>
        formatShown(key, area, (rail, piece) => known(() => rail.formatMany(key, piece, changes)), changes);
      const made = put();
      if (!('length' in made)) return made;
      const attributes = changes.map(([attribute]) => attribute);
      // The block as asked for and a relayout are reported whatever was changed, unlike format,
      // which asks for a relayout only when the changed area is of a whole kind.
      return doneWithRoom(session, key, area, widerBy(attributes, made), put, { relayout: true });
    },

    decimals: (key: SheetKey, area: Area, active: CellPlace, way: number): SessionAnswer => {
      // Only the sign of way counts: 3 is passed on as 1, while 0 and -2 are both passed on as -1.
      const put = () => railOf(session).decimals(key, area, active, way > 0 ? 1 : -1);
      const answer = put();
      if (!answer.ok) return refused(answer.why);
      const extra = { relayout: wholeKind(answer.area) !== null };
      return doneWithRoom(session, key, answer.area, answer.entry, put, extra);
    },

    clear: (key: SheetKey, area: Area) => {
      const rail = railOf(session);
      const linked = rail.linksNow(key).flatMap(one => one.area ?? []);
      // Links go with their cells piece by piece; without any, every piece is emptied at once.
      const together = (pieces: readonly Area[]): Emptied | Refusal | null => {
        // One piece that meets a link is enough to give up the single step, since that step
        // reports nothing as unlinked.
        if (pieces.some(piece => linked.some(one => meets(one, piece)))) return null;
        const answer = rail.clearPieces(key, area, pieces, 'Emptied, where rows show');
        return answer.ok ? { ok: true, changed: true, unlinked: false } : refused(answer.why);
      };
      const made = changeShown<Emptied | Refusal>(session, key, area, piece => emptied(rail, key, piece), together);
      if (!('length' in made)) return made;
      const placed = made.some(({ unlinked }) => unlinked) ? { relayout: true } : {};
      const cleared = made.some(({ changed }) => changed);
      // Asked only when no cell changed: a block that merely shows what another cell fills in has
      // nothing of its own to empty, so the refusal names the cell to empty instead. If anything
      // was cleared, the command counts as done.
      const filled = cleared ? null : filledIn(session.prep, positionOf(session, key), area);
      if (filled) return refused(`${filled.by} fills ${filled.ref}. Empty ${filled.by} to take it away.`);
      return done(session, { emptied: cleared, ...placed });
    },

    width: (key: SheetKey, from: number, to: number, chars: number): SessionAnswer<{ readonly widths: true }> => {
      // Columns count from 1 to MAX_COL, both ends included. Fractions, NaN and a backward range
      // such as 5 to 3 are refused before the rail is asked.
      if (!Number.isInteger(from) || !Number.isInteger(to) || from < 1 || to < from || to > MAX_COL) {
        return refused('Those are not columns on this sheet.');
      }
      const rail = railOf(session);
      const each = () => rail.widths(key, from, to, chars);
      const answer = from === to ? each() : rail.together(null, each);
      return answer.ok ? done(session, { widths: true as const }) : refused(answer.why);
    },

    /** What joining a block would empty. A question, never refused. */
    joinLoses: (key: SheetKey, area: Area, { across = false }: { readonly across?: boolean } = {}) =>
      session.readOnly ? { count: 0, stays: '' } : railOf(session).joinLoses(key, area, { across }),

    join: (
      key: SheetKey,
      area: Area,
      { across = false, centre = false }: { readonly across?: boolean; readonly centre?: boolean } = {},
    ) => {
      const answer = railOf(session).join(key, area, { across, centre });
      return answer.ok ? done(session, { relayout: true, emptied: answer.emptied }) : refused(answer.why);
    },

    separate: (key: SheetKey, area: Area) => ended(session, railOf(session).separate(key, area), { relayout: true }),

    rows: (key: SheetKey, { top, bottom }: Area, change: RowsChange) =>
      ended(session, railOf(session).rowsChange(key, top, bottom, change), { relayout: true }),

    fitCols: (key: SheetKey, { left, right }: Area) => {
      const rail = railOf(session);
      let likely = false;
      const fit = () => {
        const fitted = rail.colsFit(key, left, right);
        likely = fitted.ok && fitted.likely;
        return fitted;
      };
      // Arguments are evaluated left to right, so fit has run and set likely before the object
      // that reads it is built. Building that object ahead of this call would report likely as
      // false every time.
      return ended(session, left === right ? fit() : rail.together(null, fit), {
        relayout: true,
        widths: true,
        likely,
      });
    },

    cols: (key: SheetKey, { left, right }: Area, { hidden }: { readonly hidden: boolean }) =>
      ended(session, railOf(session).colsChange(key, left, right, { hidden }), { relayout: true, widths: true }),

    shiftLines: (
      key: SheetKey,
      axis: string,
      at: number,
      count: number,
      insert: boolean,
    ): SessionAnswer<{ readonly lines: true }> => {
      const lines: 'row' | 'col' = axis === 'col' ? 'col' : 'row';
      // The last row is included: at 3 with a count of 2 gives rows 3 to 4, over the full width of
      // the sheet.
      const rows = { top: at, left: 1, bottom: at + count - 1, right: MAX_COL };
      // Insertions and columns are not cut into pieces; their list stays empty, which leads to one
      // change below and not to a refusal.
      const pieces = insert || axis === 'col' ? [] : piecesOf(session, key, rows);
      if (!insert && axis === 'row' && pieces.length === 0) return noneShows(rows);
      // A list whose heading goes would be headed by a row that nobody sees.
      if (
        pieces.length > 0 &&
        siftsOf(session.prep, positionOf(session, key)).some(({ area }) => area.top >= at && area.top < at + count)
      ) {
        const unseen = outOfSight(session, key, rows, 'those would be deleted');
        if (unseen) return refused(unseen);
      }
      // Each piece becomes a deletion of its own: pieces 3 to 4 and 7 to 8 give at 3 count 2 and
      // at 7 count 2. Both positions are those from before anything is deleted.
      const shown = pieces.map(({ top, bottom }) => ({ axis: lines, at: top, count: bottom - top + 1, insert }));
      const changes = shown.length > 0 ? shown : [{ axis: lines, at, count, insert }];
      const answer = railOf(session).shiftLines(key, changes, sizedThings(session, key, changes));
      const entry = answer.ok ? answer.entry : null;
      // A refused shift leaves entry null, so the note is written only for a shift that was made,
      // although the refusal is returned just after.
      if (session.handNote && entry?.kind === 'shift') session.handNote.shifted = { key, places: placesOf(entry) };
      if (!answer.ok) return refused(answer.why);
      // An entry of another kind, or none, passes keepCopy as false without asking copyGoesAlong.
      const keepCopy = entry?.kind === 'shift' && copyGoesAlong(session, key, placesOf(entry));
      return done(session, { lines: true as const }, { keepCopy });
    },
  };
}
