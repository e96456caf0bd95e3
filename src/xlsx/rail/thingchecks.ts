/** What may be done to one thing on a sheet: asked before it is changed, answered with a sentence or nothing. */
import { readRels } from '../read/workbook.ts';
import { CHART_REL, COLORS_REL, STYLE_REL } from '../things/chartmake.ts';
import { titleProblem } from '../things/charttitle.ts';
import { ridsIn } from '../things/drawing.ts';
import { IMAGE_REL } from '../things/drawingwritten.ts';
import { fileChartOf, type ThingNow, thingsOfFile } from './features/things.ts';
import { openedView } from './frame.ts';
import { partOfSheet } from './identity.ts';
import type { SheetKey } from './types/entries.ts';
import type { RailState } from './types/state.ts';

/** How a sentence begins that is about a thing. */
export const calledThing = ({ name }: Pick<ThingNow, 'name'>): string => name || 'That';

export function moveProblem(thing: ThingNow): string | null {
  const name = calledThing(thing);
  if (thing.local === 'absoluteAnchor' || thing.anchor === null || thing.tied) {
    return `${name} is kept in a way this app does not move yet.`;
  }
  return null;
}

const holdsMore = (name: string): string =>
  `${name} holds more than its look and colours (pictures or shapes of its own, say). Taking it away is not built yet.`;

/** What a chart may relate to and still be taken away with all that is its own. */
const LOOKS: ReadonlySet<string> = new Set([STYLE_REL, COLORS_REL]);

function removeProblem(rail: RailState, key: SheetKey, thing: ThingNow): string | null {
  if (thing.made) return null;
  const name = calledThing(thing);
  if (thing.kind === 'chart' && fileChartOf(rail, key, thing.id) === null) {
    return `${name} could not be found in the workbook, so it is left as it is.`;
  }
  if (thing.tied || thing.kind === 'object') {
    return `${name} is a control, a slicer or the like. Taking it away is not built yet.`;
  }
  const { drawing, text, things } = thingsOfFile(rail, partOfSheet(rail, key) ?? '');
  const held = things.find(({ id }) => id === thing.id);
  if (drawing === null || held === undefined) return null;
  const { pkg } = openedView(rail);
  const rels = readRels(pkg, drawing);
  for (const rid of ridsIn(text, held.start, held.end)) {
    const rel = rels.get(rid);
    if (rel === undefined || rel.external || rel.type === IMAGE_REL) continue;
    if (rel.type !== CHART_REL) return holdsMore(name);
    // In a group too a chart goes with its own look and colours, and with nothing else.
    const own = [...readRels(pkg, rel.target).values()];
    if (own.some(({ type, external }) => external || !LOOKS.has(type))) return holdsMore(name);
  }
  return null;
}

/** Why a chart of the file's cannot be given a title. */
function retitleProblem(rail: RailState, key: SheetKey, thing: ThingNow): string | null {
  const chart = fileChartOf(rail, key, thing.id);
  return chart === null
    ? `${calledThing(thing)} could not be found in the workbook, so its title is left as it is.`
    : titleProblem(chart.text);
}

export const thingChecksMembers = {
  moveProblem: (_rail: RailState, thing: ThingNow) => moveProblem(thing),
  removeProblem,
  retitleProblem,
};
