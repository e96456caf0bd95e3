/** What the room of cells adds to the rail. */
import { aloneMembers } from './alone.ts';
import { clearMembers } from './clear.ts';
import { moveMembers } from './move.ts';
import { namesThereMembers } from './namesthere.ts';
import { pasteMembers } from './paste.ts';
import { piecesMembers } from './shownpieces.ts';
import { typingMembers } from './typing.ts';

export const cellsMembers = {
  ...typingMembers,
  ...aloneMembers,
  ...clearMembers,
  ...pasteMembers,
  ...moveMembers,
  ...piecesMembers,
  ...namesThereMembers,
};
