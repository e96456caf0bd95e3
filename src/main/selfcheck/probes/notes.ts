/** What the walks over notes and comments read of the page. The rules are those of index.ts. */
import { probe } from './index.ts';

/** The mark in the corner of B2: its colour, and how far it is from the corner. */
type CornerReading = { readonly colour: string; readonly right: number; readonly top: number } | null;

type CellReading = {
  /** Newest first, each with its sheet. */
  readonly changes: readonly string[];
  readonly corner: CornerReading;
  /** The line beside the bar. */
  readonly extra: string;
};

const CELL = `
  changes: hook.changes.map(({ sheetName, what }) => sheetName + ': ' + what),
  extra: text('cellbar-extra'),
`;
const cornerOf = (cls: string): string => `(() => {
  const cell = grid.querySelector('.g-main .g-cell[data-ref="B2"]');
  const mark = cell?.querySelector('.${cls}');
  if (!mark) return null;
  const [box, own] = [cell.getBoundingClientRect(), mark.getBoundingClientRect()];
  return {
    colour: style(mark).borderTopColor,
    right: Math.round(box.right - own.right),
    top: Math.round(own.top - box.top),
  };
})()`;

export type NoteReading = CellReading & {
  readonly window: {
    readonly head: string;
    readonly cell: string;
    readonly words: string;
    readonly shown: boolean;
    readonly keep: string;
    readonly removes: boolean;
  } | null;
};

export const READ_NOTE = probe(`
  return {
    ${CELL}
    corner: ${cornerOf('g-note')},
    window: shown('noter') ? {
      head: text('noter-head'),
      cell: text('noter-cell'),
      words: $('noter-words').value,
      shown: $('noter-shown').checked,
      keep: text('noter-keep'),
      removes: !$('noter-remove').disabled,
    } : null,
  };
`);

export type ThreadReading = CellReading & {
  readonly window: {
    readonly cell: string;
    /** Who wrote it and what, with a bar between. */
    readonly rows: readonly string[];
    readonly post: string;
    readonly resolve: string | null;
  } | null;
};

export const READ_THREAD = probe(`
  const of = (row, name) => row.querySelector('.cv-thread-' + name)?.textContent ?? '';
  return {
    ${CELL}
    corner: ${cornerOf('g-thread')},
    window: shown('threader') ? {
      cell: text('threader-cell'),
      rows: all('.cv-thread-row', $('threader-list')).map(row => of(row, 'who') + '|' + of(row, 'words')),
      post: text('threader-post'),
      resolve: $('threader-resolve').hidden ? null : text('threader-resolve'),
    } : null,
  };
`);

export const isInCorner = (corner: CornerReading): boolean =>
  corner !== null && Math.abs(corner.right) <= 1 && Math.abs(corner.top) <= 1;
