/** The line of sheet tabs: however many sheets, one line that scrolls, with its arrows exactly when tabs are out of sight. */
import { MIN_WIDTH } from '../../winstate.ts';
import { corpusPath, openAndDraw, openCorpus } from '../corpus.ts';
import { handsOn, until } from '../hands.ts';
import type { Spot } from '../probes/index.ts';
import { READ_TAB_LINE, type TabBox, type TabLineReading } from '../probes/tabs.ts';
import type { FamilyKit } from '../types.ts';

/** The tabs need the arrows exactly when they run over their line. */
const isTrue = ({ steps, scrollWidth, clientWidth }: TabLineReading): boolean =>
  (steps !== null) === scrollWidth - clientWidth > 1;

const isIn = (line: TabBox | null, box: TabBox | null | undefined): boolean =>
  line !== null && !!box && box.left >= line.left - 0.5 && box.right <= line.right + 0.5;

const middle = ({ left, right, top, bottom }: TabBox): Spot => ({ x: (left + right) / 2, y: (top + bottom) / 2 });

export async function tabsLive(kit: FamilyKit): Promise<void> {
  const { win, js, say, shot, step } = kit;
  const { seen, menu, key, mouse, press, pressAt, choose } = handsOn(kit);
  const reads = seen<TabLineReading>(READ_TAB_LINE);
  const focusGrid = (): Promise<void> => js(`void document.getElementById('grid').focus()`);
  const isAt = (left: number, start: number | undefined): boolean => Math.abs(left - (start ?? 1e9)) <= 1;
  const line = (now: TabLineReading): string =>
    `${now.scrollLeft} of ${now.scrollWidth} in ${now.clientWidth}; arrows ${now.steps ? 'shown' : 'away'}`;
  /** The keys go one after another, each once its sheet is shown. */
  const go = async (key_: 'PageDown' | 'PageUp', to: number): Promise<TabLineReading> => {
    await focusGrid();
    const way = key_ === 'PageDown' ? 1 : -1;
    for (let at = (await js<TabLineReading>(READ_TAB_LINE)).sheet; at !== to; at += way) {
      await key(key_, { ctrl: true });
      await until(() => js<boolean>(`__calvora.sheet === ${at + way} && __calvora.sheetView !== null`));
    }
    return reads(({ sheet, shown, line: room }) => sheet === to && isIn(room, shown?.box));
  };

  // ---- 33 sheets ----

  await openCorpus(kit, 'tabs', 'many.xlsx', 'sum');
  let now = await reads(({ count, steps }) => count === 33 && steps !== null);
  await step(1, async () => {
    say(now.count === 33 && now.tops.length === 1, '⭐ 33 sheets sit on ONE line of tabs, not two', now.tops.join());
    const height = (now.foot?.bottom ?? 0) - (now.foot?.top ?? 0);
    say(height > 0 && height < 1.6 * now.tabHeight, 'and the foot is one tab tall', `${height}; ${now.tabHeight}`);
    say(
      now.scrollWidth > now.clientWidth && now.steps !== null && now.steps.right <= (now.line?.left ?? 0),
      'they do not all fit, so the arrows show, before them',
      line(now),
    );
    say(now.backOff === true && now.onOff === false, 'at the start, back does nothing (and looks it); on can move');
    say(
      now.add !== null && now.add.left >= (now.line?.right ?? 1e9) && now.add.right <= (now.foot?.right ?? 0),
      'the + is in sight, just after the line',
      `${now.add?.left}; ${now.line?.right}`,
    );
    await shot('tabs-many');
  });
  await step(2, async () => {
    await focusGrid();
    await press('#tabs-on');
    now = await reads(({ scrollLeft, starts }) => isAt(scrollLeft, starts[1]));
    say(isAt(now.scrollLeft, now.starts[1]), '⭐ the on arrow moves the line one tab on', line(now));
    say(now.focus === 'grid' && now.sheet === 0, 'the grid keeps the keys, and the sheet shown stays', now.focus);
    await press('#tabs-on');
    now = await reads(({ scrollLeft, starts }) => isAt(scrollLeft, starts[2]));
    say(
      isAt(now.scrollLeft, now.starts[2]) && now.backOff === false,
      'again: two tabs on, and back can move now',
      line(now),
    );
    await press('#tabs-back');
    now = await reads(({ scrollLeft, starts }) => isAt(scrollLeft, starts[1]));
    say(isAt(now.scrollLeft, now.starts[1]), 'back moves it one tab back', line(now));
  });
  await step(3, async () => {
    const before = now.scrollLeft;
    const spot = middle(now.line!);
    await mouse('move', spot);
    await mouse('wheel', spot, { deltaY: 120 });
    now = await reads(({ scrollLeft }) => scrollLeft !== before);
    say(now.scrollLeft > before, '⭐ the wheel over the tabs moves them sideways', `${before} to ${now.scrollLeft}`);
  });
  await step(4, async () => {
    now = await go('PageDown', 32);
    say(
      now.shown?.name === 'sorted-own' && isIn(now.line, now.shown.box),
      '⭐ Ctrl+PageDown to the last sheet: its tab brought into sight',
      now.shown?.name,
    );
    say(now.onOff === true && now.backOff === false, 'at the end, on does nothing and back can move', line(now));
    say(
      now.add !== null && now.add.left >= (now.line?.right ?? 1e9) - 0.5 && now.add.right <= (now.foot?.right ?? 0),
      'the + still in sight after the line',
    );
    await shot('tabs-end');
  });
  await step(5, async () => {
    const spot = middle(now.shown!.box!);
    await pressAt(spot);
    await pressAt(spot, { clicks: 2 });
    now = await reads(({ rename }) => rename !== null);
    say(
      isIn(now.line, now.rename) && now.focus === 'tab-rename',
      'a double-click on it: the name to edit, in sight, in the line',
      now.focus,
    );
    await key('Escape');
    now = await reads(({ rename }) => rename === null);
    say(
      now.rename === null && now.shown?.name === 'sorted-own' && isIn(now.line, now.shown.box),
      'Escape keeps the name, and the tab stays in sight',
      now.shown?.name,
    );
  });
  await step(6, async () => {
    const tab = now.shown!.box!;
    await pressAt(middle(tab), { button: 'right' });
    const box = await until(
      () =>
        js<TabBox | null>(`(() => {
          const menu = document.getElementById('tab-menu');
          const { left, right, top, bottom } = menu.getBoundingClientRect();
          return menu.hidden || right <= left ? null : { left, right, top, bottom };
        })()`),
      shown => shown !== null,
    );
    say(
      box !== null && box.bottom <= tab.top + 1 && box.right >= tab.left && box.left <= tab.right,
      'a right-click on it: its own menu, over its tab',
      JSON.stringify(box),
    );
    await js(`void document.getElementById('grid').dispatchEvent(new MouseEvent('mousedown', { bubbles: true }))`);
  });
  await step(7, async () => {
    await pressAt(middle(now.add!));
    now = await reads(
      reading => reading.count === 34 && reading.sheet === 33 && isIn(reading.line, reading.shown?.box),
    );
    say(
      now.count === 34 && now.sheet === 33 && isIn(now.line, now.shown?.box) && now.tops.length === 1,
      '⭐ the + adds a sheet after the last: shown, in sight, on the same line',
      `${now.count}; ${now.shown?.name}`,
    );
    await menu('undo');
    now = await reads(reading => reading.count === 33 && isIn(reading.line, reading.shown?.box));
    say(
      now.count === 33 && isIn(now.line, now.shown?.box),
      'Undo takes it away, and the tab shown is in sight',
      now.shown?.name,
    );
  });
  await step(8, async () => {
    await go('PageUp', 0);
    now = await reads(({ sheet, scrollLeft }) => sheet === 0 && scrollLeft === 0);
    say(
      now.sheet === 0 && now.scrollLeft === 0 && now.backOff === true,
      'Ctrl+PageUp back to the first: the line back at its start',
      line(now),
    );
  });
  await step(9, async () => {
    await choose('F20');
    await key('=');
    await reads(({ typing }) => typing?.text === '=');
    await press('#tabs-on');
    now = await reads(({ scrollLeft }) => scrollLeft > 0);
    say(
      now.typing?.text === '=' && now.scrollLeft > 0,
      '⭐ typing a formula, the arrows move the tabs and the formula is kept',
      `${now.typing?.text}; ${now.scrollLeft}`,
    );
    await key('Escape');
    await reads(({ typing }) => typing === null);
  });

  // ---- Few sheets, and a narrow window ----

  await step(10, async () => {
    await openAndDraw(kit, corpusPath('sheets.xlsx'));
    now = await reads(({ count }) => count === 3);
    say(now.count === 3 && now.steps === null && isTrue(now), 'three sheets fit: no arrows', line(now));
    const room = (now.add?.left ?? -1) - (now.line?.right ?? 0);
    say(room >= 0 && room <= 8, 'and the + right after the last tab, as Excel has it', room);
  });
  await step(11, async () => {
    const { width, height } = await js<{ width: number; height: number }>(
      '({ width: outerWidth, height: outerHeight })',
    );
    await win.setSize(MIN_WIDTH, height);
    now = await reads(({ nav }) => (nav?.right ?? 1e9) < MIN_WIDTH);
    say(
      now.steps === null && isTrue(now),
      'narrowed to the smallest window, three sheets still fit: still no arrows',
      line(now),
    );
    await openCorpus(kit, 'tabs', 'some.xlsx', 'nothing');
    now = await reads(({ count, steps }) => count === 17 && steps !== null);
    say(
      now.count === 17 && now.steps !== null && isTrue(now) && now.tops.length === 1,
      '⭐ 17 sheets in the narrow window: one line, and the arrows',
      line(now),
    );
    await shot('tabs-narrow');
    await win.setSize(width, height);
    now = await reads(reading => (reading.nav?.right ?? 0) > MIN_WIDTH && isTrue(reading));
    say(isTrue(now), 'widened again: the arrows there only if the 17 still do not fit', line(now));
    await choose('B2', 'B11');
    now = await reads(reading => reading.totalsShown && isTrue(reading));
    say(now.totalsShown && isTrue(now), 'with the totals shown beside them as well', line(now));
  });
}
