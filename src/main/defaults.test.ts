import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createDefaults } from './defaults.ts';
import { openStore } from './store.ts';

const DAY = 24 * 60 * 60 * 1000;
const NOW = 1_900_000_000_000;

const EVERYBODY = 'HKLM\\Software\\RegisteredApplications';
const PERSON = 'HKCU\\Software\\RegisteredApplications';
const CHOICE = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Explorer\\FileExts\\.xlsx\\UserChoice';
const OURS = 'Software\\Quorvel\\Calvora\\Capabilities';

/** A computer by what its registry holds. */
function on(
  registry: { readonly [key: string]: string },
  { installed = true, system = 'win32' as NodeJS.Platform, opens = true } = {},
) {
  const opened: string[] = [];
  const defaults = createDefaults(openStore(null), {
    installed,
    system,
    askRegistry: async (key, value) =>
      key in registry ? `\r\n${key}\r\n    ${value}    REG_SZ    ${registry[key]}\r\n` : null,
    openOutside: async page => {
      opened.push(page);
      return opens;
    },
  });
  return { ...defaults, opened };
}

test('the question is asked only of an installed copy that Windows lists, and that opens no spreadsheets yet', async () => {
  const listed = { [EVERYBODY]: OURS };
  const cases: readonly [ReturnType<typeof on>, boolean, string][] = [
    [on(listed, { system: 'linux' }), false, 'not Windows'],
    [on(listed, { installed: false }), false, 'not installed: run from source, nothing registered it'],
    [on({}), false, 'not on Default apps: no installer registered it'],
    [on({ [EVERYBODY]: OURS.toLowerCase() }), false, 'not on Default apps: no installer registered it'],
    [on({ ...listed, [CHOICE]: 'Quorvel.Calvora.xlsx' }), false, 'already chosen for .xlsx'],
    [on({ ...listed, [CHOICE]: 'Excel.Sheet.12' }), true, '.xlsx opens with Excel.Sheet.12'],
    [on({ [PERSON]: OURS }), true, '.xlsx has no chosen app'],
  ];
  for (const [{ shouldAsk }, ask, why] of cases) assert.deepEqual(await shouldAsk(NOW), { ask, why });
});

test('an answer is kept: for two weeks, or for good', async () => {
  const { answer, shouldAsk, answered, opened } = on({ [PERSON]: OURS });
  assert.deepEqual(await answer('yes', NOW), { ok: false, why: 'not an answer' });
  assert.equal(answered(), null);

  assert.deepEqual(await answer('later', NOW), { ok: true });
  assert.deepEqual(await shouldAsk(NOW + 13 * DAY), { ask: false, why: 'answered later lately' });
  assert.equal((await shouldAsk(NOW + 15 * DAY)).ask, true);

  assert.deepEqual(await answer('choose', NOW), { ok: true, opened: true });
  assert.deepEqual(opened, ['ms-settings:defaultapps?registeredAppMachine=Quorvel%20Calvora']);
  assert.deepEqual(answered(), { how: 'chose', at: NOW });

  await answer('never', NOW);
  assert.deepEqual(await shouldAsk(NOW + 5000 * DAY), { ask: false, why: 'asked not to ask again' });
});

test('where Windows does not open its page, the way there is said', async () => {
  const { answer, answered } = on({}, { opens: false });
  const { ok, opened, why } = await answer('choose');
  assert.deepEqual([ok, opened, answered()?.how], [true, false, 'chose']);
  assert.match(why ?? '', /^Windows did not open its Default apps page .* It is in Settings ▸ Apps ▸ Default apps\.$/);
});
