/** What answers each operation of the bridge. */
import type { Handlers, OPERATIONS } from '../../bridge/operations.ts';
import { cellHandlers } from './cells.ts';
import { clipboardHandlers } from './clipboard.ts';
import { fileHandlers } from './files.ts';
import { linkHandlers } from './links.ts';
import { listHandlers } from './lists.ts';
import { lockHandlers } from './locks.ts';
import { macroHandlers } from './macros.ts';
import { nameHandlers } from './names.ts';
import { noteHandlers } from './notes.ts';
import { paperHandlers } from './paper.ts';
import { printingHandlers } from './printing.ts';
import { sheetHandlers } from './sheets.ts';
import { summaryHandlers } from './summaries.ts';
import { thingHandlers } from './things.ts';
import { toolHandlers } from './tools.ts';
import type { Shell } from './types.ts';
import { updateHandlers } from './updates.ts';

export { viewAgain } from './comeback.ts';
export { viewOf } from './replies.ts';
export type { Shell } from './types.ts';

export const operationsOf = (shell: Shell): Handlers<typeof OPERATIONS> => ({
  ...fileHandlers(shell),
  ...sheetHandlers(shell),
  ...cellHandlers(shell),
  ...clipboardHandlers(shell),
  ...lockHandlers(shell),
  ...listHandlers(shell),
  ...macroHandlers(shell),
  ...nameHandlers(shell),
  ...linkHandlers(shell),
  ...noteHandlers(shell),
  ...thingHandlers(shell),
  ...summaryHandlers(shell),
  ...paperHandlers(shell),
  ...printingHandlers(shell),
  ...toolHandlers(shell),
  ...updateHandlers(shell),
});
