import assert from 'node:assert/strict';
import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { onFaultyDisk } from '../../../test/faultydisk.ts';
import { folderFor, madeSession } from '../../../test/session.ts';
import type { PdfAnswer, PrintAnswer } from '../../bridge/types.ts';
import type { PrinterJob } from '../../desktop/printers.ts';
import type { Press } from '../press.ts';
import type { Session } from '../session/index.ts';
import { operationsOf } from './index.ts';
import { written } from './printing.ts';
import type { Outlets, Shell, WhereOptions } from './types.ts';

const PDF = Buffer.from('%PDF-1.4 pages');

/** A program whose pages are drawn at once; `log` is what became of them. */
function handlersOver(
  session: Session,
  {
    target = null,
    chosen = null,
    ...printers
  }: Partial<Outlets['printers']> & {
    readonly target?: string | null;
    readonly chosen?: string | null;
  } = {},
) {
  const log: unknown[] = [];
  const asked: WhereOptions[] = [];
  const press: Press = {
    begin: () => ({
      ready: async () => {},
      toPrinter: async () => {},
      draw: async (book, index) => {
        const job = book.printJob(index);
        log.push('drawn');
        return job.ok ? { ok: true, count: job.pages.length, job, pdf: PDF } : job;
      },
      going: () => null,
      stop: () => {},
      end: async () => void log.push('ended'),
    }),
    going: () => null,
    stop: () => {},
    end: async () => {},
  };
  const shell = {
    books: new Map([[1, session]]),
    press,
    apart: wait => wait(),
    freeName: (folder, stem, ext) => join(folder, `${stem}${ext}`),
    refusedPlace: () => null,
    askWhere: async options => {
      asked.push(options);
      return target;
    },
    choosePrinter: async (pages, names) => {
      log.push(`${pages} pages for ${names.join(' or ')}`);
      return chosen;
    },
    outlets: {
      pdfTarget: null,
      printStop: null,
      printers: { list: async () => ['Office', 'Attic'], print: async () => null, ...printers },
    },
  } satisfies Partial<Shell>;
  const answer = operationsOf(shell as unknown as Shell);
  return {
    log,
    asked,
    savePdf: async (index: unknown, id: unknown = 1) => answer('savePdf', [id, index]) as PdfAnswer,
    print: async (index: unknown) => answer('print', [1, index]) as PrintAnswer,
  };
}

const small = (t: TestContext): Session => madeSession(t, { 'Q1|Q2': { A1: 1 }, Empty: {}, '???': { A1: 1, A99: 2 } });

test('a PDF is named after its sheet, and what cannot be made is said before a place is asked for', async t => {
  const session = small(t);
  const target = join(dirname(session.path), 'Mine.pdf');
  const { savePdf, asked, log } = handlersOver(session, { target });
  assert.deepEqual(await savePdf(0), { ok: true, saved: 'Mine.pdf', pages: 1, says: 'The page is in Mine.pdf.' });
  assert.deepEqual(readFileSync(target), PDF);
  const pages = await savePdf(2);
  assert.match(pages.ok ? pages.says : '', /^The \d pages are in Mine\.pdf\.$/);
  assert.deepEqual(
    asked.map(({ defaultPath }) => basename(defaultPath)),
    ['Budget - Q1 Q2.pdf', 'Budget - Sheet.pdf'],
  );
  assert.deepEqual(log, ['drawn', 'ended', 'drawn', 'ended']);

  const whys = [await savePdf(1), await savePdf(9), await savePdf('0x'), await savePdf(0, 2)];
  assert.deepEqual(
    whys.map(answer => 'why' in answer && answer.why),
    [
      'There is nothing on this sheet to print.',
      'That sheet is not in this workbook.',
      'That sheet is not in this workbook.',
      'That workbook is no longer open.',
    ],
  );
  assert.equal(asked.length, 2);
});

test('a PDF that is given up, or has no place to go, leaves nothing', async t => {
  const session = small(t);
  const stopped = handlersOver(session);
  assert.deepEqual(await stopped.savePdf(0), { ok: false, canceled: true });
  assert.deepEqual(stopped.log, ['ended']);
  const target = join(dirname(session.path), 'gone', 'Mine.pdf');
  const answer = await handlersOver(session, { target }).savePdf(0);
  assert.deepEqual(answer, {
    ok: false,
    why: 'The PDF could not be written — that folder is not there any more. Nothing was changed there.',
  });
  assert.equal(existsSync(dirname(target)), false);
});

test('a PDF that the disk refuses leaves the older one whole, and says why', t => {
  const target = join(folderFor(t), 'Mine.pdf');
  for (const [code, reason] of [
    ['ENOSPC', 'the disk is full'],
    ['EBUSY', 'the file is open in another program'],
  ]) {
    writeFileSync(target, 'older');
    const why = `The PDF could not be written — ${reason}. Nothing was changed there.`;
    const { operations } = onFaultyDisk(null, () => written({ count: 1, pdf: Buffer.from('older') }, target));
    const at = operations.indexOf('writeSync');
    const { result } = onFaultyDisk({ at, kind: 'fails', code: code! }, () => written({ count: 1, pdf: PDF }, target));
    assert.deepEqual(result, { ok: false, why });
    assert.deepEqual([readFileSync(target, 'utf8'), readdirSync(dirname(target))], ['older', ['Mine.pdf']]);
  }
});

const onLinux = { skip: process.platform === 'win32' };

test('a person chooses the printer, which gets the pages, and may refuse them', onLinux, async t => {
  const session = small(t);
  const sent: PrinterJob[] = [];
  const takes = async (job: PrinterJob): Promise<null> => {
    sent.push(job);
    return null;
  };
  const through = handlersOver(session, { chosen: 'Attic', print: takes });
  assert.deepEqual(await through.print(0), { ok: true, pages: 1 });
  assert.ok(through.log.includes('1 pages for Office or Attic'));
  const [{ printer, title, pdf, paper } = sent[0]!] = sent;
  assert.deepEqual([printer, title, pdf, paper], ['Attic', 'Budget.xlsx - Q1|Q2', PDF, [612, 792]]);

  for (const [complaint, why] of [
    ['lp: out of paper', 'The pages were not printed (lp: out of paper).'],
    ['', 'The pages were not printed (the printer said no).'],
  ] as const) {
    const refusing = handlersOver(session, { chosen: 'Office', print: async () => complaint });
    assert.deepEqual(await refusing.print(0), { ok: false, why });
  }
  const stopped = handlersOver(session);
  assert.deepEqual(await stopped.print(0), { ok: false, canceled: true });
  assert.equal(stopped.log.at(-1), 'ended');
});

test('without a printer nothing is drawn', onLinux, async t => {
  const session = small(t);
  for (const [names, why] of [
    [null, /^This computer has no way to print/],
    [[], /^No printer is set up/],
  ] as const) {
    const { print, log } = handlersOver(session, { list: async () => names });
    const answer = await print(0);
    assert.match('why' in answer ? answer.why : '', why);
    assert.deepEqual(log, []);
  }
});
