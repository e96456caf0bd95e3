/** A sheet's relationships on their way through a replay: some of them taken away, and new ones after the rest. */
import { findTag, findTags } from '../../read/tags.ts';
import { relsFor } from '../../read/workbook.ts';
import { closeOf, endOf } from '../../write/elements.ts';
import { applySplices, attrsMarkup, opened, prefixOf, withColon } from '../../write/splice.ts';
import type { RailState, Replay, SheetDraft } from '../types.ts';
import { refuseCopying } from './damaged.ts';
import { relativeTo } from './plan.ts';
import { hasNow, madeOf, textNow } from './replayparts.ts';

/** What a sheet relates to so far; null for nothing. */
export function relsNow(rail: RailState, replay: Replay, { part, rels }: SheetDraft): string | null {
  if (rels !== undefined) return rels;
  return hasNow(rail, replay, relsFor(part)) ? textNow(rail, replay, relsFor(part)) : null;
}

/** The text less the relationships of some ids; null when none is left. */
export function withoutRels(text: string, ids: ReadonlySet<string>): string | null {
  const all = findTags(text, 'Relationship');
  const gone = all.filter(tag => ids.has(tag.attrs.get('Id') ?? ''));
  if (gone.length === all.length) return null;
  const splices = gone.map(tag => ({ at: tag.start, end: endOf(text, tag), insert: '' }));
  return applySplices(text, splices, 'relationship');
}

/** What a sheet's first relationships are written into: the workbook's own, with nothing in them. */
function withNothing(text: string): string {
  const splices = findTags(text, 'Relationship').map(tag => ({ at: tag.start, end: endOf(text, tag), insert: '' }));
  return applySplices(text, splices, 'relationship');
}

/**
 * Relates a sheet to new parts and answers the relationships' ids, in the order of the parts. The last part takes the first
 * free number, as Excel numbers them.
 */
export function relate(
  rail: RailState,
  replay: Replay,
  sheet: SheetDraft,
  made: readonly { readonly type: string; readonly part: string }[],
): readonly string[] {
  const before = relsNow(rail, replay, sheet);
  const bookRels = relsFor(rail.book.workbookPart);
  if (before === null) refuseCopying(rail, bookRels);
  const from = before ?? textNow(rail, replay, bookRels);
  const how = [before === null, made];
  const { ids, rels } = madeOf(rail, `relation of ${sheet.part} to ${made[0]?.part}`, from, how, () =>
    related(before ?? withNothing(from), sheet.part, made),
  );
  sheet.rels = rels;
  return ids;
}

function related(
  text: string,
  sheetPart: string,
  made: readonly { readonly type: string; readonly part: string }[],
): { readonly ids: readonly string[]; readonly rels: string } {
  const root = findTag(text, 'Relationships');
  const close = root && closeOf(text, root);
  if (!root || !close) throw new Error(`rail: the relationships of ${sheetPart} have no list`);
  const numbers = findTags(text, 'Relationship').map(tag => /^rId(\d+)$/.exec(tag.attrs.get('Id') ?? '')?.[1]);
  const first = Math.max(0, ...numbers.map(number => Number(number ?? 0))) + 1;
  const ids = made.map((_, at) => `rId${first + made.length - 1 - at}`);
  const name = `${withColon(prefixOf(root.name))}Relationship`;
  const markup = made.map(({ type, part }, at) => {
    const attrs = attrsMarkup([
      ['Id', ids[at]!],
      ['Type', type],
      ['Target', relativeTo(sheetPart, part)],
    ]);
    return `<${name}${attrs}/>`;
  });
  const rels = root.empty
    ? `${text.slice(0, root.start)}${opened(text.slice(root.start, root.end))}${markup.join('')}</${root.name}>${text.slice(root.end)}`
    : text.slice(0, close.at) + markup.join('') + text.slice(close.at);
  return { ids, rels };
}
