/** The pictures and charts of a sheet, asked for by their place among its drawn objects. */
import type { ChartAnswer, PictureAnswer, Refusal } from '../../bridge/types.ts';
import { pictureBytes } from '../../xlsx/read/drawings.ts';
import type { HeldObject, ReaderSheet } from '../../xlsx/read/types.ts';
import { heldOn } from './layout.ts';
import type { PreparedView } from './types.ts';

const refusal = (why: string): Refusal => ({ ok: false, why });
const NO_SHEET = refusal('That sheet is not in this workbook.');

export function pictureAt(prep: PreparedView, index: number, n: number): PictureAnswer {
  const found = thingAt(prep, index, n);
  if (found === null) return NO_SHEET;
  const { thing, sheet, part } = found;
  if (thing?.kind !== 'picture' || thing.picture === undefined) return refusal('There is no picture there.');
  const picture = pictureBytes(prep.book.pkg, part, sheet.drawing, thing.picture);
  if (!picture.ok) return picture;
  return { ok: true, url: `data:${picture.type};base64,${Buffer.from(picture.bytes).toString('base64')}` };
}

/** No chart is drawn yet; the page shows its place and says why. */
export function chartAt(prep: PreparedView, index: number, n: number): ChartAnswer {
  const found = thingAt(prep, index, n);
  if (found === null) return NO_SHEET;
  if (found.thing?.kind !== 'chart') return refusal('There is no chart there.');
  return refusal('This chart is kept exactly as it is in the file; this version does not draw charts yet.');
}

type Found = { readonly thing: HeldObject | undefined; readonly sheet: ReaderSheet; readonly part: string };

function thingAt(prep: PreparedView, index: number, n: number): Found | null {
  const sheet = prep.reader.sheet(index);
  const part = sheet?.info.part ?? null;
  return sheet === null || part === null ? null : { thing: heldOn(prep, sheet)[n], sheet, part };
}
