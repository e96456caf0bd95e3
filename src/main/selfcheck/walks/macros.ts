/**
 * A workbook's macros: listed with their code, run once the person agrees, taken back whole, refused before they begin,
 * and recorded.
 */
import { corpusPath, openCopy } from '../corpus.ts';
import { handsOn, until } from '../hands.ts';
import type { FamilyKit } from '../types.ts';

/**
 * One look at the macros window as plain text, numbers and flags. Rows, lines and buttons keep the
 * order they have on the page, and the steps compare that order too.
 */
type Reading = {
  readonly shown: boolean;
  readonly why: string;
  readonly listed: boolean;
  readonly groups: readonly (readonly [label: string, rows: readonly string[]])[];
  readonly chosen: readonly string[];
  readonly code: boolean;
  readonly lines: readonly string[];
  readonly marked: readonly string[];
  /**
   * Null when no line is marked as the one a run was refused for.
   */
  readonly stopped: string | null;
  /**
   * Whether the top of the line that matters lies within the visible part of the code: the line a
   * run was refused for if there is one, else the first marked line. False when there is neither.
   */
  readonly inSight: boolean;
  readonly scrolled: number;
  readonly font: string;
  readonly behind: string;
  readonly buttons: readonly string[];
  readonly said: string;
};

/**
 * Runs in the page. Text of a hidden element counts as empty, so words left over in a hidden
 * message are not taken for shown ones. Buttons that are hidden are left out in the same way.
 */
const READ = `(() => {
  const one = id => document.getElementById(id);
  const words = id => (one(id).hidden ? '' : one(id).textContent);
  const all = (from, which) => [...from.querySelectorAll(which)];
  const [list, code] = [one('macros-list'), one('macros-code')];
  const marked = all(code, '.cv-macro-line[data-mark="true"]');
  const stopped = code.querySelector('.cv-macro-line[data-stopped="true"]');
  const first = stopped ?? marked[0];
  const at = first ? first.getBoundingClientRect().top - code.getBoundingClientRect().top : -1;
  return {
    shown: !one('macros').hidden,
    why: words('macros-why'),
    listed: !list.hidden,
    groups: all(list, '[role="group"]').map(group => [
      group.ariaLabel,
      all(group, '.cv-macros-row').map(row => row.textContent),
    ]),
    chosen: all(list, '[aria-selected="true"]').map(row => row.textContent),
    code: !code.hidden && code.getBoundingClientRect().height > 0,
    lines: all(code, '.cv-macro-line').map(line => line.textContent),
    marked: marked.map(line => line.textContent),
    stopped: stopped?.textContent ?? null,
    inSight: at >= 0 && at < code.clientHeight,
    scrolled: code.scrollTop,
    font: getComputedStyle(code).fontFamily,
    behind: marked[0] ? getComputedStyle(marked[0]).backgroundColor : '',
    buttons: all(one('macros'), '.cv-window-foot button').filter(press => !press.hidden).map(press => press.textContent),
    said: words('macros-said'),
  };
})()`;

const READ_CHANGES = '__calvora.changes.map(({ what }) => what)';
/**
 * Gives an empty string while the note is hidden, whatever text it still holds.
 */
const READ_NOTE = `document.getElementById('edit-note').hidden ? '' : document.getElementById('edit-note-text').textContent`;
/**
 * The pressed state is the attribute's text, so the steps compare it with 'true' and 'false' as
 * strings and not as booleans.
 */
const READ_RECORD = `(({ textContent, ariaPressed }) => [textContent, ariaPressed])(document.getElementById('rb-record'))`;

/**
 * Step01 to Step80. The leading zero keeps them in number order when sorted as text; without it
 * Step10 would come before Step2.
 */
