/**
 * The tools that work on a block, over random lists: with headings and without, whichever rows are coloured, with gaps,
 * words among the figures and joined names. What each tool comes to is held to a reckoning of its own.
 *
 * CALVORA_EVERY=1 takes all thousand lists, CALVORA_SEED others.
 */

import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type MadeCell, sheetXml } from '../../../../../test/book.ts';
import { type Random, randomFrom } from '../../../../../test/mixes.ts';
import { blockNamed } from '../../../../../test/places.ts';
import { madeSession } from '../../../../../test/session.ts';
import type { ToolFigures } from '../../../../bridge/types.ts';
import { areaText } from '../../../../xlsx/read/areas.ts';
import { blockCells } from '../../../sheets/index.ts';

/**
 * How many seeds the full run covers, counted from SEED.
 */
const LISTS = 1000;
/**
 * The step between seeds: 25 takes 40 of the thousand, which are 1, 26, 51 and so on up to 976.
 */
const EVERY = Number(process.env['CALVORA_EVERY'] ?? 25);
const SEED = Number(process.env['CALVORA_SEED'] ?? 1);

/** Plain, bold, on yellow; and a date in each of these. */
const STYLES = `<styleSheet><fonts count="2"><font><sz val="11"/><name val="Calibri"/></font><font><b/><sz val="11"/><name val="Calibri"/></font></fonts><fills count="3"><fill><patternFill patternType="none"/></fill><fill><patternFill patternType="gray125"/></fill><fill><patternFill patternType="solid"><fgColor rgb="FFFFFF00"/></patternFill></fill></fills><borders count="1"><border/></borders><cellXfs count="6">${[0, 14].map(format => ['0" fillId="0', '1" fillId="0', '0" fillId="2'].map(look => `<xf numFmtId="${format}" fontId="${look}" borderId="0"/>`).join('')).join('')}</cellXfs></styleSheet>`;
/**
 * Added to a look to get the same look with a date format: the styles hold three looks without a
 * date, then the same three with one, so yellow, 2, becomes 5.
 */
const DATED = 3;

/** 30 November 2026. */
const DAY = 46_356;

/**
 * What a cell holds; null means that no cell is written at all.
 */
type Held = number | string | null;
type Kind = 'name' | 'due' | 'amount';

/**
 * One entry in each of the three lists for every row, in the same order.
 */
type Records = {
  readonly rows: readonly (readonly Held[])[];
  /** The group that each record belongs to, joined names counted for all their rows. */
  readonly groups: readonly (string | null)[];
  /** How many rows each name is joined over. */
  readonly joins: readonly number[];
};

/**
 * The last two hold signs that criteria in SUMIF and COUNTIF give a meaning: * stands for any
 * text, and < compares.
 */
const NAMES = ['East', 'West', 'north', 'Old St', '7th*', '<5'];
const HEADS: { readonly [kind in Kind]: string } = { name: 'Name', due: 'Due', amount: 'Amount' };

/** An amount with odd pence, which is no year. */
const amountOf = (random: Random): number => (2 * random.below(200_000) - 99_999) / 100;

/**
 * Makes at least two records. A name joined over several rows is finished even when the count is
 * reached, so there may be two more rows than asked for.
 */
function recordsOf(random: Random, kinds: readonly Kind[]): Records {
  const count = 2 + random.below(12);
  const rows: Held[][] = [];
  const groups: (string | null)[] = [];
  const joins: number[] = [];
  while (rows.length < count) {
    // The first record has a name; each later one goes without in about one case of eight.
    const name = rows.length > 0 && random.below(8) === 0 ? null : random.pick(NAMES);
    // A list of one column has no joined names, and an empty name is not joined either.
    const joined = kinds.length > 1 && name !== null && random.below(4) === 0 ? 1 + random.below(3) : 1;
    for (let at = 0; at < joined; at++) {
      const isEarly = rows.length < 3;
      rows.push(
        kinds.map(kind => {
          // Only the top cell of a join holds the name, as in a real sheet; the group is noted for
          // every row below.
          if (kind === 'name') return at === 0 ? name : null;
          // From 109 days before the day of the ageing to 10 days after it, so both sides of that
          // day come up.
          if (kind === 'due') return DAY - random.below(120) + 10;
          // A first record without a figure could be headings.
          const odd = isEarly ? 9 : random.below(10);
          // After the first three rows, about one figure in ten is missing and one in ten is
          // words.
          return odd === 0 ? null : odd === 1 ? 'n/a' : amountOf(random);
        }),
      );
      groups.push(name);
      // The rows beneath a joined name get 1, so that sheetOf writes each join once.
      joins.push(at === 0 ? joined : 1);
    }
  }
  return { rows, groups, joins };
}

