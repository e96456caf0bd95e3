import type { PageState } from './types.ts';

/** The sheet's last row and column: a block that runs to them is whole columns or whole rows. */
export const MAX_ROW = 1_048_576;
export const MAX_COL = 16_384;

export const state: PageState = {
  book: null,
  sheet: null,
  sheetId: null,
  sheetView: null,
  fonts: {},
  changes: [],
  recalculated: { count: 0, first: [] },
  dirty: false,
  calc: null,
  formats: null,
  selection: null,
  check: null,
  detail: null,
  editing: null,
  pick: null,
  sifts: [],
  siftMenu: null,
  thing: null,
  chooseAfter: null,
  copying: null,
  lookFrom: null,
  find: { query: '', hits: [], at: -1, more: false, over: [] },
  watches: [],
  matchIn: '',
  menu: null,
  menuSheet: null,
  renaming: null,
  tabMenu: null,
  contextMenu: null,
  zoomTimer: 0,
  placeTimer: 0,
};
