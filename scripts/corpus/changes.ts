/**
 * What a person does to a workbook in its first minute: corrects a figure, writes a word, colours a heading, copies a few
 * cells, puts in a row, adds a sheet that reads another. Each is tried at a few places until one of them takes it.
 */
import type { Session } from '../../src/main/session/index.ts';
import { cellsOf } from '../../src/xlsx/read/sheet.ts';
import type { CellRecord } from '../../src/xlsx/read/types.ts';
import { cellRef } from '../../src/xlsx/read/view.ts';
import { Counter, likeSentence } from './counts.ts';
import type { ChangeReport, Counts } from './types.ts';

type Answer = { readonly ok: true } | { readonly ok: false; readonly why: string };

/** Places tried for one change before it counts as refused. */
const TRIES = 12;

type Place = { readonly sheet: number; readonly row: number; readonly col: number };

/** Up to so many of a list, spread over it. */
function* spread<Item>(items: readonly Item[], count: number): Generator<Item> {
  const step = Math.max(1, items.length / count);
  for (let at = 0; at < items.length; at += step) yield items[Math.floor(at)]!;
}

/** The worksheets, the one in front first. */
function worksheets({ prep }: Session): readonly number[] {
  const { sheets, activeTab } = prep.book;
  const all = sheets.filter(({ type, part }) => type === 'worksheet' && part !== null).map(({ index }) => index);
  return all.includes(activeTab) ? [activeTab, ...all.filter(index => index !== activeTab)] : all;
}

const cellsOn = ({ prep }: Session, sheet: number): readonly CellRecord[] => {
  const read = prep.reader.sheet(sheet);
  return read === null ? [] : [...spread(read.rows, 40)].flatMap(row => [...cellsOf(read.text, row)]);
};

/** Plain numbers that were typed, a few of each sheet. */
function figures(session: Session): readonly (Place & { readonly value: number })[] {
  return worksheets(session).flatMap(sheet => {
    const numbers = cellsOn(session, sheet).filter(({ t, f, v }) => t === 'n' && f === null && v !== null && v !== '');
    return [...spread(numbers, 4)].map(({ row, col, v }) => ({ sheet, row, col, value: Number(v) }));
  });
}

/** The last row a sheet has anything on; 0 for an empty one. */
const lastRow = ({ prep }: Session, sheet: number): number => prep.reader.sheet(sheet)?.rows.at(-1)?.r ?? 0;

/** Each sheet's first cells and those below everything, where a person goes on writing. */
const below = (session: Session): readonly Place[] =>
  worksheets(session).map(sheet => ({ sheet, row: lastRow(session, sheet) + 2, col: 1 }));

const headings = (session: Session): readonly Place[] =>
  worksheets(session).map(sheet => ({ sheet, row: session.prep.reader.sheet(sheet)?.rows[0]?.r ?? 1, col: 1 }));

const inside = (session: Session): readonly Place[] =>
  worksheets(session).flatMap(sheet => {
    const last = lastRow(session, sheet);
    return [last >> 1, last, last + 1].map(row => ({ sheet, row: Math.max(1, row), col: 1 }));
  });

const quoted = (name: string): string => `'${name.replaceAll("'", "''")}'`;

/** A name that no sheet has. */
function freeName({ prep }: Session): string {
  const names = new Set(prep.book.sheets.map(({ name }) => name.toLowerCase()));
  let name = 'Summary';
  for (let at = 2; names.has(name.toLowerCase()); at++) name = `Summary ${at}`;
  return name;
}

function addSummary(session: Session, { sheet, row, col }: Place): Answer {
  const { name } = session.prep.book.sheets[sheet]!;
  const added = session.addSheet(session.sheetCount() - 1);
  if (!added.ok) return added;
  const own = session.sheetCount() - 1;
  const named = session.renameSheet(own, freeName(session));
  if (!named.ok) return named;
  return session.type(own, 'B2', `=${quoted(name)}!${cellRef(row, col)}`);
}

function copyBelow(session: Session, { sheet, row }: Place): Answer {
  const top = Math.max(1, row - 4);
  const copied = session.copy(sheet, `A${top}:C${top + 1}`);
  return copied.ok ? session.paste(sheet, `A${row + 1}`, { text: copied.text }) : copied;
}

type Change<At extends Place = Place> = {
  readonly what: string;
  readonly places: (session: Session) => readonly At[];
  readonly make: (session: Session, place: At) => Answer;
};

const change = <At extends Place>(
  what: string,
  places: Change<At>['places'],
  make: Change<At>['make'],
): ((session: Session, refusals: Counter) => ChangeReport) => {
  return (session, refusals) => {
    const found = [...spread(places(session), TRIES)];
    for (const place of found) {
      const answer = make(session, place);
      if (answer.ok) return { what, made: true };
      refusals.add(likeSentence(answer.why));
    }
    return { what, made: found.length === 0 ? null : false };
  };
};

const CHANGES = [
  change('value', figures, (session, { sheet, row, col, value }) =>
    session.type(sheet, cellRef(row, col), String(Math.round(value) + 1)),
  ),
  change('word', below, (session, { sheet, row, col }) => session.type(sheet, cellRef(row, col), 'Checked & agreed')),
  change('look', headings, (session, { sheet, row }) => session.format(sheet, `A${row}:C${row}`, 'fill', 'FFF2CC')),
  change('paste', below, copyBelow),
  change('row', inside, (session, { sheet, row }) => session.shiftLines(sheet, 'row', row, 1, true)),
  change('sheet', session => headings(session).slice(0, 1), addSummary),
];

/** Makes every kind of change that the workbook has a place for, and counts why others were refused. */
export function changeAll(session: Session): {
  readonly changes: readonly ChangeReport[];
  readonly refusals: Counts;
} {
  const refusals = new Counter();
  const changes = CHANGES.map(make => make(session, refusals));
  return { changes, refusals: refusals.list() };
}
