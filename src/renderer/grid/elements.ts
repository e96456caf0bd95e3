/**
 * The elements a grid is made of, and their places: four panes over one scrolling box, headings and outline margins
 * beside them, a split's own scrollbars and bars. Styles are set by property only; the page's policy allows no others.
 */
import type { GridClass } from '../../bridge/names.ts';
import { type Geometry, headSize } from './geometry.ts';
import { scrollAxis } from './scroll.ts';
import type { Box, GridState } from './types.ts';

/** A new element with a list of classes. */
export function el<Tag extends keyof HTMLElementTagNameMap>(tag: Tag, cls: GridClass | (string & {}) = '') {
  const element = document.createElement(tag);
  if (cls !== '') element.className = cls;
  return element;
}

const SVG = 'http://www.w3.org/2000/svg';

/** A new vector item; an attribute of null or undefined is left out. */
export function svg<Tag extends keyof SVGElementTagNameMap>(
  tag: Tag,
  attributes: Readonly<Record<string, string | number | null | undefined>> = {},
): SVGElementTagNameMap[Tag] {
  const item = document.createElementNS(SVG, tag);
  for (const [name, value] of Object.entries(attributes)) {
    if (value !== null && value !== undefined) item.setAttribute(name, String(value));
  }
  return item;
}

/**
 * Gives an element these children and leaves those it has already where they are: a picture that is taken out and put
 * back is laid out again, and loses the press it was under.
 */
export function fill(parent: Element, children: readonly Element[]): void {
  const wanted = new Set(children);
  for (const child of [...parent.children]) if (!wanted.has(child)) child.remove();
  let next = parent.firstElementChild;
  for (const child of children) {
    if (child === next) next = next.nextElementSibling;
    else parent.insertBefore(child, next);
  }
}

export const px = (length: number): string => `${Math.round(length * 1e4) / 1e4}px`;

export function place(element: HTMLElement | SVGElement, { left, top, width, height }: Box): void {
  const { style } = element;
  style.left = px(left);
  style.top = px(top);
  style.width = px(width);
  style.height = px(height);
}

export type Elements = ReturnType<typeof makeElements>;

export function makeElements(host: HTMLElement) {
  const scroller = el('div', 'g-scroll');
  const spacer = el('div', 'g-spacer');
  scroller.append(spacer);
  // The host takes the keys; a scrolling box that is pressed would otherwise keep them.
  scroller.tabIndex = -1;
  const lead = (): { readonly box: HTMLElement; readonly spacer: HTMLElement } => {
    const box = el('div', 'g-lead-scroll');
    const inner = el('div', 'g-spacer');
    box.tabIndex = -1;
    box.append(inner);
    return { box, spacer: inner };
  };
  const elements = {
    host,
    scroller,
    spacer,
    panes: {
      main: el('div', 'g-pane g-main'),
      top: el('div', 'g-pane g-top'),
      left: el('div', 'g-pane g-left'),
      corner: el('div', 'g-pane g-corner-pane'),
    },
    colHead: el('div', 'g-colhead'),
    rowHead: el('div', 'g-rowhead'),
    corner: el('div', 'g-corner'),
    colLead: el('div', 'g-head-part'),
    colMain: el('div', 'g-head-part'),
    rowLead: el('div', 'g-head-part'),
    rowMain: el('div', 'g-head-part'),
    rowOut: el('div', 'g-out g-out-rows'),
    colOut: el('div', 'g-out g-out-cols'),
    rowLevels: el('div', 'g-out-levels'),
    colLevels: el('div', 'g-out-levels'),
    leadDown: lead(),
    leadAcross: lead(),
    barX: el('div', 'g-split-bar g-split-x'),
    barY: el('div', 'g-split-bar g-split-y'),
    guide: el('div', 'g-resize-guide'),
    guideLabel: el('span', 'g-resize-label'),
  };
  const { panes, colHead, rowHead } = elements;
  for (const box of [scroller, elements.leadDown.box, elements.leadAcross.box]) {
    box.addEventListener('focus', () => host.focus({ preventScroll: true }));
  }
  colHead.append(elements.colLead, elements.colMain);
  rowHead.append(elements.rowLead, elements.rowMain);
  elements.guide.append(elements.guideLabel);
  elements.guide.hidden = true;
  host.classList.add('g-host');
  // What the page keeps in the host, such as its editor, stays in front.
  host.prepend(
    scroller,
    panes.main,
    panes.left,
    panes.top,
    panes.corner,
    colHead,
    rowHead,
    elements.corner,
    elements.rowOut,
    elements.colOut,
    elements.rowLevels,
    elements.colLevels,
    elements.leadDown.box,
    elements.leadAcross.box,
    elements.barX,
    elements.barY,
    elements.guide,
  );
  return elements;
}

