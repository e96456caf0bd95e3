/**
 * Makes src/xlsx/formula/textweights.json, by which texts are put in order, from a list of the weights that Windows gives
 * every character: its code in hex, then script, primary, diacritic and case weight, with tabs between them; after them
 * the characters that count as two others, each with those two.
 *
 *   node scripts/run.js scripts/textorder.ts LIST
 *
 * What was measured in Excel stands below, and the script fails when the list has it otherwise.
 */
import assert from 'node:assert/strict';
import { readFileSync, writeFileSync } from 'node:fs';
import { deflateRawSync } from 'node:zlib';

/** Each text's characters in their order: by their places, and by what tells letters of one place apart. */
const MEASURED_PLACES = [
  ' \u00a0!"#$%&()*,./:;?@[\\]^_`{|}~\u00a1\u00bf\u2018\u2019\u201c\u201d\u00a2\u00a3\u00a5\u20ac+<=>' +
    '\u00b1\u00ab\u00bb\u00d7\u00f7\u00a7\u00a9\u00ae\u00b0\u00b5\u00b6\u00b7\u2026\u2022' +
    '0123456789abcdefghijklmnopqrstuvwxyz',
  "'-\u2013\u2014",
];
const MEASURED_ACCENTS = ['aáàâäãå', 'cç', 'eéèêë', 'iíìîï', 'nñ', 'oóòôöõø', 'uúùûü', 'yýÿ'];
const MEASURED_PAIRS = { æ: 'ae', œ: 'oe', ß: 'ss', þ: 'th' };

const [list] = process.argv.slice(2);
if (list === undefined) throw new Error('textorder: name the list of weights');

const CODES = 0x10000;
/** Side by side: the scripts of all characters, then their primary weights, and so on. */
const weights = new Uint8Array(4 * CODES);
const pairs: Record<string, string> = {};
const char = (hex: string): string => String.fromCharCode(Number.parseInt(hex, 16));

for (const line of readFileSync(list, 'utf8').split('\n')) {
  if (line === '' || line.startsWith('#')) continue;
  const [code, ...rest] = line.split('\t');
  if (rest.length === 2) pairs[char(code!)] = rest.map(char).join('');
  else for (const [nth, weight] of rest.entries()) weights[nth * CODES + Number.parseInt(code!, 16)] = Number(weight);
}

const weightOf = (one: string, ...which: readonly number[]): number =>
  which.reduce((all, nth) => all * 256 + weights[nth * CODES + one.charCodeAt(0)]!, 0);

function assertRising(chars: string, ...which: readonly number[]): void {
  for (let at = 1; at < chars.length; at++) {
    const [before, one] = [chars[at - 1]!, chars[at]!];
    assert.ok(weightOf(before, ...which) < weightOf(one, ...which), `${before} comes before ${one}`);
  }
}

for (const chars of MEASURED_PLACES) assertRising(chars, 0, 1);
for (const chars of MEASURED_ACCENTS) {
  assertRising(chars, 2);
  for (const one of chars)
    assert.equal(weightOf(one, 0, 1), weightOf(chars[0]!, 0, 1), `${one} has the place of ${chars[0]}`);
}
for (const [one, pair] of Object.entries(MEASURED_PAIRS)) assert.equal(pairs[one], pair);

const table = {
  source: 'published',
  weights: deflateRawSync(weights, { level: 9 }).toString('base64'),
  pairs,
};
writeFileSync(new URL('../src/xlsx/formula/textweights.json', import.meta.url), `${JSON.stringify(table, null, 1)}\n`);
