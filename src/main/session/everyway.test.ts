/**
 * What a workbook takes by one road it takes by every other: on cells and things made here, and again once the workbook was
 * saved and opened. What is saved is held to the published schemas and to what Excel asks beyond them.
 */
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { drawnXml, textsOf } from '../../../test/charts.ts';
import { blockNamed, cellNamed } from '../../../test/places.ts';
import { folderFor, sessionOver } from '../../../test/session.ts';
import { corpusFiles, packageChecker } from '../../../test/shared.ts';
import { newWorkbook } from '../../xlsx/files/blank.ts';
import { partText } from '../../xlsx/read/parts.ts';
import { keyAt } from './addresses.ts';
import type { Session } from './index.ts';

type Answer = { readonly ok: boolean; readonly why?: string | null };

function made(...answers: readonly Answer[]): void {
  for (const answer of answers) assert.ok(answer.ok, answer.why ?? '');
}

const typed = (session: Session, cells: Readonly<Record<string, string>>, sheet: Parameters<Session['type']>[0] = 0) =>
  made(...Object.entries(cells).map(([ref, text]) => session.type(sheet, cellNamed(ref), text)));

/** Saved, held to the schemas, and opened again as another file. */
function again(test: TestContext, session: Session): Session {
  const saved = session.save();
  assert.ok(saved.saved, JSON.stringify(saved));
  packageChecker()?.([session.path]);
  return sessionOver(join(folderFor(test), 'Again.xlsx'), readFileSync(session.path));
}

/** Tries a change on a workbook as it was made, and on the file that it was saved as. */
function everyWay(
  test: TestContext,
  make: (session: Session) => void,
  change: (session: Session) => void,
  bytes = newWorkbook(),
): void {
  const fresh = (): Session => {
    const session = sessionOver(join(folderFor(test), 'Made.xlsx'), bytes);
    make(session);
    return session;
  };
  for (const session of [fresh(), again(test, fresh())]) {
    change(session);
    again(test, session);
  }
}

const markup = (session: Session, part: string): string => partText(session.prep.book.pkg, part);
const SHEET = 'xl/worksheets/sheet1.xml';

test('pinned rows are deleted, and the pins are one shorter until none is left', t => {
  const visible = { rows: 20, cols: 9 };
  everyWay(
    t,
    session => {
      typed(session, { A1: '1', A2: '2', A3: '3', A4: '4' });
      made(session.view(0, { pin: 'here', top: 1, left: 1, active: { row: 4, col: 2 }, visible }));
    },
    session => {
      const pane = () => /<pane [^>]*>/.exec(markup(session, SHEET))?.[0] ?? null;
      made(session.shiftLines(0, 'row', 2, 1, false));
      assert.match(pane()!, /xSplit="1" ySplit="2" topLeftCell="B3" activePane="bottomRight"/);
      made(session.shiftLines(0, 'row', 1, 2, false));
      assert.match(pane()!, /<pane xSplit="1" topLeftCell="B1" activePane="topRight" state="frozen"/);
      made(session.shiftLines(0, 'col', 1, 1, false));
      assert.equal(pane(), null);
      assert.doesNotMatch(markup(session, SHEET), /<selection[^>]*pane=/);
    },
  );
});

