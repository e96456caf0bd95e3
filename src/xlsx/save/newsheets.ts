/**
 * What a new sheet started from: the sheet it copies, as Excel copies one, or a blank that Excel opens as one.
 */

import { addedEntry } from '../rail/identity.ts';
import { copyOf } from '../rail/sheets/sheetcopying.ts';
import { original } from '../rail/state.ts';
import { summaryBlank } from '../rail/summarysheets.ts';
import type { SheetInfo } from '../rail/types/state.ts';
import { declaring } from '../read/parts.ts';
import { scanSheet } from '../read/sheet.ts';
import { attr, decodeText, findTag, findTags, readTag } from '../read/tags.ts';
import { nestingProblem } from '../read/wellformed.ts';
import { renamedFormula } from './cells.ts';
import { twinMarks } from './copies.ts';
import { CellReader, type ReadSheet } from './shiftcellreader.ts';
import { movedFormula, type Reading } from './shiftformula.ts';
import { STILL } from './shiftmoves.ts';
import { keepsSpace, sameAttrs } from './shiftread.ts';
import { SharedFormulas } from './shiftshared.ts';
import { marked, NO_TWINS, type TwinMarks } from './tablenames.ts';
import { attributeSpan, childrenIn, cutOut, endOf, formulaTexts, SHEET_FORMULAS, type Span, without } from './text.ts';
import type { BookCheck } from './types.ts';

type SheetCopy = {
  /** The copied sheet's name as opened, which its formulas write. */
  readonly written: string;
  /** The copy's first name. */
  readonly born: string;
  readonly twins?: TwinMarks;
};

type SameFormula = (was: string, now: string) => boolean;

/** Whether a formula is the one that it copies, with the sheet and its tables named as the copy and the copy's. */
function formulaOn({ written, born, twins = NO_TWINS }: SheetCopy): SameFormula {
  const map = new Map([[written.toUpperCase(), born]]);
  return (was, now) => renamedFormula(marked(was, twins.was), marked(now, twins.now), map);
}

const UID = /(\sxr:uid\s*=\s*)(?:"\{[\da-f-]{36}\}"|'\{[\da-f-]{36}\}')/gi;

export function copyProblem(opened: string, copied: string, copy: SheetCopy): string | null {
  const same = formulaOn(copy);
  // A copy is written in UTF-8, whatever the sheet that it copies is written in.
  const from = declaring(opened);
  // Its links are put on the copy like any others, and read back as such.
  const alone = sharedAlone(without(from, 'hyperlinks'), without(copied, 'hyperlinks'), same);
  if (alone === null) return 'holds a formula that is not what the cells of the sheet it copies share';
  const [source, made] = alone;
  const [old, got] = [formulaTexts(source, SHEET_FORMULAS), formulaTexts(made, SHEET_FORMULAS)];
  if (old.length !== got.length) return 'does not hold the formulas of the sheet it copies';
  if (!old.every(({ text }, at) => same(text, got[at]!.text))) {
    return 'holds a formula that is not the one it copies, with the sheet itself named as the copy';
  }
  const [code, ownCode] = [codeSpan(source), codeSpan(made)];
  if (code !== null && ownCode !== null && source.slice(...code) === made.slice(...ownCode)) {
    return 'has the code name of the sheet it copies';
  }
  const rest = (text: string, formulas: typeof old, others: readonly (Span | null)[]): string =>
    cutOut(text, [
      ...others.filter(span => span !== null),
      ...formulas.map(({ start, end }): Span => [start, end]),
    ]).replace(UID, '$1');
  const view = findTag(source, 'sheetView');
  const selected = view === null ? null : attributeSpan(source, view, 'tabSelected');
  // A printer's own settings are parts beside the sheet, and stay with it.
  const printers = findTags(source, 'pageSetup').map(tag => {
    const id = [...tag.attrs.keys()].find(name => name.endsWith(':id'));
    return id === undefined ? null : attributeSpan(source, tag, id);
  });
  const left = rest(source, old, [code, selected, ...printers]);
  return (code === null) === (ownCode === null) && left === rest(made, got, [ownCode])
    ? null
    : 'is not the sheet it copies, as Excel copies one';
}

/**
 * Both texts without the formulas that cells of the copied sheet share, and the copy's cells have each for themselves; null
 * when one reads other cells than it did.
 */
