/**
 * The calls of a session that the journal writes down: what is true of each, and a call as a line that JSON carries exactly
 * or not at all. The journal, Redo, the recording of a macro and working by hand all go by this table. Its names stand in
 * journals on people's disks.
 */
import { isRecord } from '../../xlsx/rail/samevalue.ts';
import type { Session } from './index.ts';
import type { CallLine, Given, Made, SessionState } from './types.ts';

type Members = Omit<Session, keyof SessionState>;

/** The members that answer as a change does. A new one without a row in `CALLS` does not compile. */
type Answering = {
  [Name in keyof Members]: Members[Name] extends (...given: never) => infer Answer
    ? [Extract<Answer, Made>] extends [never]
      ? never
      : Name
    : never;
}[keyof Members];

type Stepping = 'undo' | 'undoAll' | 'redo';

/** The members that put a change on the list. The end of a recording does so through another of them. */
export type ChangeName = Exclude<Answering, Stepping | 'stopRecording'>;

export type CallName = ChangeName | Stepping | 'workOutNow' | 'copy' | 'endCopy' | 'viewPlace';

/** What a change's arguments name that may stand elsewhere, or be called otherwise, when it is made again. */
type Named = {
  /** Where among them a sheet is named by its tab. */
  readonly tabs: readonly Path[];
  /** Whether the second names a thing of that sheet. */
  readonly thing: boolean;
};

type ChangeFacts<Name extends ChangeName> = {
  readonly makes: 'change';
  readonly names: Named;
  /** Whether its arguments name cells, rows or columns: it is not made again where these may have moved. */
  readonly cells: boolean | ((...given: Parameters<Session[Name]>) => boolean);
  /** For one that moves cells about in ways that answers held by hand cannot follow, how its refusal begins. */
  readonly scatters: string | null;
  /** Whether a line of a macro can do the same, so that it is recorded. */
  readonly macro: boolean;
};

type Path = readonly (number | string)[];

/** What a call does to the changes: puts one on the list, takes some back, makes one again; or it is no change. */
type OtherFacts = {
  /** `screen` alters what cells show and `nothing` not even that. */
  readonly makes: 'undo' | 'redo' | 'screen' | 'nothing';
};

const SHEET: Named = { tabs: [[0]], thing: false };
const THING: Named = { tabs: [[0]], thing: true };
const BOOK: Named = { tabs: [], thing: false };

/** Whether one of some members says anything: an area taken away names no cells. */
const says = (given: unknown, ...members: readonly string[]): boolean =>
  isRecord(given) && members.some(name => isSaid(given[name]));

const isSaid = (value: unknown): boolean =>
  isRecord(value) ? Object.values(value).some(isSaid) : value !== undefined && value !== null && value !== '';

