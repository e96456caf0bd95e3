/**
 * What rows say of themselves: their heights, whether they are hidden, the format of cells still to come. A sheet's rest may be
 * hidden, a million rows at once, so those that change in nothing else are written without being read.
 */
import { firstNot } from '../read/ordered.ts';
import { ROWS_TOGETHER, rowHead, rowsOfOwn } from '../read/sheet.ts';
import { readTag } from '../read/tags.ts';
import type { RowEntry, RowHead, ScannedSheet, Splice } from '../read/types.ts';
import { rowAt } from './place.ts';
import { tagWith } from './sheetxml.ts';
import { afterName, attributeSpans, numberText, ROW_ORDER, tagWithAttr, tagWithNew } from './splice.ts';
import type { RowAttributes } from './types.ts';

/** A row put in, or several that are read already, by the first one's number. */
export type NewRow = {
  readonly index: number;
  readonly markup: string;
  readonly number: number;
  readonly rows?: readonly RowEntry[];
};

/** What a row is given of its own; a format counts as given even when it is 0. */
export type RowOwn = { readonly style: number | null; readonly attrs: RowAttributes | null };

export const NOTHING_OWN: RowOwn = { style: null, attrs: null };

/**
 * Whether a sheet hides each row that it does not list (`zeroHeight`). There a row that shows stays listed whatever it loses,
 * and one listed for the first time says that it is hidden, unless it is to show.
 */
export const hidesUnlisted = ({ format }: Pick<ScannedSheet, 'format'>): boolean => format.zeroHeight;

const unlistedOtherwise = new WeakMap<ScannedSheet, ScannedSheet>();

/** A sheet as one that hides the rows it does not list, or shows them. The very same each time it is asked for. */
export function unlistedAs(scan: ScannedSheet, hidden: boolean): ScannedSheet {
  if (hidesUnlisted(scan) === hidden) return scan;
  const known = unlistedOtherwise.get(scan);
  if (known) return known;
  const made = { ...scan, format: { ...scan.format, zeroHeight: hidden } };
  unlistedOtherwise.set(scan, made);
  unlistedOtherwise.set(made, scan);
  return made;
}

/** A row that the sheet does not list yet. */
export const rowOpened = (number: number, { style, attrs }: RowOwn, end: string, unlistedHidden: boolean): string => {
  const format = style === null ? '' : ` s="${style}" customFormat="1"`;
  const hidden = unlistedHidden && !attrs?.has('hidden') ? ([['hidden', '1']] as const) : [];
  return rowWith(
    `<row r="${number}"${format}${end}`,
    new Map([...(attrs ?? []), ...hidden].filter(([, value]) => value !== null)),
  );
};

/** What follows its number in a row without cells, by what it is given: a million may be hidden at once. */
const saidByEmpty = new WeakMap<RowAttributes, RowSaid>();

type RowSaid = { readonly style: number | null; readonly unlistedHidden: boolean; readonly said: string };

export function emptyRow(number: number, own: RowOwn, unlistedHidden: boolean): string {
  const { style, attrs } = own;
  const known = attrs && saidByEmpty.get(attrs);
  if (known && known.style === style && known.unlistedHidden === unlistedHidden)
    return known.said === '' ? '' : `<row r="${number}${known.said}`;
  const says = ([name, value]: readonly [string, unknown]): boolean =>
    unlistedHidden && name === 'hidden' ? value === null : value !== null;
  const markup = style !== null || [...(attrs ?? [])].some(says) ? rowOpened(number, own, '/>', unlistedHidden) : '';
  if (attrs) saidByEmpty.set(attrs, { style, unlistedHidden, said: markup.slice(`<row r="${number}`.length) });
  return markup;
}

/** New rows side by side without cells, which say the same: a sheet's rest may be hidden, a million of them. */
type RowsAlike = Required<NewRow>;

/** The rows alike among which a row is. */
export function rowsAlikeWith(all: readonly RowsAlike[], row: number): RowsAlike | undefined {
  const found = all[firstNot(all.length, at => all[at]!.number <= row) - 1];
  return found && row < found.number + found.rows.length ? found : undefined;
}

/** Rows of which only what they say of themselves changes, with the ends of their start tags, and the other rows asked for. */
type Heads = {
  readonly rows: readonly number[];
  readonly splices: readonly Splice[];
  readonly alike: readonly RowsAlike[];
  readonly others: readonly number[];
};

const NO_HEADS: Heads = { rows: [], splices: [], alike: [], others: [] };

/** By the attributes asked for, which stay the same while one types. There may be a hundred thousand rows. */
const headsKept = new WeakMap<ReadonlyMap<number, RowAttributes>, { readonly scan: ScannedSheet } & Heads>();

