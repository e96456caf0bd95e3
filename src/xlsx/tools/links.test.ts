import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type LinkWanted, linkOf, withLinks } from './links.ts';
import type { LinkTarget } from './types.ts';

test('a link gives its first cell the words that Excel does, and keeps a friendly name where those differ', () => {
  const wanted = (more: Partial<LinkWanted>): LinkWanted => ({
    ...{ address: '', place: '', words: '', cell: 'empty', single: true },
    ...more,
  });
  const web = 'https://a.b/';
  const cases: readonly (readonly [Partial<LinkWanted>, readonly (string | null)[]])[] = [
    [{ place: 'A!B5' }, [null, 'A!B5', 'A!B5', 'A!B5']],
    [{ place: 'A!B5', cell: 'text' }, [null, 'A!B5', 'A!B5', null]],
    [{ address: web }, [web, null, null, web]],
    [{ address: web, cell: 'text' }, [web, null, web, null]],
    [{ address: web, words: 'Site' }, [web, null, null, 'Site']],
    [{ address: web, words: 'Site', cell: 'number' }, [web, null, 'Site', null]],
    [{ address: web, words: 'Site', single: false }, [web, null, 'Site', 'Site']],
    [{ address: `${web}50%?a=%20{b}`, cell: 'text', words: 'Site' }, [`${web}50%25?a=%20%7Bb%7D`, null, null, 'Site']],
    [{ address: `${web}#x#y`, cell: 'text' }, [web, 'x#y', `${web} - x#y`, null]],
  ];
  for (const [given, expected] of cases) {
    const { target, location, display, words } = linkOf(wanted(given));
    assert.deepEqual([target, location, display, words], expected, JSON.stringify(given));
  }
});

test('links are written where they stand, new ones after them, and nobody’s relationship is left over', () => {
  const sheet = (list: string): string =>
    `<x:worksheet xmlns:r="http://schemas.openxmlformats.org/officeDocument/2006/relationships"><x:sheetData/>${list}<x:pageMargins/></x:worksheet>`;
  const links = (...each: readonly string[]): string => `<x:hyperlinks>${each.join('')}</x:hyperlinks>`;
  const rels = (...each: readonly string[]): string => `<p:Relationships>${each.join('')}</p:Relationships>`;
  const rel = (id: number, target: string): string =>
    `<p:Relationship Id="rId${id}" Type="http://schemas.openxmlformats.org/officeDocument/2006/relationships/hyperlink" Target="${target}" TargetMode="External"/>`;
  const a = '<x:hyperlink xr:uid="{1}" ref="A1:A1" r:id="rId1"></x:hyperlink>';
  const b = '<x:hyperlink ref="B2:C3" location="One!A1"/>';
  const other = '<p:Relationship Id="rId7" Type="drawing" Target="d.xml"/>';
  const to = (more: Partial<LinkTarget>): LinkTarget => ({
    ...{ target: null, location: null, tooltip: null, display: null },
    ...more,
  });
  const opened = [sheet(links(a, b)), rels(rel(1, 'a'), other)] as const;
  const place = to({ location: 'Two!B2', tooltip: '&amp;' });
  const atA = '<x:hyperlink ref="A1" location="Two!B2" tooltip="&amp;amp;"/>';
  const atD = '<x:hyperlink ref="D4" r:id="rId8"/>';
  const cases: readonly (readonly [
    readonly [string, string | null],
    readonly (readonly [string, LinkTarget | null])[],
    readonly string[],
    readonly [string, string | null],
  ])[] = [
    [opened, [], [], opened],
    [opened, [['A1', place]], [], [sheet(links(atA, b)), rels(other)]],
    [opened, [['A1', place]], ['A1'], [sheet(links(b, atA)), rels(other)]],
    [
      opened,
      [['D4', to({ target: 'x"&' })]],
      [],
      [sheet(links(a, b, atD)), rels(rel(1, 'a'), other, rel(8, 'x&quot;&amp;'))],
    ],
    [
      opened,
      [
        ['A1', null],
        ['B2:C3', null],
      ],
      [],
      [sheet(''), rels(other)],
    ],
    [[sheet(links(a)), rels(rel(1, 'a'))], [['A1', null]], [], [sheet(''), null]],
    [
      [sheet(''), null],
      [['A1', to({ target: 'b' })]],
      [],
      [sheet(links('<x:hyperlink ref="A1" r:id="rId1"/>')), rels(rel(1, 'b'))],
    ],
  ];
  for (const [[text, relsText], changes, last, [after, relsAfter]] of cases) {
    const now = withLinks(text, relsText, { links: new Map(changes), last: new Set(last), shell: rels() });
    assert.deepEqual(now, { sheet: after, rels: relsAfter });
  }
});