export const CALLS: { readonly [Name in CallName]: Name extends ChangeName ? ChangeFacts<Name> : OtherFacts } = {
  type: { makes: 'change', names: SHEET, cells: true, scatters: null, macro: true },
  format: { makes: 'change', names: SHEET, cells: true, scatters: null, macro: true },
  clear: { makes: 'change', names: SHEET, cells: true, scatters: null, macro: true },
  formatMany: { makes: 'change', names: SHEET, cells: true, scatters: null, macro: false },
  decimals: { makes: 'change', names: SHEET, cells: true, scatters: null, macro: false },
  clearLooks: { makes: 'change', names: SHEET, cells: true, scatters: null, macro: false },
  copyLook: { makes: 'change', names: { tabs: [[0], [2]], thing: false }, cells: true, scatters: null, macro: false },
  join: { makes: 'change', names: SHEET, cells: true, scatters: null, macro: false },
  separate: { makes: 'change', names: SHEET, cells: true, scatters: null, macro: false },
  paste: { makes: 'change', names: SHEET, cells: true, scatters: null, macro: false },
  fill: { makes: 'change', names: SHEET, cells: true, scatters: null, macro: false },
  autofill: { makes: 'change', names: SHEET, cells: true, scatters: null, macro: false },
  drag: { makes: 'change', names: SHEET, cells: true, scatters: null, macro: false },
  splitText: { makes: 'change', names: SHEET, cells: true, scatters: null, macro: false },
  link: { makes: 'change', names: SHEET, cells: true, scatters: null, macro: false },
  unlink: { makes: 'change', names: SHEET, cells: true, scatters: null, macro: false },
  ticks: { makes: 'change', names: SHEET, cells: true, scatters: null, macro: false },
  books: { makes: 'change', names: SHEET, cells: true, scatters: null, macro: false },

  width: { makes: 'change', names: SHEET, cells: true, scatters: null, macro: true },
  fitCols: { makes: 'change', names: SHEET, cells: true, scatters: null, macro: false },
  rows: { makes: 'change', names: SHEET, cells: true, scatters: null, macro: false },
  cols: { makes: 'change', names: SHEET, cells: true, scatters: null, macro: false },
  shiftLines: { makes: 'change', names: SHEET, cells: true, scatters: null, macro: false },
  outline: {
    makes: 'change',
    names: SHEET,
    cells: (_, range, { how }) => range !== null || how === 'open' || how === 'close',
    scatters: null,
    macro: false,
  },

  sort: { makes: 'change', names: SHEET, cells: true, scatters: 'A sort', macro: false },
  quickSort: { makes: 'change', names: SHEET, cells: true, scatters: 'A sort', macro: false },
  removeRepeats: { makes: 'change', names: SHEET, cells: true, scatters: 'Removing repeats', macro: false },
  subtotals: { makes: 'change', names: SHEET, cells: true, scatters: 'Putting in totals', macro: false },
  removeSubtotals: { makes: 'change', names: SHEET, cells: true, scatters: 'Taking totals away', macro: false },
  siftButtons: { makes: 'change', names: SHEET, cells: true, scatters: null, macro: false },
  siftColumn: { makes: 'change', names: SHEET, cells: true, scatters: null, macro: false },
  siftClear: { makes: 'change', names: SHEET, cells: true, scatters: null, macro: false },
  setEntryRule: { makes: 'change', names: SHEET, cells: true, scatters: null, macro: false },
  makeSummary: { makes: 'change', names: SHEET, cells: true, scatters: null, macro: false },
  whatIfTable: { makes: 'change', names: SHEET, cells: true, scatters: null, macro: false },
  keepCase: { makes: 'change', names: SHEET, cells: true, scatters: null, macro: false },
  removeCase: { makes: 'change', names: SHEET, cells: false, scatters: null, macro: false },
  showCase: { makes: 'change', names: SHEET, cells: false, scatters: null, macro: false },

  note: { makes: 'change', names: SHEET, cells: true, scatters: null, macro: false },
  unnote: { makes: 'change', names: SHEET, cells: true, scatters: null, macro: false },
  comment: { makes: 'change', names: SHEET, cells: true, scatters: null, macro: false },
  commentEdit: { makes: 'change', names: SHEET, cells: true, scatters: null, macro: false },
  commentDelete: { makes: 'change', names: SHEET, cells: true, scatters: null, macro: false },
  commentResolve: { makes: 'change', names: SHEET, cells: true, scatters: null, macro: false },
  picture: { makes: 'change', names: SHEET, cells: true, scatters: null, macro: false },
  shape: { makes: 'change', names: SHEET, cells: true, scatters: null, macro: false },
  wordBox: { makes: 'change', names: SHEET, cells: true, scatters: null, macro: false },
  makeChart: { makes: 'change', names: SHEET, cells: true, scatters: null, macro: false },
  thingPlace: { makes: 'change', names: THING, cells: true, scatters: null, macro: false },
  thingWords: { makes: 'change', names: THING, cells: false, scatters: null, macro: false },
  thingFill: { makes: 'change', names: THING, cells: false, scatters: null, macro: false },
  thingRemove: { makes: 'change', names: THING, cells: false, scatters: null, macro: false },

  addSheet: { makes: 'change', names: SHEET, cells: false, scatters: null, macro: false },
  copySheet: {
    makes: 'change',
    names: { tabs: [[0], [1, 'after']], thing: false },
    cells: false,
    scatters: null,
    macro: false,
  },
  moveSheet: { makes: 'change', names: SHEET, cells: false, scatters: null, macro: false },
  renameSheet: { makes: 'change', names: SHEET, cells: false, scatters: null, macro: false },
  deleteSheet: { makes: 'change', names: SHEET, cells: false, scatters: null, macro: false },
  sheetState: { makes: 'change', names: SHEET, cells: false, scatters: null, macro: false },
  lockSheet: { makes: 'change', names: SHEET, cells: false, scatters: null, macro: false },
  unlockSheet: { makes: 'change', names: SHEET, cells: false, scatters: null, macro: false },
  view: {
    makes: 'change',
    names: SHEET,
    cells: (_, change) => says(change, 'pin', 'unpin', 'split', 'unsplit'),
    scatters: null,
    macro: false,
  },
  setPaper: {
    makes: 'change',
    names: SHEET,
    cells: (_, changes) => says(changes, 'area', 'titles'),
    scatters: null,
    macro: false,
  },
  pageBreak: { makes: 'change', names: SHEET, cells: (_, _ref, how) => how !== 'clear', scatters: null, macro: false },

  setDetails: { makes: 'change', names: BOOK, cells: false, scatters: null, macro: false },
  setName: { makes: 'change', names: BOOK, cells: true, scatters: null, macro: false },
  removeName: { makes: 'change', names: BOOK, cells: false, scatters: null, macro: false },
  setCalcMode: { makes: 'change', names: BOOK, cells: false, scatters: null, macro: false },
  toToday: { makes: 'change', names: BOOK, cells: false, scatters: null, macro: false },
  lockBook: { makes: 'change', names: BOOK, cells: false, scatters: null, macro: false },
  unlockBook: { makes: 'change', names: BOOK, cells: false, scatters: null, macro: false },
  runMacro: {
    makes: 'change',
    names: { tabs: [[1, 'sheet']], thing: false },
    cells: true,
    scatters: null,
    macro: false,
  },
  changeCode: { makes: 'change', names: BOOK, cells: false, scatters: null, macro: false },

  undo: { makes: 'undo' },
  undoAll: { makes: 'undo' },
  redo: { makes: 'redo' },
  workOutNow: { makes: 'screen' },
  copy: { makes: 'nothing' },
  endCopy: { makes: 'nothing' },
  viewPlace: { makes: 'nothing' },
};

