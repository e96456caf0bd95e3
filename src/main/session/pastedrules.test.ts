/** Another program's text over cells that have rules on what is typed: it goes in, and what the rules do not take is named. */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { savedAgain, typedBook } from '../../../test/everyday.ts';
import { blockNamed } from '../../../test/places.ts';
import { why } from '../../../test/refusals.ts';
import { shown } from '../../../test/session.ts';
import type { WantedRule } from '../../bridge/types.ts';

const rule = (type: string, value1: string, more: Partial<WantedRule> = {}): WantedRule => ({
  ...{ type, operator: 'between', value1, value2: '', allowBlank: true, showError: true, errorStyle: 'stop' },
  ...{ errorTitle: '', error: '', showInput: false, promptTitle: '', prompt: '', showDropDown: false },
  ...more,
});

test('pasted text is not held to entry rules, and the cells that break one are named', t => {
  const cases: readonly (readonly [rule: WantedRule, text: string, said: string | null])[] = [
    [rule('list', 'Yes,No'), 'Yes\nMaybe\nNo', 'B3 holds what its entry rule does not take.'],
    [rule('list', 'Yes,No,50%'), 'No\n50%\n', null],
    [rule('list', '=$H$1:$H$2'), 'tea\nHam\nJam\nHam', 'B3 and B5 hold what their entry rules do not take.'],
    [rule('list', 'Yes', { showError: false }), 'No', null],
    [rule('whole', '1', { value2: '=$H$3' }), '5\n6\nx', 'B3 and B4 hold what their entry rules do not take.'],
    // Each is looked at once all of them are in.
    [rule('custom', '=COUNTIF($B$2:$B$9,B2)=1'), 'a\nb\na', 'B2 and B4 hold what their entry rules do not take.'],
    [
      rule('textLength', '2', { operator: 'lessThan', errorStyle: 'warning' }),
      'aa\nbb\ncc\ndd\nee\nff',
      'B2, B3, B4, B5 and 2 more cells hold what their entry rules do not take.',
    ],
  ];
  for (const [wanted, text, said] of cases) {
    const made = typedBook(t, { H1: 'Tea', H2: 'Jam', H3: '5' });
    assert.equal(why(made.setEntryRule(0, blockNamed('B2:B9'), wanted)), null);
    const pasted = made.paste(0, blockNamed('B2'), { text });
    assert.ok(pasted.ok, why(pasted) ?? '');
    assert.equal(pasted.said, said, text);
    const rows = text.split('\n');
    for (const session of [made, savedAgain(t, made)]) {
      assert.deepEqual(
        rows.map((_, at) => shown(session, `B${at + 2}`)),
        rows,
      );
    }
  }
});
