/** The link on the chosen cells: an address or a place in the workbook, the words it shows and its tip. */
import type { LinkView } from '../../bridge/types.ts';
import { qor } from '../app/bridge.ts';
import { type Chosen, readCells } from '../app/command.ts';
import { $ } from '../app/elements.ts';
import { textBox } from '../app/inputs.ts';
import type { Feature } from '../app/types.ts';
import { field, press, words } from './parts.ts';
import { pageWindow } from './window.ts';

type Form = {
  readonly chosen: Chosen;
  readonly view: LinkView;
  /** The cells that any change goes to: all those of a link that the chosen cell is part of. */
  readonly ref: string;
};

const HELP =
  'An address is like https://example.com or mailto:someone@example.com. A place is a sheet and a cell, like Sheet2!B5, or one of the workbook’s names.';

const linker = pageWindow<Form>({
  id: 'linker',
  heading: ['linker-head', 'Link'],
  about: 'sheet',
  width: 'wide',
  why: 'linker-why',
  said: 'linker-said',
  make: () => ({
    body: [
      words('', 'linker-cells'),
      field('Address', textBox('linker-address')),
      field('Or a place in this workbook', textBox('linker-place')),
      field('Words it shows', textBox('linker-words')),
      field('Tip', textBox('linker-tip')),
      words(HELP, 'linker-help'),
    ],
    aside: [press('Take the link away', 'link-remove', 'linker-remove')],
    close: press('Close', 'window-close', 'linker-close'),
    main: press('Put the link on', 'link-keep', 'linker-keep'),
  }),
  draw: ({ chosen, view, ref }) => {
    const { link } = view;
    $('linker-cells').textContent = `${link ? 'The link' : 'A link'} on ${ref}.`;
    $<HTMLInputElement>('linker-address').value = link?.address ?? '';
    $<HTMLInputElement>('linker-place').value = link?.place ?? '';
    $<HTMLInputElement>('linker-words').value = view.words;
    $<HTMLInputElement>('linker-tip').value = link?.tip ?? '';
    const isOne = chosen.block.ref === firstOf(chosen.block.ref);
    $<HTMLButtonElement>('linker-remove').disabled = isOne && link === null;
    $('linker-remove').textContent = isOne ? 'Take the link away' : 'Take the links away';
    $('linker-keep').textContent = link ? 'Keep the change' : 'Put the link on';
  },
});

const firstOf = (ref: string): string => ref.split(':')[0]!;

async function open(): Promise<void> {
  const found = await readCells(({ book, sheet, block }) => qor.linkAt(book, sheet, firstOf(block.ref)));
  if (!found) return;
  const { chosen, ...view } = found;
  const { ref, name } = chosen.block;
  // Cells joined into one have the name of the first, and a link on them is on that.
  linker.open({ chosen, view, ref: view.link?.ref ?? (name === firstOf(ref) ? name : ref) }, view.why);
}

/** A web address and an email as they are written on paper, as Excel takes them. */
function fullAddress(typed: string): string {
  if (/^www\.[^\s]+$/i.test(typed)) return `http://${typed}`;
  return /^[^\s@:/]+@[^\s@:/]+\.[^\s@:/]+$/.test(typed) ? `mailto:${typed}` : typed;
}

const keep = linker.whileOpen(async form => {
  const value = (part: 'address' | 'place' | 'words' | 'tip'): string => $<HTMLInputElement>(`linker-${part}`).value;
  const wanted = {
    address: fullAddress(value('address').trim()),
    place: value('place').trim(),
    words: value('words'),
    tip: value('tip'),
  };
  const { book, sheet } = form.chosen;
  if (await linker.change(() => qor.link(book, sheet, form.ref, wanted))) linker.close();
});

const remove = linker.whileOpen(async ({ chosen: { book, sheet, block } }) => {
  if (await linker.change(() => qor.unlink(book, sheet, block.ref))) linker.close();
});

export const linkFeature: Feature = {
  windows: [linker],
  actions: { 'link-open': open, 'link-keep': keep, 'link-remove': remove },
};
