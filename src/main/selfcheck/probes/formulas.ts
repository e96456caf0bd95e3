/** What the walks over formulas of many cells read of the page, and what they use. The rules are those of index.ts. */
import { corpusPath, openCopy } from '../corpus.ts';
import { type Hands, handsOn } from '../hands.ts';
import type { FamilyKit } from '../types.ts';
import { type DrawnTexts, probe } from './index.ts';

type ArrayReading = {
  readonly drawn: DrawnTexts;
  readonly bar: string;
  /** The bar shows a formula that stands in another cell, and the colour it is in. */
  readonly ghost: boolean;
  readonly ink: string;
  readonly chosen: string | null;
  readonly changes: number;
  readonly note: string;
  readonly editing: boolean;
  /** What is typed over the cell. */
  readonly editor: string | null;
  /** The functions offered. */
  readonly offered: readonly string[];
};

const READ_ARRAY = probe(`
  const bar = $('cellbar-text');
  return {
    drawn: drawn(),
    bar: bar.textContent,
    ghost: bar.classList.contains('cv-ghost'),
    ink: style(bar).color,
    chosen: hook?.range?.ref ?? null,
    changes: (hook?.changes ?? []).length,
    note: note(),
    editing: Boolean(hook?.editing),
    editor: $('cell-editor').hidden ? null : $('cell-editor').value,
    offered: shown('fn-pop') ? all('[data-name]', $('fn-list')).map(item => item.dataset.name) : [],
  };
`);

type FormulaHands = Hands & {
  readonly reads: (passes: (reading: ArrayReading) => boolean, patience?: number) => Promise<ArrayReading>;
  /** Waits until the cells show these texts, "" for none, and answers what they show. */
  readonly shows: (texts: DrawnTexts) => Promise<readonly [same: boolean, shown: string]>;
  readonly shot: (name: string) => Promise<void>;
  /** The copy that was opened. */
  readonly copy: string;
};

/** Opens a copy of a workbook and answers what types formulas into it. */
export async function formulasOn(
  kit: FamilyKit,
  [folder, file]: readonly [folder: string, file: string],
  name: string,
): Promise<FormulaHands> {
  const hands = handsOn(kit);
  const reads = hands.seen<ArrayReading>(READ_ARRAY);
  const copy = await openCopy(kit, corpusPath(file, folder), name);
  return {
    ...hands,
    reads,
    copy,
    shows: async texts => {
      const wanted = Object.entries(texts);
      const same = ({ drawn }: ArrayReading): boolean => wanted.every(([ref, text]) => (drawn[ref] ?? '') === text);
      const now = await reads(same);
      return [same(now), wanted.map(([ref]) => `${ref} ${now.drawn[ref] ?? '(nothing)'}`).join(', ')];
    },
    shot: kit.shot,
  };
}

/** A cell as a sheet's part writes it; "" when it writes none. */
export const cellWritten = (sheet: string, ref: string): string =>
  new RegExp(`<c r="${ref}"(?:[^>]*/>|.*?</c>)`, 's').exec(sheet)?.[0] ?? '';