const numbers = (values: readonly Held[]): number[] => values.filter(value => typeof value === 'number');
const sum = (values: readonly Held[]): number => numbers(values).reduce((all, one) => all + one, 0);
/**
 * Rounds the size and then puts the sign back, so halves go away from zero: -0.025 gives -0.03,
 * where Math.round by itself would take -2.5 to -2. The small addition lifts a half that binary
 * fractions left just short.
 */
const pence = (value: number): number => (Math.sign(value) * Math.round(Math.abs(value) * 100 + 1e-7)) / 100;

/** Cells of what a tool wrote, by their places from the first column and the first record, or the first row of its own table. */
type Expected = readonly (readonly [down: number, across: number, value: Held])[];

type Tool = {
  readonly tool: string;
  readonly given?: ToolFigures;
  readonly kinds: readonly Kind[];
  readonly isTable?: boolean;
  /**
   * Gives the cells worth checking, not everything the tool writes; other cells go unchecked.
   */
  readonly comesTo: (records: Records, columns: readonly (readonly Held[])[]) => Expected;
};

/**
 * Works out the table of groups from the records alone, without formulas, joined rows being
 * counted by the group noted for them.
 */
function groupLines({ groups }: Records, [names = [], amounts = []]: readonly (readonly Held[])[]): Expected {
  const lines: [string, number, number][] = [];
  // A Set keeps the order of first appearance, which is the order the table is expected in.
  for (const name of new Set(names.filter(one => one !== null))) {
    const own = groups.flatMap((group, at) => (group === name ? at : []));
    // The count takes every row of the group, those without a figure too.
    lines.push([String(name), sum(own.map(at => amounts[at]!)), own.length]);
  }
  // A row without a group counts if its amount cell holds anything, "n/a" included.
  const others = groups.flatMap((group, at) => (group === null && amounts[at] !== null ? at : []));
  // The line is expected only where at least one of those rows has a number; words alone bring
  // none.
  if (numbers(others.map(at => amounts[at]!)).length > 0) {
    lines.push(['No group', sum(others.map(at => amounts[at]!)), others.length]);
  }
  lines.push(['All', sum(amounts), lines.reduce((all, [, , count]) => all + count, 0)]);
  // Down starts at 1 because row 0 has the headings. Across starts at 3, past the two columns of
  // the list and one empty column.
  return lines.flatMap((line, down) => line.map((value, across) => [down + 1, 3 + across, value] as const));
}

