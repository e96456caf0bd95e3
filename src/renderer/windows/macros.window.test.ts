/** The window of the workbook's macros in the page, its main process played: running, refused far down, and never left alone. */
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { openPage, pageBook } from '../../../test/pagewindow.ts';
import type { MacrosView } from '../../bridge/types.ts';

/**
 * The letters outside ASCII and the length go through the list's label, the data-macro selector
 * and the drawn code alike.
 */
const LONG = 'Monatsabschluss_für_alle_Kostenstellen_vorbereiten_und_prüfen';
/**
 * Ten thousand lines between Sub and End Sub. The entry at index `at` writes cell A(at + 1), and
 * as Sub First() stands before them it is line at + 2 of the module. The text in quotes runs from
 * nothing to 39 times "long ", so the lines differ in width.
 */
const lines = Array.from({ length: 10_000 }, (_, at) => `    Range("A${at + 1}").Value = "${'long '.repeat(at % 40)}"`);
const view: MacrosView = {
  ...{ ok: true, none: false, locked: false },
  macros: [
    { label: 'First', module: 'Module1', name: 'First', at: 0, end: 10_001 },
    { label: LONG, module: 'Module2', name: LONG, at: 1, end: 2 },
  ],
  modules: [
    { name: 'Module1', kind: 'standard', code: ['Sub First()', ...lines, 'End Sub'].join('\r\n') },
    { name: 'Module2', kind: 'standard', code: `\rSub ${LONG}()\nEnd Sub` },
    { name: 'First', kind: 'class', code: '' },
  ],
};

/** What the main process answers is said while the page waits. */
let answer: (given: object) => void = () => {};
/** Says whether the workbook's macros may run. */
let allow: (given: object) => void = () => {};

const page = await openPage({
  bytes: pageBook({ Sheet1: { A1: 1 } }),
  answers: own => ({
    macros: () => view,
    // The promise stays open until a test calls allow, which holds the resolver of the latest
    // question. That leaves time to look at the page while the person is being asked.
    mayRunMacros: () => new Promise<never>(resolve => (allow = resolve as typeof allow)),
    runMacro: () =>
      new Promise<never>(resolve => {
        // What the test gives is laid over the page's own undoAll answer, so a test names just the
        // fields it cares about and these win.
        answer = given => resolve({ ...(own.undoAll?.(1) as object), ...given } as never);
      }),
    startRecording: () => ({ ok: true, recording: { name: 'Macro1' } }),
    stopRecording: () => ({ ok: false, why: 'It could not be kept.' }),
  }),
});
const { run, until, key, press, window, asked, close } = page;
after(close);

const menu = (action: string) => window.send('qor:menu-action', { action });
const texts = (selector: string) =>
  run<string[]>(`[...document.querySelectorAll(${JSON.stringify(selector)})].map(one => one.textContent)`);

test('a run can be pressed once, says that it runs, and its refusal stays with its line in sight', async () => {
  await press('#open-workbook');
  await until('__calvora.sheetView && __calvora.grid.visible');
  menu('macros-open');
  // The window can be shown before its code is drawn, so both are waited for.
  await until(`!document.getElementById('macros').hidden && document.querySelector('.cv-macro-line')`);
  assert.deepEqual(await texts('#macros-list [aria-selected="true"]'), ['First']);
  assert.equal(await run(`document.activeElement.textContent`), 'First');

  await run(`document.getElementById('macros-run').click()`);
  await until(`document.getElementById('macros-run').disabled`);
  // Nothing runs while the person is asked.
  assert.equal(await run(`document.getElementById('macros-said').hidden`), true);
  // Each entry of asked begins with the name of the call. With the question still open, no run may
  // have been sent.
  assert.equal(asked.filter(([name]) => name === 'runMacro').length, 0);
  allow({ ok: true });
  await until(`document.getElementById('macros-said').textContent === 'First is running…'`);
  // Neither a second press nor walking the list may start another run or free the button while the
  // first has not answered.
  await run(`document.getElementById('macros-run').click()`);
  await key('ArrowDown');
  assert.equal(await run(`document.getElementById('macros-run').disabled`), true);
  assert.equal(asked.filter(([name]) => name === 'runMacro').length, 1);

  answer({ ok: false, why: 'Line 9000 of Module1 is too much.', at: { module: 'Module1', line: 9000 } });
  await until(`document.getElementById('macros-said').textContent.startsWith('Line 9000')`);
  const stopped = `document.querySelector('.cv-macro-line[data-stopped]')`;
  assert.match(await run(`${stopped}.textContent`), /^ {4}Range\("A8999"\)/);
  const top = (element: string) => run<number>(`${element}.getBoundingClientRect().top`);
  const below = (await top(stopped)) - (await top(`document.getElementById('macros-code')`));
  // The marked line has to lie below the top edge of the code box by less than 200 pixels. Without
  // scrolling, a line this far down would be many thousands of pixels away.
  assert.ok(below > 0 && below < 200, String(below));
  assert.equal(await run(`document.getElementById('macros-run').disabled`), false);
});

