// Where the main window was, kept in a small file of its own: it is needed before anything else opens, worthless if lost, and
// never a reason not to start. A kept place is checked against the displays of today.

import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { DesktopWindow, Rectangle, WindowPlace } from '../desktop/types.ts';

export const FILE = 'window.json';
export const MIN_WIDTH = 760;
export const MIN_HEIGHT = 520;
export const DEFAULTS: WindowPlace = { width: 1280, height: 860, maximized: true };

/** About a title bar's worth: enough to take hold of a window by. */
const VISIBLE = { across: 120, down: 60 };
const QUIET_TIME = 400;

const isFiniteNumber = (value: unknown): value is number => typeof value === 'number' && Number.isFinite(value);

/** The record kept in a folder, cleaned; the defaults when there is none to use. */
export function load(dir: string): WindowPlace {
  let kept: unknown;
  try {
    kept = JSON.parse(readFileSync(join(dir, FILE), 'utf8'));
  } catch {
    return { ...DEFAULTS };
  }
  if (typeof kept !== 'object' || kept === null || Array.isArray(kept)) return { ...DEFAULTS };
  const { x, y, width, height, maximized } = kept as Record<string, unknown>;
  return {
    ...(isFiniteNumber(x) ? { x: Math.round(x) } : {}),
    ...(isFiniteNumber(y) ? { y: Math.round(y) } : {}),
    width: isFiniteNumber(width) ? Math.max(Math.round(width), MIN_WIDTH) : DEFAULTS.width,
    height: isFiniteNumber(height) ? Math.max(Math.round(height), MIN_HEIGHT) : DEFAULTS.height,
    maximized: maximized === true,
  };
}

/** Answers whether it was written; a place that is not kept is never worth a word. */
export function save(dir: string, record: Rectangle & { readonly maximized: boolean }): boolean {
  const { x, y, width, height, maximized } = record;
  try {
    writeFileSync(join(dir, FILE), JSON.stringify({ x, y, width, height, maximized }));
    return true;
  } catch {
    return false;
  }
}

/** How far a rectangle lies in a work area, across and down; below 0 beside it. */
const shared = (a: Rectangle, b: Rectangle): readonly [across: number, down: number] => [
  Math.min(a.x + a.width, b.x + b.width) - Math.max(a.x, b.x),
  Math.min(a.y + a.height, b.y + b.height) - Math.max(a.y, b.y),
];

/** Whether enough of a rectangle lies in one of the displays' work areas. */
export function usable(rectangle: Partial<Rectangle> | null, workAreas: readonly Rectangle[] | null): boolean {
  const { x, y, width, height } = rectangle ?? {};
  if (!isFiniteNumber(x) || !isFiniteNumber(y) || !isFiniteNumber(width) || !isFiniteNumber(height)) return false;
  if (width < MIN_WIDTH || height < MIN_HEIGHT) return false;
  return (workAreas ?? []).some(area => {
    const [across, down] = shared({ x, y, width, height }, area);
    return across >= VISIBLE.across && down >= VISIBLE.down;
  });
}

/** A window brought whole into a work area, as far as it may be made smaller. */
function within({ x, y, width, height }: Rectangle, area: Rectangle): Rectangle {
  const along = (at: number, length: number, start: number, room: number, least: number) => {
    const size = Math.max(least, Math.min(length, room));
    return [Math.max(start, Math.min(at, start + room - size)), size] as const;
  };
  const [left, wide] = along(x, width, area.x, area.width, MIN_WIDTH);
  const [top, high] = along(y, height, area.y, area.height, MIN_HEIGHT);
  return { x: left, y: top, width: wide, height: high };
}

/**
 * Where the window opens: at the kept place if it can be used, else centred. The displays may be smaller than those it was
 * placed on: it comes back whole on the one that has most of it.
 */
export function opening(kept: WindowPlace | null, workAreas: readonly Rectangle[] | null): WindowPlace {
  const record = kept ?? DEFAULTS;
  const width = Math.max(record.width || DEFAULTS.width, MIN_WIDTH);
  const height = Math.max(record.height || DEFAULTS.height, MIN_HEIGHT);
  const { x, y } = record;
  if (x !== undefined && y !== undefined && usable({ x, y, width, height }, workAreas)) {
    const place = { x, y, width, height };
    const sharedWith = (area: Rectangle): number => {
      const [across, down] = shared(place, area);
      return Math.max(0, across) * Math.max(0, down);
    };
    const [most] = (workAreas ?? []).toSorted((a, b) => sharedWith(b) - sharedWith(a));
    return { ...within(place, most!), maximized: record.maximized === true };
  }
  return { width, height, maximized: record.maximized !== false };
}

/** Keeps the window's place as it changes, once it has come to rest; answers the function that writes it at once. */
export function track(
  window: Pick<DesktopWindow, 'on' | 'geometry'>,
  dir: string,
  { debounceMs = QUIET_TIME }: { readonly debounceMs?: number } = {},
): () => void {
  let pending: NodeJS.Timeout | undefined;
  const record = () => {
    clearTimeout(pending);
    save(dir, window.geometry());
  };
  window.on('place', () => {
    clearTimeout(pending);
    pending = setTimeout(record, debounceMs);
  });
  window.on('closed', record);
  return record;
}
