/**
 * A formula whose answer fills the cells below it: stopped by a value and let back, read by others, saved, taken away; and
 * one that the opened file has already.
 */
import { corpusPath, openCopy, savedPart, sheetText } from '../corpus.ts';
import { until } from '../hands.ts';
import { cellWritten, formulasOn } from '../probes/formulas.ts';
import type { FamilyKit } from '../types.ts';

export async function spillsLive(kit: FamilyKit): Promise<void> {
  const { say, step } = kit;
  const hands = await formulasOn(kit, ['spills', 'known-before.xlsx'], 'Spills test.xlsx');
  const { copy, reads, shows, shot, choose, type, write, insert, key, menu } = hands;

  await step(2, async () => {
    await write('E1', '=A1:A3');
    const [same, shown] = await shows({ E1: '3', E2: '1', E3: '2' });
    say(same, '⭐ a formula whose answer is three values fills three cells', shown);
  });
  await step(3, async () => {
    await choose('E1');
    const own = await reads(({ bar }) => bar === '=A1:A3');
    await choose('E2');
    const filled = await reads(({ ghost }) => ghost);
    say(
      own.bar === '=A1:A3' && !own.ghost && filled.bar === '=A1:A3' && filled.ghost && own.ink !== filled.ink,
      'a cell it fills shows that formula in the bar too, but greyed',
      `${own.bar} in ${own.ink}; ${filled.bar} in ${filled.ink}`,
    );
    await shot('spills-filled');
  });
  await step(4, async () => {
    await key('9');
    await key('Enter');
    const [same, shown] = await shows({ E1: '#SPILL!', E2: '9', E3: '' });
    const { note } = await reads(() => true);
    say(
      same && note === '',
      '⭐ a value typed into one of them stops it: #SPILL!, and no refusal',
      `${shown}; ${note}`,
    );
    await shot('spills-stopped');
  });
  await step(5, async () => {
    await choose('E2');
    await key('Delete');
    const [same, shown] = await shows({ E1: '3', E2: '1', E3: '2' });
    say(same, 'emptied again, that cell is filled as before', shown);
  });
  await step(6, async () => {
    await write('K2', '=E2*10');
    const [first, before] = await shows({ K2: '10' });
    await write('A2', '5');
    const [then, after] = await shows({ E2: '5', K2: '50' });
    say(first && then, 'what it reads changed: it follows, and so does a formula that reads it', `${before}; ${after}`);
  });
  await step(7, async () => {
    await write('M1', '=FILTER(A1:A3,A1:A3>9)');
    const [same, shown] = await shows({ M1: '#CALC!' });
    say(same, '⭐ a FILTER that keeps nothing comes to #CALC!', shown);
  });
  await step(8, async () => {
    await menu('save');
    const sheet = await until(
      async () => sheetText(copy),
      text => text.includes('ref="E1:E3"'),
    );
    const cells = ['E1', 'E2', 'K2'].map(ref => cellWritten(sheet, ref));
    say(
      cells[0] === '<c r="E1" cm="1"><f t="array" ref="E1:E3">A1:A3</f><v>3</v></c>' &&
        cells[1] === '<c r="E2"><v>5</v></c>' &&
        cells[2] === '<c r="K2"><f>E2*10</f><v>50</v></c>',
      '⭐ saved, the formula stands once, in its first cell; a cell it fills has its value alone',
      cells.join(' '),
    );
    const none = cellWritten(sheet, 'M1');
    const filter = '<f t="array" ref="M1">_xlfn._xlws.FILTER(A1:A3,A1:A3&gt;9)</f>';
    say(
      none === `<c r="M1" t="e" cm="1" vm="1">${filter}<v>#VALUE!</v></c>` &&
        savedPart(copy, 'xl/richData/rdrichvalue.xml').includes('<rv s="0"><v>13</v><v>3</v></rv>'),
      '⭐ and #CALC! stands as Excel keeps it: #VALUE! for older readers, and what it is beside it',
      none,
    );
  });
  await step(9, async () => {
    await type('G1', '=SO');
    const { offered } = await reads(reading => reading.offered.length > 0);
    await insert('RT(A1:A3)');
    await key('Enter');
    const [sorted, shown] = await shows({ G1: '2', G2: '3', G3: '5' });
    await write('K4', '=SUM(G1#)');
    const [summed, sum] = await shows({ K4: '10' });
    await choose('K4');
    const { bar } = await reads(reading => reading.bar === '=SUM(G1#)');
    say(
      ['SORT', 'SORTBY'].every(name => offered.includes(name)) && sorted && summed && bar === '=SUM(G1#)',
      '⭐ SORT is offered as it is typed, and G1# reads all that it fills',
      `${offered.join(' ')}; ${shown}, ${sum}, ${bar}`,
    );
  });
  await step(10, async () => {
    await choose('E1');
    await key('Delete');
    const [same, shown] = await shows({ E1: '', E2: '', E3: '', K2: '0' });
    say(same, 'the formula emptied, what it filled goes with it', shown);
  });

  await openCopy(kit, corpusPath('filter.xlsx', 'spills'), 'Spills of the file.xlsx');
  await step(11, async () => {
    const [first, before] = await shows({ M1: '3', M2: '2', M3: '' });
    await write('A2', '5');
    const [then, after] = await shows({ M1: '3', M2: '5', M3: '2', E2: '5' });
    say(first && then, "⭐ the file's own FILTER grows by a cell once it keeps one more", `${before}; ${after}`);
  });
  await step(12, async () => {
    await write('M3', '9');
    const [same, shown] = await shows({ M1: '#SPILL!', M2: '', M3: '9' });
    say(same, '⭐ and is stopped like any other', shown);
    await shot('spills-own-stopped');
  });
}
