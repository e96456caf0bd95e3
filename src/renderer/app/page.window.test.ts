/** The page driven as a person drives it, over a workbook changed by the engine itself. */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { sheetXml } from '../../../test/book.ts';
import { bookBytes } from '../../../test/package.ts';
import { openPage, type PageOptions, pageBook } from '../../../test/pagewindow.ts';
import type { LockAnswer, OpenAnswer } from '../../bridge/types.ts';

const BOOK = pageBook({
  Budget: { A1: 'Rent', B1: 900, A2: 'Food', B2: 310, B3: ['=SUM(B1:B2)', 1210] },
  Notes: { A1: 'Words' },
});

const openBook = async (options: PageOptions = {}) => {
  const page = await openPage({ bytes: BOOK, ...options });
  await page.press('#open-workbook');
  await page.until('__calvora.sheetView && __calvora.grid.visible');
  return page;
};

const names = (selector: string) =>
  `[...document.querySelectorAll('${selector}')].filter(one => one.getClientRects().length).map(one => one.textContent)`;

test('the start screen opens, refuses, asks for a password and offers the workbooks of before', async t => {
  const locked = { opened: false, locked: true, handle: 'L', label: 'Secret.xlsx' } as const;
  const row = {
    folder: 'Documents',
    openedAt: Date.now(),
    pinned: false,
    available: true,
    reason: null,
    missingAt: null,
  };
  const opens: Record<string, OpenAnswer> = {
    old: { opened: false, reason: 'The file is damaged.', label: 'Old.xlsx' },
    secret: locked,
  };
  const page = await openPage({
    bytes: BOOK,
    answers: {
      recentWorkbooks: () => [
        { ...row, handle: 'old', label: 'Old.xlsx' },
        { ...row, handle: 'secret', label: 'Secret.xlsx' },
        { ...row, handle: 'gone', label: 'Gone.xlsx', available: false, reason: 'The file is not there.' },
      ],
      openRecent: handle => opens[String(handle)]!,
      pinWorkbook: () => ({ pinned: true }),
      forgetWorkbook: () => {
        throw new Error('a fault of our own');
      },
      unlock: () => ({ opened: false, reason: 'This workbook could not be read.', label: 'Secret.xlsx' }),
    },
  });
  t.after(page.close);
  await page.until(`document.querySelectorAll('#recent .cv-row').length === 3`);
  assert.equal(await page.run(`document.querySelectorAll('.cv-row-open')[2].disabled`), true);
  assert.match(await page.text('.is-missing'), /The file is not there\./);

  await page.press('[data-handle="old"].cv-row-open');
  await page.until(`!document.getElementById('refusal').hidden`);
  assert.equal(await page.text('#refusal-text'), 'Old.xlsx: The file is damaged.');

  await page.press('[data-handle="secret"].cv-row-open');
  await page.until(`document.getElementById('refusal-text').textContent.startsWith('Secret')`);
  assert.equal(await page.text('#refusal-text'), 'Secret.xlsx: This workbook could not be read.');
  assert.deepEqual(page.asked.at(-1), ['unlock', 'L']);

  await page.press('#refusal-close');
  assert.equal(await page.run(`document.getElementById('refusal').hidden`), true);

  await page.press('#recent [data-action="forget"]');
  await page.until(`document.getElementById('refusal-text').textContent.startsWith('This app went wrong')`);
});

test('work that several stops left of one workbook is one row, which opens to the others', async t => {
  const work = (id: string, label: string, steps: number) => {
    return { id, label, folder: '/home/ada/Accounts', steps, at: Date.now() - steps * 60_000, stopped: false };
  };
  const rows = [
    work('a', 'May.xlsx', 1),
    work('b', 'May.xlsx', 2),
    work('c', 'June.xlsx', 3),
    work('d', 'May.xlsx', 4),
  ];
  const page = await openPage({ answers: { workWaiting: () => rows } });
  t.after(page.close);
  const shown = () =>
    page.run(
      `[...document.querySelectorAll('#waiting-list [data-action="put-back"]')].map(({ dataset }) => dataset.id)`,
    );
  await page.until(`document.querySelector('[data-action="earlier-work"]')?.textContent === '2 earlier'`);
  assert.deepEqual(await shown(), ['a', 'c']);
  await page.press('[data-action="earlier-work"]');
  await page.until(`document.querySelector('[data-action="earlier-work"]').ariaExpanded === 'true'`);
  assert.deepEqual(await shown(), ['a', 'b', 'd', 'c']);
  await page.press('[data-action="earlier-work"]');
  await page.until(`document.querySelector('[data-action="earlier-work"]').ariaExpanded === 'false'`);
});

