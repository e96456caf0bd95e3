// What a person presses while the page waits for an answer, in the installed browser without a display.

import assert from 'node:assert/strict';
import { after, before, beforeEach, test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import { QUESTION, smallPage } from '../../test/smallwindow.ts';
import type { DesktopWindow } from './types.ts';

const PAGE = `<!doctype html>
<title>Page</title>
<body style="margin: 40px">
  <input id="box"><button id="go">Go</button> <button id="off" disabled>Off</button>
  <select id="list"><option>One<option>Two<option>Three</select> <input type="color" id="color">
  <div id="far" style="overflow: auto; height: 100px"><div style="height: 900px">Far</div></div>
  <script src="page.js"></script>`;
const SCRIPT = `
  globalThis.heard = [];
  for (const name of ['keydown', 'mousedown', 'click', 'contextmenu'])
    addEventListener(name, event => heard.push([name, event.target.id, event.key].filter(Boolean).join(' ')));
  globalThis.told = [];
  for (const name of ['typedpast', 'pressesunheard'])
    document.addEventListener(name, () => told.push(name + ' ' + document.documentElement.dataset.forgotten));
  globalThis.busy = on => document.documentElement.toggleAttribute('data-busy', on);`;
const page = smallPage({ 'index.html': PAGE, 'page.js': SCRIPT });

let window: DesktopWindow;
const run = (script: string) => window.driver.run(script);
async function press(...keys: readonly string[]): Promise<void> {
  for (const key of keys) await window.driver.press({ key });
}
/** Presses and answers how to let go. */
async function hold(id: string, clicks = 1): Promise<() => Promise<void>> {
  const [x, y] = (await run(`(({ left, top, width, height }) => [left + width / 2, top + height / 2])(
    document.getElementById('${id}').getBoundingClientRect())`)) as [number, number];
  await window.driver.mouse({ kind: 'move', x, y });
  await window.driver.mouse({ kind: 'down', x, y, clicks });
  return () => window.driver.mouse({ kind: 'up', x, y, clicks });
}
const click = async (id: string, clicks = 1): Promise<void> => (await hold(id, clicks))();
/** What waited has been pressed, or is held back again. */
async function settled(): Promise<void> {
  const goesOn = `document.documentElement.matches('[data-waiting]:not([data-busy])')`;
  for (let looks = 0; looks < 500 && (looks < 5 || (await run(goesOn))); looks++) await pause(10);
}

before(async () => {
  window = await page.open({ policy: "default-src 'none'; script-src 'self'; style-src 'unsafe-inline'" });
  await window.load('index.html');
});
beforeEach(() =>
  run(
    `busy(false); box.value = ''; box.focus(); list.selectedIndex = 0; off.disabled = true; heard.length = told.length = 0; 0`,
  ),
);
after(async () => {
  await window?.destroy();
  page.remove();
});

test('keys and presses wait for an answer and come in their order, each as the browser takes a person’s own', async () => {
  await run('busy(true)');
  await press('a', 'b');
  await click('off');
  await click('list');
  await press('T', 'h', 'Enter');
  await click('box', 1);
  await press('Home', 'c');
  await settled();
  assert.deepEqual(await run('[heard, box.value]'), [[], '']);
  // Greyed until the answer.
  await run('off.disabled = false; busy(false); 0');
  await settled();
  assert.deepEqual(await run('[box.value, list.value, told]'), ['cab', 'Three', []]);
  assert.deepEqual(
    ((await run('heard')) as string[]).filter(one => /off/.test(one)),
    ['mousedown off', 'click off'],
  );
});

test('a button let go while the press before it is pressed again belongs to its own press', async () => {
  await run('off.disabled = false; go.onmousedown = () => busy(true); busy(true)');
  await click('go');
  const letGo = await hold('off');
  await run('busy(false)');
  await settled();
  await letGo();
  await run('go.onmousedown = null; busy(false)');
  await settled();
  assert.deepEqual(await run('heard'), ['mousedown go', 'click go', 'mousedown off', 'click off']);
});

test('a drag that waited ends where the mouse has ended, though that goes on while it is begun again', async () => {
  await run(`globalThis.drag = ({ clientX }) => heard.push(clientX); addEventListener('mousemove', drag); busy(true)`);
  const letGo = await hold('go');
  // The page is slow just then, and hears all three moves after one another.
  const freed = run(
    `busy(false); setTimeout(() => { for (const end = performance.now() + 250; performance.now() < end; ); })`,
  );
  await window.driver.mouse({ kind: 'move', x: 300, y: 60 });
  await pause(100);
  await window.driver.mouse({ kind: 'move', x: 400, y: 60 });
  await freed;
  await letGo();
  await settled();
  const heard = (await run(`removeEventListener('mousemove', drag), heard`)) as unknown[];
  assert.equal(heard.findLast(Number), 400, String(heard));
});

test('two quick presses are a double press still, with another press waiting after them', async () => {
  await run(`off.disabled = false; go.ondblclick = () => heard.push('dblclick'); busy(true)`);
  await click('go');
  await click('go', 2);
  await click('off');
  await run('busy(false)');
  await settled();
  const twice = ['mousedown go', 'click go', 'mousedown go', 'click go', 'dblclick'];
  assert.deepEqual(await run('go.ondblclick = null, heard'), [...twice, 'mousedown off', 'click off']);
});

test('a press on one of several alike is for that one, also where all are made anew', async () => {
  const rows = (top: number) => `(() => {
    document.getElementById('rows')?.remove();
    const made = document.createElement('div');
    made.id = 'rows';
    made.style.marginTop = '${top}px';
    for (const id of ['one', 'two']) {
      const button = Object.assign(document.createElement('button'), { id, textContent: 'Undo' });
      Object.assign(button.dataset, { action: 'undo', id });
      button.style.display = 'block';
      made.append(button);
    }
    document.body.append(made);
  })()`;
  await run(rows(0));
  await run('busy(true)');
  await click('two');
  await run(rows(90));
  await run('busy(false)');
  await settled();
  assert.deepEqual(
    ((await run('heard')) as string[]).filter(one => /^click/.test(one)),
    ['click two'],
  );
});

test('a press on what has gone since is for nothing that stands in its place', async () => {
  const cover = `(() => {
    const form = Object.assign(document.createElement('button'), { id: 'form', textContent: 'OK' });
    const { left, top, width, height } = document.getElementById('go').getBoundingClientRect();
    const place = { position: 'fixed', left: left + 'px', top: top + 'px', width: width + 'px', height: height + 'px' };
    Object.assign(form.style, place);
    document.body.append(form);
  })()`;
  for (const goes of ['form.style.display = "none"', 'form.remove()']) {
    await run(cover);
    await run('busy(true)');
    await click('form');
    await press('x');
    await run(`${goes}; busy(false); 0`);
    await settled();
    assert.deepEqual(await run('[heard.filter(one => /mousedown|click/.test(one)), box.value]'), [[], 'x'], goes);
    await run(`document.getElementById('form')?.remove(); heard.length = 0; box.value = ''; 0`);
  }
});

test('a press that asks for something holds back those after it, though they were handed over with it', async () => {
  await run(`box.onkeydown = ({ key }) => void (key === 'b' && busy(true)); busy(true)`);
  await press('a', 'b', 'c', 'd');
  await run('busy(false)');
  await settled();
  assert.equal(await run('box.value'), 'ab');
  await run('busy(false)');
  await settled();
  assert.equal(await run('box.onkeydown = null, box.value'), 'abcd');
});

test('what is pressed while the same keys are pressed again comes after them, also with text that comes without keys', async () => {
  for (const [waits, ...then] of ['11 1 2', 'aa ü a b', '1é é 1'].map(typed => typed.split(' '))) {
    await run(`box.value = ''; busy(true); 0`);
    await press(...waits!);
    // Pressed before the page is free, and heard by it just after.
    await run(
      `setTimeout(() => { for (const end = performance.now() + 150; performance.now() < end; ); busy(false); }); 0`,
    );
    await pause(30);
    const { strike, type } = window.driver;
    await Promise.all(then.map(text => (text === 'ü' ? type(text) : strike({ key: text }))));
    await settled();
    assert.equal(await run('box.value'), waits + then.join(''));
  }
});

test('what is written is what the keyboard writes, not what the key is called', async () => {
  await run('busy(true)');
  // After a dead key the character is another.
  await window.driver.press({ key: 'e', writes: 'é' });
  await window.driver.press({ key: 'v', ctrl: true });
  await run('busy(false)');
  await settled();
  assert.equal(await run('box.value[0]'), 'é');
});

test('text that comes without keys waits among them', async () => {
  await run('busy(true)');
  await press('a');
  await window.driver.type('dictated');
  await press('b');
  assert.equal(await run('box.value'), '');
  await run('busy(false)');
  await settled();
  assert.equal(await run('box.value'), 'adictatedb');
});

test('Alt opens the menu after a wait too, unless it was pressed to leave the window', async () => {
  const choose = () => {};
  window.setMenu([
    {
      kind: 'submenu',
      label: 'File',
      enabled: true,
      entries: [{ kind: 'item', label: 'Open', key: null, enabled: true, choose }],
    },
  ]);
  for (const leaves of [true, false]) {
    await run('busy(true)');
    await window.driver.press({ key: 'Alt', leaves });
    await run('busy(false)');
    await settled();
    await press('ArrowDown');
    assert.equal((await window.driver.find('Open')) !== null, !leaves);
  }
  await press('Escape', 'Escape');
});

test('a script gets no press out of what waits', async () => {
  while (await window.takeWaitingPress());
  await window.takePress();
  await run(`busy(true);
    for (const target of [window, document, box, go]) {
      target.dispatchEvent(new KeyboardEvent('keydown', { key: 'x', bubbles: true }));
      for (const name of ['pointerdown', 'mousedown', 'mouseup', 'click', 'pressback', 'presskept', 'pressplace'])
        target.dispatchEvent(new PointerEvent(name, { bubbles: true, detail: 1 }));
    }
    go.click();
    heard.length = 0;
    busy(false); 0`);
  await settled();
  assert.deepEqual(await run('[heard, box.value]'), [[], '']);
  assert.deepEqual([await window.takePress(), await window.takeWaitingPress()], [false, false]);
  // A person's own counts once, when it comes.
  await run('busy(true)');
  await click('go');
  assert.equal(await window.takePress(), false);
  await run('busy(false)');
  await settled();
  assert.deepEqual([await window.takePress(), await window.takePress()], [true, false]);
});

test('what waits never answers a question asked above the page, and goes on after it', async () => {
  await run('busy(true)');
  await press('a', 'Enter');
  const asked = window.showMessage(QUESTION);
  const shown = await window.driver.dialog();
  await run('busy(false)');
  await settled();
  assert.equal(await run('box.value'), '');
  await shown.answer(1 as never);
  assert.equal(await asked, 1);
  await settled();
  assert.equal(await run('box.value'), 'a');
});

test('keys of somebody who types on through a question that the mouse answers are for nothing until a pause', async () => {
  const typing = setInterval(() => window.driver.strike({ key: 'x' }), 20);
  const asked = window.showMessage(QUESTION);
  await window.driver.dialog();
  const before = await run('box.value');
  const { x, y, width, height } = (await window.driver.find('Cancel'))!;
  await window.driver.click(x + width / 2, y + height / 2);
  assert.equal(await asked, 1);
  await pause(200);
  clearInterval(typing);
  await pause(1100);
  await press('b');
  const [value, told] = (await run('[box.value, told.join()]')) as [string, string];
  assert.equal(value, `${before}b`);
  assert.match(told, /^typedpast \d+$/);
});

test('keys typed on as a question comes up are told of, also when it was read before it was answered', async () => {
  const typing = setInterval(() => window.driver.strike({ key: 'x' }), 20);
  const asked = window.showMessage(QUESTION);
  await window.driver.dialog();
  await pause(100);
  clearInterval(typing);
  await pause(400);
  await press('Enter');
  assert.equal(await asked, QUESTION.defaultButton);
  await settled();
  assert.match((await run('told.join()')) as string, /^typedpast [1-9]\d*$/);
});

test('keys that the browser brings to nobody are told of', async () => {
  await click('go');
  await run('box.focus(); busy(true)');
  await press('a', 'b');
  // Its palette has the keyboard, whatever has the focus.
  await run('color.showPicker(); box.focus(); busy(false)');
  await settled();
  assert.deepEqual(await run('[box.value, told]'), ['', ['pressesunheard 2']]);
  await press('Escape');
});

test('Escape waits too, and pressed twice or after a second it lets go of what waits', async () => {
  await run(`globalThis.lost = []; document.addEventListener('waitgivenup', () => {
    lost.push(document.documentElement.getAttribute('data-forgotten'));
    busy(false);
  }); busy(true)`);
  await press('a', 'Escape');
  assert.deepEqual(await run('[lost, heard]'), [[], []]);
  await press('Escape');
  assert.deepEqual(await run('[lost, heard, box.value]'), [['2'], ['keydown box Escape'], '']);
  await run('busy(true)');
  await pause(1100);
  await press('Escape');
  assert.deepEqual(await run('lost'), ['2', '0']);
});

test('the wheel turns at once, while nothing else waits', async () => {
  await run('busy(true)');
  await pause(150);
  const [x, y] = (await run(`(({ left, top }) => [left + 20, top + 20])(far.getBoundingClientRect())`)) as [
    number,
    number,
  ];
  await window.driver.mouse({ kind: 'wheel', x, y, deltaY: 200 });
  await settled();
  assert.equal(await run('far.scrollTop'), 200);
  // One that waits turns what it was over, and nothing that has come up there since.
  await run('busy(true)');
  await press('a');
  await window.driver.mouse({ kind: 'wheel', x, y, deltaY: 100 });
  await run(`{
    const over = far.cloneNode(true);
    const { left, top, width, height } = far.getBoundingClientRect();
    over.id = 'over';
    over.style.cssText += ';position: fixed; left: ' + left + 'px; top: ' + top + 'px; width: ' + width + 'px';
    document.body.append(over);
    busy(false);
  }`);
  await settled();
  assert.deepEqual(await run('[far.scrollTop, over.scrollTop]'), [300, 0]);
  await run('over.remove()');
});
