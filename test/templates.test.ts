/** Every kind of template, checked and worked in as a person would; see `scripts/templates`. */
import assert from 'node:assert/strict';
import { describe, test } from 'node:test';
import { LISTED } from '../scripts/templates/catalogue.ts';
import { faultsOf } from '../scripts/templates/check.ts';
import { DESIGNS, type Look, TONES } from '../scripts/templates/designs.ts';
import { kinds, workbooks } from '../scripts/templates/index.ts';

/**
 * Awaited at the top level, because the loop in `describe` needs the finished list at once to
 * register one test for each kind.
 */
const written = await kinds();

// The ids are compared as lists, so a kind that is missing, extra or out of order fails here.
test('every kind of the catalogue is written', () => {
  assert.deepEqual(
    written.map(({ id }) => id),
    LISTED.map(({ id }) => id),
  );
});

describe('every kind does its job', () => {
  for (const kind of written) {
    test(kind.id, () => {
      assert.deepEqual(faultsOf(kind), []);
    });
  }
});

test('a template is found by what people call it, too', () => {
  const texts = new Map(written.map(({ id, title, kind }) => [id, `${title} ${kind.what}`.toLowerCase()]));
  for (const [words, id] of [
    ['household budget', 'monthly-budget'],
    ['repayment', 'loan-payments'],
    ['project plan', 'project-tracker'],
    ['guests rsvp', 'guest-list'],
    ['inventory', 'stock-list'],
    ['vacation', 'leave-tracker'],
    ['checklist', 'to-do-list'],
  ] as const) {
    // Each word may stand anywhere in the title or description, in any order. An id that no kind
    // has gives undefined, which fails as well.
    assert.ok(
      words.split(' ').every(word => texts.get(id)?.includes(word)),
      words,
    );
  }
});

test('a template is made of the same bytes every time, and its designs differ in looks alone', () => {
  const [kind] = written;
  // Two separate makings of the same kind, so a clock or a random number that got into the bytes
  // would show as a difference.
  const [once, again] = [workbooks(kind!), workbooks(kind!)];
  assert.deepEqual(again, once);
  // Latin-1 turns each byte into one character, so equal workbooks fall together in the set. The
  // size is right only when no two designs come out alike.
  assert.equal(new Set(Array.from(once.values(), bytes => Buffer.from(bytes).toString('latin1'))).size, DESIGNS.length);
});

/** As WCAG 2 has it. */
function contrast(one: string, other: string): number {
  // Takes six hex digits without a `#`, undoes the gamma of each channel and weighs the three into
  // one luminance from 0 to 1.
  const light = (colour: string): number => {
    const [red = 0, green = 0, blue = 0] = [0, 2, 4].map(at => {
      const share = Number.parseInt(colour.slice(at, at + 2), 16) / 255;
      return share <= 0.03928 ? share / 12.92 : ((share + 0.055) / 1.055) ** 2.4;
    });
    return 0.2126 * red + 0.7152 * green + 0.0722 * blue;
  };
  // Sorting puts the lighter colour on top of the fraction, so the order of the arguments does not
  // matter. Black on white gives 1.05 / 0.05 = 21.
  const [dark, bright] = [light(one), light(other)].sort((a, b) => a - b);
  return (bright! + 0.05) / (dark! + 0.05);
}

test('every text can be read on what lies behind it', () => {
  const faint: string[] = [];
  for (const { id, looks } of DESIGNS) {
    for (const [role, look] of Object.entries<Look>(looks)) {
      const fill = look.fill ?? 'FFFFFF';
      // 4.5 is the least contrast WCAG asks for ordinary text. Edges and margins are let off, and
      // a look that names no colours counts as black on white.
      if (contrast(look.font?.colour ?? '000000', fill) < 4.5 && !/edge|margin/.test(role)) faint.push(`${id} ${role}`);
      for (const [tone, { colour, fill: own }] of Object.entries(TONES)) {
        // A tone without a fill of its own stands on what the cell has.
        if (['cell', 'worked', 'field'].includes(role) && contrast(colour, own ?? fill) < 4.5) {
          faint.push(`${id} ${role} ${tone}`);
        }
      }
    }
  }
  assert.deepEqual(faint, []);
});
