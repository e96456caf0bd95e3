/**
 * A sheet's paper: what the Paper window shows and what it asks for, and page breaks put in at a cell. What the window
 * sends is text and numbers as a person typed them; the rail holds the rules.
 */

import type { HeaderParts, PaperView } from '../../../bridge/types.ts';
import type { PaperAspect, PaperNow } from '../../../xlsx/rail/features/paper.ts';
import type { PaperValues } from '../../../xlsx/rail/types/entries.ts';
import { colName } from '../../../xlsx/read/sheet.ts';
import type { CellPlace } from '../../../xlsx/read/types.ts';
import { colNumber, MAX_COL, MAX_ROW, placeRef } from '../../../xlsx/read/view.ts';
import { codesOf, partsOf, textOfParts, wordsOf } from '../../../xlsx/tools/headers.ts';
import { HF_TEXTS, MARGIN_KEYS, PAPERS } from '../../../xlsx/tools/paper.ts';
import { areaOfRef, areaWords } from '../../../xlsx/tools/printnames.ts';
import type { PageBreaks, PrintArea } from '../../../xlsx/tools/types.ts';
import { positionOf } from '../addresses.ts';
import { done, railOf, readOnlyNo, refused } from '../steps.ts';
import type { Refusal, SessionAnswer, SessionState, SheetKey } from '../types.ts';

type Sent = Readonly<Record<string, unknown>>;

const recordOf = (value: unknown): Sent => (typeof value === 'object' && value !== null ? (value as Sent) : {});
const textOf = (value: unknown): string => (typeof value === 'string' || typeof value === 'number' ? `${value}` : '');

type PaperPlace = { readonly ok: true; readonly part: string; readonly now: PaperNow };

export function paperAt(session: SessionState, key: SheetKey): PaperPlace | Refusal {
  const { part = null, type } = session.prep.book.sheets[positionOf(session, key)] ?? {};
  if (type !== 'worksheet' || part === null) {
    return refused('Only a sheet of cells has paper of its own: margins, a page, what prints.');
  }
  return { ok: true, part, now: railOf(session).paperNow(part) };
}

// ---- What the window shows -------------------------------------------------------------------------------------------------

function paperOf(session: SessionState, key: SheetKey): Omit<PaperView, 'units'> | Refusal {
  const at = paperAt(session, key);
  if (!at.ok) return at;
  const { margins, options, page, headers, area, titles, breaks, readable } = at.now;
  const { differentFirst, differentOddEven, scaleWithDoc, alignWithMargins } = headers;
  const partsIn = (text: string): HeaderParts => {
    const { left, centre, right } = partsOf(text);
    return { left: wordsOf(left), centre: wordsOf(centre), right: wordsOf(right) };
  };
  const texts = Object.fromEntries(HF_TEXTS.map(key => [key, partsIn(headers[key])]));
  const { rows = null, cols = null } = titles ?? {};
  const papers = PAPERS.map(({ id, words }) => ({ id, words }));
  const own = { id: page.paperSize, words: `This workbook's own (Excel's paper ${page.paperSize})` };
  return {
    ok: true,
    editable: !session.readOnly,
    why: session.readOnly ? readOnlyNo(session).why : null,
    margins,
    options,
    page,
    headers: {
      differentFirst,
      differentOddEven,
      scaleWithDoc,
      alignWithMargins,
      texts: texts as PaperView['headers']['texts'],
    },
    area: (area ?? []).map(one => areaWords(one)).join(', '),
    titles: {
      rows: rows ? `${rows.top}:${rows.bottom}` : '',
      cols: cols ? `${colName(cols.left)}:${colName(cols.right)}` : '',
    },
    printed: readable,
    breaks: { rows: breaks.rows.map(id => id + 1), cols: breaks.cols.map(id => colName(id + 1)) },
    papers: papers.some(({ id }) => id === own.id) ? papers : [...papers, own],
  };
}

// ---- What it asks for ---------------------------------------------------------------------------------------------------------

