/** What stands beside a plot to say what its axes count: the room that it takes, and where it is written. */
import { type Canvas, type Place, shareOfChart } from './canvas.ts';
import type { Room } from './legend.ts';
import { lineOf, widestOf, wrapped } from './text.ts';
import type { Box, ChartModel, ChartTextLook, ChartTitle, GroupNow, PlotTools } from './types.ts';

/** What a title's box has above and below its lines, in points. */
export const TITLE_AIR = 3;
/** How far it stands from the labels of its axis. */
const BESIDE_LABELS = 4.5;
/** How far it stands from a plot that was put by hand. */
const APART = 2.8;
/** The share of the chart along which a title is written before it takes another line. */
export const LONGEST = 0.8;

type Side = 'l' | 'r' | 't' | 'b';
type TitlePlaced = {
  readonly title: ChartTitle;
  readonly side: Side;
  readonly lines: readonly string[];
  readonly turned: number;
  /** Its axis has no labels. */
  readonly isBare: boolean;
  /** Where its middle lies, from the left or from the top. */
  readonly at: number;
};

const SIDES: readonly string[] = ['l', 'r', 't', 'b'] satisfies readonly Side[];

export function axisTitles(
  groups: readonly GroupNow[],
  { axes, plotLayout }: ChartModel,
  from: Room,
  area: PlotTools['area'],
) {
  let room = from;
  const laid: TitlePlaced[] = [];
  for (const id of new Set(groups.flatMap(({ axIds }) => axIds))) {
    const axis = axes.get(id);
    if (!axis?.title || !SIDES.includes(axis.side)) continue;
    const { title } = axis;
    const side = axis.side as Side;
    const isBeside = side === 'l' || side === 'r';
    const turned = title.turned ?? (isBeside ? -90 : 0);
    const along = turned === 0 ? area.w : area.h;
    const lines = (title.text ?? 'Axis Title').split('\n').flatMap(line => wrapped(line, title.style, LONGEST * along));
    const isAcross = isBeside === (turned === 0);
    const thick = (isAcross ? widestOf(lines, title.style) : lines.length * lineOf(title.style)) + TITLE_AIR;
    const isFirst = side === 'l' || side === 't';
    const edge = room[ROOM[side]];
    const isBare = axis.deleted || axis.labelsAt === 'none';
    laid.push({ title, side, lines, turned, isBare, at: edge + (isFirst ? thick : -thick) / 2 });
    const taken = thick + (isBare ? 0 : BESIDE_LABELS);
    if (!title.overPlot) room = { ...room, [ROOM[side]]: edge + (isFirst ? taken : -taken) };
  }
  return {
    room,
    draw: (canvas: Canvas, inner: Box, ink: string): void => {
      for (const { title, side, lines, turned, isBare, at: own } of laid) {
        const { style, placed } = title;
        const [long, thick] = [widestOf(lines, style), lines.length * lineOf(style) + TITLE_AIR];
        const [w, h] = turned === 0 ? [long, thick] : [thick, long];
        // It keeps to a plot that somebody made smaller.
        const at = isBare && side === 'l' && plotLayout?.inner ? Math.max(own, inner.x - w / 2 - APART) : own;
        const given = placed && shareOfChart({ ...placed, w: 0, h: 0 }, area);
        const middle: Place =
          given !== null
            ? [given.x + w / 2, given.y + h / 2]
            : side === 'l' || side === 'r'
              ? [at, inner.y + inner.h / 2]
              : [inner.x + inner.w / 2, at];
        canvas.backdrop({ x: middle[0] - w / 2, y: middle[1] - h / 2, w, h }, title.boxLook);
        writeTitle(canvas, middle, lines, style, ink, turned);
      }
    },
  };
}

const ROOM = { l: 'left', r: 'right', t: 'top', b: 'bottom' } as const satisfies Record<Side, keyof Room>;

/** Lines of words round a place, turned with all of them. */
export function writeTitle(
  canvas: Canvas,
  [x, y]: Place,
  lines: readonly string[],
  look: ChartTextLook,
  ink: string,
  turned = 0,
): void {
  const angle = (turned / 180) * Math.PI;
  for (const [i, line] of lines.entries()) {
    const off = (i - (lines.length - 1) / 2) * lineOf(look);
    const at: Place = [x - off * Math.sin(angle), y + off * Math.cos(angle)];
    canvas.words(at, line, look, look.color ?? ink, { anchor: 'middle', ...(turned !== 0 && { rot: turned }) });
  }
}