/** One way of one scrolling box, at a place of the sheet. */
function scrollPart(
  box: { scrollLeft: number; scrollTop: number },
  spacer: HTMLElement,
  way: 'x' | 'y',
  sharp: (length: number) => number,
) {
  const axis = scrollAxis(sharp);
  const offset = way === 'x' ? 'scrollLeft' : 'scrollTop';
  /** Puts the scrollbar where the position is, once a scroll has come to rest. */
  const settle = (): void => {
    box[offset] = axis.moveTo(axis.position());
  };
  return {
    /** How far it is scrolled, in sheet pixels. */
    position: axis.position,
    moveTo(position: number): void {
      box[offset] = axis.moveTo(position);
    },
    /** The box was scrolled; answers whether the sheet moves. */
    heard: () => axis.heard(box[offset]),
    settle,
    resize(length: number, visible: number): void {
      spacer.style[way === 'x' ? 'width' : 'height'] = px(axis.resize(length, visible));
      settle();
    },
  };
}

/** Lines on paper are whole dots of the printer, of which so many make a CSS pixel: 300 an inch. */
const PRINTER_DOTS = 300 / 96;

/**
 * What the geometry knows of the elements, kept so that drawing never has to measure. On paper nothing is measured at all:
 * hundreds of pages would each be laid out again and again.
 */
export function makeScreen({ host, scroller, spacer, leadAcross, leadDown }: Elements, still = false) {
  const dpr = (): number => (still ? PRINTER_DOTS : window.devicePixelRatio || 1);
  const sharp = (length: number): number => Math.round(length * dpr()) / dpr();
  const scrolled = still ? { scrollLeft: 0, scrollTop: 0 } : scroller;
  const across = scrollPart(scrolled, spacer, 'x', sharp);
  const down = scrollPart(scrolled, spacer, 'y', sharp);
  const widthOf = (box: HTMLElement): number => (still ? Number.parseFloat(box.style.width) : box.clientWidth);
  const heightOf = (box: HTMLElement): number => (still ? Number.parseFloat(box.style.height) : box.clientHeight);
  let width = 0;
  let height = 0;
  return {
    dpr,
    hostWidth: () => widthOf(host),
    hostHeight: () => heightOf(host),
    width: () => width,
    height: () => height,
    scrollX: across.position,
    scrollY: down.position,
    scrollTo(x: number | null, y: number | null): void {
      if (x !== null) across.moveTo(x);
      if (y !== null) down.moveTo(y);
    },
    across,
    down,
    /** A split's first parts. */
    leadAcross: scrollPart(leadAcross.box, leadAcross.spacer, 'x', sharp),
    leadDown: scrollPart(leadDown.box, leadDown.spacer, 'y', sharp),
    /** Takes the sheet's length past its first parts, and measures what shows of it. */
    resize(w: number, h: number): void {
      width = widthOf(scroller);
      height = heightOf(scroller);
      across.resize(w, width);
      down.resize(h, height);
    },
  };
}

export type GridScreen = ReturnType<typeof makeScreen>;

/** Half the width of a split bar's line. */
export const BAR = 2;

