/*
 * Feeds hand-made metadata, values and structures to `readRich` and checks the errors and names it
 * finds per `vm`, and whether it says the workbook can be written again. The helpers at the top
 * build those texts, and later tests send values through `canonical` and `richTexts` and read the
 * result back. The last test does the same with real workbooks, comparing the written parts with
 * the stored ones character by character.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { corpusTest } from '../../../test/shared.ts';
import { ARRAY_CELL, ARRAY_RECORD, dynamicCm, metadataPart, metadataText, REL } from './arrays.ts';
import { partText } from './parts.ts';
import { canonical, fromPackage, KINDS, keyOf, readRich, richTexts } from './rich.ts';
import type { NamedPart } from './types.ts';
import { openWorkbook, readRels } from './workbook.ts';

/**
 * The order matters: a value record names its type by place from 1, so rich values are type 2 in
 * `records`.
 */
const types = '<metadataTypes><metadataType name="XLDAPR"/><metadataType name="XLRICHVALUE"/></metadataTypes>';
/**
 * Record n leads to future record n and on to value n, both from 0, and cells reach it as `vm` n +
 * 1.
 */
const records = (count: number): string => {
  const each = (make: (at: number) => string): string => Array.from({ length: count }, (_, at) => make(at)).join('');
  return `<metadata>${types}${ARRAY_RECORD}<futureMetadata name="XLRICHVALUE">${each(at => `<bk><xlrd:rvb i="${at}"/></bk>`)}</futureMetadata>${ARRAY_CELL}<valueMetadata>${each(at => `<bk><rc t="2" v="${at}"/></bk>`)}</valueMetadata></metadata>`;
};
/**
 * Takes keys as `name:type`, the same spelling that `readRich` compares with the layouts it knows.
 */
const structure = (...keys: readonly string[]): string =>
  `<s t="_error">${keys.map(key => `<k n="${key.split(':')[0]}" t="${key.split(':')[1]}"/>`).join('')}</s>`;
/**
 * By place from 0: a spill with its offsets, an error of the cell's own, one passed on from
 * elsewhere, and a wrong argument.
 */
const structures = `<rvStructures>${structure('colOffset:i', 'errorType:i', 'rwOffset:i', 'subType:i')}${structure('errorType:i', 'subType:i')}${structure('errorType:i', 'propagated:b')}${structure('errorType:i', 'argument:s', 'subType:i')}</rvStructures>`;
const value = (...values: readonly (readonly [structure: number, ...fields: (string | number)[]])[]): string =>
  `<rvData>${values.map(([s, ...fields]) => `<rv s="${s}">${fields.map(field => `<v>${field}</v>`).join('')}</rv>`).join('')}</rvData>`;

test('each kind of value is read through its structure', () => {
  // The first value reads as column offset 2, type 8, row offset 1 and subtype 3. `keyOf` puts the
  // subtype first and rows before columns, which gives `#SPILL!|3|1|2`.
  const state = readRich({
    metadata: records(4),
    value: value([0, 2, 8, 1, 3], [1, 13, 3], [2, 8, 1], [3, 2, 2, 19]),
    structure: structures,
    others: 0,
  });
  assert.deepEqual([...state.byVm.values()].map(keyOf), [
    '#SPILL!|3|1|2',
    '#CALC!|3',
    '#SPILL!|from',
    '#VALUE!|19|of 2',
  ]);
  assert.deepEqual([state.dynamic, state.count, state.why], [true, 4, null]);
  assert.equal(keyOf(null), '');
});

test('what cannot be written again as Excel would says so, and the rest is read all the same', () => {
  // Each case spoils something other than the first value, so that one must still be read as
  // #CALC! with subtype 3.
  const good = { metadata: records(2), value: value([1, 13, 3], [2, 13, 1]), structure: structures, others: 0 };
  // The third case puts type 8 into the structure that is accepted for #CALC! alone, so the value
  // reads as null, and one null is enough to refuse writing. The fourth does so with an argument
  // that is not all digits.
  const cases: readonly [string, Partial<typeof good>][] = [
    ['another rich-data part', { others: 1 }],
    [
      'a third metadata type',
      { metadata: good.metadata.replace('</metadataTypes>', '<metadataType name="X"/></metadataTypes>') },
    ],
    ['a structure carrying another error', { value: value([1, 13, 3], [1, 8, 1]) }],
    ['an argument that is no number', { value: value([1, 13, 3], [3, 2, 'x', 19]) }],
    ['a dynamic array written otherwise', { metadata: good.metadata.replace('fCollapsed="0"', 'fCollapsed="1"') }],
  ];
  assert.equal(readRich(good).why, null);
  for (const [name, change] of cases) {
    const state = readRich({ ...good, ...change });
    assert.match(state.why ?? '', /^keeps values in its cells/, name);
    assert.equal(keyOf(state.byVm.get(1)), '#CALC!|3', name);
  }
});

