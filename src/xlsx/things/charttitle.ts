/**
 * A chart's own title: read, and given other words. Only a title in Excel's default look can be changed: the words of any
 * other would have to take a look that somebody gave them.
 */
import { decodeWords } from '../read/spelling.ts';
import { escapeText } from '../write/splice.ts';
import makes from './chartmakes.json' with { type: 'json' };
import { filled } from './filled.ts';

/** A title's words as a chart holds them. */
export const richTitle = (words: string): string => filled(makes.rich, { words: escapeText(words) });

const [BEFORE, AFTER] = makes.rich.split('{{words}}') as [string, string];
/** What follows the words of a title: what is left of the automatic one. */
const LOOK = makes.title.slice(makes.title.indexOf('<c:overlay'));

type Span = { readonly start: number; readonly end: number };

function titleIn(text: string): Span | null {
  const chart = text.indexOf('<c:chart>');
  const plot = chart < 0 ? -1 : text.indexOf('<c:plotArea>', chart);
  const start = chart < 0 ? -1 : text.indexOf('<c:title>', chart);
  const close = start < 0 ? -1 : text.indexOf('</c:title>', start);
  const end = close + '</c:title>'.length;
  return plot < 0 || close < 0 || end > plot ? null : { start, end };
}

/** Excel cuts the words where somebody once set the cursor, and leaves a mark behind them: neither is a look. */
function inOnePiece(block: string): string {
  const end = block.indexOf('</a:p></c:rich>');
  const mark = block.lastIndexOf('<a:endParaRPr', end);
  const marked = mark > block.lastIndexOf('</a:r>', end) ? block.slice(0, mark) + block.slice(end) : block;
  return marked.replaceAll(`${RUN.slice(0, -2)} baseline="0"/>`, RUN).replaceAll(`</a:t></a:r><a:r>${RUN}<a:t>`, '');
}

const RUN = '<a:rPr lang="en-US"/>';

function wordsOfTitle(written: string): string | null {
  const block = inOnePiece(written);
  const start = `<c:title>${BEFORE}`;
  const end = AFTER + LOOK;
  if (!block.startsWith(start) || !block.endsWith(end) || block.length < start.length + end.length) return null;
  const words = block.slice(start.length, block.length - end.length);
  if (/[<>]/.test(words)) return null;
  return decodeWords(words);
}

/**
 * A chart with the language of its title's words read as English: Excel marks them in the computer's own, which is no look.
 * What the functions below are given.
 */
export function inEnglish(text: string): string {
  const title = titleIn(text);
  if (title === null) return text;
  const { start, end } = title;
  return text.slice(0, start) + text.slice(start, end).replace(/ lang="[^"]*"/g, ' lang="en-US"') + text.slice(end);
}

/** Why a chart's title cannot be given other words, or null. */
export function titleProblem(text: string): string | null {
  const title = titleIn(text);
  if (title === null) return 'This chart has no title. Putting one on is not built yet.';
  const block = text.slice(title.start, title.end);
  return block === makes.title || wordsOfTitle(block) !== null
    ? null
    : "This chart's title has a look of its own. Changing its words is not built yet.";
}

/** The chart with its title's words changed. Called only after `titleProblem` said nothing. */
export function withTitle(text: string, words: string): string {
  const title = titleIn(text);
  if (title === null) throw new Error('charttitle: a chart without a title');
  return `${text.slice(0, title.start)}<c:title>${richTitle(words)}${LOOK}${text.slice(title.end)}`;
}

/** The words of a chart's own title; null for Excel's automatic one. */
export function titleWords(text: string): string | null {
  const title = titleIn(text);
  return title && wordsOfTitle(text.slice(title.start, title.end));
}
