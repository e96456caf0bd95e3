// The layer as a whole, in the installed browser without a display.

import assert from 'node:assert/strict';
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, before, beforeEach, test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import { QUESTION, smallPage } from '../../test/smallwindow.ts';
import { findBrowser } from './browser.ts';
import { COVER } from './files.ts';
import type { DesktopWindow, Menu, MenuEntry, PageFault } from './types.ts';

/**
 * The ids are used as bare global names in later scripts, such as box.focus(). One link would
 * navigate in place and the other asks for a new window, so both ways out can be clicked. The
 * script is a file of its own because the policy allows none written inline.
 */
const PAGE = `<!doctype html>
<title>Page</title>
<body>
  <input id="box"><a id="link" href="https://example.com/link">link</a>
  <a id="other" target="_blank" href="https://example.com/new">new</a>
  <script src="page.js"></script>`;
/**
 * Top-level constants of a classic script can be reached by name from scripts run later, which is
 * how the tests read heard and keys. A key is noted from a timeout, once its listeners have run,
 * so defaultPrevented is final by then.
 */
const SCRIPT = `
  const heard = [];
  const keys = [];
  bridge.hear('news', payload => heard.push(payload));
  addEventListener('keydown', event => setTimeout(() => keys.push(event.key + ' ' + event.defaultPrevented)));
`;
const page = smallPage({ 'index.html': PAGE, 'page.js': SCRIPT });
const { folder } = page;

/**
 * One window serves the tests in turn up to the one that closes it for good, so their order
 * matters: what one leaves in the page, such as the two items in heard, is counted by a later one.
 */
let window: DesktopWindow;
let addresses: string[] = [];
let chosen: string[] = [];
/**
 * These three are not emptied between tests, so a check looks for some matching item or the last
 * one. For closes this is the point: [true] at the end means the shared window reported a single
 * close in its whole life.
 */
const requests: unknown[] = [];
const faults: PageFault[] = [];
const closes: boolean[] = [];

const open = (name: string, browser: string | null = null) =>
  page.open(
    {
      policy: "default-src 'none'; script-src 'self'; img-src data:",
      // Three outcomes a page can meet: an error whose message must reach it, a refusal given as
      // an ordinary answer, and an echo that shows what arrived.
      onRequest: (channel, args) => {
        requests.push([channel, args]);
        if (channel === 'fail') throw new Error('That cannot be done.');
        return /^(?:type|check)$/.test(channel) ? { ok: false, why: 'Not a date.' } : { channel, args };
      },
      // The channels check and type get the same refusal, so this line is all that sets them
      // apart. Closing relies on it: a refused type keeps the window open, a refused check does
      // not.
      onlyAsks: channel => channel === 'check',
      onAddress: address => addresses.push(address),
      onFault: fault => faults.push(fault),
      browser,
    },
    name,
  );

const item = (label: string, key: string | null, enabled = true): MenuEntry => ({
  kind: 'item',
  label,
  key,
  enabled,
  choose: () => chosen.push(label),
});
/**
 * Save is disabled but has a key, so that Ctrl+S can be shown to choose nothing. It also stands
 * before another entry with the same first letter, which matters when letters are used to move
 * about.
 */
const MENU: Menu = [
  {
    kind: 'submenu',
    label: 'File',
    enabled: true,
    entries: [
      item('Open…', 'Ctrl+O'),
      item('Save', 'Ctrl+S', false),
      { kind: 'separator' },
      { kind: 'submenu', label: 'Save a copy as', enabled: true, entries: [item('A workbook…', 'Ctrl+Shift+S')] },
    ],
  },
  { kind: 'submenu', label: 'Edit', enabled: true, entries: [{ kind: 'role', label: 'Paste', role: 'paste' }] },
];

const run = (script: string) => window.driver.run(script);

/** Clicks one of the layer's own parts by its words. */
async function click(words: string): Promise<void> {
  const place = await window.driver.find(words);
  assert.ok(place, `“${words}” is on the screen`);
  await window.driver.click(place.x + place.width / 2, place.y + place.height / 2);
}

