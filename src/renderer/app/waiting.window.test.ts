/** What is pressed while the main process has yet to answer a command: each answer waits here until the check lets it go. */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import type { SomeAnswers as Answers } from '../../../test/answers.ts';
import { type DrivenPage, openPage, pageBook } from '../../../test/pagewindow.ts';
import type { SheetSift } from '../../bridge/types.ts';

const BOOK = pageBook({
  Budget: { A1: 1, B1: 2, A2: 3, B2: 4, A3: 5, B3: 6 },
  Notes: { A1: 'Words' },
});

const change = '__calvora.changes.map(({ sheet, ref, now }) => [sheet, ref, now].join(" "))';

/** A page that answers `late` only once `answered` was called, and what it had answered by then. */
async function openLate(t: TestContext, late: string, answers: (own: Answers) => Answers = own => own) {
  const waiting: (() => void)[] = [];
  let isLate = late !== 'sheet';
  let held = () => {};
  const page = await openPage({
    bytes: BOOK,
    menu: true,
    answers: own => {
      const given = answers(own) as Record<string, (...sent: unknown[]) => unknown>;
      const answer = given[late]!;
      return {
        ...given,
        [late]: async (...sent: unknown[]) => {
          const answered = await answer(...sent);
          if (!isLate) return answered;
          held();
          await new Promise<void>(resolve => waiting.push(resolve));
          return answered;
        },
      } as Answers;
    },
  });
  t.after(page.close);
  held = page.window.driver.heldBack;
  await page.press('#open-workbook');
  await page.until('__calvora.sheetView && __calvora.grid.visible');
  const asked = async () => {
    for (let looks = 0; waiting.length === 0; looks++) {
      assert.ok(looks < 1000, `${late} is not asked`);
      await page.run('new Promise(resolve => setTimeout(resolve, 10))');
    }
  };
  const answered = () => {
    isLate = false;
    for (const answer of waiting.splice(0)) answer();
  };
  const holdBack = () => {
    isLate = true;
  };
  return { page, asked, answered, holdBack };
}

/** Drags the chosen cell by its edge. */
async function moveCell(page: DrivenPage, from: readonly [number, number], to: readonly [number, number]) {
  const { driver } = page.window;
  const [x, middle] = await page.cellAt(...from);
  const half = await page.run<number>(`__calvora.grid.cellBox(${from}).height / 2`);
  const [x1, y1] = await page.cellAt(...to);
  const y = middle - half;
  await driver.mouse({ kind: 'move', x, y });
  await driver.mouse({ kind: 'down', x, y, clicks: 1 });
  await driver.mouse({ kind: 'move', x: (x + x1) / 2, y: (y + y1) / 2 });
  await driver.mouse({ kind: 'move', x: x1, y: y1 });
  await driver.mouse({ kind: 'up', x: x1, y: y1, clicks: 1 });
}

test('what is typed after cells were moved is for where they went', async t => {
  const { page, asked, answered } = await openLate(t, 'drag', own => ({
    ...own,
    drag: (id, index) => own.type!(id, index, 'D9', 'moved') as never,
  }));
  await page.pressCell(2, 2);
  await moveCell(page, [2, 2], [5, 4]);
  await asked();
  await page.keys('7', 'Enter');
  answered();
  await page.until(`${change}.includes('0 D5 7')`);
  assert.deepEqual(await page.run(`${change}.sort()`), ['0 D5 7', '0 D9 moved']);
});

test('what was pasted is chosen before the next key', async t => {
  const { page, asked, answered } = await openLate(t, 'paste', own => ({
    ...own,
    paste: async (id, index) => ({ ...(await own.type!(id, index, 'D9', 'in')), pasted: 'C4:D4', said: null }) as never,
  }));
  await page.pressCell(4, 3);
  await page.key('v', { ctrl: true });
  await asked();
  await page.keys('Escape', 'Enter', '8', 'Enter');
  answered();
  await page.until(`${change}.length === 2`);
  assert.ok((await page.run<string[]>(change)).includes('0 D4 8'), 'Enter goes through the pasted cells');
});

test('what is typed after a name in the Name Box is for the cell of that name', async t => {
  const { page, asked, answered } = await openLate(t, 'placeNamed');
  await page.press('#cellbar-ref');
  await page.write('Notes!B7');
  await page.key('Enter');
  await asked();
  await page.keys('5', 'Enter');
  answered();
  await page.until(`${change}.length === 1`);
  assert.deepEqual(await page.run(change), ['1 B7 5']);
});

