/** What a sheet's rules draw, held to what Excel shows: formulas in words, lists to pick from, colour rules and tables. */
import { corpusJson, openCorpus } from '../corpus.ts';
import { handsOn, until } from '../hands.ts';
import { READ_ROUND, type RoundReading } from '../probes/cells.ts';
import { type LookReading, readLook } from '../probes/index.ts';
import type { FamilyKit } from '../types.ts';

/** A colour as Excel numbers it, red in its lowest byte, as a page writes it. */
const rgb = (number: number): string => `rgb(${number & 255}, ${(number >> 8) & 255}, ${(number >> 16) & 255})`;
/**
 * A reading of this kind means the cell has to look plain: isAs then leaves the fill number beside
 * it out of the comparison.
 */
const NONE = -4142;

/**
 * A case is found by its name, its cell is the one to choose, and its items are compared in order,
 * so the same words in another order fail.
 */
type ListCase = { readonly name: string; readonly cell: string; readonly items: readonly string[] };
/**
 * The cells run down one column from row 2: entry 0 is row 2, entry 1 is row 3, and entry 19 is
 * row 21. Steps below that build a reference from a position rely on this.
 */
type RuleCase = {
  readonly name: string;
  readonly col: string;
  readonly cells: readonly (readonly [fill: number, kind: number, ink: number])[];
};
/**
 * Unlike the cells of a rule case, these carry their own row and column, both counted from 1, so
 * B2 is row 2, column 2 and C4 is row 4, column 3.
 */
type TableCell = readonly [row: number, col: number, fill: number, kind: number, ink: number, bold: boolean];

/**
 * No fill can come back as see-through or as white, and both count as plain. A null fill matches
 * neither, so a cell that gave no reading does not pass as a plain one.
 */
const isPlain = (fill: string | null): boolean => fill === 'rgba(0, 0, 0, 0)' || fill === 'rgb(255, 255, 255)';
/**
 * The weight is turned into a number first: 700 is bold and 400 is not. A weight that is not a
 * number becomes NaN, which fails the comparison and so counts as not bold.
 */
const isBold = ({ weight }: LookReading): boolean => Number(weight) >= 600;

/**
 * The steps have to run in this order. They open four workbooks in turn, and many begin from what
 * the last one left: the chosen cell, an open list, a typed value, or the reading held in now.
 */
