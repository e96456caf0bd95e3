/**
 * The kinds of entry: the key each is kept under, what taking it back does, what a change of it is about, where it stands
 * and what becomes of it with its cells. A new kind that leaves one of these out does not compile.
 */
import type { NamePlace } from '../tools/types.ts';
import * as beside from './lines/placedbeside.ts';
import { apart, ofSheet } from './lines/placedbeside.ts';
import * as cells from './lines/placedcells.ts';
import type {
  About,
  CellKey,
  EntryKey,
  EntryOf,
  KindFacts,
  Placed,
  PlaceKey,
  RailEntry,
  RailKind,
  SheetKey,
  ViewEntry,
} from './types/entries.ts';

/** Each part's own number, given when it is first asked for. */
const partNumbers = new Map<string, number>();

/** Wider than a row, and more than a sheet's cells: places just past its edges have keys of their own too. */
export const PER_ROW = 16_386;
export const PER_PART = 2 ** 35;

/** A cell's key within the workbook's parts. It is a number, which a map of many cells finds far sooner than a text. */
export function placeKey(part: string, row: number, col: number): PlaceKey {
  let number = partNumbers.get(part);
  if (number === undefined) {
    number = partNumbers.size;
    partNumbers.set(part, number);
  }
  return number * PER_PART + row * PER_ROW + col;
}

/** A cell as the calculator names it: its sheet, row and column. */
export const cellKey = (sheet: SheetKey, row: number, col: number): CellKey => `${sheet}:${row}:${col}`;

/** Of a name that the file brought. */
export const fileNameKey = ({ name, scope }: NamePlace): string => `nm:f:${name.toLowerCase()}|${scope}`;

/** Of what a chart or a drawing of the file says at a place among its formulas. */
export const drawnKey = (part: string, at: number): EntryKey => `dr:${part}:${at}`;

/** The aspects of a sheet's view and of its paper, each with what its key begins with. */
export const VIEW_KEYS: { readonly [A in ViewEntry['aspect']]: string } = {
  zoom: 'vz',
  gridlines: 'vg',
  headings: 'vh',
  panes: 'vp',
  tab: 'vt',
  mode: 'vm',
  mapZoom: 'vy',
  formulas: 'vf',
};

export const PAPER_KEYS: { readonly [A in EntryOf<'paper'>['aspect']]: string } = {
  margins: 'pm',
  options: 'po',
  page: 'ps',
  headers: 'ph',
  area: 'pa',
  titles: 'pt',
  breaks: 'pb',
};

/** Where it stands is always said; the rest only where it differs from most kinds. */
type Given<E extends RailEntry> = Pick<KindFacts<E>, 'key'> & Placed<E> & Partial<KindFacts<E>>;

const fixed = <K extends RailKind>(facts: Given<EntryOf<K>>): KindFacts<EntryOf<K>> => ({
  undo: 'under',
  about: ['rest'],
  ordered: false,
  ...facts,
});

/** Of kinds that lie over each other on the same cells. */
const byId = (prefix: string) => ({
  key: (entry: { readonly id: number }): EntryKey => `${prefix}:${entry.id}`,
  ordered: true,
});
const bySheet =
  (prefix: string) =>
  (entry: { readonly sheet: SheetKey }): EntryKey =>
    `${prefix}:${entry.sheet}`;
const byCell =
  (prefix: string) =>
  (entry: { readonly sheet: SheetKey; readonly ref: string }): EntryKey =>
    `${prefix}:${entry.sheet}:${entry.ref}`;

const EVERYTHING: readonly About[] = ['values', 'looks', 'sheets', 'frame', 'rest'];