test('a sheet goes that only an unused name refers to, and the name stays as an error', t => {
  everyWay(
    t,
    session => {
      made(session.addSheet(0), session.addSheet(0));
      const second = keyAt(session, 1)!;
      const name = session.prep.book.sheets[1]!.name;
      typed(session, { A1: '5', A2: '7' }, second);
      const text = `=OFFSET('${name}'!$A$1,0,0,COUNTA('${name}'!$A:$A),1)`;
      made(session.setName(null, { name: 'Listed', text, scope: -1, comment: '' }));
    },
    session => {
      const opened = markup(session, 'xl/workbook.xml');
      const deleted = session.deleteSheet(keyAt(session, 1)!);
      made(deleted);
      assert.match(markup(session, 'xl/workbook.xml'), />OFFSET\(#REF!,0,0,COUNTA\(#REF!\),1\)</);
      made(session.undo(session.changes()[0]!.id));
      assert.equal(markup(session, 'xl/workbook.xml'), opened);
      made(session.deleteSheet(keyAt(session, 1)!));
    },
  );
});

/** A real workbook that Excel saved, by its name; without the folder of them its test is left out. */
const real = (name: string) => corpusFiles().find(file => file.name === name);

const newer = real('317.xlsx');
test('a sheet called Data is renamed beside charts of the newer kind', { skip: !newer }, t => {
  everyWay(
    t,
    // The markup of these charts has the word "data" of its own.
    session => made(session.renameSheet(0, 'Data')),
    session => {
      made(session.renameSheet(0, 'Prices'));
      assert.match(markup(session, 'xl/workbook.xml'), /_xlchart[^>]*>Prices!/);
    },
    newer!.read(),
  );
});

const YES_OR_NO = {
  ...{ type: 'list', operator: 'between', value1: 'Yes,No', value2: '', allowBlank: true, showError: true },
  ...{ errorStyle: 'stop', errorTitle: '', error: '', showInput: false, promptTitle: '', prompt: '' },
  showDropDown: false,
};

const listsElsewhere = real('066.xlsx');
test('a drop-down whose list comes from another sheet is changed and taken away', { skip: !listsElsewhere }, t => {
  everyWay(
    t,
    // In E3:E14 and F3:F14.
    session => typed(session, { K1: '1' }),
    session => {
      const opened = markup(session, SHEET);
      const later = () => [...markup(session, SHEET).matchAll(/<xm:sqref>([^<]*)</g)].map(([, cells]) => cells);
      made(session.setEntryRule(0, blockNamed('E5:E6'), YES_OR_NO));
      assert.deepEqual(later(), ['E3:E4 E7:E14', 'F3:F14']);
      const there = session.entryRule(0, cellNamed('E5'));
      assert.equal(there.ok && there.rule?.formula1, '"Yes,No"');
      // Its own list, chosen in the window again.
      const [own] = /calculos!\$C\$2:\$C\$11/.exec(opened)!;
      made(session.setEntryRule(0, blockNamed('E3:E14'), { ...YES_OR_NO, value1: `=${own}` }));
      assert.deepEqual(later(), ['F3:F14']);
      made(session.setEntryRule(0, blockNamed('E3:F14'), null));
      // The extension goes with the last of them.
      assert.equal(markup(session, SHEET).includes('<extLst'), false);
      made(session.undo(session.changes()[0]!.id), session.undo(session.changes()[0]!.id));
      assert.deepEqual(later(), ['E3:E4 E7:E14', 'F3:F14']);
    },
    listsElsewhere!.read(),
  );
});

test('rows go in and out beside a drop-down that depends on another cell', t => {
  const rule = { ...YES_OR_NO, value1: '=INDIRECT(T40)' };
  everyWay(
    t,
    session => {
      made(session.addSheet(0));
      typed(session, { A1: 'a', A2: 'b', T40: 'A1:A2' });
      made(session.setEntryRule(0, blockNamed('B5:B6'), rule));
    },
    session => {
      const list = () => /sqref="([^"]*)"[^>]*><formula1>([^<]*)</.exec(markup(session, SHEET))?.slice(1);
      made(session.shiftLines(0, 'row', 3, 1, true), session.shiftLines(keyAt(session, 1)!, 'row', 3, 1, true));
      assert.deepEqual(list(), ['B6:B7', 'INDIRECT(T41)']);
      made(session.shiftLines(0, 'row', 10, 2, false));
      assert.deepEqual(list(), ['B6:B7', 'INDIRECT(T39)']);
    },
  );
});

/** One red dot. */
const DOT = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mP8z8DwHwAFBQIAX8jx0gAAAABJRU5ErkJggg==';

