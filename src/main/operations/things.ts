/** Pictures, shapes, word boxes and charts on a sheet. */
import { readFile, stat } from 'node:fs/promises';
import { basename } from 'node:path';
import { MAX_IMAGE } from '../../xlsx/things/images.ts';
import type { Session } from '../session/index.ts';
import { idOf, MOST_TYPED, NOT_OPEN, numberIn, recordIn, refused, textIn } from './checks.ts';
import { afterChange, type Result } from './replies.ts';
import type { Answers, Shell } from './types.ts';

const NOT_A_THING = refused('That is not on the sheet any more.');
const TOO_LARGE = refused('That picture is larger than 15 MB, so it is not put in.');
const UNREAD = refused('That file could not be read.');

const MOST_THINGS = 2 ** 31 - 1;

const thingIn = (value: unknown): number | null => {
  const id = numberIn(value);
  return Number.isInteger(id) && id >= 1 && id <= MOST_THINGS ? id : null;
};

/** A change of one thing, which the page names by its number. */
const changed = (book: Session, sent: unknown, make: (thing: number) => Result) => {
  const thing = thingIn(sent);
  return thing === null ? NOT_A_THING : afterChange(book, make(thing));
};

export const thingHandlers = (shell: Shell) =>
  ({
    pictureIn: async (book, sheet, cell) => {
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
      // Meanwhile another workbook may have been opened.
      if (idOf(shell, book) === null) return NOT_OPEN;
      return afterChange(book, book.picture(sheet, cell, { name: basename(path), data }));
    },
    wordBox: (book, sheet, cell, given) => {
      const words = textIn(given);
      return words.length > MOST_TYPED
        ? refused('That is too long for a word box.')
        : afterChange(book, book.wordBox(sheet, cell, words));
    },
    makeChart: (book, sheet, block, kind, place) => {
      const { x, y } = recordIn(place);
      return afterChange(book, book.makeChart(sheet, block, textIn(kind), { x: numberIn(x), y: numberIn(y) }));
    },
    thingAt: (book, sheet, sent) => {
      const thing = thingIn(sent);
      return thing === null ? NOT_A_THING : book.thingInfo(sheet, thing);
    },
    thingPlace: (book, sheet, sent, box) =>
      changed(book, sent, thing => {
        const { x, y, w, h } = recordIn(box);
        return book.thingPlace(sheet, thing, { x: numberIn(x), y: numberIn(y), w: numberIn(w), h: numberIn(h) });
      }),
    thingWords: (book, sheet, sent, given) =>
      changed(book, sent, thing => (typeof given === 'string' ? book.thingWords(sheet, thing, given) : NOT_A_THING)),
    thingFill: (book, sheet, sent, colour) =>
      changed(book, sent, thing => {
        const known = colour === null || (typeof colour === 'string' && /^#?[\da-f]{6}$/i.test(colour));
        return known ? book.thingFill(sheet, thing, colour as string | null) : NOT_A_THING;
      }),
    thingRemove: (book, sheet, sent) => changed(book, sent, thing => book.thingRemove(sheet, thing)),
  }) satisfies Partial<Answers>;
