import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { answerPage, ORIGIN } from './files.ts';

test('only files inside the folder are served, and every answer carries the policy', async () => {
  const top = mkdtempSync(join(tmpdir(), 'calvora-files-'));
  try {
    mkdirSync(join(top, 'page', 'fonts'), { recursive: true });
    writeFileSync(join(top, 'secret.js'), 'secret');
    writeFileSync(join(top, 'page', 'a b.js'), 'inside');
    writeFileSync(join(top, 'page', 'fonts', 'c.woff2'), 'font');
    symlinkSync(join(top, 'secret.js'), join(top, 'page', 'link.js'));
    const made = (path: string) => (path === '/made/1' ? { type: 'image/png', bytes: new Uint8Array(3) } : null);
    const cases = [
      [`${ORIGIN}/a%20b.js?v=1#x`, 200, 'text/javascript; charset=utf-8'],
      [`${ORIGIN}/fonts/c.woff2`, 200, 'font/woff2'],
      [`${ORIGIN}/`, 404, 'text/plain'],
      [`${ORIGIN}/fonts`, 404, 'text/plain'],
      [`${ORIGIN}/%2e%2e/secret.js`, 404, 'text/plain'],
      [`${ORIGIN}/..%2fsecret.js`, 404, 'text/plain'],
      [`${ORIGIN}/link.js`, 404, 'text/plain'],
      [`${ORIGIN}/%zz`, 404, 'text/plain'],
      [`${ORIGIN}/made/1`, 200, 'image/png'],
      [`${ORIGIN}/made/2`, 404, 'text/plain'],
      ['https://example.com/made/1', 404, 'text/plain'],
      ['https://example.com/a%20b.js', 404, 'text/plain'],
    ] as const;
    for (const [address, status, type] of cases) {
      const answer = await answerPage({ files: join(top, 'page'), policy: 'the policy', made }, address);
      const headers = new Map(answer.headers.map(({ name, value }) => [name, value]));
      assert.equal(answer.status, status, address);
      assert.equal(headers.get('Content-Type'), type, address);
      assert.equal(headers.get('Content-Security-Policy'), 'the policy', address);
    }
  } finally {
    rmSync(top, { recursive: true });
  }
});
