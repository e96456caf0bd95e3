/**
 * A sheet can be far longer than the tallest box a browser can scroll. So the scrolling box holds a spacer of at most
 * `LONGEST`, and where its scrollbar stands is mapped to a place on the sheet: one to one near both ends, closer together
 * between them. A wheel or a trackpad moves the sheet by what it moves the scrollbar, wherever it stands; only a dragged
 * scrollbar goes by the map.
 */

/** In CSS pixels; scroll offsets stay exact to half a pixel up to here. */
const LONGEST = 8_000_000;
const ENDS = 1_000_000;
/** A step of the scrollbar longer than this is a drag of it: a pixel of a drag moves it by thousands. */
const DRAG = 2_500;

type ScrollAxis = {
  /** How far the part is scrolled, in sheet pixels. */
  readonly position: () => number;
  /** Takes a new length of the sheet and of what shows of it; answers the spacer's length. */
  readonly resize: (length: number, visible: number) => number;
  /**
   * Scrolls to a position, held within the sheet; answers where the scrollbar is to stand for it. With the position it
   * has, that brings the scrollbar back in line once a scroll has come to rest.
   */
  readonly moveTo: (position: number) => number;
  /** Hears where the scrollbar stands; answers whether the position changed. */
  readonly heard: (offset: number) => boolean;
};

/** `round` brings a position to whole device pixels, so that what is drawn at it is sharp. */
export function scrollAxis(round: (position: number) => number): ScrollAxis {
  let position = 0;
  let last = 0;
  let longest = 0;
  let farthest = 0;

  const mapped = (): boolean => longest > farthest + 0.5;
  const slope = (): number => (longest - 2 * ENDS) / (farthest - 2 * ENDS);
  const offsetOf = (at: number): number => {
    if (!mapped() || at <= ENDS) return at;
    if (at >= longest - ENDS) return farthest - (longest - at);
    return ENDS + (at - ENDS) / slope();
  };
  const positionOf = (offset: number): number => {
    if (!mapped() || offset <= ENDS) return offset;
    if (offset >= farthest - ENDS) return longest - (farthest - offset);
    return ENDS + (offset - ENDS) * slope();
  };
  const held = (at: number): number => round(Math.max(0, Math.min(longest, at)));

  return {
    position: () => position,
    resize(length, visible) {
      longest = Math.max(0, length - visible);
      const spacer = Math.min(length, LONGEST);
      farthest = Math.max(0, spacer - visible);
      position = held(position);
      return spacer;
    },
    moveTo(at) {
      position = held(at);
      last = offsetOf(position);
      return last;
    },
    heard(offset) {
      const step = offset - last;
      const before = position;
      if (mapped()) {
        if (Math.abs(step) < 1) return false;
        position = held(Math.abs(step) > DRAG ? positionOf(offset) : position + step);
      } else {
        position = held(offset);
      }
      last = offset;
      return position !== before;
    },
  };
}
