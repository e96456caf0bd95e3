/**
 * What a person does to a workbook in its first minutes: corrects a figure, writes a word, colours a heading, copies a few
 * cells, puts in a row, deletes one that was typed in, copies the sheet, leaves a note, begins a conversation, draws a shape
 * and a chart, adds a sheet that reads another. Each is tried at a few places until one of them takes it, and then looked at: a change that answers
 * well and does nothing, or something else, is a fault.
 */
import type { Session } from '../../src/main/session/index.ts';
import { railOf } from '../../src/main/session/steps.ts';
import { heldObjects, notesOf, threadsOf } from '../../src/xlsx/read/drawings.ts';
import { cellsOf } from '../../src/xlsx/read/sheet.ts';
import type { CellRecord } from '../../src/xlsx/read/types.ts';
import { cellRef } from '../../src/xlsx/read/view.ts';
import { Counter, likeSentence } from './counts.ts';
import type { ChangeReport, Counts } from './types.ts';

type Answer = { readonly ok: true; readonly stands: boolean } | Refusal;
type Refusal = { readonly ok: false; readonly why: string };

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

/** The cells that were typed into, the newest first. */
const typedIn = (session: Session): readonly Place[] =>
  session
    .changes()
    .flatMap(({ kind, sheet, row, col }) => (kind === 'value' && sheet !== null ? { sheet, row, col } : []));

const quoted = (name: string): string => `'${name.replaceAll("'", "''")}'`;

/** A name that no sheet has. */
function freeName({ prep }: Session): string {
  const names = new Set(prep.book.sheets.map(({ name }) => name.toLowerCase()));
  let name = 'Summary';
  for (let at = 2; names.has(name.toLowerCase()); at++) name = `Summary ${at}`;
  return name;
}

/** What a cell holds now, as a copy of it would; null for what cannot be copied. */
function heldAt(session: Session, { sheet, row, col }: Place): { readonly kind: string; readonly v: unknown } | null {
  const key = session.prep.book.sheets[sheet]?.key;
  const held = key === undefined ? null : railOf(session).contentAt(key, row, col);
  if (!held || held.why !== undefined) return null;
  return held.value.kind === 'f' ? { kind: 'f', v: null } : { kind: held.shown.kind, v: held.shown.v };
}

const alike = (one: ReturnType<typeof heldAt>, other: ReturnType<typeof heldAt>): boolean =>
  one === null || other === null || (one.kind === other.kind && one.v === other.v);

/** A change that stood, or its refusal; `stands` looks whether the workbook says so too. */
const looked = (answer: { readonly ok: true } | Refusal, stands: () => boolean): Answer =>
  answer.ok ? { ok: true, stands: stands() } : answer;

function correct(session: Session, { value, ...place }: Place & { readonly value: number }): Answer {
  const typed = Math.round(value) + 1;
  return looked(session.type(place.sheet, cellRef(place.row, place.col), String(typed)), () => {
    const held = Number(heldAt(session, place)?.v);
    // Typed into a cell that shows percentages, 5 is 5%.
    return held === typed || held === typed / 100;
  });
}

const WORDS = 'Checked & agreed';

const write = (session: Session, place: Place): Answer =>
  looked(session.type(place.sheet, cellRef(place.row, place.col), WORDS), () => heldAt(session, place)?.v === WORDS);

function copyBelow(session: Session, { sheet, row }: Place): Answer {
  const top = Math.max(1, row - 4);
  const copied = session.copy(sheet, `A${top}:C${top + 1}`);
  if (!copied.ok) return copied;
  const before = [1, 2, 3].map(col => heldAt(session, { sheet, row: top, col }));
  return looked(session.paste(sheet, `A${row + 1}`, { text: copied.text }), () =>
    before.every((held, at) => alike(held, heldAt(session, { sheet, row: row + 1, col: at + 1 }))),
  );
}

function putRowIn(session: Session, { sheet, row }: Place): Answer {
  const before = [1, 2, 3].map(col => heldAt(session, { sheet, row, col }));
  return looked(session.shiftLines(sheet, 'row', row, 1, true), () =>
    before.every((held, at) => alike(held, heldAt(session, { sheet, row: row + 1, col: at + 1 }))),
  );
}

function takeRowOut(session: Session, { sheet, row }: Place): Answer {
  const below = [1, 2, 3].map(col => heldAt(session, { sheet, row: row + 1, col }));
  return looked(session.shiftLines(sheet, 'row', row, 1, false), () =>
    below.every((held, at) => alike(held, heldAt(session, { sheet, row, col: at + 1 }))),
  );
}

function copySheet(session: Session, place: Place): Answer {
  const before = heldAt(session, place);
  const copied = session.copySheet(place.sheet);
  return looked(copied, () => {
    const own = copied.ok ? copied.show : undefined;
    return own !== undefined && own !== place.sheet && alike(before, heldAt(session, { ...place, sheet: own }));
  });
}

function addSummary(session: Session, { sheet, row, col }: Place): Answer {
  const { name } = session.prep.book.sheets[sheet]!;
  const added = session.addSheet(session.sheetCount() - 1);
  if (!added.ok) return added;
  const own = session.sheetCount() - 1;
  const named = session.renameSheet(own, freeName(session));
  if (!named.ok) return named;
  return looked(
    session.type(own, 'B2', `=${quoted(name)}!${cellRef(row, col)}`),
    () => heldAt(session, { sheet: own, row: 2, col: 2 })?.kind === 'f',
  );
}

const colour = (session: Session, { sheet, row }: Place): Answer =>
  looked(session.format(sheet, `A${row}:C${row}`, 'fill', 'FFF2CC'), () => true);