/** Puts every element in its place for the lines drawn, the pins, the split, the margins and the headings. */
export function makeLayout(state: GridState, elements: Elements, screen: GridScreen, geometry: Geometry) {
  const show = (element: HTMLElement, box: Box | null): void => {
    element.hidden = box === null;
    if (box !== null) place(element, box);
  };

  return function layoutPanes(): void {
    if (state.view === null) return;
    const { X, Y } = geometry;
    const { panes } = elements;
    const { ox, oy, headW, headH } = geometry.room();
    const left = ox + headW;
    const top = oy + headH;
    const leadW = geometry.leadW();
    const leadH = geometry.leadH();
    const hostW = screen.hostWidth();
    const hostH = screen.hostHeight();

    elements.host.classList.toggle('g-frozen', state.frozenRows > 0 || state.frozenCols > 0);
    elements.host.style.setProperty('--g-head-size', px(headSize(state)));
    place(elements.scroller, {
      left: left + leadW,
      top: top + leadH,
      width: Math.max(0, hostW - left - leadW),
      height: Math.max(0, hostH - top - leadH),
    });
    screen.resize(X(state.nCols + 1) - geometry.mainX0(), Y(state.nRows + 1) - geometry.mainY0());
    const width = screen.width();
    const height = screen.height();

    place(panes.main, { left: left + leadW, top: top + leadH, width, height });
    show(panes.top, leadH > 0 ? { left: left + leadW, top, width, height: leadH } : null);
    show(panes.left, leadW > 0 ? { left, top: top + leadH, width: leadW, height } : null);
    show(panes.corner, leadW > 0 && leadH > 0 ? { left, top, width: leadW, height: leadH } : null);

    show(elements.colHead, headH > 0 ? { left, top: oy, width: leadW + width, height: headH } : null);
    show(elements.rowHead, headW > 0 ? { left: ox, top, width: headW, height: leadH + height } : null);
    show(elements.corner, headW > 0 && headH > 0 ? { left: ox, top: oy, width: headW, height: headH } : null);
    show(elements.colLead, leadW > 0 ? { left: 0, top: 0, width: leadW, height: headH } : null);
    place(elements.colMain, { left: leadW, top: 0, width, height: headH });
    show(elements.rowLead, leadH > 0 ? { left: 0, top: 0, width: headW, height: leadH } : null);
    place(elements.rowMain, { left: 0, top: leadH, width: headW, height });

    show(elements.rowOut, ox > 0 ? { left: 0, top, width: ox, height: leadH + height } : null);
    show(elements.colOut, oy > 0 ? { left, top: 0, width: leadW + width, height: oy } : null);
    show(elements.rowLevels, ox > 0 ? { left: 0, top: oy, width: ox, height: Math.max(headH, 20) } : null);
    show(elements.colLevels, oy > 0 ? { left: ox, top: 0, width: Math.max(headW, 20), height: oy } : null);

    const { split } = state;
    const { leadDown, leadAcross } = elements;
    const thickX = Math.max(0, hostW - left - leadW - width);
    const thickY = Math.max(0, hostH - top - leadH - height);
    const splitDown = split !== null && split.y > 0;
    const splitAcross = split !== null && split.x > 0;
    show(leadDown.box, splitDown ? { left: left + leadW + width, top, width: thickX, height: leadH } : null);
    show(leadAcross.box, splitAcross ? { left, top: top + leadH + height, width: leadW, height: thickY } : null);
    if (splitDown) {
      screen.leadDown.resize(Y(state.nRows + 1) - Y(1), leadH);
      screen.leadDown.moveTo(split.sy);
    }
    if (splitAcross) {
      screen.leadAcross.resize(X(state.nCols + 1) - X(1), leadW);
      screen.leadAcross.moveTo(split.sx);
    }
    show(elements.barX, splitAcross ? { left: left + leadW - BAR, top: oy, width: 2 * BAR, height: hostH - oy } : null);
    show(elements.barY, splitDown ? { left: ox, top: top + leadH - BAR, width: hostW - ox, height: 2 * BAR } : null);
  };
}
