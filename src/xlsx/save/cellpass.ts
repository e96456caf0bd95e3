/**
 * The cells of a written sheet held to what stands: every one that differs must be one the standing changes account for,
 * holding exactly what they say.
 *
 * A row whose text is the same on both sides, and on which nothing stands, is equal without being read. That is nearly
 * every row of a large sheet.
 */
import { areaAt } from '../formula/areaindex.ts';
import type { CellValue, FormulaText } from '../rail/types/entries.ts';
import type { AnswerValue, StyledCell } from '../rail/types/questions.ts';
import { keyOf } from '../read/rich.ts';
import { readTag } from '../read/tags.ts';
import type { Area, ColumnEntry, PackageRichState, RowEntry, ScannedSheet } from '../read/types.ts';
import { answeredRow, type NumberWanted } from './answeredrows.ts';
import {
  cellMap,
  expectedOf,
  recalcFormula,
  renamedFormula,
  resultOf,
  sameButFormat,
  sameCell,
  sameWithVm,
  sansValueMarks,
  vmKeys,
} from './cells.ts';
import { lookProblem, plainLook } from './looks.ts';
import { restyledRow } from './restyledrows.ts';
import { orderProblems, rowProblems } from './rows.ts';
import { sharedTexts, type WrittenSheet } from './sharedtexts.ts';
import { spiltRow } from './spiltrows.ts';
import { refOfArea, refParts, spanAt } from './text.ts';
import type {
  CellReading,
  LookRequest,
  Looks,
  RecalculatedCell,
  SheetReading,
  SheetWants,
  WhatIfCell,
} from './types.ts';

type CellsContext = WrittenSheet & {
  readonly was: string;
  readonly wasScan: ScannedSheet;
  readonly wants: SheetWants;
  readonly rich: { readonly before: PackageRichState; readonly after: PackageRichState; readonly touched: boolean };
  readonly looks: Looks;
};

export function cellProblems(context: CellsContext): string[] {
  const { was, now, rich, nowScan } = context;
  const rows = rowsToRead(context);
  const before = cellMap(was, vmKeys(rich.before), rows.before);
  const after = cellMap(now, vmKeys(rich.after), rows.after);
  const shared = sharedTexts(context, before, after);
  const pass = new CellPass(context, before, { ...after, cells: shared.cells }, rows.spilt);
  return [
    ...shared.problems,
    ...pass.cells(),
    ...rowProblems(context, before, after),
    ...orderProblems(context.name, nowScan.rows, before, after),
  ];
}

/**
 * The rows that have to be read: all but those whose text is the same on both sides and on which nothing stands. A `vm`
 * counts for what it names, which may differ where its text does not; and a formula may have to name a renamed sheet.
 */
function rowsToRead({ was, now, wasScan, nowScan, wants, map, rich, looks }: CellsContext): {
  readonly before: readonly RowEntry[];
  readonly after: readonly RowEntry[];
  /** Rows read and found right already. */
  readonly spilt: ReadonlySet<number>;
} {
  const spilt = new Set<number>();
  const all = { before: wasScan.rows, after: nowScan.rows, spilt };
  if (map.size > 0 || !rising(wasScan.rows) || !rising(nowScan.rows)) return all;
  const { stands, typed, looked, numbers, filled } = rowsNamed(wants);
  const isAsked = looksAsked(looks);
  const isSpilt = spiltRow(now, nowScan.cols, wants);
  const before: RowEntry[] = [];
  const after: RowEntry[] = [];
  let at = 0;
  for (const row of nowScan.rows) {
    for (let old = wasScan.rows[at]; old !== undefined && old.r < row.r; old = wasScan.rows[++at]) before.push(old);
    const old = wasScan.rows[at]?.r === row.r ? wasScan.rows[at++] : undefined;
    const isFilled = filled(row.r);
    if (old === undefined && isFilled && !stands(row.r) && !looked.has(row.r) && isSpilt(row)) {
      spilt.add(row.r);
      continue;
    }
    const text = now.slice(row.tag, row.end);
    if (old !== undefined && !stands(row.r) && !isFilled && !(rich.touched && text.includes(' vm='))) {
      const before = was.slice(old.tag, old.end);
      const count = looked.get(row.r) ?? 0;
      const typedIn = typed.get(row.r) ?? 0;
      const wanted = numbers(row.r);
      const isRight =
        count === typedIn
          ? wanted === undefined
            ? before === text
            : answeredRow(before, text, wanted)
          : wanted === undefined && restyledRow(before, text, wants.looks, count, isAsked);
      if (isRight) {
        if (count > 0) spilt.add(row.r);
        continue;
      }
    }
    if (old !== undefined) before.push(old);
    after.push(row);
  }
  return { before: [...before, ...wasScan.rows.slice(at)], after, spilt };
}

