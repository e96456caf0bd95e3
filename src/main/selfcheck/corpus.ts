/**
 * The workbooks that the program is checked on, and what Excel shows in them. They lie in the sources' `test/corpus`, where
 * `test/corpus-maker` writes them; an installed copy has none.
 */
import { copyFileSync, existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { settle } from '../../hearthkit/smoke.ts';
import { openWorkbook, textOf } from '../../xlsx/read/workbook.ts';
import { until } from './hands.ts';
import { READ_GRID_READY } from './probes/index.ts';
import type { FamilyKit, OpenAnswer } from './types.ts';

/** The application's folder: the one that holds `src`. */
export const APPLICATION = join(import.meta.dirname, '..', '..', '..');
const CORPUS = join(APPLICATION, 'test', 'corpus');

/** A workbook's path, or null when it is not there. */
export function corpusFile(name: string): string | null {
  const path = corpusPath(name);
  return existsSync(path) ? path : null;
}

export const corpusPath = (name: string, folder = 'files'): string => join(CORPUS, folder, name);

export const corpusJson = <Value>(name: string): Value => JSON.parse(readFileSync(join(CORPUS, name), 'utf8')) as Value;

/** What Excel shows in a sheet's cells at the file's own widths; "#" signs included, cells that show nothing left out. */
export type SheetTexts = {
  readonly name: string;
  readonly atWidth: { readonly [ref: string]: string };
  readonly columns: readonly (readonly [letters: string, width: number, points: number, hidden: boolean])[];
  readonly rowHeights: readonly (readonly [row: number, points: number, hidden: boolean])[];
};

export type ExcelTexts = { readonly sheets: readonly SheetTexts[] };

type Opener = Pick<FamilyKit, 'ctx' | 'win' | 'js'>;

/** Opens a file as a launch would and waits until its sheet is drawn. */
export async function openAndDraw({ ctx, win, js }: Opener, path: string): Promise<OpenAnswer> {
  const answer = await ctx.openPath(path);
  win.send('qor:workbook-opened', answer);
  // The one open before may have the same name.
  if ('bookId' in answer) await showing({ js }, `__calvora.book?.bookId === ${answer.bookId}`);
  await settle(300);
  return answer;
}

/** The workbook of that name is the one shown, and its sheet has cells on the screen. */
export const drawn = (kit: Pick<FamilyKit, 'js'>, label: string): Promise<boolean> =>
  showing(kit, `__calvora.book?.label === ${JSON.stringify(label)}`);

const showing = ({ js }: Pick<FamilyKit, 'js'>, meant: string): Promise<boolean> =>
  until(() => js<boolean>(`${READ_GRID_READY} && ${meant}`));

/** Opens a copy of a corpus file in the run's own folder; what is open then is put away without its changes. */
export async function openCopy(kit: FamilyKit, from: string, name: string): Promise<string> {
  const path = join(kit.scratch, name);
  copyFileSync(from, path);
  kit.ctx.program.answer({ confirmUnsaved: async () => 'discard' });
  // A walk before may have left the list of changes open, which takes room from the cells.
  await kit.js(`if (!document.getElementById('changes').hidden) document.getElementById('show-changes').click()`);
  await openAndDraw(kit, path);
  return path;
}

/** Opens a copy of a workbook of one feature, and shows one of its sheets. */
export async function openCorpus(kit: FamilyKit, folder: string, name: string, sheet: string): Promise<void> {
  const path = join(kit.scratch, `Round ${folder} ${name}`);
  copyFileSync(corpusPath(name, folder), path);
  kit.ctx.program.answer({ confirmUnsaved: async () => 'discard' });
  await openAndDraw(kit, path);
  await showSheet(kit, sheet);
}

/** Brings a sheet to the front by its tab, where the workbook has one of that name. */
export async function showSheet({ js }: Pick<FamilyKit, 'js'>, sheet: string): Promise<void> {
  const at = await js<number>(`__calvora.sheets.findIndex(({ name }) => name === ${JSON.stringify(sheet)})`);
  if (at < 0 || (await js(`__calvora.sheet === ${at}`))) return;
  await js(`document.querySelector('#sheet-tabs [data-index="${at}"]').click()`);
  await until(() => js<boolean>(`${READ_GRID_READY} && __calvora.sheet === ${at}`));
  await settle(300);
}

/** The markup of a saved workbook's first sheet; "" when it does not open. */
export function sheetText(path: string): string {
  const book = openWorkbook(readFileSync(path));
  const part = book.ok ? book.sheets[0]?.part : null;
  return book.ok && part ? textOf(book.pkg.read(part)) : '';
}

/** A part of a saved workbook as text; "" where the workbook does not open, or lacks it. */
export function savedPart(path: string, part: string): string {
  const book = openWorkbook(readFileSync(path));
  return book.ok && book.pkg.has(part) ? textOf(book.pkg.read(part)) : '';
}
