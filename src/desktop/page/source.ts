// The scripts that run in the window before the page's own, as text.

import { ORIGIN } from '../files.ts';
import { HANDOVER, openChannel } from './channel.ts';
import { makeDialogs } from './dialogs.ts';
import { makeGuard } from './guard.ts';
import { makeMenuBar } from './menubar.ts';
import type { SurfaceCommands } from './messages.ts';
import { PAGE_STYLE, STYLE } from './style.ts';
import { makeSurface } from './surface.ts';

/** The name of the surface's own world, where its binding and its commands are. The page's scripts are in another. */
export const SURFACE_WORLD = 'desktop';
export const SURFACE_BINDING = 'desktopTell';
export const PAGE_BINDING = 'desktopPage';

/** The browser's first blank page, and its error pages, are none of the program's. */
const ON_OUR_PAGES = `if (location.origin === ${JSON.stringify(ORIGIN)})`;

export function channelScript(preload: string | null): string {
  return `${ON_OUR_PAGES} (${openChannel})(${JSON.stringify(PAGE_BINDING)}, ${JSON.stringify(HANDOVER)}, ${preload ?? 'null'});`;
}

/** Defines `desktop`, the surface's commands, in the surface's world. `icon` is a data address, or null. */
export function surfaceScript(icon: string | null): string {
  return `${ON_OUR_PAGES} if (window === window.top) globalThis.desktop = (${assemble})(
    globalThis[${JSON.stringify(SURFACE_BINDING)}],
    [${[makeSurface, makeMenuBar, makeDialogs, makeGuard].join(',\n')}],
    ${JSON.stringify([STYLE, PAGE_STYLE, icon])},
  );`;
}

type Parts = readonly [typeof makeSurface, typeof makeMenuBar, typeof makeDialogs, typeof makeGuard];

function assemble(
  send: (text: string) => void,
  parts: Parts,
  dress: readonly [string, string, string | null],
): SurfaceCommands {
  const [surfaceOf, menuBarOf, dialogsOf, guardOf] = parts;
  const surface = surfaceOf(message => send(JSON.stringify(message)), ...dress);
  const menu = menuBarOf(surface);
  const dialogs = dialogsOf(surface);
  const guard = guardOf(surface, menu, dialogs);
  const find = (words: string) => {
    // The last one drawn is the one on top.
    const all = [...surface.root.querySelectorAll('.top, .item, .place, .step, .file, button, input')].reverse();
    const found = all.find(element => {
      const label = element.querySelector('span, .name') ?? element;
      return label.textContent === words || element.getAttribute('aria-label') === words;
    });
    const box = found?.getBoundingClientRect();
    return box ? { x: box.x, y: box.y, width: box.width, height: box.height } : null;
  };
  return { ...menu, ...dialogs, ...guard, find };
}