test('who has done with a window works on beside it, though it closes only with the answer', async t => {
  const { page, asked, answered, holdBack } = await openLate(t, 'formatMany', own => ({
    ...own,
    formatMany: (id, index, ref) => own.format!(id, index, ref, 'bold', true) as never,
  }));
  const [left, top] = await page.run<[number, number]>(
    `(({ left, top }) => [left + 30, top + 9])(document.getElementById('cellbar-ref').getBoundingClientRect())`,
  );
  for (const [place, typed, isDone] of [
    [await page.cellAt(2, 2), '7', `${change}.includes('0 B2 7')`],
    [[left, top], 'C9', `__calvora.range.name === 'C9'`],
  ] as const) {
    await page.pressCell(1, 1);
    page.window.send('qor:menu-action', { action: 'looks-open' });
    await page.press('[data-action="looks-tab"][data-tab="font"]');
    await page.press('#looks-bold');
    holdBack();
    await page.press('#looks-apply');
    await asked();
    await page.pressAt(place);
    await page.write(typed);
    await page.key('Enter');
    answered();
    await page.until(isDone);
  }
});

test('a press on the bar is for the text of the cell just chosen, which the bar does not show yet', async t => {
  const { page, asked, answered, holdBack } = await openLate(t, 'cell');
  answered();
  await page.press('[data-index="1"]');
  await page.pressCell(2, 1);
  await page.until(`__calvora.range.name === 'A2' && document.getElementById('cellbar-text').textContent === ''`);
  holdBack();
  await page.pressCell(1, 1);
  await page.press('#cellbar-text');
  await asked();
  answered();
  await page.until('__calvora.typing?.inBar');
  await page.keys('!', 'Enter');
  await page.until(`${change}.length === 1`);
  assert.deepEqual(await page.run(change), ['1 A1 Words!']);
});

test('what is typed after a sheet was deleted is for the sheet that takes its place', async t => {
  const { page, asked, answered } = await openLate(t, 'deleteSheet');
  await page.pressCell(2, 2);
  await page.until(`__calvora.range.name === 'B2'`);
  page.window.send('qor:menu-action', { action: 'sheet-delete' });
  await asked();
  await page.keys('6', 'Enter');
  answered();
  await page.until(`__calvora.sheetView?.name === 'Notes' && ${change}.includes('0 A1 6')`);
});

test('a sheet asked for while a value is on its way has all that is pressed from then on', async t => {
  const { page, asked, answered } = await openLate(t, 'type');
  await page.pressCell(2, 2);
  await page.write('5');
  await page.press('#sheet-tabs [data-index="1"]');
  await asked();
  await page.pressCell(3, 3);
  await page.keys('6', 'Enter');
  answered();
  await page.until(`${change}.length === 2`);
  assert.deepEqual(await page.run(`${change}.sort()`), ['0 B2 5', '1 C3 6']);
});

test('a sheet pressed while another is put in before it is the one that comes', async t => {
  const { page, asked, answered } = await openLate(t, 'addSheet');
  await page.pressCell(2, 2);
  await page.press('#sheet-add');
  await asked();
  await page.press('#sheet-tabs [data-index="1"]');
  await page.keys('5', 'Enter');
  answered();
  await page.until(`${change}.some(one => one.endsWith(' 5'))`);
  assert.equal(await page.run('__calvora.sheetView.name'), 'Notes');
});

test('what is typed while changes are taken back stays one value', async t => {
  const { page, asked, answered } = await openLate(t, 'undo');
  for (const value of ['1', '2']) {
    await page.pressCell(Number(value), 4);
    await page.keys(value, 'Enter');
    await page.until(`__calvora.changes.length === ${value}`);
  }
  for (const _ of '12') page.window.send('qor:menu-action', { action: 'undo' });
  await asked();
  await page.write('12');
  answered();
  await page.until('__calvora.changes.length === 0');
  await page.until(`__calvora.typing?.text === '12'`);
  await page.keys('3', 'Enter');
  await page.until(`__calvora.changes.length === 1 && __calvora.editing === null`);
  assert.deepEqual(await page.run(change), ['0 D3 123']);
});

test('Undo pressed while a value is on its way takes that value back', async t => {
  const { page, asked, answered } = await openLate(t, 'type');
  await page.pressCell(5, 1);
  await page.keys('7', 'Enter');
  await asked();
  page.window.send('qor:menu-action', { action: 'undo' });
  answered();
  await page.until(`__calvora.changes.length === 0 && !__calvora.editing`);
});

