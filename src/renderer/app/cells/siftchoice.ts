/** What a sift's menu offers and what it asks for: words on one side, the sift as the main process takes it on the other. */
import { decimalPoint, figureTyped, readTwoWays } from '../../../bridge/figures.ts';
import type { SiftChoice, SiftMenuView } from '../../../bridge/types.ts';

type Sent = { readonly op: string; readonly before?: '*'; readonly after?: '*' } | SiftChoice;

const top = (isTop: boolean, percent: boolean): SiftChoice => ({ kind: 'top', top: isTop, percent, val: 10 });

/** In the order they are offered; a second condition has the first ten. */
export const SIFT_CONDITIONS: readonly (readonly [key: string, words: string, sent: Sent])[] = [
  ['equal', 'is', { op: 'equal' }],
  ['notEqual', 'is not', { op: 'notEqual' }],
  ['greaterThan', 'is more than', { op: 'greaterThan' }],
  ['greaterThanOrEqual', 'is at least', { op: 'greaterThanOrEqual' }],
  ['lessThan', 'is less than', { op: 'lessThan' }],
  ['lessThanOrEqual', 'is at most', { op: 'lessThanOrEqual' }],
  ['begins', 'begins with', { op: 'equal', after: '*' }],
  ['ends', 'ends with', { op: 'equal', before: '*' }],
  ['contains', 'has in it', { op: 'equal', before: '*', after: '*' }],
  ['notContains', 'does not have in it', { op: 'notEqual', before: '*', after: '*' }],
  ['top', 'is among the top', top(true, false)],
  ['bottom', 'is among the bottom', top(false, false)],
  ['topPercent', 'is in the top per cent', top(true, true)],
  ['bottomPercent', 'is in the bottom per cent', top(false, true)],
  ['above', 'is above the average', { kind: 'average', above: true }],
  ['below', 'is below the average', { kind: 'average', above: false }],
];

export const SECOND = SIFT_CONDITIONS.slice(0, 10);

/** The boxes of the menu's conditions. */
type Conditions = {
  readonly op: string;
  readonly val: string;
  readonly and: boolean;
  readonly op2: string;
  readonly val2: string;
};

const NOTHING: Conditions = { op: '', val: '', and: true, op2: '', val2: '' };

function conditionOf(key: string, typed: string): { readonly op: string; readonly val: string } {
  const sent = SIFT_CONDITIONS.find(one => one[0] === key)?.[2];
  if (!sent || !('op' in sent)) return { op: 'equal', val: typed };
  return { op: sent.op, val: `${sent.before ?? ''}${typed}${sent.after ?? ''}` };
}

const isPlain = (val: string): boolean => !/(?:^|[^~])[*?]/.test(val);

/** A condition as the boxes say it: "*ab*" is "has in it" ab. */
function boxesOf({ op, val }: { readonly op: string; readonly val: string }): readonly [key: string, typed: string] {
  const found = [...SECOND].reverse().find(([, , sent]) => {
    if (!('op' in sent) || sent.op !== op) return false;
    const { before = '', after = '' } = sent;
    const inner = val.slice(before.length, val.length - after.length);
    return val.length > before.length + after.length && val.startsWith(before) && val.endsWith(after) && isPlain(inner);
  });
  const sent = found?.[2];
  if (!found || !sent || !('op' in sent)) return [op, val];
  return [found[0], val.slice(sent.before?.length ?? 0, val.length - (sent.after?.length ?? 0))];
}

/** What the boxes begin with: the condition that the column has, so that OK keeps it. */
export function conditionsOf(current: SiftMenuView['current']): Conditions {
  switch (current?.kind) {
    case 'custom': {
      const [first, second] = current.conditions.map(boxesOf);
      const [op, val] = first ?? ['', ''];
      const [op2, val2] = second ?? ['', ''];
      return { op, val, and: second === undefined || current.and, op2, val2 };
    }
    case 'top': {
      const key = `${current.top ? 'top' : 'bottom'}${current.percent ? 'Percent' : ''}`;
      return { ...NOTHING, op: key, val: String(current.val) };
    }
    case 'average':
      return { ...NOTHING, op: current.above ? 'above' : 'below' };
    default:
      return NOTHING;
  }
}

/**
 * What the conditions ask of a column, or the sentence that says what is missing. `ownComma`: decimals have a comma at this
 * computer.
 */
export function choiceOf(
  { op, val, and, op2, val2 }: Conditions,
  { kind, current }: Pick<SiftMenuView, 'kind' | 'current'>,
  ownComma = false,
): SiftChoice | string {
  const sent = SIFT_CONDITIONS.find(([key]) => key === op)?.[2];
  const typed = val.trim();
  if (sent && 'kind' in sent) {
    if (sent.kind !== 'top') return sent;
    return { ...sent, val: figureTyped(typed) || sent.val };
  }
  if (typed === '') return 'Give what to compare with.';
  // No cell is more or less than a figure that is none here, and none of a column of figures is it: every row would go.
  const compares = kind === 'numbers' ? /Than|^equal$|^notEqual$/ : /Than/;
  const stood = conditionsOf(current);
  for (const [one, text] of [
    [op, typed],
    [op2, val2],
  ] as const) {
    // What stood already was nobody's typing.
    const isTyped = text !== stood.val && text !== stood.val2;
    const says = compares.test(one) ? (decimalPoint(text) ?? (ownComma && isTyped ? readTwoWays(text) : null)) : null;
    if (says) return says;
  }
  const first = conditionOf(op, typed);
  if (op2 === '') return { kind: 'custom', and: true, conditions: [first] };
  if (val2.trim() === '') return 'Give what to compare the second time with.';
  return { kind: 'custom', and, conditions: [first, conditionOf(op2, val2.trim())] };
}

// ---- The values ---------------------------------------------------------------------------------------------------------------

/** Which values are ticked, by their place in the list, and whether the rows with empty cells are. */
export type Ticked = { readonly items: Set<number>; blank: boolean };

export function tickedOf({ items, current }: SiftMenuView): Ticked {
  const every = items.map((_, at) => at);
  if (current?.kind !== 'values') return { items: new Set(every), blank: true };
  const values = new Set(current.values.map(value => value.toLowerCase()));
  const covers = ({ text, date }: SiftMenuView['items'][number]): boolean =>
    values.has(text.toLowerCase()) ||
    (date !== undefined &&
      current.dates.some(
        ({ year, month, day, group }) =>
          year === date.y && (group === 'year' || (month === date.m && (group === 'month' || day === date.d))),
      ));
  return { items: new Set(every.filter(at => covers(items[at]!))), blank: current.blank };
}

/** The values ticked as a sift: null for every one of them. A column without empty cells has no tick for them. */
export function valuesOf({ items, blanks }: SiftMenuView, ticked: Ticked): SiftChoice | string | null {
  if (ticked.items.size === items.length && (ticked.blank || !blanks)) return null;
  if (ticked.items.size === 0 && !(ticked.blank && blanks)) return 'Tick at least one value to keep, or Cancel.';
  const chosen = items.filter((_, at) => ticked.items.has(at));
  return {
    kind: 'values',
    values: chosen.flatMap(({ text, date }) => (date ? [] : text)),
    dates: chosen.flatMap(({ date }) => (date ? { year: date.y, month: date.m, day: date.d, group: 'day' } : [])),
    blank: blanks && ticked.blank,
  };
}
