/** A person's hands on the window: keys, presses and drags, and looks at what came of them. */
import type { KeyPress, MouseInput } from '../../desktop/types.ts';
import { settle } from '../../hearthkit/smoke.ts';
import { columnOf, rowOf } from './places.ts';
import { type DrawnTexts, READ_DRAWN, type Spot } from './probes/index.ts';
import type { FamilyKit } from './types.ts';

/** Between two looks, in milliseconds. */
const PAUSE = 40;
/** How long a wait may take. A busy machine draws late, so this is generous; a look that passes ends it at once. */
const PATIENCE = 8000;

/**
 * Looks until a reading passes: without `passes`, until it is a yes, or a text with something in it. When the time has run
 * out, the last reading is for the check that follows to judge.
 */
export async function until<Reading>(
  read: () => Promise<Reading>,
  passes: (reading: Reading) => boolean = Boolean,
  patience = PATIENCE,
  between = PAUSE,
): Promise<Reading> {
  const end = performance.now() + patience;
  for (;;) {
    const reading = await read();
    if (passes(reading) || performance.now() > end) return reading;
    await settle(between);
  }
}

/** Gives the window that size, and waits until the page has it, but for a pixel begun at its edge. */
export async function resize({ win, js }: Pick<FamilyKit, 'win' | 'js'>, width: number, height: number): Promise<void> {
  await win.setSize(width, height);
  await until(
    () => js<number>(`Math.max(Math.abs(innerWidth - ${width}), Math.abs(innerHeight - ${height}))`),
    off => off <= 1,
  );
}

export type Held = Pick<KeyPress, 'ctrl' | 'shift' | 'alt'>;

