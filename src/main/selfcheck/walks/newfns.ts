/** Newer functions of Excel's typed into cells: their answers, the list that offers them, and how the file spells them. */
import { savedPart } from '../corpus.ts';
import { until } from '../hands.ts';
import { cellWritten, formulasOn } from '../probes/formulas.ts';
import type { FamilyKit } from '../types.ts';

/**
 * Types formulas into the second sheet of a copied workbook, reads what the cells show, then saves
 * and reads the sheet's XML back from the copy. The last step looks at the formulas that steps 2,
 * 3 and 5 wrote, so those cells must stay as they are until then.
 */
export async function newFunctionsLive(kit: FamilyKit): Promise<void> {
  const { say, step } = kit;
  const hands = await formulasOn(kit, ['shapefns', 'before.xlsx'], 'Newer functions.xlsx');
  const { copy, reads, shows, shot, press, write, type, key, menu } = hands;

  await step(1, async () => {
    await press('#sheet-tabs [data-index="1"]');
    // The index counts from 0, so this is the second sheet, saved as sheet2.xml. Its number alone
    // is not enough: the view must be there too before cells are written.
    await until(() => kit.js<boolean>('__calvora.sheet === 1 && __calvora.sheetView !== null'));
  });
  await step(2, async () => {
    await write('A1', '=TEXTSPLIT("red,green,blue",",")');
    const [same, shown] = await shows({ A1: 'red', B1: 'green', C1: 'blue' });
    say(same, '⭐ TEXTSPLIT fills three cells beside each other', shown);
  });
  await step(3, async () => {
    await write('A3', '=TAKE(SEQUENCE(5),2)');
    // SEQUENCE(5) makes five numbers; the empty A5 proves that the third did not spill.
    const [same, shown] = await shows({ A3: '1', A4: '2', A5: '' });
    say(same, '⭐ TAKE answers the first two, and no more', shown);
  });
  await step(4, async () => {
    await write('A6', '=ROMAN(1999)');
    // M is 1000, CM 900, XC 90 and IX 9, together 1999.
    const [same, shown] = await shows({ A6: 'MCMXCIX' });
    say(same, 'ROMAN writes 1999 as the Romans did', shown);
  });
  await step(5, async () => {
    await write('A7', '=SLN(10000,1000,5)');
    const { drawn } = await reads(reading => reading.drawn['A7']?.includes('1,800.00') === true);
    // (10000 - 1000) / 5 = 1800. One character that is not a digit may stand in front, since the
    // currency sign depends on the computer's settings.
    say(/^\D?1,800\.00$/.test(drawn['A7'] ?? ''), "⭐ SLN gives its cell this computer's money", drawn['A7']);
  });
  await step(6, async () => {
    // Typed and not entered, because the list is there only while the cell is being edited.
    await type('A9', '=textb');
    const { offered } = await reads(reading => reading.offered.includes('TEXTBEFORE'));
    say(offered.includes('TEXTBEFORE'), '⭐ TEXTBEFORE is offered as it is typed', offered);
    await shot('newer-functions');
  });
  await step(7, async () => {
    // The first Escape must shut only the list, so `still` is read while editing goes on. The
    // second drops what was typed; A9 has to be empty again.
    await key('Escape');
    const still = await reads(reading => reading.offered.length === 0);
    await key('Escape');
    const { editing, drawn } = await reads(reading => !reading.editing);
    say(
      still.editing && !editing && (drawn['A9'] ?? '') === '',
      'Escape shuts the list, and a second one leaves the cell as it was',
    );
  });
  await step(8, async () => {
    await menu('save');
    // The save may still be running when the menu command returns, so the part is read again until
    // it holds the new formula.
    const sheet = await until(
      async () => savedPart(copy, 'xl/worksheets/sheet2.xml'),
      text => text.includes('TEXTSPLIT'),
    );
    const cells = ['A1', 'A3', 'A7'].map(ref => cellWritten(sheet, ref));
    const [split = '', take = '', money = ''] = cells;
    // A formula that spills is stored as an array over its whole range, here A1:C1, with `cm`
    // pointing to cell metadata. The nested SEQUENCE needs its own `_xlfn.` prefix, while SLN is
    // an old function and must be written plain.
    say(
      /^<c r="A1"[^>]* cm="1"[^>]*><f t="array" ref="A1:C1">/.test(split) &&
        split.includes('_xlfn.TEXTSPLIT("red,green,blue",",")</f>') &&
        take.includes('_xlfn.TAKE(_xlfn.SEQUENCE(5),2)') &&
        money.includes('<f>SLN(10000,1000,5)</f>'),
      '⭐ saved, only the functions newer than Excel 2007 have a prefix',
      cells.join(' '),
    );
  });
}