test('the tabs are reached by the keyboard, tucked away and kept so', async t => {
  const page = await openBook({
    answers: { fullScreen: () => true, newWorkbook: () => ({ opened: false, canceled: true }) },
  });
  t.after(page.close);
  const chosen = `document.querySelector('.ribbon-tab.on').id`;
  await page.run(`document.getElementById('tab-cells').focus()`);
  await page.key('End');
  const tabs = (await page.run(names('.ribbon-tab'))) as string[];
  assert.equal(await page.run(`document.querySelector('.ribbon-tab.on').textContent`), tabs.at(-1));
  await page.key('ArrowRight');
  assert.equal(await page.run(chosen), 'tab-cells');
  assert.equal(await page.run('document.activeElement.id'), 'tab-cells');

  const rows = `document.querySelectorAll('.cv-format:not([hidden])').length`;
  await page.key('F1', { ctrl: true });
  assert.equal(await page.run(rows), 0);
  assert.equal(await page.run(`localStorage.getItem('calvora.ribbon.tucked')`), 'on');
  await page.press('#tab-save', { clicks: 2 });
  assert.equal(await page.run(rows), 1, 'a double-click on tucked rows leaves them showing');
  await page.press('#tab-save', { clicks: 2 });
  assert.equal(await page.run(rows), 0);
});

test('a workbook open to read only has no tabs that only change it, and says why a key does nothing', async t => {
  const why = 'Another program has this workbook open.';
  const page = await openBook({ book: { readOnly: true, why }, answers: { fullScreen: () => true } });
  t.after(page.close);
  const tabs = (await page.run(names('.ribbon-tab'))) as string[];
  assert.ok(tabs.includes('Screen') && !tabs.includes('Cells') && !tabs.includes('Numbers'));
  assert.equal(await page.text('#book-why'), why);
  for (const action of ['fmt-bold', 'lock-open', 'sheet-hide', 'quick-total']) {
    page.window.send('qor:menu-action', { action });
    await page.until(`!document.getElementById('edit-note').hidden`);
    assert.equal(await page.text('#edit-note-text'), why, action);
    await page.press('#note-close');
    await page.until(`document.getElementById('edit-note').hidden`);
  }
  assert.ok(!page.asked.some(([name]) => ['format', 'setLock', 'sheetState'].includes(name)));
});

test('formats follow the chosen cell, one after another, and a refusal leaves the controls as the cell is', async t => {
  let refusal: string | null = null;
  const page = await openBook({
    answers: own => ({
      format: (...sent) => (refusal === null ? own.format!(...sent) : { ok: false, why: refusal }),
    }),
  });
  t.after(page.close);
  const formats = () => page.asked.filter(([name]) => name === 'format').map(args => args.slice(3));
  const formatted = async (count: number) => {
    while (formats().length < count) await page.run('new Promise(resolve => setTimeout(resolve, 20))');
  };

  // Two presses before any answer: the second sees what the first did.
  page.window.send('qor:menu-action', { action: 'fmt-bold' });
  page.window.send('qor:menu-action', { action: 'fmt-bold' });
  await formatted(2);
  await page.press('#fmt-italic');
  assert.equal(
    await page.run(`document.getElementById('grid').contains(document.activeElement)`),
    true,
    'typing goes on in the cells',
  );
  await formatted(3);
  assert.deepEqual(formats(), [
    ['A1', 'bold', true],
    ['A1', 'bold', false],
    ['A1', 'italic', true],
  ]);

  const menu = `document.getElementById('fmt-menu').hidden`;
  await page.press('#fmt-fills');
  assert.equal(await page.run(`document.getElementById('fmt-fills').ariaExpanded`), 'true');
  await page.press('#fmt-fills');
  assert.equal(await page.run(menu), true);
  await page.press('#fmt-fills');
  await page.press('#cellbar-text');
  assert.equal(await page.run(menu), true, 'a press elsewhere closes it');

  // A list that Escape closes has chosen nothing, whatever the arrows passed.
  const before = formats().length;
  await page.press('#fmt-number');
  await page.until(`document.activeElement.matches('#fmt-menu [aria-current]')`);
  await page.keys('ArrowDown', 'ArrowDown', 'Escape');
  assert.deepEqual([await page.run(menu), formats().length], [true, before]);
  assert.equal(await page.run(`document.getElementById('fmt-number').ariaExpanded`), 'false');
  await page.run(`document.getElementById('fmt-font').focus()`);
  await page.keys('ArrowRight');
  assert.deepEqual([await page.run('document.activeElement.id'), formats().length], ['fmt-size', before]);
  await page.key('ArrowDown', { alt: true });
  await page.keys('ArrowDown', 'Enter');
  await page.until(`document.getElementById('fmt-menu').hidden`);
  assert.equal(formats().length, before + 1);

  refusal = 'This sheet is locked.';
  await page.run(`(() => {
    const list = document.getElementById('fmt-size');
    list.value = '36';
    list.dispatchEvent(new Event('change'));
  })()`);
  await page.until(`!document.getElementById('edit-note').hidden`);
  assert.equal(await page.text('#edit-note-text'), refusal);
  assert.notEqual(await page.run(`document.getElementById('fmt-size').value`), '36');
});

