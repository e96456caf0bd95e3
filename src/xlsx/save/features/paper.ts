/**
 * A sheet's paper, read back: each part of it that was set is as it was set, and every other as it was. What a sheet prints
 * and what repeats on every page stand among the workbook's names.
 */
import { papered, paperNow, printer, printNamed } from '../../rail/features/paper.ts';
import { viewed, viewNow } from '../../rail/features/view.ts';
import type { PaperValues } from '../../rail/types/entries.ts';
import { attr, decodeText, findTag, findTags, numberAttr, readTag } from '../../read/tags.ts';
import { MAX_COL, MAX_ROW } from '../../read/view.ts';
import {
  MARGIN_KEYS,
  PAPER_ELEMENTS,
  type PrinterPaper,
  pageOf,
  readPaper,
  type SheetPaper,
} from '../../tools/paper.ts';
import { areaOfRef, areaWords, PRINT_AREA, PRINT_TITLES, refsIn } from '../../tools/printnames.ts';
import { withPageSetUpPr } from '../../write/sheetxml.ts';
import { placeOn } from '../claims.ts';
import { childrenIn, innerOf, without } from '../text.ts';
import type { BookCheck, ReadBack, SheetClaims, Strip } from '../types.ts';

const json = (value: unknown): string => JSON.stringify(value);
/** A record as text, its members in one order. */
const plain = (value: object): string => json(Object.entries(value).sort(([a], [b]) => (a < b ? -1 : 1)));

/**
 * The search ends where the cells begin, because the element stands in <sheetPr> ahead of them and
 * the cells can be long. No tag gives an empty text, so two sheets without one compare as equal.
 */
const setUpTag = (text: string): string => {
  const tag = findTag(text, 'pageSetUpPr', 0, findTag(text, 'sheetData')?.start);
  return tag === null ? '' : text.slice(tag.start, tag.end);
};

/** The attributes of a page that a person sets; its printer's are none of them. */
const OF_A_PAGE: ReadonlySet<string> = new Set([
  'paperSize',
  'orientation',
  'scale',
  'fitToWidth',
  'fitToHeight',
  'firstPageNumber',
  'useFirstPageNumber',
  'pageOrder',
  'blackAndWhite',
  'draft',
  'cellComments',
  'errors',
]);

/**
 * These are things like horizontalDpi or r:id, which a change of the page must carry over. They
 * are compared as a list, so their order counts as well.
 */
const othersOf = (paper: SheetPaper): string => json([...(paper.setup ?? [])].filter(([name]) => !OF_A_PAGE.has(name)));

/** The elements of a paper stand once each, in their order and among themselves. */
function isInOrder(text: string): boolean {
  const table = findTag(text, 'sheetData');
  // Without cells there is no place to count from, and the sheet fails.
  if (table === null) return false;
  // An empty <sheetData/> ends with its own tag. Otherwise the end is just past the closing tag,
  // looked for under the name as written, prefix included.
  const end = table.empty ? table.end : text.indexOf('>', text.indexOf(`</${table.name}`, table.end)) + 1;
  const locals = childrenIn(text, end, text.length).map(({ tag }) => tag.local);
  // The set's own order serves as the order of the file format. `first` is -1 for a sheet with no
  // paper elements.
  const [order, first] = [[...PAPER_ELEMENTS], locals.findIndex(local => PAPER_ELEMENTS.has(local))];
  // Each paper element becomes its place in that order, so elements in the right order give rising
  // numbers.
  const own = locals.filter(local => PAPER_ELEMENTS.has(local)).map(local => order.indexOf(local));
  // Each place must be greater than the one before, which refuses a wrong order and an element
  // given twice. Then as many elements as were found, counted from the first, must all be of the
  // paper: margins, something else, page makes two found, but the second of the slice is the
  // stranger. With none found both tests pass.
  return (
    own.every((place, at) => at === 0 || place > own[at - 1]!) &&
    locals.slice(first, first + own.length).every(local => PAPER_ELEMENTS.has(local))
  );
}

