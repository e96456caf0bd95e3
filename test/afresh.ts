/** A rail that is given at once all that another came to change by change: it keeps no answer, and nothing written ahead. */
import assert from 'node:assert/strict';
import { images } from '../src/xlsx/rail/features/things.ts';
import { copiedParts } from '../src/xlsx/rail/identity.ts';
import { openRail, type Rail } from '../src/xlsx/rail/index.ts';
import { addOriginal, everTyped, noteTyped } from '../src/xlsx/rail/state.ts';
import type { OpenedBook, PartsMap } from '../src/xlsx/read/types.ts';
import { USUAL, withMany } from './many.ts';

export function afresh(book: OpenedBook, rail: Rail): Rail {
  const fresh = openRail(book, rail.state.options);
  for (const { added, part } of rail.sheetsNow()) {
    if (added && part !== null) addOriginal(fresh.state, part, rail.original(part));
  }
  for (const { part } of copiedParts(rail.state)) addOriginal(fresh.state, part, rail.original(part));
  for (const what of ['blocks', 'runs', 'errors'] as const)
    if (everTyped(rail.state, what)) noteTyped(fresh.state, what);
  for (const [id, code] of rail.state.codesMade) fresh.state.codesMade.set(id, code);
  for (const [hash, image] of images(rail.state)) images(fresh.state).set(hash, image);
  fresh.putBack(rail.copy());
  return fresh;
}

const textsOf = (parts: PartsMap): ReadonlyMap<string, string | undefined> =>
  new Map([...parts].map(([name, part]) => [name, part?.text()]));

/** What a rail writes, over whatever it wrote ahead, is to the letter what is written at once. */
export function assertWrittenAfresh(book: OpenedBook, rail: Rail, where: string): void {
  const anew = withMany(USUAL, () => textsOf(afresh(book, rail).parts()));
  assert.deepEqual(textsOf(rail.parts()), anew, `${where}, written at once`);
}