function sharedAlone(opened: string, copied: string, same: SameFormula): readonly [string, string] | null {
  if (!/\st\s*=\s*["']shared["']/.test(opened)) return [opened, copied];
  const [was, now] = [opened, copied].map(text => ({ text, scan: scanSheet(text) })) as [ReadSheet, ReadSheet];
  if (was.scan.rows.length !== now.scan.rows.length) return null;
  const shared = new SharedFormulas(was);
  const [old, got] = [new CellReader(was), new CellReader(now)];
  const firsts = new Map<string, string>();
  const others: { readonly si: string; readonly reading: Reading; readonly text: string }[] = [];
  const [cutWas, cutNow]: [Span[], Span[]] = [[], []];
  for (const [at, row] of was.scan.rows.entries()) {
    old.begin(row);
    got.begin(now.scan.rows[at]!);
    while (old.next() && got.next()) {
      const tag = old.hasFormula ? readTag(opened, old.fFrom) : null;
      if (tag?.attrs.get('t') !== 'shared') continue;
      const reading = shared.read(old, tag);
      const tagNow = got.hasFormula ? readTag(copied, got.fFrom) : null;
      if (reading === null || tagNow === null || tagNow.name !== tag.name) return null;
      if (SHARING.some(name => tagNow.attrs.has(name))) return null;
      if (!sameAttrs(tag.attrs, tagNow.attrs, [...SHARING, 'xml:space'])) return null;
      const [attrs, attrsNow] = [tag.attrs, tagNow.attrs];
      if (!keepsSpace({ attrs, formula: old.formula }, { attrs: attrsNow, formula: got.formula })) return null;
      const text = decodeText(got.formula);
      const si = tag.attrs.get('si') ?? '';
      if (!shared.isFirst(old, tag)) others.push({ si, reading, text });
      else if (same(reading.text, text)) firsts.set(si, text);
      else return null;
      cutWas.push([old.fFrom, old.fTo]);
      cutNow.push([got.fFrom, got.fTo]);
    }
  }
  const isRead = others.every(({ si, reading, text }) => {
    const first = firsts.get(si);
    return first !== undefined && movedFormula({ ...reading, text: first }, { text, down: 0, across: 0 }, () => STILL);
  });
  return isRead ? [cutOut(opened, cutWas), cutOut(copied, cutNow)] : null;
}

const SHARING = ['t', 'si', 'ref'];

/** What macros know a sheet by, as its properties say it. */
function codeSpan(text: string): Span | null {
  const tag = findTag(text, 'sheetPr');
  return tag === null ? null : attributeSpan(text, tag, 'codeName');
}

/** The format's main namespace, in both of its dialects. */
const MAIN: ReadonlySet<string | null> = new Set([
  'http://schemas.openxmlformats.org/spreadsheetml/2006/main',
  'http://purl.oclc.org/ooxml/spreadsheetml/main',
]);

const BLANK = ['sheetPr', 'dimension', 'sheetViews', 'sheetFormatPr', 'sheetData', 'pageMargins'];

export function blankProblem(text: string): string | null {
  const root = findTag(text, 'worksheet');
  if (root === null || root.name !== 'worksheet' || root.empty) return 'is not a worksheet';
  if (!MAIN.has(attr(root, 'xmlns'))) return 'is not in the spreadsheet namespace';
  if (!/^\uFEFF?(?:<\?xml\s[^>]*\?>)?\s*$/.test(text.slice(0, root.start))) return 'has something before its root';
  let next = 0;
  for (const { tag } of childrenIn(text, root.end, endOf(text, root))) {
    const at = BLANK.indexOf(tag.name, next);
    if (at < 0) return `holds <${tag.local}> where a blank sheet has none`;
    next = at + 1;
  }
  const table = findTags(text, 'sheetData')[0];
  return table?.empty ? nestingProblem(text) : 'is not empty';
}

/** A summary table's sheet began as a blank one with nothing but the table's columns and cells put in. */
function laidProblem(blank: string, laid: string): string | null {
  const rest = (text: string): string =>
    ['dimension', 'cols', 'sheetData'].reduce((left, local) => without(left, local), text);
  return rest(blank) === rest(laid) ? null : 'holds more than the summary table laid out on it';
}

/** A phrase to follow the new sheet's name. */
export function newSheetProblem(check: BookCheck, { part, key }: SheetInfo): string | null {
  const { rail, opened } = check;
  if (part === null) return null;
  const copy = copyOf(rail, part);
  const made = original(rail, part).text;
  const twins = twinMarks(check, addedEntry(rail, key)?.copyOf?.beside ?? []);
  const blank = summaryBlank(rail, part);
  if (blank !== null) return blankProblem(blank) ?? laidProblem(blank, made);
  return copy === null ? blankProblem(made) : copyProblem(opened.text(copy.part), made, { ...copy, twins });
}
