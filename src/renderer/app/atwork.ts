/**
 * What the foot says while the main process is at work: that an answer takes longer than a second, or how far the work of a
 * stopped run is put back. The start screen has no foot, and says it in the page's line.
 */
import type { Qor } from '../../bridge/page.ts';
import { $ } from './elements.ts';
import { noteFurther, noteGoingOn } from './note.ts';
import { state } from './state.ts';

/** Milliseconds an answer may take unsaid, and those in which the main process says that it is free. */
const SOON = 800;
const AT_ONCE = 200;

const WORDS: ReadonlyMap<string, string> = new Map([
  ...['save', 'saveAs', 'saveCopy'].map(name => [name, 'Saving…'] as const),
  ...['openWorkbook', 'openRecent', 'openAnew', 'unlock', 'newFromTemplate'].map(name => [name, 'Opening…'] as const),
]);

/** What is waited for, the first first. */
const awaited = new Set<{ readonly words: string }>();
let putBack: string | null = null;
let isNoted = false;

function draw(): void {
  const [first] = awaited;
  const words = putBack ?? first?.words ?? null;
  const foot = $('at-work');
  foot.textContent = words ?? '';
  foot.hidden = words === null;
  const notes = words !== null && state.book === null;
  if (notes) (isNoted ? noteFurther : noteGoingOn)(words);
  else if (isNoted) noteGoingOn(null);
  isNoted = notes;
}

const later = (milliseconds: number): Promise<false> =>
  new Promise(resolve => setTimeout(resolve, milliseconds, false));

/** Follows an answer until it is there. While a person is being asked for it, the main process is free. */
export function follow(name: string, answer: Promise<unknown>, { about }: Qor): void {
  const own = { words: WORDS.get(name) ?? 'Working…' };
  let isOver = false;
  const look = async (): Promise<void> => {
    const free = about().then(
      () => true,
      () => true,
    );
    if (!(await Promise.race([free, later(AT_ONCE)])) && !isOver) {
      awaited.add(own);
      draw();
      await free;
      if (awaited.delete(own)) draw();
    }
    if (!isOver) timer = setTimeout(look, SOON);
  };
  let timer = setTimeout(look, SOON);
  const end = (): void => {
    isOver = true;
    clearTimeout(timer);
    if (awaited.delete(own)) draw();
  };
  answer.then(end, end);
}

const figure = (count: number): string => count.toLocaleString('en');

export function showPuttingBack({ done, count }: { readonly done: number; readonly count: number }): void {
  putBack = done < count ? `Putting back ${figure(done)} of ${figure(count)}` : null;
  draw();
}