const ASKED = ['margins', 'options', 'page', 'headers', 'area', 'titles'] as const satisfies readonly PaperAspect[];

type Wanted<A extends PaperAspect> = { readonly ok: true; readonly value: PaperValues[A] } | Refusal;

const wants = <T>(value: T): { readonly ok: true; readonly value: T } => ({ ok: true, value });

/** Each aspect from what was sent of it and what stands. */
const WANTED: { readonly [A in (typeof ASKED)[number]]: (sent: unknown, now: PaperNow) => Wanted<A> } = {
  margins: (sent, { margins }) => {
    const given = recordOf(sent);
    const changed = MARGIN_KEYS.filter(key => key in given).map(key => [key, numberOf(given[key])]);
    return wants({ ...margins, ...Object.fromEntries(changed) });
  },
  options: (sent, { options }) => wants(mixed(options, recordOf(sent), Boolean)),
  page: (sent, { page }) => {
    const given = recordOf(sent);
    const texts = mixed(page, given, textOf, 'orientation', 'pageOrder', 'cellComments', 'errors');
    const numbers = mixed(texts, given, numberOf, 'paperSize', 'scale', 'fitToWidth', 'fitToHeight');
    const first = given['firstPageNumber'];
    return wants({
      ...mixed(numbers, given, Boolean, 'fitToPage', 'blackAndWhite', 'draft'),
      ...('firstPageNumber' in given
        ? { firstPageNumber: first === null || textOf(first).trim() === '' ? null : Number(first) }
        : {}),
    });
  },
  headers: (sent, { headers }) => {
    const given = recordOf(sent);
    const flags = ['differentFirst', 'differentOddEven', 'scaleWithDoc', 'alignWithMargins'] as const;
    const texts = recordOf(given['texts']);
    const changed = HF_TEXTS.filter(key => key in texts).map(key => [
      key,
      headerOf(headers[key], recordOf(texts[key])),
    ]);
    return wants({ ...mixed(headers, given, Boolean, ...flags), ...Object.fromEntries(changed) });
  },
  area: sent => areasOf(textOf(sent)),
  titles: sent => titlesOf(recordOf(sent)),
};

const numberOf = (value: unknown): number => (textOf(value).trim() === '' ? Number.NaN : Number(value));

/** A record with those of its members that were sent, each turned into what it holds. */
function mixed<T extends object>(record: T, sent: Sent, turn: (value: unknown) => unknown, ...names: (keyof T)[]): T {
  const own = names.length > 0 ? names : (Object.keys(record) as (keyof T)[]);
  return {
    ...record,
    ...Object.fromEntries(own.filter(name => name in sent).map(name => [name, turn(sent[name as string])])),
  };
}

const CONTROLS = /[\0-\t\v-\x1f\x7f]/g;

/** A part that was not sent stays as the file has it, typefaces and all. */
function headerOf(text: string, sent: Sent): string {
  const own = partsOf(text);
  const part = (name: keyof HeaderParts): string => {
    const typed = sent[name];
    return typeof typed === 'string' ? codesOf(typed.replace(/\r\n?/g, '\n').replace(CONTROLS, '')) : own[name];
  };
  return textOfParts({ left: part('left'), centre: part('centre'), right: part('right') });
}

function areasOf(text: string): Wanted<'area'> {
  const areas: PrintArea[] = [];
  for (const piece of text.split(',').map(one => one.trim())) {
    if (piece === '') continue;
    const area = areaOfRef(piece);
    if (area === null) return refused(`${piece} is not a block of cells on this sheet.`);
    areas.push(wholeLines(area));
  }
  return wants(areas.length > 0 ? areas : null);
}

/** A block over the whole height or width of the sheet stands for whole columns or rows. */
function wholeLines(area: PrintArea): PrintArea {
  if (area.top === 1 && area.bottom === MAX_ROW) return { ...area, kind: 'cols' };
  return area.left === 1 && area.right === MAX_COL ? { ...area, kind: 'rows' } : area;
}

