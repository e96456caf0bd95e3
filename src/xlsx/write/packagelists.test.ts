/*
 * Checks the changes to the two kinds of list in a package, the relationships of a part and the
 * content types of all parts. Each case gives a list as text, a change and the exact text
 * expected, so that order, escaping and prefixes count as much as content. A text without the
 * expected root element has to throw.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { typesWith, unlessEmpty, withoutMembers, withRelationships, withRelationshipsTyped } from './packagelists.ts';
import type { TypesChange } from './types.ts';

test('relationships go and come as the list is written', () => {
  // The target has a bare `&` here and `&amp;` in the markup, so escaping is the writer's task.
  const links = [{ id: 'rId3', type: 't', target: 'https://a.b/?c&d', isExternal: true }];
  const link = (p = ''): string =>
    `<${p}Relationship Id="rId3" Type="t" Target="https://a.b/?c&amp;d" TargetMode="External"/>`;
  const kept = '<Relationship Id="rId1" Type="t" Target="a"/>';
  // `rId2` is to go in each case, though only the second has it; an id that is not there changes
  // nothing. A list closed in its own tag is opened for the new member, and a prefix on the list
  // passes to member and end tag.
  const cases: readonly (readonly [before: string, after: string])[] = [
    [`<Relationships>${kept}</Relationships>`, `<Relationships>${kept}${link()}</Relationships>`],
    [
      `<Relationships>${kept}<Relationship Id="rId2"></Relationship></Relationships>`,
      `<Relationships>${kept}${link()}</Relationships>`,
    ],
    ['<Relationships xmlns="n" />', `<Relationships xmlns="n">${link()}</Relationships>`],
    ['<p:Relationships xmlns:p="n"/>', `<p:Relationships xmlns:p="n">${link('p:')}</p:Relationships>`],
  ];
  for (const [before, after] of cases) assert.equal(withRelationships(before, links, new Set(['rId2'])), after);
  const one = `<Relationships>${kept}</Relationships>`;
  // Taking the last relationship leaves a list without members, which is answered as null rather
  // than as text.
  assert.equal(unlessEmpty(withRelationships(one, [], new Set(['rId1']))), null);
  assert.equal(unlessEmpty(one), one);
  assert.equal(withoutMembers(one), '<Relationships></Relationships>');
  assert.throws(() => withRelationships('<other/>', links), /without its <Relationships>/);
});

test('parts made and taken away are declared where Excel keeps them', () => {
  const plain = (ext: string): string => `<Default Extension="${ext}" ContentType="t/${ext}"/>`;
  // The list names parts with a leading slash, while the changes below name them without one.
  const part = (name: string, type = 't'): string => `<Override PartName="/${name}" ContentType="${type}"/>`;
  const types = (...inner: readonly string[]): string => `<Types xmlns="n">${inner.join('')}</Types>`;
  const kind = (ext: string) => ({ part: `xl/a.${ext}`, type: `t/${ext}` });
  const made = (name: string) => ({ part: name, type: 't' });
  // One part stands behind `docProps`, to show that new parts go before the first of `docProps`
  // and not behind the last of `xl`.
  const opened = types(plain('rels'), plain('xml'), part('xl/a.xml'), part('docProps/app.xml'), part('xl/late.xml'));
  // Extensions are put in by the alphabet and once each, though `png` comes twice. New parts are
  // not sorted in among the old: in the fourth case `c.xml` stands before `b.xml`, at the place of
  // the part that went. Without `docProps` they go to the end. A part both made and gone stays.
  // Where an extension is declared with another type, that declaration is kept and the part gets
  // an override of its own.
  const cases: readonly (readonly [string, TypesChange, string])[] = [
    [opened, {}, opened],
    [opened, { gone: ['xl/none.xml'] }, opened],
    [
      opened,
      { byExtension: ['zip', 'png', 'gif', 'png'].map(kind), overrides: [made('xl/b&c.xml'), made('xl/b.xml')] },
      types(
        ...['gif', 'png', 'rels', 'xml', 'zip'].map(plain),
        part('xl/a.xml') + part('xl/b&amp;c.xml') + part('xl/b.xml'),
        part('docProps/app.xml') + part('xl/late.xml'),
      ),
    ],
    // One goes where others come in. The names of parts are one whatever their case.
    [
      types(part('docProps/core.xml'), part('xl/b.xml')),
      { overrides: [made('xl/c.xml')], gone: ['docprops/Core.xml'] },
      types(part('xl/c.xml'), part('xl/b.xml')),
    ],
    [
      types(part('xl/b.xml'), part('xl/chain.xml'), part('docProps/core.xml')),
      { overrides: [{ ...made('xl/c.xml'), before: 'xl/chain.xml' }] },
      types(part('xl/b.xml'), part('xl/c.xml'), part('xl/chain.xml'), part('docProps/core.xml')),
    ],
    [types(part('xl/a.xml')), { overrides: [made('xl/c.xml')] }, types(part('xl/a.xml'), part('xl/c.xml'))],
    [types(plain('VML')), { byExtension: [kind('vml')], gone: ['xl/a.vml'] }, types(plain('VML'))],
    // The list may declare it already, or as something else.
    [types(part('xl/A.xml')), { overrides: [made('xl/a.xml')], gone: ['xl/a.xml'] }, types(part('xl/A.xml'))],
    [types(part('xl/a.xml', 'other')), { overrides: [made('xl/a.xml')] }, types(part('xl/a.xml'))],
    [
      types('<Default Extension="png" ContentType="other"/>'),
      { byExtension: [kind('png')] },
      types('<Default Extension="png" ContentType="other"/>', part('xl/a.png', 't/png')),
    ],
    [
      '<c:Types/>',
      { byExtension: [kind('vml')] },
      '<c:Types><c:Default Extension="vml" ContentType="t/vml"/></c:Types>',
    ],
  ];
  for (const [before, change, after] of cases) assert.equal(typesWith(before, change), after);
  // Even an empty change throws here, so the root is looked for before it is known whether
  // anything is to be done.
  assert.throws(() => typesWith('<other/>', {}), /without its <Types>/);
});

test('a new list of relationships has its type, also where the file gives each list its own', () => {
  const type = 'application/vnd.openxmlformats-package.relationships+xml';
  const each = `<Override PartName="/_rels/.rels" ContentType="${type}"/>`;
  const all = `<Default Extension="rels" ContentType="${type}"/>`;
  const part = 'xl/worksheets/_rels/sheet1.xml.rels';
  // The override for the package's own list covers that one part only, so a default is added in
  // front of it and the override stays.
  assert.equal(withRelationshipsTyped(`<Types>${each}</Types>`, part), `<Types>${all}${each}</Types>`);
  assert.equal(withRelationshipsTyped(`<Types>${all}</Types>`, part), `<Types>${all}</Types>`);
});
