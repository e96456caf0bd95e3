// What the mouse points at in the page, and where that stands when a press that waited comes back.

import type { Press } from './messages.ts';
import type { Surface } from './surface.ts';

/** What stood under the mouse as it was pressed. */
export interface Target {
  /** The press's own number, by which the page knows it again. */
  readonly press: number;
  /** Null where the page itself sees to the place, or the layer's own ground was pressed. */
  readonly control: {
    readonly element: Element;
    readonly name: string;
    readonly left: number;
    readonly top: number;
  } | null;
}

export interface Pointing {
  readonly under: (x: number, y: number) => Element | null;
  /** What turns the wheel as the browser would, also later: over what lies under the mouse now, whatever covers that by then. */
  readonly turning: (event: WheelEvent) => () => void;
  readonly remember: (x: number, y: number, isOwnGround: boolean) => Target;
  /** Whether what was pressed is gone, and something else stands in its place. */
  readonly isGone: (press: Press, target: Target | undefined) => boolean;
  /** The press where its target stands now. Those that move the mouse and let it go follow the one before them. */
  readonly placed: (press: Press, target: Target | undefined) => Press;
}

export function makePointing({ host }: Pick<Surface<never>, 'host'>): Pointing {
  const ACTION = 'data-action';

  const under = (x: number, y: number) => document.elementsFromPoint(x, y).find(element => element !== host) ?? null;

  /** What tells it from others that do the same: the key that it keeps, or else its words, and what it does that to. */
  const nameOf = (element: Element) => {
    const { dataset } = element as HTMLElement;
    return dataset['key'] ?? JSON.stringify([element.textContent, { ...dataset }]);
  };
  const controlOf = (on: Element | null) => {
    const element = on?.closest(`button, input, select, textarea, a, [role], [${ACTION}]`) ?? on;
    if (!element) return null;
    const { left, top } = element.getBoundingClientRect();
    return { element, name: nameOf(element), left, top };
  };
  /** Where it stands now; null once it is gone. One that was made anew is known by its name. */
  const boxNow = ({ element, name }: NonNullable<Target['control']>) => {
    const action = element.getAttribute(ACTION);
    const twins = element.isConnected || action === null ? [] : document.querySelectorAll(`[${ACTION}="${action}"]`);
    const now = element.isConnected ? element : [...twins].find(one => nameOf(one) === name);
    const box = now?.getBoundingClientRect();
    return box && box.width > 0 ? box : null;
  };
  const movedBy = (control: NonNullable<Target['control']>) => {
    const box = boxNow(control);
    return box ? { x: box.left - control.left, y: box.top - control.top } : { x: 0, y: 0 };
  };

  let presses = 0;
  /** How far what the mouse was pressed on last has moved since. */
  let shift = { x: 0, y: 0 };

  return {
    under,
    turning: ({ clientX, clientY, deltaX, deltaY, deltaMode, shiftKey, ctrlKey }) => {
      const over: Element[] = [];
      for (let at = under(clientX, clientY); at; at = at.parentElement) over.push(at);
      return () => {
        // Cells are made anew in the grid that they stand in.
        let at = over.find(({ isConnected }) => isConnected) ?? null;
        const how = { clientX, clientY, deltaX, deltaY, deltaMode, shiftKey, ctrlKey, bubbles: true, cancelable: true };
        if (!at?.dispatchEvent(new WheelEvent('wheel', how)) || ctrlKey) return;
        const scrolls = (one: Element) => one.scrollHeight > one.clientHeight || one.scrollWidth > one.clientWidth;
        while (at && !(scrolls(at) && /auto|scroll/.test(getComputedStyle(at).overflow))) at = at.parentElement;
        at?.scrollBy(deltaX, deltaY);
        // The browser tells of it with the next picture, and a press may come first.
        at?.dispatchEvent(new Event('scroll'));
      };
    },
    remember: (x, y, isOwnGround) => {
      const on = under(x, y);
      const how = { detail: ++presses, clientX: x, clientY: y, bubbles: true, cancelable: true };
      const isPages = isOwnGround || on?.dispatchEvent(new MouseEvent('presskept', how)) === false;
      return { press: presses, control: isPages ? null : controlOf(on) };
    },
    isGone: (press, target) => {
      if (press.type !== 'down' || !target?.control || boxNow(target.control)) return false;
      return controlOf(under(press.x, press.y))?.name !== target.control.name;
    },
    placed: (press, target) => {
      if (press.type === 'key') return press;
      if (press.type === 'down') {
        shift = target?.control ? movedBy(target.control) : { x: 0, y: 0 };
        const listen = (event: Event) => {
          const { clientX, clientY } = event as MouseEvent;
          shift = { x: clientX - press.x, y: clientY - press.y };
        };
        document.addEventListener('pressplace', listen);
        document.dispatchEvent(new MouseEvent('pressback', { detail: target?.press ?? 0 }));
        document.removeEventListener('pressplace', listen);
      }
      return { ...press, x: press.x + shift.x, y: press.y + shift.y };
    },
  };
}
