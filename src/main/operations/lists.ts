/** The tools for lists: sifting, sorting, entry rules, repeats, split text, bundles and totals for each group. */
import type { Handlers, OPERATIONS } from '../../bridge/operations.ts';
import type { Declined, SiftChoice, SplitOptions, WantedRule } from '../../bridge/types.ts';
import type { Question } from '../session/features/blocks.ts';
import type { Session } from '../session/index.ts';
import {
  asksOf,
  blockIn,
  bookAndSheet,
  cellIn,
  NOT_A_BLOCK,
  NOT_OPEN,
  numberIn,
  recordIn,
  refusal,
  textIn,
} from './checks.ts';
import { afterChange, type Result } from './replies.ts';
import type { Shell } from './types.ts';

const MOST_KEYS = 64;
const BUNDLING = ['group', 'ungroup', 'close', 'open', 'levels', 'clear'] as const;

/** The person closed the question. */
const CANCELLED: Declined = { ok: false, cancelled: true, why: null };

const isQuestion = (answer: object): answer is Question => 'ask' in answer && 'why' in answer;

/** What the person said so far to the questions of one call. */
type Answers = { readonly alone?: boolean; readonly textAsNumbers?: boolean; readonly replace?: boolean };

/**
 * A filter may pick any of its column's values, one a row, and each whole: they are taken one by one, not through the usual
 * bounds.
 */
const MOST_VALUES = 1_048_576;

