/** Formulas typed by pointing: the mouse, the arrows, F4, the list of functions, the bar, a total and another sheet. */
import { corpusPath, openCopy } from '../corpus.ts';
import { handsOn, until } from '../hands.ts';
import { type FormulaReading, READ_FORMULA } from '../probes/cells.ts';
import type { Spot } from '../probes/index.ts';
import type { FamilyKit } from '../types.ts';

/**
 * The whole list expected for "sum", joined by spaces. It is compared as one string, so a missing
 * name, an extra one or another order fails; a new function starting with SUM has to be added
 * here.
 */
const SUMS = 'SUM SUMIF SUMIFS SUMPRODUCT SUMSQ SUMX2MY2 SUMX2PY2 SUMXMY2';

/**
 * Steps 1 to 13 build a single formula in G2, each adding to the text the last one left, so none
 * can be moved or dropped alone. Later steps reopen G2, then fill B7 and G3, and the change count
 * goes 1, 2, 3. The refused formula in G4 must leave it at 3.
 */
export async function formulasLive(kit: FamilyKit): Promise<void> {
  const { js, say, shot, step } = kit;
  const { seen, key, insert, menu, press, pressAt, pressCell, spotOf, drag, choose } = handsOn(kit);
  const reads = seen<FormulaReading>(READ_FORMULA);
  // Waits for the editor's whole text, so it also fails to match when something is added where it
  // should have been replaced.
  const typed = (text: string): Promise<FormulaReading> => reads(({ typing }) => typing?.text === text);
  // Waits for the result as drawn in the cell. The count of changes says only that the formula was
  // taken, so steps wait for that first and for this second.
  const drawnAs = (ref: string, text: string): Promise<FormulaReading> => reads(({ drawn }) => drawn[ref] === text);

  await openCopy(kit, corpusPath('editing.xlsx'), 'Formula test.xlsx');
  let now = await js<FormulaReading>(READ_FORMULA);

  await step(1, async () => {
    await choose('G2');
    await key('=');
    const { typing } = await reads(reading => reading.typing?.text === '=' && reading.typing.mode === 'Typing');
    say(typing?.mode === 'Typing', 'typing "=" opens the editor — the foot says Typing', typing);
  });
  await step(2, async () => {
    await pressCell('B2');
    // The outline and the coloured text are waited for along with the formula, because step 3
    // judges this reading without taking another.
    now = await reads(({ typing, colours, paintText }) => {
      return typing?.text === '=B2' && typing.mode === 'Pointing' && colours.length === 1 && paintText === '=B2';
    });
    say(
      now.typing?.text === '=B2' && now.typing.mode === 'Pointing',
      '⭐ a click on B2 while typing a formula puts B2 in — the foot says Pointing',
      now.typing,
    );
  });
  await step(3, async () => {
    say(
      now.colours.length === 1 && now.painted && now.paintText === '=B2',
      '⭐ and B2 is outlined in its colour on the sheet, its text coloured in the cell',
      `${now.colours.join(', ')}; ${now.paintText}`,
    );
  });
  await step(4, async () => {
    await pressCell('B3');
    const { typing } = await typed('=B3');
    say(typing?.text === '=B3', 'a second click replaces the cell pointed at, as in Excel', typing?.text);
    await shot('formula-pointing');
  });
  await step(5, async () => {
    // The operator closes the reference to B3, so the next one is added after it. Without it,
    // pointing again would replace B3, as the second click did.
    await key('+');
    await key('ArrowLeft');
    const { typing } = await typed('=B3+F2');
    say(typing?.text === '=B3+F2', '⭐ after an operator the arrows point: Left from G2 puts F2 in', typing?.text);
  });
  await step(6, async () => {
    // No operator was typed in between, so F2 is still the reference being pointed and moves one
    // column on to E2.
    await key('ArrowLeft');
    const { typing } = await typed('=B3+E2');
    say(typing?.text === '=B3+E2', 'and again moves it along — the reference replaced, not added', typing?.text);
  });
  await step(7, async () => {
    await key('F4');
    // Only E2 gets the dollar signs; B3, further from the caret, stays as it was. Both colours are
    // waited for because step 8 counts them from here.
    now = await reads(({ typing, colours }) => typing?.text === '=B3+$E$2' && colours.length === 2);
    say(now.typing?.text === '=B3+$E$2', '⭐ F4 fixes the reference at the caret: $E$2', now.typing?.text);
  });
  await step(8, async () => {
    say(now.colours.length === 2, 'two references, two colours', now.colours.join(', '));
  });
  await step(9, async () => {
    await key('*');
    await insert('sum');
    // An editor with no list counts as an empty one, so the wait goes on until there are names to
    // compare.
    const { typing } = await reads(reading => (reading.typing?.list ?? []).length > 0);
    const list = typing?.list?.join(' ');
    say(list === SUMS, '⭐ typing "sum" lists the functions that start with it, in order', list);
    await shot('formula-list');
  });
  await step(10, async () => {
    // Down and then Up lead back to the first name, SUM, so this tries the arrows in the list and
    // still has Tab take a known function.
    for (const name of ['ArrowDown', 'ArrowUp', 'Tab']) await key(name);
    // The hint may come after the text, and step 11 reads it from here, so both are waited for.
    now = await reads(({ typing }) => typing?.text === '=B3+$E$2*SUM(' && typing.hint !== null);
    say(now.typing?.text === '=B3+$E$2*SUM(', '⭐ Tab takes the chosen one, with its bracket', now.typing?.text);
  });
  await step(11, async () => {
    // With no editor open, both values are undefined and the check fails with a message instead of
    // throwing.
    const { hint, bold } = now.typing ?? {};
    say(
      hint === 'SUM(number, …)' && bold === 'number',
      '⭐ and the hint shows its arguments, the one being typed in bold',
      `${hint}; ${bold}`,
    );
  });
  await step(12, async () => {
    // A cell may have no spot on the screen, which gives null. The drag is then skipped, and the
    // text check below tells of it.
    const [from, to] = [await spotOf('B2'), await spotOf('B6')];
    if (from !== null && to !== null) {
      const down = (y: number): Spot => ({ x: from.x, y });
      // The pointer keeps the x of B2, so the range stays in column B: ten pixels down, then
      // halfway, then on B6.
      await drag(from, [down(from.y + 10), down((from.y + to.y) / 2), down(to.y)]);
    }
    const { typing } = await typed('=B3+$E$2*SUM(B2:B6');
    say(typing?.text === '=B3+$E$2*SUM(B2:B6', '⭐ a drag points a whole range', typing?.text);
    await shot('formula-hint');
  });
  await step(13, async () => {
    await key(')');
    await key('Enter');
    await reads(({ typing, changes }) => typing === null && changes.length === 1);
    const { changes, drawn } = await drawnAs('G2', '4506');
    // The entry is compared to the letter, including the two spaces before ">". The drawn 4506
    // also shows that the multiplication is done before the addition.
    say(
      changes[0] === 'Inputs!G2:  > =B3+$E$2*SUM(B2:B6)' && drawn['G2'] === '4506',
      '⭐⭐ Enter puts the formula in, worked out: 6 + 100 × 45 = 4506',
      `${changes[0]}; ${drawn['G2']}`,
    );
  });
  await step(14, async () => {
    await choose('G2');
    await reads(({ barMark }) => barMark !== null);
    // Clicks four pixels inside the right end of the bar's text box, at half its height. The bar
    // has to show G2's contents first, hence the wait on `barMark`.
    await pressAt(
      await js(`(() => {
        const box = document.getElementById('cellbar-text').getBoundingClientRect();
        return { x: box.right - 4, y: box.top + box.height / 2 };
      })()`),
    );
    // Three colours for B3, $E$2 and B2:B6. Step 15 uses this reading too, so it must be taken
    // before Escape closes the editor.
    now = await reads(({ typing, colours }) => typing?.inBar === true && colours.length === 3);
    say(
      now.barShown && now.typing?.text === '=B3+$E$2*SUM(B2:B6)' && now.typing.mode === 'Editing',
      '⭐ a click on the bar changes the cell there — the foot says Editing',
      now.typing,
    );
  });
  await step(15, async () => {
    say(
      now.colours.length === 3 && now.barMark !== null,
      'its three references outlined on the sheet, in their colours',
      `${now.colours.join(', ')}; ${now.barMark}`,
    );
    await shot('formula-bar');
  });
  await step(16, async () => {
    // The formula is already in the cell from step 13, so leaving the editor must neither add a
    // change nor take that one away.
    await key('Escape');
    now = await reads(({ typing }) => typing === null);
    say(
      now.typing === null && !now.barShown && now.changes.length === 1,
      'Escape leaves it as it was',
      `${now.changes.length}`,
    );
  });
  await step(17, async () => {
    await choose('B7');
    await menu('quick-total');
    // The chosen part is given as start and end positions in the text: "=SUM(" is 5 characters and
    // "B2:B6" another 5, hence 5 and 10. Only the range is selected, so pointing elsewhere would
    // replace it and keep the function.
    const { typing, chosen } = await reads(reading => {
      return reading.typing?.text === '=SUM(B2:B6)' && reading.typing.mode === 'Pointing' && reading.chosen[0] === 5;
    });
    say(
      typing?.text === '=SUM(B2:B6)' && chosen.join() === '5,10' && typing.mode === 'Pointing',
      '⭐ Quick total under a column of numbers offers =SUM(B2:B6), the range chosen to change',
      `${typing?.text}; ${chosen.join()}; ${typing?.mode}`,
    );
    await shot('formula-quick-total');
  });
  await step(18, async () => {
    await key('Enter');
    await reads(({ changes }) => changes.length === 2);
    const { drawn, changes } = await drawnAs('B7', '45');
    say(drawn['B7'] === '45' && changes.length === 2, 'and Enter puts it in: 45', `${drawn['B7']}; ${changes.length}`);
  });
  await step(19, async () => {
    await choose('G3');
    await key('=');
    await typed('=');
    // Tabs are numbered from 0, so index 1 is the second sheet. The lone "=" is waited for first,
    // since the tab must be clicked with a formula open.
    await press('#sheet-tabs [data-index="1"]');
    now = await reads(({ sheet, typing }) => sheet === 1 && typing?.inBar === true);
    say(
      now.sheet === 1 && now.typing?.text === '=' && now.barShown,
      '⭐ a tab clicked while pointing shows that sheet, the formula kept in the bar',
      `sheet ${now.sheet}; ${now.typing?.text}`,
    );
  });
  // The sheet's number can change before its cells are laid out, so this waits until D2 has a
  // place to click.
  await step(20, async () => {
    await until(
      () => spotOf('D2'),
      spot => spot !== null,
      2000,
    );
    await pressCell('D2');
    const { typing } = await typed('=Calc!D2');
    say(typing?.text === '=Calc!D2', "a click there puts the cell in with its sheet's name", typing?.text);
  });
  await step(21, async () => {
    await key('Enter');
    // Three things have to come together: the editor closed, the view back on sheet 0 where G3 is,
    // and the third change listed. Only then is G3 looked at for its result.
    await reads(({ typing, sheet, changes }) => typing === null && sheet === 0 && changes.length === 3);
    const { sheet, drawn } = await drawnAs('G3', '2');
    say(
      sheet === 0 && drawn['G3'] === '2',
      "⭐ and Enter goes back to the formula's own sheet, worked out: 2",
      `sheet ${sheet}; ${drawn['G3']}`,
    );
  });
  await step(22, async () => {
    await choose('G4');
    await key('=');
    await insert('nosuch(1)');
    await key('Enter');
    // A refusal adds no change to wait for, so the note is the sign that Enter was dealt with. The
    // count is then checked to be still 3.
    const { typing, note, changes } = await reads(reading => reading.note !== '');
    say(
      typing?.text === '=nosuch(1)' && note.length > 20 && changes.length === 3,
      '⛔ a formula this app cannot work out is refused in a sentence — the editor keeps it',
      note.slice(0, 100),
    );
  });
  // The refused formula is still open in the editor, so it is dropped here, outside the steps, and
  // the walk ends with no editor open.
  await key('Escape');
  await reads(({ typing }) => typing === null);
}
