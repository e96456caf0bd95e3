/**
 * Code of the workbook's own that Excel runs while a macro works, because a cell changes, others are chosen or another
 * sheet comes to the front. It is not run here, so a macro that would set it off is stopped there.
 */
import type { SheetEvent } from './excel.ts';
import type { ProjectTree } from './tree.ts';
import type { HostSheet } from './types.ts';
import { NotDone } from './values.ts';

type Handler = { readonly module: string; readonly name: string };

/** Who waits for one event. */
type Waiting = {
  /** Some handler that hears of it wherever it happens. */
  everywhere: Handler | null;
  /** Those of a sheet's own module, by the module. */
  readonly ofSheets: Map<string, Handler>;
};

/** A handler's name: what raises the event, and the event. */
const HANDLER = /^(.+)_(Sheet)?(Change|Calculate|SelectionChange|Activate|Deactivate)$/i;
const WITH_EVENTS = /\bWithEvents (\S+)/gi;

export function eventsOf({ modules }: ProjectTree): (event: SheetEvent, sheet: HostSheet) => void {
  const waiting = new Map<string, Waiting>();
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
      let those = waiting.get(event);
      if (those === undefined) waiting.set(event, (those = { everywhere: null, ofSheets: new Map() }));
      // A formula's answer can change on any sheet.
      const isSheets = source === 'worksheet' && kind === 'document' && event !== 'calculate';
      if (isSheets) those.ofSheets.set(module, { module, name });
      else those.everywhere ??= { module, name };
    }
  }
  return (event, { codeName }) => {
    const those = waiting.get(event.toLowerCase());
    if (those === undefined) return;
    const { everywhere, ofSheets } = those;
    const one = everywhere ?? (codeName === null ? ofSheets.values().next().value : ofSheets.get(codeName));
    if (one === undefined) return;
    throw new NotDone(`Excel would now run ${one.name} of ${one.module}, which this app does not run yet`);
  };
}
