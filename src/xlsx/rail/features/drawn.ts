/**
 * What the file's charts draw and its shapes show, where those cells are elsewhere now: one entry a formula, known by its part
 * and its place there. Whoever asks what reads some cells is told of these formulas as they stand.
 */
import { contentTypesOf, partsBehind } from '../../read/workbook.ts';
import { DRAWING_TYPES, rewrittenLinks } from '../../write/shapelinks.ts';
import { CHART_FORMULAS, CHART_TYPE, CHARTEX_TYPE, shiftElements } from '../../write/shiftparts.ts';
import { frame, framed, viewOf } from '../frame.ts';
import { sheetsNow } from '../identity.ts';
import { drawnKey } from '../kinds.ts';
import { hasNow, putText } from '../replay/replayparts.ts';
import { entryAt, kept, nextId, put, standing } from '../state.ts';
import type { EntryOf } from '../types/entries.ts';
import type { BookView, PartTexts, RailFeature, RailState } from '../types/state.ts';
import { sparklineTexts } from './sparklines.ts';

type DrawnEntry = EntryOf<'drawn'>;
type Drawn = Pick<DrawnEntry, 'sheet' | 'part' | 'target' | 'at' | 'text'>;

const DRAWS: ReadonlySet<string | null> = new Set([CHART_TYPE, CHARTEX_TYPE, ...DRAWING_TYPES]);

/** A chart or a drawing with its formulas gone through in order. */
function withFormulas(text: string, type: string | null, now: (formula: string, at: number) => string): string {
  let at = 0;
  const rewrite = (formula: string) => {
    const made = now(formula, at++);
    return { text: made, changed: made !== formula, bad: false, lost: false };
  };
  return DRAWING_TYPES.has(type) ? rewrittenLinks(text, rewrite) : shiftElements(text, CHART_FORMULAS, rewrite).text;
}

/** Every such formula as it stands, with the sheet that has its chart or shape. */
export const drawnNow = kept<readonly Drawn[]>(rail => {
  const { pkg } = frame(rail).view;
  const typeOf = contentTypesOf(pkg);
  const found: Drawn[] = [];
  for (const { key: sheet, part } of sheetsNow(rail)) {
    for (const target of part === null ? [] : partsBehind(pkg, [part])) {
      if (!DRAWS.has(typeOf(target))) continue;
      withFormulas(framed(rail, target), typeOf(target), (formula, at) => {
        const text = entryAt(rail, 'drawn', drawnKey(target, at))?.text ?? formula;
        found.push({ sheet, part: part!, target, at, text });
        return formula;
      });
    }
  }
  return found;
});

/** The parts that some of them stand in. */
const drawnTexts = kept<PartTexts>(rail => {
  const typeOf = contentTypesOf(frame(rail).view.pkg);
  const changed = Map.groupBy(standing(rail, 'drawn'), ({ target }) => target);
  return new Map(
    Array.from(changed, ([target, entries]) => {
      const texts = new Map(entries.map(({ at, text }) => [at, text]));
      return [target, withFormulas(framed(rail, target), typeOf(target), (formula, at) => texts.get(at) ?? formula)];
    }),
  );
});

/** The parts in which charts, shapes or sparklines read other cells than in the frame. */
export const textsRead = kept<PartTexts>(rail => new Map([...drawnTexts(rail), ...sparklineTexts(rail)]));

/** The workbook for whoever asks what reads its cells: names, tables, charts and shapes as they stand. */
export const viewRead = kept<BookView>(rail => {
  const { view, calcView, calcTexts } = frame(rail);
  const texts = textsRead(rail);
  return texts.size === 0 ? (calcView ?? view) : viewOf(rail, new Map([...calcTexts, ...texts]));
});

/** Has them read what a formula on their sheet says now. */
export function putDrawn(
  rail: RailState,
  follow: (on: Drawn['sheet']) => (text: string) => string,
  group: number,
): void {
  for (const drawn of drawnNow(rail)) {
    const text = follow(drawn.sheet)(drawn.text);
    if (text !== drawn.text) put(rail, { ...drawn, text, id: nextId(rail), kind: 'drawn', ref: '', group });
  }
}

export const drawnFeature: RailFeature = {
  steps: {
    drawn: (rail, replay) => {
      for (const [part, text] of drawnTexts(rail)) if (hasNow(rail, replay, part)) putText(rail, replay, part, text!);
    },
  },
};
