import { noteInSift, siftNames, siftOf, siftPlan, sortNoteOf } from '../../rail/features/siftswritten.ts';
import { standing, stands } from '../../rail/state.ts';
import type { RailState } from '../../rail/types/state.ts';
import { bothCorners } from '../../read/areas.ts';
import { parseRange } from '../../read/sheet.ts';
import { attr, decodeText, findTag, findTags, flagAttr } from '../../read/tags.ts';
import { colourDxf, keepsBack, readAutoFilter, sortNoteXml } from '../../tools/sift.ts';
import type { SiftColumn } from '../../tools/types.ts';
import { placeOn } from '../claims.ts';
import { childrenIn, cutOut, elementsOf, endOf, type Found, innerOf, spanOf, withoutTags } from '../text.ts';
import type { BookCheck, ReadBack, SheetClaims, Strip } from '../types.ts';

const prefixOf = (text: string, local: string): string => /^(.+):/.exec(findTag(text, local)?.name ?? '')?.[1] ?? '';

// ---- One column's sift ------------------------------------------------------------------------------------------------------

/** The colours that the saved stylesheet's own formats hold. */
const coloursIn = (styles: string): readonly (string | null)[] => {
  const list = findTag(styles, 'dxfs');
  if (list === null) return [];
  return elementsOf(styles, 'dxf', list.end, endOf(styles, list)).map(({ text }) => {
    const rgb = attr(findTag(text, 'fgColor'), 'rgb');
    return rgb !== null && /^[\da-f]{8}$/i.test(rgb) ? rgb.toUpperCase() : null;
  });
};

/** What a column says of the rows it keeps, as text: two that say the same are the same sift. */
function says(column: SiftColumn, colours: readonly (string | null)[]): string {
  const { colId, kind } = column;
  const all = (...more: readonly unknown[]): string => JSON.stringify([colId, kind, ...more]);
  switch (column.kind) {
    case 'values': {
      const days = column.dates.map(({ year, month = 0, day = 0, group }) => [
        year,
        group === 'year' ? 0 : month,
        group === 'day' ? day : 0,
        group,
      ]);
      return all(column.values, column.blank, days);
    }
    case 'custom':
      return all(
        column.and,
        column.conditions.map(({ op, val }) => [op, val]),
      );
    case 'top':
      return all(column.top, column.percent, column.val, column.filterVal);
    case 'average':
      return all(column.above, column.val);
    case 'colour':
      return all(column.font, column.rgb?.toUpperCase() ?? colours[column.dxfId ?? -1] ?? column.dxfId);
    default:
      return all(column.xml);
  }
}

const sameColumn = (got: SiftColumn, wanted: SiftColumn, colours: readonly (string | null)[]): boolean =>
  wanted.unchanged && wanted.xml !== null ? got.xml === wanted.xml : says(got, colours) === says(wanted, colours);

function sameColumns(
  got: readonly SiftColumn[],
  wanted: readonly SiftColumn[],
  colours: readonly (string | null)[],
): boolean {
  const ordered = [...wanted].sort((a, b) => a.colId - b.colId);
  return got.length === ordered.length && ordered.every((column, at) => sameColumn(got[at]!, column, colours));
}

// ---- A sheet --------------------------------------------------------------------------------------------------------------------

const childOf = (text: string, local: string): Found | null => {
  const table = findTag(text, 'sheetData');
  const from = table === null ? text.length : endOf(text, table);
  return childrenIn(text, from, text.length).find(({ tag }) => tag.local === local) ?? null;
};

function* siftProblems(
  rail: RailState,
  part: string,
  now: string,
  colours: readonly (string | null)[],
): Generator<string> {
  const wanted = siftOf(rail, part);
  if (wanted === null) return;
  const element = childOf(now, 'autoFilter');
  if (wanted.off) {
    if (element) yield 'its sift buttons were taken away, and are still there';
  } else if (element === null) yield 'it has no sift buttons, and should';
  else {
    const got = readAutoFilter(element.text)!;
    if (got.ref !== bothCorners(wanted.area))
      yield `its sift is on ${got.ref}, and should be on ${bothCorners(wanted.area)}`;
    if (!sameColumns(got.columns, wanted.columns, colours)) yield 'its sift is not the one made';
    if (got.sortState !== wanted.sortState && !noteInSift(rail, part)) yield 'its sift notes another sort';
  }
  const head = findTag(now, 'sheetPr', 0, findTag(now, 'sheetData')?.start);
  const mark = attr(head, 'filterMode');
  const sifted = !wanted.off && keepsBack(wanted);
  if (sifted ? mark !== '1' : mark !== null) yield sifted ? 'it does not say it is sifted' : 'it says it is sifted';
}

