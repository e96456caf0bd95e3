/**
 * Bundles of rows and of columns: made and undone from the Tidy tab, folded away and opened by the buttons in the margins
 * beside the headings. The margins are asked for whenever the sheet or what is on it changed.
 */
import type { Axis, OutlineChange } from '../../../bridge/types.ts';
import { act } from '../actions.ts';
import { aside, drawnBetween, qor } from '../bridge.ts';
import { applied, cellsForChange, change, changeCells, chosenForChange } from '../command.ts';
import { shownNow } from '../current.ts';
import { refuse } from '../note.ts';
import { gridNow, gridOf } from '../sheetgrid.ts';
import { state } from '../state.ts';
import type { ActionData, Carried, Feature } from '../types.ts';

async function refreshOutline(): Promise<void> {
  const { book, sheet, sheetView } = state;
  const grid = gridNow();
  if (book === null || sheet === null || sheetView === null || grid === null) return;
  const still = shownNow('sheet');
  const outline = await aside.outlineOf(book.bookId, sheet);
  if (still()) grid.setOutline(outline ?? null);
}

/** The chosen rows or columns. */
const bundled =
  (axis: Axis, how: 'group' | 'ungroup'): Carried =>
  async () => {
    await changeCells(({ book, sheet, block }) => qor.outline(book, sheet, block.ref, { axis, how }));
  };

const axisOf = ({ axis }: ActionData): Axis => (axis === 'col' ? 'col' : 'row');

/** A press in a margin leaves the button pressed where it is, or else the place on the sheet. */
async function pressed(asked: OutlineChange): Promise<void> {
  const made = await change(({ book, sheet }) => {
    gridOf().keepLine(asked.axis, asked.at ?? null);
    return qor.outline(book, sheet, null, asked);
  });
  if (!made) gridNow()?.keepLine(null);
}

/** Folds the innermost bundle that the chosen cell is in or sums up, or opens it: rows before columns. */
async function fold(): Promise<void> {
  const chosen = await cellsForChange();
  if (chosen === null) return;
  const { row, col } = gridOf().selected();
  const still = shownNow('cell');
  const now = await qor.outlineOf(chosen.book, chosen.sheet).catch(() => null);
  if (!still()) return;
  for (const [axis, at, side] of [['row', row, now?.rows] as const, ['col', col, now?.cols] as const]) {
    const here = side?.groups.filter(({ lo, hi, summary }) => (lo <= at && at <= hi) || summary === at) ?? [];
    const [inner] = here.sort((a, b) => b.level - a.level);
    if (inner === undefined) continue;
    await pressed({ axis, how: inner.closed ? 'open' : 'close', at: inner.summary ?? inner.lo });
    return;
  }
  refuse('The chosen cell is in no bundle.');
}

async function unbundleAll(): Promise<void> {
  const chosen = await chosenForChange();
  if (chosen === null) return;
  const { book, sheet } = chosen;
  const still = shownNow('book');
  const now = await qor.outlineOf(book, sheet).catch(() => null);
  if (!now || !still()) return;
  const grouped = (['row', 'col'] as const).filter(axis => now[axis === 'row' ? 'rows' : 'cols'].groups.length > 0);
  if (grouped.length === 0) refuse('There are no bundles on this sheet.');
  for (const axis of grouped) {
    if (!(await applied(() => qor.outline(book, sheet, null, { axis, how: 'clear' })))) return;
  }
}

export const outlineFeature: Feature = {
  actions: {
    'bundle-rows': bundled('row', 'group'),
    'unbundle-rows': bundled('row', 'ungroup'),
    'bundle-cols': bundled('col', 'group'),
    'unbundle-cols': bundled('col', 'ungroup'),
    'unbundle-all': unbundleAll,
    'bundle-fold': fold,
    'outline-close': data => pressed({ axis: axisOf(data), how: 'close', at: Number(data['at']) }),
    'outline-open': data => pressed({ axis: axisOf(data), how: 'open', at: Number(data['at']) }),
    'outline-level': data => pressed({ axis: axisOf(data), how: 'levels', level: Number(data['level']) }),
  },
  follows: { sheetShown: refreshOutline, changed: drawnBetween(refreshOutline) },
  grid: {
    onOutline: request => {
      const action = { levels: 'outline-level', close: 'outline-close', open: 'outline-open' } as const;
      void act(action[request.how], { ...request });
    },
  },
};