test('the row in which a logo begins is deleted, and the logo begins with the next, as large as it was', t => {
  everyWay(
    t,
    session => {
      typed(session, { A1: '1', A9: '9' });
      made(session.picture(0, cellNamed('B3'), { name: 'logo.png', data: DOT }));
      // From the middle of the third row into the sixth.
      made(session.thingPlace(0, session.rail!.thingsNow(0)[0]!.id, { x: 60, y: 37.5, w: 90, h: 45 }));
    },
    session => {
      /** The row that it begins in, how far down there, and its height; a row is 190,500 units high. */
      const place = () => {
        const [[from, off], [to, end]] = corners() as [[number, number], [number, number]];
        return [from, off, (to - from) * 190_500 + end - off];
      };
      const corners = () =>
        [...markup(session, 'xl/drawings/drawing1.xml').matchAll(/<xdr:row>(\d+)<\/xdr:row><xdr:rowOff>(\d+)</g)].map(
          ([, row, off]) => [Number(row), Number(off)],
        );
      const was = place();
      assert.ok(was[0] === 2 && was[1]! > 0);
      made(session.shiftLines(0, 'row', 3, 1, false));
      assert.deepEqual(place(), [2, 0, was[2]]);
      made(session.shiftLines(0, 'row', 2, 9, false));
      assert.deepEqual(place(), [1, 0, was[2]]);
      made(session.undo(session.changes()[0]!.id), session.undo(session.changes()[0]!.id));
      assert.deepEqual(place(), was);
      made(session.shiftLines(0, 'row', 3, 1, false));
    },
  );
});

const untitled = real('003.xlsx');
test('a chart that has no title gets one', { skip: !untitled }, t => {
  everyWay(
    t,
    session => made(session.addSheet(0)),
    session => {
      made(session.addSheet(0));
      const charts = session
        .rail!.sheetsNow()
        .flatMap(({ key }) =>
          session.rail!.thingsNow(key).flatMap(({ id, kind }) => (kind === 'chart' ? { key, id } : [])),
        );
      const { key, id } = charts[0]!;
      const chart = () => markup(session, 'xl/charts/chart1.xml');
      const opened = chart();
      assert.match(opened, /<c:chart><c:autoTitleDeleted val="1"/);
      made(session.thingWords(key, id, 'Sales & more'));
      assert.match(chart(), /<a:t>Sales &amp; more<.*<\/c:title><c:autoTitleDeleted val="0"/s);
      const info = session.thingInfo(key, id);
      assert.equal(info.ok && info.thing.words, 'Sales & more');
      made(session.undo(session.changes()[0]!.id));
      assert.equal(chart(), opened);
      made(session.thingWords(key, id, 'Sales'));
    },
    untitled!.read(),
  );
});

test('a chart of dates and figures has the dates along the bottom', t => {
  everyWay(
    t,
    session => typed(session, { A1: 'Day', A2: '1/5/2026', A3: '1/7/2026', B1: 'Sales', B2: '5', B3: '7' }),
    session => {
      made(session.makeChart(0, blockNamed('A1:B3'), 'column', { x: 300, y: 20 }));
      const chart = markup(session, 'xl/charts/chart1.xml');
      assert.match(
        chart,
        /<c:cat><c:numRef><c:f>Sheet1!\$A\$2:\$A\$3<.*<c:formatCode>m\/d\/yyyy<.*<c:v>46027<.*<\/c:cat>/s,
      );
      assert.equal(chart.match(/<c:ser>/g)?.length, 1);
      // As labels, one beside the other: Excel would leave room for the day between them.
      assert.match(chart, /<c:auto val="0"\/>/);
      const words = textsOf(drawnXml(chart).items).map(({ s }) => s);
      assert.ok(words.includes('1/5/2026') && words.includes('1/7/2026'), words.join(' '));
    },
  );
});
