/** A written sheet's cells as the check reads them, and when two are the same, or one holds what it should. */
import { parseFormula } from '../formula/references.ts';
import { specItems } from '../formula/structured.ts';
import type { FormulaScan, ScannedTable, SpecItem } from '../formula/types.ts';
import type { CellValue } from '../rail/types/entries.ts';
import type { AnswerValue } from '../rail/types/questions.ts';
import { ERROR_TYPE, keyOf, richOfCode } from '../read/rich.ts';
import { cellsOf, scanSheet } from '../read/sheet.ts';
import { unescapeX } from '../read/spelling.ts';
import { textIn } from '../read/strings.ts';
import { findTag, readTag } from '../read/tags.ts';
import type { CellRecord, PackageRichState, RowEntry } from '../read/types.ts';
import { bareName, columnKey } from '../write/sheetnames.ts';
import type { RenameMap } from '../write/types.ts';
import { sameAttrs } from './shiftread.ts';
import { cellRef, foundAt } from './text.ts';
import type { CellReading, SheetReading } from './types.ts';

// ---- Reading ------------------------------------------------------------------------------------------------------------

/** A sheet's cells and rows; `vmKey` gives the key of the rich value that a `vm` names. */
export function cellMap(
  text: string,
  vmKey: (vm: string) => string = vm => vm,
  rows: readonly RowEntry[] = scanSheet(text).rows,
): SheetReading {
  const cells = new Map<string, CellReading>();
  const rowAttrs = new Map<number, string>();
  for (const row of rows) {
    const bare = text.startsWith(`<row r="${row.r}">`, row.tag);
    rowAttrs.set(
      row.r,
      bare ? onlyAt(String(row.r)) : attributesOf(readTag(text, row.tag)?.attrs, name => name !== 'spans'),
    );
    for (const cell of cellsOf(text, row)) {
      const ref = cellRef(row.r, cell.col);
      const known = cells.get(ref);
      cells.set(ref, known ? { ...known, twice: true } : readingOf(text, ref, cell, vmKey));
    }
  }
  return { cells, rows: rowAttrs, order: rows.map(row => row.r) };
}

function attributesOf(attrs: ReadonlyMap<string, string> | undefined, keep: (name: string) => boolean): string {
  return JSON.stringify([...(attrs ?? [])].filter(([name]) => keep(name)));
}

/** The attributes of what says nothing of itself but where it stands, as nearly every row and cell. */
const onlyAt = (r: string): string => `[["r","${r}"]]`;

function readingOf(text: string, ref: string, cell: CellRecord, vmKey: (vm: string) => string): CellReading {
  const vm = cell.attrs.get('vm');
  const key = vm === undefined ? null : vmKey(vm);
  const rest = (): string => {
    const address = cell.explicit ? [['r', cell.ref]] : [];
    return JSON.stringify([
      ...address,
      ...Array.from(cell.attrs, ([name, value]) => [name, name === 'vm' ? key : value]),
    ]);
  };
  const runs = cell.is === null ? null : text.slice(...cell.is);
  return {
    row: cell.row,
    col: cell.col,
    t: cell.t,
    v: cell.v,
    s: cell.s,
    f: cell.f,
    fRaw: formulaBytes(text, cell),
    text: cell.t === 'inlineStr' && cell.is !== null ? textIn(text, ...cell.is) : null,
    runs: runs?.includes('rPr') ? runs : null,
    rest: cell.attrs.size === 0 && cell.explicit && cell.ref === ref ? onlyAt(ref) : rest(),
    vm: key,
    astray: cell.explicit && cell.ref.toUpperCase() !== ref ? cell.ref : null,
    twice: false,
  };
}

/** A cell's f element exactly as written. */
function formulaBytes(text: string, cell: CellRecord): string | null {
  const at = text.indexOf('>', cell.start) + 1;
  if (cell.f !== null && text.startsWith('<f>', at)) {
    const end = text.indexOf('<', at + 1);
    if (text.startsWith('</f>', end)) return text.slice(at, end + 4);
  }
  const tag = cell.f === null ? null : findTag(text, 'f', cell.start + 1, cell.end);
  return tag === null ? null : foundAt(text, tag).text;
}

/** What a `vm` of one side names: the rich value's key, or the number itself where no value is read. */
export const vmKeys =
  (rich: PackageRichState): ((vm: string) => string) =>
  vm =>
    keyOf(rich.byVm.get(Number(vm))) || `?${vm}`;