export const CALL_NAMES = Object.keys(CALLS) as readonly CallName[];

export const isChange = (name: CallName): name is ChangeName => CALLS[name].makes === 'change';

/** Whether a change as it was asked for names cells, rows or columns. */
export function namesCells<Name extends ChangeName>(name: Name, given: readonly unknown[]): boolean {
  const { cells } = CALLS[name] as ChangeFacts<Name>;
  return typeof cells === 'boolean' ? cells : cells(...(given as Parameters<Session[Name]>));
}

type Makes = (ChangeFacts<ChangeName> | OtherFacts)['makes'];

const MAKES: ReadonlyMap<unknown, Makes> = new Map(CALL_NAMES.map(name => [name, CALLS[name].makes]));

/** What a call makes, by a name that may come from a file; null for no call. */
export const madeBy = (name: unknown): Makes | null => MAKES.get(name) ?? null;

/** Throws where a change was made outside these calls: no journal, no Redo and no working by hand would know of it. */
export function mustBeListed({ calling }: SessionState): void {
  const makes = madeBy(calling);
  if (makes === 'change' || makes === 'undo' || makes === 'redo') return;
  const made = calling === null ? 'a member that is on no list' : `"${calling}"`;
  throw new Error(`session: a change was made by ${made}. Give it a row in CALLS, or no crash brings it back`);
}

// ---- Values as JSON carries them ------------------------------------------------------------------------------------------

/** Whether JSON brings a value back as it is. Asked of the value itself: a picture's bytes travel as one long text. */
function travels(value: unknown): boolean {
  if (typeof value === 'string' || typeof value === 'boolean' || value === null) return true;
  if (typeof value === 'number') return Number.isFinite(value) && !Object.is(value, -0);
  if (Array.isArray(value)) return Array.from(value).every(travels);
  return isRecord(value) && Object.values(value).every(held => held === undefined || travels(held));
}

/** A call as a journal line; null when JSON would not bring its arguments back as they are. */
export function lineOf(call: CallName, given: readonly unknown[]): CallLine | null {
  const last = given.findLastIndex(argument => argument !== undefined);
  const args = given.slice(0, last + 1);
  const unset = args.flatMap((argument, at) => (argument === undefined ? at : []));
  if (!args.every(argument => argument === undefined || travels(argument))) return null;
  return { call, args, ...(unset.length > 0 ? { unset } : {}) };
}

/** A line's arguments, ready to be given again; null for what is no call of the session's. */
export function argsOf(line: unknown): unknown[] | null {
  if (!isRecord(line) || madeBy(line.call) === null || !Array.isArray(line.args)) return null;
  const args = [...line.args];
  for (const at of Array.isArray(line.unset) ? line.unset : []) {
    if (Number.isInteger(at) && at >= 0 && at < args.length) args[at] = undefined;
  }
  return args;
}

// ---- What a call takes from outside -------------------------------------------------------------------------------------------

/** A new id, or the time, for the change under way: the one it was made with when it is made again. */
export function fromOutside<Value extends Given>({ outside }: SessionState, make: () => Value): Value {
  const supplied = outside.supplied.shift();
  const made = make();
  const value = typeof supplied === typeof made ? (supplied as Value) : made;
  outside.taken.push(value);
  return value;
}

/** Makes a call with what it took in the first time. */
export function supplied<Answer>({ outside }: SessionState, values: readonly Given[], run: () => Answer): Answer {
  outside.supplied.push(...values);
  try {
    return run();
  } finally {
    outside.supplied.length = 0;
  }
}