test('what is typed after a window was asked for is for its first box', async t => {
  const { page, asked, answered } = await openLate(t, 'noteAt', own => ({
    ...own,
    noteAt: () => ({ ok: true, note: null, author: '', why: null }) as never,
  }));
  await page.pressCell(2, 2);
  page.window.send('qor:menu-action', { action: 'note-open' });
  await asked();
  await page.write('ab');
  answered();
  await page.until(`document.activeElement.value === 'ab'`);
  assert.equal(await page.run('__calvora.editing'), null);
});

test('what is typed after Enter in a form or a window is for the cells', async t => {
  for (const [action, late, box] of [
    ['fmt-width', 'width', 'fmt-width-input'],
    ['note-open', 'note', 'noter-words'],
  ] as const) {
    const { page, asked, answered } = await openLate(t, late, own => ({
      ...own,
      noteAt: () => ({ ok: true, note: null, author: '', why: null }) as never,
      [late]: () => own.type!(1, 0, 'D9', 'done'),
    }));
    await page.pressCell(2, 2);
    await page.until(`__calvora.range.name === 'B2'`);
    page.window.send('qor:menu-action', { action });
    await page.until(`document.activeElement.id === '${box}'`);
    await page.write('20');
    await page.key('Enter', { ctrl: late === 'note' });
    await asked();
    await page.keys('5', 'Enter');
    answered();
    await page.until(`${change}.length === 2`);
    assert.deepEqual(await page.run(`${change}.sort()`), ['0 B2 5', '0 D9 done'], action);
  }
});

test('what is typed after Page Down is for the cell a page further on', async t => {
  const { page, asked, answered } = await openLate(t, 'type');
  await page.pressCell(2, 2);
  await page.keys('5', 'PageDown');
  await asked();
  await page.keys('6', 'Enter');
  answered();
  await page.until(`${change}.length === 2`);
  const [first, later] = (await page.run<string[]>(change)).sort((a, b) => a.length - b.length);
  assert.equal(first, '0 B2 5');
  assert.match(later!, /^0 B[1-9]\d 6$/);
});

test('what is typed after Close goes over no value when the workbook stays', async t => {
  let isAsked = async () => {};
  const { page, asked, answered } = await openLate(t, 'type', own => ({
    ...own,
    closeWorkbook: async () => {
      await isAsked();
      return { closed: false };
    },
  }));
  // A question above the page takes the keyboard from it.
  isAsked = async () => void (await page.run(`window.dispatchEvent(new Event('blur'))`));
  await page.pressCell(2, 2);
  await page.write('7');
  await page.key('w', { ctrl: true });
  await asked();
  await page.keys('8', 'Enter');
  answered();
  await page.until(
    `document.getElementById('edit-note-text').textContent === 'Nothing was changed. 2 presses after it were left out.'`,
  );
  assert.deepEqual(await page.run(change), ['0 B2 7']);
});

test('what is typed after a new name for the sheet is for its cells, one after another', async t => {
  for (const late of ['renameSheet', 'sheet']) {
    const { page, asked, answered, holdBack } = await openLate(t, late);
    await page.press('#sheet-tabs [data-index="0"]', { clicks: 2 });
    await page.until(`document.activeElement.id === 'tab-rename'`);
    holdBack();
    await page.write('Costs');
    await page.key('Enter');
    await asked();
    await page.keys('5', 'Enter');
    answered();
    await page.until(`__calvora.sheetView?.name === 'Costs' && ${change}.includes('0 A1 5')`);
    await page.until(`__calvora.range.name === 'A2'`);
  }
});

test('keys and presses after a key of the menu are for what that brings', async t => {
  const { page, asked, answered } = await openLate(t, 'type');
  await page.pressCell(1, 1);
  await page.keys('7', 'Enter');
  await asked();
  await page.key('b', { ctrl: true });
  await page.dragCells([2, 1], [3, 2]);
  await page.press('#fmt-italic');
  await page.key('f', { ctrl: true });
  await page.write('ab');
  answered();
  await page.until(`document.getElementById('find-input').value === 'ab'`);
  const formats = page.asked.filter(([name]) => name === 'format').map(([, , , ref, what]) => [ref, what]);
  assert.deepEqual(formats, [
    ['A2', 'bold'],
    ['A2:B3', 'italic'],
  ]);
  assert.deepEqual(await page.run(`${change}.filter(one => one.endsWith('7'))`), ['0 A1 7']);
});

