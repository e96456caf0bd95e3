/** Entry rules made and read back, repeats removed, and text split over the columns beside it. */

import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type MadeSheet, sheetXml } from '../../../../test/book.ts';
import { blockNamed, cellNamed } from '../../../../test/places.ts';
import { why } from '../../../../test/refusals.ts';
import { madeSession, shown } from '../../../../test/session.ts';
import type { SplitOptions, WantedRule } from '../../../bridge/types.ts';
import { makeLocale } from '../../../xlsx/numbers/numfmt.ts';

const RULE: WantedRule = {
  ...{ type: 'whole', operator: 'between', value1: '1', value2: '10', allowBlank: true, showDropDown: false },
  ...{ showInput: true, promptTitle: '', prompt: '', showError: true, errorStyle: 'stop', errorTitle: '', error: '' },
};

const rulesOf = (text: string | undefined): readonly string[] =>
  [...(text ?? '').matchAll(/<dataValidation [^>]*sqref="([^"]*)"[^>]*>(.*?)<\/dataValidation>/g)].map(
    ([, at, inner = '']) => `${at}: ${inner.replace(/<\/?formula\d>/g, ' ').trim()}`,
  );

test('a rule is made over a block, holds typing, and each one made is taken back by itself', t => {
  const session = madeSession(t, { List: { A1: 1 } });
  const written = () => rulesOf(session.rail?.parts().get('xl/worksheets/sheet1.xml')?.text());
  assert.equal(why(session.setEntryRule(0, blockNamed('D1:D10'), RULE)), null);
  assert.match(why(session.type(0, cellNamed('D2'), '50')) ?? '', /only takes whole numbers between 1 and 10/);
  const list = { ...RULE, type: 'list', value1: 'Red,"5"" x"' };
  assert.equal(why(session.setEntryRule(0, blockNamed('D3:E4'), list)), null);
  assert.deepEqual(written(), ['D1:D2 D5:D10: 1  10', 'D3:E4: "Red,""5"""" x"""']);
  assert.equal(session.save().saved, true);
  assert.equal(why(session.shiftLines(0, 'row', 2, 1, true)), null);
  assert.deepEqual(written()[0], 'D1:D3 D6:D11: 1  10');
  assert.equal(session.save().saved, true);
  session.undo(session.changes()[0]!.id);

  assert.equal(why(session.undo(session.changes()[0]!.id)), null);
  assert.deepEqual(written(), ['D1:D10: 1  10'], 'the rule made before stands again');
  assert.equal(why(session.setEntryRule(0, blockNamed('D1:D10'), null)), null);
  assert.equal(session.rail?.parts().size, 0);
  assert.equal(session.changes()[0]?.what, 'Entry rules taken away');
});

test('a rule applied as it is read says the same, also where its formulas go with the cell', t => {
  const rule =
    '<dataValidation type="list" allowBlank="1" showErrorMessage="1" sqref="H2:H21"><formula1>INDIRECT($G2)</formula1></dataValidation>';
  const session = madeSession(t, { List: sheetXml({ A1: 1 }, `<dataValidations count="1">${rule}</dataValidations>`) });
  const read = session.entryRule(0, cellNamed('H5'));
  assert.partialDeepStrictEqual(read, { ok: true, rule: { formula1: 'INDIRECT($G5)', cells: 'H2:H21' } });
  assert.equal(session.rail, null, 'a workbook only looked at has no rail');
  assert.equal(
    why(session.setEntryRule(0, blockNamed('H5:H21'), { ...RULE, type: 'list', value1: '=INDIRECT($G5)' })),
    null,
  );
  assert.partialDeepStrictEqual(session.entryRule(0, cellNamed('H9')), { rule: { formula1: 'INDIRECT($G9)' } });
});

test("a rule's formula is written as a file has it, and shown as it was typed", t => {
  const session = madeSession(t, { List: { A1: 1 }, Rates: { A1: 2 } });
  assert.equal(session.renameSheet(1, 'Our rates').ok, true);
  const typed = "=xlookup(A2,'our rates'!a:a,'our rates'!b:b)>0";
  assert.equal(why(session.setEntryRule(0, blockNamed('A2:A9'), { ...RULE, type: 'custom', value1: typed })), null);
  const lookup = "XLOOKUP(A3,'Our rates'!A:A,'Our rates'!B:B)>0";
  assert.partialDeepStrictEqual(session.entryRule(0, cellNamed('A3')), { rule: { formula1: lookup } });
  assert.deepEqual(rulesOf(session.rail?.parts().get('xl/worksheets/sheet1.xml')?.text()), [
    `A2:A9: _xlfn.${lookup.replace('A3', 'A2').replace('>', '&gt;')}`,
  ]);
  assert.equal(session.save().saved, true);
});

