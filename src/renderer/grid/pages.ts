/**
 * One page of a print job as a sheet of paper: its cells drawn by a grid of their own, its header from the header's margin
 * down and its footer from the footer's margin up. The preview, a PDF copy and the printer all draw with it.
 */
import type { Cell, DrawnLook, HeaderRun, Look, PrintJob, RowCells } from '../../bridge/types.ts';
import { el } from './elements.ts';
import { create } from './index.ts';
import type { GridSources } from './types.ts';

type Page = PrintJob['pages'][number];
type Band = 'header' | 'footer';

/** How far in a header stands that does not line up with the margins: where Excel puts one has not been measured. */
const UNALIGNED = 28.8;

/** The size of a header's text where it names none, in points. */
const USUAL_SIZE = 11;
/** A raised or lowered run beside the others. */
const RAISED = 0.66;

/** Draws the n-th page, counted from 0, after what `host` holds. Resolves with its paper once its cells are drawn. */
export async function drawPage(
  host: HTMLElement,
  job: PrintJob,
  n: number,
  sources: GridSources,
): Promise<HTMLElement> {
  const page = job.pages[n];
  if (page === undefined) throw new Error(`pages: the job has no page ${n}`);
  const { paper, margins, centred, layout, scale, view } = job;
  const sheet = el('div', 'cv-sheet-page');
  sheet.dataset['page'] = String(page.number);
  sheet.style.width = `${paper.width}px`;
  sheet.style.height = `${paper.height}px`;
  sheet.append(bandOf(job, page, 'header'), bandOf(job, page, 'footer'));

  const block = el('div', 'g-host');
  const across = paper.width - margins.left - margins.right - page.width;
  const down = paper.height - margins.top - margins.bottom - page.height;
  const left = centred.across ? Math.max(0, across / 2) : 0;
  block.style.left = `${margins.left + left}px`;
  block.style.top = `${margins.top + (centred.down ? Math.max(0, down / 2) : 0)}px`;
  block.style.width = `${page.width + (page.open ? Math.max(0, across - left) : 0)}px`;
  block.style.height = `${page.height}px`;
  sheet.append(block);
  host.append(sheet);
  await create(block, { still: true }).showPage({ layout, ...view }, printed(job, sources), {
    ...page,
    scale,
    headings: job.headings,
  });
  return sheet;
}

// --- Headers and footers -------------------------------------------------------------------------------------------

function bandOf(job: PrintJob, page: Page, which: Band): HTMLElement {
  const { margins, headerAligned } = job;
  const band = el('div', `cv-page-band cv-page-${which}`);
  band.style.left = `${headerAligned ? margins.left : UNALIGNED}px`;
  band.style.right = `${headerAligned ? margins.right : UNALIGNED}px`;
  band.style[which === 'header' ? 'top' : 'bottom'] = `${margins[which]}px`;
  for (const side of ['left', 'centre', 'right'] as const) {
    const part = el('div', `cv-page-hf cv-page-hf-${side}`);
    part.append(...page[which][side].map(run => runOf(job, run)));
    band.append(part);
  }
  return band;
}

function runOf({ font: usual, headerScale, blackAndWhite }: PrintJob, run: HeaderRun): HTMLElement {
  const node = el('span');
  node.textContent = run.text;
  const { style } = node;
  const families = [run.font ?? usual.name, usual.name].map(name => `"${name.replaceAll('"', '')}"`);
  style.fontFamily = [...new Set(families), 'sans-serif'].join(', ');
  const size = ((run.size ?? USUAL_SIZE) * 96 * (headerScale || 100)) / 72 / 100;
  style.fontSize = `${size * (run.vert === null ? 1 : RAISED)}px`;
  if (run.vert !== null) style.verticalAlign = run.vert;
  if (run.bold) style.fontWeight = '700';
  if (run.italic) style.fontStyle = 'italic';
  const lines = [run.underline && 'underline', run.strike && 'line-through'].filter(Boolean);
  if (lines.length > 0) style.textDecorationLine = lines.join(' ');
  if (run.underline === 'double') style.textDecorationStyle = 'double';
  if (run.color !== null && !blackAndWhite) style.color = run.color;
  return node;
}

// --- What prints otherwise than it shows -----------------------------------------------------------------------------

/** The sheet's sources, in black and white where the job says so, and with what stands for errors on paper. */
function printed({ blackAndWhite, errors }: PrintJob, sources: GridSources): GridSources {
  if (!blackAndWhite && errors === null) return sources;
  const { looks, loader } = sources;
  const cellOf = ([col, style, text, kind, colour, ...rest]: Cell): Cell => {
    const look = blackAndWhite && typeof style === 'object' ? inBlack(style) : style;
    const shown = kind === 'error' && errors !== null ? errors : text;
    return [col, look, shown, kind, blackAndWhite ? null : colour, ...rest];
  };
  const load = async (first: number, last: number): Promise<RowCells | null> =>
    (await loader?.(first, last))?.map(([row, cells]) => [row, cells.map(cellOf)] as const) ?? null;
  return { ...sources, looks: blackAndWhite ? allInBlack(looks) : looks, loader: load };
}

const BLACK = '#000000';

/** No fill, and all ink black. */
function inBlack<L extends DrawnLook>(look: L): L {
  const { left, right, top, bottom } = look.border;
  const line = (one: typeof left): typeof left => one && { ...one, color: BLACK };
  const { bar: _, runs, spark, ...rest } = look;
  return {
    ...rest,
    fill: null,
    font: { ...look.font, color: BLACK },
    border: { left: line(left), right: line(right), top: line(top), bottom: line(bottom) },
    ...(runs ? { runs: runs.map(run => ({ ...run, font: { ...run.font, color: BLACK } })) } : {}),
    ...(spark ? { spark: { ...spark, color: BLACK, negative: null, marks: spark.marks.map(() => null) } } : {}),
  } as unknown as L;
}

const black = new WeakMap<readonly Look[], readonly Look[]>();

/** Made once for all pages of a job. */
function allInBlack(looks: readonly Look[]): readonly Look[] {
  const made = black.get(looks) ?? looks.map(inBlack);
  black.set(looks, made);
  return made;
}
