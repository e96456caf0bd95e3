/**
 * Every window, menu and row of the program on a small screen, also one that is enlarged, with long words in them: nothing is
 * cut off, lies over something else, or is too faint to read.
 */

import assert from 'node:assert/strict';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { amissIn } from '../../../test/layout.ts';
import { blockNamed, cellNamed } from '../../../test/places.ts';
import { type AtWork, startAtWork } from '../../../test/program.ts';
import { sessionOver } from '../../../test/session.ts';
import type { ActionName } from '../../bridge/actions.ts';
import type { WindowId } from '../../bridge/names.ts';
import { newWorkbook } from '../../xlsx/files/blank.ts';

const LONG = 'Betriebskostenabrechnung der Liegenschaften';
const SHEET = LONG.slice(0, 31);

/** What opens each window. */
const WINDOWS: Readonly<Record<WindowId, readonly ActionName[]>> = {
  about: ['about'],
  'template-gallery': ['open-gallery'],
  looks: ['looks-open'],
  details: ['details-open'],
  names: ['names-open'],
  macros: ['macros-open'],
  cases: ['cases-open'],
  linker: ['link-open'],
  noter: ['note-open'],
  threader: ['comment-open'],
  worder: ['wordbox-open'],
  locker: ['lock-sheet-open', 'lock-book-open'],
  summarer: ['summary-open'],
  chars: ['chars-open'],
  stepper: ['stepper-open'],
  checks: ['checks-open'],
  paper: ['paper-open'],
  preview: ['preview-open'],
  tidy: ['sort-open', 'rules-open', 'repeats-open', 'split-open', 'totals-open'],
};

/** A list under long headings, and much of what windows list. */
function write(path: string): void {
  const session = sessionOver(path, newWorkbook(), { userName: 'Maximiliane von Hohenstein-Wittelsbach' });
  const rows = Array.from({ length: 30 }, (_, at) => [`${LONG} ${at % 5}`, String(at), `=B${at + 2}*2`]);
  const cells = [[LONG, `Betrag der ${LONG}`, 'Zweimal'], ...rows];
  const answers = [
    session.renameSheet(0, SHEET),
    ...cells.flatMap((row, at) => row.map((text, col) => session.type(0, cellNamed(`${'ABC'[col]}${at + 1}`), text))),
    ...rows.map(([name], at) => {
      const wanted = {
        name: `${name!.replaceAll(' ', '_')}_${at}`,
        text: `='${SHEET}'!$B$2:$B$9`,
        scope: -1,
        comment: LONG,
      };
      return session.setName(null, wanted);
    }),
    ...rows.map((_, at) => {
      return session.keepCase(0, { was: null, name: `${LONG} ${at}`, cells: 'B2', figures: ['1'], comment: LONG });
    }),
    ...rows.slice(0, 9).map(() => session.comment(0, cellNamed('C2'), `${LONG} `.repeat(9))),
    session.siftButtons(0, blockNamed('A1:C31')),
  ];
  for (const answer of answers) assert.ok(answer.ok, answer.ok ? '' : (answer.why ?? ''));
  assert.ok(session.save().saved);
}

let work: AtWork;
before(async () => {
  work = await startAtWork();
  const path = join(work.documents, `${LONG}.xlsx`);
  write(path);
  await work.hands.key('o', { ctrl: true });
  await work.program.pick(path);
  await work.hands.until('__calvora.book && __calvora.sheetView && __calvora.grid.visible');
  await work.hands.run(
    `globalThis.amissIn = ${amissIn}; globalThis.isThere = id => document.getElementById(id).getClientRects().length > 0`,
  );
});
after(() => work.leave());

const drawn = `await new Promise(done => requestAnimationFrame(() => requestAnimationFrame(done)))`;

