/** The tools for lists: sifting, sorting, entry rules, repeats, split text, bundles and totals for each group. */
import type { SiftChoice, SplitOptions, WantedRule } from '../../bridge/types.ts';
import { positionOf } from '../session/addresses.ts';
import type { Question } from '../session/features/blocks.ts';
import type { Session } from '../session/index.ts';
import type { SheetKey } from '../session/types.ts';
import { CANCELLED, numberIn, recordIn, refused, textIn } from './checks.ts';
import { afterChange, type Result } from './replies.ts';
import type { Answers, Shell } from './types.ts';

/**
 * Sort keys past this count are dropped without a refusal; the first ones decide the order.
 */
const MOST_KEYS = 64;
const BUNDLING = ['group', 'ungroup', 'close', 'open', 'levels', 'clear'] as const;

/**
 * A question is told from a result by its fields alone, so a result that carried both `ask` and
 * `why` would be put to the person.
 */
const isQuestion = (answer: object): answer is Question => 'ask' in answer && 'why' in answer;

/** What the person said so far to the questions of one call. */
type Said = { readonly alone?: boolean; readonly textAsNumbers?: boolean; readonly replace?: boolean };

/**
 * A filter may pick any of its column's values, one a row, and each whole: they are taken one by one, not through the usual
 * bounds.
 */
const MOST_VALUES = 1_048_576;

function siftIn(sent: unknown): SiftChoice {
  const { values, dates, ...rest } = (typeof sent === 'object' && sent !== null ? sent : {}) as Record<string, unknown>;
  // What is not an array counts as an empty list, so the session gets two lists whatever the page
  // sent.
  const listed = (list: unknown): readonly unknown[] => (Array.isArray(list) ? list.slice(0, MOST_VALUES) : []);
  return {
    ...recordIn(rest),
    values: listed(values).filter(value => typeof value === 'string'),
    dates: listed(dates).map(recordIn),
  } as unknown as SiftChoice;
}

/** A rule's texts are held to Excel's lengths, and a formula cut short would be another rule: they are taken whole. */
const MOST_TYPED = 8192;

function ruleIn(sent: unknown): WantedRule {
  const rule = recordIn(sent);
  // Read from `sent` and not from `rule`, since `recordIn` has already put its own bounds on the
  // texts there.
  const whole = (name: 'value1' | 'value2' | 'error' | 'prompt'): string =>
    textIn((sent as Record<string, unknown> | null)?.[name]).slice(0, MOST_TYPED);
  const texts = { value1: whole('value1'), value2: whole('value2'), error: whole('error'), prompt: whole('prompt') };
  // The texts come last so that they replace the shorter ones of the same names in `rule`.
  return { ...rule, ...texts } as unknown as WantedRule;
}

const splitIn = (sent: unknown): SplitOptions => {
  const options = recordIn(sent);
  const list = (name: string): readonly unknown[] => (Array.isArray(options[name]) ? options[name] : []);
  return {
    ...options,
    columns: list('columns').map(recordIn),
    widths: list('widths').map(Number),
  } as unknown as SplitOptions;
};

