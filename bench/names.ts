/** What names, headings and links cost on large workbooks. */

import type { Session } from '../src/main/session/index.ts';
import { bookBytes } from '../test/package.ts';
import { blockNamed, cellNamed } from '../test/places.ts';
import { tableOn } from '../test/tables.ts';
import { answered, ledger, openedSession } from './ledger.ts';
import { type Measure, middlesOf, timed } from './measure.ts';

const STYLES =
  '<styleSheet><fonts count="1"><font><sz val="11"/><name val="Calibri"/></font></fonts><fills count="1"><fill><patternFill patternType="none"/></fill></fills><borders count="1"><border/></borders><cellStyleXfs count="1"><xf numFmtId="0" fontId="0" fillId="0" borderId="0"/></cellStyleXfs><cellXfs count="1"><xf numFmtId="0" fontId="0" fillId="0" borderId="0" xfId="0"/></cellXfs><cellStyles count="1"><cellStyle name="Normal" xfId="0" builtinId="0"/></cellStyles></styleSheet>';
const RELS = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships';
const NAMES = 200;
const RUNS = 15;

const opened = (sheets: { readonly [name: string]: string }, names = ''): Session =>
  openedSession(bookBytes({ sheets, names, parts: { 'xl/styles.xml': STYLES }, relates: [['styles', 'styles.xml']] }));

function nameChanged(): Measure {
  return {
    what: 'a name changed, among 200 and beside 10,000 formulas',
    beside: 'a value typed that its formula reads',
    promised: { times: 2 },
    measure: () => {
      const read =
        '<worksheet><sheetData><row r="1"><c r="A1"><v>1</v></c><c r="B1"><f>Name_7*2</f><v>2</v></c></row></sheetData></worksheet>';
      const names = Array.from({ length: NAMES }, (_, at) => `<definedName name="Name_${at}">Read!$A$1</definedName>`);
      const session = opened(
        { Ledger: ledger({ rows: 10_000, sums: true }), Read: read },
        `<definedNames>${names.join('')}</definedNames>`,
      );
      const name = (at: number): number =>
        timed(() =>
          answered(session, () =>
            session.setName('nm:f:name_7|-1', { name: 'Name_7', text: `=Read!$A$${at + 2}`, scope: -1, comment: '' }),
          ),
        );
      const value = (at: number): number =>
        timed(() => answered(session, () => session.type(1, cellNamed(`A${at + 2}`), String(at))));
      value(0);
      name(0);
      return middlesOf(RUNS, at => [name(at + 1), value(at + 1)]);
    },
  };
}

function headingRenamed(): Measure {
  const rows = 20_000;
  const words = (ref: string, text: string): string => `<c r="${ref}" t="str"><v>${text}</v></c>`;
  const record = (row: number): string =>
    `<row r="${row}"><c r="A${row}"><v>1</v></c><c r="B${row}"><f>T[[#This Row],[Price]]*2</f><v>2</v></c><c r="C${row}"><f>T[[#This Row],[Price]]+${row}</f><v>${row + 1}</v></c></row>`;
  const records = Array.from({ length: rows }, (_, at) => record(at + 2)).join('');
  const heads = `<row r="1">${words('A1', 'Price')}${words('B1', 'Twice')}${words('C1', 'More')}</row>`;
  const sheet = `<worksheet xmlns:r="${RELS}"><sheetData>${heads}${records}</sheetData><tableParts count="1"><tablePart r:id="rId1"/></tableParts></worksheet>`;
  const columns = ['Price', 'Twice', 'More'].map((name, at) => `<tableColumn id="${at + 1}" name="${name}"/>`).join('');
  const table = `<table id="1" name="T" displayName="T" ref="A1:C${rows + 1}" totalsRowShown="0"><tableColumns count="3">${columns}</tableColumns></table>`;
  return {
    what: `a heading renamed that ${2 * rows} formulas name`,
    beside: 'these looked at',
    promised: { ms: 1000 },
    measure: () => {
      const session = openedSession(
        bookBytes({
          sheets: { List: sheet },
          relates: [['styles', 'styles.xml']],
          parts: { 'xl/styles.xml': STYLES, ...tableOn(table).parts },
        }),
      );
      answered(session, () => session.type(0, cellNamed('F1'), '1'));
      const took = timed(() => answered(session, () => session.type(0, cellNamed('A1'), 'Cost')));
      return { took, unavoidable: timed(() => sheet.match(/\[Price]/g)) };
    },
  };
}

function linkPutOn(): Measure {
  return {
    what: 'a link put on one cell of 100,000 rows',
    beside: 'a value typed there',
    promised: { times: 1.5 },
    measure: () => {
      const session = opened({ Ledger: ledger().replace('<worksheet>', `<worksheet xmlns:r="${RELS}">`) });
      const wanted = { address: 'https://example.com/', place: '', words: 'x', tip: '' };
      const link = (row: number): number =>
        timed(() => answered(session, () => session.link(0, blockNamed(`C${row}`), wanted)));
      const value = (row: number): number =>
        timed(() => answered(session, () => session.type(0, cellNamed(`C${row}`), 'x')));
      value(10);
      link(11);
      return middlesOf(RUNS, at => [link(1000 + at * 900), value(1500 + at * 900)]);
    },
  };
}

export const measures: readonly Measure[] = [nameChanged(), headingRenamed(), linkPutOn()];