// ---- Comparing ------------------------------------------------------------------------------------------------------------

export const NO_RENAMES: RenameMap = new Map();

/** A formula's text with one and the same prefix in place of each that names a sheet, and so with its tables' brackets. */
function outsideNames(text: string, { prefixes, tables }: FormulaScan): string {
  let at = 0;
  let rest = '';
  const named = [
    ...prefixes.map(one => ({ from: one.at, to: one.at + one.used, as: 'S!' })),
    ...tables.map(one => ({ from: one.at, to: one.at + one.spec.length, as: '[]' })),
  ];
  for (const { from, to, as } of named.sort((a, b) => a.from - b.from)) {
    rest += text.slice(at, from) + as;
    at = to;
  }
  return rest + text.slice(at);
}

/** Whether what stands in the brackets of a table is the same with its columns' new names. */
function sameColumns(was: ScannedTable, now: ScannedTable, map: RenameMap): boolean {
  const items = [was, now].map(({ spec }) => specItems(spec));
  const [before, after] = items;
  if (!before || !after || was.table === null) return was.spec === now.spec;
  const renamed = (item: SpecItem): string | undefined =>
    [item.column !== undefined ? item.written : undefined, item.column]
      .map(name => (name === undefined ? undefined : map.get(columnKey(was.table!, name))))
      .find(name => name !== undefined);
  if (before.every(item => renamed(item) === undefined)) return was.spec === now.spec;
  const called = (item: SpecItem): string | undefined =>
    item.column === undefined ? (item.special ?? ':') : (item.written ?? item.column);
  return (
    before.length === after.length && before.every((item, at) => (renamed(item) ?? called(item)) === called(after[at]!))
  );
}

/**
 * Whether a formula is another with nothing but renamed sheets' names changed, and none left under its old name. `same` says
 * when two are one where no sheet has another name.
 */
