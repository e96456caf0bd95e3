/**
 * The page's line drawings, each in a box of 24 by 24. `icon` (elements.ts) strokes them in the colour of the text they
 * stand in: 1.75 wide, ends and corners round. Shapes keep 3 units from the edge and 4 between parallel lines, so that
 * they stay clear at 16 pixels.
 */
type DrawingPart = {
  /**
   * Four kinds are enough here because corners, arcs and bent lines are all written as a `path`.
   * The type links `tag` with no particular names in `attrs`, so a `circle` given `x` and `y`
   * would compile and be drawn round the origin. The helpers below keep the two in step, which is
   * a reason to build parts with them and not by hand.
   */
  readonly tag: 'path' | 'rect' | 'circle' | 'line';
  /**
   * The values are strings, as SVG attributes are text, so the helpers turn their numbers into
   * words first. Nothing may change them once made, because parts are shared: the objects in
   * `PAPER` serve `filePage` and, spread into another list, `report` too. An attribute altered for
   * one drawing would turn up in the other.
   */
  readonly attrs: Readonly<Record<string, string>>;
};

/**
 * Gives one part for each string, always as a list, while `rect` and `circle` give a single part.
 * That is why a drawing made of paths alone is `path(...)`, and a mixed one spreads it:
 * `[rect(...), ...path(...)]`. A small `m` at the start of a string counts from the origin, so `m6
 * 6 12 12` runs from 6,6 to 18,18. Joined onto the end of another string it would count from where
 * that one stopped, and the line would land elsewhere.
 */
const path = (...lines: readonly string[]): readonly DrawingPart[] =>
  lines.map(d => ({ tag: 'path' as const, attrs: { d } }));

/**
 * `x` and `y` are the top left corner, not the middle: `rect(3, 5, 18, 14)` reaches from 3 to 21
 * across and from 5 to 19 down. Only `rx` is set, since SVG takes the same radius for the other
 * direction where `ry` is missing. Corners are rounded by 2 unless a fifth number says otherwise,
 * as the narrow boxes do with 1.
 */
const rect = (x: number, y: number, width: number, height: number, rx = 2): DrawingPart => ({
  tag: 'rect',
  attrs: { x: `${x}`, y: `${y}`, width: `${width}`, height: `${height}`, rx: `${rx}` },
});

/**
 * Takes the middle and the radius, unlike `rect`, which starts from a corner. `circle(12, 12, 9)`
 * therefore reaches from 3 to 21 both ways, just to the margin of 3. The stroke lies half on
 * either side of that line, so at a width of 1.75 the ink goes 0.875 further out.
 */
const circle = (cx: number, cy: number, r: number): DrawingPart => ({
  tag: 'circle',
  attrs: { cx: `${cx}`, cy: `${cy}`, r: `${r}` },
});

/** A sheet of paper with its corner folded: what several drawings stand on. */
const PAPER = path('M14 3H7a2 2 0 0 0-2 2v14a2 2 0 0 0 2 2h10a2 2 0 0 0 2-2V8z', 'M14 3v5h5');
/** A zero among the places behind a point, its left edge there. */
const zero = (x: number): string => `M${x + 2.25} 4a2.25 3.5 0 0 1 0 7 2.25 3.5 0 0 1 0-7z`;
/**
 * Kept as a string, where `PAPER` is a finished list, so that it can be handed to `path` together
 * with the tick or the slash that stands over it. It starts at 7,18, and the small `a` goes by -.6
 * and -7.95 to 6.4,10.05. The capital `A` then names its end outright, 17,9.6. The last arc comes
 * down to 17,18 and `z` draws the flat base back to the start. Moving the cloud means changing the
 * absolute numbers only.
 */
const CLOUD = 'M7 18a4 4 0 0 1-.6-7.95A5.5 5.5 0 0 1 17 9.6 4.2 4.2 0 0 1 17 18z';

