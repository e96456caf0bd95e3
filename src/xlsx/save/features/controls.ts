/** What the controls of forms show of their cells, read back: the mark of their state, and nothing else beside it. */
import { controlStates, STATES } from '../../rail/features/controlstates.ts';
import { attr, elements, findTag, region } from '../../read/tags.ts';
import { without, withoutAttribute } from '../text.ts';
import type { ReadBack, Strip } from '../types.ts';

/**
 * Each entry pairs the attribute in a control's own part with the element in the older drawing.
 */
const MARKS = [...STATES.values()];

/**
 * The marks of every form go, not just those of the form at hand, so the strip needs no knowledge
 * of which control a part holds.
 */
const withoutStates: Strip = text =>
  MARKS.reduce((left, [attribute]) => withoutAttribute(left, ['formControlPr'], attribute), text);

const withoutOlder: Strip = text => MARKS.reduce((left, [, element]) => without(left, element), text);

export const controlsReadBack: ReadBack = {
  kinds: [],
  claims: ({ rail, opened, gone }) => {
    const strips = new Map<string, Strip>();
    // Two controls may be drawn in one older part; the map then keeps one strip for it. A part
    // that was not in the opened file, or that has gone, gets none.
    for (const { part, older } of controlStates(rail)) {
      if (opened.has(part) && !gone.has(part)) strips.set(part, withoutStates);
      if (older !== null && opened.has(older) && !gone.has(older)) strips.set(older, withoutOlder);
    }
    return strips.size === 0 ? null : { words: 'what its controls show', strips };
  },
  book: ({ rail, after }) =>
    controlStates(rail).flatMap(({ part, older, shape, form, state }) => {
      if (!after.has(part)) return [];
      // A control without an older part gets empty text here, so no shape is found and only its
      // own part has to agree.
      const [attribute, element] = STATES.get(form)!;
      const text = older === null ? '' : after.text(older);
      const drawn = elements(text, 'shape').find(({ tag }) => attr(tag, 'id') === shape);
      const said = drawn && region(text, element, drawn.start, drawn.end);
      // No element gives null, which agrees with a state of null. A ticked box is spelled
      // differently in the two parts, "Checked" in its own and 1 in the older one, while other
      // states are the same in both: val="7" goes with 7 in the element.
      const olderState = said ? text.slice(said.start, said.end).trim() : null;
      const isSaid = attr(findTag(after.text(part), 'formControlPr'), attribute) === state;
      const isOlder = !drawn || olderState === (state === 'Checked' ? '1' : state);
      return isSaid && isOlder ? [] : [`${part} does not show what its cell holds`];
    }),
};