async function clickInPage(id: string): Promise<void> {
  // Three pixels inside the upper left corner, so that the point is on the element itself and not
  // on its edge.
  const place = (await run(`(({ x, y }) => [x + 3, y + 3])(${id}.getBoundingClientRect())`)) as [number, number];
  await window.driver.click(...place);
}

before(async () => {
  window = await open('browser');
  window.on('closed', agreed => closes.push(agreed));
  window.setMenu(MENU);
  // Sent before there is a page to hear it. It must be kept until the page listens, and the first
  // test expects it ahead of whatever is sent later.
  window.send('news', { early: true });
  await window.load('index.html');
});
// New arrays are safe here because the callbacks look the variables up each time they run, so
// later pushes land in the new ones.
beforeEach(() => {
  addresses = [];
  chosen = [];
});
after(async () => {
  // If opening failed there is no window to destroy, hence the question mark. After the closing
  // test this is called on a window already gone, and must then do no harm.
  await window?.destroy();
  page.remove();
});

test('the page’s requests are answered and events reach it, through the bridge alone', async () => {
  assert.deepEqual(await run(`bridge.ask('echo', [1, 'é', null])`), { channel: 'echo', args: [1, 'é', null] });
  assert.equal(await run(`bridge.ask('fail', []).catch(error => error.message)`), 'That cannot be done.');
  // Long answers travel in pieces; no letter may be cut in two.
  const long = `bridge.ask('echo', ['x' + '😀'.repeat(1e5)]).then(({ args }) => args[0] === 'x' + '😀'.repeat(1e5))`;
  // The single x shifts every emoji by one: each takes two UTF-16 units, beginning at 1, 3, 5 and
  // so on, so a cut after any even number of units would split one. The page does the comparing,
  // and only true or false has to come back.
  assert.equal(await run(long), true);
  window.send('news', 2);
  assert.deepEqual(await run('heard'), [{ early: true }, 2]);
  assert.deepEqual(await run(`Object.getOwnPropertyNames(globalThis).filter(name => /desktop/i.test(name))`), []);
});

test('the policy stands: no connection, no inline script', async () => {
  // The policy names no source for connections, so default-src 'none' governs them. Even the
  // page's own file is refused, although it may be loaded as a script.
  assert.equal(await run(`fetch('page.js').then(() => 'fetched', () => 'refused')`), 'refused');
  await run(`document.body.append(Object.assign(document.createElement('script'), { text: 'globalThis.ran = 1' })); 0`);
  assert.equal(await run('typeof ran'), 'undefined');
  assert.ok(faults.some(fault => fault.kind === 'console' && /Content Security Policy/i.test(fault.message)));
});

test('the page goes nowhere, and an address leaves only for a press, one for each', async () => {
  const press = () => window.driver.press({ key: 'Shift' });
  const leave = [
    `location.reload()`,
    `location.href = 'about:blank'`,
    `location.href = URL.createObjectURL(new Blob(['x'], { type: 'text/html' }))`,
    `location.href = 'https://example.com/gone'`,
    `open('https://example.com/opened')`,
    `Object.assign(document.createElement('a'), { href: 'https://example.com/a', target: '_blank' }).click()`,
    `document.body.appendChild(Object.assign(document.createElement('form'), { action: 'https://example.com/f' })).submit()`,
    `top.location = 'https://example.com/top'`,
  ];
  // What a script presses is no press.
  await run(
    `dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter' })); dispatchEvent(new PointerEvent('pointerdown')); 0`,
  );
  // Uses up any press still pending, so that none of the attempts below has one to spend.
  await window.takePress();
  for (const script of leave) await run(`try { ${script} } catch {} 0`);
  await pause(100);
  assert.equal(addresses.length, 0);
  await press();
  await run(`location.href = 'https://example.com/gone'; 0`);
  await press();
  // Two windows are asked for after one press. The first address uses it up, so again must be
  // missing from the list below. The null is what the second call returned.
  assert.equal(await run(`open('https://example.com/opened'), open('https://example.com/again')`), null);
  // A click is itself a press, so neither link needs one beforehand.
  await clickInPage('link');
  await clickInPage('other');
  await pause(300);
  // A reload would have begun heard afresh. The path followed by 2 shows that the same page is
  // still there with both of its events.
  assert.equal(await run('location.pathname + heard.length'), '/index.html2');
  const outside = addresses.filter(address => address.startsWith('https:'));
  assert.deepEqual(
    outside,
    ['gone', 'opened', 'link', 'new'].map(name => `https://example.com/${name}`),
  );
});

