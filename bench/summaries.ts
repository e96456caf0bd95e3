/** A long list summarised, and again once it changed, what a value then costs elsewhere, and many tick boxes put on at once. */

import type { Session } from '../src/main/session/index.ts';
import { blockNamed, cellNamed } from '../test/places.ts';
import { answered, ledger, openedSession, packed } from './ledger.ts';
import { type Measure, middleOf, must, timed } from './measure.ts';

const ROWS = 100_000;

/** Two columns of words beside eight of amounts, under headings. */
function list(): string {
  const towns = ['Ayr', 'Bath', 'Cork', 'Dover', 'Ely'];
  const word = (ref: string, text: string): string => `<c r="${ref}" t="str"><v>${text}</v></c>`;
  return ledger({ rows: ROWS + 1 })
    .replace(/<c r="([A-J])1"><v>[^<]*<\/v><\/c>/g, (_, letter: string) => word(`${letter}1`, `Field ${letter}`))
    .replace(/<c r="([AB])(\d+)"><v>[^<]*<\/v><\/c>/g, (_, letter: string, row: string) =>
      word(`${letter}${row}`, letter === 'A' ? towns[Number(row) % 5]! : `Item ${Number(row) % 90}`),
    );
}

/** A new sheet takes its form from one that says what its rows are like. */
const other = (): string =>
  ledger({ rows: 20 }).replace('<sheetData>', '<sheetFormatPr defaultRowHeight="15"/><sheetData>');

const opened = (): Session => {
  const session = openedSession(packed({ List: list(), Other: other() }), { dpr: 1 });
  answered(session, () => session.type(1, cellNamed('A1'), '1'), { sheet: 1 });
  return session;
};

/** Into the second sheet, whose tab stands further on once there is a table. */
const typed = (session: Session, tab = 1): number =>
  middleOf(60, at =>
    timed(() => answered(session, () => session.type(1, cellNamed('B2'), String(at)), { sheet: tab })),
  );

const BY_TOWN = { down: [0, 1], across: [], value: { field: 5, count: false } };

const summarise = (session: Session): void => {
  must(session.summaryList(0, blockNamed('C3')));
  answered(session, () => session.makeSummary(0, blockNamed('C3'), BY_TOWN));
};

export const measures: readonly Measure[] = [
  {
    what: `a list of ${ROWS} rows by 10 columns read and summarised`,
    beside: 'its cells looked at',
    promised: { ms: 5000 },
    measure: () => {
      const session = opened();
      const took = timed(() => summarise(session));
      const text = list();
      return { took, unavoidable: timed(() => text.match(/<c /g)) };
    },
  },
  {
    what: 'that table brought up to date with its list',
    beside: 'the same made',
    promised: { times: 1.2 },
    measure: () => {
      const session = opened();
      const unavoidable = timed(() => summarise(session));
      answered(session, () => session.type(0, cellNamed('F5'), '77'), { sheet: 1 });
      const took = timed(() => answered(session, () => session.renewSummary('n1', cellNamed('A4'))));
      return { took, unavoidable };
    },
  },
  {
    what: 'a value typed while that table stands',
    beside: 'the same without it',
    promised: { times: 1.2 },
    measure: () => {
      const session = opened();
      typed(session);
      const unavoidable = typed(session);
      summarise(session);
      typed(session, 2);
      return { took: typed(session, 2), unavoidable };
    },
  },
  {
    what: '10,000 tick boxes put on',
    beside: 'one',
    promised: { ms: 1000 },
    measure: () => {
      const session = opened();
      const unavoidable = timed(() => answered(session, () => session.ticks(1, blockNamed('Z1')), { sheet: 1 }));
      return {
        took: timed(() => answered(session, () => session.ticks(1, blockNamed('M1:V1000')), { sheet: 1 })),
        unavoidable,
      };
    },
  },
  {
    what: 'one of them pressed',
    beside: 'a value typed',
    promised: { ms: 50 },
    measure: () => {
      const session = opened();
      const unavoidable = typed(session);
      answered(session, () => session.ticks(1, blockNamed('M1:V1000')), { sheet: 1 });
      const pressed = (at: number) => session.type(1, cellNamed(`N${at + 1}`), 'TRUE');
      return { took: middleOf(40, at => timed(() => answered(session, () => pressed(at), { sheet: 1 }))), unavoidable };
    },
  },
];
