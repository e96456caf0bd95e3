/** What the page does for presses that wait until it can take them; `desktop/page/presses` keeps them. */
import { onGivenUp } from './bridge.ts';
import { leftOutSaid, note } from './note.ts';
import { gridNow } from './sheetgrid.ts';
import { state } from './state.ts';
import type { Feature } from './types.ts';

type Point = NonNullable<ReturnType<NonNullable<ReturnType<typeof gridNow>>['keepPoint']>>;

/** The cells that were pressed on, by the numbers of their presses. */
const points = new Map<number, Point>();

function notePoint(event: MouseEvent): void {
  const { detail, clientX, clientY, target } = event;
  // Beside a window that is about to close the person works on already: the press is for what lies under it.
  const isBeside = (target as Element).matches('.cv-window');
  // A text on its way lies over its cell until it is in.
  const isOnCells = isBeside || (target as Element).closest('#grid, #cell-editor') !== null;
  const point = isOnCells && state.sheetView !== null ? gridNow()?.keepPoint(clientX, clientY) : null;
  if (point) points.set(detail, point);
  if (point || isBeside) event.preventDefault();
}

function comeBack({ detail }: MouseEvent): void {
  const at = state.sheetView === null ? null : points.get(detail)?.();
  for (const one of points.keys()) if (one <= detail) points.delete(one);
  if (at) document.dispatchEvent(new MouseEvent('pressplace', { clientX: at[0], clientY: at[1] }));
}

/** What the window tells of presses that it let go by itself. */
const LEFT_OUT = {
  pressesleftout: 'while a workbook was being opened.',
  typedpast: 'after the question came up, because you typed on without a pause.',
  pressesunheard: 'on the way. Look over what you typed last.',
};

export const pressesFeature: Feature = {
  starts: () => {
    document.addEventListener('presskept', event => notePoint(event as MouseEvent));
    document.addEventListener('pressback', event => comeBack(event as MouseEvent));
    for (const [event, how] of Object.entries(LEFT_OUT)) {
      document.addEventListener(event, () => {
        const presses = Number(document.documentElement.getAttribute('data-forgotten'));
        if (presses > 0) note(`${leftOutSaid(presses)} ${how}`);
      });
    }
    onGivenUp(presses => {
      if (presses > 0) note(`Escape ended the wait: ${leftOutSaid(presses, ' before it')}.`);
    });
  },
};
