/**
 * What a person would find wrong with how a part of the page stands in its window, told from boxes and colours. It is sent
 * to the page as text, so it stands on its own.
 */
export function amissIn(selector: string): readonly string[] {
  // Edges in window coordinates, as getBoundingClientRect gives them. Right and bottom are
  // positions, not sizes, so a right at or before the left means that nothing is there.
  type Rect = { readonly left: number; readonly top: number; readonly right: number; readonly bottom: number };
  const CONTROLS = 'button, input, select, textarea, a[href]';
  // A set, so that elements with the same name and the same complaint are told once.
  const found = new Set<string>();

  const isShown = (one: Element): boolean =>
    one.checkVisibility({ contentVisibilityAuto: true, visibilityProperty: true }) &&
    getComputedStyle(one).clipPath === 'none';
  // Looks at the element's own text nodes alone: where a button holds its words in a span, the
  // span has words and the button has none.
  const hasWords = (one: Element): boolean =>
    [...one.childNodes].some(node => node.nodeType === Node.TEXT_NODE && node.textContent!.trim() !== '');
  const nameOf = (one: Element): string => {
    const words = one.textContent!.trim().replace(/\s+/g, ' ').slice(0, 40);
    return `${one.id ? `#${one.id}` : [one.localName, ...one.classList].join('.')}${words && ` “${words}”`}`;
  };
  const say = (what: string, one: Element): unknown => found.add(`${nameOf(one)} ${what}`);

  // ---- Places ------------------------------------------------------------------------------------------------------

  const common = (a: Rect, b: Rect): Rect => ({
    left: Math.max(a.left, b.left),
    top: Math.max(a.top, b.top),
    right: Math.min(a.right, b.right),
    bottom: Math.min(a.bottom, b.bottom),
  });
  /** A pixel goes where boxes end between two. */
  const isWithin = (a: Rect, b: Rect): boolean =>
    a.left >= b.left - 1 && a.top >= b.top - 1 && a.right <= b.right + 1 && a.bottom <= b.bottom + 1;

  /** What can be seen of an element, and whether scrolling shows the rest. */
  function seenOf(one: Element): { readonly seen: Rect; readonly scrolls: boolean } {
    // Begins as the whole box and is cut down by one ancestor after another. Where nothing is left
    // the edges cross, which the caller reads as unseen.
    let seen: Rect = one.getBoundingClientRect();
    let scrolls = false;
    // The position asked for is that of the element reached, not its parent's: a fixed one is
    // placed by the window, so the climb ends there.
    for (let at = one; at.parentElement !== null && getComputedStyle(at).position !== 'fixed'; at = at.parentElement) {
      const { overflowX, overflowY } = getComputedStyle(at.parentElement);
      if (overflowX === 'visible' && overflowY === 'visible') continue;
      const within = common(seen, at.parentElement.getBoundingClientRect());
      // Compared before the cut is kept, so scrolling counts just where this ancestor hides
      // something. A box from 0 to 120 in a scrolling one from 0 to 100 is cut to 100; 120 is past
      // 101, so scrolls becomes true.
      if (!isWithin(seen, within)) scrolls ||= /auto|scroll/.test(overflowX + overflowY);
      seen = within;
    }
    return { seen, scrolls };
  }

  // ---- Colours -----------------------------------------------------------------------------------------------------

  const paint = document.createElement('canvas').getContext('2d', { willReadFrequently: true })!;
  paint.canvas.width = 1;
  paint.canvas.height = 1;

  // Paints the colours over each other on one pixel and gives the light of the result, from 0 for
  // black to 1 for white. The pixel keeps its paint between calls, so a see-through first colour
  // mixes with what the last call left.
  function lightAfter(...colours: readonly string[]): number {
    for (const colour of colours) {
      paint.fillStyle = colour;
      paint.fillRect(0, 0, 1, 1);
    }
    const [red, green, blue] = [...paint.getImageData(0, 0, 1, 1).data].map(part => {
      const share = part / 255;
      return share <= 0.04045 ? share / 12.92 : ((share + 0.055) / 1.055) ** 2.4;
    });
    return 0.2126 * red! + 0.7152 * green! + 0.0722 * blue!;
  }

  /** How much lighter an element's words are than what lies under them, or darker. */
  function contrastOf(one: Element): number {
    const layers = [getComputedStyle(one).backgroundColor];
    // Ancestors go in at the front, so the outermost background is painted first and the element's
    // own last.
    for (let at = one.parentElement; at !== null; at = at.parentElement) {
      layers.unshift(getComputedStyle(at).backgroundColor);
    }
    const ground = lightAfter('#fff', ...layers);
    // Must follow the ground: see-through words then mix with the ground that is still on the
    // pixel.
    const words = lightAfter(getComputedStyle(one).color);
    // White on black gives 1.05 / 0.05, which is 21; words in the colour of their ground give 1.
    return (Math.max(words, ground) + 0.05) / (Math.min(words, ground) + 0.05);
  }

  // ---- Looking -----------------------------------------------------------------------------------------------------

  const screen: Rect = { left: 0, top: 0, right: innerWidth, bottom: innerHeight };
  const all = [...document.querySelectorAll(`:is(${selector}), :is(${selector}) *`)]
    .filter(one => isShown(one) && one.closest('#grid, #preview-stage, svg') === null)
    .filter(one => one.matches(CONTROLS) || hasWords(one));
  const controls: (readonly [control: HTMLElement, seen: Rect])[] = [];
  for (const one of all as HTMLElement[]) {
    const { seen, scrolls } = seenOf(one);
    const box = one.getBoundingClientRect();
    if (!scrolls && !isWithin(box, common(seen, screen))) say('is cut off', one);
    // What is scrolled wholly out of its box is judged no further, and does not join the controls
    // compared below.
    if (seen.right <= seen.left || seen.bottom <= seen.top) continue;
    const { overflowX, textOverflow } = getComputedStyle(one);
    const isOwn = one.matches('button') || !/visible|auto|scroll/.test(overflowX);
    // A text longer than its box can be walked through; one that ends in dots shows whole when it is pointed at.
    if (
      isOwn &&
      !one.matches('input, select') &&
      textOverflow !== 'ellipsis' &&
      one.scrollWidth > one.clientWidth + 1
    ) {
      say('has no room for its words', one);
    }
    const isRead = hasWords(one) || one.matches('select, textarea, input:not([type="checkbox"])');
    if (isRead && one.closest(':disabled, [aria-disabled="true"]') === null && contrastOf(one) < 4.5) {
      say(`is faint: ${contrastOf(one).toFixed(1)} to 1`, one);
    }
    if (one.matches(CONTROLS)) controls.push([one, seen]);
  }

  // A pair is met once, the earlier in the document first, so it is enough to ask whether the
  // first contains the second.
  for (const [at, [one, place]] of controls.entries()) {
    for (const [other, beside] of controls.slice(at + 1)) {
      const both = common(place, beside);
      // A width below zero is a gap: boxes from 0 to 50 and from 60 to 100 give 50 - 60 = -10, so
      // they stand side by side.
      const [width, height] = [both.right - both.left, both.bottom - both.top];
      if (width > 1 && height > 1 && !one.contains(other)) say(`lies over ${nameOf(other)}`, one);
      const isRow = one.parentElement === other.parentElement && width <= 0 && height > 4;
      const isAlike =
        isRow && [one, other].every(control => control.matches('.btn, select, input:not([type="checkbox"])'));
      if (isAlike && one.offsetHeight !== other.offsetHeight) say(`is not as high as ${nameOf(other)}`, one);
    }
  }

  const held = document.activeElement!;
  // Unlike above, scrolling is no excuse here: the control that has the keyboard must itself be in
  // sight.
  if (held.matches(CONTROLS) && !isWithin(held.getBoundingClientRect(), common(seenOf(held).seen, screen))) {
    say('has the keyboard out of sight', held);
  }
  return [...found];
}