const STEPS = Array.from({ length: 80 }, (_, at) => `Step${String(at + 1).padStart(2, '0')}`);
/**
 * The expected order of the whole list. Macros that belong to a sheet or to the workbook carry its
 * name in front and are sorted by it, so Sheet1.SheetMacro comes before Step01 and
 * ThisWorkbook.BookMacro comes last.
 */
const LISTED = [
  ...['Counter', 'FillDown', 'LongLine', 'Pounds', 'Résumé', 'Sheet1.SheetMacro'],
  ...STEPS,
  'ThisWorkbook.BookMacro',
];
const MODULES = ['ThisWorkbook — its own', 'Sheet1 — its own', 'Module1', 'Module2', 'Module3', 'Class1 — a class'];
/**
 * Compared with the marked lines exactly, so the spaces at the start of each line count, as do the
 * first and last lines of the macro.
 */
const COUNTER = [
  ...['Static Sub Counter()', '    Dim n As Long', '    n = n + 1'],
  ...['    Worksheets(1).Range("G3").Value = n', 'End Sub'],
];

/**
 * Compares by JSON text, which is enough for the lists of strings used here; both length and order
 * must agree.
 */
const same = (a: unknown, b: unknown): boolean => JSON.stringify(a) === JSON.stringify(b);

/**
 * The questions asked and the answer to them are shared by all steps, while most steps open a
 * workbook of their own. Step 8 counts the questions from the start of the walk, so an earlier
 * step that ran a macro would upset its numbers.
 */
