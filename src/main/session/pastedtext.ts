/** What is said of another program's text once it is in: what of it is not what it looks like, or not what a cell takes. */
import { figureReader, isThousandfold, writtenHere } from '../../bridge/figures.ts';
import { counted } from '../../xlsx/numbers/drawnumber.ts';
import type { Locale } from '../../xlsx/numbers/types.ts';
import type { PasteItem } from '../../xlsx/rail/cells/paste.ts';
import type { CellPlace } from '../../xlsx/read/types.ts';
import { cellRef } from '../../xlsx/read/view.ts';
import { railOf } from './steps.ts';
import type { SessionState, SheetKey } from './types.ts';

/** The text as it was put in, field by field. */
type Fields = readonly (readonly (PasteItem | null)[])[];

/** So many cells are named. */
const NAMED = 4;

/** Which cells hold what their entry rules do not take: only typing is held to these. */
export function rulesSaid(
  session: SessionState,
  key: SheetKey,
  cells: Fields,
  { row: top, col: left }: CellPlace,
): string | null {
  const came = cells.flatMap((row, down) =>
    row.flatMap((item, across) => (item?.input ? { row: top + down, col: left + across, input: item.input } : [])),
  );
  const broken = railOf(session).rulesBroken(key, came);
  const refs = broken.slice(0, NAMED).map(({ row, col }) => cellRef(row, col));
  const last = refs.at(-1);
  if (last === undefined) return null;
  if (refs.length === 1) return `${last} holds what its entry rule does not take.`;
  const more = broken.length - refs.length;
  const named =
    more === 0
      ? `${refs.slice(0, -1).join(', ')} and ${last}`
      : `${refs.join(', ')} and ${counted(more)} more ${more === 1 ? 'cell' : 'cells'}`;
  return `${named} hold what their entry rules do not take.`;
}

/** Which formulas came as text, because they cannot be worked out here; a line of = is none. */
export function formulasSaid(
  session: SessionState,
  key: SheetKey,
  cells: Fields,
  { row: top, col: left }: CellPlace,
): string | null {
  const rail = railOf(session);
  const texts = cells.flatMap((row, down) =>
    row.flatMap((item, across) => {
      if (!/^=[\s(+-]*[\p{L}\d"]/u.test(item?.input ?? '')) return [];
      const [at, col] = [top + down, left + across];
      const keepsText = rail.numberFormatAt(key, at, col).code === '@';
      return keepsText || rail.holdsFormula(key, at, col) ? [] : cellRef(at, col);
    }),
  );
  if (texts.length === 0) return null;
  return texts.length === 1
    ? `${texts[0]} came as text: its formula cannot be worked out here.`
    : `${counted(texts.length)} formulas came as text, ${texts[0]} first: they cannot be worked out here.`;
}

/** A figure of more letters is none. */
const LONGEST_FIGURE = 30;

/**
 * What became of figures that are written as this computer's own are: above all of those that are other figures now, which
 * nobody sees; then how many are text.
 */
export function figuresSaid(cells: Fields, { row: top, col: left }: CellPlace, { own }: Locale): string | null {
  const [ownComma, { thousands }] = [own.decimal === ',', own];
  const split = figureReader(own);
  const wrong: string[] = [];
  const amounts: string[] = [];
  let other: string | null = null;
  for (const [down, row] of cells.entries()) {
    for (const [across, item] of row.entries()) {
      const input = item?.input ?? '';
      const says = input.length <= LONGEST_FIGURE ? writtenHere(input, ownComma) : null;
      if (says === null) continue;
      const came = `${cellRef(top + down, left + across)} came as ${input.trim()}`;
      if (isThousandfold(input, ownComma, thousands)) wrong.push(`${came}. ${says}`);
      else if (split(input) !== null) amounts.push(came);
      else other ??= `${came}. ${says}`;
    }
  }
  const [first] = wrong;
  const likeIt = wrong.length > 1 ? ` Look at ${counted(wrong.length - 1)} more like it.` : '';
  const texts =
    amounts.length === 1 ? `${amounts[0]}, which is text here` : `${counted(amounts.length)} amounts came as text`;
  const figures = amounts.length === 1 ? 'a figure of it' : 'figures of them';
  const tidy = amounts.length === 0 ? null : `${texts}. Tidy, “Split text” makes ${figures}.`;
  const said = [first && `${first}${likeIt}`, tidy].filter(Boolean).join(' ');
  return said || other;
}