test('the Name Box and links go to cells, blocks, whole lines and names, and say where none is', async t => {
  const names =
    '<definedName name="Costs">Notes!$B$2:$C$4</definedName><definedName name="Away">Kept!$A$1</definedName>' +
    '<definedName name="_xlnm.Print_Area" localSheetId="1">Notes!$A$1:$C$9</definedName>';
  const link =
    '<hyperlinks><hyperlink ref="A1" location="Costs"/><hyperlink ref="A2" location="Notes!Print_Area"/></hyperlinks>';
  const page = await openPage({
    bytes: bookBytes({
      sheets: {
        Budget: sheetXml({ A1: 'Go', A2: 'Print' }, link),
        Notes: sheetXml({ A1: 1 }),
        Kept: sheetXml({ A1: 1 }),
      },
      parts: {
        'xl/workbook.xml': `<workbook xmlns:r="http://schemas.openxmlformats.org/officeDocument/2006/relationships"><sheets><sheet name="Budget" sheetId="1" r:id="rId1"/><sheet name="Notes" sheetId="2" r:id="rId2"/><sheet name="Kept" sheetId="3" state="hidden" r:id="rId3"/></sheets><definedNames>${names}</definedNames></workbook>`,
      },
    }),
  });
  t.after(page.close);
  await page.press('#open-workbook');
  await page.until('__calvora.sheetView && __calvora.grid.visible');
  const box = `document.getElementById('cellbar-ref')`;
  const goesTo = (sheet: string, range: string): Promise<void> =>
    page.until(
      `[__calvora.sheetView.name, __calvora.grid.range().name, ${box}.value].join(' ') === '${sheet} ${range} ${range}'`,
    );

  for (const [typed, sheet, range] of [
    ['b7', 'Budget', 'B7'],
    ['$B$2:D9', 'Budget', 'B2:D9'],
    ['A:A', 'Budget', 'A:A'],
    ['Notes!a1', 'Notes', 'A1'],
    ['zz900', 'Notes', 'ZZ900'],
    ['costs', 'Notes', 'B2:C4'],
  ] as const) {
    await page.press('#cellbar-ref');
    await page.window.driver.type(typed);
    await page.key('Enter');
    await page.until(`document.activeElement.id === 'grid'`);
    await goesTo(sheet, range);
  }
  assert.ok(!page.asked.some(([name]) => name === 'type'), 'nothing lands in a cell');

  for (const [typed, why] of [
    ['nowhere', 'There is no cell, block or name called "nowhere" in this workbook.'],
    ['B0', 'There is no cell, block or name called "B0" in this workbook.'],
    ['Away', '"Away" lies on the sheet "Kept", which is hidden. Show that sheet first.'],
  ] as const) {
    await page.press('#cellbar-ref');
    await page.window.driver.type(typed);
    await page.key('Enter');
    await page.until(`document.getElementById('edit-note-text').textContent === ${JSON.stringify(why)}`);
    assert.equal(await page.run(`${box}.value`), typed, 'what was typed stays');
    await page.key('Escape');
    assert.equal(await page.run(`document.activeElement.id + ${box}.value`), 'gridB2:C4');
  }

  await page.press('#sheet-line [data-index="0"]');
  await page.until(`__calvora.sheetView?.name === 'Budget'`);
  await page.pressCell(1, 1);
  await goesTo('Notes', 'B2:C4');
  await page.press('#sheet-line [data-index="0"]');
  await page.until(`__calvora.sheetView?.name === 'Budget'`);
  await page.run('__calvora.grid.select(2, 1)');
  await page.press('#open-link');
  await goesTo('Notes', 'A1:C9');
});

