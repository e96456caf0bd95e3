/**
 * The sheets themselves: renamed, added, copied, moved, deleted, hidden and shown. The rail holds every rule; here a tab's
 * position becomes the sheet it stands for, and the answer says which tab to show.
 */

import type { SheetTab } from '../../bridge/types.ts';
import { NO_SUCH_SHEET } from '../../xlsx/rail/checks.ts';
import type { Rail } from '../../xlsx/rail/index.ts';
import { readRels } from '../../xlsx/read/workbook.ts';
import { tabColourOf } from '../sheets/index.ts';
import { keyAt, positionOf } from './addresses.ts';
import { handShows, shownOn } from './byhand.ts';
import { fromOutside } from './calls.ts';
import { codeNameOf } from './codenames.ts';
import { done, type Ending, railOf, refused } from './steps.ts';
import type { Refusal, SessionAnswer, SessionState, SheetKey } from './types.ts';

const MACRO_SHEET =
  "This sheet has a place of its own among this workbook's macros, which Excel takes out with the sheet. This app does not do that yet, so this sheet cannot be deleted here.";

type Changed = { readonly ok: true; readonly show: SheetKey | null } | Refusal;

/** A change to the sheets: refused, or ended with the tab to show. */
function sheetChange(session: SessionState, change: (rail: Rail) => Changed, ending: Ending = {}): SessionAnswer {
  const answer = change(railOf(session));
  if (!answer.ok) return refused(answer.why);
  const made = done(session, {}, ending);
  return answer.show === null ? made : { ...made, show: positionOf(session, answer.show) };
}

/** The rail's answer with the sheet to show. */
const showing = (answer: { readonly ok: true } | Refusal, show: SheetKey | null): Changed =>
  answer.ok ? { ok: true, show } : answer;

/** The key a sheet is put after: null for the first place, undefined for a position with no sheet. */
const after = (session: SessionState, position: number): SheetKey | null | undefined =>
  position === -1 ? null : (keyAt(session, position) ?? undefined);

/** A workbook with macros keeps code for each sheet that has a code name. */
const hasCode = ({ book, prep }: SessionState, index: number): boolean =>
  [...readRels(book.pkg, book.workbookPart).values()].some(({ type }) => type.endsWith('/vbaProject')) &&
  codeNameOf(prep.book, index) !== null;

/** What is shown once a sheet is hidden: the next that shows, else the nearest before it. */
function besides({ prep }: SessionState, index: number): SheetKey | null {
  const { sheets } = prep.book;
  const next =
    sheets.slice(index + 1).find(({ state }) => state === 'visible') ??
    sheets.slice(0, index).findLast(({ state }) => state === 'visible');
  return next?.key ?? null;
}

export function sheetMembers(session: SessionState) {
  return {
    renameSheet: (key: SheetKey, name: string) =>
      sheetChange(session, rail => showing(rail.renameSheet(key, String(name)), key)),

    /** What is being copied can still be pasted: a new sheet is often made to take it. */
    addSheet: (position: number) =>
      sheetChange(
        session,
        rail => {
          const before = after(session, position);
          if (before === undefined) return refused(NO_SUCH_SHEET);
          const answer = rail.addSheet(before);
          return answer.ok ? { ok: true, show: answer.key } : answer;
        },
        { keepCopy: true },
      ),

    /** The copy goes after the sheet itself, or after the one at a position. */
    copySheet: (key: SheetKey, position?: number) =>
      sheetChange(session, rail => {
        const before = position === undefined ? key : after(session, position);
        if (before === undefined) return refused(NO_SUCH_SHEET);
        const shown = shownOn(session, key);
        const answer = rail.copySheet(key, before, () => fromOutside(session, () => crypto.randomUUID()));
        if (!answer.ok) return answer;
        handShows(session, answer.key, shown);
        return { ok: true, show: answer.key };
      }),

    moveSheet: (key: SheetKey, to: number) =>
      sheetChange(session, rail =>
        keyAt(session, to) === null ? refused('A sheet cannot be moved there.') : showing(rail.moveSheet(key, to), key),
      ),

    deleteSheet: (key: SheetKey) =>
      sheetChange(session, rail => {
        const index = positionOf(session, key);
        if (!hasCode(session, index)) return showing(rail.deleteSheet(key), null);
        return refused(besides(session, index) === null ? MACRO_SHEET : `${MACRO_SHEET} Hide it instead.`);
      }),

    sheetState: (key: SheetKey, state: string) =>
      sheetChange(session, rail => {
        const hide = state === 'hidden';
        const next = hide ? besides(session, positionOf(session, key)) : key;
        return showing(rail.sheetState(key, hide ? 'hidden' : 'visible'), next);
      }),

    sheetList: (): readonly SheetTab[] =>
      session.prep.book.sheets.map(({ index, key, name, state, type }) => ({
        index,
        id: String(key),
        name,
        state,
        type,
        tab: tabColourOf(session.prep, index),
      })),
    /** Where the sheet last shown stands now: the one in front as opened before any was, the first showing when it is gone. */
    shownTab: (): number => {
      const at = positionOf(session, session.shownSheet ?? session.book.activeTab);
      return at >= 0
        ? at
        : Math.max(
            0,
            session.prep.book.sheets.findIndex(({ state }) => state === 'visible'),
          );
    },
    sheetCount: () => session.prep.book.sheets.length,
  };
}
