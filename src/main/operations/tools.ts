/** The Books, Money and Numbers tools, what-if tables and saved cases. */
import { readTwoWays } from '../../bridge/figures.ts';
import type { ToolFigures } from '../../bridge/types.ts';
import { writesComma } from '../formats.ts';
import { recordIn, refused, textIn } from './checks.ts';
import { afterChange } from './replies.ts';
import type { Answers, Shell } from './types.ts';

/** All that any of the tools is given. */
const FIGURES: readonly (keyof ToolFigures)[] = [
  ...(['rate', 'way', 'against', 'asAt', 'cost', 'life', 'left', 'method', 'borrowed', 'years', 'fixed'] as const),
  ...(['price', 'each', 'how', 'from', 'col', 'first', 'worst', 'best', 'goal', 'changing'] as const),
];

const MOST_LETTERS = 200;

function figuresIn(sent: unknown): ToolFigures {
  const options = recordIn(sent);
  const given = FIGURES.flatMap(name => {
    const value = options[name];
    if (value === undefined || value === null) return [];
    return [[name, typeof value === 'number' ? value : textIn(value).slice(0, MOST_LETTERS)] as const];
  });
  return Object.fromEntries(given);
}

/** Why one of the figures cannot be taken where decimals have a comma, or null. */
function problemIn(given: ToolFigures): string | null {
  for (const value of Object.values(given)) {
    const why = typeof value === 'string' ? readTwoWays(value) : null;
    if (why !== null) return why;
  }
  return null;
}

/** More than a case has cells, so that the session can say so. */
const MOST_FIGURES = 40;

const cut = (value: unknown, most: number): string => (typeof value === 'string' ? value.slice(0, most) : '');

/** A note is cut only where it is far too long: it would lose its newest lines, and the session says what is too long. */
function caseIn(sent: unknown) {
  const { was, name, cells, figures, comment } = recordIn(sent);
  return {
    was: typeof was === 'string' ? was : null,
    name: cut(name, 300),
    cells: cut(cells, 400),
    figures: (Array.isArray(figures) ? figures : []).slice(0, MOST_FIGURES).map(figure => cut(figure, 255)),
    comment: textIn(comment),
  };
}

export const toolHandlers = (shell: Shell) =>
  ({
    books: (book, sheet, block, tool, figures) => {
      const given = figuresIn(figures);
      const why = writesComma(shell.locale) ? problemIn(given) : null;
      return why === null ? afterChange(book, book.books(sheet, block, textIn(tool), given)) : refused(why);
    },
    whatIfTable: (book, sheet, block, sent) => {
      const { rowInput, colInput } = recordIn(sent);
      const inputs = { rowInput: cut(rowInput, 20), colInput: cut(colInput, 20) };
      return afterChange(book, book.whatIfTable(sheet, block, inputs));
    },
    keepCase: (book, sheet, wanted) => afterChange(book, book.keepCase(sheet, caseIn(wanted))),
  }) satisfies Partial<Answers>;