test('what a press asks for may wait, and a key held down asks again and again', async () => {
  // Counts the waiting presses by taking them until none is left, so a call also empties the store
  // for what follows.
  const taken = async () => {
    let count = 0;
    while (await window.takeWaitingPress()) count++;
    return count;
  };
  await taken();
  await run(`dispatchEvent(new KeyboardEvent('keydown', { key: 'v', ctrlKey: true })); 0`);
  assert.equal(await taken(), 0);
  await window.driver.press({ key: 'F9', repeats: 2 });
  // Long enough that takePress no longer grants anything, while takeWaitingPress still does. The
  // three counted at the end fit one press and its two repeats, with none used up by the call that
  // passes true.
  await pause(5100);
  assert.equal(await window.takePress(), false);
  assert.equal(await window.takeWaitingPress(true), true);
  assert.equal(await taken(), 3);
});

test('every permission is refused without a question', async () => {
  const asked = `Promise.all(['geolocation', 'notifications', 'camera', 'microphone', 'clipboard-read'].map(
    name => navigator.permissions.query({ name }).then(status => status.state)))`;
  assert.deepEqual(await run(asked), Array(5).fill('denied'));
});

test('the menu is used by mouse and by key, and leaves the focus in the page', async () => {
  await run(`box.value = ''; box.focus(); 0`);
  await window.driver.type('half');
  await click('File');
  await click('Save a copy as');
  await click('A workbook…');
  await window.driver.press({ key: 'o', ctrl: true });
  // Belongs to the disabled Save and must add nothing. F10 and Enter then choose the first entry
  // of the first menu, which makes the second Open… in the list.
  await window.driver.press({ key: 's', ctrl: true });
  await window.driver.press({ key: 'F10' });
  await window.driver.press({ key: 'Enter' });
  // Goes on where half stopped. The final value shows that neither focus nor caret was lost while
  // the menu was in use.
  await window.driver.type(' typed');
  assert.deepEqual(chosen, ['A workbook…', 'Open…', 'Open…']);
  assert.equal(await run('document.activeElement.value'), 'half typed');

  await run(`addEventListener('keydown', event => event.preventDefault(), { once: true }); 0`);
  await window.driver.press({ key: 'o', ctrl: true });
  assert.equal(chosen.length, 2 + 1, 'a key that the page has taken is not the menu’s');
});

test('a submenu that the pointer opened is entered by a key', async () => {
  for (const key of ['ArrowRight', 'Enter']) {
    await click('File');
    await click('Save a copy as');
    await window.driver.press({ key });
    await window.driver.press({ key: 'Enter' });
    // Looks up to fifty times, 40 ms apart, so about two seconds at most before the check below
    // fails.
    for (let left = 50; chosen.length === 0 && left > 0; left--) await pause(40);
    // Taking the items out also empties the list for the second key, since beforeEach runs between
    // tests and not between rounds.
    assert.deepEqual(chosen.splice(0), ['A workbook…'], key);
  }
});

test('after Alt, or with it, a letter opens the menu that it stands for', async () => {
  const { press, find } = window.driver;
  for (const keys of [[{ key: 'Alt' }, { key: 'e' }], [{ key: 'e', alt: true }]]) {
    for (const key of keys) await press(key);
    assert.ok(await find('Paste'));
    assert.equal(await find('Open…'), null);
    await press({ key: 'Escape' });
  }
  // What comes after a letter that no menu has is still not for the page.
  await press({ key: 'q', alt: true });
  assert.ok(await find('Open…'));
  await press({ key: 'Escape' });
  // Once a menu is being used, its letters are its own.
  for (const key of ['Alt', 'f', 's', 'Enter', 'a', 'Enter']) await press({ key });
  // A busy machine tells of the choice a moment after the key.
  for (let left = 50; chosen.length === 0 && left > 0; left--) await pause(40);
  // The letter s has to pass over the disabled Save and reach Save a copy as. Enter opens that, a
  // finds its entry and the last Enter chooses it.
  assert.deepEqual(chosen, ['A workbook…']);
});

