/**
 * What is being typed goes in when another workbook is handed over: the question about unsaved work is about that too. Where
 * the other one does not come, the typing goes on as if nothing had been.
 */
import { qor } from '../bridge.ts';
import { applied } from '../command.ts';
import { gridOf } from '../sheetgrid.ts';
import { state } from '../state.ts';
import type { ShownBook, Typing } from '../types.ts';
import { showMode } from './typedtext.ts';
import { editRequested } from './typing.ts';
import { typingBox } from './typingbox.ts';

type Interrupted = Pick<Typing, 'kind' | 'ref' | 'inBar'> & {
  readonly book: ShownBook;
  readonly sheetId: string | null;
  readonly text: string;
  readonly selection: readonly [start: number, end: number];
  /** The newest change before it went in. */
  readonly newest: number | undefined;
};

let interrupted: Interrupted | null = null;

/** The box with the typing is about to be left. */
export function typingInterrupted(): void {
  const { book, editing, sheetId, changes } = state;
  interrupted = null;
  if (book === null || editing === null || editing.committing) return;
  const { value: text, selectionStart, selectionEnd } = typingBox();
  const { kind, ref, inBar } = editing;
  const selection = [selectionStart, selectionEnd] as const;
  interrupted = { kind, ref, inBar, book, sheetId, text, selection, newest: changes[0]?.id };
}

/** Takes what went in back, and types on; not where the person has gone on elsewhere. */
export async function typingGoesOn(): Promise<void> {
  const was = interrupted;
  interrupted = null;
  const isThere = (): boolean =>
    was !== null &&
    state.book === was.book &&
    state.sheetId === was.sheetId &&
    state.editing === null &&
    gridOf().selected().ref === was.ref;
  if (was === null || !isThere()) return;
  for (let [last] = state.changes; last && last.id !== was.newest; [last] = state.changes) {
    const { id } = last;
    if ((await applied(() => qor.undo(was.book.bookId, id))) === null || !isThere()) return;
  }
  const { kind, text, selection, inBar } = was;
  const opened = editRequested({ kind: 'type', text, selection, inBar });
  if (state.editing !== null) state.editing.kind = kind;
  showMode();
  await opened;
}