test('what is typed as a rule is refused where Excel would not take it', t => {
  const session = madeSession(t, { List: { A1: 1 } });
  const cases: readonly (readonly [Partial<WantedRule>, string])[] = [
    [{ value1: ' ' }, 'Give the smallest it takes.'],
    [{ value2: 'x' }, 'The largest it takes is not a number or a formula.'],
    [
      { type: 'date', operator: 'equal', value1: 'x' },
      'The value to compare with is not a number, a date, or a formula.',
    ],
    [{ value1: '11' }, 'The largest it takes must not be less than the smallest.'],
    [{ value2: '2.5' }, 'A rule for whole numbers is compared with whole numbers.'],
    [{ type: 'list', value1: '' }, 'Give the items of the list, apart by commas, or the cells they are in.'],
    [
      { type: 'custom', value1: 'A1>1' },
      'A rule of its own is a formula, beginning with =, that comes to TRUE for what the cell takes.',
    ],
    [{ type: 'list', value1: 'x'.repeat(256) }, 'Excel keeps a list typed into a rule to 255 characters.'],
    [
      { type: 'custom', value1: '=countif(F:F;F8)=' },
      'Here a comma parts what a function works on, and a point marks decimals: =SUM(A1,2.5).',
    ],
    [{ value1: '=1+' }, 'This formula cannot be read: the formula ends where a value was expected.'],
    [{ type: 'list', value1: '=A1:' }, 'This formula cannot be read: the formula ends where a value was expected.'],
    [{ type: 'list', value1: '=Gone!A1:A3' }, 'There is no sheet called "Gone" in this workbook.'],
    [
      { type: 'list', value1: '={1,2}' },
      'Excel takes no values in braces in an entry rule, and no blocks joined by commas or crossed by a space.',
    ],
    [
      { type: 'list', value1: '=UNIQUE(A2:A9)' },
      'A list takes its items from cells here, not from UNIQUE. Put this formula into a cell, D2 say, and give =D2# here.',
    ],
    [{ type: 'list', value1: '=A2:B9' }, 'Excel takes the items of a list from one row or one column of cells.'],
    [{ type: 'list', value1: '=A2+1' }, 'Excel takes the items of a list from one row or one column of cells.'],
    [
      { type: 'custom', value1: '=COUNTIF(A2:A9)=1' },
      'This formula gives COUNTIF one argument, and it takes 2 — Excel would not take the formula.',
    ],
    [
      { type: 'custom', value1: '=COUTIF(A2:A9,A1)=1' },
      "This formula uses COUTIF, which is not one of Excel's own functions (Excel would show #NAME?).",
    ],
    [{ promptTitle: 'x'.repeat(33) }, 'Excel keeps a title to 32 characters.'],
  ];
  for (const [changed, says] of cases)
    assert.equal(why(session.setEntryRule(0, blockNamed('A1'), { ...RULE, ...changed })), says);
  session.setEntryRule(0, blockNamed('A1:A3'), { ...RULE, type: 'time', operator: 'lessThan', value1: '17:00' });
  assert.partialDeepStrictEqual(session.entryRule(0, cellNamed('A2')), {
    rule: { formula1: '0.708333333333333', days: ['17:00:00', null] },
  });
});

test('a rule asks what was meant where decimals have a comma, and takes what can mean one thing', t => {
  const locale = makeLocale({ name: 'de-DE' });
  const session = madeSession(t, { List: { A1: 1 } }, { options: { locale } });
  const made = (type: string, value1: string) =>
    why(session.setEntryRule(0, blockNamed('A1'), { ...RULE, type, operator: 'lessThan', value1 }));
  assert.equal(made('decimal', '1.500'), '1.500 can mean two figures here: type 1500, or 1.5.');
  assert.equal(made('list', 'Ja;Nein'), 'A comma parts items here: Ja,Nein.');
  assert.equal(made('list', '1,5; 2,5'), 'A comma parts items here: 1.5,2.5.');
  assert.match(made('list', 'Ja, gern;Nein') ?? '', /^A comma parts items here\. Put these into cells/);
  assert.equal(made('decimal', '1,5'), null);
  assert.partialDeepStrictEqual(session.entryRule(0, cellNamed('A1')), { rule: { formula1: '1.5' } });
});