test('the browser’s own commands are out of reach, typing and editing are not', async () => {
  // Keys are noted a moment after they are pressed: those of the last check first, then the list is emptied.
  await run(`new Promise(noted => setTimeout(noted))`);
  await run(`keys.length = 0; box.focus(); 0`);
  // A box that keeps its keys to itself protects nothing.
  await run(`box.addEventListener('keydown', event => { if (event.key === 'w') event.stopPropagation(); }); 0`);
  await run(
    `box.addEventListener('keydown', event => setTimeout(() => { if (event.key === 'w') keys.push('w ' + event.defaultPrevented); })); 0`,
  );
  const pressed = [{ key: 'F5' }, { key: 'F12' }, { key: 'r', ctrl: true }, { key: 'w', ctrl: true }];
  // The developer tools, the task manager, the window that clears what was browsed.
  const tools = [
    { key: 'c', ctrl: true, shift: true },
    { key: 'Escape', shift: true },
    { key: 'Delete', ctrl: true, shift: true },
  ];
  // The last two are the counter-check: a plain letter and Ctrl+C must come through unprevented.
  for (const key of [...pressed, ...tools, { key: 'ArrowLeft', alt: true }, { key: 'x' }, { key: 'c', ctrl: true }]) {
    await window.driver.press(key);
  }
  await pause(20);
  // Keys are noted by name alone, so c appears twice: first from Ctrl+Shift+C, taken, and at the
  // end from Ctrl+C, left to the page. The w comes from the box's own listener, because the one on
  // the window never hears it.
  const taken = ['F5', 'F12', 'r', 'w', 'c', 'Escape', 'Delete', 'ArrowLeft'].map(key => `${key} true`);
  const expected = [...taken, 'x false', 'c false'];
  assert.deepEqual(await run('keys'), expected);
});

test('a message box is answered by key, by mouse and by a check; the page hears none of it', async () => {
  await run(`keys.length = 0; box.focus(); 0`);
  const byKey = window.showMessage(QUESTION);
  // Asked for while the first is still open. It has to wait its turn, so Enter answers the first
  // box and Escape the second.
  const next = window.showMessage(QUESTION);
  await window.driver.dialog();
  // The rest of what somebody types as it comes up is not its answer.
  await Promise.all(['a', ' ', 'Enter'].map(key => window.driver.strike({ key })));
  // Outlasts the short time in which a new box ignores keys. Without it the Enter below could be
  // dropped like the ones before it.
  await pause(350);
  await window.driver.press({ key: 'Enter' });
  assert.equal(await byKey, 0);
  await window.driver.dialog();
  await window.driver.press({ key: 'Escape' });
  assert.equal(await next, 1);

  const byMouse = window.showMessage(QUESTION);
  await window.driver.dialog();
  await click('Keep it');
  assert.equal(await byMouse, 0);

  const byCheck = window.showMessage(QUESTION);
  const shown = await window.driver.dialog();
  assert.ok(shown.kind === 'message' && shown.box === QUESTION);
  await shown.answer(1);
  assert.equal(await byCheck, 1);
  // No key reached the page in the whole test, and the focus is back in the box where it was
  // before the first question.
  assert.deepEqual(await run('[keys.length, document.activeElement.id]'), [0, 'box']);
});

