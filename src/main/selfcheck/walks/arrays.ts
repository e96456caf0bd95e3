/** A formula that Excel keeps as one of many values though its answer is one, typed with Enter alone. */
import { savedPart, sheetText } from '../corpus.ts';
import { until } from '../hands.ts';
import { cellWritten, formulasOn } from '../probes/formulas.ts';
import type { FamilyKit } from '../types.ts';

/**
 * Written as a person types it; in the file the function's name has a prefix, as step 4 shows.
 */
const TYPED = '=IFS(A1>3,"big",TRUE,"small")';

/**
 * A1 must hold more than 3 in the workbook opened, as step 2 expects “big” before anything is
 * written there.
 */
export async function arraysLive(kit: FamilyKit): Promise<void> {
  const { say, step } = kit;
  const hands = await formulasOn(kit, ['arrays', 'before.xlsx'], 'Arrays test.xlsx');
  const { copy, reads, shows, shot, choose, write, menu } = hands;

  await step(2, async () => {
    await write('A2', TYPED);
    const [same, shown] = await shows({ A2: 'big' });
    await choose('A2');
    // The bar is read only once it shows the formula, so it is not that of the cell chosen before.
    const { bar, changes, note } = await reads(reading => reading.bar.includes('IFS'));
    say(
      same && bar === TYPED && changes.length === 1,
      '⭐ an IFS shows its answer, stands in the bar as it was typed, and is one change',
      `${shown}; ${bar}; ${changes.length}; ${note}`,
    );
    await shot('arrays-typed');
  });
  await step(3, async () => {
    // 2 is not above 3, so the second pair, whose test is TRUE, gives “small”.
    await write('A1', '2');
    const [same, shown] = await shows({ A2: 'small' });
    say(same, 'it is worked out again when what it reads changes', shown);
  });
  await step(4, async () => {
    await menu('save');
    const kinds = await until(async () => savedPart(copy, 'xl/metadata.xml'));
    const cell = cellWritten(sheetText(copy), 'A2');
    // The greater-than sign is escaped in the markup, while the quotes stay as they are.
    const formula = '_xlfn.IFS(A1&gt;3,"big",TRUE,"small")';
    // The whole cell is compared, so one attribute more or less fails it. The range is A2 alone,
    // `str` marks a formula's answer in words, and `cm` counts from 1 into the metadata part,
    // which the workbook must link to as well.
    say(
      cell === `<c r="A2" t="str" cm="1"><f t="array" ref="A2">${formula}</f><v>small</v></c>` &&
        kinds !== '' &&
        savedPart(copy, 'xl/_rels/workbook.xml.rels').includes('sheetMetadata'),
      '⭐ saved as Excel writes it: over its own cell, marked as dynamic, with the part that says what the mark is',
      cell,
    );
  });
}