test('a module is told from a macro of its name, and a No says nothing', async () => {
  await run(`document.querySelector('#macros-list [data-module="First"]').click()`);
  // Exactly one row is chosen, though the macro First is in the list too; the selector by
  // data-module is what reaches the class.
  assert.deepEqual(await texts('#macros-list [aria-selected="true"]'), ['First — a class']);
  assert.equal(await run(`document.getElementById('macros-run').hidden`), true);
  await run(`document.querySelector('#macros-list [data-macro="${LONG}"]').click()`);
  // Both marked lines are found in spite of the mixed line breaks. If the leading carriage return
  // did not count as a break, the marks would sit one line off.
  assert.deepEqual(await texts('.cv-macro-line[data-mark]'), [`Sub ${LONG}()`, 'End Sub']);
  await run(`document.getElementById('macros-run').click()`);
  await until(`document.getElementById('macros-run').disabled`);
  // allow must belong to the question just asked: an earlier promise is settled already, and
  // resolving it again does nothing. A declined question carries no reason, so the window stays
  // open with nothing said.
  allow({ ok: false, declined: true, why: null });
  await until(`!document.getElementById('macros-run').disabled`);
  assert.equal(await run(`document.getElementById('macros-said').hidden`), true);
  assert.equal(await run(`document.getElementById('macros').hidden`), false);
  await key('Escape');
  await until(`document.getElementById('macros').hidden`);
});

test('a run that changes nothing says so', async () => {
  menu('macros-open');
  // The long macro was chosen when the window closed. Opened again it starts at First, as the
  // words about the run show.
  await until(`document.querySelector('#macros-list [aria-selected="true"]')`);
  await run(`document.getElementById('macros-run').click()`);
  await until(`document.getElementById('macros-run').disabled`);
  allow({ ok: true });
  await until(`document.getElementById('macros-said').textContent === 'First is running…'`);
  // No ok is given here, so whatever the page's undoAll answers stands for it. The cells chosen by
  // the macro are followed even though nothing changed.
  answer({ ran: 'First', changed: false, chosen: { sheet: 0, ref: 'B2', active: 'B2' } });
  await until(`document.getElementById('edit-note-text').textContent === 'First ran, and changed nothing.'`);
  assert.equal(await run('__calvora.range.ref'), 'B2');
});

test('what is recorded is kept before a save, and a save waits where it cannot be', async () => {
  menu('record-toggle');
  await until(`document.getElementById('rb-record').ariaPressed === 'true'`);
  // Saving first asks for the recording to be stopped. That is refused, so its reason is shown,
  // the button comes up again, and the save itself is never sent.
  menu('save');
  await until(`document.getElementById('edit-note-text').textContent === 'It could not be kept.'`);
  assert.equal(await run(`document.getElementById('rb-record').ariaPressed`), 'false');
  assert.match(await run(`document.getElementById('rb-record').title`), /\nIn Excel: Record macro$/);
  assert.equal(asked.filter(([name]) => name === 'save').length, 0);
});