test('a picker walks folders, takes a typed name and asks before it replaces a file', async () => {
  mkdirSync(join(folder, 'files', 'inner'), { recursive: true });
  writeFileSync(join(folder, 'files', 'inner', 'Old.xlsx'), '');
  const filters = [{ label: 'Workbooks', extensions: ['xlsx'] }];

  const opened = window.showOpenPicker({ title: 'Open', buttonLabel: 'Open', folder: join(folder, 'files'), filters });
  await window.driver.dialog();
  await pause(50);
  await window.driver.press({ key: 'ArrowDown' });
  // With a folder selected the button walks into it and does not end the picker.
  await click('Open');
  await pause(100);
  await window.driver.press({ key: 'Tab' });
  await click('Old.xlsx');
  await window.driver.press({ key: 'Enter' });
  assert.equal(await opened, join(folder, 'files', 'inner', 'Old.xlsx'));

  // With the keyboard alone: a folder by its name, then a file in it.
  const typed = window.showOpenPicker({ title: 'Open', buttonLabel: 'Open', folder: join(folder, 'files'), filters });
  await window.driver.dialog();
  await pause(50);
  await window.driver.type('inner');
  await window.driver.press({ key: 'Enter' });
  await pause(100);
  // The name is typed without its extension, and the picker still comes to Old.xlsx.
  await window.driver.type('Old');
  await window.driver.press({ key: 'Enter' });
  assert.equal(await typed, join(folder, 'files', 'inner', 'Old.xlsx'));

  // In the list letters add up to a beginning, as "12" among numbered files.
  for (const name of ['01.xlsx', '10.xlsx', '12.xlsx', '20.xlsx']) writeFileSync(join(folder, 'files', name), '');
  const listed = window.showOpenPicker({ title: 'Open', buttonLabel: 'Open', folder: join(folder, 'files'), filters });
  await window.driver.dialog();
  await pause(50);
  // Puts the selection on 20.xlsx first. Then 1 leads to 10.xlsx and 2 makes it 12, so 12.xlsx.
  // Were each key a new beginning, 2 would lead back to 20.xlsx.
  await click('20.xlsx');
  for (const key of ['1', '2', 'Enter']) await window.driver.press({ key });
  assert.equal(await listed, join(folder, 'files', '12.xlsx'));

  // A folder is made on the way; Escape leaves its name, not the picker.
  const apart = { title: 'Save', buttonLabel: 'Save', defaultPath: join(folder, 'files', 'Apart.xlsx'), filters };
  const made = window.showSavePicker(apart);
  await window.driver.dialog();
  const newFolder = { key: 'n', ctrl: true, shift: true };
  for (const key of [newFolder, { key: 'Escape' }, newFolder]) await window.driver.press(key);
  await window.driver.type('2026');
  await window.driver.press({ key: 'Enter' });
  await pause(200);
  // The first Enter made the folder and went into it; this one saves there. The suggested name
  // Apart.xlsx has survived the change of folder.
  await window.driver.press({ key: 'Enter' });
  assert.equal(await made, join(folder, 'files', '2026', 'Apart.xlsx'));

  const defaultPath = join(folder, 'files', 'inner', 'New.xlsx');
  const saved = window.showSavePicker({ title: 'Save', buttonLabel: 'Save', defaultPath, filters });
  await window.driver.dialog();
  await pause(50);
  // Selects the suggested New.xlsx, so that what is typed replaces it.
  await window.driver.press({ key: 'a', ctrl: true });
  await window.driver.type('Old');
  await window.driver.press({ key: 'Enter' });
  await pause(100);
  const question = await window.driver.dialog();
  assert.ok(question.kind === 'message');
  assert.equal(question.box.message, 'Replace “Old.xlsx”?');
  await question.answer(0);
  assert.equal(await saved, join(folder, 'files', 'inner', 'Old.xlsx'));
});

test('the clipboard holds text and HTML together, and the menu’s Paste reaches the page', async () => {
  const contents = { text: 'a\tb\r\n“é”\r\n', html: '<table><tr><td>a</td></tr></table>' };
  assert.equal(await window.writeClipboard(contents), true);
  assert.deepEqual(await window.readClipboard(), contents);
  await run(`box.value = ''; box.focus(); globalThis.pasted = 0; addEventListener('paste', () => pasted++); 0`);
  await click('Edit');
  await click('Paste');
  for (let looks = 0; looks < 300 && (await run('pasted')) === 0; looks++) await pause(10);
  // The box holds a single line: the break in the middle becomes a space and the last one is
  // dropped. The 1 shows that one choice in the menu pasted once.
  assert.deepEqual(await run('[box.value, pasted]'), ['a\tb “é”', 1]);
});

