/**
 * Entry rules (Excel's data validation): what a sheet's cells take. Read from a sheet's text, held against an entry,
 * taken out of a block, and written as Excel writes them.
 *
 * An attribute that a rule lacks has the file format's default: a rule that does not say it alerts takes anything.
 */

import { p15 } from '../formula/coerce.ts';
import { holds } from '../read/areas.ts';
import { decodeWords, wordsAttr } from '../read/spelling.ts';
import { attr, decodeText, eachTagAmong, findTag, flagAttr, readTag } from '../read/tags.ts';
import type { Area, TagRecord } from '../read/types.ts';
import { cellTableOf, closeOf, innerOf } from '../write/elements.ts';
import { translateFormula } from '../write/refshift.ts';
import { topLevelFrom } from '../write/sheetxml.ts';
import { areasOf, itemOver, sqrefOf, withFormulas } from '../write/shiftrules.ts';
import { escapeAttr, escapeText } from '../write/splice.ts';
import type { CellValue } from '../write/types.ts';
import { without } from './rulecells.ts';
import type { AlertStyle, CellRule, EntryRule, ListItems, RuleOperator, RuleType } from './types.ts';

export const TYPES: readonly RuleType[] = ['none', 'whole', 'decimal', 'list', 'date', 'time', 'textLength', 'custom'];

export const OPERATORS: readonly RuleOperator[] = [
  'between',
  'notBetween',
  'equal',
  'notEqual',
  'greaterThan',
  'lessThan',
  'greaterThanOrEqual',
  'lessThanOrEqual',
];

export const STYLES: readonly AlertStyle[] = ['stop', 'warning', 'information'];

/** The kinds that compare with bounds. */
export const NUMERIC: ReadonlySet<RuleType> = new Set(['whole', 'decimal', 'date', 'time', 'textLength']);

const TWO_BOUNDS: ReadonlySet<RuleOperator> = new Set(['between', 'notBetween']);

// ---- Reading --------------------------------------------------------------------------------------------------------

/**
 * Every rule of a sheet, its own before those Excel keeps in its extension. `from` may name a place known to lie among
 * the cells, which saves walking over them. A sheet may have tens of thousands, all read before the first value is taken.
 */
export function rulesOf(text: string, from = 0, unchanged = false): readonly EntryRule[] {
  const table = cellTableOf(text, from);
  if (!table) return [];
  const after = table.close.end;
  if (text.indexOf('dataValidation', after) < 0) return [];
  const own = topLevelFrom(text, after).find(one => one.local === 'dataValidations');
  return Array.from(eachTagAmong(text, RULES, after), tag =>
    ruleAt(text, tag, !(own && tag.start >= own.start && tag.end <= own.end), unchanged),
  );
}

const RULES: ReadonlySet<string> = new Set(['dataValidation']);

const listed = <T extends string>(tag: TagRecord, name: string, known: readonly T[], usual: T): T =>
  known.find(one => one === attr(tag, name)) ?? usual;

const typeOf = (tag: TagRecord): RuleType => listed(tag, 'type', TYPES, 'none');

function ruleAt(text: string, tag: TagRecord, ext: boolean, unchanged: boolean): EntryRule {
  const close = closeOf(text, tag);
  const inner = text.slice(tag.end, close?.at);
  const words = (name: string): string | null => wordsAttr(tag, name) || null;
  return {
    type: typeOf(tag),
    operator: listed(tag, 'operator', OPERATORS, 'between'),
    formula1: formulaIn(inner, 'formula1'),
    formula2: formulaIn(inner, 'formula2'),
    errorStyle: listed(tag, 'errorStyle', STYLES, 'stop'),
    allowBlank: flagAttr(tag, 'allowBlank'),
    showDropDown: flagAttr(tag, 'showDropDown'),
    showInput: flagAttr(tag, 'showInputMessage'),
    showError: flagAttr(tag, 'showErrorMessage'),
    errorTitle: words('errorTitle'),
    error: words('error'),
    promptTitle: words('promptTitle'),
    prompt: words('prompt'),
    imeMode: words('imeMode'),
    areas: areasOf(attr(tag, 'sqref') ?? childText(inner, 'sqref') ?? ''),
    ext,
    xml: text.slice(tag.start, close?.end),
    unchanged,
  };
}

