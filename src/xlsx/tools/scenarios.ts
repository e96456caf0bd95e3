/**
 * A sheet's saved cases: named sets of figures for some of its cells. They are read from the sheet's `scenarios` element
 * and written again as Excel writes it; attributes this app does not know go with the case or cell they stand on.
 */
import { wordsAttr } from '../read/spelling.ts';
import { attr, findTag, findTags, flagAttr, items, numberAttr } from '../read/tags.ts';
import type { TagRecord } from '../read/types.ts';
import { endOf } from '../write/elements.ts';
import { elementText, withElement } from '../write/sheetxml.ts';
import { attrsMarkup, escapeAttr, withColon } from '../write/splice.ts';
import type { CaseCell, OtherAttributes, SavedCase, ScenarioSet } from './types.ts';

// ---- Read -----------------------------------------------------------------------------------------------------------

export function readScenarios(sheet: string): ScenarioSet | null {
  const text = elementText(sheet, 'scenarios');
  const tag = text === null ? null : findTag(text, 'scenarios');
  if (text === null || tag === null) return null;
  return {
    current: numberAttr(tag, 'current') ?? 0,
    show: numberAttr(tag, 'show'),
    list: items(text, 'scenario', tag.end).map(({ tag: one, start, end }) => ({
      name: wordsAttr(one, 'name') ?? '',
      locked: flagAttr(one, 'locked'),
      hidden: flagAttr(one, 'hidden'),
      user: wordsAttr(one, 'user'),
      comment: wordsAttr(one, 'comment'),
      cells: (start === end ? [] : findTags(text, 'inputCells', start, end)).map(cellIn),
      ...othersIn(one, ['name', 'locked', 'hidden', 'count', 'user', 'comment']),
    })),
    ...othersIn(tag, ['current', 'show']),
  };
}

const cellIn = (tag: TagRecord): CaseCell => ({
  ref: attr(tag, 'r') ?? '',
  val: wordsAttr(tag, 'val') ?? '',
  ...othersIn(tag, ['r', 'val']),
});

function othersIn(tag: TagRecord, known: readonly string[]): OtherAttributes {
  const others = [...tag.attrs].filter(([name]) => !known.includes(name));
  return others.length === 0 ? {} : { others };
}

// ---- Written --------------------------------------------------------------------------------------------------------

/** The element's text, or null where there is no case to write. Cases that are `written` already keep their markup. */
export function scenariosXml(
  set: ScenarioSet | null,
  prefix = '',
  written: ReadonlyMap<string, string> = new Map(),
): string | null {
  if (set === null || set.list.length === 0) return null;
  const p = withColon(prefix);
  const { current, show } = set;
  const start = `<${p}scenarios current="${current}"${show === null ? '' : ` show="${show}"`}${otherText(set)}>`;
  return `${start}${set.list.map(one => written.get(JSON.stringify(one)) ?? caseXml(one, p)).join('')}</${p}scenarios>`;
}

function caseXml(one: SavedCase, p: string): string {
  const { name, locked, hidden, cells, user, comment } = one;
  const attributes = [
    ` name="${escapeAttr(name)}"`,
    locked ? ' locked="1"' : '',
    hidden ? ' hidden="1"' : '',
    ` count="${cells.length}"`,
    user === null ? '' : ` user="${escapeAttr(user)}"`,
    comment ? ` comment="${escapeAttr(comment)}"` : '',
    otherText(one),
  ];
  const inputs = cells.map(cell => `<${p}inputCells r="${cell.ref}" val="${escapeAttr(cell.val)}"${otherText(cell)}/>`);
  return `<${p}scenario${attributes.join('')}>${inputs.join('')}</${p}scenario>`;
}

const otherText = ({ others = [] }: OtherAttributes): string => attrsMarkup(others);

/** The sheet's text with these cases, or without any for null. */
export function withScenarios(sheet: string, set: ScenarioSet | null): string {
  const text = elementText(sheet, 'scenarios') ?? '';
  const own = items(text, 'scenario').map(({ tag }) => text.slice(tag.start, endOf(text, tag)));
  const written = new Map(readScenarios(sheet)?.list.map((one, at) => [JSON.stringify(one), own[at]!]));
  const markup = scenariosXml(set) === null ? null : (prefix: string) => scenariosXml(set, prefix, written)!;
  return withElement(sheet, 'scenarios', markup);
}

// ---- One taken away -------------------------------------------------------------------------------------------------

/** The set without the case at a place; the current and the shown one keep pointing at their cases. */
export function without(set: ScenarioSet, place: number): ScenarioSet {
  const list = set.list.filter((_, at) => at !== place);
  const moved = (at: number): number => (at > place ? at - 1 : at);
  const current = set.current === place ? 0 : moved(set.current);
  return {
    ...set,
    current: Math.min(Math.max(current, 0), Math.max(list.length - 1, 0)),
    show: set.show === null || set.show === place ? null : moved(set.show),
    list,
  };
}
