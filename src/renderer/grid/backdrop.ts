/**
 * The picture behind a sheet's cells, laid beside itself over all of it: as large at every zoom, as Excel has it. It is asked for
 * once the cells are there.
 */
import { BACKDROP } from '../../bridge/shapes.ts';
import type { PaneView } from './cells.ts';
import { el, px } from './elements.ts';
import type { GridModules } from './modules.ts';
import type { GridState } from './types.ts';

export function makeBackdrop(
  state: GridState,
  { geometry: { X, Y }, rows, schedule }: Pick<GridModules, 'geometry' | 'rows' | 'schedule'>,
) {
  /** Of the sheet that the loader is of. */
  let shown: { readonly loader: unknown; readonly image: HTMLImageElement } | null = null;

  function ask(): void {
    const loader = state.pictureLoader;
    if (!state.view?.backdrop || state.page !== null || !loader || shown?.loader === loader || rows.waiting()) return;
    const image = el('img');
    shown = { loader, image };
    image.onload = schedule;
    loader(BACKDROP).then(
      answer => {
        if (answer.ok) image.src = answer.url;
      },
      () => {},
    );
  }

  return ({ sheet: { style }, baseX, baseY }: Pick<PaneView, 'sheet' | 'baseX' | 'baseY'>): void => {
    ask();
    const image = shown?.loader === state.pictureLoader ? shown?.image : undefined;
    const isThere = Boolean(image?.naturalWidth) && state.page === null;
    style.backgroundImage = isThere ? `url("${image!.src}")` : '';
    if (!isThere) return;
    style.backgroundPosition = `${px(X(1) - baseX)} ${px(Y(1) - baseY)}`;
  };
}