const rising = (rows: readonly RowEntry[]): boolean => rows.every((row, at) => at === 0 || row.r > rows[at - 1]!.r);

/** Whether a format is the look that was asked; cells that were given one together share the record of it. */
function looksAsked(looks: Looks): (look: StyledCell, s: number) => boolean {
  const known = new Map<StyledCell['need'], Map<string, boolean>>();
  return (look, s) => {
    const answers = known.get(look.need) ?? new Map<string, boolean>();
    known.set(look.need, answers);
    const key = `${look.base} ${s}`;
    const answer = answers.get(key) ?? lookProblem(look, { s }, looks) === null;
    answers.set(key, answer);
    return answer;
  };
}

/**
 * Whether something stands on a row, apart from values, looks, new answers of its formulas and what large ones fill it with.
 */
function rowsNamed(wants: SheetWants): {
  readonly stands: (row: number) => boolean;
  /** The rows in which cells were typed into, and how many. */
  readonly typed: ReadonlyMap<number, number>;
  /** The rows in which cells were given a look, and how many. */
  readonly looked: ReadonlyMap<number, number>;
  /** The cells of a row that were typed into, or whose formulas come to something else. */
  readonly numbers: (row: number) => readonly NumberWanted[] | undefined;
  readonly filled: (row: number) => boolean;
} {
  const named = new Set<number>([...wants.rows.keys(), ...wants.fitted.keys()]);
  for (const { row } of wants.emptied.values()) named.add(row);
  const typed = countedByRow(wants.values);
  const looked = countedByRow(wants.looks);
  const numbers = new Map<number, NumberWanted[]>();
  const unordered = new Set<NumberWanted[]>();
  const want = (row: number, one: NumberWanted): void => {
    const inRow = numbers.get(row);
    if (inRow === undefined) {
      numbers.set(row, [one]);
      return;
    }
    if (byColumn(inRow.at(-1)!, one) > 0) unordered.add(inRow);
    inRow.push(one);
  };
  for (const [ref, entry] of wants.values) {
    want(entry.row, { ref, typed: entry, look: wants.looks.get(ref), result: wants.answers.get(ref) });
  }
  for (const [ref, answer] of wants.recalculated) want(answer.row, { ref, answer });
  for (const inRow of unordered) inRow.sort(byColumn);
  for (const map of [wants.spilled.others, wants.whatIf])
    for (const ref of map.keys()) named.add(Number(/\d+$/.exec(ref)?.[0]));
  const runs = wants.rowLooks.map(({ first, last }) => ({ top: first, bottom: last }));
  const blocks = [...wants.joined, ...wants.separated, ...runs].map(({ top, bottom }) => oneColumn(top, bottom));
  const filled = wants.spilled.large.map(({ area }) => area);
  return {
    stands: row => named.has(row) || areaAt(blocks, row, 1) !== undefined,
    typed,
    looked,
    numbers: row => numbers.get(row),
    filled: row => filled.some(({ top, bottom }) => top <= row && row <= bottom),
  };
}

