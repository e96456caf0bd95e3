/** Tools for lists: one held against another, looked up in it, totalled by its groups, tidied, its repeats marked. */

import { sheetRef } from '../../../../xlsx/rail/words.ts';
import { areaText, fixedText, holds, meets } from '../../../../xlsx/read/areas.ts';
import type { Area } from '../../../../xlsx/read/types.ts';
import { cellRef, colName, colNumber, MAX_COL, MAX_ROW } from '../../../../xlsx/read/view.ts';
import { refused } from '../../steps.ts';
import type { Refusal } from '../../types.ts';
import {
  type BlockTest,
  besideProblem,
  cellIn,
  columnsOf,
  counts,
  Draft,
  dataIn,
  figureIn,
  fixed,
  headingOf,
  isAmount,
  isDate,
  isEntry,
  isNumberInWords,
  isOneColumn,
  isWords,
  type Job,
  liesOnSheet,
  likeLast,
  rowsWith,
  soughtIn,
  type Tool,
  taken,
  takenForOthers,
  textIn,
  totalOf,
  type Written,
  withoutDates,
} from './job.ts';

// ---- One column, and what is said of each of its cells beside it ------------------------------------------------------------

type Beside = {
  /**
   * Written in the heading row, and only where the list chosen has headings.
   */
  readonly heading: string;
  /** The cells that something is said of. */
  readonly test: BlockTest;
  /**
   * Given the place of the cell spoken of, not of the new cell to its right.
   */
  readonly formula: (row: number, col: number) => string;
  /** The new cells look like those they speak of. */
  readonly alike: boolean;
  /** What stands beside the new cells, in a refusal. */
  readonly what: string;
  /**
   * The refusal where no cell passes the test.
   */
  readonly none: string;
  /**
   * How the closing sentence starts; the cells it was done beside are added to it.
   */
  readonly words: string;
};

/**
 * The shared ending of repeats, text, match and lookup. Each brings its test and its formula, and
 * every refusal comes before the draft is begun, so a refused job has nothing half written.
 */
function saidBeside(job: Job, { heading, test, formula, alike, what, none, words }: Beside): Written | Refusal {
  const { area, headings } = job;
  const col = area.left;
  const beside = { ...area, left: col + 1, right: col + 1 };
  if (!liesOnSheet(beside)) return refused('There is no column beside these to write in.');
  const full = taken(job, beside, `column ${colName(col + 1)}, beside ${what},`);
  if (full) return full;
  const rows = rowsWith(job, col, test);
  if (rows.length === 0) return refused(none);
  const draft = new Draft(job, beside);
  if (headings) draft.put(area.top, col + 1, heading, { row: area.top, col });
  // A row that fails the test gets no formula, so the cell beside a gap stays empty.
  for (const row of rows) draft.put(row, col + 1, formula(row, col), alike ? { row, col } : undefined);
  return { ok: true, draft, words: `${words}, beside ${areaText(dataIn(job))}` };
}

/**
 * Each cell is held against the stretch from the first record down to itself, so the first of
 * several equal entries stays unmarked and each later one is a repeat.
 */
export const repeats: Tool = job => {
  if (!isOneColumn(job)) return refused('Choose one column to look for repeats in.');
  const mistaken = takenForOthers(job, job.area.left);
  return saidBeside(job, {
    heading: 'Repeat?',
    test: isEntry,
    formula: (row, col) => {
      const cell = cellRef(row, col);
      // The near end is fixed and the far end moves with the row. For the fourth record the
      // stretch has 4 rows: an equal entry first matched at 2 gives 2<4, a repeat, while 4<4 means
      // that the cell found itself.
      const before = `${fixed(job.first, col)}:${cell}`;
      const came = mistaken.has(row)
        ? `MATCH(${cell},${before},0)<ROWS(${before})`
        : `COUNTIF(${before},${soughtIn(job, row, col, cell)})>1`;
      return `=IF(${came},"Repeat","")`;
    },
    alike: false,
    what: 'them',
    none: 'There is nothing in the cells chosen.',
    words: 'Repeats marked',
  });
};

/**
 * Keyed by the figure `how`. The heading also serves as the sentence said afterwards, so a change
 * to it shows in both.
 */
const TIDIED: ReadonlyMap<string, readonly [heading: string, formula: (cell: string) => string]> = new Map([
  ['spaces', ['Spaces tidied', cell => `=TRIM(${cell})`]],
  ['title', ['Capitals Like This', cell => `=PROPER(TRIM(${cell}))`]],
  ['upper', ['ALL CAPITALS', cell => `=UPPER(TRIM(${cell}))`]],
  ['lower', ['all small letters', cell => `=LOWER(TRIM(${cell}))`]],
]);

