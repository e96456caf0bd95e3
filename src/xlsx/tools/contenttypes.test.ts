import assert from 'node:assert/strict';
import { test } from 'node:test';
import { typesWith } from './contenttypes.ts';
import type { TypesChange } from './types.ts';

test('parts made and taken away are declared where Excel keeps them', () => {
  const plain = (ext: string): string => `<Default Extension="${ext}" ContentType="t/${ext}"/>`;
  const part = (name: string): string => `<Override PartName="/${name}" ContentType="t"/>`;
  const types = (...inner: readonly string[]): string => `<Types xmlns="n">${inner.join('')}</Types>`;
  const kind = (ext: string) => ({ ext, type: `t/${ext}` });
  const made = (name: string) => ({ part: name, type: 't' });
  const opened = types(plain('rels'), plain('xml'), part('xl/a.xml'), part('docProps/app.xml'), part('xl/late.xml'));
  const cases: readonly (readonly [string, TypesChange, string])[] = [
    [opened, {}, opened],
    [opened, { gone: ['xl/none.xml', 'XL/a.xml'] }, opened],
    [
      opened,
      { defaults: ['zip', 'png', 'gif', 'png'].map(kind), overrides: [made('xl/b&c.xml'), made('xl/b.xml')] },
      types(
        ...['gif', 'png', 'rels', 'xml', 'zip'].map(plain),
        part('xl/a.xml') + part('xl/b&amp;c.xml') + part('xl/b.xml'),
        part('docProps/app.xml') + part('xl/late.xml'),
      ),
    ],
    // One goes where others come in.
    [
      types(part('docProps/core.xml'), part('xl/b.xml')),
      { overrides: [made('xl/c.xml')], gone: ['docProps/core.xml'] },
      types(part('xl/c.xml'), part('xl/b.xml')),
    ],
    [types(part('xl/a.xml')), { overrides: [made('xl/c.xml')] }, types(part('xl/a.xml'), part('xl/c.xml'))],
    [types(plain('VML')), { defaults: [kind('vml')], gone: ['xl/a.vml'] }, types(plain('VML'))],
    [
      '<c:Types></c:Types>',
      { defaults: [kind('vml')] },
      '<c:Types><c:Default Extension="vml" ContentType="t/vml"/></c:Types>',
    ],
  ];
  for (const [before, change, after] of cases) assert.equal(typesWith(before, change), after);
  for (const none of ['<Types/>', '<other/>'])
    assert.throws(() => typesWith(none, {}), /a package with no content types/);
});
