/** What the page's questions cost on a large sheet that is read already, beside walking the sheet's text once. */
import { sheetRows, sheetView } from '../src/main/sheets/index.ts';
import { ledger, openedSession, packed, walked } from './ledger.ts';
import { compared, type Measure } from './measure.ts';

/**
 * Covers column A down to row 100,000, so the colour of even one cell depends on figures far
 * outside the rows that are asked for.
 */
const SCALE =
  '<conditionalFormatting sqref="A1:A100000"><cfRule type="colorScale" priority="1"><colorScale><cfvo type="min"/><cfvo type="max"/><color rgb="FFFF0000"/><color rgb="FF00FF00"/></colorScale></cfRule></conditionalFormatting>';

/**
 * The promise given applies to the first screen alone; the further block has its own limit of 10
 * ms in both uses. A null, as for the colour scale, gives the first screen none.
 */
function screens(of: string, after: string, promised: Measure['promised']): readonly Measure[] {
  const text = ledger({ sums: true, after });
  const bytes = packed({ Ledger: text });
  // Opens a new session each time, so no round finds what an earlier one worked out. The sheet is
  // read here, which keeps that reading out of the timed work.
  const scanned = () => {
    const { prep } = openedSession(bytes);
    prep.reader.sheet(0);
    return prep;
  };
  const walk = () => walked(text);
  return [
    {
      what: `the first screen of ${of}`,
      beside: 'walking the text once',
      promised,
      measure: compared(4, {
        short: true,
        before: scanned,
        // A first screen is the view of the sheet together with its first sixty rows; both count.
        work: prep => [sheetView(prep, 0, 1.5), sheetRows(prep, 0, 1, 60)],
        unavoidable: walk,
      }),
    },
    {
      what: `a further block of ${of}`,
      beside: 'walking the text once',
      promised: { ms: 10 },
      measure: compared(4, {
        short: true,
        // Goes through the first screen untimed, so that whatever is worked out once for the sheet
        // is done before the block far below is asked for.
        before: () => {
          const prep = scanned();
          sheetView(prep, 0, 1.5);
          sheetRows(prep, 0, 1, 60);
          return prep;
        },
        work: prep => sheetRows(prep, 0, 50_000, 50_127),
        unavoidable: walk,
      }),
    },
  ];
}

export const measures: readonly Measure[] = [
  ...screens('100,000 rows', '', { ms: 10 }),
  // A colour scale is drawn only once its lowest and highest figures are known.
  ...screens('100,000 rows in a colour scale', SCALE, null),
];
