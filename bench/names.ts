/** What a name and a link cost on large workbooks, beside a value typed into a cell that comes to the same. */

import type { Session } from '../src/main/session/index.ts';
import { bookBytes } from '../test/package.ts';
import { blockNamed, cellNamed } from '../test/places.ts';
import { answered, ledger, openedSession } from './ledger.ts';
import { type Measure, middle, timed } from './measure.ts';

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
      const runs = Array.from({ length: RUNS }, (_, at) => [name(at + 1), value(at + 1)] as const);
      return { took: middle(runs.map(([took]) => took)), unavoidable: middle(runs.map(([, other]) => other)) };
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
      const runs = Array.from({ length: RUNS }, (_, at) => [link(1000 + at * 900), value(1500 + at * 900)] as const);
      return { took: middle(runs.map(([took]) => took)), unavoidable: middle(runs.map(([, other]) => other)) };
    },
  };
}

export const measures: readonly Measure[] = [nameChanged(), linkPutOn()];
