/** A chart's own title: read, put on, and given other words in the look that its words have. */
import { decodeWords } from '../read/spelling.ts';
import { attr, findTag, findTagsAmong, items, region } from '../read/tags.ts';
import type { Region, Splice, TagRecord } from '../read/types.ts';
import { endOf } from '../write/elements.ts';
import { prefixAt } from '../write/namespaces.ts';
import { applySplices, escapeText, opened, prefixOf, tagWithAttr, withColon } from '../write/splice.ts';
import makes from './chartmakes.json' with { type: 'json' };
import { A_NS } from './drawing.ts';
import { filled } from './filled.ts';

/** A title's words as a chart made here holds them. */
export const richTitle = (words: string): string => filled(makes.rich, { words: escapeText(words) });

/** What stands in a chart before its plot: its own title among it, and none of those of its axes. */
function headOf(text: string): { readonly chart: TagRecord; readonly end: number } | null {
  const chart = findTag(text, 'chart');
  const plot = findTag(text, 'plotArea', chart?.end);
  return chart === null || plot === null ? null : { chart, end: plot.start };
}

function titleIn(text: string): Region | null {
  const head = headOf(text);
  return head && region(text, 'title', head.chart.end, head.end);
}

/** What a piece of text says of itself besides its look: its language, and what a spelling check left there. */
const NO_LOOK = / (?:lang|altLang|dirty|err|smtClean|noProof)=(?:"[^"]*"|'[^']*')| baseline="0"/g;

type Piece = { readonly start: number; readonly end: number; readonly words: Region };

/**
 * The pieces that written words are kept in, where they are one line in one look: Excel cuts them where somebody once set the
 * cursor. Null for any other words.
 */
function piecesIn(text: string, rich: Region): readonly Piece[] | null {
  const [line, ...others] = items(text, 'p', rich.start, rich.end).filter(({ tag }) => !tag.empty);
  if (line === undefined || others.length > 0) return null;
  if (findTagsAmong(text, new Set(['br', 'fld']), line.start, line.end).length > 0) return null;
  const looks = new Set<string>();
  const pieces = items(text, 'r', line.start, line.end).map(({ tag, start, end }): Piece | null => {
    const look = findTag(text, 'rPr', start, end);
    const said = look ? text.slice(look.start, endOf(text, look)).replace(NO_LOOK, '') : '';
    looks.add(said === `<${look?.name}/>` ? '' : said);
    const words = region(text, 't', start, end);
    return words && { start: tag.start, end: endOf(text, tag), words };
  });
  return looks.size === 1 && pieces.every(piece => piece !== null) ? pieces : null;
}

/** Why a chart's title cannot be given other words, or null. */
export function titleProblem(text: string): string | null {
  if (headOf(text) === null) return 'This chart is written in a way this app cannot read, so it is left as it is.';
  const title = titleIn(text);
  if (title === null) return null;
  const rich = region(text, 'rich', title.start, title.end);
  if (rich === null) {
    const cell = findTag(text, 'strRef', title.start, title.end);
    return cell && "This chart's title shows what a cell says: type the words there.";
  }
  return piecesIn(text, rich) === null
    ? "This chart's title has a look of its own. Changing its words is not built yet."
    : null;
}

/** The chart with these words for its title. Called only after `titleProblem` said nothing. */
export function withTitle(text: string, words: string): string {
  const title = titleIn(text);
  if (title === null) return withTitle(withEmptyTitle(text), words);
  const rich = region(text, 'rich', title.start, title.end);
  const splices = rich === null ? [written(text, title, words)] : reworded(piecesIn(text, rich) ?? [], words);
  return applySplices(text, splices, 'chart title');
}

/** A title that says nothing yet, above the plot, where the chart had none or Excel's automatic one. */
function withEmptyTitle(text: string): string {
  const head = headOf(text);
  if (head === null) throw new Error('charttitle: a chart without a plot');
  const { chart, end } = head;
  const c = withColon(prefixOf(chart.name));
  const none = findTag(text, 'autoTitleDeleted', chart.end, end);
  const splices = [{ at: chart.end, end: chart.end, insert: `<${c}title><${c}overlay val="0"/></${c}title>` }];
  if (none !== null) {
    const shown = tagWithAttr(text.slice(none.start, none.end), 'val', '0', []);
    splices.push({ at: none.start, end: none.end, insert: shown });
  }
  return applySplices(text, splices, 'chart title');
}

const reworded = ([first, ...others]: readonly Piece[], words: string): Splice[] => [
  { at: first!.words.start, end: first!.words.end, insert: escapeText(words) },
  ...others.map(({ start, end }) => ({ at: start, end, insert: '' })),
];

/** An automatic title's own words, in the look that it has. */
function written(text: string, title: Region, words: string): Splice {
  const look = region(text, 'txPr', title.start, title.end);
  const end = look && findTag(text, 'endParaRPr', look.start, look.end);
  const c = withColon(prefixOf(title.tag.name));
  const known = look
    ? prefixOf(findTag(text, 'p', look.start, look.end)?.name ?? '')
    : prefixAt([findTag(text, 'chartSpace')], A_NS);
  const a = withColon(known ?? 'a');
  const run = `<${a}r><${a}rPr lang="${attr(end, 'lang') ?? 'en-US'}"/><${a}t>${escapeText(words)}</${a}t></${a}r>`;
  const line = `<${a}p><${a}pPr><${a}defRPr/></${a}pPr></${a}p>`;
  const plain = look ? text.slice(look.start, look.end) : `<${a}bodyPr/><${a}lstStyle/>${line}`;
  const open = end && look ? plain.slice(0, end.start - look.start) : plain.slice(0, plain.lastIndexOf(`</${a}p>`));
  const declared = known === null ? ` xmlns:a="${A_NS}"` : '';
  const insert = `<${c}tx><${c}rich${declared}>${open}${run}</${a}p></${c}rich></${c}tx>`;
  if (!title.tag.empty) return { at: title.start, end: title.start, insert };
  const { start, end: after, name } = title.tag;
  return { at: start, end: after, insert: `${opened(text.slice(start, after))}${insert}</${name}>` };
}

/** The words of a chart's own title; null for Excel's automatic one, and for words in several looks or lines. */
export function titleWords(text: string): string | null {
  const title = titleIn(text);
  const rich = title && region(text, 'rich', title.start, title.end);
  const pieces = rich && piecesIn(text, rich);
  return pieces?.map(({ words }) => decodeWords(text.slice(words.start, words.end))).join('') ?? null;
}
