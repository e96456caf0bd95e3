/** The form for entry rules: what cells take, the message they show, and what is said of anything else. */
import type { EntryRule, WantedRule } from '../../bridge/types.ts';
import { linesBox } from '../app/inputs.ts';
import { choiceOf, tick, tickOf, typedOf } from './controls.ts';
import { field } from './parts.ts';

/**
 * One record for the three tabs: `tab` picks what is drawn, and `rule` gathers what is set on any
 * of them, so moving between tabs loses nothing.
 */
export type Rules = {
  readonly kind: 'rules';
  /** The cell had a rule. */
  readonly had: boolean;
  /**
   * The readonly marks of `WantedRule` are taken off so that the controls can write into the
   * record in place.
   */
  readonly rule: { -readonly [Name in keyof WantedRule]: WantedRule[Name] };
  tab: string;
};

export const RULE_TABS = [
  ['rule', 'What they take'],
  ['message', 'A message'],
  ['alert', 'When something else is typed'],
] as const;

const KINDS = [
  ['none', 'Anything'],
  ['whole', 'Whole numbers'],
  ['decimal', 'Numbers'],
  ['list', 'Items from a list'],
  ['date', 'Dates'],
  ['time', 'Times'],
  ['textLength', 'Text of a length'],
  ['custom', 'A formula of its own'],
] as const;

const OPS = [
  ['between', 'between'],
  ['notBetween', 'not between'],
  ['equal', 'equal to'],
  ['notEqual', 'other than'],
  ['greaterThan', 'more than'],
  ['lessThan', 'less than'],
  ['greaterThanOrEqual', 'at least'],
  ['lessThanOrEqual', 'at most'],
] as const;

const STYLES = [
  ['stop', 'stop it going in'],
  ['warning', 'ask whether to keep it'],
  ['information', 'tell, and keep it'],
] as const;

const NUMBER = /^-?[\d.]+(?:E[+-]?\d+)?$/i;

/** A bound or a list as a person types it. */
function typedAs(type: string, formula: string | null): string {
  // No formula, or an empty one, gives an empty box.
  if (!formula) return '';
  // A list written out is one text in quotes: "Red,Green" comes out as Red,Green, and a doubled
  // quote inside becomes a single one. A list that points at cells has no such quotes and goes on
  // to the last line.
  const items = type === 'list' ? /^"([\s\S]*)"$/.exec(formula) : null;
  if (items) return items[1]!.replaceAll('""', '"');
  // A plain number is shown as it stands, so 10 stays 10, while A1 becomes =A1. For a list or a
  // custom rule even a number gets the equals sign.
  return type !== 'list' && type !== 'custom' && NUMBER.test(formula) ? formula : `=${formula}`;
}

/**
 * Null means that the cell had no rule: the form then starts with whole numbers between two empty
 * bounds, and `had` is false.
 */
export function readRule(found: EntryRule | null): Rules {
  // Where `days` holds a bound, that text goes before the formula, and this is settled for each of
  // the two bounds by itself. The formula is turned into typed form only when `days` has nothing
  // for it.
  const rule = {
    type: found?.type ?? 'whole',
    operator: found?.operator ?? 'between',
    value1: found ? (found.days?.[0] ?? typedAs(found.type, found.formula1)) : '',
    value2: found ? (found.days?.[1] ?? typedAs(found.type, found.formula2)) : '',
    allowBlank: found?.allowBlank ?? true,
    showDropDown: found?.showDropDown ?? false,
    showInput: found?.showInput ?? true,
    promptTitle: found?.promptTitle ?? '',
    prompt: found?.prompt ?? '',
    showError: found?.showError ?? true,
    errorStyle: found?.errorStyle ?? 'stop',
    errorTitle: found?.errorTitle ?? '',
    error: found?.error ?? '',
  };
  return { kind: 'rules', had: found !== null, rule, tab: 'rule' };
}

export function drawRules({ tab, rule }: Rules, block: string, redraw: () => void): readonly Node[] {
  if (tab === 'message') {
    return [
      tickOf('rule-show-input', 'Show this when one of the cells is chosen', rule, 'showInput'),
      field('Title', typedOf('rule-message-title', rule, 'promptTitle')),
      field('Message', lines('rule-message', rule, 'prompt')),
    ];
  }
  if (tab === 'alert') {
    return [
      tickOf('rule-show-error', 'Say so when something it does not take is typed', rule, 'showError'),
      field('And', choiceOf('rule-style', rule, 'errorStyle', STYLES)),
      field('Title', typedOf('rule-error-title', rule, 'errorTitle')),
      field('Message', lines('rule-error', rule, 'error')),
    ];
  }
  const { type } = rule;
  // The part before the colon is the first cell, B2 of B2:B9; a single cell has no colon and is
  // taken whole. The kind gets `redraw` because it decides which fields follow it.
  return [
    field('They take', choiceOf('rule-type', rule, 'type', KINDS, redraw)),
    ...taken(rule, block.split(':')[0]!, redraw),
    ...(type === 'none' ? [] : [tickOf('rule-blank', 'Empty cells are all right', rule, 'allowBlank')]),
  ];
}

type Wanted = Rules['rule'];
type Texts = 'value1' | 'value2' | 'promptTitle' | 'prompt' | 'errorTitle' | 'error';

/**
 * Each input goes into the record at once. No redraw is needed, as nothing else drawn here hangs
 * on these words.
 */
function lines(id: 'rule-message' | 'rule-error', rule: Wanted, name: Texts): HTMLTextAreaElement {
  const box = linesBox(id, 3);
  box.value = rule[name];
  box.addEventListener('input', () => {
    rule[name] = box.value;
  });
  return box;
}

/** What belongs to the kind chosen. */
function taken(rule: Wanted, first: string, redraw: () => void): readonly Node[] {
  // Both are read once per drawing, so a change of either has to redraw before the right fields
  // stand.
  const { type, operator } = rule;
  switch (type) {
    case 'none':
      return [];
    // `value1` serves for the items, the formula and the first bound alike, so what was typed
    // under one kind is still in the box when another is chosen.
    case 'list':
      return [
        field('Items', typedOf('rule-value1', rule, 'value1', 'Red,Green,Blue — or =$A$1:$A$5')),
        tick('rule-arrow', 'Show an arrow to pick from', !rule.showDropDown, ticked => {
          // The record holds the opposite of the tick: `showDropDown` true means that no arrow is
          // shown. So it is turned round both when read and when written.
          rule.showDropDown = !ticked;
        }),
      ];
    case 'custom':
      return [
        field('Formula', typedOf('rule-value1', rule, 'value1', `=a formula for ${first}, TRUE for what it takes`)),
      ];
    default: {
      // Two operators need a second bound. Under the others its box is left out, but `value2` is
      // not cleared, so it is there again when "between" comes back.
      const two = operator === 'between' || operator === 'notBetween';
      // Whole numbers, decimals and lengths have no entry here, so the lookup gives undefined and
      // the hint for numbers is used.
      const hint = { date: 'a date, or =a cell', time: 'a time, or =a cell' }[type] ?? 'a number, or =a cell';
      return [
        field(type === 'textLength' ? 'Its length' : 'That are', choiceOf('rule-op', rule, 'operator', OPS, redraw)),
        field(two ? 'From' : 'Compared with', typedOf('rule-value1', rule, 'value1', hint)),
        ...(two ? [field('To', typedOf('rule-value2', rule, 'value2', hint))] : []),
      ];
    }
  }
}
