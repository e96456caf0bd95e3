/**
 * Whoever works fast presses on while the program is still busy. Here the main process stands still while values are typed
 * and one of each kind of thing on the page is pressed; then it goes on, and everything has to be as it is after a patient
 * hand that waits for each answer.
 */

import assert from 'node:assert/strict';
import { join } from 'node:path';
import { describe, test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import { cellNamed } from '../../../test/places.ts';
import { startAtWork } from '../../../test/program.ts';
import { sessionOver } from '../../../test/session.ts';
import type { Program } from '../../main/program.ts';
import { newWorkbook } from '../../xlsx/files/blank.ts';

/** Two sheets, with numbers a screen further down. */
function write(path: string): void {
  const session = sessionOver(path, newWorkbook());
  assert.ok(session.addSheet(0).ok);
  for (const sheet of [0, 'n1'] as const) assert.ok(session.type(sheet, cellNamed('A80'), '1').ok);
  assert.ok(session.save().saved);
}

/** Between two looks at the page, in milliseconds. */
const PAUSE = 15;

/** In the page: one of each kind of what can be pressed, and what came of it. */
const IN_PAGE = `
  const isShown = one => one.getClientRects().length > 0 && getComputedStyle(one).visibility !== 'hidden';
  const kindOf = one => [one.localName, one.type, one.role, ...one.classList].filter(Boolean).join(' ');
  const all = () =>
    [...document.querySelectorAll('#bar *, .bar *, #book *')].filter(one =>
      one.matches('button, input, select, textarea, a, summary, [role="tab"], [data-action]') &&
      !one.closest('#grid') && isShown(one));
  /** Each kind with the row it is first met in. */
  globalThis.kinds = () => {
    const met = new Map();
    for (const tab of document.querySelectorAll('.ribbon-tab')) {
      tab.click();
      for (const one of all()) if (!met.has(kindOf(one))) met.set(kindOf(one), tab.id);
    }
    return [...met];
  };
  globalThis.placeOf = kind => {
    const one = all().find(other => kindOf(other) === kind);
    const { left, top, width, height } = one.getBoundingClientRect();
    return [left + width / 2, top + height / 2];
  };
  globalThis.outcome = () => {
    const { book, sheet, range, changes, typing, zoom } = __calvora;
    const { activeElement: at } = document;
    return JSON.stringify({
      book: book?.label,
      sheet,
      chosen: range?.name,
      // A zoom is kept a moment later.
      changes: changes.filter(({ kind }) => kind !== 'view').map(({ kind, ref, now, sheet }) => [sheet, ref, kind, now].join(' ')).reverse(),
      typing: typing?.text,
      keyboard: at.id || at.className || at.localName,
      open: [...document.querySelectorAll('.cv-window, .menu, [role="menu"], #fmt-menu, #find-bar')].filter(isShown).map(one => one.id),
      tab: document.querySelector('.ribbon-tab[aria-selected="true"]')?.id,
      zoom: document.getElementById('zoom-value')?.textContent,
      said: document.querySelector('#edit-note:not([hidden]) #edit-note-text')?.textContent,
    });
  };
  0`;

async function started() {
  let program: Program | undefined;
  const at = await startAtWork({
    prepare: made => {
      program = made;
    },
  });
  const { driver } = at.program.window;
  const { hands } = at;
  await at.program.window.setSize(1366, 768);
  await hands.run(IN_PAGE);
  program!.check.answer({ confirmUnsaved: async () => 'discard' });
  const path = join(at.documents, 'Fast.xlsx');
  const asked: string[] = [];
  let over = false;
  void (async () => {
    while (!over) {
      const shown = await driver.dialog().catch(() => null);
      if (shown === null) continue;
      asked.push(shown.kind === 'message' ? shown.box.message : shown.kind);
      await (shown.kind === 'message' ? shown.answer(shown.box.cancelButton) : shown.answer(null));
    }
  })().catch(() => {});

  /** Nothing is on its way any more, and nothing comes of what was. */
  const settled = () =>
    hands.run(`(async () => {
      const now = () => document.documentElement.matches('[data-busy], [data-waiting]') || __calvora.acting ? {} : outcome();
      for (let [still, was] = [0, null]; still < 4; ) {
        await new Promise(resolve => setTimeout(resolve, ${PAUSE}));
        const is = now();
        still = is === was ? still + 1 : 0;
        was = is;
      }
    })()`);

  /** Types, presses and types on; what came of it. */
  async function worked(first: string | null, press: () => Promise<unknown>, isPatient: boolean): Promise<string> {
    const patience = isPatient ? settled : async () => {};
    const { promise, resolve } = Promise.withResolvers<void>();
    if (!isPatient) void program!.check.turn(() => promise);
    if (first !== null) await hands.key(first, { ctrl: true });
    await patience();
    for (const value of ['11', '22', '33']) {
      await hands.write(value);
      await hands.keys('Enter');
      await patience();
    }
    await press();
    await patience();
    for (const key of ['4', 'Enter']) {
      await hands.keys(key);
      await patience();
    }
    resolve();
    await pause(30);
    await settled();
    return `${await hands.run('outcome()')} ${asked.splice(0)}`;
  }

  return {
    hands,
    driver,
    worked,
    open: async (tab: string) => {
      await hands.run('globalThis.before = __calvora.book; 0');
      const { turn, shell } = program!.check;
      write(path);
      at.program.window.send('qor:workbook-opened', await turn(() => shell.openPath(path)));
      await hands.until('__calvora.book !== before && __calvora.sheetView && __calvora.grid.visible');
      await hands.press(`#${tab}`);
      await hands.pressCell(2, 2);
      await settled();
    },
    end: async () => {
      over = true;
      await at.leave();
    },
  };
}

describe('what is pressed while the program is busy', { concurrency: 2 }, () => {
  for (const first of [null, 'End']) {
    test(first === null ? 'at the chosen cell' : 'after a jump to the last cell', { timeout: 400_000 }, async t => {
      const { hands, driver, worked, open, end } = await started();
      t.after(end);
      const { pressAt, key, run } = hands;
      const cellAt = async (row: number, col: number) => {
        // A patient hand scrolls back to it first.
        await run(`document.documentElement.matches('[data-busy]') || __calvora.grid.reveal(${row}, ${col}); 0`);
        return hands.cellAt(row, col);
      };
      await open('tab-cells');
      const kinds = await run<[kind: string, tab: string][]>('kinds()');
      assert.ok(kinds.length > 15, `only ${kinds.length} kinds`);
      /** Where a heading ends: the edge that makes its column wider. */
      const edge = async (): Promise<[number, number]> => {
        const [x] = await hands.cellAt(1, 2);
        return [x + (await run<number>('__calvora.grid.cellBox(1, 2).width / 2')), await headings()];
      };
      const headings = () => run<number>(`document.getElementById('grid').getBoundingClientRect().top + 8`);
      const drag = async ([x, y]: readonly [number, number], [dx, dy]: readonly [number, number]) => {
        await driver.mouse({ kind: 'move', x, y });
        await driver.mouse({ kind: 'down', x, y });
        for (const part of [0.5, 1]) await driver.mouse({ kind: 'move', x: x + dx * part, y: y + dy * part });
        await driver.mouse({ kind: 'up', x: x + dx, y: y + dy });
      };
      const file = async () => {
        const place = (await driver.find('Edit'))!;
        await pressAt([place.x + 5, place.y + 5]);
      };
      const presses: [name: string, tab: string, press: () => Promise<unknown>][] = [
        ...kinds.map(([kind, tab]): [string, string, () => Promise<unknown>] => [
          kind,
          tab,
          async () => pressAt(await run<[number, number]>(`placeOf(${JSON.stringify(kind)})`)),
        ]),
        ['a cell', 'tab-cells', async () => pressAt(await cellAt(8, 4))],
        ['a cell, twice', 'tab-cells', async () => pressAt(await cellAt(8, 4), { clicks: 2 })],
        ['a cell, with the other button', 'tab-cells', async () => pressAt(await cellAt(8, 4), { button: 'right' })],
        ['cells, dragged over', 'tab-cells', async () => drag(await cellAt(8, 4), [150, 60])],
        ['a heading', 'tab-cells', async () => pressAt([(await hands.cellAt(1, 4))[0], await headings()])],
        ["a heading's edge", 'tab-cells', async () => drag(await edge(), [60, 0])],
        ['the menu', 'tab-cells', file],
        ['Ctrl+Z', 'tab-cells', () => key('z', { ctrl: true })],
        ['Ctrl+PageDown', 'tab-cells', () => key('PageDown', { ctrl: true })],
      ];
      const wrong: string[] = [];
      for (const [name, tab, pressed] of presses) {
        const came: string[] = [];
        for (const isPatient of [true, false]) {
          await open(tab);
          came.push(await worked(first, pressed, isPatient));
        }
        if (came[0] !== came[1]) wrong.push(`${name}\n  patient ${came[0]}\n  busy    ${came[1]}`);
      }
      assert.deepEqual(wrong, []);
    });
  }
});
