/** The Checks row: names, formulas shown, arrows, error checks, steps, the watch list and answers that wait. */
import { oneCell } from '../../../xlsx/read/areas.ts';
import { corpusPath, openAndDraw, openCopy } from '../corpus.ts';
import { handsOn, until } from '../hands.ts';
import { type ChecksReading, READ_CHECKS } from '../probes/controls.ts';
import type { FamilyKit } from '../types.ts';

/** The apostrophe keeps 123 as words. */
const FIGURES = [
  ['Rate', '0.2'],
  ['Net', '150'],
  ['VAT', '=B2*B1'],
  ['Gross', '=B2+B3'],
  ['Note', "'123"],
];

/**
 * Joined with the separator that step 1 puts between the words read from the row, so one
 * comparison holds their wording, order and number. The … is a single character, not three dots.
 */
const BUTTONS = [
  ...['Names…', 'Show formulas', 'What it reads', 'What reads it', 'Take arrows away', 'Error checks…'],
  ...['Step through…', 'Watch list', 'By hand', 'Work out now'],
].join(' | ');

/**
 * The steps share one workbook and lean on what came before. The figures work out as B1 = 0.2, B2
 * = 150, B3 = 150 × 0.2 = 30 and B4 = 150 + 30 = 180, with B5 the words 123. Later steps change
 * B2, so a step moved or left out changes the numbers the next ones wait for.
 */
