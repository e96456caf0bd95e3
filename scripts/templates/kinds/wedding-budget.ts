/** A line costs what was agreed, before that what is planned, and never less than what was paid on it. */
import type { List, Summary, Value } from '../types.ts';

/**
 * The order is that of the columns in `list`, without “Left to pay”, which is worked out and takes
 * no value.
 */
type Line = readonly [what: string, planned: Value, agreed?: Value, paid?: Value, payBy?: Value];

/** Of all lines at once, what is expected. */
const EXPECTED = '([Agreed*]="")*[Planned*]+[Agreed*]';

/**
 * `MAX` would give one figure for a whole column, so `lines` says the same by multiplying with a
 * comparison: 1,180 agreed and 400 paid leave 780, and a line paid beyond its price leaves 0.
 * Short lines are filled up with null to five values, as `Plan.list` demands one for each typed
 * column. `N` turns the empty text of an unused line into 0, since a text compares as greater than
 * any number. Dates already past turn red too while something is left.
 */
const list = (name: string, room: number, lines: readonly Line[]): List => ({
  name,
  columns: [
    { head: name, width: 32 },
    { head: 'Planned', format: 'money', width: 14, total: 'sum' },
    { head: 'Agreed', format: 'money', width: 14, total: 'sum' },
    { head: 'Paid', format: 'money', width: 14, total: 'sum' },
    {
      head: 'Left to pay',
      format: 'money',
      width: 14,
      needsOne: ['Planned', 'Agreed', 'Paid'],
      formula: 'MAX(IF([Agreed]="",[Planned],[Agreed])-[Paid],0)',
      lines: `(${EXPECTED}>[Paid*])*(${EXPECTED}-[Paid*])`,
      total: 'sum',
    },
    {
      head: 'Pay by',
      format: 'date',
      width: 13,
      marks: [{ when: 'AND([Pay by]<>"",[Pay by]<TODAY()+14,N([Left to pay])>0)', tone: 'bad' }],
    },
  ],
  example: lines.map(line => Array.from({ length: 5 }, (_, at) => line[at] ?? null)),
  room,
});

/**
 * A list's name begins the names of its totals, so no two may be alike. The lists leave 6,270 +
 * 1,430 + 2,400 + 1,550 = 11,650 to pay.
 */
const LISTS = [
  list('Day and place', 7, [
    ['Ceremony and registrar', 600, 580, 580],
    ['Room for the party', 2400, 2400, 600, '2026-07-01'],
    ['Food', 3600, 3450, 500, '2026-08-01'],
    ['Drinks', 1200],
    ['Cake', 350, 320],
  ]),
  list('Clothes and rings', 6, [
    ['Dress', 1100, 1180, 400, '2026-06-15'],
    ['Suit', 400],
    ['Rings', 900, 860, 860],
    ['Hair and make-up', 250],
  ]),
  list('Pictures, flowers, music', 6, [
    ['Photographer', 1300, 1250, 250, '2026-08-20'],
    ['Flowers', 500],
    ['Music', 700, 650],
    ['Decoration', 250],
  ]),
  list('Everything else', 7, [
    ['Invitations and post', 180, 164, 164],
    ['Cars', 300],
    ['Rooms for the night', 400],
    ['Presents for helpers', 150],
    ['What nobody thought of', 700],
  ]),
];
/**
 * Adds up one column over all lists, so a list added to `LISTS` is counted at the top without
 * further change. The column needs a `total`, for only then does its sum have a name.
 */
const all = (head: string): string => LISTS.map(({ name }) => `{${name}.${head}}`).join('+');

/**
 * “Left to pay” never falls below 0, so paying too much on one line raises the cost and does not
 * hide what another still needs. “To spare” stays empty while there are costs but no budget.
 */
export const kind: Summary = {
  shape: 'summary',
  what: 'What the wedding costs: planned, agreed with each firm, paid and still to pay',
  sheet: 'Wedding budget',
  how: 'Plan each line, then write down what you agreed and paid. A payment within two weeks turns red.',
  top: [
    { name: 'We can spend', format: 'money', value: 16000 },
    { name: 'Will cost', format: 'money', formula: '{Paid}+{Left to pay}' },
    { name: 'Paid', format: 'money', formula: all('Paid') },
    { name: 'Left to pay', format: 'money', formula: all('Left to pay') },
    {
      name: 'To spare',
      format: 'money',
      formula: 'IF(AND({We can spend}="",{Will cost}>0),"",{We can spend}-{Will cost})',
      main: true,
    },
  ],
  parts: LISTS,
  // Planned 8150 + 2650 + 2750 + 1730. With what is agreed: 7950 + 2690 + 2650 + 1714. Paid 1680 + 1260 + 250 + 164.
  results: {
    'Day and place.Planned': 8150,
    'Day and place.Left to pay': 6270,
    'Will cost': 15004,
    Paid: 3354,
    'Left to pay': 11650,
    'To spare': 996,
  },
};