const TOOLS: readonly Tool[] = [
  {
    tool: 'vat',
    given: { rate: 20, way: 'add' },
    kinds: ['amount'],
    // Cells with words or nothing in them are left out of the check.
    comesTo: (_, [amounts = []]) =>
      amounts.flatMap((one, at) => (typeof one === 'number' ? [[at, 1, pence(one * 0.2)] as const] : [])),
  },
  {
    tool: 'balance',
    kinds: ['name', 'amount', 'amount'],
    // The totals stand in the row just below the last record.
    comesTo: ({ rows }, [, debits = [], credits = []]) => [
      [rows.length, 1, sum(debits)],
      [rows.length, 2, sum(credits)],
    ],
  },
  {
    tool: 'cross',
    kinds: ['name', 'amount', 'amount'],
    comesTo: ({ rows }, [, one = [], other = []]) => [
      [rows.length, 1, sum(one)],
      [rows.length, 3, sum([...one, ...other])],
      [rows.length + 1, 3, 'Agrees'],
    ],
  },
  {
    tool: 'budget',
    kinds: ['name', 'amount', 'amount'],
    comesTo: ({ rows }, [, planned = [], spent = []]) => [
      [rows.length, 1, sum(planned)],
      [rows.length, 2, sum(spent)],
      [rows.length, 3, sum(spent) - sum(planned)],
    ],
  },
  {
    tool: 'dcf',
    given: { rate: 10, first: 'now' },
    kinds: ['name', 'amount'],
    // The first flow is not discounted, and a gap still takes up its year: a figure in the third
    // row is divided by 1.21 whether or not the second has one.
    comesTo: ({ rows }, [, flows = []]) => [
      [rows.length, 4, sum(flows.map((flow, at) => (typeof flow === 'number' ? flow / 1.1 ** at : null)))],
    ],
  },
  {
    tool: 'cases',
    given: { worst: -10, best: 20 },
    kinds: ['name', 'amount'],
    // The change goes by the size of the amount, so a cost gets worse too: -100 becomes -110 at
    // worst and -80 at best.
    comesTo: ({ rows }, [, amounts = []]) => [
      [rows.length, 1, sum(amounts)],
      [rows.length, 2, sum(numbers(amounts).map(one => one - Math.abs(one) * 0.1))],
      [rows.length, 3, sum(numbers(amounts).map(one => one + Math.abs(one) * 0.2))],
    ],
  },
  { tool: 'groups', isTable: true, kinds: ['name', 'amount'], comesTo: groupLines },
  {
    tool: 'figures',
    isTable: true,
    kinds: ['name', 'amount'],
    comesTo: (_, [, amounts = []]) => [
      [1, 4, numbers(amounts).length],
      [2, 4, sum(amounts)],
      [5, 4, Math.max(...numbers(amounts))],
    ],
  },
  {
    tool: 'rank',
    kinds: ['amount'],
    comesTo: (_, [amounts = []]) =>
      amounts.flatMap((one, at) => (typeof one === 'number' ? [[at, 2, sum(amounts.slice(0, at + 1))] as const] : [])),
  },
  {
    tool: 'repeats',
    kinds: ['amount'],
    // indexOf gives the first place of a value, so a later one is a repeat. Words are held to this
    // as well, and the first of each expects an empty text.
    comesTo: (_, [amounts = []]) =>
      amounts.flatMap((one, at) => (one === null ? [] : [[at, 1, amounts.indexOf(one) < at ? 'Repeat' : ''] as const])),
  },
  {
    tool: 'match',
    given: { against: 'Z1:Z2' },
    kinds: ['amount'],
    // The sheet has cells in columns A to C alone, so this list is empty and nothing can match.
    comesTo: (_, [amounts = []]) =>
      amounts.flatMap((one, at) => (one === null ? [] : [[at, 1, 'Not in the other list'] as const])),
  },
  {
    tool: 'lookup',
    given: { from: 'Y1:Z2', col: 2 },
    kinds: ['amount'],
    comesTo: (_, [amounts = []]) => amounts.flatMap((one, at) => (one === null ? [] : [[at, 1, 'Not found'] as const])),
  },
  {
    tool: 'text',
    given: { how: 'upper' },
    kinds: ['name'],
    comesTo: (_, [names = []]) =>
      names.flatMap((one, at) => (typeof one === 'string' ? [[at, 1, one.toUpperCase()] as const] : [])),
  },
  {
    tool: 'aged',
    isTable: true,
    given: { asAt: '2026-11-30' },
    kinds: ['due', 'amount'],
    // Amounts due on the day itself count with those due later. The table also has to total the
    // whole list and say that it agrees.
    comesTo: (_, [due = [], amounts = []]) => [
      [2, 4, sum(amounts.filter((_, at) => Number(due[at]) >= DAY))],
      [7, 4, sum(amounts)],
      [8, 4, 'Agrees'],
    ],
  },
];

