/**
 * The commands on a sheet's view: zoom, the page map, gridlines, headings, formulas shown, pinned and split panes, the
 * tab's colour. What the page sends becomes one aspect and its value; the rail holds the rules.
 *
 * Every value here comes from the page and is read member by member.
 */

import type { TabPalette, ViewState } from '../../../bridge/types.ts';
import type { ViewAspect, ViewNow } from '../../../xlsx/rail/features/view.ts';
import { resolveColor } from '../../../xlsx/read/looks.ts';
import { pin, pinSplit, single, split } from '../../../xlsx/read/panes.ts';
import type { CellPlace, PaneSetting, TabColour } from '../../../xlsx/read/types.ts';
import { cellRef, MAX_COL, MAX_ROW, storedTint } from '../../../xlsx/read/view.ts';
import { COLOURS } from '../../formats.ts';
import { positionOf } from '../addresses.ts';
import { done, railOf, refused } from '../steps.ts';
import type { Refusal, SessionAnswer, SessionState, SheetKey } from '../types.ts';

type Sent = Readonly<Record<string, unknown>>;

const recordOf = (value: unknown): Sent => (typeof value === 'object' && value !== null ? (value as Sent) : {});
const numberOr = (value: unknown, other: number): number =>
  typeof value === 'number' && Number.isFinite(value) ? value : other;

function cellIn(value: unknown): CellPlace | null {
  const { row, col } = recordOf(value);
  const isLine = (line: unknown, last: number): line is number =>
    Number.isInteger(line) && (line as number) >= 1 && (line as number) <= last;
  return isLine(row, MAX_ROW) && isLine(col, MAX_COL) ? { row, col } : null;
}

const linesIn = (value: unknown): { readonly rows: number; readonly cols: number } => {
  const { rows, cols } = recordOf(value);
  return { rows: numberOr(rows, 0), cols: numberOr(cols, 0) };
};

const countsIn = (value: unknown): { readonly rows: number; readonly cols: number } | null => {
  const { rows, cols } = recordOf(value);
  if (!Number.isInteger(rows) || !Number.isInteger(cols)) return null;
  return { rows: Math.max(0, rows as number), cols: Math.max(0, cols as number) };
};

// ---- One change of the view -------------------------------------------------------------------------------------------------

type Wanted = { readonly ok: true; readonly aspect: ViewAspect; readonly value: unknown } | Refusal;

const wants = (aspect: ViewAspect, value: unknown): Wanted => ({ ok: true, aspect, value });

function wantedOf(change: Sent, now: ViewNow): Wanted {
  if ('mode' in change) {
    return wants('mode', change['mode'] === 'pageBreakPreview' ? 'pageBreakPreview' : 'normal');
  }
  if ('zoom' in change) return wants(now.mode === 'pageBreakPreview' ? 'mapZoom' : 'zoom', Number(change['zoom']));
  for (const aspect of ['gridlines', 'headings', 'formulas'] as const) {
    if (aspect in change) return wants(aspect, Boolean(change[aspect]));
  }
  if ('pin' in change) return pinned(change, now);
  if ('split' in change) return splitAt(recordOf(change['split']), now);
  if ('unpin' in change) return whole(recordOf(change['unpin']), now, 'pin');
  if ('unsplit' in change) return whole(recordOf(change['unsplit']), now, 'split');
  if ('tab' in change) return painted(change['tab']);
  return refused("That is not part of a sheet's view.");
}

const chosenIn = ({ sqref }: Sent, active: CellPlace): string =>
  typeof sqref === 'string' && sqref !== '' ? sqref : cellRef(active.row, active.col);