export function listHandlers(shell: Shell) {
  /** Makes a call, and again with each answer that the person gives to what it asks; null where one closed a question. */
  async function settled<Answer extends object>(call: (answers: Said) => Answer | Question): Promise<Answer | null> {
    // Each round makes the call from the start with all the answers so far, so a call must leave
    // the workbook as it was whenever it returns a question. For example, `{}` brings up `alone`,
    // `{ alone: false }` brings up the numbers question, and `{ alone: false, textAsNumbers: true
    // }` gives the result.
    let answers: Said = {};
    for (;;) {
      const answer = call(answers);
      if (!isQuestion(answer)) return answer;
      const { ask, why } = answer;
      if (ask === 'replace') {
        // Here a no ends the call, as there is no other way to go on.
        if (!(await shell.confirmReplace(why))) return null;
        answers = { ...answers, replace: true };
      } else {
        const said = await (ask === 'alone' ? shell.confirmAlone(why) : shell.confirmTextNumbers(why));
        // Only null closes the question. False is an answer like true, and is handed to the next
        // round.
        if (said === null) return null;
        answers = { ...answers, [ask === 'alone' ? 'alone' : 'textAsNumbers']: said };
      }
    }
  }

  const changed = async (book: Session, call: (answers: Said) => Result | Question) => {
    const result = await settled(call);
    return result === null ? CANCELLED : afterChange(book, result);
  };

  /** What was said of lists beside each other, with the sort made then: not asked again while that stands. */
  const told = new WeakMap<Session, Map<string, { readonly alone: boolean; readonly change: number }>>();

  const sorted = async (
    book: Session,
    sheet: SheetKey,
    call: (answers: Said) => ReturnType<Session['quickSort']> | Question,
  ) => {
    const lists = told.get(book) ?? new Map();
    told.set(book, lists);
    let list: string | undefined;
    let alone: boolean | undefined;
    const result = await settled(answers => {
      // Set anew in each round, so that after the last one it holds the answer the sort was really
      // made with.
      alone = answers.alone;
      const answer = call(answers);
      if (!isQuestion(answer) || answer.list === undefined) return answer;
      list = answer.list;
      const before = lists.get(list);
      const index = positionOf(book, sheet);
      // The earlier answer stands only while the sort it was given for is still among the book's
      // changes, on this same sheet. Otherwise the question goes on to `settled` and the person is
      // asked.
      if (!book.changes().some(one => one.id === before?.change && one.sheet === index)) return answer;
      alone = before.alone;
      // The remembered answer is not put into the answers that `settled` keeps. If this call asks
      // about text as numbers, the next round meets the question about lists again and fills it in
      // from `lists` once more.
      return call({ ...answers, alone });
    });
    // Nothing is remembered for a sort that failed, was cancelled, or never raised the question
    // about lists.
    if (result?.ok && list !== undefined && alone !== undefined) {
      // The first change listed is taken for the sort just made, so this has to run before
      // anything else changes the book.
      const [made] = book.changes();
      if (made) lists.set(list, { alone, change: made.id });
    }
    return result === null ? CANCELLED : { ...afterChange(book, result), said: result.ok ? result.said : null };
  };

  return {
    sort: (book, sheet, block, sent) => {
      const { keys, headings, matchCase, across, alone } = recordIn(sent);
      const options = {
        keys: (Array.isArray(keys) ? keys.slice(0, MOST_KEYS) : []).map(key => {
          const { at, descending } = recordIn(key);
          return { at: numberIn(at) || 0, descending: Boolean(descending) };
        }),
        headings: headings === true,
        matchCase: matchCase === true,
        across: across === true,
        ...(alone === true ? { alone } : {}),
      };
      // The answers are spread last and so win over the options. `alone` is in the options only
      // when true: a false from the page is left out, and the session can still ask.
      return sorted(book, sheet, answers => book.sort(sheet, block, { ...options, ...answers }));
    },
    quickSort: (book, sheet, block, active, descending) =>
      sorted(book, sheet, answers => book.quickSort(sheet, block, active, descending === true, answers)),
    rowsInfo: async (book, sheet, block) =>
      (await settled(answers => book.rowsInfo(sheet, block, answers))) ?? CANCELLED,
    setEntryRule: (book, sheet, block, rule) =>
      afterChange(book, book.setEntryRule(sheet, block, rule === null ? null : ruleIn(rule))),
    removeRepeats: async (book, sheet, block, sent) => {
      const { columns, headings, alone } = recordIn(sent);
      // Texts that read as whole numbers pass: `['2', 2.5, 'x']` becomes `[2]`.
      const compared = (Array.isArray(columns) ? columns : []).map(Number).filter(Number.isInteger);
      const options = { columns: compared, headings: headings === true, ...(alone === true ? { alone } : {}) };
      const result = await settled(answers => book.removeRepeats(sheet, block, { ...options, ...answers }));
      if (result === null) return CANCELLED;
      const { said = null, removed = 0 } = result.ok ? result : {};
      return { ...afterChange(book, result), said, removed };
    },
    splitPreview: (book, sheet, block, sent) => book.splitPreview(sheet, block, splitIn(sent)),
    splitText: (book, sheet, block, sent) => {
      const options = splitIn(sent);
      // `replace` is set to false over whatever the page sent, and only a yes to `confirmReplace`
      // in `settled` turns it true.
      return changed(book, answers => book.splitText(sheet, block, { ...options, replace: false, ...answers }));
    },
    outline: (book, sheet, block, sent) => {
      const { axis, how, at, level } = recordIn(sent);
      // `find` gives back the listed word itself, which narrows the type; an unknown word is
      // refused before the session is called.
      const way = BUNDLING.find(one => one === how);
      if (way === undefined) return refused('That is not a change to bundles.');
      const change = {
        axis: axis === 'col' ? 'col' : 'row',
        how: way,
        at: numberIn(at) || 0,
        level: numberIn(level) || 0,
      } as const;
      return afterChange(book, book.outline(sheet, block, change));
    },
    subtotals: (book, sheet, block, sent) => {
      const { by, fn, cols, replace, below, pageBreaks } = recordIn(sent);
      // `replace` and `below` hold unless the page sends false, while `pageBreaks` needs a true.
      const result = book.subtotals(sheet, block, {
        by: numberIn(by) || 0,
        fn: textIn(fn),
        cols: (Array.isArray(cols) ? cols : []).map(Number).filter(Number.isInteger),
        replace: replace !== false,
        below: below !== false,
        pageBreaks: pageBreaks === true,
      });
      const { totalled = null, groups = 0 } = result.ok ? result : {};
      return { ...afterChange(book, result), totalled, groups };
    },
    siftColumn: (book, sheet, cell, sift) =>
      afterChange(book, book.siftColumn(sheet, cell, sift === null ? null : siftIn(sift))),
  } satisfies Partial<Answers>;
}
