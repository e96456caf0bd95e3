/**
 * Real workbooks written and read back: what changes is what was asked for, and nothing else. What lies outside the
 * changed cells is compared as text, row by row; what was written is read again by the reader; the packages are held to
 * the published schemas.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type CorpusFile, packageChecker, spreadTest } from '../../../test/shared.ts';
import { OpcPackage } from '../../hearthkit/package.ts';
import { holds } from '../read/areas.ts';
import { decodePart, encodePart } from '../read/parts.ts';
import { readWorkbook } from '../read/reader.ts';
import { cellsOf, parseRange, scanSheet } from '../read/sheet.ts';
import { textIn } from '../read/strings.ts';
import { attr, findTag } from '../read/tags.ts';
import type { CellRecord, OpenedBook, RowEntry, ScannedSheet } from '../read/types.ts';
import { openWorkbook, readRels } from '../read/workbook.ts';
import { cellAt, editable, selectTab } from './place.ts';
import { replaySheet } from './sheet.ts';
import { renameInElements } from './sheetnames.ts';
import { withElement, withFormatPr, withOutlinePr, withTabColor } from './sheetxml.ts';
import { sheetParts } from './shiftparts.ts';
import { appXml, calcChainWithoutCells, chartXml, workbookXml } from './structure.ts';
import { replayStyles } from './styles.ts';
import type { CellValue, ReplayEdit, StyleNeed } from './types.ts';

/**
 * One value of each kind, with text that strains the writer: markup characters, a leading space, a
 * literal _x0041_ that a reader could take for an escape, and line breaks. The number is
 * -0.30000000000000004, so a writer that rounds to fifteen digits fails.
 */
const VALUES: readonly CellValue[] = [
  { kind: 'n', v: -0.1 - 0.2 },
  { kind: 's', v: ' <b> & "Ünïcode" 😀 _x0041_\n\ttail\r' },
  { kind: 'b', v: true },
  { kind: 'e', v: '#N/A' },
  { kind: 's', v: '' },
  { kind: 'blank', v: null },
];

/**
 * Both lists hold six entries and are picked by the same place index, so each value keeps its
 * partner: place 3 and place 9 both get #N/A with borders and format 190. Adding an entry to one
 * list alone changes all later pairings. The empty first entry asks for the base format unchanged.
 */
const NEEDS: readonly Omit<StyleNeed, 'base'>[] = [
  {},
  { font: { bold: true, color: 'C00000', size: 10.5, name: 'Georgia' } },
  { fill: 'FFF2CC', align: { horizontal: 'center', wrap: true } },
  { border: { left: { style: 'thin', color: null }, bottom: { style: 'double', color: '00B050' } }, numFmtId: 190 },
  { cellStyle: 'Hyperlink' },
  { locked: false, hidden: true, quotePrefix: true, numFmtId: 14 },
];

/** Parts with new text, each written in the encoding it arrived in. */
class Changes {
  readonly pkg: OpcPackage;
  constructor(bytes: Uint8Array) {
    this.pkg = OpcPackage.open(bytes);
  }
  text(part: string): string {
    return decodePart(this.pkg.read(part)).text;
  }
  /**
   * The encoding is taken from the part as it now stands in the package, so the part must already
   * exist; a second put keeps the encoding of the first.
   */
  put(part: string, text: string): void {
    const { encoding } = decodePart(this.pkg.read(part));
    this.pkg.replace(part, encodePart(text, encoding));
  }
}

function opened(file: CorpusFile, bytes: Uint8Array): OpenedBook {
  const book = openWorkbook(bytes);
  assert.ok(book.ok, `${file.name} opens`);
  return book;
}

/** Places of every sort: cells that are there, gaps in their rows, rows that are not there. */
function placesOn(text: string, scan: ScannedSheet): { row: number; col: number }[] {
  const { rows } = scan;
  // Rows are picked by their share of the list: of 11 rows, those at 0, 3, 6 and 10. A sheet
  // without rows gives only undefined entries, which the filter drops.
  const chosen = [0, 0.3, 0.6, 1].map(share => rows[Math.floor(share * (rows.length - 1))]).filter(row => !!row);
  // On a short sheet several shares land on the same row; the set keeps it from being edited twice
  // in the same cells.
  const places = [...new Set(chosen)].flatMap(row => {
    const cells = cellsOf(text, row);
    const middle = cells[cells.length >> 1];
    const last = cells.at(-1)?.col ?? 0;
    // Two columns past the last cell leaves a gap of one column; in a row without cells this is
    // column 2.
    return [...(middle ? [{ row: row.r, col: middle.col }] : []), { row: row.r, col: last + 2 }];
  });
  const end = rows.at(-1)?.r ?? 0;
  // One new row directly after the last and one further down with a gap before it. The latter gets
  // two cells, so that a single new row must hold both. On an empty sheet these are rows 1 and 9.
  places.push({ row: end + 1, col: 3 }, { row: end + 9, col: 1 }, { row: end + 9, col: 30 });
  return places;
}