test('the boxes of the tools send what was typed', async t => {
  const made = () => ({ ok: false, why: 'Choose a column of amounts.' }) as const;
  const page = await openBook({ answers: { books: made, width: made }, book: { decimalComma: true } });
  t.after(page.close);
  const figures = () =>
    page.asked
      .filter(([name]) => name === 'books')
      .at(-1)
      ?.slice(4);

  page.window.send('qor:menu-action', { action: 'fmt-width' });
  await page.until(`document.activeElement.id === 'fmt-width-input'`);
  await page.run(`document.activeElement.value = '300'`);
  await page.key('Enter');
  assert.match(await page.text('#edit-note-text'), /^A column is from 1 to 255 characters wide/);
  assert.ok(!page.asked.some(([name]) => name === 'width'));
  await page.key('Escape');
  await page.run(`__calvora.grid.chooseBlock({ top: 1, left: 1, bottom: 1, right: 2 }, { row: 1, col: 1 })`);
  await page.until(`__calvora.detail?.width`);
  page.window.send('qor:menu-action', { action: 'fmt-width' });
  await page.until(`document.activeElement.id === 'fmt-width-input'`);
  assert.match(await page.run<string>(`document.activeElement.value`), /^\d+$/, 'what every column can be given');
  await page.key('Escape');
  page.window.send('qor:menu-action', { action: 'rows-height' });
  await page.until(`document.activeElement.id === 'fmt-height-input'`);
  assert.equal(await page.run(`document.activeElement.value`), '15');
  await page.key('Escape');

  await page.press('#tab-books');
  await page.press('#rb-vat');
  assert.equal(await page.run(`document.activeElement.value`), '20');
  await page.window.driver.type('9,975');
  await page.key('Enter');
  await page.until(`document.getElementById('edit-note-text').textContent.startsWith('9,975 can mean two figures')`);
  assert.equal(figures(), undefined);
  await page.readRefusal();
  await page.run(`document.activeElement.select()`);
  await page.window.driver.type('5,5');
  await page.key('Enter');
  await page.until(`document.getElementById('edit-note-text').textContent.startsWith('Choose')`);
  assert.deepEqual(figures(), ['vat', { rate: 5.5, way: 'add' }]);
  assert.equal(await page.run(`document.activeElement.value`), '5,5', 'refused, the form stays as it was');
  await page.press('#rb-vat');
  await page.press('#rb-vat');
  assert.equal(await page.run(`document.activeElement.value`), '5.5');

  await page.press('#rb-depreciation');
  await page.window.driver.type(' 12,000 ');
  await page.key('Enter');
  while (figures()?.[0] !== 'depreciation') await page.run('new Promise(resolve => setTimeout(resolve, 20))');
  assert.deepEqual(figures()?.[1], { cost: '12,000', life: '5', left: '0', method: 'straight', rate: '25' });
  await page.until(`document.getElementById('edit-note-text').textContent.startsWith('Choose')`);

  await page.run(`window.before = __calvora.book`);
  page.window.send('qor:menu-action', { action: 'open-workbook' });
  await page.until(`__calvora.book !== before && __calvora.sheetView`);
  await page.press('#tab-books');
  await page.press('#rb-depreciation');
  assert.equal(await page.run(`document.activeElement.value`), '', 'nothing of another workbook');
});

