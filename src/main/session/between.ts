/**
 * Whole rows or columns dragged in between others, as in Excel with Shift: room is made for them, they are cut and pasted
 * there, and what they left is taken out. It is one change, that of the cells; both changes of the lines belong to it.
 */
import { orElse, put } from '../../xlsx/rail/state.ts';
import type { LineChange } from '../../xlsx/rail/types/entries.ts';
import { areaText } from '../../xlsx/read/areas.ts';
import type { Area } from '../../xlsx/read/types.ts';
import { areaOfLines } from '../../xlsx/write/refshift.ts';
import { moveCells, type PasteAnswer } from './clipboard.ts';
import { asUsed, wholeOf } from './copies.ts';
import { sizedThings } from './features/things.ts';
import { totalsLeft } from './lefttotals.ts';
import { refresh, takenOut } from './refresh.ts';
import { done, railOf, refused } from './steps.ts';
import type { SessionState, SheetKey } from './types.ts';

function moveBetween(session: SessionState, key: SheetKey, lines: Area, to: Area): PasteAnswer {
  const whole = wholeOf(lines);
  if (whole !== 'rows' && whole !== 'cols') {
    return refused('With Shift whole rows or columns go in between others: choose those, or drag without Shift.');
  }
  const rail = railOf(session);
  const before = rail.copy();
  const answer = orElse(
    () => moveInSteps(session, key, whole, lines, to),
    () => takenOut(session, before),
  );
  return answer.ok ? done(session, answer.made) : answer;
}

function moveInSteps(session: SessionState, key: SheetKey, whole: 'rows' | 'cols', lines: Area, to: Area) {
  const rail = railOf(session);
  const [axis, first, last, wanted] =
    whole === 'rows'
      ? (['row', lines.top, lines.bottom, to.top] as const)
      : (['col', lines.left, lines.right, to.left] as const);
  if (wanted === first) return refused('They are there already.');
  const count = last - first + 1;
  const isOn = wanted > first;
  const shift = (change: LineChange, group?: number) => {
    const made = rail.shiftLines(key, change, sizedThings(session, key, [change]), group);
    // Each step reads the sheet as the one before has left it, also where nobody looks.
    if (made.ok) refresh(session);
    return made;
  };
  const leftOut = totalsLeft(session, key, { axis, at: first, count }, wanted);
  const room = { axis, at: isOn ? wanted + count : wanted, count, insert: true } as const;
  const made = shift(room);
  if (!made.ok) return refused(made.why);
  const left = { axis, at: isOn ? first : first + count, count, insert: false } as const;
  const [from, into] = [left, room].map(areaOfLines) as [Area, Area];
  const moved = moveCells(session, { key, area: from, whole }, key, into.top, into.left, true);
  if (!moved.ok) return moved;
  const { id } = moved.entry;
  put(rail.state, { ...moved.entry, words: 'Moved in between others' });
  if (made.entry) put(rail.state, { ...made.entry, group: id });
  refresh(session);
  const closed = shift(left, id);
  if (!closed.ok) return refused(closed.why);
  const pasted = areaText(asUsed(session, areaOfLines({ ...room, at: wanted }), whole, key));
  return { ok: true, made: { ...moved.made, pasted, said: leftOut(), relayout: true } } as const;
}

export const betweenMembers = { moveBetween };
