/**
 * The cells of a written sheet read back: every one that differs must be one the standing changes account for, holding
 * exactly what they say.
 *
 * A row whose text is the same on both sides, and on which nothing stands, is equal without being read. That is nearly
 * every row of a large sheet.
 */
import { parseFormula } from '../formula/references.ts';
import type { FormulaScan } from '../formula/types.ts';
import type { AnswerValue, CellValue } from '../rail/types.ts';
import { ERROR_TYPE, keyOf } from '../read/rich.ts';
import { cellsOf, scanSheet } from '../read/sheet.ts';
import { textIn, unescapeX } from '../read/strings.ts';
import { findTag, readTag } from '../read/tags.ts';
import type { Area, CellRecord, ColumnEntry, PackageRichState, RowEntry, ScannedSheet } from '../read/types.ts';
import { bareName } from '../write/sheetnames.ts';
import type { RenameMap } from '../write/types.ts';
import { lookProblem, plainLook } from './looks.ts';
import { orderProblems, rowProblems } from './rows.ts';
import { sameAttrs } from './shiftread.ts';
import { cellRef, foundAt, refOfArea, refParts } from './text.ts';
import type { CellReading, LookRequest, Looks, SheetReading, SheetWants } from './types.ts';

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
    rowAttrs.set(
      row.r,
      attributesOf(readTag(text, row.tag)?.attrs, name => name !== 'spans'),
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

function readingOf(text: string, ref: string, cell: CellRecord, vmKey: (vm: string) => string): CellReading {
  const vm = cell.attrs.get('vm');
  const key = vm === undefined ? null : vmKey(vm);
  const address = cell.explicit ? [['r', cell.ref]] : [];
  const rest = [...address, ...Array.from(cell.attrs, ([name, value]) => [name, name === 'vm' ? key : value])];
  return {
    row: cell.row,
    col: cell.col,
    t: cell.t,
    v: cell.v,
    s: cell.s,
    f: cell.f,
    fRaw: formulaBytes(text, cell),
    text: cell.t === 'inlineStr' && cell.is !== null ? textIn(text, ...cell.is) : null,
    rest: JSON.stringify(rest),
    vm: key,
    astray: cell.explicit && cell.ref.toUpperCase() !== ref ? cell.ref : null,
    twice: false,
  };
}

/** A cell's f element exactly as written. */
export function formulaBytes(text: string, cell: CellRecord): string | null {
  const tag = cell.f === null ? null : findTag(text, 'f', cell.start + 1, cell.end);
  return tag === null ? null : foundAt(text, tag).text;
}

/** What a `vm` of one side names: the rich value's key, or the number itself where no value is read. */
const vmKeys =
  (rich: PackageRichState): ((vm: string) => string) =>
  vm =>
    keyOf(rich.byVm.get(Number(vm))) || `?${vm}`;

// ---- Comparing ------------------------------------------------------------------------------------------------------------

export const NO_RENAMES: RenameMap = new Map();

/** A formula's text with each sheet prefix replaced by one mark. */
export function outsidePrefixes(text: string, prefixes: FormulaScan['prefixes']): string {
  let at = 0;
  let rest = '';
  for (const prefix of prefixes) {
    rest += `${text.slice(at, prefix.at)}\0`;
    at = prefix.at + prefix.used;
  }
  return rest + text.slice(at);
}

/** Whether a formula is another with nothing but renamed sheets' names changed, and none left under its old name. */
export function renamedFormula(was: string, now: string, map: RenameMap): boolean {
  if (map.size === 0) return was === now;
  const before = parseFormula(was);
  if (before.bad) {
    const capitals = was.toUpperCase();
    return was === now && ![...map.keys()].some(name => capitals.includes(name));
  }
  const after = was === now ? before : parseFormula(now);
  if (after.bad || after.prefixes.length !== before.prefixes.length) return false;
  if (outsidePrefixes(was, before.prefixes) !== outsidePrefixes(now, after.prefixes)) return false;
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

const startTag = (f: string | null): string | null => (f === null ? null : f.slice(0, f.indexOf('>') + 1));

export function sameFormula(was: CellReading, now: CellReading, map: RenameMap): boolean {
  if (was.f === null || now.f === null) return was.f === now.f;
  return startTag(was.fRaw) === startTag(now.fRaw) && renamedFormula(was.f, now.f, map);
}

type Maybe = CellReading | null | undefined;

export const sameButFormat = (was: Maybe, now: Maybe, map: RenameMap = NO_RENAMES): boolean =>
  Boolean(was && now) &&
  !was!.twice &&
  !now!.twice &&
  was!.t === now!.t &&
  was!.v === now!.v &&
  was!.text === now!.text &&
  was!.rest === now!.rest &&
  sameFormula(was!, now!, map);

export const sameCell = (was: Maybe, now: Maybe, map: RenameMap = NO_RENAMES): boolean =>
  sameButFormat(was, now, map) && was!.s === now!.s;

/** Whether a cell holds a value as a formula's stored answer. */
export function resultOf(value: AnswerValue): (cell: CellReading) => boolean {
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
      default:
        return false;
    }
  };
}

