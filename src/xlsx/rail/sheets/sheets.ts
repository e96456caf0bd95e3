/**
 * Changes of the sheets themselves: hidden and shown, moved; renamed, added, copied and deleted in modules of their own.
 * Each is one entry; the replay writes what follows from it.
 *
 * A change that could alter a formula's answer, or that something in the workbook could not follow, is refused in a
 * sentence.
 */
import { NO_SUCH_SHEET } from '../checks.ts';
import { TABS_LOCKED } from '../features/locks.ts';
import { tablesBackProblem } from '../features/names.ts';
import { naturalOrder, orderNow, sheetInfo, sheetsNow } from '../identity.ts';
import { readerProblem, runChanged } from '../sheetsindex.ts';
import { nextId, put, readOnlyProblem, refused } from '../state.ts';
import type { RailResult, SheetKey } from '../types/entries.ts';
import type { RailFeature, RailState } from '../types/state.ts';
import { addSheet } from './sheetadding.ts';
import { copyOf, copySheet } from './sheetcopying.ts';
import { addedReader, deleteSheet, listsBackProblem, takeBackDeleted } from './sheetdeleting.ts';
import { accepted, asOpened, sheetsProblem } from './sheetgate.ts';
import { renameSheet } from './sheetnaming.ts';

// ---- Hidden and shown -------------------------------------------------------------------------------------------------------

function sheetState(rail: RailState, key: SheetKey, state: string): RailResult {
  const readOnly = readOnlyProblem(rail);
  if (readOnly) return refused(readOnly);
  const info = sheetInfo(rail, key);
  if (!info) return refused(NO_SUCH_SHEET);
  if (state !== 'hidden' && state !== 'visible') throw new Error(`rail: no such sheet state: ${state}`);
  if (info.state === 'veryHidden') {
    return refused(`"${info.name}" is hidden so that only Excel's own code can show it. It is left as it is.`);
  }
  if (rail.ask.bookLockNow(rail).on) return refused(TABS_LOCKED);
  if (info.state === state) return accepted(null);
  if (state === 'hidden' && sheetsNow(rail).filter(sheet => sheet.state === 'visible').length <= 1) {
    return refused('A workbook keeps at least one sheet showing, so this one stays.');
  }
  const opened = info.orig === null ? 'visible' : (rail.book.sheets[info.orig]?.state ?? 'visible');
  if (state === opened) return asOpened(rail, `ss:${key}`);
  const entry = {
    id: nextId(rail),
    kind: 'sheet-state',
    sheet: key,
    part: info.part,
    state,
    ref: info.name,
  } as const;
  put(rail, entry);
  return accepted(entry);
}

// ---- Moved ------------------------------------------------------------------------------------------------------------------

function moveSheet(rail: RailState, key: SheetKey, to: number): RailResult {
  const early = sheetsProblem(rail);
  if (early) return refused(early);
  const others = orderNow(rail).filter(other => other !== key);
  if (others.length === orderNow(rail).length) return refused(NO_SUCH_SHEET);
  const reader = readerProblem(rail, 'move');
  if (reader) return refused(reader);
  const order = others.toSpliced(Math.min(Math.max(0, Math.trunc(to)), others.length), 0, key);
  const run = runChanged(rail, order);
  if (run) return refused(`${run}, which would hold other sheets after the move — its answer would change.`);
  if (order.every((one, at) => one === naturalOrder(rail)[at])) return asOpened(rail, 'so');
  const entry = { id: nextId(rail), kind: 'sheet-order', sheet: null, part: null, order, ref: '' } as const;
  put(rail, entry);
  return accepted(entry);
}

// ---- Taken back ---------------------------------------------------------------------------------------------------------------

export const sheetsFeature: RailFeature = {
  undo: { 'sheet-delete': takeBackDeleted },
  undoProblem: {
    'sheet-add': (rail, entry) => {
      if (entry.under) return null;
      const info = sheetInfo(rail, entry.sheet);
      const reader = addedReader(rail, { key: entry.sheet, born: entry.born, part: entry.part });
      if (!reader) return null;
      return `${reader.words} reads "${info?.name ?? entry.name}". ${reader.first.replace(/\.$/, ', then take this back.')}`;
    },
    'sheet-delete': (rail, entry) => tablesBackProblem(rail, entry.sheet) ?? listsBackProblem(rail, entry),
  },
};

export const sheetsMembers = { sheetState, renameSheet, addSheet, copySheet, moveSheet, deleteSheet, copyOf };
