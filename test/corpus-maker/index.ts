/**
 * Writes the workbooks that the program checks itself on into `test/corpus`, with what Excel shows in them:
 *
 *   node test/corpus-maker/index.ts
 */
import { existsSync, mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { BOOKS, MOVES, PASSWORDS, textsFor } from './books.ts';
import { compoundFile } from './compound.ts';
import { CASES, chartFacts, pictureFacts } from './drawn.ts';
import { FORMULA_BOOKS } from './formulabooks.ts';
import { png } from './image.ts';
import { locked } from './lock.ts';
import { MACRO_BOOKS } from './macrobooks.ts';
import { SEEN, SEEN_BOOKS } from './seenbooks.ts';
import { TEXT_BOOKS, TEXT_FILES } from './textfiles.ts';
import { workbookBytes } from './workbook.ts';

export const CORPUS = join(import.meta.dirname, '..', 'corpus');

/** The workbooks whose cells are held to Excel's texts. */
const TEXTS = new Set(['editing', 'sheets', 'layout', 'numbers'].map(name => `files/${name}.xlsx`));

/** Every file of the corpus by its place in the folder. */
export function corpus(): ReadonlyMap<string, Uint8Array> {
  const files = new Map<string, Uint8Array>();
  const json = (value: unknown): Uint8Array => Buffer.from(JSON.stringify(value, null, 1));
  for (const [file, book] of Object.entries({
    ...BOOKS,
    ...SEEN_BOOKS,
    ...MACRO_BOOKS,
    ...FORMULA_BOOKS,
    ...TEXT_BOOKS,
  })) {
    const bytes = workbookBytes(book);
    const { password } = book as (typeof BOOKS)[string];
    files.set(file, password === undefined ? bytes : locked(bytes, password));
    if (TEXTS.has(file)) files.set(`texts/${basename(file).replace(/\.\w+$/, '')}.json`, json(textsFor(book)));
  }
  for (const [file, bytes] of Object.entries(TEXT_FILES)) files.set(file, bytes);
  for (const [file, shown] of Object.entries(SEEN)) files.set(file, json(shown));
  files.set('moves.json', json({ source: "computed: Excel's rules, one cell at a time", ...MOVES }));
  files.set('locking/passwords.json', json(PASSWORDS));
  files.set('cellcharts/cellcharts.json', json(CASES));
  files.set('pictures/pictures.json', json(pictureFacts));
  for (const folder of ['charts', 'charts-modern']) files.set(`${folder}/charts.json`, json(chartFacts));
  // As far as it is read: an old workbook is known by what its one stream is called.
  files.set('files/legacy.xls', compoundFile([{ name: 'Workbook', bytes: Buffer.alloc(4096) }]));
  files.set(
    'adding/picture96.png',
    png(40, 30, () => [0x15, 0x60, 0x82]),
  );
  return files;
}

/** A file that says the same already is left alone: others may be reading it. */
export function makeCorpus(folder: string = CORPUS): void {
  for (const [file, bytes] of corpus()) {
    const path = join(folder, file);
    if (existsSync(path) && readFileSync(path).equals(bytes)) continue;
    mkdirSync(dirname(path), { recursive: true });
    const aside = `${path}.${process.pid}`;
    writeFileSync(aside, bytes);
    renameSync(aside, path);
  }
}

if (import.meta.main) makeCorpus();