function pinned(sent: Sent, now: ViewNow): Wanted {
  const active = cellIn(sent['active']);
  if (active === null) return refused('Choose a cell to pin above and to the left of.');
  const sqref = chosenIn(sent, active);
  const standing = standingSplit(now, countsIn(sent['at']));
  if (standing !== null) return wants('panes', pinSplit(standing, { active, sqref }));
  const how = sent['pin'] === 'row' || sent['pin'] === 'col' ? sent['pin'] : 'here';
  const visible = linesIn(sent['visible']);
  const panes = pin({ how, top: numberOr(sent['top'], 1), left: numberOr(sent['left'], 1), active, sqref, visible });
  return panes === null ? refused('There is nothing above or to the left of that cell to pin.') : wants('panes', panes);
}

/** The split there is: one made here, or the file's own after the lines the page counted. */
function standingSplit({ panes, file }: ViewNow, at: ReturnType<typeof countsIn>): PaneSetting | null {
  if (panes !== null) return panes.kind === 'split' ? panes : null;
  if (file.split === null || at === null) return null;
  return { kind: 'split', ...at, pane: file.pane, topLeft: file.topLeft, selections: file.selections };
}

function splitAt(sent: Sent, now: ViewNow): Wanted {
  const active = cellIn(sent['active']);
  if (active === null) return refused('Choose a cell to split the view at.');
  const at = countsIn(sent['at']);
  const { x, y } = recordOf(sent['px']);
  const into = (value: unknown): number | null => (typeof value === 'number' && value > 0 ? value : null);
  const lines = recordOf(sent['lines']);
  const sizes = (value: unknown): number[] => (Array.isArray(value) ? value.map(size => numberOr(size, 0)) : []);
  const panes = split({
    top: numberOr(sent['top'], 1),
    left: numberOr(sent['left'], 1),
    active,
    sqref: chosenIn(sent, active),
    visible: linesIn(sent['visible']),
    at,
    px: at === null ? null : { x: into(x), y: into(y) },
    lines: { rows: sizes(lines['rows']), cols: sizes(lines['cols']) },
    digits: Math.max(1, numberOr(sent['digits'], 3)),
    dpi: numberOr(sent['dpi'], 96),
    zoom: now.zoom,
  });
  return panes === null
    ? refused('There is nothing above or to the left of that cell to split off.')
    : wants('panes', panes);
}

/** One window again. On a sheet saved without panes, those made here just go, and without any nothing changes. */
function whole(sent: Sent, { file }: ViewNow, from: 'pin' | 'split'): Wanted {
  if (file.pane === null) return wants('panes', null);
  const active = cellIn(sent['active']) ?? { row: 1, col: 1 };
  return wants('panes', { ...single({ active, sqref: chosenIn(sent, active), topLeft: file.topLeft }), from });
}

function painted(sent: unknown): Wanted {
  if (sent === null) return wants('tab', null);
  const { rgb, theme, tint } = recordOf(sent);
  const hex = typeof rgb === 'string' ? /^#?([0-9a-f]{6})$/i.exec(rgb)?.[1] : undefined;
  if (hex !== undefined) return wants('tab', { rgb: hex.toUpperCase() } satisfies TabColour);
  if (Number.isInteger(theme) && (theme as number) >= 0 && (theme as number) <= 11) {
    return wants('tab', { theme: theme as number, tint: storedTint(numberOr(tint, 0)) } satisfies TabColour);
  }
  return refused('That is not a colour a tab can have.');
}

// ---- The palette of tab colours ---------------------------------------------------------------------------------------------

const SLOTS = ['Light 1', 'Dark 1', 'Light 2', 'Dark 2', ...[1, 2, 3, 4, 5, 6].map(n => `Accent ${n}`)];

/** Five shades of a colour, by how light it is. */
function tintsOf(hex: string): readonly number[] {
  const parts = [0, 2, 4].map(at => Number.parseInt(hex.slice(at, at + 2), 16));
  const lightness = (Math.max(...parts) + Math.min(...parts)) / 510;
  if (lightness >= 0.95) return [-0.05, -0.15, -0.25, -0.35, -0.5];
  if (lightness <= 0.05) return [0.5, 0.35, 0.25, 0.15, 0.05];
  if (lightness < 0.2) return [0.9, 0.75, 0.5, 0.25, 0.1];
  if (lightness > 0.8) return [-0.1, -0.25, -0.5, -0.75, -0.9];
  return [0.8, 0.6, 0.4, -0.25, -0.5];
}

