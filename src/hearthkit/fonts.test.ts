import assert from 'node:assert/strict';
import { test } from 'node:test';
import { candidatesFor, fontStack, SubstitutionLog, substituteFor } from './fonts.ts';

test('a missing typeface is drawn in one as wide, and the person is told', () => {
  const here = new Set(['Carlito', 'Arial']);
  // Names are looked up without regard to case but reported as they were asked for, hence the
  // small "calibri" in the sentence. For Courier New nothing on its list is here, so only the
  // generic family is left.
  const cases: readonly (readonly [name: string, stack: string, exact: boolean])[] = [
    ['Arial', '"Arial", sans-serif', true],
    ['calibri', '"Carlito", sans-serif', false],
    ['Courier New', 'monospace', false],
    ['Nobody’s Font', 'sans-serif', false],
  ];
  const log = new SubstitutionLog();
  assert.equal(log.summary('Excel'), '');
  for (const [name, stack, exact] of cases) {
    const found = substituteFor(name, face => here.has(face));
    log.record(found);
    assert.deepEqual([fontStack(found), found.exact], [stack, exact], name);
  }
  assert.equal(
    log.summary('Excel'),
    'Text may look different from Excel, because this computer does not have calibri (drawn in Carlito), ' +
      'Courier New (drawn in a plain face), Nobody’s Font (drawn in a plain face).',
  );
});

test('a narrow typeface is drawn in a narrow one where there is one, and that one is named', () => {
  const faceFor = (name: string, ...here: string[]): string | null =>
    substituteFor(name, face => here.includes(face)).face;
  assert.equal(faceFor('Aptos Narrow', 'Calibri', 'Liberation Sans Narrow'), 'Liberation Sans Narrow');
  assert.equal(faceFor('Odd Condensed', 'Calibri', 'Arial Narrow'), 'Arial Narrow');
  assert.equal(faceFor('Aptos Narrow', 'Calibri'), 'Calibri');
});

test('every typeface that could stand in is looked for once', () => {
  // Aptos Display shares the list of Aptos, so it adds nothing but its own name.
  assert.deepEqual(candidatesFor(['Calibri', 'Aptos', 'Aptos Display', 'Odd']), [
    'Calibri',
    'Carlito',
    'Aptos',
    'Segoe UI',
    'Selawik',
    'Open Sans',
    'Liberation Sans',
    'Arial',
    'Aptos Display',
    'Odd',
  ]);
});

test('a name from a file cannot leave its quotes', () => {
  // Every face counts as present, so this name itself becomes the face.
  const wicked = 'a"; background: url(x)\\\n';
  assert.equal(fontStack(substituteFor(wicked, () => true)), '"a; background: url(x)", sans-serif');
});
