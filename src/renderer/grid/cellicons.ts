/**
 * The icons of icon sets: our own drawings in a 16 by 16 box, in the colours Excel prints its icons in. Shapes are data;
 * `draw` makes a picture of them for one cell.
 */

type Attributes = Readonly<Record<string, string | number>>;
/**
 * One SVG element as data: its tag and the attributes set on it. An icon is a list of these, and
 * later ones are painted over earlier ones.
 */
type Shape = readonly [tag: string, attributes: Attributes];

/** Fill and darker edge. */
const COLOURS = {
  red: ['#D65532', '#9E381C'],
  yellow: ['#EAC282', '#A4802B'],
  green: ['#68A490', '#326F5B'],
  grey: ['#808080', '#646262'],
  black: ['#505050', '#303030'],
  light: ['#B1B1B1', '#878787'],
  pink: ['#EDB2A3', '#C49284'],
  red2: ['#D86344', '#B14629'],
  blue: ['#4A7DB1', '#335F8C'],
  off: ['#B3B3B3', '#727272'],
  gold: ['#EAC282', '#A4802B'],
  pole: ['#727272', '#727272'],
  // Symbols by themselves are a shade lighter than those in their circles.
  plainRed: ['#D86344', '#D86344'],
  plainYellow: ['#EDC87E', '#EDC87E'],
  plainGreen: ['#76A797', '#76A797'],
} as const;
type Colour = keyof typeof COLOURS;

const fillOf = (colour: Colour): string => COLOURS[colour][0];
/**
 * The edge is painted half inside and half outside the outline, so a shape reaches width / 2
 * further than its numbers say, and must leave that much free in the 16 by 16 box.
 */
const edged = (colour: Colour, width = 0.6): Attributes => ({
  fill: fillOf(colour),
  stroke: COLOURS[colour][1],
  'stroke-width': width,
});

/**
 * The path points up; `turn` rotates it clockwise in degrees about the centre of the box. So 0 is
 * up, 45 up and to the right, 90 right, 135 down and to the right, and 180 down.
 */
const arrow = (colour: Colour, turn: number): Shape[] => [
  [
    'path',
    {
      d: 'M8 1.2L14.6 8L10.4 8L10.4 14.8L5.6 14.8L5.6 8L1.4 8Z',
      ...edged(colour),
      'stroke-linejoin': 'round',
      transform: `rotate(${turn} 8 8)`,
    },
  ],
];
const ball = (colour: Colour): Shape[] => [['circle', { cx: 8, cy: 8, r: 6.6, ...edged(colour) }]];
/**
 * The dark housing comes first, or it would cover the light.
 */
const lamp = (colour: Colour): Shape[] => [
  ['rect', { x: 1, y: 1, width: 14, height: 14, rx: 3.5, fill: fillOf('black') }],
  ['circle', { cx: 8, cy: 8, r: 5, fill: fillOf(colour) }],
];
const flag = (colour: Colour): Shape[] => [
  [
    'line',
    { x1: 3.6, y1: 1.6, x2: 3.6, y2: 14.8, stroke: fillOf('pole'), 'stroke-width': 1.4, 'stroke-linecap': 'round' },
  ],
  ['path', { d: 'M4.3 2L13.8 5.2L4.3 8.6Z', ...edged(colour, 0.5) }],
];
/**
 * A square of side 9.4 around the centre, turned by 45 degrees. Half its diagonal is about 6.65,
 * so its corners come to about 1.35 and 14.65 and stay inside the box.
 */
const diamond = (colour: Colour): Shape[] => [
  ['rect', { x: 3.3, y: 3.3, width: 9.4, height: 9.4, ...edged(colour), transform: 'rotate(45 8 8)' }],
];
const triangle = (colour: Colour): Shape[] => [
  ['path', { d: 'M8 1.8L14.8 14L1.2 14Z', ...edged(colour), 'stroke-linejoin': 'round' }],
];

type Mark = 'cross' | 'bang' | 'tick';
/**
 * `colour` is a CSS colour here, not a key of `COLOURS`, because the white used on circles isn't
 * in that table.
 */
