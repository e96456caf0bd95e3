/** A chart made of a block: drawn as Excel draws it, given a title, following its cells, taken away and brought back. */
import { corpusPath, openCopy, savedPart } from '../corpus.ts';
import { handsOn, until } from '../hands.ts';
import { type ChartsReading, READ_CHARTS } from '../probes/things.ts';
import type { FamilyKit } from '../types.ts';

/**
 * Makes a column chart from a block, gives it a title, changes a number under it, deletes it and
 * brings it back, then adds a pie and saves. Each step acts through the ribbon, the menu or the
 * keyboard, and polls one reading of the page that holds the charts, their texts, the change list
 * and the open menu or window. The first chart lives through all the steps, so its title and
 * number have to be set before the saved parts are checked. The path of the copy opened at the
 * start is used again at the end to read those parts.
 */
const KINDS = ['Columns', 'Stacked columns', 'Bars', 'Line', 'Line with dots', 'Area', 'Pie', 'Ring'];

/** The texts of one chart, told apart from those of its neighbours. */
const writes = ({ charts }: ChartsReading, words: string, at = 0): boolean =>
  `|${charts[at]?.words ?? ''}|`.includes(words);

export async function chartingLive(kit: FamilyKit): Promise<void> {
  const { js, say, shot, step } = kit;
  const { seen, menu, press, key, insert, choose } = handsOn(kit);
  const reads = seen<ChartsReading>(READ_CHARTS);
  const pick = (action: string): Promise<void> => press(`#fmt-menu [data-action="${action}"]`);

  const copy = await openCopy(kit, corpusPath('removed.xlsx', 'chartmaking'), 'Charting test.xlsx');

  await step(2, async () => {
    await choose('A1', 'C4');
    await press('#tab-add');
    await press('#rb-chart');
    // This reading does two jobs: it lists the kinds offered, and it keeps the middle of the
    // visible cells as it was before a chart stood there.
    const before = await reads(({ menu }) => menu.length > 0);
    say(before.menu.join() === KINDS.join(), 'the chart list offers eight kinds', before.menu.join());
    await pick('chart-column');
    // The bars around a text make it match whole: "|Sales|" is not found in "|Sales by region|".
    // The steps below rely on this to tell the old title from the new.
    const now = await reads(reading => reading.charts.length === 1 && writes(reading, '|Sales|'));
    const [chart] = now.charts;
    // 480 by 288 CSS pixels are 5 by 3 inches, at 96 pixels to the inch.
    say(
      chart?.width === 480 &&
        chart.height === 288 &&
        chart.thing &&
        now.name === 'Chart 1' &&
        now.changes[0] === 'Sheet1: Chart 1 put on',
      '⭐ a chart of the chosen cells goes on at Excel’s size, chosen and named',
      JSON.stringify(now),
    );
    say(
      ['Chart Title', 'Sales', 'Costs', 'North'].every(words => writes(now, `|${words}|`)),
      '⭐ it has Excel’s own title, a legend of its series and their labels',
      chart?.words,
    );
    await shot('charting-made');
    // The middle is the near edge plus half the size: a chart 480 wide with its left at 100 has it
    // at 340. Without a chart 0, 0 stands in, so there is still something to report.
    const [x, y] = chart ? [chart.left + chart.width / 2, chart.top + chart.height / 2] : [0, 0];
    say(
      Math.abs(x - before.middle.x) <= 2 && Math.abs(y - before.middle.y) <= 2,
      '⭐ it stands in the middle of what the window shows',
      `${x}, ${y} against ${before.middle.x}, ${before.middle.y}`,
    );
  });

  await step(3, async () => {
    await press('#rb-thing-words');
    const { window } = await reads(reading => reading.window !== null);
    say(
      window?.head === 'Title' && window.what.startsWith('The title of Chart 1') && window.words === '',
      'its title has no words of its own while Excel’s shows',
      JSON.stringify(window),
    );
    // The words are typed without a click first, so the window has to have taken the keyboard by
    // itself.
    await insert('Sales by region');
    await key('Enter');
    const now = await reads(reading => reading.window === null && writes(reading, '|Sales by region|'));
    say(
      writes(now, '|Sales by region|') &&
        now.changes[0] === 'Sheet1: Chart 1: its title changed' &&
        now.window === null,
      '⭐ Enter gives the chart its title',
      JSON.stringify(now),
    );
  });

  await step(4, async () => {
    // The texts from before the edit are kept, so that the 18 can be shown to have been there and
    // then to have gone.
    const before = await reads(() => true);
    await choose('B4');
    // The first digit goes as a real key, which starts the editing, and the second is put in after
    // it, so B4 becomes 30. The wait is for 35, a number beyond that figure, so the axis itself
    // must have been drawn again.
    await key('3');
    await insert('0');
    await key('Enter');
    const now = await reads(reading => writes(reading, '|35|'));
    say(
      writes(before, '|18|') && writes(now, '|35|') && !writes(now, '|18|') && writes(now, '|Sales by region|'),
      '⭐ a number typed over draws the chart anew, its axis as far as Excel’s',
      `${before.charts[0]?.words} → ${now.charts[0]?.words}`,
    );
  });

  await step(5, async () => {
    // The grid is given the keyboard after the chart is chosen, because Delete goes to whatever
    // has the focus.
    await js(`__calvora.grid.chooseThing(2), document.getElementById('grid').focus()`);
    await key('Delete');
    const gone = await reads(({ charts }) => charts.length === 0);
    say(
      gone.charts.length === 0 && gone.changes[0] === 'Sheet1: Chart 1 taken away',
      'Delete takes the chart away, not the cells under it',
      JSON.stringify(gone.changes),
    );
    await menu('undo');
    const back = await reads(reading => writes(reading, '|Sales by region|'));
    say(
      back.charts.length === 1 && writes(back, '|Sales by region|'),
      'Undo brings it back with its title',
      JSON.stringify(back.charts),
    );
  });

  await step(6, async () => {
    await choose('A1', 'A4');
    await press('#rb-chart');
    await reads(reading => reading.menu.length > 0);
    await pick('chart-column');
    // Only the note tells that the request was dealt with, as no new chart will come. The count of
    // 1 is the chart from the earlier steps.
    const now = await reads(({ note }) => note.includes('no numbers'));
    say(
      now.note.includes('Those cells hold no numbers to draw') && now.charts.length === 1,
      'a block of words makes no chart, and says so',
      now.note,
    );
  });

  await step(7, async () => {
    await choose('A1', 'B4');
    await menu('chart-pie');
    const now = await reads(
      ({ charts, name }) => charts.length === 2 && charts.every(({ drawn }) => drawn) && name === 'Chart 2',
    );
    // The 1 asks for the second chart's texts. The first has Sales in its legend, so looking there
    // would prove nothing about the pie.
    say(
      now.charts[1]?.width === 480 && now.name === 'Chart 2' && writes(now, '|Sales|', 1),
      '⭐ a pie from the menu takes its series’ name for its title',
      JSON.stringify(now.charts[1]),
    );
    await shot('charting-two');
  });

  await step(8, async () => {
    await menu('save');
    // The second chart's part is the one waited for, as it exists only once the new save is there.
    // The other parts are read once, straight after it.
    const second = await until(async () => savedPart(copy, 'xl/charts/chart2.xml'));
    const first = savedPart(copy, 'xl/charts/chart1.xml');
    const drawing = savedPart(copy, 'xl/drawings/drawing1.xml');
    // A part that is not in the file reads as an empty string, hence the comparisons with ''. The
    // s flag lets the dot cross line breaks, and the pattern also asks that Chart 1 come before
    // Chart 2.
    say(
      first.includes('<c:barChart><c:barDir val="col"/>') &&
        first.includes('<a:t>Sales by region</a:t>') &&
        second.includes('<c:pieChart>') &&
        savedPart(copy, 'xl/charts/style1.xml') !== '' &&
        savedPart(copy, 'xl/charts/colors2.xml') !== '' &&
        /name="Chart 1".*name="Chart 2"/s.test(drawing) &&
        /<drawing r:id="rId\d+"\/>/.test(savedPart(copy, 'xl/worksheets/sheet1.xml')),
      '⭐ the saved workbook has each chart in Excel’s parts',
      drawing.slice(0, 160),
    );
    await press('#tab-cells');
  });
}