/** Of cells in one row. */
const byColumn = ({ ref: a }: NumberWanted, { ref: b }: NumberWanted): number =>
  a.length - b.length || (a < b ? -1 : Number(a > b));

function countedByRow(cells: ReadonlyMap<string, { readonly row: number }>): ReadonlyMap<number, number> {
  const counts = new Map<number, number>();
  for (const { row } of cells.values()) counts.set(row, (counts.get(row) ?? 0) + 1);
  return counts;
}

const oneColumn = (top: number, bottom: number): Area => ({ top, bottom, left: 1, right: 1 });

const inside = ({ row, col }: { readonly row: number; readonly col: number }, areas: readonly Area[]): boolean =>
  areaAt(areas, row, col) !== undefined;

/** The cell is there and holds nothing. */
const isEmpty = (cell: CellReading): boolean =>
  !cell.twice && cell.v === null && cell.f === null && cell.text === null && cell.t === 'n';

/** The cell says nothing of itself but where it stands. */
const isBare = (cell: CellReading, ref: string): boolean => cell.rest === JSON.stringify([['r', ref]]);

/** One cell before and after, and how it has to look where a change says so. */
type CellPair = {
  readonly ref: string;
  readonly old: CellReading | null;
  readonly got: CellReading | null;
  readonly look: StyledCell | null;
};

type Phrases = readonly (string | null)[];

/** The first phrase that holds, else the look's. */
const firstOf = (tests: readonly (string | false)[], look: () => string | null): Phrases => [
  tests.find(test => test !== false) || look(),
];

/** The cell says something else of itself besides what goes with its value. */
const saidMore = (old: CellReading | null, got: CellReading | null): boolean =>
  old !== null && got !== null && sansValueMarks(old.rest) !== sansValueMarks(got.rest);

/** How an empty place has to look that had a cell, or was given a look. */
const askedOf = ({ old, look }: CellPair): LookRequest => (look?.changes ? look : plainLook(old?.s ?? 0));

/** The format that a typed cell starts from. */
const typedFrom = ({ old, look }: CellPair): number =>
  look === null ? (old?.s ?? 0) : ((look.exists ? look.originalS : look.base) ?? 0);

class CellPass {
  readonly #context: CellsContext;
  readonly #before: SheetReading;
  readonly #after: SheetReading;
  readonly #spilt: ReadonlySet<number>;
  readonly #columnAt: (col: number) => ColumnEntry | null;
  #rowStyles: ReadonlyMap<number, number> | null = null;

  constructor(context: CellsContext, before: SheetReading, after: SheetReading, spilt: ReadonlySet<number>) {
    this.#context = context;
    this.#before = before;
    this.#after = after;
    this.#spilt = spilt;
    this.#columnAt = spanAt(context.nowScan.cols);
  }

