/**
 * The calls of a session that the journal writes down: what is true of each, and a call as a line that JSON carries exactly
 * or not at all. The journal, the recording of a macro and working by hand all go by this table. Its names stand in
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

type ChangeFacts = {
  readonly makes: 'change';
  /** For one that moves cells about in ways that answers held by hand cannot follow, how its refusal begins. */
  readonly scatters: string | null;
  /** Whether a line of a macro can do the same, so that it is recorded. */
  readonly macro: boolean;
};

/** What a call does to the changes: puts one on the list, takes some back, makes one again; or it is no change. */
type OtherFacts = {
  /** `screen` alters what cells show and `nothing` not even that. */
  readonly makes: 'undo' | 'redo' | 'screen' | 'nothing';
};

const CHANGE: ChangeFacts = { makes: 'change', scatters: null, macro: false };

export const CALLS: { readonly [Name in CallName]: Name extends ChangeName ? ChangeFacts : OtherFacts } = {
  type: { ...CHANGE, macro: true },
  format: { ...CHANGE, macro: true },
  clear: { ...CHANGE, macro: true },
  formatMany: CHANGE,
  decimals: CHANGE,
  clearLooks: CHANGE,
  copyLook: CHANGE,
  join: CHANGE,
  separate: CHANGE,
  paste: CHANGE,
  fill: CHANGE,
  autofill: CHANGE,
  drag: CHANGE,
  splitText: CHANGE,
  link: CHANGE,
  unlink: CHANGE,
  ticks: CHANGE,
  books: CHANGE,

  width: { ...CHANGE, macro: true },
  fitCols: CHANGE,
  rows: CHANGE,
  cols: CHANGE,
  shiftLines: CHANGE,
  outline: CHANGE,

  sort: { ...CHANGE, scatters: 'A sort' },
  quickSort: { ...CHANGE, scatters: 'A sort' },
  removeRepeats: { ...CHANGE, scatters: 'Removing repeats' },
  subtotals: { ...CHANGE, scatters: 'Putting in totals' },
  removeSubtotals: { ...CHANGE, scatters: 'Taking totals away' },
  siftButtons: CHANGE,
  siftColumn: CHANGE,
  siftClear: CHANGE,
  setEntryRule: CHANGE,
  makeSummary: CHANGE,
  whatIfTable: CHANGE,
  keepCase: CHANGE,
  removeCase: CHANGE,
  showCase: CHANGE,

  note: CHANGE,
  unnote: CHANGE,
  comment: CHANGE,
  commentEdit: CHANGE,
  commentDelete: CHANGE,
  commentResolve: CHANGE,
  picture: CHANGE,
  shape: CHANGE,
  wordBox: CHANGE,
  makeChart: CHANGE,
  thingPlace: CHANGE,
  thingWords: CHANGE,
  thingFill: CHANGE,
  thingRemove: CHANGE,

  addSheet: CHANGE,
  copySheet: CHANGE,
  moveSheet: CHANGE,
  renameSheet: CHANGE,
  deleteSheet: CHANGE,
  sheetState: CHANGE,
  lockSheet: CHANGE,
  unlockSheet: CHANGE,
  view: CHANGE,
  setPaper: CHANGE,
  pageBreak: CHANGE,

  setDetails: CHANGE,
  setName: CHANGE,
  removeName: CHANGE,
  setCalcMode: CHANGE,
  toToday: CHANGE,
  lockBook: CHANGE,
  unlockBook: CHANGE,
  runMacro: CHANGE,
  changeCode: CHANGE,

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

type Makes = (ChangeFacts | OtherFacts)['makes'];

const MAKES: ReadonlyMap<unknown, Makes> = new Map(CALL_NAMES.map(name => [name, CALLS[name].makes]));

/** What a call makes, by a name that may come from a file; null for no call. */
export const madeBy = (name: unknown): Makes | null => MAKES.get(name) ?? null;

/** Throws where a change was made outside these calls: no journal and no working by hand would know of it. */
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