/** A formula of its own, or no formula: a run kept as one, an array or a what-if table is never typed over. */
function mayChange(text: string, cell: CellRecord | null): boolean {
  // The pattern looks for a t attribute on the formula's tag within the cell's own text, which is
  // how shared, array and data table formulas are marked. A plain formula has none and may be
  // replaced.
  return cell === null || cell.f === null || !/<f[^>]* t=/.test(text.slice(cell.start, cell.end));
}

const rowText = (text: string, row: RowEntry) => text.slice(row.tag, row.end);

/** Everything that an edit of these cells may not touch is the same text as before. */
function assertOnlyChanged(name: string, before: string, after: string, edits: readonly ReplayEdit[]): void {
  const [was, is] = [scanSheet(before), scanSheet(after)];
  // The dimension is left out because new cells may widen it, and the table's start tag because an
  // empty table that closed on itself has to be opened to take rows.
  const hint = (text: string, scan: ScannedSheet) =>
    text
      .slice(0, scan.data.start)
      .replace(/<dimension[^>]*>/, '')
      .replace(/<sheetData *\/?>$/, '');
  assert.equal(hint(after, is), hint(before, was), `${name}: before the cells`);
  // A table that closed on itself had no end tag, so the written text must have gained exactly
  // that one before the old remainder follows.
  const closed = before.startsWith('</sheetData>', was.data.end) ? '' : '</sheetData>';
  assert.equal(after.slice(is.data.end), closed + before.slice(was.data.end), `${name}: after the cells`);

  const touched = Map.groupBy(edits, edit => edit.row);
  const now = new Map(is.rows.map(row => [row.r, row]));
  const old = new Map(was.rows.map(row => [row.r, row]));
  for (const row of was.rows) {
    const other = now.get(row.r);
    const columns = new Set(touched.get(row.r)?.map(edit => edit.col));
    // A row without edits must match from its start tag to its end, attributes included; only a
    // row with edits is compared cell by cell.
    if (columns.size === 0) {
      assert.ok(other && rowText(after, other) === rowText(before, row), `${name}: row ${row.r} is left alone`);
      continue;
    }
    if (!other) continue;
    const rest = (text: string, one: RowEntry) =>
      cellsOf(text, one)
        .filter(cell => !columns.has(cell.col))
        .map(cell => text.slice(cell.start, cell.end));
    assert.deepEqual(rest(after, other), rest(before, row), `${name}: the other cells of row ${row.r}`);
  }
  // The loop above goes over the old rows only, so an added row would slip past it; here each row
  // must have been there before or have been asked for.
  for (const row of is.rows) assert.ok(old.has(row.r) || touched.has(row.r), `${name}: row ${row.r} came of nothing`);
}

function assertReads(file: CorpusFile, bytes: Uint8Array, index: number, edits: readonly ReplayEdit[]): void {
  const reader = readWorkbook(opened(file, bytes));
  const sheet = reader.sheet(index)!;
  for (const { row, col, s, value } of edits) {
    const { cell } = cellAt(sheet.text, sheet, row, col);
    const where = `${file.name} ${sheet.info.name} R${row}C${col}`;
    const written = value as CellValue;
    // A blank may leave no cell behind, and then there is no format to compare; a cell that exists
    // must carry the requested one.
    assert.equal(cell?.s ?? s, s, where);
    // Blank passes with no cell or with one that displays nothing. Text is expected inline in the
    // sheet and is decoded from there. The rest is compared as stored, so true must read as "1".
    if (written.kind === 'blank') assert.equal(cell && reader.display(sheet, cell), null, where);
    else if (written.kind === 's') assert.equal(cell?.is && textIn(sheet.text, ...cell.is), written.v, where);
    else assert.deepEqual([cell?.t, cell?.v], [written.kind, written.kind === 'b' ? '1' : String(written.v)], where);
  }
}

