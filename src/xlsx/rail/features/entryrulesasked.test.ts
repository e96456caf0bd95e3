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
  assert.equal(said(typeInto(rail, 'B2', '3/13/2026')), 'B2 only takes dates 46095 or more.');
});
