/** A column is as wide as the widest of its numbers needs, however many of them were passed over as alike. */

import assert from 'node:assert/strict';
import { test } from 'node:test';
import { blockNamed } from '../../../test/places.ts';
import { madeSession } from '../../../test/session.ts';
import { widerFor } from './index.ts';

/** The second of each two shows more signs than the first, by its digits, its sign or its nines. */
const PAIRS = [
  ['1000000000.25', '9999999999.999'],
  ['123456789012', '-123456789012'],
  ['1234567890123', '12345678901234'],
  ['0.5', '99999999999.9999'],
];
/** Excel's own numbers for 0, 0.00, #,##0, #,##0.00 and 0.00E+00. */
const FORMATS = [1, 2, 3, 4, 11];

const STYLES = `<styleSheet><fonts count="1"><font><sz val="11"/><name val="Calibri"/></font></fonts><fills count="1"><fill/></fills><borders count="1"><border/></borders><cellXfs count="${FORMATS.length}">${FORMATS.map(id => `<xf numFmtId="${id}" fontId="0" fillId="0" borderId="0"/>`).join('')}</cellXfs></styleSheet>`;

test('numbers of one format widen their column by the widest of them', t => {
  for (const [s, id] of FORMATS.entries()) {
    for (const [one, other] of PAIRS) {
      const cells = [one, other, one].map((value, at) => {
        const ref = `A${at + 1}`;
        return [ref, { xml: `<c r="${ref}" s="${s}"><v>${value}</v></c>` }] as const;
      });
      const { prep } = madeSession(t, { Sums: Object.fromEntries(cells) }, { parts: { 'xl/styles.xml': STYLES } });
      const needs = (ref: string): number => widerFor(prep, 0, blockNamed(ref), 1).get(1) ?? 0;
      assert.equal(needs('A1:A3'), Math.max(needs('A1'), needs('A2')), `${one} and ${other} in format ${id}`);
      if (id < 11) assert.ok(needs('A2') > needs('A1'), `${other} is wider than ${one} in format ${id}`);
    }
  }
});
