// The program's own document, which fills the window and holds the page. The browser begins with it, as a file: so it is there
// as soon as the window is.

import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { extname, join } from 'node:path';
import { pathToFileURL } from 'node:url';
import type { Session } from './connection.ts';
import { answerCover, COVER, coverText, fulfill, isCover } from './files.ts';
import { coverScript } from './page/source.ts';
import type { WindowOptions } from './types.ts';

/** Writes the file that a window begins with, and answers its address. */
export function documentFile({ profile, title, background }: WindowOptions): string {
  const file = join(profile, 'window.html');
  mkdirSync(profile, { recursive: true });
  writeFileSync(file, coverText(title, background));
  return pathToFileURL(file).href;
}

interface ProgramDocument {
  /** Has the browser run the layer's script in it, whenever it is shown. */
  prepare(): Promise<unknown>;
  /** Settles when the window has it. */
  begun(): Promise<void>;
  /** Shows it anew. */
  show(): Promise<void>;
}

/** `cover` is the window's document, `frameId` the browser's name of its frame; `ended` settles with the browser. */
export function makeDocument(
  cover: Session,
  frameId: string,
  ended: Promise<void>,
  { title, background, icon }: WindowOptions,
): ProgramDocument {
  const script = coverScript(iconAddress(icon));
  const text = coverText(title, background);

  /** The loading that finished last, and who waits for the next. */
  let finished = '';
  let onLoad = () => {};
  cover.on('Page.lifecycleEvent', ({ frameId: frame, loaderId, name }) => {
    if (frame !== frameId || name !== 'load') return;
    finished = loaderId;
    onLoad();
  });
  cover.on('Fetch.requestPaused', ({ requestId, request }) => {
    if (isCover(request.url)) fulfill(cover, requestId, answerCover(text)).catch(() => {});
  });

  // Without a gesture the browser would let the window go without asking it.
  const ready = () => cover.send('Runtime.evaluate', { expression: `${script} 0`, userGesture: true });

  const show = async () => {
    const { errorText, loaderId } = await cover.send('Page.navigate', { url: `${COVER}/` });
    if (errorText) throw new Error(`desktop: the window's own document did not load: ${errorText}`);
    const loaded = new Promise<void>(resolve => {
      onLoad = () => {
        if (finished === loaderId) resolve();
      };
      onLoad();
    });
    await Promise.race([loaded, ended]);
    await Promise.all([ready(), cover.send('Page.resetNavigationHistory')]);
  };

  /** Resolves with the address of what the window began with, once it is there. */
  const first = () =>
    new Promise<string>(resolve => {
      cover.on('Page.frameNavigated', ({ frame }) => {
        if (frame.id === frameId) resolve(frame.url);
      });
      // It may have been there before anybody listened. What is there before it is empty.
      cover.send('Runtime.evaluate', { expression: 'location.href' }).then(
        ({ result }) => {
          if (result.value !== 'about:blank') resolve(result.value);
        },
        () => {},
      );
    });

  return {
    show,
    prepare: () =>
      Promise.all([
        cover.send('Page.setLifecycleEventsEnabled', { enabled: true }),
        cover.send('Page.addScriptToEvaluateOnNewDocument', { source: script }),
      ]),
    begun: async () => {
      const address = await Promise.race([first(), ended]);
      // A browser that is kept from reading files shows an error instead.
      await (address?.startsWith('file:') ? ready() : show());
    },
  };
}

/** The window's icon is the page's: handed over as a data address, since the page's own files are not asked for it. */
function iconAddress(file: string | null): string | null {
  try {
    if (!file) return null;
    const type = extname(file).toLowerCase() === '.ico' ? 'image/x-icon' : 'image/png';
    return `data:${type};base64,${readFileSync(file).toString('base64')}`;
  } catch {
    return null;
  }
}