/**
 * A name that is not here gives `undefined`, and so does one like `constructor`, which a plain
 * object would answer with something inherited. The keys are typed as plain strings, so the
 * compiler does not catch a misspelt name at the place that asks for it. Written as an object
 * first, the table does have a name used twice refused by the compiler, where a list of pairs
 * would quietly keep the last. Lines such as `M12 17v.01` are a hundredth of a unit long: their
 * round ends make a dot of them, as wide as the stroke.
 */
export const DRAWINGS: ReadonlyMap<string, readonly DrawingPart[]> = new Map(
  Object.entries({
    inbox: path('M3 13h5l1.5 3h5L16 13h5', 'M6 5h12l3 8v4a2 2 0 0 1-2 2H5a2 2 0 0 1-2-2v-4z'),
    mail: [rect(3, 5, 18, 14), ...path('m3.5 7 8.5 6 8.5-6')],
    send: path('M21 3 10.5 13.5', 'm21 3-6.5 18-4-7.5L3 9.5z'),
    reply: path('m9 6-6 5.5L9 17', 'M3 11.5h11a7 7 0 0 1 7 7'),
    replyAll: path('m7 6-5 5.5L7 17', 'm12 6-5 5.5 5 5.5', 'M7 11.5h8a6.5 6.5 0 0 1 6.5 6.5'),
    forward: path('m15 6 6 5.5-6 5.5', 'M21 11.5H10a7 7 0 0 0-7 7'),
    archive: [rect(3, 4, 18, 5, 1), ...path('M5 9v9a2 2 0 0 0 2 2h10a2 2 0 0 0 2-2V9', 'M10 13h4')],
    trash: path('M4 7h16', 'M9 7V4h6v3', 'm6 7 1 13h10l1-13', 'M10 11v5', 'M14 11v5'),
    attachment: path('m20 11-8.5 8.5a5 5 0 0 1-7-7L13 4a3.3 3.3 0 0 1 4.7 4.7l-8.5 8.5a1.7 1.7 0 0 1-2.4-2.4l7.7-7.7'),
    draft: path(
      'M14 3H7a2 2 0 0 0-2 2v14a2 2 0 0 0 2 2h4',
      'M14 3v5h5v2',
      'M14 3l5 5',
      'm14 20 .6-2.8L19.5 12l2.3 2.2-5 5.2z',
    ),
    filePage: PAPER,
    gridSheet: [rect(3, 4, 18, 16), ...path('M3 9h18', 'M9 9v11', 'M3 14.5h18')],
    monitor: [rect(3, 4, 18, 12), ...path('M12 16v4', 'M8 20h8')],
    search: [circle(10.5, 10.5, 6.5), ...path('m15.5 15.5 5 5')],
    plus: path('M12 5v14', 'M5 12h14'),
    close: path('m6 6 12 12', 'M18 6 6 18'),
    check: path('m5 12.5 4.5 4.5L19 7'),
    refresh: path('M20 12a8 8 0 1 1-2.4-5.7L20 8.5', 'M20 4v4.5h-4.5'),
    undo: path('M8 5 4 9l4 4', 'M4 9h10a5.5 5.5 0 0 1 0 11h-4'),
    star: path('m12 3.5 2.6 5.4 5.9.8-4.3 4.1 1 5.9L12 16.9l-5.2 2.8 1-5.9-4.3-4.1 5.9-.8z'),
    warning: path('M12 4 2.8 19.5h18.4z', 'M12 10v4', 'M12 17v.01'),
    link: path(
      'M10 14a4.2 4.2 0 0 0 6 0l3.5-3.5a4.2 4.2 0 0 0-6-6L12 6',
      'M14 10a4.2 4.2 0 0 0-6 0l-3.5 3.5a4.2 4.2 0 0 0 6 6L12 18',
    ),
    handRaised: path(
      'M7 13V6.5a1.5 1.5 0 0 1 3 0V11',
      'M10 11V4.5a1.5 1.5 0 0 1 3 0V11',
      'M13 11V5.5a1.5 1.5 0 0 1 3 0V12',
      'M16 12V8.5a1.5 1.5 0 0 1 3 0V15a6 6 0 0 1-6 6h-1a6 6 0 0 1-4.7-2.3L4 14.5a1.6 1.6 0 0 1 2.4-2L7 13',
    ),
    hourglass: path('M6 3h12', 'M6 21h12', 'M7 3v3.5L12 12l5-5.5V3', 'M7 21v-3.5l5-5.5 5 5.5V21'),
    mute: path('M11 5 6.5 9H3v6h3.5L11 19z', 'm15.5 9.5 5 5', 'm20.5 9.5-5 5'),
    settings: [...path('M4 7h9', 'M17 7h3', 'M4 17h3', 'M11 17h9'), circle(15, 7, 2), circle(9, 17, 2)],
    folder: path('M3 7a2 2 0 0 1 2-2h4l2.5 2.5H19a2 2 0 0 1 2 2V17a2 2 0 0 1-2 2H5a2 2 0 0 1-2-2z'),
    user: [circle(12, 8, 4), ...path('M4.5 20a7.5 7.5 0 0 1 15 0')],
    calendar: [rect(3, 5, 18, 15), ...path('M3 10h18', 'M8 3v4', 'M16 3v4')],
    chevronDown: path('m6 9 6 6 6-6'),
    funnel: path('M4 5h16l-6 7.5V19l-4-2v-4.5z'),
    chevronRight: path('m9 6 6 6-6 6'),
    chevronLeft: path('m15 6-6 6 6 6'),
    cloudOk: path(CLOUD, 'm9.5 13.5 1.8 1.8 3.2-3.3'),
    cloudOff: path(CLOUD, 'm4 4 16 16'),
    clock: [circle(12, 12, 9), ...path('M12 7v5l3.5 2')],
    alert: [circle(12, 12, 9), ...path('M12 7.5v5', 'M12 16v.01')],
    info: [circle(12, 12, 9), ...path('M12 11v5.5', 'M12 7.75v.01')],
    help: [circle(12, 12, 9), ...path('M9.5 9.3a2.6 2.6 0 1 1 3.7 2.4c-.8.4-1.2.9-1.2 1.8', 'M12 16.5v.01')],
    lock: [rect(5, 11, 14, 9), ...path('M8 11V8a4 4 0 0 1 8 0v3')],
    shield: path('M12 3 5 5.5V11c0 4.5 2.8 8 7 10 4.2-2 7-5.5 7-10V5.5z'),
    listBullet: path('M9 6h11', 'M9 12h11', 'M9 18h11', 'M4.5 6v.01', 'M4.5 12v.01', 'M4.5 18v.01'),
    listNumber: path(
      'M10 6h10',
      'M10 12h10',
      'M10 18h10',
      'M4 4.5 5.5 4v4',
      'M4 14.3c.3-.9 2.4-1 2.4.4 0 1-2.4 1.9-2.4 3.3h2.5',
    ),
    quote: path('M10 7H6a2 2 0 0 0-2 2v4h5v-1c0 2.5-1 4-3.5 5', 'M20 7h-4a2 2 0 0 0-2 2v4h5v-1c0 2.5-1 4-3.5 5'),
    code: path('m8 7-5 5 5 5', 'm16 7 5 5-5 5'),
    eraser: path(
      'm8.5 19-4.9-4.9a2 2 0 0 1 0-2.8l7.7-7.7a2 2 0 0 1 2.8 0l5 5a2 2 0 0 1 0 2.8L11.5 19z',
      'm7.5 7.5 7.7 7.7',
      'M8.5 19H20',
    ),
    open: path('M3 18V7a2 2 0 0 1 2-2h4l2.5 2.5H18a2 2 0 0 1 2 2V11', 'm3 18 3-7h16l-3 8H5a2 2 0 0 1-2-1z'),
    save: path('M5 3h11l5 5v11a2 2 0 0 1-2 2H5a2 2 0 0 1-2-2V5a2 2 0 0 1 2-2z', 'M7 3v5h8V3', 'M7 21v-7h10v7'),
    redo: path('m16 5 4 4-4 4', 'M20 9H10a5.5 5.5 0 0 0 0 11h4'),
    bold: path('M7 4.5h6a3.7 3.7 0 0 1 0 7.5H7z', 'M7 12h7a3.75 3.75 0 0 1 0 7.5H7z'),
    italic: path('M10 4.5h7', 'M7 19.5h7', 'm14 4.5-4 15'),
    underline: path('M7 4v7a5 5 0 0 0 10 0V4', 'M6 20h12'),
    heading: path('M6 4.5v15', 'M18 4.5v15', 'M6 12h12'),
    table: [rect(3, 5, 18, 14), ...path('M3 10h18', 'M12 10v9')],
    image: [rect(3, 4, 18, 16), circle(8.5, 9.5, 1.75), ...path('m3.5 18 5-5 3.5 3.5 4-4.5 4.5 5')],
    print: [
      ...path('M7 9V3h10v6', 'M7 17H5a2 2 0 0 1-2-2v-4a2 2 0 0 1 2-2h14a2 2 0 0 1 2 2v4a2 2 0 0 1-2 2h-2'),
      rect(7, 14, 10, 7, 1),
    ],
    pin: path('M9 3h6', 'M10 3v6l-3.5 4.5h11L14 9V3', 'M12 13.5V21'),
    layout: [rect(3, 4, 18, 16), ...path('M9 4v16', 'M9 11h12')],
    text: path('M5 7V4.5h14V7', 'M12 4.5v15', 'M9 19.5h6'),
    pen: path('m4 20 1-4L16.5 4.5a2 2 0 0 1 2.8 0l.2.2a2 2 0 0 1 0 2.8L8 19z', 'm14.5 6.5 3 3'),
    expand: path('M14 4h6v6', 'm20 4-7 7', 'M10 20H4v-6', 'm4 20 7-7'),
    shrink: path('M20 10h-6V4', 'm14 10 6-6', 'M4 14h6v6', 'm10 14-6 6'),
    highlighter: path('m9 14.5-3 3H3.5', 'M9 14.5 8 10l8-6.5 4.5 4.5-6.5 8z', 'M13 20.5h7.5'),
    note: path('M5 4h14a1 1 0 0 1 1 1v10l-5 5H5a1 1 0 0 1-1-1V5a1 1 0 0 1 1-1z', 'M20 15h-5v5', 'M8 9h8', 'M8 13h4'),
    copy: [rect(8, 8, 12, 12), ...path('M16 8V6a2 2 0 0 0-2-2H6a2 2 0 0 0-2 2v8a2 2 0 0 0 2 2h2')],
    report: [...PAPER, ...path('M9 17v-3', 'M12 17v-6', 'M15 17v-1.5')],
    strikethrough: path(
      'M4 12h16',
      'M16.5 7.5C15.8 5.5 14 4.5 12 4.5c-2.5 0-4.5 1.3-4.5 3.5 0 1.8 1.5 3 4.5 4',
      'M7.5 16c.6 2.2 2.4 3.5 4.7 3.5 2.7 0 4.6-1.4 4.6-3.6 0-.8-.2-1.4-.6-2',
    ),
    superscript: path('m4 9 8 10', 'M12 9 4 19', 'M16 5.6c.4-1.9 4-1.9 4 .2 0 1.6-4 2.7-4 4.7h4.2'),
    subscript: path('m4 5 8 10', 'M12 5 4 15', 'M16 15.1c.4-1.9 4-1.9 4 .2 0 1.6-4 2.7-4 4.7h4.2'),
    cut: [circle(6.5, 18, 2.75), circle(17.5, 18, 2.75), ...path('M8.3 15.9 16.5 4', 'M15.7 15.9 7.5 4')],
    paste: [rect(5, 5, 14, 16), ...path('M9 7V3.5h6V7z')],
    alignLeft: path('M4 6h16', 'M4 10h10', 'M4 14h16', 'M4 18h10'),
    alignCentre: path('M4 6h16', 'M7 10h10', 'M4 14h16', 'M7 18h10'),
    alignRight: path('M4 6h16', 'M10 10h10', 'M4 14h16', 'M10 18h10'),
    wrapText: path('M4 6h16', 'M4 12h13a3 3 0 0 1 0 6h-4.5', 'm14.5 15.5-2.5 2.5 2.5 2.5', 'M4 18h4.5'),
    indentMore: path('M4 6h16', 'M12 10h8', 'M12 14h8', 'M4 18h16', 'm4.5 9.5 3 2.5-3 2.5'),
    indentLess: path('M4 6h16', 'M12 10h8', 'M12 14h8', 'M4 18h16', 'm7.5 9.5-3 2.5 3 2.5'),
    cellLines: [rect(4, 4, 16, 16, 1), ...path('M12 4v16', 'M4 12h16')],
    // These two leave room for a bar of their colour.
    textColour: path('m7 14.5 5-11.5 5 11.5', 'M8.7 10.5h6.6'),
    fillColour: path(
      'm10 2.5 7.5 7.5-5.1 5.1a1.4 1.4 0 0 1-2 0l-5-5a1.4 1.4 0 0 1 0-2L9 4.5',
      'M5.2 10h12.3',
      'M20.5 12.3c1 1.5 1 2.7 0 2.7s-1-1.2 0-2.7z',
    ),
    placesMore: path('M3.5 10.9v.1', zero(6.5), zero(14), 'M5 17.5h14', 'm16 14.5 3 3-3 3'),
    placesFewer: path('M7 10.9v.1', zero(10.5), 'M5 17.5h14', 'm8 14.5-3 3 3 3'),
    columnWidth: path('M4 5v14', 'M20 5v14', 'M7.5 12h9', 'm10 9.5-2.5 2.5 2.5 2.5', 'm14 9.5 2.5 2.5-2.5 2.5'),
    paintRoller: [rect(4, 3.5, 13, 5, 1), rect(10, 15, 3.5, 6, 1), ...path('M17 6h3v5.5h-8.250V15')],
    rowsAbove: [rect(4, 13, 16, 7, 1), ...path('M12 13v7', 'M12 3.5v6', 'M9 6.5h6')],
    rowsDelete: [rect(4, 13, 16, 7, 1), ...path('M12 13v7', 'm9.8 4.3 4.4 4.4', 'm14.2 4.3-4.4 4.4')],
    columnsLeft: [rect(13, 4, 7, 16, 1), ...path('M13 12h7', 'M6.5 9v6', 'M3.5 12h6')],
    columnsDelete: [rect(13, 4, 7, 16, 1), ...path('M13 12h7', 'm4.3 9.8 4.4 4.4', 'm8.7 9.8-4.4 4.4')],
    rowsHide: path('M4 12h16', 'm9 4.5 3 3 3-3', 'm9 19.5 3-3 3 3'),
    rowsShow: path('M4 10h16', 'M4 14h16', 'm9 6.5 3-3 3 3', 'm9 17.5 3 3 3-3'),
    columnsHide: path('M12 4v16', 'm4.5 9 3 3-3 3', 'm19.5 9-3 3 3 3'),
    columnsShow: path('M10 4v16', 'M14 4v16', 'm6.5 9-3 3 3 3', 'm17.5 9 3 3-3 3'),
    sortAz: path('m4 10.5 3-7 3 7', 'M5 8.3h4', 'M4.5 14h5l-5 6.5h5', 'M17 4v16', 'm13.5 16.5 3.5 3.5 3.5-3.5'),
    sortZa: path('M4.5 3.5h5l-5 6.5h5', 'm4 20.5 3-7 3 7', 'M5 18.3h4', 'M17 4v16', 'm13.5 16.5 3.5 3.5 3.5-3.5'),
    funnelClear: path('M19 9.2V5H4l6 7.5V19l3 1.5', 'm15.5 14 5 5', 'm20.5 14-5 5'),
    sum: path('M18 7V4H6l6.5 8L6 20h12v-3'),
    zoomIn: [circle(10.5, 10.5, 6.5), ...path('m15.5 15.5 5 5', 'M7.8 10.5h5.4', 'M10.5 7.8v5.4')],
    zoomOut: [circle(10.5, 10.5, 6.5), ...path('m15.5 15.5 5 5', 'M7.8 10.5h5.4')],
  } satisfies Readonly<Record<string, readonly DrawingPart[]>>),
);
