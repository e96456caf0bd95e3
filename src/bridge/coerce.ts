/**
 * How a value the page hands over becomes one that may cross. Each rule takes anything at all and answers plain text, a
 * number, true, false, null or plain records of these, so that a getter or an object that turns itself into text is
 * flattened on the page's side. No rule refuses: what means nothing becomes the rule's default, and the main process
 * answers that default in a sentence.
 */
import type { Nameable } from './types.ts';

export type Coercion<Crossed = unknown> = (value: unknown) => Crossed;

/** The rule of a handle, with what it names. */
export type HandleRule<Crossed = unknown, What extends Nameable = Nameable> = Coercion<Crossed> & {
  readonly names: What;
  /** Whether null may be sent, for none. */
  readonly orNull: boolean;
};

const naming = <Crossed, What extends Nameable>(
  names: What,
  rule: Coercion<Crossed>,
  orNull = false,
): HandleRule<Crossed, What> => Object.assign((value: unknown) => rule(value), { names, orNull });

/** A value whose conversion itself fails (a symbol, an object without a text) gives no number. */
function numberOf(value: unknown): number {
  try {
    return Number(value);
  } catch {
    return Number.NaN;
  }
}

function textOf(value: unknown): string {
  try {
    return String(value);
  } catch {
    return '';
  }
}

export const numberOr0: Coercion<number> = value => numberOf(value) || 0;

export const numberOr1: Coercion<number> = value => numberOf(value) || 1;

export const wholeOr0: Coercion<number> = value => Math.trunc(numberOf(value)) || 0;

export const text: Coercion<string> = value => (value ? textOf(value) : '');

/** As `text`, but 0 and false are words too: only a missing value is the empty text. */
export const textKept0: Coercion<string> = value => (value === null || value === undefined ? '' : textOf(value));

/** The first `most` UTF-16 code units. */
export const cut =
  (rule: Coercion<string>, most: number): Coercion<string> =>
  value =>
    rule(value).slice(0, most);

export const textOr =
  (otherwise: string): Coercion<string> =>
  value =>
    text(value) || otherwise;

export const yesNo: Coercion<boolean> = value => Boolean(value);

export const trueOnly: Coercion<boolean> = value => value === true;

export const nullOr =
  <Crossed>(rule: Coercion<Crossed>): Coercion<Crossed | null> =>
  value =>
    value === null ? null : rule(value);

/** The first word only when the value is exactly it, else the other. */
export const either =
  <const First, const Other>(first: First, other: Other): Coercion<First | Other> =>
  value =>
    value === first ? first : other;

/** A deep copy of what JSON carries; null for what it cannot. */
export const flat: Coercion = value => {
  try {
    return JSON.parse(JSON.stringify(value ?? null)) as unknown;
  } catch {
    return null;
  }
};

const member = (value: unknown, name: string | number): unknown => {
  try {
    return (value as Record<string | number, unknown> | null | undefined)?.[name];
  } catch {
    return undefined;
  }
};

/** Which typefaces the page has: every member of a record as true or false. */
export const fontsFound: Coercion<Readonly<Record<string, boolean>>> = value => {
  if (typeof value !== 'object' || value === null || Array.isArray(value)) return {};
  return Object.fromEntries(Object.keys(value).map(name => [name, member(value, name) === true]));
};

export const rowsChange: Coercion = value => {
  const height = member(value, 'height');
  const hidden = member(value, 'hidden');
  return {
    ...(typeof height === 'number' ? { height } : {}),
    ...(member(value, 'fit') === true ? { fit: true } : {}),
    ...(typeof hidden === 'boolean' ? { hidden } : {}),
  };
};

/** The most properties set at once; what comes after them is lost. */
export const FORMAT_PAIRS = 40;

export const formatPairs: Coercion = value =>
  Array.isArray(value) ? value.slice(0, FORMAT_PAIRS).map(pair => [text(member(pair, 0)), flat(member(pair, 1))]) : [];

export const formatValue: Coercion<boolean | number | string> = value =>
  typeof value === 'boolean' || typeof value === 'number' ? value : textKept0(value);

/** What typing may carry besides its text: the block an array formula is entered over, or whose cells all take it. */
export const typingOptions: Coercion = value => {
  const [array, all] = [member(value, 'array'), member(value, 'all')];
  return array ? { array: text(array) } : all ? { all: text(all) } : null;
};

/** The tab a new sheet goes after; -1, before the first, for what is no whole number. */
export const afterTab: Coercion<number> = value => {
  const after = numberOf(value);
  return Number.isInteger(after) ? after : -1;
};

export const onOffOrToggle: Coercion<boolean | null> = value => (typeof value === 'boolean' ? value : null);

export const book = naming('book', numberOr0);
export const sheet = naming('sheet', numberOr0);
export const cell = naming('cell', text);
export const block = naming('block', text);

export const blockOrNull = naming('block', value => (value ? textOf(value) : null), true);
