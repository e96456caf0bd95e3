/** Formulas with names of their own: a LET, a LAMBDA called where it stands, and one that is never called. */
import { sheetText } from '../corpus.ts';
import { until } from '../hands.ts';
import { cellWritten, formulasOn } from '../probes/formulas.ts';
import type { FamilyKit } from '../types.ts';

/**
 * Steps 2 to 4 each write one formula into the same sheet and check what its cells show; step 5
 * saves once and checks all three as they are written in the file, so it needs the others to have
 * run. This formula is both what is typed into G1 and what F2 must give back unchanged. With y
 * given as 2, ISOMITTED is false and the answer is 1+2, which is 3.
 */
const CALLED = '=LAMBDA(x,[y],IF(ISOMITTED(y),x,x+y))(1,2)';

export async function lambdasLive(kit: FamilyKit): Promise<void> {
  const { say, step } = kit;
  const hands = await formulasOn(kit, ['let', 'before.xlsx'], 'Lambdas test.xlsx');
  const { copy, reads, shows, shot, choose, write, key, menu } = hands;

  await step(2, async () => {
    await write('E1', '=let(x,a1:a3,x*2)');
    // A1:A3 hold 3, 1 and 2, so doubling them fills E1 to E3 with 6, 2 and 4.
    const [same, shown] = await shows({ E1: '6', E2: '2', E3: '4' });
    await choose('E1');
    const { bar, note } = await reads(reading => reading.bar.includes('LET'));
    say(
      same && bar === '=LET(x,A1:A3,x*2)',
      '⭐ a LET in small letters fills three cells; the bar has it in capitals, its own name as typed',
      `${shown}; ${bar}; ${note}`,
    );
    await shot('lambdas-let');
  });
  await step(3, async () => {
    await write('G1', CALLED);
    const [same, shown] = await shows({ G1: '3' });
    await choose('G1');
    await key('F2');
    const { editor } = await reads(reading => reading.editor?.includes('[y]') === true);
    await key('Escape');
    // The next step writes into another cell, so the editor must be seen to have closed first.
    await reads(({ editing }) => !editing);
    say(
      same && editor === CALLED,
      '⭐ a LAMBDA called where it stands; F2 opens it with what may be left out in its brackets',
      `${shown}; ${editor}`,
    );
  });
  await step(4, async () => {
    await write('I1', '=LAMBDA(x,x+1)');
    const [same, shown] = await shows({ I1: '#CALC!' });
    say(same, '⭐ one that is never called comes to #CALC!', shown);
  });
  await step(5, async () => {
    await menu('save');
    // The file itself is watched until the prefixed LET turns up in it, so an earlier state of the
    // copy is not judged.
    const sheet = await until(
      async () => sheetText(copy),
      text => text.includes('_xlfn.LET(_xlpm.x,'),
    );
    const [list = '', called = '', left = ''] = ['E1', 'G1', 'I1'].map(ref => cellWritten(sheet, ref));
    // In the list of parameters the optional y is written with _xlop, but where the body uses it
    // the prefix is _xlpm, like that of x. I1 differs too: the screen shows #CALC!, while the file
    // stores #VALUE! with a vm mark.
    const body = 'IF(_xlfn.ISOMITTED(_xlpm.y),_xlpm.x,_xlpm.x+_xlpm.y)';
    say(
      list === '<c r="E1" cm="1"><f t="array" ref="E1:E3">_xlfn.LET(_xlpm.x,A1:A3,_xlpm.x*2)</f><v>6</v></c>' &&
        called.includes(`<f t="array" ref="G1">_xlfn.LAMBDA(_xlpm.x,_xlop.y,${body})(1,2)</f><v>3</v>`) &&
        left.includes('t="e" cm="1" vm="1"><f t="array" ref="I1">_xlfn.LAMBDA(_xlpm.x,_xlpm.x+1)</f><v>#VALUE!</v>'),
      '⭐ saved, each function and each name of their own has the prefix that Excel gives it',
      `${list} ${called} ${left}`,
    );
    await shot('lambdas-saved');
  });
}