export function handsOn({ win, js }: Pick<FamilyKit, 'win' | 'js'>) {
  const { driver } = win;

  /** Looks at the page with one probe until it passes. */
  const seen =
    <Reading>(probe: string) =>
    (passes: (reading: Reading) => boolean, patience?: number): Promise<Reading> =>
      until(() => js<Reading>(probe), passes, patience);

  const mouse = (kind: MouseInput['kind'], { x, y }: Spot, more: Partial<MouseInput> = {}): Promise<void> =>
    driver.mouse({ kind, x: Math.round(x), y: Math.round(y), ...more });

  /** A press at a place; nothing where there is none, and the check that follows sees it. */
  async function pressAt(spot: Spot | null, more: Partial<MouseInput> = {}): Promise<void> {
    if (spot === null) return;
    await mouse('move', spot);
    await mouse('down', spot, more);
    await mouse('up', spot, more);
    await settle(PAUSE);
  }

  /** The middle of an element, scrolled into sight where its row is longer than the window; null while it is not shown. */
  const middleOf = (selector: string): Promise<Spot | null> =>
    js(`(() => {
      const element = document.querySelector(${JSON.stringify(selector)});
      element?.scrollIntoView({ block: 'nearest', inline: 'nearest' });
      const box = element?.getBoundingClientRect();
      return box?.height ? { x: box.left + box.width / 2, y: box.top + box.height / 2 } : null;
    })()`);

  const press = async (selector: string): Promise<void> => pressAt(await middleOf(selector));

  /** A cell's box in the window, or null while the grid gives none. */
  const boxOf = (ref: string): Promise<{ left: number; top: number; right: number; bottom: number } | null> =>
    js(`(() => {
      const box = __calvora.grid?.cellBox(${rowOf(ref)}, ${columnOf(ref)});
      const host = document.getElementById('grid').getBoundingClientRect();
      if (!box) return null;
      const [left, top] = [host.left + box.left, host.top + box.top];
      return { left, top, right: left + box.width, bottom: top + box.height };
    })()`);

  async function spotOf(ref: string): Promise<Spot | null> {
    const box = await boxOf(ref);
    return box && { x: Math.round((box.left + box.right) / 2), y: Math.round((box.top + box.bottom) / 2) };
  }

  async function key(name: string, held: Held = {}): Promise<void> {
    await driver.press({ key: name, ...held });
    await settle(PAUSE);
  }

  /** Text put in at once, as an input method does, once the box that a key may have opened has the keyboard. */
  async function insert(text: string): Promise<void> {
    await until(() => js<boolean>(`document.activeElement?.matches('input, textarea') === true`), Boolean, 2000);
    await driver.type(text);
    await settle(PAUSE);
  }

  /** Chooses a cell, or a block from one cell to another, and gives the grid the keyboard. */
  async function choose(ref: string, to?: string): Promise<void> {
    const extend = to === undefined ? '' : `grid.select(${rowOf(to)}, ${columnOf(to)}, { extend: true });`;
    // A sheet on its way chooses cells of its own when it comes.
    await until(() => js<boolean>('__calvora.sheetView !== null'));
    await js(`(() => {
      const { grid } = __calvora;
      grid.select(${rowOf(ref)}, ${columnOf(ref)});
      ${extend}
      document.getElementById('grid').focus();
    })()`);
    // Whether the cell may be typed into, and what it holds, is asked as it is chosen.
    await until(
      () => js<boolean>(`[__calvora.check, __calvora.detail].every(one => one?.ref === ${JSON.stringify(ref)})`),
      Boolean,
      2000,
    );
  }

  /** A text typed over what a cell holds, up to the Enter that keeps it. */
  async function type(ref: string, text: string): Promise<void> {
    await choose(ref);
    await key(text[0]!);
    // A key pressed while a sheet is on its way waits for it, and whatever is chosen by then would be typed into.
    await until(() => js<boolean>('__calvora.editing !== null'), Boolean, 2000);
    if (text.length > 1) await insert(text.slice(1));
  }

  return {
    seen,
    mouse,
    pressAt,
    middleOf,
    press,
    boxOf,
    spotOf,
    key,
    insert,
    choose,
    type,
    /** Types into a cell and keeps it. */
    write: async (ref: string, text: string): Promise<void> => {
      await type(ref, text);
      await key('Enter');
    },
    /** Fills a box, or chooses from a list, and tells the page as a person's hands do. */
    fillBox: (id: string, value: string): Promise<void> =>
      js(`(() => {
        const box = document.getElementById(${JSON.stringify(id)});
        box.value = ${JSON.stringify(value)};
        for (const event of ['input', 'change']) box.dispatchEvent(new Event(event, { bubbles: true }));
      })()`),
    /** Waits until the cells show these texts, "" for none, and answers what they show. */
    shows: async (texts: DrawnTexts): Promise<readonly [same: boolean, shown: string]> => {
      const wanted = Object.entries(texts);
      const isSame = (drawn: DrawnTexts): boolean => wanted.every(([ref, text]) => (drawn[ref] ?? '') === text);
      const drawn = await seen<DrawnTexts>(READ_DRAWN)(isSame);
      return [isSame(drawn), wanted.map(([ref]) => `${ref} ${drawn[ref] ?? '(nothing)'}`).join(', ')];
    },
    /** A command of the application's menu. */
    menu: async (action: string): Promise<void> => {
      // Whoever chooses one has pressed something for it.
      await key('Shift');
      win.send('qor:menu-action', { action });
      await settle(PAUSE);
    },
    pressCell: async (ref: string): Promise<void> => pressAt(await spotOf(ref)),
    /** The button goes down at the first place and up at the last. */
    drag: async (from: Spot, through: readonly Spot[], held?: () => Promise<void>): Promise<void> => {
      await mouse('move', from);
      await mouse('down', from);
      for (const spot of through) {
        await mouse('move', spot);
        await settle(PAUSE);
      }
      await held?.();
      await mouse('up', through.at(-1) ?? from);
      await settle(PAUSE);
    },
    /** The panel of changes shown, whether it was or not. Answers whether it had to be opened. */
    showChanges: async (): Promise<boolean> => {
      const isShown = () => js<boolean>('document.getElementById("changes").getBoundingClientRect().height > 0');
      if (await isShown()) return false;
      await press('#show-changes');
      await until(isShown, shown => shown);
      return true;
    },
    /** One change taken back through its own button in the list. */
    undoOne: (id: number | undefined): Promise<void> =>
      press(`#changes-list [data-action="undo-one"][data-id="${id}"]`),
  };
}
