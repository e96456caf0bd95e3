/*
 * Checks which addresses the main window lets out, which icon it finds and what its page forbids,
 * all without opening a window.
 */
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { windowIcon } from './assets.ts';
import { CSP, openExternally } from './window.ts';

test('only addresses of the web and of mail leave the program', () => {
  const cases = [
    ['https://example.com/a b', 'https://example.com/a%20b'],
    ['HTTP://Example.com', 'http://example.com/'],
    ['mailto:a@example.com', 'mailto:a@example.com'],
    ['mailto:a@b.c?subject=x" --attach "/etc/passwd', 'mailto:a@b.c?subject=x%22%20--attach%20%22/etc/passwd'],
    ['file:///etc/passwd', null],
    ['javascript:alert(1)', null],
    ['ms-settings:defaultapps', null],
    ['//example.com', null],
    ['', null],
  ] as const;
  for (const [address, expected] of cases) {
    // A list takes the place of the real opener, so nothing is started, and a refused address must
    // leave it empty.
    const opened: string[] = [];
    openExternally(address, href => opened.push(href));
    assert.deepEqual(opened, expected === null ? [] : [expected], address);
  }
});

test('the icon is there in the form the system takes, and its absence is no error', () => {
  assert.match(windowIcon('win32') ?? '', /app\.ico$/);
  assert.match(windowIcon('linux') ?? '', /app-256\.png$/);
  assert.equal(windowIcon('linux', '/no/such/folder'), null);
});

test('the page carries the policy itself too, without inline style', () => {
  const page = readFileSync(join(import.meta.dirname, '..', 'renderer', 'index.html'), 'utf8');
  const own = /<meta http-equiv="Content-Security-Policy" content="([^"]*)">/.exec(page)?.[1];
  // Browsers ignore `frame-ancestors` in a meta tag, so the page leaves it out. Where header and
  // page both set a policy, both must allow a thing, so the page's stricter style rule wins. A
  // change to `CSP` has to be made in index.html as well.
  assert.equal(own, CSP.replace(" 'unsafe-inline'", '').replace(/ frame-ancestors [^;]*;/, ''));
});
