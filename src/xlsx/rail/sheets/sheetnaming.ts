/**
 * Sheets renamed. What the opened parts call a sheet stays in them; the replay writes the new name wherever they do. So a
 * rename is refused where something would go on naming the sheet as it was.
 */
import { contentTypesOf } from '../../read/workbook.ts';
import { DRAWING_TYPES } from '../../write/shapelinks.ts';
import { mentions, sameName, sheetNameProblem } from '../../write/sheetnames.ts';
import { CHART_TYPE, TABLE_TYPE } from '../../write/shiftparts.ts';
import { PIVOT_CACHE_TYPE } from '../../write/shiftpivots.ts';
import { NO_SUCH_SHEET } from '../checks.ts';
import { addedEntry, sheetInfo, sheetsNow } from '../identity.ts';
import { formulaInWay, formulaNames, readerProblem, showsNaming, whereOf } from '../sheetsindex.ts';
import { nextId, original, put, refused } from '../state.ts';
import type { RailResult, SheetKey } from '../types/entries.ts';
import type { RailState } from '../types/state.ts';
import { mentionsIn, partNaming } from './partsnaming.ts';
import { accepted, asOpened, sheetsProblem } from './sheetgate.ts';

export function renameSheet(rail: RailState, key: SheetKey, name: string): RailResult {
  const info = sheetInfo(rail, key);
  if (!info) return refused(NO_SUCH_SHEET);
  const others = sheetsNow(rail).filter(sheet => sheet.key !== key);
  const problem =
    sheetsProblem(rail) ??
    sheetNameProblem(
      name,
      others.map(sheet => sheet.name),
    );
  if (problem) return refused(problem);
  if (name === info.name) return accepted(null);
  const reader = readerProblem(rail, 'rename') ?? wantedProblem(rail, name);
  if (reader) return refused(reader);

  const added = addedEntry(rail, key);
  if (added) {
    // Taking the new name back gives the former one; the sheet and what was typed on it stay.
    const { group: _, ...alone } = added;
    const entry = { ...alone, id: nextId(rail), name, ref: name, under: added };
    put(rail, entry);
    return accepted(entry);
  }
  const opened = rail.book.sheets[Number(key)]!;
  if (name === opened.name) return asOpened(rail, `sn:${key}`);
  const stays = renameProblem(rail, opened.name);
  if (stays) return refused(stays);
  const entry = {
    id: nextId(rail),
    kind: 'sheet-name',
    sheet: key,
    part: opened.part ?? '',
    from: opened.name,
    to: name,
    ref: name,
  } as const;
  put(rail, entry);
  return accepted(entry);
}

/** A formula may name a sheet that the workbook does not have: no sheet may take that name. */
function wantedProblem(rail: RailState, name: string): string | null {
  if (rail.book.sheets.some(sheet => sameName(sheet.name, name))) return null;
  return formulaInWay(
    rail,
    formulas => formulas.find(one => mentions(one.text, name) && formulaNames(one, name)),
    formula => formula,
    formula =>
      `The formula in ${whereOf(rail, formula)} names a sheet called "${name}", which is not in this workbook. A sheet given that name would change what it reads. Choose another name.`,
  );
}

/** What would go on naming the sheet as it was opened. */
function renameProblem(rail: RailState, was: string): string | null {
  const { pkg, sheets } = rail.book;
  const unread = formulaInWay(
    rail,
    formulas => formulas.find(one => mentions(one.text, was) && one.parsed.bad),
    formula => formula,
    formula =>
      `The formula in ${whereOf(rail, formula)} is written in a way this app cannot read, and may name "${was}", so the sheet keeps its name.`,
  );
  if (unread) return unread;
  const showing = formulaInWay(
    rail,
    formulas => showsNaming(rail, formula => formulaNames(formula, was), formulas),
    formula => formula,
    formula =>
      `The formula in ${whereOf(rail, formula)} uses FORMULATEXT, which shows a formula as it is written. Renaming a sheet could change its answer, and this app does not recalculate it. Rename sheets in this workbook in Excel.`,
  );
  if (showing) return showing;
  const typeOf = contentTypesOf(pkg);
  const renamed = pkg.names().filter(name => {
    const type = typeOf(name);
    return [CHART_TYPE, TABLE_TYPE, PIVOT_CACHE_TYPE].includes(type ?? '') || DRAWING_TYPES.has(type);
  });
  const elsewhere = partNaming(rail, was, mentionsIn, new Set(renamed));
  if (elsewhere !== null) {
    return `${elsewhere} may name "${was}", and this app does not change it, so the sheet keeps its name.`;
  }
  const written = [
    ...sheets.flatMap(({ part, type }) => (type === 'worksheet' && part !== null ? [part] : [])),
    ...renamed,
  ];
  return written.every(part => original(rail, part).roundTrips || !mentionsIn(original(rail, part).text, was))
    ? null
    : `Part of this workbook that names "${was}" is stored in a way this app cannot write back exactly as it was, so the sheet keeps its name.`;
}