/** Whether a page says what Excel gives a sheet that had none: this computer's paper and how it stands. */
export const isMadePage = ({ setup }: SheetPaper, { paperSize, orientation }: PrinterPaper): boolean =>
  json([...(setup ?? [])]) ===
  json([...(paperSize === 1 ? [] : [['paperSize', String(paperSize)]]), ['orientation', orientation]]);

/** Breaks say how many they are, and there is no list of none. */
function countsItself(element: string | undefined, breaks: SheetPaper['breaks']['rows']): boolean {
  // No element is right only when there are no breaks. An element with no breaks in it fails
  // further down.
  if (element === undefined) return breaks.length === 0;
  // Two breaks of which one is manual must say count="2" and manualBreakCount="1". Both have to be
  // written, even a count of 0.
  const counts = { count: breaks.length, manualBreakCount: breaks.filter(({ man }) => man).length };
  const says = readTag(element, 0)?.attrs;
  return breaks.length > 0 && Object.entries(counts).every(([name, count]) => says?.get(name) === String(count));
}

/**
 * The values are those of the whole paper as it should stand now, while `changed` says which of
 * them were set. Only those are compared with the values; the rest are held to the sheet as it
 * was.
 */
type PaperWanted = PaperValues & {
  readonly changed: ReadonlySet<keyof PaperValues>;
  /** The sheet was first put in the page map, which gives it a page too. */
  readonly mapped: boolean;
};

function paperProblems(
  name: string,
  was: string,
  now: string,
  wanted: PaperWanted,
  printerPaper: PrinterPaper,
): string[] {
  const problems: string[] = [];
  const say = (phrase: string): void => void problems.push(`${name}: ${phrase}`);
  const [before, after] = [readPaper(was), readPaper(now)];
  const { changed } = wanted;
  // The element's text has to be the same to the letter. One that is absent on both sides passes,
  // and one that appeared or went is a problem.
  const kept = (local: string): void => {
    if (before.elements.get(local) !== after.elements.get(local)) say(`its ${local} changed, and nothing changed it`);
  };

  if (changed.has('margins')) {
    // If the element is gone this is an empty map, so each margin reads as undefined and is told
    // of.
    const says = readTag(after.elements.get('pageMargins') ?? '', 0)?.attrs ?? new Map<string, string>();
    const got = MARGIN_KEYS.map(key => says.get(key));
    const meant = MARGIN_KEYS.map(key => wanted.margins[key]);
    // The texts are compared as numbers, so 0.70 and 0.7 are the same margin.
    if (got.some((text, at) => text === undefined || Number(text) !== meant[at])) {
      say(`its margins read as ${got.join(', ')}, and should be ${meant.join(', ')}`);
    } else if (says.size !== MARGIN_KEYS.length) say('its margins say something besides the six margins');
  } else kept('pageMargins');

  if (changed.has('options')) {
    // `gridLinesSet` is no part of what was set, so it is split off and held to what the sheet
    // said before.
    const { gridLinesSet, ...got } = after.options;
    if (plain(got) !== plain(wanted.options)) say('what it prints besides its cells is not what was set');
    if (gridLinesSet !== before.options.gridLinesSet) say('its print options say something else that changed');
  } else kept('printOptions');

  // Any change but one of breaks gives a page to a sheet that had none, and so does the page map.
  // If breaks alone changed, `kept` below demands that no page appeared.
  const pageless = wanted.mapped || [...changed].some(aspect => aspect !== 'breaks');
  if (changed.has('page')) {
    const got = pageOf(after.setup, after.fitToPage, printerPaper);
    // The test for null stands by itself, so a sheet with no page element fails whatever pageOf
    // answers for it.
    if (after.setup === null || plain(got) !== plain(wanted.page)) {
      say(`its page reads as ${json(got)}, and should be ${json(wanted.page)}`);
    }
    if (othersOf(before) !== othersOf(after)) say('its page says something besides what was changed');
  } else if (pageless && before.setup === null) {
    // The page was not set by anyone here, so it may say nothing but the printer's paper and
    // orientation.
    if (!isMadePage(after, printerPaper)) say("the page made for it is not its printer's, as Excel makes one");
  } else kept('pageSetup');

  const { fitToPage } = wanted.page;
  // Fitting to pages is said in <sheetPr>, apart from the page element. The old text is given the
  // wanted value by the same function that serves for writing, and the two tags must then match.
  // If the page did not change, the tag has to be as it was.
  const meant = changed.has('page') ? withPageSetUpPr(was, 'fitToPage', fitToPage ? '1' : null) : was;
  if (setUpTag(now) !== setUpTag(meant)) {
    say(`it does not say ${fitToPage ? 'it is fitted to pages' : 'it prints at its scale'}, as the page does`);
  }

  if (changed.has('headers')) {
    const [got, headers] = [after.headerFooter, wanted.headers];
    if (plain(got) !== plain(headers))
      say(`its headers and footers read as ${json(got)}, and should be ${json(headers)}`);
  } else kept('headerFooter');

  if (changed.has('breaks')) {
    for (const axis of ['rows', 'cols'] as const) {
      // The ids are taken in the order of the file and the wanted ones are sorted, so breaks
      // written out of order fail too.
      const ids = after.breaks[axis].map(({ id }) => id).join(', ') || 'none';
      // Doubled breaks count once: 9, 4 and 9 become "4, 9".
      const should = [...new Set(wanted.breaks[axis])].sort((a, b) => a - b).join(', ') || 'none';
      const between = axis === 'rows' ? 'between rows' : 'between columns';
      if (ids !== should) say(`its page breaks ${between} are after ${ids}, and should be after ${should}`);
      const local = axis === 'rows' ? 'rowBreaks' : 'colBreaks';
      if (!countsItself(after.elements.get(local), after.breaks[axis])) say(`its ${local} are not counted as they are`);
      // Breaks that were there before are known by their id, and their whole text must be kept,
      // such as a min that a new break would not have.
      const own = new Map(before.breaks[axis].map(({ id, text }) => [id, text]));
      for (const { id, text } of after.breaks[axis]) {
        const had = own.get(id);
        // A break between rows runs across the columns, so its reach is counted in columns, and
        // the other way round. Counting starts at 0, hence the less one.
        const reach = axis === 'rows' ? MAX_COL - 1 : MAX_ROW - 1;
        // The attributes are compared as a list, so a new break has to say id, max and man in that
        // order and nothing more. One after row 4 begins with id="4" and ends with man="1".
        const as = json([...(readTag(text, 0)?.attrs ?? [])]);
        if (had !== undefined && had !== text) say('a page break it had changed');
        else if (had === undefined && as !== json([...Object.entries({ id: `${id}`, max: `${reach}`, man: '1' })])) {
          say('a page break put in is not as Excel writes one');
        }
      }
    }
  } else {
    kept('rowBreaks');
    kept('colBreaks');
  }
  // The order is looked at whatever changed, since any new element could have been put in the
  // wrong place.
  if (!isInOrder(now)) say('what it says of its paper is not in the order of the file format');
  return problems;
}

