/** What the walks over things on a sheet read of the page. The rules are those of index.ts. */
import { probe } from './index.ts';

/**
 * Filled in by `boxOf` of COMMON, which gives window coordinates and rounds each number by itself,
 * so left plus width can be a pixel away from the true right edge.
 */
type DrawnBox = { readonly left: number; readonly top: number; readonly width: number; readonly height: number };

export type ThingsReading = {
  /**
   * Each is the sheet's name, a colon and the change's own words, in the order the hook keeps
   * them.
   */
  readonly changes: readonly string[];
  readonly things: readonly (DrawnBox & {
    /**
     * The attribute as written on the thing's first path, not the colour the page computes. Null
     * when there is no path, as well as when the path lacks the attribute.
     */
    readonly fill: string | null;
    readonly stroke: string | null;
    readonly words: string | null;
    /**
     * Computed by the page from the element around the words, as is `align`, so both are null when
     * the thing has no text part.
     */
    readonly colour: string | null;
    readonly align: string | null;
    readonly picture: boolean;
    /**
     * The computed `pointer-events`: with "none" a press goes through the thing to what lies
     * beneath.
     */
    readonly events: string;
  })[];
  /**
   * Null when no frame is drawn; otherwise its box, with the number of handles found inside it.
   */
  readonly frame: (DrawnBox & { readonly handles: number }) | null;
  readonly name: string;
  readonly window: {
    readonly head: string;
    readonly what: string;
    readonly words: string;
    readonly keep: string;
  } | null;
  /**
   * In the fixed order words, colour, remove. The opacity is read beside the disabled state so
   * that a walk can tell whether a button that is off also looks it.
   */
  readonly tools: readonly { readonly off: boolean; readonly opacity: number }[];
  readonly note: string;
};

/**
 * Pasted at the head of several scripts, whose own code must not declare `boxOf`, `changes`,
 * `name` or `window` again beside it. From there on `window` means the reading of the words
 * window, or null, and no longer the browser's global. All of it runs even where a script uses
 * only a part, so `cellbar-ref` must be on the page.
 */
const COMMON = `
  const boxOf = element => {
    const { left, top, width, height } = element.getBoundingClientRect();
    return { left: Math.round(left), top: Math.round(top), width: Math.round(width), height: Math.round(height) };
  };
  const changes = (hook?.changes ?? []).map(c => c.sheetName + ': ' + c.what);
  const name = $('cellbar-ref').value;
  const window = !shown('worder') ? null : {
    head: text('worder-head'),
    what: text('worder-what'),
    words: $('worder-words').value,
    keep: text('worder-keep'),
  };
`;

/**
 * Takes only direct children of the objects layer, in page order. A chart that also has the
 * `g-thing` class therefore appears here as well as in READ_CHARTS.
 */
export const READ_THINGS = probe(`${COMMON}
  const frame = grid.querySelector('.g-thing-frame');
  const things = all('.g-objects > .g-thing', grid).map(thing => {
    const path = thing.querySelector('path');
    const words = thing.querySelector('.g-shape-text');
    const look = words && style(words.parentElement);
    return {
      ...boxOf(thing),
      fill: path?.getAttribute('fill') ?? null,
      stroke: path?.getAttribute('stroke') ?? null,
      words: words?.textContent ?? null,
      colour: look?.color ?? null,
      align: look?.textAlign ?? null,
      picture: thing.querySelector('img') !== null,
      events: style(thing).pointerEvents,
    };
  });
  return {
    changes,
    things,
    frame: frame && { ...boxOf(frame), handles: all('.g-thing-handle', frame).length },
    name,
    window,
    tools: ['words', 'colour', 'remove'].map(tool => {
      const button = $('rb-thing-' + tool);
      return { off: button.disabled, opacity: Number(style(button).opacity) };
    }),
    note: note(),
  };
`);

export type ChartsReading = Pick<ThingsReading, 'changes' | 'name' | 'window' | 'note'> & {
  readonly charts: readonly (DrawnBox & {
    /**
     * Whether the chart also has the class of a thing; one without it is missing from the reading
     * of READ_THINGS.
     */
    readonly thing: boolean;
    /** Everything written on it, piece by piece. */
    readonly words: string;
    /**
     * Says only that the chart holds an svg, not that there is anything in it.
     */
    readonly drawn: boolean;
  })[];
  /** The middle of what the window shows of the sheet. */
  readonly middle: { readonly x: number; readonly y: number };
  /**
   * The menu's items whose action begins with "chart-", read whether or not the menu is open.
   */
  readonly menu: readonly string[];
};

/**
 * The middle is reckoned from `clientWidth` and `clientHeight`, which leave out the scroll bars: a
 * scroller at 100 with 600 clear pixels gives an x of 400. The selector passes over the lead
 * scroller, so the point belongs to the other one.
 */
export const READ_CHARTS = probe(`${COMMON}
  const scroll = grid.querySelector('.g-scroll:not(.g-lead-scroll)');
  const box = scroll.getBoundingClientRect();
  return {
    changes,
    name,
    window,
    note: note(),
    charts: all('.g-objects > .g-chart', grid).map(chart => ({
      ...boxOf(chart),
      thing: chart.classList.contains('g-thing'),
      words: all('text', chart).map(piece => piece.textContent).join('|'),
      drawn: chart.querySelector('svg') !== null,
    })),
    middle: { x: box.left + scroll.clientWidth / 2, y: box.top + scroll.clientHeight / 2 },
    menu: all('[data-action^="chart-"]', $('fmt-menu')).map(item => item.textContent),
  };
`);

