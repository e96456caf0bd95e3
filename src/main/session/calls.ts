/**
 * The changes of a session as calls: their names, and a call as a line that JSON carries exactly or not at all. The
 * journal, Redo and working by hand all stand round these names.
 */
import { isRecord } from '../../xlsx/rail/samevalue.ts';
import type { CallLine, Given, SessionState } from './types.ts';

/** Every member that puts a change on the list. */
export const CHANGE_CALLS: readonly string[] = [
  ...['type', 'format', 'clear', 'width', 'renameSheet', 'addSheet', 'copySheet', 'moveSheet', 'deleteSheet'],
  ...['shiftLines', 'paste', 'fill', 'autofill', 'drag', 'copyLook', 'clearLooks', 'join', 'separate', 'rows', 'cols'],
  ...['fitCols', 'sheetState', 'formatMany', 'decimals', 'sort', 'quickSort', 'siftButtons', 'siftColumn', 'siftClear'],
  ...['setEntryRule', 'removeRepeats', 'splitText', 'outline', 'subtotals', 'removeSubtotals', 'view', 'setDetails'],
  ...['setPaper', 'pageBreak', 'books', 'setName', 'removeName', 'setCalcMode', 'whatIfTable', 'keepCase'],
  ...['removeCase', 'showCase', 'link', 'unlink', 'note', 'unnote', 'comment', 'commentEdit', 'commentDelete'],
  ...['commentResolve', 'picture', 'shape', 'wordBox', 'thingPlace', 'thingWords', 'thingFill', 'thingRemove', 'ticks'],
  ...['makeChart', 'makeSummary', 'lockSheet', 'unlockSheet', 'lockBook', 'unlockBook', 'runMacro', 'changeCode'],
];

/** Every member that the journal writes down. */
export const RECORDED_CALLS: readonly string[] = [
  ...CHANGE_CALLS,
  ...['undo', 'undoAll', 'redo', 'copy', 'endCopy', 'viewPlace', 'workOutNow'],
];

const RECORDED: ReadonlySet<unknown> = new Set(RECORDED_CALLS);

/** The calls that may change what stands. */
const CHANGING: ReadonlySet<string | null> = new Set([...CHANGE_CALLS, 'undo', 'undoAll', 'redo']);

/** Throws where a change was made outside these calls: no journal, no Redo and no working by hand would know of it. */
export function mustBeListed({ calling }: SessionState): void {
  if (CHANGING.has(calling)) return;
  const made = calling === null ? 'a member that is on no list' : `"${calling}"`;
  throw new Error(`session: a change was made by ${made}. Name it in CHANGE_CALLS, or no crash brings it back`);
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
export function lineOf(call: string, given: readonly unknown[]): CallLine | null {
  const last = given.findLastIndex(argument => argument !== undefined);
  const args = given.slice(0, last + 1);
  const unset = args.flatMap((argument, at) => (argument === undefined ? at : []));
  if (!args.every(argument => argument === undefined || travels(argument))) return null;
  return { call, args, ...(unset.length > 0 ? { unset } : {}) };
}

/** A line's arguments, ready to be given again; null for what is no call of the session's. */
export function argsOf(line: unknown): unknown[] | null {
  if (!isRecord(line) || !RECORDED.has(line.call) || !Array.isArray(line.args)) return null;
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
