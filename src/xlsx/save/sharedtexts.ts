/**
 * The texts of formulas that many cells share. One cell has the text; where something else stands in it now, the first of
 * those that go on sharing it has to have it, and reads there what it read before.
 */
import { attr, readTag } from '../read/tags.ts';
import type { ScannedSheet, TagRecord } from '../read/types.ts';
import type { RenameMap } from '../write/types.ts';
import { renamedFormula } from './cells.ts';
import { CellReader } from './shiftcellreader.ts';
import { readsSame } from './shiftformula.ts';
import { areaIn, sameAttrs } from './shiftread.ts';
import { attributeSpan, cellRef, cutOut } from './text.ts';
import type { CellReading, SheetReading } from './types.ts';

export type WrittenSheet = {
  /** The sheet's name now. */
  readonly name: string;
  readonly now: string;
  readonly nowScan: ScannedSheet;
  readonly map: RenameMap;
};

/** What is wrong with the texts that passed on, and the cells as they read without them: all but these is as it was. */
export function sharedTexts(
  { name, now, nowScan, map }: WrittenSheet,
  before: SheetReading,
  after: SheetReading,
): { readonly problems: readonly string[]; readonly cells: SheetReading['cells'] } {
  const lost = textsLost(before, after);
  if (lost.size === 0) return { problems: [], cells: after.cells };
  const problems: string[] = [];
  const cells = new Map(after.cells);
  for (const [si, ref] of firstSharing(now, nowScan, new Set(lost.keys()))) {
    const was = lost.get(si)!;
    const [old, got] = [before.cells.get(ref), after.cells.get(ref)];
    const [tag, tagNow] = [formulaTag(old), formulaTag(got)];
    if (!old || !tag || !got?.f || !tagNow) {
      problems.push(`${name}!${ref} shares a formula, and no cell has its text`);
      continue;
    }
    const away = { down: got.row - was.row, across: got.col - was.col };
    const reads = (text: string, textNow: string): boolean =>
      readsSame({ text, ...away }, { text: textNow, down: 0, across: 0 });
    const alike = renamedFormula(was.f!, got.f, map, reads);
    const block = (tag: TagRecord | null): string => JSON.stringify(areaIn(attr(tag, 'ref')));
    if (!alike || block(tagNow) !== block(formulaTag(was))) {
      problems.push(`${name}!${ref} does not have the text of the formula that it shares`);
    }
    cells.set(ref, { ...got, f: old.f, fRaw: withoutText(got.fRaw!, tagNow, old.fRaw!, tag) });
  }
  return { problems, cells };
}

const formulaTag = (cell: CellReading | undefined): TagRecord | null =>
  cell?.fRaw?.includes('shared') ? readTag(cell.fRaw, 0) : null;

/** The cells that had the text of a formula that others shared, and no longer do, by its number. */
function textsLost(before: SheetReading, after: SheetReading): ReadonlyMap<string, CellReading> {
  const lost = new Map<string, CellReading>();
  for (const [ref, old] of before.cells) {
    const si = old.f ? formulaTag(old)?.attrs.get('si') : undefined;
    if (si !== undefined && formulaTag(after.cells.get(ref))?.attrs.get('si') !== si) lost.set(si, old);
  }
  return lost;
}

/** The first cell of a sheet that shares each of some formulas; none for one that is all gone. */
function firstSharing(text: string, scan: ScannedSheet, wanted: Set<string>): ReadonlyMap<string, string> {
  const first = new Map<string, string>();
  const cells = new CellReader({ text, scan });
  for (const row of scan.rows) {
    if (wanted.size === 0) break;
    if (row.empty || !text.slice(row.start, row.end).includes('shared')) continue;
    cells.begin(row);
    while (cells.next()) {
      const si = cells.hasFormula && !cells.bareFormula ? readTag(text, cells.fFrom)?.attrs.get('si') : undefined;
      if (si !== undefined && wanted.delete(si)) first.set(si, cellRef(cells.row, cells.col));
    }
  }
  return first;
}

/** A formula's element without its text and the block that it names: as it was, where it says nothing else than before. */
function withoutText(now: string, tagNow: TagRecord, was: string, tag: TagRecord): string {
  const own = ['ref', 'xml:space'];
  if (sameAttrs(tag.attrs, tagNow.attrs, own)) return was;
  const spans = own.map(name => attributeSpan(now, tagNow, name)).filter(span => span !== null);
  return `${cutOut(now.slice(0, tagNow.end), spans)}</${tagNow.name}>`;
}