test('a list is made of cells: a formula that answers none is refused, and what is in the cells can be typed', t => {
  const book = { List: { A1: 1, A2: 'Red', A3: 'Blue', D2: 'List!A2:A3' } };
  const session = madeSession(t, book, {
    names:
      '<definedNames><definedName name="Colours">List!$A$2:$A$3</definedName><definedName name="First">LEFT(List!$A$2,1)</definedName></definedNames>',
  });
  const made = (value1: string) => why(session.setEntryRule(0, blockNamed('B1:B3'), { ...RULE, type: 'list', value1 }));
  const notFrom = (name: string, there: string) =>
    `A list takes its items from cells here, not from ${name}. Put this formula into a cell, D2 say, and give =${there} here.`;
  const refused: readonly (readonly [formula: string, says: string])[] = [
    ['=LEFT(A1,2)', notFrom('LEFT', 'D2')],
    ['=LEFT(A2:A3,2)', notFrom('LEFT', 'D2#')],
    ['=SEQUENCE(3)', notFrom('SEQUENCE', 'D2#')],
    ['=TAKE(A2:A3,1)', notFrom('TAKE', 'D2#')],
    ['=IF(A1=1,"Red","Blue")', notFrom('IF', 'D2')],
    ['=IFERROR(LEFT(A2,1),"x")', notFrom('IFERROR', 'D2')],
    ['=-A1', 'Excel takes the items of a list from one row or one column of cells.'],
    ['=First', 'Excel takes the items of a list from one row or one column of cells.'],
  ];
  for (const [formula, says] of refused) assert.equal(made(formula), says, formula);
  assert.equal(why(session.type(0, cellNamed('B1'), 'anything')), null, 'nothing refused is left behind');

  const taken = [
    ...['=A2:A3', '=Colours', '=+Colours', '=OFFSET(A1,1,0,2,1)', '=INDIRECT(D2)', '=INDEX(A1:A3,0,1)'],
    ...['=IF(A1=1,A2:A3,"none")', '=IFS(A1=1,A2:A3)', '=IFERROR(A1:A3,"none")', '=IFNA(A1:A3,"none")'],
    ...['=SWITCH(A1,2,"none",A2:A3)', '=CHOOSE(A1,A2:A3)', '=XLOOKUP(1,A1:A3,A1:A3):A3', '=XLOOKUP("Red",A1:A3,A1:A3)'],
    '=LET(from,A2:A3,from)',
  ];
  for (const formula of taken) {
    assert.equal(made(formula), null, formula);
    assert.equal(why(session.type(0, cellNamed('B1'), 'Red')), null, formula);
    assert.match(why(session.type(0, cellNamed('B1'), 'Green')) ?? '', /from its list: .*Red/, formula);
  }
});

test('rows that repeat go, the rest move up whole, and the bottom of the block is emptied', t => {
  const cells: MadeSheet = {
    ...{ A1: 'a', A2: 'A', A3: 'b', B1: 1, B2: 1, B3: 2, C1: 'x', C2: 'y', C3: ['=B3+1', 3], A4: 'under' },
  };
  const session = madeSession(t, { List: cells });
  const remove = (columns: readonly number[]) =>
    session.removeRepeats(0, blockNamed('A1:C3'), { columns, headings: false });
  assert.partialDeepStrictEqual(remove([1, 3]), {
    ok: true,
    removed: 0,
    left: 3,
    said: 'No repeats found. Nothing was removed.',
  });
  assert.equal(session.changes().length, 0);
  assert.partialDeepStrictEqual(remove([1, 2]), { ok: true, said: '1 repeated row removed; 2 rows are left.' });
  assert.deepEqual(
    ['A2', 'B2', 'C2', 'A3', 'A4'].map(ref => shown(session, ref)),
    ['b', '2', '3', '', 'under'],
  );
  assert.equal(session.editText(0, cellNamed('C2')), '=B2+1');
  assert.equal(session.changes()[0]?.what, 'Repeats removed: 1 row');
  assert.equal(session.save().saved, true);
  session.undo(session.changes()[0]!.id);
  assert.equal(session.rail?.parts().size, 0);
  session.rows(0, blockNamed('A2'), { hidden: true });
  assert.match(why(remove([1])) ?? '', /^Row 2 is hidden/);
});

const SPLIT: SplitOptions = {
  ...{
    by: 'separators',
    tab: false,
    semicolon: false,
    comma: true,
    space: false,
    other: null,
    runs: false,
    quote: '"',
  },
  ...{ widths: [], columns: [], destination: '', decimal: '.', thousands: ',', trailingMinus: true },
} as const;

