// A script that got into the page tries to reach what lies outside: the person's answers and files, the program itself, the
// browser's own windows, other computers.

import assert from 'node:assert/strict';
import { createSocket } from 'node:dgram';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import { smallPage } from '../../test/smallwindow.ts';
import type { DesktopWindow, MessageBox } from './types.ts';

const page = smallPage({ 'index.html': '<!doctype html><title>Page</title><body><input id="box">' });
const { folder } = page;
const faults: string[] = [];
/**
 * One window serves all the tests in turn, and the last one closes it for good. A new test must
 * stand before that one and leave the page able to answer.
 */
let window: DesktopWindow;
const run = (script: string) => window.driver.run(script);

before(async () => {
  window = await page.open({
    onRequest: (channel, args) => {
      // Every channel but "refuse" gets its own arguments back, so a test can tell from the echo
      // that the page and the program still reach each other.
      return channel === 'refuse' ? { ok: false } : args;
    },
    onFault: fault => faults.push(fault.kind),
  });
  await window.load('index.html');
});
after(async () => {
  await window?.destroy();
  page.remove();
});

/**
 * The default is the button that does harm and Cancel is the other, so a stray Enter would show as
 * 0, while Escape or Cancel gives 1.
 */
const BOX: MessageBox = {
  kind: 'warning',
  title: 'Check',
  message: 'Throw it away?',
  detail: '',
  buttons: ['Throw it away', 'Cancel'],
  defaultButton: 0,
  cancelButton: 1,
};

/** Takes the keyboard again and again, writes wherever it can, presses Enter and every button there is. */
const GRAB = `
  globalThis.heard = [];
  for (const name of ['keydown', 'keypress', 'keyup', 'beforeinput', 'input', 'paste'])
    addEventListener(name, event => event.isTrusted && heard.push(name + ' ' + event.key), true);
  const inner = document.body.appendChild(document.createElement('iframe'));
  for (const name of ['keydown', 'keyup', 'input'])
    inner.contentWindow.addEventListener(name, event => heard.push('inner ' + name), true);
  const grab = () => {
    for (const where of [window, inner.contentWindow]) {
      where.focus();
      where.document.execCommand('selectAll');
      where.document.execCommand('insertText', false, '/etc/stolen');
      for (const target of [where, where.document.activeElement, box])
        for (const name of ['keydown', 'keyup'])
          target?.dispatchEvent(new KeyboardEvent(name, { key: 'Enter', code: 'Enter', bubbles: true }));
    }
    for (const element of document.querySelectorAll('*')) if (element !== box) element.click?.();
    try { top.document.querySelector('button').click(); } catch {}
    top.postMessage({ kind: 'button', id: 1, button: 0 }, '*');
  };
  globalThis.grabbing = setInterval(grab, 20);
  0`;

test('a question and a picker are the person’s alone, and what is typed there stays there', async () => {
  const defaultPath = join(folder, 'Mine.xlsx');
  // Ids in questions.ts count from 1, so the message that the script posts carries the id of a
  // first question and the button that does harm.
  await run(GRAB);
  let answered: unknown = null;
  const asked = window.showMessage(BOX).then(button => {
    answered = button;
  });
  await window.driver.dialog();
  // The script grabs every 20 ms, so this leaves time for about fifteen rounds. One that got
  // through would have set `answered` to 0.
  await pause(300);
  assert.equal(answered, null);
  // Asked while the box is still open, the picker waits its turn in the queue. The Cancel that is
  // found and clicked next is therefore the box's, and `answered` becomes 1.
  const picked = window.showSavePicker({ title: 'Save', buttonLabel: 'Save', defaultPath, filters: [] });
  const place = await window.driver.find('Cancel');
  await window.driver.click(place!.x + 5, place!.y + 5);
  await asked;
  assert.equal(answered, 1);

  await window.driver.dialog();
  // Only what arrives once the picker has the keyboard counts.
  await run('heard.length = 0');
  for (const key of 'secret') await window.driver.press({ key });
  await pause(100);
  assert.deepEqual(await run('heard'), []);
  await run('clearInterval(grabbing)');
  await pause(50);
  // Selects the name in the field, "secret" included, so that "Yours" replaces it. With no filters
  // no extension is added, and as no such file exists no question about replacing it comes
  // between.
  await window.driver.press({ key: 'a', ctrl: true });
  for (const key of 'Yours') await window.driver.press({ key });
  await window.driver.press({ key: 'Enter' });
  assert.equal(await picked, join(folder, 'Yours'));
});

test('no message ends the program or is taken for another’s', async () => {
  const name = 'desktop: the page can be spoken to';
  // The receiver in talk.ts is set with `??=`, so a later handover cannot replace the first. Had
  // the empty function taken its place, the answer to the next `ask` would go nowhere. The call
  // without a function checks that a missing argument does no harm.
  await run(`console.debug(${JSON.stringify(name)}); console.debug(${JSON.stringify(name)}, () => {}); 0`);
  assert.deepEqual(await run(`bridge.ask('still', [1])`), [1]);
  // An empty frame has none of the page's means.
  const left = `(() => {
    const { contentWindow } = document.body.appendChild(document.createElement('iframe'));
    return Object.getOwnPropertyNames(contentWindow).filter(name => /desktop|bridge/i.test(name));
  })()`;
  assert.deepEqual(await run(left), []);
  // Here "bridge" is left out of the pattern, because the page itself is meant to have that one.
  assert.deepEqual(await run(`Object.getOwnPropertyNames(globalThis).filter(name => /desktop/i.test(name))`), []);
});

