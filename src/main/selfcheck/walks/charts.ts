/** What is drawn in cells and on a sheet: data bars, icons, tiny charts, pictures, and charts in both of Excel's looks. */
import { settle } from '../../../hearthkit/smoke.ts';
import { corpusJson, openCorpus } from '../corpus.ts';
import { handsOn, until } from '../hands.ts';
import { READ_OBJECTS, readCellChart } from '../probes/things.ts';
import type { FamilyKit } from '../types.ts';

/**
 * Opens prepared workbooks and measures what is drawn: first the marks inside cells, then
 * pictures, then the same chart checks for each of two folders. The types describe what is read
 * from the page and the facts kept in JSON beside each workbook, and each check sets one against
 * the other. The page gives CSS pixels and the facts give points, so sizes are converted before
 * they are compared. Most readings are polled until something is drawn, and the pictures and
 * charts are read once and shared by the steps that follow. Screenshots are taken along the way,
 * ending with one of each chart by itself.
 */
type CellChart = {
  readonly room: { readonly width: number } | null;
  readonly bar: { readonly left: number; readonly width: number; readonly image: string } | null;
  readonly axis: { readonly left: number; readonly width: number } | null;
  readonly icon: { readonly width: number; readonly colours: string } | null;
  readonly spark: {
    readonly lines: number;
    readonly columns: number;
    readonly marks: number;
    readonly axis: number;
  } | null;
  readonly text: string;
} | null;

type Box = { readonly left: number; readonly top: number; readonly width: number; readonly height: number };

type Objects = {
  readonly pictures: readonly (Box & { readonly transform: string; readonly alt: string; readonly loaded: boolean })[];
  readonly charts: readonly (Box & {
    readonly label: string;
    readonly parts: number;
    readonly texts: readonly string[];
  })[];
  /**
   * What is shown only as an outline instead of being drawn. The chart steps expect none of these
   * texts to name a chart.
   */
  readonly outlines: readonly string[];
};

/**
 * Places and sizes here are in points, unlike those in Objects, which shares the Box type but
 * holds CSS pixels. Multiply by PX before comparing the two.
 */
type PictureFact = Box & { readonly name: string; readonly visible: boolean };
type ChartFact = { readonly name: string; readonly size: readonly [width: number, height: number] };

/** Points in CSS pixels. */
const PX = 4 / 3;
/**
 * The limit itself still counts as near: 16 and 17 are near by 1.
 */
const near = (a: number, b: number, by: number): boolean => Math.abs(a - b) <= by;