function childText(inner: string, local: string): string | null {
  const tag = findTag(inner, local);
  return tag && !tag.empty ? decodeText(innerOf(inner, tag)) : null;
}

/** A formula's text, which the extension wraps in an element of its own. */
function formulaIn(inner: string, local: string): string | null {
  const at = inner.indexOf(local);
  if (at < 0) return null;
  // Most hold nothing but text, and nothing around them is hidden.
  const from = at + local.length + 1;
  const end = inner.indexOf('<', from);
  if (inner.startsWith(`<${local}>`, at - 1) && inner.startsWith(`</${local}>`, end) && !inner.includes('<!')) {
    return decodeWords(inner.slice(from, end));
  }
  const tag = findTag(inner, local);
  if (!tag || tag.empty) return null;
  const close = closeOf(inner, tag)?.at ?? inner.length;
  const wrapped = findTag(inner, 'f', tag.end, close);
  return decodeWords(wrapped ? innerOf(inner, wrapped) : inner.slice(tag.end, close));
}

// ---- The rule of one cell ---------------------------------------------------------------------------------------------

/** A rule as its cells are asked it. */
export function checked({ areas, showDropDown, imeMode, ext, xml, unchanged, ...asked }: EntryRule): CellRule {
  const [first] = areas;
  return { ...asked, dropDown: !showDropDown, anchor: first ? { row: first.top, col: first.left } : null };
}

/** The first rule that holds the cell, one that only shows a message included. */
export function ruleIn(rules: readonly EntryRule[], row: number, col: number): CellRule | null {
  const found = rules.find(
    ({ type, showInput, areas }) => (type !== 'none' || showInput) && areas.some(area => holds(area, row, col)),
  );
  return found ? checked(found) : null;
}

/** The rule on what the cell takes. */
export const acceptRule = (rules: readonly EntryRule[], row: number, col: number): CellRule | null =>
  ruleIn(
    rules.filter(rule => rule.type !== 'none'),
    row,
    col,
  );

/** Where the rules on what cells take stand in a sheet's text, with their cells: enough to find the one of a cell. */
export type RulePlaces = readonly { readonly tag: number; readonly areas: readonly Area[] }[];

export function rulePlaces(text: string, from = 0): RulePlaces {
  const after = cellTableOf(text, from)?.close.end ?? text.length;
  if (text.indexOf('dataValidation', after) < 0) return [];
  const places: { tag: number; areas: readonly Area[] }[] = [];
  for (const tag of eachTagAmong(text, RULES, after)) {
    if (typeOf(tag) === 'none') continue;
    const sqref = attr(tag, 'sqref') ?? childText(text.slice(tag.end, closeOf(text, tag)?.at), 'sqref') ?? '';
    places.push({ tag: tag.start, areas: areasOf(sqref) });
  }
  return places;
}

/** The rule that `acceptRule` would find, read alone. */
export function ruleAmong(text: string, places: RulePlaces, row: number, col: number): CellRule | null {
  const found = places.find(({ areas }) => areas.some(area => holds(area, row, col)));
  const tag = found ? readTag(text, found.tag) : null;
  return tag && checked(ruleAt(text, tag, false, true));
}

// ---- Whether an entry meets a rule --------------------------------------------------------------------------------------

/** The items typed into a list rule; null for a list taken from cells. */
export function literalItems(formula1: string | null): readonly string[] | null {
  const quoted = /^"([\s\S]*)"$/.exec(formula1 ?? '');
  return quoted ? (quoted[1] as string).replaceAll('""', '"').split(',') : null;
}

/** The items typed into a list rule as a cell offers and takes them: without the spaces that people put after the commas. */
export const offeredItems = (formula1: string | null): readonly string[] | null =>
  literalItems(formula1)?.map(item => item.trim()) ?? null;