function siftIn(sent: unknown): SiftChoice {
  const { values, dates, ...rest } = (typeof sent === 'object' && sent !== null ? sent : {}) as Record<string, unknown>;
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
  const whole = (name: 'value1' | 'value2' | 'error' | 'prompt'): string =>
    textIn((sent as Record<string, unknown> | null)?.[name]).slice(0, MOST_TYPED);
  const texts = { value1: whole('value1'), value2: whole('value2'), error: whole('error'), prompt: whole('prompt') };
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
  const { onCell, onBlock } = asksOf(shell);

  /** Makes a call, and again with each answer that the person gives to what it asks; null where one closed a question. */
  async function settled<Answer extends object>(call: (answers: Answers) => Answer | Question): Promise<Answer | null> {
    let answers: Answers = {};
    for (;;) {
      const answer = call(answers);
      if (!isQuestion(answer)) return answer;
      const { ask, why } = answer;
      if (ask === 'replace') {
        if (!(await shell.confirmReplace(why))) return null;
        answers = { ...answers, replace: true };
      } else {
        const said = await (ask === 'alone' ? shell.confirmAlone(why) : shell.confirmTextNumbers(why));
        if (said === null) return null;
        answers = { ...answers, [ask === 'alone' ? 'alone' : 'textAsNumbers']: said };
      }
    }
  }

  const changed = async (book: Session, call: (answers: Answers) => Result | Question) => {
    const result = await settled(call);
    return result === null ? CANCELLED : afterChange(book, result);
  };

  /** What was said of lists beside each other, with the sort made then: not asked again while that stands. */
  const told = new WeakMap<Session, Map<string, { readonly alone: boolean; readonly change: number }>>();

  const sorted = async (
    book: Session,
    index: number,
    call: (answers: Answers) => ReturnType<Session['quickSort']> | Question,
  ) => {
    const lists = told.get(book) ?? new Map();
    told.set(book, lists);
    let list: string | undefined;
    let alone: boolean | undefined;
    const result = await settled(answers => {
      alone = answers.alone;
      const answer = call(answers);
      if (!isQuestion(answer) || answer.list === undefined) return answer;
      list = answer.list;
      const before = lists.get(list);
      if (!book.changes().some(({ id, sheet }) => id === before?.change && sheet === index)) return answer;
      alone = before.alone;
      return call({ ...answers, alone });
    });
    if (result?.ok && list !== undefined && alone !== undefined) {
      const [made] = book.changes();
      if (made) lists.set(list, { alone, change: made.id });
    }
    return result === null ? CANCELLED : { ...afterChange(book, result), said: result.ok ? result.said : null };
  };

  return {
    sort: async (id, index, range, sent) =>
      onBlock(id, index, range, (book, i, block) => {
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
        return sorted(book, i, answers => book.sort(i, block, { ...options, ...answers }));
      }),
    quickSort: async (id, index, range, active, descending) =>
      onBlock(id, index, range, (book, i, block) => {
        const cell = cellIn(active);
        if (cell === null) return NOT_A_BLOCK;
        return sorted(book, i, answers => book.quickSort(i, block, cell, descending === true, answers));
      }),
    blockInfo: (id, index, range) => onBlock(id, index, range, (book, i, block) => book.blockInfo(i, block)),
    rowsInfo: async (id, index, range) =>
      onBlock(id, index, range, async (book, i, block) => {
        return (await settled(answers => book.rowsInfo(i, block, answers))) ?? CANCELLED;
      }),
    entryRule: (id, index, ref) => onCell(id, index, ref, (book, i, cell) => book.entryRule(i, cell)),
    setEntryRule: (id, index, range, rule) =>
      onBlock(id, index, range, (book, i, block) =>
        afterChange(book, book.setEntryRule(i, block, rule === null ? null : ruleIn(rule))),
      ),
    removeRepeats: async (id, index, range, sent) =>
      onBlock(id, index, range, async (book, i, block) => {
        const { columns, headings, alone } = recordIn(sent);
        const compared = (Array.isArray(columns) ? columns : []).map(Number).filter(Number.isInteger);
        const options = { columns: compared, headings: headings === true, ...(alone === true ? { alone } : {}) };
        const result = await settled(answers => book.removeRepeats(i, block, { ...options, ...answers }));
        if (result === null) return CANCELLED;
        const { said = null, removed = 0 } = result.ok ? result : {};
        return { ...afterChange(book, result), said, removed };
      }),
    splitPreview: (id, index, range, sent) =>
      onBlock(id, index, range, (book, i, block) => book.splitPreview(i, block, splitIn(sent))),
    splitText: async (id, index, range, sent) =>
      onBlock(id, index, range, async (book, i, block) => {
        const options = splitIn(sent);
        if (options.destination && cellIn(options.destination) === null) {
          return refusal('That is not a cell to put the pieces in.');
        }
        return changed(book, answers => book.splitText(i, block, { ...options, replace: false, ...answers }));
      }),
    outline: (id, index, range, sent) => {
      const on = bookAndSheet(shell, id, index);
      if (on === null) return NOT_OPEN;
      const block = range ? blockIn(range) : null;
      if (range && block === null) return NOT_A_BLOCK;
      const { axis, how, at, level } = recordIn(sent);
      const way = BUNDLING.find(one => one === how);
      if (way === undefined) return refusal('That is not a change to bundles.');
      const change = {
        axis: axis === 'col' ? 'col' : 'row',
        how: way,
        at: numberIn(at) || 0,
        level: numberIn(level) || 0,
      } as const;
      return afterChange(on.book, on.book.outline(on.i, block, change));
    },
    listInfo: (id, index, range) => onBlock(id, index, range, (book, i, block) => book.listInfo(i, block)),
    subtotals: (id, index, range, sent) =>
      onBlock(id, index, range, (book, i, block) => {
        const { by, fn, cols, replace, below, pageBreaks } = recordIn(sent);
        const result = book.subtotals(i, block, {
          by: numberIn(by) || 0,
          fn: textIn(fn),
          cols: (Array.isArray(cols) ? cols : []).map(Number).filter(Number.isInteger),
          replace: replace !== false,
          below: below !== false,
          pageBreaks: pageBreaks === true,
        });
        const { totalled = null, groups = 0 } = result.ok ? result : {};
        return { ...afterChange(book, result), totalled, groups };
      }),
    removeSubtotals: (id, index, range) =>
      onBlock(id, index, range, (book, i, block) => afterChange(book, book.removeSubtotals(i, block))),
    siftsOn: (id, index) => {
      const on = bookAndSheet(shell, id, index);
      return on === null ? [] : on.book.siftsOn(on.i);
    },
    siftMenu: (id, index, ref) => onCell(id, index, ref, (book, i, cell) => book.siftMenu(i, cell)),
    siftButtons: (id, index, range) =>
      onBlock(id, index, range, (book, i, block) => afterChange(book, book.siftButtons(i, block))),
    siftColumn: (id, index, ref, sift) =>
      onCell(id, index, ref, (book, i, cell) =>
        afterChange(book, book.siftColumn(i, cell, sift === null ? null : siftIn(sift))),
      ),
    siftClear: (id, index, ref) =>
      onCell(id, index, ref, (book, i, cell) => afterChange(book, book.siftClear(i, cell))),
  } satisfies Partial<Handlers<typeof OPERATIONS>>;
}