test('what comes late for a workbook that is gone changes nothing', async t => {
  const late: (() => void)[] = [];
  const page = await openBook({
    answers: own => ({
      format: async (...sent) => {
        await new Promise<void>(resolve => late.push(resolve));
        return own.format!(...sent);
      },
    }),
  });
  t.after(page.close);
  await page.press('#fmt-bold');
  while (late.length === 0) await page.run('new Promise(resolve => setTimeout(resolve, 20))');
  await page.run(`window.before = __calvora.book`);
  page.window.send('qor:menu-action', { action: 'open-workbook' });
  await page.until(`__calvora.book !== before && __calvora.sheetView`);
  late[0]!();
  await page.run('new Promise(resolve => setTimeout(resolve, 150))');
  assert.deepEqual(await page.run('__calvora.changes'), []);
  assert.equal(await page.text('#book-state'), '');
});

test('of two sheets asked for the later one is shown, whatever comes back first', async t => {
  const late: (() => void)[] = [];
  const page = await openPage({
    bytes: BOOK,
    answers: own => ({
      sheet: async (id, index, dpr) => {
        if (index === 0) await new Promise<void>(resolve => late.push(resolve));
        return own.sheet!(id, index, dpr);
      },
    }),
  });
  t.after(page.close);
  await page.press('#open-workbook');
  await page.until(`__calvora.sheet === 0`);
  page.window.send('qor:menu-action', { action: 'sheet-hide' });
  await page.until(`__calvora.sheetView?.name === 'Notes'`);
  assert.equal(await page.text('#sheet-hidden'), '1 hidden sheet: Budget.');
  late[0]!();
  await page.run('new Promise(resolve => setTimeout(resolve, 150))');
  assert.equal(await page.run('__calvora.sheetView.name + __calvora.sheet'), 'Notes1');

  page.window.send('qor:menu-action', { action: 'sheet-unhide' });
  await page.until(`document.activeElement.textContent === 'Budget'`);
  await page.key('Enter');
  await page.until(`document.getElementById('sheet-hidden').hidden`);
  page.window.send('qor:menu-action', { action: 'sheet-unhide' });
  await page.until(`document.getElementById('edit-note-text').textContent === 'No sheet of this workbook is hidden.'`);
});

/** The workbook open, and every sheet asked for from now on held back until `answered` is called. */
async function openLateSheets(t: TestContext) {
  let isLate = false;
  const late: (() => void)[] = [];
  const page = await openBook({
    answers: own => ({
      sheet: async (...sent) => {
        if (isLate) await new Promise<void>(resolve => late.push(resolve));
        return own.sheet!(...sent);
      },
    }),
  });
  t.after(page.close);
  isLate = true;
  const answered = () => {
    isLate = false;
    for (const answer of late) answer();
  };
  return { page, answered };
}

test('a cell pressed and typed into while its sheet is on its way is a cell of that sheet', async t => {
  const { page, answered } = await openLateSheets(t);
  await page.press('#sheet-tabs [data-index="1"]');
  await page.until(`__calvora.sheet === 1`);
  await page.dragCells([7, 1], [8, 2]);
  await page.keys('4', 'Enter');
  answered();
  await page.until(`__calvora.changes.length === 1`);
  assert.deepEqual(await page.run('__calvora.changes.map(({ sheet, ref, now }) => [sheet, ref, now])'), [
    [1, 'A7', '4'],
  ]);
});

test('what is pressed while Ctrl and an arrow look for a cell is for the cell they find, and a click for its own', async t => {
  const late: (() => void)[] = [];
  const answered = async () => {
    for (const answer of late.splice(0)) answer();
    await page.run('new Promise(resolve => setTimeout(resolve, 20))');
  };
  const page = await openBook({
    answers: own => ({
      jump: async (...sent) => {
        await new Promise<void>(resolve => late.push(resolve));
        return own.jump!(...sent);
      },
    }),
  });
  t.after(page.close);
  const goes = async () => {
    await page.key('ArrowDown', { ctrl: true });
    while (late.length === 0) await page.run('new Promise(resolve => setTimeout(resolve, 10))');
  };
  await page.pressCell(1, 1);
  await goes();
  await page.key('ArrowRight', { ctrl: true });
  await page.keys('ArrowRight', '4', 'Enter');
  for (let looks = 0; looks < 100 && (await page.run('__calvora.changes.length')) === 0; looks++) await answered();
  assert.deepEqual(await page.run('__calvora.changes.map(({ ref, now }) => ref + now)'), ['C24']);

  await page.pressCell(1, 1);
  await goes();
  await page.pressCell(9, 4);
  await answered();
  await page.keys('5', 'Enter');
  await page.until('__calvora.changes.length === 2');
  assert.deepEqual(await page.run('__calvora.changes.map(({ ref }) => ref).sort()'), ['C2', 'D9']);
});