test('what the clipboard refuses for a moment is put there all the same', async () => {
  await run(`globalThis.refuses = true;
    addEventListener('copy', event => refuses && event.stopImmediatePropagation(), true); 0`);
  // The refusal is not lifted here, so this also shows that the attempts come to an end. The next
  // write begins under the same refusal and succeeds because it is lifted after 200 ms.
  assert.equal(await window.writeClipboard({ text: 'refused', html: '' }), false);
  const writing = window.writeClipboard({ text: 'in the end', html: '' });
  await pause(200);
  await run('refuses = false');
  assert.equal(await writing, true);
  assert.equal((await window.readClipboard()).text, 'in the end');
});

test('the window keeps its least size and remembers the rectangle it is un-maximised to', async () => {
  let places = 0;
  window.on('place', () => places++);
  await window.setSize(700, 450);
  const { x, y, width, height } = window.geometry();
  assert.deepEqual([width, height], [700, 450]);
  await window.maximize();
  // While maximised, the geometry still gives the rectangle to return to, and only the flag
  // differs.
  assert.deepEqual(window.geometry(), { x, y, width, height, maximized: true });
  assert.equal(await window.setFullScreen(true), true);
  assert.equal(await window.setFullScreen(false), false);
  assert.equal(window.geometry().maximized, true);
  await window.restore();
  assert.deepEqual(window.geometry(), { x, y, width, height, maximized: false });
  assert.ok(places >= 3);
  assert.ok(window.displays().some(display => display.primary && display.scale > 0));
});

test('a page that breaks down is shown anew, its questions dismissed', async () => {
  // Listened for before the page is broken, so that the event cannot be missed.
  const reloaded = new Promise<void>(resolve => window.on('reloaded', resolve));
  const question = window.showMessage(QUESTION);
  await window.driver.dialog();
  await window.driver.breakPage();
  await reloaded;
  assert.equal(await question, QUESTION.cancelButton);
  assert.equal(await run('document.title'), 'Page');
  assert.ok(faults.some(fault => fault.kind === 'gone'));
});

test('what was pressed before the window is closed goes in first', async () => {
  const asked = Promise.withResolvers<unknown>();
  window.setCloseQuestion(async () => {
    // Reads the box at the moment of the question: 250 there proves that the waiting keys went in
    // before it was asked.
    asked.resolve(await run('box.value'));
    return false;
  });
  const busy = (on: boolean) => run(`document.documentElement.toggleAttribute('data-busy', ${on}); 0`);
  // What the page asks besides is no refusal.
  await run(`box.value = ''; box.onblur = () => bridge.ask('check', []); box.focus(); 0`);
  await busy(true);
  for (const key of '250') await window.driver.press({ key });
  assert.equal(await run('box.value'), '', 'the page is at work, and the keys wait');
  await window.driver.pressClose();
  await pause(200);
  await busy(false);
  assert.equal(await asked.promise, '250');

  // What is pressed from then on is for nothing that is left open.
  const [stays, stay] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
  window.setCloseQuestion(async () => {
    stays.resolve();
    await stay.promise;
    return false;
  });
  // The box takes the focus back after losing it, so a 9 that was let through would land in it and
  // show.
  await run(`box.onblur = () => setTimeout(() => box.focus()); box.focus(); 0`);
  const closing = window.close();
  await stays.promise;
  window.driver.heldBack();
  await window.driver.press({ key: '9' });
  stay.resolve();
  assert.equal(await closing, false);
  await pause(100);
  assert.equal(await run('box.value'), '250');
  await run(`box.value = ''; box.onblur = null; 0`);
});