function mark(kind: Mark, colour: string, width: number): Shape[] {
  const pen = {
    fill: 'none',
    stroke: colour,
    'stroke-width': width,
    'stroke-linecap': 'round',
    'stroke-linejoin': 'round',
  };
  if (kind === 'cross') return [['path', { d: 'M5 5L11 11M11 5L5 11', ...pen }]];
  if (kind === 'tick') return [['path', { d: 'M4.2 8.4L7 11.2L12 5', ...pen }]];
  // What is left is the bang. Its dot is a filled circle, as the pen has no fill, and with a
  // radius of half the line's width it is as wide as the stroke above it: 0.95 for a width of 1.9.
  return [
    ['path', { d: 'M8 3.8L8 9.2', ...pen }],
    ['circle', { cx: 8, cy: 12, r: width / 2, fill: colour }],
  ];
}
/**
 * The mark must follow the ball in the list to be seen on it.
 */
const circled = (colour: Colour, kind: Mark): Shape[] => [...ball(colour), ...mark(kind, '#FFFFFF', 1.9)];
/**
 * With no circle around it the mark takes the colour itself and a thicker line, 2.8 instead of
 * 1.9.
 */
const bare = (colour: Colour, kind: Mark): Shape[] => mark(kind, fillOf(colour), 2.8);

/**
 * Four bars, of which the first `lit` are blue; 0 leaves all of them off.
 */
const bars = (lit: number): Shape[] =>
  [0, 1, 2, 3].map(k => {
    // The heights are 4, 7.2, 10.4 and 13.6. Taking each from 14.6 gives the top, so all bars
    // stand on the same foot and the tallest begins at 1.
    const height = 4 + 3.2 * k;
    const fill = fillOf(k < lit ? 'blue' : 'off');
    return ['rect', { x: 1.4 + 3.55 * k, y: 14.6 - height, width: 2.6, height, fill }];
  });

/**
 * `count` is the number of dark quarters, a whole number from 0 to 4, filled clockwise from the
 * top.
 */
function quarters(count: number): Shape[] {
  const ink = fillOf('black');
  const ring: Shape = ['circle', { cx: 8, cy: 8, r: 6.4, fill: '#FFFFFF', stroke: ink, 'stroke-width': 1.1 }];
  if (count === 0) return [ring];
  // A full turn can't be drawn as one arc: it would end where it starts, and SVG leaves such an
  // arc out. A filled circle takes its place.
  if (count === 4) return [ring, ['circle', { cx: 8, cy: 8, r: 6.4, fill: ink }]];
  // The angle is measured from the top, which is why sine gives x and cosine is taken from y. One
  // quarter ends at (14.40, 8.00), two at (8.00, 14.40) and three at (1.60, 8.00).
  const angle = (count * Math.PI) / 2;
  const x = (8 + 6.4 * Math.sin(angle)).toFixed(2);
  const y = (8 - 6.4 * Math.cos(angle)).toFixed(2);
  // From the centre to the top, along the arc and back. The flag before the sweep picks the longer
  // arc, needed only for three quarters; with 0 there, the path would take the short way round.
  return [ring, ['path', { d: `M8 8L8 1.6A6.4 6.4 0 ${count === 3 ? 1 : 0} 1 ${x} ${y}Z`, fill: ink }]];
}

const STAR = 'M8 1.2L10.1 5.6L14.9 6.2L11.4 9.5L12.3 14.3L8 12L3.7 14.3L4.6 9.5L1.1 6.2L5.9 5.6Z';
/**
 * The left half of `STAR`: the same points from the top to the lower left and round, closed by a
 * straight line down the middle. A change to one path needs the same change in the other, or the
 * half no longer fits its outline.
 */
const HALF_STAR = 'M8 1.2L8 12L3.7 14.3L4.6 9.5L1.1 6.2L5.9 5.6Z';
function star(fill: 'empty' | 'half' | 'full'): Shape[] {
  if (fill === 'full') return [['path', { d: STAR, ...edged('gold'), 'stroke-linejoin': 'round' }]];
  // The empty star lies under the half one too, so that its right side still shows as an outline.
  const outline: Shape = [
    'path',
    { d: STAR, fill: '#FFFFFF', stroke: fillOf('pole'), 'stroke-width': 0.8, 'stroke-linejoin': 'round' },
  ];
  return fill === 'half' ? [outline, ['path', { d: HALF_STAR, fill: fillOf('gold') }]] : [outline];
}

function tri(way: 'up' | 'side' | 'down'): Shape[] {
  if (way === 'up') return [['path', { d: 'M8 3L14 12.6L2 12.6Z', ...edged('green') }]];
  if (way === 'down') return [['path', { d: 'M8 13L14 3.4L2 3.4Z', ...edged('red') }]];
  // The middle icon is a flat bar, not a triangle on its side.
  return [['rect', { x: 2.4, y: 6.4, width: 11.2, height: 3.2, ...edged('yellow') }]];
}

