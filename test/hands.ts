/** A person's hands on the page of a window: real presses and keys, and looks at what came of them. */
import assert from 'node:assert/strict';
import { setTimeout as pause } from 'node:timers/promises';
import { isDeepStrictEqual } from 'node:util';
import type { WindowDriver } from '../src/desktop/types.ts';

export type Hands = ReturnType<typeof handsOn>;

export function handsOn(driver: WindowDriver) {
  const run = <Value = unknown>(script: string): Promise<Value> => driver.run(script) as Promise<Value>;

  /** Waits until an expression in the page is true. */
  async function until(condition: string): Promise<void> {
    const held = await run(`new Promise(resolve => {
      const until = Date.now() + 20000;
      const look = () => {
        let is = false;
        try { is = Boolean(${condition}); } catch {}
        if (is || Date.now() > until) resolve(is); else setTimeout(look, 10);
      };
      look();
    })`);
    if (!held) throw new Error(`hands: never came true: ${condition}`);
  }

  /**
   * Waits until an expression in the page has that value. What is read after a wait of its own may be a page in the middle of
   * being drawn anew.
   */
  async function reads(expression: string, value: unknown): Promise<void> {
    let read = await run(expression);
    for (const end = Date.now() + 20_000; !isDeepStrictEqual(read, value) && Date.now() < end; ) {
      await pause(10);
      read = await run(expression);
    }
    assert.deepEqual(read, value);
  }

  type Point = readonly [x: number, y: number];
  type How = { readonly clicks?: number; readonly button?: 'right'; readonly shift?: boolean; readonly ctrl?: boolean };

  async function pressAt([x, y]: Point, { clicks = 1, ...held }: How = {}): Promise<void> {
    await driver.mouse({ kind: 'move', x, y });
    for (let at = 1; at <= clicks; at++) {
      await driver.mouse({ kind: 'down', x, y, clicks: at, ...held });
      await driver.mouse({ kind: 'up', x, y, clicks: at, ...held });
    }
  }

  /** Presses the middle of the first element a selector finds, once what was asked before is drawn. */
  async function press(selector: string, how?: How): Promise<void> {
    const place = await run<Point | null>(`new Promise(drawn => {
      requestAnimationFrame(() => requestAnimationFrame(drawn));
    }).then(() => {
      const element = document.querySelector(${JSON.stringify(selector)});
      element?.scrollIntoView({ block: 'nearest', inline: 'nearest' });
      const box = element?.getBoundingClientRect();
      return box && box.width > 0 ? [box.left + box.width / 2, box.top + box.height / 2] : null;
    })`);
    if (place === null) throw new Error(`hands: ${selector} is not on screen`);
    await pressAt(place, how);
  }

  /** Where a cell is in the window. */
  const cellAt = (row: number, col: number): Promise<Point> =>
    run(`(() => {
      const { left, top, width, height } = __calvora.grid.cellBox(${row}, ${col});
      const host = document.getElementById('grid').getBoundingClientRect();
      return [host.left + left + width / 2, host.top + top + height / 2];
    })()`);

  return {
    run,
    until,
    reads,
    press,
    pressAt,
    cellAt,
    pressCell: async (row: number, col: number, how?: How) => pressAt(await cellAt(row, col), how),
    dragCells: async (from: Point, to: Point): Promise<void> => {
      const [[x0, y0], [x1, y1]] = [await cellAt(...from), await cellAt(...to)];
      await driver.mouse({ kind: 'move', x: x0, y: y0 });
      await driver.mouse({ kind: 'down', x: x0, y: y0, clicks: 1 });
      await driver.mouse({ kind: 'move', x: (x0 + x1) / 2, y: (y0 + y1) / 2 });
      await driver.mouse({ kind: 'move', x: x1, y: y1 });
      await driver.mouse({ kind: 'up', x: x1, y: y1, clicks: 1 });
    },
    /** Presses keys one after another: a name, or a character. */
    keys: async (...keys: readonly string[]): Promise<void> => {
      for (const key of keys) await driver.press({ key });
    },
    key: (key: string, held: { ctrl?: boolean; shift?: boolean; alt?: boolean } = {}) => driver.press({ key, ...held }),
    /** Reads why something was refused: what is typed before that goes nowhere. */
    readRefusal: () => run('new Promise(resolve => setTimeout(resolve, 1100))'),
    /** Types a text on the keys. */
    write: async (text: string): Promise<void> => {
      for (const key of text) await driver.press({ key });
    },
    /** What an element shows; null for one that is hidden. */
    shown: (id: string) =>
      run<string | null>(`(() => {
        const element = document.getElementById(${JSON.stringify(id)});
        return element?.getClientRects().length ? element.textContent : null;
      })()`),
  };
}