function titlesOf(sent: Sent): Wanted<'titles'> {
  const said = (name: string): string => textOf(sent[name]).replaceAll('$', '').trim();
  const [rows, cols] = [said('rows'), said('cols')];
  if (rows === '' && cols === '') return wants(null);
  const ends = (text: string, shape: RegExp, turn: (end: string) => number): readonly [number, number] | null => {
    const found = shape.exec(text);
    if (found === null) return null;
    const [first, last] = [turn(found[1]!), turn(found[2] ?? found[1]!)];
    return [Math.min(first, last), Math.max(first, last)];
  };
  const lines = rows === '' ? null : ends(rows, /^(\d+)\s*(?::\s*(\d+))?$/, Number);
  if (rows !== '' && lines === null) return refused(`${rows} is not rows of this sheet — write them as 1:2, or 1.`);
  const letters = ends(cols, /^([a-z]{1,3})\s*(?::\s*([a-z]{1,3}))?$/i, end => colNumber(end.toUpperCase()));
  if (cols !== '' && letters === null) {
    return refused(`${cols} is not columns of this sheet — write them as A:B, or A.`);
  }
  if (letters !== null && letters[1] > MAX_COL) return refused(`${cols} is not columns of this sheet.`);
  return wants({
    rows: lines && { top: lines[0], bottom: lines[1] },
    cols: letters && { left: letters[0], right: letters[1] },
  });
}

function setPaper(session: SessionState, key: SheetKey, changes: unknown): SessionAnswer {
  const at = paperAt(session, key);
  if (!at.ok) return at;
  const sent = recordOf(changes);
  const asked = ASKED.filter(aspect => Object.hasOwn(sent, aspect));
  if (asked.length === 0) return refused('Nothing about the paper was changed.');
  const rail = railOf(session);
  const before = rail.copy();
  for (const aspect of asked) {
    const wanted = WANTED[aspect](sent[aspect], rail.paperNow(at.part));
    const answer = wanted.ok ? rail.paperChange(key, aspect, wanted.value) : wanted;
    if (answer.ok) continue;
    rail.putBack(before);
    return refused(answer.why);
  }
  return done(session, {});
}

// ---- Page breaks at a cell ------------------------------------------------------------------------------------------------------

function pageBreak(session: SessionState, key: SheetKey, cell: CellPlace, how: string): SessionAnswer {
  const at = paperAt(session, key);
  if (!at.ok) return at;
  const { rows, cols } = at.now.breaks;
  /** A break is kept by the line that the page before it ends at. */
  const [row, col] = [cell.row - 1, cell.col - 1];
  let now: PageBreaks;
  if (how === 'put') {
    if (row === 0 && col === 0) {
      return refused(
        'A page break goes before a row or a column, and A1 has none before it. Choose the cell the new page starts at.',
      );
    }
    const put = (lines: readonly number[], line: number) =>
      line === 0 || lines.includes(line) ? lines : [...lines, line];
    now = { rows: put(rows, row), cols: put(cols, col) };
    if (now.rows === rows && now.cols === cols) {
      return refused(`There is a page break before ${placeRef(cell)} already.`);
    }
  } else if (['take', 'clear'].includes(how) && rows.length + cols.length === 0) {
    return refused('This sheet has no page breaks to take away.');
  } else if (how === 'take') {
    now = { rows: rows.filter(line => line !== row), cols: cols.filter(line => line !== col) };
    if (now.rows.length + now.cols.length === rows.length + cols.length) {
      return refused(
        "There is no page break along this cell's top or left edge to take away. Choose the cell just after the break.",
      );
    }
  } else if (how === 'clear') {
    now = { rows: [], cols: [] };
  } else return refused('That is not something to do with a page break.');
  const sorted = (lines: readonly number[]): readonly number[] => lines.toSorted((a, b) => a - b);
  const answer = railOf(session).paperChange(key, 'breaks', { rows: sorted(now.rows), cols: sorted(now.cols) });
  return answer.ok ? done(session, {}) : refused(answer.why);
}

export const paperMembers = { paperOf, setPaper, pageBreak };