test('a search that is answered late goes to its cell, but takes nobody away from another', async t => {
  const find = () => ({ hits: [{ sheet: 0, row: 3, col: 2 }], more: false }) as never;
  for (const goesOn of [false, true]) {
    const { page, asked, answered } = await openLate(t, 'find', own => ({ ...own, find }));
    // However slow the machine is, the page does not lose its patience with the search.
    await page.run(`void (() => {
      const wait = window.setTimeout;
      window.setTimeout = (run, time, ...rest) => (time === 1000 ? 0 : wait(run, time, ...rest));
    })()`);
    await page.pressCell(1, 1);
    page.window.send('qor:menu-action', { action: 'find' });
    await page.until(`document.activeElement.id === 'find-input'`);
    await page.keys('6', 'Enter');
    await asked();
    if (goesOn) await page.pressCell(5, 4);
    else await page.key('Escape');
    await page.write('12');
    answered();
    await page.run('new Promise(resolve => requestAnimationFrame(() => requestAnimationFrame(resolve)))');
    await page.keys('3', 'Enter');
    await page.until(`${change}.length === 1`);
    assert.deepEqual(await page.run(change), [goesOn ? '0 D5 123' : '0 B3 123']);
  }
});

test('a refusal keeps its text, lets go of what was pressed after it, and says how much that was', async t => {
  const { page, asked, answered } = await openLate(t, 'type', own => ({
    ...own,
    type: (...sent) => (sent[3] === '11' ? ({ ok: false, why: 'Only dates go here.' } as never) : own.type!(...sent)),
  }));
  await page.pressCell(2, 2);
  await page.keys('1', '1', 'Enter');
  await asked();
  await page.keys('2', '2', 'Enter');
  await page.press('#sheet-tabs [data-index="1"]');
  answered();
  const says = 'Only dates go here. 4 presses after it were left out.';
  await page.until(`document.getElementById('edit-note-text').textContent === '${says}'`);
  assert.deepEqual(await page.run('[__calvora.typing.text, __calvora.sheet, __calvora.changes.length]'), ['11', 0, 0]);
});

test('what is typed on after presses were let go goes to no other cell than it was meant for', async t => {
  const { page, asked, answered } = await openLate(t, 'paste', own => ({
    ...own,
    paste: () => ({ ok: false, why: 'No room.' }) as never,
  }));
  await page.pressCell(2, 2);
  await page.key('v', { ctrl: true });
  await asked();
  await page.key('ArrowDown');
  answered();
  const says = (words: string) => page.until(`document.getElementById('edit-note-text').textContent === '${words}'`);
  await says('No room. 1 press after it was left out.');
  await page.keys('5', 'Enter');
  await says('No room. 3 presses after it were left out.');
  await page.readRefusal();
  await page.keys('6', 'Enter');
  await page.until(`${change}.length > 0`);
  assert.deepEqual(await page.run(change), ['0 B2 6']);
});

test('a key for the chosen cell is about what the press before made of it', async t => {
  let sifts: readonly SheetSift[] = [];
  const { page, asked, answered, holdBack } = await openLate(t, 'siftsOn', own => ({
    ...own,
    siftsOn: () => sifts,
    siftMenu: () => ({ ok: false, why: 'Sifted here.' }),
  }));
  answered();
  await page.pressCell(1, 1);
  holdBack();
  sifts = [{ area: { top: 1, left: 1, bottom: 3, right: 2 }, sifted: [], target: null }];
  await page.keys('5', 'Enter', 'ArrowUp');
  await asked();
  await page.key('ArrowDown', { alt: true });
  answered();
  await page.until(`document.getElementById('edit-note-text').textContent === 'Sifted here.'`);
});

test('the width that a column is offered is its own, however soon it is asked for', async t => {
  const widths = { A1: 20, B1: 9 };
  const { page, answered, holdBack } = await openLate(t, 'cell', own => ({
    ...own,
    cell: async (id, index, ref) => ({
      ...(await own.cell!(id, index, ref))!,
      width: widths[ref as 'A1'],
    }),
  }));
  answered();
  await page.pressCell(1, 1);
  await page.until(`__calvora.detail?.width === 20`);
  holdBack();
  await page.pressCell(1, 2);
  page.window.send('qor:menu-action', { action: 'fmt-width' });
  await page.run('new Promise(resolve => setTimeout(resolve, 100))');
  answered();
  await page.until(`document.activeElement.id === 'fmt-width-input'`);
  assert.equal(await page.run('document.activeElement.value'), '9');
});

