import type { Ledger } from '../types.ts';

export const kind: Ledger = {
  shape: 'ledger',
  what: 'Your customers and contacts with phone, email and address, and whom to call next',
  sheet: 'Customers',
  how: 'One customer a line. A call that should have been made turns red.',
  top: [
    { name: 'Customers', format: 'whole', formula: 'COUNTA([Lines.Customer:])-1', main: true },
    { name: 'Regular', format: 'whole', formula: 'COUNTIF([Lines.Kind:],"Regular")' },
    { name: 'Asked only', format: 'whole', formula: 'COUNTIF([Lines.Kind:],"Asked only")' },
  ],
  list: {
    columns: [
      { head: 'Customer', width: 24 },
      { head: 'Whom to ask for', width: 18 },
      { head: 'Phone', format: 'digits', width: 16 },
      { head: 'Email', width: 25 },
      { head: 'Street', width: 20 },
      { head: 'Town', width: 14 },
      { head: 'Postcode', format: 'digits', width: 11 },
      { head: 'Kind', states: { Regular: 'good', 'Now and then': 'plain', 'Asked only': 'warn', Former: 'quiet' } },
      { head: 'Last spoken to', format: 'date', width: 15 },
      { head: 'Call on', format: 'date', marks: [{ when: 'AND([Call on]<>"",[Call on]<TODAY())', tone: 'bad' }] },
      { head: 'Notes', width: 26 },
    ],
    example: [
      [
        ...['Corner café', 'Mina Holt', '00000 111222', 'mina@corner.example', '4 Mill Lane', 'Ashby', 'AA1 1AA'],
        ...['Regular', '2026-02-24', '2026-03-24', 'Orders on the last Tuesday'],
      ],
      [
        ...['Mrs Aldous', null, '00000 333444', null, '18 Park Road', 'Ashby', 'AA1 2BB'],
        ...['Now and then', '2026-01-12', null, null],
      ],
      [
        ...['Farm shop', 'Jo Reid', null, 'jo@farm.example', 'Hill Farm', 'Welby', 'AA4 5CC'],
        ...['Asked only', '2026-03-02', '2026-03-09', 'Wants samples'],
      ],
    ],
    room: 150,
  },
  turned: true,
  results: { Customers: 3, Regular: 1, 'Asked only': 1 },
};