export const KINDS: { readonly [K in RailKind]: KindFacts<EntryOf<K>> } = {
  value: fixed<'value'>({ key: e => placeKey(e.part, e.row, e.col), about: ['values', 'looks'], ...cells.value }),
  back: fixed<'back'>({
    key: e => backKey(slotOf(e)),
    areas: e => factsOf(e.under).areas(e.under),
    // It goes with what lies under it.
    moved: e => e,
    refuses: () => null,
    copied: () => null,
  }),
  format: fixed<'format'>({ ...byId('f'), about: ['looks'], ...cells.format }),
  width: fixed<'width'>({ key: e => `w:${e.sheet}:${e.col}`, ...cells.width }),
  clear: fixed<'clear'>({ ...byId('c'), undo: 'members', about: ['values', 'looks'], ...cells.clear }),
  led: fixed<'led'>({ ...byId('l'), undo: 'members', ...cells.led }),
  merge: fixed<'merge'>({ ...byId('m'), about: ['values', 'looks', 'rest'], ...cells.merge }),
  unmerge: fixed<'unmerge'>({ ...byId('u'), about: ['values', 'looks', 'rest'], ...cells.unmerge }),
  rows: fixed<'rows'>({ ...byId('r'), about: ['values', 'rest'], ...cells.heights }),
  cols: fixed<'cols'>({ ...byId('k'), ...cells.cols }),
  outline: fixed<'outline'>({ ...byId('o'), about: ['values', 'rest'], ...cells.outline }),
  sift: fixed<'sift'>({ key: e => `sf:${e.part}|${e.target ?? ''}`, about: ['values', 'rest'], ...beside.sift }),
  table: fixed<'table'>({ key: e => `tb:${e.target}`, about: EVERYTHING, ...beside.table }),
  rules: fixed<'rules'>({ key: e => `ru:${e.part}`, ...beside.rules }),
  subtotals: fixed<'subtotals'>({ ...byId('st'), undo: 'own', ...beside.subtotals }),
  shift: fixed<'shift'>({ ...byId('sh'), undo: 'own', about: EVERYTHING, ...cells.shift }),
  // Formulas add up runs of sheets in their order.
  'sheet-order': fixed<'sheet-order'>({ key: () => 'so', about: ['sheets', 'values'], ...apart }),
  'sheet-name': fixed<'sheet-name'>({ key: bySheet('sn'), about: ['sheets'], ...apart }),
  'sheet-add': fixed<'sheet-add'>({
    key: bySheet('sa'),
    undo: 'own',
    about: ['sheets', 'values', 'looks'],
    ...apart,
  }),
  'sheet-delete': fixed<'sheet-delete'>({
    key: bySheet('sd'),
    undo: 'own',
    about: ['sheets', 'values'],
    ...apart,
  }),
  'sheet-state': fixed<'sheet-state'>({ key: bySheet('ss'), about: ['sheets'], ...apart }),
  together: fixed<'together'>({ ...byId('tg'), undo: 'own', ...apart }),
  vba: fixed<'vba'>({ ...byId('vba'), ...apart }),
  details: fixed<'details'>({ key: e => `dt:${e.field}`, ...apart }),
  name: fixed<'name'>({ key: e => e.key, about: ['values', 'frame', 'rest'], ...beside.name }),
  calcmode: fixed<'calcmode'>({ key: () => 'cm', ...apart }),
  day: fixed<'day'>({ key: () => 'dy', about: ['values', 'frame'], ...apart }),
  whatif: fixed<'whatif'>({
    key: e => `wi:${e.sheet}:${e.body.top}:${e.body.left}`,
    about: ['values', 'looks'],
    ...beside.whatif,
  }),
  scenarios: fixed<'scenarios'>({ key: bySheet('sc'), ...beside.scenarios }),
  'scenarios-shown': fixed<'scenarios-shown'>({ key: bySheet('scs'), ...ofSheet }),
  link: fixed<'link'>({ key: byCell('lk'), ...beside.link }),
  note: fixed<'note'>({ key: byCell('nt'), ...beside.note }),
  thread: fixed<'thread'>({ key: byCell('tc'), ...beside.thread }),
  thing: fixed<'thing'>({ key: e => `th:${e.sheet}:${e.oid}`, ...beside.thing }),
  drawn: fixed<'drawn'>({ key: e => drawnKey(e.target, e.at), ...beside.drawn }),
  sparklines: fixed<'sparklines'>({ key: e => `sl:${e.part}`, ...beside.sparklines }),
  // A link's key has an address after a second colon, a lock's has none.
  lock: fixed<'lock'>({ key: bySheet('lk'), ...ofSheet }),
  'book-lock': fixed<'book-lock'>({ key: () => 'bl', ...apart }),
  summary: fixed<'summary'>({ key: e => `sm:${e.sheet}:${e.table.name}`, about: EVERYTHING, ...beside.summary }),
  // Zoomed step by step, it is one change.
  view: fixed<'view'>({ key: e => `${VIEW_KEYS[e.aspect]}:${e.part}`, undo: 'goes', ...beside.view }),
  paper: fixed<'paper'>({ key: e => `${PAPER_KEYS[e.aspect]}:${e.part}`, ...beside.paper }),
};

/** What is fixed about an entry's kind, for a caller that does not know which kind it has. */
export const factsOf = (entry: RailEntry): KindFacts<RailEntry> => KINDS[entry.kind] as KindFacts<RailEntry>;

export const keyOfEntry = (entry: RailEntry): EntryKey => factsOf(entry).key(entry);

/** What went, for an entry that says so; else the entry. */
export function whatWent(entry: RailEntry): RailEntry {
  let one = entry;
  while (one.kind === 'back') one = one.under;
  return one;
}

/** The key that says where an entry stands: its own, or that of what went. */
export const slotOf = (entry: RailEntry): EntryKey => keyOfEntry(whatWent(entry));

/** Where it is kept that what stood under a key went. */
export const backKey = (slot: EntryKey): EntryKey => `b:${slot}`;
