/** Pictures, shapes, word boxes and charts on a sheet. */
import { readFile, stat } from 'node:fs/promises';
import { basename } from 'node:path';
import type { Handlers, OPERATIONS } from '../../bridge/operations.ts';
import type { Refusal } from '../../bridge/types.ts';
import { MAX_IMAGE } from '../../xlsx/things/images.ts';
import type { Session } from '../session/index.ts';
import {
  asksOf,
  bookAndSheet,
  bookIn,
  cellIn,
  MOST_TYPED,
  NOT_A_CELL,
  NOT_OPEN,
  numberIn,
  recordIn,
  refusal,
  textIn,
} from './checks.ts';
import { afterChange, type Result } from './replies.ts';
import type { Shell } from './types.ts';

const NOT_A_THING = refusal('That is not on the sheet any more.');
const TOO_LARGE = refusal('That picture is larger than 15 MB, so it is not put in.');
const UNREAD = refusal('That file could not be read.');

const MOST_THINGS = 2 ** 31 - 1;

const thingIn = (value: unknown): number | null => {
  const id = numberIn(value);
  return Number.isInteger(id) && id >= 1 && id <= MOST_THINGS ? id : null;
};

export function thingHandlers(shell: Shell) {
  const { onCell, onBlock } = asksOf(shell);
  const atCell = (
    id: unknown,
    index: unknown,
    ref: unknown,
    change: (book: Session, i: number, cell: string) => Result,
  ) => onCell(id, index, ref, (book, i, cell) => afterChange(book, change(book, i, cell)));
  const onThing = <Answer>(
    id: unknown,
    index: unknown,
    sent: unknown,
    ask: (book: Session, i: number, thing: number) => Answer,
  ): Answer | Refusal => {
    const on = bookAndSheet(shell, id, index);
    if (on === null) return NOT_OPEN;
    const thing = thingIn(sent);
    return thing === null ? NOT_A_THING : ask(on.book, on.i, thing);
  };
  const change = (
    id: unknown,
    index: unknown,
    sent: unknown,
    make: (book: Session, i: number, thing: number) => Result,
  ) => onThing(id, index, sent, (book, i, thing) => afterChange(book, make(book, i, thing)));

  return {
    pictureIn: async (id, index, ref) => {
      const on = bookAndSheet(shell, id, index);
      if (on === null) return NOT_OPEN;
      const cell = cellIn(ref);
      if (cell === null) return NOT_A_CELL;
      const { key } = on.book.prep.book.sheets[on.i]!;
      const path = await shell.askFile({
        title: 'Put in a picture',
        filters: [{ label: 'Pictures (PNG, JPEG)', extensions: ['png', 'jpg', 'jpeg'] }],
      });
      if (path === null) return { ok: false, canceled: true };
      let data: string;
      try {
        // Its size first: a film is not to be read to be refused.
        if ((await stat(path)).size > MAX_IMAGE) return TOO_LARGE;
        data = (await readFile(path)).toString('base64');
      } catch {
        return UNREAD;
      }
      // Meanwhile another workbook may have been opened, and tabs moved.
      const i = on.book.prep.book.sheets.findIndex(sheet => sheet.key === key);
      if (bookIn(shell, id) !== on.book) return NOT_OPEN;
      return afterChange(on.book, on.book.picture(i, cell, { name: basename(path), data }));
    },
    shape: (id, index, ref, kind) => atCell(id, index, ref, (book, i, cell) => book.shape(i, cell, textIn(kind))),
    wordBox: (id, index, ref, given) =>
      atCell(id, index, ref, (book, i, cell) => {
        const words = textIn(given);
        return words.length > MOST_TYPED ? refusal('That is too long for a word box.') : book.wordBox(i, cell, words);
      }),
    makeChart: (id, index, range, kind, place) =>
      onBlock(id, index, range, (book, i, block) => {
        const { x, y } = recordIn(place);
        return afterChange(book, book.makeChart(i, block, textIn(kind), { x: numberIn(x), y: numberIn(y) }));
      }),
    thingAt: (id, index, sent) => onThing(id, index, sent, (book, i, thing) => book.thingInfo(i, thing)),
    thingPlace: (id, index, sent, box) =>
      change(id, index, sent, (book, i, thing) => {
        const { x, y, w, h } = recordIn(box);
        return book.thingPlace(i, thing, { x: numberIn(x), y: numberIn(y), w: numberIn(w), h: numberIn(h) });
      }),
    thingWords: (id, index, sent, given) =>
      change(id, index, sent, (book, i, thing) =>
        typeof given === 'string' ? book.thingWords(i, thing, given) : NOT_A_THING,
      ),
    thingFill: (id, index, sent, colour) =>
      change(id, index, sent, (book, i, thing) => {
        const known = colour === null || (typeof colour === 'string' && /^#?[\da-f]{6}$/i.test(colour));
        return known ? book.thingFill(i, thing, colour as string | null) : NOT_A_THING;
      }),
    thingRemove: (id, index, sent) => change(id, index, sent, (book, i, thing) => book.thingRemove(i, thing)),
  } satisfies Partial<Handlers<typeof OPERATIONS>>;
}
