/** The workbook's details (title, author, tags …), one box each, and the stamps that Excel's own saves wrote. */
import type { ElementId } from '../../bridge/names.ts';
import type { BookId, DetailsView } from '../../bridge/types.ts';
import { qor } from '../app/bridge.ts';
import { readBook } from '../app/command.ts';
import { $, el } from '../app/elements.ts';
import { linesBox, textBox } from '../app/inputs.ts';
import type { Feature } from '../app/types.ts';
import { field, press, room } from './parts.ts';
import { pageWindow } from './window.ts';

type Form = { readonly book: BookId; readonly view: DetailsView };

const boxId = (key: string): ElementId => `details-${key}` as ElementId;

/** Each box with what it showed when the window was opened: a box may not show a text as the file has it. */
let boxes: readonly (readonly [key: string, box: HTMLInputElement | HTMLTextAreaElement, was: string])[] = [];

/** A stamp as this computer writes dates and times; null for one that is none. */
function dateWords(stamp: string | null | undefined): string | null {
  const date = new Date(stamp ?? '');
  return Number.isNaN(date.getTime())
    ? null
    : date.toLocaleString(undefined, { dateStyle: 'long', timeStyle: 'short' });
}

const details = pageWindow<Form>({
  id: 'details',
  heading: ['details-head', 'Details'],
  about: 'workbook',
  why: 'details-why',
  said: 'details-said',
  make: () => {
    const stamps = el('dl', 'about-rows');
    stamps.id = 'details-stamps';
    return {
      body: [room('details-body'), stamps],
      close: press('Cancel', 'window-close', 'details-cancel'),
      main: press('Apply', 'details-apply'),
    };
  },
  draw: ({ view }) => {
    boxes = view.fields.map(({ key }) => {
      const box = key === 'comments' ? linesBox(boxId(key), 3) : textBox(boxId(key));
      box.value = view.details[key] ?? '';
      return [key, box, box.value] as const;
    });
    $('details-body').replaceChildren(...view.fields.map(({ words }, at) => field(words, boxes[at]![1])));
    const { made, saved, savedBy } = view.details;
    const stamps = [
      ['Made', dateWords(made)],
      ['Last saved', dateWords(saved)],
      ['Last saved by', savedBy],
    ] as const;
    $('details-stamps').replaceChildren(
      ...stamps.flatMap(([term, says]) => (says ? [el('dt', null, term), el('dd', null, says)] : [])),
    );
  },
  lines: ({ book }) => String(book),
  closed: () => $('details-body').replaceChildren(),
});

async function open(): Promise<void> {
  const view = await readBook(book => qor.details(book));
  if (view) details.open({ book: view.book, view }, view.why);
}

const apply = details.whileOpen(async form => {
  const changes = boxes.flatMap(([key, { value }, was]) => (value === was ? [] : [[key, value] as const]));
  const asked = (): ReturnType<typeof qor.setDetails> => qor.setDetails(form.book, Object.fromEntries(changes));
  if (changes.length > 0 && !(await details.change(asked, 'Those details could not be set.'))) return;
  details.close();
});

export const detailsFeature: Feature = {
  windows: [details],
  actions: { 'details-open': open, 'details-apply': apply },
};
