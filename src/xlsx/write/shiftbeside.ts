/**
 * What a workbook keeps beside its sheets' cells and this app does not move: it refuses rows and columns only where it names
 * cells of the sheet that changes. What names none stops nothing.
 */
import { partText } from '../read/parts.ts';
import { attr, decodeText, findTag, findTags, findTagsAmong, readTag } from '../read/tags.ts';
import type { PackageView, TagRecord } from '../read/types.ts';
import { closeOf, innerOf } from './elements.ts';
import { mentions } from './sheetnames.ts';
import type { SheetParts } from './shiftparts.ts';
import type { LineChange } from './types.ts';

// ---- In the workbook ------------------------------------------------------------------------------------------------------

type Bound = {
  readonly part: RegExp;
  /** The references that a part has; null for what cannot be read. */
  readonly names: (text: string) => readonly (string | null)[];
  readonly why: string;
};

const CONTROL_LINKS = ['fmlaLink', 'fmlaRange', 'fmlaGroup', 'fmlaTxbx'];
const OLDER_LINKS: ReadonlySet<string> = new Set(['FmlaLink', 'FmlaRange', 'FmlaGroup', 'FmlaTxbx', 'FmlaPict']);

const LINKED =
  'This workbook has a form control that is linked to cells here, which this app does not move. Insert or delete rows and columns here in Excel.';

const BOUND: readonly Bound[] = [
  {
    part: /^xl\/connections\.xml$/,
    names: text => findTags(text, 'parameter').flatMap(tag => attr(tag, 'cell') ?? []),
    why: 'A connection of this workbook takes a value from a cell here, which this app does not move. Insert or delete rows and columns here in Excel.',
  },
  {
    part: /^xl\/ctrlProps\/[^/]+$/,
    names: text => {
      const tag = findTag(text, 'formControlPr');
      return CONTROL_LINKS.flatMap(name => attr(tag, name) ?? []);
    },
    why: LINKED,
  },
  {
    part: /^xl\/drawings\/[^/]+\.vml$/,
    names: text =>
      text.includes('Fmla')
        ? findTagsAmong(text, OLDER_LINKS).flatMap(tag => (tag.empty ? [] : decodeText(innerOf(text, tag))))
        : [],
    why: LINKED,
  },
  {
    part: /^xl\/webextensions\/webextension[^/]*$/,
    names: text => (findTag(text, 'binding') === null ? [] : [null]),
    why: 'An add-in in this workbook is bound to cells, which this app does not move. Insert or delete rows and columns in it in Excel.',
  },
];

/** What names cells of a sheet by its name. One that names no sheet stands on its own, which refuses it by what it has. */
export function boundProblem(pkg: PackageView, sheet: string): string | null {
  const named = (ref: string | null): boolean => ref === null || (ref.includes('!') && mentions(ref, sheet));
  for (const part of pkg.names()) {
    const bound = BOUND.find(one => one.part.test(part));
    if (bound?.names(partText(pkg, part)).some(named)) return bound.why;
  }
  return null;
}

// ---- On the sheet -----------------------------------------------------------------------------------------------------------

/** By the last word of a relationship's type, or of an element's or extension's name. */
const UNMOVED: ReadonlyMap<string, string> = new Map([
  ['pivotTable', 'a PivotTable'],
  ['slicer', 'a slicer'],
  ['timeline', 'a timeline'],
  ['queryTable', 'data taken from a connection'],
  ['ctrlProp', 'a form control'],
  ['control', 'a control'],
  ['oleObject', 'an embedded object'],
  ['package', 'an embedded object'],
  ['image', 'a picture behind its cells'],
  ['chartEx', 'a chart of a newer kind (a waterfall, a treemap or the like)'],
  ['diagramData', 'a diagram'],
  ['namedSheetView', 'a sheet view'],
  ['tableSingleCells', 'cells linked to an XML map'],
  ['slicerList', 'a slicer'],
  ['timelineRefs', 'a timeline'],
  ['customSheetViews', 'a custom view'],
  ['dataConsolidate', 'a consolidation'],
  ['cellWatches', 'cells in the Watch Window'],
  ['smartTags', 'smart tags'],
  ['oleObjects', 'an embedded object'],
  ['controls', 'a control'],
  ['webPublishItems', 'a web publishing item'],
]);

const ELEMENTS: ReadonlySet<string> = new Set([
  'customSheetViews',
  'dataConsolidate',
  'cellWatches',
  'smartTags',
  'oleObjects',
  'controls',
  'webPublishItems',
]);

/**
 * What extensions hold that moves, or names no cell: the id of a data bar's newer half, slicers and timelines, which lie on
 * the sheet as things, and the Mac's page view.
 */
const MOVED_EXTENSIONS: ReadonlySet<string> = new Set([
  'x14:conditionalFormattings',
  'x14:dataValidations',
  'x14:sparklineGroups',
  'x14:id',
  'x14:slicerList',
  'x15:slicerList',
  'x15:timelineRefs',
  'mx:PLV',
]);

/** Relationships that move, or name no cell: data from a connection has a name or is a table; an image lies behind all cells. */
const MOVED_RELATIONS: ReadonlySet<string> = new Set(['slicer', 'timeline', 'queryTable', 'image']);

/** What of a custom view names cells by more than which was chosen. */
const VIEWED: ReadonlySet<string> = new Set(['pane', 'rowBreaks', 'colBreaks', 'autoFilter']);

/** Whether an element names cells that would not move with the others. */
function holdsCells(text: string, tag: TagRecord): boolean {
  const end = closeOf(text, tag)?.at ?? tag.end;
  if (tag.local === 'dataConsolidate') return findTag(text, 'dataRef', tag.end, end) !== null;
  return tag.local !== 'customSheetViews' || findTagsAmong(text, VIEWED, tag.end, end).length > 0;
}

/** What a relationship of some kind brings onto a sheet, in words. */
export const besideWords = (kind: string): string =>
  UNMOVED.get(kind) ?? `something of a kind this app does not know (${kind})`;

/** What a sheet has that does not move with its cells, in words; null for nothing. */
export function unmovedOn({ others }: SheetParts, text: string, tail: number, axis: LineChange['axis']): string | null {
  // Its columns are those of the data, and Excel keeps count of them.
  const other = others.find(kind => !MOVED_RELATIONS.has(kind) || (kind === 'queryTable' && axis === 'col'));
  if (other !== undefined) return besideWords(other);
  const element = findTagsAmong(text, ELEMENTS, tail).find(tag => holdsCells(text, tag));
  if (element) return UNMOVED.get(element.local)!;
  for (const ext of findTags(text, 'ext', tail)) {
    const first = /\S/.exec(text.slice(ext.end, ext.end + 1000))?.index ?? 0;
    const held = ext.empty ? null : readTag(text, ext.end + first);
    if (!MOVED_EXTENSIONS.has(held?.name ?? '')) {
      return UNMOVED.get(held?.local ?? '') ?? 'something added by a newer Excel';
    }
  }
  return null;
}