export async function rulesLive(kit: FamilyKit): Promise<void> {
  const { js, say, shot, step } = kit;
  const { seen, menu, key, press, choose, boxOf, write } = handsOn(kit);
  const reads = seen<RoundReading>(READ_ROUND);
  const look = (ref: string): Promise<LookReading> => js(readLook(ref));
  const lookUntil = (ref: string, passes: (look: LookReading) => boolean): Promise<LookReading> =>
    until(() => look(ref), passes);
  // A hidden notice can still hold text, so its hidden flag is asked first and gives an empty
  // string. Steps that look for a word in the notice therefore judge just what can be seen.
  const kept = (): Promise<string> =>
    js(`document.getElementById('sheet-kept').hidden ? '' : document.getElementById('sheet-kept').textContent`);
  // Waits for the cell to show the wanted text and hands back what was read, so the caller can
  // compare it again and report it. A cell with no drawn text counts as empty, which is why
  // waiting for '' works after an undo.
  const drawn = async (ref: string, want: string): Promise<string> =>
    (await reads(now => (now.drawn[ref] ?? '') === want)).drawn[ref] ?? '';

  // ---- A formula in words ----

  await openCorpus(kit, 'shared', 'shared.xlsx', 'Shared');
  let now = await js<RoundReading>(READ_ROUND);
  await step(1, async () => {
    await choose('B3');
    now = await reads(({ words }) => words !== '');
    say(
      now.bar === '=A3+1' && now.words === 'A3 plus 1',
      '⭐ a copy of a filled-down formula shows ITS OWN formula, and reads it out in words',
      `${now.bar}; ${now.words}`,
    );
  });
  // Uses the reading step 1 left in now. With a line of 20 px the limit is 32 px, so one line with
  // some padding passes and two lines, at 40 px, do not. The test above zero rules out a line that
  // takes up no room.
  await step(2, async () => {
    say(
      now.wordsHeight > 0 && now.wordsHeight < 1.6 * now.wordsLine,
      'the words are one line under the bar',
      `${now.wordsHeight} of ${now.wordsLine}`,
    );
  });
  // The colour has to differ from that of the words around it. The length is tested first and the
  // reference is read with ?., so an empty list gives a failed check instead of an exception.
  await step(3, async () => {
    const [ref] = now.wordsRefs;
    say(
      now.wordsRefs.length === 1 && ref?.text === 'A3' && ref.colour !== now.wordsColour,
      'the cell it names is in its own colour',
      JSON.stringify(now.wordsRefs),
    );
  });
  // Sends a made-up event to the first reference in the words, without moving the pointer. It is
  // built without options, so it does not bubble: a listener has to be on the reference itself, or
  // be a capturing one, to hear it. With no reference on the page nothing is sent.
  const over = (event: string): Promise<void> =>
    js(`void document.querySelector('#cellbar-words .cv-words-ref')?.dispatchEvent(new MouseEvent('${event}'))`);
  // The reference's colour is taken before now is replaced, so the box on the sheet is compared
  // with the colour the words had before the pointing began.
  await step(4, async () => {
    const colour = now.wordsRefs[0]?.colour;
    await over('mouseenter');
    now = await reads(({ refBoxes }) => refBoxes.length > 0);
    say(
      now.refBoxes.length === 1 && now.refBoxes[0] === colour,
      '⭐ pointing at it lights the cell up on the sheet, in the same colour',
      `${now.refBoxes.join()}; ${colour}`,
    );
    // Taken here because the next step moves off the reference, and the box on the sheet goes with
    // it.
    await shot('round-words');
  });
  await step(5, async () => {
    await over('mouseleave');
    now = await reads(({ refBoxes }) => refBoxes.length === 0);
    say(now.refBoxes.length === 0, 'and moving off it puts the sheet back', now.refBoxes.length);
  });
  // A3 is the cell B3's formula reads, and it has no formula of its own, so the words left from B3
  // must go.
  await step(6, async () => {
    await choose('A3');
    now = await reads(({ words }) => words === '');
    say(now.words === '', 'a cell with no formula has no words line', now.words);
  });

  // ---- A list to pick from ----

  const lists = corpusJson<{ readonly cases: readonly ListCase[] }>('lists/lists.json').cases;
  // The name must be in the corpus. An unknown one gives undefined in spite of the !, and the step
  // that takes it apart throws.
  const listCase = (name: string): ListCase => lists.find(one => one.name === name)!;
  await openCorpus(kit, 'lists', 'lists.xlsx', 'Lists');
  // Needs a cell with a list to be chosen already, since it waits for the arrow before pressing
  // it. It leaves the list open and its reading in now; a list that did not open comes back as an
  // empty array, which fails the comparison with the wanted items.
  const opened = async (): Promise<readonly string[]> => {
    await reads(({ arrow }) => arrow !== null);
    await press('#pick-arrow');
    now = await reads(reading => reading.menu !== null);
    return now.menu ?? [];
  };
  await step(7, async () => {
    await choose('B1');
    const { arrow } = await reads(reading => reading.arrow !== null);
    const cell = await boxOf('B1');
    // The two fallbacks are far apart on purpose: when both values are missing, 0 against 1e9 is
    // no match, so an arrow and a cell that were not found cannot agree. Measured edges may differ
    // by up to 1.5 px, so 120.4 against 121 passes.
    const near = (a: number | undefined, b: number | null | undefined): boolean =>
      Math.abs((a ?? 0) - (b ?? 1e9)) <= 1.5;
    say(
      near(arrow?.left, cell && cell.right + 1) && near(arrow?.bottom, cell?.bottom),
      "⭐ a cell with a list shows its arrow against the cell's right edge, as Excel does",
      `${arrow?.left}, ${arrow?.bottom}; ${cell?.right}, ${cell?.bottom}`,
    );
  });
  await step(8, async () => {
    await choose('A1');
    const { arrow } = await reads(reading => reading.arrow === null);
    say(arrow === null, 'and a cell without one shows none');
  });
  // B1 is chosen again because the step before went to A1, which has no arrow to press. The list
  // stays open at the end, and the next step clicks an item in it.
  await step(9, async () => {
    await choose('B1');
    const items = await opened();
    const { items: wanted } = listCase('words');
    say(
      items.join('|') === wanted.join('|'),
      '⭐ the arrow opens the list, its items as Excel shows them',
      items.join(),
    );
    await shot('round-list');
  });
  await step(10, async () => {
    await js(`[...document.querySelectorAll('#pick-menu button')].find(one => one.textContent === 'Green')?.click()`);
    // Waits for both effects of the click, the list shutting and the change being noted, since
    // either may show first.
    now = await reads(({ menu: list, changes }) => list === null && changes.length > 0);
    const text = await drawn('B1', 'Green');
    const [change = ''] = now.changes;
    say(
      text === 'Green' && now.changes.length === 1 && change.startsWith('Lists!B1: ') && change.endsWith('> Green'),
      '⭐ picking an item puts it in the cell — one change on the list',
      `${text}; ${now.changes.join(' | ')}`,
    );
  });
  // Besides testing Undo, this empties the change list again. Step 15 counts on that when it
  // expects no changes after a refused entry.
  await step(11, async () => {
    await menu('undo');
    now = await reads(({ changes }) => changes.length === 0);
    const text = await drawn('B1', '');
    say(text === '' && now.changes.length === 0, 'and Undo takes it back', text);
  });
  await step(12, async () => {
    await choose('B1');
    await key('ArrowDown', { alt: true });
    now = await reads(reading => reading.menu !== null);
    say(now.menu !== null, 'Alt+Down opens the list, as in Excel', now.menu?.join());
  });
  await step(13, async () => {
    await key('Escape');
    now = await reads(reading => reading.menu === null);
    say(now.menu === null, 'and Escape shuts it');
  });
  // The wanted items are the texts the cells show, not the values under them. The list is left
  // open here, and the next step shuts it before it types.
  await step(14, async () => {
    const { cell, items: wanted } = listCase('range');
    await choose(cell);
    const items = await opened();
    say(
      items.join('|') === wanted.join('|'),
      'a list of cells shows each as the cell shows it (a date as a date)',
      `${items.join()}; ${wanted.join()}`,
    );
  });
  // The first Escape shuts the list left open by the step before, so that the typing goes to the
  // cell. The check wants the list's items in the message and still no change noted.
  await step(15, async () => {
    await key('Escape');
    await write('B1', 'Purple');
    now = await reads(({ note }) => note !== '');
    say(
      now.note.includes('Red, Green, Blue') && now.changes.length === 0,
      '⛔ typing what is not in the list is refused, and the list is named',
      now.note.slice(0, 90),
    );
    // The refused text is let go before another cell is chosen.
    await key('Escape');
  });
  await step(16, async () => {
    const words = await kept();
    say(!words.includes('dropdown'), 'and nothing on screen calls its lists undrawn', words || 'no notice');
  });
  // This case may be absent from the corpus; step 17 is then not run at all, rather than failed.
  const silent = lists.find(({ name }) => name === 'no-arrow');
  if (silent) {
    await step(17, async () => {
      await choose(silent.cell);
      const { arrow } = await reads(reading => reading.arrow === null);
      say(arrow === null, 'a list set to show no arrow shows none');
    });
  }

  // ---- Colour rules ----

  const rules = corpusJson<{ readonly cases: readonly RuleCase[] }>('rules/rules.json').cases;
  const { col, cells } = rules.find(({ name }) => name === 'greater-10')!;
  // Entry 1 is row 3, the cell the rule holds for. Its fill and ink serve as the rule's look in
  // steps 18 and 20; the kind between them is passed over.
  const [fill, , ink] = cells[1]!;
  await openCorpus(kit, 'rules', 'rules.xlsx', 'Rules');
  await step(18, async () => {
    const held = await lookUntil(`${col}3`, reading => reading.fill === rgb(fill));
    say(
      held.fill === rgb(fill) && held.colour === rgb(ink) && isBold(held),
      '⭐ a cell a colour rule holds for is drawn as Excel draws it: fill, colour, bold',
      `${held.fill}, ${held.colour}, ${held.weight}; ${rgb(fill)}, ${rgb(ink)}`,
    );
  });
  // Has to come before step 20, which types into this same cell and makes the rule hold for it.
  await step(19, async () => {
    const other = await look(`${col}2`);
    say(isPlain(other.fill), 'and one it does not hold for is plain', other.fill);
  });
  // Waits for the text first and then for the colour, so that the look is judged with the new
  // value already in the cell.
  await step(20, async () => {
    await write(`${col}2`, '50');
    await drawn(`${col}2`, '50');
    const typed = await lookUntil(`${col}2`, reading => reading.fill === rgb(fill));
    say(
      typed.fill === rgb(fill),
      "⭐ typing a value the rule holds for draws the cell with the rule's look",
      `${typed.fill}; ${rgb(fill)}`,
    );
  });
  const scale = rules.find(({ name }) => name === 'scale-2-clean');
  if (scale) {
    await step(21, async () => {
      await choose(`${scale.col}2`);
      // Row 21 is the last of the twenty cells, so once it has a fill the loop can read them one
      // after another without waiting for each.
      await lookUntil(`${scale.col}21`, reading => reading.fill !== null);
      const differ: string[] = [];
      // Position 0 is row 2, so the row is the position plus 2. Differences are gathered instead
      // of stopping at the first, and up to three are reported.
      for (const [at, [wanted]] of scale.cells.entries()) {
        const cell = `${scale.col}${at + 2}`;
        const found = await look(cell);
        if (found.fill !== rgb(wanted)) differ.push(`${cell} ${found.fill}, in Excel ${rgb(wanted)}`);
      }
      say(
        differ.length === 0,
        "⭐ a colour scale's twenty cells are drawn in Excel's colours",
        differ.slice(0, 3).join('; '),
      );
    });
  }
  await step(22, async () => {
    const words = await kept();
    say(
      !words.includes('conditional format'),
      'nothing on screen calls its colour rules undrawn',
      words || 'no notice',
    );
    await shot('round-rules');
  });

  // ---- A table ----

  const table = corpusJson<{
    readonly tables: readonly { readonly name: string; readonly cells: readonly TableCell[] }[];
  }>('tables/tables.json').tables.find(({ name }) => name === 'T1')!;
  const excel = (row: number, column: number): TableCell =>
    table.cells.find(cell => cell[0] === row && cell[1] === column)!;
  // A cell without a fill of its own may be drawn see-through or white; a filled one must match
  // exactly. A wanted number of 65535, for one, has to be drawn as rgb(255, 255, 0).
  const isAs = ([, , wanted, kind]: TableCell, { fill: found }: LookReading): boolean =>
    kind === NONE ? isPlain(found) : found === rgb(wanted);
  await openCorpus(kit, 'tables', 'tables.xlsx', 'Tables');
  // Unlike the rule's cell, the heading is not assumed to be bold: what is drawn must agree with
  // the corpus either way.
  await step(23, async () => {
    await choose('B2');
    const [, , paint, , letters, bold] = excel(2, 2);
    const found = await lookUntil('B2', reading => reading.fill !== null);
    say(
      found.fill === rgb(paint) && found.colour === rgb(letters) && isBold(found) === bold,
      "⭐ a table's heading is drawn in its style, as Excel draws it",
      `${found.fill}, ${found.colour}, ${found.weight}; ${rgb(paint)}, ${rgb(letters)}`,
    );
  });
  // Read without a wait of their own, after step 23 has waited for the heading just above them to
  // have a fill.
  await step(24, async () => {
    const [third, fourth] = [await look('B3'), await look('B4')];
    say(
      isAs(excel(3, 2), third) && isAs(excel(4, 2), fourth),
      'and its rows banded as Excel bands them',
      `${third.fill}, ${fourth.fill}; ${rgb(excel(3, 2)[2])}`,
    );
  });
  // C4 is row 4, column 3 of the table's cells. The new text is waited for first, so the look is
  // that of the cell after the edit, not before it.
  await step(25, async () => {
    await write('C4', '99');
    await drawn('C4', '99');
    const found = await look('C4');
    say(isAs(excel(4, 3), found), "typing into a table keeps the cell in the table's look", found.fill);
  });
  // The buttons are counted on the page as well, because a silent notice alone would also pass if
  // no button were there.
  await step(26, async () => {
    const buttons = await js<number>(`document.querySelectorAll('#sift-arrows .cv-sift-arrow').length`);
    const words = await kept();
    say(
      buttons > 0 && !words.includes('filter button') && !words.includes('conditional format'),
      "the tables' filter buttons are drawn, and nothing calls them, the tables or their rule undrawn",
      `${buttons}; ${words || 'no notice'}`,
    );
    await shot('round-table');
  });
}
