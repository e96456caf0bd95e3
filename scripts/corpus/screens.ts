/** What the page is sent of a workbook: every sheet laid out, every row of it. */
import { createHash } from 'node:crypto';
import { MAX_ROWS, type PreparedView, sheetRows, sheetView } from '../../src/main/sheets/index.ts';

/** Device pixels to a CSS pixel. */
export const SCALE = 1.5;

/** One sheet as it was sent: the layout, and each block of rows by a digest of what it says. */
export type Sent = { readonly name: string; readonly layout: string; readonly blocks: readonly string[] };

const digest = (answer: unknown): string => createHash('sha1').update(JSON.stringify(answer)).digest('base64');

export function sentOf(prep: PreparedView): readonly Sent[] {
  return prep.book.sheets.map(({ index, name }) => {
    const view = sheetView(prep, index, SCALE);
    if (!view.ok) return { name, layout: view.why, blocks: [] };
    const blocks: string[] = [];
    for (let row = 1; row <= view.layout.maxRow; row += MAX_ROWS) {
      blocks.push(digest(sheetRows(prep, index, row, row + MAX_ROWS - 1)));
    }
    return { name, layout: digest(view.layout), blocks };
  });
}

/** The first place where two workbooks are sent differently; null when they are not. */
export function sentOtherwise(one: readonly Sent[], other: readonly Sent[]): string | null {
  if (one.length !== other.length) return `${other.length} sheets in place of ${one.length}`;
  for (const [at, { name, layout, blocks }] of one.entries()) {
    const beside = other[at]!;
    if (beside.name !== name) return `the sheet "${beside.name}" in place of "${name}"`;
    if (beside.layout !== layout) return `the layout of "${name}"`;
    const block = blocks.findIndex((each, place) => beside.blocks[place] !== each);
    if (block >= 0 || beside.blocks.length !== blocks.length) {
      return `rows from ${Math.max(0, block) * MAX_ROWS + 1} on of "${name}"`;
    }
  }
  return null;
}
