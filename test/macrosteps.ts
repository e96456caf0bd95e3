/** Macros among the random changes: a run's many changes as one, and code put in where there is a project. */
import { Gathered } from '../src/xlsx/rail/cells/gathered.ts';
import type { Rail } from '../src/xlsx/rail/index.ts';
import type { RailResult } from '../src/xlsx/rail/types/entries.ts';
import { type Random, somewhere, worksheets } from './mixes.ts';

const GIVEN = [
  { input: '=B2*2' },
  { input: '1/2/2024' },
  { input: '' },
  { input: 'a\nb' },
  { copied: { kind: 'n', v: 0.30000000000000004, spelt: '0.30000000000000004' } },
  { copied: { kind: 'b', v: true } },
] as const;

const LOOKS = [
  { attr: 'bold', to: true },
  { attr: 'fill', to: 'FFF2CC' },
  { attr: 'wrap', to: false },
  { attr: 'numFmt', to: 14, format: { id: 14, code: 'm/d/yyyy' } },
  { attr: 'numFmt', to: 49, format: { id: 49, code: '@' } },
] as const;

/** What a macro does to some cells near each other, one by one, now and then looking at what came of it. */
export function macroRun(rail: Rail, random: Random): RailResult | null {
  const sheets = worksheets(rail);
  if (sheets.length === 0) return null;
  const sheet = random.pick(sheets);
  const { row, col } = somewhere(rail, sheet, random);
  return rail.together('Ran the macro Mix', () => {
    const gathered = new Gathered<null>(rail.state, { today: null, locale: { currency: '$', order: 'mdy' } });
    for (let left = 1 + random.below(12); left > 0; left--) {
      const at = { row: row + random.below(4), col: col + random.below(2) };
      const area = { top: at.row, left: at.col, bottom: at.row + random.below(2), right: at.col };
      const what = random.below(8);
      const problem =
        what < 4
          ? gathered.value(sheet.key, at.row, at.col, random.pick(GIVEN), null)
          : what < 7
            ? gathered.look(sheet.key, area, random.pick(LOOKS), null)
            : gathered.settle();
      if (problem) return { ok: false, why: problem.why };
    }
    const problem = gathered.settle();
    if (problem) return { ok: false, why: problem.why };
    return random.below(4) === 0
      ? rail.clear(sheet.key, { top: row, left: col, bottom: row + 1, right: col })
      : { ok: true };
  });
}

export function codePut(rail: Rail, random: Random): RailResult | null {
  if (rail.projectPart() === null) return null;
  const code = `Sub Mixed()\r\n    Range("A1").Value = ${rail.state.seq}\r\nEnd Sub`;
  return rail.changeCode({ name: `Mixed${random.below(3)}`, code }, 'Recorded the macro Mixed');
}
