/** An opened workbook with a rail's changes laid over it, as a session shows it. */
import { type PreparedView, prepare } from '../src/main/sheets/index.ts';
import type { Rail } from '../src/xlsx/rail/index.ts';
import type { OpenedBook, PackageView, PartsMap, ReadableBook } from '../src/xlsx/read/types.ts';

export type RailView = {
  /** The workbook as it stood when `refresh` was last called. */
  readonly book: () => ReadableBook;
  /** What is shown of it, kept up with the changes. */
  readonly shown: () => PreparedView;
  /** Takes in what stands on the rail now. */
  readonly refresh: () => void;
};

export function viewOver(rail: Rail, opened: OpenedBook): RailView {
  const { pkg } = opened;
  let parts: PartsMap = new Map();
  const view: PackageView = {
    has: name => (parts.has(name) ? parts.get(name) !== null : pkg.has(name)),
    read: name => parts.get(name)?.bytes() ?? pkg.read(name),
    names: () => [...new Set([...pkg.names(), ...parts.keys()])].filter(name => parts.get(name) !== null),
    changed: name => parts.get(name) ?? null,
    changes: () => parts,
  };
  const now = (): ReadableBook => ({
    ...opened,
    pkg: view,
    sheets: rail.sheetsNow().map((sheet, index) => ({ ...sheet, index })),
  });
  const stamp = (book: ReadableBook): string => JSON.stringify(book.sheets.map(one => [one.key, one.name, one.part]));
  let book = now();
  let shown = prepare(book);
  return {
    book: () => book,
    shown: () => shown,
    refresh: () => {
      parts = rail.parts();
      const next = now();
      if (stamp(next) !== stamp(book)) book = next;
      shown = prepare(book, undefined, shown);
    },
  };
}
