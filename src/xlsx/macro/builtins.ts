/** The functions of VBA's own that macros may call, by their names in lower case. */
import { Budget } from './budget.ts';
import type { MacroValue, NumberKind } from './types.ts';
import {
  asKind,
  badCall,
  EMPTY,
  even,
  isNum,
  NOTHING,
  NotDone,
  num,
  plain,
  pointedNumber,
  toBool,
  toNum,
  toStr,
  wordsAsNumber,
} from './values.ts';

/** A value; none for a place left empty in a call that is a statement, which reads as nothing of any kind. */
type Given = MacroValue | undefined;

type Builtin = (values: readonly Given[], budget?: Budget) => MacroValue;

type Work = (values: readonly MacroValue[], budget: Budget) => MacroValue;

/** The value is a whole number: a length, a start, a code. */
const long = (value: MacroValue): number => asKind(toNum(value).v, 'Long').v;

/** A number changed within its own kind. */
const within = (value: MacroValue, change: (v: number) => number): MacroValue => {
  const { v, vt } = toNum(value);
  const changed = change(v) + 0;
  return vt === 'Double' ? num(changed) : asKind(changed, vt);
};

const asNumber =
  (kind: NumberKind): Work =>
  values =>
    asKind(toNum(values[0]!).v, kind);

/**
 * Letters changed one for one, as the system's own mapping does it: "ß" has no capital, and a sigma stays one whatever
 * follows it.
 */
function inCase(text: string, change: (text: string) => string, budget: Budget): string {
  const changed = change(text);
  if (changed.length === text.length && !text.includes('Σ')) return changed;
  budget.pieces(text.length);
  return Array.from(text, char => {
    const one = change(char);
    return one.length === char.length ? one : char;
  }).join('');
}

function take(text: string, start: number, length = text.length): string {
  if (start < 1 || length < 0) throw badCall();
  return text.slice(start - 1, start - 1 + length);
}

/** Pays for looking for words: in the worst case each place of the text is compared with all of them. */
function search(text: string, sought: string, budget: Budget): void {
  if (text.length > 0) budget.spend('texts', text.length * Math.ceil((sought.length + 1) / 8));
}

function replaced(text: string, sought: string, by: string, budget: Budget): string {
  if (sought === '') return text;
  search(text, sought, budget);
  let found = 0;
  for (let at = text.indexOf(sought); at >= 0; at = text.indexOf(sought, at + sought.length)) found++;
  budget.make(text.length + found * (by.length - sought.length));
  return found === 0 ? text : text.split(sought).join(by);
}

