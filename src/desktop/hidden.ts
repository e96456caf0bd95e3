// A page of the program's own files that is drawn for the printer and seen by nobody, in a browser engine of its own. The
// window's own surface is not in it: its menu bar would stand on the paper.

import { mkdtemp, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { startBrowser } from './browser.ts';
import { answerPage, fulfill, ORIGIN } from './files.ts';
import { channelScript, PAGE_BINDING } from './page/source.ts';
import { talkWith } from './talk.ts';
import type { WindowOptions } from './types.ts';

export interface HiddenOptions
  extends Pick<WindowOptions, 'title' | 'files' | 'made' | 'policy' | 'preload' | 'onRequest' | 'onFault'> {
  /** The browser's own files lie in a folder made in this one, for as long as the page is there. */
  readonly temporary: string;
  /** Shown after all, for the system's own print window: it comes up over a window only. */
  readonly seen?: boolean;
}

export interface HiddenPage {
  /** Resolves when the browser has ended, by `end` or by itself. */
  readonly ended: Promise<void>;
  /** Shows a page, named relative to `files`. Resolves when it has begun to load; rejects when it does not. */
  load(page: string): Promise<void>;
  /** The page as a PDF, on paper of so many points, across and down. One drawn larger is made so many times smaller. */
  toPdf(paper: readonly [number, number], enlarged?: number): Promise<Uint8Array>;
  /** Opens the system's print window, and resolves when it has closed: nobody is told what was chosen there. */
  toPrinter(): Promise<void>;
  /** Ends the browser, whatever it is doing, and removes its folder. */
  end(): Promise<void>;
}

const INCH = 72;
/** So much of a PDF is taken over at a time: typing goes on in between. */
const PIECE = 1 << 20;

/** Throws, in a sentence, when the browser does not start. */
export async function openHidden(options: HiddenOptions): Promise<HiddenPage> {
  const { title, seen = false } = options;
  const profile = await mkdtemp(join(options.temporary, 'calvora-pages-'));
  const forget = () => rm(profile, { recursive: true, force: true, maxRetries: 10 }).catch(() => {});
  // Nobody looks at it: a small one costs less to show.
  const size = { width: seen ? 640 : 200, height: seen ? 480 : 200, maximized: false };
  const browser = await startBrowser(
    { title, profile, background: '#ffffff', headless: !seen, scale: 1, browser: null, systemPrint: seen },
    size,
  ).catch(async error => {
    await forget();
    throw error;
  });

  const end = async () => {
    browser.connection.send('Browser.close').catch(() => {});
    await Promise.race([browser.ended, pause(1000, undefined, { ref: false })]);
    browser.kill();
    await browser.ended;
    await forget();
  };

  try {
    const { document: page, targetId } = await browser.first;
    /** The address that is being loaded; every other document is refused. */
    let loading: string | null = null;
    page.on('Fetch.requestPaused', async ({ requestId, resourceType, request }) => {
      try {
        if (resourceType === 'Document' && request.url !== loading) {
          await page.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
          return;
        }
        if (resourceType === 'Document') loading = null;
        await fulfill(page, requestId, await answerPage(options, request.url));
      } catch {
        // The page has gone in the meantime.
      }
    });
    page.on('Inspector.targetCrashed', () => browser.kill());
    // Nobody can press anything in it, so no address is handed out.
    talkWith(page, { ...options, frameId: targetId, onOpen: () => {} });
    await Promise.all([
      browser.connection.send('Browser.grantPermissions', { permissions: [] }),
      browser.connection.send('Browser.setDownloadBehavior', { behavior: 'deny' }),
      page.send('Page.enable'),
      page.send('Runtime.enable'),
      page.send('Log.enable'),
      page.send('Inspector.enable'),
      page.send('Fetch.enable', { patterns: [{ urlPattern: '*' }] }),
      page.send('Runtime.addBinding', { name: PAGE_BINDING }),
      page.send('Page.addScriptToEvaluateOnNewDocument', { source: channelScript(options.preload) }),
      page.send('Runtime.runIfWaitingForDebugger'),
    ]);

    return {
      ended: browser.ended,
      async load(path) {
        loading = `${ORIGIN}/${path}`;
        const { errorText } = await page.send('Page.navigate', { url: loading });
        if (errorText) throw new Error(`desktop: the hidden page did not load: ${errorText}`);
      },
      async toPdf([across, down], enlarged = 1) {
        const { stream: handle } = await page.send('Page.printToPDF', {
          printBackground: true,
          preferCSSPageSize: true,
          scale: 1 / enlarged,
          paperWidth: across / INCH,
          paperHeight: down / INCH,
          marginTop: 0,
          marginBottom: 0,
          marginLeft: 0,
          marginRight: 0,
          // They make the file thirty times as large.
          generateTaggedPDF: false,
          transferMode: 'ReturnAsStream',
        });
        const pieces: Buffer[] = [];
        for (let isLast = false; !isLast; ) {
          const { data, base64Encoded, eof } = await page.send('IO.read', { handle, size: PIECE });
          pieces.push(Buffer.from(data, base64Encoded ? 'base64' : 'latin1'));
          isLast = eof;
        }
        return Buffer.concat(pieces);
      },
      async toPrinter() {
        await page.send('Runtime.evaluate', { expression: 'print()', userGesture: true });
      },
      end,
    };
  } catch (error) {
    await end();
    throw error;
  }
}