/** What a filter says besides its note of a sort, however its start tag is written. */
function lessNote(text: string): string {
  const tag = findTag(text, 'autoFilter');
  if (tag === null) return '';
  const area = parseRange(attr(tag, 'ref') ?? '');
  const attributes = [...tag.attrs].filter(([name]) => area === null || name !== 'ref');
  const inner = innerOf(text, tag);
  const notes = elementsOf(inner, 'sortState').map(spanOf);
  return JSON.stringify([area, attributes, cutOut(inner, notes)]);
}

function* sortProblems(rail: RailState, part: string, was: string, now: string): Generator<string> {
  const prefix = prefixOf(now, 'sheetData');
  const inside = noteInSift(rail, part);
  if (inside) {
    const [before, after] = [childOf(was, 'autoFilter')?.text, childOf(now, 'autoFilter')?.text];
    const noted = after === undefined ? null : (elementsOf(after, 'sortState')[0]?.text ?? null);
    if (after === undefined) yield 'it was sorted through its sift, and has no sift';
    else if (noted !== sortNoteXml(inside, prefix)) yield 'its sift does not keep the note of the sort made through it';
    if (after !== undefined && siftOf(rail, part) === null && lessNote(before ?? '') !== lessNote(after)) {
      yield 'its sift changed in more than the note of a sort';
    }
  }
  const own = sortNoteOf(rail, part, 'sheet');
  if (own && childOf(now, 'sortState')?.text !== sortNoteXml(own, prefix)) {
    yield 'the note of its sort is not as Excel writes it';
  }
}

export const siftsReadBack: ReadBack = {
  kinds: ['sift'],
  formats: ({ rail, after }) => {
    const prefix = prefixOf(after.text(rail.stylesPart ?? ''), 'styleSheet');
    return siftPlan(rail).dxfs.map(rgb => colourDxf(rgb, prefix && `${prefix}:`));
  },
  sheet: ({ rail, after }, { name }, part): SheetClaims | null => {
    if (!siftPlan(rail).sheets.has(part)) return null;
    const sift = siftOf(rail, part) !== null;
    const problems = (was: string, now: string): readonly string[] =>
      [
        ...siftProblems(rail, part, now, coloursIn(after.text(rail.stylesPart ?? ''))),
        ...sortProblems(rail, part, was, now),
      ].map(phrase => `${name}: ${phrase}`);
    return {
      cuts: {
        sifted: {
          sift: sift || noteInSift(rail, part) !== null,
          sort: sortNoteOf(rail, part, 'sheet') !== null,
          filterMode: sift,
        },
      },
      problems,
    };
  },
};

// ---- Tables ---------------------------------------------------------------------------------------------------------------------

function childOfTable(text: string, local: string): Found | null {
  const table = findTag(text, 'table');
  if (table === null) return null;
  return childrenIn(text, table.end, endOf(text, table)).find(({ tag }) => tag.local === local) ?? null;
}

/** A table's text without what a sift or a sort wrote there. */
const lessSifted =
  (rail: RailState, part: string, sheet: string) =>
  (text: string): string => {
    const own = [
      siftOf(rail, sheet, part) && childOfTable(text, 'autoFilter'),
      sortNoteOf(rail, sheet, part) && childOfTable(text, 'sortState'),
    ];
    return cutOut(text, own.filter(found => found !== null).map(spanOf));
  };

