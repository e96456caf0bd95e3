/**
 * A sheet's pages drawn out of sight, for a PDF copy or the printer: in a browser engine of their own, from the workbook as
 * it stood when they were asked for, so that a person works on meanwhile. One sheet at a time.
 */

import { readFileSync } from 'node:fs';
import { setTimeout as pause } from 'node:timers/promises';
import { printAnswersOf } from '../bridge/handlers.ts';
import { preloadText } from '../bridge/preload.ts';
import type { Canceled, PagesGoing, PrintJob, PrintWindowJob, Refusal, RowCells } from '../bridge/types.ts';
import type { HiddenPage } from '../desktop/hidden.ts';
import { refused } from '../xlsx/numbers/refusal.ts';
import { inWords } from './diskwords.ts';
import { positionOf } from './session/addresses.ts';
import type { Session } from './session/index.ts';
import type { SheetKey } from './session/types.ts';
import { chartAt, pictureAt, sheetRows } from './sheets/index.ts';
import { withRoom } from './sheets/longtexts.ts';
import { createPictures } from './sheets/pictures.ts';
import type { PreparedView } from './sheets/types.ts';
import { BRIDGE, createPrintWindow } from './window.ts';

export type DrawnPages = {
  readonly ok: true;
  readonly count: number;
  readonly job: PrintJob;
  /** Null for pages that go to the system's own print window. */
  readonly pdf: Uint8Array | null;
};

/** One sheet on its way to paper. */
type Printing = {
  /** Takes the sheet as it stands at this moment; what comes later changes nothing of it. */
  readonly draw: (session: Session, sheet: SheetKey) => Promise<DrawnPages | Canceled | Refusal>;
  readonly going: () => PagesGoing | null;
  readonly stop: () => void;
  /** Resolves when the engine is up. */
  readonly ready: () => Promise<unknown>;
  /** Opens the system's own print window over the pages drawn, and resolves when it has closed. */
  readonly toPrinter: () => Promise<void>;
  /** Ends the engine, at work or not. */
  readonly end: () => Promise<void>;
};

export type Press = {
  /**
   * Starts the engine, so that it is up by the time a person has answered what is asked first. `seen`: for the system's own
   * print window, where the pages are handed to it. Null while another sheet is being printed.
   */
  readonly begin: (how?: { readonly seen?: boolean }) => Printing | null;
  /** How many of the pages at hand are drawn; null while none are. */
  readonly going: () => PagesGoing | null;
  /** Has the pages at hand answered as given up. */
  readonly stop: () => void;
  readonly end: () => Promise<void>;
};

const NOT_DRAWN = 'The pages could not be drawn.';
const TOO_LONG = 'The pages took too long to draw, so nothing was made.';

/**
 * A browser puts boxes on whole pixels. Drawn so many times larger these are whole dots of the printer, 300 an inch, and
 * the lines of two rows meet.
 */
const ENLARGED = 300 / 96;

/** Milliseconds without a sign of how far it is, for drawing the pages and making the PDF. */
const PATIENCE = 180_000;

export function createPress(temporary: string, patience: number = PATIENCE): Press {
  let now: Printing | null = null;
  return {
    begin({ seen = false } = {}) {
      if (now !== null) return null;
      const made = printingIn(temporary, seen, patience);
      const own: Printing = {
        ...made,
        end: async () => {
          await made.end();
          if (now === own) now = null;
        },
      };
      now = own;
      return own;
    },
    going: () => now?.going() ?? null,
    stop: () => now?.stop(),
    end: async () => now?.end(),
  };
}

type Report = { readonly count: number; readonly why: string };

