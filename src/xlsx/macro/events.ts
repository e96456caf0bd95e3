/**
 * Code of the workbook's own that Excel runs while a macro works, because a cell changes, others are chosen or another
 * sheet comes to the front. It is not run here, so a macro that would set it off is stopped there.
 */
import type { SheetEvent } from './excel.ts';
import type { ProjectTree } from './tree.ts';
import type { HostSheet } from './types.ts';
import { Refused } from './values.ts';

type Waiting = {
  readonly module: string;
  readonly name: string;
  /** Whether it waits for its own module's sheet alone. */
  readonly isSheets: boolean;
};

/** A handler's name: what raises the event, and the event. */
const HANDLER = /^(.+)_(Sheet)?(Change|Calculate|SelectionChange|Activate|Deactivate)$/i;
const WITH_EVENTS = /\bWithEvents (\S+)/gi;

export function eventsOf({ modules }: ProjectTree): (event: SheetEvent, sheet: HostSheet) => void {
  const waiting = new Map<string, Waiting[]>();
  for (const { name: module, kind, procs, unknown } of modules) {
    // Objects that a module has asked to hear from, the application for one.
    const heard = new Set(
      unknown.flatMap(({ words }) => Array.from(words.matchAll(WITH_EVENTS), found => found[1]!.toLowerCase())),
    );
    for (const { name, body } of procs) {
      const found = HANDLER.exec(name);
      if (found === null || body.length === 0) continue;
      const [source, event] = [found[1]!.toLowerCase(), found[3]!.toLowerCase()];
      // The workbook's own Activate waits for another workbook. A control on a sheet tells of a change in its cell.
      const isOwn = kind === 'document' && (source !== 'workbook' || found[2] !== undefined);
      const isControl = source !== 'worksheet' && source !== 'workbook' && source !== 'chart';
      if (!heard.has(source) && !(isOwn && (!isControl || event === 'change'))) continue;
      const list = waiting.get(event);
      const one = { module, name, isSheets: source === 'worksheet' && kind === 'document' };
      if (list === undefined) waiting.set(event, [one]);
      else list.push(one);
    }
  }
  return (event, { codeName }) => {
    const one = waiting
      .get(event.toLowerCase())
      // A formula's answer can change on any sheet.
      ?.find(({ isSheets, module }) => !isSheets || event === 'Calculate' || codeName === null || codeName === module);
    if (one === undefined) return;
    throw new Refused(`Excel would now run ${one.name} of ${one.module}, which this app does not run yet`);
  };
}
