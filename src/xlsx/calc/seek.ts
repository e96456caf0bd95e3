/**
 * Goal seek: the figure one cell must hold for a formula to come to a figure asked for.
 *
 * Secant steps lead from the figure there is; once two tries lie on either side of the goal, they are narrowed until no
 * double lies between them. So wherever some figure brings the formula to the goal exactly, that figure is found.
 */

/** What the formula comes to at a figure; null where that is no number. */
export type Try = (x: number) => number | null;

export type SeekAnswer =
  | { readonly ok: true; readonly x: number; readonly already?: undefined }
  /** The formula comes to the goal as things stand. */
  | { readonly ok: true; readonly already: true }
  /** It does not come to a number as things stand, or does not change with the figure. */
  | { readonly ok: false; readonly kind: 'start' | 'flat' }
  | { readonly ok: false; readonly kind?: undefined; readonly best?: { readonly y: number } };

/** The most figures one search tries. */
export const TRIES = 400;

/** How near counts as found, as in Excel. */
const NEAR = 0.001;

type Point = { readonly x: number; readonly y: number };

export function seek(attempt: Try, goal: number, start: number): SeekAnswer {
  const search = new Search(attempt, goal);
  const first = search.at(start);
  if (first === null) return { ok: false, kind: 'start' };
  if (first.y === goal) return { ok: true, already: true };

  const second = otherAnswer(search, first);
  if (second === 'flat') return { ok: false, kind: 'flat' };
  if (second !== null) {
    secants(search, first, second);
    if (narrowed(search)) return search.answer();
    // Steps may have come near from one side only, or led away.
    widened(search, search.best, 1e-15, 8);
    if (!search.found) widened(search, first, 0.125, 1.5);
    narrowed(search);
  }
  return search.answer();
}

/** The tries that came to a number, and the nearest of them. */
class Search {
  readonly points: Point[] = [];
  readonly #attempt: Try;
  readonly #goal: number;
  #left = TRIES;
  #best: Point | null = null;

  constructor(attempt: Try, goal: number) {
    this.#attempt = attempt;
    this.#goal = goal;
  }

  /** Nothing more is to be tried. */
  get over(): boolean {
    return this.#left === 0 || this.#best?.y === this.#goal;
  }

  /** Asked only after a try that came to a number. */
  get best(): Point {
    return this.#best!;
  }

  /** For a large goal 0.001 may lie below the last digit it has. */
  get found(): boolean {
    return this.#best !== null && Math.abs(this.off(this.#best)) <= Math.max(NEAR, lastDigit(this.#goal));
  }

  /** How far above the goal. */
  off({ y }: Point): number {
    return y - this.#goal;
  }

  /** The goal lies between them. */
  between(a: Point, b: Point): boolean {
    return Math.sign(this.off(a)) !== Math.sign(this.off(b));
  }

