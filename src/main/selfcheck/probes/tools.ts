/**
 * What the walks over the Books, Money and Numbers rows read of the page, and how they use a tool's box. The rules are
 * those of index.ts.
 */
import { corpusPath, openCopy } from '../corpus.ts';
import { handsOn } from '../hands.ts';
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

/** Opens a copy of a workbook of figures and answers what uses its tools. */
export async function toolsOn(kit: FamilyKit, name: string) {
  const hands = handsOn(kit);
  const reads = hands.seen<ToolReading>(READ_TOOL);
  await openCopy(kit, corpusPath(`${name}.xlsx`, 'books'), `${name} test.xlsx`);
  return {
    ...hands,
    reads,
    /** Fills the boxes of the box that is open; with a press of Enter in the last of them where `enter` is asked. */
    fill: async (values: Readonly<Record<string, string>>, enter = false): Promise<void> => {
      await kit.js(`(() => {
        for (const [id, value] of Object.entries(${JSON.stringify(values)})) {
          const box = document.getElementById(id);
          box.focus();
          box.value = value;
        }
      })()`);
      if (enter) await hands.key('Enter');
    },
    /** Waits until the newest change says that and the cells show these texts. */
    done: async (words: string, ...texts: readonly string[]): Promise<readonly [ok: boolean, detail: string]> => {
      const drawn = (reading: ToolReading): boolean => {
        const shown = new Set(Object.values(reading.drawn));
        return reading.changes[0] === words && texts.every(text => shown.has(text));
      };
      const now = await reads(drawn);
      const missing = texts.filter(text => !Object.values(now.drawn).includes(text));
      return [drawn(now), [now.changes[0] ?? now.note, ...missing.map(text => `no “${text}”`)].join(', ')];
    },
    shot: kit.shot,
  };
}
