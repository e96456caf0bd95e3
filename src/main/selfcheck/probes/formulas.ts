/** What the walks over formulas of many cells read of the page, and what they use. The rules are those of index.ts. */
import { corpusPath, openCopy } from '../corpus.ts';
import { handsOn } from '../hands.ts';
import type { FamilyKit } from '../types.ts';
import { type PageReading, probe } from './index.ts';

type ArrayReading = PageReading & {
  readonly bar: string;
  /** The bar shows a formula that stands in another cell, and the colour it is in. */
  readonly ghost: boolean;
  readonly ink: string;
  readonly chosen: string | null;
  /** What is typed over the cell. */
  readonly editor: string | null;
  /** The functions offered. */
  readonly offered: readonly string[];
};

const READ_ARRAY = probe(`
  const bar = $('cellbar-text');
  return {
    ...common(),
    bar: bar.textContent,
    ghost: bar.classList.contains('cv-ghost'),
    ink: style(bar).color,
    chosen: hook?.range?.ref ?? null,
    editor: $('cell-editor').hidden ? null : $('cell-editor').value,
    offered: shown('fn-pop') ? all('[data-name]', $('fn-list')).map(item => item.dataset.name) : [],
  };
`);

/** Opens a copy of a workbook and answers what types formulas into it. */
export async function formulasOn(
  kit: FamilyKit,
  [folder, file]: readonly [folder: string, file: string],
  name: string,
) {
  const hands = handsOn(kit);
  const copy = await openCopy(kit, corpusPath(file, folder), name);
  return {
    ...hands,
    reads: hands.seen<ArrayReading>(READ_ARRAY),
    /** The copy that was opened. */
    copy,
    shot: kit.shot,
  };
}

/** A cell as a sheet's part writes it; "" when it writes none. */
export const cellWritten = (sheet: string, ref: string): string =>
  new RegExp(`<c r="${ref}"(?:[^>]*/>|.*?</c>)`, 's').exec(sheet)?.[0] ?? '';
