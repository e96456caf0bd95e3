/** What the modules of a grid are handed of each other: each picks what it uses, and `index` puts them together. */
import type { makeBackdrop } from './backdrop.ts';
import type { Boxes } from './boxes.ts';
import type { CellBlocks } from './cellblocks.ts';
import type { Cells } from './cells.ts';
import type { Elements } from './elements.ts';
import type { Geometry, Screen } from './geometry.ts';
import type { makeHeads } from './heads.ts';
import type { Hits } from './hits.ts';
import type { makeOverCells } from './overcells.ts';
import type { Selecting } from './selection.ts';
import type { Texts } from './text.ts';
import type { TextBoxes } from './textboxes.ts';
import type { Things } from './things.ts';
import type { makeTraces } from './traces.ts';
import type { Grid, GridOptions } from './types.ts';

export type GridModules = {
  readonly options: GridOptions;
  readonly elements: Elements;
  readonly screen: Screen;
  readonly geometry: Geometry;
  readonly hits: Hits;
  readonly rows: CellBlocks;
  readonly text: Texts;
  readonly boxes: Boxes;
  readonly texts: TextBoxes;
  readonly things: Things;
  readonly drawBackdrop: ReturnType<typeof makeBackdrop>;
  readonly overCells: ReturnType<typeof makeOverCells>;
  readonly arrows: ReturnType<typeof makeTraces>;
  readonly cells: Cells;
  readonly heads: ReturnType<typeof makeHeads>;
  readonly selecting: Selecting;
  /** Asks for a draw. */
  readonly schedule: () => void;
  readonly layoutPanes: () => void;
  /** Lets go of what the mouse drags. */
  readonly endDrag: () => void;
  readonly cellBox: Grid['cellBox'];
};
