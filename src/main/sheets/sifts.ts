/** The sifts of a sheet and its tables as the view has them: what the buttons and their menus are drawn from. */

import { resolveColor } from '../../xlsx/read/looks.ts';
import { partText } from '../../xlsx/read/parts.ts';
import { colourOf } from '../../xlsx/read/strings.ts';
import { findTag, items, region } from '../../xlsx/read/tags.ts';
import type { Area } from '../../xlsx/read/types.ts';
import { readAutoFilter } from '../../xlsx/tools/sift.ts';
import type { SiftColumn } from '../../xlsx/tools/types.ts';
import { cellTableOf } from '../../xlsx/write/elements.ts';
import { topLevelFrom } from '../../xlsx/write/sheetxml.ts';
import { kept, keptFor } from './kept.ts';
import { objectsShown } from './prepare.ts';
import type { PreparedView } from './types.ts';

export type PlacedSift = {
  /** The table's part; null for the sheet's own. */
  readonly target: string | null;
  /** Heading row first. */
  readonly area: Area;
  readonly columns: readonly SiftColumn[];
};

/** The sheet's own sift, then its tables': those whose buttons are on. */
export function siftsOf(prep: PreparedView, index: number): readonly PlacedSift[] {
  const tables = objectsShown(prep).tablesOn(index);
  const sifts = tables.flatMap(({ part, headerRows }) => {
    const sift = headerRows > 0 ? readAutoFilter(partText(prep.book.pkg, part)) : null;
    return sift?.area ? [{ target: part, area: sift.area, columns: sift.columns }] : [];
  });
  return [...ownSift(prep, index), ...sifts];
}

const ownSift: (prep: PreparedView, index: number) => readonly PlacedSift[] = keptFor(
  (prep, index) => [prep.reader.sheet(index)?.around],
  (prep, index) => {
    const sheet = prep.reader.sheet(index);
    if (sheet === null) return [];
    const past = cellTableOf(sheet.around)?.close.end;
    const own = past && topLevelFrom(sheet.around, past).find(({ local }) => local === 'autoFilter');
    const sift = own ? readAutoFilter(sheet.around, own.start) : null;
    return sift?.area ? [{ target: null, area: sift.area, columns: sift.columns }] : [];
  },
);

// ---- Colours sifted by --------------------------------------------------------------------------------------------------------

const dxfColours = kept<readonly (string | null)[]>(
  prep => [prep.lookTexts],
  ({ lookTexts: { styles }, theme, reader }) => {
    const list = region(styles, 'dxfs');
    if (list === null) return [];
    return items(styles, 'dxf', list.start, list.end).map(({ start, end }) => {
      // A sift keeps its colour in the foreground, where a colour rule has none.
      const colour = resolveColor(colourOf(findTag(styles, 'fgColor', start, end)), {
        theme,
        indexed: reader.styles.indexed,
      });
      return colour === null ? null : `FF${colour.slice(1).toUpperCase()}`;
    });
  },
);

/** The colour that a format of the stylesheet's own holds for a sift, as FFRRGGBB. */
export const colourOfDxf = (prep: PreparedView, dxfId: number | null): string | null =>
  dxfColours(prep)[dxfId ?? -1] ?? null;
