/** Statements and orders of several countries, opened at a computer of their own and at an American one, changed and saved. */
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { CENTS, DAYS, EXPORTS, type Export, PIECES } from '../../../test/exports.ts';
import { cellNamed } from '../../../test/places.ts';
import { folderFor, sessionOver } from '../../../test/session.ts';
import { makeLocale } from '../../xlsx/numbers/numfmt.ts';
import { currencyCodes, typingLocale } from '../../xlsx/numbers/typing.ts';
import { systemDateFormats, withLanguageDefaults } from '../os.ts';
import type { Session } from './index.ts';
import { foundMarks, textWorkbook } from './textfile.ts';

function computerOf(language: string) {
  const settings = withLanguageDefaults(systemDateFormats({ localeName: language }, () => null));
  return { locale: makeLocale(settings), typing: typingLocale(settings), codeFor: currencyCodes(settings) };
}

/** The file opened at a computer of this language; a person who is asked wants it read as it seems to be written. */
function opened(t: TestContext, disk: Uint8Array, ext: string, language: string) {
  const computer = computerOf(language);
  const found = foundMarks(disk, { ext, locale: computer.locale });
  const marks = found?.others ?? found?.marks ?? null;
  const made = textWorkbook(disk, { ...computer, ext, stem: 'May', marks });
  assert.ok(made.ok, made.ok ? '' : made.why);
  const { bytes, kind, readAs, says } = made;
  const text = { kind, readAs, disk };
  return { session: sessionOver(join(folderFor(t), `May${ext}`), bytes, { ...computer, text }), says };
}

/** What the cells of a column hold; a text is not a number. */
function numbersIn({ prep }: Session, column: string, first: number, count: number): readonly number[] {
  return prep.reader.rows(0, first, first + count - 1).map(({ cells }) => {
    const cell = cells.find(({ cell: { ref } }) => ref.replace(/\d/g, '') === column)?.cell;
    return cell?.t === 'n' ? Number(cell.v) : Number.NaN;
  });
}

const total = (figures: readonly number[]): number => figures.reduce((sum, one) => sum + one, 0);

function comesRight(t: TestContext, file: Export, language: string): void {
  const { ext, bytes, first, columns, typed } = file;
  const { session, says } = opened(t, bytes, ext, language);
  assert.equal(says, null);
  const held = (column: string): readonly number[] => numbersIn(session, column, first, CENTS.length);
  const cents = (figures: readonly number[]): readonly number[] => figures.map(one => Math.round(one * 100));
  assert.deepEqual(cents(held(columns.amount)), CENTS);
  if (columns.pieces) assert.deepEqual(held(columns.pieces), PIECES);
  if (!file.daysUnclear || language !== 'en-US') assert.deepEqual(held(columns.day), DAYS);

  // Under the amounts, where a total stands.
  const under = `${columns.amount}${first + CENTS.length + 1}`;
  assert.equal(
    session.type(0, cellNamed(under), `=SUM(${columns.amount}${first}:${columns.amount}${first + 399})`).ok,
    true,
  );
  assert.equal(Math.round(100 * numbersIn(session, columns.amount, first + 401, 1)[0]!), total(CENTS));
  session.undoAll();

  // The sixth booking is above a thousand, and its number format parts thousands where the file does.
  const place = 5;
  assert.equal(session.type(0, cellNamed(`${columns.amount}${first + place}`), typed[0]).ok, true);
  assert.equal(session.save().saved, true);
  const saved = readFileSync(session.path);
  const [before, after] = [bytes, saved].map(one => Buffer.from(one).toString('latin1').split('\n')) as [
    string[],
    string[],
  ];
  const changed = before.flatMap((line, at) => (line === after[at] ? [] : [at + 1]));
  assert.deepEqual([changed, after.length], [[first + place], before.length]);
  assert.match(after[first + place - 1]!, new RegExp(`[;,\\t]${typed[1]}(?:[;\\t]|\\r?$)`));

  const again = opened(t, saved, ext, language).session;
  const wanted = CENTS.with(place, Math.round(Number(typed[0]) * 100));
  assert.deepEqual(cents(numbersIn(again, columns.amount, first, CENTS.length)), wanted);
}

for (const file of EXPORTS) {
  test(`${file.what} comes right at a computer of its own and at an American one, and is saved as it came`, t => {
    assert.equal(foundMarks(file.bytes, { ext: file.ext, locale: computerOf(file.language).locale })?.others, null);
    for (const language of [file.language, 'en-US']) comesRight(t, file, language);
  });
}

test('a day typed at an American computer is written as the file writes its days', t => {
  const days = { 'de-DE': '15.02.2026', 'fr-FR': '15/02/2026', 'sv-SE': '2026-02-15' };
  for (const [language, day] of Object.entries(days)) {
    const { ext, bytes, first, columns } = EXPORTS.find(one => one.language === language)!;
    const { session } = opened(t, bytes, ext, 'en-US');
    assert.equal(session.type(0, cellNamed(`${columns.day}${first}`), '2/15/2026').ok, true);
    assert.equal(session.save().saved, true);
    const line = readFileSync(session.path, 'latin1').split(/\r?\n/)[first - 1];
    assert.equal(line?.split(';')[0], day);
  }
});
