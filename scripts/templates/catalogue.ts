/** The gallery's designs, categories and kinds, in its order. Each kind is written in `kinds`, in the file of its name. */
import type { Shape } from './types.ts';

/**
 * `as const` keeps each id as its own literal type, and `Listed` builds its `category` from these,
 * so this array is the one place where a category is added or renamed. After a rename the type
 * checker points at every entry that still uses the old id. The id 'sales' is also compared by its
 * text in `searchFaults` of check.ts.
 */
export const CATEGORIES = [
  { id: 'home-money', name: 'Money at home' },
  { id: 'accounts', name: 'Books and accounts' },
  { id: 'sales', name: 'Invoices and sales' },
  { id: 'stock', name: 'Stock and buying' },
  { id: 'projects', name: 'Projects and time' },
  { id: 'people', name: 'People and rotas' },
  { id: 'home', name: 'Home and life' },
  { id: 'school', name: 'School and study' },
  { id: 'events', name: 'Events' },
  { id: 'clubs', name: 'Clubs and sport' },
] as const;

type Listed = {
  /**
   * Has to be unique: `searchFaults` takes the first entry with a kind's id, and throws where
   * there is none. It treats 'invoice' and 'aged-debtors' differently from the rest, so those two
   * ids can't be changed here alone.
   */
  readonly id: string;
  /**
   * Searched together with the kind's `what`, in lower case and inside words. Outside 'sales' a
   * name with “invoice” in it is reported, except for 'aged-debtors'. “Bills and due dates” may
   * say “due” because its category is 'home-money'; in a sales name other than that of 'invoice'
   * the same word would be a fault.
   */
  readonly name: string;
  /**
   * The union of the ids in `CATEGORIES`, so a misspelled category does not compile.
   */
  readonly category: (typeof CATEGORIES)[number]['id'];
  readonly shape: Shape;
};

/**
 * Keeps an entry to one line. `id` and `name` are both plain strings, so swapping them compiles; a
 * wrong `category` does not.
 */
const listed = (id: string, name: string, category: Listed['category'], shape: Shape): Listed => ({
  id,
  name,
  category,
  shape,
});

/**
 * The order is chosen by hand and does not follow the categories: 'profit-and-loss' of 'accounts'
 * stands third, among the kinds of 'home-money'. Sorting or grouping the lines would change it.
 * The annotation widens each `id` to a string, so a mistyped one shows only when it is looked up.
 */
export const LISTED: readonly Listed[] = [
  listed('monthly-budget', 'Monthly budget', 'home-money', 'summary'),
  listed('expense-tracker', 'Spending tracker', 'home-money', 'ledger'),
  listed('profit-and-loss', 'Profit and loss', 'accounts', 'summary'),
  listed('savings-goal', 'Savings goal', 'home-money', 'summary'),
  listed('debt-payoff', 'Debts to clear', 'home-money', 'ledger'),
  listed('bills', 'Bills and due dates', 'home-money', 'tracker'),
  listed('net-worth', 'Net worth', 'home-money', 'summary'),
  listed('subscriptions', 'Subscriptions', 'home-money', 'tracker'),
  listed('loan-payments', 'Loan payments', 'home-money', 'summary'),
  listed('cash-flow', 'Cash flow', 'accounts', 'summary'),
  listed('balance-sheet', 'Balance sheet', 'accounts', 'summary'),
  listed('petty-cash', 'Petty cash book', 'accounts', 'ledger'),
  listed('expense-claim', 'Expense claim', 'accounts', 'form'),
  listed('mileage-log', 'Mileage log', 'accounts', 'ledger'),
  listed('vat-summary', 'VAT summary', 'accounts', 'summary'),
  listed('bank-check', 'Bank check', 'accounts', 'form'),
  listed('aged-debtors', 'Who owes us', 'accounts', 'ledger'),
  listed('trial-balance', 'Trial balance', 'accounts', 'ledger'),
  listed('depreciation', 'Depreciation', 'accounts', 'ledger'),
  listed('invoice', 'Invoice', 'sales', 'form'),
  listed('quote', 'Quote', 'sales', 'form'),
  listed('sales-tracker', 'Sales tracker', 'sales', 'ledger'),
  listed('receipt', 'Receipt', 'sales', 'form'),
  listed('price-list', 'Price list', 'sales', 'ledger'),
  listed('customer-list', 'Customer list', 'sales', 'ledger'),
  listed('order-form', 'Order form', 'sales', 'form'),
  listed('commission', 'Sales commission', 'sales', 'ledger'),
  listed('monthly-sales', 'Sales by month', 'sales', 'summary'),
  listed('stock-list', 'Stock list', 'stock', 'tracker'),
  listed('purchase-order', 'Purchase order', 'stock', 'form'),
  listed('supplier-list', 'Supplier list', 'stock', 'ledger'),
  listed('asset-register', 'Asset register', 'stock', 'ledger'),
  listed('stock-count', 'Stock count', 'stock', 'tracker'),
  listed('project-tracker', 'Project tracker', 'projects', 'tracker'),
  listed('timesheet', 'Weekly timesheet', 'projects', 'form'),
  listed('leave-tracker', 'Time off tracker', 'people', 'tracker'),
  listed('to-do-list', 'To-do list', 'projects', 'tracker'),
  listed('meeting-actions', 'Meeting actions', 'projects', 'tracker'),
  listed('issue-log', 'Issue log', 'projects', 'tracker'),
  listed('risk-register', 'Risk register', 'projects', 'tracker'),
  listed('project-budget', 'Project budget', 'projects', 'summary'),
  listed('week-planner', 'Week planner', 'projects', 'planner'),
  listed('shift-rota', 'Shift rota', 'people', 'planner'),
  listed('staff-list', 'Staff list', 'people', 'ledger'),
  listed('training-record', 'Training record', 'people', 'tracker'),
  listed('overtime', 'Overtime', 'people', 'ledger'),
  listed('meal-planner', 'Meal planner', 'home', 'planner'),
  listed('grade-book', 'Marks book', 'school', 'ledger'),
  listed('event-budget', 'Event budget', 'events', 'summary'),
  listed('chores', 'Chores chart', 'home', 'planner'),
  listed('moving-checklist', 'Moving house', 'home', 'tracker'),
  listed('workout-log', 'Workout log', 'home', 'ledger'),
  listed('car-costs', 'Car costs', 'home', 'ledger'),
  listed('attendance', 'Attendance register', 'school', 'tracker'),
  listed('revision-planner', 'Revision planner', 'school', 'tracker'),
  listed('guest-list', 'Guest list', 'events', 'tracker'),
  listed('wedding-budget', 'Wedding budget', 'events', 'summary'),
  listed('volunteer-rota', 'Volunteer rota', 'events', 'planner'),
  listed('league-table', 'League table', 'clubs', 'ledger'),
  listed('members', 'Members', 'clubs', 'ledger'),
];