for (const [width, height] of [
  [1366, 768],
  [911, 520],
] as const) {
  test(`everything has its place on a screen of ${width} by ${height}`, async () => {
    const { hands, program } = work;
    const { run, until, keys, press, pressCell } = hands;
    await program.window.setSize(width, height);
    const amiss: string[] = [];
    const look = async (what: string, selector: string): Promise<void> => {
      const found = await run<string[]>(`(async () => { ${drawn}; return amissIn(${JSON.stringify(selector)}); })()`);
      amiss.push(...found.map(one => `${what}: ${one}`));
    };

    // ---- The windows, each with all its tabs -------------------------------------------------------------------------
    const ids = await run<string[]>(`[...document.querySelectorAll('.cv-window')].map(one => one.id)`);
    assert.deepEqual(ids.toSorted(), Object.keys(WINDOWS).toSorted());
    await pressCell(2, 3);
    for (const [id, actions] of Object.entries(WINDOWS)) {
      const tabsOf = `#${id} :not([hidden]) > [role="tab"]`;
      for (const action of actions) {
        program.window.send('qor:menu-action', { action });
        await until(`isThere('${id}') && __calvora.acting === 0`);
        const tabs = await run<number>(`document.querySelectorAll('${tabsOf}').length`);
        for (let tab = 0; tab < Math.max(1, tabs); tab += 1) {
          if (tabs > 0) await run(`document.querySelectorAll('${tabsOf}')[${tab}].click()`);
          await look(`${action} ${tab}`, `#${id} .modal-card`);
        }
        await keys('Escape');
        await until(`!isThere('${id}')`);
      }
    }

    // ---- The rows of controls, and what opens under them --------------------------------------------------------------
    for (const tab of await run<string[]>(`[...document.querySelectorAll('.ribbon-tab')].map(one => one.id)`)) {
      await run(`document.getElementById('${tab}').click()`);
      await look(tab, '.bar, #cv-bars, .cv-foot');
      const isWhole = `(row => row.scrollWidth <= row.clientWidth)(document.querySelector('.cv-format:not([hidden])'))`;
      if (width === 1366) assert.ok(await run(isWhole), `${tab}: its row of controls scrolls`);
      const openers = '.cv-format:not([hidden]) :is([data-list], [data-opens]):not(:disabled)';
      const count = await run<number>(`document.querySelectorAll('${openers}').length`);
      for (let at = 0; at < count; at += 1) {
        await run(`document.querySelectorAll('${openers}')[${at}].scrollIntoView()`);
        await run(`document.querySelectorAll('${openers}')[${at}].click()`);
        await look(`${tab} ${at}`, '#fmt-menu');
        await run(`document.querySelectorAll('${openers}')[${at}].click()`);
      }
    }

    // ---- What opens at the cells and the tabs -------------------------------------------------------------------------
    await pressCell(6, 2, { button: 'right' });
    await until(`isThere('lines-menu')`);
    await look('a right click on a cell', '#lines-menu');
    await keys('Escape');
    await press('#sheet-tabs [data-index="0"]', { button: 'right' });
    await until(`isThere('tab-menu')`);
    await look('a right click on a tab', '#tab-menu');
    await keys('Escape');
    await press('.cv-sift-arrow');
    await until(`isThere('sift-menu')`);
    await look('sift', '#sift-menu');
    await keys('Escape');
    await hands.key('f', { ctrl: true });
    await until(`isThere('find-bar')`);
    await look('find', '#find-bar');
    await keys('Escape');
    assert.deepEqual(amiss, []);
  });
}

test('words without room show whole while they are pointed at', async () => {
  const { hands, program } = work;
  const name = `document.querySelector('#names-list span')`;
  program.window.send('qor:menu-action', { action: 'names-open' });
  await hands.until(`isThere('names') && ${name}.scrollWidth > ${name}.clientWidth`);
  const point = async (x: number, y: number) => program.window.driver.mouse({ kind: 'move', x, y });
  const [x, y] = await hands.run<[number, number]>(
    `(({ left, top }) => [left + 9, top + 9])(${name}.getBoundingClientRect())`,
  );
  await point(x, y);
  await hands.until(`${name}.title === ${name}.textContent`);
  await point(1, 1);
  await hands.until(`${name}.title === ''`);
  await hands.keys('Escape');
});

/** The longest that the foot and the lines under it say, all at once. */
const IN_THE_FOOT = {
  'edit-mode': 'Pointing',
  'at-work': 'Working…',
  'calc-state': 'Answers wait — F9',
  'not-kept': 'Not being kept for a crash',
  outdated: 'Changed on the disk',
  'sheet-hidden': `3 hidden sheets: ${SHEET}, ${SHEET} (very hidden), ${SHEET}.`,
  'sheet-lock-said':
    "This sheet's lock lets only its cells not locked be chosen. Excel keeps to that; here every cell can still be chosen, though a locked one is not changed.",
  'sheet-kept':
    'This sheet also has 12 colour rules of a kind this version does not know and 12 form controls. They are kept exactly as they are in the file; this version does not draw them.',
  'book-left': '1,234 formulas cannot be worked out here. Choose one to read why.',
  'book-fonts': '112 fonts are missing here',
};

test('every sentence in the foot can be read whole, beside the longest totals', async () => {
  const { hands, program } = work;
  const cut = `(() => {
    const totals = document.getElementById('totals');
    const figures = ['Average: 1,234,567,890.12', 'Count: 1,048,576', 'Sum: 12,345,678,901,234.50'];
    totals.replaceChildren(...figures.map(text => Object.assign(document.createElement('span'), { textContent: text })));
    totals.hidden = false;
    const said = ${JSON.stringify(IN_THE_FOOT)};
    for (const [id, text] of Object.entries(said)) {
      Object.assign(document.getElementById(id), { textContent: text, hidden: false });
    }
    const lines = document.querySelector('.book-notes');
    const isWhole = one => {
      lines.scrollTop = one.offsetTop - lines.offsetTop;
      const { left, right, top, bottom } = one.getBoundingClientRect();
      const fits = one.scrollWidth <= one.clientWidth + 1 && one.scrollHeight <= one.clientHeight + 1;
      return fits && left >= 0 && right <= innerWidth && top >= 0 && bottom <= innerHeight + 1;
    };
    return ['totals', ...Object.keys(said)].filter(id => !isWhole(document.getElementById(id)));
  })()`;
  for (const [width, height] of [
    [1366, 768],
    [1024, 700],
  ] as const) {
    await program.window.setSize(width, height);
    let left = await hands.run<string[]>(cut);
    // The page hears of its new size a moment later.
    for (let again = 0; left.length > 0 && again < 20; again++) {
      await new Promise(resolve => setTimeout(resolve, 100));
      left = await hands.run<string[]>(cut);
    }
    assert.deepEqual(left, [], `at ${width} by ${height}`);
  }
});