const notesOn = ({ prep }: Session, sheet: number): readonly string[] => {
  const part = prep.book.sheets[sheet]?.part;
  return part ? [...notesOf(prep.book.pkg, part), ...threadsOf(prep.book.pkg, part)].map(({ ref }) => ref) : [];
};

const annotate = (session: Session, { sheet, row, col }: Place): Answer => {
  const ref = cellRef(row, col);
  return looked(session.note(sheet, ref, { words: WORDS, shown: false }), () => notesOn(session, sheet).includes(ref));
};

/** On a sheet without notes, of which the first minutes put one on the sheet in front. */
const discuss = (session: Session, { sheet, row, col }: Place): Answer => {
  const ref = cellRef(row, col);
  return looked(session.comment(sheet, ref, WORDS), () => notesOn(session, sheet).includes(ref));
};

/** The names of what lies on a sheet, as the screen has them. */
function thingsOn({ prep }: Session, sheet: number): readonly (string | null)[] {
  const read = prep.reader.sheet(sheet);
  return read?.info.part ? heldObjects(prep.book.pkg, read.info.part, read.drawing).map(({ name }) => name) : [];
}

const putOn = (session: Session, { sheet }: Place, answer: ReturnType<Session['shape']>): Answer =>
  looked(answer, () => answer.ok && thingsOn(session, sheet).includes(answer.thing?.name ?? ''));

const drawShape = (session: Session, place: Place): Answer =>
  putOn(session, place, session.shape(place.sheet, cellRef(place.row, place.col), 'roundRect'));

/** Of a figure and the two under it. */
const drawChart = (session: Session, place: Place): Answer => {
  const { sheet, row, col } = place;
  const block = `${cellRef(row, col)}:${cellRef(row + 2, col)}`;
  return putOn(session, place, session.makeChart(sheet, block, 'column', { x: 300, y: 100 }));
};

const MADE = 'Made_for_a_check';

function nameCells(session: Session, { sheet, row }: Place): Answer {
  const text = `=${quoted(session.prep.book.sheets[sheet]!.name)}!$A$${row}`;
  return looked(session.setName(null, { name: MADE, text, scope: -1, comment: '' }), () =>
    session.names().names.some(({ name }) => name === MADE),
  );
}

function linkToName(session: Session, { sheet, row }: Place): Answer {
  const wanted = { address: '', place: MADE, words: WORDS, tip: '' };
  return looked(session.link(sheet, cellRef(row, 2), wanted), () => {
    const found = session.linkAt(sheet, cellRef(row, 2));
    return found.ok && found.link?.place === MADE;
  });
}

/** The first filled cell of each sheet: many sheets begin with a list. */
const beginnings = (session: Session): readonly Place[] =>
  worksheets(session).flatMap(sheet => {
    const cell = cellsOn(session, sheet).find(({ v, is }) => is !== null || (v !== null && v !== ''));
    return cell ? [{ sheet, row: cell.row, col: cell.col }] : [];
  });

const tick = (session: Session, { sheet, row }: Place): Answer =>
  looked(session.ticks(sheet, `B${row}:B${row + 1}`), () => heldAt(session, { sheet, row, col: 2 })?.kind === 'b');

function summarise(session: Session, { sheet, row, col }: Place): Answer {
  const list = session.summaryList(sheet, cellRef(row, col));
  if (!list.ok) return list;
  const places = (kind: 'text' | 'number') => list.fields.flatMap((field, at) => (field.kind === kind ? at : []));
  const [down = -1, other = -1] = places('text');
  const [number] = places('number');
  const value = { field: number ?? other, count: number === undefined };
  const made = session.makeSummary(sheet, list.ref, { down: [down], across: [], value });
  const on = made.ok ? (made.show ?? -1) : -1;
  return looked(made, () => heldAt(session, { sheet: on, row: 3, col: 1 })?.kind === 's');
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
): ((session: Session, refusals: Counter, faults: string[]) => ChangeReport) => {
  return (session, refusals, faults) => {
    const found = [...spread(places(session), TRIES)];
    for (const place of found) {
      const answer = make(session, place);
      if (answer.ok) {
        if (!answer.stands) faults.push(`does not show a change it took: ${what} at ${JSON.stringify(place)}`);
        return { what, made: true };
      }
      refusals.add(likeSentence(answer.why));
    }
    return { what, made: found.length === 0 ? null : false };
  };
};

const CHANGES = [
  change('value', figures, correct),
  change('word', below, write),
  change('look', headings, colour),
  change('paste', below, copyBelow),
  change('row', inside, putRowIn),
  change('delete', typedIn, takeRowOut),
  change('copy', typedIn, copySheet),
  change('note', headings, annotate),
  change('comment', session => figures(session).toReversed(), discuss),
  change('shape', headings, drawShape),
  change('chart', figures, drawChart),
  change('sheet', session => headings(session).slice(0, 1), addSummary),
  // Last: a sheet with links is not copied.
  change('name', headings, nameCells),
  change('link', below, linkToName),
  change('tick', below, tick),
  // With one in the workbook no rows and no sheets are moved.
  change('table', beginnings, summarise),
];

/** Makes every kind of change that the workbook has a place for, and counts why others were refused. */
export function changeAll(session: Session): {
  readonly changes: readonly ChangeReport[];
  readonly refusals: Counts;
  readonly faults: readonly string[];
} {
  const refusals = new Counter();
  const faults: string[] = [];
  const changes = CHANGES.map(make => make(session, refusals, faults));
  return { changes, refusals: refusals.list(), faults };
}