/** The workbook with values and formats in a spread of cells, on up to three of its sheets. */
function withCells(file: CorpusFile, bytes: Uint8Array): Uint8Array {
  const book = opened(file, bytes);
  const out = new Changes(bytes);
  const rels = readRels(out.pkg, book.workbookPart);
  // Relationship types are matched by their ending because the transitional and strict forms of
  // the format use different namespaces before it.
  const target = (end: string) => [...rels.values()].find(rel => rel.type.endsWith(end))?.target ?? null;
  const stylesPart = target('/styles')!;
  // The filter comes before the cut, so chart sheets and sheets without a part don't use up the
  // three.
  const sheets = book.sheets.filter(sheet => sheet.part !== null && sheet.type === 'worksheet').slice(0, 3);

  const planned = sheets.flatMap(sheet => {
    const text = out.text(sheet.part!);
    const scan = scanSheet(text);
    if (editable(text, scan) !== null || !decodePart(out.pkg.read(sheet.part!)).exact) return [];
    // A table's headings are the names of its columns, which the rail changes with them.
    const headings = sheetParts(out.pkg, sheet.part!).tables.flatMap(part => {
      const area = parseRange(attr(findTag(out.text(part), 'table'), 'ref') ?? '');
      // Only the top row of the table's area is kept: B2:D9 becomes B2:D2, and the cells below it
      // stay open to edits.
      return area ? [{ ...area, bottom: area.top }] : [];
    });
    const cells = placesOn(text, scan).flatMap((place, i) => {
      if (headings.some(heading => holds(heading, place.row, place.col))) return [];
      const found = cellAt(text, scan, place.row, place.col);
      if (found.problem !== null || !mayChange(text, found.cell)) return [];
      // The need builds on the format the place already has or would take. This same object is
      // later handed to replay.indexOf, so it must not be rebuilt in between.
      const need: StyleNeed = { base: found.styleFrom, ...NEEDS[i % NEEDS.length] };
      return [{ ...place, need, value: VALUES[i % VALUES.length]!, formula: found.cell?.f != null }];
    });
    return [{ sheet, text, scan, cells }];
  });

  const styles = out.text(stylesPart);
  // The sheets share one stylesheet, so the needs of all of them are replayed in one go, before
  // any cell is written: each edit's s is a number which that replay gives out.
  const needs = planned.flatMap(one => one.cells.map(cell => cell.need));
  const replay = replayStyles(styles, needs, id => (id === 190 ? '0.000" kg"' : null));
  out.put(stylesPart, replay.text);
  const gone = new Map<number, Set<string>>();
  const written = planned.map(({ sheet, text, scan, cells }) => {
    const edits = cells.map(({ row, col, need, value }) => ({ row, col, value, s: replay.indexOf(need) }));
    // Without edits the writer must give back the very same text.
    assert.equal(replaySheet(text, scan, []), text);
    const now = replaySheet(text, scan, edits);
    assertOnlyChanged(`${file.name} ${sheet.name}`, text, now, edits);
    out.put(sheet.part!, now);
    // Addresses are looked up in the old text, where the formulas still stand. Their values have
    // replaced them, so the calculation chain may no longer list those cells.
    const refs = cells.filter(cell => cell.formula).map(cell => cellAt(text, scan, cell.row, cell.col).cell!.ref);
    if (refs.length > 0) gone.set(sheet.sheetId!, new Set(refs));
    return { index: sheet.index, edits };
  });
  const chain = target('/calcChain');
  // This must follow the loop over the sheets, which fills the set of removed formulas. Null
  // leaves the chain as it is.
  const chainNow = chain === null ? null : calcChainWithoutCells(out.text(chain), gone);
  if (chain !== null && chainNow !== null) out.put(chain, chainNow);

  const result = out.pkg.toBuffer();
  for (const { index, edits } of written) assertReads(file, result, index, edits);
  return result;
}