const NUMBER = /^[+-]?(?:\d+\.?\d*|\.\d+)(?:E[+-]?\d+)?$/i;

/** A plain decimal number, with white space around it or none; null for any other text. */
export function plainNumber(text: string): number | null {
  const bare = text.trim();
  return NUMBER.test(bare) ? Number(bare) : null;
}

/** What a list takes. One that many entries are held to is gone through once. */
export function takenBy(list: ListItems): (value: CellValue, typed: string) => boolean {
  const bare = (typed: string): string => typed.replace(/^'/, '').trim();
  if ('literal' in list) {
    const words = new Set(list.literal);
    const numbers = new Set(list.literal.map(plainNumber));
    return (value, typed) => words.has(bare(typed)) || (value.kind === 'n' && numbers.has(value.v));
  }
  const said = ({ kind, v }: CellValue): string =>
    `${kind} ${kind === 'n' ? p15(v as number) : String(v).toLowerCase()}`;
  const items = new Set(list.cells.map(said));
  return (value, typed) => {
    if (value.kind === 'blank' || value.kind === 'e') return false;
    return items.has(said(value.kind === 's' ? { kind: 's', v: bare(typed) } : value));
  };
}

function within(n: number, operator: RuleOperator, b1: number, b2: number): boolean {
  switch (operator) {
    case 'between':
      return n >= b1 && n <= b2;
    case 'notBetween':
      return n < b1 || n > b2;
    case 'equal':
      return n === b1;
    case 'notEqual':
      return n !== b1;
    case 'greaterThan':
      return n > b1;
    case 'lessThan':
      return n < b1;
    case 'greaterThanOrEqual':
      return n >= b1;
    default:
      return n <= b1;
  }
}

export type Bounds = { readonly b1: number; readonly b2: number };

type RuleMeasures = {
  /** Worked out at the cell. */
  readonly bounds?: Bounds | null;
  readonly lengthOf: (value: CellValue) => number;
  /** What the rule's own formula comes to with the entry in its cell; null for an error. */
  readonly custom?: number | boolean | string | null;
};

/** Whether an entry meets a rule that is no list. */
export function meetsRule(
  { type, operator, allowBlank }: Pick<CellRule, 'type' | 'operator' | 'allowBlank'>,
  value: CellValue,
  { bounds = null, lengthOf, custom = null }: RuleMeasures,
): boolean {
  if (value.kind === 'blank') return allowBlank;
  if (value.kind === 'e') return false;
  const { b1, b2 } = bounds ?? { b1: Number.NaN, b2: Number.NaN };
  switch (type) {
    case 'none':
      return true;
    case 'whole':
    case 'decimal':
    case 'date':
    case 'time': {
      if (value.kind === 's') return false;
      // Excel holds TRUE and FALSE to be more than every number.
      const n = value.kind === 'b' ? Number.POSITIVE_INFINITY : value.v;
      if (type === 'whole' && Number.isFinite(n) && !Number.isInteger(n)) return false;
      return within(n, operator, b1, b2);
    }
    case 'textLength':
      return within(lengthOf(value), operator, b1, b2);
    case 'custom':
      return custom === true || (typeof custom === 'number' && custom !== 0);
    default:
      throw new Error(`entryrules: no check for a rule of the type ${type}`);
  }
}

// ---- Writing ------------------------------------------------------------------------------------------------------------

/** One rule as Excel writes it; `prefix` with its colon, or empty. */
function ruleXml(rule: EntryRule, prefix = ''): string {
  const { type, operator, errorStyle, imeMode, formula1, formula2 } = rule;
  const numeric = NUMERIC.has(type);
  const attrs: readonly (readonly [string, string | false | null])[] = [
    ['type', type !== 'none' && type],
    ['errorStyle', errorStyle !== 'stop' && errorStyle],
    ['imeMode', imeMode],
    ['operator', numeric && operator !== 'between' && operator],
    ['allowBlank', rule.allowBlank && '1'],
    ['showDropDown', rule.showDropDown && '1'],
    ['showInputMessage', rule.showInput && '1'],
    ['showErrorMessage', rule.showError && '1'],
    ['errorTitle', rule.errorTitle],
    ['error', rule.error],
    ['promptTitle', rule.promptTitle],
    ['prompt', rule.prompt],
    ['sqref', sqrefOf(rule.areas)],
  ];
  const written = attrs.map(([name, value]) => (value ? ` ${name}="${escapeAttr(value)}"` : '')).join('');
  const child = (name: string, text: string | null): string =>
    text ? `<${prefix}${name}>${escapeText(text)}</${prefix}${name}>` : '';
  const children =
    child('formula1', formula1) + (numeric && TWO_BOUNDS.has(operator) ? child('formula2', formula2) : '');
  const tag = `<${prefix}dataValidation${written}`;
  return children === '' ? `${tag}/>` : `${tag}>${children}</${prefix}dataValidation>`;
}

/** The sheet's element, or null when no rule of its own is left. `head` is the start tag that it had. */
export function rulesXml(rules: readonly EntryRule[], prefix = '', head: string | null = null): string | null {
  const own = rules.filter(rule => !rule.ext && (rule.areas.length > 0 || rule.unchanged));
  if (own.length === 0) return null;
  const bare = head?.replace(/\s*\/?>$/, '') ?? `<${prefix}dataValidations`;
  const count = `count="${own.length}"`;
  const counted = /\scount\s*=/.test(bare)
    ? bare.replace(/(\s)count\s*=\s*(?:"[^"]*"|'[^']*')/, `$1${count}`)
    : `${bare} ${count}`;
  const items = own.map(rule => (rule.unchanged && rule.xml !== undefined ? rule.xml : ruleXml(rule, prefix)));
  return `${counted}>${items.join('')}</${prefix}dataValidations>`;
}

// ---- Cells taken out of rules ---------------------------------------------------------------------------------------------

/** The rules with a block's cells taken out of each. */
export function rulesWithout(rules: readonly EntryRule[], block: Area): readonly EntryRule[] {
  return rules.flatMap(rule => {
    const areas = rule.areas.flatMap(area => without(area, block));
    if (areas.length === rule.areas.length && areas.every((area, at) => area === rule.areas[at])) return [rule];
    return ruleOver(rule, areas) ?? [];
  });
}

/** A rule over other cells; null for none. */
export function ruleOver(rule: EntryRule, areas: readonly Area[]): EntryRule | null {
  const [anchor, first] = [rule.areas[0], areas[0]];
  if (!first || !anchor) return null;
  const now = anchoredAt({ ...rule, areas, unchanged: false }, anchor, first);
  // One kept in the extension is written as it stood there.
  return rule.ext && rule.xml !== undefined ? { ...now, xml: itemOver(rule.xml, areas) } : now;
}

/** What a rule reads: not the items typed into a list. */
export const formulasOfRule = ({ formula1, formula2 }: EntryRule): readonly string[] =>
  [formula1, formula2].flatMap(text => (!text || literalItems(text) ? [] : text));

/** A rule with its formulas rewritten, wherever it keeps them: the very rule where they say what they did. */
export function ruleReading(rule: EntryRule, now: (text: string) => string): EntryRule {
  const read = (text: string | null): string | null => (text === null || literalItems(text) ? text : now(text));
  const [formula1, formula2] = [read(rule.formula1), read(rule.formula2)];
  if (formula1 === rule.formula1 && formula2 === rule.formula2) return rule;
  return { ...rule, formula1, formula2, ...(rule.xml !== undefined && { xml: withFormulas(rule.xml, now) }) };
}

/** A rule's formulas are read from its first cell: where that goes elsewhere, they go with it. */
function anchoredAt(rule: EntryRule, from: Area, to: Area): EntryRule {
  const [down, across] = [to.top - from.top, to.left - from.left];
  return down === 0 && across === 0 ? rule : ruleReading(rule, text => translateFormula(text, down, across).text);
}
