/**
 * The records behind dynamic arrays and the errors Excel keeps as rich values: the workbook's metadata part and its
 * rich-data parts, written after every sheet, because a rich value's number is its place among all the sheets' cells.
 */
import { metadataPart, PART, REL, TYPE } from '../read/arrays.ts';
import { canonical, KINDS, keyOf, metadataText, PARTS, PLACED, RELS, richTexts, TYPES } from '../read/rich.ts';
import type { RichError } from '../read/types.ts';
import { holdsValueMarks, valueMarks, withValueMarks } from '../write/cell.ts';
import { arraysOfFile, richOfFile } from './frame.ts';
import { sheetsNow } from './identity.ts';
import { dropPart, namePart } from './packagelists.ts';
import { arraysUsed, recalculation } from './recalc.ts';
import { putText, textNow } from './replayparts.ts';
import type { RailState, Replay } from './types.ts';

export function writeArrays(rail: RailState, replay: Replay): void {
  const standing = arraysUsed(rail);
  const made = standing && arraysOfFile(rail).make;
  if (made) {
    putText(rail, replay, PART, metadataPart());
    namePart(rail, replay, PART, REL, TYPE);
  }
  writeRich(rail, replay, made, standing);
}

function writeRich(rail: RailState, replay: Replay, made: boolean, standing: boolean): void {
  const file = richOfFile(rail);
  const placed = new Map<string, RichError>();
  const worked = recalculation(rail);
  for (const { rich } of worked.ok ? worked.results : []) if (rich) placed.set(keyOf(rich), rich);
  if (file.why !== null || (placed.size === 0 && file.count === 0)) return;

  // Every value in the order its cells stand, and the sheets that keep any.
  const valueAt = (mark: string): RichError | null =>
    (mark.startsWith(PLACED) ? placed.get(mark.slice(PLACED.length)) : file.byVm.get(Number(mark))) ?? null;
  const values: RichError[] = [];
  const marked: { readonly part: string; readonly text: string }[] = [];
  for (const { part, type, name } of sheetsNow(rail)) {
    if (part === null || type !== 'worksheet') continue;
    const text = textNow(rail, replay, part);
    if (!holdsValueMarks(text)) continue;
    marked.push({ part, text });
    for (const mark of valueMarks(text)) {
      const value = valueAt(mark);
      if (!value) throw new Error(`rail: ${name} has a cell whose rich value cannot be read (vm ${mark})`);
      values.push(value);
    }
  }
  const { list, index } = canonical(values);
  let moved = false;
  for (const { part, text } of marked) {
    const numbered = withValueMarks(text, mark => index.get(keyOf(valueAt(mark))) ?? mark);
    if (numbered === text) continue;
    moved = true;
    putText(rail, replay, part, numbered);
  }

  const dynamic = file.dynamic || standing;
  const same = list.length === file.count && list.every((value, at) => keyOf(value) === keyOf(file.byVm.get(at + 1)));
  if (!moved && same && dynamic === file.dynamic) return;

  const metadata = metadataText({ dynamic, count: list.length });
  if (metadata !== null) {
    putText(rail, replay, file.meta?.part ?? PART, metadata);
    if (!file.meta && !made) namePart(rail, replay, PART, REL, TYPE);
  } else if (file.meta) dropPart(rail, replay, file.meta.part, file.meta.rid);

  const texts = richTexts(list);
  for (const kind of KINDS) {
    const own = file.parts[kind];
    if (list.length > 0) {
      putText(rail, replay, own?.part ?? PARTS[kind], texts[kind]);
      if (!own) namePart(rail, replay, PARTS[kind], RELS[kind], TYPES[kind]);
    } else if (own) dropPart(rail, replay, own.part, own.rid);
  }
}