export function renamedFormula(
  was: string,
  now: string,
  map: RenameMap,
  same: (was: string, now: string) => boolean = isSame,
): boolean {
  if (map.size === 0) return same(was, now);
  const before = parseFormula(was);
  if (before.bad) {
    const capitals = was.toUpperCase();
    return was === now && ![...map.keys()].some(name => capitals.includes(name.replace(/\[.*/s, '')));
  }
  const after = was === now ? before : parseFormula(now);
  if (after.bad || after.prefixes.length !== before.prefixes.length) return false;
  if (after.tables.length !== before.tables.length || !same(outsideNames(was, before), outsideNames(now, after)))
    return false;
  if (!before.tables.every((table, at) => sameColumns(table, after.tables[at]!, map))) return false;
  return before.prefixes.every((prefix, at) => {
    const other = after.prefixes[at]!;
    const text = was.slice(prefix.at, prefix.at + prefix.used);
    const otherText = now.slice(other.at, other.at + other.used);
    if (prefix.external || other.external || !prefix.sheet || !other.sheet) {
      return prefix.external === other.external && !prefix.sheet === !other.sheet && text === otherText;
    }
    const names = [prefix.sheet.from, prefix.sheet.to] as const;
    const others = [other.sheet.from, other.sheet.to] as const;
    const renamed = names.map(name => (name === null ? undefined : map.get(name.toUpperCase())));
    if (names.some((name, i) => others[i] !== (renamed[i] ?? name))) return false;
    if (renamed.every(name => name === undefined)) return text === otherText;
    return otherText.startsWith("'") || others.every(name => name === null || bareName(name));
  });
}

const isSame = (was: string, now: string): boolean => was === now;

/** Whether formulas, each in its place, say the same but for sheets that have other names. */
export const renamedFormulas = (was: readonly string[], now: readonly string[], map: RenameMap): boolean =>
  was.length === now.length && was.every((formula, at) => renamedFormula(formula, now[at]!, map));

const startTag = (f: string | null): string | null => (f === null ? null : f.slice(0, f.indexOf('>') + 1));

function sameFormula(was: CellReading, now: CellReading, map: RenameMap): boolean {
  if (was.f === null || now.f === null) return was.f === now.f;
  return startTag(was.fRaw) === startTag(now.fRaw) && renamedFormula(was.f, now.f, map);
}

type Maybe = CellReading | null | undefined;

export const sameButFormat = (was: Maybe, now: Maybe, map: RenameMap = NO_RENAMES): boolean =>
  Boolean(was && now) &&
  was!.twice === now!.twice &&
  was!.t === now!.t &&
  was!.v === now!.v &&
  was!.text === now!.text &&
  was!.rest === now!.rest &&
  sameFormula(was!, now!, map);

export const sameCell = (was: Maybe, now: Maybe, map: RenameMap = NO_RENAMES): boolean =>
  sameButFormat(was, now, map) && was!.s === now!.s;

/** Whether a cell holds a value as a formula's stored answer. */
export function resultOf(value: AnswerValue): (cell: Pick<CellReading, 't' | 'v' | 'vm' | 'twice'>) => boolean {
  return cell => {
    if (cell.twice) return false;
    if (value.rich) return cell.t === 'e' && cell.v === '#VALUE!' && cell.vm === keyOf(value.rich);
    if (cell.vm !== null) return false;
    switch (value.kind) {
      case 'n':
        return cell.t === 'n' && isNumber(cell.v, value.v);
      case 's':
        return cell.t === 'str' && unescapeX(cell.v ?? '') === value.v;
      case 'b':
        return cell.t === 'b' && cell.v === (value.v ? '1' : '0');
      case 'e':
        return cell.t === 'e' && cell.v === value.v && !ERROR_TYPE.has(value.v);
      // Excel is left to work it out.
      default:
        return cell.t === 'n' && cell.v === null;
    }
  };
}

const isNumber = (stored: string | null, value: number): boolean =>
  stored !== null && stored.trim() !== '' && Number(stored) === value;

/** Whether a cell holds what was typed. */
export function expectedOf(
  value: CellValue,
): (cell: Pick<CellReading, 't' | 'v' | 'text' | 'runs' | 'vm' | 'twice'> | null) => boolean {
  return cell => {
    if (cell?.twice) return false;
    switch (value.kind) {
      case 'n':
        return cell?.t === 'n' && isNumber(cell.v, value.v);
      case 's':
        return (
          cell?.t === 'inlineStr' && cell.text === value.v && cell.runs === (('runs' in value && value.runs) || null)
        );
      case 'b':
        return cell?.t === 'b' && cell.v === (value.v ? '1' : '0');
      case 'e': {
        const key = keyOf(richOfCode(value.v)) || null;
        return cell?.t === 'e' && cell.vm === key && cell.v === (key === null ? value.v : '#VALUE!');
      }
      default:
        return cell === null || (cell.v === null && cell.text === null);
    }
  };
}

/** Whether a recalculated cell's formula is the file's own, but for the marks that its new answer may change. */
export function recalcFormula(was: CellReading, now: CellReading, map: RenameMap, value: AnswerValue): boolean {
  if (was.f === null || now.f === null) return was.f === now.f;
  const asBefore = was.fRaw !== null && was.fRaw === now.fRaw && was.f === now.f;
  if (asBefore && map.size === 0 && !value.block && value.ca === undefined) return true;
  const [tag, got] = [was.fRaw, now.fRaw].map(raw => readTag(raw ?? '', 0));
  if (!tag || !got) return false;
  const attrs = new Map(tag.attrs);
  if (value.block) {
    attrs.set('ref', value.block).delete('aca');
    if (value.stopped) attrs.set('aca', '1');
  }
  if (value.ca === false) attrs.delete('ca');
  else if (value.ca === true) attrs.set('ca', '1');
  return got.name === tag.name && sameAttrs(attrs, got.attrs) && renamedFormula(was.f, now.f, map);
}

type Pair = readonly [name: string, value: string];

const pairsIn = (rest: string): Pair[] => JSON.parse(rest) as Pair[];

/** Whether a cell's other attributes are what they were, but for the rich value it holds now; null for none. */
export const sameWithVm = (was: string, now: string, key: string | null): boolean => {
  if (was === now && key === null && !was.includes('"vm"')) return true;
  const wanted = new Map(pairsIn(was));
  if (key === null) wanted.delete('vm');
  else wanted.set('vm', key);
  return sameAttrs(wanted, new Map(pairsIn(now)));
};

/** A cell's other attributes without what it keeps for its value: its array record and its rich value. */
export const sansValueMarks = (rest: string): string =>
  JSON.stringify(pairsIn(rest).filter(([name]) => name !== 'cm' && name !== 'vm'));
