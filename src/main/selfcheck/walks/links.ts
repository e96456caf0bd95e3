/**
 * Links from the Edit row and the menu: put on, changed, followed, taken away and refused, and what the saved sheet then
 * holds. No address is ever followed.
 */
import { corpusPath, openCopy, sheetText } from '../corpus.ts';
import { handsOn, until } from '../hands.ts';
import { probe } from '../probes/index.ts';
import type { FamilyKit } from '../types.ts';

/**
 * All steps work on one copied workbook, each starting from what the last one left. A1 is given a
 * link, has it opened for changing and then loses it; A2 gets a link to a place and keeps it; B7
 * is refused one. The saved sheet must therefore hold the link on A2 alone. This address is only
 * put on and read back, and the only link that is followed leads to a cell.
 */
const SITE = 'https://www.example.com/';

type Reading = {
  readonly shown: boolean;
  readonly head: string;
  readonly cells: string;
  /** Address, place, words and tip. */
  readonly boxes: readonly string[];
  readonly keep: string;
  /**
   * Whether the button that takes the link away can be pressed, which tells a cell with a link
   * from one without.
   */
  readonly removes: boolean;
  readonly said: string;
  readonly changes: readonly string[];
  readonly opens: boolean;
  readonly chosen: string;
  /**
   * Null while A1 is not drawn, so the conditions that read it have to allow for that.
   */
  readonly a1: readonly [text: string, colour: string, line: string] | null;
};

/**
 * Runs in the page. The look of A1 is taken from its computed style, so the colour comes as
 * rgb(...) whatever way it was set, and the boxes come in the fixed order that the joined
 * comparisons below rely on.
 */
const READ = probe(`
  const cell = document.querySelector('.g-txt[data-ref="A1"]');
  const look = cell && getComputedStyle(cell);
  return {
    shown: shown('linker'),
    head: text('linker-head'),
    cells: text('linker-cells'),
    boxes: ['address', 'place', 'words', 'tip'].map(name => document.getElementById('linker-' + name).value),
    keep: text('linker-keep'),
    removes: !document.getElementById('linker-remove').disabled,
    said: shown('linker-said') ? text('linker-said') : '',
    changes: __calvora.changes.map(({ sheetName, what }) => sheetName + ': ' + what),
    opens: shown('open-link'),
    chosen: __calvora.grid?.selected().ref ?? '',
    a1: cell && [cell.textContent, look.color, look.textDecorationLine],
  };`);

export async function linksLive(kit: FamilyKit): Promise<void> {
  const { say, shot, step, js } = kit;
  const { seen, menu, press, choose, key, insert } = handsOn(kit);
  const reads = seen<Reading>(READ);
  /** Types over what a box holds. */
  const fill = async (box: string, text: string): Promise<void> => {
    // With the old text selected, what is inserted replaces it; without this it would be added to
    // it.
    await js(`document.getElementById('linker-${box}').select()`);
    await insert(text);
  };
  // The button is on the Edit row, so that tab must be showing. Step 1 turns to it, and it stays
  // until the end of the walk.
  const open = async (): Promise<Reading> => {
    await press('#rb-link');
    return reads(({ shown }) => shown);
  };
  // Waits for the window to close, so it suits only a link that is accepted. Step 6 presses the
  // button itself, because a refused address leaves the window open.
  const keep = async (): Promise<Reading> => {
    await press('#linker-keep');
    return reads(({ shown }) => !shown);
  };

  const copy = await openCopy(kit, corpusPath('links.xlsx'), 'Links test.xlsx');
  let now: Reading;

  await step(1, async () => {
    await choose('A1');
    await press('#tab-edit');
    now = await open();
    // Joined with bars, the four boxes read as address, place, words and tip, so just the third is
    // filled on a cell that has no link yet.
    say(
      now.head === 'Link' &&
        now.cells === 'A link on A1.' &&
        now.boxes.join('|') === '||Tovarnell|' &&
        now.keep === 'Put the link on' &&
        !now.removes,
      'the Edit row’s Link opens its window on the chosen cell, with the words that the cell shows',
      now,
    );
  });
  await step(2, async () => {
    await fill('address', SITE);
    await fill('words', 'Quorvel');
    await fill('tip', 'Our site');
    await shot('links-window');
    await keep();
    now = await reads(({ a1, opens }) => a1?.[0] === 'Quorvel' && opens);
    say(
      now.a1?.join('|') === 'Quorvel|rgb(5, 99, 193)|underline' &&
        now.changes[0] === `Sheet1: Link to ${SITE}` &&
        now.opens,
      '⭐ the cell shows its words at once, in the colour of links and underlined, and Open link stands beside the bar',
      now,
    );
    await shot('links-on');
  });
  await step(3, async () => {
    await menu('link-open');
    now = await reads(({ shown }) => shown);
    say(
      now.cells === 'The link on A1.' &&
        now.boxes.join('|') === `${SITE}||Quorvel|Our site` &&
        now.keep === 'Keep the change' &&
        now.removes,
      'Ctrl+K on a cell with a link opens it to be changed or taken away',
      now,
    );
    await key('Escape');
    await reads(({ shown }) => !shown);
  });
  await step(4, async () => {
    await choose('A2');
    await open();
    await fill('place', 'Sheet1!B5');
    await keep();
    // A2 is chosen again after the window has closed, and the Open link button is waited for
    // before it is pressed, since it shows only for a cell with a link. Arriving at B5 then shows
    // that the link was followed, as the choice stood on A2 before.
    await choose('A2');
    await reads(({ opens }) => opens);
    await press('#open-link');
    now = await reads(({ chosen }) => chosen === 'B5');
    say(now.chosen === 'B5', 'a link to a place in the workbook goes there', now.chosen);
  });
  await step(5, async () => {
    await choose('A1');
    await open();
    await press('#linker-remove');
    // Three things have to settle: the window gone, the underline off and the button hidden. The
    // words stay those typed in step 2, because taking the link away does not bring back the
    // cell's earlier text.
    now = await reads(({ shown, a1, opens }) => !shown && a1?.[2] === 'none' && !opens);
    say(
      now.a1?.join('|') === 'Quorvel|rgb(0, 0, 0)|none' &&
        !now.opens &&
        now.changes[0] === 'Sheet1: Link taken away from A1',
      'taken away, the words stay and look plain again, and there is nothing to open',
      now,
    );
  });
  await step(6, async () => {
    await choose('B7');
    await open();
    await fill('address', 'ftp://files.example.com/');
    await press('#linker-keep');
    now = await reads(({ said }) => said !== '');
    say(
      now.shown && now.said.startsWith('An address starts https://'),
      '⛔ an address of another kind is refused in the window, which stays',
      now.said,
    );
    await shot('links-refused');
    await key('Escape');
    await reads(({ shown }) => !shown);
  });
  await step(7, async () => {
    await menu('save');
    // Until the saved file has the link this gives 'none', so the condition always has a string to
    // search. The s flag lets the dot run across line breaks, and the whole block is compared, so
    // a leftover of A1's link would fail the check.
    const links = await until(
      async () => /<hyperlinks>.*<\/hyperlinks>/s.exec(sheetText(copy))?.[0] ?? 'none',
      found => found.includes('ref="A2"'),
    );
    say(
      links === '<hyperlinks><hyperlink ref="A2" location="Sheet1!B5" display="See the totals"/></hyperlinks>',
      '⭐ the saved sheet has the one link left, and nothing of the one that was taken away',
      links,
    );
    // Step 1 turned the ribbon to the Edit row, so the walk turns it away again before it ends.
    await press('#tab-cells');
  });
}
