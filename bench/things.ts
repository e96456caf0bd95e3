/** What a change costs with a large chart and a picture on the sheet, and what a photograph costs from the picker on. */

import { randomBytes } from 'node:crypto';
import type { Session } from '../src/main/session/index.ts';
import { pictureAt, sheetRows, sheetView } from '../src/main/sheets/index.ts';
import { RELS_NS } from '../src/xlsx/read/workbook.ts';
import { blockNamed, cellNamed } from '../test/places.ts';
import { pngBytes } from '../test/things.ts';
import { answered, ledger, openedSession, packed } from './ledger.ts';
import { type Measure, middleOf, timed } from './measure.ts';

const related = (text: string): string => text.replace('<worksheet>', `<worksheet xmlns:r="${RELS_NS}">`);

const typed = (session: Session, ref: string, value: number): number =>
  timed(() =>
    answered(session, () => session.type(0, cellNamed(ref), String(value)), { sheet: 0, row: Number(ref.slice(1)) }),
  );

const PHOTO = 10_000_000;

function photograph(): { readonly name: string; readonly data: string } {
  const bytes = Buffer.concat([pngBytes().subarray(0, 33), randomBytes(PHOTO)]);
  return { name: 'photo.png', data: bytes.toString('base64') };
}

function onLargeSheet(): readonly Measure[] {
  const session = openedSession(packed({ Ledger: related(ledger()) }));
  sheetRows(session.prep, 0, 1, 60);
  typed(session, 'C10', 5);
  const bare = middleOf(30, at => typed(session, `C${20_000 + at * 100}`, at));
  const beside = 'the same without them';
  return [
    {
      what: 'a photograph of 10 MB put in and handed to the page',
      beside: 'its bytes copied',
      promised: { ms: 1000 },
      measure: () => {
        const file = photograph();
        const took = timed(() => {
          answered(session, () => session.picture(0, cellNamed('L2'), file));
          sheetView(session.prep, 0);
          if (!pictureAt(session.prep, 0, 0).ok) throw new Error('the photograph is not there');
        });
        return { took, unavoidable: timed(() => Buffer.from(file.data, 'base64')) };
      },
    },
    {
      what: 'a chart of 10 series by 1,000 points made',
      beside,
      promised: null,
      measure: () => {
        const make = () => session.makeChart(0, blockNamed('A1:J1000'), 'line', { x: 500, y: 100 });
        return { took: timed(() => answered(session, make)), unavoidable: bare };
      },
    },
    {
      what: 'a value beside them',
      beside,
      promised: { ms: 50 },
      measure: () => ({
        took: middleOf(60, at => typed(session, `C${30_000 + at * 100}`, at)),
        unavoidable: bare,
      }),
    },
    {
      what: 'a value that the chart draws',
      beside,
      promised: { ms: 50 },
      measure: () => ({ took: middleOf(30, at => typed(session, `C${10 + at}`, at)), unavoidable: bare }),
    },
    {
      what: 'the chart moved',
      beside,
      promised: { ms: 50 },
      measure: () => {
        const chart = session.rail!.thingsNow(0).find(({ kind }) => kind === 'chart')!;
        const place = (at: number) => ({ x: 500 + at, y: 100, w: 360, h: 216 });
        const moved = (at: number) => timed(() => answered(session, () => session.thingPlace(0, chart.id, place(at))));
        return { took: middleOf(20, moved), unavoidable: bare };
      },
    },
  ];
}

export const measures: readonly Measure[] = onLargeSheet();
