/**
 * The rows and cells of a sheet after lines were inserted and deleted, on it or on sheets that its formulas read: each
 * cell stands where the changes put it, is what it was to the last character, and its formula reads what it did.
 */
import { decodeText, readTag } from '../read/tags.ts';
import type { RowEntry, TagRecord } from '../read/types.ts';
import { CellReader, type ReadSheet } from './shiftcellreader.ts';
import { movedFormula, type Reading } from './shiftformula.ts';
import { areaAfter, type Reads, type SheetLines } from './shiftmoves.ts';
import {
  areaIn,
  differences,
  keepsSpace,
  movedRef,
  sameAttrs,
  saysAreas,
  valuePlace,
  writtenOnce,
} from './shiftread.ts';
import { SharedFormulas } from './shiftshared.ts';
import { cellRef, spanAt } from './text.ts';

/** A sheet before and after the changes. */
type ShiftedSheet = {
  readonly was: ReadSheet;
  readonly now: ReadSheet;
  /** What was done to its own lines. */
  readonly lines: SheetLines;
  readonly reads: Reads;
  readonly says: CellWords;
};

/** What is said of rows and cells that are not right: `was` is where one stood in the file, `to` where it should stand. */
export type CellWords = {
  readonly rowMissing: (was: number, to: number) => string;
  readonly rowChanged: (was: number, to: number) => string;
  readonly rowAdded: (row: number) => string;
  readonly missing: (was: string, to: string) => string;
  readonly added: (ref: string) => string;
  readonly changed: (was: string, to: string) => string;
  readonly formulaGone: (was: string, to: string) => string;
  readonly formulaCame: (was: string, to: string) => string;
  readonly firstMissing: (was: string, to: string) => string;
  readonly reads: (was: string, to: string) => string;
  readonly formulaChanged: (was: string, to: string) => string;
  readonly kind: (was: string, to: string, kind: string) => string;
  readonly array: (was: string, to: string) => string;
  /** Anything else, as a phrase about the sheet. */
  readonly sheet: (phrase: string) => string;
};

export const cellProblems = (sheet: ShiftedSheet): readonly string[] => new CellCheck(sheet).problems();

/** A row that has to be there: one of the file's, or one inserted that takes its format from it. */
type WantedRow = { readonly from: RowEntry; readonly to: number; readonly made: boolean };

const SHARING = ['t', 'si', 'ref'];
/** Where a what-if table names cells, and by what it says that one of them went. */
const PLACES: ReadonlyMap<string, string> = new Map([
  ['ref', ''],
  ['r1', 'del1'],
  ['r2', 'del2'],
]);

class CellCheck {
  readonly #sheet: ShiftedSheet;
  readonly #problems: string[] = [];
  readonly #old: CellReader;
  readonly #got: CellReader;
  readonly #sharedWas: SharedFormulas;
  readonly #sharedNow: SharedFormulas;
  readonly #columnAt: (col: number) => { readonly style: number } | null;
  readonly #spans = new Map<string, string>();

  constructor(sheet: ShiftedSheet) {
    const { was, now } = sheet;
    this.#sheet = sheet;
    this.#old = new CellReader(was);
    this.#got = new CellReader(now);
    this.#sharedWas = new SharedFormulas(was);
    this.#sharedNow = new SharedFormulas(now);
    this.#columnAt = spanAt(was.scan.cols);
  }

  problems(): readonly string[] {
    const { was, now, lines, says } = this.#sheet;
    const found = now.scan.rows;
    let at = 0;
    const extraUpTo = (line: number): void => {
      for (let row = found[at]; row !== undefined && row.r < line; row = found[++at])
        this.#extraRow(row, found[at - 1]);
    };
    for (const wanted of this.#wantedRows()) {
      extraUpTo(wanted.to);
      const row = found[at]?.r === wanted.to ? found[at++] : undefined;
      if (row !== undefined) this.#row(wanted, row);
      else if (!wanted.made) this.#problems.push(says.rowMissing(wanted.from.r, wanted.to));
      else if (this.#givesFormat(wanted.from)) {
        this.#problems.push(says.sheet(`row ${wanted.to} is not there, and takes a format from row ${wanted.from.r}`));
      }
    }
    extraUpTo(Number.POSITIVE_INFINITY);
    if (was.scan.format.zeroHeight && was.scan.rows.length > 0) {
      const listed = new Set(found.map(({ r }) => r));
      for (const row of lines.rows.made.keys()) {
        if (!listed.has(row)) this.#problems.push(says.sheet(`row ${row} is a new row that does not show`));
      }
    }
    if (betweenRows(was) !== betweenRows(now)) this.#problems.push(says.sheet('something between its rows changed'));
    return this.#problems;
  }

