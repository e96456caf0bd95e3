import { $ } from './elements.ts';

/**
 * The page's one line for sentences, over the grid's foot. No text hides it. `offerCopy` puts "Save a copy…" beside the
 * sentence.
 */
export function note(
  text?: string | null,
  { tone = 'info', offerCopy = false }: { readonly tone?: 'info' | 'refused'; readonly offerCopy?: boolean } = {},
): void {
  const line = $('edit-note');
  $('edit-note-text').textContent = text ?? '';
  $('note-save-copy').hidden = !text || !offerCopy;
  line.dataset['tone'] = tone;
  line.hidden = !text;
}