export function headsOf(text: string, scan: ScannedSheet, attrs: ReadonlyMap<number, RowAttributes>): Heads {
  // The empty list is one for all sheets and lives on: kept by it, a scan would never go.
  if (attrs.size === 0) return NO_HEADS;
  const known = headsKept.get(attrs);
  if (known?.scan === scan) return known;
  const [rows, splices, alike, others]: [number[], Splice[], RowsAlike[], number[]] = [[], [], [], []];
  const tags = new RowTags(text);
  type Run = { readonly first: number; readonly index: number; readonly set: RowAttributes; count: number };
  let run = null as Run | null;
  const finish = (): void => {
    if (run === null) return;
    const { first, index, set, count } = run;
    const own = { style: null, attrs: set };
    const markup = Array.from({ length: count }, (_, at) => emptyRow(first + at, own, hidesUnlisted(scan))).join('');
    if (markup !== '') alike.push({ index, number: first, markup, rows: rowsOfOwn(markup, scan.prefix) });
    run = null;
  };
  for (const [number, set] of attrs) {
    const { row, index } = rowAt(scan, number);
    const splice = row === null ? undefined : tags.splice(row, set);
    if (row === null && (scan.rows[index]?.own ?? null) === null) {
      if (run?.set !== set || run.index !== index || run.first + run.count !== number || run.count === ROWS_TOGETHER) {
        finish();
        run = { first: number, index, set, count: 0 };
      }
      run.count++;
    } else if (splice === undefined) others.push(number);
    else if (splice) {
      rows.push(number);
      splices.push(splice);
    }
  }
  finish();
  alike.sort((a, b) => a.number - b.number);
  const made = { scan, rows, splices, alike, others };
  headsKept.set(attrs, made);
  return made;
}

/** What follows the number in a row's start tag, and what is to follow it; no head where that is the same. */
type TagChange = {
  readonly attrs: RowAttributes;
  readonly was: string;
  readonly insert: string;
  readonly head: RowHead | null;
};

/** Neighbours mostly say the same but for their numbers. */
class RowTags {
  readonly #text: string;
  #last: TagChange | undefined;

  constructor(text: string) {
    this.#text = text;
  }

  /** Null where the tag stays; undefined for one written in a way of its own, or in a text of its own. */
  splice({ r, tag, start, own }: RowEntry, attrs: RowAttributes): Splice | null | undefined {
    const at = tag + OPEN.length + digitsOf(r);
    if (own !== null || !this.#text.startsWith(OPEN, tag) || this.#text.charCodeAt(at) !== QUOTE) return undefined;
    const last = this.#last;
    const same = last?.attrs === attrs && at + last.was.length === start && this.#text.startsWith(last.was, at);
    const change = same ? last : this.#changed(tag, at, start, attrs);
    this.#last = change;
    return change?.head ? { at, end: start, insert: change.insert, head: change.head } : change && null;
  }

  #changed(tag: number, at: number, start: number, attrs: RowAttributes): TagChange | undefined {
    const [open, was] = [this.#text.slice(tag, at), this.#text.slice(at, start)];
    const now = rowWith(open + was, attrs);
    if (!now.startsWith(open)) return undefined;
    const insert = now.slice(open.length);
    return { attrs, was, insert, head: insert === was ? null : rowHead(now) };
  }
}

const OPEN = '<row r="';
const QUOTE = 0x22;
const digitsOf = (row: number): number => {
  let digits = 1;
  for (let least = 10; row >= least; least *= 10) digits++;
  return digits;
};

/** A row's start tag with a format of its own; format 0 is written too. */
export function rowStyled(rowTag: string, s: number): string {
  const spans = attributeSpans(rowTag, 0, rowTag.length);
  const place = spans.find(span => span.name === 'spans') ?? spans.find(span => span.name === 'r');
  const styled = spans.some(span => span.name === 's')
    ? tagWithAttr(rowTag, 's', String(s), [])
    : tagWithNew(rowTag, place?.end ?? afterName(rowTag), 's', String(s));
  return tagWithAttr(styled, 'customFormat', '1', ['s']);
}

/** A row's start tag with attributes of its own changed, added, or taken away for null. */
export function rowWith(rowTag: string, set: RowAttributes): string {
  if (!readTag(rowTag, 0)) throw new Error('edit: a row tag that does not read');
  const changes = [...set].map(([name, value]) => {
    return [name, typeof value === 'number' ? numberText(value) : value] as const;
  });
  return tagWith(rowTag, new Map(changes), ROW_ORDER);
}
