/*
 * Checks that titles are drawn from a workbook part's names, and that a description's heading
 * pairs, counts and titles are rewritten to match a wanted list. Small helpers build the
 * descriptions as markup, so a case gives the exact text before and after, or null where the list
 * cannot be read.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { appTitles, namedRangeTitles, withNamedRanges } from './namedranges.ts';

const pair = (label: string, count: number): string =>
  `<vt:variant><vt:lpstr>${label}</vt:lpstr></vt:variant><vt:variant><vt:i4>${count}</vt:i4></vt:variant>`;

const app = (pairs: readonly (readonly [string, number])[], titles: readonly string[]): string =>
  `<Properties><HeadingPairs><vt:vector size="${pairs.length * 2}" baseType="variant">${pairs
    .map(([label, count]) => pair(label, count))
    .join('')}</vt:vector></HeadingPairs><TitlesOfParts><vt:vector size="${titles.length}" baseType="lpstr">${titles
    .map(title => `<vt:lpstr>${title}</vt:lpstr>`)
    .join('')}</vt:vector></TitlesOfParts><Company/></Properties>`;

test('the document lists the names that show, and follows them', () => {
  // The first text has a comma between two areas. It is parsed within parentheses as a union, and
  // passes because both of its items are cells. Its localSheetId of 1 picks the second sheet
  // handed in.
  const named = [
    ['name="_xlnm.Print_Area" localSheetId="1"', "'My Sheet'!$A$1:$B$2,'My Sheet'!$D:$D"],
    ['name="Gone" hidden="1"', 'One!$A$1'],
    ['name="Rate"', 'One!$A$1'],
    ['name="Paid"', 'Bills[Paid]'],
    // What stands for no cells of the workbook is not listed.
    ['name="Half"', '0.5'],
    ['name="Chosen"', 'CHOOSE(One!$A$1,One!$B$1)'],
    ['name="Lost"', '#REF!'],
    ['name="Beside"', '[1]One!$A$1'],
  ].map(([tag, text]) => `<definedName ${tag}>${text}</definedName>`);
  const workbook = `<workbook><definedNames>${named.join('')}</definedNames></workbook>`;
  const names = namedRangeTitles(workbook, ['One', 'My Sheet']);
  assert.deepEqual(names, ["'My Sheet'!Print_Area", 'Rate', 'Paid']);

  const none = app([['Worksheets', 1]], ['A&amp;B']);
  // Here the names' heading comes first, so new titles must replace Old where it stands, ahead of
  // the worksheet's, not go to the end.
  const first = app(
    [
      ['Named Ranges', 1],
      ['Worksheets', 1],
    ],
    ['Old', 'A&amp;B'],
  );
  // Null comes of a count that does not add up: two worksheets are claimed and one title follows.
  const cases: readonly (readonly [string, readonly string[], string | null])[] = [
    [none, [], none],
    [
      none,
      ['R'],
      app(
        [
          ['Worksheets', 1],
          ['Named Ranges', 1],
        ],
        ['A&amp;B', 'R'],
      ),
    ],
    [
      first,
      ['R', 'S'],
      app(
        [
          ['Named Ranges', 2],
          ['Worksheets', 1],
        ],
        ['R', 'S', 'A&amp;B'],
      ),
    ],
    [first, [], none],
    [first, ['Old'], first],
    [app([['Worksheets', 2]], ['A']), ['R'], null],
    ['<Properties><TitlesOfParts/></Properties>', ['R'], null],
  ];
  for (const [before, wanted, after] of cases) {
    const now = withNamedRanges(before, wanted);
    assert.equal(now, after);
    if (now === null) continue;
    assert.deepEqual(appTitles(now), wanted);
    // Laid out in lines, all but the list of names is as it was.
    const inLines = before.replaceAll('><', '>\n  <');
    const saved = withNamedRanges(inLines, wanted)!;
    assert.deepEqual(appTitles(saved), wanted);
    // Names put in and taken out again must leave the same text as taking them out at once, so no
    // white space may be added or lost on the way.
    assert.equal(withNamedRanges(saved, []), withNamedRanges(inLines, []));
  }
});