test('what is pressed while something from outside is shown is for nothing, until the person can have seen it', async () => {
  const { driver } = window;
  await run(`box.value = ''; box.onblur = () => setTimeout(() => box.focus()); box.focus();
    globalThis.leftOut = 0;
    document.addEventListener('pressesleftout', () => (leftOut += Number(document.documentElement.dataset.forgotten))); 0`);
  const press = async (...keys: readonly string[]) => {
    driver.heldBack();
    for (const key of keys) await driver.press({ key });
  };
  const state = () => run('[box.value, leftOut]');

  await press('1', '2');
  let before: unknown;
  const shown = window.interrupt(async () => {
    before = await run('box.value');
    await press('4', '5');
  });
  // Pressed after interrupt was called but before its work starts, so it still counts as earlier:
  // 123 is in the box by then. 4 and 5 come during the work and are left out, which makes the 2.
  await press('3');
  assert.equal(await shown, true);
  assert.deepEqual([before, await state()], ['123', ['123', 2]]);

  // An answer is given by somebody who knows what comes.
  const asked = window.interrupt(async () => {
    const answer = window.showMessage(QUESTION);
    await (await driver.dialog()).answer(0 as never);
    await answer;
    // Follows an answered question, so unlike 4 and 5 it is kept: the box ends as 1236 and the
    // count stays at 2.
    await press('6');
  });
  assert.equal(await asked, true);
  await pause(200);
  assert.deepEqual(await state(), ['1236', 2]);
  await run(`box.value = ''; box.onblur = null; 0`);
});

test('closing leaves the box first, then asks; an answer of no keeps the window', async () => {
  const asked: string[] = [];
  window.setCloseQuestion(async () => {
    asked.push('asked');
    // No to the first question and yes to the second, so one function serves both attempts below.
    return asked.length > 1;
  });
  await run(`box.focus(); box.onblur = () => bridge.ask('type', [box.value]); 0`);
  await window.driver.pressClose();
  await pause(500);
  assert.deepEqual([asked.length, requests.at(-1)], [0, ['type', ['']]], 'a refused text keeps the window open');

  await run(`box.onblur = null; 0`);
  await window.driver.pressClose();
  await pause(500);
  assert.deepEqual([asked.length, window.destroyed], [1, false]);

  assert.equal(await window.close(), true);
  assert.deepEqual([asked.length, window.destroyed, closes], [2, true, [true]]);
  // A window that is gone still answers: a question counts as cancelled and the clipboard reads as
  // empty, so callers are not left waiting.
  assert.equal(await window.showMessage(QUESTION), QUESTION.cancelButton);
  assert.deepEqual(await window.readClipboard(), { text: '', html: '' });
});

test('several windows live side by side, each with a clipboard and a profile of its own', async context => {
  const pair = await Promise.all([open('one'), open('other')]);
  // Registered as soon as both are open, so they are destroyed even if a check below fails.
  context.after(() => Promise.all(pair.map(one => one.destroy())));
  await Promise.all(pair.map(one => one.load('index.html')));
  // Written at the same time with different texts. With a shared clipboard both windows would read
  // the same one.
  await Promise.all(pair.map((one, index) => one.writeClipboard({ text: `from ${index}`, html: '' })));
  const read = await Promise.all(pair.map(one => one.readClipboard()));
  assert.deepEqual(
    read.map(contents => contents.text),
    ['from 0', 'from 1'],
  );
});

test('a browser that is kept from the window’s file is given its text', {
  skip: process.platform === 'win32',
}, async context => {
  const kept = join(folder, 'kept.sh');
  const script = `#!/bin/sh
for one in "$@"; do
  shift
  case $one in --app=*) one=--app=file:///nowhere.html ;; esac
  set -- "$@" "$one"
done
exec '${findBrowser()}' "$@"
`;
  // The script stands in for the browser and must be executable. Its loop takes each argument off
  // the front and puts it back at the end, so the order stays and only the one beginning with
  // --app= is changed, to a file that is not there.
  writeFileSync(kept, script, { mode: 0o755 });
  const window = await open('kept', kept);
  context.after(() => window.destroy());
  await window.load('index.html');
  // The page lies in a frame, and the origin directly above it must be the cover's.
  assert.equal(await window.driver.run(`location.ancestorOrigins[0]`), COVER);
  const asked = window.showMessage(QUESTION);
  await window.driver.dialog();
  await window.driver.press({ key: 'Escape' });
  assert.equal(await asked, QUESTION.cancelButton);
});
