/**
 * What macros may use of Excel's objects: each kind of object with the members that are read or called and what they
 * answer, and those that are given a value. The check goes by this list; `book.ts`, `cells.ts` and `paint.ts` carry it out.
 */

export type ObjectKind = 'application' | 'workbook' | 'sheets' | 'sheet' | 'cells' | 'lines' | 'font' | 'interior';

type Members = {
  /** What refusals call the object. */
  readonly words: string;
  readonly reads: ReadonlyMap<string, ObjectKind | 'value'>;
  readonly sets: ReadonlySet<string>;
  /** What it answers to values in brackets. */
  readonly item?: ObjectKind;
};

const listed = (words: string): string[] => words.split(' ').filter(word => word !== '');

const members = (
  words: string,
  reads: { readonly [K in ObjectKind | 'value']?: string },
  sets = '',
  item?: ObjectKind,
): Members => ({
  words,
  reads: new Map(
    Object.entries(reads).flatMap(([kind, names]) =>
      listed(names).map((name): [string, ObjectKind | 'value'] => [name, kind as ObjectKind | 'value']),
    ),
  ),
  sets: new Set(listed(sets)),
  ...(item && { item }),
});

const SETTINGS = 'screenupdating displayalerts enableevents';

const CELLS = {
  value: 'value value2 row column count select activate clearcontents address',
  cells: 'cells item offset resize entirerow entirecolumn end',
  lines: 'rows columns',
  font: 'font',
  interior: 'interior',
};
const GIVEN_CELLS =
  'value value2 formula formular1c1 numberformat horizontalalignment verticalalignment wraptext shrinktofit ' +
  'orientation indentlevel addindent readingorder mergecells columnwidth';

export const MEMBERS_OF: { readonly [K in ObjectKind]: Members } = {
  application: members(
    'the application',
    {
      sheet: 'activesheet',
      cells: 'activecell selection range cells',
      lines: 'rows columns',
      workbook: 'activeworkbook thisworkbook',
      sheets: 'worksheets sheets',
      value: SETTINGS,
    },
    `${SETTINGS} cutcopymode`,
  ),
  workbook: members('a workbook', { sheets: 'worksheets sheets', sheet: 'activesheet' }),
  sheets: members('a list of sheets', { value: 'count', sheet: 'item' }, '', 'sheet'),
  sheet: members('a sheet', { cells: 'range cells', lines: 'rows columns', value: 'name select activate' }),
  cells: members('a block of cells', CELLS, GIVEN_CELLS, 'cells'),
  lines: members(
    'a list of rows or columns',
    { ...CELLS, cells: CELLS.cells.replace('item ', ''), lines: 'rows columns item' },
    GIVEN_CELLS,
    'lines',
  ),
  font: members('a font', {}, 'bold italic color tintandshade'),
  interior: members('a fill', {}, 'color pattern patterncolorindex tintandshade patterntintandshade colorindex'),
};

/** Every member that some object has. */
export const MEMBERS: ReadonlySet<string> = new Set(
  Object.values(MEMBERS_OF).flatMap(({ reads, sets }) => [...reads.keys(), ...sets]),
);
