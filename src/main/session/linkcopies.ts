/** Links that go along with cells copied whole and filled, over whatever links stood where those go in. */
import { areaAt } from '../../xlsx/formula/areaindex.ts';
import { covers, meets } from '../../xlsx/rail/areas.ts';
import type { LinkNow } from '../../xlsx/rail/features/links.ts';
import { areaText, oneCell } from '../../xlsx/read/areas.ts';
import type { Area, CellPlace } from '../../xlsx/read/types.ts';
import type { LinkTarget } from '../../xlsx/tools/types.ts';
import { type GoesAlong, heightOf, NOTHING_ALONG, widthOf } from './copies.ts';
import { railOf, refused } from './steps.ts';
import type { Refusal, SessionState, SheetKey } from './types.ts';

type From = {
  readonly key: SheetKey;
  readonly area: Area;
  /** Of cells that are not copied as the block they stand in: which cell a new one came from. */
  readonly cameFrom?: (row: number, col: number) => CellPlace;
};

type Linked = LinkNow & Area;

/** Works out the links of cells that go in elsewhere, or why they cannot go along: asked before the cells go in. */
export function linksCopied(
  session: SessionState,
  { key: fromKey, area: copied, cameFrom }: From,
  { key, area }: { readonly key: SheetKey; readonly area: Area },
): GoesAlong | Refusal {
  const rail = railOf(session);
  const on = (sheet: SheetKey, block: Area): readonly Linked[] =>
    rail.linksNow(sheet).flatMap(link => (link.area && meets(link.area, block) ? { ...link, ...link.area } : []));
  const [gone, from] = [on(key, area), on(fromKey, copied)];
  const [first] = from;
  if (gone.length + from.length === 0) return NOTHING_ALONG;
  const problem = rail.linksProblem(key);
  if (problem) return refused(problem);

  const made = new Map<string, readonly [block: Area, link: LinkTarget]>();
  const put = (block: Area, { target, location, tooltip, display }: LinkTarget): void => {
    made.set(areaText(block), [block, { target, location, tooltip, display }]);
  };
  if (first && from.length === 1 && covers(first, copied)) put(area, first);
  else if (cameFrom) {
    for (let col = area.left; first && col <= area.right; col++) {
      for (let row = area.top; row <= area.bottom; row++) {
        const source = cameFrom(row, col);
        const link = areaAt(from, source.row, source.col);
        if (link) put(oneCell(row, col), link);
      }
    }
  } else {
    if (first && (heightOf(area) !== heightOf(copied) || widthOf(area) !== widthOf(copied))) {
      return refused(
        `${areaText(first)} has a link. Pasting cells with more than one link, or part of one, more than once over is not built yet: paste them once.`,
      );
    }
    const [down, across] = [area.top - copied.top, area.left - copied.left];
    for (const link of from) {
      const { top, left, bottom, right } = link;
      const block = {
        top: Math.max(top, copied.top) + down,
        left: Math.max(left, copied.left) + across,
        bottom: Math.min(bottom, copied.bottom) + down,
        right: Math.min(right, copied.right) + across,
      };
      put(block, link);
    }
  }
  return {
    ok: true,
    any: true,
    put: group => {
      for (const link of gone) if (!made.has(areaText(link))) rail.setLink(key, link, null, group);
      for (const [block, link] of made.values()) rail.setLink(key, block, link, group);
    },
  };
}

/** Which cell each new one came from, for pieces of a block that went in one under the other. */
export function fromPieces(pieces: readonly Area[], { top, left }: Pick<Area, 'top' | 'left'>): From['cameFrom'] {
  const rows = pieces.flatMap(piece => Array.from({ length: heightOf(piece) }, (_, at) => piece.top + at));
  return (row, col) => ({ row: rows[row - top] ?? 0, col: (pieces[0]?.left ?? 1) + col - left });
}
