/** The tools for lists: sifting from a heading's button, sorting, an entry rule, repeats removed, text split. */
import { openCorpus } from '../corpus.ts';
import { handsOn } from '../hands.ts';
import { type DrawnTexts, READ_DRAWN } from '../probes/index.ts';
import { READ_TIDY, type TidyReading } from '../probes/lists.ts';
import type { FamilyKit } from '../types.ts';

type Answer = { readonly ok: boolean; readonly why?: string | null };

export async function tidyLive(kit: FamilyKit): Promise<void> {
  const { js, say, shot, step } = kit;
  const { seen, menu, boxOf, press, choose, key, fillBox } = handsOn(kit);
  const reads = seen<TidyReading>(READ_TIDY);
  const draws = seen<DrawnTexts>(READ_DRAWN);
  const open = (folder: string, sheet: string): Promise<void> =>
    openCorpus(kit, folder, `${folder}-before.xlsx`, sheet);
  const texts = (drawn: DrawnTexts, ...refs: readonly string[]): string =>
    refs.map(ref => `${ref} ${drawn[ref] ?? '(nothing)'}`).join(', ');
  const done = (word: string): Promise<TidyReading> =>
    reads(({ window, changes }) => window === null && changes.some(change => change.includes(word)));

  // ---- Sift ---------------------------------------------------------------------------------------------------------------
  await open('sift', 'value-one');
  await choose('A1');
  await menu('sift-buttons');
  let now = await reads(({ arrows }) => arrows.length === 4);
  say(
    now.arrows.length === 4,
    '⭐ sift buttons go on every heading of the block round the chosen cell',
    now.arrows.length,
  );
  await step(2, async () => {
    const [cell, arrow] = [await boxOf('A1'), now.arrows.find(({ ref }) => ref === 'A1')];
    const inside =
      cell !== null &&
      arrow !== undefined &&
      Math.abs(arrow.right - (cell.right - 1)) <= 2 &&
      arrow.top >= cell.top &&
      arrow.bottom <= cell.bottom;
    const said = `${JSON.stringify(arrow)} in ${JSON.stringify(cell)}`;
    say(inside, 'the button sits against the right of its heading, inside it, as Excel draws it', said);
    await shot('tidy-sift-buttons');
  });
  await step(3, async () => {
    await press('#sift-arrows [data-ref="A1"]');
    now = await reads(reading => reading.menu !== null);
    const wanted = ['(Every value)', 'East', 'North', 'South', 'West', '(Empty)'];
    say(
      JSON.stringify(now.menu) === JSON.stringify(wanted),
      "⭐ the menu lists the column's values once each, capitals aside, in order — and (Empty)",
      JSON.stringify(now.menu),
    );
  });
  await step(4, async () => {
    await js(`(() => {
      for (const box of document.querySelectorAll('#sift-values input')) {
        if (box.dataset.at !== 'every' && box.checked !== (box.dataset.item === 'North')) box.click();
      }
    })()`);
    await shot('tidy-sift-menu');
    await press('#sift-menu [data-action="sift-apply"]');
    await reads(reading => reading.menu === null && reading.changes.some(change => change.includes('Sifted')));
    const drawn = await draws(each => each['A9'] === 'north' && each['A3'] === undefined);
    say(
      drawn['A2'] === 'North' && drawn['A5'] === 'North' && drawn['A9'] === 'north' && !drawn['A3'] && !drawn['A4'],
      '⭐ only the North rows show — "north" too — the rest hidden, as Excel hid them',
      texts(drawn, 'A2', 'A3', 'A4', 'A5', 'A9'),
    );
  });
  await step(5, async () => {
    now = await reads(({ arrows }) => arrows.some(({ ref, sifted }) => ref === 'A1' && sifted));
    const sifted = now.arrows.find(({ ref }) => ref === 'A1')?.sifted;
    say(sifted === true, "the sifted column's button says it is sifted", String(sifted));
    await shot('tidy-sifted');
  });
  await step(6, async () => {
    await menu('undo');
    const drawn = await draws(each => each['A3'] === 'South');
    say(drawn['A3'] === 'South', 'Undo takes the sift back: every row shows again', texts(drawn, 'A3'));
  });

  // ---- Sort ---------------------------------------------------------------------------------------------------------------
  await open('sort', 'two-keys');
  await step(7, async () => {
    await choose('A1', 'B7');
    await menu('sort-open');
    now = await reads(({ window }) => window !== null);
    say(now.window === 'Sort', 'the Sort window opens', now.window ?? 'none');
  });
  await step(8, async () => {
    await press('#tidy-key-add');
    await fillBox('tidy-key-1', '2');
    await fillBox('tidy-order-1', '1');
    await shot('tidy-sort-window');
    await press('#tidy-apply');
    await done('Sorted');
    const drawn = await draws(each => each['B1'] === '9');
    const wanted = { A1: 'East', B1: '9', B2: '5', A4: 'North', B4: '8', A7: 'South', B7: '1' };
    say(
      Object.entries(wanted).every(([ref, text]) => drawn[ref] === text),
      '⭐ sorted by region A to Z, then sales Z to A — as Excel sorted it',
      texts(drawn, ...Object.keys(wanted)),
    );
    await shot('tidy-sorted');
  });
  await step(9, async () => {
    await open('sort', 'numbers-asc');
    await choose('A3');
    await menu('sort-az');
    const drawn = await draws(each => each['A1'] === '-7.25');
    say(
      drawn['A1'] === '-7.25' && drawn['A10'] === '100' && drawn['B1'] === 'row 7',
      'A to Z from one cell sorts the block round it, every column with it',
      texts(drawn, 'A1', 'A10', 'B1'),
    );
  });

  // ---- Entry rules --------------------------------------------------------------------------------------------------------
  await open('sift', 'between');
  await step(10, async () => {
    await choose('B20', 'B24');
    await menu('rules-open');
    now = await reads(({ window }) => window !== null);
    say(now.window === 'Entry rules', 'the Entry rules window opens', now.window ?? 'none');
  });
  await step(11, async () => {
    await fillBox('rule-value1', '1');
    await fillBox('rule-value2', '10');
    await press('#tidy-tabs [data-tab="message"]');
    await fillBox('rule-message-title', 'Score');
    await fillBox('rule-message', 'A whole number, 1 to 10');
    await shot('tidy-rules-window');
    await press('#tidy-apply');
    now = await done('Entry rule made');
    const made = now.changes.some(change => change.includes('B20:B24: Entry rule made'));
    say(made, '⭐ the rule is on the change list', now.changes.slice(0, 2).join(' | '));
  });
  await step(12, async () => {
    await choose('B21');
    now = await reads(({ prompt }) => prompt !== null);
    const shown = now.prompt?.replace(/\s*\n\s*/g, '');
    say(
      shown === 'ScoreA whole number, 1 to 10',
      'its message shows beside the chosen cell',
      JSON.stringify(now.prompt),
    );
  });
  await step(13, async () => {
    type Drawn = { readonly [side in 'left' | 'top' | 'right' | 'bottom' | 'width' | 'height']: number };
    const box = await js<Drawn>(`(() => {
      const { left, top, right, bottom, width, height } = document.getElementById('rule-prompt').getBoundingClientRect();
      return { left, top, right, bottom, width, height };
    })()`);
    const [cell, size] = [
      await boxOf('B21'),
      await js<{ x: number; y: number }>('({ x: innerWidth, y: innerHeight })'),
    ];
    const under =
      cell !== null && box.top >= cell.bottom - 1 && box.top <= cell.bottom + 12 && box.left >= cell.left - 1;
    say(
      under && box.width > 40 && box.height > 10 && box.right <= size.x && box.bottom <= size.y,
      'the message is drawn: a size of its own, just under the cell, inside the window',
      `${JSON.stringify(box)} under ${JSON.stringify(cell)}`,
    );
    await shot('tidy-rule-message');
  });
  await step(14, async () => {
    const type = (text: string): Promise<Answer> =>
      js(`qor.type(__calvora.book.bookId, __calvora.sheet, 'B21', ${JSON.stringify(text)})`);
    const refused = await type('50');
    const says = !refused.ok && refused.why?.includes('only takes whole numbers between 1 and 10') === true;
    say(says, '⛔ 50 is refused, saying what the cell takes', refused.why ?? 'taken');
    const taken = await type('7');
    say(taken.ok, 'and 7 goes in', taken.why ?? 'taken');
  });

  // ---- Repeats --------------------------------------------------------------------------------------------------------------
  await open('repeats', 'two-columns');
  await step(16, async () => {
    await choose('A1');
    await menu('repeats-open');
    now = await reads(({ window }) => window !== null);
    say(now.window === 'Remove repeats', 'the Remove repeats window opens', now.window ?? 'none');
    await shot('tidy-repeats-window');
  });
  await step(17, async () => {
    await press('#tidy-apply');
    now = await reads(({ window, note }) => window === null && /repeated rows? removed/.test(note));
    const wanted = '2 repeated rows removed; 3 rows are left.';
    say(now.note === wanted, '⭐ it says how many went and how many are left', now.note);
  });
  await step(18, async () => {
    const drawn = await draws(each => each['A3'] === 'b');
    say(
      drawn['A3'] === 'b' && drawn['B3'] === '1' && !drawn['A4'],
      'the rows left move up, the bottom of the block is emptied',
      texts(drawn, 'A3', 'B3', 'A4'),
    );
    await shot('tidy-repeats-done');
  });

  // ---- Split text -------------------------------------------------------------------------------------------------------------
  await open('split', 'comma');
  await step(19, async () => {
    await choose('A1', 'A6');
    await menu('split-open');
    await reads(({ window }) => window === 'Split text');
    const cut = await seen<readonly string[]>(`
      [...(document.querySelectorAll('#tidy-preview tr')[1]?.children ?? [])].map(cell => cell.textContent)
    `)(cells => cells.length === 3);
    say(cut.join() === 'a,b,c', 'the window shows the first cell split, as main splits it', cut.join(' | '));
    await shot('tidy-split-window');
  });
  await step(20, async () => {
    await press('#tidy-apply');
    await done('Text split');
    const drawn = await draws(each => each['C1'] === 'c');
    const wanted = { A1: 'a', B1: 'b', C1: 'c', A2: '1', C3: 'y' };
    say(
      Object.entries(wanted).every(([ref, text]) => drawn[ref] === text),
      '⭐ the pieces go into the columns beside it, numbers as numbers',
      texts(drawn, ...Object.keys(wanted)),
    );
    await shot('tidy-split-done');
  });

  // ---- By the keyboard --------------------------------------------------------------------------------------------------------
  await open('sift', 'value-one');
  await step(21, async () => {
    await choose('B2');
    await menu('sift-buttons');
    await reads(({ arrows }) => arrows.length === 4);
    await choose('A1');
    await key('ArrowDown', { alt: true });
    now = await reads(reading => reading.menu !== null);
    const opened = now.menu !== null;
    await key('Escape');
    now = await reads(reading => reading.menu === null);
    const held = await js<string>('document.activeElement?.closest("#grid") ? "cells" : document.activeElement?.id');
    say(
      opened && now.menu === null && held === 'cells',
      '⌨ Alt+Down on a heading opens its menu, and Escape goes back to the cells',
      `${opened ? 'opened' : 'not opened'}, then the keyboard is with the ${held}`,
    );
  });
}