  /** In order. */
  *#wantedRows(): Iterable<WantedRow> {
    const { was, lines } = this.#sheet;
    for (const from of was.scan.rows) {
      const to = lines.rows.line(from.r);
      if (to > 0) yield { from, to, made: false };
      for (const made of lines.rows.madeFrom(from.r)) yield { from, to: made, made: true };
    }
  }

  #extraRow(row: RowEntry, before: RowEntry | undefined): void {
    const { was, now, lines, says } = this.#sheet;
    const late = before !== undefined && row.r <= before.r;
    // Where only those show that are listed, a new row is there to show.
    const isBare = now.text.slice(row.tag, row.end) === `<row r="${row.r}"/>`;
    if (!late && isBare && was.scan.format.zeroHeight && lines.rows.made.has(row.r)) return;
    this.#problems.push(late ? says.sheet(`row ${row.r} comes after row ${before.r}`) : says.rowAdded(row.r));
  }

  // ---- One row ----

  #row({ from, to, made }: WantedRow, row: RowEntry): void {
    const { was, now, lines, says } = this.#sheet;
    const same = made ? this.#sameRowMade(from, row) : this.#sameRow(from, row);
    if (!same) {
      this.#problems.push(
        made ? says.sheet(`row ${to} is a new row that is not as row ${from.r} was`) : says.rowChanged(from.r, to),
      );
    }
    if (!made && lines.cols.still && from.r === to && row.end - row.start === from.end - from.start) {
      const text = was.text.slice(from.start, from.end);
      if (now.text.startsWith(text, row.start)) {
        // The same text holds the same cells, however it is written; only what its formulas should read may have moved.
        const reads = lines.still ? namesSheets(text) || text.includes('shared') : /<(?:\w+:)?f/.test(text);
        if (reads) this.#formulas(from, row);
        return;
      }
    }
    this.#cells(from, row, made);
  }

  /** Everything a row says but its number, and the columns it reaches over, is as it was. */
  #sameRow(from: RowEntry, row: RowEntry): boolean {
    const { was, now, lines } = this.#sheet;
    const tag = was.text.slice(from.tag, from.start);
    const tagNow = now.text.slice(row.tag, row.start);
    if (from.r === row.r && lines.cols.still) return tag === tagNow;
    const [start, startNow] = [`<row r="${from.r}"`, `<row r="${row.r}"`];
    if (lines.cols.still && tag.startsWith(start) && tagNow.startsWith(startNow)) {
      return tag.slice(start.length) === tagNow.slice(startNow.length);
    }
    const read = readTag(tag, 0);
    if (read === null) return tag === tagNow;
    const places = [
      // A row that stays keeps its number as the file writes it.
      ...valuePlace(tag, read, 'r', (text, old) => text === (from.r === row.r ? old : String(row.r)), ''),
      ...valuePlace(tag, read, 'spans', (text, old) => text === this.#spansNow(old), ''),
    ];
    return differences(tag, tagNow, places, '').length === 0;
  }

  /** A new row is like the one it was put under, but never hidden. */
  #sameRowMade(from: RowEntry, row: RowEntry): boolean {
    const [old, got] = [readTag(this.#sheet.was.text, from.tag), readTag(this.#sheet.now.text, row.tag)];
    if (old === null || got === null) return false;
    const attrs = new Map(old.attrs);
    attrs.delete('hidden');
    if (attrs.has('r')) attrs.set('r', String(row.r));
    const spans = attrs.get('spans');
    if (spans !== undefined) attrs.set('spans', this.#spansNow(spans));
    return sameAttrs(attrs, got.attrs) && writtenOnce(this.#sheet.now.text, got);
  }

  /** The hint which columns a row reaches over. One whose columns all went stays as it is. */
  #spansNow(written: string): string {
    const known = this.#spans.get(written);
    if (known !== undefined) return known;
    const [, first, last] = /^(\d+):(\d+)$/.exec(written) ?? [];
    let area = { top: 1, bottom: 1, left: Number(first), right: Number(last) };
    for (const change of first === undefined ? [] : this.#sheet.lines.changes) {
      if (change.axis === 'col') area = areaAfter(area, change) ?? area;
    }
    const now = first === undefined ? written : `${area.left}:${area.right}`;
    this.#spans.set(written, now);
    return now;
  }

  // ---- Its cells ----

  #cells(from: RowEntry, row: RowEntry, made: boolean): void {
    const { lines, says } = this.#sheet;
    const [old, got] = [this.#old, this.#got];
    old.begin(from);
    got.begin(row);
    let more = got.next();
    let last = 0;
    /** Goes on to the cell that has to stand in a column; false when there is none. */
    const found = (col: number): boolean => {
      while (more && (got.row !== row.r || got.col < col)) {
        const ref = cellRef(got.row, got.col);
        const twice = got.row === row.r && got.col === last;
        this.#problems.push(twice ? says.sheet(`${ref} is written twice`) : says.added(ref));
        more = got.next();
      }
      if (!more || got.col !== col) return false;
      last = col;
      return true;
    };
    while (old.next()) {
      const to = lines.cols.line(old.col);
      const fresh = lines.cols.madeFrom(old.col);
      if (to > 0 && !made) {
        if (found(to)) {
          this.#cell(from.r, row.r);
          more = got.next();
        } else this.#problems.push(says.missing(cellRef(from.r, old.col), cellRef(row.r, to)));
      }
      const format = made || fresh.length > 0 ? this.#formatOf(from) : 0;
      if (format === 0) continue;
      for (const col of made && to > 0 ? [to, ...fresh] : fresh) {
        const [ref, beside] = [cellRef(row.r, col), cellRef(from.r, old.col)];
        if (!found(col)) {
          this.#problems.push(says.sheet(`${ref} is not there, and takes a format from ${beside}`));
          continue;
        }
        if (!this.#onlyFormat(ref, format)) {
          this.#problems.push(says.sheet(`${ref} is a new cell holding more than ${beside}'s format`));
        }
        more = got.next();
      }
    }
    found(Number.POSITIVE_INFINITY);
    if (got.between !== (made ? '' : old.between)) this.#problems.push(says.rowChanged(from.r, row.r));
  }

  #formulas(from: RowEntry, row: RowEntry): void {
    const [old, got] = [this.#old, this.#got];
    old.begin(from);
    got.begin(row);
    while (old.next() && got.next()) if (old.hasFormula) this.#formula(this.#saying(from.r, row.r));
  }

  /** Says something of the cells read last. */
  #saying(row: number, rowNow: number): (words: (was: string, to: string) => string) => void {
    return words => {
      this.#problems.push(words(cellRef(row, this.#old.col), cellRef(rowNow, this.#got.col)));
    };
  }

  /** The format that new lines take from the cell read last; 0 where it has that of its row or column. */
  #formatOf(row: RowEntry): number {
    const { text, start, col } = this.#old;
    const format = Number(readTag(text, start)?.attrs.get('s') ?? 0);
    return format === (row.style ?? this.#columnAt(col)?.style ?? 0) ? 0 : format;
  }

  #onlyFormat(ref: string, format: number): boolean {
    const { text, start, end, tagEnd } = this.#got;
    const tag = readTag(text, start);
    const wanted = new Map([
      ['r', ref],
      ['s', String(format)],
    ]);
    return tag !== null && end === tagEnd && sameAttrs(wanted, tag.attrs) && writtenOnce(text, tag);
  }

  /** A row under which lines were inserted says something that these take over. */
  #givesFormat(row: RowEntry): boolean {
    const { was, lines } = this.#sheet;
    const attrs = readTag(was.text, row.tag)?.attrs;
    if (['s', 'ht', 'outlineLevel'].some(name => attrs?.has(name))) return true;
    const old = this.#old;
    old.begin(row);
    while (old.next()) {
      const { cols } = lines;
      if ((cols.line(old.col) > 0 || cols.madeFrom(old.col).length > 0) && this.#formatOf(row) !== 0) return true;
    }
    return false;
  }

  /** The cell of the file read last, held against the one that stands where it should. */
  #cell(row: number, rowNow: number): void {
    const { says } = this.#sheet;
    const [old, got] = [this.#old, this.#got];
    const say = this.#saying(row, rowNow);
    const same =
      sameStretch(old, old.start, old.refFrom, got, got.start, got.refFrom) &&
      sameStretch(old, old.refTo, old.tagEnd, got, got.refTo, got.tagEnd) &&
      sameStretch(old, old.tagEnd, old.fFrom, got, got.tagEnd, got.fFrom) &&
      sameStretch(old, old.fTo, old.end, got, got.fTo, got.end) &&
      (got.plain || got.ref.toUpperCase() === (old.ref && cellRef(rowNow, got.col)));
    if (!same) say(says.changed);
    if (!old.hasFormula && !got.hasFormula) return;
    if (!old.hasFormula || !got.hasFormula) say(got.hasFormula ? says.formulaCame : says.formulaGone);
    else this.#formula(say);
  }

  #formula(say: (words: (was: string, to: string) => string) => void): void {
    const { lines, reads, says } = this.#sheet;
    const [old, got] = [this.#old, this.#got];
    if (old.bareFormula && got.bareFormula) {
      const [text, textNow] = [old.formula, got.formula];
      if (lines.still && text === textNow && !namesSheets(text)) return;
      if (!movedFormula(alone(text), alone(textNow), reads)) say(says.reads);
      return;
    }
    const [tag, tagNow] = [readTag(old.text, old.fFrom), readTag(got.text, got.fFrom)];
    if (tag === null || tagNow === null) {
      say(says.formulaChanged);
      return;
    }
    const kind = tag.attrs.get('t') ?? 'normal';
    const kindNow = tagNow.attrs.get('t') ?? 'normal';
    const reading = kind === 'shared' ? this.#sharedWas.read(old, tag) : alone(old.formula);
    const readingNow = kindNow === 'shared' ? this.#sharedNow.read(got, tagNow) : alone(got.formula);
    if (reading === null || readingNow === null) say(says.firstMissing);
    else if (!movedFormula(reading, readingNow, reads)) say(says.reads);
    // A shared formula may be written out cell by cell.
    const apart = kind === 'shared' && kindNow === 'normal';
    if (kind !== kindNow && !apart) say((was, to) => says.kind(was, to, kind));
    else if (!this.#sameTag(tag, tagNow, apart)) say(says.formulaChanged);
    else if (kind === 'array' && !movedRef(tagNow.attrs.get('ref') ?? '', tag.attrs.get('ref') ?? '', lines)) {
      say(says.array);
    }
  }

  /** What a formula's start tag says; an array's block is looked at apart. */
  #sameTag(tag: TagRecord, tagNow: TagRecord, apart: boolean): boolean {
    const [attrs, attrsNow] = [tag.attrs, tagNow.attrs];
    if (!writtenOnce(this.#got.text, tagNow)) return false;
    const [was, now] = [this.#old.formula, this.#got.formula];
    if (!keepsSpace({ attrs, formula: was }, { attrs: attrsNow, formula: now })) return false;
    if (apart) {
      return SHARING.every(name => !attrsNow.has(name)) && sameAttrs(attrs, attrsNow, [...SHARING, 'xml:space']);
    }
    if (attrs.get('t') === 'dataTable') return this.#sameTable(attrs, attrsNow);
    if (!sameAttrs(attrs, attrsNow, ['ref', 'xml:space'])) return false;
    if (attrs.get('t') === 'shared') return this.#sameShare(tag, tagNow);
    const [ref, refNow] = [attrs.get('ref'), attrsNow.get('ref')];
    if (ref === undefined || refNow === undefined) return ref === refNow;
    return attrs.get('t') === 'array' || movedRef(refNow, ref, this.#sheet.lines);
  }

  /** A what-if table fills the cells it did, and its figures go where they went, or nowhere if that cell did. */
  #sameTable(attrs: TagRecord['attrs'], attrsNow: TagRecord['attrs']): boolean {
    const { lines } = this.#sheet;
    return (
      sameAttrs(attrs, attrsNow, [...PLACES.keys(), ...PLACES.values()]) &&
      [...PLACES].every(([name, gone]) => {
        const [ref, refNow] = [attrs.get(name), attrsNow.get(name)];
        const area = gone === '' ? null : areaIn(ref ?? '');
        if (area !== null && lines.area(area) === null) return refNow === ref && attrsNow.get(gone) === '1';
        if (attrs.get(gone) !== attrsNow.get(gone)) return false;
        return ref === undefined || refNow === undefined ? ref === refNow : movedRef(refNow, ref, lines);
      })
    );
  }

  /** One cell of a shared formula has its text and says which cells share it; the others hold nothing. */
  #sameShare(tag: TagRecord, tagNow: TagRecord): boolean {
    const [old, got] = [this.#old, this.#got];
    const refNow = tagNow.attrs.get('ref');
    if (!this.#sharedNow.isFirst(got, tagNow)) return refNow === tag.attrs.get('ref') && old.formula === got.formula;
    const ref = this.#sharedWas.refOf(tag);
    const area = this.#sheet.lines.area(areaIn(ref) ?? { top: 0, left: 0, bottom: -1, right: -1 });
    return area === null ? ref === refNow : refNow !== undefined && saysAreas(refNow, ref, [area]);
  }
}

/** A formula that its own cell has; the text as written in markup. */
const alone = (markup: string): Reading => ({ text: decodeText(markup), down: 0, across: 0 });

/** Whether a text may name a sheet at all; markup may spell the "!" as a reference. */
export const namesSheets = (text: string): boolean => text.includes('!') || /&#(?:33|x21);/i.test(text);

function sameStretch(a: CellReader, from: number, to: number, b: CellReader, fromNow: number, toNow: number): boolean {
  if (to - from !== toNow - fromNow) return false;
  const [was, now] = [a.text, b.text];
  for (let i = from, j = fromNow; i < to; i++, j++) if (was.charCodeAt(i) !== now.charCodeAt(j)) return false;
  return true;
}

/** What stands between the rows: white space, if anything. */
function betweenRows({ text, scan: { rows, data } }: ReadSheet): string {
  let between = '';
  let at = data.start;
  for (const { tag, end, empty } of rows) {
    if (tag > at) between += text.slice(at, tag);
    at = empty ? end : text.indexOf('>', end) + 1;
  }
  return between + text.slice(at, Math.max(at, data.end));
}
