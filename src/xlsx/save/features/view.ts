/**
 * How a sheet is shown, read back: its zoom, page map, gridlines, headings, formulas, panes and the colour of its tab, as
 * the standing changes say and otherwise as they were.
 */
import { papered, printer } from '../../rail/features/paper.ts';
import { type ViewNow, viewed, viewNow } from '../../rail/features/view.ts';
import { panesXml } from '../../read/panes.ts';
import * as tags from '../../read/tags.ts';
import type { SavedView } from '../../read/types.ts';
import { readView } from '../../read/view.ts';
import { type PrinterPaper, readPaper } from '../../tools/paper.ts';
import { endOf, foundAt, innerOf, without } from '../text.ts';
import type { ReadBack, SheetClaims } from '../types.ts';
import { isMadePage } from './paper.ts';

/** The attributes of a view that are read back one by one. */
const OWN: ReadonlySet<string> = new Set([
  'zoomScale',
  'zoomScaleNormal',
  'showGridLines',
  'showRowColHeaders',
  'showFormulas',
  'topLeftCell',
  'tabSelected',
  'view',
  'zoomScaleSheetLayoutView',
]);

/** A sheet's first view, whole; null for none. */
function viewIn(text: string): string | null {
  // The views of a sheet stand before its cells, so the search ends where sheetData starts and
  // does not run through the whole table.
  const head = tags.findTag(text, 'sheetData')?.start ?? text.length;
  const tag = tags.findTag(text, 'sheetView', 0, head);
  return tag === null ? null : foundAt(text, tag).text;
}

/** What a sheet without a view is shown by. */
const NO_VIEW = '<sheetView workbookViewId="0"/>';

const viewWords = (view: string): string => (view === 'pageBreakPreview' ? 'page map' : `${view} view`);

function viewProblems(name: string, was: string, now: string, wanted: ViewNow): string[] {
  const after = viewIn(now);
  // A sheet that had no view is compared with a bare one, so a view made for it may not say
  // anything more than workbookViewId="0" beyond what is checked below.
  const before = viewIn(was) ?? NO_VIEW;
  if (after === null) return before === NO_VIEW ? [] : [`${name}: its view is gone`];
  const [old, got] = [readView(before), readView(after)];
  const { changed } = wanted;
  const problems: string[] = [];
  const say = (phrase: string): void => void problems.push(`${name}: ${phrase}`);

  const attrsOf = (view: string): ReadonlyMap<string, string> => tags.readTag(view, 0)?.attrs ?? new Map();
  // Names and values are compared in the order written. Whatever is not in OWN has to stay as it
  // was, so rightToLeft going from "0" to "1" is caught here.
  const others = (view: string): string => JSON.stringify([...attrsOf(view)].filter(([key]) => !OWN.has(key)));
  if (others(before) !== others(after)) say('its view says something else besides what was changed');

  const mode = changed.has('mode') ? wanted.mode : old.view;
  if (got.view !== mode) say(`it is in the ${viewWords(got.view)}, and should be in the ${viewWords(mode)}`);

  // The zoom being read is that of the mode the sheet is in, so a change of mode alone can move
  // it, too.
  const moved = changed.has('zoom') || changed.has('mapZoom') || changed.has('mode');
  // In the page map zoomScale holds the map's zoom, and the normal view's zoom is kept in
  // zoomScaleNormal. With a map zoom of 60 and a zoom of 100, the view has to read 60 and 100.
  const meant = wanted.mode === 'pageBreakPreview' ? wanted.mapZoom : wanted.zoom;
  const zoom = moved ? meant : old.zoom;
  const normal = moved ? wanted.zoom : old.zoomNormal;
  // One phrase serves both numbers and names the first. A wrong zoomNormal alone therefore reads
  // "its zoom is 150%, and should be 150%".
  if (got.zoom !== zoom || got.zoomNormal !== normal) say(`its zoom is ${got.zoom}%, and should be ${zoom}%`);
  const mapZoom = (view: string): string | undefined => attrsOf(view).get('zoomScaleSheetLayoutView');
  // A changed zoom has to be written out: a missing attribute becomes NaN, which equals nothing.
  // An unchanged one is compared as text, and missing on both sides counts as the same.
  const mapped = changed.has('mapZoom')
    ? Number(mapZoom(after)) === wanted.mapZoom
    : mapZoom(after) === mapZoom(before);
  if (!mapped) say("its page map's zoom is not the one given it here");

  for (const [key, words] of [
    ['gridlines', 'gridlines'],
    ['headings', 'row numbers and column letters'],
    ['formulas', 'formulas'],
  ] as const) {
    const should = changed.has(key) ? wanted[key] : old[key];
    if (got[key] !== should) {
      say(`its ${words} ${got[key] ? 'show' : 'are hidden'}, and should ${should ? 'show' : 'be hidden'}`);
    }
  }
  for (const phrase of paneProblems(old, got, wanted)) say(phrase);

  // Panes and selections were judged by paneProblems, so they are taken out first; what is left,
  // such as an extLst, must be the same text.
  const rest = (view: string): string => {
    const tag = tags.readTag(view, 0);
    return tag === null ? '' : without(without(innerOf(view, tag), 'pane'), 'selection');
  };
  if (rest(before) !== rest(after)) say('its view holds something else that changed');
  return problems;
}

