/**
 * What a thing will cost is what was planned, until somebody knows better and types it in; and never less than what was paid
 * for it.
 */
import type { Column, Summary } from '../types.ts';

/** Of all lines at once, what is expected. */
const EXPECTED = '([Changed to*]="")*[Planned*]+[Changed to*]';

/**
 * The names for done and open are parameters because the formulas refer to the done column by its
 * head. Will be exists twice: MAX serves a single row, but over whole columns it would give one
 * number for all, so “lines” writes the larger of two as done + (expected > done) * (expected -
 * done). The plumber, planned at 1,150, changed to 1,280 and not yet paid, gives 0 + 1 * 1,280. A
 * typed 0 under Changed to counts as a change and drops the plan. What is open can't fall below
 * zero, as Will be is at least what is done.
 */
const columns = (head: string, done: string, open: string): readonly Column[] => [
  { head, width: 34, given: true },
  { head: 'Planned', format: 'money', width: 14, total: 'sum' },
  { head: 'Changed to', format: 'money', width: 14 },
  {
    head: 'Will be',
    format: 'money',
    width: 14,
    needsOne: ['Planned', 'Changed to', done],
    formula: `MAX(IF([Changed to]="",[Planned],[Changed to]),[${done}])`,
    lines: `[${done}*]+(${EXPECTED}>[${done}*])*(${EXPECTED}-[${done}*])`,
    total: 'sum',
  },
  { head: done, format: 'money', width: 14, total: 'sum' },
  {
    head: open,
    format: 'money',
    width: 15,
    formula: `IF([Will be]="","",[Will be]-[${done}])`,
    lines: `[Will be+]-[${done}*]`,
    total: 'sum',
  },
];
/**
 * Gives the three lists of costs the same two heads, which All costs needs to add them by name.
 */
const costs = (head: string): readonly Column[] => columns(head, 'Paid', 'Still to pay');

/**
 * The totals that All costs adds over its three lists. Changed to is left out because it has no
 * total: it is filled for some lines and empty for others. The names must match the heads in
 * columns and costs.
 */
const SUMS = ['Planned', 'Will be', 'Paid', 'Still to pay'];

/**
 * Money uses the same columns with Received in place of Paid, which is why Left over subtracts
 * {All costs.Paid} from {Money.Received}. That line shows what is in hand today, 10,240 - 7,745 =
 * 2,495, while Will be shows the end, 14,840 - 14,335 = 505. All costs must keep its name, since
 * Left over and the top both read it.
 */
export const kind: Summary = {
  shape: 'summary',
  what: 'What a project costs and who pays for it: planned, paid, still to pay, and whether the money lasts',
  sheet: 'Project budget',
  how: 'Plan first. When a price turns out otherwise, type it under “Changed to”; the plan stays as it was.',
  top: [
    { name: 'Project', value: 'Village hall kitchen' },
    { name: 'Money', format: 'money', formula: '{Money.Will be}' },
    { name: 'Costs', format: 'money', formula: '{All costs.Will be}' },
    {
      name: 'Left at the end',
      format: 'money',
      formula: '{Left over.Will be}',
      main: true,
      marks: [{ when: '[.]<0', tone: 'bad' }],
    },
  ],
  parts: [
    {
      name: 'Money',
      columns: columns('Where the money comes from', 'Received', 'Still to come'),
      example: [
        ['Grant from the council', 8000, null, 4000],
        ['Own savings', 5000, null, 5000],
        ['Sales and collections', 2000, 1840, 1240],
      ],
      room: 5,
      total: 'All money',
    },
    {
      name: 'Work',
      columns: costs('Work'),
      example: [
        ['Builder', 4200, null, 2100],
        ['Plumber', 1150, 1280, null],
        ['Electrician', 900, 865, 865],
      ],
      room: 6,
      total: 'All work',
    },
    {
      name: 'Goods',
      columns: costs('Things to buy'),
      example: [
        ['Units and worktop', 4300, 4120, 4120],
        ['Oven and fridge', 2100, null, null],
        ['Tiles and paint', 600, 560, 310],
      ],
      room: 8,
      total: 'All things to buy',
    },
    {
      name: 'Other',
      columns: costs('Everything else'),
      example: [
        ['Plans and permits', 350, null, 350],
        ['Skip and waste', 240, 260, null],
        ['For surprises', 1000, 600, null],
      ],
      room: 5,
      total: 'All else',
    },
    {
      outcome: 'All costs',
      under: Object.fromEntries(SUMS.map(head => [head, `{Work.${head}}+{Goods.${head}}+{Other.${head}}`])),
    },
    {
      outcome: 'Left over',
      under: {
        Planned: '{Money.Planned}-{All costs.Planned}',
        'Will be': '{Money.Will be}-{All costs.Will be}',
        Paid: '{Money.Received}-{All costs.Paid}',
      },
      main: true,
      marks: [{ when: '[.]<0', tone: 'bad' }],
    },
  ],
  // Money 8,000 + 5,000 + 1,840. Costs 6,345 + 6,780 + 1,210; paid 2,965 + 4,430 + 350 of 10,240 received.
  results: {
    Money: 14840,
    Costs: 14335,
    'Left at the end': 505,
    'All costs.Planned': 14840,
    'All costs.Still to pay': 6590,
    'Left over.Planned': 160,
    'Left over.Paid': 2495,
  },
};