test('text is split as its columns say, and asks before it goes over anything', t => {
  const cells: MadeSheet = { A1: 'a,1,3-', A2: "x,'5,=*b", A4: 'only', B2: 'there' };
  const session = madeSession(t, { List: cells });
  const kinds = [{ kind: 'skip' }, { kind: 'general' }, { kind: 'text' }] as const;
  assert.deepEqual(session.splitPreview(0, blockNamed('A1:A4'), { ...SPLIT, columns: kinds }), {
    ok: true,
    pieces: [['1', '3-'], ["'5", '=*b'], [], []],
  });
  assert.partialDeepStrictEqual(session.splitText(0, blockNamed('A1:A4'), SPLIT), { ok: false, ask: 'replace' });
  assert.partialDeepStrictEqual(session.splitText(0, blockNamed('A1:A4'), { ...SPLIT, replace: true }), {
    ok: true,
    split: 'A1:C4',
  });
  const row = (at: number) => ['A', 'B', 'C'].map(letter => shown(session, `${letter}${at}`));
  assert.deepEqual(
    [row(1), row(2), row(3), row(4)],
    [
      ['a', '1', '-3'],
      ['x', "'5", '=*b'],
      ['', '', ''],
      ['only', '', ''],
    ],
  );
  assert.equal(session.save().saved, true);
  session.undo(session.changes()[0]!.id);
  assert.equal(session.rail?.parts().size, 0);

  session.type(0, cellNamed('F1'), '4/3/2020;7');
  const dated = {
    ...SPLIT,
    comma: false,
    semicolon: true,
    columns: [{ kind: 'date', order: 'dmy' }, { kind: 'text' }],
  } as const;
  assert.equal(why(session.splitText(0, blockNamed('F1'), dated)), null);
  assert.deepEqual(
    ['F1', 'G1'].map(ref => shown(session, ref)),
    ['3/4/2020', '7'],
  );
  assert.equal(session.save().saved, true);
  assert.equal(why(session.splitText(0, blockNamed('A1:B2'), SPLIT)), 'Choose one column of cells to split.');
  assert.equal(
    why(session.splitText(0, blockNamed('A1'), { ...SPLIT, comma: false })),
    'Choose what the text is split at.',
  );
  assert.equal(why(session.splitText(0, blockNamed('H1:H3'), SPLIT)), 'There is no text here to split.');
});

test('the dates and figures of a bank export become some', t => {
  const styles =
    '<styleSheet><fonts count="1"><font><sz val="11"/><name val="Calibri"/></font></fonts><fills count="1"><fill/></fills><borders count="1"><border/></borders><cellXfs count="2"><xf/><xf numFmtId="49" applyNumberFormat="1"/></cellXfs></styleSheet>';
  const kept = (ref: string, text: string) => ({ xml: `<c r="${ref}" s="1" t="str"><v>${text}</v></c>` });
  const cells: MadeSheet = {
    ...{ A1: 20251231, A2: '20260102', A3: 251231, A4: kept('A4', '20251130'), A5: kept('A5', 'soon') },
    ...{ B1: '2.270,48', B2: kept('B2', '1.000,02'), B3: kept('B3', '3-'), B4: kept('B4', 'none') },
    ...{ E1: kept('E1', '03/04/2026 08:15'), E2: kept('E2', '8:15 PM 3.4.26'), E3: kept('E3', '2026-04-03 00:00') },
    ...{ C1: kept('C1', '2025-12-31'), D1: kept('D1', '12%'), F1: ['SUM(B1:B4)', 0] },
  };
  const session = madeSession(t, { Bank: cells }, { parts: { 'xl/styles.xml': styles } });
  const uncut = { ...SPLIT, comma: false };
  const dated = { ...uncut, columns: [{ kind: 'date', order: 'ymd' }] } as const;
  const column = (letter: string) => [1, 2, 3, 4, 5].map(row => shown(session, `${letter}${row}`));
  assert.equal(why(session.splitText(0, blockNamed('A1:A5'), dated)), null);
  assert.deepEqual(column('A'), ['12/31/2025', '1/2/2026', '251231', '11/30/2025', 'soon']);
  assert.equal(why(session.splitText(0, blockNamed('B1:B4'), { ...uncut, decimal: ',', thousands: '.' })), null);
  assert.deepEqual(column('B'), ['2,270.48', '1,000.02', '-3', 'none', '']);
  assert.equal(shown(session, 'F1'), String(2270.48 + 1000.02 - 3));
  // Day first, whatever this computer's own order, and with its time.
  for (const [ref, order] of [
    ['E1', 'dmy'],
    ['E2', 'dmy'],
    ['E3', 'ymd'],
  ] as const) {
    const columns = [{ kind: 'date', order }] as const;
    assert.equal(why(session.splitText(0, blockNamed(ref), { ...uncut, columns })), null);
  }
  assert.deepEqual(column('E').slice(0, 3), ['4/3/2026 8:15', '4/3/2026 20:15', '4/3/2026 0:00']);
  for (const [ref, text] of [
    ['C1', '12/31/2025'],
    ['D1', '12%'],
  ] as const) {
    assert.equal(why(session.splitText(0, blockNamed(ref), SPLIT)), null);
    assert.equal(shown(session, ref), text);
  }
  assert.equal(session.save().saved, true);
});