test('a stock or a place has its name, which a value that is linked to it shows', () => {
  const keys = (...names: readonly string[]): string => names.map(name => `<k n="${name}" t="s"/>`).join('');
  // The second value has no name, only `%cvi` 0, which points to the first value, so both show its
  // name. The third is an error and gets none.
  const state = readRich({
    metadata: records(3),
    value: value([0, 'en-US', 'ACME &amp; CO'], [1, 0], [2, 13, 1]),
    structure: `<rvStructures><s t="_linkedentitycore">${keys('%EntityCulture', '_DisplayString')}</s><s t="_linkedentity"><k n="%cvi" t="r"/></s>${structure('errorType:i', 'propagated:b')}</rvStructures>`,
    others: 0,
  });
  assert.deepEqual(
    [...state.names],
    [
      [1, 'ACME & CO'],
      [2, 'ACME & CO'],
    ],
  );
  assert.equal(keyOf(state.byVm.get(3)), '#CALC!|from');
});

test('a dynamic array is known by its cell record', () => {
  const part = `<metadata>${types}${ARRAY_RECORD}${ARRAY_CELL}</metadata>`;
  assert.equal(dynamicCm(part), 1);
  assert.equal(dynamicCm(part.replace('fCollapsed="0"', 'fCollapsed="1"')), null);
  // Another cell record put before the array's own makes it the second, and `cm` counts from 1.
  assert.equal(dynamicCm(part.replace('<bk><rc t="1"', '<bk><rc t="2" v="0"/></bk><bk><rc t="1"')), 2);
  assert.equal(dynamicCm(''), null);
});

test('values are numbered where they first stand, each kept once', () => {
  const stopped = { err: '#SPILL!', sub: 1, rows: 0, cols: 2 } as const;
  const empty = { err: '#CALC!', sub: 3 } as const;
  // The copy of `stopped` is another object with the same key text, so it gets no number of its
  // own.
  const { list, index } = canonical([empty, stopped, { ...stopped }, empty]);
  assert.deepEqual(list, [empty, stopped]);
  assert.deepEqual([...index.values()], [1, 2]);
  const texts = richTexts(list);
  // Structures are numbered by first use, so #CALC! has 0 and the spill 1. The spill's fields
  // follow its keys: columns 2, type 8, rows 0, subtype 1.
  assert.match(
    texts.value,
    /count="2"><rv s="0"><v>13<\/v><v>3<\/v><\/rv><rv s="1"><v>2<\/v><v>8<\/v><v>0<\/v><v>1<\/v>/,
  );
  for (const dynamic of [true, false]) {
    // Reading back what was written must give the same values in the same order, with or without
    // dynamic arrays.
    const state = readRich({ ...texts, metadata: metadataText({ dynamic, count: 2 }), others: 0 });
    assert.deepEqual([...state.byVm.values()], list);
    assert.deepEqual([state.dynamic, state.why], [dynamic, null]);
  }
});

test('the metadata part says what the workbook keeps, and goes when it keeps nothing', () => {
  assert.equal(metadataText({ dynamic: false, count: 0 }), null);
  assert.equal(dynamicCm(metadataPart()), 1);
  assert.ok(!metadataPart().includes('xmlns:xlrd'));
  assert.ok(metadataText({ dynamic: true, count: 0 })!.includes('xmlns:xlrd'));
});

test("the strict dialect's metadata is read and never written", () => {
  const strict = 'http://purl.oclc.org/ooxml/officeDocument/relationships/sheetMetadata';
  // Answers every name with the same metadata. That does no harm, as the relationships name no
  // rich-data part to ask for.
  const pkg = { has: () => true, read: () => new TextEncoder().encode(metadataPart()), names: () => [] };
  const rels = new Map([['rId1', { type: strict, target: 'xl/metadata.xml', external: false }]]);
  const { dynamic, meta, why } = fromPackage(pkg, rels, REL);
  assert.deepEqual([dynamic, meta?.part], [true, 'xl/metadata.xml']);
  // The content reads well; the strict relationship alone is the reason for the refusal.
  assert.match(why ?? '', /does not write again yet$/);
});

corpusTest('the rich values of real workbooks are written again as Excel wrote them', files => {
  let same = 0;
  for (const file of files) {
    const book = openWorkbook(file.read());
    if (!book.ok) continue;
    const state = fromPackage(book.pkg, readRels(book.pkg, book.workbookPart), REL);
    // Only workbooks that are said to be writable are held to an exact match.
    if (state.meta === null || state.why !== null) continue;
    const text = (part: NamedPart | null): string | null => (part === null ? null : partText(book.pkg, part.part));
    const wanted = { dynamic: state.dynamic, count: state.count };
    const own = text(state.meta);
    // The metadata may stand with or without the `xlrd` option; either text counts as a match.
    assert.ok(
      [true, false].some(xlrd => metadataText({ ...wanted, xlrd }) === own),
      file.name,
    );
    if (state.count > 0) {
      // None is null here: a null among the values would have set `why`, and such a file was
      // skipped above. The map's order is that of the `vm` numbers, which `richTexts` expects.
      const values = [...state.byVm.values()].map(value => value!);
      const written = richTexts(values);
      for (const kind of KINDS) assert.equal(written[kind], text(state.parts[kind]), `${file.name}: ${kind}`);
    }
    same++;
  }
  // Without this, a corpus in which every file is skipped would pass with nothing compared.
  assert.ok(same > 0);
});
