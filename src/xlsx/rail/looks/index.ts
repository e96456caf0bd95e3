/** What the room of looks adds to the rail: formats, joined cells, and the sizes of rows and columns. */
import type { RailState } from '../types/state.ts';
import { decimalsMembers } from './decimals.ts';
import { formatMembers } from './format.ts';
import { joinedValueMembers } from './joinedvalue.ts';
import { joinsMembers } from './joins.ts';
import { numberFormatMembers } from './numfmt.ts';
import { rowFitMembers } from './rowfit.ts';
import { sizesMembers } from './sizes.ts';
import { styledMembers } from './styled.ts';
import { widthsMembers } from './widths.ts';

export const looksMembers = (rail: RailState) => ({
  ...formatMembers(rail),
  ...decimalsMembers(rail),
  ...numberFormatMembers(rail),
  ...styledMembers(rail),
  ...joinsMembers(rail),
  ...joinedValueMembers(rail),
  ...widthsMembers(rail),
  ...sizesMembers(rail),
  ...rowFitMembers(rail),
});