  cells(): string[] {
    const { name, wants } = this.#context;
    const problems: string[] = [];
    const add = (ref: string, phrases: Phrases): void => {
      for (const phrase of phrases) if (phrase !== null) problems.push(`${name}!${ref}${phrase}`);
    };
    for (const [ref, { twice, astray }] of this.#after.cells) {
      if (twice && this.#before.cells.get(ref)?.twice !== true) add(ref, [' is written twice']);
      else if (astray !== null && astray !== this.#before.cells.get(ref)?.astray) add(ref, [` calls itself ${astray}`]);
    }
    for (const [ref, old] of this.#before.cells) add(ref, this.#cell(ref, old, this.#after.cells.get(ref) ?? null));
    for (const [ref, got] of this.#after.cells) if (!this.#before.cells.has(ref)) add(ref, this.#cell(ref, null, got));
    // Cells that are on neither side, and that something standing asks for.
    const known = (ref: string): boolean => this.#before.cells.has(ref) || this.#after.cells.has(ref);
    const spilled = new Map(wants.spilled.outside(this.#spilt));
    for (const [ref, { row }] of wants.looks) {
      if (!this.#spilt.has(row) && !known(ref)) add(ref, this.#cell(ref, null, null));
    }
    for (const asked of [spilled, wants.whatIf]) {
      for (const ref of asked.keys()) if (!known(ref)) add(ref, this.#cell(ref, null, null));
    }
    for (const [ref, { row, value }] of wants.values) {
      if (value.kind !== 'blank' && !this.#spilt.has(row) && !this.#after.cells.has(ref)) add(ref, [' is missing']);
    }
    return problems;
  }

  /** The phrases for one cell, each to follow its reference. What stands on the cell says what it has to be. */
  #cell(ref: string, old: CellReading | null, got: CellReading | null): Phrases {
    const { wants } = this.#context;
    const pair: CellPair = { ref, old, got, look: wants.looks.get(ref) ?? null };
    const spilled = wants.spilled.get(ref);
    if (spilled !== undefined) return this.#spilled(pair, spilled);
    const table = wants.whatIf.get(ref);
    if (table !== undefined) return this.#whatIf(pair, table);
    const recalculated = wants.recalculated.get(ref);
    if (recalculated !== undefined) return this.#recalculated(pair, recalculated);
    const value = wants.values.get(ref)?.value;
    if (wants.emptied.has(ref) && (value === undefined || value.kind === 'blank')) return this.#emptied(pair);
    if (value?.kind === 'f') return this.#typedFormula(pair, value);
    if (value !== undefined) return this.#typedValue(pair, value);
    return this.#joinedOrSeparated(pair) ?? this.#formattedOrLeft(pair);
  }

  #spilled(pair: CellPair, answer: AnswerValue): Phrases {
    const { old, got } = pair;
    return firstOf(
      [
        (got === null || got.f !== null) && ' is not the answer spilled into it',
        got !== null && !resultOf(answer)(got) && ' does not hold the answer spilled into it',
        saidMore(old, got) && ' changed in more than being spilled into',
      ],
      () => this.#lookFrom(pair, this.#baseOf(pair)),
    );
  }

  #whatIf(pair: CellPair, { f, result }: WhatIfCell): Phrases {
    const { old, got } = pair;
    return firstOf(
      [
        (got === null || (f === null ? got.f !== null : got.fRaw !== f)) && ' is not the what-if table made here',
        got !== null && (result === null || !resultOf(result)(got)) && " does not hold the what-if table's answer",
        saidMore(old, got) && ' changed in more than being made part of a what-if table',
      ],
      () => this.#lookFrom(pair, this.#baseOf(pair)),
    );
  }

  #recalculated(pair: CellPair, { value, table }: RecalculatedCell): Phrases {
    const { old, got } = pair;
    const { map } = this.#context;
    const kept =
      old !== null &&
      got !== null &&
      (table && old.f === null ? got.f === null : old.f !== null && recalcFormula(old, got, map, value));
    const key = value.rich ? keyOf(value.rich) : null;
    return firstOf(
      [
        !(kept && sameWithVm(old?.rest ?? '[]', got?.rest ?? '[]', key)) && "'s formula changed, not just its result",
        got !== null && !resultOf(value)(got) && ' does not hold the recalculated result',
      ],
      () => (old !== null && got !== null ? this.#lookFrom(pair, old.s) : null),
    );
  }

  #emptied(pair: CellPair): Phrases {
    const { old, got } = pair;
    return firstOf(
      [
        got !== null && !isEmpty(got) && ' was emptied and still holds something',
        got === null && !this.#placeLook(pair, askedOf(pair)) && ' was emptied and lost its format',
        old !== null &&
          got !== null &&
          (sansValueMarks(got.rest) !== sansValueMarks(old.rest) || sansValueMarks(got.rest) !== got.rest) &&
          ' changed in more than being emptied',
      ],
      () => (got === null ? null : this.#lookFrom(pair, old?.s ?? 0)),
    );
  }

  #typedFormula(pair: CellPair, { text, block }: FormulaText): Phrases {
    const { ref, got } = pair;
    const { wants, map } = this.#context;
    const answer = wants.answers.get(ref);
    const over = block ? refOfArea(block) : null;
    const tag = got?.fRaw ? readTag(got.fRaw, 0) : null;
    const older = tag?.attrs.get('t') === 'array' && tag.attrs.get('ref') === over && !/"cm"/.test(got?.rest ?? '');
    const held = [
      (got === null || got.f === null || !renamedFormula(text, got.f, map)) && ' does not hold the formula typed',
      got !== null && (answer === undefined || !resultOf(answer)(got)) && " does not hold its formula's answer",
      over !== null && !older && ` is not the array formula typed over ${over}`,
    ];
    return [held.find(test => test !== false) || null, got === null ? null : this.#lookFrom(pair, typedFrom(pair))];
  }

  #typedValue(pair: CellPair, value: CellValue): Phrases {
    const { old, got, look } = pair;
    if (value.kind === 'blank' && got === null) {
      if (look?.changes && !this.#placeLook(pair, look)) {
        return [old === null ? ' lost the format given it' : ' was emptied and lost its format'];
      }
      const right = look?.changes || old === null || this.#placeLook(pair, plainLook(old.s));
      return [right ? null : ' was emptied and lost its format'];
    }
    return [
      expectedOf(value)(got) ? null : ' does not hold what was typed',
      got !== null && got.f !== null ? ' has a formula in it' : null,
      this.#lookFrom(pair, typedFrom(pair)),
    ];
  }

  /** A cell made for an area joined here, or one that went as its area was separated; null for any other. */
  #joinedOrSeparated(pair: CellPair): Phrases | null {
    const { ref, old, got, look } = pair;
    const { wants } = this.#context;
    if (old === null && got !== null && !look?.changes && inside(got, wants.joined)) {
      if (!isEmpty(got) || !isBare(got, ref)) return [' was written for a join and holds something'];
      const right = look === null ? this.#alike(got.s, this.#shownAt(ref)) : this.#look(look, got) === null;
      return [right ? null : ' was written for a join in another format'];
    }
    if (old !== null && got === null && isEmpty(old) && inside(old, wants.separated)) {
      return [this.#placeLook(pair, askedOf(pair)) ? null : ' lost its format when its area was separated'];
    }
    return null;
  }

  #formattedOrLeft(pair: CellPair): Phrases {
    const { ref, old, got, look } = pair;
    const { map } = this.#context;
    if (old === null && got === null) {
      // A look of its own needs a cell, unless its place shows it anyway.
      const right = look === null || this.#placeLook(pair, look.changes ? look : plainLook(look.base));
      return [right ? null : ' lost the format given it'];
    }
    if (look !== null && (look.changes || old === null)) {
      const same = old === null ? got !== null && isEmpty(got) && isBare(got, ref) : sameButFormat(old, got, map);
      return [same ? this.#look(look, got) : ' changed in more than how it looks'];
    }
    if (sameCell(old, got, map)) return [null];
    return [
      map.size > 0 && old?.f != null && sameCell(old, got)
        ? ' still names a renamed sheet by its old name'
        : ' changed although nothing changed it',
    ];
  }

  // ---- Looks ----

  /** What is wrong with a cell's look, which without a change of its own is the format `s`. */
  #lookFrom({ got, look }: CellPair, s: number): string | null {
    if (look?.changes) return this.#look(look, got);
    return got !== null && got.s !== s ? ' has a different cell format from the one it had' : null;
  }

  #baseOf({ ref, old, look }: CellPair): number {
    return old?.s ?? look?.base ?? this.#shownAt(ref);
  }

  /** Whether a place shows a look by itself, without a cell. */
  #placeLook({ ref }: CellPair, request: LookRequest): boolean {
    return this.#look(request, { s: this.#shownAt(ref) }) === null;
  }

  #shownAt(ref: string): number {
    return this.#placeStyle(...refParts(ref));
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
    return this.#rowStyles.get(row) ?? this.#columnAt(col)?.style ?? 0;
  }
}