/** What may be a number in another way of writing one: with a sign for money, a percent sign, brackets. */
const MAYBE_NUMBER = /^(?=.*\p{Nd})[\p{Nd}\p{Zs}\p{Sc}\t.,'’()+\-%]+$|^\s*[+-]?&[ho]?[0-9a-f]+&?\s*$/iu;

function isNumeric(given: MacroValue): boolean {
  const value = plain(given);
  if (typeof value !== 'string') return typeof value === 'boolean' || value === EMPTY || isNum(value);
  if (wordsAsNumber(value) !== null) return true;
  if (!MAYBE_NUMBER.test(value)) return false;
  throw new NotDone('telling whether words written this way are a number is not run by this app yet');
}

function numberAtStart(words: string): number {
  const text = words.replace(/[ \t\r\n]/g, '');
  const based = /^&(?:h([0-9a-f]+)|o([0-7]+))/i.exec(text);
  if (based) {
    const v = based[1] === undefined ? Number.parseInt(based[2]!, 8) : Number.parseInt(based[1], 16);
    if (v > 0x7fff) throw new NotDone('Val of a hexadecimal number this large is not run by this app yet');
    return v;
  }
  const found = /^[+-]?(?:[0-9]+\.?[0-9]*|\.[0-9]+)(?:[ed][+-]?[0-9]+)?/i.exec(text);
  return found === null ? 0 : pointedNumber(found[0])! + 0;
}

/** Each with the name its refusals use and how many values it takes. */
const FUNCTIONS: readonly (readonly [name: string, counts: readonly number[], work: Work])[] = [
  ['Len', [1], ([text]) => num(toStr(text!).length, 'Long')],
  ['Left', [2], ([text, count]) => take(toStr(text!), 1, long(count!))],
  [
    'Right',
    [2],
    ([text, count]) => {
      const [words, length] = [toStr(text!), long(count!)];
      if (length < 0) throw badCall();
      return length === 0 ? '' : words.slice(-length);
    },
  ],
  [
    'Mid',
    [2, 3],
    ([text, start, count]) => take(toStr(text!), long(start!), count === undefined ? undefined : long(count)),
  ],
  ['UCase', [1], ([text], budget) => inCase(toStr(text!), words => words.toUpperCase(), budget)],
  ['LCase', [1], ([text], budget) => inCase(toStr(text!), words => words.toLowerCase(), budget)],
  ['Trim', [1], ([text]) => withoutEnd(withoutStart(toStr(text!)))],
  ['LTrim', [1], ([text]) => withoutStart(toStr(text!))],
  ['RTrim', [1], ([text]) => withoutEnd(toStr(text!))],
  [
    'InStr',
    [2, 3],
    (values, budget) => {
      const start = values.length === 3 ? long(values[0]!) : 1;
      const [text, sought] = values.slice(-2).map(toStr) as [string, string];
      if (start < 1) throw badCall();
      if (start > text.length) return num(0, 'Long');
      search(text, sought, budget);
      return num(text.indexOf(sought, start - 1) + 1, 'Long');
    },
  ],
  ['Replace', [3], ([text, sought, by], budget) => replaced(toStr(text!), toStr(sought!), toStr(by!), budget)],
  ['CStr', [1], ([value]) => toStr(value!)],
  ['CInt', [1], asNumber('Integer')],
  ['CLng', [1], asNumber('Long')],
  ['CDbl', [1], asNumber('Double')],
  ['CBool', [1], ([value]) => toBool(value!)],
  ['Int', [1], ([value]) => within(value!, Math.floor)],
  ['Fix', [1], ([value]) => within(value!, Math.trunc)],
  ['Abs', [1], ([value]) => within(value!, Math.abs)],
  [
    'Sqr',
    [1],
    ([value]) => {
      const { v } = toNum(value!);
      if (v < 0) throw badCall();
      return num(Math.sqrt(v));
    },
  ],
  ['Round', [1], ([value]) => within(value!, even)],
  ['IsEmpty', [1], ([value]) => plain(value!) === EMPTY],
  ['IsNumeric', [1], ([value]) => isNumeric(value!)],
  [
    'Chr',
    [1],
    ([value]) => {
      const code = long(value!);
      if (code < 0 || code > 127) {
        throw new NotDone("Chr of a code beyond 127 (this computer's code page) is not run by this app yet");
      }
      return String.fromCharCode(code);
    },
  ],
  [
    'Asc',
    [1],
    ([value]) => {
      const text = toStr(value!);
      if (text === '') throw badCall();
      const code = text.charCodeAt(0);
      if (code > 127) {
        throw new NotDone("Asc of a letter beyond 127 (this computer's code page) is not run by this app yet");
      }
      return num(code, 'Integer');
    },
  ],
  [
    'Space',
    [1],
    ([value], budget) => {
      const count = long(value!);
      if (count < 0) throw badCall();
      budget.make(count);
      return ' '.repeat(count);
    },
  ],
  [
    'StrReverse',
    [1],
    ([text], budget) => {
      const words = toStr(text!);
      budget.pieces(words.length);
      return Array.from(words).reverse().join('');
    },
  ],
  ['Val', [1], ([text]) => num(numberAtStart(toStr(text!)))],
  ['IIf', [3], ([asked, yes, no]) => (toBool(asked!) ? yes! : no!)],
];

// Not by patterns: one that looks for blanks at the end tries every run of them.
function withoutStart(text: string): string {
  let from = 0;
  while (text[from] === ' ') from++;
  return text.slice(from);
}

function withoutEnd(text: string): string {
  let to = text.length;
  while (text[to - 1] === ' ') to--;
  return text.slice(0, to);
}

const builtin = (name: string, counts: readonly number[], work: Work): Builtin => {
  return (values, budget = new Budget()) => {
    if (!counts.includes(values.length)) {
      const called = name === 'Round' ? 'Round to places' : name;
      throw new NotDone(`${called} given ${values.length} values is not run by this app yet`);
    }
    for (const value of values) budget.read(value);
    // What was left out of a statement's values has no kind that any function reads.
    return work(
      values.map(value => value ?? NOTHING),
      budget,
    );
  };
};

const WITH_SIGN = 'Left Right Mid UCase LCase Trim LTrim RTrim CStr Chr Space'.split(' ');

export const BUILTINS: ReadonlyMap<string, Builtin> = new Map(
  FUNCTIONS.flatMap(([name, counts, work]) => {
    const key = name.toLowerCase();
    const made = builtin(name, counts, work);
    return WITH_SIGN.includes(name) ? [[key, made] as const, [`${key}$`, made] as const] : [[key, made] as const];
  }),
);

/** Functions whose answer is a Variant; all others say what kind it is. */
export const ANSWER_VARIANTS: ReadonlySet<string> = new Set(
  'left right mid ucase lcase trim ltrim rtrim instr chr space int fix abs round iif'.split(' '),
);