function tabPalette({ prep: { theme, reader, lookTexts } }: SessionState): TabPalette {
  const indexed = reader.styles.indexed;
  // A colour is named by its place in the file's own theme.
  const slots = lookTexts.theme === '' ? [] : SLOTS;
  return {
    theme: slots.flatMap((name, slot) => {
      const own = theme.colors[slot];
      if (own == null) return [];
      const shade = (tint: number) => ({
        theme: slot,
        tint,
        hex: resolveColor({ theme: slot, tint }, { theme, indexed }) ?? '#000000',
      });
      return { name, colours: [0, ...tintsOf(own)].map(shade) };
    }),
    standard: COLOURS.slice(1).map(({ hex, name }) => ({ rgb: hex, name })),
  };
}

// ---- Members ------------------------------------------------------------------------------------------------------------------

/** What is chosen, as a reference the file can hold. */
const SQREF = /^(?:[A-Z]{1,3}\d*(?::[A-Z]{0,3}\d*)?|\d+:\d+)$/;
const PARTS: readonly unknown[] = ['topLeft', 'topRight', 'bottomLeft', 'bottomRight'];

export function viewMembers(session: SessionState) {
  /** The sheet's part, for a sheet of cells. */
  const partOf = (key: SheetKey): string | null => {
    const sheet = session.prep.book.sheets[positionOf(session, key)];
    return sheet?.type === 'worksheet' ? sheet.part : null;
  };

  return {
    view: (
      key: SheetKey,
      change: unknown,
    ): SessionAnswer<{ readonly view: ViewAspect; readonly relayout: boolean }> => {
      const part = partOf(key);
      if (part === null) return refused('Only a sheet of cells has a view of its own to change.');
      const rail = railOf(session);
      const wanted = wantedOf(recordOf(change), rail.viewNow(part));
      if (!wanted.ok) return wanted;
      const { aspect, value } = wanted;
      const answer = rail.viewChange(key, aspect, value);
      return answer.ok ? done(session, { view: aspect, relayout: aspect !== 'tab' }) : refused(answer.why);
    },

    tabPalette: () => tabPalette(session),

    /** Where the window stands on a sheet pinned or split here: kept for the save, and no change of its own. */
    viewPlace: (key: SheetKey, place: unknown): { readonly ok: boolean } => {
      const { rail } = session;
      const sent = recordOf(place);
      const [active, main] = [cellIn(sent['active']), cellIn(sent['main'])];
      if (rail === null || session.readOnly || active === null || main === null) return { ok: false };
      const { sqref, part } = sent;
      return {
        ok: rail.viewPlaced(key, {
          active,
          main,
          lead: cellIn(sent['lead']),
          sqref: typeof sqref === 'string' && SQREF.test(sqref) ? sqref : null,
          part: PARTS.includes(part) ? (part as string) : null,
        }),
      };
    },

    viewOf: (key: SheetKey): ViewState | null => {
      const part = partOf(key);
      if (part === null) return null;
      const { zoom, mapZoom, mode, gridlines, headings, formulas, panes, tab, file } = railOf(session).viewNow(part);
      const inMap = mode === 'pageBreakPreview';
      return {
        zoom: inMap ? mapZoom : zoom,
        gridlines,
        headings,
        formulas,
        pinned: panes === null ? file.frozen !== null : panes.kind === 'pin',
        split: panes === null ? file.split !== null : panes.kind === 'split',
        tab,
        mode: inMap ? 'pageBreakPreview' : 'normal',
      };
    },
  };
}
