/**
 * Sheets deleted, and back again. What stands on the sheet alone leaves the list with it and is kept in the entry that
 * deletes: taking that back puts it back. What stands elsewhere and reads the sheet refuses the deletion.
 */
import { readRels } from '../../read/workbook.ts';
import { shapesIn } from '../../tools/notes.ts';
import { startUpper } from '../../write/shiftgate.ts';
import { NO_SUCH_SHEET } from '../checks.ts';
import { orderNow, sheetInfo, sheetsNow } from '../identity.ts';
import { keyOfEntry } from '../kinds.ts';
import { recalculation } from '../recalc.ts';
import { notePartsOf } from '../replay/noteparts.ts';
import {
  nameNaming,
  readerProblem,
  referenceTo,
  ruleNaming,
  runChanged,
  typedAt,
  typedNaming,
} from '../sheetsindex.ts';
import { drop, keep, nextId, original, put, putBack, refuse } from '../state.ts';
import type { EntryKey, RailEntry, RailResult, RailState, SheetDeleteEntry, SheetInfo, SheetKey } from '../types.ts';
import { putBackGone, settleOrder } from '../undo.ts';
import { accepted, deletingProblem, sheetsProblem } from './sheetgate.ts';

export function deleteSheet(rail: RailState, key: SheetKey): RailResult {
  const info = sheetInfo(rail, key);
  if (!info) return refuse(NO_SUCH_SHEET);
  const { name, part } = info;
  const early = sheetsProblem(rail) ?? deletingProblem(rail);
  if (early) return refuse(early);
  if (!sheetsNow(rail).some(sheet => sheet.key !== key && sheet.state === 'visible')) {
    return refuse('A workbook needs at least one sheet showing, and this is the last one.');
  }
  const problem = info.added ? addedProblem(rail, info) : openedProblem(rail, info);
  if (problem) return refuse(problem);

  const before = keep(rail);
  const gone = new Map<EntryKey, RailEntry>([...rail.entries].filter(([, entry]) => entry.sheet === key));
  for (const at of gone.keys()) drop(rail, at);
  const entry = { id: nextId(rail), kind: 'sheet-delete', sheet: key, part, name, ref: name, gone } as const;
  put(rail, entry);
  settleOrder(rail);
  const worked = recalculation(rail);
  if (worked.ok) return accepted(entry);
  putBack(rail, before);
  return refuse(`${worked.why}. So the sheet is left as it is.`);
}

/** What went with the sheet comes back with it. */
export function takeBackDeleted(rail: RailState, entry: SheetDeleteEntry): void {
  drop(rail, keyOfEntry(entry));
  putBackGone(rail, entry.gone ?? new Map());
}

// ---- What keeps a sheet -----------------------------------------------------------------------------------------------------

function openedProblem(rail: RailState, info: SheetInfo): string | null {
  const { key, name, part } = info;
  const refers = referenceTo(rail, key);
  const problem =
    readerProblem(rail, 'delete') ??
    (refers && `${startUpper(refers)} refers to "${name}", so the sheet is left as it is.`) ??
    (part === null ? null : besideProblem(rail, part, name));
  if (problem) return problem;
  const left = orderNow(rail).filter(other => other !== key);
  const run = runChanged(rail, left, key);
  return run ? `${run}, which includes "${name}" — its answer would change.` : null;
}

/** Nothing of the file reads a sheet that was added here. */
function addedProblem(rail: RailState, info: SheetInfo): string | null {
  const reader = addedReader(rail, info);
  return reader && `${reader.words} reads "${info.name}", so the sheet is left as it is. ${reader.first}`;
}

/** What goes with a sheet, and takes along what only it relates to: by the last word of a relationship's type. */
const GOES: ReadonlySet<string> = new Set([
  'hyperlink',
  'printerSettings',
  'drawing',
  'image',
  'table',
  'comments',
  'threadedComment',
  'vmlDrawing',
]);

const STAYS = new Map([
  ['pivotTable', 'a PivotTable'],
  ['oleObject', 'an embedded object'],
  ['package', 'an embedded object'],
]);

/** What stands beside the sheet's cells and could not go with it. */
function besideProblem(rail: RailState, part: string, name: string): string | null {
  const has = (what: string): string => `"${name}" has ${what} on it. Deleting a sheet with one is not built yet.`;
  for (const { type, external } of readRels(rail.book.pkg, part).values()) {
    const kind = type.split('/').at(-1) ?? '';
    if (!GOES.has(kind) || (external && kind !== 'hyperlink')) return has(STAYS.get(kind) ?? 'something');
  }
  const { drawing } = notePartsOf(rail, part);
  const shapes = drawing ? shapesIn(original(rail, drawing.part).text) : [];
  return shapes.some(({ note }) => note === null) ? has('a control') : null;
}

/** What was made here and reads a sheet that was added here, by the name the sheet was given then. */
export function addedReader(
  rail: RailState,
  { born, part }: Pick<SheetInfo, 'born' | 'part'>,
): { readonly words: string; readonly first: string } | null {
  if (born === null) return null;
  const typed = typedNaming(rail, born, part);
  if (typed) {
    const at = typedAt(rail, typed, sheetInfo(rail, typed.sheet)?.name);
    return { words: `The formula typed in ${at}`, first: 'Change that formula first.' };
  }
  const named = nameNaming(rail, born, null);
  if (named !== null) return { words: `The name ${named}`, first: 'Change that name first.' };
  const rule = ruleNaming(rail, born, part);
  return rule === null ? null : { words: `The rule made on "${rule}"`, first: 'Change that rule first.' };
}
