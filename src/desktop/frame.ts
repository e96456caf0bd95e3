// The window's frame: its size, place and state, and the displays. The browser tells of none of them by itself, so they are
// asked for every second, and at each resize.

import type { Session } from './connection.ts';
import type { Display, Rectangle, WindowPlace } from './types.ts';

type State = 'normal' | 'minimized' | 'maximized' | 'fullscreen';

interface Bounds {
  readonly left: number;
  readonly top: number;
  readonly width: number;
  readonly height: number;
  readonly windowState: State;
}

interface Frame {
  displays(): readonly Display[];
  geometry(): Rectangle & { readonly maximized: boolean };
  isFullScreen(): boolean;
  /** Looks at the window and the displays now. */
  refresh(): Promise<void>;
  place(where: WindowPlace): Promise<void>;
  setSize(width: number, height: number): Promise<void>;
  setMaximized(on: boolean): Promise<void>;
  setFullScreen(on: boolean): Promise<void>;
  /** Un-minimises the window. */
  raise(): Promise<void>;
  stop(): void;
}

interface FrameOptions {
  readonly leastWidth: number;
  readonly leastHeight: number;
  readonly onPlace: () => void;
  readonly onFullScreen: (on: boolean) => void;
}

export async function makeFrame(
  browser: Session,
  page: Session,
  targetId: string,
  options: FrameOptions,
): Promise<Frame> {
  const { leastWidth, leastHeight } = options;
  let displays: readonly Display[] = [];
  let state: State = 'normal';
  /** The last rectangle seen while the window was neither maximised nor full screen. */
  let normal: Rectangle = { x: 0, y: 0, width: leastWidth, height: leastHeight };
  let maximized = false;

  const setBounds = async (bounds: Partial<Bounds>) => {
    const { windowId } = await browser.send('Browser.getWindowForTarget', { targetId });
    await browser.send('Browser.setWindowBounds', { windowId, bounds });
  };

  const refresh = async () => {
    const { bounds }: { bounds: Bounds } = await browser.send('Browser.getWindowForTarget', { targetId });
    displays = (await page.send('Emulation.getScreenInfos')).screenInfos.map(displayOf);
    const before = { state, normal, maximized };
    state = bounds.windowState;
    if (state === 'normal') {
      const { left: x, top: y, width, height } = bounds;
      if (x !== normal.x || y !== normal.y || width !== normal.width || height !== normal.height) {
        normal = { x, y, width, height };
      }
      // The browser knows no least size, so a smaller window is set back.
      if (width < leastWidth || height < leastHeight) {
        normal = { x, y, width: Math.max(width, leastWidth), height: Math.max(height, leastHeight) };
        await setBounds({ width: normal.width, height: normal.height });
      }
    }
    if (state === 'normal' || state === 'maximized') maximized = state === 'maximized';
    if (normal !== before.normal || maximized !== before.maximized) options.onPlace();
    if ((state === 'fullscreen') !== (before.state === 'fullscreen')) options.onFullScreen(state === 'fullscreen');
  };

  const setState = async (next: State) => {
    if (next === state) return;
    // A window that is minimised or full screen must be normal before it can be anything else.
    if (next !== 'normal' && (state === 'minimized' || state === 'fullscreen'))
      await setBounds({ windowState: 'normal' });
    await setBounds({ windowState: next });
    await refresh();
  };

  await refresh();
  // A window that has just gone answers no more; its end is told elsewhere.
  const timer = setInterval(() => void refresh().catch(() => {}), 1000);
  timer.unref();

  return {
    displays: () => displays,
    geometry: () => ({ ...normal, maximized }),
    isFullScreen: () => state === 'fullscreen',
    refresh,
    place: async where => {
      const rectangle = placed(where, displays);
      const same = (['x', 'y', 'width', 'height'] as const).every(side => rectangle[side] === normal[side]);
      if (!same && !(state === 'maximized' && where.maximized)) {
        if (state !== 'normal') await setBounds({ windowState: 'normal' });
        state = 'normal';
        await setBounds({ left: rectangle.x, top: rectangle.y, width: rectangle.width, height: rectangle.height });
      }
      normal = rectangle;
      await setState(where.maximized ? 'maximized' : 'normal');
    },
    setSize: async (width, height) => {
      await setState('normal');
      await setBounds({ width: Math.max(width, leastWidth), height: Math.max(height, leastHeight) });
      await refresh();
    },
    setMaximized: on => setState(on ? 'maximized' : 'normal'),
    setFullScreen: async on => {
      if (on === (state === 'fullscreen')) return;
      const before = maximized;
      await setState(on ? 'fullscreen' : 'normal');
      if (!on && before) await setState('maximized');
    },
    raise: async () => {
      if (state === 'minimized') await setState(maximized ? 'maximized' : 'normal');
    },
    stop: () => clearInterval(timer),
  };
}

interface ScreenInfo {
  readonly left: number;
  readonly top: number;
  readonly width: number;
  readonly height: number;
  readonly availLeft: number;
  readonly availTop: number;
  readonly availWidth: number;
  readonly availHeight: number;
  readonly devicePixelRatio: number;
  readonly isPrimary: boolean;
}

function displayOf(screen: ScreenInfo): Display {
  const { availLeft, availTop, availWidth, availHeight } = screen;
  return {
    bounds: { x: screen.left, y: screen.top, width: screen.width, height: screen.height },
    workArea: { x: availLeft, y: availTop, width: availWidth, height: availHeight },
    scale: screen.devicePixelRatio,
    primary: screen.isPrimary,
  };
}

/** A window without a place is centred on the primary display, and no larger than it. */
function placed(where: WindowPlace, displays: readonly Display[]): Rectangle {
  const { x, y, width, height } = where;
  if (x !== undefined && y !== undefined) return { x, y, width, height };
  const area = (displays.find(display => display.primary) ?? displays[0])?.workArea ?? { x: 0, y: 0, width, height };
  return {
    x: area.x + Math.max(0, Math.round((area.width - width) / 2)),
    y: area.y + Math.max(0, Math.round((area.height - height) / 2)),
    width,
    height,
  };
}