export async function macrosLive(kit: FamilyKit): Promise<void> {
  const { ctx, js, say, shot, step } = kit;
  const { seen, menu, press, key, choose } = handsOn(kit);
  const reads = seen<Reading>(READ);
  const changes = seen<string[]>(READ_CHANGES);
  const note = seen<string>(READ_NOTE);
  const record = seen<[words: string, pressed: string]>(READ_RECORD);
  const open = (file: string, name: string): Promise<string> => openCopy(kit, corpusPath(file, 'macros'), name);
  // Reads the text as the grid draws it. A cell with nothing drawn gives an empty string, so an
  // empty cell and one out of view look the same.
  const texts = (...refs: readonly string[]): Promise<string[]> =>
    js(
      `${JSON.stringify(refs)}.map(ref => document.querySelector('#grid .g-txt[data-ref="' + ref + '"]')?.textContent ?? '')`,
    );

  const openWindow = async (): Promise<Reading> => {
    await press('#tab-screen');
    await press('#rb-macros');
    return reads(({ shown }) => shown);
  };
  /** Presses the row with these words. */
  const pick = async (words: string): Promise<Reading> => {
    // The whole text of the row must match, so Step8 would not pick Step80. A row that is not
    // there is passed over without an error; it is the wait for the chosen row that shows it.
    await js(
      `[...document.querySelectorAll('#macros-list .cv-macros-row')].find(row => row.textContent === ${JSON.stringify(words)})?.click()`,
    );
    return reads(({ chosen }) => same(chosen, [words]));
  };
  // Returns as soon as Run is pressed. What follows may be a question, a change or a refusal, so
  // each caller waits for the one it expects.
  const run = async (label: string): Promise<void> => {
    await openWindow();
    await pick(label);
    await press('#macros-run');
  };

  const asked: (readonly [book: string, macro: string])[] = [];
  // Read anew at each question, so step 8 can first answer No and then switch to Yes without
  // setting up the answer again.
  let agrees = false;
  ctx.program.answer({
    confirmMacros: async ({ label }, macro) => {
      asked.push([label, macro]);
      return agrees;
    },
  });

  await step(1, async () => {
    await open('many.xlsm', 'Macros test.xlsm');
    const now = await openWindow();
    say(
      now.why === '' && now.groups.length === 2 && same(now.groups[0], ['Macros', LISTED]),
      "⭐ every macro that Excel's own list has stands in its order",
      JSON.stringify(now.groups[0]),
    );
    say(
      same(now.groups[1], ['All its code', MODULES]),
      'every module of its code is listed',
      JSON.stringify(now.groups),
    );
    say(
      same(now.chosen, ['Counter']) && now.code && same(now.marked, COUNTER),
      "⭐ the first macro is chosen, and its lines are marked in its module's code",
      JSON.stringify([now.chosen, now.marked]),
    );
    // A stored module holds Attribute lines that the macro editor does not show, so none may
    // appear here.
    say(
      now.lines[0] === 'Option Explicit' && !now.lines.some(line => line.startsWith('Attribute')),
      'the code is as the macro editor shows it',
      now.lines.slice(0, 3).join('|'),
    );
    // The transparent colour is what a line without a background of its own reports.
    say(
      /JetBrains Mono|Cascadia Mono|Consolas/.test(now.font) && now.behind !== 'rgba(0, 0, 0, 0)',
      'in letters of one width, the marked lines on a ground of their own',
      `${now.font} ${now.behind}`,
    );
    say(same(now.buttons, ['Close', 'Run Counter']), 'nothing runs until Run is pressed', now.buttons.join());
    await key('ArrowDown');
    const next = await reads(({ chosen }) => same(chosen, ['FillDown']));
    say(same(next.chosen, ['FillDown']), 'the arrow keys walk the list', next.chosen.join());
  });
  await step(2, async () => {
    const now = await pick('Step80');
    // Two conditions together: the code was scrolled, and the macro's first line ended up in view.
    say(
      now.marked[0] === 'Sub Step80()' && now.inSight && now.scrolled > 0,
      '⭐ a macro at the end of a long module is scrolled to',
      JSON.stringify([now.marked, now.scrolled]),
    );
    await shot('macros-long');
  });
  await step(3, async () => {
    const now = await pick('Class1 — a class');
    // Picked right after Step80 had scrolled the code far down, so a scroll of 0 shows that the
    // position is not carried over to the next module.
    say(
      now.lines[0] === 'Public Total As Double' && now.marked.length === 0 && now.scrolled === 0,
      'a module is shown from its top',
      now.lines[0] ?? '',
    );
    say(same(now.buttons, ['Close']), 'and has nothing to run', now.buttons.join());
  });
  await step(4, async () => {
    const now = await pick('Pounds');
    const line = `    Worksheets(1).Range("G5").Value = "£5 é"   ' £ and é in a comment too`;
    say(now.marked[1] === line, 'letters of its code page show as they were written', now.marked[1] ?? '');
    await shot('macros');
  });
  await step(5, async () => {
    await key('Escape');
    const now = await reads(({ shown }) => !shown);
    // The lines must be gone from the page as well, not merely hidden with the window.
    say(
      !now.shown && now.lines.length === 0,
      'Escape closes the window and lets the code go',
      String(now.lines.length),
    );
  });

  await step(6, async () => {
    await open('locked.xlsm', 'Locked macros test.xlsm');
    const now = await openWindow();
    say(
      now.why.includes('locked with a password') && same(now.groups[0], ['Macros', ['FillCells']]) && !now.code,
      '⛔ a locked project lists its macros and shows no code',
      JSON.stringify([now.why, now.groups]),
    );
    const module = await pick('Module1');
    say(!module.code && module.lines.length === 0, '⛔ nor that of a module chosen', module.lines.join());
    const macro = await pick('FillCells');
    // A macro is chosen and still there is no Run button, unlike in step 1, so a locked project
    // offers no way to start one.
    say(same(macro.buttons, ['Close']), '⛔ and runs none of it', macro.buttons.join());
    await shot('macros-locked');
    await press('#macros-close');
  });
  await step(7, async () => {
    await openCopy(kit, corpusPath('plain.xlsx'), 'No macros test.xlsx');
    const now = await openWindow();
    say(
      now.why === 'This workbook has no macros.' && !now.listed && !now.code,
      'a workbook without macros says so',
      JSON.stringify(now),
    );
    await press('#macros-close');
  });

  await step(8, async () => {
    await open('run.xlsm', 'Run test.xlsm');
    await run('TypedIn');
    // The question comes after the press, so the walk waits for it to be counted before it looks
    // at what the No left behind.
    await until(
      async () => asked.length,
      count => count === 1,
    );
    const declined = await reads(({ said }) => said === '');
    // After a No the window stays open, no message is shown and D1 is still empty.
    say(
      same(asked, [['Run test.xlsm', 'TypedIn']]) && declined.shown && same(await texts('D1'), ['']),
      '⭐ the person is asked first, and a No runs nothing',
      JSON.stringify([asked, declined.said]),
    );
    agrees = true;
    // The window is still open with TypedIn chosen, so pressing Run again is enough. This time the
    // window closes.
    await press('#macros-run');
    await reads(({ shown }) => !shown);
    const cells = await until(
      () => texts('D1', 'D2', 'D3', 'D4'),
      ([, , third]) => third === '84',
    );
    const [made, at] = [await changes(list => list.length === 1), await js<string>('__calvora.grid.range().ref')];
    // Two questions so far, the declined one and this one. D5 is where the macro leaves the
    // selection, which is checked as well as the cells.
    say(
      asked.length === 2 && same(cells, ['Hello', '42', '84', '15']) && at === 'D5',
      '⭐ a Yes runs it: the cells and the choice are as Excel leaves them',
      JSON.stringify([cells, at]),
    );
    say(same(made, ['Ran the macro TypedIn']), 'as one change', made.join());
    say(
      ctx.program.trustedMacros().some(({ path }) => path.endsWith('Run test.xlsm')),
      'the workbook is kept as one whose macros may run',
      JSON.stringify(ctx.program.trustedMacros()),
    );
    await shot('macros-ran');

    await run('MadeBold');
    const both = await changes(list => list.length === 2);
    const block = await js<string>('__calvora.grid.range().ref');
    // The count of questions stays at two, as the Yes given for this workbook holds for its other
    // macros too. The newest run stands first in the list.
    say(
      asked.length === 2 && same(both, ['Ran the macro MadeBold', 'Ran the macro TypedIn']) && block === 'A1:B2',
      'its next run is not asked about',
      JSON.stringify([both, block]),
    );
    // One Undo for each run. The wait for the shorter list in between lets the first finish before
    // the second is asked for.
    await menu('undo');
    await changes(list => list.length === 1);
    await menu('undo');
    await changes(list => list.length === 0);
    const left = await until(
      () => texts('D1', 'D3'),
      ([first]) => first === '',
    );
    say(same(left, ['', '']), '⭐ Undo takes each run back whole', left.join());

    await press('#rb-record');
    await record(([, pressed]) => pressed === 'true');
    // F1 takes a plain entry that can be recorded, and F2 a formula over many cells that cannot.
    // The order matters, as the recording keeps what came before the stop.
    for (const [cell, words] of [
      ['F1', 'hello'],
      ['F2', '=A1:A2*2'],
    ] as const) {
      await choose(cell);
      for (const letter of words) await key(letter);
      await key('Enter');
    }
    const stopped = await note(words => words.includes('stopped before it'));
    say(
      stopped.startsWith('The formula for F2 works on many cells at once.'),
      '⛔ a recording ends before what the new macro could not do again',
      stopped,
    );
    // Even after the stop the button has to be pressed to finish, and what was recorded up to then
    // becomes Macro1.
    await press('#rb-record');
    await changes(([first]) => first === 'Recorded the macro Macro1');
    await menu('undo');
    // Undo removes the recorded macro only. The entries in F1 and F2 remain as two changes, so the
    // run that follows makes three, and still without a third question.
    await changes(list => list.length === 2);
    await run('TypedIn');
    const again = await changes(([first]) => first === 'Ran the macro TypedIn');
    say(asked.length === 2 && again.length === 3, '⭐ a recording taken back leaves its macros trusted', again.join());
  });
  await step(9, async () => {
    await open('refused.xlsm', 'Refused macro test.xlsm');
    await run('Tell');
    // A message that ends in an ellipsis is passing news of work under way, so the wait goes on
    // until the final one.
    const now = await reads(({ said }) => said !== '' && !said.endsWith('…'));
    // The person's answer is still Yes here, so the refusal comes from the app itself. The list of
    // changes is taken as it stands and must be empty, and A1 too.
    say(
      now.shown &&
        now.said === 'Line 3 of Module1 uses MsgBox, which this app does not run yet: it shows a box and waits.' &&
        same(await changes(() => true), []) &&
        same(await texts('A1'), ['']),
      '⛔ what this app does not run is refused by its line, before a cell changes',
      now.said,
    );
    say(now.stopped === '    MsgBox "Done"' && now.inSight, 'that line is marked and in sight', String(now.stopped));
    await shot('macros-refused');
    await press('#macros-close');
  });

  await step(10, async () => {
    await open('run.xlsm', 'Record test.xlsm');
    await press('#tab-screen');
    await press('#rb-record');
    const begun = await record(([, pressed]) => pressed === 'true');
    const said = await note(words => words !== '');
    say(
      begun[0] === 'Stop recording' && said.startsWith('Recording Macro1: what you do now is written as a macro'),
      '⭐ a recording begins, and its button ends it',
      `${begun[0]} ${said}`,
    );
    await choose('D1');
    for (const letter of 'hello') await key(letter);
    await key('Enter');
    // The entry must have reached the cell before another block is chosen, so that the recording
    // gets the two actions in order.
    await until(
      () => texts('D1'),
      ([text]) => text === 'hello',
    );
    await choose('A1', 'B2');
    await press('#tab-cells');
    await press('#fmt-bold');
    // Typing and bold are the two changes so far. Finishing the recording adds the third.
    await changes(list => list.length === 2);
    await press('#tab-screen');
    await press('#rb-record');
    const ended = await record(([, pressed]) => pressed === 'false');
    const kept = await note(words => words.startsWith('Macro1'));
    const made = await changes(list => list.length === 3);
    say(
      kept === 'Macro1 recorded. Run it from Its macros…' &&
        made[0] === 'Recorded the macro Macro1' &&
        made.length === 3 &&
        ended[0] === 'Record what I do',
      '⭐ stopped, it is a macro of the workbook, kept as one change',
      JSON.stringify([kept, made]),
    );
    await openWindow();
    const now = await pick('Macro1');
    // The lines expected for the two actions, each a selection followed by what was done to it.
    // They only have to be among the marked lines, so others may stand between them.
    const lines = [
      ...['    Range("D1").Select', '    ActiveCell.FormulaR1C1 = "hello"'],
      ...['    Range("A1:B2").Select', '    Selection.Font.Bold = True'],
    ];
    say(
      now.marked[0] === 'Sub Macro1()' && lines.every(line => now.marked.includes(line)),
      "⭐ in the lines that Excel's recorder writes",
      now.marked.join('|'),
    );
    await shot('macros-recorded');
    await press('#macros-close');
  });
  await step(11, async () => {
    await openCopy(kit, corpusPath('plain.xlsx'), 'Record refused test.xlsx');
    await press('#tab-screen');
    await press('#rb-record');
    const said = await note(words => words !== '');
    // Takes the button as it is, with no wait. It must not be pressed, which shows that no
    // recording began.
    const [, pressed] = await record(() => true);
    say(
      said ===
        'A workbook without macros cannot keep one. Record a first one in Excel and save it there as a workbook with macros (.xlsm), then record here.' &&
        pressed === 'false',
      '⛔ a workbook that cannot keep macros records none',
      said,
    );
    await press('#tab-cells');
  });
}
