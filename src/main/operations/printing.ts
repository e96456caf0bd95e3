/** A sheet's pages handed on: as a PDF, and to the printer. */

import { basename, dirname, extname } from 'node:path';
import type { Canceled, PdfAnswer, PrintAnswer, Refusal } from '../../bridge/types.ts';
import { NO_SUCH_SHEET } from '../../xlsx/rail/checks.ts';
import { saveCopy } from '../disk.ts';
import type { DiskFault } from '../diskwords.ts';
import type { DrawnPages } from '../press.ts';
import { positionOf } from '../session/addresses.ts';
import type { Session } from '../session/index.ts';
import type { SheetKey } from '../session/types.ts';
import { idOf, NOT_OPEN, refused } from './checks.ts';
import type { Answers, Shell } from './types.ts';

const CANCELED: Canceled = { ok: false, canceled: true };
const BUSY = refused('Other pages are still being made. Try again when they are done.');
const NO_PRINTING = refused('This computer has no way to print from here. Save a PDF copy, and print that.');
const NO_PRINTER = refused('No printer is set up on this computer. Save a PDF copy, and print that elsewhere.');

const stemOf = (path: string): string => basename(path, extname(path));

/** A sheet's name as part of a file's. */
const fileNameOf = (sheet: string): string => sheet.replace(/[\\/:*?"<>|]/g, ' ').trim() || 'Sheet';

export function printingHandlers(shell: Shell) {
  /** Why a sheet is not printed after a wait: another workbook may have been opened, or the sheet deleted. */
  const gone = (book: Session, sheet: SheetKey): Refusal | null =>
    idOf(shell, book) === null ? NOT_OPEN : positionOf(book, sheet) < 0 ? refused(NO_SUCH_SHEET) : null;

  /** How many pages a sheet comes to, or why they cannot be laid out. */
  const pagesOf = (book: Session, sheet: SheetKey): Refusal | { readonly ok: true; readonly pages: number } => {
    const early = book.notYetPrinted();
    if (early !== null) return refused(early);
    const laid = book.pagesOf(sheet);
    return laid.ok ? { ok: true, pages: laid.pages.length } : laid;
  };

  const whereTo = (book: Session, sheet: SheetKey): Promise<string | null> => {
    const i = positionOf(book, sheet);
    if (shell.outlets.pdfTarget !== null) return Promise.resolve(shell.outlets.pdfTarget(book, i) ?? null);
    const name = `${stemOf(book.path)} - ${fileNameOf(book.prep.book.sheets[i]?.name ?? '')}`;
    return shell.askWhere({
      title: 'Save a PDF copy',
      buttonLabel: 'Save',
      extension: '.pdf',
      typeName: 'PDF',
      defaultPath: shell.freeName(dirname(book.path), name, '.pdf'),
      refuse: target => shell.refusedPlace(target),
      nextFree: target => shell.freeName(dirname(target), stemOf(target), '.pdf'),
    });
  };

  const savePdf = async (book: Session, sheet: SheetKey): Promise<PdfAnswer> => {
    const on = pagesOf(book, sheet);
    if (!on.ok) return on;
    const printing = shell.press.begin();
    if (printing === null) return BUSY;
    try {
      const target = await whereTo(book, sheet);
      if (target === null) return CANCELED;
      const why = gone(book, sheet);
      if (why !== null) return why;
      const drawn = await shell.apart(() => printing.draw(book, sheet));
      return drawn.ok ? written(drawn, target, drawn.job.missing) : drawn;
    } finally {
      await shell.apart(printing.end);
    }
  };

  /** Through the system's `lp`, which has no window of its own to choose a printer in. */
  const throughSystem = async (book: Session, sheet: SheetKey): Promise<PrintAnswer> => {
    const stop = shell.outlets.printStop;
    // A print server that does not answer is waited for by the system's program.
    const printers = stop === null ? await shell.apart(() => shell.outlets.printers.list()) : [''];
    if (printers === null) return NO_PRINTING;
    const [usual, ...others] = printers;
    if (usual === undefined) return NO_PRINTER;
    const on = gone(book, sheet) ?? pagesOf(book, sheet);
    if (!on.ok) return on;
    const printing = shell.press.begin();
    if (printing === null) return BUSY;
    try {
      // They are drawn while the person chooses.
      const drawing = printing.draw(book, sheet);
      // Nobody waits for it any more once the person has stopped.
      drawing.catch(() => {});
      const printer = stop === null ? await shell.choosePrinter(on.pages, [usual, ...others]) : usual;
      if (printer === null) return CANCELED;
      const drawn = await shell.apart(() => drawing);
      if (!drawn.ok) return drawn;
      await shell.apart(printing.end);
      if (stop !== null) return stop(drawn.count);
      const { job, count, pdf } = drawn;
      const sent = { printer, title: job.title, pdf: pdf!, paper: job.paper.points };
      const why = await shell.apart(() => shell.outlets.printers.print(sent));
      return why === null
        ? { ok: true, pages: count }
        : refused(`The pages were not printed (${why || 'the printer said no'}).`);
    } finally {
      await shell.apart(printing.end);
    }
  };

  /** Windows asks for the printer in a window of its own, and tells nobody what was chosen there. */
  const throughWindow = async (book: Session, sheet: SheetKey): Promise<PrintAnswer> => {
    const printing = shell.press.begin({ seen: true });
    if (printing === null) return BUSY;
    try {
      return await shell.apart(async () => {
        const drawn = await printing.draw(book, sheet);
        if (!drawn.ok) return drawn;
        await printing.toPrinter();
        return CANCELED;
      });
    } finally {
      await shell.apart(printing.end);
    }
  };

  return {
    savePdf,
    pagesGoing: () => shell.press.going(),
    endPages: () => {
      shell.press.stop();
      return { ok: true };
    },
    print: async (book, sheet) => {
      const on = pagesOf(book, sheet);
      if (!on.ok) return on;
      const isWindows = process.platform === 'win32' && shell.outlets.printStop === null;
      return isWindows ? throughWindow(book, sheet) : throughSystem(book, sheet);
    },
  } satisfies Partial<Answers>;
}

/** The disk's own sentences speak of a workbook. */
const REASONS: Partial<Record<DiskFault['reason'], string>> = {
  missing: 'that folder is not there any more',
  lockedByAnotherProgram: 'the file is open in another program',
  fileReadOnly: 'the file there may not be changed',
  folderReadOnly: 'the folder will not let this app write into it',
  noSpace: 'the disk is full',
  nameTooLong: 'the name is too long for this folder',
};

/** Puts the PDF where it was wanted. One that cannot be written leaves what is there. */
export function written(
  { count, pdf }: Pick<DrawnPages, 'count' | 'pdf'>,
  target: string,
  missing: string | null = null,
): PdfAnswer {
  const { saved, fault } = saveCopy({ bytes: pdf!, into: target });
  if (fault?.reason === 'readBack') return refused(fault.says);
  const reason = fault === null ? undefined : REASONS[fault.reason];
  if (!saved) return refused(`The PDF could not be written${reason ? ` — ${reason}` : ''}. Nothing was changed there.`);
  const name = basename(target);
  const says = count === 1 ? `The page is in ${name}.` : `The ${count} pages are in ${name}.`;
  return { ok: true, saved: name, pages: count, says: missing ? `${says} ${missing}` : says };
}
