/** What the walk over files uses: a folder of its own, the picker answered in a person's stead, and what it reads. */
import { copyFileSync, existsSync, mkdirSync, mkdtempSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { SavePicker } from '../../desktop/types.ts';
import { OpcPackage } from '../../hearthkit/package.ts';
import { openAndDraw, savedPart } from './corpus.ts';
import { handsOn, until } from './hands.ts';
import { type BookReading, type PageReading, probe, READ_BOOK } from './probes/index.ts';
import type { FamilyKit } from './types.ts';

type FileReading = PageReading & {
  readonly refusal: string;
  readonly startShown: boolean;
};

const READ_FILE = probe(`
  return {
    ...common(),
    refusal: shown('refusal') ? text('refusal-text') : '',
    startShown: shown('start'),
  };
`);

export type FileHands = ReturnType<typeof filesOn>;

export function filesOn(kit: FamilyKit) {
  const hands = handsOn(kit);
  const folder = mkdtempSync(join(kit.scratch, 'files-'));
  const reads = hands.seen<FileReading>(READ_FILE);
  const [asked, picks]: [SavePicker[], string[]] = [[], []];
  const place = (name: string): string => join(folder, name);
  kit.ctx.program.answer({
    confirmUnsaved: async () => 'discard',
    choosePlace: async picker => {
      asked.push(picker);
      return picks.shift() ?? null;
    },
  });
  return {
    ...hands,
    reads,
    book: hands.seen<BookReading>(READ_BOOK),
    /** The pickers shown, in order; each takes the next of `picks`, and with none left it is cancelled. */
    asked,
    picks,
    /** A file's place in the walk's own folder. */
    place,
    /** Copies a file of the corpus there, and answers where. */
    copyIn: (from: string, name: string): string => {
      mkdirSync(folder, { recursive: true });
      copyFileSync(from, place(name));
      return place(name);
    },
    openHere: async (path: string): Promise<void> => void (await openAndDraw(kit, path)),
    /** Types a text into a cell and waits until it is one change more. */
    change: async (ref: string, text: string): Promise<void> => {
      const { changes } = await reads(() => true);
      await hands.write(ref, text);
      await reads(now => !now.editing && now.changes.length > changes.length);
    },
    saveNow: async (): Promise<FileReading> => {
      await hands.menu('save');
      return reads(({ dirty, note }) => !dirty && note.startsWith('Saved'));
    },
    shot: kit.shot,
  };
}

/** Waits for a file that is being written. */
export const written = (path: string): Promise<boolean> => until(async () => existsSync(path));

/** A part of a workbook's package, which may be none that opens here. */
export function partOf(path: string, part: string): Uint8Array | null {
  const pkg = existsSync(path) ? OpcPackage.open(readFileSync(path)) : null;
  return pkg?.has(part) ? pkg.read(part) : null;
}

export const firstSheet = (path: string): string =>
  existsSync(path) ? savedPart(path, 'xl/worksheets/sheet1.xml') : '';

export const sameBytes = (path: string, bytes: Uint8Array): boolean =>
  existsSync(path) && readFileSync(path).equals(bytes);