export async function chartsLive(kit: FamilyKit): Promise<void> {
  const { js, say, shot, step } = kit;
  const { choose } = handsOn(kit);
  // The text of the notice about things not shown, or an empty string while it is hidden, so text
  // left in a hidden line is not counted.
  const kept = (): Promise<string> =>
    js(`(() => { const line = document.getElementById('sheet-kept'); return line.hidden ? '' : line.textContent; })()`);

  /** A picture of one chart alone, brought wholly on screen, to be laid beside Excel's. */
  async function cropped(chart: string, name: string): Promise<void> {
    // The name is written into code that runs in the page, so it is quoted as a string literal. A
    // quotation mark in it would otherwise break that code.
    const label = JSON.stringify(chart);
    // The rows are held counting from 0, and adding 1 gives the numbers used in cell references. A
    // chart that is not found, or has no end cell, gives null and is passed over.
    const rows = await js<readonly [number, number] | null>(`(() => {
      const held = __calvora.sheetView.things.find(({ name }) => name === ${label});
      return held?.to ? [held.from.row + 1, held.to.row + 1] : null;
    })()`);
    if (rows === null) return;
    // Goes to the cell just under the chart and then to the one just above it, so that both ends
    // are scrolled to. A chart over rows 4 to 20 gives G21 and then G3, and one starting in row 1
    // stays at G1.
    await choose(`G${rows[1] + 1}`);
    await settle(300);
    await choose(`G${Math.max(1, rows[0] - 1)}`);
    await settle(500);
    const box = await js<{ x: number; y: number; width: number; height: number } | null>(`(() => {
      const chart = document.querySelector('#grid .g-chart[aria-label=' + CSS.escape(${label}) + ']');
      const box = chart?.getBoundingClientRect();
      return box ? { x: Math.round(box.x), y: Math.round(box.y), width: Math.round(box.width), height: Math.round(box.height) } : null;
    })()`);
    // A chart that is missing or under 10 pixels wide gets no picture.
    if (box !== null && box.width >= 10) await shot(name, box);
  }

  // The file maps the name of each example to its column letter, so a check asks for a name and a
  // row and need not know where the example stands.
  const columns = corpusJson<Readonly<Record<string, string>>>('cellcharts/cellcharts.json');
  // Returns only once a bar, an icon or a tiny chart is there, because a cell's text can be drawn
  // before its mark.
  const look = (name: string, row: number): Promise<CellChart> =>
    until(
      () => js<CellChart>(readCellChart(`${columns[name]}${row}`)),
      cell => cell !== null && (cell.bar !== null || cell.icon !== null || cell.spark !== null),
    );

  await openCorpus(kit, 'cellcharts', 'cellcharts.xlsx', 'Cells');
  await step(1, async () => {
    await choose(`${columns['bar-gradient']}3`);
    const [middle, most] = [await look('bar-gradient', 3), await look('bar-gradient', 4)];
    // Each bar is measured against the room in its own cell, so the column's width does not
    // matter: 30 of 60 pixels is 0.5. A missing bar counts as 0 and fails.
    const shares = [middle, most].map(cell => (cell?.bar?.width ?? 0) / (cell?.room?.width ?? 1));
    say(
      middle?.bar?.image.startsWith('linear-gradient') === true &&
        near(shares[0]!, 0.5, 0.02) &&
        near(shares[1]!, 0.9, 0.02),
      'a data bar fades, and takes half of its cell for the middle figure, nine tenths for the largest',
      JSON.stringify([middle?.bar, shares]),
    );
  });
  await step(2, async () => {
    const [up, down] = [await look('bar-axis-middle', 2), await look('bar-axis-middle', 4)];
    const [above, below] = [up?.bar, down?.bar];
    const [axis, other] = [up?.axis, down?.axis];
    // One bar has to begin to the right of its axis line's left edge, the other to end left of its
    // line's right edge. The four tests for presence come first, so the measuring below never
    // meets a missing bar.
    say(
      Boolean(above && below && axis && other) &&
        above!.left > axis!.left &&
        below!.left + below!.width < other!.left + other!.width,
      '⭐ either side of a middle axis, the bars start past it',
      JSON.stringify([up, down]),
    );
  });
  await step(3, async () => {
    // The empty text matters twice: it shows that the number is hidden, and it fails when no cell
    // was read at all, which the test on the bar alone would let through.
    const cell = await look('bar-no-value', 3);
    say(cell?.bar !== null && cell?.text === '', 'a bar set to show only itself hides its number', cell?.text);
    await shot('five-bars');
  });
  await step(4, async () => {
    const [lowest, highest] = [await look('icons-3arrows', 2), await look('icons-3arrows', 21)];
    // The colours are put in capitals first, so #d65532 counts as well. The width is 12 points,
    // and 12 × 4 / 3 = 16 pixels.
    say(
      lowest?.icon?.colours.toUpperCase().includes('#D65532') === true &&
        highest?.icon?.colours.toUpperCase().includes('#68A490') === true &&
        near(lowest.icon.width, 16, 1),
      '⭐ an icon set: the lowest number gets Excel’s red arrow, the highest its green — 12 points square',
      JSON.stringify([lowest?.icon, highest?.icon]).slice(0, 200),
    );
  });
  await step(5, async () => {
    const cell = await look('icons-only', 3);
    say(cell?.icon !== null && cell?.text === '', 'icons set to show only themselves hide the number', cell?.text);
    await shot('five-icons');
  });
  await step(6, async () => {
    const cell = await look('spark-column', 2);
    say(cell?.spark?.columns === 8, '⭐ a tiny column chart draws its eight columns', JSON.stringify(cell?.spark));
  });
  await step(7, async () => {
    const cell = await look('spark-markers', 2);
    say(
      cell?.spark?.lines === 1 && cell.spark.marks === 8,
      'a tiny line with markers: one line, eight markers',
      JSON.stringify(cell?.spark),
    );
  });
  await step(8, async () => {
    const cell = await look('spark-axis', 4);
    say(cell?.spark?.axis === 1, 'a tiny chart that crosses nought shows its axis', JSON.stringify(cell?.spark));
    await shot('five-sparks');
  });
  await step(9, async () => {
    const words = await kept();
    say(!/data bar|icon/.test(words), 'nothing on screen calls data bars or icons undrawn', words || 'no notice');
  });

  await openCorpus(kit, 'pictures', 'pictures.xlsx', 'Pictures');
  const { pictures } = corpusJson<{ readonly pictures: readonly PictureFact[] }>('pictures/pictures.json');
  // Hidden pictures are left out here, so the equal count further down also fails if one of them
  // is drawn.
  const visible = pictures.filter(picture => picture.visible);
  // This one reading serves the four picture steps. The wait accepts too many pictures, and it is
  // the first check that asks for the exact number.
  const shown = await until(
    () => js<Objects>(READ_OBJECTS),
    read => read.pictures.length >= visible.length && read.pictures.every(({ loaded }) => loaded),
  );
  await step(10, async () => {
    say(
      shown.pictures.length === visible.length && shown.pictures.every(({ loaded }) => loaded),
      '⭐ every picture that shows is drawn, its own image loaded — the hidden one is not',
      `${shown.pictures.length} of ${visible.length}`,
    );
  });
  await step(11, async () => {
    const own = visible.find(({ name }) => name === 'own-size')!;
    // The picture is found by where it stands and not by a name, so a misplaced one is not found
    // at all. A left edge of 30 points is looked for at 40 pixels, give or take 2.
    const drawn = shown.pictures.find(({ left, top }) => near(left, own.left * PX, 2) && near(top, own.top * PX, 2));
    say(
      drawn !== undefined && near(drawn.width, own.width * PX, 1.5) && near(drawn.height, own.height * PX, 1.5),
      '⭐ a picture stands where the file puts it, as big',
      JSON.stringify([drawn, own]),
    );
  });
  await step(12, async () => {
    const transforms = shown.pictures.map(({ transform }) => transform);
    // scale(-1, 1) mirrors left to right and scale(1, -1) top to bottom. Each of the three has to
    // appear on some picture, whichever that is.
    say(
      ['rotate(30deg)', 'scale(-1, 1)', 'scale(1, -1)'].every(way => transforms.some(one => one.includes(way))),
      'a turned picture is turned, a flipped one flipped (either way)',
      transforms.join(' | '),
    );
  });
  await step(13, async () => {
    say(
      shown.pictures.some(({ alt }) => alt === 'A blue square with a white circle'),
      'a picture’s description is its image’s text for screen readers',
    );
    await shot('five-pictures');
  });

  // Steps 14 to 16 run once for each folder under the same numbers, so the name in each sentence
  // is what tells the two rounds apart.
  for (const [folder, name] of [
    ['charts', 'classic'],
    ['charts-modern', 'modern'],
  ] as const) {
    await openCorpus(kit, folder, 'charts.xlsx', 'Charts');
    const { charts } = corpusJson<{ readonly charts: readonly ChartFact[] }>(`${folder}/charts.json`);
    // The wait ends as soon as each chart has something in it. The check below asks for more than
    // ten parts, so a nearly bare frame does not count as drawn.
    const read = await until(
      () => js<Objects>(READ_OBJECTS),
      now => now.charts.length >= charts.length && now.charts.every(({ parts }) => parts > 0),
    );
    // The chart that comes first in the facts need not be first on the page, so it is looked up by
    // name. The page's first one stands in if no label matches.
    const first = read.charts.find(({ label }) => label === charts[0]?.name) ?? read.charts[0];
    await step(14, async () => {
      say(
        read.charts.length === charts.length &&
          read.charts.every(({ parts }) => parts > 10) &&
          !read.outlines.some(words => words.includes('Chart')),
        `⭐ every chart is drawn (${name}): ${read.charts.length} of ${charts.length}, none left as an outline`,
        `${read.charts.map(({ parts }) => parts).join()} ${read.outlines.join()}`,
      );
    });
    await step(15, async () => {
      // Without a size in the facts both sides become 0, which a drawn chart cannot come near, so
      // the check fails instead of throwing.
      const [width = 0, height = 0] = charts[0]?.size ?? [];
      say(
        first !== undefined && near(first.width, width * PX, 2) && near(first.height, height * PX, 2),
        `a chart is as big as the file makes it (${name})`,
        `${first?.width} × ${first?.height} against ${width * PX} × ${height * PX}`,
      );
    });
    await step(16, async () => {
      const wanted = ['North', 'South', 'East', 'West', 'Central', '18'];
      say(
        wanted.every(words => first?.texts.includes(words)),
        `its categories and its axis’s numbers are written on it (${name})`,
        first?.texts.slice(0, 14).join(),
      );
    });
    await choose('G14');
    await settle(300);
    await shot(`five-charts-${name}`);
    // One at a time, because each crop scrolls the grid and the next one would spoil its picture.
    for (const chart of charts) await cropped(chart.name, `chart-${name}-${chart.name}`);
  }
  // Comes after both rounds, so the notice read is the one for the modern workbook, which is still
  // open.
  await step(17, async () => {
    const words = await kept();
    say(!words.includes('chart'), 'nothing on screen calls the charts undrawn', words || 'no notice');
  });
}