/**
 * The order in which boxes light up: the upper row from left to right, then the lower. `boxes(1)`
 * has only the upper left one in blue.
 */
const CORNERS = [
  [1.5, 1.5],
  [8.5, 1.5],
  [1.5, 8.5],
  [8.5, 8.5],
] as const;
const boxes = (lit: number): Shape[] =>
  CORNERS.map(([x, y], k) => ['rect', { x, y, width: 6, height: 6, fill: fillOf(k < lit ? 'blue' : 'off') }]);

/** Each set's icons from the one the lowest values get to the highest's. */
const SETS: ReadonlyMap<string, readonly (readonly Shape[])[]> = new Map([
  ['3Arrows', [arrow('red', 180), arrow('yellow', 90), arrow('green', 0)]],
  ['3ArrowsGray', [arrow('grey', 180), arrow('grey', 90), arrow('grey', 0)]],
  ['3Flags', [flag('red'), flag('yellow'), flag('green')]],
  ['3TrafficLights1', [ball('red'), ball('yellow'), ball('green')]],
  ['3TrafficLights2', [lamp('red'), lamp('yellow'), lamp('green')]],
  ['3Signs', [diamond('red'), triangle('yellow'), ball('green')]],
  ['3Symbols', [circled('red', 'cross'), circled('yellow', 'bang'), circled('green', 'tick')]],
  ['3Symbols2', [bare('plainRed', 'cross'), bare('plainYellow', 'bang'), bare('plainGreen', 'tick')]],
  ['4Arrows', [arrow('red', 180), arrow('yellow', 135), arrow('yellow', 45), arrow('green', 0)]],
  ['4ArrowsGray', [arrow('grey', 180), arrow('grey', 135), arrow('grey', 45), arrow('grey', 0)]],
  ['4RedToBlack', [ball('black'), ball('light'), ball('pink'), ball('red2')]],
  ['4Rating', [bars(1), bars(2), bars(3), bars(4)]],
  ['4TrafficLights', [ball('black'), ball('red'), ball('yellow'), ball('green')]],
  ['5Arrows', [arrow('red', 180), arrow('yellow', 135), arrow('yellow', 90), arrow('yellow', 45), arrow('green', 0)]],
  ['5ArrowsGray', [arrow('grey', 180), arrow('grey', 135), arrow('grey', 90), arrow('grey', 45), arrow('grey', 0)]],
  ['5Rating', [bars(0), bars(1), bars(2), bars(3), bars(4)]],
  ['5Quarters', [quarters(0), quarters(1), quarters(2), quarters(3), quarters(4)]],
  ['3Stars', [star('empty'), star('half'), star('full')]],
  ['3Triangles', [tri('down'), tri('side'), tri('up')]],
  ['5Boxes', [boxes(0), boxes(1), boxes(2), boxes(3), boxes(4)]],
]);

/** The shapes of a set's icon, or null where it has none there. */
export const shapesOf = (set: string, index: number): readonly Shape[] | null => SETS.get(set)?.[index] ?? null;

/**
 * Elements of a picture must be made in this namespace; made as plain HTML elements, they would
 * not be drawn as shapes.
 */
const SVG = 'http://www.w3.org/2000/svg';
/**
 * One finished picture for each icon drawn so far, kept as long as the module lives. These are
 * patterns to copy and are not handed out themselves.
 */
const made = new Map<string, SVGSVGElement>();

/** A new picture of an icon, hidden from screen readers; null where the set has no such icon. */
export function draw(set: string, index: number): SVGSVGElement | null {
  const key = `${set}:${index}`;
  let icon = made.get(key);
  if (icon === undefined) {
    const shapes = shapesOf(set, index);
    // Returns before anything is stored, so `made` only holds icons that exist.
    if (shapes === null) return null;
    icon = document.createElementNS(SVG, 'svg');
    icon.setAttribute('viewBox', '0 0 16 16');
    icon.setAttribute('aria-hidden', 'true');
    for (const [tag, attributes] of shapes) {
      const shape = document.createElementNS(SVG, tag);
      for (const [name, value] of Object.entries(attributes)) shape.setAttribute(name, String(value));
      icon.append(shape);
    }
    made.set(key, icon);
  }
  // A node can stand in only one place, so handing out the stored one would move it from cell to
  // cell. The copy is deep, since the shapes are its children.
  return icon.cloneNode(true) as SVGSVGElement;
}