export const text: Tool = job => {
  if (!isOneColumn(job)) return refused('Choose one column of words to tidy.');
  // An empty or unknown choice finds nothing in the map and is refused, with no way of tidying
  // assumed.
  const how = TIDIED.get(textIn(job, 'how'));
  if (how === undefined) {
    return refused('Tidy it how: spaces, Capitals Like This, ALL CAPITALS or all small letters.');
  }
  const [heading, formula] = how;
  return saidBeside(job, {
    heading,
    test: isWords,
    formula: (row, col) => {
      // SUBSTITUTE is wrapped round the cell only where its text has such a space now; the other
      // rows keep the shorter formula.
      const cell = cellRef(row, col);
      // Words from a web page have spaces that TRIM leaves.
      return formula(nameIn(job, row, col).includes('\u00a0') ? `SUBSTITUTE(${cell},CHAR(160)," ")` : cell);
    },
    alike: true,
    what: 'the words',
    none: 'There are no words in the cells chosen.',
    words: heading,
  });
};

// ---- Another list ---------------------------------------------------------------------------------------------------------

/** A cell, a block or whole columns, a sheet in front of it or not. */
const LIST =
  /^\s*(?:('(?:[^']|'')+'|[^'!:\s][^'!:]*)!)?\$?([a-z]{1,3})(?:\$?(\d{1,7}))?(?::\$?([a-z]{1,3})(?:\$?(\d{1,7}))?)?\s*$/i;

type List = {
  /** As formulas name it, and as sentences do. */
  readonly fixed: string;
  /**
   * The same range without dollar signs, for people to read.
   */
  readonly words: string;
  /** How many columns it has, as it was written; null for a single cell. */
  readonly width: number | null;
  /** Where it lies on the sheet chosen; null on another. */
  readonly area: Area | null;
};

/** The answers would read themselves. */
function takesAnswers({ area: { top, left, bottom } }: Job, { area }: List): Refusal | null {
  // The column right of the cells chosen, over all of their rows. A formula there that looked
  // through its own cell would go round in a circle.
  const answers = { top, left: left + 1, bottom, right: left + 1 };
  if (area === null || !meets(area, answers)) return null;
  return refused(
    `The answers go into column ${colName(left + 1)}, which is part of the list to look in. Choose another list.`,
  );
}

/** The block between two corners, or all of its columns where no rows are named. */
const blockOf = (cols: readonly number[], rows: readonly number[]): Area => ({
  top: rows.length === 0 ? 1 : Math.min(...rows),
  left: Math.min(...cols),
  bottom: rows.length === 0 ? MAX_ROW : Math.max(...rows),
  right: Math.max(...cols),
});

/**
 * Reads a typed range, or gives null where it is not one that formulas could name. Match and
 * lookup both turn that null into a refusal with an example.
 */
function listIn(typed: string): List | null {
  // Without a match the names are all undefined. Rows stay undefined where whole columns are
  // meant.
  const [found, sheet, left, top, right, bottom] = LIST.exec(typed) ?? [];
  if (found === undefined || left === undefined) return null;
  // One cell, two corners, or two columns.
  if (
    top === undefined ? right === undefined || bottom !== undefined : (right === undefined) !== (bottom === undefined)
  ) {
    // "D", "D2:E" and "D:E9" end here; "D2", "D2:E9" and "D:E" go on.
    return null;
  }
  // Capitals, so that "d2:d60" is written into formulas as cells usually are.
  const cols = [left, ...(right === undefined ? [] : [right])].map(col => col.toUpperCase());
  // Left empty for whole columns, which blockOf takes to mean every row of the sheet.
  const rows = [top, bottom].flatMap(row => (row === undefined ? [] : [row]));
  // The pattern lets through row 0, and letters and digits that reach past the edge of a sheet, so
  // both are held to its limits here.
  if (cols.some(col => colNumber(col) > MAX_COL) || rows.some(row => !(Number(row) >= 1 && Number(row) <= MAX_ROW))) {
    return null;
  }
  // A name typed in quotes is kept as it is; one without them goes through sheetRef.
  const on = sheet === undefined ? '' : `${sheet.startsWith("'") ? sheet : sheetRef(sheet)}!`;
  // "d2:d60" becomes $D$2:$D$60 with the sign and D2:D60 without it.
  const named = (sign: string): string =>
    on + cols.map((col, at) => `${sign}${col}${rows[at] === undefined ? '' : `${sign}${rows[at]}`}`).join(':');
  // The width keeps the order of the corners: F2:H40 has 8-6+1 = 3 columns, while H2:F40 comes to
  // -1, which lookup refuses as too narrow. The area puts the corners in order, so the check for
  // overlap works either way round.
  return {
    fixed: named('$'),
    words: named(''),
    width: right === undefined ? null : colNumber(cols[1]!) - colNumber(cols[0]!) + 1,
    area: sheet === undefined ? blockOf(cols.map(colNumber), rows.map(Number)) : null,
  };
}

/**
 * Digits alone, 16 or more, with spaces round them allowed. Two such numbers that differ in the
 * last digit would count as equal in COUNTIF.
 */
const LONG_NUMBER = /^\s*\d{16,}\s*$/;

/**
 * Asks of each entry whether it stands anywhere in the list, in one of three ways that depend on
 * what the cell holds now.
 */
export const match: Tool = job => {
  if (!isOneColumn(job)) {
    return refused('Choose one column — the list to look for — and say which list to look in.');
  }
  const list = listIn(textIn(job, 'against'));
  if (list === null) return refused('Say which list to look in as cells, like D2:D60 or Bank!B2:B80.');
  // Asked before saidBeside, whose own check looks at whether the answer column is free, not at
  // whether the list reaches into it.
  const inside = takesAnswers(job, list);
  if (inside) return inside;
  return saidBeside(job, {
    heading: 'In the other list',
    test: isEntry,
    formula: (row, col) => {
      const cell = cellRef(row, col);
      // COUNTIF reads figures in words as a number, and of a number only the first 15: "0012" would be "12".
      const stands = (sought: string): string =>
        (list.width ?? 1) === 1
          ? `ISNUMBER(MATCH(${sought},${list.fixed},0))`
          : `SUMPRODUCT(--ISNUMBER(1/(${list.fixed}=${sought})))>0`;
      // Long numbers are compared as they stand, numbers held as words both as words and by their
      // value, and the rest by COUNTIF. In a list of several columns MATCH cannot be used: there
      // 1/(list=cell) is 1 where they are equal and an error elsewhere, so ISNUMBER picks out the
      // equal cells and leaves out those that hold errors.
      const isFound = LONG_NUMBER.test(nameIn(job, row, col))
        ? stands(cell)
        : isNumberInWords(job, row, col)
          ? `OR(${stands(cell)},${stands(`VALUE(${cell})`)})`
          : `COUNTIF(${list.fixed},${soughtIn(job, row, col, cell)})>0`;
      return `=IF(${isFound},"Matched","Not in the other list")`;
    },
    alike: true,
    what: 'the list',
    none: 'There is nothing in the cells chosen to look for.',
    words: `Matched against ${list.words}`,
  });
};

/**
 * Needs a block of two columns or more: the first is searched, and a column counted from it gives
 * the answer.
 */
export const lookup: Tool = job => {
  if (!isOneColumn(job)) return refused('Choose one column — what to look up — and say which list to look in.');
  const list = listIn(textIn(job, 'from'));
  // A list that cannot be read and a single cell both come to null, and get the same refusal.
  const width = list?.width ?? null;
  if (list === null || width === null) {
    return refused(
      'Say which list to look in as a block, its first column what is looked for, like F2:H40 or Prices!A2:C99.',
    );
  }
  if (width < 2) {
    return refused('The list to look in needs two columns at least: what is looked for, then what to bring back.');
  }
  // Counted within the list, not on the sheet: in F2:H40 column 2 is G.
  const column = figureIn(job, 'col');
  // Written as a negation so that NaN, which fails every comparison, is refused too.
  if (!(Number.isInteger(column) && column >= 2 && column <= width)) {
    return refused(
      width === 2
        ? 'Bring back its column 2: the list has no more.'
        : `Bring back which column of it: from 2 to ${width}.`,
    );
  }
  const inside = takesAnswers(job, list);
  if (inside) return inside;
  return saidBeside(job, {
    heading: 'Found',
    test: isEntry,
    // FALSE asks for an exact match, so the list need not be sorted.
    formula: (row, col) =>
      `=IFERROR(VLOOKUP(${soughtIn(job, row, col, cellRef(row, col), false)},${list.fixed},${column},FALSE),"Not found")`,
    alike: false,
    what: 'them',
    none: 'There is nothing in the cells chosen to look up.',
    words: `Looked up in ${list.words}`,
  });
};

// ---- Totals by group ------------------------------------------------------------------------------------------------------

const MOST_GROUPS = 2000;

/** Each formula names every joined group, since any of them may be given another name. */
const MOST_JOINED = 100;

/** The rows under the first of each group whose name is joined over several: they hold no name of their own. */
function joinedUnder({ session, index, area, first }: Job, by: number): readonly Area[] {
  // A sheet without joined cells gives an empty list, and the formulas then get no extra terms.
  const joins = session.prep.reader.sheet(index)?.merges ?? [];
  return joins.flatMap(({ top, left, bottom }) => {
    // Cut off at the end of the list. A name joined over rows 5 to 7 of a list that ends in row 6
    // leaves row 6 alone.
    const under = { top: top + 1, left: by, bottom: Math.min(bottom, area.bottom), right: by };
    // A join within one row has nothing under it and drops out, as do joins that start in another
    // column or above the first record.
    return left === by && top >= first && under.top <= under.bottom ? under : [];
  });
}

/**
 * The column that names the groups, and the one that is added up. Of a figure chosen that is its own, by the names next before
 * it; names with figures right of them are the groups that are meant.
 */
function groupColumns(job: Job): { readonly by: number | undefined; readonly summed: number | undefined } {
  const columns = columnsOf(job).map(col => {
    const [words = 0, dates = 0, amounts = 0] = [isWords, isDate, isAmount].map(
      test => rowsWith(job, col, test).length,
    );
    // A column needs a clear majority to be either. Four words, two dates and one amount make
    // names; three words and three amounts make neither.
    return { col, isNames: words > dates + amounts, isFigures: amounts > words + dates };
  });
  const names = columns.flatMap(({ col, isNames }) => (isNames ? col : []));
  const figures = columns.flatMap(({ col, isFigures }) => (isFigures ? col : []));
  const last = figures.at(-1);
  const { chosen } = job;
  if (chosen !== null && figures.includes(chosen)) {
    // With names in columns 1 and 3 and figures in 4, choosing column 4 groups by column 3. Where
    // no names come before the figure, the first names in the list serve.
    return { by: names.findLast(col => col < chosen) ?? names[0], summed: chosen };
  }
  // A column of names chosen with no figures to its right falls back to the first names.
  const isMeant = (col: number): boolean => col === chosen && last !== undefined && last > col;
  return { by: names.find(isMeant) ?? names[0], summed: last };
}

/**
 * Finds the groups in one pass over the names, then writes a table of formulas beside the list: a
 * row for each group, one for amounts without a group where there are any, and one for all. The
 * formulas refer to the list, so the totals follow later changes to its amounts.
 */
export const groups: Tool = job => {
  const { area } = job;
  const { by, summed } = groupColumns(job);
  if (by === undefined || summed === undefined) {
    return refused('Choose a list with a column of groups (words) and a column of figures.');
  }
  /** The row in which each group first stands, and the first in which it has an amount. */
  const found = new Map<string, { readonly from: number; amount: number | null }>();
  // A Map keeps the order in which keys were added, so the table lists the groups as they first
  // appear.
  for (const row of rowsWith(job, by, isEntry)) {
    // SUMIF and COUNTIF ignore case, so "East" and "EAST" have to be one group here; two rows
    // would each count both.
    const name = nameIn(job, row, by).toLowerCase();
    const group = found.get(name) ?? { from: row, amount: null };
    // The first row with an amount is kept, since the total takes its look from there. A group may
    // have none.
    if (isAmount(cellIn(job, row, summed))) group.amount ??= row;
    found.set(name, group);
  }
  if (found.size > MOST_GROUPS) return refused('That is more than 2,000 groups. Choose fewer.');
  const joined = joinedUnder(job, by);
  if (joined.length > MOST_JOINED) {
    return refused('More than 100 groups here have their name in joined cells. Choose fewer rows.');
  }
  // The rows under a joined name are blank but belong to its group, so they do not count as
  // nameless.
  const isNamed = (row: number): boolean =>
    !['blank', undefined].includes(cellIn(job, row, by)?.value.kind) || joined.some(one => holds(one, row, by));
  const hasOthers = rowsWith(job, summed, counts).some(row => !isNamed(row));
  // Leaves one empty column between the list and the table: a list that ends in B gets its table
  // in D to F.
  const left = area.right + 2;
  // The last row, that of "All". With headings in row 1 and three groups it is row 5, or row 6
  // where "No group" comes before it.
  const bottom = area.top + found.size + (hasOthers ? 2 : 1);
  const table: Area = { top: area.top, left, bottom, right: left + 2 };
  const full = besideProblem(job, table, `${colName(left)} to ${colName(left + 2)}, beside the list,`);
  if (full) return full;

  const draft = new Draft(job, table);
  const heading = { row: area.top, col: by };
  const money = likeLast(job, summed);
  const total = `Total of ${headingOf(job, summed) ?? `column ${colName(summed)}`}`;
  for (const [at, name] of ['Group', total, 'How many'].entries()) draft.put(area.top, left + at, name, heading);
  const data = dataIn(job, by, by);
  const all = fixedText(data);
  // The same rows, moved over to the column that is added up.
  const amountsOf = (rows: Area): Area => ({ ...rows, left: summed, right: summed });
  // This may come in several pieces. Each gets a SUMIF of its own, with the names cut to the same
  // rows, and the pieces are added up; with no piece left the sum is 0.
  const amounts = withoutDates(job, amountsOf(data));
  /** What amounts come to, where a test of their names holds. */
  const sumOf = (pieces: readonly Area[], test: (names: string, amounts: string) => string): string =>
    pieces.map(piece => test(fixedText({ ...piece, left: by, right: by }), fixedText(piece))).join('+') || '0';
  // Adds the amounts beside empty names. The pieces already worked out are used again for the
  // whole list.
  const unnamed = (rows: Area): string =>
    sumOf(rows === data ? amounts : withoutDates(job, amountsOf(rows)), (names, sums) => `SUMIF(${names},"",${sums})`);
  const mistaken = takenForOthers(job, by);
  for (const [at, { from, amount }] of [...found.values()].entries()) {
    const row = area.top + 1 + at;
    const name = cellRef(row, left);
    const sought = soughtIn(job, from, by, name);
    // For these names the criteria of SUMIF and COUNTIF are not used; the cells are compared with
    // = inside SUMPRODUCT.
    const isExact = mistaken.has(from);
    const sum = sumOf(amounts, (names, sums) =>
      isExact ? `SUMPRODUCT(--(${names}=${name}),${sums})` : `SUMIF(${names},${sought},${sums})`,
    );
    // Counts the rows that bear the name, with an amount or without one.
    const count = isExact ? `SUMPRODUCT(--(${all}=${name}))` : `COUNTIF(${all},${sought})`;
    // Rows under a joined name are empty, so SUMIF misses them. Each joined block adds a term that
    // counts if the cell above it, where its name stands, equals this group's name. For a name
    // joined over rows 4 to 6, the test reads row 4 and the term takes rows 5 and 6.
    const withJoined = (own: string, more: (rows: Area) => string): string =>
      [own, ...joined.map(rows => `IF(${fixed(rows.top - 1, by)}=${name},${more(rows)},0)`)].join('+');
    // There is a cell here, since `from` is a row that passed isEntry in this column.
    const { value, isDay } = cellIn(job, from, by)!;
    // Always words: "1-3" is no date here.
    if (value.kind === 's') draft.put(row, left, `'${value.v}`, { row: from, col: by });
    else draft.put(row, left, nameIn(job, from, by), isDay ? { row: from, col: by } : undefined);
    draft.put(row, left + 1, `=${withJoined(sum, unnamed)}`, amount === null ? money : { row: amount, col: summed });
    draft.put(row, left + 2, `=${withJoined(count, rows => `COUNTIF(${fixedText(rows)},"")`)}`);
  }
  if (hasOthers) {
    const count = (rows: Area): string => `COUNTIFS(${fixedText(rows)},"",${fixedText(amountsOf(rows))},"<>")`;
    // The empty names in the whole list include those under joined names, which are already in
    // their groups, so they are taken off again.
    const lessJoined = (one: (rows: Area) => string): string =>
      `=${one(data)}${joined.length > 0 ? `-SUM(${joined.map(one).join()})` : ''}`;
    draft.put(bottom - 1, left, 'No group', heading);
    draft.put(bottom - 1, left + 1, lessJoined(unnamed), money);
    draft.put(bottom - 1, left + 2, lessJoined(count));
  }
  // The group rows and "No group", but not the "All" row itself, which would go round in a circle.
  const counted = { top: area.top + 1, left: left + 2, bottom: bottom - 1, right: left + 2 };
  draft.put(bottom, left, 'All', heading);
  // Added up from the list itself, not from the totals above, so that the two can be held against
  // each other.
  draft.put(bottom, left + 1, totalOf(job, amountsOf(data)), money);
  draft.put(bottom, left + 2, `=SUM(${areaText(counted)})`);
  return { ok: true, draft, words: `Totals by group, beside ${areaText(dataIn(job))}` };
};

/**
 * What the cell holds, as text; an empty string where there is no cell or no value.
 */
const nameIn = (job: Job, row: number, col: number): string => String(cellIn(job, row, col)?.value.v ?? '');
