/** The stylesheet made for a workbook without one joins the package once a change has added to it. */
import { findTag } from '../../read/tags.ts';
import { STYLES_TYPE } from '../../write/firststyles.ts';
import { relationshipType } from '../../write/namespaces.ts';
import { namePart } from '../replay/packagelists.ts';
import { original } from '../state.ts';
import type { RailFeature, RailState, Replay } from '../types/state.ts';

function nameStyles(rail: RailState, replay: Replay): void {
  const { stylesPart, book } = rail;
  const made = stylesPart !== null && !book.pkg.has(stylesPart) ? replay.out.get(stylesPart) : undefined;
  if (stylesPart === null || !made) return;
  if (made.text() === original(rail, stylesPart).text) {
    replay.out.delete(stylesPart);
    return;
  }
  const workbook = findTag(original(rail, book.workbookPart).text, 'workbook');
  namePart(rail, replay, stylesPart, relationshipType(workbook, 'styles'), STYLES_TYPE);
}

export const firstStylesFeature: RailFeature = { steps: { 'first-styles': nameStyles } };