export async function checksLive(kit: FamilyKit): Promise<void> {
  const { ctx, js, say, shot, step } = kit;
  const { seen, menu, key, press, choose, write } = handsOn(kit);
  const reads = seen<ChecksReading>(READ_CHECKS);
  // Puts the text straight into the box: a value set by script fires no input event, unlike
  // typing. JSON.stringify quotes the value for the script, and void keeps the assignment from
  // handing anything back.
  const set = (id: string, value: string): Promise<void> =>
    js(`void (document.getElementById('${id}').value = ${JSON.stringify(value)})`);
  // Looks for whole texts in any drawn cell, wherever they stand, so '30' is not met by a cell
  // showing '300'.
  const shows = ({ drawn }: ChecksReading, ...texts: readonly string[]): boolean =>
    texts.every(text => Object.values(drawn).includes(text));
  // Waits until the window is really hidden before going on, so the next press or key cannot meet
  // it while it is still closing.
  const away = async (id: string): Promise<void> => {
    await key('Escape');
    await until(() => js<boolean>(`document.getElementById('${id}').hidden`));
  };

  const path = await openCopy(kit, corpusPath('base.xlsx'), 'Checks test.xlsx');
  // The book id comes from the page, and the session it names is then worked on directly here,
  // without the page's own typing.
  const session = ctx.program.shell.books.get(await js<number>('__calvora.book.bookId'));
  const pasted = session?.paste(0, oneCell(1, 1), {
    how: 'all',
    text: FIGURES.map(row => row.join('\t')).join('\r\n'),
  });
  // Without a session, pasted is undefined and the test stops before session! is reached. A paste
  // that was refused is not saved either.
  const saved = pasted?.ok === true && (await session!.save({ sheet: 0 })).saved;
  // Each step below counts on these figures, so one failure is told here in place of a row of
  // misleading ones.
  if (!saved) {
    say(false, 'the figures for the Checks tab could not be typed and saved', JSON.stringify(pasted));
    return;
  }
  // The paste went round the page, so the saved file is opened again to have it drawn. Step 2
  // waits for a list of exactly one change, so that list has to be empty at this point.
  await openAndDraw(kit, path);
  let now = await js<ChecksReading>(READ_CHECKS);
  // The newest change stands first in the list. It reads now when it is called, so a fresh reading
  // must be assigned before it; an empty list gives ''.
  const newest = (): string => now.changes[0] ?? '';

  await step(1, async () => {
    await press('#tab-checks');
    now = await reads(({ row }) => row.shown);
    say(
      now.row.shown && now.row.buttons.join(' | ') === BUTTONS,
      '⭐ the Checks row shows its ten buttons',
      now.row.buttons.join(' | '),
    );
    say(now.row.fits, 'the whole row is in view, Work out now at its end');
  });

  // ---- Names ----

  await step(2, async () => {
    await choose('B1');
    await press('#rb-names');
    now = await reads(({ names }) => names.shown);
    say(
      now.names.text === '=Sheet1!$B$1' && now.names.focused,
      'Names opens for the chosen cell, its box ready for the name',
      now.names.text,
    );
    // Q1 looks like a name but is also column Q, row 1, which is why it has to be refused.
    await set('names-name', 'Q1');
    await press('#names-keep');
    now = await reads(({ names }) => names.said !== '');
    say(
      now.names.said.includes('Q1 is a cell, so it cannot be a name'),
      "⛔ a cell's own reference is refused as a name, in the window",
      now.names.said,
    );
    // The press puts the focus back in the box, so that Enter is given there. The refused try used
    // the button, so both ways of keeping a name are gone through.
    await press('#names-name');
    await set('names-name', 'Rate');
    await key('Enter');
    // The refused Q1 must have left nothing behind: one change and one row is what Rate alone
    // makes.
    now = await reads(({ changes, names }) => changes.length === 1 && names.rows.length === 1);
    say(
      now.names.rows.join() === 'Rate|=Sheet1!$B$1|Workbook' && newest() === 'The name Rate: Made, for =Sheet1!$B$1',
      'Enter makes the name, and the list has it',
      `${now.names.rows.join()}; ${newest()}`,
    );
    await shot('checks-names');
    await away('names');
  });

  // ---- Formulas shown, and arrows ----

  await step(3, async () => {
    await press('#rb-show-formulas');
    now = await reads(reading => shows(reading, '=B2*B1'));
    // B2 holds a plain 150, which is laid to the left here like the formula in B3. Each placed
    // entry is the text followed by its side.
    say(
      now.placed['B2'] === '150 left' && now.placed['B3'] === '=B2*B1 left' && newest() === 'Sheet1: Formulas shown',
      'the formulas shown in place of their answers, every cell along the left',
      `${now.placed['B2']}, ${now.placed['B3']}; ${newest()}`,
    );
    await shot('checks-formulas');
    await press('#rb-show-formulas');
    // Both halves are needed: 30 has to be back and the formula gone, or a half-drawn grid would
    // pass.
    now = await reads(reading => shows(reading, '30') && !shows(reading, '=B2*B1'));
    say(shows(now, '30') && !shows(now, '=B2*B1'), 'and the answers back');
  });
  await step(4, async () => {
    await choose('B4');
    await press('#rb-trace-reads');
    now = await reads(({ lines }) => lines.length > 0);
    say(now.lines.join() === 'B2>B4,B3>B4', 'arrows from the two cells that B4 reads', now.lines.join());
    await choose('B2');
    await press('#rb-trace-readby');
    // The two arrows from B4 are still there, so a wait for more than none would end at once. B2
    // is read by B3 and B4, but B2>B4 is drawn already: three lines in all, not four.
    now = await reads(({ lines }) => lines.length > 2);
    say(
      now.lines.join() === 'B2>B3,B2>B4,B3>B4',
      'and to those that read B2, with the arrows before kept',
      now.lines.join(),
    );
    await shot('checks-arrows');
    await choose('A1');
    await press('#rb-trace-reads');
    now = await reads(({ note }) => note !== '');
    // The three lines are counted again because asking about a cell without a formula must not
    // disturb the arrows already drawn.
    say(
      now.note.includes('A1 holds no formula') && now.lines.length === 3,
      'a cell of words says that it reads none',
      now.note,
    );
    await press('#rb-trace-clear');
    now = await reads(({ lines }) => lines.length === 0);
    say(now.lines.length === 0, 'and the arrows are taken away');
  });

  // ---- Error checks, and steps ----

  await step(5, async () => {
    now = await reads(({ marks }) => marks.length > 0);
    const { marks, mark } = now;
    // B5 was typed with an apostrophe, so its 123 is words and is the one cell marked. The place
    // is held to within one pixel each way, and the colour to the exact green.
    say(
      marks.join() === 'B5' &&
        mark !== null &&
        mark.colour === 'rgb(19, 131, 74)' &&
        mark.width >= 5 &&
        Math.abs(mark.left) <= 1 &&
        Math.abs(mark.top) <= 1,
      "a green triangle in B5's own corner, and on no other cell",
      `${marks.join()}; ${JSON.stringify(mark)}`,
    );
    await press('#rb-error-checks');
    now = await reads(({ warnings }) => warnings.length > 0);
    const { warnings } = now;
    await shot('checks-errors');
    // Takes the first button of the list. The cell chosen last was A1, so B5 becoming the chosen
    // one can only come from this press.
    await press('#checks-list button');
    now = await reads(({ chosen }) => chosen === 'B5');
    say(
      warnings.join() === 'B5a number kept as words' && now.chosen === 'B5',
      'the error checks list it in words, and a press goes to it',
      `${warnings.join()}; ${now.chosen}`,
    );
  });
  await step(6, async () => {
    await choose('B4');
    await press('#rb-stepper');
    // The reading's step is renamed to at, since step is already the function that runs these
    // parts.
    now = await reads(({ step: at }) => at !== '');
    const steps = [now.step];
    // Three presses give four readings with the first: =B2+B3, =150+B3, =150+30 and 180. Each
    // holds the formula so far, the piece to be worked out next and whether Next can still be
    // pressed; at 180 no piece is left and it is off.
    for (let at = 0; at < 3; at++) {
      await press('#stepper-next');
      steps.push((await js<ChecksReading>(READ_CHECKS)).step);
    }
    await shot('checks-steps');
    await press('#stepper-again');
    const again = (await js<ChecksReading>(READ_CHECKS)).step;
    say(
      steps.join(' | ') === '=B2+B3, B2, on | =150+B3, B3, on | =150+30, 150+30, on | 180, , off' && again === steps[0],
      'the formula worked out piece by piece, and again from the start',
      `${steps.join(' | ')}; ${again}`,
    );
    await away('stepper');
  });

  // ---- The watch list, and working out by hand ----

  const watches = (row: string) => reads(({ watched }) => watched.join() === row);
  // A watched row is read as one run of text: the place, the answer and the formula with nothing
  // between them, so Sheet1!B4, 180 and =B2+B3 become Sheet1!B4180=B2+B3.
  await step(7, async () => {
    await press('#rb-watch');
    await choose('B4');
    await press('#watch-add');
    now = await watches('Sheet1!B4180=B2+B3');
    say(now.watched.join() === 'Sheet1!B4180=B2+B3', 'B4 watched: what it shows, and its formula', now.watched.join());
    // B3 becomes 200 × 0.2 = 40, so B4 shows 240. The watch list is left open, as step 8 looks at
    // it again.
    await write('B2', '200');
    now = await watches('Sheet1!B4240=B2+B3');
    say(now.watched.join() === 'Sheet1!B4240=B2+B3', 'and it follows a change', now.watched.join());
    await shot('checks-watch');
  });
  await step(8, async () => {
    await press('#rb-by-hand');
    now = await reads(({ foot }) => foot.shown);
    // By hand is a state and not yet a warning, so the foot's colour must differ from the warning
    // colour; the next check wants the two to be the same.
    say(
      now.foot.words === 'By hand' &&
        now.foot.pressed === 'true' &&
        now.foot.colour !== now.foot.warning &&
        newest() === 'The workbook: Worked out by hand',
      'worked out by hand: the foot says so quietly',
      `${JSON.stringify(now.foot)}; ${newest()}`,
    );
    await write('B2', '300');
    // The wait asks for the typed 300 as well as the words of the foot. B4 still shows 240, the
    // answer from B2 = 200, and so does its watched row.
    now = await reads(reading => reading.foot.words === 'Answers wait — F9' && shows(reading, '300'));
    say(
      now.foot.words === 'Answers wait — F9' &&
        now.foot.colour === now.foot.warning &&
        shows(now, '300', '240') &&
        now.watched.join() === 'Sheet1!B4240=B2+B3',
      '⭐ a typed figure shows at once, its answers wait, and the foot warns of it',
      `${JSON.stringify(now.foot)}; ${now.watched.join()}`,
    );
    await shot('checks-by-hand');
    await menu('work-out-now');
    // From B2 = 300 come B3 = 60 and B4 = 360. The wait takes in the watch list too, so the check
    // does not run while the grid is ahead of it; with no watched row the ?. gives undefined,
    // which === true turns into false.
    now = await reads(
      reading =>
        shows(reading, '360', '60') && reading.foot.words === 'By hand' && reading.watched[0]?.includes('360') === true,
    );
    say(
      shows(now, '360', '60') && now.foot.words === 'By hand' && now.watched.join() === 'Sheet1!B4360=B2+B3',
      '⭐ worked out now: every answer is in, in the watch list too',
      `${now.foot.words}; ${now.watched.join()}`,
    );
    // The same button that turned working by hand on turns it off. Left on, it would hold back the
    // answers of whatever is typed afterwards.
    await press('#rb-by-hand');
    now = await reads(({ foot }) => !foot.shown);
    say(!now.foot.shown && now.foot.pressed === 'false', 'worked out as you go again, the foot says nothing');
    await press('#watch-close');
  });
  await step(9, async () => {
    await choose('B4');
    await menu('money-seek');
    now = await reads(({ box }) => box !== null);
    const { box, row } = now;
    // The box may begin from one pixel above the row's lower edge to eight below it, so it neither
    // covers the row nor floats far from it.
    say(
      box !== null &&
        box.title === 'What a figure would have to be' &&
        box.top >= row.bottom - 1 &&
        box.top <= row.bottom + 8,
      'Work backwards, asked for from the menu, stands under the row that shows, beside the chosen cell',
      JSON.stringify([box, row]),
    );
    await key('Escape');
    await reads(reading => reading.box === null);
  });
  // Step 1 brought the Checks tab to the front; the Cells tab is put back at the end.
  await press('#tab-cells');
}