test('the pages come up over nobody who types on until they are laid out', async t => {
  const { page, asked, answered } = await openLate(t, 'printJob', own => ({
    ...own,
    printJob: () => ({ ok: true, pages: [] }) as never,
  }));
  await page.pressCell(2, 3);
  page.window.send('qor:menu-action', { action: 'preview-open' });
  await asked();
  await page.write('5');
  await page.until(`__calvora.typing?.text === '5'`);
  answered();
  await page.until(`document.getElementById('edit-note-text').textContent.startsWith('The pages are laid out')`);
  await page.keys('6', 'Enter');
  await page.until(`${change}.includes('0 C2 56')`);
});

test('a name refused for a sheet says how much was pressed after it', async t => {
  const { page, asked, answered, holdBack } = await openLate(t, 'renameSheet');
  await page.press('#sheet-tabs [data-index="0"]', { clicks: 2 });
  await page.until(`document.activeElement.id === 'tab-rename'`);
  holdBack();
  await page.write('Notes');
  await page.key('Enter');
  await asked();
  await page.keys('5', 'Enter');
  answered();
  await page.until(
    `document.getElementById('edit-note-text').textContent.endsWith(' 2 presses after it were left out.')`,
  );
  assert.equal(await page.run(`document.activeElement.value`), 'Notes');
});

test('a save asked for before the person gave up waiting lets nothing typed since go astray', async t => {
  let saved = () => {};
  const { page, asked, answered, holdBack } = await openLate(t, 'type', own => ({
    ...own,
    save: () => new Promise(resolve => (saved = () => resolve({ saved: true, says: 'Saved.', dirty: false } as never))),
  }));
  await page.pressCell(2, 3);
  await page.keys('5', 'Enter');
  await asked();
  page.window.send('qor:menu-action', { action: 'save' });
  await page.keys('Escape', 'Escape');
  answered();
  for (let looks = 0; looks < 500 && !page.asked.some(([name]) => name === 'save'); looks++) await page.run('0');
  holdBack();
  await page.pressCell(3, 3);
  await page.keys('7', 'Enter');
  await asked();
  await page.keys('8', 'Enter');
  answered();
  await page.until(`${change}.length === 3`);
  saved();
  assert.deepEqual(await page.run(`${change}.sort()`), ['0 C2 5', '0 C3 7', '0 C4 8']);
});

test('a refusal that comes after the person gave up waiting lets go of nothing pressed since', async t => {
  let refused = () => {};
  const { page, asked, answered } = await openLate(t, 'type', own => ({
    ...own,
    setLock: () => new Promise(resolve => (refused = () => resolve({ ok: false, why: 'No.' } as never))),
  }));
  await page.pressCell(2, 3);
  page.window.send('qor:menu-action', { action: 'lock-open' });
  for (let looks = 0; looks < 500 && !page.asked.some(([name]) => name === 'setLock'); looks++) await page.run('0');
  await page.keys('Escape', 'Escape');
  await page.keys('7', 'Enter');
  await asked();
  await page.keys('8', 'Enter');
  refused();
  await page.until(`document.getElementById('edit-note-text').textContent === 'No.'`);
  answered();
  await page.until(`${change}.length === 2`);
  assert.deepEqual(await page.run(`${change}.sort()`), ['0 C3 8', '0 C2 7'].sort());
});

test('a press on a greyed button leaves the keyboard with the cells, and what was said outlives the next value', async t => {
  const { page, answered } = await openLate(t, 'save', own => ({
    ...own,
    save: () => ({ saved: true, says: 'Saved.', dirty: false }) as never,
  }));
  answered();
  await page.pressCell(2, 2);
  assert.equal(await page.run(`document.getElementById('save').disabled`), true);
  await page.press('#save');
  await page.keys('5', 'Enter');
  await page.until(`${change}.includes('0 B2 5')`);
  await page.key('s', { ctrl: true });
  const said = `document.querySelector('#edit-note:not([hidden]) #edit-note-text')?.textContent`;
  await page.until(`${said} === 'Saved.'`);
  await page.keys('7', 'Enter');
  await page.until(`${change}.includes('0 B3 7')`);
  assert.equal(await page.run(said), 'Saved.');
  await page.until(`${said} === undefined`);
});
