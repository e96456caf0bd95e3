/**
 * What every command on the open workbook does, in one order: it needs a workbook and a sheet on screen, asks whether the
 * workbook may be changed, puts in what is being typed, asks the main process, and shows the change or the refusal.
 */
import type { BookId } from '../../bridge/types.ts';
import type { GridBlock } from '../grid/types.ts';
import { applyChange } from './apply.ts';
import { shownNow } from './current.ts';
import { readyForCommand } from './followers.ts';
import { note } from './note.ts';
import { gridOf } from './sheetgrid.ts';
import { state } from './state.ts';
import type { ChangeMade } from './types.ts';

const READ_ONLY = 'This workbook is open to read only.';

/** Whether the workbook may be changed. One open to read only says why not, or `says` where it gives no reason. */
export function changeable(says = READ_ONLY): boolean {
  if (state.book === null) return false;
  if (state.book.readOnly) note(state.book.why ?? says, { tone: 'refused' });
  return !state.book.readOnly;
}

/** Whether the chosen cells may be changed. */
export const formattable = (): boolean => state.sheetView !== null && changeable();

/** Any answer to a change: `ok` says whether it was made. */
type Answered = { readonly ok: boolean; readonly why?: string | null } | null | undefined;

/** The cells a command is about. */
export type Chosen = {
  readonly book: BookId;
  readonly sheet: number;
  readonly block: GridBlock;
  /** The active cell's reference. */
  readonly active: string;
};

const chosenNow = (): Chosen | null => {
  const { book, sheet, sheetView } = state;
  if (book === null || sheet === null || sheetView === null) return null;
  const grid = gridOf();
  return { book: book.bookId, sheet, block: grid.range(), active: grid.selected().ref };
};

/**
 * What is chosen at the press, once what is being typed is in; null when the workbook may not be changed or what was typed
 * is refused. The arrow pressed right after a command does not change what the command is about.
 */
export async function chosenForChange(): Promise<Chosen | null> {
  if (!formattable()) return null;
  const still = shownNow('book');
  // Typing may have shown another sheet to point at: putting it in brings its own back.
  const pressed = state.editing === null ? chosenNow() : null;
  if (!(await readyForCommand()) || !still()) return null;
  return pressed ?? chosenNow();
}

/**
 * Runs a command that changes the chosen cells. Answers the change, or null when there was none: refused (the note line
 * says the main process's sentence, or `failed`), or answered for a workbook that is gone.
 */
export async function change<Answer extends Answered>(
  ask: (chosen: Chosen) => Promise<Answer>,
  failed?: string,
): Promise<Extract<Answer, ChangeMade> | null> {
  const chosen = await chosenForChange();
  return chosen && applied(() => ask(chosen), failed);
}

/** Asks for a change and shows it: the part of `change` after its checks, for commands with checks of their own. */
export async function applied<Answer extends Answered>(
  ask: () => Promise<Answer>,
  failed = 'That could not be done.',
): Promise<Extract<Answer, ChangeMade> | null> {
  const still = shownNow('book');
  const answer = await ask().catch(() => null);
  if (!still()) return null;
  if (!answer?.ok) {
    // Nothing is said when the person answered a question of the main process with Cancel.
    const declined = answer && ('canceled' in answer || 'cancelled' in answer);
    if (!declined) note(answer?.why ?? failed, { tone: 'refused' });
    return null;
  }
  note(null);
  applyChange(answer as unknown as ChangeMade);
  return answer as Extract<Answer, ChangeMade>;
}