  at(x: number): Point | null {
    if (this.#left === 0 || !Number.isFinite(x)) return null;
    this.#left--;
    const y = this.#attempt(x);
    if (y === null || !Number.isFinite(y)) return null;
    const point = { x, y };
    this.points.push(point);
    if (this.#best === null || Math.abs(this.off(point)) < Math.abs(this.off(this.#best))) this.#best = point;
    return point;
  }

  answer(): SeekAnswer {
    const { best } = this;
    if (!this.found) return { ok: false, best: { y: best.y } };
    // 100 is a better answer than 100.00000000000001 where it is as near, and where a curve only touches the goal no two
    // tries lie on either side of it: the round figure beside the nearest try may be the one.
    let found = best;
    for (const digits of [15, 12, 9]) {
      if (digits < 15 && this.off(found) === 0) break;
      const neat = this.at(Number(best.x.toPrecision(digits)));
      if (neat !== null && Math.abs(this.off(neat)) <= Math.abs(this.off(found))) found = neat;
    }
    return { ok: true, x: found.x };
  }
}

/** What the last of fifteen significant digits is worth. */
function lastDigit(goal: number): number {
  return goal === 0 ? 0 : 10 ** (Math.floor(Math.log10(Math.abs(goal))) - 14);
}

/**
 * A second figure at which the formula comes to another answer: near the first, then farther and farther off. "flat" when
 * it comes to the same everywhere, null when it comes to no number anywhere else.
 */
function otherAnswer(search: Search, first: Point): Point | 'flat' | null {
  const size = Math.abs(first.x) || 1;
  let same = false;
  for (let step = size / 100; step <= size * 1e9; step *= 10) {
    for (const x of [first.x + step, first.x - step]) {
      const point = search.at(x);
      if (point !== null && point.y !== first.y) return point;
      same ||= point !== null;
    }
  }
  return same ? 'flat' : null;
}

/** How many secant steps are taken before the search widens instead. */
const SECANTS = 60;

/** Steps to where the line through the last two tries meets the goal, until two tries lie on either side of it. */
function secants(search: Search, first: Point, second: Point): void {
  let [before, last] = [first, second];
  for (let steps = 0; steps < SECANTS && !search.over && !search.between(before, last); steps++) {
    let step = (-search.off(last) * (last.x - before.x)) / (last.y - before.y);
    let next = search.at(last.x + step);
    // Where the formula comes to no number, a part of the step may do.
    for (let halves = 0; next === null && Number.isFinite(step) && halves < 20; halves++) {
      step /= 2;
      next = search.at(last.x + step);
    }
    if (next === null || next.x === last.x || next.y === last.y) return;
    [before, last] = [last, next];
  }
}

/** Looks on both sides of a figure, ever farther, for a try on the other side of the goal. */
function widened(search: Search, from: Point, start: number, growth: number): void {
  const size = Math.abs(from.x) || 1;
  const end = start < 1e-9 ? size : 1e18;
  for (let step = size * start; !search.over && step < end; step *= growth) {
    for (const x of [from.x - step, from.x + step]) {
      const point = search.at(x);
      if (point !== null && search.between(point, from)) return;
    }
  }
}

/**
 * Narrows pairs of neighbouring tries that have the goal between them, the nearest pair first; answers whether one closed
 * on the goal. One may close on a jump over it, and the tries made on the way there show another that does not.
 */
function narrowed(search: Search): boolean {
  const closed = new Set<Point>();
  for (;;) {
    const points = search.points.toSorted((a, b) => a.x - b.x);
    let pair: readonly [Point, Point] | null = null;
    let nearest = Number.POSITIVE_INFINITY;
    for (let i = 1; i < points.length; i++) {
      const [a, b] = [points[i - 1]!, points[i]!];
      const off = Math.abs(search.off(a)) + Math.abs(search.off(b));
      if (off >= nearest || closed.has(b) || !search.between(a, b)) continue;
      nearest = off;
      pair = [a, b];
    }
    if (pair === null) return false;
    closed.add(pair[1]);
    closed.add(closeOn(search, ...pair));
    if (search.found || search.over) return true;
  }
}

/** A pair that takes more tries than this closes on 0, where doubles lie closer and closer. */
const MOST_NARROWED = 150;

/** False position and halving in turn, until the two ends are neighbouring doubles; answers the upper one. */
function closeOn(search: Search, lower: Point, upper: Point): Point {
  let [a, b] = [lower, upper];
  for (let tries = 0; tries < MOST_NARROWED && !search.over; tries++) {
    const middle = a.x + (b.x - a.x) / 2;
    if (middle <= a.x || middle >= b.x) break;
    const line = a.x - (search.off(a) * (b.x - a.x)) / (b.y - a.y);
    const x = tries % 2 === 0 && line > a.x && line < b.x ? line : middle;
    const point = search.at(x) ?? (x === middle ? null : search.at(middle));
    if (point === null) break;
    if (search.between(a, point)) b = point;
    else a = point;
  }
  return b;
}
