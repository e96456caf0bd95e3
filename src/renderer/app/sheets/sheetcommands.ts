/** Sheets added, copied, moved and deleted. Each is a change on the list, with its own Undo: none is asked about first. */
import { qor } from '../bridge.ts';
import { applied, changeable } from '../command.ts';
import { readyForCommand } from '../followers.ts';
import { note, noteDeleted } from '../note.ts';
import { state } from '../state.ts';
import type { ActionData, Feature, ShownBook } from '../types.ts';
import { closeTabMenu } from './tabmenu.ts';

/** The tab a command is about: the one whose menu it comes from, or the sheet shown. */
export const tabOf = ({ index }: ActionData): number => Number(index ?? state.sheet ?? 0);

type Ask = (book: ShownBook, index: number) => ReturnType<typeof qor.addSheet>;

const command = (ask: Ask, failed: string) => async (data: ActionData) => {
  const { book } = state;
  const index = tabOf(data);
  if (book === null || !changeable()) return null;
  closeTabMenu();
  if (!(await readyForCommand()) || state.book !== book) return null;
  return applied(() => ask(book, index), failed);
};

const addSheet = command(({ bookId }, index) => qor.addSheet(bookId, index), 'A sheet could not be added here.');
const NOT_COPIED = 'The sheet could not be copied.';
const copySheet = command(({ bookId }, index) => qor.copySheet(bookId, index, index), NOT_COPIED);
const dropSheet = command(({ bookId }, index) => qor.deleteSheet(bookId, index), 'That sheet could not be deleted.');

async function deleteSheet(data: ActionData): Promise<void> {
  const name = state.book?.sheets[tabOf(data)]?.name;
  if (name === undefined) return;
  const made = await dropSheet(data);
  if (made) noteDeleted(`Deleted "${name}". Undo brings it back, with everything on it.`, made);
}

const moveTo = (to: number) =>
  command(({ bookId }, index) => qor.moveSheet(bookId, index, to), 'That sheet could not be moved.');

/** Those with a tab. */
const visibleIn = ({ sheets }: ShownBook): readonly number[] =>
  sheets.flatMap(({ state: how }, at) => (how === 'visible' ? [at] : []));

/** One tab to the left or right: hidden sheets, which have none, are passed. */
async function moveSheet(index: number, dir: 1 | -1): Promise<void> {
  if (state.book === null || !changeable()) return;
  closeTabMenu();
  const visible = visibleIn(state.book);
  const place = visible.indexOf(index);
  const to = place < 0 ? undefined : visible[place + dir];
  if (to === undefined) note(dir < 0 ? 'This sheet is the first already.' : 'This sheet is the last already.');
  else await moveTo(to)({ index });
}

/** Moves a sheet, or puts a copy of it, before one of the tabs, or after them all. */
export async function putSheet(index: number, before: number, copies: boolean): Promise<void> {
  if (state.book === null) return;
  const visible = visibleIn(state.book);
  const place = visible.indexOf(index);
  if (copies) {
    const after = before === 0 ? visible[0]! - 1 : visible[before - 1]!;
    await command(({ bookId }) => qor.copySheet(bookId, index, after), NOT_COPIED)({ index });
  } else if (before < place || before > place + 1) {
    await moveTo(visible[before > place ? before - 1 : before]!)({ index });
  }
}

export const sheetCommandsFeature: Feature = {
  actions: {
    'sheet-add': addSheet,
    'sheet-copy': copySheet,
    'sheet-delete': deleteSheet,
    'sheet-left': data => moveSheet(tabOf(data), -1),
    'sheet-right': data => moveSheet(tabOf(data), 1),
  },
};
