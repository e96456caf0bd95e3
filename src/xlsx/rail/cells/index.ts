/** What the room of cells adds to the rail. */
import type { RailState } from '../types/state.ts';
import { aloneMembers } from './alone.ts';
import { clearMembers } from './clear.ts';
import { moveMembers } from './move.ts';
import { namesThereMembers } from './namesthere.ts';
import { pasteMembers } from './paste.ts';
import { piecesMembers } from './shownpieces.ts';
import { typingMembers } from './typing.ts';

export const cellsMembers = (rail: RailState) => ({
  ...typingMembers(rail),
  ...aloneMembers(rail),
  ...clearMembers(rail),
  ...pasteMembers(rail),
  ...moveMembers(rail),
  ...piecesMembers(rail),
  ...namesThereMembers(rail),
});
