// The program's own name and pictures; these lie beside its sources and ship with it.

import { existsSync } from 'node:fs';
import { join } from 'node:path';

/** The window's title, that of every box, and the data folder's name. */
export const TITLE = 'Quorvel Calvora';

const ASSETS = join(import.meta.dirname, '..', 'assets');

/** The path of the window's icon, or null when the file is not there: the window then shows the browser's own. */
export function windowIcon(platform: NodeJS.Platform = process.platform, folder: string = ASSETS): string | null {
  const path = join(folder, platform === 'win32' ? 'app.ico' : 'app-256.png');
  return existsSync(path) ? path : null;
}
