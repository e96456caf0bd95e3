/**
 * The page that is printed, which nobody sees: it draws every sheet of paper of the one job it was opened for, and says
 * when they are all there.
 */
import type { QorPrint } from '../bridge/page.ts';
import type { Cell, PrintWindowJob, RowCells } from '../bridge/types.ts';
import { drawPage } from './grid/pages.ts';
import type { GridSources } from './grid/types.ts';

const { qorPrint } = globalThis as unknown as { readonly qorPrint: QorPrint };

/** So many pages on, it says how far it is. */
const TOLD = 25;

async function drawAll(): Promise<void> {
  const job = await qorPrint.job().catch(() => null);
  if (!job?.ok) {
    qorPrint.drawn(0, job?.why || 'There was nothing to draw.');
    return;
  }
  try {
    document.title = job.title;
    setPaper(job.paper.points);
    const host = document.getElementById('pages')!;
    const sources = sourcesOf(job);
    // Laid out once, when all of it is there.
    host.hidden = true;
    host.style.zoom = String(job.enlarged);
    for (let n = 0; n < job.pages.length; n++) {
      if (n % TOLD === 0) qorPrint.going(n);
      await drawPage(host, job, n, sources);
    }
    host.hidden = false;
    qorPrint.drawn(job.pages.length);
  } catch (error) {
    qorPrint.drawn(0, `The pages could not be drawn: ${error instanceof Error ? error.message : error}`);
  }
}

/** The size goes into the style sheet as it was loaded: the page's policy allows no other rules. */
function setPaper([across, down]: readonly [number, number]): void {
  const [sheet] = document.styleSheets;
  sheet?.insertRule(`@page { size: ${across}pt ${down}pt; margin: 0; }`, sheet.cssRules.length);
}

/** All rows came with the job. */
function sourcesOf({ rows, looks, fonts }: PrintWindowJob): GridSources {
  const cells = new Map<number, readonly Cell[]>(rows);
  const loader = async (first: number, last: number): Promise<RowCells> => {
    const found: [number, readonly Cell[]][] = [];
    for (let row = first; row <= last; row++) {
      const own = cells.get(row);
      if (own !== undefined) found.push([row, own]);
    }
    return found;
  };
  return { looks, fonts, loader, picture: n => qorPrint.picture(n), chart: (n, w, h) => qorPrint.chart(n, w, h) };
}

void drawAll();
