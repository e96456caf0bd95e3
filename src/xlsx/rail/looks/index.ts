/** What the room of looks adds to the rail: formats, joined cells, and the sizes of rows and columns. */
import { decimalsMembers } from './decimals.ts';
import { formatMembers } from './format.ts';
import { joinedValueMembers } from './joinedvalue.ts';
import { joinsMembers } from './joins.ts';
import { numberFormatMembers } from './numfmt.ts';
import { rowFitMembers } from './rowfit.ts';
import { sizesMembers } from './sizes.ts';
import { widthsMembers } from './widths.ts';

export const looksMembers = {
  ...formatMembers,
  ...decimalsMembers,
  ...numberFormatMembers,
  ...joinsMembers,
  ...joinedValueMembers,
  ...widthsMembers,
  ...sizesMembers,
  ...rowFitMembers,
};
