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

/** `round` brings a position to whole device pixels, so that what is drawn at it is sharp. */
export function scrollAxis(round: (position: number) => number) {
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
    /** How far the part is scrolled, in sheet pixels. */
    position: () => position,
    /** Takes a new length of the sheet and of what shows of it; answers the spacer's length. */
    resize(length: number, visible: number): number {
      longest = Math.max(0, length - visible);
      const spacer = Math.min(length, LONGEST);
      farthest = Math.max(0, spacer - visible);
      position = held(position);
      return spacer;
    },
    /**
     * Scrolls to a position, held within the sheet; answers where the scrollbar is to stand for it. With the position it
     * has, that brings the scrollbar back in line once a scroll has come to rest.
     */
    moveTo(at: number): number {
      position = held(at);
      last = offsetOf(position);
      return last;
    },
    /** Hears where the scrollbar stands; answers whether the position changed. */
    heard(offset: number): boolean {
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
