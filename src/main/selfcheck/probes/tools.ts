/**
 * What the walks over the Books, Money and Numbers rows read of the page, and how they use a tool's box. The rules are
 * those of index.ts.
 */
import { corpusPath, openCopy } from '../corpus.ts';
import { type Hands, handsOn } from '../hands.ts';
import type { FamilyKit } from '../types.ts';
import { type DrawnTexts, probe } from './index.ts';

type ToolReading = {
  /** The changes' own words, the newest first. */
  readonly changes: readonly string[];
  readonly note: string;
  readonly drawn: DrawnTexts;
  /** The cell chosen, and what the bar shows of it. */
  readonly ref: string;
  readonly bar: string;
  readonly said: string;
  /** The row of buttons that shows: its name, their words, and whether the last of them is in sight. */
  readonly row: { readonly id: string; readonly buttons: readonly string[]; readonly whole: boolean } | null;
  /** The list or the box under a button. */
  readonly menu: {
    readonly buttons: readonly string[];
    readonly labels: readonly string[];
    readonly values: { readonly [id: string]: string };
    readonly focused: string;
  } | null;
};

const READ_TOOL = probe(`
  const rows = all('.cv-format').filter(row => row.getBoundingClientRect().height > 0 && row.id.startsWith('ribbon-'));
  const [row] = rows;
  const buttons = row ? all(':scope > button', row) : [];
  const menu = $('fmt-menu');
  return {
    changes: (hook?.changes ?? []).map(change => change.what ?? ''),
    note: note(),
    drawn: drawn(),
    ref: $('cellbar-ref').value,
    bar: text('cellbar-text'),
    said: text('cellbar-words'),
    row: row ? {
      id: row.id,
      buttons: buttons.map(button => button.textContent),
      whole: (buttons.at(-1)?.getBoundingClientRect().right ?? 0) <= row.getBoundingClientRect().right + 1,
    } : null,
    menu: menu.hidden ? null : {
      buttons: all('button', menu).map(button => button.textContent),
      labels: all('label', menu).map(label => label.firstChild.textContent),
      values: Object.fromEntries(all('input, select', menu).map(box => [box.id, box.value])),
      focused: document.activeElement?.id ?? '',
    },
  };
`);

type ToolHands = Hands & {
  readonly reads: (passes: (reading: ToolReading) => boolean) => Promise<ToolReading>;
  /** Fills the boxes of the box that is open; with a press of Enter in the last of them where `enter` is asked. */
  readonly fill: (values: Readonly<Record<string, string>>, enter?: boolean) => Promise<void>;
  /** Waits until the newest change says that and the cells show these texts. */
  readonly done: (words: string, ...texts: readonly string[]) => Promise<readonly [ok: boolean, detail: string]>;
  /** Waits until the cells show these texts, by their references. */
  readonly shows: (texts: DrawnTexts) => Promise<readonly [ok: boolean, detail: string]>;
  readonly shot: (name: string) => Promise<void>;
};

/** Opens a copy of a workbook of figures and answers what uses its tools. */
export async function toolsOn(kit: FamilyKit, name: string): Promise<ToolHands> {
  const hands = handsOn(kit);
  const reads = hands.seen<ToolReading>(READ_TOOL);
  await openCopy(kit, corpusPath(`${name}.xlsx`, 'books'), `${name} test.xlsx`);
  return {
    ...hands,
    reads,
    fill: async (values, enter = false) => {
      await kit.js(`(() => {
        for (const [id, value] of Object.entries(${JSON.stringify(values)})) {
          const box = document.getElementById(id);
          box.focus();
          box.value = value;
        }
      })()`);
      if (enter) await hands.key('Enter');
    },
    done: async (words, ...texts) => {
      const drawn = (reading: ToolReading): boolean => {
        const shown = new Set(Object.values(reading.drawn));
        return reading.changes[0] === words && texts.every(text => shown.has(text));
      };
      const now = await reads(drawn);
      const missing = texts.filter(text => !Object.values(now.drawn).includes(text));
      return [drawn(now), [now.changes[0] ?? now.note, ...missing.map(text => `no “${text}”`)].join(', ')];
    },
    shows: async texts => {
      const holds = ({ drawn }: ToolReading): boolean =>
        Object.entries(texts).every(([ref, text]) => (drawn[ref] ?? '') === text);
      const now = await reads(holds);
      const seen = Object.keys(texts).map(ref => `${ref} ${now.drawn[ref] ?? '(nothing)'}`);
      return [holds(now), seen.join(', ')];
    },
    shot: kit.shot,
  };
}