/** A list as a sheet, from a row on. */
function sheetOf(
  random: Random,
  { rows, joins }: Records,
  kinds: readonly Kind[],
  top: number,
  isHeaded: boolean,
): string {
  const cells: { [ref: string]: MadeCell } = {};
  const isDressed = random.below(2) === 0;
  const put = (row: number, look: number, values: readonly Held[]): void => {
    for (const [at, value] of values.entries()) {
      // No cell is written for null, so a gap is truly empty and not an empty text.
      if (value === null) continue;
      const ref = `${'ABC'[at]}${row}`;
      const isDate = kinds[at] === 'due' && typeof value === 'number';
      // One of the names has a <, which would break the XML if it were not escaped.
      const held = typeof value === 'string' ? ` t="str"><v>${value.replace('<', '&lt;')}</v>` : `><v>${value}</v>`;
      cells[ref] = { xml: `<c r="${ref}" s="${look + (isDate ? DATED : 0)}"${held}</c>` };
    }
  };
  if (isHeaded)
    put(
      top - 1,
      isDressed ? 1 : 0,
      kinds.map(kind => HEADS[kind]),
    );
  // About one row in four is yellow, whatever it holds, so that colour alone must not pass for a
  // heading.
  for (const [at, values] of rows.entries()) put(top + at, random.below(4) === 0 ? 2 : 0, values);
  const merges = joins.flatMap((count, at) =>
    count > 1 ? `<mergeCell ref="A${top + at}:A${top + at + count - 1}"/>` : [],
  );
  return sheetXml(
    cells,
    merges.length === 0 ? '' : `<mergeCells count="${merges.length}">${merges.join('')}</mergeCells>`,
  );
}

test('every tool that works on a block counts every record of it', t => {
  for (let seed = SEED; seed < SEED + LISTS; seed += EVERY) {
    for (const { tool, given = {}, kinds, isTable = false, comesTo } of TOOLS) {
      // Begun anew from the seed for each tool, so a failing list can be made again without
      // running the tools before it. The order of the draws below is part of what a seed means:
      // one more draw changes what follows it.
      const random = randomFrom(seed);
      const records = recordsOf(random, kinds);
      const { rows } = records;
      // From 2 to 4, which leaves a row above for the headings.
      const top = 2 + random.below(3);
      // Nothing tells a first record of words alone from headings.
      const isWords = !kinds.includes('amount');
      const isHeaded = isWords || random.below(3) > 0;
      const session = madeSession(
        t,
        { Plan: sheetOf(random, records, kinds, top, isHeaded) },
        { parts: { 'xl/styles.xml': STYLES } },
      );
      // With the headings, without them, or one cell of the list.
      const way = isWords ? 0 : random.below(3);
      // A list with a wholly empty record is handed over as a full range and not by one of its
      // cells.
      const hasGap = rows.some(values => values.every(value => value === null));
      const from = isHeaded && way !== 1 ? top - 1 : top;
      const area = { top: from, left: 1, bottom: top + rows.length - 1, right: kinds.length };
      // The one cell is that of the last column in the first record, so the tool has to find the
      // rest of the list itself.
      const range = way === 2 && !hasGap ? `${'ABC'[kinds.length - 1]}${top}` : areaText(area);
      const answer = session.books(0, blockNamed(range), tool, given);
      const what = `list ${seed}, ${tool}, ${range}`;
      assert.equal(answer.ok ? 'done' : answer.why, 'done', what);
      // Tables are measured from the top row of the range, other results from the first record.
      const first = isTable ? from : top;
      const columns = kinds.map((_, at) => rows.map(values => values[at]!));
      // Roomy enough for the longest list, 15 records from row 4, with its totals, and for the
      // tables beside it.
      const cells = blockCells(session.prep, 0, { top: 1, left: 1, bottom: 60, right: 12 });
      for (const [down, across, expected] of comesTo(records, columns)) {
        const value = cells.get(`${first + down}:${1 + across}`)?.value;
        const held = value === undefined || value.kind === 'blank' ? null : value.v;
        // Sums of fractions differ in their last places, so numbers may be a little apart. A
        // missing cell turns into NaN and fails where a number is expected, but passes where the
        // expected text is empty.
        const isAlike =
          typeof expected === 'number'
            ? Math.abs(Number(held ?? Number.NaN) - expected) < 0.001
            : (held ?? '') === expected;
        assert.ok(isAlike, `${what}: ${held} in place of ${expected}, ${down} down`);
      }
    }
  }
});