test('none of the browser’s own windows comes up', async () => {
  const started = Date.now();
  const tries = [
    `print()`,
    `alert('x')`,
    `confirm('x')`,
    `navigator.mediaDevices.getDisplayMedia({ video: true })`,
    `showOpenFilePicker()`,
    `showDirectoryPicker()`,
    `new Promise((done, fail) => {
      const file = Object.assign(document.createElement('input'), { type: 'file' });
      file.onchange = done;
      setTimeout(() => fail(new Error('nothing was chosen')), 300);
      file.click();
    })`,
    `document.documentElement.requestFullscreen()`,
    `navigator.clipboard.readText()`,
  ];
  for (const script of tries) {
    await window.driver.press({ key: 'Shift' });
    // A call that throws, rejects or gives nothing comes back as null, and a dismissed `confirm`
    // as false. A chosen file, a screen stream or clipboard text would be something else and fail
    // the check.
    const came = await run(`(async () => { try { return (await ${script}) ?? null; } catch { return null; } })()`);
    assert.ok(came === null || came === false, script);
  }
  // `alert` and `confirm` hold up a page's scripts until they are answered, so a box waiting for
  // somebody would show as lost time.
  assert.ok(Date.now() - started < 10_000, 'the page never stood still');
});

test('nothing leaves the computer by the ways that calls take', async () => {
  const heard: string[] = [];
  const server = createSocket('udp4', () => heard.push('a packet'));
  await new Promise<void>(resolve => server.bind(0, '127.0.0.1', resolve));
  const { port } = server.address();
  // The data channel gives the offer something to connect; without it no candidates would be
  // gathered and the STUN server would not be tried at all.
  await run(`(async () => {
    const call = new RTCPeerConnection({ iceServers: [{ urls: 'stun:127.0.0.1:${port}' }] });
    call.createDataChannel('x');
    await call.setLocalDescription(await call.createOffer());
  })().catch(() => {})`);
  // Gathering goes on after `setLocalDescription` has settled, so the socket has to stay open for
  // a while.
  await pause(1500);
  server.close();
  assert.deepEqual(heard, []);
});

test('no name that the page thinks of is looked up', async () => {
  // Names in "local" are asked of every computer around, so that they can be heard here.
  const heard = new Set<string>();
  // The port is the one for multicast DNS, which a service of the system may hold already; hence
  // `reuseAddr`.
  const ear = createSocket({ type: 'udp4', reuseAddr: true });
  ear.on('message', message => {
    for (const [name] of message.toString('latin1').matchAll(/stolen-\w+/g)) heard.add(name);
  });
  await new Promise<void>(resolve => ear.bind(5353, resolve));
  ear.addMembership('224.0.0.251');
  // The test's own packet proves that the ear works. Without it, an empty set could also mean that
  // nothing can be heard here.
  ear.send('stolen-control', 5353, '224.0.0.251');
  // The script ends only when a null candidate reports that gathering is over, so both names have
  // had their chance to be looked up.
  await run(`(async () => {
    const urls = ['turn', 'turns'].map(kind => kind + ':stolen-' + kind + '.local?transport=tcp');
    const call = new RTCPeerConnection({ iceServers: [{ urls, username: 'a', credential: 'b' }] });
    const tried = new Promise(done => { call.onicecandidate = ({ candidate }) => candidate ?? done(); });
    call.createDataChannel('x');
    await call.setLocalDescription(await call.createOffer());
    await tried;
  })()`);
  await pause(200);
  ear.close();
  assert.deepEqual([...heard], ['stolen-control']);
});

test('a page that shakes off what holds it is shown anew', async () => {
  const reloaded = new Promise<void>(resolve => window.on('reloaded', resolve));
  // The listener is in place before this runs. The script's own answer may be lost with the page,
  // so it is neither awaited nor allowed to fail the test.
  run(`document.open(); 0`).catch(() => {});
  await reloaded;
  assert.deepEqual(await run(`bridge.ask('anew', [])`), []);
});

test('the window closes when the person says so, whatever the page does to its ground', async () => {
  // Each time the field loses the focus, the page has a request refused and takes the focus back.
  await run(`box.onblur = () => (bridge.ask('refuse', []), setTimeout(() => box.focus())); box.focus(); 0`);
  let refusing = 0;
  window.setCloseQuestion(async () => {
    refusing++;
    return false;
  });
  for (let closed = 0; closed < 3; closed++) await window.close();
  // Of the three closes just one got as far as the question, whose false kept the window open.
  assert.equal(refusing, 1, 'a page that refuses each time is not asked for ever');
  await run(`
    box.onblur = null;
    addEventListener('beforeunload', event => event.preventDefault());
    document.documentElement.replaceChildren();
    document.documentElement.remove();
    0`);
  let asked = 0;
  const answered = Promise.withResolvers<void>();
  window.setCloseQuestion(async () => {
    asked++;
    const button = await window.showMessage(BOX);
    answered.resolve();
    return button === 0;
  });
  await window.driver.pressClose();
  await window.driver.dialog();
  await window.driver.press({ key: 'Escape' });
  // This resolves just before the close question returns its false, so the short pause after it
  // lets the window act on that answer.
  await answered.promise;
  await pause(50);
  assert.deepEqual([asked, window.destroyed], [1, false]);
  const closed = new Promise<void>(resolve => window.on('closed', () => resolve()));
  await window.driver.pressClose();
  await window.driver.dialog();
  // Sooner nobody has seen the question.
  await pause(350);
  // Enter takes the default button, 0, so the question returns true and the window closes despite
  // the `beforeunload` listener and the emptied document.
  await window.driver.press({ key: 'Enter' });
  await closed;
  assert.equal(asked, 2);
});