/** The workbook with columns, rows, joined cells and elements of its sheets changed, and every sheet renamed. */
function withSheets(file: CorpusFile, bytes: Uint8Array): Uint8Array {
  const book = opened(file, bytes);
  const out = new Changes(bytes);
  const names = book.sheets.map((_, i) => `Renamed ${i + 1}`);
  // Keys are in upper case because sheet names are matched without regard to case.
  const map = new Map(book.sheets.map((sheet, i) => [sheet.name.toUpperCase(), names[i]!]));
  for (const sheet of book.sheets) {
    if (sheet.part === null || sheet.type !== 'worksheet') continue;
    const old = out.text(sheet.part);
    const scan = scanSheet(old);
    if (editable(old, scan) !== null) continue;
    const last = scan.rows.at(-1)?.r ?? 0;
    // The list is the complete one, old areas included, and the assertion below compares it whole.
    // The added area lies well below the data: with a last row of 100 it covers rows 120 and 121.
    const merges = [...scan.merges, { top: last + 20, left: 1, bottom: last + 21, right: 3 }];
    const lines = {
      cols: new Map([[40, 0]]),
      defaultWidth: 9,
      shown: new Map([[3, { width: 12, hidden: true, custom: true }]]),
      outline: new Map([[5, { level: 1, collapsed: false }]]),
      rows: new Map([[last + 20, 0]]),
      rowAttrs: new Map([
        [
          scan.rows[0]?.r ?? 1,
          new Map([
            ['ht', 33.75],
            ['customHeight', '1' as string | number],
          ]),
        ],
      ]),
      merges,
    };
    let text = replaySheet(old, scan, [], new Map([[2, 21.5]]), lines);
    // The text has changed length, so the old scan's offsets no longer fit and it is scanned
    // afresh.
    const now = scanSheet(text);
    assert.deepEqual(now.merges, merges, `${file.name} ${sheet.name}`);
    // One column record can cover a range, so column 2 is looked for between min and max and not
    // by equality.
    assert.equal(now.cols.find(col => col.min <= 2 && 2 <= col.max)?.width, 21.5);
    assert.ok(now.cols.find(col => col.min <= 3 && 3 <= col.max)?.hidden);

    text = withTabColor(text, prefix => `<${prefix}tabColor rgb="FF00B050"/>`);
    text = withOutlinePr(text, 'summaryBelow', '0');
    text = withFormatPr(text, new Map([['outlineLevelCol', '1']])) ?? text;
    text = withElement(
      text,
      'rowBreaks',
      '<rowBreaks count="1" manualBreakCount="1"><brk id="4" max="16383" man="1"/></rowBreaks>',
    );
    // Sheet names occur in cell formulas and also in those of conditional formats and data
    // validations, hence the four element names.
    const renamed = renameInElements(text, ['f', 'formula', 'formula1', 'formula2'], map);
    assert.equal(renamed.bad, null, `${file.name} ${sheet.name}: every formula reads`);
    out.put(sheet.part, selectTab(renamed.text));
  }
  // Every sheet stays in its old order, chart sheets too, so that position i means the same sheet
  // in names, orig and the workbook.
  const final = book.sheets.map((sheet, i) => {
    return { orig: i, name: names[i]!, sheetId: sheet.sheetId, rid: null, state: sheet.state };
  });
  out.put(book.workbookPart, workbookXml(out.text(book.workbookPart), { final, map, active: book.activeTab }));
  // Chart series refer to their data by formulas that name the sheet, so they have to follow the
  // renaming.
  for (const part of out.pkg.names()) {
    if (/charts\/chart\d+\.xml$/.test(part)) out.put(part, chartXml(out.text(part), map).text);
  }
  if (out.pkg.has('docProps/app.xml')) {
    // Titles are grouped by type, and the old and new names in a group run in parallel.
    const listed = ['worksheet', 'chartsheet'].map(type => {
      const sheets = book.sheets.filter(sheet => sheet.type === type);
      return { was: sheets.map(({ name }) => name), now: sheets.map(({ index }) => names[index]!) };
    });
    const titles = { listed, map, gone: new Set<string>() };
    const now = appXml(out.text('docProps/app.xml'), titles);
    if (now !== null) out.put('docProps/app.xml', now);
  }
  const result = out.pkg.toBuffer();
  assert.deepEqual(
    opened(file, result).sheets.map(sheet => sheet.name),
    names,
  );
  return result;
}

spreadTest('real workbooks change where they are written and nowhere else', files => {
  const folder = mkdtempSync(join(tmpdir(), 'calvora-write-'));
  try {
    const written: string[] = [];
    for (const [i, file] of files.entries()) {
      const bytes = file.read();
      // Both results start from the original bytes, so neither sees the other's changes.
      const results = [withCells(file, bytes), withSheets(file, bytes)];
      // The schemas take a third of a second a workbook.
      if (i % 12 > 0) continue;
      for (const [n, result] of results.entries()) {
        // The leading 0 or 1 keeps the two results of one workbook from overwriting each other.
        const path = join(folder, `${n}-${file.name}`);
        writeFileSync(path, result);
        written.push(path);
      }
    }
    // The checker runs once over all the paths, and is skipped where none is available.
    packageChecker()?.(written);
  } finally {
    // The folder is removed even when an assertion above has thrown.
    rmSync(folder, { recursive: true, force: true });
  }
});