const isNumber = (stored: string | null, value: number): boolean =>
  stored !== null && stored.trim() !== '' && Number(stored) === value;

/** Whether a cell holds what was typed. */
export function expectedOf(value: CellValue): (cell: CellReading | null) => boolean {
  return cell => {
    if (cell?.twice) return false;
    switch (value.kind) {
      case 'n':
        return cell?.t === 'n' && isNumber(cell.v, value.v);
      case 's':
        return cell?.t === 'inlineStr' && cell.text === value.v;
      case 'b':
        return cell?.t === 'b' && cell.v === (value.v ? '1' : '0');
      case 'e':
        return cell?.t === 'e' && cell.v === value.v;
      default:
        return cell === null || (cell.v === null && cell.text === null);
    }
  };
}

/** Whether a recalculated cell's formula is the file's own, but for the marks that its new answer may change. */
export function recalcFormula(was: CellReading, now: CellReading, map: RenameMap, value: AnswerValue): boolean {
  if (was.f === null || now.f === null) return was.f === now.f;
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
const sameWithVm = (was: string, now: string, key: string | null): boolean => {
  const wanted = new Map(pairsIn(was));
  if (key === null) wanted.delete('vm');
  else wanted.set('vm', key);
  return sameAttrs(wanted, new Map(pairsIn(now)));
};

/** A cell's other attributes without what it keeps for its value: its array record and its rich value. */
export const sansHeld = (rest: string): string =>
  JSON.stringify(pairsIn(rest).filter(([name]) => name !== 'cm' && name !== 'vm'));

// ---- The pass ----------------------------------------------------------------------------------------------------------------

export type CellsContext = {
  /** The sheet's name now. */
  readonly name: string;
  readonly was: string;
  readonly now: string;
  readonly wasScan: ScannedSheet;
  readonly nowScan: ScannedSheet;
  readonly wants: SheetWants;
  readonly map: RenameMap;
  readonly rich: { readonly before: PackageRichState; readonly after: PackageRichState; readonly touched: boolean };
  readonly looks: Looks;
};

export function cellProblems(context: CellsContext): string[] {
  const { was, now, rich, nowScan } = context;
  const rows = rowsToRead(context);
  const before = cellMap(was, vmKeys(rich.before), rows.before);
  const after = cellMap(now, vmKeys(rich.after), rows.after);
  const pass = new CellPass(context, before, after);
  return [...pass.cells(), ...rowProblems(context, before, after), ...orderProblems(context.name, nowScan.rows, after)];
}

/**
 * The rows that have to be read: all but those whose text is the same on both sides and on which nothing stands. A `vm`
 * counts for what it names, which may differ where its text does not; and a formula may have to name a renamed sheet.
 */
function rowsToRead({ was, now, wasScan, nowScan, wants, map, rich }: CellsContext): {
  readonly before: readonly RowEntry[];
  readonly after: readonly RowEntry[];
} {
  const all = { before: wasScan.rows, after: nowScan.rows };
  if (map.size > 0 || !rising(wasScan.rows) || !rising(nowScan.rows)) return all;
  const stands = rowsNamed(wants);
  const before: RowEntry[] = [];
  const after: RowEntry[] = [];
  let at = 0;
  for (const row of nowScan.rows) {
    for (let old = wasScan.rows[at]; old !== undefined && old.r < row.r; old = wasScan.rows[++at]) before.push(old);
    const old = wasScan.rows[at]?.r === row.r ? wasScan.rows[at++] : undefined;
    const text = now.slice(row.tag, row.end);
    if (
      old !== undefined &&
      !stands(row.r) &&
      was.slice(old.tag, old.end) === text &&
      !(rich.touched && text.includes(' vm='))
    ) {
      continue;
    }
    if (old !== undefined) before.push(old);
    after.push(row);
  }
  before.push(...wasScan.rows.slice(at));
  return { before, after };
}

const rising = (rows: readonly RowEntry[]): boolean => rows.every((row, at) => at === 0 || row.r > rows[at - 1]!.r);

function rowsNamed(wants: SheetWants): (row: number) => boolean {
  const named = new Set<number>([...wants.rows.keys(), ...wants.fitted.keys()]);
  for (const map of [wants.values, wants.looks, wants.emptied, wants.recalculated]) {
    for (const { row } of map.values()) named.add(row);
  }
  for (const map of [wants.spilled, wants.whatIf])
    for (const ref of map.keys()) named.add(Number(/\d+$/.exec(ref)?.[0]));
  const runs = wants.rowLooks.map(({ first, last }) => ({ top: first, bottom: last }));
  const blocks = [...wants.joined, ...wants.separated, ...runs];
  return row => named.has(row) || blocks.some(({ top, bottom }) => top <= row && row <= bottom);
}

const inside = ({ row, col }: { readonly row: number; readonly col: number }, areas: readonly Area[]): boolean =>
  areas.some(({ top, left, bottom, right }) => top <= row && row <= bottom && left <= col && col <= right);

/** The cell is there and holds nothing. */
const isEmpty = (cell: CellReading): boolean =>
  !cell.twice && cell.v === null && cell.f === null && cell.text === null && cell.t === 'n';

/** It says nothing of itself but where it stands. */
const isBare = (cell: CellReading, ref: string): boolean => cell.rest === JSON.stringify([['r', ref]]);

class CellPass {
  readonly #context: CellsContext;
  readonly #before: SheetReading;
  readonly #after: SheetReading;
  readonly #columns: readonly ColumnEntry[];
  #rowStyles: ReadonlyMap<number, number> | null = null;

  constructor(context: CellsContext, before: SheetReading, after: SheetReading) {
    this.#context = context;
    this.#before = before;
    this.#after = after;
    this.#columns = context.nowScan.cols;
  }

  cells(): string[] {
    const { name, wants } = this.#context;
    const problems: string[] = [];
    const add = (ref: string, phrases: readonly (string | null)[]): void => {
      for (const phrase of phrases) if (phrase !== null) problems.push(`${name}!${ref}${phrase}`);
    };
    for (const [ref, { twice, astray }] of this.#after.cells) {
      if (twice) add(ref, [' is written twice']);
      else if (astray !== null && astray !== this.#before.cells.get(ref)?.astray) add(ref, [` calls itself ${astray}`]);
    }
    for (const [ref, old] of this.#before.cells) add(ref, this.#cell(ref, old, this.#after.cells.get(ref) ?? null));
    for (const [ref, got] of this.#after.cells) if (!this.#before.cells.has(ref)) add(ref, this.#cell(ref, null, got));
    // Cells that are on neither side, and that something standing asks for.
    const known = (ref: string): boolean => this.#before.cells.has(ref) || this.#after.cells.has(ref);
    for (const asked of [wants.looks, wants.spilled, wants.whatIf]) {
      for (const ref of asked.keys()) if (!known(ref)) add(ref, this.#cell(ref, null, null));
    }
    for (const [ref, { value }] of wants.values) {
      if (value.kind !== 'blank' && !this.#after.cells.has(ref)) add(ref, [' is missing']);
    }
    return problems;
  }

  /** The phrases for one cell, each to follow its reference. */
  #cell(ref: string, old: CellReading | null, got: CellReading | null): (string | null)[] {
    const { wants, map } = this.#context;
    const look = wants.looks.get(ref) ?? null;
    const formatted = look?.changes === true;
    const shown = (): number => this.#placeStyle(...refParts(ref));
    /** The first phrase that holds, else the look. */
    const first = (tests: readonly (string | false)[], then: () => string | null): (string | null)[] => [
      tests.find(test => test !== false) || then(),
    ];
    const lookFrom = (s: number): string | null => {
      if (formatted) return this.#look(look as LookRequest, got);
      return got !== null && got.s !== s ? ' has a different cell format from the one it had' : null;
    };
    const placeLook = (request: LookRequest): boolean => this.#look(request, { s: shown() }) === null;
    /** How an empty place has to look that had a cell, or was given a look. */
    const askedOf = (): LookRequest => (formatted ? (look as LookRequest) : plainLook(old?.s ?? 0));

    const spilled = wants.spilled.get(ref);
    if (spilled !== undefined) {
      return first(
        [
          (got === null || got.f !== null) && ' is not the answer spilled into it',
          got !== null && !resultOf(spilled)(got) && ' does not hold the answer spilled into it',
          old !== null &&
            got !== null &&
            sansHeld(old.rest) !== sansHeld(got.rest) &&
            ' changed in more than being spilled into',
        ],
        () => lookFrom(old?.s ?? look?.base ?? shown()),
      );
    }

    const table = wants.whatIf.get(ref);
    if (table !== undefined) {
      return first(
        [
          (got === null || (table.f === null ? got.f !== null : got.fRaw !== table.f)) &&
            ' is not the what-if table made here',
          got !== null &&
            (table.result === null || !resultOf(table.result)(got)) &&
            " does not hold the what-if table's answer",
          old !== null &&
            got !== null &&
            sansHeld(old.rest) !== sansHeld(got.rest) &&
            ' changed in more than being made part of a what-if table',
        ],
        () => lookFrom(old?.s ?? look?.base ?? shown()),
      );
    }

    const recalculated = wants.recalculated.get(ref);
    if (recalculated !== undefined) {
      const { value } = recalculated;
      const kept =
        old !== null &&
        got !== null &&
        (recalculated.table && old.f === null ? got.f === null : old.f !== null && recalcFormula(old, got, map, value));
      const key = value.rich ? keyOf(value.rich) : null;
      return first(
        [
          !(kept && sameWithVm(old?.rest ?? '[]', got?.rest ?? '[]', key)) && "'s formula changed, not just its result",
          got !== null && !resultOf(value)(got) && ' does not hold the recalculated result',
        ],
        () => (old !== null && got !== null ? lookFrom(old.s) : null),
      );
    }

    const value = wants.values.get(ref)?.value;
    if (wants.emptied.has(ref) && (value === undefined || value.kind === 'blank')) {
      return first(
        [
          got !== null && !isEmpty(got) && ' was emptied and still holds something',
          got === null && !placeLook(askedOf()) && ' was emptied and lost its format',
          old !== null &&
            got !== null &&
            (sansHeld(got.rest) !== sansHeld(old.rest) || sansHeld(got.rest) !== got.rest) &&
            ' changed in more than being emptied',
        ],
        () => (got === null ? null : lookFrom(old?.s ?? 0)),
      );
    }

    const start = look === null ? (old?.s ?? 0) : ((look.exists ? look.originalS : look.base) ?? 0);
    if (value?.kind === 'f') {
      const answer = wants.answers.get(ref);
      const block = value.block ? refOfArea(value.block) : null;
      const tag = got?.fRaw ? readTag(got.fRaw, 0) : null;
      const older = tag?.attrs.get('t') === 'array' && tag.attrs.get('ref') === block && !/"cm"/.test(got?.rest ?? '');
      const held = [
        (got === null || got.f === null || !renamedFormula(value.text, got.f, map)) &&
          ' does not hold the formula typed',
        got !== null && (answer === undefined || !resultOf(answer)(got)) && " does not hold its formula's answer",
        block !== null && !older && ` is not the array formula typed over ${block}`,
      ];
      return [held.find(test => test !== false) || null, got === null ? null : lookFrom(start)];
    }
    if (value !== undefined) {
      if (value.kind === 'blank' && got === null) {
        if (formatted && !placeLook(look as LookRequest)) {
          return [old === null ? ' lost the format given it' : ' was emptied and lost its format'];
        }
        return [formatted || old === null || placeLook(plainLook(old.s)) ? null : ' was emptied and lost its format'];
      }
      return [
        expectedOf(value)(got) ? null : ' does not hold what was typed',
        got !== null && got.f !== null ? ' has a formula in it' : null,
        lookFrom(start),
      ];
    }

    if (old === null && got !== null && !formatted && inside(got, wants.joined)) {
      const held = !isEmpty(got) || !isBare(got, ref);
      if (held) return [' was written for a join and holds something'];
      const right = look === null ? this.#alike(got.s, shown()) : this.#look(look, got) === null;
      return [right ? null : ' was written for a join in another format'];
    }
    if (old !== null && got === null && isEmpty(old) && inside(old, wants.separated)) {
      return [placeLook(askedOf()) ? null : ' lost its format when its area was separated'];
    }

    if (old === null && got === null) {
      // A look of its own needs a cell, unless its place shows it anyway.
      return [look === null || placeLook(formatted ? look : plainLook(look.base)) ? null : ' lost the format given it'];
    }
    if (formatted || (look !== null && old === null)) {
      const same = old === null ? got !== null && isEmpty(got) && isBare(got, ref) : sameButFormat(old, got, map);
      return [same ? this.#look(look as LookRequest, got) : ' changed in more than how it looks'];
    }
    if (sameCell(old, got, map)) return [null];
    return [
      map.size > 0 && old?.f != null && sameCell(old, got)
        ? ' still names a renamed sheet by its old name'
        : ' changed although nothing changed it',
    ];
  }

  #look(request: LookRequest, got: { readonly s: number } | null): string | null {
    const problem = lookProblem(request, got, this.#context.looks);
    return problem === null ? null : ` ${problem}`;
  }

  /** Whether two cell formats of the new stylesheet are one in all but their number. */
  #alike(a: number, b: number): boolean {
    const { xfs } = this.#context.looks.after;
    return a === b || (xfs[a] !== undefined && xfs[a] === xfs[b]);
  }

  /** The format that Excel shows a place without a cell in: its row's, else its column's. */
  #placeStyle(row: number, col: number): number {
    this.#rowStyles ??= new Map(
      this.#context.nowScan.rows.toReversed().flatMap(({ r, style }) => (style === null ? [] : [[r, style] as const])),
    );
    return this.#rowStyles.get(row) ?? this.#columns.find(({ min, max }) => min <= col && col <= max)?.style ?? 0;
  }
}