/** The tables that a sift or a sort stands on, with the sheets of these that still stand. */
function tablesWritten({ rail, gone }: BookCheck): readonly (readonly [part: string, sheet: string])[] {
  const sifted = standing(rail, 'sift').map(({ part, target }) => [target, part] as const);
  const sorted = standing(rail, 'led').map(({ part, sortState }) => [sortState?.where ?? null, part] as const);
  const tables = new Map<string, readonly [part: string, sheet: string]>();
  for (const [table, sheet] of [...sifted, ...sorted]) {
    const isTable = table !== null && table !== 'sheet' && table !== 'sift';
    if (isTable && !gone.has(table)) tables.set(`${table}|${sheet}`, [table, sheet]);
  }
  return [...tables.values()];
}

function* tableProblems(check: BookCheck, part: string, sheet: string): Generator<string> {
  const { rail, after } = check;
  if (!after.has(part)) {
    yield 'the table is not there';
    return;
  }
  const now = after.text(part);
  const wanted = siftOf(rail, sheet, part);
  const filter = childOfTable(now, 'autoFilter');
  if (wanted?.off && filter) yield 'its sift buttons were taken away, and are still there';
  if (wanted && !wanted.off) {
    const got = filter && readAutoFilter(filter.text);
    if (!got) yield 'it has no sift buttons, and should';
    else {
      const colours = coloursIn(after.text(rail.stylesPart ?? ''));
      const same = got.ref === bothCorners(wanted.area) && sameColumns(got.columns, wanted.columns, colours);
      if (!same) yield 'its sift is not the one made';
    }
  }
  const note = sortNoteOf(rail, sheet, part);
  if (note && childOfTable(now, 'sortState')?.text !== sortNoteXml(note, prefixOf(now, 'table'))) {
    yield 'the note of its sort is not as Excel writes it';
  }
}

export const siftedTablesReadBack: ReadBack = {
  kinds: [],
  claims: check => {
    const strips = new Map(
      tablesWritten(check).map(([part, sheet]) => [part, lessSifted(check.rail, part, sheet)] as const),
    );
    return strips.size === 0 ? null : { words: 'its sift and its sort', strips };
  },
  book: check =>
    tablesWritten(check).flatMap(([part, sheet]) =>
      [...tableProblems(check, part, sheet)].map(phrase => `${part}: ${phrase}`),
    ),
};

// ---- The names of sifts -----------------------------------------------------------------------------------------------------------

const NAME = '_xlnm._FilterDatabase';

const nameAt = (text: string, place: number) =>
  findTags(text, 'definedName').find(tag => attr(tag, 'name') === NAME && attr(tag, 'localSheetId') === String(place));

/** Excel quotes the sheet's name only where it must, and takes it either way. */
const plainRef = (ref: string): string =>
  ref.replace(/^'((?:[^']|'')*)'!/, (_, name: string) => `${name.replaceAll("''", "'")}!`).toUpperCase();

const lessNames =
  (check: BookCheck, places: readonly number[]): Strip =>
  (text, side) => {
    const own = places.flatMap(place => nameAt(text, placeOn(check, side, place) ?? -1) ?? []);
    const left = withoutTags(text, own);
    const list = findTag(left, 'definedNames');
    const made = list !== null && list.attrs.size === 0 && innerOf(left, list).trim() === '';
    return made ? withoutTags(left, [list]) : left;
  };

export const siftNamesReadBack: ReadBack = {
  kinds: [],
  claims: check => {
    const { rail, opened } = check;
    if (!stands(rail, 'sift')) return null;
    const places = [...siftNames(rail).keys()];
    if (places.length === 0) return null;
    return {
      words: 'the names of its sifts',
      names: places.map(place => `${NAME}|${place}`),
      strips: new Map([[opened.book.workbookPart, lessNames(check, places)]]),
    };
  },
  book: ({ rail, after }) => {
    const text = after.text(after.book.workbookPart);
    return [...siftNames(rail)].flatMap(([place, { sheet, ref }]) => {
      const tag = nameAt(text, place);
      if (!tag) return [`the workbook part does not name the sift on sheet ${place + 1}`];
      const held = decodeText(innerOf(text, tag));
      if (plainRef(held) !== `${sheet}!${ref}`.toUpperCase()) {
        return [`the workbook part names the sift on sheet ${place + 1} as ${held}, and should name ${sheet}!${ref}`];
      }
      return flagAttr(tag, 'hidden') ? [] : [`the workbook part shows the name of the sift on sheet ${place + 1}`];
    });
  },
};