test('a sheet laid out anew keeps the zoom chosen meanwhile', async t => {
  const { page, answered } = await openLateSheets(t);
  await page.pressCell(5, 1);
  await page.keys('4', 'Enter');
  await page.until('__calvora.changes.length === 1');
  await page.press('#zoom-box [data-action="zoom-in"]');
  answered();
  await page.run('new Promise(resolve => setTimeout(resolve, 100))');
  assert.equal(await page.run('__calvora.grid.zoom()'), 110);
});

test('a formula being typed stays in its bar on a sheet that is not drawn', async t => {
  const page = await openBook({
    answers: own => ({
      sheet: (id, index, dpr) =>
        index === 1 ? { ok: false, why: '"Notes" is a chart sheet.' } : own.sheet!(id, index, dpr),
    }),
  });
  t.after(page.close);
  await page.key('=');
  await page.window.driver.type('7+');
  await page.press('.cv-tab[data-index="1"]');
  await page.until(`!document.getElementById('sheet-message').hidden`);
  await page.window.driver.type('1');
  assert.equal(await page.run('__calvora.typing.text'), '=7+1');
  await page.key('Enter');
  await page.until(`__calvora.sheet === 0 && __calvora.grid.drawnText().A1 === '8'`);
  await page.press('.cv-tab[data-index="1"]');
  await page.until(`document.getElementById('cellbar').hidden`);
  for (const action of ['save-pdf', 'print', 'preview-open', 'fmt-bold', 'sort-open']) {
    page.window.send('qor:menu-action', { action });
    await page.until(`document.getElementById('edit-note-text').textContent === '"Notes" is a chart sheet.'`);
    await page.run(`document.getElementById('edit-note-text').textContent = ''`);
  }
});

test('every part of the window is reached from the cells by the keyboard alone', async t => {
  const page = await openBook();
  t.after(page.close);
  const inCells = `document.getElementById('grid').contains(document.activeElement)`;
  assert.equal(await page.run(inCells), true);
  await page.key('F6', { shift: true });
  assert.equal(await page.run('document.activeElement.id'), 'tab-cells');
  await page.key('Escape');
  assert.equal(await page.run(inCells), true);
  await page.run(`document.getElementById('fmt-font').focus()`);
  await page.key('Escape');
  assert.equal(await page.run(inCells), true, 'from a list too');
  await page.key('F6', { shift: true });
  await page.key('Tab');
  await page.run(`document.getElementById('fmt-lines').focus()`);
  await page.key('Enter');
  await page.key('ArrowDown');
  assert.equal(await page.run('document.activeElement.textContent'), 'Line above');
  await page.key('Enter');
  await page.until('__calvora.changes.length === 1');
  assert.equal(await page.run(inCells), true);
});

test('changes are taken back one after another by the keyboard alone', async t => {
  const page = await openBook();
  t.after(page.close);
  await page.pressCell(5, 1);
  await page.keys('1', 'Enter', '2', 'Enter');
  await page.until('__calvora.changes.length === 2');
  await page.press('#show-changes');
  await page.run(`document.querySelector('#changes-list [data-action="undo-one"]').focus()`);
  const focused = `document.activeElement.ariaLabel ?? document.activeElement.id`;
  for (const [left, next] of [
    [1, 'Undo the change to Budget!A6'],
    [0, 'show-changes'],
  ]) {
    await page.key('Enter');
    await page.until(`__calvora.changes.length === ${left} && (${focused}) === '${next}'`);
  }
});

test('a password is put on without the page, which says what came of it', async t => {
  let answer: LockAnswer = { ok: true, says: null, dirty: false, locked: false };
  const page = await openBook({ answers: { setLock: () => answer } });
  t.after(page.close);
  await page.press('#tab-save');
  const lock = () => page.press('.cv-format [data-action="lock-open"]');
  await lock();
  answer = { ok: true, says: 'It locks when you save.', dirty: true, locked: true };
  await lock();
  await page.until(`document.getElementById('edit-note-text').textContent === 'It locks when you save.'`);
  assert.match(await page.text('#book-state'), /Locked$/);
});