// ---- What prints, and what repeats --------------------------------------------------------------------------------------------

type PrintWanted = {
  /**
   * `name` and `place` together pick out one defined name, as each sheet may have its own print
   * area and titles under the same names.
   */
  readonly name: string;
  /** Where the sheet stands now, and its name. */
  readonly place: number;
  readonly sheet: string;
  readonly what: string;
  /** The blocks it is to name, in order; null for a name taken away. */
  readonly areas: string | null;
};

/**
 * Wanted and written areas both go through this, so they are compared in the same words. The order
 * of the blocks counts.
 */
const blocks = (areas: readonly Parameters<typeof areaWords>[0][]): string =>
  areas.map(area => areaWords(area)).join(', ');

function printWanted({ rail, now }: BookCheck): readonly PrintWanted[] {
  return printNamed(rail).flatMap((entry): PrintWanted | [] => {
    // The place is where the sheet stands after all changes. A sheet that is gone has none and is
    // passed over.
    const place = now.findIndex(({ key }) => key === entry.sheet);
    if (place < 0) return [];
    const on = { place, sheet: now[place]!.name };
    if (entry.aspect === 'area') {
      // A cleared area is null and stays null, which printNameProblem takes to mean that the name
      // must be gone.
      return { ...on, name: PRINT_AREA, what: 'its print area', areas: entry.value && blocks(entry.value) };
    }
    const { rows = null, cols = null } = entry.value ?? {};
    // Columns come before rows, and the written name has to keep that order. The 1s only fill out
    // the block: its kind says that whole columns or whole rows are meant.
    const titles = [
      ...(cols ? [{ ...cols, top: 1, bottom: 1, kind: 'cols' } as const] : []),
      ...(rows ? [{ ...rows, left: 1, right: 1, kind: 'rows' } as const] : []),
    ];
    const what = 'what it repeats on every page';
    return { ...on, name: PRINT_TITLES, what, areas: entry.value && blocks(titles) };
  });
}