function printingIn(temporary: string, seen: boolean, patience: number): Printing {
  let job: PrintWindowJob | null = null;
  let going: Omit<PagesGoing, 'done'> | null = null;
  let view: PreparedView | null = null;
  let at = -1;
  const drawn = Promise.withResolvers<Report>();
  const stopped = Promise.withResolvers<Canceled>();
  let done = 0;
  let clock: ReturnType<typeof setTimeout> | undefined;
  // The workbook as it was is all that this window ever sees.
  const pictures = createPictures(() => true);
  const answer = printAnswersOf({
    job: () => job ?? refused('There is no print job for this window.'),
    picture: n =>
      view && isPlace(n)
        ? pictureAt(view, at, n, (...picture) => pictures.offer(pictures, ...picture))
        : refused('There is no picture there.'),
    chart: (n, w, h) =>
      view && isPlace(n) ? chartAt(view, at, n, Number(w), Number(h)) : refused('There is no chart there.'),
    going: count => {
      done = Number(count) || 0;
      clock?.refresh();
    },
    drawn: (count, why) => drawn.resolve({ count: Number(count) || 0, why: typeof why === 'string' ? why : '' }),
  });
  const opening = createPrintWindow({
    temporary,
    seen,
    preload: preloadText(readFileSync(BRIDGE, 'utf8'), 'qorPrint'),
    onRequest: answer,
    made: pictures.at,
  });
  opening.catch(() => {});

  const make = async (laid: PrintJob, page: HiddenPage): Promise<DrawnPages | Refusal> => {
    await page.load('print.html');
    const { count, why } = await drawn.promise;
    if (count === 0) return refused(why || NOT_DRAWN);
    return { ok: true, count, job: laid, pdf: seen ? null : await page.toPdf(laid.paper.points, ENLARGED) };
  };

  return {
    ready: () => opening,
    async draw(session, sheet) {
      const laid = session.printJob(sheet);
      if (!laid.ok) return laid;
      going = { count: laid.pages.length, missing: laid.missing };
      const index = positionOf(session, sheet);
      const frozen = session.frozen();
      const timer = Promise.withResolvers<Refusal>();
      clock = setTimeout(() => timer.resolve(refused(TOO_LONG)), patience);
      const work = async (): Promise<DrawnPages | Refusal> => {
        const rows = await rowsOf(frozen, index, laid);
        [job, view, at] = [
          {
            ...laid,
            rows,
            looks: frozen.looks,
            fonts: frozen.fontAnswer?.byFont ?? {},
            // The system's print window prints a page as large as it is.
            enlarged: seen ? 1 : ENLARGED,
          },
          frozen,
          index,
        ];
        const page = await opening;
        const gone = page.ended.then(() => refused(NOT_DRAWN));
        // A browser that has ended is heard of in a moment; any other fault is the PDF's.
        const failed = (error: Error): Promise<Refusal> =>
          Promise.race([gone, pause(100, refused(`The PDF could not be made: ${error.message}.`), { ref: false })]);
        return Promise.race([make(laid, page).catch(failed), gone]);
      };
      try {
        return await Promise.race([stopped.promise, work(), timer.promise]);
      } catch (error) {
        // What the browser has to say is a sentence; of the disk only its reason is known.
        const isDisk = (error as NodeJS.ErrnoException).code !== undefined;
        return refused(isDisk ? `The pages could not be drawn — ${inWords(error)}.` : (error as Error).message);
      } finally {
        clearTimeout(clock);
      }
    },
    going: () => going && { done, ...going },
    stop: () => stopped.resolve({ ok: false, canceled: true }),
    toPrinter: async () => {
      const page = await opening;
      await Promise.race([page.toPrinter(), page.ended]);
    },
    end: async () => (await opening.catch(() => null))?.end(),
  };
}

const isPlace = (n: unknown): n is number => Number.isInteger(n) && (n as number) >= 0;

/** So many rows are read at a time, and for so long in a row, in milliseconds: a person types meanwhile. */
const BLOCK = 100;
const SLICE = 12;

/** The letters of all pages, which cross together. */
const MOST_PRINTED = 64_000_000;

/** Every row that the pages show, their titles included. */
async function rowsOf(view: PreparedView, index: number, { pages }: PrintJob): Promise<RowCells> {
  const rows: RowCells[number][] = [];
  let until = performance.now() + SLICE;
  for (const [first, last] of runsOf(pages.flatMap(page => [page.rows, page.titleRows ?? []]))) {
    for (let row = first; row <= last; row += BLOCK) {
      rows.push(...sheetRows(view, index, row, Math.min(last, row + BLOCK - 1)));
      if (performance.now() < until) continue;
      await pause(0);
      until = performance.now() + SLICE;
    }
  }
  return withRoom(rows, MOST_PRINTED);
}

type Run = readonly [first: number, last: number];

/** Rows as ranges that neither touch nor overlap, in order. */
export function runsOf(ranges: readonly (Run | readonly [])[]): readonly Run[] {
  const runs: [number, number][] = [];
  const wanted = ranges.filter((range): range is Run => range.length === 2).toSorted((a, b) => a[0] - b[0]);
  for (const [first, last] of wanted) {
    const before = runs.at(-1);
    if (before !== undefined && first <= before[1] + 1) before[1] = Math.max(before[1], last);
    else runs.push([first, last]);
  }
  return runs;
}
