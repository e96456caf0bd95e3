/** What a person drew inside a chart: word boxes, forms and lines that lie over it, in shares of its size. */
import { EMU_PER_PX, shapeFacts, straightLine } from '../../read/shapes.ts';
import { elements, region } from '../../read/tags.ts';
import type { Region, ShapeFacts, ThemeFacts } from '../../read/types.ts';
import { lineOf, wrapped } from './text.ts';
import type { Box, ChartItem } from './types.ts';

const PT_PER_PX = 0.75;
const EMU_PER_PT = EMU_PER_PX / PT_PER_PX;

/** The drawing that a chart's part relates to, at the chart's size in points. */
export function overlay(text: string, theme: ThemeFacts | null, w: number, h: number): readonly ChartItem[] {
  return elements(text, 'relSizeAnchor').flatMap((anchor): readonly ChartItem[] => {
    const box = boxIn(text, anchor, w, h);
    const line = region(text, 'cxnSp', anchor.start, anchor.end);
    if (line !== null) return lineIn(text, line, box, theme);
    const shape = region(text, 'sp', anchor.start, anchor.end);
    if (shape === null) return [];
    const facts = shapeFacts(text, shape, theme);
    return [...plateOf(facts, box), ...wordsOf(facts, box, theme?.minorFont ?? '')];
  });
}

function boxIn(text: string, { start, end }: Region, w: number, h: number): Box {
  const corner = (local: string): readonly [x: number, y: number] => {
    const found = region(text, local, start, end);
    const share = (axis: string): number => {
      const said = found && region(text, axis, found.start, found.end);
      return said ? Number(text.slice(said.start, said.end)) || 0 : 0;
    };
    return [share('x') * w, share('y') * h];
  };
  const [[x, y], [right, bottom]] = [corner('from'), corner('to')];
  return { x, y, w: right - x, h: bottom - y };
}

function lineIn(text: string, line: Region, { x, y, w, h }: Box, theme: ThemeFacts | null): readonly ChartItem[] {
  const drawn = straightLine(text, line, shapeFacts(text, line, theme));
  if (!drawn?.colour) return [];
  const rises = drawn.flipH !== drawn.flipV;
  const [y1, y2] = rises ? [y + h, y] : [y, y + h];
  const { colour: stroke, width, dashes } = drawn;
  return [{ t: 'line', x1: x, y1, x2: x + w, y2, stroke, sw: width * PT_PER_PX, dashes }];
}

/** Of a form that is no rectangle its words are shown alone. */
function plateOf({ prst, fill, line }: ShapeFacts, box: Box): readonly ChartItem[] {
  if (prst !== 'rect' || (fill === null && line === null)) return [];
  return [{ t: 'rect', ...box, fill, stroke: line?.colour ?? null, sw: (line?.width ?? 0) * PT_PER_PX }];
}

function wordsOf({ words, say }: ShapeFacts, box: Box, font: string): readonly ChartItem[] {
  if (!words || say === null) return [];
  const { size, colour: color, bold, italic } = say;
  const [left, top, right, bottom] = say.insets.map(emu => emu / EMU_PER_PT) as [number, number, number, number];
  const look = { size, font, bold };
  const room = box.w - left - right;
  const lines = words.split('\n').flatMap(one => (say.wrap ? wrapped(one, look, room) : [one]));
  const high = lineOf(look);
  const over = box.h - top - bottom - lines.length * high;
  const first = box.y + top + (say.anchor === 'ctr' ? over / 2 : say.anchor === 'b' ? over : 0);
  const [anchor, x] =
    say.algn === 'ctr'
      ? (['middle', box.x + left + room / 2] as const)
      : say.algn === 'r'
        ? (['end', box.x + box.w - right] as const)
        : (['start', box.x + left] as const);
  return lines.map((s, at): ChartItem => {
    return { t: 'text', x, y: first + (at + 0.5) * high, s, ...look, color, italic, anchor, line: 'middle' };
  });
}
