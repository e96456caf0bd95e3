/*
 * Holds both checks of a part's XML against tables of small texts, each with the exact fault
 * expected, or null where the text is well formed. The text is passed as the assertion's message,
 * so a failure names its case.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { nestingProblem, undeclaredPrefix } from './wellformed.ts';

test('a part that would not open is told by its first fault', () => {
  // Positions count from 0 at the start of the text, so the "&" in the second case is at 5.
  // References and ">" inside comments, CDATA or quoted values must not upset the nesting.
  const cases: readonly (readonly [string, string | null])[] = [
    ['<?xml version="1.0"?><a x="1>2" y=\'"\'><!-- </b> & --><b:c/><![CDATA[ & </z> ]]>&lt;&#10;&#xA;</a>\n', null],
    ['<b>a & b</b>', 'a bare "&" at character 5'],
    ['<b>a &nbsp; b</b>', 'a bare "&" at character 5'],
    ['<b x="a & b">&amp;</b>', null],
    ['<a><b></a></b>', '</a> closes <b>'],
    ['<a><ab></a></ab>', '</a> closes <ab>'],
    ['<a>', '<a> is never closed'],
    ['</a>', '</a> closes <nothing>'],
    ['<a></a >', null],
    ['<a b></a>', 'a tag that cannot be read at character 0'],
    ['<a><!-- ', 'a comment that never ends'],
    ['<a><![CDATA[ ', 'a CDATA section that never ends'],
    ['<a><? ', 'a processing instruction that never ends'],
    ['<a></a', 'a closing tag that never ends'],
  ];
  for (const [text, says] of cases) assert.equal(nestingProblem(text), says, text);
});

test('a prefix counts where something around it binds it', () => {
  // A binding ends with its element, self-closed or not. In the last case `r` is bound anew by the
  // second `l` and the commented `r:c` is skipped, which leaves `q` as the first fault.
  const cases: readonly (readonly [string, string | null])[] = [
    [
      '<?xml version="1.0"?><!-- <x:a/> --><a xmlns:x="u"><x:b>10:20 y:z</x:b><c x:d="e:f" xml:space="preserve"/></a>',
      null,
    ],
    ['<a><x:b/></a>', 'x'],
    ['<a><b r:id="1"/></a>', 'r'],
    ['<a><b xmlns:r="u" r:id="1"><r:c/></b><d><e xmlns:r="u"/></d></a>', null],
    ['<a><b xmlns:r="u" r:id="1"/><c r:id="2"/></a>', 'r'],
    ['<a><r:b xmlns:r="u"/></a>', null],
    ['<a><b xmlns:r="u"><c></c></b><c r:id="2"/></a>', 'r'],
    ['<a><l><b xmlns:r="u"><c/></b></l><!-- <r:c> --><l xmlns:r="u"><c r:id="2"/><q:c/></l></a>', 'q'],
  ];
  for (const [text, says] of cases) assert.equal(undeclaredPrefix(text), says, text);
});