function* paneProblems(old: SavedView, got: SavedView, { changed, panes, zoom }: ViewNow): Generator<string> {
  if (changed.has('panes')) {
    // The panes asked for are written out and read again by readView, so both sides have the
    // reader's own form and can be compared as JSON. No panes means an empty view.
    const meant = readView(`<sheetView>${panes === null ? '' : panesXml(panes, zoom, '')}</sheetView>`);
    const [pane, wantedPane] = [JSON.stringify(got.pane), JSON.stringify(meant.pane)];
    if (pane !== wantedPane) yield `its panes are ${pane}, and should be ${wantedPane}`;
    const [chosen, wantedChosen] = [JSON.stringify(got.selections), JSON.stringify(meant.selections)];
    if (chosen !== wantedChosen) yield `what its panes have chosen is ${chosen}, and should be ${wantedChosen}`;
    const place = panes?.topLeft ?? null;
    if (got.topLeft !== place) yield `it is scrolled to ${got.topLeft ?? 'A1'}, and should be at ${place ?? 'A1'}`;
    return;
  }
  // The file's own split moves with the zoom.
  const split = changed.has('zoom') && old.pane !== null && (old.pane.state ?? 'split') === 'split';
  // Where a split moved with the zoom, its two distances are left out of the comparison, but the
  // pane's first cell, the selections and the scroll place still have to match. Frozen panes keep
  // their numbers in it.
  const placed = ({ pane, selections, topLeft }: SavedView): string =>
    JSON.stringify([split && pane !== null ? { ...pane, xSplit: null, ySplit: null } : pane, selections, topLeft]);
  if (placed(old) !== placed(got)) yield 'its panes changed, and nothing pinned or split them';
}

/** The paper of a sheet put in the page map, which Excel gives this computer's page where it had none. */
function mappedPageProblems(name: string, was: string, now: string, printer: PrinterPaper): string[] {
  const paperOf = (text: string): ReadonlyMap<string, string> => {
    const setUp = tags.findTag(text, 'pageSetUpPr', 0, tags.findTag(text, 'sheetData')?.start);
    const own = readPaper(text).elements;
    return setUp === null ? own : new Map([...own, ['pageSetUpPr', text.slice(setUp.start, endOf(text, setUp))]]);
  };
  const [before, after] = [paperOf(was), paperOf(now)];
  const problems: string[] = [];
  // Going through the names of both sides finds an element that went as well as one that came.
  for (const local of new Set([...before.keys(), ...after.keys()])) {
    if (before.get(local) === after.get(local)) continue;
    // Just one difference can be right: a pageSetup where there was none. It then has to be the
    // printer's page; a pageSetup that was there and changed is a problem like any other.
    const given = local === 'pageSetup' && !before.has(local) ? after.get(local) : undefined;
    if (given === undefined) problems.push(`${name}: its ${local} changed, and nothing changed it`);
    else if (!isMadePage(readPaper(now), printer)) {
      problems.push(`${name}: the page it was given in the page map is not the printer's`);
    }
  }
  return problems;
}

/** The mark of the selected tab moves only with the sheet in front. */
function selectedProblems(name: string, was: string, now: string): string[] {
  const markOf = (text: string): string | null => tags.attr(tags.findTag(text, 'sheetView'), 'tabSelected');
  return markOf(was) === markOf(now)
    ? []
    : [`${name}: its tab was selected or let go, and nothing brought it to the front`];
}

export const viewReadBack: ReadBack = {
  kinds: ['view'],
  sheet: ({ rail, front }, { name }, part): SheetClaims | null => {
    if (!viewed(rail, part)) return null;
    const wanted = viewNow(rail, part);
    const { changed, mode, tab } = wanted;
    // The tab's colour is handed on apart, as tab, so a change of it alone does not have the view
    // read here.
    const shows = [...changed].some(aspect => aspect !== 'tab');
    const mapped = changed.has('mode') && mode === 'pageBreakPreview';
    return {
      cuts: { viewed: shows, papered: mapped },
      ...(changed.has('tab') ? { tab } : {}),
      // A sheet whose paper was changed, too, is not held to the printer's page. The sheets that
      // front names as selected and unselected are left out of the last check, because their mark
      // is meant to move.
      problems: (was, now) => [
        ...(mapped && !papered(rail, part) ? mappedPageProblems(name, was, now, printer(rail)) : []),
        ...(shows ? viewProblems(name, was, now, wanted) : []),
        ...(shows && part !== front.selected && part !== front.unselected ? selectedProblems(name, was, now) : []),
      ],
    };
  },
};
