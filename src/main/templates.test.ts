/*
 * Checks that template names are answered from the catalogue and that the workbook's path is built
 * only after a match. Each test writes its own files into a folder and opens the templates there,
 * so the order of writing and first asking matters.
 */
import assert from 'node:assert/strict';
import { rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { folderFor } from '../../test/session.ts';
import { openTemplates } from './templates.ts';

test('a template is named by the catalogue alone, never by a path', t => {
  const folder = folderFor(t);
  // One character over the 60 that a kind's id may have, so it is refused although the catalogue
  // lists it.
  const long = 'k'.repeat(61);
  const kinds = ['monthly-budget', long, 'gone'].map(id => ({
    id,
    name: id === 'monthly-budget' ? 'Monthly budget' : id,
  }));
  // A list that is not an array, like the 7 here, is read as empty without spoiling the others.
  writeFileSync(join(folder, 'catalogue.json'), JSON.stringify({ designs: [{ id: 'harbour' }], kinds, categories: 7 }));
  writeFileSync(join(folder, 'monthly-budget--harbour.xlsx'), 'its bytes');
  const templates = openTemplates(folder);
  assert.deepEqual(templates.catalogue().categories, []);
  assert.equal(templates.titleOf('monthly-budget--harbour'), 'Monthly budget');
  assert.equal(String(templates.bytesOf('monthly-budget--harbour')), 'its bytes');

  const no = [
    'monthly-budget--harbor',
    'Monthly-budget--harbour',
    'monthly-budget-harbour',
    '../monthly-budget--harbour',
  ];
  for (const name of [...no, 'monthly-budget--harbour\n', `${long}--harbour`, '', undefined, { id: 1 }]) {
    assert.equal(templates.isTemplate(name), false, String(name));
    // The s flag lets the dot match the line break in one of the names.
    assert.throws(() => templates.bytesOf(name), {
      name: 'TypeError',
      message: /^there is no ".*" template to start from$/s,
    });
  }
  // Listed in the catalogue but with no workbook written, so the name passes and the read itself
  // fails.
  assert.throws(() => templates.bytesOf('gone--harbour'), { code: 'ENOENT' });
});

test('without a catalogue there is no gallery for the whole run', t => {
  const folder = folderFor(t);
  const templates = openTemplates(folder);
  const none = { designs: [], categories: [], kinds: [] };
  assert.deepEqual(templates.catalogue(), none);
  // Too late: the first call already holds the empty lists, and the file is not read again.
  writeFileSync(
    join(folder, 'catalogue.json'),
    JSON.stringify({ designs: [{ id: 'harbour' }], kinds: [{ id: 'invoice' }] }),
  );
  assert.deepEqual(templates.catalogue(), none);
  assert.equal(templates.isTemplate('invoice--harbour'), false);
  rmSync(join(folder, 'catalogue.json'));
});
