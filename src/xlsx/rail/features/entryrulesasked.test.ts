import assert from 'node:assert/strict';
import { test } from 'node:test';
import { madeRail, said, typeInto } from '../../../../test/rail.ts';

const rules = (...texts: readonly string[]): string =>
  `<dataValidations count="${texts.length}">${texts.join('')}</dataValidations>`;

test('a list that hangs on another cell is worked out for each cell, as everything stands', () => {
  const rail = madeRail(
    { Data: { G2: 'K1:K2', G3: 'L1:L2', K1: 'Apple', K2: 'Pear', L1: 'Leek' } },
    {
      after: {
        Data: rules(
          '<dataValidation type="list" allowBlank="1" showErrorMessage="1" sqref="H2:H21"><formula1>INDIRECT($G2)</formula1></dataValidation>',
        ),
      },
    },
  );
  assert.equal(said(typeInto(rail, 'H2', 'Pear')), 'done');
  assert.equal(said(typeInto(rail, 'H3', 'Pear')), 'H3 takes only an entry from its list: Leek.');
  assert.equal(said(typeInto(rail, 'H3', 'Leek')), 'done');
  typeInto(rail, 'L2', 'Kale');
  assert.equal(said(typeInto(rail, 'H3', 'Kale')), 'done');
  typeInto(rail, 'G4', 'K1:K2');
  assert.equal(said(typeInto(rail, 'H4', 'Apple')), 'done');
});

test('the items typed into a list are taken without the spaces after its commas', () => {
  const list =
    '<dataValidation type="list" showErrorMessage="1" sqref="B1:B9"><formula1>"Yes, No"</formula1></dataValidation>';
  const rail = madeRail({ Data: { A1: 1 } }, { after: { Data: rules(list) } });
  assert.equal(said(typeInto(rail, 'B1', 'No')), 'done');
  assert.equal(said(typeInto(rail, 'B2', 'no')), 'B2 takes only an entry from its list: Yes, No.');
});

test('a rule with TODAY is held to today', () => {
  const rail = madeRail(
    { Data: { A1: 1 } },
    {
      after: {
        Data: rules(
          '<dataValidation type="date" operator="greaterThanOrEqual" showErrorMessage="1" sqref="B1:B9"><formula1>TODAY()</formula1></dataValidation>',
        ),
      },
    },
  );
  assert.equal(said(typeInto(rail, 'B1', '3/14/2026')), 'done');
  assert.equal(said(typeInto(rail, 'B2', '3/13/2026')), 'B2 only takes dates 3/14/2026 or more.');
});

test('a rule names days and times as people write them', () => {
  const rule = (type: string, at: string, ...bounds: readonly string[]): string =>
    `<dataValidation type="${type}" showErrorMessage="1" sqref="${at}">${bounds.map((bound, of) => `<formula${of + 1}>${bound}</formula${of + 1}>`).join('')}</dataValidation>`;
  const texts = [
    rule('date', 'B1', '46023', '46387'),
    rule('time', 'B2', '0.375', '0.708333333333333'),
    rule('date', 'B3', '-1', '46023.5'),
    rule('list', 'B4', '$D$1:$D$2'),
  ];
  const rail = madeRail({ Data: { A1: 1 } }, { after: { Data: rules(...texts) } });
  for (const [ref, text] of [
    ['D1', '1/1/2026'],
    ['D2', '7.5'],
  ] as const)
    assert.equal(said(typeInto(rail, ref, text)), 'done');
  for (const [ref, text, takes] of [
    ['B1', '1/1/2025', 'only takes dates between 1/1/2026 and 12/31/2026'],
    ['B2', '8:00', 'only takes times between 09:00 and 17:00'],
    ['B3', '1/1/2027', 'only takes dates between -1 and 1/1/2026 12:00'],
    ['B4', '1/2/2026', 'takes only an entry from its list: 1/1/2026, 7.5'],
  ] as const)
    assert.equal(said(typeInto(rail, ref, text)), `${ref} ${takes}.`);
});

test('a list is read from a table by its name, and one that names no cells takes anything', () => {
  const list = (at: string, source: string): string =>
    `<dataValidation type="list" showErrorMessage="1" sqref="${at}"><formula1>${source}</formula1></dataValidation>`;
  const rail = madeRail(
    { Data: { A1: 'Fruit', A2: 'Apple', A3: 'Pear', H1: 1 } },
    {
      after: {
        Data: `${rules(list('D1', 'INDIRECT("T[Fruit]")'), list('D2', 'INDIRECT(B1)'), list('D3', '#REF!'), list('D4', 'INDIRECT("T[Nothing]")'))}<tableParts count="1"><tablePart r:id="rId1"/></tableParts>`,
      },
      parts: {
        'xl/worksheets/_rels/sheet1.xml.rels':
          '<Relationships xmlns="http://schemas.openxmlformats.org/package/2006/relationships"><Relationship Id="rId1" Type="http://schemas.openxmlformats.org/officeDocument/2006/relationships/table" Target="../tables/table1.xml"/></Relationships>',
        'xl/tables/table1.xml':
          '<table id="1" name="T" displayName="T" ref="A1:A3"><tableColumns count="1"><tableColumn id="1" name="Fruit"/></tableColumns></table>',
      },
    },
  );
  assert.equal(said(typeInto(rail, 'D1', 'Pear')), 'done');
  assert.equal(said(typeInto(rail, 'D1', 'Leek')), 'D1 takes only an entry from its list: Apple, Pear.');
  for (const ref of ['D2', 'D3', 'D4']) assert.equal(said(typeInto(rail, ref, 'Leek')), 'done', ref);
});

test('a bound in an empty cell is none where blanks are allowed', () => {
  const whole = (at: string, more: string): string =>
    `<dataValidation type="whole" showErrorMessage="1"${more} sqref="${at}"><formula1>1</formula1><formula2>$B$1</formula2></dataValidation>`;
  const rail = madeRail(
    { Data: { A1: 1 } },
    { after: { Data: rules(whole('D1', ' allowBlank="1"'), whole('D2', '')) } },
  );
  assert.equal(said(typeInto(rail, 'D1', '5')), 'done');
  assert.equal(said(typeInto(rail, 'D2', '5')), 'D2 only takes whole numbers between 1 and 0.');
  typeInto(rail, 'B1', '3');
  assert.equal(said(typeInto(rail, 'D1', '6')), 'D1 only takes whole numbers between 1 and 3.');
});