export type CharactersReading = {
  readonly shown: boolean;
  readonly what: string;
  readonly said: string;
  /**
   * How many characters the list offers, counted by their `data-char` attribute.
   */
  readonly characters: number;
  /** What is being typed, and where the caret stands in it; null while nothing is. */
  readonly typed: string | null;
  /**
   * Read from the editor even when it is hidden, so it means something only while `typed` is not
   * null.
   */
  readonly caret: number;
  readonly bar: string;
};

export const READ_CHARACTERS = probe(`
  const editor = $('cell-editor');
  return {
    shown: shown('chars'),
    what: text('chars-what'),
    said: said('chars-said'),
    characters: all('[data-char]', $('chars-list')).length,
    typed: shown('cell-editor') ? editor.value : null,
    caret: editor.selectionStart,
    bar: text('cellbar-text'),
  };
`);

export type TickReading = {
  readonly changes: readonly string[];
  readonly bar: string;
  /** The tick boxes drawn, by their cells. */
  readonly boxes: {
    /**
     * Keyed by cell, so if one cell were drawn with two tick boxes, the later in page order would
     * stand.
     */
    readonly [ref: string]: {
      readonly ticked: boolean;
      readonly width: number;
      /** How far its middle is from the cell's, across. */
      readonly off: number;
      /**
       * The text drawn for the same cell, or empty when there is none.
       */
      readonly words: string;
      /**
       * The middle of the tick box in window coordinates, unrounded.
       */
      readonly x: number;
      readonly y: number;
    };
  };
};

/**
 * The distance off centre has no sign. For a cell at 100 that is 80 wide and a tick at 130 that is
 * 16 wide, the tick's middle is 138, the cell's is 140, and `off` is 2.
 */
export const READ_TICKS = probe(`${COMMON}
  const boxes = all('.g-tickbox', grid).map(tick => {
    const cell = tick.closest('.g-cell');
    const [box, own] = [cell.getBoundingClientRect(), tick.getBoundingClientRect()];
    const [x, y] = [own.left + own.width / 2, own.top + own.height / 2];
    const off = Math.abs(x - box.left - box.width / 2);
    const { ref } = cell.dataset;
    return [ref, { ticked: tick.classList.contains('g-ticked'), width: own.width, off, words: drawn()[ref] ?? '', x, y }];
  });
  return { changes, bar: text('cellbar-text'), boxes: Object.fromEntries(boxes) };
`);

/** What a cell of the main pane draws besides its text. */
export const readCellChart = (ref: string): string =>
  probe(`
  const at = '[data-ref="' + CSS.escape(${JSON.stringify(ref)}) + '"]';
  const cell = grid.querySelector('.g-main .g-cell' + at);
  if (cell === null) return null;
  const box = cell.getBoundingClientRect();
  const part = name => cell.querySelector(name)?.getBoundingClientRect() ?? null;
  const [room, bar, axis, icon] = ['.g-bar-room', '.g-bar', '.g-bar-axis', '.g-icon'].map(part);
  const within = (inner, outer) => inner && { left: inner.left - outer.left, width: inner.width };
  const spark = cell.querySelector('.g-spark');
  const count = tag => all(tag, spark).length;
  const painted = element => (element.getAttribute('fill') ?? '') + (element.getAttribute('stroke') ?? '');
  return {
    cell: { w: box.width, h: box.height },
    room: within(room, box),
    bar: bar && { ...within(bar, room), image: style(cell.querySelector('.g-bar')).backgroundImage },
    axis: within(axis, room),
    icon: icon && { width: icon.width, colours: all('*', cell.querySelector('.g-icon')).map(painted).join(' ') },
    spark: spark && { lines: count('polyline'), columns: count('rect'), marks: count('circle'), axis: count('line') },
    text: grid.querySelector('.g-main .g-txt' + at)?.textContent ?? '',
  };
`);

/**
 * Two measures stand side by side. The offset numbers give the layout place and size, which
 * neither scrolling nor a transform changes, while `shownLeft` is what is seen, counted from the
 * left of A1 in the main pane; with A1 not drawn it is counted from the window's edge. A picture
 * is loaded only if it also has a natural width, since a browser calls a broken image complete
 * too.
 */
export const READ_OBJECTS = probe(`
  const corner = grid.querySelector('.g-main .g-cell[data-ref="A1"]')?.getBoundingClientRect().left ?? 0;
  const placed = element => ({
    left: element.offsetLeft,
    top: element.offsetTop,
    width: element.offsetWidth,
    height: element.offsetHeight,
    shownLeft: element.getBoundingClientRect().left - corner,
  });
  return {
    pictures: all('.g-pic', grid).map(picture => {
      const image = picture.querySelector('img');
      const loaded = image !== null && image.complete && image.naturalWidth > 0;
      return { ...placed(picture), transform: picture.style.transform, alt: image?.alt ?? null, loaded };
    }),
    charts: all('.g-chart', grid).map(chart => {
      const drawing = chart.querySelector('svg');
      const texts = all('text', chart).map(words => words.textContent);
      return { ...placed(chart), label: chart.getAttribute('aria-label'), parts: drawing?.childNodes.length ?? 0, texts };
    }),
    outlines: all('.g-held', grid).map(held => held.textContent),
  };
`);
