/*
 * Describes a trial balance: accounts with their balance on the debit or the credit side, and a
 * verdict on whether both sides agree. The sample accounts are kept as one signed number each and
 * split into the two columns when the example is built. The same lines are added up again by kind
 * in a second table. The sums of the two columns give the difference, and the difference gives the
 * verdict.
 */
import type { Ledger, Value } from '../types.ts';

/**
 * The order counts: the second table has one line for each kind in this order, and the expected
 * results name its second line, Debts, and its fifth, Costs. The spelling has to match the kinds
 * in the accounts below, which are plain strings to the compiler, while SUMIF finds only equal
 * names.
 */
const KINDS = ['Assets', 'Debts', 'Capital', 'Income', 'Costs'];

/** Debits with a plus, credits with a minus, as they are easier to add up here. */
const ACCOUNTS: readonly (readonly [code: number, account: string, kind: string, balance: number])[] = [
  [1000, 'Equipment and vehicles', 'Assets', 21000],
  [1100, 'Stock', 'Assets', 14200],
  [1200, 'Customers', 'Assets', 6300],
  [1300, 'Bank', 'Assets', 9450],
  [1310, 'Cash', 'Assets', 150],
  [2000, 'Suppliers', 'Debts', -7900],
  [2100, 'VAT', 'Debts', -4100],
  [2200, 'Tax and pensions on wages', 'Debts', 0],
  [2300, 'Loans', 'Debts', -11000],
  [3000, 'Put in by the owners', 'Capital', -10000],
  [3100, 'Profit of earlier years', 'Capital', -7300],
  [3200, 'Taken out by the owners', 'Capital', 12000],
  [4000, 'Sales', 'Income', -120000],
  [4900, 'Other income', 'Income', 0],
  [5000, 'Goods bought', 'Costs', 52600],
  [6000, 'Wages and pensions', 'Costs', 24600],
  [6100, 'Rent and rates', 'Costs', 9600],
  [6200, 'Gas, electricity and water', 'Costs', 2340],
  [6300, 'Insurance', 'Costs', 860],
  [6400, 'Phone and internet', 'Costs', 540],
  [6500, 'Van and travel', 'Costs', 1900],
  [6600, 'Advertising', 'Costs', 1150],
  [6700, 'Accountant', 'Costs', 780],
  [6800, 'Bank charges', 'Costs', 310],
  [6900, 'Repairs and cleaning', 'Costs', 420],
  [7000, 'Depreciation', 'Costs', 1500],
  [7100, 'Interest paid', 'Costs', 600],
];

/**
 * Called once with the balance and once with its opposite, so that one side gets the amount and
 * the other null: -7900 gives no debit and a credit of 7900. A balance of 0 leaves both sides
 * empty.
 */
const orEmpty = (amount: number): Value | null => (amount > 0 ? amount : null);
/**
 * The rule for one side, given the heading of the other. The other cell has to be empty, and a 0
 * there is not empty, which is why the example fills the unused side with null.
 */
const onOneSide = (other: string) => ({
  holds: `AND(ISNUMBER([.]),[${other}]="")`,
  says: 'Type a number here. An account has its balance on one side only.',
});

/**
 * Rounding to cents keeps tiny remainders of adding decimals from turning a difference of 0 into
 * “Do not agree”. Two empty sides would also differ by 0, so the verdict tests for them first and
 * shows a dash. The second table does not set the sides off against each other: Capital shows
 * 12,000 as debit and 17,300 as credit. Its room follows the number of kinds.
 */
export const kind: Ledger = {
  shape: 'ledger',
  what: 'Bookkeeping: the balance of every ledger account, and whether debits and credits are the same',
  sheet: 'Trial balance',
  how: 'Copy each account’s balance from the books, on its side. Type over the accounts you do not have.',
  top: [
    { name: 'On the day', format: 'date', value: '2026-03-31' },
    {
      name: 'Difference',
      format: 'money',
      formula: 'ROUND({Lines.Debit}-{Lines.Credit},2)',
    },
    {
      name: 'Debits and credits',
      formula: 'IF(AND({Lines.Debit}=0,{Lines.Credit}=0),"–",IF({Difference}=0,"Agree","Do not agree"))',
      states: { Agree: 'good', 'Do not agree': 'bad' },
      main: true,
    },
  ],
  list: {
    columns: [
      { head: 'Number', width: 10, align: 'left', given: true },
      { head: 'Account', width: 34, given: true },
      { head: 'Kind', choose: KINDS, width: 14, given: true },
      { head: 'Debit', format: 'money', width: 15, rule: onOneSide('Credit'), total: 'sum' },
      { head: 'Credit', format: 'money', width: 15, rule: onOneSide('Debit'), total: 'sum' },
    ],
    example: ACCOUNTS.map(([code, account, of, balance]) => [code, account, of, orEmpty(balance), orEmpty(-balance)]),
    room: 40,
    total: 'Together',
  },
  beside: {
    name: 'By kind',
    columns: [
      { head: 'Kind', given: true, width: 13 },
      {
        head: 'Debit',
        format: 'money',
        needs: ['Kind'],
        formula: 'SUMIF([Lines.Kind:],[Kind],[Lines.Debit:])',
        total: 'sum',
      },
      {
        head: 'Credit',
        format: 'money',
        needs: ['Kind'],
        formula: 'SUMIF([Lines.Kind:],[Kind],[Lines.Credit:])',
        total: 'sum',
      },
    ],
    example: KINDS.map(of => [of]),
    room: KINDS.length,
  },
  pages: 'one',
  turned: false,
  // Assets 51,100, taken out 12,000, costs 97,200; debts 23,000, put in and kept 17,300, sales 120,000.
  results: {
    'Lines.Debit': 160300,
    'Lines.Credit': 160300,
    Difference: 0,
    'Debits and credits': 'Agree',
    'By kind.Debit@5': 97200,
    'By kind.Credit@2': 23000,
  },
};
