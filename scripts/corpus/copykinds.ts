/** Cells copied to where others are as a rule: joined ones, and those that take only some words. */

import type { Session } from '../../src/main/session/index.ts';
import { railOf } from '../../src/main/session/steps.ts';
import { oneCell } from '../../src/xlsx/read/areas.ts';
import type { Area } from '../../src/xlsx/read/types.ts';
import { type Answer, alike, below, type Change, heldAt, looked, type Place, WORDS, worksheets } from './places.ts';

/** The joined areas of each sheet, by their first cells. */
const joined = (session: Session): readonly (Place & { readonly area: Area })[] =>
  worksheets(session).flatMap(sheet => {
    const part = railOf(session).sheetInfo(sheet)?.part;
    const areas = part ? railOf(session).mergesOf(part) : [];
    return areas.slice(0, 5).map(area => ({ sheet, row: area.top, col: area.left, area }));
  });

const areaOf = (session: Session, { sheet, row, col }: Place): Area | undefined =>
  joined(session).find(one => one.sheet === sheet && one.row === row && one.col === col)?.area;

/** One cell with a figure, written below everything, into a joined one. */
function ontoJoined(session: Session, place: Place): Answer | null {
  const area = areaOf(session, place);
  const from = below(session).find(({ sheet }) => sheet === place.sheet);
  if (!area || !from || !session.type(place.sheet, from, '7').ok) return null;
  const copied = session.copy(place.sheet, oneCell(from.row, from.col));
  if (!copied.ok) return copied;
  const held = heldAt(session, from);
  return looked(session.paste(place.sheet, area, { text: copied.text }), () => {
    const covered = { ...place, row: area.bottom, col: area.right };
    return alike(held, heldAt(session, place)) && heldAt(session, covered)?.kind === 'blank';
  });
}

/** The first cell of each drop-down. */
const dropDowns = (session: Session): readonly Place[] =>
  worksheets(session).flatMap(sheet => {
    const part = railOf(session).sheetInfo(sheet)?.part;
    const lists = part
      ? railOf(session)
          .rulesNow(part)
          .filter(({ type, showError }) => type === 'list' && showError)
      : [];
    return lists
      .slice(0, 5)
      .flatMap(({ areas }) => areas.slice(0, 1).map(({ top, left }) => ({ sheet, row: top, col: left })));
  });

/** Words of another program that no list has. */
const intoList = (session: Session, place: Place): Answer => {
  const pasted = session.paste(place.sheet, oneCell(place.row, place.col), { text: WORDS });
  return looked(pasted, () => heldAt(session, place)?.v === WORDS && pasted.ok && pasted.said != null);
};

export const COPY_KINDS: readonly Change[] = [
  { what: 'paste onto joined', places: joined, make: ontoJoined },
  { what: 'paste to drop-downs', places: dropDowns, make: intoList },
];
