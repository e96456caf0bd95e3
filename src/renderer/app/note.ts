import { chosenBox } from './cellarea.ts';
import { $ } from './elements.ts';
import { state } from './state.ts';

/** Whether the line lies over the cell it is mostly about, or over what is being typed there. */
function coversCell(line: HTMLElement): boolean {
  const { hidden, offsetLeft: left, offsetTop: top, offsetWidth: width, offsetHeight: height } = $('cell-editor');
  const cell = hidden ? chosenBox() : { left, top, width, height };
  return (
    cell !== null &&
    cell.top + cell.height > line.offsetTop &&
    cell.top < line.offsetTop + line.offsetHeight &&
    cell.left + cell.width > line.offsetLeft &&
    cell.left < line.offsetLeft + line.offsetWidth
  );
}

/** The line above both the start screen and the workbook, until it is dismissed or has nothing more to say. */
export function noteAbove(text?: string | null): void {
  $('refusal-text').textContent = text ?? '';
  $('refusal').hidden = !text;
}

/** What goes on beside the work, and is said whenever there is nothing else to say. */
let goingOn: string | null = null;

export function noteGoingOn(words: string | null): void {
  goingOn = words;
  note(null);
}

/** How far that is now; a sentence said meanwhile stays. */
export function noteFurther(words: string): void {
  const isSaid = $('edit-note-text').textContent === goingOn;
  goingOn = words;
  if (isSaid) note(null);
}

/**
 * The page's one line for sentences, over the grid's foot, or its head where the chosen cell is at the foot. No text hides
 * it. On the start screen it stands at the window's foot. `offerCopy` puts "Save a copy…" beside the sentence.
 */
export function note(
  text?: string | null,
  { tone = 'info', offerCopy = false }: { readonly tone?: 'info' | 'refused'; readonly offerCopy?: boolean } = {},
): void {
  const line = $('edit-note');
  const words = text || goingOn;
  const home = state.book === null ? document.body : $('book-body');
  if (words && line.parentElement !== home) home.append(line);
  $('edit-note-text').textContent = words ?? '';
  $('note-save-copy').hidden = !text || !offerCopy;
  line.dataset['tone'] = tone;
  line.hidden = !words;
  line.classList.remove('edit-note-head');
  if (words && state.book) line.classList.toggle('edit-note-head', coversCell(line));
}

/** Says why something was not done. */
export const refuse = (why: string): void => note(why, { tone: 'refused' });