function printNameProblem(text: string, { name, place, sheet, what, areas }: PrintWanted): string | null {
  // The name alone would not do, since another sheet's print area has the same one. The place in
  // localSheetId decides.
  const tag = findTags(text, 'definedName').find(
    one => attr(one, 'name') === name && numberAttr(one, 'localSheetId') === place,
  );
  if (areas === null) return tag ? `the workbook still names ${what} for "${sheet}", which was cleared` : null;
  // The text is decoded first, because a sheet's name in it may hold an escaped sign such as
  // &amp;.
  const held = tag ? decodeText(innerOf(text, tag)) : '';
  if (held === '') return `the workbook does not name ${what} for "${sheet}"`;
  const refs = refsIn(held) ?? [];
  // References to another sheet, or ones that cannot be read as an area, are dropped here. The
  // counts below then differ: One!$A$1:$C$5 for the sheet Two is one reference and no area, which
  // is a problem. Sheet names are compared without regard to case.
  const got = refs.flatMap(([on, ref]) => (on.toUpperCase() === sheet.toUpperCase() ? (areaOfRef(ref) ?? []) : []));
  return got.length === refs.length && blocks(got) === areas
    ? null
    : `the workbook names ${what} for "${sheet}" as ${held}, which is not what was set`;
}

/** The workbook part without some print names. */
const lessNames =
  (check: BookCheck, wanted: readonly PrintWanted[]): Strip =>
  (text, side) => {
    // A sheet may stand elsewhere on the other side, so its place is worked out for the side being
    // read.
    const ids = new Set(wanted.map(({ name, place }) => `${name}|${placeOn(check, side, place)}`));
    const left = without(
      text,
      'definedName',
      tag => !ids.has(`${attr(tag, 'name')}|${numberAttr(tag, 'localSheetId') ?? ''}`),
    );
    // When no name is left the list around them goes too. Otherwise a workbook given its first
    // print name would still differ from the one before by an empty list.
    return findTags(left, 'definedName').length === 0 ? without(left, 'definedNames') : left;
  };

export const paperReadBack: ReadBack = {
  kinds: ['paper'],
  // Only print areas and titles are kept in the workbook part. If none of them was set, nothing is
  // claimed there, and a change in it is not excused by the paper.
  claims: check => {
    const wanted = printWanted(check);
    if (wanted.length === 0) return null;
    return {
      words: 'the names of what its sheets print',
      names: wanted.map(({ name, place }) => `${name}|${place}`),
      strips: new Map([[check.opened.book.workbookPart, lessNames(check, wanted)]]),
    };
  },
  book: check => {
    const text = check.after.text(check.after.book.workbookPart);
    return printWanted(check).flatMap(one => printNameProblem(text, one) ?? []);
  },
  sheet: ({ rail }, { name }, part): SheetClaims | null => {
    if (!papered(rail, part)) return null;
    const now = paperNow(rail, part);
    // The page map counts only if the mode itself was changed and is still the page break preview.
    // A sheet that was opened in that mode was given no page by it.
    const view = viewed(rail, part) ? viewNow(rail, part) : null;
    const mapped = view?.changed.has('mode') === true && view.mode === 'pageBreakPreview';
    return {
      cuts: { papered: true },
      ...(now.changed.has('page') ? { fitToPage: now.page.fitToPage } : {}),
      // The values wanted and the printer's paper are joined here, and the texts of the sheet
      // before and after come from the caller.
      problems: (was, is) => paperProblems(name, was, is, { ...now, mapped }, printer(rail)),
    };
  },
};
